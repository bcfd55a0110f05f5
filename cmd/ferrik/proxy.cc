// Serves images to another program, over a socket that it hands us when it starts us. A request is one
// message with a method and its arguments in JSON, and gets one message as its reply; what is big (a
// manifest, a configuration, a blob) comes through a pipe whose read end travels with the reply. The client
// reads the pipe and then calls FinishPipe, whose reply says whether the data was complete and genuine. The
// write end here is closed by that, or by a failure: the end of the data alone tells the client nothing. Who
// gives the data up closes the read end, before or while FinishPipe waits for a registry.
//
// One thread answers the requests, one after the other. Each pipe is filled by a task of its own, which may
// outlive the image that it reads (CloseImage) but not the run.
#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cmath>
#include <map>
#include <set>

#include "base/file.h"
#include "base/json.h"
#include "base/log.h"
#include "base/poll.h"
#include "base/task.h"
#include "cmd/ferrik/app.h"
#include "cmd/ferrik/interruption.h"
#include "image/alltransports/alltransports.h"
#include "image/blobinfocache/cache.h"
#include "image/docker/archive/archive.h"
#include "image/docker/daemon/daemon.h"
#include "image/manifest/config.h"
#include "image/manifest/list.h"
#include "image/manifest/manifest.h"
#include "image/transports/transports.h"
#include "image/view/view.h"

namespace ferrik {

namespace {

constexpr char kProtocolVersion[] = "0.2.6";
constexpr size_t kMaxRequest = 32 << 10;
constexpr int kPipeSize = 1 << 20;
constexpr double kMaxNumber = 9007199254740991;  // the last whole number that JSON readers agree on
// A registry that sends nothing for so long is not waited for when the client has left.
constexpr std::chrono::milliseconds kSilence{500};

using Arguments = std::vector<json::Value>;

struct request {
  std::string method;
  Arguments args;
  static constexpr auto JsonFields() {
    return std::tuple(Field("method", &request::method), Field("args", &request::args));
  }
};

struct reply {
  bool success = false;
  json::Raw value;
  uint32_t pipeid = 0;
  std::string error;
  static constexpr auto JsonFields() {
    return std::tuple(Field("success", &reply::success), Field("value", &reply::value),
                      Field("pipeid", &reply::pipeid), Field("error", &reply::error));
  }
};

struct convertedLayerInfo {
  digest::Digest digest;
  int64_t size = -1;
  std::string media_type;
  static constexpr auto JsonFields() {
    using T = convertedLayerInfo;
    return std::tuple(Field("digest", &T::digest), Field("size", &T::size),
                      Field("media_type", &T::media_type));
  }
};

// What a method gives: a value, and perhaps a pipe.
struct answer {
  json::Raw value;
  Fd pipe;  // the read end
  uint32_t pipeid = 0;
};
template <class T>
answer valueOf(const T& value) {
  return {.value = json::Raw(json::Encode(value))};
}

// Closes a source when nobody reads from it any more.
class sharedSource {
 public:
  explicit sharedSource(std::unique_ptr<ImageSource> source) : source_(std::move(source)) {}
  ~sharedSource() { static_cast<void>(Close()); }
  ImageSource& operator*() const { return *source_; }
  ImageSource* operator->() const { return source_.get(); }
  Status Close() { return std::exchange(closed_, true) ? Status() : source_->Close(); }

