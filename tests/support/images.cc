/*
 * Builds small container images in memory, writes them to an image destination and reads them back
 * from a source. MakeImage derives digests, configuration and manifest from the layer texts; Put
 * copies the blobs ahead of the manifest, and Write adds the commit and the close. Read gives back
 * the same structure, so a test can compare what it wrote with what arrived. They share one order
 * of blobs: layers first, the configuration last.
 */
#include "tests/support/images.h"

#include "base/json.h"
#include "image/manifest/manifest.h"
#include "image/manifest/oci.h"
#include "image/manifest/schema2.h"

namespace image_testing {

TestImage MakeImage(const std::string& manifest_type, const std::vector<std::string>& layers,
                    const std::string& architecture) {
  const bool docker = manifest_type == manifest::kSchema2Type;
  TestImage image;
  std::vector<std::string> diff_ids;
  const auto add = [&](const std::string& content, const char* type) {
    BlobInfo info;
    info.Digest = digest::FromBytes(content);
    info.Size = static_cast<int64_t>(content.size());
    info.MediaType = type;
    image.blobs.emplace_back(std::move(info), content);
  };
  for (const std::string& layer : layers) {
    add(layer, docker ? manifest::kSchema2LayerType : manifest::kOciLayerType);
    // The layers are not compressed, so the digest of the blob and the diff ID of its content are
    // the same.
    diff_ids.push_back(digest::FromBytes(layer).String());
  }
  // Added after the layers, which makes it blobs.back() below. The architecture is pasted into the
  // JSON unescaped, so it must hold no quotes or backslashes.
  add(R"({"architecture":")" + architecture + R"(","os":"linux","rootfs":{"type":"layers","diff_ids":)" +
          json::Encode(diff_ids) + "}}",
      docker ? manifest::kSchema2ConfigType : manifest::kOciConfigType);

  json::Output out;
  const auto descriptor = [&](const BlobInfo& info) {
    json::Value::Object value{
        {"mediaType", info.MediaType}, {"digest", info.Digest.String()}, {"size", info.Size}};
    return json::Value(std::move(value));
  };
  json::Value::List descriptors;
  for (size_t i = 0; i < layers.size(); ++i) descriptors.push_back(descriptor(image.blobs[i].first));
  out.BeginObject();
  out.Member("schemaVersion", 2);
  out.Member("mediaType", manifest_type);
  out.Member("config", descriptor(image.blobs.back().first));
  out.Member("layers", json::Value(std::move(descriptors)));
  out.EndObject();
  image.manifest = std::move(out).Take();
  return image;
}

Status Put(ImageDestination& destination, const TestImage& image, const InstanceDigest& instance) {
  for (size_t i = 0; i < image.blobs.size(); ++i) {
    const auto& [info, content] = image.blobs[i];
    // A blob the destination already has is not sent again, so a layer that occurs twice may be
    // uploaded just once.
    const auto reused = TRY(destination.TryReusingBlobWithOptions({}, info, {.Cache = &SharedNoCache()}));
    if (reused) continue;
    StringReader stream(content);
    // The configuration is recognised by its place: with two layers, index 2 is the last of three
    // blobs and gets IsConfig.
    const auto put = TRY(destination.PutBlobWithOptions(
        {}, stream, info, {.Cache = &SharedNoCache(), .IsConfig = i + 1 == image.blobs.size()}));
    if (put.Digest != info.Digest || put.Size != info.Size) return Errorf("stored under {}", put.Digest);
  }
  return destination.PutManifest({}, image.manifest, instance);
}

Status Write(const ImageReference& reference, const TestImage& image, const SystemContext& sys) {
  const auto destination = TRY(reference.NewImageDestination({}, sys));
  Status written = Put(*destination, image);
  if (written) written = destination->Commit({}, NoImage());
  // Closed even when writing failed, which is why Put is not wrapped in TRY. The earlier error
  // then wins over one from Close.
  const Status closed = destination->Close();
  return written ? closed : written;
}

Result<TestImage> Read(const ImageReference& reference, const SystemContext& sys) {
  const auto source = TRY(reference.NewImageSource({}, sys));
  // A lambda, so that a TRY inside it leaves only the reading and Close still runs.
  const auto read = [&]() -> Result<TestImage> {
    TestImage image;
    ManifestBlob blob = TRY(source->GetManifest({}, {}));
    const auto manifest = TRY(manifest::FromBlob(blob.Manifest, blob.MIMEType));
    std::vector<BlobInfo> infos;
    for (const auto& layer : manifest->LayerInfos()) infos.push_back(layer);
    infos.push_back(manifest->ConfigInfo());
    for (const BlobInfo& info : infos) {
      BlobStream stream = TRY(source->GetBlob({}, info, SharedNoCache()));
      // The digest is checked while the content is being read, so a mismatch shows up as an error
      // of ReadAtMost.
      const auto verified = digest::Verify(std::move(stream.Stream), info.Digest);
      std::string content = TRY(ReadAtMost(*verified, 1 << 30));
      // A source may give -1 for a size it does not know; the size in the manifest has to match in
      // any case.
      if (stream.Size != -1 && stream.Size != static_cast<int64_t>(content.size())) {
        return Errorf("{} promised {} bytes and had {}", info.Digest, stream.Size, content.size());
      }
      if (info.Size != static_cast<int64_t>(content.size())) return Errorf("wrong size of {}", info.Digest);
      image.blobs.emplace_back(info, std::move(content));
    }
    image.manifest = std::move(blob.Manifest);
    return image;
  };
  auto image = read();
  TRY(source->Close());
  return image;
}

namespace {
// Fails when asked for its manifest, so a Commit that does look at its argument is noticed.
class Nothing : public UnparsedImage {
 public:
  ImageReferencePtr Reference() const override { return nullptr; }
  Result<ManifestBlob> Manifest(const Context&) override { return Errorf("not asked for in tests"); }
  Result<std::vector<Signature>> UntrustedSignatures(const Context&) override {
    return std::vector<Signature>();
  }
};
}  // namespace

UnparsedImage& NoImage() {
  static Nothing nothing;
  return nothing;
}

}  // namespace image_testing
