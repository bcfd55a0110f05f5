/*
 * Looks on this machine for the content of a layer's files. Batches of files go to jobs, and each
 * job runs its own Search over the shared cache and tree. A Search tries to take a whole file from
 * another layer or an OSTree repository, by hard link or copy, and failing that looks up its
 * chunks. Found content is used only after its bytes were hashed. The result lists the files still
 * to be put together, with the source of each part.
 */
#include "storage/chunked/differ/local.h"

#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>

#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/chunked/differ/jobs.h"

namespace storage::chunked::differ {

namespace {

// The search of one job.
class Search {
 public:
  Search(const Context& ctx, const cache::layersCache& layers, const findAndCopyFileOptions& options,
         Tree& tree)
      : ctx_(ctx), layers_(layers), options_(options), tree_(tree) {}

  // Creates the file, and leaves `missing` without parts; or says where each of its chunks comes from.
  Status Run(missingFile& missing) {
    TRY(ctx_.Check());
    if (TRY(findAndCopyFile(*missing.File))) return {};
    // A file that gets here has chunks, so it ends with at least one part. The caller takes a file
    // without parts as done.
    for (const toc::Chunk& chunk : missing.File->chunks) missing.Parts.push_back(TRY(partOf(chunk)));
    return {};
  }

 private:
  Result<bool> findAndCopyFile(const fileMetadata& file) {
    if (file.chunks.empty()) {
      TRY(tree_.FinishFile(file, TRY(tree_.CreateFile(file))));
      return true;
    }
    if (TRY(copyFileFromOtherLayer(file))) return true;
    // Links are tried in all repositories before a copy is made from one.
    if (options_.useHardLinks && TRY(findFileInOSTreeRepos(file, &Search::link))) return true;
    return findFileInOSTreeRepos(file, &Search::copy);
  }

  Result<bool> copyFileFromOtherLayer(const fileMetadata& file) {
    const auto origin = TRY(layers_.findFileInOtherLayers(*file.entry, options_.useHardLinks));
    if (!origin) return false;
    const auto source = OpenOrigin(*origin);
    // A source that cannot be opened or has another size counts as not found, and the search goes
    // on.
    if (!source || (*source)->Size().value_or(-1) != file.entry->Size) return false;
    if (options_.useHardLinks && TRY(link(file, **source))) return true;
    return TRY(copy(file, **source), "copy content to {}", Quote(file.name));
  }

  using Way = Result<bool> (Search::*)(const fileMetadata& file, FileReader& source);

  Result<bool> findFileInOSTreeRepos(const fileMetadata& file, Way take) {
    if (options_.ostreeRepos.empty()) return false;
    const Result<digest::Digest> content = digest::Parse(file.entry->Digest);
    if (!content) {
      LogDebug("could not parse digest: {}", content.error());
      return false;
    }
    const std::string object = std::string(content->Encoded()) + ".payload-link";
    for (const std::string& repository : options_.ostreeRepos) {
      // A digest that begins with ab12cd is looked for under objects/ab, in a file whose name
      // begins with 12cd.
      const std::string candidate = path::Join(repository, "objects", object.substr(0, 2), object.substr(2));
      struct stat info;
      if (stat(candidate.c_str(), &info) != 0 || !S_ISREG(info.st_mode) || info.st_size != file.entry->Size) {
        continue;
      }
      // Without O_NONBLOCK the open would wait for a writer if the path had become a FIFO since
      // the stat.
      Result<Fd> opened = Open(candidate, O_RDONLY | O_NONBLOCK);
      if (!opened) {
        LogDebug("could not open sourceFile {}: {}", candidate, opened.error());
        return false;
      }
      FileReader source(std::move(*opened), candidate);
      if (TRY((this->*take)(file, source))) return true;
    }
    return false;
  }

  // ---- Two ways to take a file of the right size; false leaves nothing behind ----

  Result<bool> link(const fileMetadata& file, FileReader& source) {
    // Comes first because it spares reading and hashing a file that could not be linked anyway.
    if (!tree_.canDedupFileWithHardLink(file, source.Descriptor())) return false;
    if (!TRY(hasDigest(source, 0, file.entry->Size, file.entry->Digest))) return false;
    return tree_.ShareFile(file, source.Descriptor());
  }

