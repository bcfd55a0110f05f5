/*
 * Tests the views from end to end against doubles in memory. Memory is both the reference and the
 * server's content: NewImage on it opens a MemorySource, which looks up manifests and blobs there
 * and counts what is opened, closed and fetched. MemoryDestination receives the layer that a
 * conversion to schema 1 uploads. Tests change the content of Memory between calls to play a
 * server that answers wrongly. They compare whole messages and documents, so the wording of errors
 * and the order of JSON members are part of what is checked.
 */
#include "image/view/view.h"

#include <gtest/gtest.h>

#include "base/json.h"
#include "base/text.h"
#include "image/manifest/config.h"
#include "image/manifest/manifest.h"
#include "image/manifest/oci_index.h"
#include "image/manifest/schema1.h"
#include "image/view/empty_layer.h"
#include "tests/support/message.h"

namespace view {
namespace {

using compression::Algorithm;
// Gives the layer edits an algorithm to point to. No test compresses anything with it, so the last
// two arguments can be null.
constexpr Algorithm kGzip("gzip", "gzip", "", nullptr, nullptr);

// A digest that is easy to recognise and belongs to no content. Letters such as 'x' are not
// hexadecimal; where a digest becomes part of a name that is parsed, the tests use 'e'.
digest::Digest sha(char c) { return digest::Digest("sha256:" + std::string(64, c)); }

// An image in memory: manifests and blobs by digest, and what a server may do wrong with them.
struct Memory : ImageReference {
  // When empty, DockerReference has no value.
  std::string name = "registry.example/repo/app:v1";
  ManifestBlob top;
  std::map<digest::Digest, ManifestBlob> instances;
  std::map<digest::Digest, std::string> blobs;
  std::vector<Signature> signatures;
  bool refuses_manifest = false;
  // Mutable because sources hold the image as const and still have to count.
  mutable int opened = 0, closed = 0, fetched = 0;

  // Nothing under test should ask for the transport, and a call that does ends the test program at
  // once.
  const ImageTransport& Transport() const override { abort(); }
  std::string StringWithinTransport() const override { return name; }
  std::optional<reference::Named> DockerReference() const override {
    if (name.empty()) return {};
    // Parsed anew on each call, so a test can change the name while a source is open.
    return *reference::ParseNormalizedNamed(name);
  }
  std::string PolicyConfigurationIdentity() const override { return ""; }
  std::vector<std::string> PolicyConfigurationNamespaces() const override { return {}; }
  std::vector<std::string> LocalPaths() const override { return {}; }
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context&, const SystemContext&) const override;
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context&,
                                                                const SystemContext&) const override {
    return Errorf("not here");
  }
  Status DeleteImage(const Context&, const SystemContext&) const override { return {}; }

  // Files the blob under its true digest, so it passes the check on download. A test that wants a
  // wrong answer overwrites the entry afterwards and leaves the key alone.
  digest::Digest AddBlob(const std::string& blob) {
    const auto digest = digest::FromBytes(blob);
    blobs[digest] = blob;
    return digest;
  }
};

struct MemorySource : ImageSource {
  // Shared, so the content lives as long as a source that reads it.
  std::shared_ptr<const Memory> image;
  explicit MemorySource(std::shared_ptr<const Memory> i) : image(std::move(i)) { ++image->opened; }
  ImageReferencePtr Reference() const override { return image; }
  Status Close() override {
    ++image->closed;
    return {};
  }
  Result<ManifestBlob> GetManifest(const Context&, const InstanceDigest& instance) override {
    // Counted before the answer is chosen, so failed attempts show up as well.
    ++image->fetched;
    if (image->refuses_manifest) return Errorf("refused");
    if (!instance) return image->top;
    const auto found = image->instances.find(*instance);
    // An unknown digest gets the top-level manifest and no error. This plays a server that ignores
    // what it was asked for, which the caller can notice by hashing the answer.
    return found == image->instances.end() ? image->top : found->second;
  }
  Result<BlobStream> GetBlob(const Context&, const BlobInfo& info, BlobInfoCache&) override {
    ++image->fetched;
    const auto found = image->blobs.find(info.Digest);
    if (found == image->blobs.end()) return Errorf("no blob {}", info.Digest);
    return BlobStream{std::make_unique<StringReader>(found->second), -1};
  }
  Result<std::vector<Signature>> GetSignaturesWithFormat(const Context&, const InstanceDigest&) override {
    ++image->fetched;
    return image->signatures;
  }
};

