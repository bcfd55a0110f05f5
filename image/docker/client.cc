#include "image/docker/client.h"

#include <locale.h>
#include <time.h>

#include <algorithm>

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "image/docker/body_reader.h"
#include "image/docker/config/config.h"
#include "image/docker/docker.h"
#include "image/docker/errors.h"
#include "image/docker/media_type.h"
#include "image/manifest/manifest.h"
#include "image/sysregistries/sysregistries.h"
#include "image/tlsclientconfig/tlsclientconfig.h"
#include "image/types/version.h"
#include "storage/unshare/unshare.h"

namespace docker {

using std::chrono::duration;
using std::chrono::seconds;

namespace {

constexpr int kMostAttempts = 5;  // of one request that is answered with 429
constexpr seconds kLongestDelay(60);

constexpr Sentinel ErrRegistryV1Only{"can't talk to a V1 container registry"};

// The directory with the certificates for a registry.
Result<std::string> dockerCertDir(const SystemContext& sys, const std::string& host) {
  if (!sys.DockerCertPath.empty()) return sys.DockerCertPath;
  if (!sys.DockerPerHostCertDirPath.empty()) return path::Join(sys.DockerPerHostCertDirPath, host);
  const std::string& root = sys.RootForImplicitAbsolutePaths;
  std::vector<std::string> bases = {path::Join(root, "/etc/vantor/certs.d"),
                                    path::Join(root, "/etc/docker/certs.d")};
  if (const auto home = storage::unshare::HomeDir())
    bases.insert(bases.begin(), path::Join(*home, ".config/vantor/certs.d"));
  std::string candidate;
  for (const std::string& base : bases) {
    candidate = path::Join(base, host);
    const Status found = Exists(candidate);
    if (found) return candidate;
    const int number = found.error().Errno();
    if (number == EACCES || number == EPERM)
      LogDebug("error accessing certs directory due to permissions: {}", found.error());
    else if (number != ENOENT)
      return found.error();
  }
  return candidate;
}

// The three forms of a date that HTTP allows, in the order in which they are tried.
std::optional<time_t> parseHTTPDate(const std::string& text) {
  static const locale_t english = newlocale(LC_ALL_MASK, "C", nullptr);
  for (const char* form :
       {"%a, %d %b %Y %H:%M:%S GMT", "%A, %d-%b-%y %H:%M:%S GMT", "%a %b %e %H:%M:%S %Y"}) {
    tm parts{};
    const char* end = strptime_l(text.c_str(), form, &parts, english);
    if (end && !*end) return timegm(&parts);
  }
  return {};
}

}  // namespace

duration<double> parseRetryAfter(const http::Response& response, duration<double> fallback) {
  const std::string after = response.headers.Get("Retry-After");
  if (after.empty()) return fallback;
  LogDebug("Detected 'Retry-After' header {}", Quote(after));
  if (const auto number = ParseInteger<int64_t>(after)) {
    return seconds(std::clamp<int64_t>(*number, 0, kLongestDelay.count()));  // before any arithmetic
  }
  if (const auto date = parseHTTPDate(after)) {
    // In floating point: a clock of nanoseconds ends before the dates do.
    const duration<double> left =
        duration<double>(*date) - std::chrono::system_clock::now().time_since_epoch();
    if (left > seconds(0)) return left;
    LogDebug("Retry-After date in the past, ignoring it");
  } else {
    LogDebug("Invalid Retry-After format, ignoring it");
  }
  return fallback;
}

std::string parseRegistryWarningHeader(std::string_view value) {
  constexpr std::string_view kStart = "299 - \"";
  if (!value.starts_with(kStart) || value.size() <= kStart.size() || !value.ends_with('"')) return "";
  value.remove_prefix(kStart.size());
  value.remove_suffix(1);
  std::string text;
  for (size_t i = 0; i < value.size(); ++i) {
    const auto byte = static_cast<unsigned char>(value[i]);
    if ((byte < 0x20 && byte != '\t') || byte == 0x7f || byte == '"') return "";
    if (byte == '\\') {
      if (++i == value.size()) return "";
      const auto next = static_cast<unsigned char>(value[i]);
      if ((next < 0x20 && next != '\t') || next == 0x7f) return "";
    }
    text += value[i];
  }
  return text;
}

std::string Describe(const http::Response& response) {
  std::string text = response.status_text;
  for (const char* name :
       {"Content-Type", "Content-Encoding", "Content-Length", "Docker-Upload-Uuid", "Range", "Retry-After"}) {
    if (response.headers.Has(name)) text += fmt::format(", {}: {}", name, response.headers.Get(name));
  }
  return text;
}

std::string Detail(const Error& error) {
  return fmt::format("transfer failure {}, error number {}", static_cast<int>(http::FailureOf(error)),
                     error.Errno());
}

Result<std::unique_ptr<dockerClient>> dockerClient::newDockerClientFromRef(
    const Context& ctx, const SystemContext& sys, const dockerReference& ref,
    const registryConfiguration& configuration, bool write, const std::string& actions) {
  DockerAuthConfig auth =
      TRY(config::GetCredentialsForRef(ctx, sys, ref.ref()), "getting username and password");
  Url signature_base = TRY(configuration.lookasideStorageBaseURL(ref, write));
  auto client = TRY(newDockerClient(sys, ref.ref().Domain(), ref.ref().Name()));
  client->auth_ = std::move(auth);
  client->registry_token_ = sys.DockerBearerRegistryToken;
  client->signature_base_ = std::move(signature_base);
  client->use_sigstore_attachments_ = configuration.useSigstoreAttachments(ref);
  client->scope_ = {"repository", ref.ref().Path(), actions};
  return client;
}

Result<std::unique_ptr<dockerClient>> dockerClient::newDockerClient(const SystemContext& sys,
                                                                    const std::string& registry,
                                                                    const std::string& name) {
  std::unique_ptr<dockerClient> client(new dockerClient(sys));
  client->registry_ = registry == reference::kDefaultDomain ? reference::kDefaultApiHost : registry;
  client->options_.tls.cipher_suites = http::RegistryCipherSuites();
  client->cert_dir_ = TRY(dockerCertDir(sys, registry));
  TRY(tlsclientconfig::SetupCertificates(client->cert_dir_, client->options_.tls));

  const auto entry = TRY(sysregistries::FindRegistry(sys, name), "loading registries");
  TRY(sysregistries::CheckNotBlocked(sys, name));
  client->options_.tls.skip_verify = entry && entry->Insecure;
  client->user_agent_ =
      sys.DockerRegistryUserAgent.empty() ? std::string(kDefaultUserAgent) : sys.DockerRegistryUserAgent;
  return client;
}

// ---- The probe ----

namespace {

// Everything that decides how a registry answers.
struct sessionKey {
  std::string registry, cert_dir;
  bool skip_verify;
  DockerAuthConfig auth;
  friend bool operator==(const sessionKey&, const sessionKey&) = default;
};

// Those that answered within the last minute. A process may run for months, and registries get other
// certificates and rules meanwhile. Clients keep the session that they have.
class sessionTable {
 public:
  std::shared_ptr<registrySession> Find(const sessionKey& key) {
    std::lock_guard lock(mutex_);
    const auto oldest = registryClock::now() - std::chrono::minutes(1);
    std::erase_if(sessions_, [oldest](const entry& known) { return known.answered < oldest; });
    const auto found = std::ranges::find(sessions_, key, &entry::key);
    return found == sessions_.end() ? nullptr : found->session;
  }
  void Add(sessionKey key, std::shared_ptr<registrySession> session) {
    std::lock_guard lock(mutex_);
    sessions_.push_back({std::move(key), std::move(session), registryClock::now()});
  }

