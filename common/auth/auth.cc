#include "common/auth/auth.h"

#include <unistd.h>

#include "base/environment.h"
#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "base/url.h"
#include "common/password/password.h"
#include "image/docker/config/config.h"
#include "image/docker/docker.h"
#include "image/sysregistries/sysregistries.h"
#include "storage/homedir/homedir.h"

namespace auth {

namespace {

constexpr size_t kMaxPasswordLine = 64 << 10, kMaxPassword = 1 << 20;

constexpr char kAuthFileHelp[] =
    "path of the authentication file. Use REGISTRY_AUTH_FILE environment variable to override";
constexpr char kCompatAuthFileHelp[] = "path of a Docker-compatible config file to update instead";

// The settings with the credential file that the options or the environment name.
Result<SystemContext> systemContextWithOptions(SystemContext sys, const std::string& auth_file,
                                               const std::string& compat_file, const std::string& cert_dir) {
  const std::string other_tools_file = path::Join(storage::homedir::Get(), ".docker/config.json");
  const std::string auth_variable = Getenv("REGISTRY_AUTH_FILE"), directory = Getenv("DOCKER_CONFIG");
  if (!auth_file.empty()) {
    if (!compat_file.empty()) {
      return Errorf(
          "options for paths to the credential file and to the Docker-compatible credential file can not be "
          "set simultaneously");
    }
    if (auth_file == other_tools_file) {
      LogWarning("saving credentials to ~/.docker/config.json, but not using Docker-compatible file format");
    }
    sys.AuthFilePath = auth_file;
  } else if (!compat_file.empty()) {
    sys.DockerCompatAuthFilePath = compat_file;
  } else if (!auth_variable.empty()) {
    if (auth_variable == other_tools_file) {
      LogWarning(
          "$REGISTRY_AUTH_FILE points to ~/.docker/config.json, but the file format is not fully compatible; "
          "use the Docker-compatible file path option instead");
    }
    sys.AuthFilePath = auth_variable;
  } else if (!directory.empty()) {
    sys.DockerCompatAuthFilePath = path::Join(directory, "config.json");
  }
  if (!cert_dir.empty()) sys.DockerCertPath = cert_dir;
  return sys;
}

// Under what credentials are kept, and the registry to try them at.
struct CredentialsKey {
  std::string key, registry;
};

Result<CredentialsKey> parseCredentialsKey(std::string argument, bool accept_repositories) {
  if (argument.starts_with("https://") || argument.starts_with("http://")) {
    const auto url = Url::Parse(argument);
    if (!url) return Errorf("trimming http{{s}} prefix: {}", url.error());
    argument = url->host;
  }
  const CutResult cut = Cut(argument, "/");
  const std::string registry(cut.before);
  if (!cut.found || !accept_repositories) return CredentialsKey{registry, registry};
  const auto name =
      TRY(reference::ParseNormalizedNamed(argument), "parse reference from {}", Quote(argument));
  if (!reference::IsNameOnly(name)) {
    return Errorf("reference {} contains tag or digest", Quote(name.String()));
  }
  if (name.Domain() != registry) {
    return Errorf("internal error: key {} registry mismatch, {} vs. {}", Quote(argument),
                  Quote(name.String()), Quote(name.Domain()));
  }
  return CredentialsKey{argument, registry};
}

Result<std::string> defaultRegistryWhenUnspecified(const SystemContext& sys) {
  const auto search = TRY(sysregistries::UnqualifiedSearchRegistriesWithOrigin(sys),
                          "getting registry from registry.conf, please specify a registry");
  if (search.Registries.empty()) {
    return Errorf("no registries found in registries.conf, a registry must be provided");
  }
  LogDebug("registry not specified, default to the first registry {} from registries.conf",
           Quote(search.Registries[0]));
  return search.Registries[0];
}

// What the only argument names. `to_do` is for messages: "log in to".
template <class Options>
Result<CredentialsKey> keyFrom(const std::vector<std::string>& arguments, const SystemContext& sys,
                               const Options& options, std::string_view command, std::string_view to_do) {
  if (arguments.size() > 1) return Errorf("{} accepts only one registry to {}", command, to_do);
  if (!arguments.empty()) return parseCredentialsKey(arguments[0], options.AcceptRepositories);
  if (!options.AcceptUnspecifiedRegistry) return Errorf("please provide a registry to {}", to_do);
  const std::string registry = TRY(defaultRegistryWhenUnspecified(sys));
  return CredentialsKey{registry, registry};
}

// All of standard input without its line ends.
Result<Secret> passwordFrom(Reader& input) {
  BufferedReader lines(input);
  Secret password;
  while (true) {
    Secret line(TRY(lines.ReadLine(kMaxPasswordLine), "reading password"));
    std::string_view text = line.Reveal();
    if (text.empty()) return password;
    if (text.ends_with('\n')) text.remove_suffix(text.ends_with("\r\n") ? 2 : 1);
    password = Secret(password.Reveal() + std::string(text));
    if (password.Reveal().size() > kMaxPassword) return Errorf("reading password: it is too long");
  }
}

struct Credentials {
  std::string username;
  Secret password;
};

// Asks for what is not given.
Result<Credentials> getUserAndPass(const Context& ctx, const LoginOptions& options, const Secret& given,
                                   const std::string& stored) {
  Credentials result{options.Username, given};
  if (result.username.empty()) {
    if (!options.Stdin) return Errorf("cannot prompt for username without stdin");
    TRY(options.Stdout->Write(stored.empty() ? "Username: " : fmt::format("Username ({}): ", stored)));
    BufferedReader lines(*options.Stdin);
    const std::string line = TRY(lines.ReadLine(), "reading username");
    if (!line.ends_with('\n')) return Errorf("reading username: {}", Wrap(ErrUnexpectedEnd));
    result.username = TrimSpace(line).empty() ? stored : line;
  }
  if (result.password.Empty()) {
    const auto prompt = [&] { return options.Stdout->Write("Password: "); };
    result.password = TRY(password::Read(ctx, STDIN_FILENO, prompt), "reading password");
    TRY(options.Stdout->Write("\n"));
  }
  result.username = TrimSpace(result.username);
  return result;
}

}  // namespace

Status CheckAuthFile(const std::string& path) {
  if (!path.empty()) TRY(Exists(path), "credential file is not accessible");
  return {};
}

commandline::FlagSet GetLoginFlags(LoginOptions& options) {
  options = {};
  commandline::FlagSet flags;
  flags.Add("authfile", &options.AuthFile, kAuthFileHelp);
  flags.Add("compat-auth-file", &options.DockerCompatAuthFile, kCompatAuthFileHelp);
  flags.Add("cert-dir", &options.CertDir, "use certificates at the specified path to access the registry");
  flags.Add("password", &options.Password, "Password for registry").Short('p');
  flags.Add("username", &options.Username, "Username for registry").Short('u');
  flags.Add("password-stdin", &options.StdinPassword, "Take the password from stdin");
  flags.Add("get-login", &options.GetLoginSet, "Return the current login user for the registry");
  flags.Add("verbose", &options.Verbose, "Write more detailed information to stdout").Short('v');
  return flags;
}

commandline::FlagSet GetLogoutFlags(LogoutOptions& options) {
  options = {};
  commandline::FlagSet flags;
  flags.Add("authfile", &options.AuthFile, kAuthFileHelp);
  flags.Add("compat-auth-file", &options.DockerCompatAuthFile, kCompatAuthFileHelp);
  flags.Add("all", &options.All, "Remove the cached credentials for all registries in the auth file")
      .Short('a');
  return flags;
}

Status Login(const Context& ctx, const SystemContext& given, const LoginOptions& options,
             const std::vector<std::string>& arguments) {
  const SystemContext sys =
      TRY(systemContextWithOptions(given, options.AuthFile, options.DockerCompatAuthFile, options.CertDir));
  const auto [key, registry] = TRY(keyFrom(arguments, sys, options, "login", "log in to"));
  const DockerAuthConfig stored = TRY(docker::config::GetCredentials(ctx, sys, key), "get credentials");
  if (options.GetLoginSet) {
    if (stored.Username.empty()) return Errorf("not logged into {}", key);
    return options.Stdout->Write(stored.Username + "\n");
  }
  if (!stored.IdentityToken.Empty()) {
    return Errorf("currently logged in, auth file contains an Identity token");
  }

  Secret password(options.Password);
  if (options.StdinPassword) {
    if (!password.Empty()) return Errorf("Can't specify both --password-stdin and --password");
    if (options.Username.empty()) return Errorf("Must provide --username with --password-stdin");
    password = TRY(passwordFrom(*options.Stdin));
  }
  if (options.Username.empty() && password.Empty() && !stored.Username.empty() && !stored.Password.Empty()) {
    TRY(options.Stdout->Write(fmt::format("Authenticating with existing credentials for {}\n", key)));
    if (docker::CheckAuth(ctx, sys, stored.Username, stored.Password, registry)) {
      return options.Stdout->Write(
          fmt::format("Existing credentials are valid. Already logged in to {}\n", registry));
    }
    TRY(options.Stdout->Write(
        "Existing credentials are invalid, please enter valid username and password\n"));
  }

  const Credentials credentials =
      TRY(getUserAndPass(ctx, options, password, stored.Username), "getting username and password");
  if (const Status checked =
          docker::CheckAuth(ctx, sys, credentials.username, credentials.password, registry);
      !checked) {
    if (!checked.error().As<docker::ErrUnauthorizedForCredentials>()) {
      return Errorf("authenticating creds for {}: {}", Quote(key), Wrap(checked.error()));
    }
    LogDebug("error logging into {}: {}", Quote(key), checked.error());
    return Error::Of(
        ErrNewCredentialsInvalid{fmt::format("logging into {}: invalid username/password", Quote(key))},
        {checked.error()});
  }
  if (!options.NoWriteBack) {
    const std::string place =
        TRY(docker::config::SetCredentials(ctx, sys, key, credentials.username, credentials.password));
    if (options.Verbose) TRY(options.Stdout->Write("Used:  " + place + "\n"));
  }
  return options.Stdout->Write("Login Succeeded!\n");
}

Status Logout(const Context& ctx, const SystemContext& given, const LogoutOptions& options,
              const std::vector<std::string>& arguments) {
  TRY(CheckAuthFile(options.AuthFile));
  TRY(CheckAuthFile(options.DockerCompatAuthFile));
  const SystemContext sys =
      TRY(systemContextWithOptions(given, options.AuthFile, options.DockerCompatAuthFile, ""));
  if (options.All) {
    if (!arguments.empty()) return Errorf("--all takes no arguments");
    TRY(docker::config::RemoveAllAuthentication(ctx, sys));
    return options.Stdout->Write("Removed login credentials for all registries\n");
  }
  const auto [key, registry] = TRY(keyFrom(arguments, sys, options, "logout", "log out from"));
  const Status removed = docker::config::RemoveAuthentication(ctx, sys, key);
  if (removed) return options.Stdout->Write(fmt::format("Removed login credentials for {}\n", key));
  if (!removed.error().Is(docker::config::ErrNotLoggedIn)) {
    return Errorf("logging out of {}: {}", Quote(key), Wrap(removed.error()));
  }

  // Credentials that another tool stored are read here, but it is for that tool to remove them. Where there
  // are none at all, the registry need not be asked.
  const DockerAuthConfig stored = TRY(docker::config::GetCredentials(ctx, sys, key), "get credentials");
  if (stored.Username.empty() || stored.Password.Empty() ||
      !docker::CheckAuth(ctx, sys, stored.Username, stored.Password, registry)) {
    return Errorf("not logged into {}", key);
  }
  return options.Stdout->Write(
      fmt::format("Not logged into {} with current tool. Existing credentials were established via docker "
                  "login. Please use docker logout instead.\n",
                  key));
}

}  // namespace auth
