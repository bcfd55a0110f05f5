// What happens to a blob on its way.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <latch>

#include "base/codec.h"
#include "image/blobinfocache/cache.h"
#include "image/copy/copier.h"
#include "image/copy/scripted_testing.h"
#include "image/view/empty_layer.h"
#include "mirkal/keys.h"
#include "storage/chunked/format/format.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace copy {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Each row sends an image of two layers through one copy, with a fresh source and destination, and
// compares the first layer in the written manifest with the bytes that the destination holds:
// type, digest, size and content.
TEST(CopyBlob, LayersArriveAsTheDestinationWantsThem) {
  const std::string oci = manifest::kOciLayerType;
  const TestLayer plain{plainLayer(), oci}, gzip{gzipLayer(), oci + "+gzip"},
      zstd{zstdLayer(), oci + "+zstd"};
  // The cast is needed because one declaration with auto must deduce the same type for each name,
  // and a bare nullptr gives it nothing to deduce from.
  const auto *none = static_cast<const Algorithm*>(nullptr), *to_zstd = &compression::Zstd,
             *to_gzip = &compression::Gzip, *to_chunked = &compression::ZstdChunked;
  constexpr auto kKeep = LayerCompression::kKeep, kPack = LayerCompression::kCompress,
                 kUnpack = LayerCompression::kDecompress;
  const struct {
    const TestLayer& layer;
    LayerCompression wanted;
    const Algorithm* format;
    // The unpack command turns the stored blob back into plainLayer(), so the test does not depend
    // on the exact bytes that a compressor writes. It is "cat" where the blob must have become
    // plain data, which is not the same as "". For zstd:chunked both fields are those of zstd; the
    // annotations tell the two apart.
    std::string type, unpack;  // and "" where the blob must arrive as it was
  } cases[] = {
      {plain, kKeep, to_gzip, oci, ""},
      {plain, kPack, none, oci + "+gzip", "gzip -dc"},
      {plain, kPack, to_zstd, oci + "+zstd", "zstd -dc"},
      {plain, kPack, to_chunked, oci + "+zstd", "zstd -dc"},
      {plain, kUnpack, none, oci, ""},
      {gzip, kKeep, none, oci + "+gzip", ""},
      {gzip, kPack, none, oci + "+gzip", ""},
      {gzip, kPack, to_gzip, oci + "+gzip", ""},
      {gzip, kPack, to_zstd, oci + "+zstd", "zstd -dc"},
      {gzip, kUnpack, none, oci, "cat"},
      {zstd, kPack, to_gzip, oci + "+gzip", "gzip -dc"},
      {zstd, kPack, to_zstd, oci + "+zstd", ""},
      {zstd, kPack, to_chunked, oci + "+zstd", "zstd -dc"},
      {zstd, kUnpack, none, oci, "cat"},
  };
  const Scratch scratch;
  for (const auto& c : cases) {
    SCOPED_TRACE(fmt::format("{} wanted {} {}", c.layer.type, static_cast<int>(c.wanted),
                             c.format ? c.format->Name() : ""));
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    // The second layer stays as it is: a change must reach only the layer that it is about.
    from->Add(OciImage({c.layer, {"of a type that has no compressed form", "application/x"}}));
    to->properties.DesiredLayerCompression = c.wanted;
    Options options;
    options.DestinationCtx.CompressionFormat = c.format;
    const auto written = Copy(from, to, options);
    ASSERT_TRUE(written) << OutcomeOf(written);
    const auto layers = LayersOf(*written);
    // Stops here on a wrong count, since the lines below index both layers.
    ASSERT_EQ(layers.size(), 2u);
    EXPECT_EQ(layers[0].MediaType, c.type);
    EXPECT_EQ(layers[1].MediaType, "application/x");
    EXPECT_EQ(to->Blob(layers[1].Digest), "of a type that has no compressed form");
    const std::string stored = to->Blob(layers[0].Digest);
    EXPECT_EQ(digest::FromBytes(stored), layers[0].Digest);
    EXPECT_EQ(static_cast<int64_t>(stored.size()), layers[0].Size);
    if (c.unpack.empty()) {
      EXPECT_EQ(*written, from->manifests[""].Manifest);  // to the letter
    } else {
      // With the comparison inside EXPECT_TRUE, a mismatch does not print both contents in full.
      EXPECT_TRUE(scratch.Run(c.unpack, stored) == plainLayer());
    }
    const auto toc = storage::chunked::format::GetTOCDigest(layers[0].Annotations).value();
    // The digest of the table of contents must be there exactly when the layer was made into
    // zstd:chunked. Asking for that format does not count if the blob went through untouched.
    EXPECT_EQ(toc.has_value(), c.format == to_chunked && !c.unpack.empty());
  }
}

