#include "image/copy/copy.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "base/log.h"
#include "base/text.h"
#include "image/copy/copier.h"
#include "image/copy/scripted_testing.h"
#include "image/directory/directory.h"
#include "image/oci/layout/layout.h"
#include "mirkal/keys.h"
#include "mirkal/setup.h"
#include "storage/chunked/format/format.h"
#include "tests/scratch.h"

namespace copy {
namespace {

using image_testing::Read;
using image_testing::Write;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

std::string errorOf(const Result<std::string>& result) {
  return result ? "success" : result.error().Message();
}

// The layers with their compressions as the programs of users make them.
const std::string& plainLayer() {
  static const std::string layer = Scratch().Run("seq 1 200000 > f; tar c --mtime=@0 f");
  return layer;
}
const std::string& gzipLayer() {
  static const std::string layer = Scratch().Run("gzip -n", plainLayer());
  return layer;
}
const std::string& zstdLayer() {
  static const std::string layer = Scratch().Run("zstd -q", plainLayer());
  return layer;
}

// ---- What arrives ----

TEST(Copy, LayersArriveAsTheDestinationWantsThem) {
  const std::string oci = manifest::kOciLayerType;
  const TestLayer plain{plainLayer(), oci}, gzip{gzipLayer(), oci + "+gzip"},
      zstd{zstdLayer(), oci + "+zstd"};
  const auto *none = static_cast<const Algorithm*>(nullptr), *to_zstd = &compression::Zstd,
             *to_gzip = &compression::Gzip, *to_chunked = &compression::ZstdChunked;
  constexpr auto kKeep = LayerCompression::kKeep, kPack = LayerCompression::kCompress,
                 kUnpack = LayerCompression::kDecompress;
  const struct {
    const TestLayer& layer;
    LayerCompression wanted;
    const Algorithm* format;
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
    ASSERT_TRUE(written) << errorOf(written);
    const auto layers = LayersOf(*written);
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
      EXPECT_TRUE(scratch.Run(c.unpack, stored) == plainLayer());
    }
    const auto toc = storage::chunked::format::GetTOCDigest(layers[0].Annotations).value();
    EXPECT_EQ(toc.has_value(), c.format == to_chunked && !c.unpack.empty());
  }
}

TEST(Copy, BetweenTransports) {
  const Scratch scratch;
  const auto image = OciImage({{plainLayer()}, {gzipLayer(), manifest::kOciLayerGzipType}});
  const auto source = directory::NewReference(scratch.Path("source")).value();
  ASSERT_TRUE(Write(*source, image));
  AcceptAnything policy;
  Options options;
  options.DestinationCtx.BlobInfoCacheDir = scratch.Path();
  StringWriter report;
  options.ReportWriter = &report;
  const auto layout = oci::layout::NewReference(scratch.Path("layout"), "x").value();
  const auto back = directory::NewReference(scratch.Path("back")).value();
  ASSERT_EQ(errorOf(Image({}, policy, *layout, *source, options)), "success");
  const std::string config = image.blobs.back().first.Digest.String();
  EXPECT_EQ(report.text, fmt::format("Getting image source signatures\n"
                                     "Copying blob {}\nCopying blob {}\nCopying config {}\n"
                                     "Writing manifest to image destination\n",
                                     image.blobs[0].first.Digest, image.blobs[1].first.Digest, config));
  options.DestinationCtx.DirForceDecompress = true;
  ASSERT_EQ(errorOf(Image({}, policy, *back, *layout, options)), "success");
  EXPECT_EQ(Read(*back)->blobs[0].second, plainLayer());
  EXPECT_EQ(Read(*back)->blobs[1].second, plainLayer());

  // What the destination has is not copied again.
  options.OptimizeDestinationImageAlreadyExists = true;
  options.DestinationCtx = {.BlobInfoCacheDir = scratch.Path()};
  report.text.clear();
  const auto again = directory::NewReference(scratch.Path("source")).value();
  ASSERT_EQ(errorOf(Image({}, policy, *again, *source, options)), "success");
  EXPECT_THAT(report.text, HasSubstr("Skipping: image already present at destination\n"));
}

// ---- What goes wrong ----

// Blocks until its context ends, as a server that stalls.
class StalledReader : public Reader {
 public:
  explicit StalledReader(const Context& ctx) : ctx_(ctx) {}
  Result<size_t> Read(std::span<char>) override {
    TRY(ctx_.Sleep(std::chrono::hours(1)));
    return 0;
  }

