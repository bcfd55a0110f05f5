// Copies to and from a real registry.
#include "tests/support/registry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/log.h"
#include "image/copy/copier.h"
#include "image/copy/scripted_testing.h"
#include "image/docker/docker.h"
#include "image/manifest/oci_index.h"
#include "image/oci/layout/layout.h"
#include "mirkal/keys.h"
#include "tests/support/http_server.h"
#include "tests/support/message.h"

namespace copy {
namespace {

using docker::TestRegistry;
using image_testing::Read;
using testing::StartsWith;

// Holds one registry and one scratch directory for the length of a test. To copies between two
// references with the registry's system context on both sides, so either side can be the registry,
// a place in memory or a layout on disk.
class CopyRegistry : public testing::Test {
 protected:
  // With one blob cache for all copies of a test.
  Result<std::string> To(const ImageReferencePtr& to, const ImageReferencePtr& from, Options options = {},
                         const Context& ctx = {}) {
    const SystemContext sys = registry.System();
    // Both contexts are replaced as a whole, so nothing that a test puts into them through its
    // options survives. The cache directory must therefore be set after this line.
    options.SourceCtx = options.DestinationCtx = sys;
    options.DestinationCtx.BlobInfoCacheDir = scratch.Path();
    AcceptAnything policy;
    return Image(ctx, policy, *to, *from, options);
  }
  ImageReferencePtr layout(const std::string& name) {
    return oci::layout::NewReference(scratch.Path(name), "x").value();
  }

