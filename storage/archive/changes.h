// What was added, modified and deleted between trees.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "storage/idtools/idtools.h"

namespace storage::archive {

enum class ChangeType { kModify = 0, kAdd = 1, kDelete = 2 };
std::string_view String(ChangeType type);  // C, A, D

struct Change {
  std::string Path;  // absolute within the layer: "/etc/hosts"
  ChangeType Kind = ChangeType::kModify;
  std::string String() const;  // "A /etc/hosts"
  friend bool operator==(const Change&, const Change&) = default;
};

// Compares two complete trees; without an old one, everything was added. A directory comes before what lies
// in it; the order of siblings is open. Trees may share unchanged files (hard links), which are then not
// looked at.
Result<std::vector<Change>> ChangesDirs(const std::string& new_directory,
                                        const idtools::IDMappings& new_mappings,
                                        const std::string& old_directory,
                                        const idtools::IDMappings& old_mappings);

// For union file systems, which keep what changed in an upper directory: only that one is walked, and the
// lower layers, from the nearest down, tell what was there before. OverlayChanges reads the whiteouts of the
// kernel's overlay, Changes those of aufs.
Result<std::vector<Change>> OverlayChanges(const std::vector<std::string>& layers, const std::string& upper);
Result<std::vector<Change>> Changes(const std::vector<std::string>& layers, const std::string& upper);

// The bytes in the added and modified files. A file with several names counts once; what cannot be read is
// logged and left out.
int64_t ChangesSize(const std::string& new_directory, const std::vector<Change>& changes);

}  // namespace storage::archive
