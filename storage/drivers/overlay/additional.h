// An additional layer store is a tree that another program serves, from which a layer is taken without
// downloading or unpacking it: our "diff" becomes a link into it.
//
//   STORE/[REFERENCE in base64/]DIGEST/diff, info, blob
//
// The program learns who uses a layer from two requests that are meant to fail with ENOENT: creating "use" in
// the layer's directory, and removing that directory.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "storage/drivers/driver.h"
#include "storage/drivers/overlay/layout.h"
#include "storage/drivers/overlay/options.h"

namespace storage::drivers::overlay {

// The layer's directory in the first store that has all three files; else ErrUnknownLayer.
Result<std::string> getAdditionalLayerPath(const std::vector<additionalLayerStore>& stores,
                                           const digest::Digest& toc, const std::string& reference);
// The directory that one of our layers was made from; else ErrUnknownLayer.
Result<std::string> getAdditionalLayerPathByID(const layerDirectory& layer);

// Announces a use of the layer at that path. The driver and its layout must outlive the result.
std::unique_ptr<AdditionalLayer> useAdditionalLayer(const std::string& path, ProtoDriver& driver,
                                                    const Layout& layout);

// If the layer in this directory was made from an additional one, it no longer is, and the store is told so.
void releaseAdditionalLayerByID(const std::string& directory);

}  // namespace storage::drivers::overlay
