// inspect and list-tags.
#include <gmock/gmock.h>

#include "base/json.h"
#include "base/text.h"
#include "image/docker/archive/archive.h"
#include "image/manifest/manifest.h"
#include "tests/ferrik/ferrik.h"
#include "tests/support/http_server.h"
#include "tests/support/images.h"
#include "tests/support/registry.h"

namespace {

using testing::HasSubstr;

TEST(Inspect, ShowsAnImageInEveryForm) {
  const Ferrik ferrik;
  ferrik.Output({"copy", "-q", kHello, "oci:layout:v1"});
  // Compared to the byte, including the indentation and the last line break.
  const std::string summary = R"({
    "Digest": ")" + kHelloDigest +
                              R"(",
    "RepoTags": [],
    "Created": "2026-01-01T00:00:00Z",
    "DockerVersion": "",
    "Labels": {
        "org.opencontainers.image.title": "hello"
    },
    "Architecture": "amd64",
    "Os": "linux",
    "Layers": [
        ")" + kHelloLayer + R"("
    ],
    "LayersData": [
        {
            "MIMEType": "application/vnd.oci.image.layer.v1.tar+gzip",
            "Digest": ")" + kHelloLayer +
                              R"(",
            "Size": 156,
            "Annotations": null
        }
    ],
    "Env": [
        "PATH=/bin"
    ]
}
)";
  // The copy into the layout must have left the manifest as it is in the tree.
  const std::string manifest = ReadFile(SOURCE "/examples/hello/manifest.json", 1 << 20).value();
  const struct {
    // A template that is just "json." gives the same as no format at all, even with spaces around
    // it, while the bare word JSON is plain text and is printed as such. An OCI layout has no
    // repository name, so nothing stands before the bar. With "table" the space between two fields
    // becomes a column: "linux" is filled up to twelve characters.
    std::vector<std::string> options;
    std::string want;
  } cases[] = {
      {{}, summary},
      {{"--format", " {{ json. }} "}, summary},
      {{"--format", "JSON"}, "JSON\n"},
      {{"--raw"}, manifest},
      {{"--format", "{{.Name}}|{{.Digest}} {{.Created}}"},
       "|" + kHelloDigest + " 2026-01-01 00:00:00 +0000 UTC\n"},
      {{"-f", "table {{.Os}} {{.Architecture}}"}, "linux       amd64\n"},
      {{"--config", "-f",
        "{{.OS}} {{join .Config.Cmd \" \"}} {{json .RootFS}} {{(index .History 0).CreatedBy}}"},
       "linux /bin/cat /etc/greeting {\"type\":\"layers\",\"diff_ids\":[\"sha256:"
       "62a2fca5df024e009cb5ec1ee816c1f69360adb0f89e16f5adb3793523043322\"]} a greeting\n"},
  };
  for (const auto& c : cases) {
    std::vector<std::string> arguments = {"inspect", "oci:layout:v1"};
    arguments.insert(arguments.end(), c.options.begin(), c.options.end());
    EXPECT_EQ(ferrik.Output(arguments), c.want);
  }
  // The output must hash to the digest of the configuration, so not even a line break may be added
  // to it.
  EXPECT_EQ(digest::FromBytes(ferrik.Output({"inspect", "--config", "--raw", kHello})).Encoded(),
            "7d8b52cf78e48e956e0fd9cb9bbc842976cf504328ad5c22f9b03c539bbc8add");
}

