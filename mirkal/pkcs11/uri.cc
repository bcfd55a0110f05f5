/*
 * Turns a pkcs11 URI into two maps of attributes, one for each side of the "?", and answers
 * lookups from them. Parse fills the maps and lets validate refuse bad or contradictory values
 * before anybody gets the object. The original text is kept beside the maps, since String has to
 * show the URI as it was written. GetPin and GetModule look at the file system only when called,
 * so a URI can parse well and still fail there.
 */
#include "mirkal/pkcs11/uri.h"

#include <sys/stat.h>

#include "base/file.h"
#include "base/regexp.h"
#include "base/text.h"
#include "base/url.h"

namespace mirkal::pkcs11 {

namespace {

// In bytes, 65536: the limit handed to ReadFile for a pin-source file.
constexpr int64_t kPinLimit = 64 << 10;
constexpr std::string_view kScheme = "pkcs11:";

// "2" and "2.40" match; "2.", "v2" and "2.40.1" don't.
const regexp::Regexp kLibraryVersion = regexp::Delayed("^[0-9]+(\\.[0-9]+)?$");

// `kind` is "path" or "query".
Result<std::map<std::string, Secret>> attributes(std::string_view text, std::string_view separator,
                                                 std::string_view kind) {
  std::map<std::string, Secret> result;
  if (text.empty()) return result;
  // Splitting comes before decoding, so an encoded separator stays in its value: "object=a%3Bb"
  // gives "a;b". Names are not decoded.
  for (const std::string& attribute : Split(text, separator)) {
    const auto [name, value, found] = Cut(attribute, "=");
    if (!found) return Errorf("Malformed pkcs11 URI: malformed {} attribute", kind);
    std::string plain = TRY(UrlUnescape(value), "Malformed pkcs11 URI");
    // emplace keeps an existing entry and reports false, so a repeated name is an error and
    // neither value silently wins.
    if (!result.emplace(name, Secret(std::move(plain))).second) {
      return Errorf("Malformed pkcs11 URI: duplicate {} attribute", kind);
    }
  }
  return result;
}

std::optional<std::string> find(const std::map<std::string, Secret>& attributes, const std::string& name) {
  const auto found = attributes.find(name);
  if (found == attributes.end()) return std::nullopt;
  return found->second.Reveal();
}

// The attributes without a PIN, also one that stands in the wrong part or behind the wrong separator.
std::string withoutPin(std::string_view text, std::string_view separator) {
  std::vector<std::string> shown;
  for (const std::string& attribute : Split(text, separator)) {
    // With ";" as separator, the piece "token=a&pin-value=12" becomes "token=a": everything from
    // "pin-value=" to the end of the piece goes, and so does the separator left dangling before
    // it. A piece that was only a PIN disappears.
    auto [before, pin, found] = Cut(attribute, "pin-value=");
    if (found && (before.ends_with(';') || before.ends_with('&'))) before.remove_suffix(1);
    if (!before.empty()) shown.emplace_back(before);
  }
  return Join(shown, separator);
}

bool allowed(const Pkcs11Config& config, std::string_view path) {
  for (const std::string_view entry : config.AllowedModulePaths) {
    if (path == entry) return true;
    // The entry "/usr/lib/" admits "/usr/lib/a.so" but not "/usr/lib/x/a.so", as no further slash
    // may follow the entry.
    if (entry.ends_with('/') && path.starts_with(entry) && path.find('/', entry.size()) == path.npos)
      return true;
  }
  return false;
}

// "softhsm2" names libsofthsm2.so, softhsm2.so.1 and libsofthsm2, and not libsofthsm2-old.so.
bool matches(std::string_view file, const std::string& module_name) {
  const std::string lower = ToLower(file);
  const size_t found = lower.find(ToLower(module_name));
  if (found == lower.npos) return false;
  const size_t end = found + module_name.size();
  return end == lower.size() || lower[end] == '.';
}

}  // namespace

Result<Pkcs11Uri> Pkcs11Uri::Parse(std::string_view text) {
  if (!text.starts_with(kScheme)) return Errorf("Malformed pkcs11 URI: missing pcks11: prefix");
  const auto [path, query, found] = Cut(text.substr(kScheme.size()), "?");
  Pkcs11Uri uri;
  uri.text_ = Secret(std::string(text));
  uri.path_ = TRY(attributes(path, ";", "path"));
  uri.query_ = TRY(attributes(query, "&", "query"));
  TRY(uri.validate());
  return uri;
}

Status Pkcs11Uri::validate() const {
  if (const auto slot = PathAttribute("slot-id"); slot && !ParseInteger<int64_t>(*slot)) {
    return Errorf("slot-id must be a number: {}", *slot);
  }
  if (const auto version = PathAttribute("library-version");
      version && !kLibraryVersion.MatchString(*version)) {
    return Errorf("Invalid format for library-version '{}'", *version);
  }
  if (const auto type = PathAttribute("type"); type && *type != "public" && *type != "private" &&
                                               *type != "cert" && *type != "secret-key" && *type != "data") {
    return Errorf("Invalid type '{}'", *type);
  }
  // GetPin would take pin-value and ignore the other, so both together are refused here.
  if (query_.contains("pin-source") && query_.contains("pin-value")) {
    return Errorf("URI must not contain pin-source and pin-value");
  }
  if (const auto path = QueryAttribute("module-path"); path && !path->starts_with('/')) {
    return Errorf("module-path '{}' must be an absolute path", *path);
  }
  return {};
}

std::optional<std::string> Pkcs11Uri::PathAttribute(const std::string& name) const {
  return find(path_, name);
}
std::optional<std::string> Pkcs11Uri::QueryAttribute(const std::string& name) const {
  return find(query_, name);
}

std::string Pkcs11Uri::String() const {
  // Works on the text because the maps have lost order and encoding.
  // "pkcs11:object=k?pin-value=12" gives "pkcs11:object=k", without the "?". A pin-source stays
  // visible.
  const auto [path, query, found] = Cut(Cut(text_.Reveal(), kScheme).after, "?");
  const std::string rest = withoutPin(query, "&");
  return std::string(kScheme) + withoutPin(path, ";") + (rest.empty() ? "" : "?" + rest);
}

bool Pkcs11Uri::HasPin() const { return query_.contains("pin-value") || query_.contains("pin-source"); }

Result<Secret> Pkcs11Uri::GetPin() const {
  if (const auto found = query_.find("pin-value"); found != query_.end()) return found->second;
  std::string source = QueryAttribute("pin-source").value_or("");
  if (source.starts_with("file:")) source.erase(0, 5);
  if (source.starts_with("//")) source.erase(0, 2);
  if (!source.starts_with('/')) return Errorf("PIN URI path '{}' is not absolute", source);
  return Secret(TRY(ReadFile(source, kPinLimit), "Could not open PIN file"));
}

Result<std::string> Pkcs11Uri::GetModule(const Pkcs11Config& config) const {
  std::vector<std::string> directories = config.ModuleDirectories;
  if (const auto path = QueryAttribute("module-path")) {
    struct stat info;
    if (stat(path->c_str(), &info) != 0) return Errorf("module-path '{}' is not accessible", *path);
    // A file settles the matter, and module-name is not consulted. A directory replaces the
    // configured ones, and module-name picks a file in it.
    if (S_ISREG(info.st_mode)) {
      if (!allowed(config, *path)) return Errorf("module-path '{}' is not allowed by policy", *path);
      return *path;
    }
    if (!S_ISDIR(info.st_mode)) return Errorf("module-path '{}' points to an invalid file type", *path);
    directories = {*path};
  }

  const std::string name = QueryAttribute("module-name").value_or("");
  if (name.empty()) return Errorf("module-name attribute is not set");
  for (const std::string& directory : directories) {
    const auto entries = ReadDirectory(directory);
    // A directory that can't be read is skipped, so it doesn't hide a module in a later one.
    if (!entries) continue;
    for (const DirectoryEntry& entry : *entries) {
      if (!matches(entry.name, name)) continue;
      const std::string module = directory + (directory.ends_with('/') ? "" : "/") + entry.name;
      // The first match decides: if the policy forbids it, the search ends here, even if a later
      // match would be allowed.
      if (!allowed(config, module)) return Errorf("module '{}' is not allowed by policy", module);
      return module;
    }
  }
  return Errorf("No module could be found");
}

}  // namespace mirkal::pkcs11