 private:
  struct entry {
    sessionKey key;
    std::shared_ptr<registrySession> session;
    registryClock::time_point answered;
  };
  std::mutex mutex_;
  std::vector<entry> sessions_;
};

sessionTable& sessions() {
  static auto* const table = new sessionTable;
  return *table;
}

}  // namespace

std::shared_ptr<registrySession::tokenSlot> registrySession::TokenFor(const std::vector<authScope>& scopes) {
  std::string key;
  for (const authScope& scope : scopes) key += scope.String() + " ";
  std::lock_guard lock(mutex_);
  auto& slot = tokens_[key];
  if (!slot) slot = std::make_shared<tokenSlot>();
  return slot;
}

Status dockerClient::detectProperties(const Context& ctx) {
  TRY(probing_.Acquire(ctx));
  if (!probed_) probed_ = detectPropertiesHelper(ctx);
  const Status result = *probed_;
  probing_.Release();
  return result;
}

Status dockerClient::detectPropertiesHelper(const Context& ctx) {
  if (sys_.DockerInsecureSkipTLSVerify != OptionalBool::kUnset)
    options_.tls.skip_verify = sys_.DockerInsecureSkipTLSVerify == OptionalBool::kYes;
  const bool insecure = options_.tls.skip_verify;
  const sessionKey key{registry_, cert_dir_, insecure, auth_};
  session_ = sessions().Find(key);
  if (session_) return {};
  session_ = std::make_shared<registrySession>(options_);

  Status result = ping(ctx, "https");
  if (!result && insecure) result = ping(ctx, "http");
  if (result) {
    sessions().Add(key, session_);
    return {};
  }
  const Error failure = Errorf("pinging container registry {}: {}", registry_, Wrap(result.error()));
  if (sys_.DockerDisableV1Ping) return failure;
  if (pingV1(ctx, "https") || (insecure && pingV1(ctx, "http"))) return ErrRegistryV1Only;
  return failure;
}

Status dockerClient::ping(const Context& ctx, const std::string& scheme) {
  const Url url = TRY(Url::Parse(fmt::format("{}://{}/v2/", scheme, registry_)));
  auto answer = makeRequestToResolvedURL(ctx, url, {.auth = authMode::authNone});
  if (!answer) {
    LogDebug("Ping {} err {} ({})", url.Redacted(), answer.error(), Detail(answer.error()));
    return answer.error();
  }
  LogDebug("Ping {} status {}", url.Redacted(), answer->status);
  if (answer->status != 200 && answer->status != 401) return registryHTTPResponseToError(*answer);
  session_->challenges = parseAuthHeader(answer->headers);
  session_->scheme = scheme;
  session_->supports_signatures = answer->headers.Get("X-Registry-Supports-Signatures") == "1";
  return {};
}

bool dockerClient::pingV1(const Context& ctx, const std::string& scheme) {
  const auto url = Url::Parse(fmt::format("{}://{}/v1/_ping", scheme, registry_));
  if (!url) return false;
  const auto answer = makeRequestToResolvedURL(ctx, *url, {.auth = authMode::authNone});
  if (!answer) {
    LogDebug("Ping {} err {} ({})", url->Redacted(), answer.error(), Detail(answer.error()));
    return false;
  }
  LogDebug("Ping {} status {}", url->Redacted(), answer->status);
  return answer->status == 200 || answer->status == 401;
}

// ---- Requests ----

Result<Url> dockerClient::resolveRequestURL(const std::string& path) const {
  return Url::Parse(fmt::format("{}://{}{}", session_->scheme, registry_, path));
}

Result<http::Response> dockerClient::makeRequest(const Context& ctx, const std::string& path,
                                                 const registryRequest& request) {
  TRY(detectProperties(ctx));
  return makeRequestToResolvedURL(ctx, TRY(resolveRequestURL(path)), request);
}

Result<http::Response> dockerClient::makeRequestToResolvedURL(const Context& ctx, const Url& url,
                                                              const registryRequest& original) {
  registryRequest request = original;
  backOff back_off;
  for (bool first = true;; first = false) {
    outcome last = TRY(makeRequestToResolvedURLOnce(ctx, url, request));
    const auto refused = [&] { return last.response.status == 401 && request.auth != authMode::authNone; };
    if (first && refused() && !request.HasBody()) {
      if (const auto scope = needsRetryWithUpdatedScope(last.response)) {
        LogDebug("Detected insufficient_scope error, will retry request with updated scope");
        last.response.body.reset();
        request.extra_scope = scope;
        last = TRY(makeRequestToResolvedURLOnce(ctx, url, request));
      }
    }
    if (refused() && last.inherited_token) {
      TRY(dropInheritedToken(ctx, request.extra_scope));
      if (request.stream) return std::move(last.response);
      last.response.body.reset();
      last = TRY(makeRequestToResolvedURLOnce(ctx, url, request));
    }
    http::Response response = std::move(last.response);
    if (request.HasBody() || !TRY(back_off.Again(ctx, response))) return response;
  }
}

Result<bool> backOff::Again(const Context& ctx, http::Response& response) {
  if (response.status != 429 || ++attempts_ == kMostAttempts) return false;
  response.body.reset();
  delay_ = std::min<duration<double>>(parseRetryAfter(response, delay_), kLongestDelay);
  LogDebug("Too many requests to {}: sleeping for {:f} seconds before next attempt", response.url.Redacted(),
           delay_.count());
  TRY(ctx.Sleep(std::chrono::duration_cast<Context::Clock::duration>(delay_)));
  delay_ *= 2;
  return true;
}

Result<dockerClient::outcome> dockerClient::makeRequestToResolvedURLOnce(const Context& ctx, const Url& url,
                                                                         const registryRequest& request) {
  http::Request to_send{.method = request.method,
                        .url = url,
                        .text = request.text,
                        .stream = request.stream,
                        .stream_size = request.stream_size,
                        .interrupt_stream = request.interrupt_stream};
  to_send.headers.Add("Docker-Distribution-API-Version", "registry/2.0");
  to_send.headers.Add("Accept-Encoding", "identity");  // digests and sizes are those of what is stored
  for (const auto& [name, value] : request.headers) to_send.headers.Add(name, value);
  to_send.headers.Add("User-Agent", user_agent_);
  const bool inherited_token = request.auth == authMode::authFromChallenges &&
                               TRY(setupRequestAuth(ctx, request.extra_scope, url, to_send.headers));
  LogDebug("{} {}", request.method, url.Redacted());
  http::Response response = TRY(session_->http.Send(ctx, std::move(to_send)));
  logResponseWarnings(response);
  return outcome{std::move(response), inherited_token};
}

void dockerClient::logResponseWarnings(const http::Response& response) {
  const auto values = response.headers.Values("Warning");
  if (values.empty()) return;
  std::lock_guard lock(mutex_);
  for (const std::string& value : values) {
    const std::string text = parseRegistryWarningHeader(value);
    if (text.empty()) {
      LogDebug("Ignored Warning: header from registry: {}", Quote(value));
    } else if (reported_warnings_.insert(text).second) {
      LogWarning("Warning from registry (first encountered at {}): {}", Quote(response.url.Redacted()),
                 Quote(text));
    } else {
      LogDebug("Repeated warning from registry at {}: {}", Quote(response.url.Redacted()), Quote(text));
    }
  }
}

// ---- Reads ----

Result<ManifestBlob> dockerClient::fetchManifest(const Context& ctx, const dockerReference& ref,
                                                 const std::string& tag_or_digest) {
  registryRequest request;
  for (const char* type : {manifest::kOciManifestType, manifest::kSchema2Type, manifest::kSignedSchema1Type,
                           manifest::kSchema1Type, manifest::kSchema2ListType, manifest::kOciIndexType})
    request.headers.Add("Accept", type);
  auto response =
      TRY(makeRequest(ctx, fmt::format("/v2/{}/manifests/{}", ref.ref().Path(), tag_or_digest), request));
  const std::string type = response.headers.Get("Content-Type");
  LogDebug("Content-Type from manifest GET is {}", Quote(type));
  if (response.status != 200) {
    return Errorf("reading manifest {} in {}: {}", tag_or_digest, ref.ref().Name(),
                  Wrap(registryHTTPResponseToError(response)));
  }
  std::string text = TRY(ReadAtMost(*response.body, limits::kManifest));
  if (!TrimSpace(text).starts_with('{')) {  // a login page, or compressed all the same
    return Errorf("reading manifest {} in {}: the answer is no manifest ({})", tag_or_digest,
                  ref.ref().Name(), Describe(response));
  }
  return ManifestBlob{std::move(text), simplifyContentType(type)};
}

Result<BlobStream> dockerClient::getBlob(const Context& ctx, const dockerReference& ref, const BlobInfo& info,
                                         BlobInfoCache& cache) {
  if (!info.URLs.empty()) {
    BlobStream external = TRY(getExternalBlob(ctx, info.URLs));
    if (external.Stream) return external;
  }
  TRY(info.Digest.Validate());
  const std::string path = fmt::format("/v2/{}/blobs/{}", ref.ref().Path(), info.Digest);
  LogDebug("Downloading {}", path);
  auto response = TRY(makeRequest(ctx, path, {}));
  if (response.status != 200) return Errorf("fetching blob: {}", Wrap(registryHTTPResponseToError(response)));
  cache.RecordKnownLocation(Transport(), {ref.ref().Domain()}, info.Digest, {ref.ref().Name()});
  const int64_t size = getBlobSize(response);
  return BlobStream{TRY(newBodyReader(ctx, *this, path, std::move(response.body))), size};
}

Result<BlobStream> dockerClient::getExternalBlob(const Context& ctx, const std::vector<std::string>& urls) {
  std::vector<Error> errors;
  for (const std::string& text : urls) {
    const auto url = Url::Parse(text);
    if (!url || (url->scheme != "http" && url->scheme != "https")) continue;
    auto response = makeRequestToResolvedURL(ctx, *url, {.auth = authMode::authNone});
    if (!response) {
      errors.push_back(response.error());
    } else if (response->status != 200) {
      errors.push_back(Errorf("error fetching external blob from {}: {} ({})", Quote(url->Redacted()),
                              response->status, http::StatusPhrase(response->status)));
      LogDebug("{}", errors.back());
    } else {
      const int64_t size = getBlobSize(*response);
      return BlobStream{std::move(response->body), size};
    }
  }
  if (errors.empty()) return BlobStream();
  return Errorf("failed fetching external blob from all urls: {}", Wrap(JoinErrors("", ", ", "", errors)));
}

}  // namespace docker
