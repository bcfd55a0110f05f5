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

// ---- Encrypted layers ----

class Keys {
 public:
  Keys() {
    static const bool registered = (mirkal::RegisterKeyWrappers(), true);
    static_cast<void>(registered);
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

TEST(Copy, EncryptsAndDecryptsLayers) {
  const Keys keys;
  const std::vector<TestLayer> layers = {
      {plainLayer()}, {gzipLayer(), manifest::kOciLayerGzipType}, {"third"}};
  const auto encrypted = [](const std::string& manifest) {
    std::string which;
    for (const auto& layer : LayersOf(manifest)) which += isOciEncrypted(layer.MediaType) ? "e" : "-";
    return which;
  };
  const struct {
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
    EXPECT_EQ(copied ? encrypted(*copied) : errorOf(copied), c.result);
    if (!copied) continue;

    // Without keys, layers go on as they are.
    auto third = std::make_shared<Place>();
    EXPECT_EQ(errorOf(Copy(to, third)), "success");
    EXPECT_EQ(third->manifests[""].Manifest, *copied);

    back->properties.DesiredLayerCompression = LayerCompression::kDecompress;
    const auto plain = Copy(to, back, {.OciDecryptConfig = keys.decrypt});
    ASSERT_EQ(errorOf(plain), "success");
    const auto written = LayersOf(*plain);
    const Scratch scratch;
    for (size_t i = 0; i < 3; ++i) {
      // Decrypted layers keep their compression; all others were decompressed.
      const std::string stored = back->Blob(written[i].Digest);
      const char* unpack = written[i].MediaType == manifest::kOciLayerGzipType   ? "gzip -dc"
                           : written[i].MediaType == manifest::kOciLayerZstdType ? "zstd -dc"
                                                                                 : "cat";
      EXPECT_TRUE(scratch.Run(unpack, stored) == (i == 2 ? "third" : plainLayer())) << i << c.result;
      for (const auto& [key, value] : written[i].Annotations) {
        EXPECT_FALSE(key.starts_with("org.opencontainers.image.enc"));
      }
    }
  }

  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->Add(OciImage(layers));
  Options options{.OciEncryptConfig = keys.encrypt, .OciEncryptLayers = {{}}, .ForceCompressionFormat = true};
  options.DestinationCtx.CompressionFormat = &compression::ZstdChunked;
  EXPECT_THAT(errorOf(Copy(from, to, options)), StartsWith("explicitly requested to combine zstd:chunked"));
  EXPECT_THAT(
      errorOf(Copy(from, to,
                   {.PreserveDigests = true, .OciEncryptConfig = keys.encrypt, .OciEncryptLayers = {{}}})),
      HasSubstr("should be encrypted, but we can’t modify the manifest: Instructed to preserve digests"));
}

TEST(Copy, DamagedEncryptedLayersAreRefused) {
  const Keys keys;
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->Add(OciImage({{Noise(3 << 20)}}));
  const std::string encrypted =
      Copy(from, to, {.OciEncryptConfig = keys.encrypt, .OciEncryptLayers = {{}}}).value();
  // Somebody who can change the manifest, too: all digests are right, but the authentication code is not.
  const auto layer = LayersOf(encrypted)[0];
  std::string content = to->Blob(layer.Digest);
  content[50000] ^= 1;
  auto changed = std::make_shared<Place>();
  changed->Add(OciImage({{content, layer.MediaType, layer.Annotations}}));
  EXPECT_THAT(errorOf(Copy(changed, std::make_shared<Place>(), {.OciDecryptConfig = keys.decrypt})),
              HasSubstr("could not properly decrypt byte stream"));
}

// ---- Layers that are not read, or not in full ----

TEST(Copy, ReusesWhatTheDestinationHas) {
  const std::string oci = manifest::kOciLayerType;
  const digest::Digest other = digest::FromBytes("other");
  const struct {
    const char* name;
    TestLayer layer;
    ReusedBlob reused;  // an empty digest: the layer's own
    std::string type;
    std::map<std::string, std::string> annotations;
  } cases[] = {
      {"itself", {"x", oci + "+gzip"}, {.Size = 1}, oci + "+gzip", {}},
      {"in another compression",
       {"x", oci + "+gzip"},
       {.Digest = other,
        .Size = 7,
        .CompressionAlgorithm = &compression::Zstd,
        .CompressionAnnotations = {{"a", "b"}}},
       oci + "+zstd",
       {{"a", "b"}}},
      {"uncompressed",
       {"x", oci + "+gzip"},
       {.Digest = other, .Size = 7, .CompressionOperation = LayerCompression::kDecompress},
       oci,
       {}},
      // The cache takes ciphertext for something uncompressed, or compressed.
      {"encrypted, taken for uncompressed",
       {"x", oci + "+gzip+encrypted"},
       {.Size = 1, .CompressionOperation = LayerCompression::kDecompress},
       oci + "+gzip+encrypted",
       {}},
      {"encrypted, taken for compressed",
       {"x", oci + "+encrypted"},
       {.Size = 1,
        .CompressionOperation = LayerCompression::kCompress,
        .CompressionAlgorithm = &compression::Gzip},
       oci + "+encrypted",
       {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    // The second layer is substituted in any case, so that the list of layers is written anew.
    from->Add(OciImage({c.layer, {"second", oci}}));
    const digest::Digest first = digest::FromBytes("x");
    to->reuse = [&](const BlobInfo& info, const TryReusingBlobOptions& options) -> std::optional<ReusedBlob> {
      EXPECT_EQ(options.CanSubstitute, !isOciEncrypted(info.MediaType));
      if (info.Digest != first) {
        return ReusedBlob{.Digest = digest::FromBytes("second, compressed"),
                          .Size = 3,
                          .CompressionOperation = LayerCompression::kCompress,
                          .CompressionAlgorithm = &compression::Gzip};
      }
      ReusedBlob reused = c.reused;
      if (reused.Digest.Empty()) reused.Digest = info.Digest;
      return reused;
    };
    std::vector<std::string> events;
    const auto copied =
        Copy(from, to,
             {.Progress =
                  [&](const ProgressProperties& p) {
                    events.push_back(fmt::format("{} {}", static_cast<int>(p.Event), p.Artifact.Digest));
                  },
              .ProgressInterval = std::chrono::hours(1)});
    ASSERT_EQ(errorOf(copied), "success");
    const auto layers = LayersOf(*copied);
    EXPECT_EQ(layers[0].MediaType, c.type);
    EXPECT_EQ(layers[0].Digest, c.reused.Digest.Empty() ? first : other);
    EXPECT_EQ(layers[0].Annotations, c.annotations);
    EXPECT_EQ(layers[1].MediaType, oci + "+gzip");
    EXPECT_EQ(from->Calls("GetBlob"), 1u);  // the configuration
    EXPECT_EQ(std::ranges::count(events, "3 " + first.String()), 1);
    EXPECT_EQ(std::ranges::count(events, "0 " + first.String()), 0);
  }
}

TEST(Copy, PullsLayersInPart) {
  for (const bool fails : {false, true}) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage({{std::string(100, 'x')}}));
    to->put_partial = [&](BlobChunkAccessor& accessor, const BlobInfo& info) -> Result<UploadedBlob> {
      const auto streams = TRY(accessor.GetBlobAt({}, info, {{0, 30}, {60, 10}}));
      while (Reader* stream = TRY(streams->Next())) TRY(Drain(*stream));
      if (fails) return Errorf("not this time");
      return UploadedBlob{info.Digest, info.Size};
    };
    EXPECT_EQ(errorOf(Copy(from, to)), "success");
    EXPECT_EQ(to->Calls("PutBlob"), fails ? 1u : 0u);
  }
}

TEST(Copy, ForeignLayersStayWhereTheyAre) {
  for (const bool download : {false, true}) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage({{"x", manifest::kOciForeignLayerType, {}, {"https://example.com/x"}}}));
    to->properties.AcceptsForeignLayerURLs = true;
    const auto copied = Copy(from, to, {.DownloadForeignLayers = download});
    EXPECT_EQ(to->Calls("PutBlob"), download ? 1u : 0u);
    EXPECT_EQ(*copied, from->manifests[""].Manifest);
  }
}