// What is learnt about a blob spares later copies the transfer; a wrong fact would spoil them.
TEST(CopyBlob, OnlyProvenFactsAreRemembered) {
  const digest::Digest plain = digest::FromBytes(plainLayer());
  constexpr auto kKeep = LayerCompression::kKeep, kPack = LayerCompression::kCompress,
                 kUnpack = LayerCompression::kDecompress;
  // This is gzip within gzip: unpacking it once yields gzipLayer(), which is still compressed and
  // so must not be remembered as an uncompressed form.
  const std::string twice = Scratch().Run("gzip -n", gzipLayer());
  const struct {
    const std::string& layer;
    LayerCompression wanted;
    const Algorithm* format;
    // True where the destination answers without reading a byte. The content was then not checked
    // against its digest, so nothing may be remembered, though the same layer copied in full
    // teaches its own digest.
    bool leaves_early;
    // What is known afterwards as the uncompressed form of the source's blob and of the one written.
    digest::Digest of_source, of_written;
  } cases[] = {
      {plainLayer(), kKeep, nullptr, false, plain, plain},
      {plainLayer(), kKeep, nullptr, true, {}, {}},
      {plainLayer(), kPack, nullptr, false, plain, plain},
      {gzipLayer(), kKeep, nullptr, false, {}, {}},
      {gzipLayer(), kUnpack, nullptr, false, plain, plain},
      {gzipLayer(), kPack, &compression::Zstd, false, {}, {}},
      {twice, kUnpack, nullptr, false, {}, {}},  // what is written may be an honest image's blob
  };
  for (const auto& c : cases) {
    // Each row has its own directory for the cache, so that facts learnt in one row cannot answer
    // for another.
    const Scratch scratch;
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    // Compares addresses, not contents. It relies on plainLayer() returning the same object at
    // each call and on the row holding a reference to it; a row that held a copy would be labelled
    // as gzip.
    const bool is_gzip = &c.layer != &plainLayer();
    from->Add(OciImage({{c.layer, is_gzip ? manifest::kOciLayerGzipType : manifest::kOciLayerType}}));
    to->properties.DesiredLayerCompression = c.wanted;
    if (c.leaves_early) {
      to->put = [](const Context&, Reader&, const BlobInfo& info) -> Result<UploadedBlob> {
        return UploadedBlob{info.Digest, info.Size};
      };
    }
    Options options;
    options.DestinationCtx.BlobInfoCacheDir = scratch.Path();
    options.DestinationCtx.CompressionFormat = c.format;
    const digest::Digest written = LayersOf(Copy(from, to, options).value())[0].Digest;
    // Opened with the context that the copy used, so it shows what the copy left in that
    // directory.
    const auto cache = blobinfocache::DefaultCache(options.DestinationCtx);
    EXPECT_EQ(cache->UncompressedDigest(digest::FromBytes(c.layer)), c.of_source);
    EXPECT_EQ(cache->UncompressedDigest(written), c.of_written);
    // A manifest would call the layer what it is offered as.
    const auto offered = cache->CandidateLocations2(At(to)->Transport(), {}, written, {});
    // Only a blob that is its own uncompressed form may be offered without an algorithm. A plain
    // layer that is kept has of_written == written, so the offer must be there and name none. A
    // gzip layer that is kept has an empty of_written, so it is either not offered or offered with
    // an algorithm.
    EXPECT_EQ(!offered.empty() && !offered[0].CompressionAlgorithm, c.of_written == written);
  }
}

// ---- What goes wrong ----

// Blocks until its context ends, as a server that stalls.
class StalledReader : public Reader {
 public:
  explicit StalledReader(const Context& ctx) : ctx_(ctx) {}
  Result<size_t> Read(std::span<char>) override {
    // When the context ends, the error from Sleep is passed on as the result of the read. The 0
    // below is reached only if a whole hour goes by.
    TRY(ctx_.Sleep(std::chrono::hours(1)));
    return 0;
  }

 private:
  // A copy, since the reader lives on after the call that was handed the context by reference.
  Context ctx_;
};
// Fails at its first read. Placed behind beginning(), it lets the error come after half of the
// content has gone through.
class FailingReader : public Reader {
 public:
  Result<size_t> Read(std::span<char>) override { return Errorf("connection lost"); }
};
// Fills whatever buffer it gets and reports no end, so a copy can stop only by counting the bytes
// against the stated size.
class EndlessReader : public Reader {
 public:
  Result<size_t> Read(std::span<char> buffer) override {
    std::ranges::fill(buffer, 'x');
    return buffer.size();
  }
};
template <class Next>
std::unique_ptr<Reader> beginning(const std::string& content, std::unique_ptr<Next> next) {
  // Serves the first half of the content and then goes on with the other reader: for 3145728
  // bytes, the fault starts after 1572864.
  return Prepend(content.substr(0, content.size() / 2), std::move(next));
}

