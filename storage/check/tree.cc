/*
 * Predicts from tar headers what a stack of layers leaves on disk, reads what a directory really
 * holds, and lists where they disagree. The layers must be applied from the lowest up, since each
 * one replaces, hides or links to what those before it left. Within a layer the entries are sorted
 * first, so that they can be applied one by one. On the way the tree notes doubts about the
 * outcome and files with conflicting headers; the comparison reads the latter from the expected
 * tree and passes over their disputed attributes.
 */
#include "storage/check/tree.h"

#include <sys/stat.h>

#include <algorithm>
#include <tuple>
#include <unordered_set>

#include "base/file.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/archive/archive.h"
#include "storage/archive/overlaps.h"
#include "storage/system/system.h"

namespace storage::check {

namespace {

// The opaque name starts with the whiteout prefix too, so it has to be tested first.
constexpr std::string_view kWhiteout = ".wh.", kOpaque = ".wh..wh..opq";

// Of a mode, the permissions count, but not the set-ID and sticky bits, nor a file type that some writers
// add.
constexpr uint32_t kComparedBits = 0x8f2801ff;

// The slash in front keeps ".." from climbing above the top, and makes "./etc/" and "/etc" the
// same name.
std::string fromTop(const std::string& name) { return path::Clean("/" + name).substr(1); }

// "a/b/c" is "a/b" and "c".
std::pair<std::string_view, std::string_view> splitLast(std::string_view name) {
  const size_t slash = name.rfind('/');
  if (slash == name.npos) return {"", name};
  return {name.substr(0, slash), name.substr(slash + 1)};
}

// Whiteouts concern only what lower layers have. Hard links need their targets, which may be earlier links.
auto order(const Entry* entry) {
  const auto [directory, base] = splitLast(entry->name);
  const bool marker = base.starts_with(kWhiteout), link = !marker && entry->info.typeflag == tar::kHardLink;
  // False sorts first. In one directory the opaque marker precedes the whiteouts, and these
  // precede the files; a directory's own header precedes its contents, as "a" is filed under ""
  // and "a/b" under "a". Hard links come last with equal keys, so a stable sort keeps them in
  // stream order.
  return std::tuple(link, link ? "" : directory, base != kOpaque, !marker);
}

bool isDevice(const checkFileInfo& info) {
  return info.typeflag == tar::kCharDevice || info.typeflag == tar::kBlockDevice;
}

checkFileInfo infoOf(const tar::Header& header) {
  return {.typeflag = header.Typeflag,
          .mode = static_cast<uint32_t>(header.Mode),
          .uid = header.Uid,
          .gid = header.Gid,
          .size = header.Typeflag == tar::kRegular ? header.Size : 0,
          .mtime = header.ModTime.Unix()};
}

Result<checkFileInfo> inspect(int directory, const std::string& name, const std::string& shown) {
  struct stat status;
  if (fstatat(directory, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) {
    return MakeSystemError(errno, "lstat", path::Join(shown, name));
  }
  if (S_ISSOCK(status.st_mode)) return Errorf("{}: sockets not supported", path::Join(shown, name));
  // A detour through a tar header gives files on disk the same form of type and mode as the
  // expected ones.
  return infoOf(archive::FileInfoHeader(name, status, ""));
}

}  // namespace

Entry::Entry(const tar::Header& header)
    : name(fromTop(header.Name)),
      info(infoOf(header)),
      like_whiteout(header.Typeflag == tar::kCharDevice && header.Devmajor == 0 && header.Devminor == 0) {
  // Other entries keep an empty link name, for which findFile finds nothing, so fileOf treats them
  // as files of their own.
  if (header.Typeflag == tar::kHardLink) linkname = fromTop(header.Linkname);
  if (header.Typeflag == tar::kSymlink) return;
  timespec times[2];  // as unpacking sets them
  system::ToTimespecs(header.ModTime, header.ModTime, times);
  info.mtime = times[1].tv_sec;
}

// ---- The expected tree ----

Tree::checkDirectory& Tree::subdirectory(checkDirectory& parent, std::string_view name) {
  if (const auto found = parent.directory.find(name); found != parent.directory.end()) return *found->second;
  parent.file.erase(std::string(name));
  // A deque that grows at its end does not move its elements, so the pointers in the maps stay
  // valid. Directories that are later hidden lose only their place in the map, and stay in the
  // list.
  return *(parent.directory[std::string(name)] = &directories_.emplace_back());
}

// The directory that the present layer is about to change, made with its parents where it is missing.
Tree::checkDirectory& Tree::enter(std::string_view path) {
  checkDirectory* current = &directories_.front();
  while (!path.empty()) {
    const CutResult step = Cut(path, "/");
    if (current->file.contains(step.before)) certain_ = false;
    current = &subdirectory(*current, step.before);
    // Writing into a directory changes its time, so a lower layer's description no longer holds.
    // If layer 1 describes "etc" and layer 2 brings only "etc/x", the attributes of "etc" become
    // unknown. A header in the same layer was applied earlier and still counts.
    if (current->described_in != layer_) current->described_in = 0;
    path = step.after;
  }
  return *current;
}

const checkFileInfo* Tree::findFile(std::string_view path) {
  const checkDirectory* current = &directories_.front();
  while (!path.empty()) {
    const CutResult step = Cut(path, "/");
    if (const auto file = current->file.find(step.before); file != current->file.end()) {
      // More path follows, so the name leads through a file or link. A path that ends at a
      // directory gives null.
      if (step.found) certain_ = false;
      return &file->second;
    }
    const auto below = current->directory.find(step.before);
    if (below == current->directory.end()) break;
    current = below->second;
    path = step.after;
  }
  return nullptr;
}

// The hard links to files of lower layers. They keep those, though the layer may replace or delete them
// later.
Tree::Targets Tree::lowerTargets(const std::vector<Entry>& layer) {
  // Runs in stream order and before the layer changes the tree. With "b" linked to "a" ahead of a
  // new "a", "b" keeps the lower file, which is copied here; the other way round nothing is
  // recorded, and fileOf finds the new "a". The keys are addresses, so the layer must stay as it
  // is until its last entry is applied.
  Targets targets;
  std::unordered_set<std::string_view> written;
  for (const Entry& entry : layer) {
    if (!written.contains(entry.linkname)) {
      if (const checkFileInfo* lower = findFile(entry.linkname)) targets.emplace(&entry, *lower);
    }
    written.insert(entry.name);
  }
  return targets;
}

// A hard link looks just like its target, though unpacking applies its own header to both.
checkFileInfo Tree::fileOf(const Entry& entry, const Targets& lower) {
  checkFileInfo own = entry.info;
  // Numbers start at 1. Directories keep 0, which therefore never counts as disputed.
  own.inode = ++inodes_;
  const checkFileInfo* target = lower.contains(&entry) ? &lower.at(&entry) : findFile(entry.linkname);
  if (!target) {
    if (entry.linkname == entry.name) certain_ = false;  // linked to itself, a directory stays
    return own;
  }
  if ((own.mode ^ target->mode) & kComparedBits || own.uid != target->uid || own.gid != target->gid ||
      own.mtime != target->mtime) {
    // The stream gives two answers for one file, so owner, mode and time are no longer compared
    // under any of its names.
    disputed_.insert(target->inode);
  }
  return *target;
}

void Tree::header(const Entry& entry, const Targets& lower) {
  if (entry.name.empty() || entry.info.typeflag == tar::kGlobalHeader) return;
  const auto [path, base] = splitLast(entry.name);
  checkDirectory& parent = enter(path);
  if (entry.like_whiteout || path.starts_with(archive::kWhiteoutMetaPrefix)) certain_ = false;
  if (base == kOpaque) {
    if (path.empty() && layer_ > 1) certain_ = false;
    // Markers are sorted ahead of the other entries here, so this removes only what lower layers
    // left.
    parent.directory.clear();
    parent.file.clear();
  } else if (base.starts_with(kWhiteout)) {
    const std::string gone(base.substr(kWhiteout.size()));
    parent.directory.erase(gone);
    parent.file.erase(gone);
  } else if (entry.info.typeflag == tar::kDirectory) {
    // A directory that is already there keeps its contents from lower layers; only its attributes
    // are replaced.
    checkDirectory& directory = subdirectory(parent, base);
    directory.info = entry.info;
    directory.described_in = layer_;
  } else {
    // Looked up before the erasure below, as the target may lie inside the directory that this
    // name replaces.
    const checkFileInfo info = fileOf(entry, lower);
    parent.directory.erase(std::string(base));
    parent.file.insert_or_assign(std::string(base), info);
  }
}

void Tree::headers(const std::vector<Entry>& layer) {
  // Layers count from 1, which leaves 0 to mean that a directory has no description.
  ++layer_;
  std::vector<const Entry*> sorted;
  archive::Overlaps overlaps;
  for (const Entry& entry : layer) {
    sorted.push_back(&entry);
    overlaps.See(entry.name, entry.info.typeflag == tar::kDirectory);
  }
  if (overlaps.Possible()) certain_ = false;
  std::ranges::stable_sort(sorted, {}, order);
  const Targets lower = lowerTargets(layer);
  for (const Entry* entry : sorted) header(*entry, lower);
}

// ---- The actual tree ----

Result<Tree> Tree::FromDirectory(const std::string& directory) {
  // Each is opened from its parent, which stays open for that: paths may be longer than the kernel takes.
  struct Waiting {
    // Shared by all waiting children, so the parent is closed once the last of them has been taken
    // from the stack.
    std::shared_ptr<const Fd> parent;
    std::string name, path;
    checkDirectory* into;
  };
  Tree tree;
  const auto top = std::make_shared<const Fd>(TRY(Open(directory, O_RDONLY | O_DIRECTORY)));
  std::vector<Waiting> waiting = {{top, ".", directory, &tree.directories_.front()}};
  while (!waiting.empty()) {
    const Waiting next = std::move(waiting.back());
    waiting.pop_back();
    const auto here = std::make_shared<const Fd>(
        TRY(OpenAt(next.parent->Get(), next.name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW), "{}", next.path));
    for (const DirectoryEntry& entry : TRY(ReadDirectory(here->Get()), "{}", next.path)) {
      Result<checkFileInfo> found = inspect(here->Get(), entry.name, next.path);
      if (!found && IsNotExist(found.error())) continue;  // an overlay lists a whiteout that hides nothing
      const checkFileInfo info = TRY(std::move(found));
      if (info.typeflag != tar::kDirectory) {
        next.into->file.emplace(entry.name, info);
        continue;
      }
      checkDirectory& below = tree.subdirectory(*next.into, entry.name);
      // The layer number stays 0, as the comparison asks for it only in the expected tree.
      below.info = info;
      waiting.push_back({here, entry.name, next.path + "/" + entry.name, &below});
    }
  }
  return tree;
}

// ---- Their differences ----

class Tree::Comparison {
 public:
  Comparison(const idtools::IDMappings& mappings, const Ignore& ignore, const std::set<size_t>& disputed)
      : mappings_(mappings), ignore_(ignore), disputed_(disputed) {}

