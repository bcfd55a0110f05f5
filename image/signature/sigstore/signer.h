// Signers of sigstore. Each option adds something to the signer that is being made: exactly one brings a key,
// from a file or by a login; WithRekor records every signature in a transparency log.
//
//   auto signer = TRY(sigstore::NewSigner(ctx, {sigstore::WithPrivateKeyFile(path, passphrase),
//                                               sigstore::WithRekor(url)}));
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/io.h"
#include "base/secret.h"
#include "base/url.h"
#include "image/signature/common/signer.h"

namespace signature::sigstore {

class SigstoreSigner;
using Option = std::function<Status(const Context& ctx, SigstoreSigner& signer)>;

// Applies the options in their order. What they need from outside (files, logins, a certificate) has been
// fetched when this returns; the context counts for that.
Result<std::unique_ptr<Signer>> NewSigner(const Context& ctx, const std::vector<Option>& options);

// An absent passphrase is an error, an empty one is not.
Option WithPrivateKeyFile(std::string path, std::optional<Secret> passphrase);

// A short-lived key in memory, certified by the Fulcio server for whoever the identity token of an OpenID
// provider names. The token is given, or obtained by a login: in a browser on this machine, or on any device.
Option WithFulcioAndPreexistingOIDCIDToken(Url fulcio, Secret id_token);

struct OIDCClient {
  std::string issuer_url;
  std::string client_id;
  Secret client_secret;  // empty: a public client
  // Borrowed: where the user types a code, and reads what to do. Null: standard input and standard error.
  Reader* input = nullptr;
  Writer* output = nullptr;
};
Option WithFulcioAndDeviceAuthorizationGrantOIDC(Url fulcio, OIDCClient client);
Option WithFulcioAndInteractiveOIDC(Url fulcio, OIDCClient client);

Option WithRekor(Url rekor);

}  // namespace signature::sigstore
