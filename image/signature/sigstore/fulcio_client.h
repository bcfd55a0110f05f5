// The client of the authority that gives short-lived certificates to those who have logged in.
#pragma once

#include <string>

#include "base/context.h"
#include "base/crypto.h"
#include "base/time.h"
#include "base/url.h"
#include "image/signature/sigstore/oidc.h"

namespace signature::sigstore {

struct FulcioCertificate {
  std::string certificate;  // PEM
  std::string chain;        // PEM, what the authority sent with it; may be empty
  Time expires;             // minutes from now
};

// Has the authority certify that this key belongs to whom the token names.
Result<FulcioCertificate> RequestCertificate(const Context& ctx, const Url& fulcio, const IDToken& token,
                                             EVP_PKEY* key);

}  // namespace signature::sigstore