size_t threads() {
  // Linux has one entry in this directory for each thread of the process, and a
  // default-constructed iterator marks the end.
  return static_cast<size_t>(std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
}

// The pool's threads come when they are needed, and stay.
void startAllWorkers() {
  // Each task blocks until all have arrived, so no worker can take two of them and the pool has to
  // start every thread. The extra 1 is for the caller: with 4 workers the latch waits for 5. It is
  // shared because workers may still be leaving it when this function returns.
  const auto workers = static_cast<ptrdiff_t>(Pool::Shared().Workers());
  const auto all = std::make_shared<std::latch>(workers + 1);
  for (ptrdiff_t i = 0; i < workers; ++i) Pool::Shared().Submit([all] { all->arrive_and_wait(); });
  all->arrive_and_wait();
}

using Serve = decltype(Place::serve);
using Put = decltype(Place::put);

// Each row gives the source, the destination or both a fault and checks the error that comes out.
// Whatever the fault, the copy must have ended its threads by the time it returns, and the
// destination must have neither a manifest nor a commit.
TEST(CopyBlob, FailuresAreToldAndLeaveNothingRunning) {
  const Serve good = nullptr;
  // Flips one bit of the last byte, so the size still fits and cannot give the change away. In a
  // gzip file that byte belongs to the length in the trailer, so the decoder may complain before
  // the digest is compared; the recompressed row therefore expects only the start of the message.
  const Serve forged = [](const Context&, const BlobInfo&, std::string content) {
    content[content.size() - 1] ^= 1;
    return std::make_unique<StringReader>(content);
  };
  // The time in a gzip header, which only the digest covers.
  const Serve redated = [](const Context&, const BlobInfo&, std::string content) {
    content[4] ^= 1;
    return std::make_unique<StringReader>(content);
  };
  // The first bytes are right and only the end is wrong, so whoever stops at the stated size sees
  // nothing amiss.
  const Serve longer = [](const Context&, const BlobInfo&, const std::string& content) {
    return std::make_unique<StringReader>(content + "x");
  };
  const Serve endless = [](const Context&, const BlobInfo&, const std::string&) {
    return std::make_unique<EndlessReader>();
  };
  const Serve broken = [](const Context&, const BlobInfo&, const std::string& content) {
    return beginning(content, std::make_unique<FailingReader>());
  };
  const Serve stalled = [](const Context& ctx, const BlobInfo&, const std::string& content) {
    return beginning(content, std::make_unique<StalledReader>(ctx));
  };
  const Serve missing = [](const Context&, const BlobInfo&,
                           const std::string&) -> Result<std::unique_ptr<Reader>> {
    return Errorf("not here");
  };
  // Stops at the size that it was told, and believes the digest.
  const Put hasty = [](const Context&, Reader& stream, const BlobInfo& info) -> Result<UploadedBlob> {
    // Needs a stated size, which the rows with this destination have. As it does not read on to
    // the end of the stream, the copy itself must find a wrong digest or a surplus byte
    // afterwards.
    std::string content(static_cast<size_t>(info.Size), '\0');
    TRY(ReadFull(stream, content));
    return UploadedBlob{info.Digest, info.Size};
  };
  // Takes the whole content properly but reports another digest, which the copy must compare with
  // the one that it expected.
  const Put renames = [](const Context&, Reader& stream, const BlobInfo&) -> Result<UploadedBlob> {
    return UploadedBlob{digest::FromBytes("other"), TRY(Drain(stream))};
  };
  // Drops the error of the read and reports success, so the copy may not rely on the destination
  // to pass on a failed verification.
  const Put deaf = [](const Context&, Reader& stream, const BlobInfo& info) -> Result<UploadedBlob> {
    static_cast<void>(Drain(stream));
    return UploadedBlob{info.Digest, info.Size};
  };
  const Put full = [](const Context&, Reader& stream, const BlobInfo&) -> Result<UploadedBlob> {
    char byte;
    // Reading one byte first makes sure that the stream has started to flow before the destination
    // gives up.
    TRY(stream.Read({&byte, 1}));
    return Errorf("disk full");
  };
  // When the stages have got their threads.
  const Put full_later = [](const Context&, Reader& stream, const BlobInfo&) -> Result<UploadedBlob> {
    // 3 << 19 is 1572864, half of the 3 << 20 bytes of the plain layer and just what the stalled
    // source hands out. With a higher limit, Drain would wait for the source and the error below
    // would not be reached.
    LimitedReader some(stream, 3 << 19);
    TRY(Drain(some));
    return Errorf("disk full");
  };
  // Fails without reading at all, so the stages before it must be stopped although nobody takes
  // their output.
  const Put refuses = [](const Context&, Reader&, const BlobInfo&) -> Result<UploadedBlob> {
    return Errorf("disk full");
  };

  const TestLayer plain{Noise(3 << 20)}, gzip{gzipLayer(), manifest::kOciLayerGzipType};
  StringWriter packed;
  const auto packer = *codec::GzipWriter(packed, 1);
  // Close writes what the compressor still holds and the trailer; packed.text is a complete gzip
  // file only after it.
  ASSERT_TRUE(packer->Write(plain.content) && packer->Close());
  const TestLayer large_gzip{packed.text, manifest::kOciLayerGzipType};
  TestLayer unsized = plain;
  // A stated size of 0 counts as unknown: the surplus byte is then left to the digest, and the row
  // expects that error and not the one about the size.
  unsized.stated_size = 0;
  const std::string digest = digest::FromBytes(plain.content).String();
  const struct {
    const char* name;
    const TestLayer& layer;
    const Serve& serve;
    // Where a row has nullptr, the reference binds to a temporary function, which lives as long as
    // the array because the row is initialized with braces.
    const Put& put;
    const Algorithm* compress;
    std::string error;
  } cases[] = {
      {"forged", plain, forged, nullptr, nullptr,
       "writing blob: happened during read: Digest did not match, expected " + digest},
      {"forged, compressed", plain, forged, nullptr, &compression::Gzip, "Digest did not match, expected"},
      {"forged, recompressed", gzip, forged, nullptr, &compression::Zstd,
       "writing blob: happened during read: "},
      {"forged, through all stages", large_gzip, redated, nullptr, &compression::Zstd,
       "Digest did not match"},
      {"forged, to a hasty destination", plain, forged, hasty, nullptr,
       "digest verification failed but was ignored"},
      {"forged, to a deaf destination", plain, forged, deaf, nullptr,
       "Internal error writing blob " + digest + ", digest verification failed but was ignored"},
      {"one byte more", plain, longer, nullptr, nullptr,
       "blob " + digest + " is larger than the 3145728 bytes that its manifest states"},
      {"one byte more, to a hasty destination", plain, longer, hasty, nullptr, "is larger than the"},
      {"endless", plain, endless, nullptr, &compression::Gzip, "is larger than the"},
      {"one byte more, of an unknown size", unsized, longer, nullptr, nullptr, "Digest did not match"},
      {"broken", plain, broken, nullptr, nullptr, "happened during read: connection lost"},
      {"broken, compressed", plain, broken, nullptr, &compression::Gzip,
       "happened during read: connection lost"},
      {"broken, recompressed", gzip, broken, nullptr, &compression::Zstd, "connection lost"},
      {"missing", plain, missing, nullptr, nullptr, "reading blob " + digest + ": not here"},
      {"renamed", plain, good, renames, nullptr,
       "Internal error writing blob " + digest + ", blob with digest " + digest +
           " saved with digest sha256:"},
      {"full", plain, good, full, nullptr, "writing blob: disk full"},
      {"full while it is compressed", plain, good, full, &compression::Gzip, "writing blob: disk full"},
      {"full while the source stalls", plain, stalled, full, nullptr, "writing blob: disk full"},
      {"full while a task waits for the source", plain, stalled, full_later, nullptr,
       "writing blob: disk full"},
      {"refused while the source stalls and is compressed", plain, stalled, refuses, &compression::Gzip,
       "writing blob: disk full"},
      {"refused while the source stalls and is recompressed", gzip, stalled, refuses, &compression::Zstd,
       "writing blob: disk full"},
  };
  // Must come before the threads are counted. A worker that the pool started during a row would
  // otherwise look like a thread left behind by the copy.
  startAllWorkers();
  const size_t before = threads();
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage({c.layer}));
    from->serve = c.serve;
    to->put = c.put;
    if (c.compress) to->properties.DesiredLayerCompression = LayerCompression::kCompress;
    Options options;
    options.DestinationCtx.CompressionFormat = c.compress;
    EXPECT_THAT(OutcomeOf(Copy(from, to, options)), HasSubstr(c.error));
    // Counted right after the copy returns, so it is not enough to tell the threads to stop: they
    // must have ended. In the rows with a stalled source that means waking a read that would last
    // an hour.
    EXPECT_EQ(threads(), before);
    EXPECT_FALSE(to->committed);
    EXPECT_TRUE(to->manifests.empty());
  }
}

