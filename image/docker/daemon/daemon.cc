#include "image/docker/daemon/daemon.h"

#include <condition_variable>
#include <mutex>

#include "base/log.h"
#include "base/task.h"
#include "base/text.h"
#include "image/docker/daemon/engine.h"
#include "image/docker/policyconfiguration/policyconfiguration.h"
#include "image/docker/tarfile/reader.h"
#include "image/docker/tarfile/writer.h"

namespace docker::daemon {

namespace {

class daemonTransport : public ImageTransport {
 public:
  std::string Name() const override { return "docker-daemon"; }
  Result<ImageReferencePtr> ParseReference(std::string_view text) const override {
    return daemon::ParseReference(text);
  }
  Status ValidatePolicyConfigurationScope(std::string_view scope) const override {
    if (!digest::Parse(scope)) return {};
    return Errorf("docker-daemon: can not use algo:digest value {} as a namespace", scope);
  }
};

class daemonReference : public ImageReference {
 public:
  daemonReference(digest::Digest id, std::optional<reference::Named> ref)
      : id_(std::move(id)), ref_(std::move(ref)) {}

  const ImageTransport& Transport() const override { return daemon::Transport(); }
  std::string StringWithinTransport() const override {
    return ref_ ? reference::FamiliarString(*ref_) : id_.String();
  }
  std::optional<reference::Named> DockerReference() const override { return ref_; }
  std::string PolicyConfigurationIdentity() const override {
    if (!ref_) return "";
    const auto identity = policyconfiguration::DockerReferenceIdentity(*ref_);
    if (!identity) {
      Panic(
          fmt::format("Internal inconsistency: policyconfiguration.DockerReferenceIdentity returned \"\", {}",
                      identity.error()));
    }
    return *identity;
  }
  std::vector<std::string> PolicyConfigurationNamespaces() const override {
    return ref_ ? policyconfiguration::DockerReferenceNamespaces(*ref_) : std::vector<std::string>();
  }
  std::vector<std::string> LocalPaths() const override { return {}; }
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context& ctx,
                                                      const SystemContext& sys) const override;
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context& ctx,
                                                                const SystemContext& sys) const override;
  Status DeleteImage(const Context&, const SystemContext&) const override {
    return Errorf("Deleting images not implemented for docker-daemon: images");
  }

 private:
  const digest::Digest id_;                    // of the image, or
  const std::optional<reference::Named> ref_;  // its name, with a tag or a digest
};

// ---- Reading ----

class daemonImageSource : public tarfile::Source {
 public:
  daemonImageSource(ImageReferencePtr reference, std::shared_ptr<tarfile::Reader> archive)
      : tarfile::Source(std::move(archive), true, {}, {}), reference_(std::move(reference)) {}
  ImageReferencePtr Reference() const override { return reference_; }

 private:
  const ImageReferencePtr reference_;
};

Result<std::unique_ptr<ImageSource>> daemonReference::NewImageSource(const Context& ctx,
                                                                     const SystemContext& sys) const {
  const auto engine = TRY(Engine::New(sys), "initializing docker engine client");
  auto archive =
      TRY(tarfile::Reader::FromStream(ctx, sys, TRY(engine->SaveImage(ctx, StringWithinTransport()))));
  return std::make_unique<daemonImageSource>(shared_from_this(), std::move(archive));
}

// ---- Writing ----

// A load request that runs while its archive is written. Whoever writes learns of its failure at the next
// write.
class Load {
 public:
  Load(const Context& ctx, std::unique_ptr<Engine> engine)
      : context_(ctx), pipe_(MakePipe(context_.Get())), archive_(*pipe_.writer) {
    task_ = Task([this, engine = std::move(engine)]() -> Status {
      finish(engine->LoadImages(context_.Get(), *pipe_.reader));
      return {};
    });
    if (const Status started = task_.Started(); !started) finish(started);
  }
  ~Load() { context_.Cancel(); }  // before the task is joined

  tarfile::Writer& Archive() { return archive_; }

  // Ends the archive and waits for the engine's answer.
  Status Complete(const Context& ctx) {
    LogDebug("docker-daemon: Closing tar stream");
    TRY(archive_.Close());
    TRY(pipe_.writer->Close());
    complete_ = true;
    LogDebug("docker-daemon: Waiting for status");
    std::unique_lock lock(mutex_);
    TRY(ctx.Wait(changed_, lock, [this] { return result_.has_value(); }));
    return *result_;
  }

