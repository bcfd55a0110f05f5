// Whether a mounted layer still holds what its streams put there. Two trees of file attributes answer that:
// the expected one, from the tar headers of the layer and all below it, and the actual one, from the
// directory. Nothing here knows a store; a tree belongs to one thread.
//
// A difference gets the layer deleted, so nothing is expected that the streams do not say: neither the
// attributes of a directory that a layer writes into without a header for it, nor those of a file whose hard
// links have other headers than itself, nor the mode of a symbolic link.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/tar.h"
#include "storage/idtools/idtools.h"

namespace storage::check {

struct checkFileInfo {
  char typeflag = tar::kDirectory;
  uint32_t mode = 0555;
  int64_t uid = 0, gid = 0;
  int64_t size = 0;   // of a regular file
  int64_t mtime = 0;  // whole seconds
  size_t inode = 0;   // in an expected tree: the same for all names of a file
};

// What a tree needs of a tar header.
struct Entry {
  explicit Entry(const tar::Header& header);

  std::string name, linkname;  // cleaned, without a leading "/"; empty for the top
  checkFileInfo info;
  bool like_whiteout;  // the device 0:0
};

struct Ignore {
  bool ownership = false, timestamps = false, permissions = false;
  bool missing_devices = false;
};

class Tree {
 public:
  // What a directory holds, without following links. A socket is an error: no layer can have one.
  static Result<Tree> FromDirectory(const std::string& directory);

  // Applies the entries of one layer, with their whiteouts, on top of those before.
  void headers(const std::vector<Entry>& layer);

  // False once the outcome depends on the driver or on the order of a layer's entries: a name leads through a
  // link or a file, two entries have one place, or an overlay reads one in its own way (it ignores an opaque
  // marker in the top, takes the device 0:0 for a whiteout, and unpacks the directories that aufs kept for
  // itself).
  bool IsCertain() const { return certain_; }

  // The differences of `actual` from this tree, sorted by path: "-/gone", "+/new/", "/f(size:5￫7)". The
  // actual owners are the host's, which `mappings` turn into the container's.
  std::vector<std::string> Compare(const Tree& actual, const idtools::IDMappings& mappings,
                                   const Ignore& ignore) const;

  Tree() = default;
  Tree(Tree&&) = default;

 private:
  struct checkDirectory {
    checkFileInfo info;
    int described_in = 0;  // the layer whose header gave `info`; 0 when nothing is known
    std::map<std::string, checkDirectory*, std::less<>> directory;
    std::map<std::string, checkFileInfo, std::less<>> file;  // all else; no name stands in both
  };
  class Comparison;
  using Targets = std::map<const Entry*, checkFileInfo>;

  void header(const Entry& entry, const Targets& lower);
  checkDirectory& subdirectory(checkDirectory& parent, std::string_view name);
  checkDirectory& enter(std::string_view path);
  Targets lowerTargets(const std::vector<Entry>& layer);
  checkFileInfo fileOf(const Entry& entry, const Targets& lower);
  const checkFileInfo* findFile(std::string_view path);

  // The top comes first. A flat list owns them all, since trees are as deep as an image likes.
  std::deque<checkDirectory> directories_ = std::deque<checkDirectory>(1);
  int layer_ = 0;
  size_t inodes_ = 0;
  std::set<size_t> disputed_;  // inodes whose headers disagree
  bool certain_ = true;
};

}  // namespace storage::check