TEST(Copy, TheSourceMayReplaceItsLayers) {
  auto from = std::make_shared<Place>();
  from->Add(OciImage({{gzipLayer(), manifest::kOciLayerGzipType}}));
  const digest::Digest plain = digest::FromBytes(plainLayer());
  from->blobs[plain.String()] = plainLayer();
  const BlobInfo replacement{.Digest = plain,
                             .Size = static_cast<int64_t>(plainLayer().size()),
                             .MediaType = manifest::kOciLayerType};
  from->layers_for_copy = {replacement};
  const auto copied = Copy(from, std::make_shared<Place>());
  ASSERT_EQ(errorOf(copied), "success");
  EXPECT_EQ(LayersOf(*copied)[0].Digest, plain);
  EXPECT_EQ(LayersOf(*copied)[0].MediaType, manifest::kOciLayerType);
  EXPECT_EQ(errorOf(Copy(from, std::make_shared<Place>(), {.PreserveDigests = true})),
            "Copying this image would require changing layer representation, which we cannot do: "
            "\"Instructed to preserve digests\"");
  from->layers_for_copy = {replacement, replacement};
  EXPECT_EQ(errorOf(Copy(from, std::make_shared<Place>())),
            "the source has 2 layers to copy for the 1 layers of the manifest");
}

