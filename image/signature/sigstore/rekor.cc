#include "image/signature/sigstore/rekor.h"

#include <algorithm>

#include "base/digest.h"
#include "base/text.h"
#include "image/signature/common/errors.h"
#include "image/signature/sigstore/canonical_json.h"
#include "image/signature/sigstore/keys.h"

namespace signature::sigstore {

namespace {

template <class... Args>
Error refuse(fmt::format_string<Args...> format, Args&&... args) {
  return Refuse<InvalidSignatureError>(format, std::forward<Args>(args)...);
}

// ---- The entry: "hashedrekord" 0.0.1 ----

constexpr std::string_view kKind = "hashedrekord", kVersion = "0.0.1";

struct HashValue {
  std::optional<std::string> algorithm, value;
  static constexpr auto JsonFields() {
    return std::tuple(Field("algorithm", &HashValue::algorithm), Field("value", &HashValue::value));
  }
};
struct SignedData {
  std::optional<HashValue> hash;
  static constexpr auto JsonFields() { return std::tuple(Field("hash", &SignedData::hash)); }
};
struct KeyContent {
  json::Bytes content;
  static constexpr auto JsonFields() { return std::tuple(Field("content", &KeyContent::content)); }
};
struct EntrySignature {
  json::Bytes content;
  std::optional<KeyContent> publicKey;
  static constexpr auto JsonFields() {
    return std::tuple(Field("content", &EntrySignature::content),
                      Field("publicKey", &EntrySignature::publicKey));
  }
};
struct Spec {
  std::optional<SignedData> data;
  std::optional<EntrySignature> signature;
  static constexpr auto JsonFields() {
    return std::tuple(Field("data", &Spec::data), Field("signature", &Spec::signature));
  }
};
template <class SpecForm>
struct Entry {
  std::string apiVersion, kind;
  SpecForm spec;
  static constexpr auto JsonFields() {
    return std::tuple(Field("apiVersion", &Entry::apiVersion), Field("kind", &Entry::kind),
                      Field("spec", &Entry::spec));
  }
};

Result<Spec> readEntry(std::string_view body) {
  const auto entry = json::Decode<Entry<json::Raw>>(body);
  if (!entry) return refuse("decoding the body of a Rekor SET payload: {}", entry.error());
  if (entry->kind != kKind) {
    return refuse("decoding the body of a Rekor SET payload: unexpected kind {}", Quote(entry->kind));
  }
  if (entry->apiVersion.empty()) return refuse("missing Rekor SET Payload API version");
  if (entry->apiVersion != kVersion) {
    return refuse("unsupported Rekor SET Payload hashedrekord version {}", Quote(entry->apiVersion));
  }
  const auto spec = json::Decode<Spec>(entry->spec.Empty() ? "null" : entry->spec.text);
  if (!spec) return refuse("decoding hashedrekod spec: {}", spec.error());
  return *spec;
}

// The one PEM block that a text consists of. `name` is for messages.
Result<std::string> onlyBlock(std::string_view pem, std::string_view name) {
  const auto block = crypto::TakePem(pem);
  if (!block) return refuse("{} is not in PEM format", name);
  if (!pem.empty()) return refuse("{} has trailing data", name);
  return block->der.Reveal();
}

Status compareKey(const EntrySignature& entry, std::string_view key_or_certificate_pem) {
  if (!entry.publicKey) return refuse("Missing \"signature.publicKey\" field in hashedrekord");
  const std::string logged = TRY(onlyBlock(entry.publicKey->content, "publicKey in Rekor SET"));
  const std::string wanted = TRY(
      onlyBlock(key_or_certificate_pem, "public key or cert to be matched against publicKey in Rekor SET"));
  if (logged != wanted) return refuse("publicKey in Rekor SET does not match");
  return {};
}

Status compareSignature(const EntrySignature& entry, std::string_view base64_signature) {
  const auto signature = FromBase64(base64_signature);
  if (!signature) return refuse("decoding signature base64: {}", signature.error());
  if (entry.content == *signature) return {};
  return refuse("signature in Rekor SET does not match: {} vs. {}", Quote(entry.content), Quote(*signature));
}

Status compareData(const std::optional<SignedData>& data, std::string_view payload) {
  if (!data) return refuse("Missing \"data\" field in hashedrekord");
  if (!data->hash) return refuse("Missing \"data.hash\" field in hashedrekord");
  const HashValue& hash = *data->hash;
  if (!hash.algorithm) return refuse("Missing \"data.hash.algorithm\" field in hashedrekord");
  if (*hash.algorithm != "sha256") {
    return refuse("Unexpected \"data.hash.algorithm\" value {}", Quote(*hash.algorithm));
  }
  if (!hash.value) return refuse("Missing \"data.hash.value\" field in hashedrekord");
  const auto sum = FromHex(*hash.value);
  if (!sum) return refuse("Invalid \"data.hash.value\" field in hashedrekord: {}", sum.error());
  digest::Hasher hasher;
  hasher.Update(payload);
  if (*sum != hasher.Bytes()) return refuse("payload in Rekor SET does not match");
  return {};
}

}  // namespace

Result<UntrustedRekorPayload> UntrustedRekorPayload::Decode(std::string_view text) {
  UntrustedRekorPayload payload;
  const Status status = json::DecodeStrict(text, {{"body", json::Into(payload.Body)},
                                                  {"integratedTime", json::Into(payload.IntegratedTime)},
                                                  {"logIndex", json::Into(payload.LogIndex)},
                                                  {"logID", json::Into(payload.LogID)}});
  if (!status) return As<InvalidSignatureError>(status.error());
  return payload;
}

Result<UntrustedRekorSET> UntrustedRekorSET::Decode(std::string_view text) {
  UntrustedRekorSET set;
  const Status status =
      json::DecodeStrict(text, {{"SignedEntryTimestamp", json::Into(set.UntrustedSignedEntryTimestamp)},
                                {"Payload", json::Into(set.UntrustedPayload)}});
  if (!status) return As<InvalidSignatureError>(status.error());
  return set;
}

std::string MakeHashedrekord(std::string_view key_or_certificate_pem, std::string_view signature,
                             std::string_view payload) {
  Entry<Spec> entry{std::string(kVersion), std::string(kKind), {}};
  entry.spec.data.emplace().hash = HashValue{"sha256", std::string(digest::FromBytes(payload).Encoded())};
  entry.spec.signature.emplace().content = std::string(signature);
  entry.spec.signature->publicKey.emplace().content = std::string(key_or_certificate_pem);
  return json::Encode(entry);
}

Result<int64_t> VerifyRekorSET(const std::vector<crypto::Key>& log_keys, std::string_view set,
                               std::string_view key_or_certificate_pem, std::string_view base64_signature,
                               std::string_view payload) {
  const UntrustedRekorSET untrusted = TRY(UntrustedRekorSET::Decode(set));
  const auto canonical = CanonicalJson(untrusted.UntrustedPayload.text);
  if (!canonical) return refuse("canonicalizing Rekor SET JSON: {}", canonical.error());
  const bool genuine = std::any_of(log_keys.begin(), log_keys.end(), [&](const crypto::Key& key) {
    return Verify(key.get(), untrusted.UntrustedSignedEntryTimestamp, *canonical).has_value();
  });
  if (!genuine) return refuse("cryptographic signature verification of Rekor SET failed");

  // From here on the log has said it; what is left is whether it speaks of this signature.
  const auto logged = UntrustedRekorPayload::Decode(*canonical);
  if (!logged) return refuse("parsing Rekor SET payload: {}", logged.error());
  const Spec entry = TRY(readEntry(logged->Body));
  if (!entry.signature) return refuse("Missing \"signature\" field in hashedrekord");
  TRY(compareKey(*entry.signature, key_or_certificate_pem));
  TRY(compareSignature(*entry.signature, base64_signature));
  TRY(compareData(entry.data, payload));
  return logged->IntegratedTime;
}

}  // namespace signature::sigstore
