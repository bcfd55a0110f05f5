/*
 * Builds the `copy` command and carries out one copy of an image between two transports. The flags
 * write into a shared copyOptions, and the command's action passes the arguments to its `run`.
 * That opens the signature policy and calls copyImage, which turns names and flags into
 * copy::Options, refuses combinations that contradict each other, and only then starts the copy
 * under the retry rules. The policy context is destroyed after copyImage returns, whether it
 * succeeded or not.
 */
#include "image/copy/copy.h"

#include "base/file.h"
#include "base/log.h"
#include "base/text.h"
#include "cmd/ferrik/app.h"
#include "cmd/ferrik/signing_options.h"
#include "image/alltransports/alltransports.h"
#include "image/manifest/manifest.h"
#include "image/tarball/tarball.h"
#include "image/transports/transports.h"
#include "mirkal/keys.h"

namespace ferrik {

namespace {

struct copyOptions : twoImageOptions {
  using twoImageOptions::twoImageOptions;
  std::vector<std::string> additionalTags;
  bool removeSignatures = false;
  signingOptions signing;
  std::string signIdentity;
  std::string digestFile;
  // Optional, so that a format that was not given leaves the choice to the copy, while a given one
  // has to parse.
  std::optional<std::string> format;
  bool quiet = false, all = false;
  std::optional<std::string> multiArch;
  bool preserveDigests = false;
  // Unset and empty differ: setCrypto refuses a list that is set when there is no encryption key.
  std::optional<std::vector<int>> encryptLayer;
  std::vector<std::string> encryptionKeys, decryptionKeys;
  // Zero stands for a flag not given and is passed on as it is, which leaves the number to the
  // image library.
  unsigned imageParallelCopies = 0;

  Status run(const commandline::Arguments& arguments, Writer& out) const;

