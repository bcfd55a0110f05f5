// The "oci-archive" transport: an OCI image layout (image/oci/layout) packed into one tar file. To read an
// image the file is unpacked into a temporary directory, to write one it is packed from there; the directory
// is gone when the source or destination is closed. A new archive holds only the image just written.
//
// What is unpacked comes from somebody else: nothing in it leads a reader to files of this machine.
#pragma once

#include <string>

#include "image/types/types.h"

namespace oci::archive {

const ImageTransport& Transport();

Result<ImageReferencePtr> NewReference(const std::string& file, const std::string& image);

struct ImageNotFoundError {
  std::string image;
  std::string Message() const;
};

struct ArchiveFileNotFoundError {
  std::string path;
  std::string Message() const;
};

}  // namespace oci::archive
