// The directory of a layer while it is built. It must end up as full extraction would leave it, so it is made
// by the same extractor, only in another order:
//
//   1. CreateFrame: directories, implied parents, symbolic links, nodes and whiteouts, in the TOC's order
//   2. the regular files, in any order and by any number of threads
//   3. Finish: hard links, then the times of directories
//
// The order cannot show as long as no entry takes the place of another, for then every name keeps leading
// where it led when its turn came. Extraction lets the later entry win; here such a layer is refused.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <unordered_set>
#include <vector>

#include "base/file.h"
#include "storage/archive/extractor.h"
#include "storage/chunked/toc/toc.h"
#include "storage/drivers/driver.h"

namespace storage::chunked::differ {

using toc::fileMetadata;

class Tree {
 public:
  // In an empty directory. Borrows the options.
  static Result<std::unique_ptr<Tree>> New(const std::string& destination, const archive::TarOptions& options,
                                           drivers::DifferFsVerity use_fs_verity);

  // Returns the regular files, which are still to come. The entries must outlive the tree.
  Result<std::vector<const fileMetadata*>> CreateFrame(const Context& ctx,
                                                       const std::vector<fileMetadata>& entries);

  // ---- Regular files: any thread ----

  // A new, empty file. It is then filled and finished, or discarded.
  Result<Fd> CreateFile(const fileMetadata& file);
  Status FinishFile(const fileMetadata& file, Fd written);
  Status DiscardFile(const fileMetadata& file);

  // Whether an open file really has the owner, permissions and attributes that this one would get.
  bool canDedupFileWithHardLink(const fileMetadata& file, int source) const;
  // Makes the file another name of that one, whose inode is never changed afterwards. False where the file
  // system refuses.
  Result<bool> ShareFile(const fileMetadata& file, int source);

  // ---- When all files are there ----

  // Fills in what the driver must know of the tree.
  Status Finish(drivers::DriverWithDifferOutput& output);

 private:
  struct Attributes;

  Tree(std::string destination, const archive::TarOptions& options, drivers::DifferFsVerity use_fs_verity);
  Result<tar::Header> headerOf(const fileMetadata& file) const;
  Result<Attributes> attributesOf(const fileMetadata& file) const;
  Status add(const fileMetadata& entry, std::vector<const fileMetadata*>& files);
  Status claim(const fileMetadata& entry);
  Status create(const fileMetadata& entry);
  Status safeLink(const fileMetadata& link);
  Status doHardLink(int source, const std::string& name);
  Status finishRoot();
  Status recordFsVerity(const std::string& name, int read_only);

  const std::string destination_;
  const archive::TarOptions& options_;
  const archive::Extractor::Settings settings_;
  const idtools::IDMappings mappings_;
  const drivers::DifferFsVerity use_fs_verity_;
  Fd root_;
  std::unique_ptr<archive::Extractor> extractor_;

  std::set<std::pair<ino_t, std::string>> claimed_;  // directory and name of all but directories
  std::unordered_set<std::string_view> file_names_;
  std::vector<const fileMetadata*> hard_links_;
  const fileMetadata* root_entry_ = nullptr;
  bool files_may_inherit_ = false;  // an access list, which their entries do not show

  std::mutex mutex_;                  // for the two below
  std::unordered_set<ino_t> shared_;  // with other layers
  std::map<std::string, std::string> fs_verity_digests_;
};

}  // namespace storage::chunked::differ