 private:
  std::unique_ptr<ImageSource> source_;
  bool closed_ = false;
};

struct openImage {
  std::shared_ptr<sharedSource> src;
  std::shared_ptr<view::UnparsedInstance> approved;  // what the policy saw: nothing is read again
  std::unique_ptr<Image> cachedimg;                  // for one platform; made when it is first needed
  // Layers that the source has put in the place of the manifest's and cannot measure before it reads them.
  // Their size is -1 also for GetBlob: a client has no other to give.
  std::set<digest::Digest> unmeasured;
};

struct activePipe {
  Fd w;           // closed when the writer fails: the client may wait for data that will never come
  pollfd client;  // the number of `w`, to notice that the client has closed its end
  std::unique_ptr<Cancelable> reading;  // of the data: ends with the writer, or when the client has left
  Task writer;                          // gives the pipe's error
};

// All of the data, into a pipe whose reader may take its time.
Status writeToPipe(const Poller& poller, int fd, std::string_view data) {
  while (!data.empty()) {
    const ssize_t n = write(fd, data.data(), data.size());
    if (n >= 0) {
      data.remove_prefix(static_cast<size_t>(n));
    } else if (errno == EAGAIN) {
      pollfd ready{fd, POLLOUT, 0};
      TRY(poller.Wait({&ready, 1}));
    } else if (errno != EINTR) {
      return MakeSystemError(errno, "write");
    }
  }
  return {};
}

// An image, a pipe or a size. A negative number becomes a huge one, which names nothing.
Result<uint64_t> parseUint64(const json::Value& value) {
  const auto* number = value.As<json::Number>();
  if (!number) return Errorf("expecting numeric, not {}", value.Kind());
  const double exact = TRY(number->Double());
  if (exact > kMaxNumber || exact < -kMaxNumber) {
    return Errorf("out of range integer for numeric {:f}", exact);
  }
  return static_cast<uint64_t>(static_cast<int64_t>(exact));
}

class proxyHandler {
 public:
  proxyHandler(const globalOptions& global, const imageOptions& image, int socket);
  ~proxyHandler();

  // Answers one request; nothing when it asks for the end of the run.
  std::optional<Result<answer>> processRequest(std::string_view message);

 private:
  using Method = Result<answer> (proxyHandler::*)(const Arguments&);

  Result<answer> Initialize(const Arguments& args);
  Result<answer> OpenImage(const Arguments& args) { return openImageImpl(args, false); }
  Result<answer> OpenImageOptional(const Arguments& args) { return openImageImpl(args, true); }
  Result<answer> CloseImage(const Arguments& args);
  Result<answer> GetManifest(const Arguments& args);
  Result<answer> GetFullConfig(const Arguments& args);
  Result<answer> GetConfig(const Arguments& args);
  Result<answer> GetBlob(const Arguments& args);
  Result<answer> GetLayerInfo(const Arguments& args);
  Result<answer> FinishPipe(const Arguments& args);

  Result<answer> openImageImpl(const Arguments& args, bool allow_not_found);
  Status allowed(view::UnparsedInstance& image) const;
  Status initialized() const;
  Result<openImage*> parseImageFromID(const json::Value& id);
  Result<Image*> cacheTargetManifest(openImage& image);
  Result<manifest::ImageConfig> config(const Arguments& args);
  Result<answer> startPipe(answer result, UniqueFunction<Status(const Poller& poller, int fd)> fill,
                           std::unique_ptr<Cancelable> reading = std::make_unique<Cancelable>());
  Result<answer> returnBytes(answer result, std::string bytes);

