// Copies of an image of six layers (1 GB of real files) beside what a user would type for the same. Where we
// sync our output the other side does, too, and it hashes what we hash.
//   ninja -C build ferrik copy_bench && build/bench/copy_bench [DIRECTORY]     where to work; default
//   /var/tmp
#include "base/digest.h"
#include "base/text.h"
#include "bench/bench.h"

namespace {

using bench::Check;
using bench::Command;
using bench::Shell;

// Builds an image of uncompressed layers by hand, derives other forms of it, and times copies
// between them against shell pipelines. The OCI layout is made from the plain directory, the gzip
// directory from the layout, and the registry's image from the gzip directory, so that order is
// fixed. Paths are relative, which is why main enters the working directory before anything else.
// The helpers assemble bash text that treats the layer files in turn or in parallel, and each row
// deletes both outputs when it is done.
constexpr int kLayers = 6;
// 183,500,800 bytes, so six layers come to about 1.1 GB.
constexpr int64_t kLayerSize = 175 << 20;

// The image "plain" in the working directory, and its layers as layers/0, layers/1 ...
void makeImage() {
  Shell("mkdir layers plain; echo 'Directory Transport Version: 1.1' > plain/version");
  std::vector<std::string> layers, diff_ids;
  for (int i = 0; i < kLayers; ++i) {
    const std::string layer = fmt::format("layers/{}", i);
    bench::MakeTree("tree", kLayerSize, i, kLayers);
    Shell("tar -C tree -cf " + layer + " .; rm -rf tree");
    digest::Hasher hasher;
    // Wrapping the hasher as a writer lets one streaming pass yield both the digest and the size,
    // without holding the layer in memory.
    FunctionWriter hash([&](std::string_view data) -> Status {
      hasher.Update(data);
      return {};
    });
    const int64_t size = Check(Copy(hash, *Check(OpenFile(layer))));
    // The directory form names a blob by the bare hex of its digest. A hard link gives it that
    // name without a second copy of the data.
    Shell(fmt::format("ln {} plain/{}", layer, hasher.Sum().Encoded()));
    // A diff ID is the digest of the uncompressed tar. These layers are not compressed, so the
    // same quoted string also serves as the blob's digest in the manifest.
    diff_ids.push_back(Quote(hasher.Sum().String()));
    layers.push_back(
        fmt::format(R"({{"mediaType":"application/vnd.oci.image.layer.v1.tar","digest":{},"size":{}}})",
                    diff_ids.back(), size));
  }
  const std::string config =
      fmt::format(R"({{"architecture":"amd64","os":"linux","rootfs":{{"type":"layers","diff_ids":[{}]}}}})",
                  Join(diff_ids, ","));
  // The digest covers these exact bytes, so the config must be written below just as it was hashed
  // here.
  const digest::Digest id = digest::FromBytes(config);
  Check(AtomicWriteFile(fmt::format("plain/{}", id.Encoded()), config, 0644));
  Check(AtomicWriteFile(
      "plain/manifest.json",
      fmt::format(R"({{"schemaVersion":2,"mediaType":"application/vnd.oci.image.manifest.v1+json",)"
                  R"("config":{{"mediaType":"application/vnd.oci.image.config.v1+json",)"
                  R"("digest":"{}","size":{}}},"layers":[{}]}})",
                  id, config.size(), Join(layers, ",")),
      0644));
}

// Lines of bash that work on each file $f of a directory, named $n; `hash FILE` copies its input there.
constexpr std::string_view kHash = "hash() { tee $1 | openssl sha256 >/dev/null; }; mkdir theirs; ";
std::string oneByOne(std::string_view directory, std::string_view line) {
  return fmt::format("{}for f in {}/*; do n=${{f##*/}}; {}; done", kHash, directory, line);
}
// The parentheses run each file in a subshell of its own, so a `wait $!` inside the line refers to
// that file's background job. The last wait holds until all files are done.
std::string allAtOnce(std::string_view directory, std::string_view line) {
  return fmt::format("{}for f in {}/*; do n=${{f##*/}}; ({}) & done; wait", kHash, directory, line);
}
// Verifies the source, and stores what the filter makes of it.
std::string store(std::string_view filter) {
  // For layers/3, one openssl hashes the source in the background while the filter reads the same
  // file, and hash both digests the result and stores it as theirs/3. `wait $!` keeps the line
  // from ending before the source's hash is finished.
  return fmt::format("openssl sha256 $f >/dev/null & {{ {}; }} <$f | hash theirs/$n; sync theirs/$n; wait $!",
                     filter);
}

}  // namespace

int main(int argc, char** argv) {
  const TemporaryDirectory work = bench::WorkDirectory(argc, argv);
  if (chdir(work.Path().c_str()) != 0) bench::Fail("cannot enter " + work.Path());
  const bench::Registry registry(work.Path());
  const std::string copy = bench::Ferrik() + " --insecure-policy copy -q ";
  const std::string remote = "docker://" + registry.Host() + "/image:1";
  makeImage();
  // The size test keeps the manifest, the config and the version file out of packed, so that the
  // loops over it see layers.
  Shell(copy + "dir:plain oci:layout:1; " + copy + "oci:layout:1 dir:gzip; " + copy +
        "--dest-tls-verify=false dir:gzip " + remote +
        "; mkdir packed; find gzip -size +1M -exec ln -t packed {} +; du -shl layers packed");

  const auto row = [&](const char* what, const std::string& arguments, const char* against,
                       const std::string& theirs) {
    bench::Compare(what, Command(copy + arguments), against, Command(theirs));
    Shell("rm -rf ours theirs");
  };
  row("plain dir to oci, zstd", "--dest-compress-format zstd dir:plain oci:ours", "zstd -T0, six at once",
      allAtOnce("layers", store("zstd -T0")));
  row("plain dir to oci, gzip", "dir:plain oci:ours", "pigz -6, six at once",
      allAtOnce("layers", store("pigz -6")));
  row("gzip oci to zstd", "--dest-compress-format zstd oci:layout:1 oci:ours",
      "pigz -d | zstd -T0, layer after layer", oneByOne("packed", store("pigz -d | zstd -T0")));
  row("registry to docker-archive", "--src-tls-verify=false " + remote + " docker-archive:ours",
      "curl | pigz -d, layer after layer, then tar -c",
      oneByOne(
          "packed",
          "curl -s http://" + registry.Host() +
              "/v2/image/blobs/sha256:$n | tee >(openssl sha256 >/dev/null) | pigz -d | hash theirs/$n") +
          "; tar -cf theirs/.tar theirs/*");
  // Nothing is transformed here, so one hash covers both what is read and what is stored, and the
  // second openssl of store is not needed.
  row("gzip dir to oci, unchanged", "dir:gzip oci:ours", "tee | openssl sha256, six at once",
      allAtOnce("packed", "hash theirs/$n <$f; sync theirs/$n"));
  row("plain dir to zstd:chunked", "--dest-compress-format zstd:chunked dir:plain oci:ours",
      "zstd -11 -T0, six at once", allAtOnce("layers", store("zstd -11 -T0")));
  row("registry to dir", "--src-tls-verify=false " + remote + " dir:ours",
      "curl | openssl sha256, six at once",
      allAtOnce("packed", "curl -s http://" + registry.Host() +
                              "/v2/image/blobs/sha256:$n | hash theirs/$n; sync theirs/$n"));
}
