// What the destinations do with the stream of a blob: learn its digest on the way, spool it to learn it
// before, and cut it off.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/digest.h"
#include "base/io.h"
#include "image/types/types.h"

namespace transports {

// Passes a borrowed stream on, and hashes it beside the reader's own work unless the digest is known already.
// A known digest is trusted, not checked.
class Digester : public Reader {
 public:
  Digester(Reader& stream, std::optional<digest::Digest> known);
  Digester(const Digester&) = delete;
  Result<size_t> Read(std::span<char> buffer) override { return stream_->Read(buffer); }
  Result<std::string_view> View(std::span<char> spare) override { return stream_->View(spare); }
  // Once the stream has been read to its end.
  digest::Digest Digest() const { return digest_; }

 private:
  digest::Digest digest_;
  digest::Hasher hasher_;
  std::unique_ptr<Reader> stream_;
};
// Trusts a sha256 digest: for stores where a blob has one name only.
Digester DigestIfCanonicalUnknown(Reader& stream, const BlobInfo& info);
// Trusts any digest.
Digester DigestIfUnknown(Reader& stream, const BlobInfo& info);

// Spools the stream in a temporary file, which is removed with the returned reader, and completes the digest
// (unless it is a sha256 digest already) and the size in `info`.
Result<std::unique_ptr<Reader>> ComputeBlobInfo(const SystemContext& sys, Reader& stream, BlobInfo& info);

// Names the file of a blob, whose digest it checks, and makes sure that its directory exists.
using BlobPath = std::function<Result<std::string>(const digest::Digest&)>;
// Writes the stream into a temporary file in `directory`, whose name begins with `prefix`, and moves it to
// its final name once it is complete and, unless it is only `temporary`, safe on the disk. After a failure
// nothing is left. Any thread may call it.
Result<UploadedBlob> StoreBlobFile(Reader& stream, const BlobInfo& info, const std::string& directory,
                                   std::string_view prefix, const BlobPath& path, bool temporary = false);
// The blob whose file is there already. One of another size than the blob's is damaged and does not count.
// Fails without a digest.
Result<std::optional<ReusedBlob>> FindBlobFile(const BlobInfo& info, const BlobPath& path);

// A borrowed stream that another thread may cut off: once Terminate has returned, nothing is read from it any
// more and every Read fails with that error.
class UploadReader : public Reader {
 public:
  explicit UploadReader(Reader& stream) : stream_(stream) {}
  Result<size_t> Read(std::span<char> buffer) override;
  void Terminate(const Error& error);

 private:
  std::mutex mutex_;
  Reader& stream_;
  std::optional<Error> terminated_;
};

}  // namespace transports
