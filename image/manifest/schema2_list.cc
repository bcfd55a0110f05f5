#include "image/manifest/schema2_list.h"

#include "image/manifest/list_edit.h"
#include "image/manifest/oci_index.h"
#include "image/manifest/platform.h"

namespace manifest {

namespace {

constexpr char kFormat[] = "Schema2List";

// The list, also where the document has null.
const std::vector<Schema2ManifestDescriptor>& instancesOf(const Schema2List& list) {
  static const std::vector<Schema2ManifestDescriptor> kNone;
  return list.Manifests ? *list.Manifests : kNone;
}

}  // namespace

Result<Schema2List> Schema2ListFromManifest(std::string_view manifest) {
  TRY(CheckListLengths(manifest));
  Schema2List list;
  list.Manifests.emplace();
  TRY(json::DecodeInto(manifest, list), "unmarshaling Schema2List {}", quotedStart(manifest));
  TRY(ValidateUnambiguousManifestFormat(manifest, kSchema2ListType, kAllowedManifests));
  return list;
}

Schema2List Schema2ListFromComponents(std::vector<Schema2ManifestDescriptor> instances) {
  Schema2List list;
  list.SchemaVersion = 2;
  list.MediaType = kSchema2ListType;
  list.Manifests = std::move(instances);
  return list;
}

std::vector<digest::Digest> Schema2List::Instances() const {
  std::vector<digest::Digest> digests;
  for (const auto& instance : instancesOf(*this)) digests.push_back(instance.Digest);
  return digests;
}

Result<ListUpdate> Schema2List::Instance(const digest::Digest& digest) const {
  for (const auto& instance : instancesOf(*this)) {
    if (instance.Digest != digest) continue;
    ListUpdate update{instance.Digest, instance.Size, instance.MediaType, {}};
    update.ReadOnly.Platform = instance.Platform;
    update.ReadOnly.CompressionAlgorithmNames = {"gzip"};
    return update;
  }
  return Errorf("unable to find instance {} passed to Schema2List.Instances", digest);
}

Status Schema2List::UpdateInstances(const std::vector<ListUpdate>& updates) {
  return EditInstances(TRY(editsOfUpdates(instancesOf(*this), updates, kFormat)));
}

Status Schema2List::EditInstances(const std::vector<ListEdit>& edits) {
  InstanceFinder finder(instancesOf(*this));
  std::vector<Schema2ManifestDescriptor> added;
  for (size_t i = 0; i < edits.size(); ++i) {
    const ListEdit& edit = edits[i];
    switch (edit.ListOperation) {
      case ListOp::kAddInstance:
        if (!edit.AddPlatform) {
          return Errorf("adding a schema2 list instance with no platform specified is not supported");
        }
        added.push_back({{edit.AddMediaType, edit.AddSize, edit.AddDigest, {}}, {*edit.AddPlatform, {}}});
        break;
      case ListOp::kUpdateInstance:
        if (!Manifests) Manifests.emplace();
        TRY(updateInstance(*Manifests, finder, edit, i + 1, edits.size(), kFormat));
        break;
      default:
        return Errorf("internal error: invalid operation: {}", static_cast<int>(edit.ListOperation));
    }
  }
  if (!added.empty()) {
    if (!Manifests) Manifests.emplace();
    Manifests->insert(Manifests->end(), added.begin(), added.end());
  }
  return {};
}

Result<digest::Digest> Schema2List::ChooseInstanceByCompression(const SystemContext& sys,
                                                                OptionalBool) const {
  const auto wanted = WantedPlatforms(sys);
  for (const Platform& platform : wanted) {
    for (const auto& instance : instancesOf(*this)) {
      if (MatchesPlatform(instance.Platform, platform)) return instance.Digest;
    }
  }
  return Errorf("no image found in manifest list for architecture {}, variant {}, OS {}",
                Quote(wanted[0].Architecture), Quote(wanted[0].Variant), Quote(wanted[0].OS));
}

std::unique_ptr<List> Schema2List::Clone() const {
  return std::make_unique<Schema2List>(Schema2ListFromComponents(instancesOf(*this)));
}

Result<std::unique_ptr<List>> Schema2List::ConvertToMIMEType(std::string_view type) const {
  const std::string normalized = NormalizedMIMEType(type);
  if (normalized == kOciIndexType) return std::make_unique<OCI1Index>(ToOCI1Index());
  if (normalized == kSchema2ListType) return Clone();
  return Errorf("Can not convert manifest list to MIME type {}, which is not a list type", Quote(type));
}

std::string Schema2List::Serialize() const { return json::Encode(*this); }

OCI1Index Schema2List::ToOCI1Index() const {
  std::vector<Descriptor> instances;
  for (const auto& instance : instancesOf(*this)) {
    instances.push_back({.MediaType = instance.MediaType,
                         .Digest = instance.Digest,
                         .Size = instance.Size,
                         .URLs = instance.URLs,
                         .Platform = instance.Platform});
  }
  return OCI1IndexFromComponents(std::move(instances), {});
}

}  // namespace manifest
