// What the local store knows of its layers, images and containers. The field lists are the format of its
// record files, which other programs read and write too. Callers always get copies.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/codec.h"
#include "base/digest.h"
#include "base/json.h"
#include "base/time.h"
#include "storage/idtools/idtools.h"

namespace storage {

// Free named values of a record.
using FlagMap = std::map<std::string, json::Value>;

// A file tree on top of its parent's, and what is needed to give back the tar stream that it was made of.
struct Layer {
  std::string ID;
  std::vector<std::string> Names;  // in one store a name belongs to one layer
  std::string Parent;              // empty for a base layer
  std::string Metadata;            // the caller's own
  std::string MountLabel;
  std::string MountPoint;  // this and the count are kept in the run directory, not in the record file
  int64_t MountCount = 0;
  Time Created;
  digest::Digest CompressedDigest;  // of the stream as it arrived
  int64_t CompressedSize = 0;
  digest::Digest UncompressedDigest;  // the DiffID
  digest::Digest TOCDigest;           // of a layer that was retrieved in part
  int64_t UncompressedSize = 0;
  codec::Format CompressionType = codec::Format::kNone;
  std::vector<uint32_t> UIDs, GIDs;  // the owners in the stream: ascending, each once
  FlagMap Flags;
  idtools::IDMapList UIDMap, GIDMap;
  bool ReadOnly = false;       // it comes from a read-only store; not stored
  bool volatileStore = false;  // it stands in the record file that is never synced; not stored
  std::vector<std::string> BigDataNames;

  static constexpr auto JsonFields() {
    using T = Layer;
    return std::tuple(
        Field("id", &T::ID), Field("names", &T::Names, OmitEmpty), Field("parent", &T::Parent, OmitEmpty),
        Field("metadata", &T::Metadata, OmitEmpty), Field("mountlabel", &T::MountLabel, OmitEmpty),
        Field("created", &T::Created), Field("compressed-diff-digest", &T::CompressedDigest, OmitEmpty),
        Field("compressed-size", &T::CompressedSize, OmitEmpty),
        Field("diff-digest", &T::UncompressedDigest, OmitEmpty),
        Field("toc-digest", &T::TOCDigest, OmitEmpty), Field("diff-size", &T::UncompressedSize, OmitEmpty),
        Field("compression", &T::CompressionType, OmitEmpty), Field("uidset", &T::UIDs, OmitEmpty),
        Field("gidset", &T::GIDs, OmitEmpty), Field("flags", &T::Flags, OmitEmpty),
        Field("uidmap", &T::UIDMap, OmitEmpty), Field("gidmap", &T::GIDMap, OmitEmpty),
        Field("big-data-names", &T::BigDataNames, OmitEmpty));
  }
};

// The flag that a layer carries while its files are being made or removed. Only the value true counts.
inline constexpr char kIncompleteFlag[] = "incomplete";
inline bool IsIncomplete(const Layer& layer) {
  const auto flag = layer.Flags.find(kIncompleteFlag);
  return flag != layer.Flags.end() && flag->second == json::Value(true);
}

// A top layer with names, and with its manifests, configuration and signatures as big data.
struct Image {
  std::string ID;
  digest::Digest Digest;
  std::vector<digest::Digest> Digests;  // all by which it is found: `Digest` and its manifests'; not stored
  std::vector<std::string> Names;
  std::vector<std::string> NamesHistory;  // the most recent first
  std::string TopLayer;
  std::vector<std::string> MappedTopLayers;  // copies of the top layer under other ID mappings
  std::string Metadata;
  std::vector<std::string> BigDataNames;
  std::map<std::string, int64_t> BigDataSizes;
  std::map<std::string, digest::Digest> BigDataDigests;
  Time Created;
  bool ReadOnly = false;  // not stored
  FlagMap Flags;

  static constexpr auto JsonFields() {
    using T = Image;
    return std::tuple(
        Field("id", &T::ID), Field("digest", &T::Digest, OmitEmpty), Field("names", &T::Names, OmitEmpty),
        Field("names-history", &T::NamesHistory, OmitEmpty), Field("layer", &T::TopLayer, OmitEmpty),
        Field("mapped-layers", &T::MappedTopLayers, OmitEmpty), Field("metadata", &T::Metadata, OmitEmpty),
        Field("big-data-names", &T::BigDataNames, OmitEmpty),
        Field("big-data-sizes", &T::BigDataSizes, OmitEmpty),
        Field("big-data-digests", &T::BigDataDigests, OmitEmpty), Field("created", &T::Created),
        Field("flags", &T::Flags, OmitEmpty));
  }
};

// A writable layer on top of an image.
struct Container {
  std::string ID;
  std::vector<std::string> Names;
  std::string ImageID;  // may be empty
  std::string LayerID;
  std::string Metadata;
  std::vector<std::string> BigDataNames;
  std::map<std::string, int64_t> BigDataSizes;
  std::map<std::string, digest::Digest> BigDataDigests;
  Time Created;
  idtools::IDMapList UIDMap, GIDMap;
  FlagMap Flags;
  bool volatileStore = false;  // not stored

  static constexpr auto JsonFields() {
    using T = Container;
    return std::tuple(Field("id", &T::ID), Field("names", &T::Names, OmitEmpty), Field("image", &T::ImageID),
                      Field("layer", &T::LayerID), Field("metadata", &T::Metadata, OmitEmpty),
                      Field("big-data-names", &T::BigDataNames, OmitEmpty),
                      Field("big-data-sizes", &T::BigDataSizes, OmitEmpty),
                      Field("big-data-digests", &T::BigDataDigests, OmitEmpty), Field("created", &T::Created),
                      Field("uidmap", &T::UIDMap, OmitEmpty), Field("gidmap", &T::GIDMap, OmitEmpty),
                      Field("flags", &T::Flags, OmitEmpty));
  }
};

// A failure that comes with a value which the caller may still need, such as the layer that has the ID
// already. It reads as its cause does, and Is finds the cause:
//
//   return WithValue(*existing, ErrIDInUse);        if (const Layer* layer = ValueOf<Layer>(error)) ...
template <class T>
struct ErrorWithValue {
  T value;
  std::string text;
  std::string Message() const { return text; }
};
template <class T>
Error WithValue(T value, const Error& cause) {
  return Error::Of(ErrorWithValue<T>{std::move(value), cause.Message()}, {cause});
}
template <class T>
const T* ValueOf(const Error& error) {
  const auto* found = error.As<ErrorWithValue<T>>();
  return found ? &found->value : nullptr;
}

}  // namespace storage
