// The "dir" transport: one image as a plain directory of files, for people to look into and for tools that
// copy files. "manifest.json" is the manifest, each blob is a file named by its digest, "signature-1" and so
// on are the signatures, and "version" marks the directory as ours.
#pragma once

#include <string>

#include "image/types/types.h"

namespace directory {

const ImageTransport& Transport();

Result<ImageReferencePtr> NewReference(const std::string& path);

}  // namespace directory
