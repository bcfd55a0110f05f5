// Turns a SIF file's file system and definition into what an image is made of: one layer and a command.
#pragma once

#include <string>
#include <vector>

#include "base/context.h"
#include "image/sif/sif_file.h"

namespace sif {

struct Elements {
  std::string layer;                 // the path of the archive
  std::vector<std::string> command;  // of the image
};
// Makes "rootfs.tar" in the directory. Whatever else it needs there is removed again, and after a failure
// that file too.
Result<Elements> convertSIFToElements(const Context& ctx, const SifFile& sif, const std::string& directory);

}  // namespace sif
