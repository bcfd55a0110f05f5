/*
 * Runs the directory transport against real files in a temporary directory. The fixture opens
 * destinations and sources by path, and the tests compare what one side writes with the file names
 * on disk and with what the other side reads. Further tests cover what must be refused: foreign
 * directories, signatures linked from outside, too much signature data, and malformed digests or
 * scopes.
 */
#include "image/directory/directory.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/file.h"
#include "base/text.h"
#include "image/manifest/manifest.h"
#include "tests/support/message.h"

namespace directory {
namespace {

// Spelled out again instead of shared with the code, so that a change to the mark on disk makes
// these tests fail.
const std::string kMark = "Directory Transport Version: 1.1\n";
// It has no media type of its own at the top level. RoundTrip expects the type to be worked out
// from that of the config.
const std::string kManifest =
    R"({"schemaVersion":2,"config":{"mediaType":")" + std::string(manifest::kOciConfigType) + "\"}}";

class DirectoryTest : public testing::Test {
 protected:
  // Gives null when the destination is refused and leaves the reason in refused_. Success does not
  // clear refused_, so read it only after a null.
  std::unique_ptr<ImageDestination> Destination(const std::string& path, const SystemContext& sys = {}) {
    auto destination = (*NewReference(path))->NewImageDestination({}, sys);
    if (!destination) refused_ = destination.error().Message();
    return destination ? std::move(*destination) : nullptr;
  }
  // Nothing is checked here, so the path must resolve. The image may lack files, since a source
  // opens them only when asked.
  std::unique_ptr<ImageSource> Source(const std::string& path) {
    return std::move(*(*NewReference(path))->NewImageSource({}, {}));
  }
  static Result<UploadedBlob> Put(ImageDestination& destination, const std::string& data,
                                  BlobInfo info = {}) {
    StringReader stream(data);
    return destination.PutBlobWithOptions({}, stream, info, {.Cache = &SharedNoCache()});
  }
  // Joins the names in the order in which ReadDirectory gives them, and RoundTrip depends on that
  // order.
  static std::string Names(const std::string& path) {
    std::vector<std::string> names;
    const auto entries = ReadDirectory(path);
    for (const auto& entry : *entries) names.push_back(entry.name);
    return Join(names, " ");
  }

  // Must stay above image_, whose initial value is built from it; members are initialised in the
  // order of their declaration.
  TemporaryDirectory temporary_ = *TemporaryDirectory::New("", "dir-test");
  const std::string image_ = temporary_.Path() + "/image";
  std::string refused_;
};

// One file can stand for many.
TEST_F(DirectoryTest, BoundsItsSignaturesTogether) {
  // Opening a destination is enough to create the directory and its mark; the object itself is
  // dropped at once.
  ASSERT_TRUE(Destination(image_)) << refused_;
  const std::string first = image_ + "/signature-1";
  // The file has 1 + 4194303 bytes, exactly 4 MiB. Sixteen of them make 67108864 bytes, the limit
  // in the message below, so the seventeenth is the first that is too much.
  ASSERT_TRUE(AtomicWriteFile(first, "\x89" + std::string((4 << 20) - 1, 'x'), 0600));
  for (int i = 2; i <= 17; ++i) {
    ASSERT_EQ(link(first.c_str(), fmt::format("{}/signature-{}", image_, i).c_str()), 0);
  }
  const auto refused = Source(image_)->GetSignaturesWithFormat({}, {});
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().Message().ends_with("signature-17\": more than 67108864 bytes"));
}

