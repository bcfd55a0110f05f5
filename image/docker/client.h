// The client of one registry, as sources, destinations, tag listings, deletions and the login check use it:
// each makes its own, and all tasks of its owner share it.
//
// The first request probes the registry: which scheme it speaks and what credentials it wants. What that
// told, the connections and the tokens are shared with all clients that the process makes within a minute for
// the same host, certificates and credentials, so that many small images cost one handshake, one probe and
// one token. Every request then goes through one pipeline, which adds the credentials, asks for a wider token
// when the registry wants one, and waits when it says that there were too many requests. Answers are returned
// whatever their status.
#pragma once

#include <atomic>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/http/http.h"
#include "base/task.h"
#include "image/docker/challenges.h"
#include "image/docker/docker_transport.h"
#include "image/docker/registries_d.h"
#include "image/types/types.h"

namespace docker {

enum class authMode {
  authFromChallenges,
  authNone,  // no credentials: for the probe, and for hosts that are not the registry's
};

struct registryRequest {
  std::string method = "GET";
  http::Headers headers;
  std::optional<std::string> text;  // the body: this or
  Reader* stream = nullptr;         // this, which is not touched after the call
  int64_t stream_size = -1;
  std::function<void()> interrupt_stream;  // see http::Request
  authMode auth = authMode::authFromChallenges;
  std::optional<authScope> extra_scope;  // wanted beside the client's own

  bool HasBody() const { return text || stream; }
};

// The time by which tokens and answers grow old. Tests put it forward.
struct registryClock {
  using time_point = std::chrono::steady_clock::time_point;
  static time_point now() { return std::chrono::steady_clock::now() + ahead.load(); }
  static inline std::atomic<std::chrono::seconds> ahead{};
};

// Patience with a server that has too many requests (status 429). One for each request.
class backOff {
 public:
  // Whether the request is to be sent again, after a pause that has then passed.
  Result<bool> Again(const Context& ctx, http::Response& response);

 private:
  int attempts_ = 0;
  std::chrono::duration<double> delay_{2};  // when the server does not say how long; doubled each time
};

// A registry that has answered, as all clients with the same settings see it.
struct registrySession {
  explicit registrySession(const http::Options& options) : http(options) {}

  struct bearerToken {
    Secret token;
    registryClock::time_point obtained, expiration;
    // Until then clients that were made later use it too: an upload that is refused cannot be repeated.
    registryClock::time_point half_life;
  };
  // One token server request at a time for each set of scopes; who waits gets the same token.
  struct tokenSlot {
    Semaphore busy{1};
    std::optional<bearerToken> token;
  };
  std::shared_ptr<tokenSlot> TokenFor(const std::vector<authScope>& scopes);

  http::Client http;
  // Set by the probe and only read afterwards.
  std::string scheme;
  std::vector<challenge> challenges;
  bool supports_signatures = false;

 private:
  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<tokenSlot>> tokens_;
};

class dockerClient {
 public:
  // For one repository, with its credentials, certificates and signature storage. `write` chooses the
  // lookaside storage, `actions` is what tokens are asked for: "pull", "pull,push", "*".
  static Result<std::unique_ptr<dockerClient>> newDockerClientFromRef(
      const Context& ctx, const SystemContext& sys, const dockerReference& ref,
      const registryConfiguration& configuration, bool write, const std::string& actions);
  // Without credentials. `name` (a repository or a registry) selects the settings of registries.conf.
  static Result<std::unique_ptr<dockerClient>> newDockerClient(const SystemContext& sys,
                                                               const std::string& registry,
                                                               const std::string& name);

  // Before the first request: the settings that the owner may still change.
  void setInsecureSkipVerify(bool skip) { options_.tls.skip_verify = skip; }
  void setCredentials(DockerAuthConfig auth) { auth_ = std::move(auth); }

  // Probes the registry unless that was done; a failure is final for this client.
  Status detectProperties(const Context& ctx);
  // Sends a request to "/v2/..." of the registry.
  Result<http::Response> makeRequest(const Context& ctx, const std::string& path,
                                     const registryRequest& request);
  // The same for an absolute address, after the probe.
  Result<http::Response> makeRequestToResolvedURL(const Context& ctx, const Url& url,
                                                  const registryRequest& request);
  Result<Url> resolveRequestURL(const std::string& path) const;

