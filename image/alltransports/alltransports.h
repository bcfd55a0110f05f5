// Every transport that this build has, and full image names: "transport:reference".
#pragma once

#include <string_view>

#include "image/types/types.h"

namespace alltransports {

// Called once by `main`, before the command line is parsed.
void Register();

Result<ImageReferencePtr> ParseImageName(std::string_view name);
// The transport named by what stands before the first colon; null when there is none.
const ImageTransport* TransportFromImageName(std::string_view name);

}  // namespace alltransports
