/*
 * Turns a layer's table of contents into an EROFS image by feeding a generated dump to mkplyfs,
 * and mounts such an image read-only. The two halves share just the file named by blobIn, so
 * building must come before mounting. During a build one descriptor writes the image, and a
 * second, read-only one outlives it for sealing.
 */
#include "storage/drivers/overlay/plyfs.h"

#include <sys/mount.h>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/process.h"
#include "base/text.h"
#include "storage/fsverity/fsverity.h"
#include "storage/loopback/loopback.h"
#include "storage/system/kernel.h"

namespace storage::drivers::overlay {

namespace {

std::string blobIn(const std::string& directory) { return path::Join(directory, "plyfs.blob"); }

// Closes `image`: a file that somebody has open for writing cannot be sealed.
Status runBuilder(const std::string& builder, Reader& dump, Fd image) {
  // The child gets the sole extra descriptor as number 3, right after the standard three, and "-"
  // makes it read the dump from standard input.
  const ProcessCommand command{.program = builder,
                               .arguments = {builder, "--from-file", "-", "/proc/self/fd/3"},
                               .extra = {image.Get()}};
  const ProcessOutput built = TRY(RunProcess({}, command, dump));
  if (built.status) return image.Close();
  if (!built.status.error().As<ExitError>()) return built.status;
  return Errorf("{}: {}", Wrap(built.status.error()), TrimSpace(built.err));
}

// The image begins with three little-endian words: magic number, version and flags.
Result<bool> hasACL(const std::string& blob) {
  FileReader image(TRY(OpenAt(AT_FDCWD, blob, O_RDONLY)));
  char flags[4];
  // Offset 8 skips the first two 4-byte words, and a short read is an error. Flag bytes 01 00 00
  // 00 give true, since the lowest bits come first.
  if (TRY(image.ReadAt(flags, 8), "pread {}", Quote(blob)) != sizeof flags) {
    return Errorf("failed to read flags from {}", Quote(blob));
  }
  return (flags[0] & 1) != 0;
}

}  // namespace

const Result<std::string>& getPlyFsHelper() {
  // A failed lookup is kept too, so a program installed later is not found until the process
  // restarts.
  static const Result<std::string> helper = LookPath("mkplyfs");
  return helper;
}

Status generatePlyFsBlob(const chunked::dump::VerityDigests& verity, const chunked::format::TOC& toc,
                         const std::string& directory) {
  TRY(MkdirAll(directory, 0700));
  const std::string builder = TRY(Result<std::string>(getPlyFsHelper()), "failed to find mkplyfs");
  Fd writable = TRY(OpenAt(AT_FDCWD, blobIn(directory), O_WRONLY | O_CREAT | O_EXCL, 0644));
  // A fresh open gives a read-only descriptor of its own; a plain dup would share the write mode
  // and block sealing.
  const Fd readable =
      TRY(Open(fmt::format("/proc/self/fd/{}", writable.Get()), O_RDONLY), "failed to dup output file");
  TRY(runBuilder(builder, *chunked::dump::GenerateDump(toc, verity), std::move(writable)),
      "failed to convert json to erofs");

  const Status sealed = fsverity::EnableVerity("manifest file", readable.Get());
  // Sealing is optional: its failure does not fail the build, and a file system without support is
  // not even logged.
  if (!sealed && !fsverity::IsNotSupported(sealed.error())) LogWarning("{}", sealed.error());
  return {};
}

Status mountPlyfsBlob(const std::string& directory, const std::string& target) {
  const loopback::Device device = TRY(loopback::AttachLoopDeviceRO(blobIn(directory)));
  const std::string data = TRY(hasACL(blobIn(directory))) ? "ro" : "ro,noacl";
  TRY(system::Kernel::Current().Mount(device.path, target, "erofs", MS_RDONLY, data),
      "failed to mount erofs image at {}", Quote(target));
  return {};
}

}  // namespace storage::drivers::overlay
