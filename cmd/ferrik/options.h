// The options that commands share: the global ones, and the groups that a command attaches once for each
// image side (with the prefix "src-" or "dest-", or none). From them comes the SystemContext of a side.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/commandline/flags.h"
#include "common/retry/retry.h"
#include "image/signature/policy_context.h"
#include "image/types/types.h"

namespace ferrik {

inline constexpr std::string_view kVersion = "1.16.1";

// One per process, filled by the options of the root.
struct globalOptions {
  bool debug = false;
  std::optional<bool> tlsVerify;  // deprecated
  std::string policyPath;
  bool insecurePolicy = false;
  std::string registriesDirPath;
  std::string overrideArch, overrideOS, overrideVariant;
  std::chrono::nanoseconds commandTimeout{0};  // 0 or less: none
  std::string registriesConfPath;
  std::string tmpDir;

  // The trust policy that the user asked for. Whoever gets it calls Destroy on every way out.
  Result<std::unique_ptr<signature::PolicyContext>> getPolicyContext() const;
  // What every access starts from, without anything of one image side.
  SystemContext newSystemContext() const;
  // What a command runs under: ends after --command-timeout, and when the program is told to stop.
  Context commandTimeoutContext() const;
};

// --authfile, one for both image sides of a command.
struct sharedImageOptions {
  std::string authFilePath;
  commandline::FlagSet Flags();  // the default is $REGISTRY_AUTH_FILE
};

// The old --tls-verify of copy and sync, for both sides.
struct deprecatedTLSVerifyOption {
  std::optional<bool> tlsVerify;
  commandline::FlagSet Flags();
  void warnIfUsed(const std::vector<std::string>& replacements) const;
};

// One image side. `deprecated` may be null.
struct imageOptions {
  imageOptions(const globalOptions& global_options, const sharedImageOptions& shared_options,
               const deprecatedTLSVerifyOption* deprecated)
      : global(global_options), shared(shared_options), deprecatedTLSVerify(deprecated) {}

  const globalOptions& global;
  const sharedImageOptions& shared;
  const deprecatedTLSVerifyOption* deprecatedTLSVerify;
  std::optional<std::string> authFilePath, credsOption, userName, password, registryToken;
  std::string dockerCertPath;
  std::optional<bool> tlsVerify;
  bool noCreds = false;
  std::string sharedBlobDir;
  std::string dockerDaemonHost;

  // Those of registries only; and all. `credsAlias`, when not empty, is an old hidden name of --creds.
  commandline::FlagSet dockerImageFlags(const std::string& prefix, const std::string& credsAlias);
  commandline::FlagSet imageFlags(const std::string& prefix, const std::string& credsAlias);
  Result<SystemContext> newSystemContext() const;
};

struct imageDestOptions : imageOptions {
  using imageOptions::imageOptions;
  bool dirForceCompression = false, dirForceDecompression = false, ociAcceptUncompressedLayers = false;
  std::string compressionFormat;
  std::optional<int64_t> compressionLevel;
  bool precomputeDigests = false;
  std::string imageDestFlagPrefix;

  commandline::FlagSet imageDestFlags(const std::string& prefix, const std::string& credsAlias);
  Result<SystemContext> newSystemContext() const;
  void warnAboutIneffectiveOptions(const ImageTransport& transport) const;
};

commandline::FlagSet retryFlags(retry::Options& options);

// What every command on one image has.
struct oneImageOptions {
  explicit oneImageOptions(const globalOptions& g) : global(g), image(g, shared, nullptr) {}
  const globalOptions& global;
  sharedImageOptions shared;
  imageOptions image;
  retry::Options retryOpts;

  commandline::FlagSet Flags();
};

// What every command has that copies from one side to the other.
struct twoImageOptions {
  explicit twoImageOptions(const globalOptions& g)
      : global(g), srcImage(g, shared, &deprecatedTLSVerify), destImage(g, shared, &deprecatedTLSVerify) {}
  const globalOptions& global;
  sharedImageOptions shared;
  deprecatedTLSVerifyOption deprecatedTLSVerify;
  imageOptions srcImage;
  imageDestOptions destImage;
  retry::Options retryOpts;

  // All of both sides, or only those of registries.
  commandline::FlagSet Flags();
  commandline::FlagSet RegistryFlags();
};

// "user:password" as an option; without a colon the password is empty.
Result<DockerAuthConfig> getDockerAuth(std::string_view text);

Result<std::unique_ptr<ImageSource>> parseImageSource(const Context& ctx, const imageOptions& options,
                                                      std::string_view name);
// "oci", "v2s1" or "v2s2" as a MIME type.
Result<std::string> parseManifestFormat(std::string_view name);
// Asks on the terminal for the passphrase of a key file.
Result<Secret> promptForPassphrase(const Context& ctx, const std::string& keyFile, int input, Writer& output);

// The image does not exist: the program ends with status 2.
bool isNotFoundImageError(const Error& error);

// The local store holds files of many owners. If a name is one of its images and the process may not make
// such files, runs the whole command again in a user namespace and exits with its status. To be called
// before any name is parsed, which opens the store, and before commandTimeoutContext, which starts a thread.
Status reexecIfNecessaryForImages(const std::vector<std::string>& names);

// Folds a failure to close something into the result of the command.
Status noteCloseFailure(Status result, std::string_view description, const Status& closed);

}  // namespace ferrik
