// The overlay driver's operations, which the rest of the program knows by their interfaces only. They are
// defined in overlay.cc (start, state, end), create.cc (layers come and go), diff.cc (their content as a
// whole) and getter.cc (single files). Nothing here changes after Init but what
// HasFiles remembers; the parts guard their own state.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <unordered_set>

#include "storage/drivers/naive.h"
#include "storage/drivers/overlay/layout.h"
#include "storage/drivers/overlay/mounter.h"
#include "storage/drivers/overlay/options.h"
#include "storage/drivers/overlay/staging.h"
#include "storage/drivers/quota/quota.h"

namespace storage::drivers::overlay {

// What Init has found out about the host.
struct hostFacts {
  std::string backingFs;
  bool supportsDType = true;
  bool usingMetacopy = false;
  bool useNaiveDiff = true;
  std::unique_ptr<quota::Control> quotaCtl;  // null without project quotas
};

class Driver final : public NaiveDiffDriver,
                     public DiffGetterDriver,
                     public DriverWithDiffer,
                     public AdditionalLayerStoreDriver {
 public:
  Driver(Layout layout, overlayOptions options, hostFacts host);

  std::string String() const override { return kDriverName; }
  StatusRows Status() override;
  std::vector<std::string> AdditionalImageStores() const override { return options_.imageStores; }
  // Leaves the home mounted while another process is staging a layer.
  ::Status Cleanup() override;
  bool Exists(const std::string& id) override;
  Result<bool> HasFiles(const std::string& id) override;
  Result<std::vector<std::string>> ListLayers() override { return layout_.ListLayers(); }
  Result<std::map<std::string, std::string>> Metadata(const std::string& id) override;
  Result<directory::DiskUsage> ReadWriteDiskUsage(const std::string& id) override;

  ::Status Create(const std::string& id, const std::string& parent, const CreateOpts& options) override;
  ::Status CreateReadWrite(const std::string& id, const std::string& parent,
                           const CreateOpts& options) override;
  // The template becomes the layer below.
  ::Status CreateFromTemplate(const std::string& id, const std::string& template_id,
                              const idtools::IDMappings&, const std::string&, const idtools::IDMappings&,
                              const CreateOpts& options, bool read_write) override;
  ::Status Remove(const std::string& id) override;

  Result<std::string> Get(const std::string& id, const MountOpts& options) override {
    return mounter_.Get(id, options);
  }
  ::Status Put(const std::string& id) override { return mounter_.Put(id); }
  bool SupportsShifting() override { return mounter_.SupportsShifting(); }
  ::Status UpdateLayerIDMap(const std::string& id, const idtools::IDMappings& to_container,
                            const idtools::IDMappings& to_host, const std::string& mount_label) override;

  // The size is that of the layer's files afterwards.
  Result<int64_t> ApplyDiff(const std::string& id, const std::string& parent,
                            const ApplyDiffOpts& options) override;
  bool AppliesOverParent() const override { return false; }
  Result<std::vector<archive::Change>> Changes(const DiffSides& sides) override;
  Result<std::unique_ptr<Reader>> Diff(const DiffSides& sides) override;
  Result<int64_t> DiffSize(const DiffSides& sides) override;
  // A file that the layer lacks is looked for in the layers below.
  Result<std::unique_ptr<FileGetCloser>> DiffGetter(const std::string& id) override;

  Result<DriverWithDifferOutput> ApplyDiffWithDiffer(const std::string& id, const std::string& parent,
                                                     const ApplyDiffWithDifferOpts& options,
                                                     Differ& differ) override;
  ::Status ApplyDiffFromStagingDirectory(const std::string& id, const std::string& parent,
                                         const DriverWithDifferOutput& output,
                                         const ApplyDiffWithDifferOpts& options) override;
  ::Status CleanupStagingDirectory(const std::string& target) override { return staging_.Discard(target); }
  Result<std::string> DifferTarget(const std::string& id) override { return getDiffPath(layout_.dir2(id)); }

  Result<std::unique_ptr<AdditionalLayer>> LookupAdditionalLayer(const digest::Digest& toc,
                                                                 const std::string& image_reference) override;
  Result<std::unique_ptr<AdditionalLayer>> LookupAdditionalLayerByID(const std::string& id) override;

 private:
  struct newLayer;
  ::Status create(const std::string& id, const std::string& parent, const CreateOpts& options,
                  bool read_only);
  ::Status fill(const newLayer& layer, const CreateOpts& options);
  ::Status removeDirectory(const std::string& directory);
  bool diffTellsAll(const DiffSides& sides) const;
  archive::TarOptions tarOptions(const idtools::IDMappings& mappings) const;

  const Layout layout_;
  const overlayOptions options_;
  const hostFacts host_;
  Mounter mounter_;
  Staging staging_;
  // The links to lower layers that HasFiles has found. A pull asks for every layer of an image, and each has
  // the links of all below it. No other layer ever gets the same.
  std::mutex foundMutex_;
  std::unordered_set<std::string> found_;
};

}  // namespace storage::drivers::overlay
