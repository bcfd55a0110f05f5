// What a signature is over: a small document that binds the digest of a manifest to the name of an image.
// Simple signing and sigstore use the same one, but for the text that tells them apart.
//
//   {"critical":{"identity":{"docker-reference":"docker.io/library/busybox:latest"},
//                "image":{"docker-manifest-digest":"sha256:…"},"type":"…"},
//    "optional":{"creator":"…","timestamp":1798269495}}
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/digest.h"
#include "base/error.h"

namespace signature {

struct PayloadFormat {
  std::string_view type;
  std::string_view creator;    // what this tool calls itself there; its version follows
  bool null_optional = false;  // whether "optional" may be null
};
inline constexpr PayloadFormat kSimpleSigningPayload{"pellam container signature", "pellam "};
inline constexpr PayloadFormat kSigstorePayload{"cosign container image signature", "vantor/image ", true};

// Claims, whoever made them: what is read from a payload counts only after the signature has been checked.
struct UntrustedPayload {
  digest::Digest DockerManifestDigest;
  std::string DockerReference;
  std::optional<std::string> CreatorID;
  std::optional<int64_t> Timestamp;  // seconds since 1970

  // For signing: made by this tool, now.
  static UntrustedPayload New(const PayloadFormat& format, digest::Digest digest, std::string reference);

  // "Unexpected empty signature content" without a digest or a reference.
  Result<std::string> Encode(const PayloadFormat& format) const;
  // Every failure is an InvalidSignatureError. The reference is not looked at.
  static Result<UntrustedPayload> Decode(const PayloadFormat& format, std::string_view data);
};

}  // namespace signature
