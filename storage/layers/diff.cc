// A layer's stream comes from the first of three sources that has it: the blob of an additional layer store,
// the tar-split file with the layer's files, or the driver, which packs the tree anew and so gives other
// bytes than the layer was made of.
#include "base/log.h"
#include "storage/archive/compression.h"
#include "storage/layers/layers.h"
#include "storage/tarsplit/tarsplit.h"

namespace storage::layers {

namespace {

using Stream = std::unique_ptr<Reader>;

Result<Stream> compress(Stream source, archive::Compression compression) {
  // Without compression the source is handed back as it is, with no stage in between.
  if (compression == archive::Compression::kNone) return source;
  // A format that cannot be written fails here, not at the first read.
  StringWriter nowhere;
  TRY(archive::CompressStream(nowhere, compression));
  // The lambda owns the source, so the stream that is returned depends on nothing from the caller.
  return Produce({}, [source = std::move(source), compression](const Context&, Writer& to) -> Status {
    const auto compressor = TRY(archive::CompressStream(to, compression));
    TRY(Copy(*compressor, *source));
    // A compressor writes the end of its format when it is closed, so an error from here has to
    // fail the stream.
    return compressor->Close();
  });
}

// Null unless an additional layer store serves the layer. It is released with the last pointer.
std::shared_ptr<drivers::AdditionalLayer> findAdditionalLayer(drivers::Driver& driver,
                                                              const std::string& id) {
  auto* stores = dynamic_cast<drivers::AdditionalLayerStoreDriver*>(&driver);
  if (!stores) return nullptr;
  auto found = stores->LookupAdditionalLayerByID(id);
  // A failed lookup counts the same as a layer that is not there, and the callers go on without
  // the additional store.
  if (!found || !*found) return nullptr;
  // Ownership passes from the lookup's result to the shared pointer, whose deleter calls Release
  // before it frees the object.
  return {found->release(), [](drivers::AdditionalLayer* layer) {
            layer->Release();
            delete layer;
          }};
}

Result<Stream> blobAs(drivers::AdditionalLayer& additional, archive::Compression compression) {
  const Layer info = TRY(ReadLayerInfo(additional));
  Stream blob = TRY(additional.Blob());
  // When the format already fits, the blob goes out byte for byte. A gzip blob that is wanted as
  // zstd is decompressed and compressed anew, and one that is wanted plain is only decompressed,
  // since compress then returns its source.
  if (info.CompressionType == compression) return blob;
  Stream plain = TRY(archive::DecompressStream({}, *blob));
  // The decompressor still reads from the blob, so the blob is tied to the plain stream and lives
  // as long as it does.
  return compress(WithOwner(std::move(plain), std::move(blob)), compression);
}

// The files of a layer that is mounted for as long as this lives.
class simpleGetCloser : public drivers::FileGetCloser {
 public:
  // The caller must have mounted the layer already. This object takes over that one mount and
  // gives it back in its destructor, so the store has to outlive it.
  simpleGetCloser(LayerStore& store, std::string id) : store_(store), id_(std::move(id)) {}
  ~simpleGetCloser() override {
    // The descriptor is closed first, because an open one inside the mount would keep it busy and
    // the unmount would fail.
    root_ = Fd();
    const auto unmounted = store_.unmount(id_, /*force=*/false, /*conditional=*/false);
    // A destructor has no way to return the error, so it is logged.
    if (!unmounted) LogError("closing file-getter: {}", unmounted.error());
  }
  Status OpenRoot(const std::string& mount_point) {
    root_ = TRY(Open(mount_point, O_PATH | O_DIRECTORY));
    return {};
  }
  Result<Stream> Get(const std::string& path) override {
    return std::make_unique<FileReader>(TRY(OpenRegularInRoot(root_.Get(), path)), path);
  }