Result<std::unique_ptr<ImageSource>> Memory::NewImageSource(const Context&, const SystemContext&) const {
  // Needs a Memory that a shared_ptr owns, so tests create theirs with make_shared. Defined down
  // here because MemorySource must be complete first.
  return std::make_unique<MemorySource>(std::static_pointer_cast<const Memory>(shared_from_this()));
}

struct MemoryDestination : ImageDestination {
  std::shared_ptr<Memory> reference = std::make_shared<Memory>();
  std::vector<std::string> uploads;
  std::optional<digest::Digest> claims;  // the digest that it reports, whatever it got
  MemoryDestination() : ImageDestination({}) {}
  ImageReferencePtr Reference() const override { return reference; }
  Result<UploadedBlob> PutBlobWithOptions(const Context&, Reader& stream, const BlobInfo&,
                                          const PutBlobOptions&) override {
    // One MiB is ample, since the blob that these tests upload is the small empty layer.
    uploads.push_back(TRY(ReadAtMost(stream, 1 << 20)));
    // Without a claim it reports the digest of the bytes received, as an honest destination does.
    return UploadedBlob{claims.value_or(digest::FromBytes(uploads.back())), 0};
  }
  Result<std::optional<ReusedBlob>> TryReusingBlobWithOptions(const Context&, const BlobInfo&,
                                                              const TryReusingBlobOptions&) override {
    // Offers no reuse, so a layer has to come through PutBlobWithOptions and is seen in uploads.
    return std::optional<ReusedBlob>();
  }
  Status PutManifest(const Context&, std::string_view, const InstanceDigest&) override { return {}; }
  Status Commit(const Context&, UnparsedImage&) override { return {}; }
};

// The history has four steps, of which the second and the fourth have no layer, so it fits a
// manifest with two layers and its two diff IDs. Hostname, docker_version and the null Env are
// there to be dropped by OCI and kept by schema 1, and <sh> shows how angle brackets are escaped.
// Tests that do not depend on the history use it with other numbers of layers.
constexpr char kConfig[] =
    R"({"architecture":"arm64","os":"linux","created":"2020-01-02T03:04:05.6Z","docker_version":"20.1",)"
    R"("config":{"Hostname":"h","Cmd":["<sh>"],"Env":null,"Labels":{"a":"b"}},)"
    R"("rootfs":{"type":"layers","diff_ids":["sha256:1","sha256:2"]},"history":[)"
    R"({"created":"2020-01-01T00:00:00Z","created_by":"ADD a"},)"
    R"({"created":"2020-01-01T00:00:00Z","created_by":"ENV x","empty_layer":true},)"
    R"({"created":"2020-01-02T00:00:00Z","author":"me","comment":"c"},)"
    R"({"created":"2020-01-02T03:04:05.6Z","created_by":"CMD","empty_layer":true}]})";

// Writes OCI manifests too: both formats share this shape and differ in the media types, which are
// parameters. The text is put together by hand so that the input does not depend on the serializer
// under test. The configuration goes into the memory, where the source finds it.
std::string schema2(Memory& memory, const std::string& config, const std::vector<std::string>& layer_types,
                    const char* type = manifest::kSchema2Type,
                    const char* config_type = manifest::kSchema2ConfigType) {
  const auto digest = memory.AddBlob(config);
  std::string text = fmt::format(
      R"({{"schemaVersion":2,"mediaType":"{}","config":{{"mediaType":"{}","size":{},"digest":"{}"}},"layers":[)",
      type, config_type, config.size(), digest);
  // Layers are called a, b, c in order, and the letter gives digest and size: the first has
  // sha('a') and size 97, the character code of 'a', the second sha('b') and 98.
  char name = 'a';
  for (const std::string& layer : layer_types) {
    text += fmt::format(R"({}{{"mediaType":"{}","size":{},"digest":"{}"}})", name == 'a' ? "" : ",", layer,
                        int{name}, sha(name));
    ++name;
  }
  return text + "]}";
}

std::unique_ptr<Image> open(const std::shared_ptr<Memory>& memory) {
  auto image = memory->NewImage({}, {});
  EXPECT_TRUE(image) << MessageOf(image);
  return std::move(*image);
}

