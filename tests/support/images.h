// For the tests of transports: images that are small but complete, and a copy of one from any source to any
// destination, as the copy engine does it but without changing anything.
#pragma once

#include <string>
#include <vector>

#include "image/types/types.h"

namespace image_testing {

// What an image consists of: the manifest, and its blobs by digest.
struct TestImage {
  std::string manifest;
  std::vector<std::pair<BlobInfo, std::string>> blobs;  // the layers, then the configuration
};
// Of an OCI or a Docker schema 2 manifest type. Layers are the given texts, each a blob as it stands.
TestImage MakeImage(const std::string& manifest_type, const std::vector<std::string>& layers,
                    const std::string& architecture = "amd64");

// Writes the blobs and the manifest; with an instance digest as part of a list.
Status Put(ImageDestination& destination, const TestImage& image, const InstanceDigest& instance = {});
// Writes the image, commits and closes.
Status Write(const ImageReference& reference, const TestImage& image, const SystemContext& sys = {});
// Reads the image as a copy would, with every digest checked.
Result<TestImage> Read(const ImageReference& reference, const SystemContext& sys = {});

// The argument of a Commit that does not look at it.
UnparsedImage& NoImage();

}  // namespace image_testing
