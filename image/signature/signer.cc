/*
 * Makes two signers behind one interface: one signs manifests with OpenPGP through a class defined
 * here, the other comes from the sigstore code and is given just a key file and its passphrase.
 * The first has its passphrase and fingerprint checked when it is made, the identity at each
 * signing.
 */
#include "image/signature/signer.h"

#include "image/signature/mechanism.h"
#include "image/signature/sigstore/signer.h"
#include "image/signature/simple_signing.h"

namespace signature {

namespace {

class simpleSigner : public Signer {
 public:
  simpleSigner(SigningMechanism mechanism, std::string key_fingerprint, Secret passphrase)
      : mechanism_(std::move(mechanism)),
        key_fingerprint_(std::move(key_fingerprint)),
        passphrase_(std::move(passphrase)) {}

  std::string ProgressMessage() const override { return "Signing image using simple signing"; }

  Result<::Signature> SignImageManifest(const Context& ctx, std::string_view manifest,
                                        const reference::Named& identity) override {
    // Comes first so that an unsuitable identity is refused before the secret key is used.
    TRY(checkSignable(identity));
    std::string message =
        TRY(SignDockerManifest(ctx, manifest, identity.String(), mechanism_, key_fingerprint_, passphrase_));
    return SimpleSigning{std::move(message)};
  }

 private:
  SigningMechanism mechanism_;
  const std::string key_fingerprint_;
  const Secret passphrase_;
};

}  // namespace

Result<std::unique_ptr<Signer>> NewSimpleSigner(const std::string& key_fingerprint,
                                                const Secret& passphrase) {
  SigningMechanism mechanism = TRY(NewGPGSigningMechanism(), "initializing GPG");
  TRY(checkPassphrase(passphrase));
  // GPG and the passphrase come before this, so their errors win over an empty fingerprint;
  // whether the key exists is not asked here.
  if (key_fingerprint.empty()) return Errorf("no key identity provided for simple signing");
  return std::make_unique<simpleSigner>(std::move(mechanism), key_fingerprint, passphrase);
}

Result<std::unique_ptr<Signer>> NewSigstoreSigner(const std::string& private_key_file,
                                                  const std::optional<Secret>& passphrase) {
  return sigstore::NewSigner({}, {sigstore::WithPrivateKeyFile(private_key_file, passphrase)});
}

}  // namespace signature
