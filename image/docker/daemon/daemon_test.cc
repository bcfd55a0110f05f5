#include "image/docker/daemon/daemon.h"

#include <gtest/gtest.h>

#include "image/manifest/manifest.h"
#include "tests/support/http_server.h"
#include "tests/support/images.h"
#include "tests/support/scratch.h"

namespace docker::daemon {
namespace {

using image_testing::MakeImage;

const image_testing::TestImage kImage = MakeImage(manifest::kSchema2Type, {"layer"});

// An engine as far as the transport sees one: what was loaded can be saved.
class DaemonTest : public testing::Test {
 protected:
  DaemonTest() {
    server_.On("GET /_ping", {{.headers = {{"Api-Version", "1.40"}}}});
    sys_.DockerDaemonHost = "unix://" + socket_;
    sys_.BigFilesTemporaryDir = temporary_.Path();
  }
  Status Write() const { return image_testing::Write(**ParseReference("app:1"), kImage, sys_); }

  Scratch temporary_;
  const std::string socket_ = temporary_.Path("socket");
  http::TestServer server_{http::TestServer::Options{.unix_socket = socket_}};
  SystemContext sys_;
};

TEST_F(DaemonTest, LoadsAndSaves) {
  std::string archive;
  server_.On("POST /v1.40/images/load?quiet=1", [&](const http::TestRequest& request) -> http::TestAnswer {
    archive = request.body;
    return {.body = "{\"stream\":\"Loading\"}\r\n{\"stream\":\"Loaded\"}\r\n"};
  });
  server_.On("GET /v1.40/images/get?names=app%3A1",
             [&](const http::TestRequest&) -> http::TestAnswer { return {.body = archive}; });
  const Status written = Write();
  ASSERT_TRUE(written) << written.error().Message();
  EXPECT_EQ(server_.Requests()[1].headers.Get("Content-Type"), "application/x-tar");
  EXPECT_NE(Scratch()
                .Run("tar -xOf " + temporary_.Write("archive", archive) + " manifest.json")
                .find(R"("RepoTags":["docker.io/library/app:1"])"),
            std::string::npos);
  const auto read = image_testing::Read(**ParseReference("app:1"), sys_);
  ASSERT_TRUE(read) << read.error().Message();
  EXPECT_EQ(read->blobs[0].second, "layer");
}

// A part of an archive must not pass for a whole one.
TEST_F(DaemonTest, AbandonedLoadBreaksOff) {
  server_.On("POST /v1.40/images/load?quiet=1", {http::TestAnswer()});
  const auto destination = (*ParseReference("app:1"))->NewImageDestination({}, sys_);
  ASSERT_TRUE(destination && image_testing::Put(**destination, kImage));
  ASSERT_TRUE((*destination)->Close());
  for (const auto& request : server_.Requests()) EXPECT_TRUE(request.method == "GET" || !request.complete);
}

TEST_F(DaemonTest, ReportsWhatTheEngineSays) {
  const struct {
    http::TestAnswer answer;
    std::string want;
  } cases[] = {
      {{.body = R"({"errorDetail":{"message":"no \"space\""},"error":"x"})"},
       R"(docker engine reported: "no \"space\"")"},
      {{.body = R"({"stream":"x"} nonsense)"}, "parsing docker load progress: "},
      {{.status = 500, .body = R"({"message":"broken"})"},
       "starting a load operation in docker engine: Error response from daemon: broken"},
      {{.status = 301, .headers = {{"Location", "/x"}}},
       "starting a load operation in docker engine: unexpected redirect in response"},
  };
  for (const auto& c : cases) {
    server_.On("POST /v1.40/images/load?quiet=1", {c.answer});
    const Status written = Write();
    ASSERT_FALSE(written);
    EXPECT_TRUE(written.error().Message().starts_with(c.want)) << written.error().Message();
  }
  // Refused before the archive was read: the next write fails with the reason.
  server_.OnHeader("POST /v1.40/images/load?quiet=1", {.status = 500, .body = R"({"message":"no"})"});
  const auto destination = (*ParseReference("app:1"))->NewImageDestination({}, sys_);
  const std::string big(8 << 20, 'x');
  StringReader stream(big);
  const BlobInfo info{.Digest = digest::FromBytes(big), .Size = static_cast<int64_t>(big.size())};
  const auto put = (*destination)->PutBlobWithOptions({}, stream, info, {.Cache = &SharedNoCache()});
  ASSERT_FALSE(put);
  EXPECT_EQ(put.error().Message(),
            "starting a load operation in docker engine: Error response from daemon: no");
  EXPECT_TRUE((*destination)->Close());

