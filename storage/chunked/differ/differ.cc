// The steps of a partial pull, each in a file of its own: the TOC becomes a list of files (toc/), the frame
// of the tree is built (tree.h), files that this machine has are copied or linked (local.h), and the rest is
// fetched (missing.h). A layer without a TOC gets one first (convert.h).
#include "storage/chunked/differ/differ.h"

#include "base/log.h"
#include "base/task.h"
#include "base/text.h"
#include "storage/chunked/differ/convert.h"
#include "storage/chunked/differ/local.h"
#include "storage/chunked/differ/missing.h"
#include "storage/types/owners.h"

namespace storage::chunked::differ {

namespace {

using Texts = std::map<std::string, std::string>;
using Output = drivers::DriverWithDifferOutput;

// Null if the key is absent. The result points into `texts` and is valid only as long as that
// entry is.
const std::string* find(const Texts& texts, std::string_view key) {
  const auto found = texts.find(std::string(key));
  return found == texts.end() ? nullptr : &found->second;
}

// Only "true" in any case turns an option on; "1" or an empty value turns it off. `when_absent`
// counts only if the key is missing, not for odd values.
bool isOn(const Texts& pull_options, std::string_view key, bool when_absent = false) {
  const std::string* const value = find(pull_options, key);
  return value ? ToLower(*value) == "true" : when_absent;
}

findAndCopyFileOptions searchOptions(const Texts& pull_options) {
  findAndCopyFileOptions options{.useHardLinks = isOn(pull_options, "use_hard_links")};
  if (const std::string* repositories = find(pull_options, "ostree_repos")) {
    options.ostreeRepos = Split(*repositories, ":");
    // Empty parts are dropped, so "/a::/b" gives two repositories.
    std::erase(options.ostreeRepos, "");
  }
  return options;
}

// What the layer's record will hold. Owners are those of the TOC, before any mapping.
Result<Output> describe(toc::Manifest manifest, const std::vector<fileMetadata>& entries,
                        drivers::DifferOutputFormat output_format) {
  Output output;
  OwnerSets owners;
  for (const fileMetadata& file : entries) {
    owners.See(file.entry->UID, file.entry->GID);
    output.Size += file.entry->Size;  // the best guess without a tar-split
  }
  TRY(owners.List(output.UIDs, output.GIDs));
  // A tar-split knows the length of the whole tar stream, headers and padding included, so it
  // replaces the sum of the file sizes.
  if (manifest.tar_split) {
    output.Size = manifest.tar_split->stream_size;
    output.TarSplit = std::move(manifest.tar_split->gzip);
  }
  output.BigData[toc::kManifestKey] = std::move(manifest.text);
  output.BigData[toc::kLayerDataKey] =
      json::Encode(toc::chunkedLayerData{static_cast<int64_t>(output_format)});
  // Only the flat format hands out the TOC; build() later looks at this field to decide about the
  // share of entries.
  if (output_format == drivers::DifferOutputFormat::kFlat) output.Artifacts.TOC = std::move(manifest.toc);
  return output;
}

// Only parts that must be fetched count as remote: 50 such bytes out of 200 are logged as 25.00 %.
void logMissing(const std::vector<const fileMetadata*>& files, const std::vector<missingFile>& missing) {
  int64_t total = 0, remote = 0;
  for (const fileMetadata* file : files) total += file->entry->Size;
  for (const missingFile& file : missing) {
    for (const missingPart& part : file.Parts) remote += part.Remote() ? part.UncompressedSize : 0;
  }
  // A layer with nothing but empty files would otherwise divide by zero.
  if (total == 0) return;
  const float percentage = 100 * static_cast<float>(remote) / static_cast<float>(total);
  LogDebug("Missing {} bytes out of {} ({:.2f} %)", remote, total, percentage);
}

// Serves one layer, once. LoadCache must have succeeded before ApplyDiff; ReadManifest is called
// only for a layer with a TOC, and its digest then tells ApplyDiff which way to go.
class chunkedDiffer : public drivers::Differ {
 public:
  chunkedDiffer(const Context& ctx, RangeReader& source, const digest::Digest& blob_digest, int64_t blob_size,
                findAndCopyFileOptions search, toc::Allowance& allowance)
      : ctx_(ctx),
        source_(source),
        blob_digest_(blob_digest),
        blob_size_(blob_size),
        search_(std::move(search)),
        share_(allowance) {}

  Status LoadCache(cache::LayerStore& store) {
    layers_ = TRY(cache::layersCache::Load(store));
    return {};
  }

  // Without this call the differ converts its blob.
  Status ReadManifest(const digest::Digest& toc_digest, const Texts& annotations) {
    toc_digest_ = toc_digest;
    // The annotation for zstd:chunked decides the format. Only one of the two can be there, since
    // tocDigestOf refuses both.
    manifest_ = TRY(find(annotations, format::kManifestChecksumKey)
                        ? toc::readZstdChunkedManifest(ctx_, source_, toc_digest, annotations, share_)
                        : toc::readEstargzChunkedManifest(ctx_, source_, blob_size_, toc_digest, share_),
                    "read zstd:chunked manifest");
    return {};
  }

