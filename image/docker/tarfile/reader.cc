// The archive is scanned once, from header to header without reading the content between them. From then on
// every member is found without a search, and a layer is read from where it stands.
#include "image/docker/tarfile/reader.h"

#include <sys/stat.h>
#include <unistd.h>

#include <future>

#include "base/budget.h"
#include "base/limits.h"
#include "base/path.h"
#include "base/poll.h"
#include "base/section.h"
#include "base/task.h"
#include "base/text.h"
#include "image/compression/algorithm.h"
#include "image/manifest/config.h"
#include "image/manifest/manifest.h"

namespace docker::tarfile {

namespace {

// Told apart from other failures by uncompressedSize, which replaces it with a message about the
// whole archive.
constexpr Sentinel kMissing{"file does not exist"};

constexpr int64_t kMemberRecord = 200;  // bytes of memory, beside its names

}  // namespace

// ---- Opening ----

Result<std::unique_ptr<Reader>> Reader::FromFile(const Context& ctx, const SystemContext& sys,
                                                 const std::string& path) {
  Fd file = TRY(OpenWithoutWaiting(path), "opening file {}", Quote(path));
  // The duplicate lets the stream have a descriptor of its own while `file` can still be handed to
  // the FileReader. Both share one file position, which does not matter later because members are
  // read by offset.
  WaitingReader stream(ctx, TRY(Duplicate(file.Get())), path);
  // A pipe fails here. This is asked before the compression check, which would use up bytes that a
  // pipe cannot give again.
  const bool seekable = lseek(file.Get(), 0, SEEK_CUR) >= 0;
  if (!seekable) return FromStream(ctx, sys, Borrow(stream));
  auto plain =
      TRY(compression::AutoDecompress(ctx, Borrow(stream)), "detecting compression for file {}", Quote(path));
  if (!plain.was_compressed) return open(std::make_shared<FileReader>(std::move(file), path), {});
  // The decompressed stream still draws on the local `stream`. That is sound because FromStream
  // copies everything to its temporary file before it returns.
  return FromStream(ctx, sys, std::move(plain.stream));
}

Result<std::unique_ptr<Reader>> Reader::FromStream(const Context& ctx, const SystemContext& sys,
                                                   std::unique_ptr<::Reader> stream) {
  TemporaryFile temporary =
      TRY(CreateBigFileTemp(sys.BigFilesTemporaryDir, "docker-tar"), "creating temporary file");
  // The temporary file gets the decompressed archive, since the member offsets found by the scan
  // mean nothing in compressed data.
  const auto plain = TRY(compression::AutoDecompress(ctx, std::move(stream)), "auto-decompressing input");
  FunctionWriter writer([&](std::string_view data) { return WriteAll(temporary.Descriptor(), data); });
  TRY(Copy(writer, *plain.stream), "copying contents to temporary file {}", Quote(temporary.Path()));
  // The FileReader takes the descriptor, while `temporary` goes on holding the path for the
  // removal.
  auto file = std::make_shared<FileReader>(temporary.TakeDescriptor(), temporary.Path());
  return open(std::move(file), std::move(temporary));
}

Result<std::unique_ptr<Reader>> Reader::open(std::shared_ptr<FileReader> file,
                                             std::optional<TemporaryFile> temporary) {
  std::unique_ptr<Reader> reader(new Reader(std::move(file), std::move(temporary)));
  // The error is kept and not returned: an archive damaged near its end still opens if
  // manifest.json comes before the damage. The lookup needs the members, so the scan must come
  // first.
  reader->scanned_ = reader->scan();
  const std::string manifest = TRY(reader->ReadComponent("manifest.json", limits::kDockerArchiveManifest));
  reader->manifest_ = TRY(json::Decode<std::vector<ManifestItem>>(manifest), "decoding tar manifest.json");
  // Must follow the decoding, as the tags point into the elements of manifest_, which may not
  // change afterwards. A bad tag does not keep the archive from opening by position.
  reader->tags_found_ = reader->findTags();
  return reader;
}

Status Reader::Close() {
  // Components opened earlier share the file and can still be read; new ones are refused by
  // OpenComponent.
  file_.reset();
  if (!temporary_) return {};
  // The file is removed here so that a failure can be returned. A second Close finds no temporary
  // file and succeeds.
  const std::string path = temporary_->Keep();
  temporary_.reset();
  if (unlink(path.c_str())) return MakeSystemError(errno, "remove", path);
  return {};
}

// ---- Members ----

Status Reader::scan() {
  tar::ArchiveReader archive(static_cast<ReaderAt&>(*file_));
  Budget budget(limits::kDockerArchiveMembers);
  while (const auto next = TRY(archive.Next())) {
    const tar::Header& header = *next;
    // Cleaning makes "./manifest.json" and "manifest.json" the same member.
    const auto [member, is_new] = members_.try_emplace(path::Clean(header.Name));
    if (!is_new) continue;
    member->second = {.name = header.Name,
                      .link = header.Linkname,
                      .type = header.Typeflag,
                      .offset = archive.ContentOffset(),
                      .size = header.Size};
    // The name counts twice, as the key and as stored. "a/layer.tar" without a link costs 200 + 2
    // * 11 = 222 bytes, so the budget limits the index and not the size of the archive.
    TRY(budget.Take(kMemberRecord + 2 * std::ssize(header.Name) + std::ssize(header.Linkname)),
        "listing the archive's members");
  }
  return {};
}

Status Reader::findTags() {
  for (size_t i = 0; i < manifest_.size(); ++i) {
    for (size_t tag = 0; tag < manifest_[i].RepoTags.size(); ++tag) {
      const std::string& text = manifest_[i].RepoTags[tag];
      // The first invalid tag ends the search; those before it stay usable.
      const auto parsed = TRY(reference::ParseNormalizedNamed(text),
                              "Invalid tag {} in manifest.json item @{}", Quote(text), i);
      // "busybox:1" is entered as "docker.io/library/busybox:1", the form in which
      // ChooseManifestItem looks it up.
      tags_.try_emplace(parsed.String(), Chosen{&manifest_[i], tag});
    }
  }
  return {};
}

Result<const Reader::Member*> Reader::find(const std::string& path) const {
  const auto found = members_.find(path::Clean(path));
  if (found != members_.end()) return &found->second;
  // After a broken scan nobody knows whether the member exists, so the scan's error is given in
  // place of "does not exist".
  return scanned_ ? kMissing : scanned_.error();
}

Result<Reader::Component> Reader::OpenComponent(const std::string& path) const {
  if (!file_) return Errorf("Internal error: trying to read an already closed tarfile.Reader");
  const Member* member = TRY(find(path));
  // The target is relative to the directory of the link: "a/layer.tar" with the link
  // "../b/layer.tar" leads to "b/layer.tar". Only one link is followed; a second one fails the
  // type check below.
  if (member->type == tar::kSymlink) member = TRY(find(path::Join(path::Dir(path), member->link)));
  if (member->type != tar::kRegular) {
    return Errorf("Error reading tar archive component {}: not a regular file", Quote(member->name));
  }
  // Each component has its own section of the shared file, which it also keeps open for as long as
  // it lives.
  return Component{std::make_unique<SectionReader>(file_, member->offset, member->size), member->size};
}

Result<std::string> Reader::ReadComponent(const std::string& path, int64_t limit) const {
  const Component component = TRY(OpenComponent(path), "loading tar component {}", Quote(path));
  return ReadAtMost(*component.stream, limit);
}

Result<Reader::Chosen> Reader::ChooseManifestItem(const std::optional<reference::Named>& ref,
                                                  std::optional<size_t> source_index) const {
  if (ref && source_index) {
    return Errorf("Internal error: Cannot have both ref {} and source index @{}", ref->String(),
                  *source_index);
  }
  if (ref) {
    const auto found = tags_.find(ref->String());
    if (found != tags_.end()) return found->second;
    // Reported only when the lookup fails, because the tag may stand after the one that ended the
    // search.
    if (!tags_found_) return tags_found_.error();
    return Errorf("Tag {} not found", Quote(ref->String()));
  }
  if (!source_index) {
    // Without a choice by the caller, several images would be ambiguous and none leaves nothing to
    // read.
    if (manifest_.size() != 1) {
      return Errorf("Unexpected tar manifest.json: expected 1 item, got {}", manifest_.size());
    }
    return Chosen{&manifest_[0], {}};
  }
  // Positions count from 0: with 2 items, @1 is the last valid one.
  if (*source_index >= manifest_.size()) {
    return Errorf("Invalid source index @{}, only {} manifest items available", *source_index,
                  manifest_.size());
  }
  return Chosen{&manifest_[*source_index], {}};
}

// ---- One image ----

Status Source::Close() { return close_archive_ ? archive_->Close() : Status(); }

const Result<Source::Data>& Source::data(const Context& ctx) {
  // Concurrent first calls wait for a single load, which runs with the context of the one that got
  // there first. data_ is not written again, so the returned reference holds as long as the
  // Source.
  std::call_once(loaded_, [&] { data_ = load(ctx); });
  return *data_;
}

Result<Source::Data> Source::load(const Context& ctx) const {
  const ManifestItem& item = *TRY(archive_->ChooseManifestItem(ref_, source_index_)).item;
  // The exact bytes are kept, as the config digest is computed from them and GetBlob serves them;
  // encoding the parsed config anew could change both.
  std::string text = TRY(archive_->ReadComponent(item.Config, limits::kManifest));
  const auto config =
      TRY(json::Decode<manifest::Schema2Image>(text), "decoding tar config {}", Quote(item.Config));
  if (!config.RootFS) return Errorf("Invalid image config (rootFS is not set): {}", Quote(item.Config));
  Data data;
  data.layers = TRY(prepareLayerData(ctx, item, config.RootFS->DiffIDs));
  // The digest has to be taken before the text is moved away on the next line.
  data.config_digest = digest::FromBytes(text);
  data.config = std::move(text);
  data.diff_ids = config.RootFS->DiffIDs;
  return data;
}

Result<int64_t> Source::uncompressedSize(const Context& ctx, const std::string& path) const {
  auto component = archive_->OpenComponent(path);
  // A layer that a broken scan did not reach has the scan's error, not this one, and is reported
  // with it below.
  if (!component && component.error().Is(kMissing)) {
    return Errorf("Some layer tarfiles are missing in the tarball");
  }
  if (!component) return component.error();
  const auto plain = TRY(compression::AutoDecompress(ctx, std::move(component->stream)),
                         "auto-decompressing {} to determine its size", Quote(path));
  // For a layer stored uncompressed the size in the archive is already the answer, and nothing
  // more is read.
  if (!plain.was_compressed) return component->size;
  return TRY(Drain(*plain.stream), "reading {} to find its size", Quote(path));
}

Result<std::map<digest::Digest, Source::Layer>> Source::prepareLayerData(
    const Context& ctx, const ManifestItem& item, const std::vector<digest::Digest>& diff_ids) const {
  // Layers and DiffIDs are matched by position, so the lists must be equally long.
  if (item.Layers.size() != diff_ids.size()) {
    return Errorf("Inconsistent layer count: {} in manifest, {} in config", item.Layers.size(),
                  diff_ids.size());
  }
  std::map<digest::Digest, Layer> layers;
  std::map<std::string, Layer*> by_path;
  for (size_t i = 0; i < diff_ids.size(); ++i) {
    const std::string path = path::Clean(item.Layers[i]);
    // The -1 stands until the sizes are known. Layers a, b, a with DiffIDs A, B, A give two
    // entries; with A, B, C the second use of a is an error, since one file cannot have two
    // contents.
    const auto [layer, is_new] = layers.try_emplace(diff_ids[i], Layer{path, -1});
    if (!is_new) continue;  // the same layer again
    if (!by_path.emplace(path, &layer->second).second) {
      return Errorf("Layer tarfile {} used for two different DiffID values", Quote(path));
    }
  }
  // Compressed layers are read to their end for it, so they share the cores.
  std::vector<std::future<Result<int64_t>>> sizes;
  for (const auto& [path, layer] : by_path) {
    // The tasks refer to ctx and to the keys of by_path, so this method must not return while one
    // is running.
    sizes.push_back(Pool::Shared().Submit([&, &path = path] { return uncompressedSize(ctx, path); }));
  }
  std::vector<Result<int64_t>> found;
  // All results are awaited before the first error can return from the loop below.
  for (auto& size : sizes) found.push_back(size.get());
  auto next = found.begin();
  // by_path has not changed since the tasks were submitted, so the same order pairs each size with
  // its layer.
  for (const auto& [path, layer] : by_path) layer->size = TRY(*next++);
  return layers;
}

Result<ManifestBlob> Source::GetManifest(const Context& ctx, const InstanceDigest& instance) {
  if (instance) return Errorf("Manifest lists are not supported by \"docker-daemon:\"");
  const Result<Data>& loaded = data(ctx);
  if (!loaded) return loaded.error();
  const Data& image = *loaded;
  // The digests are those of the uncompressed layers, as GetBlob serves them, but the usual type is the gzip
  // one.
  std::vector<manifest::Schema2Descriptor> layers;
  // A layer that occurs twice is listed twice. The lookup cannot fail, because prepareLayerData
  // entered every DiffID.
  for (const digest::Digest& diff_id : image.diff_ids) {
    layers.push_back({manifest::kSchema2LayerGzipType, image.layers.at(diff_id).size, diff_id, {}});
  }
  const auto manifest = manifest::Schema2FromComponents(
      {manifest::kSchema2ConfigType, static_cast<int64_t>(image.config.size()), image.config_digest, {}},
      std::move(layers));
  return ManifestBlob{TRY(manifest.Serialize()), manifest::kSchema2Type};
}

Result<BlobStream> Source::GetBlob(const Context& ctx, const BlobInfo& info, BlobInfoCache&) {
  const Result<Data>& loaded = data(ctx);
  if (!loaded) return loaded.error();
  const Data& image = *loaded;
  if (info.Digest == image.config_digest) {
    return BlobStream{std::make_unique<StringReader>(image.config),
                      static_cast<int64_t>(image.config.size())};
  }
  const auto layer = image.layers.find(info.Digest);
  if (layer == image.layers.end()) return Errorf("Unknown blob {}", info.Digest);
  // Opened anew for each call, so that parallel readers do not move each other's position.
  Reader::Component component = TRY(archive_->OpenComponent(layer->second.path));
  auto plain = TRY(compression::AutoDecompress(ctx, std::move(component.stream)),
                   "auto-decompressing blob {}", info.Digest);
  // The size is that of the uncompressed content, as the stream delivers it: a layer of 3 MB
  // stored as 1 MB of gzip is announced with 3 MB.
  return BlobStream{std::move(plain.stream), layer->second.size};
}

}  // namespace docker::tarfile
