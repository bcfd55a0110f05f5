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
  std::string Password, Username;   // empty: asked for
  bool StdinPassword = false;       // all of Stdin is the password
  bool GetLoginSet = false;         // only print who is logged in
  bool Verbose = false;             // say where the credentials are kept
  bool AcceptRepositories = false;  // else they are kept for the whole registry, whatever stands behind it
  Reader* Stdin = nullptr;          // null: nobody can be asked for a user name
  Writer* Stdout = nullptr;
  bool AcceptUnspecifiedRegistry = false;  // without an argument: the first one that short names are tried at
  bool NoWriteBack = false;                // only try the credentials
};
// The options of a command that logs in. They fill `options`, which is emptied first.
commandline::FlagSet GetLoginFlags(LoginOptions& options);

// The registry refused the new credentials, for the reason that this error wraps. What was stored stays.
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
  bool AcceptRepositories = false;
  Writer* Stdout = nullptr;
  bool AcceptUnspecifiedRegistry = false;
};
commandline::FlagSet GetLogoutFlags(LogoutOptions& options);

// Credentials that another tool stored are only reported; the context counts while they are tried.
Status Logout(const Context& ctx, const SystemContext& sys, const LogoutOptions& options,
              const std::vector<std::string>& arguments);

// Whether a credential file that the user names can be used; an empty path can.
Status CheckAuthFile(const std::string& path);

}  // namespace auth
