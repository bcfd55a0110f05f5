// A layer's stream is read once. On its way to the driver it is measured as it arrives, decompressed,
// measured again, and its headers are written to the tar-split file, from which diff.cc puts it together
// again:
//
//   stream -> Meter -> decompression -> Meter -> tar-split, owners -> the driver
//
// The stages run beside each other, so that the driver sets the pace.
#include <algorithm>

#include "base/path.h"
#include "storage/archive/compression.h"
#include "storage/archive/overlaps.h"
#include "storage/drivers/naive.h"
#include "storage/layers/layers.h"
#include "storage/tarsplit/tarsplit.h"
#include "storage/types/owners.h"

namespace storage::layers {

namespace {

bool isSha256(const digest::Digest& digest) { return digest.Algorithm() == digest::kSha256; }

// Counts what it is shown and, if asked, digests it.
class Meter {
 public:
  explicit Meter(bool hash) {
    if (hash) hasher_.emplace();
  }
  auto See() {
    return [this](std::string_view data) -> Status {
      size_ += std::ssize(data);
      if (hasher_) hasher_->Update(data);
      return {};
    };
  }
  int64_t Size() const { return size_; }
  digest::Digest DigestOr(const digest::Digest& known) const { return hasher_ ? hasher_->Sum() : known; }

