// Layer tar streams into directories.
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <unordered_set>

#include "base/budget.h"
#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/section.h"
#include "base/text.h"
#include "storage/archive/archive.h"
#include "storage/archive/diff.h"
#include "storage/archive/extractor.h"

namespace storage::archive {

Status remapIDs(const idtools::IDMappings& mappings, const std::optional<idtools::IDPair>& owner,
                tar::Header& header) {
  const auto pair = TRY(mappings.ToHost(owner.value_or(idtools::IDPair{header.Uid, header.Gid})));
  header.Uid = pair.UID;
  header.Gid = pair.GID;
  return {};
}

Extractor::Settings UnpackSettings(const TarOptions& options) {
  return {.change_owner = !options.NoLchown && !options.ForceMask,
          .ignore_chown_errors = options.IgnoreChownErrors,
          .in_user_ns = options.InUserNS,
          .force_mask = options.ForceMask,
          .no_overwrite_dir_non_dir = options.NoOverwriteDirNonDir,
          .set_id_bits = !options.NoLchown,
          .overlay = options.WhiteoutFormat == WhiteoutFormat::kOverlay,
          .root = idtools::IDMappings(options.UIDMaps, options.GIDMaps).RootPair(),
          .devices = !options.NoDevices};
}

Status Untar(const Context& ctx, Reader& stream, const std::string& destination, const TarOptions& options) {
  const auto plain = TRY(DecompressStream(ctx, stream));
  TRY(Unpack(ctx, *plain, path::Clean(destination), options));
  // Damage behind the end of the archive is found where the compressed stream ends.
  TRY(Drain(*plain));
  return {};
}

Status Unpack(const Context& ctx, Reader& stream, const std::string& destination, const TarOptions& options) {
  const idtools::IDMappings mappings(options.UIDMaps, options.GIDMaps);
  const bool overlay = options.WhiteoutFormat == WhiteoutFormat::kOverlay;
  const auto extractor = TRY(Extractor::New(destination, UnpackSettings(options)));
  const auto excluded = [&](const std::string& name) {
    return std::any_of(options.ExcludePatterns.begin(), options.ExcludePatterns.end(),
                       [&](const std::string& prefix) { return name.starts_with(prefix); });
  };
  tar::Header root;
  root.Mode = 0755;
  tar::ArchiveReader archive(stream);
  while (const tar::Header* next = TRY(archive.Next())) {
    TRY(ctx.Check());  // a kilobyte may hold many members, and each may make thousands of directories
    if (next->Typeflag == tar::kGlobalHeader) {
      LogDebug("PAX Global Extended Headers found and ignored");
      continue;
    }
    tar::Header header = *next;
    header.Name = path::Clean(header.Name);
    if (excluded(header.Name)) continue;
    const std::string name = TRY(extractor->CleanName(header.Name));
    if (name == ".") {
      // The destination is the caller's: its owner and mode are not the archive's to change.
      root = header;
      continue;
    }
    TRY(remapIDs(mappings, options.ChownOpts, header));
    if (overlay && !TRY(ConvertReadWithHandler(header, name, extractor->Whiteouts()))) continue;
    TRY(extractor->Create(name, header, archive));
  }
  TRY(extractor->Finish());
  if (options.ForceMask) {
    TRY(idtools::SetVantorOverrideXattr(destination, {root.Uid, root.Gid}, static_cast<mode_t>(root.Mode)));
  }
  return {};
}

// ---- Onto the parents' content ----

namespace {

class LayerApplier {
 public:
  LayerApplier(Extractor& extractor, const TarOptions& options)
      : extractor_(extractor), options_(options), mappings_(options.UIDMaps, options.GIDMaps) {}

  Result<int64_t> Run(tar::ArchiveReader& archive) {
    int64_t size = 0;
    while (const tar::Header* next = TRY(archive.Next())) {
      if (next->Typeflag == tar::kGlobalHeader) {
        LogDebug("PAX Global Extended Headers found and ignored");
        continue;
      }
      if (next->Size < 0 || __builtin_add_overflow(size, next->Size, &size)) {
        return Errorf("the sizes in the layer are out of range");
      }
      tar::Header header = *next;
      header.Name = path::Clean(header.Name);
      TRY(apply(std::move(header), archive));
    }
    TRY(extractor_.Finish());
    return size;
  }

 private:
  Status apply(tar::Header header, Reader& content) {
    const std::string name = TRY(extractor_.CleanName(header.Name));
    if (name.starts_with(kWhiteoutMetaPrefix)) {
      if (name.starts_with(kWhiteoutLinkDir) && header.Typeflag == tar::kRegular) {
        TRY(keepLinkTarget(header, content));
      }
      if (name != kWhiteoutOpaqueDir) return {};
    }
    const std::string base = path::Base(name);
    if (base == kWhiteoutOpaqueDir) return clearDirectory(name);
    if (base.starts_with(kWhiteoutPrefix)) return hide(name);

    if (header.Typeflag == tar::kHardLink && path::Clean(header.Linkname).starts_with(kWhiteoutLinkDir)) {
      const auto target = link_targets_.find(path::Base(header.Linkname));
      if (target == link_targets_.end()) return Errorf("invalid aufs hardlink");
      SectionReader stored(link_content_, target->second.start, target->second.header.Size);
      return create(name, target->second.header, stored);
    }
    return create(name, std::move(header), content);
  }