// A copy publishes them as they stand.
TEST_F(DirectoryTest, TakesNoSignatureFromElsewhere) {
  ASSERT_TRUE(Destination(image_)) << refused_;
  const std::string secret = temporary_.Path() + "/secret", first = image_ + "/signature-1";
  ASSERT_TRUE(AtomicWriteFile(secret, "\x89secret", 0600));
  ASSERT_TRUE(AtomicWriteFile(image_ + "/own", "\x89own", 0600));
  // An absolute link and a relative one both lead out of the image and must fail; a link to a file
  // beside it is accepted.
  const struct {
    std::string target, want;
  } cases[] = {
      {secret, "opening signature \"" + first + "\" without leaving its directory: "},
      {"../secret", "opening signature \"" + first + "\" without leaving its directory: "},
      {"own", ""},
  };
  for (const auto& c : cases) {
    ASSERT_EQ(symlink(c.target.c_str(), first.c_str()), 0);
    const auto signatures = Source(image_)->GetSignaturesWithFormat({}, {});
    // For the accepted case want is empty and any message starts with that, so the real check of
    // that case is the comparison on the next line.
    EXPECT_TRUE(MessageOf(signatures).starts_with(c.want)) << MessageOf(signatures);
    EXPECT_EQ(signatures && *signatures == std::vector<Signature>{SimpleSigning{"\x89own"}}, c.want.empty());
    // symlink fails on an existing name, so the link has to go before the next case.
    ASSERT_EQ(unlink(first.c_str()), 0);
  }
}

TEST_F(DirectoryTest, WritesNoSignatureAfterTheContext) {
  Cancelable copy;
  copy.Cancel();
  const std::vector<Signature> signatures = {SimpleSigning{"\x89one"}};
  EXPECT_EQ(MessageOf(Destination(image_)->PutSignaturesWithFormat(copy.Get(), signatures, {})),
            "context canceled");
  // The mark comes from opening the destination, which ran with a context of its own; the
  // cancelled one stopped the loop before its first file.
  EXPECT_EQ(Names(image_), "version");
}

