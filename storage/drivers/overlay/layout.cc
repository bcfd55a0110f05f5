/*
 * Finds layers by ID across an ordered list of stores, reads the chain of layers below one, and
 * repairs the short links that those chains are written in. A chain is resolved from the names in
 * "lower" through the short links to IDs, and each ID is then searched for again in the stores.
 * When a link or a "link" file turns out to be missing on the way, the whole home is repaired once
 * and the read is tried a second time. Repair works on the home alone, in passes that repeat until
 * one changes nothing or the limit is reached.
 */
#include "storage/drivers/overlay/layout.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/directory/directory.h"
#include "storage/drivers/overlay/features.h"
#include "storage/drivers/overlay/files.h"
#include "storage/drivers/quota/quota.h"
#include "storage/idtools/idtools.h"

namespace storage::drivers::overlay {

namespace {

Result<std::string> redirectDiffIfAdditionalLayer(const std::string& diff) {
  const Result<std::string> target = readLink(diff);
  // readlink fails with EINVAL on what is not a symbolic link, which is the usual case of a plain
  // directory. A missing "diff" has another errno and is returned as an error.
  if (!target && target.error().Errno() == EINVAL) return diff;  // no link
  if (target && !path::IsAbsolute(*target))
    return Errorf("linkpath must be absolute (got: {})", Quote(*target));
  return target;
}

// A file that is empty, as it may be after a loss of power, is as good as lost: it would name "l" itself.
Result<std::string> readLinkName(const std::string& file) {
  const std::string name = TRY(readText(file));
  if (name.empty()) return MakeSystemError(ENOENT, "reading the link name in", file);
  return name;
}

}  // namespace

bool isReserved(const std::string& id) {
  static constexpr std::string_view kOwn[] = {kLinkDirectory, kStagingDirectory, kMountProgramMarker,
                                              quota::kDeviceName};
  return std::ranges::count(kOwn, id) > 0;
}

std::string layerDirectory::operator/(std::string_view name) const { return path::Join(path, name); }

Result<std::string> getDiffPath(const layerDirectory& layer) {
  return redirectDiffIfAdditionalLayer(layer / "diff");
}

Result<std::vector<std::string>> readLowers(const layerDirectory& layer) {
  const Result<std::string> text = readText(layer / "lower");
  if (text) return Split(*text, ":");
  // Only a missing file means a base layer. If other failures did too, a layer would be mounted
  // without those below it.
  if (!IsNotExist(text.error())) return text.error();
  return std::vector<std::string>();
}

// "../ID/diff" gives "../ID" and then "ID"; an absolute path to a "diff" works the same way.
std::string layerOfLink(const std::string& target) { return path::Base(path::Dir(target)); }
std::string linkTarget(const std::string& id) { return "../" + id + "/diff"; }

std::string nameWithSuffix(std::string_view name, int number) {
  return number == 0 ? std::string(name) : fmt::format("{}{}", name, number);
}

// ---- Finding layers ----

Layout::Layout(const std::string& home, std::string runhome, const std::string& image_store,
               const std::vector<std::string>& additional_stores)
    : homes_{path::Clean(home)}, runhome_(std::move(runhome)) {
  if (!image_store.empty()) homes_.push_back(path::Join(image_store, kDriverName));
  // Taken before the additional stores are added, so it is 2 with an image store and 1 without.
  // Whatever has a lower index is our own, and the last of those is where read-only layers go.
  own_ = std::ssize(homes_);
  for (const std::string& store : additional_stores) homes_.push_back(path::Join(store, kDriverName));
}

// Searches the first `homes` stores in order, and the home wins over the others. A result is no
// proof that the layer exists: with no match, the path in the home comes back unchecked.
layerDirectory Layout::find(const std::string& id, ptrdiff_t homes) const {
  const std::string at_home = path::Join(Home(), id);
  if (homes > 1 && !Exists(at_home)) {
    for (ptrdiff_t i = 1; i < homes; ++i) {
      const std::string elsewhere = path::Join(homes_[i], id);
      if (!Exists(elsewhere)) continue;
      // An image store sets inAdditionalStore as well, yet stays our own: with own_ 2, index 1 is
      // ours and index 2 is not.
      return {
          .path = elsewhere, .inAdditionalStore = true, .own = i < own_, .mounts = path::Join(runhome_, id)};
    }
  }
  return {.path = at_home, .mounts = at_home};
}

Result<std::vector<std::string>> Layout::ListLayers() const {
  std::vector<std::string> ids = TRY(directory::Subdirectories(Home()));
  // These two are directories of the driver. Left in, the repair would take them for layers and
  // look for a "link" file in each.
  std::erase(ids, kLinkDirectory);
  std::erase(ids, kStagingDirectory);
  return ids;
}

// ---- Lower chains ----

Result<std::string> Layout::getLower(const std::string& parent) const {
  const layerDirectory layer = dir2(parent);
  // Checked first, so that a parent that does not exist is reported at once and does not set off a
  // repair.
  TRY(Lexists(layer.path));
  Result<std::string> link = readLinkName(layer / "link");
  if (!link && IsNotExist(link.error())) {
    LogWarning(
        "Can't read parent link {} because it does not exist. Going through storage to recreate the missing "
        "links.",
        Quote(layer / "link"));
    TRY(recreateSymlinks(), "recreating the links");
    link = readLinkName(layer / "link");
  }
  if (!link) return link;
  std::vector<std::string> lowers = TRY(readLowers(layer));
  // The parent goes in front of its own chain: link name A with "l/B:l/C" below gives
  // "l/A:l/B:l/C".
  lowers.insert(lowers.begin(), path::Join(kLinkDirectory, *link));
  return Join(lowers, ":");
}

Result<std::vector<std::string>> Layout::getLowerDirs(const std::string& id) const {
  std::vector<std::string> directories;
  for (const std::string& lower : TRY(readLowers(dir2(id)))) {
    const std::string link = dir2(lower).path;
    Result<std::string> target = readLink(link);
    if (!target && IsNotExist(target.error())) {
      LogWarning(
          "Can't read link {} because it does not exist. A storage corruption might have occurred, "
          "attempting to recreate the missing symlinks. It might be best wipe the storage to avoid further "
          "errors due to storage corruption.",
          Quote(link));
      // This restores links in the home only. A name that belongs to another store is still
      // missing afterwards, and the second read returns the error.
      TRY(recreateSymlinks(), "recreating the missing symlinks");
      target = readLink(link);
    }
    if (!target) return target.error();
    // Of the link's target only the ID is used, so the layer may lie in another store than the
    // link.
    directories.push_back(dir2(layerOfLink(*target) + "/diff").path);
  }
  return directories;
}

Result<std::vector<std::string>> Layout::getLowerDiffPaths(const std::string& id) const {
  std::vector<std::string> directories = TRY(getLowerDirs(id));
  for (std::string& directory : directories) directory = TRY(redirectDiffIfAdditionalLayer(directory));
  return directories;
}

// A chain that cannot be read counts as a no.
bool Layout::isParent(const std::string& id, const std::string& parent) const {
  const auto lowers = getLowerDirs(id);
  if (!lowers) return false;
  if (parent.empty()) return lowers->empty();
  // Compares directories, not IDs: "HOME/P/diff" directly below matches the parent P found at
  // "HOME/P".
  return !lowers->empty() && path::Dir(lowers->front()) == dir2(parent).path;
}

// ---- Repair ----

namespace {

// One pass over the home. A step that fails is noted, and the pass goes on.
class repairPass {
 public:
  // The whole pass runs in the constructor. Links are made from the "link" files first, and then
  // the files are compared with the links, so each side can make good what the other lacks.
  repairPass(const std::string& home, const std::vector<std::string>& layers, bool files)
      : home_(home), links_(path::Join(home, kLinkDirectory)), files_(files) {
    for (const std::string& id : layers) note(restoreLink(id));
    note(checkLinks());
  }