  Status create(const std::string& name, tar::Header header, Reader& content) {
    TRY(remapIDs(mappings_, options_.ChownOpts, header));
    TRY(extractor_.Create(name, header, content));
    const Extractor::Place place = TRY(extractor_.Enter(name));
    unpacked_.insert(key(place.device, place.inode, place.name));
    return {};
  }

  // Old layers of aufs keep the files that several names lead to in a directory of their own. Their content
  // waits in one file, which has no name: the directory for temporary files may be the layer's own, where an
  // opaque marker would remove it.
  Status keepLinkTarget(const tar::Header& header, Reader& content) {
    TRY(link_headers_.Take(static_cast<int64_t>(sizeof(LinkTarget) + WeightOf(header))));
    if (!link_content_) {
      link_content_ =
          std::make_shared<FileReader>(TRY(TemporaryFile::New("", "storageplnk")).TakeDescriptor());
    }
    const int64_t start = TRY(link_content_->Size());
    FileWriter file(TRY(Duplicate(link_content_->Descriptor())));
    TRY(Copy(file, content));
    TRY(file.Close());
    link_targets_.insert_or_assign(path::Base(header.Name), LinkTarget{header, start});
    return {};
  }

  // An entry is known by its directory and its name there: the layer may reach one directory by several
  // paths.
  static std::string key(dev_t device, ino_t inode, const std::string& name) {
    return fmt::format("{}:{}/{}", device, inode, name);
  }

  // The directory of a marker is the layer's own and is there afterwards, as that of any entry.
  Result<Extractor::Place> enterMarker(const std::string& marker) {
    TRY(extractor_.Settle());
    const Extractor::Place place = TRY(extractor_.Enter(marker));
    unpacked_.insert(key(place.device, place.inode, "."));
    return place;
  }

  // Markers remove what lower layers have, under one name or in a whole directory, and keep what this layer
  // has put there.
  Status hide(const std::string& marker) {
    const std::string name = TRY(DeletedName(marker));
    const auto place = enterMarker(marker);
    // Below a file or a link to nowhere there is nothing to delete.
    if (!place)
      return place.error().Errno() == ENOTDIR || IsNotExist(place.error()) ? Status() : place.error();
    const bool holds_own = TRY(clear(place->directory, name, 1));
    if (holds_own || unpacked_.contains(key(place->device, place->inode, name))) return {};
    return extractor_.Remove(path::Join(path::Dir(marker), name));
  }

  Status clearDirectory(const std::string& marker) {
    TRY(clear(TRY(enterMarker(marker)).directory, ".", 0));
    return {};
  }

  // Leaves only the layer's own in an entry, if that is a directory. Returns whether there is any.
  Result<bool> clear(int parent, const std::string& name, int depth) {
    const Result<Fd> directory = OpenAt(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
    if (!directory) {
      if (LeadsNowhere(directory.error())) return false;
      return directory.error();
    }
    if (depth > limits::kTreeDepth) return ErrTooDeep;
    struct stat info;
    if (fstat(directory->Get(), &info) != 0) return MakeSystemError(errno, "fstat");
    bool kept = unpacked_.contains(key(info.st_dev, info.st_ino, "."));
    for (const DirectoryEntry& entry : TRY(ReadDirectory(directory->Get()))) {
      bool needed = unpacked_.contains(key(info.st_dev, info.st_ino, entry.name));
      if (entry.type == DT_DIR || entry.type == DT_UNKNOWN) {
        needed |= TRY(clear(directory->Get(), entry.name, depth + 1));
      }
      if (!needed) TRY(extractor_.RemoveAt(directory->Get(), entry.name));
      kept |= needed;
    }
    return kept;
  }

  Extractor& extractor_;
  const TarOptions& options_;
  const idtools::IDMappings mappings_;
  std::unordered_set<std::string> unpacked_;
  struct LinkTarget {
    tar::Header header;
    int64_t start;  // of its content
  };
  std::map<std::string, LinkTarget> link_targets_;
  Budget link_headers_{limits::kLinkTargets, "bytes of headers in .wh..wh.plnk"};
  std::shared_ptr<FileReader> link_content_;
};

}  // namespace

Result<int64_t> UnpackLayer(const std::string& destination, Reader& layer, const TarOptions& options) {
  const auto extractor = TRY(
      Extractor::New(destination, {.ignore_chown_errors = options.IgnoreChownErrors,
                                   .in_user_ns = options.InUserNS,
                                   .force_mask = options.ForceMask,
                                   .replace_attributes = true,
                                   .root = idtools::IDMappings(options.UIDMaps, options.GIDMaps).RootPair(),
                                   .devices = !options.NoDevices}));
  tar::ArchiveReader archive(layer);
  return LayerApplier(*extractor, options).Run(archive);
}

}  // namespace storage::archive
