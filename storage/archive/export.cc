/*
 * Turns a list of changes into a tar stream, and splits paths so that a final dot survives. The
 * list is sorted first, then written entry by entry while the result is being read, so errors show
 * up in the reader and not in the call. The directory opened for one entry is kept for the next,
 * which in a sorted list often lies beside it.
 */
#include <fcntl.h>

#include <algorithm>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/archive/diff.h"

namespace storage::archive {

// "a/b/" gives "a" and "b". "a/." is cleaned to "a", gets its "/." back and gives "a" and ".". A
// bare "b" has "." as its directory.
std::pair<std::string, std::string> SplitPathDirEntry(const std::string& path) {
  std::string clean = path::Clean(path);
  if (path::Base(path) == ".") clean += "/.";
  // Not path::Dir of the whole, which would take the "." for nothing.
  const size_t slash = clean.rfind('/');
  if (slash == clean.npos || clean == "/") return {path::Dir(clean), path::Base(clean)};
  // The slash is kept for Clean, so that "/b" yields "/" and not an empty directory.
  return {path::Clean(std::string_view(clean).substr(0, slash + 1)), clean.substr(slash + 1)};
}

namespace {

// Passes over a file that has vanished since the list was made.
Status exportChange(TarAppender& appender, tar::ArchiveWriter& archive, const Fd& top,
                    const std::string& directory, const Change& change, std::pair<std::string, Fd>& parent) {
  const std::string name = change.Path.substr(change.Path.starts_with('/') ? 1 : 0);
  // A deletion needs no look at the tree: "/d/x" becomes an empty entry "d/.wh.x".
  if (change.Kind == ChangeType::kDelete) {
    tar::Header marker;
    marker.Name = path::Join(path::Dir(name), std::string(kWhiteoutPrefix) + path::Base(name));
    marker.ModTime = Time::Now();
    return archive.WriteHeader(marker);
  }
  const std::string path = path::Join(directory, change.Path), parent_name = path::Dir(name);
  const Status added = [&]() -> Status {
    if (!parent.second || parent.first != parent_name) {
      Fd opened = TRY(OpenInRoot(top.Get(), parent_name, O_PATH | O_DIRECTORY));
      // Replaced only after a successful open, so name and descriptor always belong together.
      parent = {parent_name, std::move(opened)};
    }
    return appender.AddFile(parent.second.Get(), path::Base(name), path, name);
  }();
  // ENOTDIR means that a directory on the way has become something else, so the entry is gone as
  // well.
  if (added || (!IsNotExist(added.error()) && added.error().Errno() != ENOTDIR)) return added;
  LogDebug("Can't add file {} to tar: {}", path, added.error());
  return {};
}

Status writeChanges(const std::string& directory, const std::vector<Change>& changes,
                    const idtools::IDMappings& mappings, Writer& to) {
  const auto buffered = TRY(CompressStream(to, Compression::kNone));
  tar::ArchiveWriter archive(*buffered);
  TarAppender appender(archive, {.Mappings = mappings, .Strict = true});
  const Fd top = TRY(Open(directory, O_PATH | O_DIRECTORY));
  std::pair<std::string, Fd> parent;
  for (const Change& change : changes) {
    TRY(exportChange(appender, archive, top, directory, change, parent), "exporting {}", Quote(change.Path));
  }
  // The archive is closed first, because what it still writes goes into the buffer that the next
  // line empties.
  TRY(archive.Close());
  return buffered->Close();
}

}  // namespace

std::unique_ptr<Reader> ExportChanges(const std::string& directory, std::vector<Change> changes,
                                      const idtools::IDMapList& uids, const idtools::IDMapList& gids) {
  // A directory's path is a prefix of those below it and so comes before them.
  std::sort(changes.begin(), changes.end(), [](const Change& a, const Change& b) { return a.Path < b.Path; });
  return Produce({},
                 [directory, changes = std::move(changes), mappings = idtools::IDMappings(uids, gids)](
                     const Context&, Writer& to) { return writeChanges(directory, changes, mappings, to); });
}

}  // namespace storage::archive
