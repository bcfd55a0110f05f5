// Creates the entries of untrusted archives beneath a directory. Anyone can publish an image, so a name, a
// link met on the way and a link's target may be anything: each is resolved as though the directory were the
// root of the file system, through open descriptors, and never again by its text alone. Used by one thread.
//
// Most of the time goes into creating small files, so Create may leave these to the pool. The tree is still
// the one that the entries give in their order: a file is only put off when its place is sure to be empty,
// and whatever could meet it there (the same name, a hard link, a removal, a path that is not found) waits
// for the backlog first.
#pragma once

#include <sys/stat.h>

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_set>
#include <vector>

#include "base/budget.h"
#include "base/error.h"
#include "base/file.h"
#include "base/io.h"
#include "base/limits.h"
#include "base/tar.h"
#include "base/time.h"
#include "storage/archive/backlog.h"
#include "storage/idtools/idtools.h"

namespace storage::archive {

// What turns the marker files of a stream into the whiteouts of the overlay file system.
class TarWhiteoutHandler {
 public:
  virtual ~TarWhiteoutHandler() = default;
  virtual Status Setxattr(const std::string& path, const std::string& name, std::string_view value) = 0;
  // Fails with EEXIST where the layer has an entry of its own, which stays; a directory is opaque then.
  virtual Status Mknod(const std::string& path, uint32_t mode, uint32_t device) = 0;
  virtual Status Chown(const std::string& path, int64_t uid, int64_t gid) = 0;
};
// Whether the entry is still to be written: false for a marker, which the handler has then applied.
Result<bool> ConvertReadWithHandler(const tar::Header& header, const std::string& path,
                                    TarWhiteoutHandler& handler);

// The name that a marker deletes. Fails where that is no name: ".wh." and ".wh..." would delete a directory.
Result<std::string> DeletedName(const std::string& marker);

class Extractor {
 public:
  struct Settings {
    bool change_owner = true;
    bool ignore_chown_errors = false;
    bool in_user_ns = false;
    std::optional<uint32_t> force_mask;
    bool no_overwrite_dir_non_dir = false;
    bool set_id_bits = true;
    bool replace_attributes = false;  // also those that a directory that stays has and its entry lacks
    bool overlay = false;    // whiteouts are devices; a directory that replaces one hides what is below
    idtools::IDPair root{};  // owner of parents that the archive lacks, if owners are changed
    bool devices = true;     // else they are left out
  };
  static Result<std::unique_ptr<Extractor>> New(const std::string& destination, const Settings& settings);

  // The name as a clean path below the destination, "." for itself; or a BreakoutError.
  Result<std::string> CleanName(const std::string& name) const;

  // Where a clean name stands: in an open directory, valid until the next call. Missing parents are created,
  // also in place of a whiteout if `replace_whiteouts`.
  struct Place {
    int directory;
    dev_t device;  // of that directory
    ino_t inode;
    std::string name;
  };
  Result<Place> Enter(const std::string& name, bool replace_whiteouts = true);

  // Creates the entry with all that belongs to it, in place of what is there; only a directory stays when a
  // directory is put there. The header's owner is one of this host.
  Status Create(const std::string& name, const tar::Header& header, Reader& content);

  // The files that Create has put off are there once this has succeeded. For a caller that looks at the tree
  // itself; the other calls here do it where they need to.
  Status Settle() { return backlog_.Settle(); }

  // What Create does last, for a regular file that the caller has created and filled itself: owner, mode,
  // times and attributes. The one call that several threads may make at once.
  Status ApplyHeader(int file, const tar::Header& header, const std::string& name);

  // Removes a name with all below it; success when it does not exist.
  Status Remove(const std::string& name);
  // The same for an entry of a directory that the caller has open. Places stay valid.
  Status RemoveAt(int directory, const std::string& entry, const std::string& path = "");

  // Sets the times of the directories created or met, which later entries have changed, and their owners'
  // rights: until here these are complete, so that an ordinary user can fill a read-only directory.
  Status Finish();

  TarWhiteoutHandler& Whiteouts() { return whiteouts_; }

 private:
  // Whiteouts beneath the same directory.
  class Handler : public TarWhiteoutHandler {
   public:
    explicit Handler(Extractor& extractor) : extractor_(extractor) {}
    Status Setxattr(const std::string& path, const std::string& name, std::string_view value) override;
    Status Mknod(const std::string& path, uint32_t mode, uint32_t device) override;
    Status Chown(const std::string& path, int64_t uid, int64_t gid) override;

   private:
    Extractor& extractor_;
  };
  struct Directory {
    std::string name;
    std::shared_ptr<const Fd> fd;  // files of the backlog hold it, too
    dev_t device = 0;
    ino_t inode = 0;
  };
  // A directory as the last of its entries has it.
  struct Unfinished {
    std::string name;
    int depth = 0;
    size_t entry = 0;  // the number of that entry
    mode_t owner_rights = 0;
    Time accessed, modified;
  };
  struct Target;
  using Identity = std::pair<dev_t, ino_t>;

  Extractor(Fd root, std::string destination, const Settings& settings);
  Result<Fd> openOrCreate(const std::string& name, bool replace_whiteouts);
  Result<bool> claim(const Place& place);
  Status putOff(const Place& place, const std::string& name, const tar::Header& header, mode_t mode,
                Reader& content);
  Status finishFile(Fd file, const tar::Header& header, const std::string& name);
  Result<int> depthOf(int directory);
  Status makeRoom(const Place& place, const std::string& name, bool for_directory, bool* whiteout = nullptr);
  Result<Fd> createFile(const Place& place, const std::string& name, mode_t mode);
  Status createLink(const Place& place, const std::string& name, const tar::Header& header);
  Result<bool> createDirectory(const Place& place, const std::string& name, mode_t mode);
  Status copy(Reader& content, int fd, const std::string& name);
  Status applyHeader(const Target& target, const tar::Header& header, const std::string& name);
  Status changeOwner(const Target& target, int64_t uid, int64_t gid, const std::string& name);
  Status dropAttributes(const Target& target, const tar::Header& header, const std::string& name);
  Status applyAttributes(const Target& target, const tar::Header& header, const std::string& name);
  std::string fullName(const std::string& name) const;

  Fd root_;
  std::string destination_;  // for messages
  Settings settings_;
  bool has_proc_;
  Directory parent_;                // that of the last entry, which is mostly that of the next as well
  std::map<Identity, int> depths_;  // forgotten when a directory goes, whose inode the next one may get
  std::map<Identity, Unfinished> directories_;
  Budget directory_names_{limits::kDirectoryNames, "bytes of directory names"};
  size_t directory_entries_ = 0;
  std::string buffer_;
  Handler whiteouts_;
  std::set<Identity> new_directories_;  // they hold nothing but what was claimed
  std::unordered_set<size_t> claimed_;  // hashes of places: two that collide only cost a wait
  Backlog backlog_;                     // settled before the rest goes
};

// The memory that the texts of a header take, roughly.
size_t WeightOf(const tar::Header& header);

// Whether a path could not be opened because nothing, or no directory, stands there.
bool LeadsNowhere(const Error& error);

// The two things that Unpack makes of its options, for whoever must build the same tree in another way: the
// extractor's settings, and the owner that an entry gets on this host.
struct TarOptions;
Extractor::Settings UnpackSettings(const TarOptions& options);
Status remapIDs(const idtools::IDMappings& mappings, const std::optional<idtools::IDPair>& owner,
                tar::Header& header);

}  // namespace storage::archive
