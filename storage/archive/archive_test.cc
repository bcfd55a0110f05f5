// Packing, unpacking and applying layers, in this process and in the helpers that change their root.
#include "storage/archive/archive.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <random>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/process.h"
#include "base/text.h"
#include "storage/archive/diff.h"
#include "storage/archive/extractor.h"
#include "storage/archive/tree_testing.h"
#include "storage/chrootarchive/chrootarchive.h"
#include "storage/idtools/idtools.h"
#include "storage/mount/mount.h"
#include "storage/system/system.h"

namespace storage::archive {
namespace {

class ArchiveTest : public testing::Test {
 protected:
  void SetUp() override { umask(022); }
  const TemporaryDirectory directory_ = *TemporaryDirectory::New("", "archive-test-");
  const std::string root_ = directory_.Path();
  std::string in(const std::string& name) const { return root_ + "/" + name; }
  std::string fresh(const std::string& name) {
    EXPECT_TRUE(RemoveAll(in(name)) && MkdirAll(in(name), 0755));
    return in(name);
  }
  void write(const std::string& name, const std::string& text, mode_t mode = 0644) {
    ASSERT_TRUE(AtomicWriteFile(in(name), text, mode, {.NoSync = true})) << name;
  }
  void run(const std::string& script) {
    const auto output =
        RunProcess({}, {.program = "sh", .arguments = {"sh", "-ec", script}, .directory = root_});
    ASSERT_TRUE(output && output->status) << script << "\n"
                                          << (output ? output->err : output.error().Message());
  }
  // The names in an archive, with the targets of links.
  static std::string names(const std::string& archive) {
    StringReader stream(archive);
    tar::ArchiveReader reader(stream);
    std::string list;
    while (const tar::Header* header = *reader.Next()) {
      list += header->Name + (header->Linkname.empty() ? "" : ">" + header->Linkname) + " ";
    }
    return list;
  }
  static std::string pack(const std::string& source, const TarOptions& options = {}) {
    return *ReadAtMost(**TarWithOptions(source, options), 1 << 30);
  }
};

using Extract =
    std::function<Status(const std::string& archive, const std::string& destination, TarOptions options)>;

// The four ways into a directory.
std::vector<std::pair<std::string, Extract>> extractors() {
  return {
      {"Unpack",
       [](const std::string& archive, const std::string& destination, const TarOptions& options) {
         StringReader stream(archive);
         return Unpack(stream, destination, options);
       }},
      {"UntarUncompressed",
       [](const std::string& archive, const std::string& destination, const TarOptions& options) {
         StringReader stream(archive);
         return chrootarchive::UntarUncompressed(stream, destination, options);
       }},
      {"UnpackLayer",
       [](const std::string& archive, const std::string& destination, const TarOptions& options) -> Status {
         StringReader stream(archive);
         TRY(UnpackLayer(destination, stream, options));
         return {};
       }},
      {"ApplyUncompressedLayer",
       [](const std::string& archive, const std::string& destination, const TarOptions& options) -> Status {
         StringReader stream(archive);
         TRY(chrootarchive::ApplyUncompressedLayer(destination, stream, options));
         return {};
       }}};
}

// What anybody may publish as an image. Beside the destination lies a tree that none of it may touch.
TEST_F(ArchiveTest, HostileArchives) {
  if (geteuid() != 0) GTEST_SKIP() << "as an ordinary user most of it is refused by the kernel";
  const std::string outside = in("outside");
  const auto go_out = [&](const std::string& name) { return name + " -> " + outside; };
  const struct {
    const char* what;
    std::vector<Member> members;
    const char* error;  // part of the message; null: success
    const char* only;   // the extractors that end so; null: all
  } cases[] = {
      {"a name above", {{"../x", "bad"}}, "\"../x\" is outside of ", nullptr},
      {"a hidden name above", {{"a/../../outside/f", "bad"}}, " is outside of ", nullptr},
      {"the name above itself", {{".."}}, "\"..\" is outside of ", nullptr},
      {"an absolute name", {{"/outside/f", "fine"}}, nullptr, nullptr},
      {"a file through a link", {{go_out("l")}, {"l/f", "bad"}}, "no such file", nullptr},
      {"a file through a link inside", {{"etc/"}, {"a -> /etc"}, {"a/passwd", "fine"}}, nullptr, nullptr},
      {"a file over a link", {{"l -> " + outside + "/f"}, {"l", "fine"}}, nullptr, nullptr},
      {"a file through a relative link",
       {{"d/l -> ../.."}, {"d/l/outside/f", "bad"}},
       "invalid symlink",
       "Unpack"},
      {"a hard link to a name above", {{"h => ../outside/f"}}, "", nullptr},
      {"a hard link through a link", {{go_out("l")}, {"h => l/f"}}, "no such file", nullptr},
      {"a mode through a hard link to a link",
       {{"s -> " + outside + "/f"}, {"h => s", "", 0777}},
       nullptr,
       nullptr},
      {"directory times through a link", {{"d/"}, {go_out("d")}}, nullptr, nullptr},
      {"directory times of nothing", {{"d/"}, {"d -> nowhere"}}, nullptr, nullptr},
      {"a directory over a link", {{go_out("d")}, {"d/", "", 0700}, {"d/x", "fine"}}, nullptr, nullptr},
      {"a whiteout of the parent", {{"a/b/"}, {"a/b/.wh..."}}, "invalid whiteout", "Layer"},
      {"a whiteout of the directory", {{"a/"}, {"a/.wh."}}, "invalid whiteout", "Layer"},
      {"a whiteout through a link", {{go_out("l")}, {"l/.wh.f"}}, nullptr, "Layer"},
      {"an opaque marker through a link", {{go_out("l")}, {"l/.wh..wh..opq"}}, "", "Layer"},
      {"an owner that is cut to root", {{"f", "x", 0755, int64_t{1} << 32}}, "out of range", nullptr},
      {"an owner that is cut to none", {{"f", "x", 0755, 0xffffffff}}, "out of range", nullptr},
      {"a file in place of the destination", {{".", "x", 0755, 0, tar::kRegular}}, "would replace", "Layer"},
      {"an unknown type", {{"f", "", 0755, 0, 'Z'}}, "unhandled tar header type 90", nullptr},
      {"dots that are names", {{"..f", "fine"}, {"d/...", "fine"}}, nullptr, nullptr},
      {"a link to itself", {{"l -> l"}, {"l/f", "x"}}, "too many levels of symbolic links", nullptr},
      {"a hard link to itself", {{"f", "x"}, {"f => f"}}, nullptr, nullptr},
  };
  for (const auto& [name, extract] : extractors()) {
    for (const auto& c : cases) {
      fresh("outside");
      write("outside/f", "canary");
      run("touch -d @1234567890 outside/f outside");
      const auto before = Snapshot(outside);
      const std::string destination = fresh("destination");
      write("destination/kept", "old");
      const Status status = extract(Archive(c.members), destination, {});
      EXPECT_EQ(Difference(before, Snapshot(outside)), "") << c.what << " by " << name;
      EXPECT_FALSE(Lexists(in("x"))) << c.what;
      EXPECT_TRUE(Exists(in("destination/kept"))) << c.what << " by " << name;
      const bool concerned = !c.only || name.find(c.only) != name.npos;
      if (c.error && concerned) {
        EXPECT_TRUE(!status && status.error().Message().find(c.error) != std::string::npos)
            << c.what << " by " << name << ": " << (status ? "success" : status.error().Message());
      } else if (!c.error && concerned) {
        EXPECT_TRUE(status) << c.what << " by " << name << ": " << status.error().Message();
      }
    }
  }
}

// ---- Against the kernel's own overlay ----

// Changes a tree at random, with few names, so that files, directories and links keep taking each other's
// place.
class RandomChanges {
 public:
  RandomChanges(std::string top, unsigned seed) : top_(std::move(top)), random_(seed) {}

