#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <set>

#include "base/digest.h"
#include "cmd/ferrik/app.h"
#include "image/blobinfocache/cache.h"
#include "image/directory/directory.h"
#include "image/view/view.h"

namespace ferrik {

namespace {

struct blobDigest {
  digest::Digest digest;
  bool isConfig = false;
};

struct layersOptions : oneImageOptions {
  using oneImageOptions::oneImageOptions;
  Status run(const commandline::Arguments& arguments) const;

 private:
  Status fetch(const Context& ctx, const SystemContext& sys, ImageSource& source, Image& view,
               const commandline::Arguments& names) const;
  Status put(const Context& ctx, const SystemContext& sys, ImageSource& source, Image& view,
             const std::vector<blobDigest>& blobs, ImageDestination& destination) const;
};

Status layersOptions::run(const commandline::Arguments& arguments) const {
  std::fputs("DEPRECATED: ferrik layers is deprecated in favor of ferrik copy\n", stderr);
  if (arguments.empty()) return Errorf("Usage: layers imageReference [layer...]");
  TRY(reexecIfNecessaryForImages({arguments[0]}));
  const Context ctx = global.commandTimeoutContext();
  const SystemContext sys = TRY(image.newSystemContext());
  auto source = TRY(retry::Fetch(
      ctx, [&] { return parseImageSource(ctx, image, arguments[0]); }, retryOpts));
  ImageSource& raw = *source;
  auto view = retry::Fetch(
      ctx, [&] { return view::FromSource(ctx, sys, source); }, retryOpts);
  if (!view) {
    const Status closed = source->Close();
    if (closed) return view.error();
    return Errorf("{} (closing image source: {})", Wrap(view.error()), closed.error());
  }
  const Status result =
      fetch(ctx, sys, raw, **view, commandline::Arguments(arguments.begin() + 1, arguments.end()));
  return noteCloseFailure(result, "closing image", (*view)->Close());
}

Status layersOptions::fetch(const Context& ctx, const SystemContext& sys, ImageSource& source, Image& view,
                            const commandline::Arguments& names) const {
  std::vector<blobDigest> blobs;
  for (const std::string& name : names) {
    blobs.push_back({TRY(digest::Parse(name.starts_with("sha256:") ? name : "sha256:" + name))});
  }
  if (names.empty()) {
    std::set<digest::Digest> seen;
    for (const BlobInfo& layer : view.LayerInfos()) {
      if (seen.insert(layer.Digest).second) blobs.push_back({layer.Digest});
    }
    if (const BlobInfo config = view.ConfigInfo(); !config.Digest.Empty())
      blobs.push_back({config.Digest, true});
  }

  std::string directory = "layers-XXXXXX";
  if (!mkdtemp(directory.data())) return MakeSystemError(errno, "mkdtemp", directory);
  const ImageReferencePtr reference = TRY(directory::NewReference(directory));
  const auto destination = TRY(reference->NewImageDestination(ctx, {}));
  const Status result = put(ctx, sys, source, view, blobs, *destination);
  return noteCloseFailure(result, "closing destination", destination->Close());
}

Status layersOptions::put(const Context& ctx, const SystemContext& sys, ImageSource& source, Image& view,
                          const std::vector<blobDigest>& blobs, ImageDestination& destination) const {
  const auto cache = blobinfocache::DefaultCache(sys);
  for (const blobDigest& blob : blobs) {
    TRY(blob.digest.Validate());
    BlobInfo info{.Digest = blob.digest};
    BlobStream stream = TRY(retry::Fetch(
        ctx, [&] { return source.GetBlob(ctx, info, *cache); }, retryOpts));
    info.Size = stream.Size;
    // The destination trusts the digest that it is given.
    const auto verified = digest::Verify(WhileRunning(ctx, std::move(stream.Stream)), blob.digest);
    TRY(destination.PutBlobWithOptions(ctx, *verified, info,
                                       {.Cache = cache.get(), .IsConfig = blob.isConfig}));
  }
  const ManifestBlob manifest = TRY(retry::Fetch(
      ctx, [&] { return view.Manifest(ctx); }, retryOpts));
  TRY(destination.PutManifest(ctx, manifest.Manifest, {}));
  view::UnparsedInstance top_level(source);
  return destination.Commit(ctx, top_level);
}

}  // namespace

CommandPtr layersCmd(const globalOptions& global) {
  auto opts = std::make_shared<layersOptions>(global);
  auto command = std::make_unique<commandline::Command>();
  command->use = "layers [command options] IMAGE-NAME [LAYER...]";
  command->short_text = "Get layers of IMAGE-NAME";
  command->hidden = true;
  command->run = [opts](const commandline::Command&, const commandline::Arguments& arguments, Writer&) {
    return opts->run(arguments);
  };
  command->flags.Merge(opts->Flags());
  return command;
}

}  // namespace ferrik