// The expected digest comes from the instance or, without one, from the reference's name, and both
// ways are tried here.
TEST(View, RefusesWhatTheCallerDidNotAskFor) {
  auto memory = std::make_shared<Memory>();
  memory->top = {schema2(*memory, kConfig, {}), manifest::kSchema2Type};
  const auto real = digest::FromBytes(memory->top.Manifest);
  MemorySource source(memory);

  // The name has just a tag and no instance is given, so there is nothing to compare.
  EXPECT_TRUE(UnparsedInstance(source).Manifest({}));
  EXPECT_TRUE(UnparsedInstance(source, real).Manifest({}));
  UnparsedInstance wrong(source, sha('f'));
  EXPECT_EQ(MessageOf(wrong.Manifest({})),
            "Manifest does not match provided manifest digest " + sha('f').String());
  // Now the name itself has a digest that does not fit, and it is enforced though the caller
  // passes no instance.
  memory->name = "registry.example/repo/app@" + sha('e').String();
  EXPECT_FALSE(UnparsedInstance(source).Manifest({}));
  // With both a tag and a digest in the name, the digest is what counts.
  memory->name = "registry.example/repo/app:v1@" + real.String();
  UnparsedInstance right(source);
  const int before = memory->fetched;
  EXPECT_TRUE(right.Manifest({}) && right.Manifest({}) && right.UntrustedSignatures({}) &&
              right.UntrustedSignatures({}));
  // Four calls, two fetches: one for the manifest and one for the signatures, each repeated from
  // what was kept.
  EXPECT_EQ(memory->fetched, before + 2);
  EXPECT_FALSE(wrong.Manifest({}));  // fetched again, not remembered
  EXPECT_EQ(memory->fetched, before + 3);
}

// Covers the size limit, the digest check, the retry after a failure and the keeping of a good
// blob, in this order on one image.
TEST(View, ConfigurationsAreCheckedAndBounded) {
  auto memory = std::make_shared<Memory>();
  // The JSON has 14 bytes and is padded with spaces to 4194304 bytes, exactly 4 MiB, which is the
  // largest size that passes. Trailing spaces leave it valid JSON.
  std::string config = "{\"os\":\"linux\"}" + std::string((4 << 20) - 14, ' ');
  memory->top = {schema2(*memory, config, {}), manifest::kSchema2Type};
  auto image = open(memory);
  const auto digest = image->ConfigInfo().Digest;

  // Works after opening because the configuration is not fetched until it is asked for. One byte
  // over the limit must be reported as too large, not as a wrong digest.
  memory->blobs[digest] = config + " ";
  EXPECT_EQ(MessageOf(image->ConfigBlob({})), "exceeded maximum allowed size of 4194304 bytes");
  // Small enough now, so the digest check is what refuses it.
  memory->blobs[digest] = "{}";
  EXPECT_EQ(MessageOf(image->ConfigBlob({})), "Download config.json digest " +
                                                  digest::FromBytes("{}").String() +
                                                  " does not match expected " + digest.String());
  // The two failures left nothing behind, and the next call fetches the right blob.
  memory->blobs[digest] = config;
  EXPECT_EQ(image->OCIConfig({})->OS, "linux");
  memory->blobs.clear();
  EXPECT_EQ(*image->ConfigBlob({}), config);  // kept
}

TEST(View, ListsAreResolvedOnceAndKeepTheirManifest) {
  auto memory = std::make_shared<Memory>();
  const std::string instance = schema2(*memory, kConfig, {manifest::kSchema2LayerGzipType});
  // An index with a single entry that names no platform, so the same entry has to be chosen
  // wherever the test runs.
  auto listOf = [&](const digest::Digest& digest) {
    return manifest::OCI1IndexFromComponents({{.Digest = digest}}, {}).Serialize();
  };
  memory->instances[digest::FromBytes(instance)] = {instance, manifest::kSchema2Type};
  memory->top = {listOf(digest::FromBytes(instance)), manifest::kOciIndexType};
  {
    const auto image = open(memory);
    // The manifest is that of the list, while the layer and the architecture below come from the
    // instance.
    EXPECT_EQ(image->Manifest({})->Manifest, memory->top.Manifest);
    EXPECT_EQ(image->LayerInfos().size(), 1u);
    EXPECT_EQ(image->Inspect({})->Architecture, "arm64");
    EXPECT_TRUE(image->Close());
    // The image took over the source that NewImage opened, so closing the image closes it, once.
    EXPECT_TRUE(memory->opened == 1 && memory->closed == 1);
  }

  // The server answers with another manifest than the list names.
  memory->instances[digest::FromBytes(instance)].Manifest += " ";
  EXPECT_EQ(MessageOf(memory->NewImage({}, {})),
            "Image manifest does not match selected manifest digest " + digest::FromBytes(instance).String());
  // No image exists that could close the second source, so NewImage must have done it on its way
  // out.
  EXPECT_TRUE(memory->opened == 2 && memory->closed == 2);

  // Lists inside lists, further than anybody needs.
  std::string list = instance;
  std::string type = manifest::kSchema2Type;
  // Each round wraps the previous manifest in one more list and opens the result. The first round
  // also files the instance again with its proper text, undoing the change above. Rounds 1 to 16
  // open; round 17 meets a list after 16 were resolved and is refused.
  for (int depth = 1; depth <= 17; ++depth) {
    memory->instances[digest::FromBytes(list)] = {list, type};
    list = listOf(digest::FromBytes(list));
    type = manifest::kOciIndexType;
    memory->top = {list, type};
    EXPECT_EQ(MessageOf(memory->NewImage({}, {})),
              depth <= 16 ? "" : "more than 16 manifest lists inside each other");
  }
}

