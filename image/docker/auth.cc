// Credentials for requests to a registry: user name and password, or a token from the server that the
// registry names.
#include <algorithm>

#include "base/json.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/text.h"
#include "image/compression/algorithm.h"
#include "image/docker/client.h"
#include "image/docker/docker.h"
#include "image/docker/errors.h"

namespace docker {

using std::chrono::seconds;

namespace {

// Stands in for a lifetime that the answer does not state and is the floor for `expiration`.
// `half_life` is not raised to it.
constexpr int64_t kShortestLife = 60;                   // seconds
// Also caps the age computed from `issued_at`, so sums of times stay small however odd the
// server's numbers are.
constexpr int64_t kLongestLife = 10 * 365 * 24 * 3600;  // whatever the server says
constexpr seconds kOnTheWay(5);  // a token must still be good when the registry looks at it

// The token may come under either name; `requestToken` prefers `token`. Fields left at their
// defaults count as not stated: zero `expires_in` gives the shortest life, zero `issued_at` gives
// no age.
struct TokenAnswer {
  Secret token, access_token;
  int64_t expires_in = 0;
  Time issued_at;
  static constexpr auto JsonFields() {
    return std::tuple(Field("token", &TokenAnswer::token), Field("access_token", &TokenAnswer::access_token),
                      Field("expires_in", &TokenAnswer::expires_in),
                      Field("issued_at", &TokenAnswer::issued_at));
  }
};

// Base64 can be read back by anyone, so the result is as secret as the password. Both callers run
// `warnAboutPlainHTTP` before they attach it.
std::string basicAuthorization(const std::string& username, const Secret& password) {
  return "Basic " + Base64(username + ":" + password.Reveal());
}

Result<Url> realmOf(const challenge& c) {
  const auto realm = c.Parameters.find("realm");
  if (realm == c.Parameters.end()) return Errorf("missing realm in bearer auth challenge");
  return Url::Parse(realm->second);
}

// Each complete scope becomes a `scope` parameter of its own; they are not joined. Incomplete ones
// are skipped, so the request may name no scope at all.
void addServiceAndScopes(const challenge& c, const std::vector<authScope>& scopes, UrlValues& values) {
  if (const std::string service = c.Parameter("service"); !service.empty()) values.Add("service", service);
  for (const authScope& scope : scopes) {
    if (scope.Complete()) values.Add("scope", scope.String());
  }
}

}  // namespace

// Only a 401 becomes `ErrUnauthorizedForCredentials`, so that callers can tell refused credentials
// from a registry that fails in another way. The registry's own error is kept as its cause.
Status CheckAuth(const Context& ctx, const SystemContext& sys, const std::string& username,
                 const Secret& password, const std::string& registry) {
  const auto client =
      TRY(dockerClient::newDockerClient(sys, registry, registry), "creating new docker client");
  client->setCredentials({.Username = username, .Password = password});
  auto response = TRY(client->makeRequest(ctx, "/v2/", {}));
  if (response.status == 200) return {};
  const Error error = registryHTTPResponseToError(response);
  if (response.status != 401) return error;
  return Error::Of(ErrUnauthorizedForCredentials{error.Message()}, {error});
}

// The first challenge with a supported scheme wins, in the order of the session's list. Returns
// true only when the header carries an inherited token from the cache, the kind that
// `dropInheritedToken` can remove. Without challenges, or with none that is supported, the request
// goes out without credentials and that is no error.
Result<bool> dockerClient::setupRequestAuth(const Context& ctx, const std::optional<authScope>& extra_scope,
                                            const Url& url, http::Headers& headers) {
  if (session_->challenges.empty()) return false;
  std::vector<std::string> schemes;
  for (const challenge& c : session_->challenges) {
    schemes.push_back(c.Scheme);
    if (c.Scheme == "basic") {
      warnAboutPlainHTTP(url);
      headers.Set("Authorization", basicAuthorization(auth_.Username, auth_.Password));
      return false;
    }
    // A token given in `registry_token_` is used as it is: no token server is asked and the cache
    // is not touched.
    if (c.Scheme == "bearer") {
      const bool given = !registry_token_.Empty();
      const bearerToken token =
          given ? bearerToken{registry_token_} : TRY(cachedBearerToken(ctx, c, extra_scope));
      warnAboutPlainHTTP(url);
      headers.Set("Authorization", "Bearer " + token.token.Reveal());
      // `given` is tested first because such a token is built without any times or origin, and
      // there is no slot from which it could be dropped.
      return !given && isInherited(token);
    }
    LogDebug("no handler for {} authentication", c.Scheme);
  }
  LogInfo(
      "None of the challenges sent by server ({}) are supported, trying an unauthenticated request anyway",
      Join(schemes, ", "));
  return false;
}

// Registries behind misconfigured proxies name themselves with "http://", and users rely on them; but they
// should know.
void dockerClient::warnAboutPlainHTTP(const Url& url) {
  // A registry that is itself reached over plain HTTP gives no warning; only a step down from
  // HTTPS does.
  if (session_->scheme != "https" || url.scheme != "http") return;
  {
    // The lock covers the set alone, not the logging. The insertion is test and mark in one, so of
    // several threads just one warns about a host.
    std::lock_guard lock(mutex_);
    if (!reported_warnings_.insert("http://" + url.host).second) return;
  }
  LogWarning("{} is reached over HTTPS but asks to send credentials to {} without encryption", registry_,
             url.host);
}

// The client's own scope comes first, then the extra one. This list both selects the cache slot
// and goes into the token request, so the two cannot disagree.
Result<std::vector<authScope>> dockerClient::scopesWith(const std::optional<authScope>& extra_scope) const {
  std::vector<authScope> scopes = {scope_};
  if (!extra_scope) return scopes;
  const std::string text = extra_scope->String();
  // The text must have three parts, as in repository:a/b:pull. A name with a colon of its own, as
  // in repository:a:b:pull, has 3 colons and is refused, since its parts could not be told apart.
  if (const auto colons = std::count(text.begin(), text.end(), ':'); colons != 2) {
    return Errorf("Internal error: there must be exactly 2 colons in the cacheKey ('{}') but got {}", text,
                  colons);
  }
  scopes.push_back(*extra_scope);
  return scopes;
}

// Each list of scopes has a slot with its own token. The slot stays busy during the request, so
// others who need the same token wait and then find it there instead of asking the server too.
// Between `Acquire` and `Release` nothing may return early, not even through `TRY`, or the slot
// would stay busy; errors therefore travel in `result`.
Result<dockerClient::bearerToken> dockerClient::cachedBearerToken(
    const Context& ctx, const challenge& c, const std::optional<authScope>& extra_scope) {
  const std::vector<authScope> scopes = TRY(scopesWith(extra_scope));
  const auto slot = session_->TokenFor(scopes);
  TRY(slot->busy.Acquire(ctx));
  const auto usable = [this](const bearerToken& token) {
    // Inherited tokens are replaced earlier, at half their life. With 300 seconds stated, that is
    // 150 seconds after issue instead of 295.
    return registryClock::now() < (isInherited(token) ? token.half_life : token.expiration);
  };
  Result<bearerToken> result;
  if (slot->token && usable(*slot->token)) {
    result = *slot->token;
  } else {
    result =
        auth_.IdentityToken.Empty() ? getBearerToken(ctx, c, scopes) : getBearerTokenOAuth2(ctx, c, scopes);
    // A failure is not stored, so the next caller asks again.
    if (result) slot->token = *result;
  }
  slot->busy.Release();
  return result;
}

// What a token allows was decided when it was given: perhaps before the repository was there.
Status dockerClient::dropInheritedToken(const Context& ctx, const std::optional<authScope>& extra_scope) {
  // `extra_scope` must be the one the request was made with, or another slot is looked at. Waiting
  // for the slot lets a token request under way finish first. The next `cachedBearerToken` then
  // finds the slot empty and fetches a new token.
  const auto slot = session_->TokenFor(TRY(scopesWith(extra_scope)));
  TRY(slot->busy.Acquire(ctx));
  if (slot->token && isInherited(*slot->token)) slot->token.reset();
  slot->busy.Release();
  return {};
}

Result<dockerClient::bearerToken> dockerClient::getBearerToken(const Context& ctx, const challenge& c,
                                                               const std::vector<authScope>& scopes) {
  http::Request request{.url = TRY(realmOf(c))};
  // The realm may have a query of its own; its parameters are kept and ours are added.
  UrlValues query = UrlValues::Parse(request.url.query);
  if (!auth_.Username.empty()) query.Add("account", auth_.Username);
  addServiceAndScopes(c, scopes, query);
  request.url.query = query.Encode();
  // Without both user name and password the request is anonymous, though a user name alone is
  // still sent as `account`.
  if (!auth_.Username.empty() && !auth_.Password.Empty()) {
    warnAboutPlainHTTP(request.url);
    request.headers.Add("Authorization", basicAuthorization(auth_.Username, auth_.Password));
  }
  return requestToken(ctx, std::move(request), "Requesting bearer token");
}

// Used when there is an identity token. It is sent as the refresh token in the body of a POST, so
// it does not show up in the URL, which is logged.
Result<dockerClient::bearerToken> dockerClient::getBearerTokenOAuth2(const Context& ctx, const challenge& c,
                                                                     const std::vector<authScope>& scopes) {
  http::Request request{.method = "POST", .url = TRY(realmOf(c))};
  UrlValues form = UrlValues::Parse(request.url.query);
  addServiceAndScopes(c, scopes, form);
  form.Add("grant_type", "refresh_token");
  form.Add("refresh_token", auth_.IdentityToken.Reveal());
  form.Add("client_id", "vantor/image");
  request.text = form.Encode();
  request.secret_text = true;
  request.headers.Add("Content-Type", "application/x-www-form-urlencoded");
  warnAboutPlainHTTP(request.url);
  return requestToken(ctx, std::move(request), "Trying to obtain access token");
}

Result<dockerClient::bearerToken> dockerClient::requestToken(const Context& ctx, http::Request request,
                                                             std::string_view purpose) {
  request.headers.Add("Accept-Encoding", "identity");
  request.headers.Add("User-Agent", user_agent_);
  backOff back_off;
  http::Response response;
  do {
    LogDebug("{} {}", request.method, request.url.Redacted());
    // The request is not moved, since the same one is sent again for as long as `back_off` wants
    // another attempt.
    response = TRY(session_->http.Send(ctx, request));
  } while (TRY(back_off.Again(ctx, response)));
  TRY(httpResponseToError(response, purpose));
  // Some servers compress all the same.
  const auto plain = TRY(compression::AutoDecompress(ctx, std::move(response.body)));
  // The limit counts bytes after decompression, so a small answer cannot unpack into a huge one.
  const std::string body = TRY(ReadAtMost(*plain.stream, limits::kAuthToken));

  const auto answer = json::Decode<TokenAnswer>(body);
  if (!answer) {
    // An object may hold the token, and so may what is still compressed; anything else is a page that helps
    // to understand what went wrong.
    const std::string start = response.headers.Has("Content-Encoding") ? "(compressed)"
                              : TrimSpace(body).starts_with('{')       ? "{...}"
                                                                       : body.substr(0, 50);
    return Errorf("decoding bearer token (last URL {}, body start {}): {}", Quote(response.url.Redacted()),
                  Quote(start), Wrap(answer.error()));
  }
  const seconds stated(answer->expires_in > 0 ? std::min(answer->expires_in, kLongestLife) : kShortestLife);
  if (answer->expires_in < kShortestLife)
    LogDebug("Increasing token expiration to: {} seconds", kShortestLife);
  // The age that the server gives it already, by its own clock; none when that is ahead of ours.
  const int64_t since = answer->issued_at.IsZero() ? 0 : Time::Now().Unix() - answer->issued_at.Unix();
  // `issued_at` is calendar time, while expiry is checked against `registryClock`. Only the
  // difference, the age, is carried from one to the other.
  const auto now = registryClock::now();
  const auto issued = now - seconds(std::clamp<int64_t>(since, 0, kLongestLife));
  // With `expires_in` 300 and an age of 20 seconds, `expiration` is 275 seconds from now and
  // `half_life` 130. With 30 and no age they are 55 and 15, as only the first is raised to 60. A
  // token already past its life still serves the request that fetched it; the next one fetches
  // another.
  return bearerToken{.token = answer->token.Empty() ? answer->access_token : answer->token,
                     .obtained = now,
                     .expiration = issued + std::max(stated, seconds(kShortestLife)) - kOnTheWay,
                     .half_life = issued + std::chrono::milliseconds(stated) / 2};
}

}  // namespace docker