  // Can be called only on an expiring object, since it gives its lines away. The top's own
  // attributes are not compared, only what lies below it.
  std::vector<std::string> Run(const checkDirectory& expected, const checkDirectory& actual) && {
    waiting_.push_back({"/", &expected, &actual});
    while (!waiting_.empty()) {
      const Pair next = std::move(waiting_.back());
      waiting_.pop_back();
      compareDirectories(next);
      compareFiles(next);
    }
    std::ranges::sort(lines_, {}, [](const std::string& line) {
      return std::tuple(std::string_view(line).substr(1), line[0] != '-', line[0]);
    });
    return std::move(lines_);
  }

 private:
  struct Pair {
    std::string prefix;  // ends in "/"
    const checkDirectory *expected, *actual;
  };

  void compareDirectories(const Pair& pair) {
    for (const auto& [name, expected] : pair.expected->directory) {
      const std::string path = pair.prefix + name;
      const auto actual = pair.actual->directory.find(name);
      if (actual == pair.actual->directory.end()) {
        lines_.push_back("-" + path + "/");
        // An empty partner makes the walk go on, so everything under a missing directory gets its
        // own line. If a file has taken the directory's place, compareFiles adds that with a "+".
        waiting_.push_back({path + "/", expected, &empty_});
        continue;
      }
      const std::string changes =
          expected->described_in ? compareFileInfo(expected->info, actual->second->info) : "";
      if (!changes.empty()) lines_.push_back(fmt::format("{}({})", path, changes));
      waiting_.push_back({path + "/", expected, actual->second});
    }
    for (const auto& [name, actual] : pair.actual->directory) {
      if (pair.expected->directory.contains(name)) continue;
      lines_.push_back("+" + pair.prefix + name + "/");
      waiting_.push_back({pair.prefix + name + "/", &empty_, actual});
    }
  }