  Scratch scratch;
  TestRegistry registry;
};

// The compressor has nothing to send while its source stalls, and the registry must be heard all the same.
TEST(CopyThreads, ARefusedUploadDoesNotWaitForItsSource) {
  const auto from = std::make_shared<Place>();
  from->Add(OciImage({{plainLayer()}}));
  // The stream gives 100 bytes and then sleeps for an hour, far longer than the 30 seconds that
  // the copy gets below. A copy that waits for its source could thus end only by its deadline.
  from->serve = [](const Context& ctx, const BlobInfo&, std::string content) {
    return Produce(ctx, [content](const Context& ctx, Writer& writer) -> Status {
      TRY(writer.Write(content.substr(0, 100)));
      return ctx.Sleep(std::chrono::hours(1));
    });
  };
  const std::string denied = R"({"errors":[{"code":"DENIED","message":"over quota"}]})";
  // Where the registry answers in full, its own message must come through, also if it closes the
  // connection afterwards. Where the connection breaks after one byte of the answer, only the
  // failed request is expected in the error.
  const struct {
    http::TestAnswer answer;
    std::string want;
  } cases[] = {
      {{.status = 403, .body = denied}, "over quota"},
      {{.status = 403, .body = denied, .then = http::Then::kClose}, "over quota"},
      {{.raw = "H", .then = http::Then::kReset}, "writing blob: PATCH"},
      {{.raw = "H", .then = http::Then::kClose}, "writing blob: PATCH"},
  };
  for (const auto& c : cases) {
    http::TestServer server({.tls = true});
    server.On("GET /v2/", {http::TestAnswer()});
    server.On("POST *", {{.status = 202, .headers = {{"Location", "/upload"}}}});
    // The body of this request stays incomplete while the source sleeps, so the answer is tied to
    // the header.
    server.OnHeader("PATCH /upload", c.answer);
    // A new cache for each case, so that nothing learned in one can change the next.
    const Scratch scratch;
    Options options;
    options.DestinationCtx.DockerInsecureSkipTLSVerify = OptionalBool::kYes;
    options.DestinationCtx.BlobInfoCacheDir = scratch.Path();
    options.DestinationCtx.CompressionFormat = &compression::Zstd;
    AcceptAnything policy;
    const Context ctx = Context().WithTimeout(std::chrono::seconds(30));
    const auto to = docker::Transport().ParseReference("//" + server.Host() + "/app").value();
    EXPECT_THAT(OutcomeOf(Image(ctx, policy, *to, *At(from), options)), testing::HasSubstr(c.want));
    // The right error is not enough, it must also come before the 30 seconds are over. The
    // difference of the pointers is the index of the case, for example 2 for the reset.
    ASSERT_FALSE(ctx.Ended()) << "case " << &c - cases;
  }
}

TEST_F(CopyRegistry, ThereAndBack) {
  auto from = std::make_shared<Place>();
  const std::string other = scratch.Run("gzip -n", "another layer");
  // One layer is plain, one is gzipped already, and one is 5 MiB of noise (5 << 20 is 5,242,880
  // bytes).
  from->Add(OciImage({{plainLayer()}, {other, manifest::kOciLayerGzipType}, {Noise(5 << 20)}}));
  const auto there = registry.Reference("team/app:v1");
  const auto written = To(there, At(from));
  ASSERT_EQ(OutcomeOf(written), "success");
  const auto back = std::make_shared<Place>();
  // What comes back is stored decompressed, so it can be compared with the original contents
  // however the registry holds it.
  back->properties.DesiredLayerCompression = LayerCompression::kDecompress;
  const auto read = To(At(back), there);
  ASSERT_EQ(OutcomeOf(read), "success");
  const auto layers = LayersOf(*read);
  // Compared inside EXPECT_TRUE because EXPECT_EQ would print both layers, megabytes of them, when
  // they differ.
  EXPECT_TRUE(back->Blob(layers[0].Digest) == plainLayer());
  EXPECT_EQ(back->Blob(layers[1].Digest), "another layer");
  EXPECT_TRUE(back->Blob(layers[2].Digest) == Noise(5 << 20));

  // Nothing is read that the registry has, also in another repository and in another compression.
  from->calls.clear();
  EXPECT_EQ(OutcomeOf(To(registry.Reference("other:v1"), At(from))), "success");
  EXPECT_EQ(from->Calls("GetBlob"), 1u) << "only the configuration";
  // The reused blobs must be described exactly as in the first copy, byte for byte.
  EXPECT_EQ(Read(*registry.Reference("other:v1"), registry.System())->manifest, *written);
}

// The cache of blobs knows nothing of encryption: what it says about ciphertext must not reach the manifest.
TEST_F(CopyRegistry, EncryptedLayersAreMounted) {
  scratch.Run("openssl genrsa -out key.pem 2048; openssl rsa -in key.pem -pubout -out key.pub");
  // Must come before the first copy that encrypts, which needs the wrappers for its keys.
  UseKeyWrappers();
  const auto keys =
      mirkal::CreateCryptoConfig({}, {"jwe:" + scratch.Path("key.pub")}, {scratch.Path("key.pem")}).value();
  auto plain = std::make_shared<Place>(), encrypted = std::make_shared<Place>();
  plain->Add(OciImage({{gzipLayer(), manifest::kOciLayerGzipType}, {plainLayer()}}));
  // Only the layer with index 0 is encrypted; the second one stays plain and takes the usual way
  // through the cache.
  ASSERT_TRUE(To(At(encrypted), At(plain),
                 {.OciEncryptConfig = keys.EncryptConfig, .OciEncryptLayers = std::vector<int>{0}}));
  std::string manifests[2], log;
  // Capture hands back the previous target of the log, which is put in place again after the loop.
  std::string* const before = logging::Capture(&log);
  for (const int i : {0, 1}) {
    const auto copied = To(registry.Reference(i ? "b:v1" : "a:v1"), At(encrypted));
    ASSERT_EQ(OutcomeOf(copied), "success");
    manifests[i] = *copied;
  }
  logging::Capture(before);
  EXPECT_EQ(log, "");  // no facts that contradict each other
  EXPECT_EQ(manifests[0], manifests[1]);
  EXPECT_EQ(LayersOf(manifests[1])[0].MediaType, std::string(manifest::kOciLayerGzipType) + "+encrypted");
  // The first copy reads both layers and the configuration, the second only the configuration: 3 +
  // 1 = 4.
  EXPECT_EQ(encrypted->Calls("GetBlob"), 4u) << "two layers and two configurations";
  const auto back =
      To(At(std::make_shared<Place>()), registry.Reference("b:v1"), {.OciDecryptConfig = keys.DecryptConfig});
  ASSERT_EQ(OutcomeOf(back), "success");
  // Decryption must give back the gzipped layer bit for bit, so its digest is the one from before
  // the encryption.
  EXPECT_EQ(LayersOf(*back)[0].Digest, digest::FromBytes(gzipLayer()));
}

TEST_F(CopyRegistry, ListsWithAllTheirImages) {
  auto from = std::make_shared<Place>();
  std::vector<manifest::Descriptor> descriptors;
  for (const char* architecture : {"amd64", "arm64"}) {
    const auto image = OciImage({{std::string("for ") + architecture}}, architecture);
    const digest::Digest digest = digest::FromBytes(image.manifest);
    // Each image is filed under the digest of its manifest, which is how the list refers to it.
    // The list itself goes under "", the key of the top level.
    from->Add(image, digest.String());
    descriptors.push_back({.MediaType = manifest::kOciManifestType,
                           .Digest = digest,
                           .Size = static_cast<int64_t>(image.manifest.size()),
                           .Platform = manifest::Platform{.Architecture = architecture, .OS = "linux"}});
  }
  from->manifests[""] = {manifest::OCI1IndexFromComponents(descriptors, {}).Serialize(),
                         manifest::kOciIndexType};
  const Options all{.ImageListSelection = ImageListSelection::kAllImages};
  const auto written = To(registry.Reference("list:v1"), At(from), all);
  ASSERT_EQ(OutcomeOf(written), "success");
  const auto back = To(layout("back"), registry.Reference("list:v1"), all);
  ASSERT_EQ(OutcomeOf(back), "success");
  EXPECT_EQ(*back, *written);  // already compressed: it stays as it is
}

// This registry takes no legacy manifests.
TEST_F(CopyRegistry, FormatsOfChoice) {
  auto from = std::make_shared<Place>();
  from->Add(OciImage({{gzipLayer(), manifest::kOciLayerGzipType}}));
  EXPECT_THAT(
      OutcomeOf(To(registry.Reference("x:v1"), At(from), {.ForceManifestMIMEType = manifest::kSchema2Type})),
      "success");
  const digest::Digest layer = digest::FromBytes(gzipLayer());
  // Replaces only the top-level manifest. The blobs that Add stored stay, so the layer named here
  // can still be read.
  from->manifests[""] = {Schema1Manifest({layer}, "x"), manifest::kSignedSchema1Type};
  // What follows this beginning is the registry's own wording, so it is left open.
  EXPECT_THAT(OutcomeOf(To(registry.Reference("x:v2"), At(from))),
              StartsWith("writing manifest: uploading manifest v2 to " + registry.Host() + "/x: "));
  // The source that was just refused goes through once its manifest is converted.
  const auto converted =
      To(registry.Reference("x:v2"), At(from), {.ForceManifestMIMEType = manifest::kOciManifestType});
  EXPECT_EQ(OutcomeOf(converted), "success");
}

// A server that stops in the middle of a layer, for a destination that fails meanwhile.
TEST(CopyFromServer, AFailedUploadLeavesAStalledDownload) {
  const std::string content = Noise(4 << 20);
  const auto image = OciImage({{content}});
  http::TestServer server;
  server.On("GET /v2/", {http::TestAnswer()});
  server.On("GET /v2/x/manifests/v1",
            {{.headers = {{"Content-Type", manifest::kOciManifestType}}, .body = image.manifest}});
  for (const auto& [info, blob] : image.blobs) {
    http::TestAnswer answer{.body = blob};
    // Only the layer is cut: after 3 of its 4 MiB the server falls silent with the connection
    // open. The configuration is served whole.
    if (blob == content) answer.cut = 3 << 20, answer.then = http::Then::kStall;
    server.On("GET /v2/x/blobs/" + info.Digest.String(), {answer});
  }
  const Scratch scratch;
  SystemContext sys = docker::IsolatedSystem(scratch.Path());
  sys.DockerInsecureSkipTLSVerify = OptionalBool::kYes;
  const auto from =
      docker::NewReference(reference::ParseNormalizedNamed(server.Host() + "/x:v1").value()).value();
  for (const auto wanted : {LayerCompression::kKeep, LayerCompression::kCompress}) {
    auto to = std::make_shared<Place>();
    to->properties.DesiredLayerCompression = wanted;
    // Without compression one byte is read first, so the download is known to be under way when
    // the upload fails. With compression such a read would wait for the stalled server.
    to->put = [&](const Context&, Reader& stream, const BlobInfo&) -> Result<UploadedBlob> {
      // The compressor has nothing to give before it has a whole piece.
      char byte;
      if (wanted == LayerCompression::kKeep) TRY(stream.Read({&byte, 1}));
      return Errorf("disk full");
    };
    AcceptAnything policy;
    Options options;
    options.SourceCtx = options.DestinationCtx = sys;
    options.DestinationCtx.BlobInfoCacheDir = scratch.Path();
    // The context has no deadline, so a copy that waited for the download would hang here. The
    // error must be the destination's own, not one from the download that was broken off.
    EXPECT_EQ(OutcomeOf(Image({}, policy, *At(to), *from, options)), "writing blob: disk full");
  }
}

}  // namespace
}  // namespace copy
