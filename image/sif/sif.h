// The "sif" transport: reads a SIF container file as an image of one layer. The file's root file system is a
// SquashFS image; opening a source turns it into a tar archive with the help of fakeroot, unsquashfs and tar,
// in a temporary directory that stays until the source is closed.
#pragma once

#include <string>

#include "image/types/types.h"

namespace sif {

const ImageTransport& Transport();

Result<ImageReferencePtr> NewReference(const std::string& file);

}  // namespace sif