TEST(Inspect, ReadsRegistries) {
  const docker::TestRegistry registry({.access = docker::TestRegistry::kPassword, .tls = true});
  const Ferrik ferrik;
  const std::string repository = registry.Host() + "/team/app";
  const std::vector<std::string> access = {"--creds=user:pass:word", "--tls-verify=false"};
  // Adds the credentials at the end of any command. Only inspect and list-tags go through here, as
  // copy has its own names for these options.
  const auto run = [&](std::vector<std::string> arguments) {
    arguments.insert(arguments.end(), access.begin(), access.end());
    return ferrik.Run(arguments);
  };
  // The second tag shows that inspecting one of them still lists both.
  for (const char* tag : {"v1", "v2"}) {
    ferrik.Output({"copy", "-q", "--dest-creds=user:pass:word", "--dest-tls-verify=false", kHello,
                   "docker://" + repository + ":" + tag});
  }
  EXPECT_EQ(
      run({"inspect", "docker://" + repository + ":v2", "-f", "{{.Name}} {{.RepoTags}} {{.Digest}}"}).out,
      repository + " [v1 v2] " + kHelloDigest + "\n");
  // With -n the tags are not asked for, and the list is empty although the registry has two.
  EXPECT_EQ(run({"inspect", "-n", "docker://" + repository + ":v2", "-f", "{{.RepoTags}}"}).out, "[]\n");
  EXPECT_EQ(run({"list-tags", "docker://" + repository}).out,
            "{\n    \"Repository\": \"" + repository +
                "\",\n    \"Tags\": [\n        \"v1\",\n        \"v2\"\n    ]\n}\n");
  // An image that is missing gives 2, so that a script can tell it from other failures, such as
  // the refusal below with its 1.
  EXPECT_EQ(run({"inspect", "docker://" + repository + ":v3"}).status, 2) << "not there";
  // Calls Run directly, past the helper that would add the credentials.
  EXPECT_EQ(ferrik.Run({"inspect", "--tls-verify=false", "docker://" + repository + ":v1"}).status, 1)
      << "no credentials";
}

// A registry that hides its tags still lets its images be inspected, and a list is shown by its own digest.
TEST(Inspect, ToleratesHiddenTags) {
  http::TestServer server;
  // Different layers and architectures, so that the output shows which of the two was chosen.
  const image_testing::TestImage images[] = {
      image_testing::MakeImage(manifest::kOciManifestType, {"a"}, "amd64"),
      image_testing::MakeImage(manifest::kOciManifestType, {"b"}, "arm64")};
  std::string list =
      R"({"schemaVersion":2,"mediaType":"application/vnd.oci.image.index.v1+json","manifests":[)";
  // Answering without a challenge means that no login is needed.
  server.On("GET /v2/", {{.status = 200}});
  for (const auto& image : images) {
    const std::string digest = digest::FromBytes(image.manifest).String();
    // The address tells the first element of the array from the second.
    const char* architecture = &image == images ? "amd64" : "arm64";
    list += fmt::format(
        R"({}{{"mediaType":"{}","digest":"{}","size":{},"platform":{{"os":"linux","architecture":"{}"}}}})",
        &image == images ? "" : ",", manifest::kOciManifestType, digest, image.manifest.size(), architecture);
    // The images are reachable by digest only. The tag leads to the list, so the program has to
    // choose an entry first.
    server.On("GET /v2/a/manifests/" + digest,
              {{.headers = {{"Content-Type", manifest::kOciManifestType}}, .body = image.manifest}});
    for (const auto& [info, blob] : image.blobs) {
      server.On("GET /v2/a/blobs/" + info.Digest.String(), {{.body = blob}});
    }
  }
  list += "]}";
  server.On("GET /v2/a/manifests/v1",
            {{.headers = {{"Content-Type", manifest::kOciIndexType}}, .body = list}});
  const Ferrik ferrik;
  // Sets the answer to the request for tags anew, then inspects the same image. The override
  // selects the second entry on any machine.
  const auto inspect = [&](int status, const std::string& body) {
    server.On("GET /v2/a/tags/list", {{.status = status, .body = body}});
    return ferrik.Run({"--override-arch=arm64", "--override-os=linux", "inspect", "--tls-verify=false", "-f",
                       "{{.Architecture}} {{.Digest}} {{json .RepoTags}}",
                       "docker://" + server.Host() + "/a:v1"});
  };
  // The architecture comes from the chosen image but the digest from the list. Tags that could not
  // be read are null, unlike the empty list that -n gives.
  const std::string want = "arm64 " + digest::FromBytes(list).String() + " null\n";
  // The refusal costs only the tags: the rest is printed, and a warning says why they are missing.
  const auto denied = inspect(403, R"({"errors":[{"code":"DENIED","message":"no"}]})");
  EXPECT_EQ(denied.out, want) << denied.err;
  EXPECT_THAT(denied.err, HasSubstr("level=warning msg=\"Registry disallows tag list retrieval; skipping\""));
  // Some registries refuse with 404. These two bodies are taken for a refusal as well, going by
  // code and message and not by the status alone.
  for (const char* refusal :
       {R"({"errors":[{"code":"UNKNOWN","message":"404 page not found"}]})",
        R"({"errors":[{"code":"DENIED","message":"requested access to the resource is denied"}]})"}) {
    EXPECT_EQ(inspect(404, refusal).out, want) << refusal;
  }
  // The same status with a code that says the repository is unknown is a real error, and the
  // inspection fails.
  const auto broken = inspect(404, R"({"errors":[{"code":"NAME_UNKNOWN","message":"no"}]})");
  EXPECT_EQ(broken.status, 1);
  EXPECT_THAT(broken.err, HasSubstr("Error determining repository tags: "));
}

