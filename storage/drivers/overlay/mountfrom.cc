// Where paths relative to the home are not short enough, the helper opens every lower directory and moves
// into /proc/self/fd, where each is called by a number of at most four digits.
#include "storage/drivers/overlay/mountfrom.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "base/file.h"
#include "base/limits.h"
#include "base/path.h"
#include "base/process.h"
#include "base/reexec.h"
#include "base/text.h"
#include "storage/drivers/overlay/files.h"
#include "storage/drivers/overlay/overlay.h"
#include "storage/system/kernel.h"

namespace storage::drivers::overlay {

namespace {

constexpr char kEntry[] = "storage-mountfrom";

Status changeDirectory(const std::string& directory) {
  if (chdir(directory.c_str()) != 0) return MakeSystemError(errno, "chdir", directory);
  return {};
}

Status callMount(const mountOptions& options) {
  return system::Kernel::Current().Mount(options.Device, options.Target, options.Type, options.Flag,
                                         options.Label);
}

// "a:b::c" becomes "3:4::5". The descriptors stay open until the process ends.
Result<std::string> openLowers(std::string_view lowers) {
  std::vector<std::string> names = Split(lowers, ":");
  for (std::string& name : names) {
    if (!name.empty()) name = std::to_string(TRY(Open(name, O_RDONLY)).Release());
  }
  return Join(names, ":");
}

// The same data for a process in /proc/self/fd.
Result<std::string> withDescriptors(const std::string& data) {
  std::vector<std::string> options = Split(data, ",");
  std::erase(options, "");
  for (std::string& option : options) {
    const auto [key, value, found] = Cut(option, "=");
    if (key == "lowerdir") {
      option = "lowerdir=" + TRY(openLowers(value));
    } else if ((key == "upperdir" || key == "workdir") && !value.empty()) {
      option = std::string(key) + "=" + TRY(path::Absolute(value));
    }
  }
  return Join(options, ",");
}

Status mountByDescriptors(const mountOptions& options) {
  if (options.Label.size() >= pageSize()) {
    return Errorf("cannot mount layer, mount data {} too large {} >= page size {}", Quote(options.Label),
                  options.Label.size(), pageSize());
  }
  TRY(changeDirectory("/proc/self/fd"));
  return callMount(options);
}

Status mountFrom(const std::string& directory) {
  FileReader input{Fd(STDIN_FILENO)};
  auto options = TRY(json::Decode<mountOptions>(TRY(ReadAtMost(input, limits::kStoreFile))));
  TRY(changeDirectory(directory));
  if (options.Label.size() < pageSize()) return callMount(options);

  RaiseDescriptorLimit();
  options.Label = TRY(withDescriptors(options.Label));
  options.Target = TRY(path::Absolute(options.Target));
  const Status mounted = mountByDescriptors(options);
  if (!mounted) {
    fmt::print(stderr, "creating overlay mount to {}, mount_data={}\n", options.Target, Quote(options.Label));
  }
  return mounted;
}

void mountOverlayFromMain(int argc, char** argv) {
  const Status mounted = mountFrom(argc > 1 ? argv[1] : "");
  if (mounted) return;
  std::fputs(mounted.error().Message().c_str(), stderr);
  _exit(1);
}

}  // namespace

void RegisterMountEntry() { reexec::Register(kEntry, mountOverlayFromMain); }

Status mountOverlayFrom(const std::string& directory, const mountOptions& options) {
  const ProcessOutput helper =
      TRY(RunProcess({}, reexec::Command({kEntry, directory}), json::Encode(options) + "\n"),
          "mountfrom error on re-exec cmd");
  if (helper.status) return {};
  return Errorf("mountfrom re-exec output: {}{}: error: {}", helper.out, helper.err,
                Wrap(helper.status.error()));
}

}  // namespace storage::drivers::overlay
