// Signing and checking manifests that stand in local files.
#include "base/file.h"
#include "base/json.h"
#include "base/limits.h"
#include "base/text.h"
#include "cmd/ferrik/app.h"
#include "image/signature/common/passphrase.h"
#include "image/signature/simple_signing.h"

namespace ferrik {

namespace {

using commandline::Arguments;

// A manifest or a signature.
Result<std::string> readFile(const std::string& path) { return ReadFile(path, limits::kManifest); }

// Filled by the flags that standaloneSignCmd registers and read only when the command runs. The
// signature goes to a file, so run takes no Writer.
struct standaloneSignOptions {
  std::string output, passphraseFile;

  Status run(const Arguments& arguments) const {
    // An empty output covers both a missing -o and -o "", so the usage error comes before any file
    // is read.
    if (arguments.size() != 3 || output.empty()) {
      return Errorf("Usage: ferrik standalone-sign manifest docker-reference key-fingerprint -o signature");
    }
    // The signature is bound to the digest of these exact bytes; a manifest that was merely
    // reformatted needs a new one.
    const std::string manifest = TRY(readFile(arguments[0]), "Error reading {}", arguments[0]);
    auto mechanism = TRY(signature::NewGPGSigningMechanism(), "Error initializing GPG");
    const Secret passphrase = TRY(signature::ReadPassphraseFile(passphraseFile));
    // A plain Context() and not commandTimeoutContext(), because this command is made without
    // globalOptions.
    const std::string signature = TRY(
        signature::SignDockerManifest(Context(), manifest, arguments[1], mechanism, arguments[2], passphrase),
        "Error creating signature");
    // One lambda, so that a failure to create, write or close gets the same prefix with the path.
    // It runs only after signing has succeeded: a wrong key leaves an older output file as it was.
    const auto write = [&]() -> Status {
      const auto file = TRY(CreateFile(output, 0644));
      TRY(file->Write(signature));
      // The result of Close counts too, since some write errors show up only there.
      return file->Close();
    };
    TRY(write(), "Error writing signature to {}", output);
    return {};
  }
};

// Takes its keys either from the local GPG setup or, with --public-key-file, from that file alone.
struct standaloneVerifyOptions {
  std::string publicKeyFile;

  Status run(const Arguments& arguments, Writer& out) const {
    if (arguments.size() != 4) {
      return Errorf("Usage: ferrik standalone-verify manifest docker-reference key-fingerprint signature");
    }
    // "any" is special only when it stands alone: "any" gives true below, while "any,ABCD" gives a
    // list of two in which "any" is compared as an ordinary fingerprint.
    std::vector<std::string> fingerprints = Split(arguments[2], ",");
    const bool any = fingerprints == std::vector<std::string>{"any"};
    // The list that replaces "any" comes from importing the key file, so without one there is
    // nothing to put in its place.
    if (any && publicKeyFile.empty()) return Errorf("Cannot use any fingerprint without a public key file");
    const std::string manifest = TRY(readFile(arguments[0]), "Error reading manifest from {}", arguments[0]);
    const std::string signature =
        TRY(readFile(arguments[3]), "Error reading signature from {}", arguments[3]);

    // Empty only until one of the two branches has set it; each returns early on failure, so the
    // dereference below is valid.
    std::optional<signature::SigningMechanism> mechanism;
    if (publicKeyFile.empty()) {
      mechanism = TRY(signature::NewGPGSigningMechanism(), "Error initializing GPG");
    } else {
      const std::string keys = TRY(ReadFile(publicKeyFile, limits::kConfiguration),
                                   "Error reading public keys from {}", publicKeyFile);
      auto ephemeral = TRY(signature::NewEphemeralGPGSigningMechanism({keys}), "Error initializing GPG");
      mechanism = std::move(ephemeral.mechanism);
      // Without "any" the fingerprints of the command line stay in force, and a key does not count
      // merely because it is in the file.
      if (any) fingerprints = std::move(ephemeral.key_identities);
    }
    // The reference in arguments[1] is what the signature is expected to name. Of several accepted
    // fingerprints, the output shows the one that matched.
    const auto verified = TRY(signature::VerifyImageManifestSignatureUsingKeyIdentityList(
                                  Context(), signature, manifest, arguments[1], *mechanism, fingerprints),
                              "Error verifying signature");
    return out.Write(fmt::format("Signature verified using fingerprint {}, digest {}\n",
                                 verified.key_identity, verified.signature.DockerManifestDigest));
  }
};

// Has no flags and so no options struct; the function itself serves as the command's run.
Status dumpUntrustedSignature(const commandline::Command&, const Arguments& arguments, Writer& out) {
  if (arguments.size() != 1) {
    return Errorf("Usage: ferrik untrusted-signature-dump-without-verification signature");
  }
  const std::string signature =
      TRY(readFile(arguments[0]), "Error reading untrusted signature from {}", arguments[0]);
  // Decodes only: what is printed are claims of the signature, with neither key nor manifest
  // consulted.
  const auto information = signature::GetUntrustedSignatureInformationWithoutVerifying(signature);
  if (!information) return Errorf("Error decoding untrusted signature: {}", information.error());
  return out.Write(json::EncodeIndented(*information, "    ") + "\n");
}

}  // namespace

CommandPtr standaloneSignCmd() {
  // The flags keep raw pointers into opts, and the run lambda holds a shared_ptr copy that keeps
  // it alive after this function returns.
  auto opts = std::make_shared<standaloneSignOptions>();
  auto command = std::make_unique<commandline::Command>();
  command->use =
      "standalone-sign [command options] MANIFEST DOCKER-REFERENCE KEY-FINGERPRINT --output|-o SIGNATURE";
  command->short_text = "Create a signature using local files";
  command->flags.Add("output", &opts->output, "output the signature to `SIGNATURE`").Short('o');
  command->flags.Add("passphrase-file", &opts->passphraseFile,
                     "file that contains a passphrase for the --sign-by key");
  command->run = [opts](const commandline::Command&, const Arguments& arguments, Writer&) {
    return opts->run(arguments);
  };
  return command;
}

CommandPtr standaloneVerifyCmd() {
  auto opts = std::make_shared<standaloneVerifyOptions>();
  auto command = std::make_unique<commandline::Command>();
  command->use = "standalone-verify MANIFEST DOCKER-REFERENCE KEY-FINGERPRINTS SIGNATURE";
  command->short_text = "Verify a signature using local files";
  // Built from short_text, which therefore has to be set first.
  command->long_text =
      command->short_text +
      "\n\nKEY-FINGERPRINTS can be a comma separated list of fingerprints, or \"any\" if you trust all "
      "the keys in the public key file.";
  command->flags.Add("public-key-file", &opts->publicKeyFile,
                     "File containing public keys. If not specified, will use local GPG keys.");
  command->run = [opts](const commandline::Command&, const Arguments& arguments, Writer& out) {
    return opts->run(arguments, out);
  };
  return command;
}

CommandPtr untrustedSignatureDumpCmd() {
  auto command = std::make_unique<commandline::Command>();
  command->use = "untrusted-signature-dump-without-verification SIGNATURE";
  command->short_text = "Dump contents of a signature WITHOUT VERIFYING IT";
  command->hidden = true;
  command->run = dumpUntrustedSignature;
  return command;
}

}  // namespace ferrik
