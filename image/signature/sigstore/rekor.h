// What the Rekor transparency log promises about a signature: a signed entry timestamp (SET). It says that
// the log took an entry with this signature, by this key, over this payload, at this time. That is how a
// certificate that was valid for ten minutes can be judged years later.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto.h"
#include "base/error.h"
#include "base/json.h"

namespace signature::sigstore {

// The members are written in the order of their names, as the log signs them.
struct UntrustedRekorPayload {
  json::Bytes Body;  // the entry, a JSON text
  int64_t IntegratedTime = 0;
  std::string LogID;
  int64_t LogIndex = 0;
  static constexpr auto JsonFields() {
    using T = UntrustedRekorPayload;
    return std::tuple(Field("body", &T::Body), Field("integratedTime", &T::IntegratedTime),
                      Field("logID", &T::LogID), Field("logIndex", &T::LogIndex));
  }
  static Result<UntrustedRekorPayload> Decode(std::string_view text);
};

struct UntrustedRekorSET {
  json::Raw UntrustedPayload;
  json::Bytes UntrustedSignedEntryTimestamp;
  static constexpr auto JsonFields() {
    using T = UntrustedRekorSET;
    return std::tuple(Field("Payload", &T::UntrustedPayload),
                      Field("SignedEntryTimestamp", &T::UntrustedSignedEntryTimestamp));
  }
  static Result<UntrustedRekorSET> Decode(std::string_view text);
};

// The log entry of one signature, written as the log wants it.
std::string MakeHashedrekord(std::string_view key_or_certificate_pem, std::string_view signature,
                             std::string_view payload);

// When one of the logs took this signature (standard base64) of this payload by this key or certificate, in
// seconds since 1970. Every failure is an InvalidSignatureError.
Result<int64_t> VerifyRekorSET(const std::vector<crypto::Key>& log_keys, std::string_view set,
                               std::string_view key_or_certificate_pem, std::string_view base64_signature,
                               std::string_view payload);

}  // namespace signature::sigstore
