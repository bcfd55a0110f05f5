/*
 * Tests the transport from three sides: the form of its names and policy scopes, the choice of
 * server and credentials from kubeconfig files, and whole images written and read back. The
 * kubeconfig test calls loadClientConfig and restClientFor directly with files in a scratch
 * directory. The image test goes through the public transport instead, with KUBECONFIG pointing at
 * a file that leads to a TLS test server. That server gives canned answers for the cluster's API,
 * while the blobs and manifests live in a test registry.
 */
#include "image/kelvra/kelvra.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "image/kelvra/kubeconfig.h"
#include "image/manifest/manifest.h"
#include "tests/support/images.h"
#include "tests/support/message.h"
#include "tests/support/registry.h"

namespace kelvra {
namespace {

using http::TestAnswer;
using http::TestServer;

// Accepted names must come back unchanged, both as the text within the transport and as the policy
// identity. An empty error in the table means that parsing succeeds.
TEST(Kelvra, References) {
  const std::pair<const char*, const char*> cases[] = {
      {"r.test:5000/ns/app:v1", ""},
      {"r.test/ns/app",
       "invalid image reference r.test/ns/app, expected format: 'hostname/namespace/stream:tag'"},
      {"r.test/app:v1",
       "invalid image reference: r.test/app:v1, expected format: 'hostname/namespace/stream:tag'"},
      {"r.test/a/b/c:v",
       "invalid image reference: r.test/a/b/c:v, expected format: 'hostname/namespace/stream:tag'"},
  };
  for (const auto& [text, error] : cases) {
    const auto ref = Transport().ParseReference(text);
    EXPECT_EQ(MessageOf(ref), error);
    if (ref) {
      EXPECT_EQ((*ref)->StringWithinTransport(), text);
      EXPECT_EQ((*ref)->PolicyConfigurationIdentity(), text);
      EXPECT_EQ((*ref)->PolicyConfigurationNamespaces()[1], "r.test:5000/ns");
    }
  }
  // The digest has the full 64 hex digits, so its length is not what gets the name refused: a tag
  // and a digest together are not accepted.
  EXPECT_FALSE(Transport().ParseReference("r.test/ns/app:v1@sha256:" + std::string(64, 'a')));
  // A scope may stop at each level: host, namespace, stream or tag.
  for (const char* scope : {"", "r.test:5000", "r.test/ns", "r.test/ns/app", "r.test/ns/app:v1"})
    EXPECT_TRUE(Transport().ValidatePolicyConfigurationScope(scope)) << scope;
  // One component too many, a colon before the last component, and a second colon after the tag.
  for (const char* scope : {"r.test/ns/app/x", "r.test/n:s/app", "r.test/ns/app:v1:2"})
    EXPECT_FALSE(Transport().ValidatePolicyConfigurationScope(scope)) << scope;
}

// Each case writes its files, loads them in order and compares a one-line summary of the outcome,
// or the error.
TEST(Kelvra, FindsTheCluster) {
  // loadClientConfig puts this variable above its default server, so a value from the environment
  // would change the cases that expect localhost.
  unsetenv("KUBERNETES_MASTER");
  // One certificate serves as the cluster's root and as the user's client certificate.
  const http::TestCertificate own = http::MakeTestCertificate({"me"});
  // Each file defines context c with cluster k and user u, but selects it only when `more` carries
  // a current-context line. The doubled braces are literal ones to the formatter.
  const auto file = [](const std::string& cluster, const std::string& user, const std::string& more = "") {
    return fmt::format(
        "apiVersion: v1\ncontexts: [{{name: c, context: {{cluster: k, user: u}}}}]\n"
        "clusters: [{{name: k, cluster: {{{}}}}}]\nusers: [{{name: u, user: {{{}}}}}]\n{}",
        cluster, user, more);
  };
  const std::string current = "current-context: c\n";
  const struct {
    std::vector<std::string> files;
    std::string want;  // "server user:password token options"; or the error without our paths
  } cases[] = {
      {{}, "http://localhost:8080 : "},
      {{file("server: 'https://k.test/api?x=1'", "token: t", current)}, "https://k.test/api : t"},
      {{file("server: 'http://k.test'", "token: t", current)}, "http://k.test : "},
      {{file("server: '10.0.0.1:6443'", "token: t", current)}, "http://10.0.0.1:6443 : "},
      {{file("server: 'https://k.test'", "username: u, password: p", current)}, "https://k.test u:p "},
      {{file("server: 'https://k.test'", "token: t")}, "http://localhost:8080 : "},
      // The first current context, the last value of each field.
      {{file("server: 'https://one.test', insecure-skip-tls-verify: true", "token: one", current),
        file("server: 'https://two.test', insecure-skip-tls-verify: false", "", "current-context: other")},
       "https://two.test : one insecure"},
      {{file("server: 'https://k.test', certificate-authority: ca.pem", "", current)},
       "https://k.test :  roots"},
      {{file("server: 'https://k.test', certificate-authority: ca.pem, insecure-skip-tls-verify: true", "",
             current)},
       "specifying a root certificates file with the insecure flag is not allowed"},
      {{file("server: 'https://k.test'", "client-certificate: ca.pem, client-key: key.pem", current)},
       "https://k.test :  certificate"},
      {{file("server: 'https://k.test', certificate-authority: none.pem",
             "client-certificate: ca.pem, token: t, username: u", current)},
       "invalid configuration: [client-key-data or client-key must be specified for u to use the clientCert "
       "authentication method, more than one authentication method found for u; found [token basicAuth], "
       "only one is allowed, unable to read certificate-authority none.pem for k due to open none.pem: no "
       "such file or directory]"},
      {{"users: [{name: u, user: {token: [s3cret]}}]"},
       "loading config file \"0\": line 1: a text is expected"},
      {{"users: [{name: u, user: {token: *s3cret}}]"},
       "loading config file \"0\": line 1: not what a kubeconfig file has there"},
      {{"users: [{name: u, user: s3cret}]"}, "loading config file \"0\": line 1: a mapping is expected"},
  };
  for (const auto& c : cases) {
    Scratch scratch;
    scratch.Write("ca.pem", own.certificate);
    scratch.Write("key.pem", own.key);
    // An empty path and a missing file come first in every case, and neither may cause an error or
    // count as the first file.
    std::vector<std::string> paths = {"", scratch.Path("missing")};
    for (size_t i = 0; i < c.files.size(); ++i) {
      scratch.Write(std::to_string(i), c.files[i]);
      paths.push_back(scratch.Path(std::to_string(i)));
    }
    // A lambda called on the spot, so that TRY can hand back the error of either step as one
    // Result.
    const auto found = [&]() -> Result<std::string> {
      const restConfig config = TRY(loadClientConfig(paths));
      const restClient client = TRY(restClientFor(config));
      return fmt::format("{} {}:{} {}{}{}{}", client.base.String(), config.Username, config.Password.Reveal(),
                         config.BearerToken.Reveal(), config.Insecure ? " insecure" : "",
                         config.HasCA() ? " roots" : "", config.HasCertAuth() ? " certificate" : "");
    }();
    // With the scratch directory cut out, a path shrinks to its file name, such as "0" or
    // none.pem, and the expected text can be fixed.
    EXPECT_EQ(found ? *found : ReplaceAll(found.error().Message(), scratch.Path(), ""), c.want);
  }
}

// The cluster's API is a stand-in, its registry a real one.
TEST(Kelvra, KeepsImages) {
  docker::TestRegistry registry;
  const SystemContext sys = registry.System();
  // The API has to speak TLS, since loadClientConfig passes on a token for https only.
  TestServer api({.tls = true});
  Scratch scratch;
  scratch.Write(
      "config",
      fmt::format("current-context: c\ncontexts: [{{name: c, context: {{cluster: k, user: u}}}}]\n"
                  "clusters: [{{name: k, cluster: {{server: '{}', certificate-authority-data: {}}}}}]\n"
                  "users: [{{name: u, user: {{token: s3cret}}}}]\n",
                  api.At("").String(), Base64(api.Root())));
  // The transport takes no path from its caller, so the environment is the way to lead it to this
  // file.
  setenv("KUBECONFIG", scratch.Path("config").c_str(), 1);

  const auto reference = *Transport().ParseReference(registry.Host() + "/ns/app:v1");
  const auto image = image_testing::MakeImage(manifest::kOciManifestType, {"layer"});
  // The write succeeds before the API has been given an answer to anything.
  ASSERT_EQ(MessageOf(image_testing::Write(*reference, image, sys)), "");

  const std::string digest = digest::FromBytes(image.manifest).String();
  const std::string stream = "GET /kapi/v1/namespaces/ns/imagestreams/app";
  const auto tags = [](const std::string& items) {
    return TestAnswer{.body = "{\"status\":{\"tags\":[" + items + "]}}"};
  };
  api.On(
      stream,
      {tags(R"({"tag":"v1","items":[]},{"tag":"v1","items":[{"dockerImageReference":"10.0.0.1:5000/ns/app@)" +
            digest + R"(","image":")" + digest + "\"}]}")});
  const auto back = image_testing::Read(*reference, sys);
  ASSERT_TRUE(back) << back.error().Message();
  EXPECT_EQ(back->manifest, image.manifest);
  EXPECT_EQ(api.Requests()[0].headers.Get("Authorization"), "Bearer s3cret");

