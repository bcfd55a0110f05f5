/*
 * Hashes blobs while they are copied, and stores or finds them in files located by digest.
 * ComputeBlobInfo and StoreBlobFile both read through a Digester into a temporary file and ask for
 * the digest once the copy is done. The first hands the file back as a new stream, the second
 * renames it to its final place, where FindBlobFile can look for it. UploadReader stands apart: it
 * lets a stream be cut off with an error while it is in use.
 */
#include "image/transports/blobs.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/file.h"

namespace transports {

namespace {

constexpr int64_t kWriteOut = 2 << 20;

}  // namespace

Digester::Digester(Reader& stream, std::optional<digest::Digest> known) : stream_(Borrow(stream)) {
  // A digest already known is taken as it is, and the stream passes through without being hashed.
  if (known) {
    digest_ = std::move(*known);
    return;
  }
  // The callbacks hold this, so the object must stay where it was built; the two functions below
  // return a prvalue, which is constructed in place.
  const auto hash = [this](std::string_view data) -> Status {
    hasher_.Update(data);
    return {};
  };
  stream_ = SeeBeside(std::move(stream_), hash, [this]() -> Status {
    digest_ = hasher_.Sum();
    return {};
  });
}

Digester DigestIfCanonicalUnknown(Reader& stream, const BlobInfo& info) {
  const bool canonical = info.Digest.Algorithm() == digest::kSha256;
  return Digester(stream, canonical ? std::optional(info.Digest) : std::nullopt);
}

Digester DigestIfUnknown(Reader& stream, const BlobInfo& info) {
  return Digester(stream, info.Digest.Empty() ? std::nullopt : std::optional(info.Digest));
}

Result<std::unique_ptr<Reader>> ComputeBlobInfo(const SystemContext& sys, Reader& stream, BlobInfo& info) {
  auto file = std::make_shared<TemporaryFile>(
      TRY(CreateBigFileTemp(sys.BigFilesTemporaryDir, "stream-blob"), "creating temporary on-disk layer"));
  Digester digester = DigestIfCanonicalUnknown(stream, info);
  FunctionWriter writer(
      [&](std::string_view data) { return WriteAll(file->Descriptor(), data, file->Path()); });
  const int64_t size = TRY(Copy(writer, digester), "writing to temporary on-disk layer");
  // Writing left the file offset at the end, but the returned reader must start at the first byte.
  if (lseek(file->Descriptor(), 0, SEEK_SET) < 0) {
    return Errorf("rewinding temporary on-disk layer: {}",
                  Wrap(MakeSystemError(errno, "seek", file->Path())));
  }
  info.Digest = digester.Digest();
  info.Size = size;
  auto reader = std::make_unique<FileReader>(file->TakeDescriptor(), file->Path());
  return WithOwner(ReadAhead(std::move(reader)), std::move(file));
}

Result<UploadedBlob> StoreBlobFile(Reader& stream, const BlobInfo& info, const std::string& directory,
                                   std::string_view prefix, const BlobPath& path, bool temporary) {
  TemporaryFile file = TRY(TemporaryFile::New(directory, prefix));
  const int fd = file.Descriptor();
  Digester digester = DigestIfCanonicalUnknown(stream, info);
  int64_t size = 0, written_out = 0;
  FunctionWriter writer([&](std::string_view data) -> Status {
    TRY(WriteAll(fd, data, file.Path()));
    size += static_cast<int64_t>(data.size());
    // With pieces of 1 MiB this runs at 2 MiB and again at 4 MiB, each time for the 2 MiB written
    // since.
    if (!temporary && size - written_out >= kWriteOut) {
      // Only starts the writing, so that little is left for the sync at the end. A mere hint: failure is
      // fine.
      sync_file_range(fd, written_out, size - written_out, SYNC_FILE_RANGE_WRITE);
      written_out = size;
    }
    return {};
  });
  TRY(Copy(writer, digester));
  const digest::Digest digest = digester.Digest();
  if (info.Size != -1 && info.Size != size) {
    return Errorf("Size mismatch when copying {}, expected {}, got {}", digest, info.Size, size);
  }
  // The content is synced before the rename, so that a crash does not leave the final name on an
  // incomplete file.
  if (!temporary && fsync(fd)) return MakeSystemError(errno, "sync", file.Path());
  if (fchmod(fd, 0644)) return MakeSystemError(errno, "chmod", file.Path());
  const std::string target = TRY(path(digest));
  // Closed before the rename, so that an error on closing keeps the blob from getting its final
  // name.
  TRY(file.TakeDescriptor().Close());
  if (rename(file.Path().c_str(), target.c_str())) {
    return MakeSystemError(errno, "rename", file.Path() + " " + target);
  }
  file.Keep();
  return UploadedBlob{digest, size};
}

Result<std::optional<ReusedBlob>> FindBlobFile(const BlobInfo& info, const BlobPath& path) {
  if (info.Digest.Empty()) return Errorf("Can not check for a blob with unknown digest");
  const std::string file = TRY(path(info.Digest));
  struct stat status;
  if (stat(file.c_str(), &status)) {
    if (errno == ENOENT) return std::optional<ReusedBlob>();
    return MakeSystemError(errno, "stat", file);
  }
  // A size of 0 or -1 accepts whatever is there. If 10 bytes are expected and the file has 7, the
  // blob counts as absent, not as an error.
  if (info.Size > 0 && status.st_size != info.Size) return std::optional<ReusedBlob>();
  return std::optional(ReusedBlob{.Digest = info.Digest, .Size = status.st_size});
}

Result<size_t> UploadReader::Read(std::span<char> buffer) {
  std::lock_guard lock(mutex_);  // also while the stream is read, so that Terminate waits for it
  if (terminated_) return *terminated_;
  return stream_.Read(buffer);
}

// Once this returns, reads give the error and no longer touch stream_.
void UploadReader::Terminate(const Error& error) {
  std::lock_guard lock(mutex_);
  terminated_ = error;
}

}  // namespace transports