// ---- Formats ----

// A schema 1 image names no uncompressed digests: they are computed on the way.
TEST(Copy, LegacyImagesGetTheirDiffIDs) {
  const Scratch scratch;
  // Several members, as parallel compressors write them, and a frame that decoders skip.
  const std::string members =
      scratch.Run("cat > f; head -c 1000 f | gzip -n; tail -c +1001 f | gzip -n", plainLayer());
  std::string frames = zstdLayer() + std::string("\x50\x2a\x4d\x18\x04\x00\x00\x00skip", 12);
  const std::string diff_id = digest::FromBytes(plainLayer()).String();
  const struct {
    std::string layer;
    const Algorithm* compress;
    bool hasty;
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
    const digest::Digest layer = digest::FromBytes(c.layer);
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->blobs[layer.String()] = c.layer;
    from->manifests[""] = {Schema1Manifest({layer, layer}), manifest::kSignedSchema1Type};
    to->properties.SupportedManifestMIMETypes = {manifest::kSchema2Type};
    if (c.compress) to->properties.DesiredLayerCompression = LayerCompression::kCompress;
    if (c.hasty) {
      to->put = [](const Context&, Reader& stream, const BlobInfo& info) -> Result<UploadedBlob> {
        char byte;
        TRY(stream.Read({&byte, 1}));
        return UploadedBlob{info.Digest, 77};
      };
    }
    Options options;
    options.DestinationCtx.CompressionFormat = c.compress;
    const auto copied = Copy(from, to, options);
    if (!c.error.empty()) {
      EXPECT_THAT(errorOf(copied), HasSubstr(c.error));
      continue;
    }
    ASSERT_EQ(errorOf(copied), "success");
    const auto config = manifest::FromBlob(*copied, manifest::kSchema2Type).value()->ConfigInfo();
    EXPECT_THAT(to->Blob(config.Digest), HasSubstr("\"diff_ids\":[\"" + diff_id + "\",\"" + diff_id + "\"]"));
  }
}

TEST(Copy, TriesOtherFormatsOnlyWhenOneWasRefused) {
  const auto refuse = [](std::vector<std::string> types, bool for_its_type) {
    return [=](std::string_view manifest) -> Status {
      if (std::ranges::find(types, manifest::GuessMIMEType(manifest)) == types.end()) return {};
      const Error error = Errorf("no");
      return for_its_type ? Errorf("registry: {}", Wrap(RejectManifestType(error))) : error;
    };
  };
  const std::string oci = manifest::kOciManifestType, docker = manifest::kSchema2Type,
                    legacy = manifest::kSignedSchema1Type;
  const struct {
    std::vector<std::string> refused;
    bool for_its_type;
    bool signed_source;
    std::string result;  // the type written, or the error
  } cases[] = {
      {{}, true, false, oci},
      {{oci}, true, false, docker},
      {{oci}, false, false, "writing manifest: no"},
      {{oci}, true, true, "writing manifest: registry: no"},
      {{oci, docker},
       true,
       false,
       "Uploading manifest failed, attempted the following formats: " + oci +
           "(writing manifest: registry: no), " + docker + "(writing manifest: registry: no), " + legacy +
           "(creating an updated image manifest: Cannot convert an image with 0 history entries to " +
           legacy + ")"},
  };
  for (const auto& c : cases) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage({{gzipLayer(), manifest::kOciLayerGzipType}}));
    if (c.signed_source) from->signatures[""] = {SimpleSigning{"s"}};
    to->properties.SupportedManifestMIMETypes = {oci, docker, legacy};
    to->put_manifest = refuse(c.refused, c.for_its_type);
    const auto copied = Copy(from, to);
    EXPECT_EQ(copied ? manifest::GuessMIMEType(*copied) : errorOf(copied), c.result);
    if (copied) {
      EXPECT_NE(to->Blob(manifest::FromBlob(*copied, c.result).value()->ConfigInfo().Digest), "missing");
    }
  }
}

