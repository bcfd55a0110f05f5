// Regular expressions that are program constants, compiled when first used: start-up does not pay for those
// that a command never needs. RE2 syntax, leftmost-first, in time linear in the text. Any thread may match.
//
//   const regexp::Regexp kDigits = regexp::Delayed("^[0-9]+$");
#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace re2 {
class RE2;
}

namespace regexp {

class Regexp {
 public:
  // The text must live as long as the expression (a literal does). One that does not compile ends the program
  // at its first use.
  constexpr explicit Regexp(std::string_view text) : text_(text) {}
  Regexp(const Regexp&) = delete;

  // Whether it matches anywhere in the text.
  bool MatchString(std::string_view text) const;
  // The leftmost match followed by each capture group ("" for one that took no part); absent without a match.
  std::optional<std::vector<std::string>> FindStringSubmatch(std::string_view text) const;
  // Where the leftmost match begins and ends.
  std::optional<std::pair<size_t, size_t>> FindStringIndex(std::string_view text) const;

 private:
  const re2::RE2& compile() const;

  std::string_view text_;
  mutable std::once_flag once_;
  mutable const re2::RE2* compiled_ = nullptr;  // kept to the end of the program
};

inline constexpr Regexp Delayed(std::string_view text) { return Regexp(text); }

}  // namespace regexp
