// Content for tests that does not compress and is the same in every run.
#pragma once

#include <random>
#include <string>

inline std::string Noise(size_t size, unsigned seed = 1) {
  std::mt19937 random(seed);
  std::string bytes(size, '\0');
  for (char& byte : bytes) byte = static_cast<char>(random());
  return bytes;
}