  // A mirror need not have what it is asked for.
  TestServer mirror;
  // The namespace and stream are the same as before, so the cluster still answers with the digest
  // of the real image, while this registry returns "{}" under it.
  mirror.On("GET /v2/", {TestAnswer()});
  mirror.On("GET /v2/ns/app/manifests/" + digest, {{.body = "{}"}});
  const auto mirrored = *Transport().ParseReference(mirror.Host() + "/ns/app:v1");
  EXPECT_EQ(MessageOf((*mirrored->NewImageSource({}, sys))->GetManifest({}, {})),
            "Manifest does not match the digest " + digest + " that the cluster has for it");

  const auto signature = [](const char* type, const char* content) {
    return fmt::format(R"({{"metadata":{{"name":"n"}},"type":"{}","content":"{}"}})", type, Base64(content));
  };
  // Only the signature of type "pellam" may be returned; the one of type "other" is left out.
  api.On("GET /kapi/v1/namespaces/ns/imagestreamimages/app@" + digest,
         {{.body = "{\"image\":{\"signatures\":[" + signature("pellam", "one") + "," +
                   signature("other", "two") + "]}}"}});
  // The status 201 decides. The body claims a failure, and the test expects that to go unnoticed.
  api.On("POST /kapi/v1/imagesignatures",
         {{.status = 201, .body = R"({"status":"Failure","message":"not looked at"})"}});
  const auto source = *reference->NewImageSource({}, sys);
  EXPECT_TRUE(*source->GetSignaturesWithFormat({}, {}) == (std::vector<Signature>{SimpleSigning{"one"}}));
  const auto destination = *reference->NewImageDestination({}, sys);
  // Signatures belong to a manifest, so they are refused until PutManifest has been called, even
  // when the list is empty.
  EXPECT_FALSE(destination->PutSignaturesWithFormat({}, {}, {}));
  ASSERT_TRUE(destination->PutManifest({}, image.manifest, {}));
  EXPECT_EQ(
      MessageOf(destination->PutSignaturesWithFormat({}, {SimpleSigning{"one"}, SimpleSigning{"two"}}, {})),
      "");
  const auto lines = api.Lines();
  // The cluster already has "one", so of the two signatures only "two" is posted.
  EXPECT_EQ(std::count(lines.begin(), lines.end(), "POST /kapi/v1/imagesignatures"), 1);
  const std::string posted = api.Requests().back().body;
  // The name starts with the image's digest and "@"; what follows is left open here.
  EXPECT_TRUE(
      posted.starts_with(R"({"kind":"ImageSignature","apiVersion":"v1","metadata":{"name":")" + digest + "@"))
      << posted;
  EXPECT_TRUE(posted.ends_with(R"("},"type":"pellam","content":"dHdv"})")) << posted;

  // An answer that names no usable image, then two HTTP failures: a JSON status yields its message
  // alone, any other body is quoted along with the status code.
  const std::pair<TestAnswer, std::string> refusals[] = {
      {tags(""), "No matching tag found"},
      {tags(R"({"tag":"v1","items":[{"dockerImageReference":"x"}]})"),
       "Invalid format of docker reference \"x\": missing '/'"},
      {{.status = 403, .body = R"({"kind":"Status","status":"Failure","message":"not you","code":403})"},
       "not you"},
      {{.status = 502, .body = "gone"}, "HTTP error: status code: 502 (Bad Gateway), body: gone"},
  };
  for (const auto& [answer, error] : refusals) {
    api.On(stream, {answer});
    // Making the source succeeds in each case; the refusal shows when the manifest is asked for.
    const auto refused = (*reference->NewImageSource({}, sys))->GetManifest({}, {});
    EXPECT_EQ(MessageOf(refused), error);
  }
  // Later tests in this process must not find a path into the scratch directory.
  unsetenv("KUBECONFIG");
}

}  // namespace
}  // namespace kelvra