  Result<Output> ApplyDiff(const std::string& destination, const archive::TarOptions& options,
                           const drivers::DifferOptions& differ_options) override {
    // Taking the cache out of the member makes a second call panic, even if the first one failed,
    // and frees the cache when this call ends.
    const std::unique_ptr<cache::layersCache> layers = std::move(layers_);
    if (!layers) Panic("a differ was applied twice");
    const auto tree = TRY(Tree::New(destination, options, differ_options.UseFsVerity));

    if (!toc_digest_.Empty()) {
      // The encoding has to be read before the manifest is moved away in the next statement.
      const Blob blob{source_, manifest_.encoding};
      Output output = TRY(build(std::move(manifest_), blob, *layers, *tree, differ_options.Format));
      output.TOCDigest = toc_digest_;
      return output;
    }
    // The temporary files go to the file system of the destination. `converted` owns the source
    // that `blob` refers to, so it must live until build() returns.
    ConvertedBlob converted =
        TRY(convertTarToZstdChunked(ctx_, source_, blob_digest_, blob_size_, destination, share_));
    // Chunks need no second check here: the download was compared with its digest as a whole, and
    // the chunks were then made locally.
    const Blob blob{
        .source = *converted.source, .encoding = converted.manifest.encoding, .skipValidation = true};
    Output output = TRY(build(std::move(converted.manifest), blob, *layers, *tree, differ_options.Format));
    // Only here has the whole tar been seen, so only here is its digest known. The other path
    // identifies the layer by its TOC.
    output.UncompressedDigest = converted.uncompressed_digest;
    output.CompressedDigest = blob_digest_;
    return output;
  }

 private:
  // Order matters: entries are merged before the manifest is moved, and described before they are
  // made flat, so that size and owners cover the whole layer. `files` and `missing` then refer to
  // the entries, which must not change any more.
  Result<Output> build(toc::Manifest manifest, const Blob& blob, const cache::layersCache& layers, Tree& tree,
                       drivers::DifferOutputFormat output_format) {
    const auto toc = manifest.toc;  // which the entries point into
    std::vector<fileMetadata> entries = TRY(toc::mergeTocEntries(manifest));
    Output output = TRY(describe(std::move(manifest), entries, output_format));
    if (output_format == drivers::DifferOutputFormat::kFlat) {
      entries = TRY(toc::makeEntriesFlat(std::move(entries)));
    }
    const std::vector<const fileMetadata*> files = TRY(tree.CreateFrame(ctx_, entries));
    // What this machine has is used first; only what is left over is fetched.
    std::vector<missingFile> missing = TRY(findAndCopyFiles(ctx_, files, layers, search_, tree));
    logMissing(files, missing);
    TRY(retrieveMissingFiles(ctx_, blob, std::move(missing), tree));
    TRY(tree.Finish(output));
    // Reached only if every step has succeeded; an error returns earlier and keeps nothing. The
    // entries are kept only if the TOC leaves with the output.
    share_.bytes.Keep();
    if (output.Artifacts.TOC) share_.entries.Keep();
    return output;
  }

  const Context ctx_;
  // Only a reference, so the caller's source must outlive the differ.
  RangeReader& source_;
  const digest::Digest blob_digest_;
  const int64_t blob_size_;
  const findAndCopyFileOptions search_;
  toc::Share share_;
  // Null before LoadCache and again once ApplyDiff has begun.
  std::unique_ptr<cache::layersCache> layers_;
  // Empty means that the blob has to be converted.
  digest::Digest toc_digest_;
  toc::Manifest manifest_;
};

// Empty for a layer without a TOC.
Result<digest::Digest> tocDigestOf(const Texts& annotations) {
  const std::string* const chunked = find(annotations, format::kManifestChecksumKey);
  const std::string* const estargz = find(annotations, format::kEstargzTOCDigestKey);
  if (chunked && estargz) return Errorf("both zstd:chunked and eStargz TOC found");
  if (chunked) return TRY(digest::Parse(*chunked), "parsing zstd:chunked TOC digest {}", Quote(*chunked));
  if (estargz) return TRY(digest::Parse(*estargz), "parsing estargz TOC digest {}", Quote(*estargz));
  return digest::Digest();
}

}  // namespace

// Partial pulls are on unless switched off, while conversion must be asked for, as it fetches the
// whole blob. Both are checked before any table is loaded.
Result<std::unique_ptr<drivers::Differ>> NewDiffer(const Context& ctx, cache::LayerStore& layers,
                                                   const Texts& pull_options,
                                                   const digest::Digest& blob_digest, int64_t blob_size,
                                                   const Texts& annotations, RangeReader& source,
                                                   toc::Allowance& allowance) {
  if (!isOn(pull_options, "enable_partial_images", true))
    return Errorf("enable_partial_images not configured");
  const digest::Digest toc_digest = TRY(tocDigestOf(annotations));
  if (toc_digest.Empty() && !isOn(pull_options, "convert_images")) {
    return Errorf("convert_images not configured");
  }
  auto differ = std::make_unique<chunkedDiffer>(ctx, source, blob_digest, blob_size,
                                                searchOptions(pull_options), allowance);
  // Each of the two parses tables of many megabytes.
  Task loading([&] { return differ->LoadCache(layers); });
  // This runs beside LoadCache, which is possible because they fill different members: one
  // `layers_`, the other the TOC digest and the manifest.
  if (!toc_digest.Empty()) TRY(differ->ReadManifest(toc_digest, annotations));
  // A failure of LoadCache shows up here. The differ must not be handed out earlier, as ApplyDiff
  // needs the cache.
  TRY(loading.Join());
  return differ;
}

}  // namespace storage::chunked::differ