TEST(CopyBlob, EndsWithItsContext) {
  for (const bool compress : {false, true}) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    // Different lengths give the layers different digests, so none of them can stand in for
    // another and the count of reads below is meaningful.
    from->Add(OciImage({{Noise(100)}, {Noise(101)}, {Noise(102)}}));
    if (compress) to->properties.DesiredLayerCompression = LayerCompression::kCompress;
    Cancelable cancel;
    from->serve = [&](const Context& ctx, const BlobInfo&, const std::string& content) {
      // Canceling from within the first read needs no timing: the copy is certainly under way, and
      // with one download at a time the other layers still wait for their turn.
      cancel.Cancel();
      return beginning(content, std::make_unique<StalledReader>(ctx));
    };
    const auto copied = Copy(from, to, {.MaxParallelDownloads = 1}, cancel.Get());
    ASSERT_FALSE(copied);
    EXPECT_TRUE(copied.error().Is(ErrCanceled)) << OutcomeOf(copied);
    EXPECT_THAT(OutcomeOf(copied), StartsWith("copying layer: "));  // those that had not started
    EXPECT_EQ(from->Calls("GetBlob"), 1u);
  }
}

// This reader has its whole content ready and does not look at the context, so no read fails by
// itself. The copy has to check for the cancellation on its own.
TEST(CopyBlob, ASourceThatNeverWaitsIsStoppedToo) {
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->Add(OciImage({{Noise(100)}}));
  Cancelable cancel;
  from->serve = [&](const Context&, const BlobInfo&, const std::string& content) {
    cancel.Cancel();
    return std::make_unique<StringReader>(content);
  };
  EXPECT_THAT(OutcomeOf(Copy(from, to, {}, cancel.Get())),
              testing::ContainsRegex("^reading blob .*canceled"));
}