  const globalOptions& global_;
  const imageOptions& imageOpts_;
  std::optional<SystemContext> sysctx_;
  std::unique_ptr<BlobInfoCache> cache_;
  uint64_t imageSerial_ = 0;
  std::map<uint64_t, openImage> images_;
  Cancelable run_{InterruptibleContext()};
  uint32_t pipeSerial_ = 0;
  std::map<uint32_t, activePipe> activePipes_;
  Task hangUp_;
};

// Nothing is read from the socket while a method runs, and that may wait for a registry for ever.
proxyHandler::proxyHandler(const globalOptions& global, const imageOptions& image, int socket)
    : global_(global), imageOpts_(image), hangUp_([this, socket]() -> Status {
        pollfd client{socket, 0, 0};  // POLLHUP comes unasked
        TRY(Poller(run_.Get()).Wait({&client, 1}));
        run_.Cancel();
        return {};
      }) {}

proxyHandler::~proxyHandler() {
  run_.Cancel();
  activePipes_.clear();
  for (auto& [id, image] : images_) {
    const std::string name = transports::ImageName(*(*image.src)->Reference());
    if (const Status closed = image.src->Close(); !closed) {
      LogWarning("Failed to close image {}: {}", name, closed.error());
    }
  }
}

std::optional<Result<answer>> proxyHandler::processRequest(std::string_view message) {
  static const std::map<std::string_view, Method> methods = {
      {"Initialize", &proxyHandler::Initialize},
      {"OpenImage", &proxyHandler::OpenImage},
      {"OpenImageOptional", &proxyHandler::OpenImageOptional},
      {"CloseImage", &proxyHandler::CloseImage},
      {"GetManifest", &proxyHandler::GetManifest},
      {"GetFullConfig", &proxyHandler::GetFullConfig},
      {"GetConfig", &proxyHandler::GetConfig},
      {"GetBlob", &proxyHandler::GetBlob},
      {"GetLayerInfo", &proxyHandler::GetLayerInfo},
      {"FinishPipe", &proxyHandler::FinishPipe},
  };
  const auto decoded = json::Decode<request>(message);
  if (!decoded) return Errorf("invalid request: {}", Wrap(decoded.error()));
  LogDebug("Executing method {}", decoded->method);
  if (decoded->method == "Shutdown") return std::nullopt;
  const auto method = methods.find(decoded->method);
  if (method == methods.end()) return Errorf("unknown method: {}", decoded->method);
  return (this->*method->second)(decoded->args);
}

// ---- Images ----

Result<answer> proxyHandler::Initialize(const Arguments& args) {
  if (!args.empty()) return Errorf("invalid request, expecting zero arguments");
  if (sysctx_) return Errorf("already initialized");
  SystemContext sys = TRY(imageOpts_.newSystemContext());
  cache_ = blobinfocache::DefaultCache(sys);
  sysctx_ = std::move(sys);
  return valueOf(std::string(kProtocolVersion));
}

Status proxyHandler::initialized() const {
  if (!sysctx_) return Errorf("client error: must invoke Initialize");
  return {};
}

Result<answer> proxyHandler::openImageImpl(const Arguments& args, bool allow_not_found) {
  TRY(initialized());
  if (args.size() != 1) return Errorf("invalid request, expecting one argument");
  const auto* name = args[0].As<std::string>();
  if (!name) return Errorf("expecting string imageref, not {}", args[0].Kind());
  const ImageReferencePtr reference = TRY(alltransports::ParseImageName(*name));
  auto source = reference->NewImageSource(run_.Get(), *sysctx_);
  if (!source && allow_not_found && isNotFoundImageError(source.error())) return valueOf(0);
  openImage image{.src = std::make_shared<sharedSource>(TRY(std::move(source)))};
  image.approved = std::make_shared<view::UnparsedInstance>(**image.src);
  TRY(allowed(*image.approved));
  images_.emplace(++imageSerial_, std::move(image));
  return valueOf(imageSerial_);
}

Status proxyHandler::allowed(view::UnparsedInstance& image) const {
  const auto policy = TRY(global_.getPolicyContext());
  const Status result = policy->IsRunningImageAllowed(run_.Get(), image);
  return noteCloseFailure(result, "tearing down policy context", policy->Destroy());
}

Result<openImage*> proxyHandler::parseImageFromID(const json::Value& id) {
  const uint64_t number = TRY(parseUint64(id));
  if (number == 0) return Errorf("Invalid imageid value of zero");
  const auto image = images_.find(number);
  if (image == images_.end()) return Errorf("no image {}", number);
  return &image->second;
}

Result<answer> proxyHandler::CloseImage(const Arguments& args) {
  TRY(initialized());
  if (args.size() != 1) return Errorf("invalid request, expecting one argument");
  TRY(parseImageFromID(args[0]));
  images_.erase(TRY(parseUint64(args[0])));
  return answer();
}

Result<Image*> proxyHandler::cacheTargetManifest(openImage& image) {
  if (image.cachedimg) return image.cachedimg.get();
  std::shared_ptr<view::UnparsedInstance> target = image.approved;
  const ManifestBlob top_level = TRY(target->Manifest(run_.Get()));
  if (manifest::MIMETypeIsMultiImage(top_level.MIMEType)) {
    const auto list = TRY(manifest::ListFromBlob(top_level.Manifest, top_level.MIMEType));
    target = std::make_shared<view::UnparsedInstance>(**image.src, TRY(list->ChooseInstance(*sysctx_)));
  }
  image.cachedimg = TRY(view::FromUnparsedImage(run_.Get(), *sysctx_, target));
  return image.cachedimg.get();
}

Result<answer> proxyHandler::GetManifest(const Arguments& args) {
  TRY(initialized());
  if (args.size() != 1) return Errorf("invalid request, expecting one argument");
  Image* image = TRY(cacheTargetManifest(*TRY(parseImageFromID(args[0]))));
  const auto [stored, type] = TRY(image->Manifest(run_.Get()));
  if (type == manifest::kSchema1Type || type == manifest::kSignedSchema1Type) {
    return Errorf("unsupported legacy manifest MIME type: {}", type);
  }
  if (type != manifest::kSchema2Type && type != manifest::kOciManifestType) {
    return Errorf("unsupported manifest MIME type: {}", type);
  }
  // The client always gets the OCI form, and the digest of what is stored.
  answer result = valueOf(TRY(manifest::Digest(stored)));
  if (type == manifest::kOciManifestType) return returnBytes(std::move(result), stored);
  const ManifestUpdateOptions to_oci{.ManifestMIMEType = manifest::kOciManifestType};
  const auto converted = TRY(image->UpdatedImage(run_.Get(), to_oci));
  return returnBytes(std::move(result), TRY(converted->Manifest(run_.Get())).Manifest);
}

Result<manifest::ImageConfig> proxyHandler::config(const Arguments& args) {
  TRY(initialized());
  if (args.size() != 1) return Errorf("invalid request, expecting: [imgid]");
  Image* image = TRY(cacheTargetManifest(*TRY(parseImageFromID(args[0]))));
  return image->OCIConfig(run_.Get());
}

Result<answer> proxyHandler::GetFullConfig(const Arguments& args) {
  return returnBytes({}, json::Encode(TRY(config(args))));
}

Result<answer> proxyHandler::GetConfig(const Arguments& args) {
  return returnBytes({}, json::Encode(TRY(config(args)).Config));
}

Result<answer> proxyHandler::GetLayerInfo(const Arguments& args) {
  TRY(initialized());
  if (args.size() != 1) return Errorf("found {} args, expecting (imgid)", args.size());
  openImage* opened = TRY(parseImageFromID(args[0]));
  Image* image = TRY(cacheTargetManifest(*opened));
  std::vector<convertedLayerInfo> layers;
  const auto substituted = TRY(image->LayerInfosForCopy(run_.Get()));
  // The manifest that is made for these images calls each layer compressed; what they give is not.
  const ImageTransport* transport = &(*opened->src)->Reference()->Transport();
  const bool plain = transport == &docker::archive::Transport() || transport == &docker::daemon::Transport();
  for (const BlobInfo& layer : substituted ? *substituted : image->LayerInfos()) {
    layers.push_back({layer.Digest, layer.Size, plain ? manifest::kSchema2LayerType : layer.MediaType});
    if (substituted && layer.Size == -1) opened->unmeasured.insert(layer.Digest);
  }
  return valueOf(layers);
}

// ---- Pipes ----

Result<answer> proxyHandler::startPipe(answer result,
                                       UniqueFunction<Status(const Poller& poller, int fd)> fill,
                                       std::unique_ptr<Cancelable> reading) {
  auto [read, write] = TRY(MakeDescriptorPipe());
  if (fcntl(write.Get(), F_SETFL, O_NONBLOCK) != 0) return MakeSystemError(errno, "fcntl");
  fcntl(write.Get(), F_SETPIPE_SZ,
        kPipeSize);  // fewer switches between us and the client, where it is allowed
  result.pipe = std::move(read);
  result.pipeid = ++pipeSerial_;
  activePipe& pipe = activePipes_[result.pipeid];
  pipe.client = {write.Get(), 0, 0};  // POLLERR comes unasked
  pipe.w = std::move(write);
  pipe.reading = std::move(reading);
  pipe.writer = Task([fill = std::move(fill), &pipe, ctx = run_.Get()]() mutable -> Status {
    const Status filled = fill(Poller(ctx), pipe.w.Get());
    pipe.reading->Cancel();  // first: FinishPipe may be about to poll the number
    if (!filled) pipe.w = Fd();
    return filled;
  });
  if (const Status started = pipe.writer.Started(); !started) {
    activePipes_.erase(result.pipeid);
    return started.error();
  }
  return result;
}

Result<answer> proxyHandler::returnBytes(answer result, std::string bytes) {
  return startPipe(std::move(result), [bytes = std::move(bytes)](const Poller& poller, int fd) {
    return writeToPipe(poller, fd, bytes);
  });
}

Result<answer> proxyHandler::GetBlob(const Arguments& args) {
  TRY(initialized());
  if (args.size() != 3) return Errorf("found {} args, expecting (imgid, digest, size)", args.size());
  const openImage* image = TRY(parseImageFromID(args[0]));
  const auto* text = args[1].As<std::string>();
  if (!text) return Errorf("expecting string blobid");
  uint64_t size = TRY(parseUint64(args[2]));
  const digest::Digest digest = TRY(digest::Parse(*text));
  const BlobInfo info{.Digest = digest, .Size = static_cast<int64_t>(size)};
  auto reading = std::make_unique<Cancelable>(run_.Get());
  BlobStream blob = TRY((*image->src)->GetBlob(reading->Get(), info, *cache_));
  if (info.Size == -1 && image->unmeasured.contains(digest)) size = static_cast<uint64_t>(blob.Size);
  // A client that reads as fast as a file gives never lets the writer wait, which would notice the end.
  auto stream = WhileRunning(run_.Get(), WithOwner(std::move(blob.Stream), image->src));
  auto copy = [stream = std::move(stream), ctx = reading->Get(), stated = blob.Size, digest, size](
                  const Poller& poller, int fd) mutable -> Status {
    const auto source = std::move(stream);  // closed when the data is through
    digest::Hasher hasher(digest.Algorithm());
    std::string buffer(kPipeSize, '\0');
    uint64_t copied = 0;
    while (true) {
      Result<size_t> read = source->Read(buffer);
      if (!read && ctx.Ended()) {  // the client has left, perhaps with all that it wanted
        if (copied == size) break;
        return MakeSystemError(EPIPE, "write");
      }
      const size_t n = TRY(read);
      if (n == 0) break;
      const std::string_view data(buffer.data(), std::min<uint64_t>(n, size - copied));
      hasher.Update(data);
      TRY(writeToPipe(poller, fd, data));
      copied += n;
      if (copied > size) {  // a server could send for ever
        return Errorf("expected {} bytes in blob, got {}", size, std::max<int64_t>(copied, stated));
      }
    }
    if (hasher.Sum() != digest) return Errorf("corrupted blob, expecting {}", digest);
    if (copied != size) return Errorf("expected {} bytes in blob, got {}", size, copied);
    return {};
  };
  return startPipe(valueOf(blob.Size), std::move(copy), std::move(reading));
}

Result<answer> proxyHandler::FinishPipe(const Arguments& args) {
  if (args.empty()) return Errorf("invalid request, expecting one argument");
  const auto id = static_cast<uint32_t>(TRY(parseUint64(args[0])));
  const auto found = activePipes_.find(id);
  if (found == activePipes_.end()) return Errorf("finishpipe: no active pipe {}", id);
  activePipe& pipe = found->second;
  // A writer notices with its next piece that the client has left, but a registry may have fallen silent.
  const Poller running(pipe.reading->Get());
  if (running.Wait({&pipe.client, 1}) && running.Wait({}, kSilence)) pipe.reading->Cancel();
  Status result = pipe.writer.Join();
  activePipes_.erase(found);
  TRY(result);
  return answer();
}

// ---- The socket ----

// One message, with a descriptor if there is one.
Status sendMessage(int socket, std::string text, int descriptor) {
  iovec data{text.data(), text.size()};
  msghdr message{.msg_iov = &data, .msg_iovlen = 1};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
  if (descriptor >= 0) {
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    cmsghdr* header = CMSG_FIRSTHDR(&message);
    header->cmsg_level = SOL_SOCKET;
    header->cmsg_type = SCM_RIGHTS;
    header->cmsg_len = CMSG_LEN(sizeof(int));
    memcpy(CMSG_DATA(header), &descriptor, sizeof(int));
  }
  ssize_t n;
  do {
    n = sendmsg(socket, &message, MSG_NOSIGNAL);
  } while (n < 0 && errno == EINTR);
  if (n < 0) return MakeSystemError(errno, "sendmsg");
  if (static_cast<size_t>(n) != text.size()) return Errorf("short write");
  return {};
}

Status send(int socket, const Result<answer>& result) {
  reply text{.success = result.has_value()};
  if (result) {
    text.value = result->value;
    text.pipeid = result->pipeid;
  } else {
    text.error = result.error().Message();
  }
  const Status sent = sendMessage(socket, json::Encode(text), result ? result->pipe.Get() : -1);
  if (sent || sent.error().Errno() != EMSGSIZE) return sent;
  // Nothing has left, so the client can still learn why. (A reply with a pipe is always small.)
  const reply too_large{.error = "the reply is larger than the socket can carry"};
  return sendMessage(socket, json::Encode(too_large), -1);
}

struct proxyOptions {
  explicit proxyOptions(const globalOptions& g) : global(g), imageOpts(g, shared, nullptr) {}
  const globalOptions& global;
  sharedImageOptions shared;
  imageOptions imageOpts;
  int sockFd = 0;