// ---- Signatures, names and the policy ----

class TestSigner : public signature::Signer {
 public:
  explicit TestSigner(std::string name) : name_(std::move(name)) {}
  std::string ProgressMessage() const override { return "by " + name_; }
  Result<Signature> SignImageManifest(const Context&, std::string_view manifest,
                                      const reference::Named& identity) override {
    if (name_ == "nobody") return Errorf("no key");
    return SimpleSigning{fmt::format("{} {} {}", name_, identity.String(), digest::FromBytes(manifest))};
  }

 private:
  std::string name_;
};

TEST(Copy, SignsWhatItWrote) {
  TestSigner alice("alice"), bob("bob"), nobody("nobody");
  const auto name = [](const char* text) { return reference::ParseNormalizedNamed(text).value(); };
  const struct {
    std::vector<signature::Signer*> signers;
    std::optional<reference::Named> destination, identity;
    bool remove;
    std::string report, signatures;  // the latter is "error: …" where it fails
  } cases[] = {
      {{},
       {},
       {},
       false,
       "Getting image source signatures\nChecking if image destination supports signatures\n",
       "old"},
      {{}, {}, {}, true, "", ""},
      {{&alice}, name("h.io/x:1"), {}, true, "Creating signature: by alice\n", "alice h.io/x:1 D"},
      {{&alice, &bob},
       name("h.io/x:1"),
       name("h.io/y:2"),
       false,
       "Creating signature 1: by alice\nCreating signature 2: by bob\nStoring signatures\n",
       "old;alice h.io/y:2 D;bob h.io/y:2 D"},
      {{&alice, &nobody},
       name("h.io/x:1"),
       {},
       true,
       "Creating signature 2: by nobody\n",
       "error: creating signature 2: no key"},
      {{&nobody}, name("h.io/x:1"), {}, true, "", "error: creating signature: no key"},
      {{&alice},
       {},
       {},
       true,
       "",
       "error: Cannot determine canonical Docker reference for destination scripted:place"},
      {{&alice},
       {},
       name("h.io/x"),
       true,
       "",
       "error: Sign identity must be a fully specified reference h.io/x"},
  };
  for (const auto& c : cases) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage({{"x"}}));
    from->signatures[""] = {SimpleSigning{"old"}};
    to->name = c.destination;
    StringWriter report;
    const auto copied = Copy(from, to,
                             {.RemoveSignatures = c.remove,
                              .Signers = c.signers,
                              .SignIdentity = c.identity,
                              .ReportWriter = &report});
    std::string got;
    if (!copied) got = "error: " + errorOf(copied);
    for (const Signature& signature : to->signatures[""]) {
      got += (got.empty() ? "" : ";") + std::get<SimpleSigning>(signature).untrusted_signature;
    }
    if (copied) got = ReplaceAll(got, digest::FromBytes(*copied).String(), "D");
    EXPECT_EQ(got, c.signatures);
    EXPECT_THAT(report.text, HasSubstr(c.report));
    EXPECT_EQ(to->committed, copied.has_value());
  }
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->Add(OciImage({{"x"}}));
  from->signatures[""] = {SimpleSigning{"old"}};
  to->properties.NoSignatures = "never";
  EXPECT_EQ(errorOf(Copy(from, to)), "Can not copy signatures to scripted:place: never");
  EXPECT_EQ(to->Calls(""), 0u);
}

TEST(Copy, ThePolicyIsAskedFirst) {
  class Refuse : public signature::PolicyContext {
    Status IsRunningImageAllowed(const Context&, UnparsedImage&) override { return Errorf("never"); }
  } policy;
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->Add(OciImage({{"x"}}));
  Options options;
  const Scratch scratch;
  options.DestinationCtx.BlobInfoCacheDir = scratch.Path();
  EXPECT_EQ(errorOf(Image({}, policy, *At(to), *At(from), options)), "Source image rejected: never");
  EXPECT_EQ(from->Calls("") + to->Calls(""), 0u);
}

