// The two operations of the Docker engine's API that the docker-daemon transport needs.
#pragma once

#include <memory>
#include <string>

#include "base/http/http.h"
#include "image/types/types.h"

namespace docker::daemon {

inline constexpr char kDefaultHost[] = "unix:///var/run/docker.sock";

class Engine {
 public:
  // Does not connect yet. Everything but a Unix socket and plain "http" is spoken to over TLS.
  static Result<std::unique_ptr<Engine>> New(const SystemContext& sys);

  // Loads the images of an archive, which is read while it is sent.
  Status LoadImages(const Context& ctx, Reader& archive);
  // The archive of one image.
  Result<std::unique_ptr<Reader>> SaveImage(const Context& ctx, const std::string& name);

 private:
  Engine(std::string host, Url base, http::Options options)
      : host_(std::move(host)), base_(std::move(base)), client_(std::move(options)) {}
  Result<http::Response> request(const Context& ctx, http::Request request, const std::string& path);
  Status negotiateVersion(const Context& ctx);

  const std::string host_;  // as it was configured, for messages
  const Url base_;
  http::Client client_;
  std::string version_;  // of the API; empty until the engine was asked
};

}  // namespace docker::daemon