 private:
  LayerStore& store_;
  const std::string id_;
  Fd root_;
};

}  // namespace

// A parent that is not known stands for the layer's own.
Result<drivers::DiffSides> LayerStore::findParentAndLayer(const std::string& from, const std::string& to,
                                                          const idtools::IDMappings& shift) const {
  const Layer& layer = *TRY(find(to));
  const bool shifted = isShifted(layer, shift);
  // Starting from the layer's own parent, take a layer C on B. An empty "from" gives B, the name
  // of a known layer A gives A's ID, and an unknown name ends up at B again.
  drivers::DiffSides sides{.ID = layer.ID,
                           .Mappings = shifted ? shift : MappingsOf(layer),
                           .Parent = from.empty() ? layer.Parent : from,
                           .MountLabel = layer.MountLabel,
                           .Shifted = shifted};
  // A layer without a parent is compared with nothing, so there are no parent mappings to fill in.
  if (sides.Parent.empty()) return sides;
  const Layer* parent = lookup(sides.Parent);
  if (!parent) parent = lookup(layer.Parent);
  // If the layer's own parent is unknown as well, the name stays as it was given and the parent
  // mappings keep their default.
  if (parent) {
    sides.Parent = parent->ID;
    sides.ParentMappings = MappingsOf(*parent);
  }
  return sides;
}

Result<std::vector<archive::Change>> LayerStore::Changes(const std::string& from, const std::string& to,
                                                         const idtools::IDMappings& shift) const {
  return driver_->Changes(TRY(findParentAndLayer(from, to, shift)));
}

Result<int64_t> LayerStore::DiffSize(const std::string& from, const std::string& to,
                                     const idtools::IDMappings& shift) const {
  return driver_->DiffSize(TRY(findParentAndLayer(from, to, shift)));
}

Result<Stream> LayerStore::Diff(const std::string& from, const std::string& to, const DiffOptions& options,
                                const idtools::IDMappings& shift) {
  const drivers::DiffSides sides = TRY(findParentAndLayer(from, to, shift));
  // The pointer is not null here, as findParentAndLayer has just found the layer and returned its
  // ID.
  const Layer& layer = *byid(sides.ID);
  // Unless the caller asks for a format, the stream comes in the one that the layer was applied
  // in.
  const archive::Compression compression = options.Compression.value_or(layer.CompressionType);
  // The blob and the tar-split file describe the layer against its own parent. Against any other
  // parent the driver has to compare the trees.
  if (sides.Parent != layer.Parent) return compress(TRY(driver_->Diff(sides)), compression);
  if (const auto additional = findAdditionalLayer(*driver_, layer.ID)) {
    // The additional layer is tied to the stream, so it is released when the reader is done and
    // not at the end of this block.
    return WithOwner(TRY(blobAs(*additional, compression)), additional);
  }
  return compress(TRY(plainDiff(sides)), compression);
}

bool LayerStore::HasStream(const std::string& id) const {
  const Layer* layer = lookup(id);
  if (!layer) return false;
  // A tar-split file holds no file contents, so the driver must have the files too. An error from
  // the driver counts as no. A layer that has neither this file nor an additional store gives
  // false, although Diff could still have the driver pack it.
  if (::Exists(tspath(layer->ID))) return driver_->HasFiles(layer->ID).value_or(false);
  return findAdditionalLayer(*driver_, layer->ID) != nullptr;
}

// Of a layer against its own parent.
Result<Stream> LayerStore::plainDiff(const drivers::DiffSides& sides) {
  auto tar_split = OpenFile(tspath(sides.ID));
  // Only a missing file leads to the driver. Any other error in opening it is returned by the TRY
  // on the next line.
  if (!tar_split && IsNotExist(tar_split.error())) return driver_->Diff(sides);
  Stream entries = TRY(codec::Decompress({}, codec::Format::kGzip, TRY(std::move(tar_split))));

  auto getter = newFileGetter(sides.ID);
  if (!getter) return ListErrors({Errorf("creating file-getter: {}", Wrap(getter.error()))}).error();
  const std::shared_ptr<drivers::FileGetCloser> files = std::move(*getter);
  // The lambda refers to the getter without owning it. That holds because WithOwner keeps the
  // getter alive with the stream, and with it the mount that it may stand on.
  const auto get = [&files = *files](const std::string& name) { return files.Get(name); };
  return WithOwner(tarsplit::Assemble(std::move(entries), get), files);
}

Result<std::unique_ptr<drivers::FileGetCloser>> LayerStore::newFileGetter(const std::string& id) {
  if (auto* driver = dynamic_cast<drivers::DiffGetterDriver*>(driver_.get())) {
    // A driver may answer with no getter and no error. The layer is then mounted as for drivers
    // that lack the interface.
    if (auto getter = TRY(driver->DiffGetter(id))) return getter;
  }
  const std::string mount_point = TRY(Mount(id, {.Options = {"ro"}}));
  // The getter is made before the root is opened, so that its destructor takes the mount back if
  // OpenRoot fails.
  auto getter = std::make_unique<simpleGetCloser>(*this, id);
  TRY(getter->OpenRoot(mount_point));
  return getter;
}

}  // namespace storage::layers
