/*
 * Runs the extraction of tar streams and layers in a re-executed helper and turns the helper's end
 * into a Status. Untarring passes the options in a memory file and the destination as seen from
 * the new root; applying a layer passes them in the environment and reads the size from the
 * helper's output. In both cases the stream becomes the helper's standard input, and error text
 * comes back with its output.
 */
#include "storage/chrootarchive/chrootarchive.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "base/file.h"
#include "base/json.h"
#include "base/path.h"
#include "base/process.h"
#include "storage/idtools/idtools.h"
#include "storage/unshare/unshare.h"

namespace storage::chrootarchive {

namespace {

// A file in memory that holds the text, at its start. Unlike a pipe it takes any size before anybody reads.
Result<Fd> asFile(std::string_view text) {
  Fd fd(memfd_create("options", MFD_CLOEXEC));
  if (!fd) return MakeSystemError(errno, "memfd_create");
  TRY(WriteAll(fd.Get(), text));
  // The helper's descriptor shares this file offset, which the writing left at the end; without
  // the seek it would read nothing.
  if (lseek(fd.Get(), 0, SEEK_SET) != 0) return MakeSystemError(errno, "lseek");
  return fd;
}

// A helper ends with this process: otherwise it would go on writing into a layer that the next one removes.
ProcessCommand helper(std::vector<std::string> arguments) {
  ProcessCommand command = reexec::Command(std::move(arguments));
  command.death_signal = SIGKILL;
  return command;
}

Status invokeUnpack(const Context& ctx, Reader& stream, const std::string& destination,
                    const archive::TarOptions& options, const std::string& root) {
  if (root.empty()) return Errorf("must specify a root to chroot to");
  const Fd json = TRY(asFile(json::Encode(options) + "\n"), "untar pipe failure");
  // The helper uses the path after its root has changed: with root `/r`, the destination `/r/a/b`
  // becomes `/a/b`, and `/r` itself becomes `/`.
  std::string inside = TRY(path::Relative(root, destination));
  inside = path::Join("/", inside);
  ProcessCommand command = helper({"storage-untar", inside, root});
  // The helper's `untar` reads its options from descriptor 3, so this file has to stay the first
  // extra one.
  command.extra = {json.Get()};
  // A failure of the run itself, such as a cancelled context, returns here. A helper that ran and
  // failed is reported by `output.status` below.
  const auto output = TRY(RunProcess(ctx, command, stream), "untar error on re-exec cmd");
  if (output.status) return {};
  const Error failed = Errorf("unpacking failed (error: {}; output: {}{})", Wrap(output.status.error()),
                              output.out, output.err);
  // Whoever digests the stream needs all of it.
  if (const auto rest = Drain(stream); !rest) {
    return Errorf("{}\nexhausting input failed (error: {})", Wrap(failed), Wrap(rest.error()));
  }
  return failed;
}

// The reply that `applyLayer` prints after success, such as `{"layerSize":6}`; the field name must
// match the text there.
struct applyLayerResponse {
  int64_t LayerSize = 0;
  static constexpr auto JsonFields() {
    return std::tuple(Field("layerSize", &applyLayerResponse::LayerSize));
  }
};

}  // namespace

archive::TarOptions DefaultOptions() {
  archive::TarOptions options;
  options.InUserNS = unshare::IsRootless();
  return options;
}

Status UntarUncompressed(const Context& ctx, Reader& stream, const std::string& destination,
                         const archive::TarOptions& options) {
  return untarHandler(ctx, stream, destination, options, false, destination);
}

Status untarHandler(const Context& ctx, Reader& stream, const std::string& destination,
                    const archive::TarOptions& options, bool decompress, const std::string& root) {
  const std::string clean = path::Clean(destination);
  if (const Status exists = Exists(clean); !exists && IsNotExist(exists.error())) {
    // Missing directories are made before the helper starts, because it can't enter a root that
    // does not exist. They belong to the user that the ID maps give for root.
    const idtools::IDPair owner = idtools::IDMappings(options.UIDMaps, options.GIDMaps).RootPair();
    TRY(idtools::MkdirAllAndChownNew(TRY(path::Absolute(clean)), 0755, owner));
  }
  if (!decompress) return invokeUnpack(ctx, stream, clean, options, root);
  // Decompression stays on this side, so the helper gets plain tar. After a failure it is this
  // decompressed stream that `invokeUnpack` drains.
  const auto plain = TRY(archive::DecompressStream(ctx, stream));
  return invokeUnpack(ctx, *plain, clean, options, root);
}

Result<int64_t> ApplyUncompressedLayer(const Context& ctx, const std::string& destination, Reader& layer,
                                       const archive::TarOptions& options) {
  ProcessCommand command = helper({"storage-applyLayer", path::Clean(destination)});
  command.environment.emplace();
  // The environment is now given explicitly, so the present one is copied before OPT, where
  // `applyLayer` looks for the options.
  for (char** entry = environ; entry && *entry; ++entry) command.environment->emplace_back(*entry);
  command.environment->push_back("OPT=" + json::Encode(options));
  const auto output = TRY(RunProcess(ctx, command, layer));
  if (!output.status) {
    return Errorf("ApplyLayer stdout: {} stderr: {} {}", output.out, output.err, Wrap(output.status.error()));
  }
  return TRY(json::Decode<applyLayerResponse>(output.out), "unable to decode ApplyLayer JSON response")
      .LayerSize;
}

}  // namespace storage::chrootarchive
