// The value of a Content-Type header.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/error.h"

namespace docker {

inline constexpr Sentinel ErrInvalidMediaParameter{"mime: invalid media parameter"};

struct mediaType {
  std::string type;                               // lower case
  std::map<std::string, std::string> parameters;  // names in lower case
};
// ErrInvalidMediaParameter when only a parameter is malformed.
Result<mediaType> parseMediaType(std::string_view value);

// The type alone; "" when the value is empty or malformed.
std::string simplifyContentType(std::string_view value);

}  // namespace docker
