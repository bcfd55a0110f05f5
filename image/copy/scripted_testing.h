// A place for images in memory that does what a test tells it: it breaks off, lies, stalls and refuses as
// registries do, and shows afterwards what it was asked and given.
#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "image/copy/copy.h"
#include "image/manifest/manifest.h"
#include "tests/support/images.h"
#include "tests/support/message.h"
#include "tests/support/noise.h"

namespace copy {

struct Place {
  // What it holds. Manifests and signatures by instance; "" is the top level.
  std::map<std::string, std::string> blobs;
  std::map<std::string, ManifestBlob> manifests;
  std::map<std::string, std::vector<Signature>> signatures;
  std::optional<reference::Named> name;
  bool committed = false;
  std::vector<std::string> calls;  // "GetBlob sha256:…", "PutBlob …", "PutManifest …"

  // As a source. `serve` and `put` are asked for layers only.
  bool thread_safe_get = true;
  std::function<Result<std::unique_ptr<Reader>>(const Context&, const BlobInfo&, std::string content)> serve;
  std::optional<std::vector<BlobInfo>> layers_for_copy;
  Status close_source;

  // As a destination.
  ImageDestination::Properties properties{.HasThreadSafePutBlob = true};
  std::function<Result<UploadedBlob>(const Context&, Reader&, const BlobInfo&)> put;
  std::function<std::optional<ReusedBlob>(const BlobInfo&, const TryReusingBlobOptions&)> reuse;
  std::function<Result<UploadedBlob>(BlobChunkAccessor&, const BlobInfo&)> put_partial;
  std::function<Status(std::string_view manifest)> put_manifest;
  Status close_destination;

  void Add(const image_testing::TestImage& image, const std::string& instance = "") {
    for (const auto& [info, content] : image.blobs) blobs[info.Digest.String()] = content;
    manifests[instance] = {image.manifest, manifest::GuessMIMEType(image.manifest)};
  }
  // Bytes behind a name, as the engine must have checked them.
  std::string Blob(const digest::Digest& digest) const {
    const auto found = blobs.find(digest.String());
    return found == blobs.end() ? "missing" : found->second;
  }

  void Note(const std::string& call) {
    std::lock_guard lock(mutex);
    calls.push_back(call);
  }
  size_t Calls(const std::string& beginning) const {
    return static_cast<size_t>(
        std::ranges::count_if(calls, [&](const std::string& c) { return c.starts_with(beginning); }));
  }
  std::mutex mutex;
};

ImageReferencePtr At(std::shared_ptr<Place> place);

// A layer of an image to make: as it is stored, with the type that its manifest states.
struct TestLayer {
  std::string content;
  std::string type = manifest::kOciLayerType;
  std::map<std::string, std::string> annotations = {};
  std::vector<std::string> urls = {};
  int64_t stated_size = -1;  // -1: the true one
};
image_testing::TestImage OciImage(const std::vector<TestLayer>& layers,
                                  const std::string& architecture = "amd64");
// Signed, one layer each, with the base layer first. The empty layer is that of a step that changed no files.
std::string Schema1Manifest(const std::vector<digest::Digest>& layers, const std::string& name = "lib/x");

// The layers that a manifest lists.
std::vector<manifest::LayerInfo> LayersOf(const std::string& manifest);

class AcceptAnything : public signature::PolicyContext {
 public:
  Status IsRunningImageAllowed(const Context&, UnparsedImage&) override { return {}; }
};
// The signature tells its name and what it signed. "nobody" has no key.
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

// Copies with a policy that accepts anything and a blob cache that nobody else uses.
Result<std::string> Copy(const std::shared_ptr<Place>& from, const std::shared_ptr<Place>& to,
                         Options options = {}, const Context& ctx = {});

// Encrypted layers need them; any number of tests may ask.
void UseKeyWrappers();

// A layer as it is, and as the programs of users compress it.
const std::string& plainLayer();
const std::string& gzipLayer();
const std::string& zstdLayer();

}  // namespace copy
