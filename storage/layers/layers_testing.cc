/*
 * Stands in for a real graph driver with plain directories, one for each layer, and gives tests
 * short ways to open a store, fill a layer and read it back. Most driver calls pass through one
 * function that records them and lets a test's script fail them before or after their effect.
 * Nothing is mounted and parents are not merged in, so a tree holds just what was put into it.
 */
#include "storage/layers/layers_testing.h"

#include <unistd.h>

#include "storage/archive/diff.h"

namespace storage::layers {

::Status ScriptedDriver::run(const std::string& call, const std::function<::Status()>& effect) {
  // Recorded before the script is asked, so `calls` also lists those that fail. The second
  // question to the script is not recorded.
  calls.push_back(call);
  if (script) TRY(script(call));
  if (effect) TRY(effect());
  return script ? script("after " + call) : ::Status();
}

::Status ScriptedDriver::Create(const std::string& id, const std::string&, const drivers::CreateOpts&) {
  return run("Create " + id, [&] { return MkdirAll(dir(id), 0755); });
}

::Status ScriptedDriver::CreateReadWrite(const std::string& id, const std::string&,
                                         const drivers::CreateOpts&) {
  return run("CreateReadWrite " + id, [&] { return MkdirAll(dir(id), 0755); });
}

::Status ScriptedDriver::CreateFromTemplate(const std::string& id, const std::string& template_id,
                                            const idtools::IDMappings&, const std::string&,
                                            const idtools::IDMappings&, const drivers::CreateOpts&, bool) {
  // Packs the template's tree and unpacks it into the new one. The mappings are ignored.
  return run("CreateFromTemplate " + id + " " + template_id, [&]() -> ::Status {
    TRY(MkdirAll(dir(id), 0755));
    return archive::Untar({}, *TRY(archive::TarWithOptions(dir(template_id), {})), dir(id));
  });
}

::Status ScriptedDriver::Remove(const std::string& id) {
  return run("Remove " + id, [&] { return RemoveAll(dir(id)); });
}

Result<std::vector<std::string>> ScriptedDriver::ListLayers() {
  // The directory is made first, so that listing works before there is any layer. Everything in it
  // counts as one, also what a test put there by hand.
  TRY(run("ListLayers", [&] { return MkdirAll(home_, 0755); }));
  std::vector<std::string> ids;
  for (const DirectoryEntry& entry : TRY(ReadDirectory(home_))) ids.push_back(entry.name);
  return ids;
}

// The tree itself serves as the mount point, so the path is the same each time.
Result<std::string> ScriptedDriver::Get(const std::string& id, const drivers::MountOpts&) {
  TRY(run("Get " + id));
  return dir(id);
}

::Status ScriptedDriver::Put(const std::string& id) { return run("Put " + id); }

Result<int64_t> ScriptedDriver::ApplyDiff(const std::string& id, const std::string&,
                                          const drivers::ApplyDiffOpts& options) {
  archive::TarOptions unpacking;
  // Only root can give files to the owners that a stream names.
  unpacking.IgnoreChownErrors = geteuid() != 0;
  int64_t size = 0;
  TRY(run("ApplyDiff " + id, [&]() -> ::Status {
    size = TRY(archive::UnpackLayer(dir(id), *options.Diff, unpacking));
    return {};
  }));
  return size;
}

// The text tells a test that the driver was asked, and about which sides. It bypasses `run`, so it
// is not in `calls`.
Result<std::unique_ptr<Reader>> ScriptedDriver::Diff(const drivers::DiffSides& sides) {
  return std::make_unique<StringReader>(sides.ID + " against " + sides.Parent);
}

::Status ScriptedDriver::UpdateLayerIDMap(const std::string& id, const idtools::IDMappings&,
                                          const idtools::IDMappings&, const std::string&) {
  return run("UpdateLayerIDMap " + id);
}

Result<drivers::DriverWithDifferOutput> ScriptedDriver::ApplyDiffWithDiffer(
    const std::string& id, const std::string&, const drivers::ApplyDiffWithDifferOpts&,
    drivers::Differ& differ) {
  // Staging lies beside the home directory, where ListLayers does not see it, and on the same file
  // system for the rename.
  const std::string target = id.empty() ? home_ + "-staging" : dir(id);
  TRY(MkdirAll(target, 0755));
  auto output = TRY(differ.ApplyDiff(target, {}, {}));
  output.Target = target;
  return output;
}

::Status ScriptedDriver::ApplyDiffFromStagingDirectory(const std::string& id, const std::string&,
                                                       const drivers::DriverWithDifferOutput& output,
                                                       const drivers::ApplyDiffWithDifferOpts&) {
  // A rename cannot replace a directory that has files, so the old tree goes first.
  TRY(RemoveAll(dir(id)));
  if (rename(output.Target.c_str(), dir(id).c_str()) != 0) return MakeSystemError(errno, "rename");
  return {};
}

std::shared_ptr<LayerStore> OpenLayers(const std::string& root, std::shared_ptr<drivers::Driver> driver) {
  const auto store = newLayerStore(root + "/run", root + "/layers", "", std::move(driver), false);
  // Callers, such as a fixture's initializers, have no way to pass an error on.
  if (!store) Panic(store.error().Message());
  return *store;
}

Result<Layer> Put(LayerStore& store, CreateRequest request, std::string stream) {
  StringReader diff(std::move(stream));
  // A reader that the request already has wins over `stream`. `diff` is only borrowed, and lives
  // until create is done.
  if (!request.Diff) request.Diff = &diff;
  return TRY(store.create(request)).layer;
}

Result<std::string> DiffOf(LayerStore& store, const std::string& id, const DiffOptions& options) {
  // Errors found while reading, such as a wrong checksum, come out here as well. The stream is
  // destroyed before the return, which ends any mount it held.
  return ReadAtMost(*TRY(store.Diff("", id, options)), 1 << 30);
}

}  // namespace storage::layers
