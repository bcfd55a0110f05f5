// Logging in at an OpenID provider, to get an identity token that says who the user is.
//
// The token comes straight from the provider, over the connection that its address vouches for, so its
// signature is left to Fulcio, which checks it anyway. Issuer, audience and expiry are checked here, so that
// a mistake shows while the user still knows what he did.
#pragma once

#include <string>

#include "base/context.h"
#include "base/secret.h"
#include "image/signature/sigstore/signer.h"

namespace signature::sigstore {

struct IDToken {
  Secret raw;
  std::string subject;  // the verified e-mail address, else the provider's own name for the user
};

// A token from elsewhere. Only its form is checked.
Result<IDToken> ParseIDToken(const Secret& raw);

// The user gets a code and enters it in a browser anywhere (RFC 8628).
Result<IDToken> LogInOnAnyDevice(const Context& ctx, const OIDCClient& client);
// Opens the user's browser, which comes back to a listener on this machine (RFC 8252). Without a browser the
// user copies a code.
Result<IDToken> LogInWithBrowser(const Context& ctx, const OIDCClient& client);

// Without a password, for log lines.
std::string RedactedUrl(const std::string& url);

}  // namespace signature::sigstore