TEST(Inspect, PrintsNoForgedManifest) {
  const std::string genuine = image_testing::MakeImage(manifest::kOciManifestType, {"a"}, "amd64").manifest;
  const std::string digest = digest::FromBytes(genuine).String();
  http::TestServer server;
  server.On("GET /v2/", {{.status = 200}});
  const Ferrik ferrik;
  // Serves the given bytes under the digest of the genuine manifest, whatever they are.
  const auto inspect = [&](const std::string& served) {
    server.On("GET /v2/a/manifests/" + digest,
              {{.headers = {{"Content-Type", manifest::kOciManifestType}}, .body = served}});
    return ferrik.Run(
        {"inspect", "--raw", "--tls-verify=false", "docker://" + server.Host() + "/a@" + digest});
  };
  // First the genuine manifest, to show that the request itself works.
  EXPECT_EQ(inspect(genuine).out, genuine);
  // A space at the end leaves the JSON's meaning as it was. Only the digest gives the change away.
  const auto forged = inspect(genuine + " ");
  EXPECT_EQ(forged.status, 1);
  // The check has to come before the printing: a script that overlooks the status must not get the
  // manifest either.
  EXPECT_EQ(forged.out, "");
  EXPECT_THAT(forged.err, HasSubstr("Manifest does not match provided manifest digest " + digest));
}

// Without a word from the client, a server may compress.
TEST(Inspect, PrintsManifestsAsTheyAreStored) {
  const std::string stored = image_testing::MakeImage(manifest::kOciManifestType, {"a"}, "amd64").manifest;
  http::TestServer server;
  server.On("GET /v2/", {{.status = 200}});
  // The handler holds a reference to this, so changing it below changes the answers of the running
  // server.
  bool obedient = true;
  server.On("GET /v2/a/manifests/v1", [&](const http::TestRequest& request) {
    // Only a client that asks for "identity" and nothing else gets the stored bytes. Any other
    // request, or none, gets a compressed answer.
    if (obedient && request.headers.Values("Accept-Encoding") == std::vector<std::string>{"identity"})
      return http::TestAnswer{.body = stored};
    return http::TestAnswer{.headers = {{"Content-Encoding", "gzip"}}, .body = "\x1f\x8b"};
  });
  const Ferrik ferrik;
  const std::vector<std::string> arguments = {"inspect", "--raw", "--tls-verify=false",
                                              "docker://" + server.Host() + "/a:v1"};
  EXPECT_EQ(ferrik.Output(arguments), stored);
  // From here on the server compresses whatever the client asks. The program must then report the
  // encoding and not print the compressed bytes as a manifest.
  obedient = false;
  EXPECT_THAT(ferrik.Failure(arguments),
              HasSubstr("the answer is no manifest (200 OK, Content-Encoding: gzip"));
}

