// Partial pulls of one zstd:chunked layer of about 1 GB into a store with the overlay driver, from a registry
// on loopback: into an empty store, and of a second version in which 1 % of the files have changed. Needs
// root.
//   partial_bench [DIRECTORY [MEGABYTES]]
#include "bench/bench.h"
#include "tests/support/front.h"

namespace {

class Setting {
 public:
  explicit Setting(std::string directory) : directory_(std::move(directory)), registry_(directory_) {}

  const std::string& Host() const { return registry_.Host(); }
  bench::Work Shell(const std::string& command) const {
    return bench::Command("cd " + directory_ + "; " + command);
  }

  // The directory "tree" as an image; the digest of its layer goes into the file TAG.layer.
  void Publish(const std::string& tag) const {
    Shell(
        fmt::format("tar -c -f layer.tar -C tree --sort=name $(ls tree); "
                    "{0} --insecure-policy copy -q --dest-tls-verify=false --dest-compress-level=3 "
                    "--dest-compress-format=zstd:chunked tarball:layer.tar docker://{1}/app:{2}; "
                    "{0} inspect --tls-verify=false --format '{{{{index .Layers 0}}}}' docker://{1}/app:{2} "
                    "> {2}.layer; rm layer.tar",
                    bench::Ferrik(), Host(), tag))();
  }

  // The store "full" takes no partial pulls.
  bench::Work Pull(const std::string& store, const std::string& host, const std::string& tag) const {
    const std::string root = directory_ + "/" + store;
    bench::Check(
        AtomicWriteFile(root + ".conf",
                        fmt::format("[storage]\ndriver = 'overlay'\ngraphroot = '{0}'\nrunroot = '{0}.run'\n"
                                    "[storage.options.pull_options]\nenable_partial_images = '{1}'\n",
                                    root, store != "full"),
                        0600));
    return Shell(
        fmt::format("VANTOR_STORAGE_CONF={0}.conf unshare -m {1} --insecure-policy copy -q "
                    "--src-tls-verify=false docker://{2}/app:{3} vantor-storage:app:{3}",
                    root, bench::Ferrik(), host, tag));
  }

 private:
  const std::string directory_;
  const bench::Registry registry_;
};

}  // namespace

int main(int argc, char** argv) {
  const TemporaryDirectory work = bench::WorkDirectory(argc, argv);
  const Setting setting(work.Path());
  // Many small files, since creating them is the bound.
  bench::MakeTree(work.Path() + "/tree", (argc > 2 ? std::stoll(argv[2]) : 1000) * 1'000'000, 0, 3,
                  8'000'000);
  setting.Publish("1");
  // Every hundredth file by size, with other bytes throughout.
  setting.Shell(
      R"(find tree -type f -printf '%s\t%p\n' | sort -n | awk -F '\t' 'NR % 100 == 50 { print $2 }' |
      while read -r file; do tr '\000-\377' '\001-\377\000' < "$file" > changed; cat changed > "$file"; done
      echo "$(find tree | wc -l) members")")();
  setting.Publish("2");

  const std::string& host = setting.Host();
  const std::string blobs = "http://" + host + "/v2/app/blobs/";
  bench::Compare("empty store", setting.Pull("partial", host, "1"), "curl | zstd -d | tar -x",
                 setting.Shell("mkdir out; curl -s " + blobs + "$(cat 1.layer) | zstd -d | tar -x -C out"));
  bench::Compare("1 % of the files changed", setting.Pull("partial", host, "2"), "the full pull",
                 setting.Pull("full", host, "2"));

  // Once more for the bytes, since counting them takes time. It accepts as many ranges as the registry does.
  Front front(work.Path() + "/front", host, "large_client_header_buffers 4 32k;");
  setting.Pull("counted", front.Host(), "1")();
  const int64_t first = front.TakeTraffic().bytes;
  setting.Pull("counted", front.Host(), "2")();
  const int64_t second = front.TakeTraffic().bytes;
  fmt::print("on the wire: {} MB, then {:.1f} MB ({:.1f} %)\n", first / 1'000'000,
             static_cast<double>(second) / 1e6,
             100 * static_cast<double>(second) / static_cast<double>(first));
}
