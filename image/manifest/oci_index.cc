/*
 * Parses, searches, edits and converts OCI image indexes, and chooses the instance that suits a
 * platform. UpdateInstances only translates its input into edits; EditInstances applies them to
 * the list. Whether an instance is zstd is read from its annotation alone, and lookup, ordering
 * and choice share that test. Reading goes through instancesOf, so an absent list behaves like an
 * empty one.
 */
#include "image/manifest/oci_index.h"

#include <algorithm>
#include <limits>

#include "image/manifest/list_edit.h"
#include "image/manifest/platform.h"
#include "image/manifest/schema2_list.h"

namespace manifest {

namespace {

constexpr char kFormat[] = "OCI1Index";

// The result refers to the index's own vector, or to a shared empty one if the list is absent.
// Don't hold it across a change that replaces or resizes Manifests.
const std::vector<Descriptor>& instancesOf(const ImageIndex& index) {
  static const std::vector<Descriptor> kNone;
  return index.Manifests ? *index.Manifests : kNone;
}

bool instanceIsZstd(const Descriptor& instance) {
  const auto annotation = instance.Annotations.find(kZstdAnnotation);
  // The value must match exactly: "True" or "1" does not count as zstd.
  return annotation != instance.Annotations.end() && annotation->second == "true";
}

void addCompressionAnnotations(const std::vector<const compression::Algorithm*>& algorithms,
                               Descriptor& instance) {
  for (const auto* algorithm : algorithms) {
    // Goes by the base variant, so variants built on zstd get the mark too. The mark is only set,
    // not removed: algorithms without zstd leave an existing one in place.
    if (algorithm->BaseVariantName() == "zstd") instance.Annotations[kZstdAnnotation] = "true";
  }
}

}  // namespace

Result<OCI1Index> OCI1IndexFromManifest(std::string_view manifest) {
  TRY(CheckListLengths(manifest));
  // Decoding goes into an index that already has version 2, the index media type and an empty
  // list, not into a blank one.
  OCI1Index index = OCI1IndexFromComponents({}, {});
  TRY(json::DecodeInto(manifest, static_cast<ImageIndex&>(index)), "unmarshaling OCI1Index {}",
      quotedStart(manifest));
  TRY(ValidateUnambiguousManifestFormat(manifest, kOciIndexType, kAllowedManifests));
  return index;
}

OCI1Index OCI1IndexFromComponents(std::vector<Descriptor> instances,
                                  std::map<std::string, std::string> annotations) {
  OCI1Index index;
  index.SchemaVersion = 2;
  index.MediaType = kOciIndexType;
  index.Manifests = std::move(instances);
  index.Annotations = std::move(annotations);
  return index;
}

std::string OCI1Index::MIMEType() const { return kOciIndexType; }

std::vector<digest::Digest> OCI1Index::Instances() const {
  std::vector<digest::Digest> digests;
  for (const Descriptor& instance : instancesOf(*this)) digests.push_back(instance.Digest);
  return digests;
}

Result<ListUpdate> OCI1Index::Instance(const digest::Digest& digest) const {
  for (const Descriptor& instance : instancesOf(*this)) {
    // If a digest occurs twice, the first entry is the one returned.
    if (instance.Digest != digest) continue;
    // An instance without the zstd mark is reported as gzip; its layers are not looked at.
    return ListUpdate{instance.Digest,
                      instance.Size,
                      instance.MediaType,
                      {instance.Platform,
                       instance.Annotations,
                       {instanceIsZstd(instance) ? "zstd" : "gzip"},
                       instance.ArtifactType}};
  }
  return Errorf("unable to find instance {} in OCI1Index", digest);
}

Status OCI1Index::UpdateInstances(const std::vector<ListUpdate>& updates) {
  return EditInstances(TRY(editsOfUpdates(instancesOf(*this), updates, kFormat)));
}

Status OCI1Index::EditInstances(const std::vector<ListEdit>& edits) {
  InstanceFinder finder(instancesOf(*this));
  // Additions wait here until all edits are through, so Manifests does not grow while updates are
  // still being located in it. An update therefore cannot reach an instance added in the same
  // batch.
  std::vector<Descriptor> added;
  bool updated_annotations = false;
  for (size_t i = 0; i < edits.size(); ++i) {
    const ListEdit& edit = edits[i];
    switch (edit.ListOperation) {
      case ListOp::kAddInstance:
        added.push_back({.MediaType = edit.AddMediaType,
                         .Digest = edit.AddDigest,
                         .Size = edit.AddSize,
                         .Annotations = edit.AddAnnotations,
                         .Platform = edit.AddPlatform,
                         .ArtifactType = edit.AddArtifactType});
        addCompressionAnnotations(edit.AddCompressionAlgorithms, added.back());
        break;
      case ListOp::kUpdateInstance: {
        if (!Manifests) Manifests.emplace();
        Descriptor* instance = TRY(updateInstance(*Manifests, finder, edit, i + 1, edits.size(), kFormat));
        // With an unchanged digest the content is the same too, and Data may stay.
        if (edit.UpdateDigest != edit.UpdateOldDigest) instance->Data = {};  // a copy of the old manifest
        // Given {a:1, b:2} and the update {b:3}, the result is {a:1, b:3}, or just {b:3} with
        // UpdateAffectAnnotations. That flag has no effect when UpdateAnnotations is absent; with
        // an empty map it removes all annotations.
        if (edit.UpdateAnnotations) {
          updated_annotations = true;
          if (edit.UpdateAffectAnnotations) instance->Annotations.clear();
          for (const auto& [key, value] : *edit.UpdateAnnotations) instance->Annotations[key] = value;
        }
        // Has to follow the annotation edit, whose clear() would otherwise wipe out the mark set
        // here.
        addCompressionAnnotations(edit.UpdateCompressionAlgorithms, *instance);
        break;
      }
      default:
        return Errorf("internal error: invalid operation: {}", static_cast<int>(edit.ListOperation));
    }
  }
  if (added.empty() && !updated_annotations) return {};
  if (!Manifests) Manifests.emplace();
  Manifests->insert(Manifests->end(), added.begin(), added.end());
  // The partition is stable, so each group keeps its inner order: zstd1, gzip1, zstd2, gzip2
  // becomes gzip1, gzip2, zstd1, zstd2.
  std::stable_partition(Manifests->begin(), Manifests->end(),
                        [](const Descriptor& d) { return !instanceIsZstd(d); });
  return {};
}

Result<digest::Digest> OCI1Index::ChooseInstanceByCompression(const SystemContext& sys,
                                                              OptionalBool prefer_gzip) const {
  // Holds at least one platform whatever sys contains, so wanted[0] in the error message exists.
  const auto wanted = WantedPlatforms(sys);
  // An unset preference counts as one for zstd.
  const bool prefer_zstd = prefer_gzip != OptionalBool::kYes;
  // The lower rank is the better one; of equals the first counts.
  using Rank = std::pair<size_t, bool>;  // the platform's position, and whether the compression is the other
  std::optional<std::pair<Rank, digest::Digest>> best;
  for (const Descriptor& instance : instancesOf(*this)) {
    size_t position = std::numeric_limits<size_t>::max();  // without a platform: when nothing else fits
    if (instance.Platform) {
      const auto match = std::ranges::find_if(wanted, [&](const manifest::Platform& platform) {
        return MatchesPlatform(*instance.Platform, platform);
      });
      if (match == wanted.end()) continue;
      position = static_cast<size_t>(match - wanted.begin());
    }
    // Pairs compare by position first, so platform outweighs compression. When zstd is preferred,
    // a gzip instance for the first platform ranks (0, true) and beats a zstd one for the second,
    // (1, false), but loses to a zstd one for the first, (0, false).
    const Rank rank(position, instanceIsZstd(instance) != prefer_zstd);
    if (!best || rank < best->first) best = {rank, instance.Digest};
  }
  if (best) return best->second;
  return Errorf("no image found in image index for architecture {}, variant {}, OS {}",
                Quote(wanted[0].Architecture), Quote(wanted[0].Variant), Quote(wanted[0].OS));
}

std::unique_ptr<List> OCI1Index::Clone() const {
  // A copy of the whole index, except that an absent list becomes an empty one and is written as
  // [] instead of null. Conversion to the index's own type goes through here as well.
  auto clone = std::make_unique<OCI1Index>(*this);
  if (!clone->Manifests) clone->Manifests.emplace();
  return clone;
}

Result<std::unique_ptr<List>> OCI1Index::ConvertToMIMEType(std::string_view type) const {
  const std::string normalized = NormalizedMIMEType(type);
  if (normalized == kOciIndexType) return Clone();
  if (normalized == kSchema2ListType) return std::make_unique<Schema2List>(ToSchema2List());
  return Errorf("Can not convert image index to MIME type {}, which is not a list type", Quote(type));
}

std::string OCI1Index::Serialize() const { return json::Encode(static_cast<const ImageIndex&>(*this)); }

Schema2List OCI1Index::ToSchema2List() const {
  std::vector<Schema2ManifestDescriptor> instances;
  for (const Descriptor& d : instancesOf(*this)) {
    // The instance's platform is optional here, so one without it is entered as linux/amd64.
    const Platform platform = d.Platform.value_or(Platform{.Architecture = "amd64", .OS = "linux"});
    // Annotations, and with them the zstd mark, artifact type and embedded data are not carried
    // over. The media type of each instance stays as it is.
    instances.push_back({{d.MediaType, d.Size, d.Digest, d.URLs}, {platform, {}}});
  }
  return Schema2ListFromComponents(std::move(instances));
}

}  // namespace manifest
