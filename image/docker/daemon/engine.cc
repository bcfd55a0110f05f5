#include "image/docker/daemon/engine.h"

#include "base/file.h"
#include "base/json.h"
#include "base/limits.h"
#include "base/path.h"
#include "base/text.h"

namespace docker::daemon {

namespace {

// The newest version of the API that this was written for, and the one of engines that do not tell.
constexpr int kNewestMinorVersion = 47;
constexpr int kSilentMinorVersion = 24;
// Certificates and keys.
constexpr int64_t kMaxPem = 1 << 20;

struct JsonError {
  std::string message;
  static constexpr auto JsonFields() { return std::tuple(json::Field("message", &JsonError::message)); }
};
struct JsonMessage {
  std::optional<JsonError> error;
  static constexpr auto JsonFields() { return std::tuple(json::Field("errorDetail", &JsonMessage::error)); }
};

Result<http::TlsConfig> tlsConfig(const SystemContext& sys) {
  http::TlsConfig config;
  config.skip_verify = sys.DockerDaemonInsecureSkipTLSVerify;
  config.cipher_suites = {"ECDHE-ECDSA-AES256-GCM-SHA384", "ECDHE-RSA-AES256-GCM-SHA384",
                          "ECDHE-ECDSA-AES128-GCM-SHA256", "ECDHE-RSA-AES128-GCM-SHA256"};
  const std::string& directory = sys.DockerDaemonCertPath;
  if (directory.empty()) return config;
  if (!config.skip_verify) {
    const std::string path = path::Join(directory, "ca.pem");
    const auto roots = ReadFile(path, kMaxPem);
    if (!roots) return Errorf("could not read CA certificate {}: {}", Quote(path), roots.error());
    if (config.AddRoots(*roots) == 0) {
      return Errorf("failed to append certificates from PEM file: {}", Quote(path));
    }
  }
  const std::string certificate =
      TRY(ReadFile(path::Join(directory, "cert.pem"), kMaxPem), "could not load X509 key pair");
  const Secret key(TRY(ReadFile(path::Join(directory, "key.pem"), kMaxPem), "could not load X509 key pair"));
  TRY(config.AddKeyPair(certificate, key), "could not load X509 key pair");
  return config;
}

}  // namespace

Result<std::unique_ptr<Engine>> Engine::New(const SystemContext& sys) {
  const std::string host = sys.DockerDaemonHost.empty() ? kDefaultHost : sys.DockerDaemonHost;
  const auto [scheme, address, found] = Cut(host, "://");
  if (address.empty())  // without a scheme it is taken to begin with the host
    return Errorf("unable to parse docker host `{}`", RedactUrl("//" + host).substr(2));

  http::Options options;
  options.proxy = [](const Url&) { return std::string(); };
  options.follow_redirects = false;
  options.tls_timeout = options.connect_timeout;  // an engine that is just starting answers late
  std::string base;
  if (scheme == "unix") {
    options.unix_socket = address;
    base = "http://localhost";
  } else if (scheme == "http") {
    base = "http://" + std::string(address);
  } else {
    options.tls = TRY(tlsConfig(sys));
    base = "https://" + std::string(address);
  }
  Url url = TRY(Url::Parse(base));
  while (url.path.ends_with('/')) url.path.pop_back();
  return std::unique_ptr<Engine>(new Engine(host, std::move(url), std::move(options)));
}

// Both sides speak the older of their two versions.
Status Engine::negotiateVersion(const Context& ctx) {
  if (!version_.empty()) return {};
  Url url = base_;
  url.path += "/_ping";
  const auto pong = client_.Send(ctx, {.url = std::move(url)});
  if (!pong && http::FailureOf(pong.error()) == http::Failure::kConnect) {
    return Errorf("Cannot connect to the Docker daemon at {}. Is the docker daemon running? ({})",
                  RedactUrl(host_), Wrap(pong.error()));
  }
  if (!pong) return pong.error();
  const std::string theirs = pong->headers.Get("Api-Version");
  int minor = kSilentMinorVersion;
  if (theirs.starts_with("1.")) minor = ParseInteger<int>(theirs.substr(2)).value_or(minor);
  version_ = fmt::format("/v1.{}", std::min(minor, kNewestMinorVersion));
  return {};
}

Result<http::Response> Engine::request(const Context& ctx, http::Request request, const std::string& path) {
  TRY(negotiateVersion(ctx));
  request.url = base_;
  const auto [name, query, found] = Cut(path, "?");
  request.url.path += version_ + std::string(name);
  request.url.query = query;
  const bool get = request.method == "GET";
  http::Response response = TRY(client_.Send(ctx, std::move(request)));
  if (response.status >= 300 && response.status < 400 && !get)
    return Errorf("unexpected redirect in response");
  if (response.status < 400) return response;
  const std::string body = TRY(ReadAtMost(*response.body, limits::kErrorBody));
  const auto error = json::Decode<JsonError>(body);
  return Errorf("Error response from daemon: {}",
                error && !error->message.empty() ? error->message : response.status_text);
}

Status Engine::LoadImages(const Context& ctx, Reader& archive) {
  const auto response = TRY(
      request(ctx, {.method = "POST", .headers = {{"Content-Type", "application/x-tar"}}, .stream = &archive},
              "/images/load?quiet=1"),
      "starting a load operation in docker engine");
  json::Sequence messages(*response.body);
  while (const auto message = TRY(messages.Next<JsonMessage>(), "parsing docker load progress")) {
    if (message->error) return Errorf("docker engine reported: {}", Quote(message->error->message));
  }
  return {};
}

Result<std::unique_ptr<Reader>> Engine::SaveImage(const Context& ctx, const std::string& name) {
  UrlValues query;
  query.Add("names", name);
  auto response = TRY(request(ctx, {}, "/images/get?" + query.Encode()), "loading image from docker engine");
  return std::move(response.body);
}

}  // namespace docker::daemon
