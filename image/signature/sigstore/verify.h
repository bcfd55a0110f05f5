// A sigstore signature is a payload (see ../payload.h) with annotations: the signature proper, and what may
// prove who made it.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto.h"
#include "base/digest.h"
#include "base/error.h"
#include "image/signature/common/payload.h"

namespace signature::sigstore {

// Other attachments of an image have other types.
inline constexpr std::string_view kSignatureMIMEType = "application/vnd.dev.cosign.simplesigning.v1+json";

inline constexpr const char* kSignatureAnnotation = "dev.cosignproject.cosign/signature";
inline constexpr const char* kCertificateAnnotation = "dev.sigstore.cosign/certificate";
inline constexpr const char* kChainAnnotation = "dev.sigstore.cosign/chain";
inline constexpr const char* kSETAnnotation = "dev.sigstore.cosign/bundle";

// Asked in this order, once the signature has been checked.
struct SigstorePayloadRules {
  std::function<Status(const digest::Digest&)> CheckManifestDigest;
  std::function<Status(const std::string&)> CheckDockerReference;
};

// Checks that one of the keys has signed the payload, and then what it says.
Result<UntrustedPayload> VerifySigstorePayload(const std::vector<crypto::Key>& keys, std::string_view payload,
                                               std::string_view base64_signature,
                                               const SigstorePayloadRules& rules);

}  // namespace signature::sigstore
