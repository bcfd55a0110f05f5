/*
 * Obtains a certificate for a key by sending the authority the public key, a signature over the
 * token's subject, and the token itself. RequestCertificate builds and sends the request;
 * readAnswer takes the answer apart and checks that it fits the key. The structs describe the JSON
 * of the request, so their field names belong to the protocol and cannot be changed freely.
 */
#include "image/signature/sigstore/fulcio_client.h"

#include "base/json.h"
#include "base/text.h"
#include "image/signature/sigstore/fulcio.h"
#include "image/signature/sigstore/keys.h"
#include "image/signature/sigstore/service.h"

namespace signature::sigstore {

namespace {

struct PublicKey {
  json::Bytes content;
  std::string algorithm;
  static constexpr auto JsonFields() {
    return std::tuple(Field("content", &PublicKey::content), Field("algorithm", &PublicKey::algorithm));
  }
};
struct CertificateRequest {
  PublicKey publicKey;
  json::Bytes signedEmailAddress;  // the proof that the key is ours
  static constexpr auto JsonFields() {
    return std::tuple(Field("publicKey", &CertificateRequest::publicKey),
                      Field("signedEmailAddress", &CertificateRequest::signedEmailAddress));
  }
};

Result<Time> expiry(const X509* certificate) {
  std::tm t{};
  // The broken-down time is in UTC, which is why timegm turns it into seconds; mktime would read
  // it as local time and shift the expiry by the zone's offset.
  if (ASN1_TIME_to_tm(X509_get0_notAfter(certificate), &t) != 1) return crypto::LastError();
  return Time::FromUnix(timegm(&t));
}

Result<FulcioCertificate> readAnswer(const Answer& answer, const EVP_PKEY* key) {
  if (answer.status != 201) return Unexpected(answer);
  if (answer.headers.Has("SCT")) TRY(FromBase64(answer.headers.Get("SCT")), "decoding the SCT header");
  std::string_view chain = answer.body;
  // TakePem moves `chain` past the block it takes. Of a body with three certificates the first
  // ends up in `leaf`, and the text of the other two is what remains in `chain`.
  const auto leaf = crypto::TakePem(chain);
  const auto certificates = CertificatesFromPem(answer.body);
  if (!leaf || certificates.empty()) return Errorf("the answer holds no certificate");
  // A signature with another key's certificate would never verify.
  if (EVP_PKEY_eq(X509_get0_pubkey(certificates[0].get()), key) != 1) {
    // EVP_PKEY_eq gives 0 for different keys and a negative number for keys it cannot compare;
    // both end here.
    return Errorf("the certificate is not for the key that was sent");
  }
  const Time expires = TRY(expiry(certificates[0].get()));
  return FulcioCertificate{MakePem(leaf->type, leaf->der.Reveal()), std::string(chain), expires};
}

}  // namespace

Result<FulcioCertificate> RequestCertificate(const Context& ctx, const Url& fulcio, const IDToken& token,
                                             EVP_PKEY* key) {
  CertificateRequest body;
  // Signs the subject exactly as the token reader chose it: the e-mail address if the token has
  // one, otherwise the sub claim.
  body.signedEmailAddress = TRY(Sign(key, token.subject), "Error signing key ownership proof");
  body.publicKey.content = TRY(crypto::PublicKeyDer(key), "converting public key to ASN.1");
  // Stated without a look at the key, so callers must pass an ECDSA key, such as GenerateKey()
  // makes.
  body.publicKey.algorithm = "ecdsa";
  const Answer answer = TRY(Ask(ctx, {.method = "POST",
                                      .url = Below(fulcio, "/api/v1/signingCert"),
                                      .headers = {{"Authorization", "Bearer " + token.raw.Reveal()},
                                                  {"Content-Type", "application/json"},
                                                  {"Accept", "application/pem-certificate-chain"}},
                                      .text = json::Encode(body)}),
                            "obtaining certificate from Fulcio");
  return TRY(readAnswer(answer, key), "obtaining certificate from Fulcio");
}

}  // namespace signature::sigstore
