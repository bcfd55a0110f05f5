// The local store: layers, images and containers in one directory that any number of threads and processes
// use at once. This is the one object behind it. It holds the graph driver and the record stores, takes their
// locks, and does everything that spans more than one record. The transport (image/localstore) and partial
// retrieval (storage/chunked) call it.
//
// Locks are taken in this order and released in reverse. None nests, not even one for reading:
//
//   storage.lock (the graph lock) -> userns.lock -> the primary layer store -> the read-only layer stores
//                -> the primary image store -> the other image stores -> the container store
//
// No method returns with a lock held, except Diff. An identifier is an ID, a name or a unique prefix of an
// ID; the primary stores are asked first, then the additional ones. Failures are those of
// storage/types/errors.h.
//
//   store.cc    opening, settings, shutdown         lookup.cc       finding and listing records
//   state.cc    what is open, and its locks         names.cc        names and metadata
//   create.cc   new layers and images               big_data.cc     items and sizes
//   content.cc  diffs, mounts, staged layers        directories.cc  the caller's own files
//   delete.cc   what a deletion takes along         container.cc    new containers and their ID maps
//   check.cc    finding damage                      repair.cc       deleting what is damaged
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "storage/drivers/driver.h"
#include "storage/types/errors.h"
#include "storage/types/options.h"
#include "storage/types/records.h"

namespace storage {

namespace lockfile {
class LockFile;
}
class StoreState;

struct ApplyStagedLayerOptions {
  std::string ID;
  std::string ParentLayer;
  std::vector<std::string> Names;
  std::string MountLabel;
  bool Writeable = false;
  storage::LayerOptions LayerOptions;
  const drivers::DriverWithDifferOutput* DiffOutput = nullptr;  // borrowed for the call
  drivers::ApplyDiffWithDifferOpts DiffOptions;
  // A layer that has the ID already is left as it is, and the answer is ErrIDInUse. Otherwise its content is
  // replaced.
  bool KeepExisting = false;
};

// A layer that an additional layer store offers. Destroying it hands it back.
class AdditionalLayer {
 public:
  virtual ~AdditionalLayer() = default;
  virtual Result<Layer> PutAs(const std::string& id, const std::string& parent,
                              const std::vector<std::string>& names) = 0;
  virtual digest::Digest TOCDigest() const = 0;
  virtual int64_t CompressedSize() const = 0;
};

struct CheckOptions {
  std::optional<std::chrono::nanoseconds> LayerUnreferencedMaximumAge;  // absent: 24 hours
  bool LayerDigests = true;
  bool LayerMountable = true;
  bool LayerContents = false;  // compare the mounted files with the streams; needs LayerDigests
  bool LayerData = true;
  bool ImageData = true;
  bool ContainerData = true;
};

struct CheckReport {
  using Findings = std::map<std::string, std::vector<Error>>;  // by ID; only those with a fault
  Findings Layers, ROLayers, Images, ROImages, Containers;
  // For Repair, which removes children before their parents.
  std::map<std::string, std::string> layerParentsByLayerID;
  std::map<std::string, int64_t> layerOrder;
};

struct RepairOptions {
  bool RemoveContainers = true;
};

// The host's owners of the directories above a mount point that the layer's maps do not cover; ascending.
struct ParentOwners {
  std::vector<int64_t> UIDs, GIDs;
};

class Store {
 public:
  using NameList = std::vector<std::string>;

  // ---- Settings: no lock, no failure ----

  const std::string& RunRoot() const;
  const std::string& GraphRoot() const;
  const std::string& GraphDriverName() const;
  const std::string& ImageStore() const;
  bool TransientStore() const;
  const std::vector<std::string>& GraphOptions() const;
  const std::map<std::string, std::string>& PullOptions() const;
  const idtools::IDMapList& UIDMap() const;
  const idtools::IDMapList& GIDMap() const;

  Result<std::shared_ptr<drivers::Driver>> GraphDriver();
  // A lock of the caller's own for one digest, not taken yet.
  Result<std::shared_ptr<lockfile::LockFile>> GetDigestLock(const digest::Digest& digest);
  Result<drivers::StatusRows> Status();
  drivers::StatusRows Version() const;

  // ---- Creation. An empty ID asks for a random one ----

