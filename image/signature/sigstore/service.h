// How the services of sigstore are asked: Fulcio, Rekor and the OpenID providers. Whatever they answer is
// small, so a large or slow answer is a failure.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/context.h"
#include "base/http/http.h"
#include "base/limits.h"

namespace signature::sigstore {

struct Answer {
  int status = 0;
  std::string status_text;
  http::Headers headers;
  std::string body;
};
Result<Answer> Ask(const Context& ctx, http::Request request, int64_t limit = limits::kManifest);

// For an answer that isn't the expected one: its status, and what the service says about it, if it does.
Error Unexpected(const Answer& answer);

// The address of a path of the service whose base address this is: "http://h/log", "/api" ->
// "http://h/log/api".
Url Below(Url base, std::string_view path);

}  // namespace signature::sigstore
