#include "image/docker/lookaside.h"

#include <unistd.h>

#include <algorithm>
#include <set>

#include "base/budget.h"
#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "image/docker/media_type.h"
#include "image/signature/simple_signing.h"

namespace docker {

namespace {

Error notWritable(const Url& url, std::string_view doing) {
  if (url.scheme == "http" || url.scheme == "https") {
    return Errorf(
        "Writing directly to a {} lookaside {} is not supported. Configure a lookaside-staging: location",
        url.scheme, url.Redacted());
  }
  return Errorf("Unsupported scheme when {} signature {} {}", doing, doing == "writing" ? "to" : "from",
                url.Redacted());
}

Result<std::optional<Signature>> getFromFile(const std::string& path) {
  LogDebug("Reading {}", path);
  const auto text = ReadFile(path, limits::kManifest);
  if (!text) {
    if (IsNotExist(text.error())) return std::nullopt;
    return text.error();
  }
  return TRY(signature::FromBlob(*text), "parsing signature {}", Quote(path));
}

Result<std::optional<Signature>> getFromWeb(const Context& ctx, dockerClient& client, const Url& url) {
  const std::string shown = url.Redacted();
  LogDebug("GET {}", shown);
  const http::Response response = TRY(client.httpClient().Send(ctx, {.url = url}));
  if (response.status == 404) {
    LogDebug("... got status 404, as expected = end of signatures");
    return std::nullopt;
  }
  if (response.status != 200) {
    return Errorf("reading signature from {}: status {} ({})", shown, response.status,
                  http::StatusPhrase(response.status));
  }
  const std::string type = response.headers.Get("Content-Type");
  if (simplifyContentType(type) == "text/html")
    LogWarning("Signature {} has Content-Type {}, unexpected for a signature", Quote(shown), Quote(type));
  const std::string text = TRY(ReadAtMost(*response.body, limits::kManifest));
  return TRY(signature::FromBlob(text), "parsing signature {}", shown);
}

// What an image was signed as, as far as a signature tells.
struct Claim {
  std::string repository, name;
  std::string all;  // with digest and key
};

std::optional<Claim> claimOf(std::string_view text) {
  const auto signature = signature::FromBlob(text);
  const auto* simple = signature ? std::get_if<SimpleSigning>(&*signature) : nullptr;
  if (!simple) return std::nullopt;
  const auto told = signature::GetUntrustedSignatureInformationWithoutVerifying(simple->untrusted_signature);
  if (!told) return std::nullopt;
  const auto name = reference::ParseNormalizedNamed(told->UntrustedDockerReference);
  if (!name) return std::nullopt;
  return Claim{.repository = name->Name(),
               .name = name->String(),
               .all = fmt::format("{} {} {}", name->String(), told->UntrustedDockerManifestDigest,
                                  told->UntrustedShortKeyIdentifier)};
}

bool contains(const std::vector<std::string>& texts, const std::string& text) {
  return std::ranges::find(texts, text) != texts.end();
}

std::string nameOf(size_t index) { return fmt::format("signature-{}", index + 1); }

// Where the signatures of the manifest are, if they can be written.
Result<std::string> folderOf(const Url& base, const digest::Digest& manifest, std::string_view doing) {
  const Url first = TRY(lookasideStorageURL(base, manifest, 0));
  if (first.scheme != "file") return notWritable(first, doing);
  return path::Dir(TRY(UrlUnescape(first.path)));
}

// The files of a folder, as far as readers get. One that is too large is no signature, and empty here.
Result<std::vector<std::string>> readFiles(const std::string& folder) {
  std::vector<std::string> files;
  Budget budget(limits::kSignatures);
  while (true) {
    const std::string path = path::Join(folder, nameOf(files.size()));
    const auto text = ReadFile(path, limits::kManifest);
    if (!text && IsNotExist(text.error())) return files;
    if (!text && text.error().Errno() != 0) return text.error();
    files.push_back(text.value_or(""));
    TRY(budget.Take(std::ssize(files.back())), "reading signature {}", path);
  }
}

// What the folder holds once the signatures are put: the new ones in front, and behind them those that they
// do not replace.
Result<std::vector<std::string>> combine(const Context& ctx, const std::vector<std::string>& present,
                                         const std::vector<Signature>& signatures) {
  std::vector<std::string> copied, wanted;  // a copy in place brings along those that are here
  std::set<std::string> names, claims;      // of the new ones
  for (const Signature& signature : signatures) {
    TRY(ctx.Check());
    const std::string text = signature::Blob(signature);
    if (contains(present, text)) {
      copied.push_back(text);
      continue;
    }
    wanted.push_back(text);
    if (const auto claim = claimOf(text)) {
      names.insert(claim->name);
      claims.insert(claim->all);
    }
  }
  for (const std::string& text : present) {
    const auto claim = claimOf(text);
    const bool stays = contains(copied, text) ? !claim || !claims.contains(claim->all)
                                              : claim && !names.contains(claim->name);
    // An interruption may have left one twice.
    if (stays && !contains(wanted, text)) wanted.push_back(text);
  }
  return wanted;
}

bool canBeRead(const std::vector<std::string>& texts) {
  int64_t size = 0;
  for (const std::string& text : texts) size += std::ssize(text);
  return texts.size() < kMostSignatures && size <= limits::kSignatures;
}

Status replaceFiles(const std::string& folder, const std::vector<std::string>& present,
                    const std::vector<std::string>& wanted) {
  if (wanted == present) return {};
  // All move back to make room for the new ones, and then up into the places of those that go. So each is
  // written to its new place before another one takes the old, and an interruption loses none. Where that is
  // more than can be read, those that are replaced go first.
  const auto stay = std::ranges::find_if(wanted, [&](const auto& text) { return contains(present, text); });
  std::vector<std::string> all(wanted.begin(), stay);
  all.insert(all.end(), present.begin(), present.end());
  if (stay != wanted.begin() && !canBeRead(all)) {
    const std::vector<std::string> kept(stay, wanted.end());
    TRY(replaceFiles(folder, present, kept));
    return replaceFiles(folder, kept, wanted);
  }
  const auto write = [&folder](const std::vector<std::string>& before, const std::vector<std::string>& after,
                               size_t index) -> Status {
    if (index < before.size() && before[index] == after[index]) return {};
    const std::string path = path::Join(folder, nameOf(index));
    LogDebug("Writing to {}", path);
    return AtomicWriteFile(path, after[index], 0644);
  };
  for (size_t i = all.size(); i-- > 0;) TRY(write(present, all, i));
  for (size_t i = 0; i < wanted.size(); ++i) TRY(write(all, wanted, i));
  for (size_t i = wanted.size();; ++i) {
    const std::string path = path::Join(folder, nameOf(i));
    LogDebug("Deleting {}", path);
    if (unlink(path.c_str()) == 0) continue;
    if (errno == ENOENT) return {};
    return MakeSystemError(errno, "remove", path);
  }
}

}  // namespace

Result<Url> lookasideStorageURL(const Url& base, const digest::Digest& manifest, int index) {
  TRY(manifest.Validate());
  Url url = base;
  url.path = fmt::format("{}@{}={}/{}", base.path, manifest.Algorithm(), manifest.Encoded(), nameOf(index));
  return url;
}

Result<std::optional<Signature>> getOneSignature(const Context& ctx, dockerClient& client, const Url& url) {
  if (url.scheme == "file") return getFromFile(TRY(UrlUnescape(url.path)));
  if (url.scheme == "http" || url.scheme == "https") return getFromWeb(ctx, client, url);
  return Errorf("Unsupported scheme when reading signature from {}", url.Redacted());
}

Status putSignaturesToLookaside(const Context& ctx, const Url& base, const digest::Digest& manifest,
                                const std::vector<Signature>& signatures) {
  const std::string folder = TRY(folderOf(base, manifest, "writing"));
  TRY(MkdirAll(folder, 0755));
  const Fd lock = LockDirectory(ctx, folder);
  const std::vector<std::string> present = TRY(readFiles(folder));
  const std::vector<std::string> wanted = TRY(combine(ctx, present, signatures));
  if (!canBeRead(wanted)) {
    return Errorf("{} would have {} signatures, which are too many or too large to be read", folder,
                  wanted.size());
  }
  return replaceFiles(folder, present, wanted);
}

Status deleteSignaturesFromLookaside(const Context& ctx, const Url& base, const digest::Digest& manifest,
                                     const std::string& repository) {
  const std::string folder = TRY(folderOf(base, manifest, "deleting"));
  const Fd lock = LockDirectory(ctx, folder);
  const std::vector<std::string> present = TRY(readFiles(folder));
  std::vector<std::string> wanted;
  for (const std::string& text : present) {
    if (const auto claim = claimOf(text); claim && claim->repository != repository) wanted.push_back(text);
  }
  return replaceFiles(folder, present, wanted);
}

}  // namespace docker