 private:
  Status copyImage(signature::PolicyContext& policy, const commandline::Arguments& arguments,
                   Writer& out) const;
  Status setCrypto(const Context& ctx, copy::Options& options) const;
};

// The spelling must match exactly; other text, including an empty one, is an error that quotes it.
Result<copy::ImageListSelection> parseMultiArch(std::string_view text) {
  if (text == "system") return copy::ImageListSelection::kSystemImageOnly;
  if (text == "all") return copy::ImageListSelection::kAllImages;
  if (text == "index-only") return copy::ImageListSelection::kCopySpecificImages;
  return Errorf(
      "unknown multi-arch option {}. Choose one of the supported options: 'system', 'all', or 'index-only'",
      Quote(text));
}

// Not by replacing the file: it may be a pipe or a device.
Status writeInPlace(const std::string& path, std::string_view text) {
  const auto file = TRY(CreateFile(path, 0644));
  TRY(file->Write(text));
  // The status of closing is returned, since a write may fail as late as that.
  return file->Close();
}

Status copyOptions::run(const commandline::Arguments& arguments, Writer& out) const {
  if (arguments.size() != 2) return commandline::ShowUsage(Errorf("Exactly two arguments expected"));
  deprecatedTLSVerify.warnIfUsed({"--src-tls-verify", "--dest-tls-verify"});
  TRY(reexecIfNecessaryForImages(arguments));
  const auto policy = TRY(global.getPolicyContext(), "Error loading trust policy");
  // No TRY here: a failed copy must still reach the Destroy below. This is also why the work sits
  // in a function of its own, whose early returns cannot skip the teardown.
  const Status result = copyImage(*policy, arguments, out);
  return noteCloseFailure(result, "tearing down policy context", policy->Destroy());
}

// Everything before the retry at the end is preparation and runs once. An error there ends the
// command before copy::Image is called.
Status copyOptions::copyImage(signature::PolicyContext& policy, const commandline::Arguments& arguments,
                              Writer& out) const {
  const auto source =
      TRY(alltransports::ParseImageName(arguments[0]), "Invalid source name {}", arguments[0]);
  const auto destination =
      TRY(alltransports::ParseImageName(arguments[1]), "Invalid destination name {}", arguments[1]);
  copy::Options options;
  // Source and destination each get a context from their own options, so settings for one side do
  // not leak to the other.
  options.SourceCtx = TRY(srcImage.newSystemContext());
  options.DestinationCtx = TRY(destImage.newSystemContext());
  if (format) options.ForceManifestMIMEType = TRY(parseManifestFormat(*format));
  for (const std::string& tag : additionalTags) {
    auto name = reference::ParseNormalizedNamed(tag);
    if (!name) return Errorf("error parsing additional-tag '{}': {}", tag, Wrap(name.error()));
    // A name can parse and still have no tag: `example/app` is refused, `example/app:1` is taken.
    if (!name->Tag()) return Errorf("additional-tag '{}' must be a tagged reference", tag);
    options.DestinationCtx.DockerArchiveAdditionalTags.push_back(*name);
  }

  // One context serves the key setup, the wait for standard input, the signing setup and all
  // attempts to copy, so a retry does not start a fresh one.
  const Context ctx = global.commandTimeoutContext();
  if (multiArch) {
    // Both flags set the same field. Without this check, the line for --all below would silently
    // override --multi-arch.
    if (all) return Errorf("Cannot use --all and --multi-arch flags together");
    options.ImageListSelection = TRY(parseMultiArch(*multiArch));
  }
  if (all) options.ImageListSelection = copy::ImageListSelection::kAllImages;
  TRY(setCrypto(ctx, options));
  // Before the destination is touched, or `tar c . | ferrik copy tarball:- oci:out` would pack it, too.
  if (const auto* layers = dynamic_cast<const tarball::tarballReference*>(source.get())) {
    TRY(layers->AwaitStandardInput(ctx), "Invalid source name {}", arguments[0]);
  }

  // A report would spoil an image that itself goes to standard output, as in `docker-archive:/dev/stdout`.
  const bool to_output = transports::IsStoredIn(*destination, "/proc/self/fd/1");
  options.ReportWriter = quiet || to_output ? nullptr : &out;
  // Not read again, but held until the function returns, so that anything in `options` that refers
  // to it stays valid through the retries.
  const auto signer = TRY(signing.apply(ctx, options, out));
  if (!signIdentity.empty()) {
    options.SignIdentity = TRY(reference::ParseNamed(signIdentity), "Could not parse --sign-identity");
  }
  // Options that do nothing for this destination only cause warnings, here and for the additional
  // tags below; the copy goes on.
  destImage.warnAboutIneffectiveOptions(destination->Transport());
  if (!additionalTags.empty() && destination->Transport().Name() != "docker-archive") {
    LogWarning("--additional-tag can only be used if the destination transport is 'docker-archive'");
  }

  options.RemoveSignatures = removeSignatures;
  options.PreserveDigests = preserveDigests;
  options.MaxParallelDownloads = imageParallelCopies;
  return retry::IfNecessary(
      ctx,
      [&]() -> Status {
        // The digest is taken from the manifest that the copy returns, not from the source's, as
        // the two can differ when the format is converted.
        const std::string manifest = TRY(copy::Image(ctx, policy, *destination, *source, options));
        if (digestFile.empty()) return {};
        const digest::Digest digest = TRY(manifest::Digest(manifest));
        // The text is the digest alone, with no newline after it. As this runs inside the retried
        // function, a failure to write is also judged by the retry rules.
        TRY(writeInPlace(digestFile, digest.String()), "Failed to write digest to file {}",
            Quote(digestFile));
        return {};
      },
      retryOpts);
}

// Fills in the encryption or the decryption settings, never both, because the first check refuses
// keys for both. Without keys, `options` stays untouched.
Status copyOptions::setCrypto(const Context& ctx, copy::Options& options) const {
  if (!encryptionKeys.empty() && !decryptionKeys.empty()) {
    return Errorf("--encryption-key and --decryption-key cannot be specified together");
  }
  // Layers chosen without a key would otherwise be copied unencrypted without a word.
  if (encryptLayer && encryptionKeys.empty()) {
    return Errorf("--encrypt-layer can only be used with --encryption-key");
  }
  if (!encryptionKeys.empty()) {
    // Without --encrypt-layer this sets an empty list, which is not the same as leaving the field
    // alone, as a copy without keys does.
    options.OciEncryptLayers = encryptLayer.value_or(std::vector<int>());
    // The position tells the purpose of the keys: encryption first, decryption second. The call
    // for decryption below has them the other way round.
    const auto config = TRY(mirkal::CreateCryptoConfig(ctx, encryptionKeys, {}), "Invalid encryption keys");
    options.OciEncryptConfig = mirkal::CombineCryptoConfigs({config}).EncryptConfig;
  }
  if (!decryptionKeys.empty()) {
    const auto config = TRY(mirkal::CreateCryptoConfig(ctx, {}, decryptionKeys), "Invalid decryption keys");
    options.OciDecryptConfig = mirkal::CombineCryptoConfigs({config}).DecryptConfig;
  }
  return {};
}

}  // namespace

CommandPtr copyCmd(const globalOptions& global) {
  // The flags store addresses inside this object, and parsing writes through them after this
  // function has returned. The action's copy of the shared pointer keeps the object alive for as
  // long as the command has that action.
  auto opts = std::make_shared<copyOptions>(global);
  auto command = std::make_unique<commandline::Command>();
  command->use = "copy [command options] SOURCE-IMAGE DESTINATION-IMAGE";
  command->short_text = "Copy an IMAGE-NAME from one location to another";
  command->long_text = fmt::format(
      "Container \"IMAGE-NAME\" uses a \"transport\":\"details\" format.\n\nSupported transports:\n{}\n\nSee "
      "ferrik(1) section \"IMAGE NAMES\" for the expected format\n",
      Join(transports::ListNames(), ", "));
  command->example =
      "ferrik copy docker://registry.example/busybox:latest docker://other.example/busybox:latest";
  command->complete = autocompleteSupportedTransports;
  command->run = [opts](const commandline::Command&, const commandline::Arguments& arguments, Writer& out) {
    return opts->run(arguments, out);
  };

  commandline::FlagSet& flags = command->flags;
  // Merges in the flags that copyOptions inherits; those declared below are specific to copying.
  flags.Merge(opts->Flags());
  flags.AddList("additional-tag", &opts->additionalTags, "additional tags (supports docker-archive)");
  flags.Add("quiet", &opts->quiet, "Suppress output information when copying images").Short('q');
  flags.Add("all", &opts->all, "Copy all images if SOURCE-IMAGE is a list").Short('a');
  flags.Add("multi-arch", &opts->multiArch,
            "How to handle multi-architecture images (system, all, or index-only)");
  flags.Add("preserve-digests", &opts->preserveDigests, "Preserve digests of images and lists");
  flags.Add("remove-signatures", &opts->removeSignatures, "Do not copy signatures from SOURCE-IMAGE");
  flags.Merge(opts->signing.Flags("Read a passphrase for signing an image from `PATH`"));
  flags.Add(
      "sign-identity", &opts->signIdentity,
      "Identity of signed image, must be a fully specified docker reference. Defaults to the target docker "
      "reference.");
  flags.Add("digestfile", &opts->digestFile, "Write the digest of the pushed image to the specified file");
  flags
      .Add("format", &opts->format,
           "MANIFEST TYPE (oci, v2s1, or v2s2) to use in the destination (default is manifest type of "
           "source, with fallbacks)")
      .Short('f');
  flags.AddList(
      "encryption-key", &opts->encryptionKeys,
      "*Experimental* key with the encryption protocol to use needed to encrypt the image (e.g. "
      "jwe:/path/to/key.pem)",
      commandline::FlagSet::EmptyValue::kEmptyElement);  // an unset variable must not copy in the clear
  flags.AddList(
      "encrypt-layer", &opts->encryptLayer,
      "*Experimental* the 0-indexed layer indices, with support for negative indexing (e.g. 0 is the first "
      "layer, -1 is the last layer)");
  flags.AddList("decryption-key", &opts->decryptionKeys, "*Experimental* key needed to decrypt the image");
  flags.Add("image-parallel-copies", &opts->imageParallelCopies,
            "Maximum number of image layers to be copied (pulled/pushed) simultaneously. Not setting this "
            "field will fall back to the image library's defaults.");
  return command;
}

}  // namespace ferrik
