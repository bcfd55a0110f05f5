// The "docker" transport: images in container registries.
//
//   docker_transport.h  references                 client.h        one registry, for all that is below
//   source.h            reading an image           auth.cc         its tokens
//   destination.h       writing one                challenges.h    what credentials it wants
//   image.h             an image with its tags     errors.h        what it refuses
//   signatures.cc       signatures, in general     ranged.cc       fetching parts of a blob
//   attachments.cc      those kept as an image     body_reader.h   going on where a download broke off
//   lookaside.h         those kept elsewhere       registries_d.h  where signatures are kept
//
// reference/ has the names of images, config/ the credentials, policyconfiguration/ the scopes of the policy,
// and tarfile/ the format that archive/ and daemon/ share.
#pragma once

#include <string>
#include <vector>

#include "image/types/types.h"

namespace docker {

const ImageTransport& Transport();

// The name must have a tag or a digest, and not both.
Result<ImageReferencePtr> NewReference(const reference::Named& name);
// A repository alone, for images whose digest the writer learns only at the end. Such a reference can be
// written but not read.
Result<ImageReferencePtr> NewReferenceUnknownDigest(const reference::Named& name);

// All tags of the reference's repository, in the registry's order. Fails for references of other transports.
Result<std::vector<std::string>> GetRepositoryTags(const Context& ctx, const SystemContext& sys,
                                                   const ImageReference& ref);

// Whether a tag stands for the signatures of another image, which are read and written with that one.
// registries.d has to say so for its name, or for a place where it may be read.
Result<bool> HoldsSignatures(const SystemContext& sys, const ImageReference& ref);

// Whether these signatures are also read with that image, by the setting of the place that answers for it.
Result<bool> SignaturesGoWithImage(const Context& ctx, const SystemContext& sys, const ImageReference& ref);

// Tries a user name and password against a registry ("host[:port]"). A refusal is an
// ErrUnauthorizedForCredentials.
Status CheckAuth(const Context& ctx, const SystemContext& sys, const std::string& username,
                 const Secret& password, const std::string& registry);

// The registry, or its token server, did not accept the credentials.
struct ErrUnauthorizedForCredentials {
  std::string cause;
  std::string Message() const { return "unable to retrieve auth token: invalid username/password: " + cause; }
};

// A name for a new signature of an image, as a signature API wants it: the image's digest, "@" and 32 random
// hexadecimal digits.
Result<std::string> RandomSignatureName(std::string_view image);

}  // namespace docker
