// The layer store beside tar and jq: layers going in and coming out, and a store of 10,000 layers. Run it as
// root. The tree is this system's /usr/share and /usr/include, mostly small files.
#include "base/reexec.h"
#include "bench/bench.h"
#include "storage/chrootarchive/chrootarchive.h"
#include "storage/drivers/vfs/vfs.h"
#include "storage/layers/layers.h"

namespace {

using bench::Check;
using bench::Command;
using bench::Compare;
using storage::layers::LayerStore;

// Times the layer store on the vfs driver against command-line tools, first with real layers, then
// with stores that consist of records alone. apply and diff return closures that open the store
// afresh on each run, so opening is part of their time. The layers stay between measurements, and
// each diff needs the apply that made its layer. writeLayers puts its records straight into the
// file that open reads, so manyRecords calls it first. Paths are relative, so main enters the work
// directory before either round.
std::shared_ptr<LayerStore> open(const std::string& root) {
  const auto driver = Check(storage::drivers::vfs::Init(root + "/vfs", {}));
  return Check(storage::layers::newLayerStore(root + "/run", root + "/layers", "", driver, false));
}

// As a copy does it, which knows the digests.
bench::Work apply(const std::string& file, const std::string& id) {
  // Captures by value, so that the closure can outlive the strings it was made from.
  return [=] {
    const auto store = open("store");
    const auto stream = Check(OpenFile(file));
    storage::layers::CreateRequest request{.ID = id, .Diff = stream.get()};
    // This is the digest of the id's text, not of the stream: it differs from layer to layer but
    // says nothing about the content.
    request.Options.OriginalDigest = request.Options.UncompressedDigest = digest::FromBytes(id);
    // Held until the closure returns. Being declared last, it is given up before the stream and
    // the store go.
    const auto writing = Check(store->startWriting());
    Check(store->create(request));
  };
}

bench::Work diff(const std::string& id, const std::string& file) {
  return [=] {
    const auto store = open("store");
    const auto reading = Check(store->startReading());
    // kNone asks for a plain tar, also for a layer that came in compressed.
    Check(Copy(*Check(CreateFile(file)), *Check(store->Diff("", id, {codec::Format::kNone}))));
  };
}

void content() {
  bench::Shell(
      "tar -cf layer.tar -C /usr share include; pigz -k layer.tar; mkdir a b c; "
      "echo $(tar -tf layer.tar | wc -l) members, $(stat -c %s layer.tar) bytes");
  Compare("apply, plain", apply("layer.tar", "plain"), "tar -xpf", Command("tar -xpf layer.tar -C a"));
  Compare("apply, gzip", apply("layer.tar.gz", "gzip"), "tar -I pigz",
          Command("tar -I pigz -xpf layer.tar.gz -C b"));
  // This changes PATH for the whole process that runs it, so it must not run in the one that
  // starts the later commands, which need pigz.
  const bench::Work without_pigz = [] {
    setenv("PATH", "/nowhere", 1);
    apply("layer.tar.gz", "own-gzip")();
  };
  Compare("apply, gzip without pigz", without_pigz, "tar -xzpf", Command("tar -xzpf layer.tar.gz -C c"));
  Compare("diff", diff("plain", "ours.tar"), "tar -cf", Command("tar -cf theirs.tar -C a ."));
  // What came out of the store should match, byte for byte, the tar that went in.
  bench::Shell("cmp ours.tar layer.tar; rm -r a b c *.tar");

  // The tar of one random megabyte is followed by a thousand more copies of it, which lie behind
  // the archive's end but still belong to the stream.
  bench::Shell(
      "head -c 1M /dev/urandom >noise; "
      "{ tar -c noise; for i in $(seq 1000); do cat noise; done; } | zstd -q >trailing.zst");
  Compare("apply, 1 GB behind the end", apply("trailing.zst", "trailing"), "zstd -d",
          Command("zstd -dc trailing.zst >/dev/null"));
  Compare("diff, 1 GB behind the end", diff("trailing", "/dev/null"), "gzip -d of its tar-split",
          Command("pigz -dc store/layers/trailing.tar-split.gz >/dev/null"));
}

// Builds one chain in which each layer's parent is the layer before it, and the first has none.
// Ids depend only on the index, so layer 7 has the same id in every store written here.
void writeLayers(const std::string& root, int count) {
  std::vector<storage::Layer> layers;
  for (int i = 0; i < count; ++i) {
    const digest::Digest digest = digest::FromBytes(std::to_string(i));
    layers.push_back({.ID = std::string(digest.Encoded()),
                      .Parent = i ? layers.back().ID : "",
                      .Created = Time::Now().Utc(),
                      .CompressedDigest = digest,
                      .CompressedSize = 1 << 20,
                      .UncompressedDigest = digest,
                      .UncompressedSize = 3 << 20,
                      .CompressionType = codec::Format::kGzip,
                      .UIDs = {0},
                      .GIDs = {0, 42}});
  }
  Check(storage::records::WriteStoreFile(root + "/layers/layers.json", json::Encode(layers)));
}

// The best of several runs.
double milliseconds(const bench::Work& work) {
  double best = 1e9;
  for (int i = 0; i < 5; ++i) best = std::min(best, bench::Seconds(work) * 1000);
  return best;
}

// The ratio is our time over the other: 5 ms against 10 ms prints 0.50, so below 1 we are faster.
void row(std::string_view what, const bench::Work& ours, std::string_view against,
         const bench::Work& theirs) {
  const double own = milliseconds(ours), other = milliseconds(theirs);
  fmt::print("{:<32} {:6.1f} ms   ratio {:4.2f}   {:6.1f} ms  {}\n", what, own, own / other, other, against);
}

void manyRecords() {
  writeLayers("many", 10'000);
  writeLayers("few", 10);
  const auto many = open("many"), few = open("few");
  // The index 7 exists in both stores, as the small one has 0 to 9; one id serves both lookups.
  const std::string id(digest::FromBytes("7").Encoded());
  const auto lookups = [&](LayerStore& store) {
    return [&] {
      // Looks up by the first 12 digits of the id, taking the read lock anew each time. With 1,000
      // rounds, the milliseconds in the row are also microseconds per lookup.
      for (int i = 0; i < 1000; ++i) {
        const auto reading = Check(store.startReading());
        Check(store.Get(id.substr(0, 12)));
      }
    };
  };
  const auto save = [&] {
    const auto writing = Check(many->startWriting());
    Check(many->SetMetadata(id, "changed"));
  };
  row(
      "open 10,000 layers", [] { open("many"); }, "jq length",
      Command("jq length many/layers/layers.json >/dev/null"));
  row("save 10,000 layers", save, "jq -c .", Command("jq -c . many/layers/layers.json >copy.json"));
  row("1,000 starts and lookups", lookups(*many), "with 10 layers", lookups(*few));
}

}  // namespace

int main(int argc, char** argv) {
  // The entries must be known before Init looks for one to run. Where Init has run one, this
  // process is only a helper and must not go on to the benchmark.
  storage::chrootarchive::RegisterEntries();
  if (reexec::Init(argc, argv)) return 0;
  // A write to a pipe whose reader has gone then fails with EPIPE instead of killing the program.
  std::signal(SIGPIPE, SIG_IGN);
  const TemporaryDirectory work = bench::WorkDirectory(argc, argv);
  if (chdir(work.Path().c_str()) != 0) bench::Fail("no work directory");
  content();
  manyRecords();
}
