// Single files of a layer, read from the directories themselves without an overlay mount. Names come from an
// image, so each is opened inside the directory that it is looked for in.
#include <sys/xattr.h>

#include <cerrno>
#include <climits>

#include "base/file.h"
#include "base/path.h"
#include "storage/drivers/overlay/driver.h"
#include "storage/drivers/overlay/files.h"
#include "storage/drivers/overlay/plyfs.h"

namespace storage::drivers::overlay {

namespace {

struct openLayer {
  Fd diff;
  Fd image;  // the root of its plyfs image, if it has one

  Result<std::unique_ptr<Reader>> Open(const std::string& name) const {
    return std::make_unique<FileReader>(TRY(OpenRegularInRoot(diff.Get(), name)), name);
  }
};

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

class overlayFileGetter : public FileGetCloser {
 public:
  explicit overlayFileGetter(std::vector<openLayer> layers) : layers_(std::move(layers)) {}

  Result<std::unique_ptr<Reader>> Get(const std::string& path) override {
    for (const openLayer& layer : layers_) {
      if (layer.image) {
        if (const auto content = TRY(contentOf(layer.image, path))) return layer.Open(*content);
      } else if (auto file = layer.Open(path)) {
        return file;
      }
    }
    return layers_.front().Open(path);  // for its error
  }

 private:
  const std::vector<openLayer> layers_;  // the layer itself, then those below
};

}  // namespace

Result<std::unique_ptr<FileGetCloser>> Driver::DiffGetter(const std::string& id) {
  const std::string own = TRY(DifferTarget(id));
  std::vector<std::string> diffs = TRY(layout_.getLowerDiffPaths(id));
  diffs.insert(diffs.begin(), own);

  std::vector<openLayer> layers;
  for (const std::string& diff : diffs) {
    openLayer& layer = layers.emplace_back();
    layer.diff = TRY(Open(diff, O_PATH | O_DIRECTORY));
    const std::string data = getPlyfsData(layout_.dir2(path::Base(path::Dir(diff))));
    if (TRY(isThere(data))) layer.image = TRY(openImage(data, layout_.RunHome()));
  }
  return std::make_unique<overlayFileGetter>(std::move(layers));
}

}  // namespace storage::drivers::overlay