TEST_F(DirectoryTest, RoundTrip) {
  const std::string hex(64, 'a');
  // The instance digest is well formed but made up, not the hash of the manifest stored under it.
  // It only selects file names here.
  const digest::Digest instance("sha256:" + hex), blob = digest::FromBytes("blob");
  const std::vector<Signature> signatures = {SimpleSigning{"\x89one"}, Sigstore{"a/b", "two", {}}};
  const auto destination = Destination(image_);
  ASSERT_TRUE(destination) << refused_;
  // The caller offers a SHA-512 digest, yet the blob is stored and reported under its SHA-256 one.
  const auto put =
      Put(*destination, "blob", {.Digest = digest::FromBytes("blob", digest::kSha512), .Size = 4});
  ASSERT_TRUE(put) << put.error().Message();
  EXPECT_EQ(put->Digest, blob);
  ASSERT_TRUE(destination->PutManifest({}, "instance", instance));
  ASSERT_TRUE(destination->PutManifest({}, kManifest, {}));
  ASSERT_TRUE(destination->PutSignaturesWithFormat({}, signatures, instance));
  EXPECT_EQ(Names(image_), hex + ".manifest.json " + hex + ".signature-1 " + hex + ".signature-2 " +
                               std::string(blob.Encoded()) + " manifest.json version");
  EXPECT_EQ(*ReadFile(image_ + "/version", 100), kMark);
  struct stat status;
  ASSERT_EQ(stat((image_ + "/" + std::string(blob.Encoded())).c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 07777, 0644u);

  const auto source = Source(image_);
  const auto manifest = source->GetManifest({}, {});
  EXPECT_EQ(manifest->Manifest, kManifest);
  EXPECT_EQ(manifest->MIMEType, manifest::kOciManifestType);
  EXPECT_EQ(source->GetManifest({}, instance)->Manifest, "instance");
  const auto stream = source->GetBlob({}, {.Digest = blob}, SharedNoCache());
  EXPECT_EQ(*ReadAtMost(*stream->Stream, 10), "blob");
  EXPECT_EQ(stream->Size, 4);
  EXPECT_TRUE(source->GetSignaturesWithFormat({}, instance) == signatures);
  // The signatures above belong to the instance. The image itself has no signature-1, which gives
  // an empty list and no error.
  EXPECT_TRUE(source->GetSignaturesWithFormat({}, {})->empty());
  // Joined to the path unchecked, this digest would name a file next to the image directory.
  EXPECT_FALSE(source->GetBlob({}, {.Digest = digest::Digest("sha256:../version")}, SharedNoCache()));
}

TEST_F(DirectoryTest, OverwritesOnlyImages) {
  const struct {
    // The exact mark, one byte too many, one byte too few, and no mark at all.
    std::string mark;
    bool overwritten;
  } cases[] = {{kMark, true}, {kMark + "x", false}, {kMark.substr(0, kMark.size() - 1), false}, {"", false}};
  for (const auto& c : cases) {
    // The position in the array gives each case its own directory, image0 to image3, and leaves
    // image_ itself free for the plain file below.
    const std::string path = image_ + std::to_string(&c - cases);
    ASSERT_TRUE(MkdirAll(path, 0755) && AtomicWriteFile(path + "/old", "", 0600));
    ASSERT_TRUE(c.mark.empty() || AtomicWriteFile(path + "/version", c.mark, 0600));
    const auto destination = Destination(path);
    // The old file is still there even where overwriting is allowed, because nothing has been
    // written or looked up yet.
    EXPECT_TRUE(Exists(path + "/old"));
    EXPECT_EQ(destination ? "" : refused_,
              c.overwritten ? "" : "not a vantor image directory, don't want to overwrite important data");
  }
  ASSERT_TRUE(AtomicWriteFile(image_, "a file", 0600));
  EXPECT_FALSE(Destination(image_));
}

// A copy whose source turns out to be missing must not cost the image that was there, but a blob of that
// image must not be taken for one of the new.
TEST_F(DirectoryTest, OldImageStaysUntilTheNewOneArrives) {
  const digest::Digest old = digest::FromBytes("old");
  ASSERT_TRUE(Put(*Destination(image_), "old"));
  const auto abandoned = Destination(image_);
  ASSERT_TRUE(abandoned && abandoned->Close());
  EXPECT_TRUE(Source(image_)->GetBlob({}, {.Digest = old}, SharedNoCache()));

  const auto destination = Destination(image_);
  const TryReusingBlobOptions options{.Cache = &SharedNoCache()};
  // The lookup itself clears the directory, so it finds nothing and answers with an empty
  // optional, not an error.
  EXPECT_FALSE(*destination->TryReusingBlobWithOptions({}, {.Digest = old}, options));
  EXPECT_EQ(Names(image_), "version");
  ASSERT_TRUE(Put(*destination, "new"));
  const auto reused =
      destination->TryReusingBlobWithOptions({}, {.Digest = digest::FromBytes("new")}, options);
  // The blob just written survives this second lookup, since the old image is removed only once.
  EXPECT_EQ((*reused)->Size, 3);
  EXPECT_EQ(destination->TryReusingBlobWithOptions({}, {}, options).error().Message(),
            "Can not check for a blob with unknown digest");
}

TEST_F(DirectoryTest, Settings) {
  SystemContext sys;
  sys.DirForceDecompress = true;
  EXPECT_EQ(Destination(image_, sys)->DesiredLayerCompression(), LayerCompression::kDecompress);
  // The other flag is still set, so now both are and the request is refused.
  sys.DirForceCompress = true;
  EXPECT_FALSE(Destination(image_, sys));
  EXPECT_EQ(refused_, "Cannot compress and decompress at the same time");
  // The typed spelling comes back unchanged, although the reference also holds a resolved path.
  EXPECT_EQ((*NewReference(".//new"))->StringWithinTransport(), ".//new");
}

TEST(Directory, Scopes) {
  const struct {
    std::string scope, want;
  } cases[] = {
      {"a", "Invalid scope a: Must be an absolute path"},
      {"/", "Invalid scope \"/\": Use the generic default scope \"\""},
      {"/a/", "Invalid scope /a/: Uses non-canonical format, perhaps try /a"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Transport().ValidatePolicyConfigurationScope(c.scope).error().Message(), c.want);
  }
  EXPECT_TRUE(Transport().ValidatePolicyConfigurationScope("/a/b"));
}

}  // namespace
}  // namespace directory
