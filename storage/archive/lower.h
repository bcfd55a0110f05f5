// Looking up a path in the layers below a directory. Nothing is followed out of a layer: where a directory
// part is a link or a file, the layer does not have the path.
#pragma once

#include <sys/stat.h>

#include <optional>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/file.h"

namespace storage::archive {

enum class WhiteoutKind {
  kDevice,  // a character device 0/0 under the deleted name
  kMarker,  // a file ".wh." + name beside it
};

class LowerLayers {
 public:
  // The layers from the nearest down.
  LowerLayers(std::vector<std::string> directories, WhiteoutKind whiteouts)
      : directories_(std::move(directories)), whiteouts_(whiteouts) {}

  // What shows through at a path (relative to the layers' top): the entry of the nearest layer that has it,
  // or nothing where no layer has it or one deletes it or a directory above it.
  Result<std::optional<struct stat>> Find(const std::string& path);
  bool Empty() const { return directories_.empty(); }

 private:
  // What a layer knows of the directory that was looked in last.
  struct View {
    Fd directory;          // none: the layer does not have it
    bool deleted = false;  // the layer deletes it
  };
  Status enter(const std::string& parent);
  Result<View> look(const std::string& layer, const std::string& parent) const;
  Result<bool> deletes(int directory, const std::string& name) const;

  const std::vector<std::string> directories_;
  const WhiteoutKind whiteouts_;
  std::optional<std::string> parent_;
  std::vector<View> views_;
};

}  // namespace storage::archive
