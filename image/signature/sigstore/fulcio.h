// Certificates of the Fulcio authority. They are valid for minutes, and say who logged in at which issuer to
// get one.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto.h"
#include "base/error.h"

namespace signature::sigstore {

// Whom to believe, and whom they must have certified.
struct fulcioTrustRoot {
  crypto::Owner<X509_STORE, X509_STORE_free> caCertificates;
  std::string oidcIssuer;
  std::string subjectEmail;

  // The key of the certificate, if it was good at this time (in seconds since 1970). `chain` holds what the
  // authority sent with it and may be empty. Every failure is an InvalidSignatureError.
  Result<crypto::Key> verifyFulcioCertificateAtTime(int64_t time, std::string_view certificate,
                                                    std::string_view chain) const;
};

// The same for the moment at which a log took the signature.
Result<crypto::Key> verifyRekorFulcio(const std::vector<crypto::Key>& log_keys, const fulcioTrustRoot& root,
                                      std::string_view set, std::string_view base64_signature,
                                      std::string_view certificate, std::string_view chain,
                                      std::string_view payload);

// The certificates in a PEM text; other blocks are passed over.
std::vector<crypto::Certificate> CertificatesFromPem(std::string_view pem);

// Where the holder of the certificate logged in.
Result<std::string> fulcioIssuerInCertificate(const X509* certificate);

}  // namespace signature::sigstore
