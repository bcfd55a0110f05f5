// Layer archives: directory trees as tar streams and back, with whiteouts, mapped owners and extended
// attributes.
//
//   TarWithOptions    a tree to a stream
//   ExportChanges     a list of changes to a layer (diff.h)
//   Untar, Unpack     a stream into a directory
//   UnpackLayer       a layer onto its parents' content (diff.h)
//
// Whiteouts are how a layer deletes what the layers below it hold. In a stream they are marker files:
// ".wh.name" deletes "name" in its directory, ".wh..wh..opq" everything that lower layers have there. On disk
// they are the same, or what the kernel's overlay file system uses: a character device 0/0 under the deleted
// name and an attribute "opaque" of the directory. They never hide an entry of their own layer.
//
// No tree is deeper than limits::kTreeDepth: unpacking refuses to make one, and every walk fails there,
// whatever its options (ErrTooDeep).
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/io.h"
#include "base/json.h"
#include "base/tar.h"
#include "storage/archive/compression.h"
#include "storage/idtools/idtools.h"

namespace storage::archive {

inline constexpr std::string_view kWhiteoutPrefix = ".wh.";
inline constexpr std::string_view kWhiteoutMetaPrefix = ".wh..wh.";
inline constexpr std::string_view kWhiteoutLinkDir = ".wh..wh.plnk";
inline constexpr std::string_view kWhiteoutOpaqueDir = ".wh..wh..opq";

inline constexpr Sentinel ErrTooDeep{"directories are nested too deeply"};

enum class WhiteoutFormat { kAufs = 0, kOverlay = 1 };

// How a stream is made (W) or extracted (R). It travels to the helpers as JSON.
struct TarOptions {
  std::vector<std::string> IncludeFiles;     // W: paths below the source; empty: all
  std::vector<std::string> ExcludePatterns;  // W: see fileutils.h; R: prefixes of names to skip
  archive::Compression Compression = archive::Compression::kNone;  // W
  bool NoLchown = false;                                           // R: leave owners alone
  idtools::IDMapList UIDMaps, GIDMaps;       // W: host to container; R: container to host
  bool IgnoreChownErrors = false;            // R
  std::optional<idtools::IDPair> ChownOpts;  // W: the owner of every entry; R: the same, before it is mapped
  bool IncludeSourceDir = false;             // W: an entry for the source itself as well
  archive::WhiteoutFormat WhiteoutFormat = archive::WhiteoutFormat::kAufs;
  std::vector<std::string> WhiteoutData;  // W, overlay: the lower layers' directories; helpers do without
  bool NoOverwriteDirNonDir = false;      // R: never put a file in place of a directory, or the reverse
  std::map<std::string, std::string> RebaseNames;  // W: include path -> what stands in its place in names
  bool InUserNS = false;                           // R: devices are left out, refused attributes tolerated
  bool CopyPass = false;                           // W: keep fractions of seconds
  std::optional<uint32_t> ForceMask;  // R: the mode of every entry; the real one goes into an attribute

  // W: an entry that cannot be archived fails the stream, instead of being logged and left out. Not sent.
  bool Strict = false;
  // R: devices are left out, as for the copy of an archive that is only to be read. Not sent.
  bool NoDevices = false;

  void EncodeJson(json::Output& out) const;  // absent lists are null
  static constexpr auto JsonFields() {
    using T = TarOptions;
    return std::tuple(
        Field("IncludeFiles", &T::IncludeFiles), Field("ExcludePatterns", &T::ExcludePatterns),
        Field("Compression", &T::Compression), Field("NoLchown", &T::NoLchown), Field("UIDMaps", &T::UIDMaps),
        Field("GIDMaps", &T::GIDMaps), Field("IgnoreChownErrors", &T::IgnoreChownErrors),
        Field("ChownOpts", &T::ChownOpts), Field("IncludeSourceDir", &T::IncludeSourceDir),
        Field("WhiteoutFormat", &T::WhiteoutFormat), Field("NoOverwriteDirNonDir", &T::NoOverwriteDirNonDir),
        Field("RebaseNames", &T::RebaseNames), Field("InUserNS", &T::InUserNS),
        Field("CopyPass", &T::CopyPass), Field("ForceMask", &T::ForceMask));
  }
};

// ---- Writing ----

// The archive of a directory or a file, made while it is read. A source that does not exist gives an empty
// archive. Entries that cannot be read are logged and left out, and the stream is well-formed all the same,
// unless `Strict` asks for an error. Fails at once for a bad pattern or an unsupported compression.
Result<std::unique_ptr<Reader>> TarWithOptions(const std::string& source, TarOptions options);

// Writes single files to an archive. Used by one thread at a time.
class TarAppender {
 public:
  struct Settings {
    idtools::IDMappings Mappings;          // host to container
    std::optional<idtools::IDPair> Owner;  // of every entry instead
    bool CopyPass = false;
    bool Strict = false;
    // Set: overlay whiteouts become marker files, given the lower layers' directories.
    std::optional<std::vector<std::string>> OverlayLayers;
  };
  // Borrows the archive.
  TarAppender(tar::ArchiveWriter& archive, Settings settings);
  ~TarAppender();

  // Adds the file `entry` of an open directory under an archive name, with all that belongs to it. Further
  // names of a file become hard links, sockets are passed over. An error comes before the entry is begun, so
  // that the archive stays sound; a file that shrinks meanwhile is filled up with zeros and logged, and an
  // error only if `Strict`. `path` is for messages.
  Status AddFile(int directory, const std::string& entry, const std::string& path, const std::string& name);

 private:
  Status readAttributes(int fd, const std::string& entry, const std::string& path, tar::Header& header) const;
  Result<std::optional<tar::Header>> convertOpaque(int fd, const tar::Header& header);
  Status writeContent(int fd, const std::string& path);

  tar::ArchiveWriter& archive_;
  const Settings settings_;
  std::unique_ptr<class LowerLayers> lower_;
  std::map<std::pair<uint64_t, uint64_t>, std::string> seen_;  // device and inode -> first name
  std::string buffer_;
};

// Header fields from a file's status; names of users and groups are never looked up.
tar::Header FileInfoHeader(const std::string& name, const struct stat& info, const std::string& link_target);

// "trusted.overlay." + name, or "user.overlay." + name when rootless.
std::string GetOverlayXattrName(std::string_view name);
// Whether a character device is an overlay whiteout.
inline bool isWhiteOut(const struct stat& info) { return static_cast<uint32_t>(info.st_rdev) == 0; }

struct FileOwner {
  uint32_t uid, gid, mode;  // the low 12 bits
};
Result<FileOwner> GetFileOwner(const std::string& path);  // follows links

// ---- Reading ----

// An entry that would leave the destination, and a clash under NoOverwriteDirNonDir.
struct BreakoutError {
  std::string text;
  std::string Message() const { return text; }
};
struct OverwriteError {
  std::string text;
  std::string Message() const { return text; }
};

// Extracts a stream, compressed or not, into a directory; Unpack takes it uncompressed. Nothing outside the
// destination is touched, whatever names and links the archive holds. After an error, what was extracted
// stays.
Status Untar(const Context& ctx, Reader& stream, const std::string& destination,
             const TarOptions& options = {});
Status Unpack(const Context& ctx, Reader& stream, const std::string& destination, const TarOptions& options);

}  // namespace storage::archive
