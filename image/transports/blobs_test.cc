/*
 * Runs the blob helpers on the four bytes "data" and looks at what they leave behind. The digest
 * cases read a stream to its end before asking for the digest. The file cases work in a fresh
 * temporary directory and count its entries, so a leftover temporary file fails them. The last
 * case reads the underlying stream directly to see how far it was consumed.
 */
#include "image/transports/blobs.h"

#include <gtest/gtest.h>

#include "base/file.h"

namespace transports {
namespace {

constexpr Sentinel kBroken{"broken"};

TEST(Blobs, KnownDigests) {
  // Neither digest is that of "data", so the result shows whether the known one was passed through
  // or a new one was computed.
  const digest::Digest sha256 = digest::FromBytes("other"), sha512 = digest::FromBytes("x", digest::kSha512);
  const digest::Digest computed = digest::FromBytes("data");
  const struct {
    digest::Digest known, canonical, any;
  } cases[] = {{{}, computed, computed}, {sha256, sha256, sha256}, {sha512, computed, sha512}};
  for (const auto& c : cases) {
    StringReader one("data"), two("data");
    Digester canonical = DigestIfCanonicalUnknown(one, {.Digest = c.known});
    Digester any = DigestIfUnknown(two, {.Digest = c.known});
    ASSERT_TRUE(Drain(canonical) && Drain(any));
    EXPECT_EQ(canonical.Digest(), c.canonical);
    EXPECT_EQ(any.Digest(), c.any);
  }
}

TEST(Blobs, SpoolsAndCleansUp) {
  const auto directory = TemporaryDirectory::New("", "spool");
  ASSERT_TRUE(directory);
  SystemContext sys;
  sys.BigFilesTemporaryDir = directory->Path();
  StringReader stream("data");
  BlobInfo info;
  auto spooled = ComputeBlobInfo(sys, stream, info);
  ASSERT_TRUE(spooled) << spooled.error().Message();
  EXPECT_EQ(info.Digest, digest::FromBytes("data"));
  EXPECT_EQ(info.Size, 4);
  EXPECT_EQ(*ReadAtMost(**spooled, 10), "data");
  // Dropping the reader removes its file; the empty directory checked at the end covers this spool
  // as well as the failed one.
  spooled->reset();
  auto broken = Produce({}, [](const Context&, Writer& w) -> Status {
    TRY(w.Write("da"));
    return kBroken;
  });
  const auto failed = ComputeBlobInfo(sys, *broken, info);
  EXPECT_EQ(failed.error().Message(), "writing to temporary on-disk layer: broken");
  EXPECT_TRUE(ReadDirectory(directory->Path())->empty());
}

TEST(Blobs, StoresWholeBlobsOnly) {
  const auto directory = TemporaryDirectory::New("", "store");
  ASSERT_TRUE(directory);
  const BlobPath path = [&](const digest::Digest& digest) -> Result<std::string> {
    return directory->Path() + "/" + std::string(digest.Encoded());
  };
  const digest::Digest data = digest::FromBytes("data");
  StringReader good("data"), short_one("data");
  const auto stored = StoreBlobFile(good, {}, directory->Path(), "new-", path);
  ASSERT_TRUE(stored) << stored.error().Message();
  EXPECT_EQ(stored->Digest, data);
  EXPECT_EQ(*ReadFile(*path(data), 10), "data");
  // A size of 0 finds the 4-byte file just as -1 does, while 5 rules it out.
  for (const int64_t size : {-1, 0, 4}) {
    EXPECT_EQ((*FindBlobFile({.Digest = data, .Size = size}, path))->Size, 4);
  }
  EXPECT_FALSE(*FindBlobFile({.Digest = data, .Size = 5}, path));
  EXPECT_FALSE(*FindBlobFile({.Digest = digest::FromBytes("no")}, path));

  // The content equals the first blob's, so the one entry left is that earlier file.
  const auto wrong = StoreBlobFile(short_one, {.Size = 5}, directory->Path(), "new-", path);
  EXPECT_EQ(wrong.error().Message(), "Size mismatch when copying " + data.String() + ", expected 5, got 4");
  EXPECT_EQ(ReadDirectory(directory->Path())->size(), 1u);
}

TEST(Blobs, NothingIsReadAfterTermination) {
  StringReader stream("data");
  UploadReader upload(stream);
  char byte;
  EXPECT_EQ(*upload.Read({&byte, 1}), 1u);
  upload.Terminate(kBroken);
  EXPECT_TRUE(upload.Read({&byte, 1}).error().Is(kBroken));
  // One byte went out before the cut, so "ata" proves the refused Read took nothing.
  EXPECT_EQ(*ReadAtMost(stream, 10), "ata");
}

}  // namespace
}  // namespace transports
