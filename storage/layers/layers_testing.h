// For the tests of the record stores: a driver that fails when it is told to, and a layer store on top of it.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "storage/layers/layers.h"

namespace storage::layers {

// A layer is a plain directory that holds its own files. It has no DiffGetter, so Diff "mounts".
class ScriptedDriver : public drivers::Driver, public drivers::DriverWithDiffer {
 public:
  explicit ScriptedDriver(std::string home) : home_(std::move(home)) {}

  std::vector<std::string> calls;  // "Create a", "Put a" ...
  // Asked before a call takes effect, and with "after Create a" when it has; an error is the call's.
  std::function<::Status(const std::string& call)> script;

  std::string String() const override { return "scripted"; }
  drivers::StatusRows Status() override { return {}; }
  std::vector<std::string> AdditionalImageStores() const override { return {}; }
  ::Status Cleanup() override { return {}; }
  ::Status Create(const std::string& id, const std::string&, const drivers::CreateOpts&) override;
  ::Status CreateReadWrite(const std::string& id, const std::string&, const drivers::CreateOpts&) override;
  ::Status CreateFromTemplate(const std::string& id, const std::string& template_id,
                              const idtools::IDMappings&, const std::string&, const idtools::IDMappings&,
                              const drivers::CreateOpts&, bool) override;
  ::Status Remove(const std::string& id) override;
  bool Exists(const std::string& id) override { return ::Exists(dir(id)).has_value(); }
  Result<std::vector<std::string>> ListLayers() override;
  Result<std::string> Get(const std::string& id, const drivers::MountOpts&) override;
  ::Status Put(const std::string& id) override;
  Result<std::map<std::string, std::string>> Metadata(const std::string&) override { return {}; }
  Result<directory::DiskUsage> ReadWriteDiskUsage(const std::string&) override { return {}; }

  Result<int64_t> ApplyDiff(const std::string& id, const std::string&,
                            const drivers::ApplyDiffOpts&) override;
  Result<std::vector<archive::Change>> Changes(const drivers::DiffSides&) override { return {}; }
  // No archive, but "<layer> against <parent>".
  Result<std::unique_ptr<Reader>> Diff(const drivers::DiffSides& sides) override;
  Result<int64_t> DiffSize(const drivers::DiffSides&) override { return 0; }
  bool SupportsShifting() override { return false; }
  ::Status UpdateLayerIDMap(const std::string& id, const idtools::IDMappings&, const idtools::IDMappings&,
                            const std::string&) override;

  Result<drivers::DriverWithDifferOutput> ApplyDiffWithDiffer(const std::string& id, const std::string&,
                                                              const drivers::ApplyDiffWithDifferOpts&,
                                                              drivers::Differ& differ) override;
  ::Status ApplyDiffFromStagingDirectory(const std::string& id, const std::string&,
                                         const drivers::DriverWithDifferOutput& output,
                                         const drivers::ApplyDiffWithDifferOpts&) override;
  ::Status CleanupStagingDirectory(const std::string& target) override { return RemoveAll(target); }
  Result<std::string> DifferTarget(const std::string& id) override { return dir(id); }

 private:
  std::string dir(const std::string& id) const { return home_ + "/" + id; }
  ::Status run(const std::string& call, const std::function<::Status()>& effect = nullptr);

  const std::string home_;
};

// The store with its records in <root>/layers and its mounts in <root>/run. Two on one root learn of each
// other only through the files, as two processes do.
std::shared_ptr<LayerStore> OpenLayers(const std::string& root, std::shared_ptr<drivers::Driver> driver);

// `create` with this stream.
Result<Layer> Put(LayerStore& store, CreateRequest request, std::string stream);
// The whole of `Diff`.
Result<std::string> DiffOf(LayerStore& store, const std::string& id,
                           const DiffOptions& options = {codec::Format::kNone});

}  // namespace storage::layers