  void compareFiles(const Pair& pair) {
    for (const auto& [name, expected] : pair.expected->file) {
      const auto actual = pair.actual->file.find(name);
      if (actual == pair.actual->file.end()) {
        // The option covers missing devices only; an unexpected device is still listed.
        if (!ignore_.missing_devices || !isDevice(expected)) lines_.push_back("-" + pair.prefix + name);
      } else if (const std::string changes = compareFileInfo(expected, actual->second); !changes.empty()) {
        lines_.push_back(fmt::format("{}{}({})", pair.prefix, name, changes));
        lines_.push_back("+" + lines_.back());
      }
    }
    for (const auto& [name, actual] : pair.actual->file) {
      if (!pair.expected->file.contains(name)) lines_.push_back("+" + pair.prefix + name);
    }
  }

  std::string compareFileInfo(const checkFileInfo& expected, const checkFileInfo& actual) const {
    const Result<idtools::IDPair> owner = mappings_.ToContainer({actual.uid, actual.gid});
    // A host ID without a counterpart in the container is itself a difference, with the error text
    // in place of the details.
    if (!owner) return owner.error().Message();
    std::vector<std::string> parts;
    const auto compare = [&parts](fmt::format_string<int64_t&, int64_t&> format, int64_t before,
                                  int64_t after) {
      if (before != after) parts.push_back(fmt::format(format, before, after));
    };
    compare("filetype:{}￫{}", static_cast<uint8_t>(expected.typeflag), actual.typeflag);
    const bool agreed = !disputed_.contains(expected.inode);
    if (agreed && !ignore_.ownership) {
      compare("uid:{}￫{}", expected.uid, owner->UID);
      compare("gid:{}￫{}", expected.gid, owner->GID);
    }
    // Size is compared even for disputed files, since their headers disagree only about other
    // attributes.
    compare("size:{}￫{}", expected.size, actual.size);
    if (agreed && !ignore_.permissions && expected.typeflag != tar::kSymlink &&
        (expected.mode ^ actual.mode) & kComparedBits) {
      compare("mode:{:04o}￫{:04o}", expected.mode, actual.mode);
    }
    if (agreed && !ignore_.timestamps) compare("mtime:0x{:x}￫0x{:x}", expected.mtime, actual.mtime);
    return Join(parts, ",");
  }

  const idtools::IDMappings& mappings_;
  const Ignore& ignore_;
  const std::set<size_t>& disputed_;
  // Waiting pairs point to this, so it has to live as long as the walk.
  const checkDirectory empty_{};
  std::vector<Pair> waiting_;
  std::vector<std::string> lines_;
};

std::vector<std::string> Tree::Compare(const Tree& actual, const idtools::IDMappings& mappings,
                                       const Ignore& ignore) const {
  return Comparison(mappings, ignore, disputed_).Run(directories_.front(), actual.directories_.front());
}

}  // namespace storage::check
