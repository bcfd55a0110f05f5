// Single files of a layer, read from the directories themselves without an overlay mount. Names come from an
// image, so each is opened inside the directory that it is looked for in.
#include <sys/xattr.h>

#include <cerrno>
#include <climits>
#include <deque>
#include <mutex>

#include "base/file.h"
#include "storage/drivers/overlay/driver.h"
#include "storage/drivers/overlay/files.h"
#include "storage/drivers/overlay/plyfs.h"

namespace storage::drivers::overlay {

namespace {

// The mount is detached at once: it lives as long as the descriptor, and nobody else sees it.
Result<Fd> openImage(const std::string& data, const std::string& runhome) {
  const TemporaryDirectory target = TRY(TemporaryDirectory::New(runhome, "plyfs-mnt"));
  TRY(mountPlyfsBlob(data, target.Path()));
  temporaryMounts mounted;
  mounted.Add(target.Path());
  return Open(target.Path(), O_PATH | O_DIRECTORY);
}

// The name of the content that a file of an image points at, if it has any.
Result<std::optional<std::string>> contentOf(const Fd& image, const std::string& name) {
  const Result<Fd> file = OpenInRoot(image.Get(), name, O_PATH);
  if (!file) return MakeSystemError(file.error().Errno(), "getxattr", name);
  const std::string link = fmt::format("/proc/self/fd/{}", file->Get());
  char value[PATH_MAX];
  const ssize_t size = getxattr(link.c_str(), "trusted.overlay.redirect", value, sizeof value);
  if (size >= 0) return std::string(value, static_cast<size_t>(size));
  if (errno == ENODATA) return std::nullopt;
  return MakeSystemError(errno, "getxattr", name);
}

// The files of one layer of the chain.
class layerFiles {
 public:
  // `plyfs_data` is empty unless the layer is an image.
  layerFiles(Fd diff, std::string plyfs_data, std::string runhome)
      : diff_(std::move(diff)), plyfsData_(std::move(plyfs_data)), runhome_(std::move(runhome)) {}

  bool IsImage() const { return !plyfsData_.empty(); }

  Result<std::unique_ptr<Reader>> Open(const std::string& name) const {
    return std::make_unique<FileReader>(TRY(OpenRegularInRoot(diff_.Get(), name)), name);
  }

  // Mounts the image at the first call: that is slow, and the layers below are hardly ever asked.
  Result<std::optional<std::string>> ContentOf(const std::string& name) {
    std::call_once(mounted_, [this] { image_ = openImage(plyfsData_, runhome_); });
    if (!image_) return image_.error();
    return contentOf(*image_, name);
  }

 private:
  const Fd diff_;
  const std::string plyfsData_, runhome_;
  std::once_flag mounted_;
  Result<Fd> image_ = Fd();
};

struct overlayFileGetter : FileGetCloser {
  std::deque<layerFiles> layers;  // the layer itself, then those below

  Result<std::unique_ptr<Reader>> Get(const std::string& path) override {
    for (layerFiles& layer : layers) {
      if (layer.IsImage()) {
        if (const auto content = TRY(layer.ContentOf(path))) return layer.Open(*content);
      } else if (auto file = layer.Open(path)) {
        return file;
      }
    }
    return layers.front().Open(path);  // for its error
  }
};

}  // namespace

Result<std::unique_ptr<FileGetCloser>> Driver::DiffGetter(const std::string& id) {
  const std::string own = TRY(DifferTarget(id));
  std::vector<std::string> diffs = TRY(layout_.getLowerDiffPaths(id));
  diffs.insert(diffs.begin(), own);

  auto getter = std::make_unique<overlayFileGetter>();
  for (const std::string& diff : diffs) {
    const std::string data = getPlyfsData(layout_.dir2(layerOfLink(diff)));
    const bool is_image = TRY(isThere(data));
    getter->layers.emplace_back(TRY(Open(diff, O_PATH | O_DIRECTORY)), is_image ? data : "",
                                layout_.RunHome());
  }
  return getter;
}

}  // namespace storage::drivers::overlay
