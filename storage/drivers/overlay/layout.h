// Where layers lie. The home holds a directory for each:
//
//   ID/diff            its own files          ID/link     the name of its short link
//   ID/work, merged    for its mount          ID/lower    "l/NAME:l/NAME", the layers below, nearest first
//   ID/empty           below a base layer     l/NAME      the short link, to ../ID/diff
//   ID/diff1, diff2    earlier own files      staging/    see staging.h
//
// The short links are there because all lower layers of a mount must be named within one page. Link and
// "link" file say the same, so either is put back from the other when it is lost.
//
// An image store, where one is configured, has the same layout and takes the read-only layers. It and the
// home are our own; the additional image stores are somebody else's, and nothing in them is ever changed.
// Nothing is kept in memory, so any thread may call.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace storage::drivers::overlay {

inline constexpr char kDriverName[] = "overlay";
inline constexpr char kLinkDirectory[] = "l";
inline constexpr char kStagingDirectory[] = "staging";

// Whether an ID leads to files of the driver's own. No layer is created or removed there.
bool isReserved(const std::string& id);

// A layer's directory, whether it exists or not.
struct layerDirectory {
  std::string path;
  bool inAdditionalStore = false;  // not in the home; it is mounted read-only then
  bool own = true;                 // in the home or the image store
  std::string mounts;              // holds its mount points: `path`, or outside the home one in the run home

  std::string operator/(std::string_view name) const;
  std::string Merged() const { return mounts + "/merged"; }
};

class Layout {
 public:
  // The stores by their roots; `image_store` may be empty.
  Layout(const std::string& home, std::string runhome, const std::string& image_store,
         const std::vector<std::string>& additional_stores);

  const std::string& Home() const { return homes_.front(); }
  const std::string& RunHome() const { return runhome_; }
  // Where read-only layers are created.
  const std::string& ImageHome() const { return homes_[own_ - 1]; }
  std::vector<std::string> OwnHomes() const { return {homes_.begin(), homes_.begin() + own_}; }

  // Looks for an ID, or another name such as "l/NAME", in our own stores and then in the others. What is
  // nowhere is said to be in the home.
  layerDirectory dir2(const std::string& id) const { return find(id, std::ssize(homes_)); }
  // The same in our own stores only: for whatever changes or removes a layer.
  layerDirectory ownDir(const std::string& id) const { return find(id, own_); }

  // Those of the home, in the order of their names.
  Result<std::vector<std::string>> ListLayers() const;

  // The text of "lower" for a child of the layer.
  Result<std::string> getLower(const std::string& parent) const;
  // The "diff" of each layer below, nearest first; and the same as getDiffPath has them.
  Result<std::vector<std::string>> getLowerDirs(const std::string& id) const;
  Result<std::vector<std::string>> getLowerDiffPaths(const std::string& id) const;
  // Whether `parent` lies directly below the layer, or is empty and nothing does.
  bool isParent(const std::string& id, const std::string& parent) const;

  // Puts back the home's lost links and "link" files, and removes links of another form. Without the files,
  // an empty one goes on telling of a lost layer, and others may make and delete layers meanwhile.
  Status recreateSymlinks(bool files = true) const;

 private:
  layerDirectory find(const std::string& id, ptrdiff_t homes) const;

  std::vector<std::string> homes_;  // in the order of the search
  ptrdiff_t own_;                   // how many of them
  std::string runhome_;
};

// The directory with the layer's own files: its "diff", or what that links to in an additional layer store.
Result<std::string> getDiffPath(const layerDirectory& layer);
// The entries of the layer's "lower"; none for a base layer.
Result<std::vector<std::string>> readLowers(const layerDirectory& layer);
// The ID in the path of a "diff", such as a short link leads to; and the reverse.
std::string layerOfLink(const std::string& target);
std::string linkTarget(const std::string& id);
// "diff", "diff1", "diff2" ...
std::string nameWithSuffix(std::string_view name, int number);

}  // namespace storage::drivers::overlay
