// Versions as people write them in tags, and conditions on them:
//
//   1.2.3   v1.2   1.4.0-rc.1   1.4.0+build.7
//   >=1.2, <2   ~1.2.3 (below 1.3)   ^1.2 (below 2)   1.x   !=1.3.1 || 3
//
// Conditions side by side or with a comma between them hold together; `||` separates alternatives. A version
// that leaves out its last numbers stands for all that begin like it. Pre-releases are only admitted where
// one of the conditions that hold together names one.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace semver {

struct Version {
  uint64_t numbers[3] = {0, 0, 0};      // major, minor, patch
  int given = 3;                        // how many of them were written
  std::vector<std::string> prerelease;  // the parts of "rc.1"

  // By precedence: a pre-release comes before its release. Build parts do not count.
  static int Compare(const Version& a, const Version& b);
};

// Nothing for text that is no version.
std::optional<Version> Parse(std::string_view text);

class Constraint {
 public:
  static Result<Constraint> Parse(std::string_view text);
  bool Check(const Version& version) const;

 private:
  struct Condition {
    std::string op;
    Version version;
  };
  static Result<Condition> parseCondition(std::string_view& text);
  static bool holds(const Condition& condition, const Version& version);

  std::vector<std::vector<Condition>> alternatives_;
};

}  // namespace semver
