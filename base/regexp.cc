/*
 * Compiles an expression at its first use and sends the three kinds of search through one helper,
 * match(), which differ in how many groups they ask for and what they make of the pieces.
 */
#include "base/regexp.h"

#include <re2/re2.h>

#include "base/error.h"

namespace regexp {

// Threads that arrive together wait in call_once until one of them has compiled, so compiled_
// needs no other lock.
const re2::RE2& Regexp::compile() const {
  std::call_once(once_, [this] {
    re2::RE2::Options options;
    options.set_log_errors(false);
    compiled_ = new re2::RE2(re2::StringPiece(text_.data(), text_.size()), options);
    if (!compiled_->ok()) {
      Panic("regexp: Compile(`" + std::string(text_) + "`): " + compiled_->error());
    }
  });
  return *compiled_;
}

namespace {
// Slot 0 is the whole match, slot i the i-th group. An empty vector means no match, so `groups`
// must be at least 1.
std::vector<re2::StringPiece> match(const re2::RE2& expression, std::string_view text, int groups) {
  std::vector<re2::StringPiece> found(static_cast<size_t>(groups));
  if (!expression.Match(re2::StringPiece(text.data(), text.size()), 0, text.size(), re2::RE2::UNANCHORED,
                        found.data(), groups)) {
    found.clear();
  }
  return found;
}
}  // namespace

bool Regexp::MatchString(std::string_view text) const { return !match(compile(), text, 1).empty(); }

std::optional<std::vector<std::string>> Regexp::FindStringSubmatch(std::string_view text) const {
  const re2::RE2& expression = compile();
  const auto found = match(expression, text, 1 + expression.NumberOfCapturingGroups());
  if (found.empty()) return std::nullopt;
  std::vector<std::string> groups;
  for (const re2::StringPiece& piece : found) {
    groups.emplace_back(piece.data() ? std::string(piece.data(), piece.size()) : "");
  }
  return groups;
}

std::optional<std::pair<size_t, size_t>> Regexp::FindStringIndex(std::string_view text) const {
  const auto found = match(compile(), text, 1);
  if (found.empty()) return std::nullopt;
  // The pieces point into `text` itself, so the distance of the pointers is the offset.
  const size_t begin = static_cast<size_t>(found[0].data() - text.data());
  return std::pair(begin, begin + found[0].size());
}

}  // namespace regexp
