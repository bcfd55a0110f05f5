// The "pellam" transport: images in the image streams of a kelvra cluster. Their data is in the cluster's
// registry and is read and written as that of any registry; which image a tag means, and the signatures, come
// from the cluster's API.
#pragma once

#include "image/types/types.h"

namespace kelvra {

const ImageTransport& Transport();

// A name of the form host/namespace/stream:tag.
Result<ImageReferencePtr> NewReference(const reference::Named& name);

}  // namespace kelvra
