#include "cmd/ferrik/options.h"

#include <linux/capability.h>
#include <unistd.h>

#include <cstdlib>

#include "base/log.h"
#include "base/text.h"
#include "cmd/ferrik/interruption.h"
#include "common/password/password.h"
#include "image/alltransports/alltransports.h"
#include "image/docker/errors.h"
#include "image/localstore/localstore.h"
#include "image/oci/layout/layout.h"
#include "storage/unshare/unshare.h"

namespace ferrik {

using commandline::FlagSet;

namespace {

constexpr char kAuthFileHelp[] =
    "path of the authentication file. Default is ${XDG_RUNTIME_DIR}/vantor/auth.json";

OptionalBool skipVerify(bool verify) { return NewOptionalBool(!verify); }

}  // namespace

// ---- Global options ----

Result<std::unique_ptr<signature::PolicyContext>> globalOptions::getPolicyContext() const {
  if (insecurePolicy) return signature::NewPolicyContext(signature::InsecureAcceptAnythingPolicy());
  return signature::NewPolicyContext(
      TRY(policyPath.empty() ? signature::DefaultPolicy({}) : signature::NewPolicyFromFile(policyPath)));
}

Context globalOptions::commandTimeoutContext() const {
  const Context ctx = InterruptibleContext();
  return commandTimeout.count() > 0 ? ctx.WithTimeout(commandTimeout) : ctx;
}

SystemContext globalOptions::newSystemContext() const {
  SystemContext sys;
  sys.RegistriesDirPath = registriesDirPath;
  sys.ArchitectureChoice = overrideArch;
  sys.OSChoice = overrideOS;
  sys.VariantChoice = overrideVariant;
  sys.SystemRegistriesConfPath = registriesConfPath;
  sys.BigFilesTemporaryDir = tmpDir;
  sys.DockerRegistryUserAgent = fmt::format("ferrik/{}", kVersion);
  if (tlsVerify) sys.DockerInsecureSkipTLSVerify = skipVerify(*tlsVerify);
  return sys;
}

// ---- Option groups ----

FlagSet sharedImageOptions::Flags() {
  if (const char* path = std::getenv("REGISTRY_AUTH_FILE")) authFilePath = path;
  FlagSet flags;
  flags.Add("authfile", &authFilePath, kAuthFileHelp);
  return flags;
}

FlagSet deprecatedTLSVerifyOption::Flags() {
  FlagSet flags;
  flags
      .Add("tls-verify", &tlsVerify,
           "require HTTPS and verify certificates when accessing the container registry")
      .Hide();
  return flags;
}

void deprecatedTLSVerifyOption::warnIfUsed(const std::vector<std::string>& replacements) const {
  if (tlsVerify) LogWarning("'--tls-verify' is deprecated, instead use: {}", Join(replacements, ", "));
}

FlagSet imageOptions::dockerImageFlags(const std::string& prefix, const std::string& credsAlias) {
  constexpr char kCredsHelp[] = "Use `USERNAME[:PASSWORD]` for accessing the registry";
  FlagSet flags;
  if (!prefix.empty()) flags.Add(prefix + "authfile", &authFilePath, kAuthFileHelp);
  flags.Add(prefix + "creds", &credsOption, kCredsHelp);
  flags.Add(prefix + "username", &userName, "Username for accessing the registry");
  flags.Add(prefix + "password", &password, "Password for accessing the registry");
  if (!credsAlias.empty()) flags.Add(credsAlias, &credsOption, kCredsHelp).Hide();
  flags.Add(prefix + "registry-token", &registryToken, "Provide a Bearer token for accessing the registry");
  flags.Add(prefix + "cert-dir", &dockerCertPath,
            "use certificates at `PATH` (*.crt, *.cert, *.key) to connect to the registry or daemon");
  flags.Add(prefix + "tls-verify", &tlsVerify,
            "require HTTPS and verify certificates when talking to the container registry or daemon");
  flags.Add(prefix + "no-creds", &noCreds, "Access the registry anonymously");
  return flags;
}

FlagSet imageOptions::imageFlags(const std::string& prefix, const std::string& credsAlias) {
  FlagSet flags = dockerImageFlags(prefix, credsAlias);
  flags.Add(prefix + "shared-blob-dir", &sharedBlobDir,
            "`DIRECTORY` to use to share blobs across OCI repositories");
  flags.Add(prefix + "daemon-host", &dockerDaemonHost,
            "use docker daemon host at `HOST` (docker-daemon: only)");
  return flags;
}

FlagSet imageDestOptions::imageDestFlags(const std::string& prefix, const std::string& credsAlias) {
  imageDestFlagPrefix = prefix;
  FlagSet flags = imageFlags(prefix, credsAlias);
  flags.Add(
      prefix + "compress", &dirForceCompression,
      "Compress tarball image layers when saving to directory using the 'dir' transport. (default is same "
      "compression type as source)");
  flags.Add(
      prefix + "decompress", &dirForceDecompression,
      "Decompress tarball image layers when saving to directory using the 'dir' transport. (default is same "
      "compression type as source)");
  flags.Add(
      prefix + "oci-accept-uncompressed-layers", &ociAcceptUncompressedLayers,
      "Allow uncompressed image layers when saving to an OCI image using the 'oci' transport. (default is to "
      "compress things that aren't compressed)");
  flags.Add(prefix + "compress-format", &compressionFormat, "`FORMAT` to use for the compression");
  flags.Add(prefix + "compress-level", &compressionLevel, "`LEVEL` to use for the compression");
  flags.Add(
      prefix + "precompute-digests", &precomputeDigests,
      "Precompute digests to prevent uploading layers already on the registry using the 'docker' transport.");
  return flags;
}

FlagSet retryFlags(retry::Options& options) {
  FlagSet flags;
  flags.Add("retry-times", &options.MaxRetry, "the number of times to possibly retry");
  return flags;
}

FlagSet oneImageOptions::Flags() {
  FlagSet flags = shared.Flags();
  flags.Merge(image.imageFlags("", ""));
  flags.Merge(retryFlags(retryOpts));
  return flags;
}

FlagSet twoImageOptions::Flags() {
  FlagSet flags = shared.Flags();
  flags.Merge(deprecatedTLSVerify.Flags());
  flags.Merge(srcImage.imageFlags("src-", "screds"));
  flags.Merge(destImage.imageDestFlags("dest-", "dcreds"));
  flags.Merge(retryFlags(retryOpts));
  return flags;
}

FlagSet twoImageOptions::RegistryFlags() {
  FlagSet flags = shared.Flags();
  flags.Merge(deprecatedTLSVerify.Flags());
  flags.Merge(srcImage.dockerImageFlags("src-", "screds"));
  flags.Merge(destImage.dockerImageFlags("dest-", "dcreds"));
  flags.Merge(retryFlags(retryOpts));
  return flags;
}

Result<SystemContext> imageOptions::newSystemContext() const {
  SystemContext sys = global.newSystemContext();
  sys.DockerCertPath = dockerCertPath;
  sys.OCISharedBlobDirPath = sharedBlobDir;
  sys.AuthFilePath = authFilePath.value_or(shared.authFilePath);
  sys.DockerDaemonHost = dockerDaemonHost;
  sys.DockerDaemonCertPath = dockerCertPath;
  if (deprecatedTLSVerify && deprecatedTLSVerify->tlsVerify) {
    sys.DockerInsecureSkipTLSVerify = skipVerify(*deprecatedTLSVerify->tlsVerify);
  }
  if (tlsVerify) {
    sys.DockerDaemonInsecureSkipTLSVerify = !*tlsVerify;
    sys.DockerInsecureSkipTLSVerify = skipVerify(*tlsVerify);
  }

  if (credsOption && noCreds) return Errorf("creds and no-creds cannot be specified at the same time");
  if (userName && noCreds) return Errorf("username and no-creds cannot be specified at the same time");
  if (credsOption && userName) return Errorf("creds and username cannot be specified at the same time");
  if (userName && !password) return Errorf("password must be specified when username is specified");
  if (password && !userName) return Errorf("username must be specified when password is specified");
  if (credsOption) {
    sys.DockerAuthConfig = TRY(getDockerAuth(*credsOption));
  } else if (userName) {
    sys.DockerAuthConfig = DockerAuthConfig{.Username = *userName, .Password = Secret(*password)};
  }
  if (registryToken) sys.DockerBearerRegistryToken = Secret(*registryToken);
  if (noCreds) sys.DockerAuthConfig.emplace();
  return sys;
}

Result<SystemContext> imageDestOptions::newSystemContext() const {
  SystemContext sys = TRY(imageOptions::newSystemContext());
  sys.DirForceCompress = dirForceCompression;
  sys.DirForceDecompress = dirForceDecompression;
  sys.OCIAcceptUncompressedLayers = ociAcceptUncompressedLayers;
  if (!compressionFormat.empty())
    sys.CompressionFormat = TRY(compression::AlgorithmByName(compressionFormat));
  if (compressionLevel) {
    if (*compressionLevel != static_cast<int>(*compressionLevel)) {
      return Errorf("compression level {} is out of range", *compressionLevel);
    }
    sys.CompressionLevel = static_cast<int>(*compressionLevel);
  }
  sys.DockerRegistryPushPrecomputeDigests = precomputeDigests;
  return sys;
}

void imageDestOptions::warnAboutIneffectiveOptions(const ImageTransport& transport) const {
  if (transport.Name() == "dir") return;
  auto warn = [&](bool used, const char* name) {
    if (used) {
      LogWarning("--{} can only be used if the destination transport is 'dir'", imageDestFlagPrefix + name);
    }
  };
  warn(dirForceCompression, "compress");
  warn(dirForceDecompression, "decompress");
}

Result<DockerAuthConfig> getDockerAuth(std::string_view text) {
  if (text.empty()) return Errorf("credentials can't be empty");
  const CutResult cut = Cut(text, ":");
  if (cut.before.empty()) return Errorf("username can't be empty");
  return DockerAuthConfig{.Username = std::string(cut.before), .Password = Secret(std::string(cut.after))};
}

// ---- Services for the commands ----

Result<std::unique_ptr<ImageSource>> parseImageSource(const Context& ctx, const imageOptions& options,
                                                      std::string_view name) {
  const ImageReferencePtr reference = TRY(alltransports::ParseImageName(name));
  return reference->NewImageSource(ctx, TRY(options.newSystemContext()));
}

Result<std::string> parseManifestFormat(std::string_view name) {
  if (name == "oci") return "application/vnd.oci.image.manifest.v1+json";
  if (name == "v2s1") return "application/vnd.docker.distribution.manifest.v1+prettyjws";
  if (name == "v2s2") return "application/vnd.docker.distribution.manifest.v2+json";
  return Errorf("unknown format {}. Choose one of the supported formats: 'oci', 'v2s1', or 'v2s2'",
                Quote(name));
}

Result<Secret> promptForPassphrase(const Context& ctx, const std::string& keyFile, int input,
                                   Writer& output) {
  if (!isatty(input)) {
    return Errorf("Cannot prompt for a passphrase for key {}, standard input is not a TTY", keyFile);
  }
  const auto prompt = [&] { return output.Write(fmt::format("Passphrase for key {}: ", keyFile)); };
  Secret passphrase = TRY(password::Read(ctx, input, prompt), "Error reading password");
  TRY(output.Write("\n"));
  return passphrase;
}

bool isNotFoundImageError(const Error& error) {
  const auto code = docker::RegistryErrorCodeOf(error);
  return (code && code->wire == "MANIFEST_UNKNOWN") || error.As<oci::layout::ImageNotFoundError>() ||
         error.Is(localstore::ErrImageNotInStore);
}

namespace {

Status maybeReexec() {
  for (const int needed : {CAP_CHOWN, CAP_DAC_OVERRIDE, CAP_FOWNER, CAP_FSETID, CAP_MKNOD, CAP_SETFCAP}) {
    if (TRY(storage::unshare::HasCapability(needed), "error loading the current capabilities sets")) continue;
    storage::unshare::MaybeReexecUsingUserNamespace(true);
    break;
  }
  return {};
}

}  // namespace

Status reexecIfNecessaryForImages(const std::vector<std::string>& names) {
  for (const std::string& name : names) {
    const ImageTransport* transport = alltransports::TransportFromImageName(name);
    if (transport && transport->Name() == localstore::kTransportName) return maybeReexec();
  }
  return {};
}

Status noteCloseFailure(Status result, std::string_view description, const Status& closed) {
  if (closed) return result;
  if (result) return Errorf("{}: {}", description, Wrap(closed.error()));
  return Errorf("{} ({}: {})", Wrap(result.error()), description, closed.error());
}

}  // namespace ferrik
