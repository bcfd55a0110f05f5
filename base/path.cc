/*
 * Handles slash-separated paths and shell-like patterns as text; only Absolute asks the system,
 * for the current directory. Clean gives the normal form that Dir and Relative build on, and it
 * folds ".." without regard to symbolic links. Match parses the whole pattern before it looks at
 * the name, so a bad pattern is an error whatever the name, and then walks the name once without
 * backtracking.
 */
#include "base/path.h"

#include <unistd.h>

#include <cerrno>
#include <climits>
#include <vector>

#include "base/text.h"

namespace path {

std::string Clean(std::string_view path) {
  const bool rooted = IsAbsolute(path);
  std::vector<std::string_view> kept;
  while (!path.empty()) {
    const size_t slash = path.find('/');
    const std::string_view element = path.substr(0, slash);
    path.remove_prefix(slash == path.npos ? path.size() : slash + 1);
    if (element.empty() || element == ".") continue;
    // A ".." takes back the name before it, but not another ".." that was kept. At the root it is
    // dropped: "/../b" gives "/b", while "a/../../b" gives "../b".
    if (element != "..") {
      kept.push_back(element);
    } else if (!kept.empty() && kept.back() != "..") {
      kept.pop_back();
    } else if (!rooted) {
      kept.push_back(element);
    }
  }
  std::string clean = rooted ? "/" : "";
  for (const std::string_view element : kept) {
    if (clean.size() > (rooted ? 1 : 0)) clean += '/';
    clean += element;
  }
  return clean.empty() ? "." : clean;
}

std::string Base(std::string_view path) {
  if (path.empty()) return ".";
  while (path.ends_with('/')) path.remove_suffix(1);
  if (path.empty()) return "/";
  return std::string(path.substr(path.rfind('/') + 1));  // npos + 1 is 0
}

// Takes everything up to the last slash, so "a/b/" gives "a/b". Without a slash an empty text is
// left, which Clean turns into ".".
std::string Dir(std::string_view path) { return Clean(path.substr(0, path.rfind('/') + 1)); }

Result<std::string> Absolute(std::string_view path) {
  if (IsAbsolute(path)) return Clean(path);
  char directory[PATH_MAX];
  if (!getcwd(directory, sizeof directory)) return MakeSystemError(errno, "getwd");
  return Join(std::string_view(directory), path);
}

Result<std::string> Relative(std::string_view base, std::string_view target) {
  const std::string from = Clean(base), to = Clean(target);
  const Error impossible = Errorf("Rel: can't make {} relative to {}", target, base);
  if (IsAbsolute(from) != IsAbsolute(to)) return impossible;
  auto elements = [](const std::string& path) {
    std::vector<std::string> list;
    for (std::string& element : Split(path, "/")) {
      // A leading slash yields an empty element, and "." stands for no step at all; neither may
      // count as a level.
      if (!element.empty() && element != ".") list.push_back(std::move(element));
    }
    return list;
  };
  const auto a = elements(from), b = elements(to);
  size_t common = 0;
  while (common < a.size() && common < b.size() && a[common] == b[common]) ++common;
  std::vector<std::string> result;
  for (size_t i = common; i < a.size(); ++i) {
    // To step back from a ".." one would need a name that the text doesn't give. From "/a/b" to
    // "/a/c/d", one element is shared, one is left to step out of, and the result is "../c/d".
    if (a[i] == "..") return impossible;
    result.push_back("..");
  }
  result.insert(result.end(), b.begin() + static_cast<ptrdiff_t>(common), b.end());
  return result.empty() ? "." : ::Join(result, "/");
}

// Compares text, so both paths should be clean. The slash is asked for because "/ab" isn't below
// "/a"; the directory itself counts as below.
bool IsBelow(std::string_view path, std::string_view directory) {
  if (directory == "/") return IsAbsolute(path);
  return path.starts_with(directory) && (path.size() == directory.size() || path[directory.size()] == '/');
}

namespace {

struct Element {
  enum { kRun, kAny, kOne, kClass } kind;
  bool negated = false;
  std::vector<std::pair<char32_t, char32_t>> ranges;  // of a character or a class

  bool Matches(char32_t c) const {
    if (kind == kAny) return c != '/';
    for (const auto& [low, high] : ranges) {
      if (low <= c && c <= high) return !negated;
    }
    return negated;
  }
};

// One character of a class, which an escape may hide.
Result<char32_t> classCharacter(std::string_view& pattern) {
  if (pattern.empty() || pattern[0] == '-' || pattern[0] == ']') return ErrBadPattern;
  if (pattern[0] == '\\') pattern.remove_prefix(1);
  if (pattern.empty()) return ErrBadPattern;
  bool valid = true;
  const char32_t c = NextRune(pattern, &valid);
  // Something must follow the character, at least the closing bracket. parse relies on this when
  // it looks at pattern[0] for a dash.
  if (!valid || pattern.empty()) return ErrBadPattern;
  return c;
}

Result<std::vector<Element>> parse(std::string_view pattern) {
  std::vector<Element> elements;
  while (!pattern.empty()) {
    const char first = pattern[0];
    if (first == '*' || first == '?') {
      elements.push_back({first == '*' ? Element::kRun : Element::kAny});
      pattern.remove_prefix(1);
      continue;
    }
    if (first == '[') {
      pattern.remove_prefix(1);
      Element& element = elements.emplace_back(Element{Element::kClass});
      if (pattern.starts_with('^')) {
        element.negated = true;
        pattern.remove_prefix(1);
      }
      // One range has to be read before a bracket may close the class, so "[]" is a bad pattern.
      while (element.ranges.empty() || !pattern.starts_with(']')) {
        const char32_t low = TRY(classCharacter(pattern));
        char32_t high = low;
        if (pattern[0] == '-') {
          pattern.remove_prefix(1);
          high = TRY(classCharacter(pattern));
        }
        element.ranges.emplace_back(low, high);
      }
      pattern.remove_prefix(1);
      continue;
    }
    if (first == '\\') pattern.remove_prefix(1);
    if (pattern.empty()) return ErrBadPattern;
    const char32_t c = NextRune(pattern);
    elements.push_back({Element::kOne, false, {{c, c}}});
  }
  return elements;
}

}  // namespace

Result<bool> Match(std::string_view pattern, std::string_view name) {
  const std::vector<Element> elements = TRY(parse(pattern));
  // reached[i]: the first i elements match what has been read of the name.
  std::vector<char> reached(elements.size() + 1, 0);
  // A run may match nothing. Going from left to right, one sweep carries a position over several
  // runs in a row.
  auto pass_runs = [&] {
    for (size_t i = 0; i < elements.size(); ++i) {
      if (reached[i] && elements[i].kind == Element::kRun) reached[i + 1] = 1;
    }
  };
  reached[0] = 1;
  pass_runs();
  while (!name.empty()) {
    const char32_t c = NextRune(name);
    std::vector<char> next(reached.size(), 0);
    for (size_t i = 0; i < elements.size(); ++i) {
      if (!reached[i]) continue;
      if (elements[i].kind == Element::kRun) {
        // The run keeps its place after taking c, and pass_runs then opens the element behind it
        // as well. A slash ends it, so "*" stays within one path element.
        next[i] |= c != '/';  // the run goes on
      } else {
        next[i + 1] |= elements[i].Matches(c);
      }
    }
    reached = std::move(next);
    pass_runs();
  }
  return reached.back() != 0;
}

}  // namespace path
