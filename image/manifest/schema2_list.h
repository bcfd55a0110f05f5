// Docker's manifest lists.
#pragma once

#include "image/manifest/list.h"
#include "image/manifest/schema2.h"

namespace manifest {

struct OCI1Index;

// As an OCI platform, with "features", which has no counterpart there.
struct Schema2PlatformSpec : Platform {
  std::vector<std::string> Features;
  static constexpr auto JsonFields() {
    return std::tuple(Embedded<Platform>(), Field("features", &Schema2PlatformSpec::Features, OmitEmpty));
  }
};

struct Schema2ManifestDescriptor : Schema2Descriptor {
  Schema2PlatformSpec Platform;
  static constexpr auto JsonFields() {
    return std::tuple(Embedded<Schema2Descriptor>(), Field("platform", &Schema2ManifestDescriptor::Platform));
  }
};

struct Schema2List : List {
  int64_t SchemaVersion = 0;
  std::string MediaType;
  std::optional<std::vector<Schema2ManifestDescriptor>> Manifests;  // absent: null

  static constexpr auto JsonFields() {
    using T = Schema2List;
    return std::tuple(Field("schemaVersion", &T::SchemaVersion), Field("mediaType", &T::MediaType),
                      Field("manifests", &T::Manifests));
  }

  std::string MIMEType() const override { return MediaType; }  // as the document says, perhaps empty
  std::vector<digest::Digest> Instances() const override;
  Result<ListUpdate> Instance(const digest::Digest& digest) const override;
  Status UpdateInstances(const std::vector<ListUpdate>& updates) override;
  Status EditInstances(const std::vector<ListEdit>& edits) override;  // knows no annotations or compressions
  Result<digest::Digest> ChooseInstanceByCompression(const SystemContext& sys, OptionalBool) const override;
  std::unique_ptr<List> Clone() const override;
  Result<std::unique_ptr<List>> ConvertToMIMEType(std::string_view type) const override;
  std::string Serialize() const override;
  OCI1Index ToOCI1Index() const;
};

Result<Schema2List> Schema2ListFromManifest(std::string_view manifest);
Schema2List Schema2ListFromComponents(std::vector<Schema2ManifestDescriptor> instances);

}  // namespace manifest
