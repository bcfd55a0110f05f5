// Asking for a free device and binding it are two steps, and between them another process may take or delete
// it. Then we ask again.
#include "storage/loopback/loopback.h"

#include <linux/loop.h>
#include <sys/ioctl.h>
#include <sys/stat.h>

#include <cerrno>
#include <optional>

#include "base/log.h"
#include "base/text.h"

namespace storage::loopback {

namespace {

// Bounds the retries, so that losing the race again and again ends in an error and not in an
// endless loop.
constexpr int kAttempts = 1000;

// The reason goes to the log only; callers get the same ErrLoopbackAttachFailed whatever went
// wrong.
template <class... Args>
Error attachFailed(fmt::format_string<Args...> why, Args&&... args) {
  LogError(why, std::forward<Args>(args)...);
  return ErrLoopbackAttachFailed;
}

Result<int> getNextFreeLoopbackIndex() {
  const Fd control = TRY(Open("/dev/loop-control", O_RDONLY));
  // The kernel names a free device but does not reserve it, so the index may be out of date as
  // soon as it is returned.
  const int index = ioctl(control.Get(), LOOP_CTL_GET_FREE);
  if (index < 0) return MakeSystemError(errno);
  return index;
}

// Binds the file to the device that is free at the moment; nothing when it is worth another attempt.
Result<std::optional<Device>> bindFreeDevice(int file) {
  const Result<int> index = getNextFreeLoopbackIndex();
  if (!index) {
    LogDebug("Error retrieving the next available loopback: {}", index.error());
    // Passed on as it is, not as ErrLoopbackAttachFailed, and it ends the attempts.
    return index.error();
  }
  const std::string path = fmt::format("/dev/loop{}", *index);
  Result<Fd> device = Open(path, O_RDWR);
  // The device was deleted since its index was given: either the node is gone, or nothing is
  // behind it any more (ENXIO).
  if (!device && (IsNotExist(device.error()) || device.error().Errno() == ENXIO)) return std::nullopt;
  if (!device) return attachFailed("Opening loopback device: {}", device.error());

  struct stat info;
  if (fstat(device->Get(), &info) != 0) return attachFailed("Stat loopback device: {}", ErrnoText(errno));
  if (!S_ISBLK(info.st_mode)) {
    LogError("Loopback device {} is not a block device.", path);
    return std::nullopt;
  }
  if (ioctl(device->Get(), LOOP_SET_FD, file) == 0) return Device{path, std::move(*device)};
  // Another process has bound the device first.
  if (errno == EBUSY) return std::nullopt;
  return attachFailed("Cannot set up loopback device {}: {}", path, ErrnoText(errno));
}

Result<Device> openNextAvailableLoopback(int file) {
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    // An empty result leads to the next attempt, while an error leaves the loop through TRY.
    if (std::optional<Device> device = TRY(bindFreeDevice(file))) return std::move(*device);
  }
  return attachFailed("No free loopback devices available");
}

// Fails only when the kernel cannot tell what is bound. Differing numbers are logged and accepted.
Status checkBackingFile(const Device& device, const std::string& path, const struct stat& file) {
  loop_info64 bound{};
  if (ioctl(device.fd.Get(), LOOP_GET_STATUS64, &bound) != 0) {
    LogError("Get loopback backing file: {}", ErrnoText(errno));
    LogError("Getting loopback backing file: {}", ErrNoLoopbackBackingFile.text);
    return ErrNoLoopbackBackingFile;
  }
  // Stacked file systems report other numbers than the device sees.
  if (bound.lo_device != file.st_dev || bound.lo_inode != file.st_ino) {
    LogError(
        "Loopback device and filesystem disagree on device/inode for {0}: {1:#x}({1}):{2:#x}({2}) vs "
        "{3:#x}({3}):{4:#x}({4})",
        Quote(path), bound.lo_device, bound.lo_inode, file.st_dev, file.st_ino);
  }
  return {};
}

// With autoclear the kernel unbinds the device when its last user closes it. The returned Device
// must therefore stay open until something else, such as a mount, uses it.
Status setAutoClear(const Device& device) {
  loop_info64 status{.lo_flags = LO_FLAGS_AUTOCLEAR};
  // copy adds no terminator; for a short path such as /dev/loop7 the zeroed struct provides it.
  device.path.copy(reinterpret_cast<char*>(status.lo_file_name), LO_NAME_SIZE);
  if (ioctl(device.fd.Get(), LOOP_SET_STATUS64, &status) == 0) return {};
  return attachFailed("Cannot set up loopback device info: {}", ErrnoText(errno));
}

}  // namespace

Result<Device> AttachLoopDeviceRO(const std::string& path) {
  // Opened for reading only, and the kernel makes the loop device read-only to match.
  const Result<Fd> file = Open(path, O_RDONLY);
  if (!file) return attachFailed("Opening sparse file: {}", file.error());
  struct stat info;
  if (fstat(file->Get(), &info) != 0) {
    return attachFailed("Reading information about loopback file {}: {}", path, ErrnoText(errno));
  }

  Device device = TRY(openNextAvailableLoopback(file->Get()));
  Status ready = checkBackingFile(device, path, info);
  if (ready) ready = setAutoClear(device);
  if (ready) return device;
  // Autoclear may not be set yet, and then closing the descriptor alone would leave the file
  // bound.
  if (ioctl(device.fd.Get(), LOOP_CLR_FD, 0) != 0) LogError("While cleaning up the loopback device");
  return ready.error();
}

}  // namespace storage::loopback
