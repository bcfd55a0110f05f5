/*
 * Builds, writes and parses the JSON document that a signature covers. Decode lets read split the
 * text into its critical and optional parts, each kept raw until its own reader fills in the one
 * payload; a failure on the way drops that payload and leaves as an InvalidSignatureError. New and
 * Encode go the other way for signing. Both directions need the same PayloadFormat, because Encode
 * writes its type text and readCritical compares it.
 */
#include "image/signature/common/payload.h"

#include "base/json.h"
#include "base/text.h"
#include "base/time.h"
#include "image/signature/common/errors.h"
#include "image/types/version.h"

namespace signature {

namespace {

constexpr const char* kManifestDigest = "docker-manifest-digest";
constexpr const char* kReference = "docker-reference";

// Whoever signs may add what they like here.
Status readOptional(std::string_view data, UntrustedPayload& payload) {
  std::optional<json::Number> timestamp;
  TRY(json::DecodeStrict(data, [&](const std::string& name) -> json::Target {
    // The string is created only when the member turns up, so an absent creator stays distinct
    // from an empty one.
    if (name == "creator") return json::Into(payload.CreatorID.emplace());
    if (name == "timestamp") return json::Into(timestamp);
    return [](std::string_view) { return Status(); };
  }));
  if (!timestamp) return {};
  // The number is converted only after decoding, so that a value such as 1.5 is refused with a
  // message of its own and not rounded.
  const auto seconds = timestamp->Integer<int64_t>();
  if (!seconds) return Refuse<InvalidSignatureError>("Field optional.timestamp is not is not an integer");
  payload.Timestamp = *seconds;
  return {};
}

Status readCritical(const PayloadFormat& format, std::string_view data, UntrustedPayload& payload) {
  std::string type, digest;
  json::Raw image, identity;
  TRY(json::DecodeStrict(
      data, {{"type", json::Into(type)}, {"image", json::Into(image)}, {"identity", json::Into(identity)}}));
  // The type is compared before anything is read from image or identity, so a document of another
  // format is reported as that.
  if (type != format.type) return Refuse<InvalidSignatureError>("Unrecognized signature type {}", type);
  TRY(json::DecodeStrict(image.text, {{kManifestDigest, json::Into(digest)}}));
  const auto valid = digest::Parse(digest);
  if (!valid) {
    return Refuse<InvalidSignatureError>("invalid {} value {}: {}", kManifestDigest, Quote(digest),
                                         valid.error());
  }
  payload.DockerManifestDigest = *valid;
  return json::DecodeStrict(identity.text, {{kReference, json::Into(payload.DockerReference)}});
}

Status read(const PayloadFormat& format, std::string_view data, UntrustedPayload& payload) {
  TRY(json::Check(data));
  json::Raw critical, optional;
  TRY(json::DecodeStrict(data, {{"critical", json::Into(critical)}, {"optional", json::Into(optional)}}));
  // With kSigstorePayload a null here is skipped and leaves creator and timestamp unset; with
  // kSimpleSigningPayload even a null goes to the strict reader.
  if (!format.null_optional || !optional.IsNull()) TRY(readOptional(optional.text, payload));
  return readCritical(format, critical.text, payload);
}

}  // namespace

UntrustedPayload UntrustedPayload::New(const PayloadFormat& format, digest::Digest digest,
                                       std::string reference) {
  // The creator text of a format ends in its own separator, a space or a slash, so the version is
  // appended directly.
  return {.DockerManifestDigest = std::move(digest),
          .DockerReference = std::move(reference),
          .CreatorID = std::string(format.creator) + std::string(kLibraryVersion),
          .Timestamp = Time::Now().Unix()};
}

Result<std::string> UntrustedPayload::Encode(const PayloadFormat& format) const {
  if (DockerManifestDigest.Empty() || DockerReference.empty()) {
    return Errorf("Unexpected empty signature content");
  }
  using Object = json::Value::Object;
  // Fields that are not set are left out. With neither of them the member is still written, as an
  // empty object and not as null.
  Object optional;
  if (CreatorID) optional["creator"] = *CreatorID;
  if (Timestamp) optional["timestamp"] = *Timestamp;
  return json::Encode(json::Value(Object{
      {"critical", Object{{"identity", Object{{kReference, DockerReference}}},
                          {"image", Object{{kManifestDigest, DockerManifestDigest.String()}}},
                          {"type", std::string(format.type)}}},
      {"optional", optional},
  }));
}

Result<UntrustedPayload> UntrustedPayload::Decode(const PayloadFormat& format, std::string_view data) {
  UntrustedPayload payload;
  if (const Status status = read(format, data, payload); !status) {
    return As<InvalidSignatureError>(status.error());
  }
  return payload;
}

}  // namespace signature