 private:
  std::optional<digest::Hasher> hasher_;
  int64_t size_ = 0;
};

// A whiteout may have content too, and aufs has left files in directories that are named like one. They are
// not unpacked.
tarsplit::ContentIn whereContentStays(const tar::Header& member) {
  const bool whiteout = ("/" + member.Name).find("/.wh.") != std::string::npos;
  return whiteout ? tarsplit::ContentIn::kRecord : tarsplit::ContentIn::kFile;
}

drivers::ApplyDiffWithDifferOpts withDefaults(drivers::ApplyDiffWithDifferOpts options, const Layer& layer) {
  if (options.Mappings.Empty() && options.MountLabel.empty()) {
    options.Mappings = MappingsOf(layer);
    options.MountLabel = layer.MountLabel;
  }
  return options;
}

}  // namespace

Result<std::unique_ptr<AtomicFileWriter>> LayerStore::newTarSplit(const std::string& id) const {
  TRY(MkdirAll(path::Dir(tspath(id)), 0700));
  return AtomicFileWriter::New(tspath(id), 0600);
}

void LayerStore::setDigests(Layer& layer, const digest::Digest& compressed,
                            const digest::Digest& uncompressed, const digest::Digest& toc) {
  const auto set = [&layer](auto& index, digest::Digest& field, const digest::Digest& digest) {
    index.Remove(field, layer);
    field = digest;
    index.Add(field, layer);
  };
  set(bycompressedsum_, layer.CompressedDigest, compressed);
  set(byuncompressedsum_, layer.UncompressedDigest, uncompressed);
  set(bytocsum_, layer.TOCDigest, toc);
}

// ---- From a stream ----

Result<int64_t> LayerStore::ApplyDiff(const std::string& to, Reader& diff, const idtools::IDMappings& shift) {
  TRY(requireWritable("modify {} contents"));
  return applyDiffWithOptions(*TRY(find(to)), {}, diff, shift);
}

Result<int64_t> LayerStore::applyDiffWithOptions(Layer& layer, const LayerOptions& options, Reader& diff,
                                                 const idtools::IDMappings& shift) {
  std::string head(10, '\0');
  head.resize(TRY(ReadUpTo(diff, head)));
  const archive::Compression compression = archive::DetectCompression(head);

  // The caller vouches for the digests that it knows, and a stream that is not compressed has only one.
  const bool original_known = isSha256(options.OriginalDigest),
             plain_known = isSha256(options.UncompressedDigest);
  Meter original(!original_known), plain(!plain_known && compression != archive::Compression::kNone);
  const auto arriving = SeeBeside(Prepend(std::move(head), Borrow(diff)), original.See());
  auto decompressed = ReadAhead(TRY(archive::DecompressStream(options.Until, *arriving)), plain.See());

  const auto tar_split = TRY(newTarSplit(layer.ID));
  const auto tar_split_gzip = TRY(codec::GzipWriter(*tar_split, 1));
  OwnerSets owners;
  archive::Overlaps overlaps;
  const auto see = [&](const tar::Header& member) {
    if (!path::Base(member.Name).starts_with(".wh.")) owners.See(member.Uid, member.Gid);
    overlaps.See(member.Name, member.Typeflag == tar::kDirectory);
    return whereContentStays(member);
  };
  const auto recorded = tarsplit::Record(std::move(decompressed), *tar_split_gzip, see);

  const bool shifted = isShifted(layer, shift);
  const drivers::ApplyDiffOpts applied{.Until = options.Until,
                                       .Diff = recorded.get(),
                                       .Mappings = shifted ? shift : MappingsOf(layer),
                                       .MountLabel = layer.MountLabel,
                                       .Shifted = shifted};
  const int64_t size = TRY(driver_->ApplyDiff(layer.ID, layer.Parent, applied));
  // The driver may stop at the archive's end; digests, sizes and tar-split cover what follows it.
  TRY(Drain(*recorded));
  TRY(Drain(*arriving));
  TRY(owners.List(layer.UIDs, layer.GIDs));
  TRY(tar_split_gzip->Close());
  TRY(tar_split->Commit());

  const digest::Digest original_digest = original.DigestOr(options.OriginalDigest);
  const digest::Digest diff_id = plain.DigestOr(plain_known ? options.UncompressedDigest : original_digest);
  if (overlaps.Possible() || mayHaveMetLinks(layer, options, overlaps.Implied())) {
    TRY(checkComesBack(layer, options, diff_id));
  }
  setDigests(layer, original_digest, diff_id, layer.TOCDigest);
  layer.CompressedSize = original_known ? options.OriginalSize.value_or(original.Size()) : original.Size();
  layer.UncompressedSize = plain.Size();
  layer.CompressionType = compression;
  TRY(saveIfComplete(layer));
  return size;
}

// Whether one of the directories may have been a link in the tree that the stream was unpacked into.
bool LayerStore::mayHaveMetLinks(const Layer& layer, const LayerOptions& options,
                                 const std::vector<std::string>& directories) {
  if (directories.empty()) return false;
  if (!IsIncomplete(layer) || !options.TemplateLayer.empty()) return true;  // it had content of its own
  if (layer.Parent.empty() || !driver_->AppliesOverParent()) return false;

  const auto parent =
      drivers::MountedLayer::Get(*driver_, layer.Parent, {.MountLabel = layer.MountLabel, .Options = {"ro"}});
  const Result<Fd> root = parent ? Open(parent->Path(), O_PATH | O_DIRECTORY) : parent.error();
  return !root || std::ranges::any_of(directories, [&root](const std::string& name) {
    const Result<Fd> found = OpenInRoot(root->Get(), name, O_PATH | O_DIRECTORY | O_NOFOLLOW);
    return !found && !IsNotExist(found.error());
  });
}

// Reads all of the layer's files once more: the content of one that was overwritten is nowhere. The checksums
// of the tar-split file do not show that, as a file of the parent may have been made to share one.
Status LayerStore::checkComesBack(const Layer& layer, const LayerOptions& options,
                                  const digest::Digest& diff_id) {
  auto stream = plainDiff({.ID = layer.ID});
  if (stream) stream = digest::Verify(WhileRunning(options.Until, std::move(*stream)), diff_id);
  const Result<int64_t> read = stream ? Drain(**stream) : stream.error();
  if (read) return {};
  (void)RemoveAll(tspath(layer.ID));
  return Errorf("reading the layer back from its files: {}", Wrap(read.error()));
}

// ---- From a differ ----

Result<drivers::DriverWithDiffer*> LayerStore::differDriver() const {
  if (auto* driver = dynamic_cast<drivers::DriverWithDiffer*>(driver_.get())) return driver;
  return ErrOperationNotSupported;
}

Result<drivers::DriverWithDifferOutput> LayerStore::ApplyDiffWithDiffer(
    const std::string& to, const drivers::ApplyDiffWithDifferOpts& options, drivers::Differ& differ) {
  drivers::DriverWithDiffer& driver = *TRY(differDriver());
  if (to.empty()) return driver.ApplyDiffWithDiffer("", "", options, differ);

  TRY(requireWritable("modify {} contents"));
  Layer& layer = *TRY(find(to));
  auto output = TRY(driver.ApplyDiffWithDiffer(layer.ID, layer.Parent, withDefaults(options, layer), differ));
  layer.UIDs = output.UIDs;
  layer.GIDs = output.GIDs;
  TRY(saveFor(layer));
  return output;
}

Status LayerStore::applyDiffFromStagingDirectory(const std::string& id,
                                                 const drivers::DriverWithDifferOutput& output,
                                                 const drivers::ApplyDiffWithDifferOpts& options) {
  drivers::DriverWithDiffer& driver = *TRY(differDriver());
  TRY(requireWritable("modify {} contents"));
  Layer& layer = *TRY(find(id));
  TRY(driver.ApplyDiffFromStagingDirectory(layer.ID, layer.Parent, output, withDefaults(options, layer)));

  setDigests(layer, output.CompressedDigest, output.UncompressedDigest, output.TOCDigest);
  layer.UncompressedSize = output.Size;
  layer.UIDs = output.UIDs;
  layer.GIDs = output.GIDs;
  layer.Metadata = output.Metadata;
  for (const auto& [flag, value] : options.Flags) layer.Flags[flag] = value;
  TRY(saveIfComplete(layer));

  if (!output.TarSplit.empty()) {
    const auto tar_split = TRY(newTarSplit(layer.ID));
    TRY(tar_split->Write(output.TarSplit));
    TRY(tar_split->Commit());
  }
  for (const auto& [key, bytes] : output.BigData) {
    StringReader data(bytes);
    TRY(setBigData(layer, key, data));
  }
  return {};
}

Result<std::string> LayerStore::DifferTarget(const std::string& id) const {
  drivers::DriverWithDiffer& driver = *TRY(differDriver());
  return driver.DifferTarget(TRY(find(id))->ID);
}

Status LayerStore::CleanupStagingDirectory(const std::string& target) {
  return TRY(differDriver())->CleanupStagingDirectory(target);
}

}  // namespace storage::layers
