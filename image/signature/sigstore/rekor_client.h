// The client of a transparency log. Its promises are checked in rekor.h.
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "base/context.h"
#include "base/url.h"

namespace signature::sigstore {

// Records signatures in a transparency log.
class RekorClient {
 public:
  // Failures that may pass are tried three more times, after one, two and four times the pause.
  explicit RekorClient(Url rekor, std::chrono::milliseconds pause = std::chrono::seconds(1))
      : rekor_(std::move(rekor)), pause_(pause) {}

  // What the log promises about the signature, as a JSON text (see rekor.h). One that it has already is a
  // success.
  Result<std::string> Upload(const Context& ctx, std::string_view key_or_certificate_pem,
                             std::string_view signature, std::string_view payload) const;

 private:
  Result<struct Answer> request(const Context& ctx, const std::string& method, const Url& url,
                                const std::string& body) const;
  Result<std::string> uploadEntry(const Context& ctx, const std::string& entry) const;

  Url rekor_;
  std::chrono::milliseconds pause_;
};

}  // namespace signature::sigstore
