#include "image/signature/sigstore/signer.h"

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "image/manifest/manifest.h"
#include "image/signature/common/payload.h"
#include "image/signature/sigstore/fulcio_client.h"
#include "image/signature/sigstore/key_file.h"
#include "image/signature/sigstore/keys.h"
#include "image/signature/sigstore/oidc.h"
#include "image/signature/sigstore/rekor_client.h"
#include "image/signature/sigstore/verify.h"

namespace signature::sigstore {

class SigstoreSigner : public Signer {
 public:
  std::string ProgressMessage() const override { return "Signing image using a sigstore signature"; }
  Result<::Signature> SignImageManifest(const Context& ctx, std::string_view manifest,
                                        const reference::Named& identity) override;

  crypto::Key PrivateKey;        // null until an option has brought one
  std::string SigningKeyOrCert;  // PEM: what the log is shown
  std::optional<FulcioCertificate> FulcioGenerated;
  std::optional<RekorClient> Rekor;
};

Result<::Signature> SigstoreSigner::SignImageManifest(const Context& ctx, std::string_view manifest,
                                                      const reference::Named& identity) {
  TRY(checkSignable(identity));
  const digest::Digest digest = TRY(manifest::Digest(manifest));
  const std::string payload =
      TRY(UntrustedPayload::New(kSigstorePayload, digest, identity.String()).Encode(kSigstorePayload));
  if (FulcioGenerated && Time::Now() > FulcioGenerated->expires) {
    LogWarning(
        "The certificate from Fulcio expired at {}: the signature of {} will not be accepted. Sign it again "
        "with a new login.",
        FulcioGenerated->expires.Text(), identity.String());
  }
  const std::string signature = TRY(Sign(PrivateKey.get(), payload), "creating signature");

  std::map<std::string, std::string> annotations{{kSignatureAnnotation, Base64(signature)}};
  if (FulcioGenerated) {
    annotations[kCertificateAnnotation] = FulcioGenerated->certificate;
    if (!FulcioGenerated->chain.empty()) annotations[kChainAnnotation] = FulcioGenerated->chain;
  }
  if (Rekor) annotations[kSETAnnotation] = TRY(Rekor->Upload(ctx, SigningKeyOrCert, signature, payload));
  return ::Sigstore{std::string(kSignatureMIMEType), payload, std::move(annotations)};
}

namespace {

Status onlyKey(const SigstoreSigner& signer) {
  if (!signer.PrivateKey) return {};
  return Errorf("multiple private key sources specified when preparing to create sigstore signatures");
}

Status setupSignerWithFulcio(const Context& ctx, SigstoreSigner& signer, const Url& fulcio,
                             const IDToken& token) {
  signer.PrivateKey = TRY(GenerateKey(), "generating short-term private key");
  LogDebug("Requesting a certificate from Fulcio at {}", fulcio.Redacted());
  signer.FulcioGenerated = TRY(RequestCertificate(ctx, fulcio, token, signer.PrivateKey.get()));
  signer.SigningKeyOrCert = signer.FulcioGenerated->certificate;
  return {};
}

}  // namespace

Result<std::unique_ptr<Signer>> NewSigner(const Context& ctx, const std::vector<Option>& options) {
  auto signer = std::make_unique<SigstoreSigner>();
  for (const Option& option : options) TRY(option(ctx, *signer));
  if (!signer->PrivateKey) {
    return Errorf(
        "no private key source provided (neither a private key nor Fulcio) when preparing to create sigstore "
        "signatures");
  }
  return signer;
}

Option WithPrivateKeyFile(std::string path, std::optional<Secret> passphrase) {
  return [=](const Context&, SigstoreSigner& signer) -> Status {
    TRY(onlyKey(signer));
    if (!passphrase) return Errorf("private key passphrase not provided");
    const Secret pem(TRY(ReadFile(path, limits::kManifest), "reading private key from {}", path));
    signer.PrivateKey = TRY(loadPrivateKey(pem.Reveal(), *passphrase), "initializing private key");
    signer.SigningKeyOrCert = TRY(PublicKeyToPem(signer.PrivateKey.get()), "converting public key to PEM");
    return {};
  };
}

Option WithFulcioAndPreexistingOIDCIDToken(Url fulcio, Secret id_token) {
  return [=](const Context& ctx, SigstoreSigner& signer) -> Status {
    TRY(onlyKey(signer));
    LogDebug("Using a statically-provided OIDC token");
    const IDToken token = TRY(ParseIDToken(id_token), "parsing OIDC token");
    return setupSignerWithFulcio(ctx, signer, fulcio, token);
  };
}

Option WithFulcioAndDeviceAuthorizationGrantOIDC(Url fulcio, OIDCClient client) {
  return [=](const Context& ctx, SigstoreSigner& signer) -> Status {
    TRY(onlyKey(signer));
    LogDebug("Starting OIDC device flow for issuer {}", RedactedUrl(client.issuer_url));
    const IDToken token = TRY(LogInOnAnyDevice(ctx, client), "Error authenticating with OIDC");
    return setupSignerWithFulcio(ctx, signer, fulcio, token);
  };
}

Option WithFulcioAndInteractiveOIDC(Url fulcio, OIDCClient client) {
  return [=](const Context& ctx, SigstoreSigner& signer) -> Status {
    TRY(onlyKey(signer));
    LogDebug("Starting interactive OIDC authentication for issuer {}", RedactedUrl(client.issuer_url));
    const IDToken token = TRY(LogInWithBrowser(ctx, client), "Error authenticating with OIDC");
    return setupSignerWithFulcio(ctx, signer, fulcio, token);
  };
}

Option WithRekor(Url rekor) {
  return [=](const Context&, SigstoreSigner& signer) -> Status {
    LogDebug("Using Rekor server at {}", rekor.Redacted());
    signer.Rekor.emplace(rekor);
    return {};
  };
}

}  // namespace signature::sigstore
