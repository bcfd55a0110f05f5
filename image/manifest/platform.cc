/*
 * Works out which platforms to look for in an image index, best first, and tests an image's
 * platform against one of them. WantedPlatforms combines the caller's choices with the built-in OS
 * and architecture and expands the variant into a list of acceptable ones. All compatibility
 * knowledge sits in that list, as MatchesPlatform compares exactly. CPUVariant finds the
 * processor's variant, on ARM by reading a cpuinfo file.
 */
#include "image/manifest/platform.h"

#include <algorithm>

#include "base/file.h"
#include "base/log.h"
#include "base/text.h"

namespace manifest {
namespace {

constexpr std::string_view kRunningOS = "linux";
constexpr std::string_view kRunningArchitecture = "amd64";

// Newest first: a processor runs what is made for its own variant and for every later one in the list.
std::vector<std::string> compatibleVariants(std::string_view architecture) {
  if (architecture == "arm") return {"v8", "v7", "v6", "v5"};
  if (architecture == "arm64") return {"v8"};
  // No known variants; WantedPlatforms still adds the empty one.
  return {};
}

// Returns the value of the first line whose key matches, ignoring case: "CPU architecture: 7"
// gives "7" for "Cpu architecture". Only the text up to a second colon counts. An empty read ends
// the search with an error.
Result<std::string> getCPUInfo(const std::string& path, std::string_view key) {
  const auto file = TRY(OpenFile(path));
  BufferedReader lines(*file);
  for (;;) {
    const std::string line = TRY(lines.ReadLine(64 << 10));
    if (line.empty()) return Errorf("getCPUInfo for pattern: {} not found", key);
    const std::vector<std::string> parts = Split(line, ":");
    if (parts.size() >= 2 && EqualFold(TrimSpace(parts[0]), key)) return std::string(TrimSpace(parts[1]));
  }
}

std::string getCPUVariantArm(const std::string& cpuinfo) {
  const auto architecture = getCPUInfo(cpuinfo, "Cpu architecture");
  if (!architecture) {
    LogError("Couldn't get cpu architecture: {}", architecture.error());
    return "";
  }
  const std::string value = ToLower(*architecture);
  const auto is_one_of = [&](std::initializer_list<std::string_view> values) {
    return std::find(values.begin(), values.end(), value) != values.end();
  };
  if (value == "7") {
    // Some ARMv6 processors say 7 as well.
    const auto model = getCPUInfo(cpuinfo, "model name");
    // Without a model name v6 and v7 cannot be told apart, so the variant stays unknown.
    if (!model) {
      LogError("Couldn't get cpu model name, it may be the corner case where variant is 6: {}",
               model.error());
      return "";
    }
    // "ARMv6-compatible processor rev 7" gives v6 despite the reported 7.
    if (!ToLower(*model).starts_with("armv6-compatible")) return "v7";
    LogDebug("Detected corner case, setting cpu variant to v6");
    return "v6";
  }
  if (is_one_of({"8", "aarch64"})) return "v8";
  if (is_one_of({"7m", "?(12)", "?(13)", "?(14)", "?(15)", "?(16)", "?(17)"})) return "v7";
  if (is_one_of({"6", "6tej"})) return "v6";
  if (is_one_of({"5", "5t", "5te", "5tej"})) return "v5";
  // v4 and v3 are missing from compatibleVariants, so WantedPlatforms pairs them with the empty
  // variant only.
  if (is_one_of({"4", "4t"})) return "v4";
  if (value == "3") return "v3";
  return "";
}

}  // namespace

std::string CPUVariant(std::string_view os, std::string_view architecture, const std::string& cpuinfo) {
  // Fixed answers by architecture; cpuinfo is not read for these systems.
  if (os == "darwin" || os == "windows") {
    return architecture == "arm" ? "v7" : architecture == "arm64" ? "v8" : "";
  }
  return architecture == "arm" || architecture == "arm64" ? getCPUVariantArm(cpuinfo) : "";
}

std::vector<Platform> WantedPlatforms(const SystemContext& sys) {
  std::string architecture(kRunningArchitecture), variant, os(kRunningOS);
  // The running processor's variant says nothing about an architecture the caller chose, so it is
  // looked up only without such a choice.
  if (sys.ArchitectureChoice.empty()) {
    variant = CPUVariant(kRunningOS, kRunningArchitecture);
  } else {
    architecture = sys.ArchitectureChoice;
  }
  if (!sys.VariantChoice.empty()) variant = sys.VariantChoice;
  if (!sys.OSChoice.empty()) os = sys.OSChoice;

  // For arm, v7 gives v7, v6, v5 and empty; no variant gives empty, v8, v7, v6, v5. A variant not
  // in the list, such as v3 for amd64, gives v3 and empty.
  std::vector<std::string> variants = compatibleVariants(architecture);
  if (variant.empty()) {
    variants.insert(variants.begin(), "");
  } else {
    const auto chosen = std::find(variants.begin(), variants.end(), variant);
    if (chosen == variants.end()) {
      variants = {variant};
    } else {
      variants.erase(variants.begin(), chosen);
    }
    variants.push_back("");
  }
  std::vector<Platform> wanted;
  for (std::string& v : variants) {
    wanted.push_back({.Architecture = architecture, .OS = os, .Variant = std::move(v)});
  }
  return wanted;
}

bool MatchesPlatform(const Platform& image, const Platform& wanted) {
  // An empty variant matches only an empty one; OS version and features are not compared.
  return image.Architecture == wanted.Architecture && image.OS == wanted.OS &&
         image.Variant == wanted.Variant;
}

}  // namespace manifest
