// A layer as the difference between trees: exported from a list of changes, and applied onto a directory that
// holds the content of its parents.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/io.h"
#include "storage/archive/archive.h"
#include "storage/archive/changes.h"

namespace storage::archive {

// The tar stream of the changes in a tree: what was added or modified as it is, what was deleted as a marker.
// An entry that has vanished meanwhile is left out; any other that cannot be archived fails the stream.
std::unique_ptr<Reader> ExportChanges(const std::string& directory, std::vector<Change> changes,
                                      const idtools::IDMapList& uids, const idtools::IDMapList& gids);

// Applies an uncompressed layer and returns its size, the sum of what its headers say. As for Unpack, nothing
// outside the directory is touched, and after an error what was changed stays changed.
Result<int64_t> UnpackLayer(const std::string& destination, Reader& layer, const TarOptions& options = {});

// The parent directory and the last element, where a last "." stays: "a/." is "a" and ".".
std::pair<std::string, std::string> SplitPathDirEntry(const std::string& path);

}  // namespace storage::archive
