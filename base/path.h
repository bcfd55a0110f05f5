// Paths as text. Nothing here looks at the file system: links are not followed and nothing need exist. The
// functions are called path::Clean and so on, which also works where a variable is called `path`.
#pragma once

#include <string>
#include <string_view>

#include "base/error.h"

namespace path {

// The shortest equivalent: repeated "/", "." elements and a trailing "/" go, ".." takes the element before it
// along and stops at "/". The empty path becomes ".".
std::string Clean(std::string_view path);

// The non-empty elements with a "/" between them, cleaned; "" when all are empty. A later absolute element
// does not start over: Join("/a", "/b") is "/a/b".
template <class... Elements>
std::string Join(const Elements&... elements) {
  std::string joined;
  auto add = [&joined](std::string_view element) {
    if (element.empty()) return;
    if (!joined.empty()) joined += '/';
    joined += element;
  };
  (add(elements), ...);
  return joined.empty() ? joined : Clean(joined);
}

// The last element without trailing slashes: "." of the empty path, "/" of slashes only.
std::string Base(std::string_view path);
// Everything up to the last slash, cleaned: "." when there is no slash.
std::string Dir(std::string_view path);

inline bool IsAbsolute(std::string_view path) { return path.starts_with('/'); }
// Cleaned, and put behind the current directory when it is relative.
Result<std::string> Absolute(std::string_view path);
// What leads from `base` to `target`, both absolute or both relative: Join(base, result) is `target`,
// cleaned.
Result<std::string> Relative(std::string_view base, std::string_view target);

// Whether the path is the directory or lies below it, by whole elements. Both are clean.
bool IsBelow(std::string_view path, std::string_view directory);

// Shell-style match of a whole name: "*" is any run of characters other than "/", "?" one of them, [a-z] and
// [^a-z] classes, "\" takes the next character as it is. The whole pattern is checked, also behind the point
// where a mismatch is certain: "syntax error in pattern" (ErrBadPattern).
inline constexpr Sentinel ErrBadPattern{"syntax error in pattern"};
Result<bool> Match(std::string_view pattern, std::string_view name);

}  // namespace path
