/*
 * Turns a reference into text, into the scopes of a policy, and into the stored image that it
 * stands for. The texts join the location of the store with the name and the ID. A lookup goes by
 * the ID if there is one and otherwise through findByName; resolveImage then checks the repository
 * and settles which digest the image is known by, and deletion builds on its result. The free
 * functions at the end make the keys of stored manifests and signatures, read DiffIDs from a
 * configuration and open a layer as a plain stream.
 */
#include "image/localstore/reference.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "image/manifest/config.h"
#include "image/manifest/list.h"
#include "image/manifest/manifest.h"
#include "image/transports/blobs.h"

namespace localstore {

namespace {

// Of an OCI or schema 2 configuration, whose other members differ.
struct RootFSOnly {
  manifest::RootFS RootFS;
  static constexpr auto JsonFields() { return std::tuple(Field("rootfs", &RootFSOnly::RootFS)); }
};

// Compares repositories only, so a tag or a digest plays no part: an image named app:1 matches
// app:2. A stored name that does not parse counts as no match.
bool imageMatchesRepo(const storage::Image& image, const reference::Named& wanted) {
  return std::ranges::any_of(image.Names, [&](const std::string& text) {
    const auto name = reference::ParseNormalizedNamed(text);
    return name && name->Name() == wanted.Name();
  });
}

// Success when the digest is that of a list, and the image is the list's instance for the wanted platform.
Status multiArchImageMatchesSystemContext(storage::Store& store, const storage::Image& image,
                                          const digest::Digest& digest, const SystemContext& sys) {
  const std::string text = TRY(store.ImageBigData(image.ID, TRY(manifestBigDataKey(digest))));
  const std::string type = manifest::GuessMIMEType(text);
  // The digest may be that of the image's own manifest, and then there is no choice to make.
  if (!manifest::MIMETypeIsMultiImage(type)) return Errorf("not a list");
  const digest::Digest instance = TRY(TRY(manifest::ListFromBlob(text, type))->ChooseInstance(sys));
  // Only the presence of the item counts: the image is the chosen instance if it holds that
  // instance's manifest.
  TRY(store.ImageBigData(image.ID, TRY(manifestBigDataKey(instance))));
  return {};
}

}  // namespace

storageReference::storageReference(std::shared_ptr<const StoreTransport> transport,
                                   std::optional<reference::Named> named, std::string id)
    : transport_(std::move(transport)),
      store_(transport_->GetStoreIfSet()),
      named_(std::move(named)),
      id_(std::move(id)) {}

std::shared_ptr<const storageReference> storageReference::WithID(std::string id) const {
  return std::make_shared<storageReference>(transport_, named_, std::move(id));
}

// ---- Text ----

std::string storageReference::nameAndID() const {
  // Gives "name:tag@ID" with both parts, and "@ID" without a name.
  return (named_ ? named_->String() : "") + (id_.empty() ? "" : "@" + id_);
}

// Leaves out the run root and the options, so a policy's scopes do not depend on them.
std::string storageReference::policyStore() const {
  return fmt::format("[{}@{}]", store_->GraphDriverName(), store_->GraphRoot());
}

std::string storageReference::storeName() const {
  const std::vector<std::string>& options = store_->GraphOptions();
  return fmt::format("[{}@{}+{}{}]", store_->GraphDriverName(), store_->GraphRoot(), store_->RunRoot(),
                     options.empty() ? "" : ":" + Join(options, ","));
}

std::string storageReference::StringWithinTransport() const { return storeName() + nameAndID(); }

std::string storageReference::NameOf(const storage::Image& image) const {
  // The store of storage.conf may have settings that its name does not tell.
  const std::string store = localstore::Transport().GetStoreIfSet() == store_ ? "" : storeName();
  return fmt::format("{}:{}{}@{}", kTransportName, store, image.Names.empty() ? "" : image.Names[0],
                     image.ID);
}

std::string storageReference::PolicyConfigurationIdentity() const { return policyStore() + nameAndID(); }

// Goes from the narrowest scope to the widest. For docker.io/library/app:1 with an ID: the full
// name, docker.io/library/app, docker.io/library, docker.io, each after the store, then the store
// alone and last its graph root without the driver. Without an ID the full name is left out, since
// it is already the identity.
std::vector<std::string> storageReference::PolicyConfigurationNamespaces() const {
  const std::string store = policyStore();
  std::vector<std::string> scopes;
  if (named_) {
    const std::string repository = named_->Name();
    if (!id_.empty()) scopes.push_back(store + named_->String());
    if (named_->Tag() && named_->Digest()) scopes.push_back(store + repository + ":" + *named_->Tag());
    for (size_t end = repository.size(); end != repository.npos; end = repository.rfind('/', end - 1)) {
      scopes.push_back(store + repository.substr(0, end));
    }
  }
  scopes.push_back(store);
  scopes.push_back("[" + store_->GraphRoot() + "]");
  return scopes;
}

// ---- The image ----

// By the whole name; else by its digest, which several instances of one list may share.
std::optional<storage::Image> storageReference::findByName(const SystemContext& sys) const {
  // A failure to read counts as a miss here; resolveImage tells the two apart afterwards.
  if (auto image = store_->Image(named_->String())) return std::move(*image);
  if (!named_->Digest()) return std::nullopt;
  const digest::Digest& digest = *named_->Digest();
  std::optional<storage::Image> chosen;
  for (storage::Image& image : store_->ImagesByDigest(digest).value_or(std::vector<storage::Image>())) {
    if (!imageMatchesRepo(image, *named_)) continue;
    // The first image of the repository is the fallback, and a later one replaces it only if it is
    // the instance for the platform. From arm64, amd64 and s390x with amd64 wanted, arm64 is taken
    // first and then replaced by amd64, which s390x does not displace.
    if (!chosen || multiArchImageMatchesSystemContext(*store_, image, digest, sys)) chosen = std::move(image);
  }
  return chosen;
}

Result<storage::Image> storageReference::resolveImage(const SystemContext& sys) const {
  std::optional<storage::Image> image;
  if (!id_.empty()) {
    // An ID settles the lookup: if it is not found, the name is not tried.
    image = TRY(store_->Image(id_), "reading image {}", Quote(id_));
  } else if (!(image = findByName(sys))) {
    const std::string problem = Quote(StringWithinTransport()) + " does not resolve to an image ID";
    LogDebug("reference {}", problem);
    // A store that cannot be read has not said that it lacks the image.
    if (const auto readable = store_->Images(); !readable) return readable.error();
    return Errorf("reference {}: {}", problem, Wrap(ErrImageNotInStore));
  }
  // A name given along with an ID must agree with it in the repository.
  if (named_ && !imageMatchesRepo(*image, *named_)) {
    LogError("no image matching reference {} found", Quote(WithID(image->ID)->StringWithinTransport()));
    return ErrImageNotInStore;
  }
  // The image's own manifest gives the digest, unless the name has one that the image is known by.
  // That one comes last and wins, so a reference by a list's digest keeps to the list.
  if (const auto own = image->BigDataDigests.find(kManifestKey); own != image->BigDataDigests.end()) {
    image->Digest = own->second;
  }
  if (named_ && named_->Digest() && std::ranges::count(image->Digests, *named_->Digest()) > 0) {
    image->Digest = *named_->Digest();
  }
  return std::move(*image);
}

Status storageReference::DeleteImage(const Context&, const SystemContext& sys) const {
  // Resolving first means that an ID paired with the name of another repository deletes nothing.
  const storage::Image image = TRY(resolveImage(sys));
  const std::vector<std::string> layers = TRY(store_->DeleteImage(image.ID, true));
  LogDebug("deleted image {}", Quote(image.ID));
  for (const std::string& layer : layers) LogDebug("deleted layer {}", Quote(layer));
  return {};
}

// ---- Items and streams ----

Result<std::string> manifestBigDataKey(const digest::Digest& digest) {
  // A malformed digest ends here and never becomes part of a key.
  TRY(digest.Validate());
  return "manifest-" + digest.String();
}

Result<std::string> signatureBigDataKey(const digest::Digest& instance) {
  TRY(instance.Validate());
  // Only the hex part goes into this key, whereas the key of a manifest has the algorithm too.
  return fmt::format("signature-{}", instance.Encoded());
}

// These are the configuration's own statements; nothing here compares them with the layers.
Result<std::vector<digest::Digest>> claimedDiffIDs(std::string_view config) {
  return TRY(json::Decode<RootFSOnly>(config)).RootFS.DiffIDs;
}

Result<std::unique_ptr<Reader>> plainDiff(const Context& ctx, storage::Store& store,
                                          const std::string& layer) {
  // A context that has already ended stops the call before the store starts on the stream.
  TRY(ctx.Check());
  return WhileRunning(ctx, ReadAhead(TRY(store.Diff("", layer, {.Compression = codec::Format::kNone}))));
}

}  // namespace localstore
