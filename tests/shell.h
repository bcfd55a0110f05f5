// What tests need to work beside the tools that users have: a temporary directory and a shell command.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <string_view>

// A directory of its own, removed with everything in it.
struct TempDir {
  std::string path = [] {
    char name[] = "/tmp/ferrik-test-XXXXXX";
    return std::string(mkdtemp(name));
  }();
  TempDir() = default;
  TempDir(const TempDir&) = delete;
  ~TempDir() {
    std::error_code ignored;
    std::filesystem::remove_all(path, ignored);
  }
  std::string File(std::string_view name) const { return path + "/" + std::string(name); }
  // Writes a file and returns its path.
  std::string Write(std::string_view name, std::string_view content) const {
    std::ofstream(File(name), std::ios::binary) << content;
    return File(name);
  }
};

inline std::string ReadFile(const std::string& path) {
  std::ostringstream content;
  content << std::ifstream(path, std::ios::binary).rdbuf();
  return content.str();
}

// The output of a shell command, which must succeed.
inline std::string Shell(const std::string& command) {
  FILE* pipe = popen(("set -e; " + command).c_str(), "r");
  std::string output;
  char buffer[65536];
  while (const size_t n = fread(buffer, 1, sizeof buffer, pipe)) output.append(buffer, n);
  EXPECT_EQ(pclose(pipe), 0) << command;
  return output;
}
