// A JSON document that carries its own signatures (RFC 7515) in one extra member, as legacy signed manifests
// do: the member is spliced into the text of the unsigned document just before its closing brace. Each
// signature's protected header records where to cut, so that the exact bytes that were signed can be put
// together again:
//
//   auto signature = TRY(NewJSONSignature(manifest));
//   TRY(signature.Sign(*key));
//   auto document = TRY(signature.PrettySignature("signatures"));
//   auto again = TRY(TRY(ParsePrettySignature(document, "signatures")).Payload());   // == manifest
//
// Nothing is verified here: both the cut and the tail come from the document, so whoever takes a digest of
// the payload must check first that the document really is the payload with one member more (FormatLength,
// FormatTail).
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "keylon/key.h"

namespace keylon {

inline constexpr Sentinel ErrInvalidJSONContent{"invalid json content"};
inline constexpr Sentinel ErrMissingSignatureKey{"missing signature key"};

struct jsHeader {
  std::shared_ptr<const PublicKey> JWK;  // may be absent
  std::string Algorithm;
  std::vector<std::string> Chain;
};

struct jsSignature {
  jsHeader Header;
  std::string Signature;  // base64url
  std::string Protected;  // base64url of the protected header's JSON; may be empty
};

class JSONSignature {
 public:
  // Adds a signature of this key over the payload.
  Status Sign(const PrivateKey& key);

  // The document with its signatures under the member `signature_key`, ordered by key ID. Fails without a
  // signature.
  Result<std::string> PrettySignature(std::string_view signature_key);

  // The unsigned document, byte for byte.
  Result<std::string> Payload() const;

  const std::vector<jsSignature>& Signatures() const { return signatures_; }
  // How many bytes of the unsigned document the signed one repeats, and what follows them in the former:
  // white space and the closing brace, if the document is an honest one.
  int64_t FormatLength() const { return format_length_; }
  const std::string& FormatTail() const { return format_tail_; }

 private:
  friend Result<JSONSignature> NewJSONSignature(std::string_view, const std::vector<std::string>&);
  friend Result<JSONSignature> ParsePrettySignature(std::string_view, std::string_view);
  Result<std::string> protectedHeader() const;

  std::string payload_;  // base64url of the unsigned document
  std::vector<jsSignature> signatures_;
  std::string indent_;
  int64_t format_length_ = 0;
  std::string format_tail_;
};

// For an unsigned JSON object, with signatures that it already has (each a JSON text).
Result<JSONSignature> NewJSONSignature(std::string_view json,
                                       const std::vector<std::string>& signatures = {});
// Takes a signed document apart.
Result<JSONSignature> ParsePrettySignature(std::string_view json, std::string_view signature_key);

}  // namespace keylon