 private:
  Context ctx_;
};
class FailingReader : public Reader {
 public:
  Result<size_t> Read(std::span<char>) override { return Errorf("connection lost"); }
};
class EndlessReader : public Reader {
 public:
  Result<size_t> Read(std::span<char> buffer) override {
    std::ranges::fill(buffer, 'x');
    return buffer.size();
  }
};
template <class Next>
std::unique_ptr<Reader> beginning(const std::string& content, std::unique_ptr<Next> next) {
  return Prepend(content.substr(0, content.size() / 2), std::move(next));
}

size_t threads() {
  return static_cast<size_t>(std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
}

using Serve = decltype(Place::serve);
using Put = decltype(Place::put);

TEST(Copy, FailuresAreToldAndLeaveNothingRunning) {
  const Serve good = nullptr;
  const Serve forged = [](const Context&, const BlobInfo&, std::string content) {
    content[content.size() - 1] ^= 1;
    return std::make_unique<StringReader>(content);
  };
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
    std::string content(static_cast<size_t>(info.Size), '\0');
    TRY(ReadFull(stream, content));
    return UploadedBlob{info.Digest, info.Size};
  };
  const Put renames = [](const Context&, Reader& stream, const BlobInfo&) -> Result<UploadedBlob> {
    return UploadedBlob{digest::FromBytes("other"), TRY(Drain(stream))};
  };
  const Put deaf = [](const Context&, Reader& stream, const BlobInfo& info) -> Result<UploadedBlob> {
    static_cast<void>(Drain(stream));
    return UploadedBlob{info.Digest, info.Size};
  };
  const Put full = [](const Context&, Reader& stream, const BlobInfo&) -> Result<UploadedBlob> {
    char byte;
    TRY(stream.Read({&byte, 1}));
    return Errorf("disk full");
  };
  const Put refuses = [](const Context&, Reader&, const BlobInfo&) -> Result<UploadedBlob> {
    return Errorf("disk full");
  };

  const TestLayer plain{Noise(3 << 20)}, gzip{gzipLayer(), manifest::kOciLayerGzipType};
  TestLayer unsized = plain;
  unsized.stated_size = 0;
  const std::string digest = digest::FromBytes(plain.content).String();
  const struct {
    const char* name;
    const TestLayer& layer;
    const Serve& serve;
    const Put& put;
    const Algorithm* compress;
    std::string error;
  } cases[] = {
      {"forged", plain, forged, nullptr, nullptr,
       "writing blob: happened during read: Digest did not match, expected " + digest},
      {"forged, compressed", plain, forged, nullptr, &compression::Gzip, "Digest did not match, expected"},
      {"forged, recompressed", gzip, forged, nullptr, &compression::Zstd,
       "writing blob: happened during read: "},
      {"forged, to a hasty destination", plain, forged, hasty, nullptr, "Digest did not match, expected"},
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
      {"refused while the source stalls and is compressed", plain, stalled, refuses, &compression::Gzip,
       "writing blob: disk full"},
      {"refused while the source stalls and is recompressed", gzip, stalled, refuses, &compression::Zstd,
       "writing blob: disk full"},
  };
  static_cast<void>(Pool::Shared());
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
    EXPECT_THAT(errorOf(Copy(from, to, options)), HasSubstr(c.error));
    EXPECT_EQ(threads(), before);
    EXPECT_FALSE(to->committed);
    EXPECT_TRUE(to->manifests.empty());
  }
}

TEST(Copy, EndsWithItsContext) {
  for (const bool compress : {false, true}) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage({{Noise(100)}, {Noise(101)}, {Noise(102)}}));
    if (compress) to->properties.DesiredLayerCompression = LayerCompression::kCompress;
    Cancelable cancel;
    from->serve = [&](const Context& ctx, const BlobInfo&, const std::string& content) {
      cancel.Cancel();
      return beginning(content, std::make_unique<StalledReader>(ctx));
    };
    const auto copied = Copy(from, to, {.MaxParallelDownloads = 1}, cancel.Get());
    ASSERT_FALSE(copied);
    EXPECT_TRUE(copied.error().Is(ErrCanceled)) << errorOf(copied);
    EXPECT_THAT(errorOf(copied), StartsWith("copying layer: "));  // those that had not started
    EXPECT_EQ(from->Calls("GetBlob"), 1u);
  }
}

TEST(Copy, TheFirstFailedLayerIsReported) {
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  const auto image = OciImage({{"a"}, {"b"}, {"c"}});
  from->Add(image);
  from->serve = [](const Context&, const BlobInfo&, std::string content) -> Result<std::unique_ptr<Reader>> {
    if (content == "a") return std::make_unique<StringReader>(content);
    return Errorf("no {}", content);
  };
  EXPECT_EQ(errorOf(Copy(from, to)), fmt::format("reading blob {}: no b", image.blobs[1].first.Digest));
}

TEST(Copy, ClosingIsPartOfTheCopy) {
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->Add(OciImage({{"a"}}));
  to->close_destination = Errorf("D");
  const auto copied = Copy(from, to);
  EXPECT_EQ(errorOf(copied), " (dest: D)");
  EXPECT_EQ(copied.error().As<NotClosedError>()->manifest, from->manifests[""].Manifest);
  from->close_source = Errorf("S");
  EXPECT_EQ(errorOf(Copy(from, to)), " (dest: D):  (src: S)");
  from->manifests.clear();
  EXPECT_EQ(errorOf(Copy(from, to)),
            " (dest: D):  (src: S): determining manifest MIME type for scripted:place: no manifest ");
}

}  // namespace
}  // namespace copy