  Status run(const commandline::Arguments& arguments) const;
};

Status proxyOptions::run(const commandline::Arguments& arguments) const {
  if (!arguments.empty()) return Errorf("accepts 0 arg(s), received {}", arguments.size());
  int domain = 0;
  socklen_t length = sizeof domain;
  if (getsockopt(sockFd, SOL_SOCKET, SO_DOMAIN, &domain, &length) != 0) {
    return MakeSystemError(errno, "getsockopt", "sock");
  }
  if (domain != AF_UNIX) return Errorf("descriptor {} is no Unix-domain socket", sockFd);
  // What we start (credential helpers) must not keep the client waiting for our end.
  fcntl(sockFd, F_SETFD, FD_CLOEXEC);
  // A client with an event loop creates both ends non-blocking; this one waits.
  if (const int flags = fcntl(sockFd, F_GETFL); flags >= 0) fcntl(sockFd, F_SETFL, flags & ~O_NONBLOCK);

  proxyHandler handler(global, imageOpts, sockFd);
  std::string buffer(kMaxRequest, '\0');
  const Poller poller(InterruptibleContext());  // unpacked archives do not outlast a signal
  while (true) {
    pollfd next{sockFd, POLLIN, 0};
    TRY(poller.Wait({&next, 1}));
    const ssize_t n = recv(sockFd, buffer.data(), buffer.size(), 0);
    if (n < 0 && errno == EINTR) continue;
    if (n < 0) return Errorf("reading socket: {}", MakeSystemError(errno, "recv"));
    if (n == 0) return {};
    const auto result = handler.processRequest({buffer.data(), static_cast<size_t>(n)});
    if (!result) return {};
    TRY(send(sockFd, *result), "writing to socket");
  }
}

}  // namespace

CommandPtr proxyCmd(const globalOptions& global) {
  auto opts = std::make_shared<proxyOptions>(global);
  auto command = std::make_unique<commandline::Command>();
  command->use = "experimental-image-proxy [command options] IMAGE";
  command->short_text = "Interactive proxy for fetching container images (EXPERIMENTAL)";
  command->long_text = "Run ferrik as a proxy, supporting HTTP requests to fetch manifests and blobs.";
  command->example = "ferrik experimental-image-proxy --sockfd 3";
  command->hidden = true;
  command->run = [opts](const commandline::Command&, const commandline::Arguments& arguments, Writer&) {
    return opts->run(arguments);
  };
  command->flags.Merge(opts->shared.Flags());
  command->flags.Merge(opts->imageOpts.imageFlags("", ""));
  command->flags.Add("sockfd", &opts->sockFd, "Serve on opened socket pair (default 0/stdin)");
  return command;
}

}  // namespace ferrik
