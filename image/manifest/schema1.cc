#include "image/manifest/schema1.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "image/manifest/inspect.h"
#include "image/manifest/layer_types.h"
#include "keylon/signature.h"

namespace manifest {

namespace {

bool validV1ID(std::string_view id) {
  return id.size() == 64 && id.find_first_not_of("0123456789abcdef") == id.npos;
}

// Part by part; what is missing or no number counts as 0.
bool olderVersion(std::string_view a, std::string_view b) {
  const auto left = Split(a, "."), right = Split(b, ".");
  auto part = [](const std::vector<std::string>& parts, size_t i) {
    return i < parts.size() ? ParseInteger<int64_t>(parts[i]).value_or(0) : 0;
  };
  for (size_t i = 0; i < std::max(left.size(), right.size()); ++i) {
    if (part(left, i) != part(right, i)) return part(left, i) < part(right, i);
  }
  return false;
}

Status initialize(Schema1& schema1) {
  if (schema1.FSLayers.size() != schema1.History.size()) {
    return Errorf("length of history not equal to number of layers");
  }
  if (schema1.FSLayers.empty()) return Errorf("no FSLayers in manifest");
  for (size_t i = 0; i < schema1.History.size(); ++i) {
    schema1.ExtractedV1Compatibility.push_back(
        TRY(json::Decode<Schema1V1Compatibility>(schema1.History[i].V1Compatibility),
            "parsing v2s1 history entry {}", i));
  }
  return {};
}

Status fixManifestLayers(Schema1& schema1) {
  auto& entries = schema1.ExtractedV1Compatibility;
  for (const auto& entry : entries) {
    if (!validV1ID(entry.ID)) return Errorf("image ID {} is invalid", Quote(entry.ID));
  }
  if (!entries.back().Parent.empty()) return Errorf("Invalid parent ID in the base layer of the image");

  std::set<std::string_view> seen;
  std::string_view previous;
  for (const auto& entry : entries) {
    if (entry.ID != previous && !seen.insert(entry.ID).second) {
      return Errorf("ID {} appears multiple times in manifest", entry.ID);
    }
    previous = entry.ID;
  }

  const auto repeats = [&](size_t i) { return i + 1 < entries.size() && entries[i].ID == entries[i + 1].ID; };
  for (size_t i = entries.size() - 1; i-- > 0;) {
    if (!repeats(i) && entries[i].Parent != entries[i + 1].ID) {
      return Errorf("Invalid parent ID. Expected {}, got {}", entries[i + 1].ID, Quote(entries[i].Parent));
    }
  }
  size_t kept = 0;
  for (size_t i = 0; i < entries.size(); ++i) {
    if (repeats(i)) continue;
    std::swap(schema1.FSLayers[kept], schema1.FSLayers[i]);
    std::swap(schema1.History[kept], schema1.History[i]);
    std::swap(entries[kept++], entries[i]);
  }
  schema1.FSLayers.resize(kept);
  schema1.History.resize(kept);
  entries.resize(kept);
  return {};
}

}  // namespace

Result<Schema1> Schema1FromManifest(std::string_view manifest) {
  TRY(CheckListLengths(manifest));
  auto schema1 = TRY(json::Decode<Schema1>(manifest));
  if (schema1.SchemaVersion != 1) return Errorf("unsupported schema version {}", schema1.SchemaVersion);
  TRY(ValidateUnambiguousManifestFormat(manifest, kSignedSchema1Type, kAllowedFSLayers | kAllowedHistory));
  TRY(initialize(schema1));
  TRY(fixManifestLayers(schema1));
  return schema1;
}

Result<Schema1> Schema1FromComponents(const std::optional<reference::Named>& name,
                                      std::vector<Schema1FSLayers> layers,
                                      std::vector<Schema1History> history, std::string architecture) {
  Schema1 schema1;
  if (name) {
    schema1.Name = name->Path();
    schema1.Tag = name->Tag().value_or("");
  }
  schema1.Architecture = std::move(architecture);
  schema1.FSLayers = std::move(layers);
  schema1.History = std::move(history);
  schema1.SchemaVersion = 1;
  TRY(initialize(schema1));
  return schema1;
}

std::vector<LayerInfo> Schema1::LayerInfos() const {
  std::vector<LayerInfo> infos;
  for (size_t i = FSLayers.size(); i-- > 0;) {
    infos.push_back({{.Digest = FSLayers[i].BlobSum, .Size = -1}, ExtractedV1Compatibility[i].ThrowAway});
  }
  return infos;
}

Status Schema1::UpdateLayerInfos(const std::vector<BlobInfo>& infos) {
  if (FSLayers.size() != infos.size()) {
    return Errorf("Error preparing updated manifest: layer count changed from {} to {}", FSLayers.size(),
                  infos.size());
  }
  for (size_t i = 0; i < infos.size(); ++i) {
    const std::string digest = Quote(infos[i].Digest.String());
    // The format stores no type: this only refuses what it cannot express.
    TRY(updatedMIMEType(kSchema1LayerTypes, kSchema2LayerGzipType, infos[i]),
        "preparing updated manifest, layer {}", digest);
    FSLayers[infos.size() - 1 - i].BlobSum = infos[i].Digest;
    if (infos[i].CryptoOperation != LayerCrypto::kKeep) {
      return Errorf("encryption change (for layer {}) is not supported in schema1 manifests", digest);
    }
  }
  return {};
}

Result<std::string> Schema1::ImageID(const std::vector<digest::Digest>& diff_ids) const {
  return std::string(digest::FromBytes(TRY(ToSchema2Config(diff_ids))).Encoded());
}

Result<ImageInspectInfo> Schema1::Inspect(const ConfigGetter&) const {
  const auto newest = TRY(json::Decode<Schema2V1Image>(History[0].V1Compatibility));
  ImageInspectInfo info = inspectV1Image(newest, LayerInfos());
  info.Tag = Tag;
  return info;
}

Result<std::string> Schema1::Serialize() const { return AddDummyV2S1Signature(json::Encode(*this)); }

// The ID of the image is the digest of this text, so the members of the newest record are taken over as they
// were written and never pass through a record of our own. Only the engines before 1.8.3 left out members
// that they counted on later.
Result<std::string> Schema1::ToSchema2Config(const std::vector<digest::Digest>& diff_ids) const {
  if (History.empty()) return Errorf("image has no layers");
  std::string config = History[0].V1Compatibility;
  const auto newest = TRY(json::Decode<Schema2V1Image>(config), "decoding configuration");
  if (!newest.DockerVersion.empty() && olderVersion(newest.DockerVersion, "1.8.3"))
    config = json::Encode(newest);

  std::vector<Schema2History> history;
  for (size_t i = ExtractedV1Compatibility.size(); i-- > 0;) {
    const Schema1V1Compatibility& entry = ExtractedV1Compatibility[i];
    history.push_back({.Created = entry.Created,
                       .Author = entry.Author,
                       .CreatedBy = Join(entry.ContainerConfig.Cmd, " "),
                       .Comment = entry.Comment,
                       .EmptyLayer = entry.ThrowAway});
  }

  using Members = std::map<std::string, json::Raw>;
  auto members = TRY(json::Decode<Members>(config), "re-decoding compat image config");
  for (const char* legacy : {"id", "parent", "parent_id", "layer_id", "throwaway", "Size"})
    members.erase(legacy);
  members["rootfs"] = json::Raw(json::Encode(Schema2RootFS{"layers", diff_ids}));
  members["history"] = json::Raw(json::Encode(history));
  return json::Encode(members);
}

Result<std::string> AddDummyV2S1Signature(std::string_view manifest) {
  const auto key = TRY(keylon::GenerateECP256PrivateKey());
  auto signature = TRY(keylon::NewJSONSignature(manifest));
  TRY(signature.Sign(*key));
  return signature.PrettySignature("signatures");
}

}  // namespace manifest