  bool changed = false;
  std::vector<Error> errors;

 private:
  void note(const Status& step) {
    if (!step) errors.push_back(step.error());
  }

  Status restoreLink(const std::string& id) {
    const std::string file = path::Join(home_, id, "link");
    const std::string name = TRY(readText(file), "reading name of symlink for {}", Quote(id));
    // An empty name leads to the link directory itself, which exists, so nothing is made here. The
    // layer's link, if it survives, fills the file in checkLink.
    const std::string link = path::Join(links_, TrimSpace(name));
    // Lexists looks at the link and not at its target, so a dangling link counts as present.
    // makeLink would fail on it.
    if (const Status there = Lexists(link); there || !IsNotExist(there.error())) return there;
    TRY(makeLink(linkTarget(id), link));
    if (readText(file).value_or("") != name) unlink(link.c_str());  // the layer was deleted meanwhile
    changed = true;
    return {};
  }

  Status checkLinks() {
    for (const DirectoryEntry& link : TRY(ReadDirectory(links_))) note(checkLink(link.name));
    return {};
  }

  Status checkLink(const std::string& name) {
    const std::string target = TRY(readLink(path::Join(links_, name)));
    const std::vector<std::string> parts = Split(target, "/");
    if (parts.size() != 3 || parts[0] != ".." || parts[2] != "diff") {
      errors.push_back(Errorf("link target of {} looks weird: {}", Quote(name), Quote(target)));
      return removeLink(name);
    }
    const std::string file = path::Join(home_, parts[1], "link");
    // The link is believed over the file. With links A and B to one layer, A's turn writes "A" and
    // B's turn writes "B", so each pass changes something and the limit has to end it.
    if (!files_ || readText(file).value_or("") == name) return {};
    // Never empty, not even after a loss of power: that would tell of a lost layer.
    TRY(AtomicWriteFile(file, name, 0644), "correcting link for layer {}", parts[1]);
    changed = true;
    return {};
  }

  Status removeLink(const std::string& name) {
    const std::string link = path::Join(links_, name);
    if (unlink(link.c_str()) == 0) {
      changed = true;
    } else if (errno != ENOENT) {
      // A link that is already gone is no error and no change, as somebody else may have removed
      // it.
      const Error cause = MakeSystemError(errno, "remove", link);
      return Errorf("removing link {}: {}", Quote(name), Wrap(cause));
    }
    return {};
  }

  const std::string home_, links_;
  const bool files_;
};

}  // namespace

Status Layout::recreateSymlinks(bool files) const {
  constexpr int kMostPasses = 10;  // two links to one layer never come to rest
  // Read once for all passes. A layer made later is seen only through its link.
  const std::vector<std::string> layers =
      TRY(ListLayers(), "reading driver home directory {}", Quote(Home()));
  TRY(idtools::MkdirAllAs(path::Join(Home(), kLinkDirectory), 0755, {0, 0}));
  for (int passes = 1;; ++passes) {
    repairPass pass(Home(), layers, files);
    if (passes == kMostPasses) {
      pass.errors.push_back(
          Errorf("reached {} iterations in overlay graph driver’s recreateSymlink, giving up", passes));
    }
    // A pass that changed something is followed by another, so a repair takes two at least. Only
    // the errors of the last pass are returned: one that an earlier pass met and cured, such as a
    // link of odd form that it removed, is dropped.
    if (!pass.changed || passes == kMostPasses) return ListErrors(std::move(pass.errors));
  }
}

}  // namespace storage::drivers::overlay
