// The variables of this process.
#pragma once

#include <cstdlib>
#include <string>

// The value of a variable; the empty text when it is not set.
inline std::string Getenv(const std::string& name) {
  const char* value = std::getenv(name.c_str());
  return value ? value : "";
}
