/*
 * Finds a layer in the configured stores, turns one of our own layers into a link to it, and tells
 * the store when a use begins and ends. A lookup yields a path, which is wrapped in an object that
 * announces its use at once. The layer made from that object announces a use of its own and
 * records the path in a pointer file. So there are two uses to end: the object's by its release,
 * the layer's when the pointer is read back and deleted.
 */
#include "storage/drivers/overlay/additional.h"

#include <unistd.h>

#include <cerrno>
#include <mutex>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/drivers/overlay/files.h"

namespace storage::drivers::overlay {

namespace {

// In our layer's directory: the path of the layer that it was made from.
constexpr char kPointer[] = "additionallayer";

Status createUseFile(const std::string& layer) {
  const std::string use = path::Join(layer, "use");
  TRY(Open(use, O_RDWR | O_CREAT | O_TRUNC, 0666));
  // Reached only if the file could really be created, as in an ordinary directory; it must not
  // stay there.
  if (unlink(use.c_str()) != 0) LogWarning("Failed to remove use file");
  return {};
}

// Not recursive: a directory that still has entries is left as it is, and the error is reported.
Status removeDirectory(const std::string& layer) {
  if (rmdir(layer.c_str()) != 0) return MakeSystemError(errno);
  return {};
}

void notify(const std::string& layer, std::string_view what, Status (*request)(const std::string&)) {
  // The path may come from a pointer file; a relative one would be resolved against our working
  // directory.
  if (!path::IsAbsolute(layer)) return LogWarning("additionallayer must be absolute (got: {})", layer);
  const Status answer = request(layer);
  // Success is unexpected too, and is logged as "<nil>".
  if (!answer && IsNotExist(answer.error())) return;
  LogWarning("Unexpected error by Additional Layer Store {} during {}; GC doesn't seem to be supported",
             answer ? "<nil>" : answer.error().Message(), what);
}

void notifyUseAdditionalLayer(const std::string& layer) { notify(layer, "use", createUseFile); }
void notifyReleaseAdditionalLayer(const std::string& layer) { notify(layer, "release", removeDirectory); }

Status validateOneAdditionalLayerPath(const digest::Digest& toc, const std::string& layer) {
  // An invalid digest fails for each store in turn, and so ends as "not found".
  TRY(toc.Validate());  // it comes from an image, and is part of the path
  for (const char* name : {"diff", "info", "blob"}) TRY(Exists(path::Join(layer, name)));
  return {};
}

class additionalLayer : public AdditionalLayer {
 public:
  additionalLayer(std::string path, ProtoDriver& driver, const Layout& layout)
      : path_(std::move(path)), driver_(driver), layout_(layout) {}

  Result<std::unique_ptr<Reader>> Info() override { return TRY(OpenFile(path::Join(path_, "info"))); }
  Result<std::unique_ptr<Reader>> Blob() override { return TRY(OpenFile(path::Join(path_, "blob"))); }

  Status CreateAs(const std::string& id, const std::string& parent) override {
    TRY(driver_.Create(id, parent, {}));
    const layerDirectory layer = layout_.ownDir(id);
    // Create has made "diff" as a directory, which must give way before a link can take its name.
    TRY(RemoveAll(layer / "diff"));
    // Written before the link, so that removing the layer can tell the store even if the link
    // failed.
    TRY(writeText(layer / kPointer, path_, 0644));
    notifyUseAdditionalLayer(path_);
    return makeLink(path::Join(path_, "diff"), layer / "diff");
  }

  // However often it is called, one request is sent for this object. The use announced by CreateAs
  // is not ended here.
  void Release() override { std::call_once(releaseOnce_, notifyReleaseAdditionalLayer, path_); }

 private:
  const std::string path_;
  ProtoDriver& driver_;
  const Layout& layout_;
  std::once_flag releaseOnce_;
};

}  // namespace

Result<std::string> getAdditionalLayerPath(const std::vector<additionalLayerStore>& stores,
                                           const digest::Digest& toc, const std::string& reference) {
  for (const additionalLayerStore& store : stores) {
    const std::string layer =
        path::Join(store.path, store.withReference ? Base64(reference) : "", toc.String());
    const Status valid = validateOneAdditionalLayerPath(toc, layer);
    if (valid) return layer;
    LogDebug("additional Layer Store {{{} {}}} failed to stat additional layer: {}", store.path,
             store.withReference, valid.error());
  }
  return Errorf("additional layer ({}, {}) not found: {}", Quote(toc.String()), Quote(reference),
                Wrap(ErrUnknownLayer));
}

Result<std::string> getAdditionalLayerPathByID(const layerDirectory& layer) {
  const Result<std::string> pointer = readText(layer / kPointer);
  // Only a missing pointer counts as an unknown layer; other read errors are returned unchanged.
  if (pointer || !IsNotExist(pointer.error())) return pointer;
  return Errorf("{}{}", Wrap(pointer.error()), Hide(ErrUnknownLayer));
}

std::unique_ptr<AdditionalLayer> useAdditionalLayer(const std::string& path, ProtoDriver& driver,
                                                    const Layout& layout) {
  notifyUseAdditionalLayer(path);
  return std::make_unique<additionalLayer>(path, driver, layout);
}

void releaseAdditionalLayerByID(const std::string& directory) {
  const std::string file = path::Join(directory, kPointer);
  const Result<std::string> pointer = readText(file);
  if (pointer) {
    // Once the pointer is gone, another call for this directory sends no second release.
    unlink(file.c_str());
    notifyReleaseAdditionalLayer(*pointer);
  } else if (!IsNotExist(pointer.error())) {
    LogWarning("Unexpected error on reading Additional Layer Store pointer {}", pointer.error());
  }
}

}  // namespace storage::drivers::overlay
