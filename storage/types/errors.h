// The failures of the local store that callers tell apart, with Error::Is.
#pragma once

#include "base/error.h"

namespace storage {

// Inline makes each of these constants one object in the whole program, whichever source files
// include the header. References to it and its address therefore agree everywhere.
inline constexpr Sentinel ErrLayerNotKnown{"layer not known"};
inline constexpr Sentinel ErrImageNotKnown{"image not known"};
inline constexpr Sentinel ErrContainerNotKnown{"container not known"};
// Can come as the cause inside WithValue (records.h). Is still finds it there, and ValueOf gives
// the record that holds the ID already.
inline constexpr Sentinel ErrIDInUse{"that ID is already in use"};
inline constexpr Sentinel ErrNameInUse{"that name is already in use"};
// A different object from ErrLayerNotKnown, so a caller can tell an unknown Parent from an unknown
// layer ID.
inline constexpr Sentinel ErrParentNotKnown{"parent of layer not known"};
inline constexpr Sentinel ErrParentLayerIsContainer{"would-be parent layer is a container"};
inline constexpr Sentinel ErrReadOnlyStore{"called a write method on a read-only store"};
inline constexpr Sentinel ErrSizeNotKnown{"size is not known"};
inline constexpr Sentinel ErrDigestNotKnown{"could not compute digest of item"};
inline constexpr Sentinel ErrBadBigDataName{"not a valid name for a big data item"};
inline constexpr Sentinel ErrLayerIsNotMounted{"layer is not mounted"};
// A layer's record does not list its children. They show only in the Parent field of other layers.
inline constexpr Sentinel ErrLayerHasChildLayers{"layer has children"};
// The link is Container::LayerID; the layer's own record says nothing of it.
inline constexpr Sentinel ErrLayerInUseByContainer{"layer is in use by a container"};
// An image can name a layer in two fields, TopLayer and MappedTopLayers. The layers further down
// are reached only through Parent.
inline constexpr Sentinel ErrLayerInUseByImage{"layer is in use by an image"};
// The link is Container::ImageID, which may be empty, so a container need not hold any image.
inline constexpr Sentinel ErrImageInUseByContainer{"image is in use by a container"};
// Concerns names that clash within a store that is read-only, whereas ErrNameInUse speaks of a
// name that is taken.
inline constexpr Sentinel ErrLayerNameClash{"read-only layer store assigns the same name to multiple layers"};
inline constexpr Sentinel ErrImageNameClash{"read-only image store assigns the same name to multiple images"};
inline constexpr Sentinel ErrOperationNotSupported{"not supported"};
inline constexpr Sentinel ErrBadIDMappings{"invalid mappings specified"};
inline constexpr Sentinel ErrMissingStoreOptions{"missing necessary StoreOptions"};
inline constexpr Sentinel ErrLoadingMetadata{"error loading storage metadata"};
inline constexpr Sentinel ErrIDNotALayer{"identifier is not a layer"};
inline constexpr Sentinel ErrIDNotAnImage{"identifier is not an image"};
inline constexpr Sentinel ErrIDNotAContainer{"identifier is not a container"};
inline constexpr Sentinel ErrIDNotALayerImageOrContainer{"identifier is not a layer, image, or container"};
inline constexpr Sentinel ErrNotEnoughUnusedIDs{"not enough unused IDs in user namespace"};

// What Store::Check reports.
inline constexpr Sentinel ErrLayerNotAccountedFor{"layer in lower level storage driver not accounted for"};
inline constexpr Sentinel ErrLayerNotReferenced{"layer not referenced by any images or containers"};
inline constexpr Sentinel ErrLayerContentIncorrectDigest{"layer content incorrect digest"};
inline constexpr Sentinel ErrLayerContentIncorrectSize{"layer content incorrect size"};
inline constexpr Sentinel ErrLayerContentModified{"layer content modified"};
// Layers have no counterpart to the two "incorrect size" errors for data items below: a Layer
// records only BigDataNames, while Image and Container record BigDataSizes as well.
inline constexpr Sentinel ErrLayerDataItemMissing{"layer data item is missing"};
inline constexpr Sentinel ErrLayerMissing{"layer is missing"};
inline constexpr Sentinel ErrImageLayerMissing{"image layer is missing"};
inline constexpr Sentinel ErrImageDataItemMissing{"image data item is missing"};
inline constexpr Sentinel ErrImageDataItemIncorrectSize{"image data item has incorrect size"};
inline constexpr Sentinel ErrImageMissing{"image missing"};
inline constexpr Sentinel ErrContainerDataItemMissing{"container data item is missing"};
inline constexpr Sentinel ErrContainerDataItemIncorrectSize{"container data item has incorrect size"};

// Second names of the same values.
inline constexpr const Sentinel& ErrIDNotARecord = ErrIDNotALayerImageOrContainer;
// These are references and not copies. A copy would be a second object with the same text, which a
// comparison by address would tell apart from the first.
inline constexpr const Sentinel& ErrDriverLayerUnaccounted = ErrLayerNotAccountedFor;
inline constexpr const Sentinel& ErrLayerWithoutUsers = ErrLayerNotReferenced;
inline constexpr const Sentinel& ErrLayerDigestMismatch = ErrLayerContentIncorrectDigest;
inline constexpr const Sentinel& ErrLayerSizeMismatch = ErrLayerContentIncorrectSize;
inline constexpr const Sentinel& ErrLayerContentChanged = ErrLayerContentModified;
inline constexpr const Sentinel& ErrLayerBigDataMissing = ErrLayerDataItemMissing;
inline constexpr const Sentinel& ErrLayerAbsent = ErrLayerMissing;
inline constexpr const Sentinel& ErrImageLayerAbsent = ErrImageLayerMissing;
inline constexpr const Sentinel& ErrImageBigDataMissing = ErrImageDataItemMissing;
inline constexpr const Sentinel& ErrImageBigDataSizeMismatch = ErrImageDataItemIncorrectSize;
inline constexpr const Sentinel& ErrImageAbsent = ErrImageMissing;
inline constexpr const Sentinel& ErrContainerBigDataMissing = ErrContainerDataItemMissing;
inline constexpr const Sentinel& ErrContainerBigDataSizeMismatch = ErrContainerDataItemIncorrectSize;
// The only second name here for an error from the first group besides ErrIDNotARecord; the others
// stand for results of the check.
inline constexpr const Sentinel& ErrItemDigestFailed = ErrDigestNotKnown;

}  // namespace storage
