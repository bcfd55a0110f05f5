// The layer records of one graph driver in one store, kept in step with the driver's file trees. The store
// front opens one that it writes, and a read-only one for each additional image store. Locks, lookup, names
// and flags are those of storage/records/. An unknown layer is ErrLayerNotKnown.
//
// A record is saved with the incomplete mark before the driver makes or removes anything, and without it only
// when all is done. So whatever a killed process leaves half made carries the mark, and the next start
// deletes it. Mounts are counted in the run directory, under a lock of their own that is taken last.
//
//   layers.cc  opening, indexes, repair, big data, deletion      create.cc  new layers
//   apply.cc   content coming in                                 diff.cc    content going out
//   mounts.cc  mounts and their counts
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "storage/drivers/driver.h"
#include "storage/records/record_store.h"
#include "storage/types/options.h"

namespace storage::layers {

// What a differ has staged, and the options that it is committed with.
struct stagedLayerOptions {
  const drivers::DriverWithDifferOutput& DiffOutput;
  const drivers::ApplyDiffWithDifferOpts& DiffOptions;
};

// What `create` is asked for. Pointers are borrowed for the call, and may be null.
struct CreateRequest {
  std::string ID;  // empty: a random one
  const Layer* Parent = nullptr;
  records::NameList Names;
  std::string MountLabel;
  std::map<std::string, std::string> StorageOpt;  // for the driver
  LayerOptions Options;
  bool Writeable = false;
  Reader* Diff = nullptr;                      // the content as a tar stream, compressed or not,
  const stagedLayerOptions* Staged = nullptr;  // or as a staged directory
};

struct Created {
  Layer layer;
  int64_t size = -1;  // as the driver reports the applied stream
};

struct Owners {
  std::vector<int64_t> UIDs, GIDs;  // ascending
};

class LayerStore final : public records::RecordStore<Layer> {
 public:
  struct Setup;  // see newLayerStore
  explicit LayerStore(const Setup& setup);

  // ---- Queries: under startReading. An empty `from` is the parent of `to` ----

  std::vector<Layer> Layers() const { return copies(); }
  std::vector<Layer> LayersByCompressedDigest(const digest::Digest& digest) const;
  std::vector<Layer> LayersByUncompressedDigest(const digest::Digest& digest) const;
  std::vector<Layer> LayersByTOCDigest(const digest::Digest& digest) const;
  Result<int64_t> Size(const std::string& id) const;  // of the plain stream; -1 where it was never recorded
  drivers::StatusRows DriverStatus() const { return driver_->Status(); }
  Result<std::map<std::string, std::string>> DriverMetadata(const std::string& id) const {
    return driver_->Metadata(id);
  }

  Result<std::unique_ptr<Reader>> BigData(const std::string& id, const std::string& key) const;
  Result<records::NameList> BigDataNames(const std::string& id) const;

  // `shift`, here and in ApplyDiff, holds the maps that `to` is mounted with. They count for a layer that has
  // none of its own: what was written through such a mount has the host's owners, and a stream must not.
  Result<std::vector<archive::Change>> Changes(const std::string& from, const std::string& to,
                                               const idtools::IDMappings& shift = {}) const;
  Result<int64_t> DiffSize(const std::string& from, const std::string& to,
                           const idtools::IDMappings& shift = {}) const;
  // Against its parent, the very stream that the layer was made of; it fails where a file has changed since.
  // Keep the start until the stream is destroyed. A driver that is no DiffGetterDriver has the layer mounted
  // meanwhile, which takes startWriting.
  Result<std::unique_ptr<Reader>> Diff(const std::string& from, const std::string& to,
                                       const DiffOptions& options, const idtools::IDMappings& shift = {});
  // Whether there is such a stream. Some partial pulls leave a layer without one: Diff packs its tree anew
  // then, and the result does not stand for the layer on any other parent.
  bool HasStream(const std::string& id) const;

  Result<int64_t> Mounted(const std::string& id) const;
  // The host's owners of the directories above the mount point that the layer's maps do not cover.
  Result<Owners> ParentOwners(const std::string& id) const;

  // ---- Changes: under startWriting ----

  // Makes a whole layer or none, and none of a stream that Diff could not give back. With ErrIDInUse comes
  // the layer that has the ID: see ValueOf.
  Result<Created> create(const CreateRequest& request);
  // The same for a layer that an additional layer store serves. `parent` may be null.
  Result<Layer> PutAdditionalLayer(const std::string& id, const Layer* parent, const records::NameList& names,
                                   drivers::AdditionalLayer& additional);
  // Reads the stream to its end, and returns the size that the driver reports.
  Result<int64_t> ApplyDiff(const std::string& to, Reader& diff, const idtools::IDMappings& shift = {});
  Status SetBigData(const std::string& id, const std::string& key, Reader& data);

  // A read-only store refuses, also for "ro".
  Result<std::string> Mount(const std::string& id, drivers::MountOpts options);
  // Also by its mount point. Tells whether it is still mounted. `force` ends all mounts; `conditional` fails
  // with ErrLayerIsNotMounted where none is counted, instead of asking the driver.
  Result<bool> unmount(const std::string& id, bool force, bool conditional);