// Layers "b" and "c" both fail, perhaps at the same time. The error must be that of the earlier
// one in the image, not of the one that happened to fail first.
TEST(CopyBlob, TheFirstFailedLayerIsReported) {
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  const auto image = OciImage({{"a"}, {"b"}, {"c"}});
  from->Add(image);
  from->serve = [](const Context&, const BlobInfo&, std::string content) -> Result<std::unique_ptr<Reader>> {
    if (content == "a") return std::make_unique<StringReader>(content);
    return Errorf("no {}", content);
  };
  EXPECT_EQ(OutcomeOf(Copy(from, to)), fmt::format("reading blob {}: no b", image.blobs[1].first.Digest));

  // The errors of the others, which can be long, are not kept.
  struct Refusal {
    std::shared_ptr<int> kept;
    std::string Message() const { return "no"; }
  };
  const auto token = std::make_shared<int>();
  // The most owners of the token seen at the start of a read. As each error holds one share, this
  // tells how many errors are still alive.
  long most = 0;
  std::vector<TestLayer> layers;
  for (int i = 0; i < 50; ++i) layers.push_back({std::to_string(i)});
  from->Add(OciImage(layers));
  from->serve = [&](const Context&, const BlobInfo&, std::string) -> Result<std::unique_ptr<Reader>> {
    most = std::max(most, token.use_count());
    return Error::Of(Refusal{token});
  };
  // One download at a time keeps the reads from running side by side, so the counting needs no
  // lock.
  EXPECT_THAT(OutcomeOf(Copy(from, to, {.MaxParallelDownloads = 1})), testing::EndsWith(": no"));
  // The test's own token is one owner, which leaves room for two errors. If all were kept, the
  // last of the 50 reads would see 50 owners.
  EXPECT_LE(most, 3);
}

// ---- Encrypted layers ----

class Keys {
 public:
  // Makes an RSA key pair in a directory of its own and builds both configurations from it: the
  // public key encrypts, the private key decrypts. Layers encrypted with one object can therefore
  // be decrypted with the same object.
  Keys() {
    UseKeyWrappers();
    scratch_.Run("openssl genrsa -out key.pem 2048; openssl rsa -in key.pem -pubout -out key.pub");
    const auto both =
        mirkal::CreateCryptoConfig({}, {"jwe:" + scratch_.Path("key.pub")}, {scratch_.Path("key.pem")})
            .value();
    encrypt = both.EncryptConfig;
    decrypt = both.DecryptConfig;
  }
  std::optional<mirkal::EncryptConfig> encrypt;
  std::optional<mirkal::DecryptConfig> decrypt;

