// A graph driver gives every layer its file tree on disk: it creates, fills, mounts, compares and removes
// trees, and knows nothing of records. The layer store calls it for every change and keeps the records in
// step. Layers are named by their full IDs only; an empty parent means none.
//
// Any thread may call a driver. Two calls that change the same layer are kept apart by the caller's locks.
// What not every driver can do stands in small interfaces of its own, found with dynamic_cast.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/digest.h"
#include "base/error.h"
#include "base/io.h"
#include "base/json.h"
#include "storage/archive/archive.h"
#include "storage/archive/changes.h"
#include "storage/directory/directory.h"
#include "storage/idtools/idtools.h"

namespace storage::chunked::format {
struct TOC;
}

namespace storage::drivers {

// A driver that cannot serve on this host fails with one of these three; New then tries the next.
inline constexpr Sentinel ErrDriverNotSupported{"driver not supported"};
inline constexpr Sentinel ErrPrerequisitesNotSatisfied{
    "prerequisites for driver not satisfied (wrong filesystem?)"};
inline constexpr Sentinel ErrBackingFSUnsupported{"backing file system is unsupported for this graph driver"};
// No additional layer store has the layer.
inline constexpr Sentinel ErrUnknownLayer{"unknown layer"};

struct MountOpts {
  std::string MountLabel;
  idtools::IDMapList UidMaps, GidMaps;  // for drivers that shift owners when they mount
  std::vector<std::string> Options;     // "ro"
  bool Volatile = false;                // the mount need not survive a crash
  bool DisableShifting = false;
};

struct CreateOpts {
  std::string MountLabel;
  std::map<std::string, std::string> StorageOpt;  // "size"; a driver that has none refuses them
  std::optional<idtools::IDMappings> IDMappings;  // of the new layer
};

struct ApplyDiffOpts {
  Context Until;           // ends the unpacking, too
  Reader* Diff = nullptr;  // the plain tar stream, borrowed; it may be left unread behind the archive's end
  idtools::IDMappings Mappings;
  std::string MountLabel;
  bool IgnoreChownErrors = false;
  std::optional<uint32_t> ForceMask;
  bool Shifted = false;  // as in DiffSides
};

// A layer as it is compared with another.
struct DiffSides {
  std::string ID;
  idtools::IDMappings Mappings;
  std::string Parent;  // empty: all of the layer's files are new
  idtools::IDMappings ParentMappings;
  std::string MountLabel;
  bool Shifted = false;  // the layer is not stored with its Mappings, but mounted with them
};

using StatusRows = std::vector<std::pair<std::string, std::string>>;

// What every driver does itself.
class ProtoDriver {
 public:
  virtual ~ProtoDriver() = default;

  virtual std::string String() const = 0;  // its name
  virtual StatusRows Status() = 0;
  virtual std::vector<std::string> AdditionalImageStores() const = 0;
  // Releases what the driver holds, such as the mount on its home. Destruction does not.
  virtual ::Status Cleanup() = 0;

  // A layer of an image, and one of a container. Both begin with their parent's content.
  virtual ::Status Create(const std::string& id, const std::string& parent, const CreateOpts& options) = 0;
  virtual ::Status CreateReadWrite(const std::string& id, const std::string& parent,
                                   const CreateOpts& options) = 0;
  // A layer with the content of the template, which has the same parent.
  virtual ::Status CreateFromTemplate(const std::string& id, const std::string& template_id,
                                      const idtools::IDMappings& template_mappings, const std::string& parent,
                                      const idtools::IDMappings& parent_mappings, const CreateOpts& options,
                                      bool read_write) = 0;
  // A layer that is not there gives success or ENOENT.
  virtual ::Status Remove(const std::string& id) = 0;
  virtual bool Exists(const std::string& id) = 0;
  // Whether the files of a layer and of all below it are there. Some may lie in a store that others change.
  virtual Result<bool> HasFiles(const std::string& /*id*/) { return true; }
  virtual Result<std::vector<std::string>> ListLayers() = 0;  // or ErrDriverNotSupported

  // The path of the layer's whole tree, mounted where that is needed. Each success is paired with one Put.
  virtual Result<std::string> Get(const std::string& id, const MountOpts& options) = 0;
  virtual ::Status Put(const std::string& id) = 0;

