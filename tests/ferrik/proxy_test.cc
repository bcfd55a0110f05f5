// The image proxy, driven over a real socket as its clients do it.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/socket.h>

#include "base/json.h"
#include "base/poll.h"
#include "base/task.h"
#include "base/text.h"
#include "image/directory/directory.h"
#include "image/manifest/manifest.h"
#include "tests/ferrik/ferrik.h"
#include "tests/support/http_server.h"
#include "tests/support/images.h"

namespace {

using testing::HasSubstr;

// The pipe is missing from the JSON fields because it arrives beside the message, as a passed
// descriptor.
struct Reply {
  bool success = false;
  json::Raw value;
  uint32_t pipeid = 0;
  std::string error;
  Fd pipe;
  static constexpr auto JsonFields() {
    return std::tuple(Field("success", &Reply::success), Field("value", &Reply::value),
                      Field("pipeid", &Reply::pipeid), Field("error", &Reply::error));
  }
  // Joins both outcomes in one text, so a table needs a single expected string. The value is raw
  // JSON: a string keeps its quotes, a number has none.
  std::string Shown() const { return success ? value.text : "error: " + error; }
};

// Starts the program with one end of a socket pair and speaks to it over the other. The socket
// type keeps message boundaries, so one send is one request and one receive is one reply.
class Proxy {
 public:
  explicit Proxy(const Ferrik& ferrik, std::vector<std::string> options = {}) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends), 0);
    socket_ = Fd(ends[0]);
    // Bounds each receive to 30 seconds, so a proxy that never answers fails the test and does not
    // hang it.
    const timeval patience{30, 0};
    setsockopt(ends[0], SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    // Closed when the constructor ends. If this process kept the other end open, Receive could not
    // notice that the proxy has gone.
    const Fd theirs(ends[1]);
    // The flag belongs to the open socket and not to the descriptor, so the program sees it on its
    // copy too.
    fcntl(theirs.Get(), F_SETFL, O_NONBLOCK);  // as clients with an event loop have it
    // The caller's options stand before the command's name, as global options do. The number 3 is
    // the first after the standard streams, where the extra descriptor is expected.
    options.insert(options.end(), {"experimental-image-proxy", "--sockfd=3"});
    ProcessCommand command = ferrik.Command(options);
    command.extra = {theirs.Get()};
    process_ = std::make_unique<Process>(Process::Start(command).value());
  }

  void Send(const std::string& message) {
    EXPECT_EQ(send(socket_.Get(), message.data(), message.size(), 0), static_cast<ssize_t>(message.size()));
  }
  Reply Receive() {
    std::string buffer(1 << 20, '\0');
    iovec data{buffer.data(), buffer.size()};
    // Room for exactly one descriptor, aligned as the header at its start requires.
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))];
    msghdr message{
        .msg_iov = &data, .msg_iovlen = 1, .msg_control = control, .msg_controllen = sizeof control};
    const ssize_t n = recvmsg(socket_.Get(), &message, MSG_CMSG_CLOEXEC);
    // Covers an orderly end, an error and the time-out of the socket alike; tests that expect the
    // end compare with this text.
    if (n <= 0) return {.error = "the proxy has gone"};
    Reply reply;
    EXPECT_TRUE(json::DecodeInto({buffer.data(), static_cast<size_t>(n)}, reply));
    if (const cmsghdr* header = CMSG_FIRSTHDR(&message)) {
      int fd;
      // Copied bytewise, since the data need not be aligned for an int. The Fd then owns the
      // descriptor and closes it.
      memcpy(&fd, CMSG_DATA(header), sizeof fd);
      reply.pipe = Fd(fd);
    }
    return reply;
  }
  // `arguments` is what stands between the brackets.
  Reply Call(const std::string& method, const std::string& arguments = "") {
    // With "GetManifest" and "1" this sends {"method":"GetManifest","args":[1]}. The arguments go
    // in as they are, so strings have to bring their own quotes.
    Send(fmt::format(R"({{"method":"{}","args":[{}]}})", method, arguments));
    return Receive();
  }

  // `value` comes from the first reply and `content` from the pipe. `error` is that of the first
  // call if it failed, otherwise that of FinishPipe.
  struct Data {
    std::string value, content, error;
  };
  // Reads the pipe to its end while FinishPipe is under way.
  Data Fetch(const std::string& method, const std::string& arguments) {
    Reply reply = Call(method, arguments);
    if (!reply.success) return {.error = reply.error};
    Data data{.value = reply.value.text};
    FileReader pipe(std::move(reply.pipe));
    // A pipe holds far less than a large blob. If nobody read while FinishPipe waited for the
    // outcome, the proxy could not write the rest, and both sides would wait for each other.
    Task reader([&]() -> Status {
      data.content = TRY(ReadAtMost(pipe, 1 << 30));
      return {};
    });
    data.error = Call("FinishPipe", std::to_string(reply.pipeid)).error;
    // The task writes into `data` by reference, so it has to be over before `data` is returned.
    EXPECT_TRUE(reader.Join());
    return data;
  }
  Status Signal(int signal) { return process_->Signal(signal); }
  // Closes this end of the socket, which the proxy sees as the end of its input.
  void Leave() { socket_ = Fd(); }
  // A proxy that does not stop gives a deadline error after 20 seconds.
  Status Wait() { return process_->Wait(Context().WithTimeout(std::chrono::seconds(20))); }

 private:
  Fd socket_;
  std::unique_ptr<Process> process_;
};