 private:
  Scratch scratch_;
};

TEST(CopyBlob, EncryptsAndDecryptsLayers) {
  const Keys keys;
  const std::vector<TestLayer> layers = {
      {plainLayer()}, {gzipLayer(), manifest::kOciLayerGzipType}, {"third"}};
  // Gives one letter for each layer, so that a row can state its result as a short string such as
  // "e-e".
  const auto encrypted = [](const std::string& manifest) {
    std::string which;
    for (const auto& layer : LayersOf(manifest)) which += isOciEncrypted(layer.MediaType) ? "e" : "-";
    return which;
  };
  const struct {
    // No value encrypts nothing, an empty list encrypts every layer, and a negative index counts
    // from the end. Of three layers, -1 is the third, so {-1, 0} gives "e-e", while 3 and -4 lie
    // outside the range from -3 to 2.
    std::optional<std::vector<int>> chosen;
    const Algorithm* compress;
    std::string result;
  } cases[] = {
      {std::nullopt, nullptr, "---"},
      {std::vector<int>{}, nullptr, "eee"},
      {std::vector<int>{}, &compression::Gzip, "eee"},
      {std::vector<int>{-1, 0}, &compression::ZstdChunked, "e-e"},
      {std::vector<int>{1}, nullptr, "-e-"},
      {std::vector<int>{0, 3}, nullptr,
       "when choosing layers to encrypt, layer index 3 out of range (3 layers exist)"},
      {std::vector<int>{-4}, nullptr,
       "when choosing layers to encrypt, layer index -4 out of range (3 layers exist)"},
  };
  for (const auto& c : cases) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>(), back = std::make_shared<Place>();
    from->Add(OciImage(layers));
    Options options{.OciEncryptConfig = keys.encrypt, .OciEncryptLayers = c.chosen};
    if (c.compress) to->properties.DesiredLayerCompression = LayerCompression::kCompress;
    options.DestinationCtx.CompressionFormat = c.compress;
    const auto copied = Copy(from, to, options);
    EXPECT_EQ(copied ? encrypted(*copied) : OutcomeOf(copied), c.result);
    if (!copied) continue;

    // Without keys, layers go on as they are.
    auto third = std::make_shared<Place>();
    EXPECT_EQ(OutcomeOf(Copy(to, third)), "success");
    EXPECT_EQ(third->manifests[""].Manifest, *copied);

    back->properties.DesiredLayerCompression = LayerCompression::kDecompress;
    const auto plain = Copy(to, back, {.OciDecryptConfig = keys.decrypt});
    ASSERT_EQ(OutcomeOf(plain), "success");
    const auto written = LayersOf(*plain);
    const Scratch scratch;
    for (size_t i = 0; i < 3; ++i) {
      // Decrypted layers keep their compression; all others were decompressed.
      const std::string stored = back->Blob(written[i].Digest);
      // The type in the new manifest decides, as the outcome differs by layer. In the row "-e-",
      // layer 1 was encrypted as gzip and comes back as gzip, while layer 0 was plain all along
      // and needs only "cat".
      const char* unpack = written[i].MediaType == manifest::kOciLayerGzipType   ? "gzip -dc"
                           : written[i].MediaType == manifest::kOciLayerZstdType ? "zstd -dc"
                                                                                 : "cat";
      EXPECT_TRUE(scratch.Run(unpack, stored) == (i == 2 ? "third" : plainLayer())) << i << c.result;
      for (const auto& [key, value] : written[i].Annotations) {
        // Leftover keys on a layer with a plain type would make a later encrypting copy refuse it,
        // as DamagedEncryptedLayersAreRefused shows.
        EXPECT_FALSE(key.starts_with("org.opencontainers.image.enc"));
      }
    }
  }

  // The newest step of a legacy image often has no files, and a layer all the same.
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  const digest::Digest empty(view::kEmptyLayerGzipDigest);
  // Neither blob is stored in the source, so the refusal has to come before any layer is read.
  from->manifests[""] = {Schema1Manifest({digest::FromBytes("x"), empty}), manifest::kSignedSchema1Type};
  EXPECT_EQ(OutcomeOf(Copy(from, to, {.OciEncryptConfig = keys.encrypt, .OciEncryptLayers = {{-1}}})),
            "when choosing layers to encrypt, layer index -1 names a step that changed no files");

  from->Add(OciImage(layers));
  // The double braces put an empty list into the optional, which selects all layers; an optional
  // without a value would select none. The row with zstd:chunked above succeeds because the format
  // is not forced there.
  Options options{.OciEncryptConfig = keys.encrypt, .OciEncryptLayers = {{}}, .ForceCompressionFormat = true};
  options.DestinationCtx.CompressionFormat = &compression::ZstdChunked;
  EXPECT_THAT(OutcomeOf(Copy(from, to, options)), StartsWith("explicitly requested to combine zstd:chunked"));
  // Encryption changes the digests of the layers and so the manifest, which contradicts the wish
  // to preserve it.
  EXPECT_THAT(
      OutcomeOf(Copy(from, to,
                     {.PreserveDigests = true, .OciEncryptConfig = keys.encrypt, .OciEncryptLayers = {{}}})),
      HasSubstr("should be encrypted, but we can’t modify the manifest: Instructed to preserve digests"));
}