  virtual Result<std::map<std::string, std::string>> Metadata(const std::string& id) = 0;
  virtual Result<directory::DiskUsage> ReadWriteDiskUsage(const std::string& id) = 0;
};

class DiffDriver {
 public:
  virtual ~DiffDriver() = default;
  // Extracts a layer's tar stream, and returns the size of what it held.
  virtual Result<int64_t> ApplyDiff(const std::string& id, const std::string& parent,
                                    const ApplyDiffOpts& options) = 0;
  // Whether ApplyDiff works in a tree with the parent's content, and so follows the links of lower layers.
  virtual bool AppliesOverParent() const { return true; }
  virtual Result<std::vector<archive::Change>> Changes(const DiffSides& sides) = 0;
  // The changes as a plain tar stream with whiteouts. It holds the layer until its end, where Read reports a
  // failure to release it, or until it is destroyed. The driver must outlive it.
  virtual Result<std::unique_ptr<Reader>> Diff(const DiffSides& sides) = 0;
  virtual Result<int64_t> DiffSize(const DiffSides& sides) = 0;
};

class LayerIDMapUpdater {
 public:
  virtual ~LayerIDMapUpdater() = default;
  // Whether a mount can show a layer under other mappings, so that no file needs another owner.
  virtual bool SupportsShifting() = 0;
  // Gives every file the owner that `to_host` has for the one that `to_container` finds.
  virtual Status UpdateLayerIDMap(const std::string& id, const idtools::IDMappings& to_container,
                                  const idtools::IDMappings& to_host, const std::string& mount_label) = 0;
};

class Driver : public ProtoDriver, public DiffDriver, public LayerIDMapUpdater {};

// ---- The files of one layer, to put its tar stream together again ----

// Destroying it releases what it holds; its streams are destroyed first.
class FileGetCloser {
 public:
  virtual ~FileGetCloser() = default;
  // A regular file, by its name in the archive. Never leaves the layer. Several threads may call it at once.
  virtual Result<std::unique_ptr<Reader>> Get(const std::string& path) = 0;
};

class DiffGetterDriver {
 public:
  virtual ~DiffGetterDriver() = default;
  virtual Result<std::unique_ptr<FileGetCloser>> DiffGetter(const std::string& id) = 0;
};

// ---- Layers that are written by somebody else: partial retrieval ----

enum class DifferOutputFormat { kTree = 0, kFlat = 1 };  // flat: regular files only, named by their digests
enum class DifferFsVerity { kOff = 0, kIfSupported = 1, kRequired = 2 };

struct DifferOptions {
  DifferOutputFormat Format = DifferOutputFormat::kTree;
  DifferFsVerity UseFsVerity = DifferFsVerity::kOff;
};

struct DriverWithDifferOutput {
  std::string Target;  // where the files are: a staging directory, or the layer's own
  int64_t Size = 0;    // of the plain tar stream
  std::vector<uint32_t> UIDs, GIDs;
  digest::Digest UncompressedDigest, CompressedDigest;  // empty unless all of the blob was read
  std::string Metadata;
  std::map<std::string, std::string> BigData;
  std::string TarSplit;  // gzip already: the bytes of the layer's file. May be empty
  digest::Digest TOCDigest;
  std::optional<uint32_t> RootDirMode;
  // From the differ to the driver, which builds a plyfs image from them.
  struct {
    std::shared_ptr<const chunked::format::TOC> TOC;
    std::map<std::string, std::string> FsVerityDigests;  // path of a flat file -> hexadecimal
  } Artifacts;
};

class Differ {
 public:
  virtual ~Differ() = default;
  // Writes one layer's files into an existing directory. Called once.
  virtual Result<DriverWithDifferOutput> ApplyDiff(const std::string& destination,
                                                   const archive::TarOptions& options,
                                                   const DifferOptions& differ_options) = 0;
};

struct ApplyDiffWithDifferOpts : ApplyDiffOpts {
  std::map<std::string, json::Value> Flags;  // for the layer's record
};

class DriverWithDiffer {
 public:
  virtual ~DriverWithDiffer() = default;
  // Lets the differ write into the layer or, with an empty ID, into a new staging directory, which needs no
  // lock of the caller's. That is removed again when the differ fails.
  virtual Result<DriverWithDifferOutput> ApplyDiffWithDiffer(const std::string& id, const std::string& parent,
                                                             const ApplyDiffWithDifferOpts& options,
                                                             Differ& differ) = 0;
  // Makes a staged result the layer's content.
  virtual Status ApplyDiffFromStagingDirectory(const std::string& id, const std::string& parent,
                                               const DriverWithDifferOutput& output,
                                               const ApplyDiffWithDifferOpts& options) = 0;
  virtual Status CleanupStagingDirectory(const std::string& target) = 0;
  // The directory that holds the layer's own files.
  virtual Result<std::string> DifferTarget(const std::string& id) = 0;
};

// ---- Layers that another program serves ----

class AdditionalLayer {
 public:
  virtual ~AdditionalLayer() = default;
  virtual Status CreateAs(const std::string& id, const std::string& parent) = 0;
  virtual Result<std::unique_ptr<Reader>> Info() = 0;  // a layer record as JSON
  virtual Result<std::unique_ptr<Reader>> Blob() = 0;
  // Tells the other program that the handle is no longer used. Destruction does not.
  virtual void Release() = 0;
};

class AdditionalLayerStoreDriver {
 public:
  virtual ~AdditionalLayerStoreDriver() = default;
  // Both fail with ErrUnknownLayer when there is none.
  virtual Result<std::unique_ptr<AdditionalLayer>> LookupAdditionalLayer(
      const digest::Digest& toc, const std::string& image_reference) = 0;
  virtual Result<std::unique_ptr<AdditionalLayer>> LookupAdditionalLayerByID(const std::string& id) = 0;
};

// ---- Choosing one ----

struct Options {
  std::string Root, RunRoot;
  std::string ImageStore;  // a separate directory for the layers of images; may be empty
  std::vector<std::string> DriverPriority;
  std::vector<std::string> DriverOptions;  // "key=value"
};

using InitFunc =
    std::function<Result<std::shared_ptr<Driver>>(const std::string& home, const Options& options)>;

// At program start, before any thread: see register/. MustRegister ends the program where Register fails.
Status Register(const std::string& name, InitFunc init);
void MustRegister(const std::string& name, InitFunc init);

// The driver of that name, with its home in the graph root.
Result<std::shared_ptr<Driver>> GetDriver(const std::string& name, const Options& options);
// Without a name: the driver that has used this root before, else the first that can work here.
Result<std::shared_ptr<Driver>> New(const std::string& name, const Options& options);

}  // namespace storage::drivers
