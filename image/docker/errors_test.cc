/*
 * Feeds made-up registry answers to registryHTTPResponseToError and compares the text that the
 * user reads, then asks the two manifest predicates about the same error. A second test covers the
 * parsing of authentication challenges, on which the handling of 401 answers rests. The bodies
 * come from memory, so no registry is needed.
 */
#include "image/docker/errors.h"

#include <gtest/gtest.h>

#include "image/docker/destination.h"

namespace docker {
namespace {

// Serves a string as the body of a response; its trailers stay empty.
class TextBody : public http::Body {
 public:
  explicit TextBody(std::string text) : reader_(std::move(text)) {}
  Result<size_t> Read(std::span<char> buffer) override { return reader_.Read(buffer); }
  const http::Headers& Trailers() const override { return trailers_; }

 private:
  StringReader reader_;
  http::Headers trailers_;
};

// Refusals as registries send them: what the user reads, and what the tool takes them for.
TEST(RegistryErrors, FromAnswers) {
  // Longer than 50 bytes, so the expected message shows it cut off.
  const std::string html = "<html><head><title>404 Not Found</title></head><body>nothing</body></html>";
  const struct {
    int status;
    std::string challenge, body, message;
    // Both default to false, so a row that leaves them out also checks that neither predicate says
    // yes by mistake.
    bool manifest_unknown = false, manifest_invalid = false;
  } cases[] = {
      {404, "", R"({"errors":[{"code":"MANIFEST_UNKNOWN","message":"manifest unknown"}]})",
       "manifest unknown", true},
      {404, "", R"({"errors":[{"code":"MANIFEST_UNKNOWN","message":"no such","detail":{"tag":"x"}}]})",
       "manifest unknown: no such", true},
      {404, "", R"({"errors":[{"code":"NOT_FOUND","message":"The Image was Not Found here"}]})",
       "unknown: The Image was Not Found here", true},
      {404, "", html, "StatusCode: 404, \"" + html.substr(0, 50) + "...\"", true},
      {404, "", R"({"errors":[{"code":"NAME_UNKNOWN"}]})", "name unknown"},
      {400, "", R"({"errors":[{"code":"MANIFEST_INVALID","message":"manifest invalid","detail":"bad"}]})",
       "manifest invalid", false, true},
      {400, "", R"({"errors":[{"code":"UNSUPPORTED","message":"Invalid JSON syntax"}]})",
       "unsupported: Invalid JSON syntax", false, true},
      {400, "", R"({"errors":[{"code":"UNSUPPORTED","message":"no"}]})", "unsupported: no"},
      {400, "", R"({"errors":[]})", "StatusCode: 400, \"{\\\"errors\\\":[]}\""},
      {401, "", "", "authentication required"},
      {401, "Basic realm=x", "denied!", "authentication required"},
      {401, "Bearer realm=\"x\",error=\"insufficient_scope\"", R"({"errors":[{"code":"UNAUTHORIZED"}]})",
       "requested access to the resource is denied"},
      {401, "Bearer error=\"invalid_token\",error_description=\"too \\\"old\\\"\"", "",
       "unauthorized: too \"old\""},
      {429, "", R"({"details":"slow down"})", "toomanyrequests: slow down"},
      {503, "", "not read", "received unexpected HTTP status: 503 Service Unavailable"},
      {403, "", std::string(2 << 20, 'x'), "StatusCode: 403, \"" + std::string(50, 'x') + "...\""},
  };
  for (const auto& c : cases) {
    // The body is cut for the trace because one of them is 2 MiB long.
    SCOPED_TRACE(c.body.substr(0, 80));
    http::Response response;
    response.status = c.status;
    response.status_text = fmt::format("{} {}", c.status, http::StatusPhrase(c.status));
    if (!c.challenge.empty()) response.headers.Add("Www-Authenticate", c.challenge);
    response.body = std::make_unique<TextBody>(c.body);
    const Error error = registryHTTPResponseToError(response);
    EXPECT_EQ(error.Message(), c.message);
    // Callers put context around errors, so the predicates must find the typed error below an
    // outer one, and also where its text was replaced by a shorter one.
    const Error wrapped = Errorf("reading: {}", Wrap(error));
    EXPECT_EQ(isManifestUnknownError(wrapped), c.manifest_unknown);
    EXPECT_EQ(isManifestInvalidError(wrapped), c.manifest_invalid);
  }
}

// Schemes and parameter names come out in lower case, and quoted values may hold commas and
// escaped quotes. Spaces around "=" end the parameters, so "Service = x" is dropped while realm
// stays, and an unclosed quote yields no parameter. A second challenge in the same header value is
// not returned.
TEST(Challenges, Parse) {
  const struct {
    // A null scheme means that the value must yield no challenge.
    const char *value, *scheme;
    std::map<std::string, std::string> parameters;
  } cases[] = {
      {R"(Bearer realm="https://a/b,c",Service = x)", "bearer", {{"realm", "https://a/b,c"}}},
      {R"(BEARER Realm="a\"b" , service=x, scope="r:a:pull r:b:pull")",
       "bearer",
       {{"realm", "a\"b"}, {"service", "x"}, {"scope", "r:a:pull r:b:pull"}}},
      {R"(Basic realm="x", Bearer realm="y")", "basic", {{"realm", "x"}}},
      {R"(Bearer realm="open)", "bearer", {}},
      {R"(Negotiate)", "negotiate", {}},
      {R"("quoted")", nullptr, {}},
  };
  for (const auto& c : cases) {
    const auto parsed = parseAuthHeader(http::Headers{{"WWW-Authenticate", c.value}});
    // Stops the test on a wrong count, since parsed[0] below needs an element.
    ASSERT_EQ(parsed.size(), c.scheme ? 1 : 0) << c.value;
    if (!c.scheme) continue;
    EXPECT_EQ(parsed[0].Scheme, c.scheme);
    EXPECT_EQ(parsed[0].Parameters, c.parameters) << c.value;
  }
}

}  // namespace
}  // namespace docker