// {from} converted to {to}: the manifest and configuration that result, or the message.
TEST(View, Conversions) {
  using namespace manifest;  // NOLINT: the types of a whole table
  const std::string zstd_encrypted = std::string(kOciLayerZstdType) + "+encrypted";
  // Each suffix has 10 characters, so this type is about 3 MB long. Code that recursed once per
  // suffix could run out of stack here; the table expects a plain message about an unknown type.
  std::string often_encrypted = kOciLayerType;  // as long as a manifest can make it
  for (int i = 0; i < 300'000; ++i) often_encrypted += "+encrypted";
  // Stands for a layer that the copy has compressed to gzip: a new digest and size together with
  // the operation that led to them.
  const BlobInfo recompress{.Digest = sha('x'),
                            .Size = 9,
                            .CompressionOperation = LayerCompression::kCompress,
                            .CompressionAlgorithm = &kGzip};
  // Decrypts and recompresses, which is what an encrypted zstd layer needs to fit into schema 2.
  BlobInfo decrypt = recompress;
  decrypt.CryptoOperation = LayerCrypto::kDecrypt;
  // Leaves the compression alone. A decrypted gzip layer then fits schema 2, while a decrypted
  // zstd layer is still refused, now for its compression.
  BlobInfo only_decrypt{.Digest = sha('x'), .Size = 9, .CryptoOperation = LayerCrypto::kDecrypt};
  // The rows show that each layer type maps to its counterpart, that a type without one fails by
  // name, and that asking schema 2 for schema 2 is no conversion. From OCI they add that a Docker
  // configuration is refused, that schema 2 layer types are accepted as they are, and that an edit
  // can make an otherwise impossible layer fit. The last row gives two edits for one layer, which
  // must fail on the count.
  const struct {
    const char *from, *config_type;
    std::vector<std::string> layers;
    const char* to;
    std::vector<BlobInfo> edits;  // none: left out
    std::string result;           // the layer types, or the message
  } cases[] = {
      {kSchema2Type,
       kSchema2ConfigType,
       {kSchema2LayerGzipType, kSchema2ForeignLayerType},
       kOciManifestType,
       {},
       std::string(kOciLayerGzipType) + " " + kOciForeignLayerType},
      {kSchema2Type,
       kSchema2ConfigType,
       {kSchema2ConfigType},
       kOciManifestType,
       {},
       "Unknown media type during manifest conversion: \"" + std::string(kSchema2ConfigType) + "\""},
      {kSchema2Type,
       kSchema2ConfigType,
       {},
       kSchema2Type,
       {},
       "Unsupported conversion type: " + std::string(kSchema2Type)},
      {kOciManifestType,
       kOciConfigType,
       {},
       kOciIndexType,
       {},
       "Unsupported conversion type: " + std::string(kOciIndexType)},
      {kOciManifestType,
       kOciConfigType,
       {kOciLayerType, kOciForeignLayerGzipType, kSchema2LayerGzipType},
       kSchema2Type,
       {},
       std::string(kSchema2LayerType) + " " + kSchema2ForeignLayerGzipType + " " + kSchema2LayerGzipType},
      {kOciManifestType,
       kSchema2ConfigType,
       {},
       kSchema2Type,
       {},
       "invalid mixed OCI image with Docker v2s2 config (\"" + std::string(kSchema2ConfigType) + "\")"},
      {kOciManifestType,
       kOciConfigType,
       {kOciLayerZstdType},
       kSchema2Type,
       {},
       "Error during manifest conversion: \"" + std::string(kOciLayerZstdType) +
           "\": zstd compression is not supported for docker images"},
      {kOciManifestType,
       kOciConfigType,
       {kOciLayerZstdType},
       kSchema2Type,
       {recompress},
       kSchema2LayerGzipType},
      {kOciManifestType,
       kOciConfigType,
       {often_encrypted},
       kSchema2Type,
       {},
       "Unknown media type during manifest conversion: \"" + often_encrypted + "\""},
      {kOciManifestType,
       kOciConfigType,
       {zstd_encrypted},
       kSchema2Type,
       {},
       "during manifest conversion: encrypted layers (\"" + zstd_encrypted +
           "\") are not supported in docker images"},
      {kOciManifestType, kOciConfigType, {zstd_encrypted}, kSchema2Type, {decrypt}, kSchema2LayerGzipType},
      {kOciManifestType,
       kOciConfigType,
       {zstd_encrypted},
       kSchema2Type,
       {only_decrypt},
       "Error during manifest conversion: \"" + std::string(kOciLayerZstdType) +
           "\": zstd compression is not supported for docker images"},
      {kOciManifestType,
       kOciConfigType,
       {std::string(kOciLayerGzipType) + "+encrypted"},
       kSchema2Type,
       {only_decrypt},
       kSchema2LayerGzipType},
      {kOciManifestType,
       kOciConfigType,
       {kOciLayerType},
       kSchema2Type,
       {recompress, recompress},
       "preparing to decrypt before conversion: 1 layers vs. 2 layer edits"},
  };
  for (const auto& c : cases) {
    auto memory = std::make_shared<Memory>();
    memory->top = {schema2(*memory, kConfig, c.layers, c.from, c.config_type), c.from};
    const auto image = open(memory);
    ManifestUpdateOptions options{.ManifestMIMEType = c.to};
    // Left unset when the row has no edits: a list that is set but empty would mean zero edits for
    // the layers there are.
    if (!c.edits.empty()) options.LayerInfos = c.edits;
    const auto converted = image->UpdatedImage({}, options);
    // In these rows the result column holds the message.
    if (!converted) {
      EXPECT_EQ(MessageOf(converted), c.result);
      continue;
    }
    std::vector<std::string> types;
    for (const BlobInfo& layer : (*converted)->LayerInfos()) {
      types.push_back(layer.MediaType);
      // The size is read after push_back, so the first layer gives 'a' + 1 - 1, its own letter.
      // With edits each layer has the edited digest instead.
      EXPECT_EQ(layer.Digest, c.edits.empty() ? sha(static_cast<char>('a' + types.size() - 1)) : sha('x'));
    }
    EXPECT_EQ(Join(types, " "), c.result);
    const auto written = (*converted)->Manifest({});
    EXPECT_EQ(written->MIMEType, c.to);
    // The written text must also parse as the target format, not just carry its type.
    EXPECT_TRUE(FromBlob(written->Manifest, c.to));
    // The conversion worked on a copy, and the image that it started from still has its manifest.
    EXPECT_EQ(image->Manifest({})->Manifest, memory->top.Manifest);
  }
}

// Docker manifests call every layer compressed.
TEST(View, UncompressedLayersAreCalledSoInOciForm) {
  using namespace manifest;  // NOLINT
  auto memory = std::make_shared<Memory>();
  // A layer is uncompressed when its digest equals its diff ID. The layers are a, b and c and the
  // diff IDs a, x and c, so the first and third are plain and the second is compressed.
  const std::string config = fmt::format(R"({{"rootfs":{{"type":"layers","diff_ids":["{}","{}","{}"]}}}})",
                                         sha('a'), sha('x'), sha('c'));
  // The first layer is declared as gzip although its digest says otherwise; the result must follow
  // the digest.
  memory->top = {schema2(*memory, config, {kSchema2LayerGzipType, kSchema2LayerGzipType, kSchema2LayerType}),
                 kSchema2Type};
  // The edits meet the same diff IDs a, x and c. The reused layer names gzip but still has digest
  // a, so it is plain; the unpacked one is now x and plain too; the compressed one is z, which
  // differs from c, and becomes gzip.
  const BlobInfo reused{.Digest = sha('a'), .CompressionAlgorithm = &kGzip}, unpacked{.Digest = sha('x')},
      compressed{.Digest = sha('z'),
                 .CompressionOperation = LayerCompression::kCompress,
                 .CompressionAlgorithm = &kGzip};
  const std::string plain = kOciLayerType, gzip = kOciLayerGzipType;
  const struct {
    std::optional<std::vector<BlobInfo>> edits;
    std::vector<std::string> types;
  } cases[] = {{{}, {plain, gzip, plain}}, {{{reused, unpacked, compressed}}, {plain, plain, gzip}}};
  for (const auto& c : cases) {
    const auto converted =
        open(memory)->UpdatedImage({}, {.LayerInfos = c.edits, .ManifestMIMEType = kOciManifestType});
    ASSERT_TRUE(converted) << MessageOf(converted);
    std::vector<std::string> types;
    for (const BlobInfo& layer : (*converted)->LayerInfos()) types.push_back(layer.MediaType);
    EXPECT_EQ(types, c.types);
  }
}

TEST(View, OciConfigurationsHoldOnlyWhatOciKnows) {
  auto memory = std::make_shared<Memory>();
  memory->top = {schema2(*memory, kConfig, {}), manifest::kSchema2Type};
  const auto oci = *open(memory)->UpdatedImage({}, {.ManifestMIMEType = manifest::kOciManifestType});
  // Compared with kConfig, docker_version, Hostname and the null Env are gone, created has moved
  // to the front, and <sh> is escaped. The history keeps all four steps, including those without a
  // layer.
  const std::string expected =
      R"({"created":"2020-01-02T03:04:05.6Z","architecture":"arm64","os":"linux",)"
      R"("config":{"Cmd":["\u003csh\u003e"],"Labels":{"a":"b"}},)"
      R"("rootfs":{"type":"layers","diff_ids":["sha256:1","sha256:2"]},"history":[)"
      R"({"created":"2020-01-01T00:00:00Z","created_by":"ADD a"},)"
      R"({"created":"2020-01-01T00:00:00Z","created_by":"ENV x","empty_layer":true},)"
      R"({"created":"2020-01-02T00:00:00Z","author":"me","comment":"c"},)"
      R"({"created":"2020-01-02T03:04:05.6Z","created_by":"CMD","empty_layer":true}]})";
  EXPECT_EQ(*oci->ConfigBlob({}), expected);
  // A converted image can be converted on, though no source has its configuration.
  const auto docker = *oci->UpdatedImage({}, {.ManifestMIMEType = manifest::kSchema2Type});
  // Going back leaves the bytes alone, so what the first conversion dropped does not return.
  EXPECT_EQ(*docker->ConfigBlob({}), expected);
  // Digest and size are those of the rewritten configuration, not of kConfig. A manifest without
  // layers says [] for them.
  EXPECT_EQ(
      oci->Manifest({})->Manifest,
      fmt::format(
          R"({{"schemaVersion":2,"mediaType":"{}","config":{{"mediaType":"{}","digest":"{}","size":{}}},)"
          R"("layers":[]}})",
          manifest::kOciManifestType, manifest::kOciConfigType, digest::FromBytes(expected),
          expected.size()));
  // Signatures made for the original cannot hold for a manifest with other bytes, so asking for
  // them is an error and not an empty list.
  EXPECT_EQ(MessageOf(oci->UntrustedSignatures({})),
            "Internal error: Image.Signatures() is not supported for images modified in memory");
}

// Follows one image through both directions, because the layers without content have to appear on
// the way to schema 1 and disappear again on the way back.
TEST(View, ToSchema1AndBack) {
  auto memory = std::make_shared<Memory>();
  memory->top = {
      schema2(*memory, kConfig, {manifest::kSchema2LayerGzipType, manifest::kSchema2LayerGzipType}),
      manifest::kSchema2Type};
  const auto image = open(memory);
  MemoryDestination destination;
  // One edit for each of the two real layers. The empty steps get theirs from the converter.
  ManifestUpdateOptions options{.LayerInfos = {{{.Digest = sha('1')}, {.Digest = sha('2')}}},
                                .ManifestMIMEType = manifest::kSignedSchema1Type,
                                .InformationOnly = {.Destination = &destination}};
  const auto legacy = image->UpdatedImage({}, options);
  ASSERT_TRUE(legacy) << MessageOf(legacy);
  // Two steps are empty, but they share one blob, which is uploaded once.
  EXPECT_EQ(destination.uploads, std::vector<std::string>{std::string(EmptyLayerGzip)});
  const digest::Digest empty(kEmptyLayerGzipDigest);
  std::vector<digest::Digest> blobs;
  for (const BlobInfo& layer : (*legacy)->LayerInfos()) blobs.push_back(layer.Digest);
  // Oldest first, in step with the history: layer, empty, layer, empty.
  EXPECT_EQ(blobs, (std::vector{sha('1'), empty, sha('2'), empty}));

  const auto written = (*legacy)->Manifest({});
  // Parses the written text, so the checks below see what a reader of the manifest would see.
  const auto schema1 = manifest::Schema1FromManifest(written->Manifest);
  ASSERT_TRUE(schema1) << MessageOf(schema1);
  // Schema 1 records path and tag but not the host: registry.example/repo/app:v1 becomes
  // repo/app:v1.
  EXPECT_EQ(schema1->Name + ":" + schema1->Tag + " " + schema1->Architecture, "repo/app:v1 arm64");
  // Computed with sha256sum over "HEX PARENT" and "HEX PARENT CONFIGURATION".
  EXPECT_EQ(schema1->ExtractedV1Compatibility[3].ID,
            "c062d9a693abb41c29d9fafa4d9c3f5952df91e5b6baa8a340aece4189fe44e3");
  // Schema 1 lists the newest step first, the reverse of LayerInfos: index 3 is the oldest step
  // and 0 the newest. Each ID depends on its parent, so a change in the oldest one alters all that
  // follow.
  EXPECT_EQ(schema1->ExtractedV1Compatibility[1].ID,
            "def2f52e0075446f91a725da7588e43099c3f1fe927b43f7d8a8b066db7e41b7");
  // The newest step's ID covers the configuration as well, since its record contains it.
  EXPECT_EQ(schema1->ExtractedV1Compatibility[0].ID,
            "f6c67544a3139652272f3341094cc32b5c1eb619cdbed55ba4cacb5a416d86d9");
  // The second oldest step, ENV x. It names the step at index 3 as its parent and is marked
  // throwaway because it has no layer of its own.
  EXPECT_EQ(
      schema1->History[2].V1Compatibility,
      R"({"id":")" + schema1->ExtractedV1Compatibility[2].ID + R"(","parent":")" +
          schema1->ExtractedV1Compatibility[3].ID +
          R"(","created":"2020-01-01T00:00:00Z","container_config":{"Cmd":["ENV x"]},"throwaway":true})");
  // The newest record carries the image's configuration, with the members sorted by name. Unlike
  // the OCI form it keeps Hostname, docker_version and the null Env; rootfs and history are left
  // out, and id, parent and throwaway are added.
  EXPECT_EQ(
      schema1->History[0].V1Compatibility,
      R"({"architecture":"arm64","config":{"Hostname":"h","Cmd":["\u003csh\u003e"],"Env":null,"Labels":{"a":"b"}},)"
      R"("created":"2020-01-02T03:04:05.6Z","docker_version":"20.1","id":")" +
          schema1->ExtractedV1Compatibility[0].ID + R"(","os":"linux","parent":")" +
          schema1->ExtractedV1Compatibility[1].ID + R"(","throwaway":true})");

  // Back again: the empty steps are no layers, and the edits follow.
  const ManifestUpdateOptions back{
      .LayerInfos = {{{.Digest = sha('3')}, {.Digest = empty}, {.Digest = sha('4')}, {.Digest = empty}}},
      .ManifestMIMEType = manifest::kSchema2Type,
      .InformationOnly = {.LayerInfos = {{.Size = 1}, {.Size = 2}, {.Size = 3}, {.Size = 4}},
                          .LayerDiffIDs = {sha('5'), sha('6'), sha('7'), sha('8')}}};
  // Schema 1 has no diff IDs, and the schema 2 configuration must list them.
  EXPECT_TRUE((*legacy)->UpdatedImageNeedsLayerDiffIDs(back));
  const auto modern = (*legacy)->UpdatedImage({}, back);
  ASSERT_TRUE(modern) << MessageOf(modern);
  // Of the four entries two are throwaway, so the edits with digests 3 and 4 remain and those of
  // the empty steps are dropped.
  ASSERT_EQ((*modern)->LayerInfos().size(), 2u);
  EXPECT_EQ((*modern)->LayerInfos()[1].Digest, sha('4'));
  // The diff IDs are thinned out in the same way: 5 and 7 belong to real layers, 6 and 8 to empty
  // ones.
  EXPECT_EQ((*modern)->OCIConfig({})->RootFS.DiffIDs, (std::vector{sha('5'), sha('7')}));
  // The history still has all four steps, since empty ones are left out of the layers alone.
  EXPECT_EQ((*modern)->OCIConfig({})->History.size(), 4u);
}

