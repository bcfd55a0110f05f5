/*
 * Turns the entries of a layer's table into text, one line for each path, while a reader consumes
 * it. The dumper first counts hard links over the whole list, then walks the list again and writes
 * each entry behind those of its ancestor directories that have no line yet. Lines gather in a
 * buffer that goes out when it is full enough, and once more at the end. Written paths are
 * remembered by a pointer to their entry, so the list must stay in place until the dump is done.
 */
#include "storage/chunked/dump/dump.h"

#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <deque>
#include <unordered_map>

#include "base/limits.h"
#include "base/path.h"
#include "base/text.h"

namespace storage::chunked::dump {

namespace {

using format::FileMetadata;

// A threshold, not a maximum: the buffer is handed on after the line that reaches it, so a write
// can be longer.
constexpr size_t kWriteSize = 4096;

// Spaces and newlines delimit the format, so neither may appear raw; "a b" becomes a\x20b. The
// bytes are taken as unsigned so that 0xff compares as above 0x7f and prints as two digits.
std::string escaped(std::string_view text) {
  std::string out;
  for (const unsigned char c : text) {
    if (c == '\\') {
      out += "\\\\";
    } else if (c == '\t') {
      out += "\\t";
    } else if (c == '\n') {
      out += "\\n";
    } else if (c == '\r') {
      out += "\\r";
    } else if (c > ' ' && c < 0x7f) {
      out += static_cast<char>(c);
    } else {
      out += fmt::format("\\x{:02x}", c);
    }
  }
  return out;
}

// "=" parts a name from its value. It is replaced after the escaping, since the other order would
// double the backslash of \x3d.
std::string escapedAttribute(std::string_view text) { return ReplaceAll(escaped(text), "=", "\\x3d"); }

// A bare "-" means that the field is absent, so a text that really is "-" has to be written as
// \x2d.
std::string escapedOptional(std::string_view text) {
  if (text.empty()) return "-";
  return text == "-" ? "\\x2d" : escaped(text);
}

// ".." stops at the root, as it does for whoever opens the name in the layer.
std::string sanitizeName(std::string_view name) { return path::Join("/", name); }

// Adds the file type bits to the permissions: 04755 of a "reg" gives 0104755. A hard link counts
// as a regular file, whatever its target is.
Result<uint32_t> getStMode(uint32_t mode, std::string_view type) {
  if (type == "reg" || type == "hardlink") return mode | S_IFREG;
  if (type == "dir") return mode | S_IFDIR;
  if (type == "symlink") return mode | S_IFLNK;
  if (type == "char") return mode | S_IFCHR;
  if (type == "block") return mode | S_IFBLK;
  if (type == "fifo") return mode | S_IFIFO;
  return Errorf("unknown type {}", type);
}

// A symlink's target stays as written, while a hard link's becomes an absolute path like those in
// the first column. Otherwise "sha256:abcdef01" turns into "ab/cdef01". More than 10 characters,
// less the 7 of the prefix, leave at least 4, so the insertion at 2 is within the string.
std::string payloadOf(const FileMetadata& entry) {
  if (!entry.Linkname.empty()) return entry.Type == "symlink" ? entry.Linkname : sanitizeName(entry.Linkname);
  if (entry.Digest.size() <= 10) return "";
  const CutResult digest = Cut(entry.Digest, "sha256:");
  return std::string(digest.before).append(digest.after).insert(2, "/");
}

class Dumper {
 public:
  Dumper(const VerityDigests& verity, Writer& out) : verity_(verity), out_(out) {}

  Status Dump(const std::vector<FileMetadata>& entries) {
    for (const FileMetadata& entry : entries) {
      // Counted ahead of any output, because a target's line comes before its links and must
      // already show the final number.
      if (!entry.Linkname.empty() && entry.Type != "symlink") ++links_[entry.Linkname];
    }
    if (entries.empty()) TRY(dumpImplied("/"));
    for (const FileMetadata& entry : entries) {
      if (entry.Type != format::kTypeChunk) TRY(dumpNode(entry));
    }
    return out_.Write(lines_);
  }

