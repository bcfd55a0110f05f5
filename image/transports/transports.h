// The transports by name: what stands before the first colon of a full image name. Filled by explicit calls
// at program start and only read afterwards.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "image/types/types.h"

namespace transports {

// Transports are process-wide values. A name that is taken already ends the program.
void Register(const ImageTransport& transport);
const ImageTransport* Get(std::string_view name);  // null when unknown
std::string ImageName(const ImageReference& reference);
// Whether `file` is one of the reference's LocalPaths, by whatever links and mounts.
bool IsStoredIn(const ImageReference& reference, const std::string& file);
std::vector<std::string> ListNames();  // sorted, without deprecated ones

// Stands for a transport that is known but not in this build: it refuses every reference and accepts every
// policy scope.
std::unique_ptr<ImageTransport> NewStubTransport(std::string name);

}  // namespace transports
