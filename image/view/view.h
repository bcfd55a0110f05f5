// One image as commands and the copy engine see it, over a source of any transport:
//
//   UnparsedInstance   the manifest as it was served, checked against the digest that the caller expects
//   FromUnparsedImage  the parsed Image. A list is resolved to the instance for the wanted platform:
//                      Manifest still returns the list, while the configuration and the layers are those of
//                      the instance
//   FromSource         the same, and the image owns its source
//
// Whatever is fetched is fetched once, and only kept when it proved genuine; after a failure the next call
// tries again. Views read from their source as long as they live. One view is used by one thread at a time.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "image/types/types.h"

namespace view {

// The top-level manifest of a source, or one instance of its list.
class UnparsedInstance : public UnparsedImage {
 public:
  // Fetches nothing yet. The source is borrowed.
  explicit UnparsedInstance(ImageSource& source, InstanceDigest instance = {})
      : source_(source), instance_(std::move(instance)) {}

  ImageReferencePtr Reference() const override { return source_.Reference(); }
  Result<ManifestBlob> Manifest(const Context& ctx) override;
  Result<std::vector<Signature>> UntrustedSignatures(const Context& ctx) override;

  ImageSource& Source() const { return source_; }
  const InstanceDigest& Instance() const { return instance_; }

 private:
  ImageSource& source_;
  InstanceDigest instance_;
  std::optional<ManifestBlob> manifest_;
  std::optional<std::vector<Signature>> signatures_;
};

// The source must outlive the image.
Result<std::unique_ptr<Image>> FromUnparsedImage(const Context& ctx, const SystemContext& sys,
                                                 std::shared_ptr<UnparsedInstance> unparsed);

// Takes the source over when it succeeds, and leaves it as it is when it fails. The image's Close closes it.
// `size` is what the image answers to Size.
Result<std::unique_ptr<Image>> FromSource(const Context& ctx, const SystemContext& sys,
                                          std::unique_ptr<ImageSource>& source, int64_t size = -1);
Result<std::unique_ptr<Image>> FromReference(const Context& ctx, const SystemContext& sys,
                                             const ImageReference& reference);

}  // namespace view
