/*
 * Turns trees and member lists into values that a test can compare or unpack. Snapshot walks a
 * directory through add, which puts one line of text per path into a shared map, and Difference
 * compares two such maps. Archive goes the other way and builds a tar stream in memory from short
 * descriptions.
 */
#include "storage/archive/tree_testing.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <climits>

#include "base/digest.h"
#include "base/file.h"
#include "base/text.h"
#include "storage/system/system.h"

namespace storage::archive {

namespace {

void add(const std::string& top, const std::string& path, const SnapshotOptions& options,
         std::map<std::string, std::string>& found) {
  const std::string full = top + path;
  struct stat info;
  // A failed assertion leaves only this call of add: the entry and all below it are missing from
  // the map, and the walk goes on with its siblings.
  ASSERT_EQ(lstat(full.c_str(), &info), 0) << full;
  // The mode includes the file type, so a regular file with 0644 gives "100644" and a directory
  // with 0755 gives "40755".
  std::string text = fmt::format("{:o}", info.st_mode);
  if (options.owners) text += fmt::format(" {}:{}", info.st_uid, info.st_gid);
  if (options.times && path != "") text += fmt::format(" t{}", info.st_mtim.tv_sec);
  if (S_ISREG(info.st_mode)) {
    text += fmt::format(" {} {}", info.st_size,
                        digest::FromBytes(*ReadFile(full, 1 << 30)).Encoded().substr(0, 8));
  } else if (S_ISLNK(info.st_mode)) {
    char target[PATH_MAX];
    // readlink writes no terminating zero, so the length comes from its result.
    text += " -> " + std::string(target, static_cast<size_t>(readlink(full.c_str(), target, sizeof target)));
  } else if (S_ISCHR(info.st_mode) || S_ISBLK(info.st_mode)) {
    text += fmt::format(" {}/{}", system::Major(info.st_rdev), system::Minor(info.st_rdev));
  }
  const auto attributes = system::Llistxattr(full);
  for (const std::string& name : attributes.value_or(std::vector<std::string>())) {
    // Other attributes may come from the host rather than from the layer and would make equal
    // trees differ.
    if (!name.starts_with("user.") && name != "security.capability") continue;
    text += " " + name + "=" + Hex(**system::Lgetxattr(full, name));
  }
  found[path.empty() ? "/" : path] = text;
  if (!S_ISDIR(info.st_mode)) return;
  const auto entries = *ReadDirectory(full);
  for (const DirectoryEntry& entry : entries) add(top, path + "/" + entry.name, options, found);
}

}  // namespace

std::map<std::string, std::string> Snapshot(const std::string& directory, const SnapshotOptions& options) {
  std::map<std::string, std::string> found;
  add(directory, "", options, found);
  return found;
}

// A changed path gives two lines: "/f" with "x" in a and "y" in b becomes "- /f x" and "+ /f y".
// The second loop adds only the paths that a lacks.
std::string Difference(const std::map<std::string, std::string>& a,
                       const std::map<std::string, std::string>& b) {
  std::string text;
  for (const auto& [path, what] : a) {
    const auto other = b.find(path);
    if (other == b.end()) text += "- " + path + " " + what + "\n";
    if (other != b.end() && other->second != what) {
      text += "- " + path + " " + what + "\n+ " + path + " " + other->second + "\n";
    }
  }
  for (const auto& [path, what] : b) {
    if (!a.contains(path)) text += "+ " + path + " " + what + "\n";
  }
  return text;
}

std::string Archive(const std::vector<Member>& members) {
  StringWriter out;
  tar::ArchiveWriter writer(out);
  for (const Member& member : members) {
    tar::Header header;
    header.Name = member.name;
    header.Mode = member.mode;
    header.Uid = header.Gid = member.uid;
    // A fixed time, so that the same members give the same headers on every run.
    header.ModTime = Time::FromUnix(1000000000);
    header.PaxRecords = member.records;
    for (const auto& [arrow, type] : {std::pair(" -> ", tar::kSymlink), {" => ", tar::kHardLink}}) {
      if (const CutResult cut = Cut(member.name, arrow); cut.found) {
        header.Name = cut.before;
        header.Linkname = cut.after;
        header.Typeflag = type;
      }
    }
    if (member.name.ends_with('/')) header.Typeflag = tar::kDirectory;
    if (member.name.ends_with('|')) {
      header.Name.pop_back();
      header.Typeflag = tar::kFifo;
    }
    // Comes after the rules for names, to override them, and before HasContent, which decides by
    // the type whether the size is announced and the content written.
    if (member.type) header.Typeflag = member.type;
    if (header.HasContent()) header.Size = static_cast<int64_t>(member.content.size());
    EXPECT_TRUE(writer.WriteHeader(header)) << member.name;
    if (header.HasContent()) {
      EXPECT_TRUE(writer.Write(member.content));
    }
  }
  EXPECT_TRUE(writer.Close());
  return out.text;
}

}  // namespace storage::archive