// A configuration can have members of its own with the names that the legacy record has for other things. All
// others are passed on.
TEST(View, ToSchema1WithAllLayers) {
  // The capitalised spellings matter because a JSON reader that ignores case would take them for
  // the record's own members.
  for (const char* own :
       {R"("throwaway":true)", R"("Throwaway":true)", R"("parent":"x")", R"("PARENT":"x")"}) {
    auto memory = std::make_shared<Memory>();
    // One history step without empty_layer and one layer, so the resulting record must describe a
    // real layer.
    memory->top = {schema2(*memory, fmt::format(R"({{{},"RootFS":{{}},"history":[{{}}]}})", own),
                           {manifest::kSchema2LayerGzipType}),
                   manifest::kSchema2Type};
    MemoryDestination destination;
    const auto legacy = open(memory)->UpdatedImage({}, {.ManifestMIMEType = manifest::kSignedSchema1Type,
                                                        .InformationOnly = {.Destination = &destination}});
    ASSERT_TRUE(legacy) << own << MessageOf(legacy);
    const auto schema1 = manifest::Schema1FromManifest((*legacy)->Manifest({})->Manifest);
    ASSERT_TRUE(schema1) << own << MessageOf(schema1);
    // If the configuration's own throwaway got through, the layer would be taken for empty and
    // lost.
    EXPECT_FALSE(schema1->LayerInfos()[0].EmptyLayer) << own;
    // RootFS in this spelling is an ordinary member and is passed on. Capitals sort before small
    // letters, so it comes first; a PARENT left over would stand even before it.
    EXPECT_TRUE(schema1->History[0].V1Compatibility.starts_with(R"({"RootFS":{},)")) << own;
  }
}