TEST(Proxy, ServesAnImage) {
  const Ferrik ferrik;
  // Over 5 MiB of running numbers: too much for a pipe to hold at once, and without the long
  // repeats that could hide a misplaced piece.
  const std::string big = [] {
    std::string text;
    for (int i = 0; text.size() < (5 << 20); ++i) text += std::to_string(i);
    return text;
  }();
  // The image is stored in Docker's format, so that serving the manifest as OCI needs a real
  // conversion.
  const auto image = image_testing::MakeImage(manifest::kSchema2Type, {big, "small"});
  ASSERT_TRUE(image_testing::Write(**directory::NewReference(ferrik.home.Path("image")), image));
  const std::string layer = image.blobs[0].first.Digest.String(), size = std::to_string(big.size());

  Proxy proxy(ferrik);
  EXPECT_EQ(proxy.Call("OpenImage", "\"dir:image\"").error, "client error: must invoke Initialize");
  EXPECT_EQ(proxy.Call("Initialize").Shown(), "\"0.2.6\"");
  EXPECT_EQ(proxy.Call("OpenImage", "\"dir:image\"").Shown(), "1");
  // The same image opened twice gets two numbers. The second one is closed later on while a pipe
  // of it is still open.
  EXPECT_EQ(proxy.Call("OpenImage", "\"dir:image\"").Shown(), "2");

  // The digest is that of the stored manifest, the text its OCI form.
  const auto served = proxy.Fetch("GetManifest", "1.9");
  // A fraction in the image number, as in 1.9, does not make the call fail.
  EXPECT_EQ(served.value, "\"" + digest::FromBytes(image.manifest).String() + "\"");
  EXPECT_EQ(manifest::GuessMIMEType(served.content), manifest::kOciManifestType);
  EXPECT_THAT(proxy.Fetch("GetFullConfig", "1").content, HasSubstr(R"("architecture":"amd64")"));
  // GetFullConfig gives the whole document, GetConfig only the part about running the image, where
  // the architecture does not appear.
  EXPECT_THAT(proxy.Fetch("GetConfig", "1").content, testing::Not(HasSubstr("architecture")));
  EXPECT_THAT(proxy.Call("GetLayerInfo", "1").Shown(),
              testing::StartsWith(fmt::format(R"([{{"digest":"{}","size":{},"media_type":")", layer, size)));

  const auto blob = proxy.Fetch("GetBlob", fmt::format("1,\"{}\",{}", layer, size));
  EXPECT_EQ(blob.value, size);
  // Compared inside EXPECT_TRUE so that a failure prints the size and not megabytes of text.
  EXPECT_TRUE(blob.content == big) << blob.content.size();
  EXPECT_EQ(blob.error, "");
  EXPECT_EQ(proxy.Fetch("GetBlob", fmt::format("1,\"{}\",7", layer)).error,
            "expected 7 bytes in blob, got " + size);
  // Cuts off "sha256:", seven characters, since the folder names its blobs by the hex part alone.
  const auto file = ferrik.home.Path("image/") + layer.substr(7);
  // The new content has the old length, so the size is right and only the digest can give it away.
  ASSERT_TRUE(AtomicWriteFile(file, std::string(big.size(), 'x'), 0600));
  EXPECT_EQ(proxy.Fetch("GetBlob", fmt::format("1,\"{}\",{}", layer, size)).error,
            "corrupted blob, expecting " + layer);

  // A pipe outlives its image; one that nobody reads does not keep the run from ending.
  Reply late = proxy.Call("GetBlob", fmt::format("2,\"{}\",{}", layer, size));
  EXPECT_EQ(proxy.Call("CloseImage", "2").Shown(), "null");
  char first = 0;
  // One byte is enough to show that the pipe still delivers after its image was closed. The rest
  // stays unread on purpose, so that the shutdown below meets a blob nobody fetches.
  EXPECT_EQ(read(late.pipe.Get(), &first, 1), 1);
  EXPECT_EQ(proxy.Call("OpenImage", "\"dir:image\"").Shown(), "3") << "numbers are not used again";
  proxy.Send(R"({"method":"Shutdown"})");
  // Shutdown is not answered: the next thing to be seen on the socket is its end.
  EXPECT_EQ(proxy.Receive().error, "the proxy has gone");
  EXPECT_TRUE(proxy.Wait());
}

// A client may read as many bytes as it was promised, and only then ask whether they were good.
TEST(Proxy, KeepsNobodyWaiting) {
  const Ferrik ferrik;
  const auto image = image_testing::MakeImage(manifest::kSchema2Type, {std::string(100'000, 'x')});
  ASSERT_TRUE(image_testing::Write(**directory::NewReference(ferrik.home.Path("image")), image));
  const std::string layer = image.blobs[0].first.Digest.String();
  const std::string get = fmt::format("1,\"{}\",100000", layer);
  Proxy proxy(ferrik);
  proxy.Call("Initialize");
  proxy.Call("OpenImage", "\"dir:image\"");
  // `size` is the length of the file put in the blob's place, `arrives` what a client gets that
  // reads up to the promised 100'000 bytes. A shorter file ends the pipe early; of the longer one
  // only the promised part is read.
  const struct {
    size_t size, arrives;
    std::string error;
  } cases[] = {
      {100'000, 100'000, ""},
      {90'000, 90'000, "corrupted blob, expecting " + layer},
      {5'000'000, 100'000, "expected 100000 bytes in blob, got 5000000"},
  };
  for (const auto& c : cases) {
    ASSERT_TRUE(
        AtomicWriteFile(ferrik.home.Path("image/") + layer.substr(7), std::string(c.size, 'x'), 0600));
    // The image was opened before the file was changed, so it is up to the delivery of the blob to
    // notice the difference.
    Reply reply = proxy.Call("GetBlob", get);
    WaitingReader pipe(Context().WithTimeout(std::chrono::seconds(30)), std::move(reply.pipe));
    std::string content(100'000, '\0');
    // A failed read counts as 0 and so fails the comparison too. The reader stays open during
    // FinishPipe, as with a client that has not closed its pipe yet.
    EXPECT_EQ(ReadUpTo(pipe, content).value_or(0), c.arrives);
    EXPECT_EQ(proxy.Call("FinishPipe", std::to_string(reply.pipeid)).error, c.error);
  }

  // Nor does it wait for a client that has left.
  const Reply unread = proxy.Call("GetBlob", fmt::format("1,\"{}\",5000000", layer));
  proxy.Send(fmt::format(R"({{"method":"FinishPipe","args":[{}]}})", unread.pipeid));
  proxy.Leave();
  const Status ended = proxy.Wait();
  // How the proxy ends is left open here; only running into the time limit of Wait counts as a
  // failure.
  EXPECT_FALSE(!ended && ended.error().Is(ErrDeadlineExceeded));
}

// A registry can fall silent before the end of a blob. Then it is the client that has had enough, before it
// asks for the outcome or while it waits for that.
TEST(Proxy, LetsADownloadBeGivenUp) {
  const Ferrik ferrik;
  const std::string content(100'000, 'x');
  const auto image = image_testing::MakeImage(manifest::kOciManifestType, {content});
  const std::string layer = image.blobs[0].first.Digest.String();
  http::TestServer registry;
  registry.On("GET /v2/", {http::TestAnswer()});
  registry.On("GET /v2/app/manifests/latest",
              {{.headers = {{"Content-Type", manifest::kOciManifestType}}, .body = image.manifest}});
  // The test's registry speaks plain HTTP, which the program accepts only with this option.
  Proxy proxy(ferrik, {"--tls-verify=false"});
  proxy.Call("Initialize");
  ASSERT_EQ(proxy.Call("OpenImage", Quote("docker://" + registry.Host() + "/app")).Shown(), "1");
  // One byte too few leaves the blob unfinished when the client closes the pipe. The full content
  // counts as good although the answer has not ended. One byte more, or the right number of wrong
  // bytes, has to be reported.
  const struct {
    std::string sent, late, error;
  } cases[] = {
      {content.substr(1), "", "write: broken pipe"},
      {content, "", ""},
      {content, "1\r\nx\r\n", "expected 100000 bytes in blob, got 100001"},
      {std::string(content.size(), 'y'), "", "corrupted blob, expecting " + layer},
  };
  for (const auto& c : cases) {
    // The body is chunked and lacks the closing chunk of size zero, so its end is never announced.
    // For 100'000 bytes the size line reads 186a0.
    registry.On("GET /v2/app/blobs/" + layer,
                {{.raw = fmt::format("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n{:x}\r\n{}\r\n",
                                     c.sent.size(), c.sent),
                  .late = c.late,
                  .then = http::Then::kStall}});
    // Both orders are tried: closing the pipe and then asking for the outcome, and asking while
    // the pipe is still open.
    for (const bool asks_first : {false, true}) {
      Reply reply = proxy.Call("GetBlob", fmt::format("1,\"{}\",{}", layer, content.size()));
      const std::string finish = fmt::format(R"({{"method":"FinishPipe","args":[{}]}})", reply.pipeid);
      {
        WaitingReader pipe(Context().WithTimeout(std::chrono::seconds(30)), std::move(reply.pipe));
        // Just as much as the registry sends at first. Asking for more would wait for bytes that
        // do not come.
        std::string received(c.sent.size(), '\0');
        EXPECT_EQ(ReadUpTo(pipe, received).value_or(0), c.sent.size());
        // The reader is destroyed at the end of this block, which closes the pipe. In this order
        // the question is already under way when that happens.
        if (asks_first) proxy.Send(finish);
      }
      if (!asks_first) proxy.Send(finish);
      ASSERT_EQ(proxy.Receive().error, c.error) << asks_first;
    }
  }
}

// The archive's own manifest calls every layer compressed.
TEST(Proxy, NamesUncompressedLayersSo) {
  const Ferrik ferrik;
  ferrik.Output({"copy", "-q", kHello, "docker-archive:app.tar"});
  Proxy proxy(ferrik);
  proxy.Call("Initialize");
  proxy.Call("OpenImage", "\"docker-archive:app.tar\"");
  // The same layer goes by two names: the list repeats the type from the archive's manifest, while
  // the converted manifest below has the type of an uncompressed layer.
  EXPECT_THAT(proxy.Call("GetLayerInfo", "1").Shown(),
              HasSubstr(fmt::format("\"media_type\":\"{}\"", manifest::kSchema2LayerType)));
  EXPECT_THAT(proxy.Fetch("GetManifest", "1").content,
              HasSubstr(fmt::format("\"mediaType\":\"{}\"", manifest::kOciLayerType)));
}

// The second layer is made to look as if it had been pulled in part: the store then vouches for no size.
TEST(Proxy, ServesTheLayersOfAStoredImageAsItListsThem) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  const Ferrik ferrik;
  // Names the driver, the graph root and the run root, which keeps the store inside the test's
  // home.
  const std::string store = fmt::format("vantor-storage:[vfs@{0}/graph+{0}/run]", ferrik.home.Path());
  // "gzip -k" keeps the plain archives, which are compared with the served blobs at the end.
  ferrik.home.Run("for l in one two; do echo $l > $l; tar -cf $l.tar $l; gzip -k $l.tar; done");
  ferrik.Output({"copy", "tarball:one.tar.gz:two.tar.gz", store + "app"});
  // Moves the second layer's identity from the digest of its content to that of a table of
  // contents, which is how the store tells a layer pulled in part.
  ferrik.home.Run(R"(cd graph/vfs-layers
      jq '.[1] |= (."toc-digest" = ."compressed-diff-digest" | del(."diff-digest"))' layers.json > new
      mv new layers.json)");

  Proxy proxy(ferrik);
  proxy.Call("Initialize");
  // A missing image gives the number 0 and no error, and the next one opened still becomes 1.
  EXPECT_EQ(proxy.Call("OpenImageOptional", Quote(store + "other")).Shown(), "0");
  EXPECT_EQ(proxy.Call("OpenImage", Quote(store + "app")).Shown(), "1");
  const std::string listed = proxy.Call("GetLayerInfo", "1").Shown();
  // tar fills its output up to 20 blocks of 512 bytes, hence 10240 for a tiny file. A size that is
  // not known is listed as -1.
  for (const auto& [file, size] : {std::pair("one.tar", 10240), {"two.tar", -1}}) {
    const std::string tar = ferrik.home.Read(file);
    const digest::Digest layer = digest::FromBytes(tar);
    EXPECT_THAT(listed, HasSubstr(fmt::format(R"("digest":"{}","size":{},)", layer, size)));
    // The size goes back just as it was listed, so -1 has to be taken as "unknown" and not as a
    // length to check.
    const auto blob = proxy.Fetch("GetBlob", fmt::format(R"(1,"{}",{})", layer, size));
    EXPECT_EQ(blob.error, "");
    EXPECT_TRUE(blob.content == tar) << file;
  }
}

// What the policy has approved is what is served, whatever becomes of the files meanwhile.
TEST(Proxy, ServesWhatThePolicyApproved) {
  const Ferrik ferrik;
  // The key is made in a keyring below the test's home. awk prints the fingerprint without a line
  // end, so it can be joined to an option.
  const std::string fingerprint = ferrik.home.Run(
      "export GNUPGHOME=$PWD/.gnupg; mkdir -m 700 .gnupg; gpg -q --batch --passphrase '' --quick-gen-key me; "
      "gpg --export me > key; gpg --with-colons -k me | awk -F: '/^fpr/ {printf \"%s\", $10; exit}'");
  // A folder has no registry name of its own, so the signature is given the identity that the
  // policy below demands.
  ferrik.Output(
      {"copy", "-q", "--sign-by=" + fingerprint, "--sign-identity=reg.test/a:v1", kHello, "dir:image"});
  ferrik.home.Write("signed.json",
                    R"({"default": [{"type": "signedBy", "keyType": "GPGKeys", "keyPath": "key",
    "signedIdentity": {"type": "exactReference", "dockerReference": "reg.test/a:v1"}}]})");
  Proxy proxy(ferrik, {"--policy=signed.json"});
  proxy.Call("Initialize");
  EXPECT_EQ(proxy.Call("OpenImage", "\"dir:image\"").Shown(), "1");
  // Read before the file is replaced, as this is the text that the open image must go on serving.
  const std::string approved = ferrik.home.Read("image/manifest.json");
  const auto other = image_testing::MakeImage(manifest::kOciManifestType, {"other"});
  ASSERT_TRUE(AtomicWriteFile(ferrik.home.Path("image/manifest.json"), other.manifest, 0600));
  EXPECT_EQ(proxy.Fetch("GetManifest", "1").content, approved);
  // Opening anew reads the replaced manifest, which the stored signature does not cover.
  EXPECT_NE(proxy.Call("OpenImage", "\"dir:image\"").error, "");
  // gpg leaves its agent running in the background, and that would outlive the test's home.
  ferrik.home.Run("GNUPGHOME=$PWD/.gnupg gpgconf --kill all");
  proxy.Leave();
  EXPECT_TRUE(proxy.Wait()) << "the end of the socket is a good end";

  ferrik.home.Write("strict.json", R"({"default": [{"type": "reject"}]})");
  Proxy strict(ferrik, {"--policy=strict.json"});
  strict.Call("Initialize");
  EXPECT_THAT(strict.Call("OpenImage", "\"dir:image\"").error, HasSubstr("is rejected by policy."));
}

TEST(Proxy, CleansUpWhenStopped) {
  const Ferrik ferrik;
  ferrik.Output({"copy", "-q", kHello, "oci-archive:app.tar"});
  ferrik.home.Run("mkdir temporary");
  Proxy proxy(ferrik, {"--tmpdir=temporary"});
  proxy.Call("Initialize");
  ASSERT_EQ(proxy.Call("OpenImage", "\"oci-archive:app.tar\"").Shown(), "1");
  // The archive has to be unpacked here while it is open. Without this check, an empty folder at
  // the end would prove nothing.
  EXPECT_NE(ferrik.home.Run("ls temporary"), "");
  ASSERT_TRUE(proxy.Signal(SIGTERM));
  const Status ended = proxy.Wait();
  // The proxy tidies up and still ends by the signal, so whoever started it can see why it
  // stopped.
  EXPECT_EQ(ended ? "success" : ended.error().Message(), "signal: terminated");
  EXPECT_EQ(ferrik.home.Run("ls temporary"), "");
}

TEST(Proxy, RefusesAndGoesOn) {
  const Ferrik ferrik;
  ferrik.Output({"copy", "-q", kHello, "oci:layout:v1"});
  Proxy proxy(ferrik);
  // The cases share one proxy, so their order matters: Initialize with an argument must not count
  // as done, the plain one after it succeeds, and the next is refused. Failed openings use up no
  // number, so the first success gives 1.
  const struct {
    std::string method, arguments, want;
  } cases[] = {
      {"FinishPipe", "9", "error: finishpipe: no active pipe 9"},
      {"FinishPipe", "", "error: invalid request, expecting one argument"},
      {"Initialize", "1", "error: invalid request, expecting zero arguments"},
      {"Initialize", "", "\"0.2.6\""},
      {"Initialize", "", "error: already initialized"},
      {"initialize", "", "error: unknown method: initialize"},
      {"OpenImage", "5", "error: expecting string imageref, not number"},
      {"OpenImage", "\"oci:layout:v2\"", "error: no descriptor found for reference \"v2\""},
      {"OpenImageOptional", "\"oci:layout:v2\"", "0"},
      {"OpenImageOptional", "\"oci:layout:v1\"", "1"},
      {"GetManifest", "0", "error: Invalid imageid value of zero"},
      {"GetManifest", "\"1\"", "error: expecting numeric, not string"},
      {"GetManifest", "-1", "error: no image 18446744073709551615"},
      {"GetManifest", "9007199254740992", "error: out of range integer for numeric 9007199254740992.000000"},
      {"GetManifest", "1, 2", "error: invalid request, expecting one argument"},
      {"GetConfig", "", "error: invalid request, expecting: [imgid]"},
      {"GetLayerInfo", "", "error: found 0 args, expecting (imgid)"},
      {"GetBlob", "1", "error: found 1 args, expecting (imgid, digest, size)"},
      {"GetBlob", "1, 2, 3", "error: expecting string blobid"},
      {"GetBlob", "1, \"sha256:x\", 3", "error: invalid digest length"},
  };
  // Numbers arrive as floating point. -1 wraps round to 2^64 - 1 in the message, and
  // 9007199254740992 is 2^53, from where on whole numbers are no longer told apart reliably.
  for (const auto& c : cases) EXPECT_EQ(proxy.Call(c.method, c.arguments).Shown(), c.want) << c.method;
  // Broken JSON gets an error as its reply, and the connection stays usable for the calls below.
  proxy.Send("{");
  EXPECT_THAT(proxy.Receive().error, testing::StartsWith("invalid request: "));

  // More layers than one message can carry.
  const std::string layer =
      fmt::format(R"({{"mediaType":"{}","digest":"{}","size":1}})", manifest::kOciLayerGzipType, kHelloLayer);
  std::string layers = layer;
  // Together with the first one this makes 5001 entries, all of the same layer.
  for (int i = 0; i < 5000; ++i) layers += "," + layer;
  const std::string hello = ReadFile(SOURCE "/examples/hello/manifest.json", 1 << 20).value();
  ferrik.home.Run("cp -r " SOURCE "/examples/hello many");
  // Keeps the example's manifest up to its list of layers and puts the long list and the closing
  // brackets behind it.
  ferrik.home.Write("many/manifest.json",
                    std::string(Cut(hello, "\"layers\":[").before) + "\"layers\":[" + layers + "]}");
  EXPECT_EQ(proxy.Call("OpenImage", "\"dir:many\"").Shown(), "2");
  // The oversized reply is replaced by an error that fits. The image stays open, as closing it
  // right after shows.
  EXPECT_EQ(proxy.Call("GetLayerInfo", "2").Shown(), "error: the reply is larger than the socket can carry");
  EXPECT_EQ(proxy.Call("CloseImage", "2").Shown(), "null");

  EXPECT_EQ(ferrik.Failure({"experimental-image-proxy", "x"}), "1 \"accepts 0 arg(s), received 1\"");
}

}  // namespace
