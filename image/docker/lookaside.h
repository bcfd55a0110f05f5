// Lookaside storage: the signatures of an image as numbered files under a base URL, outside the registry. It
// can be read from the web and is written to files, which the user publishes.
#pragma once

#include <optional>
#include <vector>

#include "base/url.h"
#include "image/docker/client.h"

namespace docker {

// Where signature `index` (from 0) of the manifest is.
Result<Url> lookasideStorageURL(const Url& base, const digest::Digest& manifest, int index);

// Absent when there is no such signature.
Result<std::optional<Signature>> getOneSignature(const Context& ctx, dockerClient& client, const Url& url);
Status putOneSignature(const Url& url, const Signature& signature);
// Deletes signature `index` and those behind it, up to the first one that is missing.
Status deleteSignaturesFrom(const Url& base, const digest::Digest& manifest, int index);

}  // namespace docker