TEST(View, ToSchema1Refused) {
  auto history = [](const char* entries) { return fmt::format(R"({{"history":[{}]}})", entries); };
  MemoryDestination honest, lying;
  // Makes this destination report a digest that is not that of the empty layer, whatever it
  // receives.
  lying.claims = sha('0');
  // The steps that have a layer must match the manifest's layers in number: two steps for one
  // layer are too many, one step for two layers too few. An empty step is needed to reach the
  // upload and its wrong digest. The last row differs from the one before by its destination and
  // succeeds, which shows that the null pointer caused that failure.
  const struct {
    std::string config;
    size_t layers;
    MemoryDestination* destination;
    std::string message;
  } cases[] = {
      {history(""), 0, &honest,
       "Cannot convert an image with 0 history entries to " + std::string(manifest::kSignedSchema1Type)},
      {history("{},{}"), 1, &honest, "Invalid image configuration, needs more than the 1 distributed layers"},
      {history("{}"), 2, &honest,
       "Invalid image configuration, its history has only 1 of the 2 distributed layers"},
      {history(R"({"empty_layer":true})"), 0, &lying,
       "Internal error: Uploaded empty layer has digest \"" + sha('0').String() + "\" instead of " +
           kEmptyLayerGzipDigest},
      {history("{}"), 1, nullptr, "Internal error: conversion to schema 1 without a destination"},
      {history("{}"), 1, &honest, ""},
  };
  for (const auto& c : cases) {
    auto memory = std::make_shared<Memory>();
    memory->top = {
        schema2(*memory, c.config, std::vector<std::string>(c.layers, manifest::kSchema2LayerGzipType)),
        manifest::kSchema2Type};
    // The unsigned type is a valid target too, though the message for an empty history names the
    // signed one.
    const ManifestUpdateOptions options{.ManifestMIMEType = manifest::kSchema1Type,
                                        .InformationOnly = {.Destination = c.destination}};
    // The message of a success is empty, so one comparison serves all rows.
    EXPECT_EQ(MessageOf(open(memory)->UpdatedImage({}, options)), c.message);
  }
}

