// A directory for one test, with shell commands that run in it: how a test gets at the real counterparts of
// the code it checks.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "base/file.h"
#include "base/process.h"

class Scratch {
 public:
  Scratch() : directory_(TemporaryDirectory::New("/tmp", "test-").value()) {}

  std::string Path(const std::string& name = "") const { return directory_.Path() + "/" + name; }
  // Writes a file and returns its path.
  std::string Write(const std::string& name, std::string_view content) const {
    EXPECT_TRUE(AtomicWriteFile(Path(name), content, 0600, {.NoSync = true}));
    return Path(name);
  }
  std::string Read(const std::string& name) const { return ReadFile(Path(name), 1 << 30).value(); }

  // The output of a bash script, which gets `input`. Another status than 0 fails the test.
  std::string Run(const std::string& script, std::string_view input = "") const {
    const ProcessCommand bash{
        .program = "bash", .arguments = {"bash", "-e", "-o", "pipefail", "-c", script}, .directory = Path()};
    const ProcessOutput output = RunProcess(Context(), bash, input).value();
    EXPECT_TRUE(output.status) << script << "\n" << output.err;
    return output.out;
  }

 private:
  TemporaryDirectory directory_;
};
