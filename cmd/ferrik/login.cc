#include <unistd.h>

#include "base/file.h"
#include "base/poll.h"
#include "cmd/ferrik/app.h"
#include "common/auth/auth.h"

namespace ferrik {

namespace {

constexpr char kTlsVerifyHelp[] = "require HTTPS and verify certificates when accessing the registry";

// The settings for a registry that is no image's.
SystemContext registryContext(const globalOptions& global, const std::optional<bool>& tlsVerify) {
  SystemContext sys = global.newSystemContext();
  if (tlsVerify) sys.DockerInsecureSkipTLSVerify = NewOptionalBool(!*tlsVerify);
  return sys;
}

struct loginOptions {
  auth::LoginOptions loginOpts;
  std::optional<bool> tlsVerify;
};
struct logoutOptions {
  auth::LogoutOptions logoutOpts;
  std::optional<bool> tlsVerify;
};

}  // namespace

CommandPtr loginCmd(const globalOptions& global) {
  auto opts = std::make_shared<loginOptions>();
  auto command = std::make_unique<commandline::Command>();
  command->use = "login [command options] REGISTRY";
  command->short_text = "Login to a container registry";
  command->long_text = "Login to a container registry on a specified server.";
  command->example = "ferrik login registry.example";
  command->run = [opts, &global](const commandline::Command&, const commandline::Arguments& arguments,
                                 Writer& out) -> Status {
    const Context ctx = global.commandTimeoutContext();
    WaitingReader input(ctx, TRY(Duplicate(STDIN_FILENO), "standard input"));
    opts->loginOpts.Stdin = &input;
    opts->loginOpts.Stdout = &out;
    opts->loginOpts.AcceptRepositories = true;
    return auth::Login(ctx, registryContext(global, opts->tlsVerify), opts->loginOpts, arguments);
  };
  command->flags.Add("tls-verify", &opts->tlsVerify, kTlsVerifyHelp);
  command->flags.Merge(auth::GetLoginFlags(opts->loginOpts));
  return command;
}

CommandPtr logoutCmd(const globalOptions& global) {
  auto opts = std::make_shared<logoutOptions>();
  auto command = std::make_unique<commandline::Command>();
  command->use = "logout [command options] REGISTRY";
  command->short_text = "Logout of a container registry";
  command->long_text = "Logout of a container registry on a specified server.";
  command->example = "ferrik logout registry.example";
  command->run = [opts, &global](const commandline::Command&, const commandline::Arguments& arguments,
                                 Writer& out) {
    opts->logoutOpts.Stdout = &out;
    opts->logoutOpts.AcceptRepositories = true;
    return auth::Logout(global.commandTimeoutContext(), registryContext(global, opts->tlsVerify),
                        opts->logoutOpts, arguments);
  };
  command->flags.Add("tls-verify", &opts->tlsVerify, kTlsVerifyHelp);
  command->flags.Merge(auth::GetLogoutFlags(opts->logoutOpts));
  return command;
}

}  // namespace ferrik
