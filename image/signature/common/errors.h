// The kinds of errors that the trust policy and signatures end in. Callers tell them apart with As<...>():
// a bad signature is something else than a policy that cannot be read or a key file that is missing.
#pragma once

#include <fmt/format.h>

#include <string>
#include <utility>

#include "base/error.h"

namespace signature {

// policy.json is not what it should be.
struct InvalidPolicyFormatError {
  std::string message;
  std::string Message() const { return message; }
};

// The image does not meet a requirement of the policy.
struct PolicyRequirementError {
  std::string message;
  std::string Message() const { return message; }
};

// A signature, or what came with it, is malformed or does not verify.
struct InvalidSignatureError {
  std::string message;
  std::string Message() const { return message; }
};

// return Refuse<InvalidSignatureError>("Unrecognized signature type {}", type);
template <class Kind, class... Args>
Error Refuse(fmt::format_string<Args...> format, Args&&... args) {
  return Error::Of(Kind{fmt::format(format, std::forward<Args>(args)...)});
}

// The same failure as one of this kind.
template <class Kind>
Error As(const Error& error) {
  return error.As<Kind>() ? error : Error::Of(Kind{error.Message()}, {error});
}

}  // namespace signature
