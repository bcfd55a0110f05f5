// Which instance of a multi-platform image fits: the platforms that the settings and the running machine
// accept.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "image/manifest/oci_types.h"
#include "image/types/types.h"

namespace manifest {

// The acceptable platforms, best first; never empty. Only architecture, OS and variant are set, and an empty
// variant stands for an instance that declares none.
std::vector<Platform> WantedPlatforms(const SystemContext& sys);

// Whether architecture, OS and variant are equal.
bool MatchesPlatform(const Platform& image, const Platform& wanted);

// The variant of a processor, empty when there is none. `cpuinfo` is where the kernel describes ARM
// processors.
std::string CPUVariant(std::string_view os, std::string_view architecture,
                       const std::string& cpuinfo = "/proc/cpuinfo");

}  // namespace manifest
