#pragma once

#include <string_view>

namespace helpers {

inline constexpr std::string_view kVersion = "5.32.2";
// How the tool introduces itself to registries and other services.
inline constexpr std::string_view kDefaultUserAgent = "vantor/5.32.2 (ferrik)";

}  // namespace helpers
