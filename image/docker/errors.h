// What registries answer when they refuse a request, as errors with stable texts. Callers recognise them with
// Error::As at any depth.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/http/http.h"
#include "image/docker/docker.h"

namespace docker {

// One of the codes that the registry API defines; everything else counts as "UNKNOWN".
struct RegistryErrorCode {
  std::string_view wire;  // "MANIFEST_UNKNOWN"
  std::string_view default_message;
  std::string Message() const;  // "manifest unknown"
  friend bool operator==(const RegistryErrorCode& a, const RegistryErrorCode& b) { return a.wire == b.wire; }
};
RegistryErrorCode CodeFor(std::string_view wire);

struct RegistryError {
  RegistryErrorCode code;
  std::string message;
  std::string detail;  // JSON, or empty
  std::string Message() const { return code.Message() + ": " + message; }
};

// Its members are its causes, too.
struct RegistryErrorList {
  std::vector<Error> errors;
  std::string Message() const;
};

struct unexpectedHTTPStatusError {
  std::string status;
  std::string Message() const { return "received unexpected HTTP status: " + status; }
};

// A refusal whose body could not be understood.
struct unexpectedHTTPResponseError {
  Error parse_error;
  int status_code;
  std::string response;
  std::string Message() const;
};

inline constexpr Sentinel ErrRegistryTooManyRequests{"too many requests to registry"};

// The code of the first registry error, wherever it stands in the error.
std::optional<RegistryErrorCode> RegistryErrorCodeOf(const Error& error);

// The error to report for an unexpected answer of the registry API. Reads the answer's body.
Error registryHTTPResponseToError(http::Response& response);
// Success for status 200, else what a token server's answer means. `context` stands in front of the message.
Status httpResponseToError(http::Response& response, std::string_view context);
// Whether the error says that the requested manifest does not exist.
bool isManifestUnknownError(const Error& error);

}  // namespace docker
