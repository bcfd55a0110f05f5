// Layers come and go. A new one is a few empty directories and the names of the layers below; nothing is
// copied.
#include <sys/random.h>
#include <unistd.h>

#include <cerrno>
#include <thread>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/drivers/overlay/additional.h"
#include "storage/drivers/overlay/driver.h"
#include "storage/drivers/overlay/files.h"
#include "storage/mount/mount.h"
#include "storage/system/system.h"

namespace storage::drivers::overlay {

namespace {

constexpr size_t kLinkLength = 26;

// Random letters and digits. A random source that is refused for the moment gets half a second to recover.
std::string generateID(size_t length) {
  std::string bytes((length * 5 + 7) / 8, '\0');
  std::chrono::milliseconds waited{0};
  for (int retries = 0; TEMP_FAILURE_RETRY(getrandom(bytes.data(), bytes.size(), 0)) < 0;) {
    const int number = errno;
    if (number != EPERM || retries == 9) {
      Panic(fmt::format("reading random number generator, retried for {}: {}", DurationText(waited),
                        ErrnoText(number)));
    }
    LogError("Generating version 4 uuid, retrying: {}", ErrnoText(number));
    const std::chrono::milliseconds pause(++retries * 10);
    std::this_thread::sleep_for(pause);
    waited += pause;
  }
  return Base32(bytes).substr(0, length);
}

// The owner and mode that a layer's root directory has inside a container.
Result<std::pair<idtools::IDPair, mode_t>> ownerAndMode(const std::string& diff) {
  if (const auto recorded = idtools::GetVantorOverrideXattr(diff)) return recorded;
  const system::StatT info = TRY(system::Stat(diff));
  return std::pair(idtools::IDPair{info.uid, info.gid}, info.mode);
}

// For a layer that has lost its link's name with the power. A second link would never let a repair end.
void removeLinksTo(const std::string& id, const std::string& links) {
  for (const DirectoryEntry& entry : ReadDirectory(links).value_or(std::vector<DirectoryEntry>())) {
    const std::string link = path::Join(links, entry.name);
    if (readLink(link).value_or("") == linkTarget(id)) unlink(link.c_str());
  }
}

}  // namespace

struct Driver::newLayer {
  std::string directory, link;  // paths
  std::string parent;
  bool readOnly;
  idtools::IDPair root;                     // the container's, on the host
  std::pair<idtools::IDPair, mode_t> like;  // what "diff" inherits
};

Status Driver::Create(const std::string& id, const std::string& parent, const CreateOpts& options) {
  for (const char* key : {"size", "inodes"}) {
    if (options.StorageOpt.contains(key))
      return Errorf("--storage-opt {} is only supported for ReadWrite Layers", key);
  }
  return create(id, parent, options, true);
}

Status Driver::CreateReadWrite(const std::string& id, const std::string& parent, const CreateOpts& options) {
  if (!options.StorageOpt.empty() && !host_.quotaCtl) {
    return Errorf("--storage-opt is supported only for overlay over xfs with 'pquota' mount option");
  }
  if (options_.forceMask && options_.mountProgram.empty()) {
    return Errorf("overlay: force_mask option for writeable layers is only supported with a mount_program");
  }
  return create(id, parent, options, false);
}

Status Driver::CreateFromTemplate(const std::string& id, const std::string& template_id,
                                  const idtools::IDMappings&, const std::string&, const idtools::IDMappings&,
                                  const CreateOpts& options, bool read_write) {
  return read_write ? CreateReadWrite(id, template_id, options) : Create(id, template_id, options);
}

Status Driver::create(const std::string& id, const std::string& parent, const CreateOpts& options,
                      bool read_only) {
  if (isReserved(id)) return Errorf("invalid layer ID {}", Quote(id));
  const std::string& home = read_only ? layout_.ImageHome() : layout_.Home();
  TRY(idtools::MkdirAllAs(path::Join(home, kLinkDirectory), 0755, {0, 0}));
  const idtools::IDMappings mappings = options.IDMappings.value_or(idtools::IDMappings());
  newLayer layer{.directory = path::Join(home, id),
                 .link = path::Join(home, kLinkDirectory, generateID(kLinkLength)),
                 .parent = parent,
                 .readOnly = read_only};
  layer.root = TRY(idtools::GetRootUIDGID(mappings.UIDs(), mappings.GIDs()));
  layer.like = {layer.root, 0555};
  if (!parent.empty()) layer.like = TRY(ownerAndMode(layout_.dir2(parent) / "diff"));

  for (const std::string& own : layout_.OwnHomes()) {
    const std::string stale = path::Join(own, id);
    if (!Lexists(stale)) continue;
    LogWarning("Trying to create a layer {} while directory {} already exists; removing it first", Quote(id),
               Quote(stale));
    TRY(removeDirectory(stale), "removing a pre-existing layer directory {}", Quote(stale));
  }

  TRY(idtools::MkdirAllAndChownNew(layer.directory, 0700, layer.root));
  const ::Status filled = fill(layer, options);
  if (filled) {
    // Some file systems would forget it after a loss of power, and keep the record that is saved next.
    if (const Result<Fd> made = Open(layer.directory, O_RDONLY | O_DIRECTORY)) fsync(made->Get());
    return {};
  }
  unlink(layer.link.c_str());
  if (const ::Status removed = removeDirectory(layer.directory); !removed) {
    LogError("While recovering from a failure creating a layer, error deleting {}: {}",
             Quote(layer.directory), removed.error());
  }
  return filled;
}

Status Driver::fill(const newLayer& layer, const CreateOpts& options) {
  auto in = [&layer](std::string_view name) { return path::Join(layer.directory, name); };
  // First, so that all that follows inherits the project.
  if (!layer.readOnly && host_.quotaCtl) {
    TRY(host_.quotaCtl->SetQuota(layer.directory, TRY(parseStorageOpt(options.StorageOpt, options_.quota))));
  }

  const auto& [owner, mode] = layer.like;
  if (options_.forceMask) {
    TRY(MakeRoot(in("diff"), *options_.forceMask, layer.root));
    TRY(idtools::SetVantorOverrideXattr(in("diff"), owner, mode));
  } else {
    TRY(MakeRoot(in("diff"), mode, owner));
  }
  TRY(makeLink(linkTarget(path::Base(layer.directory)), layer.link));
  TRY(writeText(in("link"), path::Base(layer.link), 0644));
  TRY(idtools::MkdirAs(in("work"), 0700, layer.root));
  TRY(idtools::MkdirAs(in("merged"), 0700, layer.root));
  if (layer.parent.empty()) return idtools::MkdirAs(in("empty"), 0700, layer.root);
  return writeText(in("lower"), TRY(layout_.getLower(layer.parent)), 0666);
}

Status Driver::Remove(const std::string& id) {
  staging_.RemoveAbandoned();  // whoever deletes wants room
  if (isReserved(id)) return {};
  return removeDirectory(layout_.ownDir(id).path);
}

Status Driver::removeDirectory(const std::string& directory) {
  std::string link;
  if (const auto name = readText(path::Join(directory, "link"))) {
    // Never more than unlink: an empty name would stand for all links.
    link = path::Join(path::Dir(directory), kLinkDirectory, *name);
    if (unlink(link.c_str()) != 0)
      LogDebug("Failed to remove link: {}", MakeSystemError(errno, "remove", link));
    if (name->empty()) removeLinksTo(path::Base(directory), link);  // which is "l" itself
  }
  releaseAdditionalLayerByID(directory);
  const ::Status removed = mount::EnsureRemoveAll(directory);
  if (!removed && !IsNotExist(removed.error())) return removed;
  unlink(link.c_str());  // a repair may have put it back
  if (host_.quotaCtl) host_.quotaCtl->ClearQuota(directory);
  return {};
}

}  // namespace storage::drivers::overlay
