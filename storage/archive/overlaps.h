// Whether a member of an archive may take the place of an earlier one, or of something on the way to it. One
// place has many names: "f" and "/f", or "usr/lib/f" and "lib/f" through a link. Where that happens, the tree
// no longer has every member under its name.
//
// The headers show that nearly every layer is free of this. Of the few others only the files can tell, since
// most of them are sound too: they write through a link, or the same content twice.
#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

namespace storage::archive {

class Overlaps {
 public:
  void See(const std::string& name, bool directory);

  // Whether two members may have met when they were unpacked into an empty directory, or one has a path that
  // is too long to be opened again.
  bool Possible() const { return possible_; }
  // Directories that members were written into without an entry that made them first. In a tree that was not
  // empty, each may have been a link.
  const std::vector<std::string>& Implied() const { return implied_; }

 private:
  void enter(std::string directory);

  // By the hash of the path, as a name may take a megabyte.
  std::unordered_map<size_t, bool> is_directory_ = {{std::hash<std::string>()("/"), true}};
  std::vector<std::string> implied_;
  int64_t implied_length_ = 0;
  bool possible_ = false;
};

}  // namespace storage::archive
