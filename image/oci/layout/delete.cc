// Which blobs go with an image: those that it reaches and no other entry of the index does. Indexes nest, so
// both sets are found by walking from manifest to manifest; each is read once, however often and by whomever
// it is listed.
//
// The order keeps the layout usable whatever fails: first the new index is written, but not yet put in place,
// then the layers and configurations go, then the entry, and only when nothing names them any more the
// manifests, which the next deletion would have to read. Once files go, the context is asked no more.
#include <unistd.h>

#include <algorithm>
#include <map>
#include <set>
#include <span>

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

// What manifests and indexes of all formats refer to.
struct Content {
  struct Layer {
    digest::Digest sum;
    static constexpr auto JsonFields() { return std::tuple(json::Field("blobSum", &Layer::sum)); }
  };
  std::vector<manifest::Descriptor> manifests;
  std::optional<manifest::Descriptor> config;
  std::vector<manifest::Descriptor> layers;
  std::vector<Layer> schema1_layers;
  static constexpr auto JsonFields() {
    using T = Content;
    return std::tuple(json::Field("manifests", &T::manifests), json::Field("config", &T::config),
                      json::Field("layers", &T::layers), json::Field("fsLayers", &T::schema1_layers));
  }
};

Result<Blobs> reachable(const Context& ctx, const Files& files,
                        std::span<const manifest::Descriptor> entries) {
  Blobs blobs;
  std::set<std::pair<digest::Digest, std::string>> seen;
  std::vector<std::pair<digest::Digest, std::string>> waiting;
  const auto add = [&](std::span<const manifest::Descriptor> listed) {
    for (const auto& entry : listed) {
      const auto [added, is_new] = seen.emplace(entry.Digest, entry.MediaType);
      if (is_new) waiting.push_back(*added);
    }
  };
  add(entries);
  while (!waiting.empty()) {
    TRY(ctx.Check());
    const auto [digest, type] = std::move(waiting.back());
    waiting.pop_back();
    if (manifest::NormalizedMIMEType(type) != type) {
      return Errorf("unsupported mediaType in index: {}", Quote(type));
    }
    const auto content = TRY(json::DecodeFirst<Content>(TRY(files.ReadManifest(digest))));
    if (manifest::MIMETypeIsMultiImage(type)) {
      for (const auto& listed : content.manifests) {  // of which a copy may have left some out
        const Status there = Exists(TRY(files.BlobPath(listed.Digest)));
        if (there || !IsNotExist(there.error())) add({&listed, 1});
      }
    } else {
      if (content.config) blobs.others.insert(content.config->Digest);
      for (const auto& layer : content.layers) blobs.others.insert(layer.Digest);
      for (const auto& layer : content.schema1_layers) blobs.others.insert(layer.sum);
    }
    blobs.manifests.insert(digest);
  }
  return blobs;
}

// Deletes what is the layout's own: nothing from a directory that other layouts share, nor behind a link,
// which leads to another's blobs. Returns whether that was all.
Result<bool> deleteBlobs(const Files& files, const std::vector<digest::Digest>& digests) {
  const Files own(TRY(RealPath(files.Directory())), "");
  std::map<std::string, bool> is_own;  // by folder
  bool all = true;
  for (const digest::Digest& digest : digests) {
    const std::string path = TRY(own.BlobPath(digest)), folder = path::Dir(path);
    const auto [known, is_new] = is_own.try_emplace(folder, true);
    if (is_new) {
      const bool shared =
          files.HasSharedBlobs() && IsSameFile(folder, path::Dir(TRY(files.BlobPath(digest))));
      known->second = !shared && RealPath(folder).value_or(folder) == folder;
    }
    all &= known->second;
    if (!known->second) continue;
    LogDebug("Deleting blob at {}", Quote(path));
    if (unlink(path.c_str()) && errno != ENOENT) return MakeSystemError(errno, "remove", path);
  }
  return all;
}

// The index as it will be. Another process may have changed it in the meantime.
Result<std::unique_ptr<AtomicFileWriter>> indexWithout(const Files& files, const manifest::Descriptor& entry,
                                                       size_t position) {
  manifest::ImageIndex index = TRY(files.ReadIndex());
  auto& entries = index.Manifests.emplace(index.Manifests.value_or(std::vector<manifest::Descriptor>()));
  auto found = entries.begin() + static_cast<ptrdiff_t>(std::min(position, entries.size()));
  if (found == entries.end() || *found != entry) found = std::find(entries.begin(), entries.end(), entry);
  if (found == entries.end()) {
    return Errorf("the image was removed from {} by somebody else", Quote(files.IndexPath()));
  }
  entries.erase(found);
  return files.PrepareIndex(json::Encode(index) + "\n");
}

}  // namespace

Status DeleteImage(const Context& ctx, const Files& files, const std::string& image) {
  const Fd lock = TRY(files.LockIndex(ctx));
  manifest::ImageIndex index = TRY(files.ReadIndex());
  const size_t position = TRY(ChooseEntry(index, image));
  const manifest::Descriptor entry = std::move((*index.Manifests)[position]);
  index.Manifests->erase(index.Manifests->begin() + static_cast<ptrdiff_t>(position));

  const Blobs used = TRY(reachable(ctx, files, {&entry, 1}));
  const Blobs kept = TRY(reachable(ctx, files, *index.Manifests));
  std::vector<digest::Digest> manifests, others;
  for (const auto& digest : used.manifests) {
    if (!kept.Contains(digest)) manifests.push_back(digest);
  }
  for (const auto& digest : used.others) {
    if (!kept.Contains(digest) && !used.manifests.contains(digest)) others.push_back(digest);
  }
  index = {};  // it may be large, and is read anew
  const auto new_index = TRY(indexWithout(files, entry, position));
  TRY(deleteBlobs(files, others));
  TRY(new_index->Commit());
  if (!TRY(deleteBlobs(files, manifests))) {
    LogWarning("The blobs of {} stay: other layouts may need them", Quote(files.Directory()));
  }
  return {};
}

}  // namespace oci::layout
