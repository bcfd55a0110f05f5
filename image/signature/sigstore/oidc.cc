/*
 * Logs a user in at an OpenID Connect provider and returns the identity token together with the
 * subject it names. Login::Begin first fetches the provider's description, whose endpoints the
 * later steps use. From there OnAnyDevice shows a code and polls until it has been entered, while
 * WithBrowser sends the user to a page and trades the resulting code for a token. Both ways send
 * their forms through post() and end in accept(), which compares the token with the provider, the
 * client and the clock. ParseIDToken reads a token that the caller already has.
 */
#include "image/signature/sigstore/oidc.h"

#include <unistd.h>

#include <algorithm>

#include "base/crypto.h"
#include "base/digest.h"
#include "base/json.h"
#include "base/limits.h"
#include "base/poll.h"
#include "base/process.h"
#include "base/text.h"
#include "image/signature/sigstore/redirect.h"
#include "image/signature/sigstore/service.h"

namespace signature::sigstore {

namespace {

// openid is what makes the provider issue an identity token; email asks for the address that
// subject() prefers.
constexpr std::string_view kScopes = "openid email";
// Where the user is sent who cannot come back to this machine: the provider shows the code.
constexpr const char* kOutOfBand = "urn:ietf:wg:oauth:2.0:oob";
// When this has passed, WithBrowser turns to a code entered by hand.
constexpr std::chrono::minutes kBrowserPatience{2};
// Bounds the line that askForCode() collects, at 65536 bytes, so input without a line end cannot
// grow it forever.
constexpr size_t kMostCode = 64 << 10;

// ---- Tokens ----

struct Claims {
  std::string iss, sub, nonce, email;
  json::Value aud, email_verified;  // a text or a list; a boolean or a text
  json::Number exp;
  static constexpr auto JsonFields() {
    return std::tuple(Field("iss", &Claims::iss), Field("sub", &Claims::sub), Field("nonce", &Claims::nonce),
                      Field("email", &Claims::email), Field("aud", &Claims::aud),
                      Field("email_verified", &Claims::email_verified), Field("exp", &Claims::exp));
  }
  bool IsFor(const std::string& client) const {
    // A single text must equal the client, while in a list one entry is enough: a token for the
    // list a, b is for a as well as for b. A value of another kind fits no client.
    const auto* list = aud.As<json::Value::List>();
    if (!list) return aud == json::Value(client);
    return std::find(list->begin(), list->end(), json::Value(client)) != list->end();
  }
  bool EmailIsVerified() const {
    // Providers differ in sending a boolean or a text. Anything else, such as false or a missing
    // claim, counts as not verified.
    return email_verified == json::Value(true) || email_verified == json::Value("true");
  }
};

Result<Claims> readClaims(const Secret& token) {
  const std::vector<std::string> parts = Split(token.Reveal(), ".");
  // A signed token is header.claims.signature. The outer two are decoded only to check their form;
  // what is returned comes from the middle part.
  if (parts.size() != 3) return Errorf("the token is no signed JSON web token");
  TRY(FromBase64(parts[0], Base64Form::kUrlRaw), "malformed header");
  TRY(FromBase64(parts[2], Base64Form::kUrlRaw), "malformed signature");
  return json::Decode<Claims>(TRY(FromBase64(parts[1], Base64Form::kUrlRaw), "malformed claims"));
}

Result<std::string> subject(const Claims& claims) {
  // An address takes precedence over sub. If it is there but not verified the token is refused,
  // with no falling back on sub, which would yield an identity the user may not expect.
  if (!claims.email.empty()) {
    if (claims.EmailIsVerified()) return claims.email;
    return Errorf("the identity provider has not verified the e-mail address {}", Quote(claims.email));
  }
  if (claims.sub.empty()) return Errorf("the token names no subject");
  return claims.sub;
}

// ---- The provider ----

struct Provider {
  std::string issuer, authorization_endpoint, token_endpoint, device_authorization_endpoint;
  std::vector<std::string> token_endpoint_auth_methods_supported;
  static constexpr auto JsonFields() {
    using T = Provider;
    return std::tuple(
        Field("issuer", &T::issuer), Field("authorization_endpoint", &T::authorization_endpoint),
        Field("token_endpoint", &T::token_endpoint),
        Field("device_authorization_endpoint", &T::device_authorization_endpoint),
        Field("token_endpoint_auth_methods_supported", &T::token_endpoint_auth_methods_supported));
  }
};

// These addresses come from the provider's own document. One is opened in a browser, which would also run
// other things than web pages.
Result<Url> webAddress(const std::string& text, std::string_view what) {
  if (text.empty()) return Errorf("the identity provider has no {}", what);
  const Url url = TRY(Url::Parse(text));
  if ((url.scheme != "http" && url.scheme != "https") || url.host.empty()) {
    return Errorf("the {} of the identity provider is no web address: {}", what, Quote(url.Redacted()));
  }
  return url;
}

Result<Provider> discover(const Context& ctx, const std::string& issuer) {
  const Url url = Below(TRY(webAddress(issuer, "issuer")), "/.well-known/openid-configuration");
  const Answer answer = TRY(Ask(ctx, {.url = url, .headers = {{"Accept", "application/json"}}}));
  if (answer.status != 200) return Errorf("{}: {}", url.Redacted(), Wrap(Unexpected(answer)));
  Provider provider = TRY(json::Decode<Provider>(answer.body), "reading {}", url.Redacted());
  // The names must agree to the last character, so a trailing slash on one side is enough to fail.
  // As accept() compares the token with provider_.issuer, this also ties the token to the issuer
  // that was configured.
  if (provider.issuer != issuer) {
    return Errorf("the identity provider at {} calls itself {}", Quote(RedactedUrl(issuer)),
                  Quote(provider.issuer));
  }
  return provider;
}

// One form for success and failure: accept() looks at id_token, the polling loop at error.
struct TokenAnswer {
  Secret id_token;
  std::string error;
  static constexpr auto JsonFields() {
    return std::tuple(Field("id_token", &TokenAnswer::id_token), Field("error", &TokenAnswer::error));
  }
};

// One login at one provider. Objects come only from Begin(), so the provider's description is
// there before either way of logging in is tried.
class Login {
 public:
  static Result<Login> Begin(const Context& ctx, const OIDCClient& client) {
    return Login(ctx, client, TRY(discover(ctx, client.issuer_url)));
  }

