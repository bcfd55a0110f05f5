// A proxy as the user wrote it, taken apart. For the files of this folder.
#pragma once

#include <string>
#include <string_view>

#include "base/error.h"
#include "base/secret.h"

namespace http {

// The library quotes addresses in its errors, so the credentials are kept out of the address.
struct Proxy {
  std::string address;  // "scheme://host:port"; empty: no proxy
  Secret credentials;   // "user:password", each escaped as in a URL; or empty
};

// Reads what a ProxyChoice returns. No error shows any part of the credentials.
Result<Proxy> ParseProxy(std::string_view text);

}  // namespace http