  void Make(int count) {
    for (int i = 0; i < count; ++i) {
      const std::string path = name(), other = name();
      switch (pick(12)) {
        case 0:
        case 1:
        case 2:
          static_cast<void>(MkdirAll(path, pick(2) ? 0755 : 0750));
          break;
        case 3:
        case 4:
        case 5:
          static_cast<void>(AtomicWriteFile(path, std::string(pick(5000), 'a' + static_cast<char>(i % 26)),
                                            pick(2) ? 0644 : 04755, {.NoSync = true}));
          break;
        case 6:
          static_cast<void>(symlink(other.c_str(), path.c_str()));
          break;
        case 7:
          static_cast<void>(link(other.c_str(), path.c_str()));
          break;
        case 8:
          static_cast<void>(RemoveAll(path));
          break;
        case 9:  // a directory that replaces another one hides it
          if (RemoveAll(path))
            static_cast<void>(MkdirAll(path + "/" + std::string(1, 'a' + static_cast<char>(pick(4))), 0755));
          break;
        case 10:
          static_cast<void>(lchown(path.c_str(), pick(3), pick(3)));
          break;
        case 11:
          static_cast<void>(system::Lsetxattr(path, "user.test", std::string(pick(3), '\1')));
          break;
      }
    }
  }

 private:
  unsigned pick(unsigned count) { return static_cast<unsigned>(random_() % count); }
  std::string name() {
    std::string path = top_;
    for (unsigned depth = 1 + pick(3); depth > 0; --depth)
      path += "/" + std::string(1, 'a' + static_cast<char>(pick(4)));
    return path;
  }
  const std::string top_;
  std::mt19937 random_;
};

TEST_F(ArchiveTest, AgreesWithTheOverlayFileSystem) {
  if (geteuid() != 0) GTEST_SKIP() << "mounting needs root";
  // An overlay cannot lie on another one, as in a container.
  const auto mountOverlay = [&](const std::string& upper, const std::string& merged) {
    return mount::mount("overlay", in(merged), "overlay", 0,
                        "lowerdir=" + in("lower") + ",upperdir=" + in(upper) + ",workdir=" + in("work"));
  };
  bool on_memory = false;
  for (unsigned seed = 0; seed < 30; ++seed) {
    SCOPED_TRACE(seed);
    for (const char* name : {"lower", "upper", "work", "merged", "copy"}) fresh(name);
    RandomChanges(in("lower"), seed).Make(60);
    Status mounted = mountOverlay("upper", "merged");
    if (!mounted && !on_memory) {
      ASSERT_TRUE(mount::mount("tmpfs", root_, "tmpfs", 0));
      on_memory = true;
      --seed;
      continue;
    }
    ASSERT_TRUE(mounted) << mounted.error().Message();
    RandomChanges(in("merged"), seed + 1000).Make(60);
    const auto wanted = Snapshot(in("merged"));
    const std::pair<const char*, std::string> layers[] = {
        {"TarWithOptions",
         pack(in("upper"), {.WhiteoutFormat = WhiteoutFormat::kOverlay, .WhiteoutData = {in("lower")}})},
        {"ChangesDirs",
         *ReadAtMost(*ExportChanges(in("merged"), *ChangesDirs(in("merged"), {}, in("lower"), {}), {}, {}),
                     1 << 30)}};
    ASSERT_TRUE(mount::Unmount(in("merged")));

    for (const auto& [origin, layer] : layers) {
      for (const auto& [how, extract] : extractors()) {
        const bool applies = how.find("Layer") != how.npos;
        std::map<std::string, std::string> got;
        if (applies) {
          fresh("copy");
          run("cp -a lower/. copy");
          const Status applied = extract(layer, in("copy"), {});
          ASSERT_TRUE(applied) << origin << " " << how << ": " << applied.error().Message();
          got = Snapshot(in("copy"));
        } else {
          fresh("copy");
          fresh("work");
          const Status extracted = extract(layer, in("copy"), {.WhiteoutFormat = WhiteoutFormat::kOverlay});
          ASSERT_TRUE(extracted) << origin << " " << how << ": " << extracted.error().Message();
          ASSERT_TRUE(mountOverlay("copy", "merged"));
          got = Snapshot(in("merged"));
          ASSERT_TRUE(mount::Unmount(in("merged")));
        }
        const std::string difference = Difference(wanted, got);
        ASSERT_EQ(difference, "") << origin << " " << how << "\n" << names(layer);
      }
    }
  }
  if (on_memory) {
    ASSERT_TRUE(mount::Unmount(root_));
  }
}

}  // namespace
}  // namespace storage::archive
