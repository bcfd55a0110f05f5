// The transport against a real registry.
#include "image/docker/docker.h"

#include <gtest/gtest.h>

#include "base/file.h"
#include "base/text.h"
#include "image/blobinfocache/cache.h"
#include "image/manifest/config.h"
#include "image/manifest/manifest.h"
#include "tests/support/images.h"
#include "tests/support/message.h"
#include "tests/support/registry.h"

namespace docker {
namespace {

using image_testing::MakeImage;
using image_testing::Read;
using image_testing::TestImage;
using image_testing::Write;

TEST(Registry, KeepsImages) {
  // Each kind of access gets a registry of its own, so the tags and blobs of one round can't help
  // the next.
  const struct {
    TestRegistry::Access access;
    bool tls;
  } kinds[] = {{TestRegistry::kOpen, false}, {TestRegistry::kPassword, true}, {TestRegistry::kTokens, true}};
  for (const auto& kind : kinds) {
    SCOPED_TRACE(kind.access);
    TestRegistry registry({.access = kind.access, .tls = kind.tls});
    const SystemContext sys = registry.System();
    for (const char* type : {manifest::kOciManifestType, manifest::kSchema2Type}) {
      // The second layer has 3 << 20 = 3,145,728 bytes, so the round trip covers a large blob
      // beside a tiny one.
      const TestImage image = MakeImage(type, {"layer one", std::string(3 << 20, 'x')});
      // Both manifest types go to the same tag. The second write replaces the first, and the read
      // after it must give the new manifest.
      const auto reference = registry.Reference("team/app:v1");
      ASSERT_EQ(MessageOf(Write(*reference, image, sys)), "");
      const auto back = Read(*reference, sys);
      ASSERT_TRUE(back) << back.error().Message();
      EXPECT_EQ(back->manifest, image.manifest);
      // The loop below indexes both lists by the same number, so a difference in length has to end
      // the test here.
      ASSERT_EQ(back->blobs.size(), image.blobs.size());
      // Comparing inside EXPECT_TRUE keeps a mismatch from printing megabytes of content.
      for (size_t i = 0; i < image.blobs.size(); ++i)
        EXPECT_TRUE(back->blobs[i].second == image.blobs[i].second);
    }
    ASSERT_EQ(MessageOf(Write(*registry.Reference("team/app:v2"),
                              MakeImage(manifest::kOciManifestType, {"b"}), sys)),
              "");
    EXPECT_EQ(*GetRepositoryTags({}, sys, *registry.Reference("team/app:v1")),
              (std::vector<std::string>{"v1", "v2"}));

    const auto reference = registry.Reference("team/app:v1");
    // The tag v2 names a different manifest. Deleting v1 must make reading v1 fail with the
    // registry's own reason in the message.
    ASSERT_EQ(MessageOf(reference->DeleteImage({}, sys)), "");
    const auto gone = Read(*reference, sys);
    ASSERT_FALSE(gone);
    EXPECT_EQ(gone.error().Message(),
              fmt::format("reading manifest v1 in {}/team/app: manifest unknown", registry.Host()));
  }
}

// Blobs get into a repository in four ways; here every one, with the registry as the judge of the result.
TEST(Registry, TakesBlobs) {
  TestRegistry registry({.access = TestRegistry::kTokens});
  const SystemContext sys = registry.System();
  // 100,003 bytes in all.
  const std::string content = std::string(100'000, 'b') + "lob";
  const digest::Digest sha256 = digest::FromBytes(content),
                       sha512 = digest::FromBytes(content, digest::kSha512);
  // The destinations share one cache: the locations recorded by the uploads are what the search
  // from "five" relies on later.
  const auto cache = blobinfocache::NewMemoryCache();
  const auto open = [&](const char* name, const SystemContext& settings) {
    return *registry.Reference(name)->NewImageDestination({}, settings);
  };
  // Whatever the caller knows beforehand, the result must be the sha256 digest and the true size.
  const auto put = [&](const char* name, const BlobInfo& info, const SystemContext& settings) {
    StringReader stream(content);
    const auto destination = open(name, settings);
    const auto uploaded = destination->PutBlobWithOptions({}, stream, info, {.Cache = cache.get()});
    EXPECT_TRUE(uploaded) << uploaded.error().Message();
    EXPECT_EQ(uploaded->Digest, sha256);
    EXPECT_EQ(uploaded->Size, static_cast<int64_t>(content.size()));
  };
  SystemContext precomputed = sys;
  precomputed.DockerRegistryPushPrecomputeDigests = true;
  // The digest is known but the repository is still empty, so the check finds nothing and the
  // content is uploaded.
  put("one:v", {.Digest = sha256, .Size = static_cast<int64_t>(content.size())}, sys);
  put("one:v", {.Digest = sha256}, sys);  // there already
  // Without a digest there is nothing to check, so the upload starts at once and the digest is
  // computed on the way.
  put("two:v", {}, sys);
  // The check asks for the sha512 and finds nothing. The upload then stores the blob under its
  // sha256, which put expects.
  put("three:v", {.Digest = sha512}, sys);
  // The digest is computed before the first request, so this upload is preceded by a check
  // although the caller gave no digest.
  put("four:v", {}, precomputed);

  cache->RecordDigestCompressorData(sha256, {kUncompressed, kUnknownCompression});
  // Another repository of the same registry: no data is sent, and one token covers both.
  const auto reused =
      open("five:v", sys)->TryReusingBlobWithOptions({}, {.Digest = sha256}, {.Cache = cache.get()});
  ASSERT_TRUE(reused && *reused);
  // The caller gave no size, so this number comes from the registry's answer.
  EXPECT_EQ((*reused)->Size, static_cast<int64_t>(content.size()));
  // The last token request must hold two scopes. In the encoded query %3A is a colon and %2C a
  // comma, so the first is "repository:five:pull,push". The other ends in ":pull" right before the
  // "&", which the first can't match because ",push" follows its "pull".
  const std::string token = registry.TokenRequests().back();
  EXPECT_NE(token.find("repository%3Afive%3Apull%2Cpush"), std::string::npos) << token;
  EXPECT_NE(token.find("%3Apull&"), std::string::npos) << token;
  // A blob that is neither in the repository nor known to the cache is a success without a value,
  // not an error.
  const auto absent =
      open("five:v", sys)
          ->TryReusingBlobWithOptions({}, {.Digest = digest::FromBytes("none")}, {.Cache = cache.get()});
  EXPECT_TRUE(absent && !*absent);

  // A repository alone takes manifests under their digests.
  const TestImage image = MakeImage(manifest::kOciManifestType, {"layer"});
  ASSERT_EQ(MessageOf(Write(*registry.Reference("six@@unknown-digest@@"), image, sys)), "");
  // The manifest has no tag, so it can be read only by the digest it was stored under.
  EXPECT_TRUE(Read(*registry.Reference("six@" + digest::FromBytes(image.manifest).String()), sys));
}

TEST(Registry, RefusesManifestsOfOldTypes) {
  TestRegistry registry;
  const auto destination = *registry.Reference("r:v")->NewImageDestination({}, registry.System());
  // The registry itself refuses this schema 1 manifest. The error must have the type that tells a
  // caller to try another format, which uploadManifest gives it.
  const Status refused = destination->PutManifest(
      {}, R"({"schemaVersion":1,"name":"r","tag":"v","fsLayers":[],"history":[]})", {});
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().As<ManifestTypeRejectedError>()) << refused.error().Message();
  // The digest of "x" can't be that of "{}", so PutManifest fails before it sends a request.
  const Status other = destination->PutManifest({}, "{}", digest::FromBytes("x"));
  EXPECT_TRUE(
      other.error().Message().starts_with("Attempted to PutManifest using an explicitly specified digest"));
}

TEST(Registry, ChecksLogins) {
  for (const auto access : {TestRegistry::kPassword, TestRegistry::kTokens}) {
    TestRegistry registry({.access = access});
    const auto check = [&](const char* password) {
      return CheckAuth({}, registry.System(), "user", Secret(password), registry.Host());
    };
    // The password contains a colon, which is also what separates it from the user name in basic
    // authentication. Only the first colon may be taken as the separator.
    EXPECT_EQ(MessageOf(check("pass:word")), "");
    const Status wrong = check("wrong");
    ASSERT_FALSE(wrong);
    EXPECT_TRUE(wrong.error().As<ErrUnauthorizedForCredentials>()) << wrong.error().Message();
  }
  // An identity token instead of the password.
  TestRegistry registry({.access = TestRegistry::kTokens});
  SystemContext sys = registry.System();
  sys.DockerAuthConfig = {.IdentityToken = Secret("identity")};
  EXPECT_EQ(MessageOf(Write(*registry.Reference("r:v"), MakeImage(manifest::kOciManifestType, {"x"}), sys)),
            "");
  // The token server must be asked with the refresh_token grant, which carries the identity token
  // in place of a password.
  EXPECT_TRUE(
      registry.TokenRequests().back().starts_with("client_id=vantor%2Fimage&grant_type=refresh_token&"))
      << registry.TokenRequests().back();
}

// Signatures of both formats, of an image and of one instance, in lookaside storage and in the repository.
TEST(Registry, KeepsSignatures) {
  TestRegistry registry;
  Scratch scratch;
  SystemContext sys = registry.System();
  sys.RegistriesDirPath = scratch.Path();
  // Both stores are switched on for this registry. The directory's name has spaces in it, so the
  // path in the lookaside setting has to work with them.
  scratch.Write("x.yaml",
                fmt::format("docker:\n  {}:\n    lookaside: file://{}\n    use-sigstore-attachments: true\n",
                            registry.Host(), scratch.Path("signatures of others")));
  const auto reference = registry.Reference("r:v");
  const TestImage image = MakeImage(manifest::kOciManifestType, {"layer"});
  ASSERT_EQ(MessageOf(Write(*reference, image, sys)), "");

  // Opens a new source for each call, so the signatures are not answered from what an earlier
  // source had read.
  const auto read = [&](const InstanceDigest& instance) {
    const auto source = *reference->NewImageSource({}, sys);
    const auto signatures = source->GetSignaturesWithFormat({}, instance);
    EXPECT_TRUE(signatures) << signatures.error().Message();
    return signatures.value_or(std::vector<Signature>());
  };
  EXPECT_TRUE(read({}).empty());
  // A hexadecimal escape takes in as many hexadecimal digits as follow it. Neither "o" nor "t" is
  // one, so each string starts with the single byte 0x89.
  const Signature simple = SimpleSigning{"\x89one"}, other = SimpleSigning{"\x89two"};
  const Signature sigstore =
      Sigstore{"application/x", "payload", std::map<std::string, std::string>{{"k", "v"}}};
  // Differs from the first in one annotation only, and must still count as a signature of its own.
  const Signature second =
      Sigstore{"application/x", "payload", std::map<std::string, std::string>{{"k", "w"}}};
  const auto write = [&](const std::vector<Signature>& signatures, const InstanceDigest& instance) {
    const auto destination = *reference->NewImageDestination({}, sys);
    return MessageOf(destination->PutSignaturesWithFormat({}, signatures, instance));
  };
  const digest::Digest digest = digest::FromBytes(image.manifest);
  // This destination is new and was given no manifest, so without an instance it can't tell which
  // image is meant.
  EXPECT_EQ(write({simple}, {}), "Unknown manifest digest, can't add signatures");
  EXPECT_EQ(write({sigstore, simple, other}, digest), "");
  // Signatures from lookaside storage come first and attachments after them, although the sigstore
  // one was written first.
  EXPECT_TRUE(read({}) == (std::vector<Signature>{simple, other, sigstore}));
  EXPECT_EQ(write({other, sigstore, second}, digest), "") << "lookaside is replaced, attachments are added";
  // Lookaside storage went from simple and other to other alone. The attachments had sigstore,
  // which was not doubled, and gained second.
  EXPECT_TRUE(read(digest) == (std::vector<Signature>{other, sigstore, second}));
  EXPECT_TRUE(read(digest::FromBytes("another")).empty());
  EXPECT_EQ(Read(*reference, sys)->manifest, image.manifest) << "the image's own tag has not moved";

  // Deleting the image must take its signatures in lookaside storage along; the one left there is
  // in the file signature-1.
  ASSERT_EQ(MessageOf(reference->DeleteImage({}, sys)), "");
  EXPECT_FALSE(Exists(
      fmt::format("{}/signatures of others/r@sha256={}/signature-1", scratch.Path(), digest.Encoded())));
}

// What comes as an image under the tag of another one's signatures joins those that are there.
TEST(Registry, AddsSignaturesThatAreCopied) {
  TestRegistry registry;
  const SystemContext sys = registry.System();
  const std::string tag = fmt::format("sha256-{}.sig", digest::FromBytes("image").Encoded());
  constexpr auto kOCI = manifest::kOciManifestType, kDocker = manifest::kSchema2Type;
  // A case writes "here" first and then copies "copied" over it. In "own", the layers own and a
  // are there and a, b, b arrive: a is known and b is added once, giving own, a, b. In
  // "all-copied" the copy already has everything, so it is written unchanged. With a Docker
  // manifest on either side, or with attachments off, the copy replaces what was there.
  const struct {
    const char *name, *type_here;
    std::vector<std::string> here;
    const char* type_copied;
    std::vector<std::string> copied, want;  // want: none where the copy is written as it is
    const char* attachments = "true";
  } cases[] = {
      {"none-here", kOCI, {}, kOCI, {"a"}, {}},
      {"all-copied", kOCI, {"b"}, kOCI, {"a", "b"}, {}},
      {"own", kOCI, {"own", "a"}, kOCI, {"a", "b", "b"}, {"own", "a", "b"}},
      {"nothing-new", kOCI, {"own", "a"}, kOCI, {"a"}, {"own", "a"}},
      {"docker-here", kDocker, {"own"}, kOCI, {"a"}, {}},
      {"docker-copied", kOCI, {"own"}, kDocker, {"a"}, {}},
      {"off", kOCI, {"own"}, kOCI, {"a"}, {}, "false"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto reference = registry.Reference(fmt::format("{}:{}", c.name, tag));
    // Rewrites the setting between two writes. A failed ASSERT_TRUE leaves only this lambda, so
    // the case would go on with the former setting.
    const auto set = [&](const char* attachments) {
      ASSERT_TRUE(AtomicWriteFile(
          sys.RegistriesDirPath + "/default.yaml",
          fmt::format("default-docker: {{use-sigstore-attachments: {}}}", attachments), 0600));
    };
    set("false");
    // Attachments are off during the first write, so "here" is stored as an ordinary image, with
    // nothing merged.
    const TestImage here = MakeImage(c.type_here, c.here), copied = MakeImage(c.type_copied, c.copied);
    if (!c.here.empty()) {
      ASSERT_EQ(MessageOf(Write(*reference, here, sys)), "");
    }
    set(c.attachments);
    ASSERT_EQ(MessageOf(Write(*reference, copied, sys)), "");
    const TestImage now = *Read(*reference, sys);
    if (c.want.empty()) {
      EXPECT_EQ(now.manifest, copied.manifest);
      continue;
    }
    // Both sides are booleans. In "nothing-new" the wanted layers equal those already there, so
    // the manifest must be the same; in "own" it must have changed.
    EXPECT_EQ(now.manifest == here.manifest, c.want == c.here) << "nothing is written without need";
    std::vector<std::string> layers, diff_ids;
    for (const auto& [info, text] : now.blobs) layers.push_back(text);
    // The last blob read is the image's config; the ones before it are the layers.
    const auto config = json::Decode<manifest::ImageConfig>(layers.back());
    layers.pop_back();
    EXPECT_EQ(layers, c.want);
    // An added signature needs an entry in the config too. These layers are not compressed, so
    // each DiffID is simply the digest of the layer's text, in the same order.
    ASSERT_EQ(config->RootFS.DiffIDs.size(), layers.size());
    for (size_t i = 0; i < layers.size(); ++i)
      EXPECT_EQ(config->RootFS.DiffIDs[i], digest::FromBytes(layers[i]));
  }
}

}  // namespace
}  // namespace docker