// Docker's manifests have no type for zstd, and its engines and archives take no other manifests.
TEST(CopyBlob, LayersFitTheirNewManifest) {
  const Keys keys;
  const Scratch scratch;
  auto plain = std::make_shared<Place>(), encrypted = std::make_shared<Place>();
  plain->Add(OciImage({{zstdLayer(), manifest::kOciLayerZstdType}}));
  // This copy only prepares the second source: the same zstd layer, but encrypted.
  ASSERT_TRUE(Copy(plain, encrypted, {.OciEncryptConfig = keys.encrypt, .OciEncryptLayers = {{}}}));
  const struct {
    LayerCompression wanted;
    std::string type, unpack;
  } cases[] = {
      {LayerCompression::kKeep, manifest::kSchema2LayerType, "cat"},
      {LayerCompression::kDecompress, manifest::kSchema2LayerType, "cat"},
      {LayerCompression::kCompress, manifest::kSchema2LayerGzipType, "gzip -dc"},
  };
  for (const auto& c : cases) {
    // Both sources must end with the same result, so decryption has to come before the choice of
    // what to do about the compression. The keys make no difference to the plain one.
    for (const auto& from : {plain, encrypted}) {
      auto to = std::make_shared<Place>();
      to->properties = {.SupportedManifestMIMETypes = {manifest::kSchema2Type},
                        .DesiredLayerCompression = c.wanted};
      const auto written = Copy(from, to, {.OciDecryptConfig = keys.decrypt});
      ASSERT_EQ(OutcomeOf(written), "success");
      const auto layer = LayersOf(*written)[0];
      EXPECT_EQ(layer.MediaType, c.type);
      EXPECT_TRUE(scratch.Run(c.unpack, to->Blob(layer.Digest)) == plainLayer());
    }
  }
}

TEST(CopyBlob, DamagedEncryptedLayersAreRefused) {
  const Keys keys;
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->Add(OciImage({{Noise(3 << 20)}}));
  const std::string encrypted =
      Copy(from, to, {.OciEncryptConfig = keys.encrypt, .OciEncryptLayers = {{}}}).value();
  // Somebody who can change the manifest, too: all digests are right, but the authentication code is not.
  const auto layer = LayersOf(encrypted)[0];
  std::string content = to->Blob(layer.Digest);
  // The flipped bit leaves the length as it was, and the image built below gets its digests from
  // the changed content. That leaves the decryption as the place to notice it.
  content[50000] ^= 1;
  auto changed = std::make_shared<Place>();
  changed->Add(OciImage({{content, layer.MediaType, layer.Annotations}}));
  EXPECT_THAT(OutcomeOf(Copy(changed, std::make_shared<Place>(), {.OciDecryptConfig = keys.decrypt})),
              HasSubstr("could not properly decrypt byte stream"));

  // One that has keys but says it is plain would get more keys and stay as it is.
  auto posing = std::make_shared<Place>(), beyond = std::make_shared<Place>();
  posing->Add(OciImage({{"plain", manifest::kOciLayerType, layer.Annotations}}));
  EXPECT_THAT(OutcomeOf(Copy(posing, beyond, {.OciEncryptConfig = keys.encrypt, .OciEncryptLayers = {{}}})),
              HasSubstr("it has the keys of an encrypted layer, but the type \"" +
                        std::string(manifest::kOciLayerType) + "\""));
  // The refusal must come before the upload: "missing" is what the destination answers for a blob
  // that it does not have.
  EXPECT_EQ(beyond->Blob(digest::FromBytes("plain")), "missing");
}