 private:
  Status dumpNode(const FileMetadata& entry) {
    const std::string path = sanitizeName(entry.Name);
    if (const auto before = added_.find(path); before != added_.end()) {
      // The comparison takes in every field, the name as spelled too. An entry for a directory
      // that was implied earlier therefore passes only if it equals the one made by dumpImplied.
      if (*before->second == entry) return {};
      return Errorf("entry {} already added with different data", Quote(path));
    }
    TRY(dumpAncestors(path));
    return writeLine(path, entry);
  }

  // The directories above the path that have no line yet, outermost first.
  Status dumpAncestors(const std::string& path) {
    std::vector<std::string> missing;
    for (std::string above = path; above != "/";) {
      // "/a/b/f" is cut to "/a/b", "/a" and then "/"; the minimum of 1 keeps the slash of the
      // root, at which the loop ends.
      above.resize(std::max<size_t>(above.rfind('/'), 1));
      // A directory with a line had its own ancestors written before it, so the walk can stop
      // here.
      if (added_.contains(above)) break;
      // The sum runs over the whole dump and is checked before the name is kept: the ancestors of
      // one name of n levels have lengths that grow with the square of n.
      implied_length_ += std::ssize(above);
      if (implied_length_ > limits::kImpliedDirectories) {
        return Errorf("the names of directories without an entry of their own exceed {} bytes",
                      limits::kImpliedDirectories);
      }
      missing.push_back(above);
    }
    for (auto it = missing.rbegin(); it != missing.rend(); ++it) TRY(dumpImplied(*it));
    return {};
  }

  Status dumpImplied(const std::string& path) {
    // added_ keeps a pointer to this element. A deque leaves its elements in place when it grows
    // at the end; a vector would move them.
    return writeLine(path, implied_.emplace_back(FileMetadata{.Type = "dir", .Name = path, .Mode = 0755}));
  }

  Status writeLine(const std::string& path, const FileMetadata& entry) {
    added_.emplace(path, &entry);
    const uint32_t mode = TRY(getStMode(static_cast<uint32_t>(entry.Mode), entry.Type));
    const Time modified = entry.ModTime.value_or(Time::FromUnix(0));
    const std::string payload = payloadOf(entry);
    const auto digest = verity_.find(payload);
    // A file with one hard link shows 2 on both lines: the target finds the count by its name, the
    // link by its target. The fraction of the time is a plain number of nanoseconds, so 12 s and 5
    // ns read 12.5.
    lines_ +=
        fmt::format("{} {} {}{:o} {} {} {} {} {}.{} {} - {}", escaped(path), entry.Size,
                    entry.Type == "hardlink" ? "@" : "", mode,
                    1 + linksTo(entry.Name) + linksTo(entry.Linkname), entry.UID, entry.GID,
                    makedev(static_cast<uint32_t>(entry.Devmajor), static_cast<uint32_t>(entry.Devminor)),
                    modified.Unix(), modified.Nanoseconds(), escapedOptional(payload),
                    escapedOptional(digest == verity_.end() ? "" : digest->second));
    for (const auto& [name, encoded] : entry.Xattrs) {
      const std::string value = TRY(FromBase64(encoded), "decode xattr {}", Quote(name));
      lines_ += fmt::format(" {}={}", escapedAttribute(name), escapedAttribute(value));
    }
    lines_ += '\n';
    if (lines_.size() < kWriteSize) return {};
    return out_.Write(std::exchange(lines_, ""));
  }

  int64_t linksTo(std::string_view name) const {
    const auto links = links_.find(name);
    return links == links_.end() ? 0 : links->second;
  }

  const VerityDigests& verity_;
  Writer& out_;
  std::string lines_;                                    // not written yet
  std::unordered_map<std::string_view, int64_t> links_;  // by their targets, as the table spells them
  std::unordered_map<std::string, const FileMetadata*> added_;
  std::deque<FileMetadata> implied_;
  int64_t implied_length_ = 0;
};

}  // namespace

std::unique_ptr<Reader> GenerateDump(const format::TOC& toc, const VerityDigests& verity) {
  return Produce({}, [&toc, &verity](const Context&, Writer& out) {
    Dumper dumper(verity, out);
    // A table without entries is dumped like an empty list, which still yields the line of the
    // root.
    return toc.Entries ? dumper.Dump(*toc.Entries) : dumper.Dump({});
  });
}

}  // namespace storage::chunked::dump
