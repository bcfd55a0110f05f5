// The version of the image library, as others see it.
#pragma once

#include <string_view>

inline constexpr std::string_view kLibraryVersion = "5.32.2";
// How the tool introduces itself to registries and other services.
inline constexpr std::string_view kDefaultUserAgent = "vantor/5.32.2 (ferrik)";
