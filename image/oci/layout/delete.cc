// Which blobs go with an image: those that it reaches and no other entry of the index does. Indexes nest, so
// both sets are found by walking from manifest to manifest; each is read once, however often and by whomever
// it is listed.
//
// The order keeps the layout usable whatever fails: first the new index is written, but not yet put in place,
// then the layers and configurations go, then the entry, and only when nothing names them any more the
// manifests, which the next deletion would have to read.
#include <unistd.h>

#include <algorithm>
#include <set>

#include "base/json.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "image/manifest/manifest.h"
#include "image/oci/layout/files.h"

namespace oci::layout {

namespace {

struct Blobs {
  std::set<digest::Digest> manifests;  // and nested indexes
  std::set<digest::Digest> others;
  bool Contains(const digest::Digest& digest) const {
    return manifests.contains(digest) || others.contains(digest);
  }
};

struct Content {
  manifest::Descriptor config;
  std::vector<manifest::Descriptor> layers;
  static constexpr auto JsonFields() {
    return std::tuple(json::Field("config", &Content::config), json::Field("layers", &Content::layers));
  }
};

Result<Blobs> reachable(const Files& files, std::vector<manifest::Descriptor> entries) {
  Blobs blobs;
  std::set<std::pair<digest::Digest, std::string>> visited;
  while (!entries.empty()) {
    const manifest::Descriptor entry = std::move(entries.back());
    entries.pop_back();
    if (!visited.emplace(entry.Digest, entry.MediaType).second) continue;
    if (entry.MediaType == manifest::kOciIndexType) {
      const auto index = TRY(json::DecodeFirst<manifest::ImageIndex>(TRY(files.ReadManifest(entry.Digest))));
      if (index.Manifests) entries.insert(entries.end(), index.Manifests->begin(), index.Manifests->end());
    } else if (entry.MediaType == manifest::kOciManifestType) {
      const auto content = TRY(json::DecodeFirst<Content>(TRY(files.ReadManifest(entry.Digest))));
      blobs.others.insert(content.config.Digest);
      for (const auto& layer : content.layers) blobs.others.insert(layer.Digest);
    } else {
      return Errorf("unsupported mediaType in index: {}", Quote(entry.MediaType));
    }
    blobs.manifests.insert(entry.Digest);
  }
  return blobs;
}

Status deleteBlobs(const Files& files, const std::vector<digest::Digest>& digests) {
  const Files own(files.Directory(), "");  // never from a directory that other layouts share
  for (const digest::Digest& digest : digests) {
    const std::string path = TRY(own.BlobPath(digest));
    LogDebug("Deleting blob at {}", Quote(path));
    if (unlink(path.c_str()) && errno != ENOENT) return MakeSystemError(errno, "remove", path);
  }
  return {};
}

// The index as it will be. Another process may have changed it in the meantime.
Result<std::unique_ptr<AtomicFileWriter>> indexWithout(const Files& files, const Entry& entry) {
  manifest::ImageIndex index = TRY(files.ReadIndex());
  auto& entries = index.Manifests.emplace(index.Manifests.value_or(std::vector<manifest::Descriptor>()));
  auto found = entries.begin() + static_cast<ptrdiff_t>(std::min(entry.position, entries.size()));
  if (found == entries.end() || *found != entry.descriptor) {
    found = std::find(entries.begin(), entries.end(), entry.descriptor);
  }
  if (found == entries.end()) {
    return Errorf("the image was removed from {} by somebody else", Quote(files.IndexPath()));
  }
  entries.erase(found);
  return files.PrepareIndex(json::Encode(index) + "\n");
}

}  // namespace

Status DeleteImage(const Files& files, const std::string& image) {
  const Fd lock = TRY(files.LockIndex());
  const manifest::ImageIndex index = TRY(files.ReadIndex());
  const Entry entry = TRY(ChooseEntry(index, image));
  std::vector<manifest::Descriptor> other_entries = *index.Manifests;
  other_entries.erase(other_entries.begin() + static_cast<ptrdiff_t>(entry.position));

  const Blobs used = TRY(reachable(files, {entry.descriptor}));
  const Blobs kept = TRY(reachable(files, std::move(other_entries)));
  std::vector<digest::Digest> manifests, others;
  for (const auto& digest : used.manifests) {
    if (!kept.Contains(digest)) manifests.push_back(digest);
  }
  for (const auto& digest : used.others) {
    if (!kept.Contains(digest) && !used.manifests.contains(digest)) others.push_back(digest);
  }
  const auto new_index = TRY(indexWithout(files, entry));
  TRY(deleteBlobs(files, others));
  TRY(new_index->Commit());
  return deleteBlobs(files, manifests);
}

}  // namespace oci::layout
