/*
 * Recognises compressed streams by their first bytes, unpacks them and packs new ones. Both ways
 * of unpacking share one helper, which reads the start, puts it back in front and hands the whole
 * to an installed program or else to the codec; they differ only in the programs they offer.
 * Packing wraps a borrowed writer, and its output is complete only after Close.
 */
#include "storage/archive/compression.h"

#include <map>
#include <mutex>
#include <string>

#include "base/log.h"
#include "base/process.h"

namespace storage::archive {

Compression DetectCompression(std::string_view start) {
  // The loop only logs, once for each format whose magic is longer than the start. The answer
  // comes from Detect alone.
  for (const Compression format :
       {Compression::kBzip2, Compression::kGzip, Compression::kXz, Compression::kZstd}) {
    if (start.size() < codec::Magic(format).size()) LogDebug("Len too short");
  }
  return codec::Detect(start);
}

std::string_view Extension(Compression compression) {
  // The position is the number of the format, so a new format needs its name at the same place.
  constexpr std::string_view kExtensions[] = {"tar", "tar.bz2", "tar.gz", "tar.xz", "tar.zst"};
  const auto index = static_cast<size_t>(compression);
  return index < std::size(kExtensions) ? kExtensions[index] : "";
}

namespace {

// Where a program stands, "" if nowhere. Looked up once.
std::string getFilterPath(const std::string& program) {
  static std::mutex mutex;
  static std::map<std::string, std::string> paths;
  const std::lock_guard lock(mutex);
  const auto [entry, missing] = paths.try_emplace(program);
  // A failed lookup is kept as "" too, so a program installed later is not noticed by this
  // process. The lock is held meanwhile, so no other thread repeats the search.
  if (missing) entry->second = LookPath(program).value_or("");
  return entry->second;
}

// Collects small writes, such as headers.
class BufferedWriter : public Writer {
 public:
  explicit BufferedWriter(Writer& to) : to_(to) {}
  Status Write(std::string_view data) override {
    if (buffer_.size() + data.size() <= kBufferSize) {
      buffer_.append(data);
      return {};
    }
    // What was collected goes out first, or a large write would overtake it.
    TRY(flush());
    if (data.size() >= kBufferSize) return to_.Write(data);
    buffer_.append(data);
    return {};
  }
  // The target stays open. Without this call the last bytes never reach it.
  Status Close() override { return flush(); }

 private:
  Status flush() {
    if (buffer_.empty()) return {};
    const Status written = to_.Write(buffer_);
    buffer_.clear();
    return written;
  }
  Writer& to_;
  std::string buffer_;
};

using Programs = std::initializer_list<std::pair<Compression, const char*>>;

// Leaves a format to its program where that is installed.
Result<std::unique_ptr<Reader>> decompress(const Context& ctx, Reader& stream, Programs programs) {
  std::string start(10, '\0');
  // A stream may be shorter than ten bytes; zeros left at the end would become part of its data.
  start.resize(TRY(ReadUpTo(stream, start)));
  const Compression compression = DetectCompression(start);
  auto whole = Prepend(std::move(start), Borrow(stream));
  for (const auto& [format, program] : programs) {
    if (compression != format) continue;
    const std::string path = getFilterPath(program);
    if (path.empty()) continue;
    return FilterThrough(ctx, {.program = path, .arguments = {program, "-d"}}, std::move(whole));
  }
  return codec::Decompress(ctx, compression, std::move(whole));
}

}  // namespace

Result<std::unique_ptr<Reader>> DecompressStream(const Context& ctx, Reader& stream) {
  return decompress(ctx, stream, {{Compression::kGzip, "pigz"}, {Compression::kZstd, "zstd"}});
}

Result<std::unique_ptr<Reader>> DecompressTwin(const Context& ctx, Reader& stream) {
  return decompress(ctx, stream, {{Compression::kZstd, "zstd"}});
}

Result<std::unique_ptr<Writer>> CompressStream(Writer& to, Compression compression) {
  switch (compression) {
    case Compression::kNone:
      return std::make_unique<BufferedWriter>(to);
    case Compression::kGzip:
      return codec::GzipWriter(to);
    case Compression::kZstd:
      return std::make_unique<codec::ZstdWriter>(to);
    // bzip2 and xz end up here: they are recognised when reading but not written.
    default:
      return Errorf("unsupported compression format {}", Extension(compression));
  }
}

}  // namespace storage::archive