  // `tag_or_digest` is well formed. The type is that of the answer's header, without parameters.
  Result<ManifestBlob> fetchManifest(const Context& ctx, const dockerReference& ref,
                                     const std::string& tag_or_digest);
  // The blob from the first of its own URLs that gives it, else from the registry. The stream survives broken
  // connections.
  Result<BlobStream> getBlob(const Context& ctx, const dockerReference& ref, const BlobInfo& info,
                             BlobInfoCache& cache);

  const SystemContext& sys() const { return sys_; }
  const std::string& registry() const { return registry_; }  // the host that requests go to
  const DockerAuthConfig& auth() const { return auth_; }
  const Url& signatureBase() const { return signature_base_; }
  bool useSigstoreAttachments() const { return use_sigstore_attachments_; }
  bool supportsSignatures() const { return session_->supports_signatures; }  // after the probe
  http::Client& httpClient() const { return session_->http; }                // after the probe

 private:
  using bearerToken = registrySession::bearerToken;

  explicit dockerClient(const SystemContext& sys) : sys_(sys) {}

  Status detectPropertiesHelper(const Context& ctx);
  Status ping(const Context& ctx, const std::string& scheme);
  bool pingV1(const Context& ctx, const std::string& scheme);
  struct outcome {
    http::Response response;
    bool inherited_token;  // whether the request showed a token that an earlier client had obtained
  };
  Result<outcome> makeRequestToResolvedURLOnce(const Context& ctx, const Url& url,
                                               const registryRequest& request);
  void logResponseWarnings(const http::Response& response);
  Result<BlobStream> getExternalBlob(const Context& ctx, const std::vector<std::string>& urls);

  // Authentication: auth.cc.
  // Returns whether it added an inherited token.
  Result<bool> setupRequestAuth(const Context& ctx, const std::optional<authScope>& extra_scope,
                                const Url& url, http::Headers& headers);
  Result<std::vector<authScope>> scopesWith(const std::optional<authScope>& extra_scope) const;
  Result<bearerToken> cachedBearerToken(const Context& ctx, const challenge& c,
                                        const std::optional<authScope>& extra_scope);
  bool isInherited(const bearerToken& token) const { return token.obtained < made_; }
  // Forgets the token for these scopes, unless another request has replaced it by now.
  Status dropInheritedToken(const Context& ctx, const std::optional<authScope>& extra_scope);
  Result<bearerToken> getBearerToken(const Context& ctx, const challenge& c,
                                     const std::vector<authScope>& scopes);
  Result<bearerToken> getBearerTokenOAuth2(const Context& ctx, const challenge& c,
                                           const std::vector<authScope>& scopes);
  Result<bearerToken> requestToken(const Context& ctx, http::Request request, std::string_view purpose);
  void warnAboutPlainHTTP(const Url& url);

  const SystemContext sys_;
  std::string registry_;
  std::string cert_dir_;
  std::string user_agent_;
  http::Options options_;
  DockerAuthConfig auth_;
  Secret registry_token_;
  Url signature_base_;
  bool use_sigstore_attachments_ = false;
  authScope scope_;

  Semaphore probing_{1};
  std::optional<Status> probed_;
  std::shared_ptr<registrySession> session_;  // set by the probe
  const registryClock::time_point made_ = registryClock::now();

  std::mutex mutex_;  // of what follows
  std::set<std::string> reported_warnings_;
};

// "Content-Length" as a number, or -1.
inline int64_t getBlobSize(const http::Response& response) { return response.ContentLength(); }

// How long an answer with status 429 asks to wait: "Retry-After", or `fallback` when that says nothing
// useful.
std::chrono::duration<double> parseRetryAfter(const http::Response& response,
                                              std::chrono::duration<double> fallback);
// The text of a registry's own warning; "" for every other "Warning" header.
std::string parseRegistryWarningHeader(std::string_view value);

// What an answer's log line may show: its status and harmless headers.
std::string Describe(const http::Response& response);
// What its text does not tell: the kind of a failed transfer.
std::string Detail(const Error& error);

}  // namespace docker
