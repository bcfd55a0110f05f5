/*
 * Registers the signing flags and turns their values into copy options. Flags gives the flag set
 * pointers to this object's fields, so the object must still exist when the flags are parsed, and
 * apply reads the fields afterwards. Apply settles the passphrases first, from the file or by
 * asking, and then builds the signer that a sigstore parameter file describes.
 */
#include "cmd/ferrik/signing_options.h"

#include <unistd.h>

#include "image/signature/common/passphrase.h"
#include "image/signature/sigstore/parameters.h"

namespace ferrik {

commandline::FlagSet signingOptions::Flags(const std::string& passphraseFileHelp) {
  commandline::FlagSet flags;
  flags.Add("sign-by", &signByFingerprint, "Sign the image using a GPG key with the specified `FINGERPRINT`");
  flags.Add("sign-by-sigstore", &signBySigstoreParamFile,
            "Sign the image using a sigstore parameter file at `PATH`");
  flags.Add("sign-by-sigstore-private-key", &signBySigstorePrivateKey,
            "Sign the image using a sigstore private key at `PATH`");
  flags.Add("sign-passphrase-file", &signPassphraseFile, passphraseFileHelp);
  return flags;
}

// A passphrase from a file serves whichever key is used. One that was asked for serves only the key that it
// was asked for: with --sign-by beside it, GnuPG asks for its own.
Result<std::unique_ptr<signature::Signer>> signingOptions::apply(const Context& ctx, copy::Options& options,
                                                                 Writer& out) const {
  options.SignBy = signByFingerprint;
  options.SignBySigstorePrivateKeyFile = signBySigstorePrivateKey;
  if (!signPassphraseFile.empty()) {
    // One passphrase cannot serve two different keys, so this combination is refused before the
    // file is even read.
    if (!signByFingerprint.empty() && !signBySigstorePrivateKey.empty()) {
      return Errorf(
          "Only one of --sign-by and sign-by-sigstore-private-key can be used with sign-passphrase-file");
    }
    options.SignPassphrase = TRY(signature::ReadPassphraseFile(signPassphraseFile));
    options.SignSigstorePrivateKeyPassphrase = options.SignPassphrase;
  } else if (!signBySigstorePrivateKey.empty()) {
    options.SignSigstorePrivateKeyPassphrase =
        TRY(promptForPassphrase(ctx, signBySigstorePrivateKey, STDIN_FILENO, out));
  }

  // Null is a success here: the fingerprint and the private key set above travel in the options
  // and need no signer object.
  if (signBySigstoreParamFile.empty()) return nullptr;
  const signature::sigstore::ParameterFileSignerOptions asked{
      .PassphrasePrompt =
          [&](const std::string& key) { return promptForPassphrase(ctx, key, STDIN_FILENO, out); },
      .Output = options.ReportWriter};
  auto signer = TRY(signature::sigstore::NewSignerFromParameterFile(ctx, signBySigstoreParamFile, asked),
                    "Error using --sign-by-sigstore");
  // Signers gets a bare pointer while the returned unique_ptr owns the signer. A caller that drops
  // the result leaves this entry dangling.
  options.Signers = {signer.get()};
  return signer;
}

}  // namespace ferrik