  const auto missing = image_testing::Read(**ParseReference("gone:1"), sys_);
  EXPECT_TRUE(missing.error().Message().starts_with("loading image from docker engine: "))
      << missing.error().Message();
  sys_.DockerDaemonHost = "unix://" + temporary_.Path("nobody");
  const auto nobody = image_testing::Read(**ParseReference("app:1"), sys_);
  EXPECT_NE(nobody.error().Message().find("Cannot connect to the Docker daemon at unix://"),
            std::string::npos)
      << nobody.error().Message();
  sys_.DockerDaemonHost = "http://me:s3cret@127.0.0.1:1";
  EXPECT_EQ(image_testing::Read(**ParseReference("app:1"), sys_).error().Message(),
            "loading image from docker engine: Cannot connect to the Docker daemon at "
            "http://me:xxxxx@127.0.0.1:1. Is the docker daemon running? (GET "
            "\"http://me:xxxxx@127.0.0.1:1/_ping\": could not connect: connection refused)");
}

// "tcp" means TLS, also without certificates.
TEST_F(DaemonTest, Tls) {
  const auto client = http::MakeTestCertificate({"client"});
  http::TestServer server({.tls = true, .client_roots = client.certificate});
  server.On("GET /_ping", {http::TestAnswer()});
  server.On("POST /v1.24/images/load?quiet=1", {http::TestAnswer()});
  sys_.DockerDaemonHost = "tcp://" + server.Host();
  EXPECT_FALSE(Write());
  sys_.DockerDaemonCertPath = temporary_.Path();
  const auto error = [&] { return Write().error().Message(); };
  EXPECT_TRUE(error().starts_with("initializing docker engine client: could not read CA certificate"))
      << error();
  temporary_.Write("ca.pem", "none");
  EXPECT_EQ(error(), "initializing docker engine client: failed to append certificates from PEM file: \"" +
                         temporary_.Path("ca.pem") + "\"");
  temporary_.Write("ca.pem", server.Root());
  temporary_.Write("cert.pem", client.certificate);
  EXPECT_TRUE(error().starts_with("initializing docker engine client: could not load X509 key pair: "))
      << error();
  temporary_.Write("key.pem", client.key);
  const Status written = Write();
  EXPECT_TRUE(written) << written.error().Message();
}

TEST(DockerDaemon, References) {
  const std::string hex(64, 'a'), id = "sha256:" + hex;
  const struct {
    std::string text, want;
  } cases[] = {
      {id, id},
      {"docker.io/library/app:1", "app:1"},
      {"app@" + id, "app@" + id},
      {"app", "docker-daemon: reference app has neither a tag nor a digest"},
      {"app:1@" + id, "docker-daemon: references with both a tag and digest are currently not supported"},
      {"sha256:abc",
       "Invalid docker-daemon: reference sha256:abc: The sha256 repository name is reserved for "
       "(non-shortened) digest references"},
      {"sha384:" + hex + hex.substr(32), "Invalid docker-daemon: reference sha384:" + hex + hex.substr(32) +
                                             ": only digest algorithm sha256 accepted"},
  };
  for (const auto& c : cases) {
    const auto reference = ParseReference(c.text);
    EXPECT_EQ(reference ? (*reference)->StringWithinTransport() : reference.error().Message(), c.want);
  }
  EXPECT_EQ((*ParseReference(id))->NewImageDestination({}, {}).error().Message(),
            "Invalid destination docker-daemon:" + id + ": a destination must be a name:tag");
  EXPECT_FALSE(Transport().ValidatePolicyConfigurationScope(id));
  EXPECT_TRUE(Transport().ValidatePolicyConfigurationScope("anything"));
  SystemContext sys;
  sys.DockerDaemonHost = "nowhere";
  EXPECT_EQ((*ParseReference("app:1"))->NewImageDestination({}, sys).error().Message(),
            "initializing docker engine client: unable to parse docker host `nowhere`");
  sys.DockerDaemonHost = "me:s3cret@nowhere:2375";
  EXPECT_EQ((*ParseReference("app:1"))->NewImageDestination({}, sys).error().Message(),
            "initializing docker engine client: unable to parse docker host `me:xxxxx@nowhere:2375`");
}

}  // namespace
}  // namespace docker::daemon