TEST(View, Schema1KeepsItsFormatAndChangesItsName) {
  auto memory = std::make_shared<Memory>();
  const auto manifest =
      manifest::Schema1FromComponents(*reference::ParseNormalizedNamed("a/b:c"), {{sha('a')}},
                                      {{R"({"id":")" + std::string(64, 'a') + "\"}"}}, "amd64");
  // The type says nothing about the format, and the manifest is still read as schema 1, the format
  // tried when no other matches.
  memory->top = {*manifest->Serialize(), "text/plain"};
  const auto image = open(memory);
  const auto other = *reference::ParseNormalizedNamed("d/e");
  EXPECT_TRUE(image->EmbeddedDockerReferenceConflicts(other));
  // Another host is no conflict, because the manifest has no host to compare with.
  EXPECT_FALSE(
      image->EmbeddedDockerReferenceConflicts(*reference::ParseNormalizedNamed("elsewhere.example/a/b:c")));
  // The target is schema 1 as well, so this changes the name without a conversion.
  const auto renamed = *image->UpdatedImage(
      {}, {.EmbeddedDockerReference = other, .ManifestMIMEType = manifest::kSchema1Type});
  EXPECT_FALSE(renamed->EmbeddedDockerReferenceConflicts(other));
  // More than it seems: each serialization signs anew, so two equal answers show that the first
  // text was kept.
  EXPECT_EQ(renamed->Manifest({})->Manifest, renamed->Manifest({})->Manifest);
  // One empty digest for the one layer, as schema 1 does not know the real diff ID.
  EXPECT_EQ(image->OCIConfig({})->RootFS.DiffIDs, (std::vector{digest::Digest()}));
}

}  // namespace
}  // namespace view