  // The engine must not take a part of the archive for all of it, so the request breaks off instead of
  // ending.
  void End() {
    if (!complete_) {
      LogDebug("docker-daemon: Closing tar stream to abort loading");
      pipe_.writer->CloseWithError(
          Errorf("Aborting upload, daemonImageDestination closed without a previous .Commit()"));
    }
    context_.Cancel();
    (void)task_.Join();
  }

 private:
  void finish(const Status& result) {
    if (result) {
      pipe_.reader.reset();
    } else {
      pipe_.reader->CloseWithError(result.error());
    }
    LogDebug("docker-daemon: sending done, status {}", result ? "success" : result.error().Message());
    std::lock_guard lock(mutex_);
    result_ = result;
    changed_.notify_all();
  }

  Cancelable context_;
  Pipe pipe_;  // the task has the reader
  tarfile::Writer archive_;
  bool complete_ = false;
  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::optional<Status> result_;
  Task task_;
};

class daemonImageDestination : public tarfile::Destination {
 public:
  // Layers are sent as they are: the engine takes every compression.
  daemonImageDestination(const SystemContext& sys, ImageReferencePtr reference, const reference::Named& tag,
                         std::unique_ptr<Load> load, bool must_match_os)
      : tarfile::Destination(sys, load->Archive(), tag, LayerCompression::kKeep, must_match_os),
        reference_(std::move(reference)),
        load_(std::move(load)) {}
  ImageReferencePtr Reference() const override { return reference_; }
  Status Commit(const Context& ctx, UnparsedImage&) override { return load_->Complete(ctx); }
  Status Close() override {
    load_->End();
    return {};
  }

 private:
  const ImageReferencePtr reference_;
  const std::unique_ptr<Load> load_;
};

Result<std::unique_ptr<ImageDestination>> daemonReference::NewImageDestination(
    const Context& ctx, const SystemContext& sys) const {
  if (!ref_ || !ref_->Tag()) {
    return Errorf("Invalid destination docker-daemon:{}: a destination must be a name:tag",
                  StringWithinTransport());
  }
  const bool local = sys.DockerDaemonHost.empty() || sys.DockerDaemonHost == kDefaultHost;
  auto engine = TRY(Engine::New(sys), "initializing docker engine client");
  return std::make_unique<daemonImageDestination>(sys, shared_from_this(), *ref_,
                                                  std::make_unique<Load>(ctx, std::move(engine)), local);
}

}  // namespace

const ImageTransport& Transport() {
  static const daemonTransport transport;
  return transport;
}

Result<ImageReferencePtr> ParseReference(std::string_view text) {
  if (const auto id = digest::Parse(text)) {
    if (id->Algorithm() != digest::kSha256) {
      return Errorf("Invalid docker-daemon: reference {}: only digest algorithm {} accepted", text,
                    digest::kSha256);
    }
    return NewReference(*id, {});
  }
  const auto name = TRY(reference::ParseNormalizedNamed(text));
  if (reference::FamiliarName(name) == digest::kSha256) {
    return Errorf(
        "Invalid docker-daemon: reference {}: The {} repository name is reserved for (non-shortened) digest "
        "references",
        text, digest::kSha256);
  }
  return NewReference({}, name);
}

Result<ImageReferencePtr> NewReference(const digest::Digest& id,
                                       const std::optional<reference::Named>& name) {
  if (id.Empty() && !name) Panic("Internal inconsistency: daemonReference has empty id and nil ref");
  if (!id.Empty() && name) {
    return Errorf(
        "docker-daemon: reference must not have an image ID and a reference string specified at the same "
        "time");
  }
  if (name && reference::IsNameOnly(*name)) {
    return Errorf("docker-daemon: reference {} has neither a tag nor a digest",
                  reference::FamiliarString(*name));
  }
  if (name && name->Tag() && name->Digest()) {
    return Errorf("docker-daemon: references with both a tag and digest are currently not supported");
  }
  return std::make_shared<daemonReference>(id, name);
}

}  // namespace docker::daemon