  struct NewLayer {
    storage::Layer layer;
    int64_t size = 0;  // as the driver reports the applied stream
  };
  // `diff` is a tar stream, compressed or not, and is read to its end; null makes an empty layer. With
  // ErrIDInUse comes the layer that has the ID: see ValueOf.
  Result<NewLayer> PutLayer(const std::string& id, const std::string& parent, const NameList& names,
                            const std::string& mount_label, bool writeable, const LayerOptions& options,
                            Reader* diff);
  Result<storage::Layer> CreateLayer(const std::string& id, const std::string& parent, const NameList& names,
                                     const std::string& mount_label, bool writeable,
                                     const LayerOptions& options = {});
  Result<storage::Image> CreateImage(const std::string& id, const NameList& names,
                                     const std::string& top_layer, const std::string& metadata,
                                     const ImageOptions& options = {});
  Result<storage::Container> CreateContainer(const std::string& id, const NameList& names,
                                             const std::string& image, const std::string& layer_id,
                                             const std::string& metadata,
                                             const ContainerOptions& options = {});

  // ---- The content of layers. An empty `from` is the parent of `to` ----

  Result<int64_t> ApplyDiff(const std::string& to, Reader& diff);
  Result<std::vector<archive::Change>> Changes(const std::string& from, const std::string& to);
  // Against its parent, the very stream that the layer was made of. The stream holds the layer store's write
  // lock until it is destroyed, by any thread; its holder calls no other method meanwhile.
  Result<std::unique_ptr<Reader>> Diff(const std::string& from, const std::string& to,
                                       const DiffOptions& options = {});
  // Whether there is such a stream. Some partial pulls leave a layer without one: Diff packs its tree anew
  // then, and the result does not stand for the layer on any other parent.
  Result<bool> HasStream(const std::string& id);
  Result<int64_t> DiffSize(const std::string& from, const std::string& to);

  // Of a container or a layer. Mounts are counted; the Unmount calls tell whether one is left.
  Result<std::string> Mount(const std::string& id, const std::string& mount_label);
  Result<int64_t> Mounted(const std::string& id);
  Result<bool> Unmount(const std::string& id, bool force);
  Result<std::string> MountImage(const std::string& id, const std::vector<std::string>& mount_options,
                                 const std::string& mount_label);
  Result<bool> UnmountImage(const std::string& id, bool force);

  // ---- Staged layers: ErrOperationNotSupported unless the driver is a DriverWithDiffer ----

  // With an empty `to` the differ fills a staging directory, and no lock is held while it does. The caller
  // then owes ApplyStagedLayer or CleanupStagedLayer.
  Result<drivers::DriverWithDifferOutput> ApplyDiffWithDiffer(const std::string& to,
                                                              const drivers::ApplyDiffWithDifferOpts& options,
                                                              drivers::Differ& differ);
  Result<storage::Layer> ApplyStagedLayer(const ApplyStagedLayerOptions& options);
  ::Status CleanupStagedLayer(const drivers::DriverWithDifferOutput& output);
  // Where the own files of a layer of the primary store lie.
  Result<std::string> DifferTarget(const std::string& id);

  // ---- Records. Layer and the lookups by digest pass over incomplete layers; Layers lists them ----

  Result<storage::Layer> Layer(const std::string& id);
  Result<storage::Image> Image(const std::string& id);
  Result<storage::Container> Container(const std::string& id);
  Result<std::vector<storage::Layer>> Layers();
  Result<std::vector<storage::Image>> Images();
  Result<std::vector<storage::Container>> Containers();
  Result<storage::Container> ContainerByLayer(const std::string& layer);
  Result<std::string> ContainerLayerID(const std::string& id);
  Result<std::vector<storage::Image>> ImagesByTopLayer(const std::string& layer);
  Result<std::vector<storage::Image>> ImagesByDigest(const digest::Digest& digest);
  // ErrLayerNotKnown instead of an empty list.
  Result<std::vector<storage::Layer>> LayersByCompressedDigest(const digest::Digest& digest);
  Result<std::vector<storage::Layer>> LayersByUncompressedDigest(const digest::Digest& digest);
  Result<std::vector<storage::Layer>> LayersByTOCDigest(const digest::Digest& digest);
  Result<int64_t> LayerSize(const std::string& id);  // -1 where it was never recorded
  Result<ParentOwners> LayerParentOwners(const std::string& id);
  Result<ParentOwners> ContainerParentOwners(const std::string& id);
  Result<std::unique_ptr<AdditionalLayer>> LookupAdditionalLayer(const digest::Digest& toc,
                                                                 const std::string& image_reference);

