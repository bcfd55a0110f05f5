// The end of a login in the browser: the provider sends the browser back to an address on this machine, with
// the code that the login is about.
#pragma once

#include <string>

#include "base/context.h"
#include "base/file.h"
#include "base/process.h"

namespace signature::sigstore {

// The provider or the user said no. Trying in another way would not help.
struct LoginRefused {
  std::string message;
  std::string Message() const { return message; }
};

class RedirectListener {
 public:
  // On loopback, on a port that is free.
  static Result<RedirectListener> Open();
  std::string Address() const;  // "http://localhost:40123/auth/callback"

  // Answers the browser until it brings the code of the login with this state. Others are told that they are
  // wrong here. Fails when `opener`, which is to open the browser, does.
  Result<std::string> WaitForCode(const Context& ctx, const std::string& state, Process& opener) const;

 private:
  RedirectListener(Fd socket, int port) : socket_(std::move(socket)), port_(port) {}
  Fd socket_;
  int port_;
};

}  // namespace signature::sigstore