TEST(Inspect, KeepsEmptyAndAbsentApart) {
  const Ferrik ferrik;
  // The rest of the image is written by the loop, with a new configuration and manifest in each
  // round.
  ferrik.home.Run("mkdir image; cp " SOURCE "/examples/hello/version image");
  // First both fields are present but empty, then both are missing.
  for (const auto& [settings, want] :
       {std::pair(R"({"Labels":{},"Env":[]})", "{} []\n"), {"{}", "null null\n"}}) {
    // The outer braces are doubled to come out single, and the inner pair is the place for the
    // settings. "{}" thus gives {"config":{}}.
    const std::string config = fmt::format(R"({{"config":{}}})", settings);
    const digest::Digest digest = digest::FromBytes(config);
    // A 'dir' image keeps each blob under the bare hex digits of its digest, without "sha256:".
    ferrik.home.Write("image/" + std::string(digest.Encoded()), config);
    ferrik.home.Write(
        "image/manifest.json",
        fmt::format(
            R"({{"schemaVersion":2,"config":{{"mediaType":"{}","digest":"{}","size":{}}},"layers":[]}})",
            manifest::kOciConfigType, digest, config.size()));
    // An empty value prints as {} or [] and a missing one as null. Treating them alike would fail
    // one of the two rounds.
    EXPECT_EQ(ferrik.Output({"inspect", "-f", "{{json .Labels}} {{json .Env}}", "dir:image"}), want);
  }
}

TEST(ListTags, ReadsArchives) {
  const Ferrik ferrik;
  const auto archive = *docker::archive::Writer::New({}, ferrik.home.Path("a.tar"));
  // Different layers make two separate images, not one image under two names.
  const auto image = image_testing::MakeImage(manifest::kSchema2Type, {"x"}),
             other = image_testing::MakeImage(manifest::kSchema2Type, {"y"});
  // The short name is completed when it is parsed, so the listing shows "docker.io/r/x:v1".
  ASSERT_TRUE(
      image_testing::Write(**archive->NewReference(*reference::ParseNormalizedNamed("r/x:v1")), image));
  // An image without a tag is listed by its place in the archive. Counting starts at 0, so the
  // second one is "@1".
  ASSERT_TRUE(image_testing::Write(**archive->NewReference({}), other));
  // The archive must be closed before another program reads it.
  ASSERT_TRUE(archive->Close());
  EXPECT_EQ(ferrik.Output({"list-tags", "docker-archive:a.tar"}),
            "{\n    \"Tags\": [\n        \"docker.io/r/x:v1\",\n        \"@1\"\n    ]\n}\n");
}

TEST(Inspect, SaysWhatIsWrong) {
  const Ferrik ferrik;
  // Covers both commands: wrong counts, options that exclude each other, names that cannot be
  // read, and transports that have no tags to list. The wanted texts are complete, status
  // included.
  const struct {
    std::vector<std::string> arguments;
    std::string want;
  } cases[] = {
      {{"inspect"}, R"(1 "Exactly one argument expected")"},
      {{"inspect", "--raw", "--config", "-f", "x", "oci:x"},
       R"(1 "raw output does not support format option")"},
      {{"inspect", "nosuch:x"},
       R"(1 "Error parsing image name \"nosuch:x\": Invalid image name \"nosuch:x\", unknown transport \"nosuch\"")"},
      {{"inspect", "-f", "{{.Nmae}}", kHello}, R"(1 "template: ferrik inspect:1: there is no field Nmae")"},
      {{"list-tags", "docker://a/b:1"}, R"(1 "No tag or digest allowed in reference")"},
      {{"list-tags", "docker:a/b"},
       R"(1 "docker: image reference docker:a/b does not start with docker://")"},
      {{"list-tags", "oci:x"},
       R"(1 "Unsupported transport 'oci' for tag listing. Only supported: docker, docker-archive")"},
      {{"list-tags", "docker"}, R"(1 "Invalid \"docker\": does not specify a transport")"},
  };
  for (const auto& c : cases) EXPECT_EQ(ferrik.Failure(c.arguments), c.want);
  // As with copy, the usage goes to standard output when arguments are missing.
  EXPECT_THAT(ferrik.Run({"list-tags"}).out, HasSubstr("Usage:\n  ferrik list-tags [command options]"));
}

}  // namespace