TEST(Copy, ADigestInTheDestinationsNameIsKept) {
  auto from = std::make_shared<Place>();
  const auto image = OciImage({{plainLayer()}});
  from->Add(image);
  const auto copy_to = [&](const digest::Digest& digest) {
    auto to = std::make_shared<Place>();
    to->name = reference::WithDigest(reference::ParseNormalizedNamed("h.io/x").value(), digest).value();
    to->properties.DesiredLayerCompression = LayerCompression::kCompress;
    return Copy(from, to);
  };
  EXPECT_EQ(copy_to(digest::FromBytes(image.manifest)).value(), image.manifest);
  EXPECT_EQ(errorOf(copy_to(digest::FromBytes("x"))),
            "Digest of source image's manifest would not match destination reference");
}

TEST(Copy, LegacyNamesFollowTheImage) {
  const digest::Digest layer = digest::FromBytes(gzipLayer());
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->blobs[layer.String()] = gzipLayer();
  from->manifests[""] = {Schema1Manifest({layer}, "old/name"), manifest::kSignedSchema1Type};
  to->name = reference::ParseNormalizedNamed("h.io/new/name:2").value();
  EXPECT_THAT(Copy(from, to).value(), AllOf(HasSubstr("\"new/name\""), Not(HasSubstr("old/name"))));
  EXPECT_THAT(
      errorOf(Copy(from, to, {.PreserveDigests = true})),
      StartsWith("Copying a schema1 image with an embedded Docker reference to scripted:h.io/new/name:2 "
                 "(Docker reference h.io/new/name:2) would change the manifest, which we cannot do"));
}

TEST(Copy, RefusesOptionsThatMakeNoSense) {
  auto from = std::make_shared<Place>();
  from->Add(OciImage({{"x"}}));
  const struct {
    Options options;
    std::string error;
  } cases[] = {
      {{.ImageListSelection = static_cast<ImageListSelection>(3)},
       "Invalid value for options.ImageListSelection: 3"},
      {{.ImageListSelection = static_cast<ImageListSelection>(-1)},
       "Invalid value for options.ImageListSelection: -1"},
      {{.ForceCompressionFormat = true},
       "cannot use ForceCompressionFormat with undefined default compression format"},
      {{.EnsureCompressionVariantsExist = {{&compression::Zstd, {}}}},
       "EnsureCompressionVariantsExist is not implemented when not creating a multi-architecture image"},
  };
  for (const auto& c : cases) EXPECT_EQ(errorOf(Copy(from, std::make_shared<Place>(), c.options)), c.error);
}

// How many blobs are on their way at once.
TEST(Copy, LimitsWhatRunsAtOnce) {
  std::vector<TestLayer> layers;
  for (int i = 0; i < 10; ++i) layers.push_back({fmt::format("layer {}", i)});
  const struct {
    bool source_alone, destination_alone, shared;
    unsigned limit;
    int most;
  } cases[] = {{false, false, false, 0, 6}, {false, false, false, 3, 3}, {true, false, false, 3, 1},
               {false, true, false, 0, 1},  {false, false, true, 0, 2},  {true, false, true, 0, 1}};
  for (const auto& c : cases) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage(layers));
    from->thread_safe_get = !c.source_alone;
    to->properties.HasThreadSafePutBlob = !c.destination_alone;
    Semaphore shared(2);
    std::mutex mutex;
    std::condition_variable changed;
    int running = 0, most = 0;
    to->put = [&](const Context&, Reader& stream, const BlobInfo& info) -> Result<UploadedBlob> {
      TRY(Drain(stream));
      std::unique_lock lock(mutex);
      most = std::max(most, ++running);
      changed.notify_all();
      // Those that may run beside this one come; more than those would be seen by the last of them.
      changed.wait_for(lock, std::chrono::milliseconds(50), [&] { return most >= c.most; });
      --running;
      return UploadedBlob{info.Digest, info.Size};
    };
    Options options{.MaxParallelDownloads = c.limit};
    if (c.shared) options.ConcurrentBlobCopiesSemaphore = &shared;
    EXPECT_EQ(errorOf(Copy(from, to, options)), "success");
    EXPECT_EQ(most, c.most);
    EXPECT_TRUE(shared.Acquire(Context().WithTimeout(std::chrono::seconds(5)), 2));  // all given back
  }
}

}  // namespace
}  // namespace copy