  Result<IDToken> OnAnyDevice();
  Result<IDToken> WithBrowser();

 private:
  Login(const Context& ctx, const OIDCClient& client, Provider provider)
      : ctx_(ctx), client_(client), provider_(std::move(provider)) {}

  Status say(std::string text) const;
  Result<std::string> askForCode() const;
  Result<Answer> post(const std::string& endpoint, std::string_view what, UrlValues form) const;
  Result<IDToken> accept(const TokenAnswer& answer, const std::string& nonce) const;

  // One attempt at the code flow: a page to open, and what its answer must fit.
  struct Attempt {
    std::string redirect, state, nonce, verifier;
    Url page;
  };
  Result<Attempt> begin(const std::string& redirect) const;
  Result<IDToken> finish(const Attempt& attempt, const std::string& code) const;
  Result<std::string> codeFromBrowser(const RedirectListener& listener, const Attempt& attempt) const;

  const Context ctx_;
  const OIDCClient client_;
  const Provider provider_;
};

// Some of the text is the provider's, who has no business with the user's terminal.
Status Login::say(std::string text) const {
  // The escape sequence ESC [ 2 J, which clears a screen, comes out as ?[2J. Where char is signed,
  // the bytes of UTF-8 beyond ASCII are negative, and the test against 0 leaves them alone.
  const auto drives_terminal = [](char c) {
    return (c >= 0 && c < ' ' && c != '\n' && c != '\t') || c == 0x7f;
  };
  std::replace_if(text.begin(), text.end(), drives_terminal, '?');
  return client_.output ? client_.output->Write(text) : WriteAll(STDERR_FILENO, text);
}

// Reads no byte beyond the line: the rest may be for somebody else.
Result<std::string> Login::askForCode() const {
  TRY(say("Enter verification code: "));
  std::unique_ptr<Reader> standard;
  // Reads from a duplicate, so that standard input itself is not given away. `standard` is
  // declared outside the condition because `input` may refer to it until the end.
  if (!client_.input) standard = std::make_unique<WaitingReader>(ctx_, TRY(Duplicate(STDIN_FILENO)));
  Reader& input = client_.input ? *client_.input : *standard;
  std::string line;
  // Taken one byte at a time to stop right at the line end. The end of the input closes the line
  // too, so a code without a line break still counts.
  char c = 0;
  while (line.size() < kMostCode && TRY(input.Read({&c, 1})) == 1 && c != '\n') line += c;
  const std::string code(TrimSpace(line));
  if (code.empty()) return Errorf("no verification code was entered");
  return code;
}

// A public client says who it is; one with a secret proves it. In the form where the provider knows that: of
// the other way, in a header, there are two readings for secrets with special characters.
Result<Answer> Login::post(const std::string& endpoint, std::string_view what, UrlValues form) const {
  http::Request request{
      .method = "POST",
      .headers = {{"Content-Type", "application/x-www-form-urlencoded"}, {"Accept", "application/json"}}};
  request.url = TRY(webAddress(endpoint, what));
  // `form` is a copy, so the polling loop can pass the same form each round without the client's
  // entries piling up in it.
  form.Add("client_id", client_.client_id);
  if (const std::string& secret = client_.client_secret.Reveal(); !secret.empty()) {
    const auto& methods = provider_.token_endpoint_auth_methods_supported;
    if (std::find(methods.begin(), methods.end(), "client_secret_post") != methods.end()) {
      form.Add("client_secret", secret);
    } else {
      // The identifier and the secret are escaped one by one, before the colon that separates them
      // is added.
      request.headers.Add("Authorization",
                          "Basic " + Base64(UrlEscape(client_.client_id) + ":" + UrlEscape(secret)));
    }
  }
  request.text = form.Encode();
  // Depending on the request, the body holds the client's secret, a login code or the code
  // verifier.
  request.secret_text = true;
  return Ask(ctx_, std::move(request), limits::kAuthToken);
}

// The nonce ties the token to this login; an empty one isn't asked for.
Result<IDToken> Login::accept(const TokenAnswer& answer, const std::string& nonce) const {
  if (answer.id_token.Empty()) return Errorf("the identity provider sent no identity token");
  const Claims claims = TRY(readClaims(answer.id_token), "parsing OIDC token");
  // The token must come from the provider that was asked, be meant for this client and still be
  // valid. If one of these fails, no IDToken is made.
  if (claims.iss != provider_.issuer)
    return Errorf("the token is from another issuer: {}", Quote(claims.iss));
  if (!claims.IsFor(client_.client_id)) {
    return Errorf("the token is not for the client {}", Quote(client_.client_id));
  }
  // There is no allowance for clocks that differ: a token that expires at 1000 is refused when the
  // clock shows 1000.
  if (TRY(claims.exp.Double()) <= static_cast<double>(Time::Now().Unix())) {
    return Errorf("the token has expired; is the clock right?");
  }
  if (!nonce.empty() && claims.nonce != nonce) return Errorf("the token is from another login");
  std::string user = TRY(subject(claims));
  return IDToken{answer.id_token, std::move(user)};
}

// ---- On any device ----

struct DeviceAnswer {
  std::string device_code, user_code, verification_uri;
  int64_t expires_in = 0, interval = 5;
  static constexpr auto JsonFields() {
    using T = DeviceAnswer;
    return std::tuple(Field("device_code", &T::device_code), Field("user_code", &T::user_code),
                      Field("verification_uri", &T::verification_uri), Field("expires_in", &T::expires_in),
                      Field("interval", &T::interval));
  }
};

// Asks for a pair of codes, shows the user one and polls with the other until the provider hands
// out a token, refuses or the time is up.
Result<IDToken> Login::OnAnyDevice() {
  UrlValues form;
  form.Add("scope", std::string(kScopes));
  const Answer answer =
      TRY(post(provider_.device_authorization_endpoint, "device authorization endpoint", form));
  if (answer.status != 200) return Unexpected(answer);
  DeviceAnswer device;
  TRY(json::DecodeInto(answer.body, device), "reading the answer of the identity provider");
  TRY(say(fmt::format("Enter the verification code {} in your browser at: {}\n", device.user_code,
                      device.verification_uri)));
  TRY(say(fmt::format("Code will be valid for {} seconds\n", device.expires_in)));

  // The bounds hold whatever the provider sends: a negative time becomes 0, so the loop does not
  // start, and the longest wait is a day.
  const auto end =
      Context::Clock::now() + std::chrono::seconds(std::clamp<int64_t>(device.expires_in, 0, 86400));
  // Limited before the multiplication, so that cannot overflow. An interval of 5 gives 5000
  // milliseconds, 0 is raised to 100 to keep the loop from spinning, and 10000 is cut to 600
  // seconds.
  auto interval = std::max(std::chrono::milliseconds(100),
                           std::chrono::milliseconds(1000 * std::clamp<int64_t>(device.interval, 0, 600)));
  UrlValues poll;
  poll.Add("grant_type", "urn:ietf:params:oauth:grant-type:device_code");
  poll.Add("device_code", device.device_code);
  while (Context::Clock::now() < end) {
    // Sleeps before the first request too, as nobody can have entered the code yet. When the
    // context ends, this ends the login.
    TRY(ctx_.Sleep(interval));
    const Answer polled = TRY(post(provider_.token_endpoint, "token endpoint", poll));
    // A failure to decode is kept for later, because an error page may not be JSON; its status
    // then says more than the parser would.
    auto token = json::Decode<TokenAnswer>(polled.body);
    if (polled.status == 200) {
      // The empty nonce makes accept() skip that comparison, since no nonce was sent in this flow.
      const IDToken accepted = TRY(accept(TRY(std::move(token)), ""));
      TRY(say("Token received!\n"));
      return accepted;
    }
    // These two errors mean that the user is not done; any other one ends the login at once.
    if (!token || (token->error != "authorization_pending" && token->error != "slow_down")) {
      return Unexpected(polled);
    }
    // Holds for all later rounds and adds up: after two such answers an interval of 5 seconds has
    // become 15.
    if (token->error == "slow_down") interval += std::chrono::seconds(5);
  }
  return Errorf("the verification code was not entered in time");
}

// ---- With a browser ----

Result<std::string> randomText() { return Base64(TRY(crypto::RandomBytes(32)), Base64Form::kUrlRaw); }

// Makes three independent random texts, each checked elsewhere: the listener is given the state,
// the nonce must come back in the token, and the verifier is sent by finish().
Result<Login::Attempt> Login::begin(const std::string& redirect) const {
  Attempt attempt;
  attempt.redirect = redirect;
  attempt.state = TRY(randomText());
  attempt.nonce = TRY(randomText());
  attempt.verifier = TRY(randomText());
  attempt.page = TRY(webAddress(provider_.authorization_endpoint, "authorization endpoint"));
  digest::Hasher challenge;
  // The hash is taken over the text of the verifier, as finish() sends it, and not over the random
  // bytes behind it. The page carries only the hash, so whoever sees the address does not learn
  // the verifier.
  challenge.Update(attempt.verifier);
  // Keeps what the provider's address already has in its query; Set then replaces entries of the
  // same name.
  UrlValues query = UrlValues::Parse(attempt.page.query);
  query.Set("response_type", "code");
  query.Set("client_id", client_.client_id);
  query.Set("redirect_uri", redirect);
  query.Set("scope", std::string(kScopes));
  query.Set("state", attempt.state);
  query.Set("nonce", attempt.nonce);
  query.Set("code_challenge", Base64(challenge.Bytes(), Base64Form::kUrlRaw));
  query.Set("code_challenge_method", "S256");
  attempt.page.query = query.Encode();
  return attempt;
}

Result<IDToken> Login::finish(const Attempt& attempt, const std::string& code) const {
  UrlValues form;
  form.Add("grant_type", "authorization_code");
  form.Add("code", code);
  // The provider expects the same address here as in the page that led to the code, so an attempt
  // and its code belong together.
  form.Add("redirect_uri", attempt.redirect);
  form.Add("code_verifier", attempt.verifier);
  const Answer answer = TRY(post(provider_.token_endpoint, "token endpoint", form));
  if (answer.status != 200) return Unexpected(answer);
  return accept(TRY(json::Decode<TokenAnswer>(answer.body)), attempt.nonce);
}

// The address goes to the opener as an argument, past any shell. The browser is a child of the opener and
// lives on when that ends with the login.
Result<std::string> Login::codeFromBrowser(const RedirectListener& listener, const Attempt& attempt) const {
  const std::string page = attempt.page.String();
  // Shown before the opener starts, so the user has the address even if no browser appears.
  TRY(say("Your browser will now be opened to:\n" + page + "\n"));
  Process opener = TRY(Process::Start({.program = "xdg-open", .arguments = {"xdg-open", page}}));
  // The time limit belongs to a context derived for this wait. ctx_ itself does not run out with
  // it, which lets WithBrowser tell an idle browser from a login that was cancelled.
  return listener.WaitForCode(ctx_.WithTimeout(kBrowserPatience), attempt.state, opener);
}

Result<IDToken> Login::WithBrowser() {
  // The listener has to be open before the page is put together, because its address goes into the
  // request.
  const auto listener = RedirectListener::Open();
  if (listener) {
    const Attempt attempt = TRY(begin(listener->Address()));
    const auto code = codeFromBrowser(*listener, attempt);
    if (code) return finish(attempt, *code);
    // A refusal is an answer, so the user is not asked again by the other way. Other failures,
    // such as the time running out, go on to it.
    if (code.error().As<LoginRefused>()) return code.error();
    // If the whole login was cancelled, it ends here instead of prompting for a code.
    TRY(ctx_.Check());
    TRY(say(fmt::format("Getting a code from the browser failed: {}\n", code.error())));
  } else {
    TRY(say(fmt::format("Listening for the browser failed: {}\n", listener.error())));
  }
  // A new attempt is needed because the redirect is part of the request; state, nonce and verifier
  // are made afresh with it.
  const Attempt attempt = TRY(begin(kOutOfBand));
  TRY(say("Go to the following link in a browser:\n\n\t" + attempt.page.String() + "\n"));
  return finish(attempt, TRY(askForCode()));
}

}  // namespace

std::string RedactedUrl(const std::string& url) {
  const auto parsed = Url::Parse(url);
  // The text is not repeated when it cannot be parsed, as there is then no telling which part of
  // it is a password.
  return parsed ? parsed->Redacted() : "(not an address)";
}

Result<IDToken> ParseIDToken(const Secret& raw) {
  // Finds out only whom the token names. The comparisons with a provider, a client and the clock
  // belong to accept(), which has a login to compare with.
  std::string user = TRY(subject(TRY(readClaims(raw))));
  return IDToken{raw, std::move(user)};
}

Result<IDToken> LogInOnAnyDevice(const Context& ctx, const OIDCClient& client) {
  return TRY(Login::Begin(ctx, client)).OnAnyDevice();
}

Result<IDToken> LogInWithBrowser(const Context& ctx, const OIDCClient& client) {
  return TRY(Login::Begin(ctx, client)).WithBrowser();
}

}  // namespace signature::sigstore
