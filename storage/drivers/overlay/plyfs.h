// Layers as plyfs images. The "diff" of such a layer only holds contents, named by their digests; names,
// owners and modes stand in a read-only EROFS image, whose files point at those contents. The program
// "mkplyfs" builds it from the layer's table of contents.
#pragma once

#include <string>

#include "base/error.h"
#include "storage/chunked/dump/dump.h"
#include "storage/drivers/overlay/layout.h"

namespace storage::drivers::overlay {

// The directory of the layer's image. A layer has one exactly if this exists.
inline std::string getPlyfsData(const layerDirectory& layer) { return layer / "plyfs-data"; }

// The path of "mkplyfs", looked up once a process.
const Result<std::string>& getPlyFsHelper();

// Builds the image in a directory that has none, and seals it where the file system can.
Status generatePlyFsBlob(const chunked::dump::VerityDigests& verity, const chunked::format::TOC& toc,
                         const std::string& directory);

// Mounts the directory's image, from a loop device that goes away with the mount.
Status mountPlyfsBlob(const std::string& directory, const std::string& target);

}  // namespace storage::drivers::overlay
