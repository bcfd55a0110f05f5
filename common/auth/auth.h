// Logging in to registries and out of them: asks for a user name and a password, tries them, and only then
// stores them. The files and helper programs that keep them are those of image/docker/config.
//
// The argument is a registry ("registry.example:5000"), perhaps with a namespace behind it, for which the
// credentials are kept apart; of an address ("https://registry.example/x") only the registry counts.
#pragma once

#include <string>
#include <vector>

#include "base/context.h"
#include "base/error.h"
#include "base/io.h"
#include "common/commandline/flags.h"
#include "image/types/types.h"

namespace auth {

struct LoginOptions {
  std::string AuthFile, DockerCompatAuthFile;  // at most one of them
  std::string CertDir;
  std::string Password, Username;  // empty: asked for
  bool StdinPassword = false;
  bool GetLoginSet = false;  // only print who is logged in
  bool Verbose = false;
  Reader* Stdin = nullptr;
  Writer* Stdout = nullptr;
};
commandline::FlagSet GetLoginFlags(LoginOptions& options);

// The registry refused the new credentials; what they were stays stored.
struct ErrNewCredentialsInvalid {
  std::string message;
  std::string Message() const { return message; }
};

// A password that no option gives is read from the terminal on standard input.
Status Login(const Context& ctx, const SystemContext& sys, const LoginOptions& options,
             const std::vector<std::string>& arguments);

struct LogoutOptions {
  std::string AuthFile, DockerCompatAuthFile;
  bool All = false;
  Writer* Stdout = nullptr;
};
commandline::FlagSet GetLogoutFlags(LogoutOptions& options);

Status Logout(const Context& ctx, const SystemContext& sys, const LogoutOptions& options,
              const std::vector<std::string>& arguments);

}  // namespace auth
