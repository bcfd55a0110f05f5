// The "docker-daemon" transport: images inside a Docker engine, moved through its API as archives
// (image/docker/tarfile). An image is loaded while it is still being written; one that is read is first
// copied into a temporary file.
#pragma once

#include <optional>
#include <string_view>

#include "image/types/types.h"

namespace docker::daemon {

const ImageTransport& Transport();

// "sha256:" and 64 digits for an image ID, else a name with a tag or a digest.
Result<ImageReferencePtr> ParseReference(std::string_view text);
// One of an ID (a sha256 digest) and a name.
Result<ImageReferencePtr> NewReference(const digest::Digest& id, const std::optional<reference::Named>& name);

}  // namespace docker::daemon
