#include "image/manifest/platform.h"

#include <gtest/gtest.h>

#include "base/file.h"
#include "base/text.h"

namespace manifest {
namespace {

TEST(Platform, Wanted) {
  const struct {
    std::string architecture, variant, os, want;
  } cases[] = {
      {"", "", "", "linux/amd64/"},
      {"", "", "windows", "windows/amd64/"},
      {"amd64", "v3", "", "linux/amd64/v3 linux/amd64/"},
      {"arm64", "", "", "linux/arm64/ linux/arm64/v8"},
      {"arm64", "v6", "", "linux/arm64/v6 linux/arm64/"},
      {"arm", "v7", "", "linux/arm/v7 linux/arm/v6 linux/arm/v5 linux/arm/"},
      {"arm", "", "", "linux/arm/ linux/arm/v8 linux/arm/v7 linux/arm/v6 linux/arm/v5"},
  };
  for (const auto& c : cases) {
    SystemContext sys;
    sys.ArchitectureChoice = c.architecture, sys.VariantChoice = c.variant, sys.OSChoice = c.os;
    std::vector<std::string> got;
    for (const auto& p : WantedPlatforms(sys)) got.push_back(p.OS + "/" + p.Architecture + "/" + p.Variant);
    EXPECT_EQ(Join(got, " "), c.want);
  }
  EXPECT_TRUE(MatchesPlatform({"arm64", "linux", "1.2", {"x"}, "v8"}, {"arm64", "linux", "", {}, "v8"}));
  EXPECT_FALSE(MatchesPlatform({"arm64", "linux", "", {}, "v8"}, {"arm64", "linux", "", {}, ""}));
}

TEST(Platform, ArmProcessors) {
  const struct {
    std::string cpuinfo, want;
  } cases[] = {
      {"processor : 0\nCPU Architecture\t: 8\nCPU architecture: 7\n", "v8"},
      {"model name : ARMv6-compatible processor\nCPU architecture: 7\n", "v6"},
      {"model name : ARMv7 Processor\nCPU architecture: 7\n", "v7"},
      {"CPU architecture: 7\n", ""},
      {"CPU architecture: 5TEJ : x\n", "v5"},
      {"", ""},
  };
  for (const auto& c : cases) {
    const auto file = TemporaryFile::New("", "cpuinfo");
    ASSERT_TRUE(file && WriteAll(file->Descriptor(), c.cpuinfo));
    EXPECT_EQ(CPUVariant("linux", "arm", file->Path()), c.want) << c.cpuinfo;
  }
}

}  // namespace

}  // namespace manifest