// A schema 1 image names no uncompressed digests: they are computed on the way.
TEST(CopyBlob, LegacyImagesGetTheirDiffIDs) {
  const Scratch scratch;
  // Several members, as parallel compressors write them, and a frame that decoders skip.
  const std::string members =
      scratch.Run("cat > f; head -c 1000 f | gzip -n; tail -c +1001 f | gzip -n", plainLayer());
  // The length is given because the literal contains zero bytes; without it the string would end
  // at the first of them, after 5 of the 12 bytes.
  std::string frames = zstdLayer() + std::string("\x50\x2a\x4d\x18\x04\x00\x00\x00skip", 12);
  const std::string diff_id = digest::FromBytes(plainLayer()).String();
  const struct {
    std::string layer;
    const Algorithm* compress;
    bool hasty;
    // The row with an error cuts 9 bytes: the 8 of the last gzip trailer and one of the compressed
    // data before it.
    std::string error;
  } cases[] = {
      {members, nullptr, false, ""},
      {members, &compression::Gzip, false, ""},
      {plainLayer(), &compression::Gzip, false, ""},
      {plainLayer(), nullptr, false, ""},
      {frames, &compression::Gzip, false, ""},
      {members, nullptr, true, ""},  // the destination has the blob and leaves the stream
      {members.substr(0, members.size() - 9), nullptr, false, "unexpected end of data"},
  };
  for (const auto& c : cases) {
    // Taken from the content as it is, cut or not, so the blob passes its digest check and the
    // shortened one can fail only when it is unpacked.
    const digest::Digest layer = digest::FromBytes(c.layer);
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->blobs[layer.String()] = c.layer;
    // The same layer twice, so the new config must list its diff ID twice although there is one
    // blob.
    from->manifests[""] = {Schema1Manifest({layer, layer}), manifest::kSignedSchema1Type};
    // Forces a conversion to a format whose config needs the diff IDs.
    to->properties.SupportedManifestMIMETypes = {manifest::kSchema2Type};
    if (c.compress) to->properties.DesiredLayerCompression = LayerCompression::kCompress;
    if (c.hasty) {
      to->put = [](const Context&, Reader& stream, const BlobInfo& info) -> Result<UploadedBlob> {
        char byte;
        // Leaves after one byte, so the copy must read the rest of the stream itself to get the
        // digest of the unpacked content.
        TRY(stream.Read({&byte, 1}));
        return UploadedBlob{info.Digest, 77};
      };
    }
    Options options;
    options.DestinationCtx.CompressionFormat = c.compress;
    const auto copied = Copy(from, to, options);
    if (!c.error.empty()) {
      EXPECT_THAT(OutcomeOf(copied), HasSubstr(c.error));
      continue;
    }
    ASSERT_EQ(OutcomeOf(copied), "success");
    const auto config = manifest::FromBlob(*copied, manifest::kSchema2Type).value()->ConfigInfo();
    EXPECT_THAT(to->Blob(config.Digest), HasSubstr("\"diff_ids\":[\"" + diff_id + "\",\"" + diff_id + "\"]"));
  }

  // One that is known spares the reading of a layer that the destination has. A stranger who has compressed
  // that layer once more does not make it known.
  const auto legacy = [](const std::string& content) {
    const digest::Digest layer = digest::FromBytes(content);
    auto place = std::make_shared<Place>();
    place->blobs[layer.String()] = content;
    place->manifests[""] = {Schema1Manifest({layer}), manifest::kSignedSchema1Type};
    return place;
  };
  auto from = legacy(gzipLayer()), to = std::make_shared<Place>();
  to->properties.SupportedManifestMIMETypes = {manifest::kSchema2Type};
  // Claims that the destination has whatever layer it is asked about. The missing diff ID is then
  // the one reason left to read the layer.
  to->reuse = [](const BlobInfo& info, const TryReusingBlobOptions&) {
    return ReusedBlob{.Digest = info.Digest, .Size = static_cast<int64_t>(gzipLayer().size())};
  };
  Options options;
  options.DestinationCtx.BlobInfoCacheDir = scratch.Path();
  // This layer unpacks to gzipLayer(), the very blob that is copied next. If that made gzipLayer()
  // count as uncompressed, the next copy would skip its read and write a wrong diff ID.
  ASSERT_EQ(OutcomeOf(Copy(legacy(scratch.Run("gzip", gzipLayer())), to, options)), "success");
  // The two copies run in this order, as each initializer is complete before the next begins. The
  // first fills the cache and the second draws on it.
  const auto read = Copy(from, to, options), spared = Copy(from, to, options);
  ASSERT_EQ(OutcomeOf(read), "success");
  EXPECT_EQ(OutcomeOf(spared), "success");
  EXPECT_EQ(*spared, *read);
  // One read for both copies. The copy that prepared the cache had a source of its own and is not
  // counted here.
  EXPECT_EQ(from->Calls("GetBlob"), 1u);
}

}  // namespace
}  // namespace copy
