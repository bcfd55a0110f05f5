// Trees and archives for tests.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/tar.h"

namespace storage::archive {

// Every path below a directory with all that a layer keeps of it, as text: kind, mode, owner, size and digest
// of the content or target of the link, time in whole seconds, attributes.
struct SnapshotOptions {
  bool times = true;
  bool owners = true;
};
std::map<std::string, std::string> Snapshot(const std::string& directory,
                                            const SnapshotOptions& options = {});
// The lines in which two snapshots differ; empty when they are equal.
std::string Difference(const std::map<std::string, std::string>& a,
                       const std::map<std::string, std::string>& b);

// One member: "d/" is a directory, "a -> b" a symbolic link, "a => b" a hard link, "a|" a FIFO, everything
// else a file with `content`.
struct Member {
  std::string name;
  std::string content;
  int64_t mode = 0755;
  int64_t uid = 0;
  char type = 0;  // instead of what the name says
  std::map<std::string, std::string> records{};
};
std::string Archive(const std::vector<Member>& members);

}  // namespace storage::archive
