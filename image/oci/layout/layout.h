// The "oci" transport: a directory in the OCI image layout, which holds any number of images. Blobs and
// manifests are files named by their digest; "index.json" lists the images, told apart by a name in their
// annotations.
//
// Images share blobs, so deleting one removes only what no other image of the layout uses. Several processes
// may write images to one layout at once: each adds its own to the index. Deleting while another one writes
// may take a blob that the new image was going to share.
#pragma once

#include <string>

#include "image/types/types.h"

namespace oci::layout {

const ImageTransport& Transport();

// Without an image name: the only image of the layout, or a new one without a name.
Result<ImageReferencePtr> NewReference(const std::string& directory, const std::string& image);

// For a layout that lives only as long as an archive is read or written. It may have been unpacked from one:
// links and special files in it never lead a reader outside of the directory or make it wait. And what is
// written there need not reach the disk.
Result<ImageReferencePtr> NewTemporaryReference(const std::string& directory, const std::string& image);

struct ImageNotFoundError {
  std::string image;
  std::string Message() const;
};

}  // namespace oci::layout