  // ---- Names and metadata, of a record of any kind ----

  bool Exists(const std::string& id);
  Result<std::string> Lookup(const std::string& id);  // the full ID
  Result<NameList> Names(const std::string& id);
  // A name that another record has moves to this one.
  ::Status SetNames(const std::string& id, const NameList& names);
  ::Status AddNames(const std::string& id, const NameList& names);
  ::Status RemoveNames(const std::string& id, const NameList& names);
  Result<std::string> Metadata(const std::string& id);
  ::Status SetMetadata(const std::string& id, const std::string& metadata);

  // ---- Big data: named items beside a record. A missing item of a known record is IsNotExist ----

  Result<NameList> ListLayerBigData(const std::string& id);
  Result<std::unique_ptr<Reader>> LayerBigData(const std::string& id, const std::string& key);
  ::Status SetLayerBigData(const std::string& id, const std::string& key, Reader& data);

  Result<NameList> ListImageBigData(const std::string& id);
  Result<std::string> ImageBigData(const std::string& id, const std::string& key);
  Result<int64_t> ImageBigDataSize(const std::string& id, const std::string& key);
  Result<digest::Digest> ImageBigDataDigest(const std::string& id, const std::string& key);
  ::Status SetImageBigData(const std::string& id, const std::string& key, std::string_view data,
                           const ManifestDigester& digest_manifest = nullptr);

  Result<NameList> ListContainerBigData(const std::string& id);
  Result<std::string> ContainerBigData(const std::string& id, const std::string& key);
  Result<int64_t> ContainerBigDataSize(const std::string& id, const std::string& key);
  Result<digest::Digest> ContainerBigDataDigest(const std::string& id, const std::string& key);
  ::Status SetContainerBigData(const std::string& id, const std::string& key, std::string_view data);

  Result<int64_t> ImageSize(const std::string& id);
  Result<int64_t> ContainerSize(const std::string& id);

  // ---- Directories for the caller's own files, made when they are asked for ----

  Result<std::string> ImageDirectory(const std::string& id);
  Result<std::string> ImageRunDirectory(const std::string& id);
  Result<std::string> ContainerDirectory(const std::string& id);
  Result<std::string> ContainerRunDirectory(const std::string& id);
  ::Status SetContainerDirectoryFile(const std::string& id, const std::string& file, std::string_view data);
  Result<std::string> FromContainerDirectory(const std::string& id, const std::string& file);
  ::Status SetContainerRunDirectoryFile(const std::string& id, const std::string& file,
                                        std::string_view data);
  Result<std::string> FromContainerRunDirectory(const std::string& id, const std::string& file);

  // ---- Deletion ----

  ::Status DeleteLayer(const std::string& id);  // refuses one that is in use
  // Makes room for a new layer in place of one that stands on lost files, as where others have changed their
  // store. Those above it go, too. If images use any of these, nothing is deleted, and they are returned. A
  // layer whose own files are missing stays: they may lie in an image store that will be used again.
  Result<std::vector<storage::Image>> DeleteLostLayer(const std::string& id);
  // Also the layers that nothing else uses, whose IDs it returns. Without `commit` it only tells which.
  Result<std::vector<std::string>> DeleteImage(const std::string& id, bool commit);
  ::Status DeleteContainer(const std::string& id);
  // A container with its layer, the record alone of an image, or a layer; in use or not.
  ::Status Delete(const std::string& id);
  ::Status Wipe();

  // ---- The whole store ----

  // Releases the driver, and returns the layers that were mounted. With any it fails, unmounting them first
  // if `force`; the list then comes with the error: see ValueOf.
  Result<std::vector<std::string>> Shutdown(bool force);
  // The next GetStore opens another object; this one stays usable.
  void Free();
  // Removes directories that no record accounts for.
  ::Status GarbageCollect();
  // Fails only when the store cannot be read: what is wrong with its content stands in the report.
  Result<CheckReport> Check(const CheckOptions& options = {});
  // Deletes what the report names, and returns the failures.
  std::vector<Error> Repair(const CheckReport& report, const RepairOptions& options = {});

  explicit Store(std::shared_ptr<StoreState> state) : state_(std::move(state)) {}

 private:
  const std::shared_ptr<StoreState> state_;
};

// The store in these roots, opened once a process. Empty options mean those of storage.conf.
Result<std::shared_ptr<Store>> GetStore(StoreOptions options);

}  // namespace storage