  Result<bool> copy(const fileMetadata& file, FileReader& source) {
    Fd out = TRY(tree_.CreateFile(file));
    // After one refusal this Search stops asking for clones. A clone has the content already, so
    // the source is then hashed without being written.
    can_clone_ = can_clone_ && ioctl(out.Get(), FICLONE, source.Descriptor()) == 0;
    if (TRY(hasDigest(source, 0, file.entry->Size, file.entry->Digest, can_clone_ ? -1 : out.Get()))) {
      TRY(tree_.FinishFile(file, std::move(out)));
      return true;
    }
    TRY(tree_.DiscardFile(file));
    return false;
  }

  // ---- Chunks ----

  Result<missingPart> partOf(const toc::Chunk& chunk) {
    missingPart part{.SourceChunk = chunk.encoded,
                     .UncompressedSize = chunk.size,
                     .Hole = chunk.entry->ChunkType == format::kChunkZeros};
    if (!chunk.entry->ChunkType.empty()) return part;
    const auto origin = TRY(layers_.findDigestInternal(chunk.entry->ChunkDigest));
    // If the check fails the part keeps no origin, and comes from the blob.
    if (origin && TRY(validateChunkChecksum(chunk, *origin))) part.OriginFile = origin;
    return part;
  }

  Result<bool> validateChunkChecksum(const toc::Chunk& chunk, const cache::originFile& origin) {
    const auto source = OpenOrigin(origin);
    if (!source || origin.Offset < 0) return false;
    return hasDigest(**source, origin.Offset, chunk.size, chunk.entry->ChunkDigest);
  }

  // Whether a part of a file can be read and has this digest. Writes it to `copy` meanwhile, if there is one.
  Result<bool> hasDigest(FileReader& source, int64_t offset, int64_t size, const std::string& expected,
                         int copy = -1) {
    digest::Hasher hasher;
    while (size > 0) {
      TRY(ctx_.Check());
      const size_t n =
          source.ReadAt({buffer_.get(), std::min<size_t>(kBufferSize, size)}, offset).value_or(0);
      // A read error or an early end gives false and not an error, so that another source can be
      // tried.
      if (n == 0) return false;
      hasher.Update({buffer_.get(), n});
      if (copy >= 0) TRY(WriteAll(copy, {buffer_.get(), n}));
      offset += static_cast<int64_t>(n);
      size -= static_cast<int64_t>(n);
    }
    return hasher.Sum().String() == expected;
  }

  const Context& ctx_;
  const cache::layersCache& layers_;
  const findAndCopyFileOptions& options_;
  Tree& tree_;
  const std::unique_ptr<char[]> buffer_ = std::make_unique_for_overwrite<char[]>(kBufferSize);
  bool can_clone_ = true;  // until it has failed once
};

}  // namespace

Result<std::vector<missingFile>> findAndCopyFiles(const Context& ctx,
                                                  const std::vector<const fileMetadata*>& files,
                                                  const cache::layersCache& layers,
                                                  const findAndCopyFileOptions& options, Tree& tree) {
  std::vector<missingFile> missing;
  for (const fileMetadata* file : files) missing.push_back({.File = file});

  // Declared after `missing`, so that an early return waits for the jobs before the vector they
  // write to is gone.
  Jobs jobs(ctx);
  for (std::span<missingFile> rest = missing; !rest.empty();) {
    // The file that fills a batch still belongs to it, so a batch is never empty: 130 empty files
    // give batches of 64, 64 and 2.
    BatchSize size;
    while (size.files < std::ssize(rest) && !size.Full()) size.Add(rest[size.files].File->entry->Size);
    const std::span<missingFile> batch = rest.first(size.files);
    rest = rest.subspan(batch.size());
    // The span is copied because it ends with this turn of the loop. What is captured by reference
    // outlives the jobs.
    jobs.Submit([&, batch]() -> Status {
      Search search(jobs.Ctx(), layers, options, tree);
      for (missingFile& file : batch) TRY(search.Run(file));
      return {};
    });
  }
  TRY(jobs.Wait());
  std::erase_if(missing, [](const missingFile& file) { return file.Parts.empty(); });
  return missing;
}

}  // namespace storage::chunked::differ
