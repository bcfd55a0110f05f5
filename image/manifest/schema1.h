// Docker schema 1 manifests, which the oldest registries still serve. They have no configuration blob: each
// layer brings a JSON document of its own, the legacy image record of the step that made it, and a
// configuration is put together from these. Lists run from the newest layer to the base, unlike everywhere
// else.
//
// Every manifest is written with a signature by a key that is thrown away. It carries no trust; registries
// merely want to see one.
#pragma once

#include "image/manifest/config.h"
#include "image/manifest/manifest.h"

namespace manifest {

struct Schema1FSLayers {
  digest::Digest BlobSum;
  static constexpr auto JsonFields() { return std::tuple(Field("blobSum", &Schema1FSLayers::BlobSum)); }
};

struct Schema1History {
  std::string V1Compatibility;  // a JSON document: a Schema2V1Image
  static constexpr auto JsonFields() {
    return std::tuple(Field("v1Compatibility", &Schema1History::V1Compatibility));
  }
};

// What the parser reads of such a document.
struct Schema1V1Compatibility {
  struct Container {
    std::vector<std::string> Cmd;
    static constexpr auto JsonFields() { return std::tuple(Field("Cmd", &Container::Cmd)); }
  };
  std::string ID, Parent, Comment;
  Time Created;
  Container ContainerConfig;
  std::string Author;
  bool ThrowAway = false;  // the layer changes no files

  static constexpr auto JsonFields() {
    using T = Schema1V1Compatibility;
    return std::tuple(Field("id", &T::ID), Field("parent", &T::Parent, OmitEmpty),
                      Field("comment", &T::Comment, OmitEmpty), Field("created", &T::Created),
                      Field("container_config", &T::ContainerConfig), Field("author", &T::Author, OmitEmpty),
                      Field("throwaway", &T::ThrowAway, OmitEmpty));
  }
};

// The three lists have the same length, which is not 0.
struct Schema1 : Manifest {
  std::string Name, Tag, Architecture;
  std::vector<Schema1FSLayers> FSLayers;
  std::vector<Schema1History> History;
  std::vector<Schema1V1Compatibility> ExtractedV1Compatibility;  // History, parsed
  int64_t SchemaVersion = 0;

  static constexpr auto JsonFields() {
    using T = Schema1;
    return std::tuple(Field("name", &T::Name), Field("tag", &T::Tag), Field("architecture", &T::Architecture),
                      Field("fsLayers", &T::FSLayers), Field("history", &T::History),
                      Field("schemaVersion", &T::SchemaVersion));
  }

  BlobInfo ConfigInfo() const override { return {.Size = 0}; }
  std::vector<LayerInfo> LayerInfos() const override;
  Status UpdateLayerInfos(const std::vector<BlobInfo>& infos) override;  // the legacy IDs stay as they are
  Result<std::string> ImageID(const std::vector<digest::Digest>& diff_ids) const override;
  Result<ImageInspectInfo> Inspect(const ConfigGetter& config) const override;  // asks for no configuration
  Result<std::string> Serialize() const override;

  // The configuration blob that a schema 2 image of the same content has.
  Result<std::string> ToSchema2Config(const std::vector<digest::Digest>& diff_ids) const;
};

// Also checks that the layers form one chain, and drops entries that repeat the one below them.
Result<Schema1> Schema1FromManifest(std::string_view manifest);
// Without a reference, the name and the tag are empty.
Result<Schema1> Schema1FromComponents(const std::optional<reference::Named>& name,
                                      std::vector<Schema1FSLayers> layers,
                                      std::vector<Schema1History> history, std::string architecture);

Result<std::string> AddDummyV2S1Signature(std::string_view manifest);

}  // namespace manifest
