// The text of references and of policy scopes.
#include "base/log.h"
#include "base/text.h"
#include "image/localstore/reference.h"
#include "storage/config/config.h"

namespace localstore {

namespace {

// Below this length imageWithPrefix does not ask the store at all: "ab" can only be a name, while
// "abc" may also begin an ID.
constexpr size_t kShortestPrefix = 3;

// The ID is checked as the encoded half of a SHA-256 digest, so only a complete one passes, never
// a prefix.
Status validateImageID(std::string_view id) { return digest::FromEncoded(digest::kSha256, id).Validate(); }

// The full ID of the one image whose ID begins with the text; empty when there is none.
std::string imageWithPrefix(storage::Store& store, std::string_view prefix) {
  if (prefix.size() < kShortestPrefix) return "";
  const Result<storage::Image> image = store.Image(std::string(prefix));
  // Names are looked up through store.Image too, so a hit is not enough: the ID found must itself
  // begin with the text.
  return image && image->ID.starts_with(prefix) ? image->ID : "";
}

// The name is a view into the text being split, which has to outlive it; the ID is a copy.
struct NameAndID {
  std::string_view name;
  std::string id;
};

// The text is normalized and given its default tag first, because images are looked up under full
// names. Text that does not parse counts as not stored.
bool isStoredName(storage::Store& store, std::string_view text) {
  const auto name = reference::ParseNormalizedNamed(text);
  return name && store.Image(reference::TagNameOnly(*name).String());
}

// "@" introduces a digest, which is a part of the name, or an ID. Without one, a stored name comes before the
// beginning of an ID: anybody can make an image whose ID begins like a name.
Result<NameAndID> splitOffID(storage::Store& store, std::string_view text) {
  // The last "@" is the one that counts: in "name@digest@ID" the ID is cut off and the digest
  // stays with the name.
  const size_t at = text.rfind('@');
  if (at == text.npos) {
    // Text with a colon cannot begin an ID, so the store is not searched for it.
    std::string id = text.find(':') == text.npos ? imageWithPrefix(store, text) : "";
    return id.empty() || isStoredName(store, text) ? NameAndID{text, ""} : NameAndID{"", std::move(id)};
  }
  const std::string_view suffix = text.substr(at + 1);
  if (suffix.empty()) {
    return Errorf("empty trailing digest or ID in {}: {}", Quote(text), Wrap(ErrBadStorageReference));
  }
  if (digest::Parse(suffix)) return NameAndID{text, ""};
  // A full ID is taken without asking the store, so it may belong to an image that is not there. A
  // shorter one must lead to an existing image.
  std::string id = validateImageID(suffix) ? std::string(suffix) : imageWithPrefix(store, suffix);
  if (id.empty()) {
    return Errorf("{} does not look like an image ID or digest: {}", Quote(suffix),
                  Wrap(ErrBadStorageReference));
  }
  return NameAndID{text.substr(0, at), std::move(id)};
}

// "driver@location" or "location".
struct DriverAndLocation {
  std::string_view driver, location;
};
Result<DriverAndLocation> splitOffDriver(std::string_view specifier) {
  const CutResult cut = Cut(specifier, "@");
  // Empty text, "@/root" and "overlay@" all fail here; "/root" passes with an empty driver.
  if (cut.before.empty() || (cut.found && cut.after.empty())) return ErrBadStorageReference;
  return cut.found ? DriverAndLocation{cut.before, cut.after} : DriverAndLocation{"", specifier};
}

}  // namespace

StoreTransport& Transport() {
  static StoreTransport transport;
  return transport;
}

Result<StorePtr> StoreTransport::GetStore() const {
  const std::lock_guard lock(mutex_);
  // The default store is opened at the first need and kept. The lock is held throughout, so
  // simultaneous first calls open it once; after a failure store_ stays null and the next call
  // tries again.
  if (store_) return store_;
  storage::StoreOptions options = TRY(storage::config::DefaultStoreOptions());
  options.UIDMap = default_uid_map_;
  options.GIDMap = default_gid_map_;
  store_ = TRY(storage::GetStore(std::move(options)));
  return store_;
}

StorePtr StoreTransport::GetStoreIfSet() const {
  const std::lock_guard lock(mutex_);
  return store_;
}

// Setting null makes the next GetStore open the default store.
void StoreTransport::SetStore(StorePtr store) {
  const std::lock_guard lock(mutex_);
  store_ = std::move(store);
}

// "driver@/graph/root+/run/root:option,option"
Result<StorePtr> StoreTransport::openSpecifiedStore(std::string_view specifier) const {
  const DriverAndLocation parts = TRY(splitOffDriver(specifier));
  // "overlay@/g+/r:a,b" gives the driver overlay, the graph root /g, the run root /r and the
  // options a and b.
  const CutResult location = Cut(parts.location, ":");
  const CutResult roots = Cut(location.before, "+");
  for (const std::string_view root : {roots.before, roots.after}) {
    // An empty root passes, since the run root may be left out.
    if (!root.empty() && !root.starts_with('/')) return ErrRelativeStorePath;
  }
  storage::StoreOptions options;
  options.GraphRoot = roots.before;
  options.RunRoot = roots.after;
  options.GraphDriverName = parts.driver;
  if (location.found) options.GraphDriverOptions = Split(location.after, ",");
  options.UIDMap = default_uid_map_;
  options.GIDMap = default_gid_map_;
  // The opened store goes to the caller only; store_ keeps what it had.
  return storage::GetStore(std::move(options));
}

Result<ImageReferencePtr> StoreTransport::ParseReference(std::string_view text) const {
  if (!text.starts_with('[')) return ParseStoreReference(TRY(GetStore()), text);
  const CutResult cut = Cut(text.substr(1), "]");
  if (!cut.found) return ErrBadStorageReference;
  return ParseStoreReference(TRY(openSpecifiedStore(cut.before)), cut.after);
}

Result<ImageReferencePtr> StoreTransport::ParseStoreReference(const StorePtr& store,
                                                              std::string_view text) const {
  if (text.empty()) return Errorf("{} is an empty reference: {}", Quote(text), Wrap(ErrBadStorageReference));
  if (text.starts_with('[')) {
    const CutResult cut = Cut(text, "]");
    if (!cut.found) {
      return Errorf("store specifier in {} did not end: {}", Quote(text), Wrap(ErrBadStorageReference));
    }
    // The specifier is dropped without being compared: the store passed in is the one used.
    text = cut.after;
  }
  NameAndID parts = TRY(splitOffID(*store, text));
  std::optional<reference::Named> named;
  if (!parts.name.empty()) {
    // The default tag has to be added here, because NewStoreReference refuses a name with neither
    // tag nor digest.
    named = reference::TagNameOnly(
        TRY(reference::ParseNormalizedNamed(parts.name), "parsing named reference {}", Quote(parts.name)));
  }
  ImageReferencePtr parsed = TRY(NewStoreReference(store, std::move(named), std::move(parts.id)));
  LogDebug("parsed reference into {}", Quote(parsed->StringWithinTransport()));
  return parsed;
}

Result<ImageReferencePtr> StoreTransport::NewStoreReference(const StorePtr& store,
                                                            std::optional<reference::Named> name,
                                                            std::string id) const {
  // "[/g]" with nothing after it ends here, with neither name nor ID.
  if (!name && id.empty()) return ErrBadStorageReference;
  if (name && reference::IsNameOnly(*name)) {
    return Errorf("reference {} has neither a tag nor a digest: {}", name->String(),
                  Wrap(ErrBadStorageReference));
  }
  // An empty ID fails validation too, but it only means a reference by name, so that failure is
  // ignored.
  if (const Status valid = validateImageID(id); !id.empty() && !valid) {
    return Errorf("invalid ID value {}: {}: {}", Quote(id), valid.error(), Wrap(ErrBadStorageReference));
  }
  // Each reference gets a transport of its own, tied to its store, so a later SetStore on this one
  // does not redirect it.
  auto own = std::make_shared<StoreTransport>();
  own->SetStore(store);
  own->SetDefaultUIDMap(default_uid_map_);
  own->SetDefaultGIDMap(default_gid_map_);
  return std::make_shared<storageReference>(std::move(own), std::move(name), std::move(id));
}

// "[driver@/graph/root]name@digest@ID", of which only the root is needed.
Status StoreTransport::ValidatePolicyConfigurationScope(std::string_view scope) const {
  if (!scope.starts_with('[')) return ErrBadStorageReference;
  const CutResult store = Cut(scope.substr(1), "]");
  if (!store.found) return ErrBadStorageReference;
  if (!TRY(splitOffDriver(store.before)).location.starts_with('/')) return ErrRelativeStorePath;

  const CutResult name = Cut(store.after, "@");
  // Whatever stands before the first "@" is not checked, and "[/g]" alone is a valid scope.
  if (!name.found) return {};
  // With two "@" the order is fixed: a digest, then a full ID. With one, either may follow.
  if (const CutResult both = Cut(name.after, "@"); both.found) {
    TRY(digest::Parse(both.before));
    return validateImageID(both.after);
  }
  const Result<digest::Digest> as_digest = digest::Parse(name.after);
  const Status as_id = validateImageID(name.after);
  if (as_digest || as_id) return {};
  return Errorf("{} is neither a valid digest({}) nor a valid ID({})", name.after, as_digest.error(),
                as_id.error());
}

Result<storage::Image> StoreTransport::GetImage(const ImageReference& reference) const {
  // The search runs in this transport's store, whichever store the reference was made with.
  return GetStoreImage(*TRY(GetStore()), reference);
}

Result<storage::Image> StoreTransport::GetStoreImage(storage::Store& store,
                                                     const ImageReference& reference) const {
  if (const auto name = reference.DockerReference()) {
    // A failed lookup by name is not final: the reference may still resolve by other means below.
    if (auto image = store.Image(name->String())) return image;
  }
  if (const auto* own = dynamic_cast<const storageReference*>(&reference)) {
    if (auto image = own->resolveImage({})) return image;
  }
  return storage::ErrImageNotKnown;
}

}  // namespace localstore
