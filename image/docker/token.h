// The words of a header's value, as in `Bearer realm=x` and `text/plain; charset=utf-8`.
#pragma once

#include <algorithm>
#include <string_view>

namespace docker {

// Takes the longest run of a token's characters off the front of the text; it may be empty.
inline std::string_view takeToken(std::string_view& text, std::string_view also_ended_by = "") {
  const auto in_token = [&](char c) {
    constexpr std::string_view kSeparators = "()<>@,;:\\\"/[]?=";
    return c > ' ' && c < 0x7f && kSeparators.find(c) == text.npos && also_ended_by.find(c) == text.npos;
  };
  const std::string_view token(text.begin(), std::ranges::find_if_not(text, in_token));
  text.remove_prefix(token.size());
  return token;
}

}  // namespace docker
