// The records of the OCI image specification: descriptor, platform, image manifest and image index. The image
// configuration stands in config.h. Members in the order in which they are written; digests depend on it.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/digest.h"
#include "base/json.h"

namespace manifest {

struct Platform {
  std::string Architecture;
  std::string OS;
  std::string OSVersion;
  std::vector<std::string> OSFeatures;
  std::string Variant;

  static constexpr auto JsonFields() {
    using T = Platform;
    // The first two are written even when empty; version, features and variant are left out then.
    return std::tuple(Field("architecture", &T::Architecture), Field("os", &T::OS),
                      Field("os.version", &T::OSVersion, OmitEmpty),
                      Field("os.features", &T::OSFeatures, OmitEmpty),
                      Field("variant", &T::Variant, OmitEmpty));
  }
  // Compares every member, unlike MatchesPlatform, which ignores OS version and features.
  friend bool operator==(const Platform&, const Platform&) = default;
};

// Designated initializers elsewhere name these members in declaration order, as C++ requires, so
// moving a member can break them.
struct Descriptor {
  std::string MediaType;
  digest::Digest Digest;
  int64_t Size = 0;
  std::vector<std::string> URLs;
  std::map<std::string, std::string> Annotations;
  // Content embedded in the descriptor itself. It belongs to Digest, so code that changes the
  // digest has to clear or replace it.
  json::Bytes Data;
  // When absent, ChooseInstanceByCompression takes the instance only as a last resort, and
  // ToSchema2List assumes linux/amd64.
  std::optional<manifest::Platform> Platform;
  std::string ArtifactType;

  static constexpr auto JsonFields() {
    using T = Descriptor;
    // Media type, digest and size are written in any case, even a size of 0.
    return std::tuple(Field("mediaType", &T::MediaType), Field("digest", &T::Digest), Field("size", &T::Size),
                      Field("urls", &T::URLs, OmitEmpty), Field("annotations", &T::Annotations, OmitEmpty),
                      Field("data", &T::Data, OmitEmpty), Field("platform", &T::Platform, OmitEmpty),
                      Field("artifactType", &T::ArtifactType, OmitEmpty));
  }
  friend bool operator==(const Descriptor&, const Descriptor&) = default;
};

struct ImageManifest {
  // Stays 0 until set: OCI1FromComponents puts 2 here, while a parsed manifest brings its own
  // value.
  int64_t SchemaVersion = 0;
  std::string MediaType;
  std::string ArtifactType;
  Descriptor Config;
  std::optional<std::vector<Descriptor>> Layers;  // base layer first; absent: null
  std::optional<Descriptor> Subject;
  std::map<std::string, std::string> Annotations;

  static constexpr auto JsonFields() {
    using T = ImageManifest;
    // Without OmitEmpty, layers is written as null when absent and as [] when empty, two texts
    // with different digests. An empty media type is dropped instead, so setting one on a manifest
    // that had none changes its digest as well.
    return std::tuple(Field("schemaVersion", &T::SchemaVersion), Field("mediaType", &T::MediaType, OmitEmpty),
                      Field("artifactType", &T::ArtifactType, OmitEmpty), Field("config", &T::Config),
                      Field("layers", &T::Layers), Field("subject", &T::Subject, OmitEmpty),
                      Field("annotations", &T::Annotations, OmitEmpty));
  }
};

struct ImageIndex {
  int64_t SchemaVersion = 0;
  std::string MediaType;
  std::string ArtifactType;
  std::optional<std::vector<Descriptor>> Manifests;  // absent: null
  std::optional<Descriptor> Subject;
  std::map<std::string, std::string> Annotations;

  static constexpr auto JsonFields() {
    using T = ImageIndex;
    // The manifests list follows the rule of layers above: null when absent, [] when empty.
    return std::tuple(Field("schemaVersion", &T::SchemaVersion), Field("mediaType", &T::MediaType, OmitEmpty),
                      Field("artifactType", &T::ArtifactType, OmitEmpty), Field("manifests", &T::Manifests),
                      Field("subject", &T::Subject, OmitEmpty),
                      Field("annotations", &T::Annotations, OmitEmpty));
  }
};

}  // namespace manifest
