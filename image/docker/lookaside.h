// Lookaside storage: the signatures of an image as numbered files under a base URL, outside the registry. It
// can be read from the web and is written to files, which the user publishes.
#pragma once

#include <optional>
#include <vector>

#include "base/time.h"
#include "base/url.h"
#include "image/docker/client.h"

namespace docker {

constexpr int kMostSignatures = 128;  // more than a server would have by intention

// Where signature `index` (from 0) of the manifest is.
Result<Url> lookasideStorageURL(const Url& base, const digest::Digest& manifest, int index);

// Absent when there is no such signature.
Result<std::optional<Signature>> getOneSignature(const Context& ctx, dockerClient& client, const Url& url);

// One digest can have several names, and registries can share a lookaside. So these two change the signatures
// of some names only; the others stay, but for files that are no signatures.

// Puts new signatures in place of those for the same names, else behind all. Refuses more than can be read.
// What others have put after `start`, when their signatures were not known yet, stays beside them.
Status putSignaturesToLookaside(const Context& ctx, const Url& base, const digest::Digest& manifest,
                                const std::vector<Signature>& signatures, const Time& start);
// Deletes those for images of the repository.
Status deleteSignaturesFromLookaside(const Context& ctx, const Url& base, const digest::Digest& manifest,
                                     const std::string& repository);

}  // namespace docker