  // Unmounts it first. Does not ask who uses it.
  Status Delete(const std::string& id);
  // All layers, newest first, then those that only the driver knows.
  Status Wipe();
  Status GarbageCollect();  // only the latter

  // ---- Staged layers ----
  // ErrOperationNotSupported unless the driver is a DriverWithDiffer. Options with neither mappings nor a
  // mount label get the layer's.

  // With an empty `to` it touches no record and needs no start; nor does CleanupStagingDirectory.
  Result<drivers::DriverWithDifferOutput> ApplyDiffWithDiffer(const std::string& to,
                                                              const drivers::ApplyDiffWithDifferOpts& options,
                                                              drivers::Differ& differ);
  Status CleanupStagingDirectory(const std::string& target);
  // Makes the staged files the content of a layer that exists.
  Status applyDiffFromStagingDirectory(const std::string& id, const drivers::DriverWithDifferOutput& output,
                                       const drivers::ApplyDiffWithDifferOpts& options);
  Result<std::string> DifferTarget(const std::string& id) const;

 private:
  // layers.cc
  Error notFound(const std::string&) const override { return ErrLayerNotKnown; }
  Error nameClash() const override { return ErrLayerNameClash; }
  Status prepare(Layer& layer) const override;
  void clearIndexes() override;
  void index(Layer& layer) override;
  void unindex(Layer& layer) override;
  std::optional<Error> damage(const Layer& layer) const override;
  Status finishLoad(records::Locations repaired) override;
  Status save(records::Locations locations) override;
  Status saveIfComplete(const Layer& layer);
  std::string tspath(const std::string& id) const;
  Status setBigData(Layer& layer, const std::string& key, Reader& data);
  Status deleteInternal(Layer& layer);
  void removeFiles(const std::string& id) const;
  Result<std::vector<std::string>> unrecordedLayers() const;

  // create.cc
  class Creation;
  Status abandon(Layer& layer);
  Status checkUnused(const std::string& id, const records::NameList& names) const;

  // apply.cc
  Result<int64_t> applyDiffWithOptions(Layer& layer, const LayerOptions& options, Reader& diff,
                                       const idtools::IDMappings& shift = {});
  bool mayHaveMetLinks(const Layer& layer, const LayerOptions& options,
                       const std::vector<std::string>& directories);
  Status checkComesBack(const Layer& layer, const LayerOptions& options, const digest::Digest& diff_id);
  Result<std::unique_ptr<AtomicFileWriter>> newTarSplit(const std::string& id) const;
  void setDigests(Layer& layer, const digest::Digest& compressed, const digest::Digest& uncompressed,
                  const digest::Digest& toc);
  Result<drivers::DriverWithDiffer*> differDriver() const;

  // diff.cc
  Result<drivers::DiffSides> findParentAndLayer(const std::string& from, const std::string& to,
                                                const idtools::IDMappings& shift) const;
  Result<std::unique_ptr<Reader>> plainDiff(const drivers::DiffSides& sides);
  Result<std::unique_ptr<drivers::FileGetCloser>> newFileGetter(const std::string& id);

  // mounts.cc
  Result<bool> mountsModified() const override;
  Status reloadMounts() override;
  Status reloadMountsIfChanged();
  Status loadMounts();
  Status saveMounts();
  std::string mountspath() const;
  Status requireMounts(std::string_view refusal) const;
  Layer* bymount(const std::string& mount_point) const;

  const std::shared_ptr<drivers::Driver> driver_;
  const std::string rundir_;
  const std::shared_ptr<lockfile::LockFile> mountsLockfile_;  // null in a read-only store
  std::optional<lockfile::LastWrite> mountsLastWrite_;        // absent: the mounts must be loaded
  records::DigestIndex<Layer> bycompressedsum_, byuncompressedsum_, bytocsum_;
};

// Loaded and repaired, and with no lock held. `imagedir`, the layer directory of a separate image store, may
// be empty; only its lock is used. A transient store has its volatile records in `rundir`.
Result<std::shared_ptr<LayerStore>> newLayerStore(const std::string& rundir, const std::string& layerdir,
                                                  const std::string& imagedir,
                                                  std::shared_ptr<drivers::Driver> driver, bool transient);
// Shows incomplete layers as they are, and fails with ErrLayerNameClash where two have one name.
Result<std::shared_ptr<LayerStore>> newROLayerStore(const std::string& rundir, const std::string& layerdir,
                                                    std::shared_ptr<drivers::Driver> driver);

// The record that an additional layer store has of its layer.
Result<Layer> ReadLayerInfo(drivers::AdditionalLayer& additional);

inline idtools::IDMappings MappingsOf(const Layer& layer) { return {layer.UIDMap, layer.GIDMap}; }
inline bool isShifted(const Layer& layer, const idtools::IDMappings& shift) {
  return MappingsOf(layer).Empty() && !shift.Empty();
}

}  // namespace storage::layers
