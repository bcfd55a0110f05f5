// Packing, unpacking and applying layers, in this process and in the helpers that change their root.
#include "storage/archive/archive.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <malloc.h>
#include <sys/fsuid.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstring>
#include <random>

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/process.h"
#include "base/task.h"
#include "base/text.h"
#include "storage/archive/diff.h"
#include "storage/archive/extractor.h"
#include "storage/archive/tree_testing.h"
#include "storage/chrootarchive/chrootarchive.h"
#include "storage/directory/directory.h"
#include "storage/idtools/idtools.h"
#include "storage/mount/mount.h"
#include "storage/system/system.h"
#include "tests/support/message.h"

namespace storage::archive {
namespace {

// Changes a tree at random, with few names, so that files, directories and links keep taking each other's
// place.
class RandomChanges {
 public:
  // The seed fixes the sequence of numbers that std::mt19937 yields, so a failing tree can be made
  // again from the seed that a test reports.
  RandomChanges(std::string top, unsigned seed) : top_(std::move(top)), random_(seed) {}

  // Makes `count` attempts, not `count` changes. Many must fail, such as a link to a missing name
  // or a directory below a file, and their results are dropped because whatever tree comes out
  // will do.
  void Make(int count) {
    for (int i = 0; i < count; ++i) {
      // Both names are drawn in each round, even where the chosen change uses one. They may be
      // equal or lie one below the other.
      const std::string path = name(), other = name();
      // Directories and files get three of the twelve numbers each and the six other changes one
      // each, so the tree grows faster than RemoveAll empties it.
      switch (pick(12)) {
        case 0:
        case 1:
        case 2:
          static_cast<void>(MkdirAll(path, pick(2) ? 0755 : 0750));
          break;
        case 3:
        case 4:
        case 5:
          // The size runs from 0 to 4999 bytes, so empty files occur too. The letter depends on
          // the round, which makes files of different rounds easy to tell apart. Mode 04755 brings
          // in the set-user-ID bit.
          static_cast<void>(AtomicWriteFile(path, std::string(pick(5000), 'a' + static_cast<char>(i % 26)),
                                            pick(2) ? 0644 : 04755, {.NoSync = true}));
          break;
        case 6:
          // The target is an absolute path below the top, as name() makes it. It may be missing,
          // or lead back to the link itself.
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
          // Changes the owner of a symbolic link itself, not of its target. User and group are
          // drawn from 0 to 2.
          static_cast<void>(lchown(path.c_str(), pick(3), pick(3)));
          break;
        case 11:
          // The value has 0 to 2 bytes, so an attribute that is there but empty is tried as well.
          // The kernel takes "user." attributes for regular files and directories, so on other
          // kinds this fails and changes nothing.
          static_cast<void>(system::Lsetxattr(path, "user.test", std::string(pick(3), '\1')));
          break;
      }
    }
  }

 private:
  // A number from 0 to count - 1; `count` must not be 0.
  unsigned pick(unsigned count) { return static_cast<unsigned>(random_() % count); }
  // One to three parts, each one of a, b, c and d: 4 + 16 + 64 = 84 possible paths. With so few,
  // later changes keep hitting what earlier ones have made.
  std::string name() {
    std::string path = top_;
    for (unsigned depth = 1 + pick(3); depth > 0; --depth)
      path += "/" + std::string(1, 'a' + static_cast<char>(pick(4)));
    return path;
  }
  const std::string top_;
  std::mt19937 random_;
};

// Gives each test a temporary directory of its own. The helpers take names relative to it, and
// scripts run inside it, so "s/f" means the same file to write(), run() and in().
class ArchiveTest : public testing::Test {
 protected:
  // The mask belongs to the whole process. Setting it here makes the modes that tests expect
  // independent of the caller's mask and of a test that ran before.
  void SetUp() override { umask(022); }
  const TemporaryDirectory directory_ = *TemporaryDirectory::New("", "archive-test-");
  // Must stay below directory_, since members are initialized in the order of their declaration.
  const std::string root_ = directory_.Path();
  std::string in(const std::string& name) const { return root_ + "/" + name; }
  // Empties or creates the directory and returns its full path, so that a call can stand as an
  // argument. It uses EXPECT because ASSERT needs a function that returns nothing.
  std::string fresh(const std::string& name) {
    EXPECT_TRUE(RemoveAll(in(name)) && MkdirAll(in(name), 0755));
    return in(name);
  }
  // A failed ASSERT in here leaves this helper alone; the calling test goes on with the failure
  // recorded. The same holds for run().
  void write(const std::string& name, const std::string& text, mode_t mode = 0644) {
    ASSERT_TRUE(AtomicWriteFile(in(name), text, mode, {.NoSync = true})) << name;
  }
  void run(const std::string& script) {
    // With -e the shell stops at the first command that fails, so a broken preparation shows up
    // here and not as a puzzling difference later. The working directory lets scripts name files
    // as in() does.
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
    // Next() gives null at the end of the archive. The list keeps the archive's order and puts a
    // blank after each entry, which is why expected lists end in one: "link>a pipe ".
    while (const tar::Header* header = *reader.Next()) {
      list += header->Name + (header->Linkname.empty() ? "" : ">" + header->Linkname) + " ";
    }
    return list;
  }
  static std::string pack(const std::string& source, const TarOptions& options = {}) {
    // The stars unwrap first the result and then the reader, which lives until the whole
    // expression has been evaluated. An error, or more than 1 GiB, is not expected here.
    return *ReadAtMost(**TarWithOptions(source, options), 1 << 30);
  }
};

using Extract =
    std::function<Status(const std::string& archive, const std::string& destination, TarOptions options)>;

// The four ways into a directory.
std::vector<std::pair<std::string, Extract>> extractors() {
  // The names do more than label messages: tests choose extractors by a part of them. "Layer"
  // picks UnpackLayer and ApplyUncompressedLayer, "Unpack" picks Unpack and UnpackLayer, the two
  // that work in this process. A renamed entry could drop out of a test unnoticed.
  return {
      {"Unpack",
       [](const std::string& archive, const std::string& destination, const TarOptions& options) {
         StringReader stream(archive);
         return Unpack({}, stream, destination, options);
       }},
      {"UntarUncompressed",
       [](const std::string& archive, const std::string& destination, const TarOptions& options) {
         StringReader stream(archive);
         return chrootarchive::UntarUncompressed({}, stream, destination, options);
       }},
      {"UnpackLayer",
       [](const std::string& archive, const std::string& destination, const TarOptions& options) -> Status {
         StringReader stream(archive);
         // Applying a layer yields its size. TRY passes an error on, and the size is dropped so
         // that the four functions have one signature.
         TRY(UnpackLayer(destination, stream, options));
         return {};
       }},
      {"ApplyUncompressedLayer",
       [](const std::string& archive, const std::string& destination, const TarOptions& options) -> Status {
         StringReader stream(archive);
         TRY(chrootarchive::ApplyUncompressedLayer({}, destination, stream, options));
         return {};
       }}};
}

// What anybody may publish as an image. Beside the destination lies a tree that none of it may touch.
TEST_F(ArchiveTest, HostileArchives) {
  if (geteuid() != 0) GTEST_SKIP() << "as an ordinary user most of it is refused by the kernel";
  const std::string outside = in("outside");
  // A member written "name -> target" is a symbolic link; this one leads to the tree that must
  // stay untouched.
  const auto go_out = [&](const std::string& name) { return name + " -> " + outside; };
  // In a member's name " -> " stands for a symbolic link, " => " for a hard link and a final slash
  // for a directory. The two owner cases are about 32 bits: 1 << 32 would be cut to 0, which is
  // root, and 0xffffffff is the value with which chown leaves an owner alone.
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
      // Both trees are made anew for each case and extractor, so that no case can profit from what
      // another has left behind.
      fresh("outside");
      write("outside/f", "canary");
      // Comes after the write, which would set the directory's time again. A fixed time in the
      // past differs from the one that any later change would leave.
      run("touch -d @1234567890 outside/f outside");
      const auto before = Snapshot(outside);
      const std::string destination = fresh("destination");
      write("destination/kept", "old");
      const Status status = extract(Archive(c.members), destination, {});
      EXPECT_EQ(Difference(before, Snapshot(outside)), "") << c.what << " by " << name;
      // From "destination" the name "../x" leads here, beside "outside", where the comparison
      // above does not look.
      EXPECT_FALSE(Lexists(in("x"))) << c.what;
      // Holds for the refused archives too: an error must not cost the destination what it held
      // before.
      EXPECT_TRUE(Exists(in("destination/kept"))) << c.what << " by " << name;
      // Extractors that a case does not name may end either way. They still have to pass the
      // checks above.
      const bool concerned = !c.only || name.find(c.only) != name.npos;
      if (c.error && concerned) {
        EXPECT_TRUE(!status && status.error().Message().find(c.error) != std::string::npos)
            << c.what << " by " << name << ": " << OutcomeOf(status);
      } else if (!c.error && concerned) {
        EXPECT_TRUE(status) << c.what << " by " << name << ": " << status.error().Message();
      }
    }
  }
}

// What layers do to the content of their parents; one line of names says what is left.
TEST_F(ArchiveTest, AppliesLayers) {
  if (geteuid() != 0) GTEST_SKIP() << "keeping owners needs root";
  const struct {
    const char* what;
    std::vector<Member> members;
    const char* left;  // of d/old/deep, d/sub/x, f
  } cases[] = {
      {"a file goes", {{"d/.wh.old"}}, "d d/sub d/sub/x f"},
      {"something unknown goes", {{"e/.wh.x"}, {"f/.wh.x"}}, "d d/old d/old/deep d/sub d/sub/x e f"},
      {"an opaque directory keeps what the layer has put there, however deep",
       {{"d/sub/new", "n"}, {"d/.wh..wh..opq"}, {"d/late", "l"}},
       "d d/late d/sub d/sub/new f"},
      {"... and by whatever name", {{"l -> d"}, {"l/new", "n"}, {"d/.wh..wh..opq"}}, "d d/new f l"},
      {"a marker leaves the layer's own directory, without what was in it",
       {{"d/"}, {"d/new", "n"}, {".wh.d"}},
       "d d/new f"},
      {"... also one that is only implied", {{"d/sub/new", "n"}, {".wh.d"}}, "d d/sub d/sub/new f"},
      {"... and its own file", {{"f", "n"}, {".wh.f"}, {".wh.d"}}, "f"},
      {"an opaque root", {{"n", "n"}, {".wh..wh..opq"}}, "n"},
      {"a file replaces a directory", {{"d", "x"}}, "d f"},
      {"a directory replaces a file", {{"f/"}, {"f/g", "x"}}, "d d/old d/old/deep d/sub d/sub/x f f/g"},
      {"data of aufs",
       {{".wh..wh.aufs"}, {".wh..wh.plnk/12", "linked"}, {"g => .wh..wh.plnk/12"}},
       "d d/old d/old/deep d/sub d/sub/x f g"},
      {"... which an opaque root leaves alone",
       {{".wh..wh.plnk/11", "other"},
        {".wh..wh.plnk/12", "linked"},
        {".wh..wh..opq"},
        {"g => .wh..wh.plnk/12"}},
       "g"},
  };
  for (const auto& [how, extract] : extractors()) {
    if (how.find("Layer") == how.npos) continue;
    for (const auto& c : cases) {
      // The parents' content is d/old/deep, d/sub/x and f, built afresh because the case before
      // has changed it.
      fresh("t");
      ASSERT_TRUE(MkdirAll(in("t/d/old/deep"), 0755) && MkdirAll(in("t/d/sub"), 0755));
      write("t/d/sub/x", "old");
      write("t/f", "old");
      const Status applied = extract(Archive(c.members), in("t"), {});
      ASSERT_TRUE(applied) << c.what << applied.error().Message();
      std::string left;
      // The snapshot is sorted by path and its paths begin with a slash. The root is passed over
      // and the slash cut off, so "/d/sub/x" is listed as "d/sub/x".
      for (const auto& [path, what] : Snapshot(in("t"))) {
        if (path != "/") left += (left.empty() ? "" : " ") + path.substr(1);
      }
      EXPECT_EQ(left, c.left) << c.what << " by " << how;
    }
  }
  // Looks at what the last case has left, so that case must stay last. Its archive holds two link
  // files, 11 with "other" and 12 with "linked", and g has to be the second.
  EXPECT_EQ(*ReadFile(in("t/g"), 100), "linked");
  // File 12 came with an earlier archive and 13 with none. A link to data that its own archive
  // does not hold is an error.
  StringReader broken(Archive({{"g => .wh..wh.plnk/13"}}));
  EXPECT_EQ(UnpackLayer(in("t"), broken).error().Message(), "invalid aufs hardlink");
  // Twenty entries of 60,000 records each, 1,200,000 together, without any content. The layer must
  // be refused for exceeding a limit, although its files are empty.
  std::vector<Member> endless(20, {".wh..wh.plnk/1"});
  for (int i = 0; i < 60'000; ++i) endless.front().records[std::to_string(i)] = "x";
  for (Member& member : endless) member.records = endless.front().records;
  StringReader greedy(Archive(endless));
  EXPECT_THAT(MessageOf(UnpackLayer(in("t"), greedy)), testing::HasSubstr("more than"));
  StringReader sized(Archive({{"a", "0123456789"}, {"b/"}, {"b/.wh.c"}, {"c", "01234"}}));
  // The size counts the content of files: 10 bytes of a and 5 of c. The directory and the whiteout
  // add nothing.
  EXPECT_EQ(*UnpackLayer(in("t"), sized), 15);
}

TEST_F(ArchiveTest, OptionsOfExtraction) {
  if (geteuid() != 0) GTEST_SKIP() << "changing owners needs root";
  // Starts from an empty "t" each time and expects success. Cases that should fail call Unpack
  // themselves.
  const auto unpack = [&](const std::vector<Member>& members, const TarOptions& options) {
    fresh("t");
    StringReader stream(Archive(members));
    const Status status = Unpack({}, stream, in("t"), options);
    EXPECT_TRUE(status) << status.error().Message();
  };
  const auto look = [&](const std::string& name) {
    const auto info = *system::Lstat(in("t/" + name));
    // The mode is printed with the file type in front of the permissions: 100755 is a regular
    // file, 40755 a directory, 120777 a symbolic link, 10700 a pipe.
    return fmt::format("{:o} {}:{}", info.mode, info.uid, info.gid);
  };

  // Without owners, a program of the archive's making must not become one of this user's with set ID.
  unpack({{"/", "", 0777}, {".", "", 0777}, {"x", "x", 06755, 5}}, {.NoLchown = true});
  // Two results without a blank between them: "100755 0:0" for x, which has lost its set-ID bits,
  // and "40755 0:0" for the destination.
  EXPECT_EQ(look("x") + look(""), "100755 0:040755 0:0");

  // Parents that the archive lacks belong to the mapped root, with the usual mode whatever the mask is.
  umask(077);
  // The maps take container ID 0 to 1000 for users and to 2000 for groups. Owner 7 thus becomes
  // 1007:2007, and the implied parents, owned by 0, become 1000:2000.
  unpack({{"a/b/f", "x", 0640, 7}}, {.UIDMaps = {{0, 1000, 100}}, .GIDMaps = {{0, 2000, 100}}});
  umask(022);
  EXPECT_EQ(look("a") + " " + look("a/b") + " " + look("a/b/f"),
            "40755 1000:2000 40755 1000:2000 100640 1007:2007");

  // The given owner 3:4 takes the place of the entry's 7 before mapping: user 3 becomes 1003, and
  // group 4 stays since there is no map for groups. The set-user-ID bit must survive the change of
  // owner.
  unpack({{"f", "x", 04711, 7}}, {.UIDMaps = {{0, 1000, 100}}, .ChownOpts = idtools::IDPair{3, 4}});
  EXPECT_EQ(look("f"), "104711 1003:4");

  unpack({{"c", "", 0644, 0, tar::kCharDevice}, {"b", "", 0644, 0, tar::kBlockDevice}}, {.NoDevices = true});
  // What is left is the destination itself, which a snapshot lists as "/".
  EXPECT_EQ(Snapshot(in("t")).size(), 1u);

  // On extraction a pattern is a plain prefix, not a name: "a" skips "ab" as well as "a/". The
  // destination and b remain.
  unpack({{"ab", "x"}, {"a/"}, {"b", "x"}}, {.ExcludePatterns = {"a"}});
  EXPECT_EQ(Snapshot(in("t")).size(), 2u);

  // The regular file and the pipe get mode 0700 and stay with the extracting user, while the link
  // keeps 0777. The owner and mode from the archive are read back from an attribute below, for the
  // destination too.
  unpack({{".", "", 01777, 9, tar::kDirectory}, {"f", "x", 04755, 7}, {"l -> f"}, {"p|"}},
         {.ForceMask = 0700});
  EXPECT_EQ(look("f") + " " + look("l") + " " + look("p"), "100700 0:0 120777 0:0 10700 0:0");
  EXPECT_EQ(*idtools::GetVantorOverrideXattr(in("t/f")), std::pair(idtools::IDPair{7, 7}, mode_t{04755}));
  EXPECT_EQ(*idtools::GetVantorOverrideXattr(in("t")), std::pair(idtools::IDPair{9, 9}, mode_t{01777}));

  std::string log;
  // The log goes into the local string until Capture(nullptr) below, which has to come before the
  // string is destroyed.
  logging::Capture(&log);
  const std::string prefix(tar::kXattrPrefix);
  // The length is given because the value begins with a NUL, at which a plain literal would end.
  // The extraction must succeed although the device is left out and the security attribute may be
  // refused.
  unpack({{"f",
           "x",
           0644,
           0,
           0,
           {{prefix + "user.a", std::string("\0b", 2)}, {prefix + "security.selinux", "x"}}},
          {"dev", "", 0644, 0, tar::kCharDevice}},
         {.InUserNS = true});
  std::map<std::string, std::string> unknown;
  // Listed in full, a thousand names of at least 12 characters would take more than 12,000 bytes.
  // The bound of 3000 below therefore shows that the message is cut short.
  for (int i = 0; i < 1000; ++i) unknown[prefix + "system.none" + std::to_string(i)] = "x";
  unpack({{"f -> g", "", 0644, 0, 0, unknown}}, {});
  logging::Capture(nullptr);
  EXPECT_NE(log.find("ignored xattrs in archive: underlying filesystem doesn't support them"), log.npos);
  EXPECT_LT(log.size(), 3000u) << "a few of them tell enough";

  const TarOptions careful{.NoOverwriteDirNonDir = true};
  // Tries both orders, since a directory in the way of a file and a file in the way of a directory
  // are told apart in the message. The error's type matters as well, because callers can ask for
  // it.
  for (const bool directory_first : {true, false}) {
    fresh("t");
    StringReader stream(directory_first ? Archive({{"x/"}, {"x", "f"}}) : Archive({{"x", "f"}, {"x/"}}));
    const Status status = Unpack({}, stream, in("t"), careful);
    ASSERT_FALSE(status);
    EXPECT_TRUE(status.error().As<OverwriteError>());
    EXPECT_EQ(
        status.error().Message(),
        fmt::format("cannot overwrite {} {} with {} {}", directory_first ? "directory" : "non-directory",
                    Quote(in("t/x")), directory_first ? "non-directory" : "directory", Quote(in("t"))));
  }
}

// The kernel would read these up to the NUL. The tar parser refuses them, but a table of contents does not
// pass it.
TEST_F(ArchiveTest, NoNameHoldsANul) {
  const auto extractor = Extractor::New(root_, {.change_owner = false}).value();
  // The length 5 takes in the NUL and what follows it. Read up to the NUL, the name would be "..",
  // the directory above.
  EXPECT_FALSE(extractor->CleanName(std::string("..\0/x", 5)));
  const std::string record = std::string(tar::kXattrPrefix) + "user.a" + '\0';
  StringReader content("");
  Status created = extractor->Create(
      "f", {.Typeflag = tar::kRegular, .Name = "f", .Mode = 0644, .PaxRecords = {{record, "x"}}}, content);
  // The attribute may be refused at creation or only at the end; the test accepts either.
  if (created) created = extractor->Finish();
  ASSERT_FALSE(created);
  EXPECT_TRUE(created.error().Message().starts_with("invalid attribute")) << created.error().Message();
}

// A name is shorter than PATH_MAX, but each link in it may stand for as much again.
TEST_F(ArchiveTest, DepthIsLimited) {
  if (geteuid() != 0) GTEST_SKIP() << "keeping owners needs root";
  RaiseDescriptorLimit();
  // Half the permitted depth: the first "a" is one level and the loop adds kTreeDepth / 2 - 1
  // more.
  std::string half = "a";
  for (int level = 1; level < limits::kTreeDepth / 2; ++level) half += "/a";
  // The link l stands for the first half, so "l/" + half reaches the full depth with a name of
  // little more than half that length. m then leads straight to the deepest directory, where the
  // next step would be one too many.
  const std::vector<Member> deepest = {
      {half + "/"}, {"l -> " + half}, {"l/" + half + "/f", "x"}, {"m -> l/" + half}};
  for (const auto& [how, extract] : extractors()) {
    const Status fits = extract(Archive(deepest), fresh("t"), {});
    ASSERT_TRUE(fits) << how << ": " << fits.error().Message();
    // Both go into the tree just made, without fresh(). The first asks for a directory below the
    // deepest one, the second implies one as the parent of a file.
    for (const char* name : {"m/more/", "m/implied/f"}) {
      const Status refused = extract(Archive({{name}}), in("t"), {});
      ASSERT_FALSE(refused) << name << " by " << how;
      EXPECT_NE(refused.error().Message().find("nested too deeply"), std::string::npos) << how;
    }
  }
  // A tree of exactly the permitted depth can still be packed, even where any entry left out would
  // be an error.
  EXPECT_TRUE(Drain(**TarWithOptions(in("t"), {.Strict = true})));

  // A container may go deeper.
  ASSERT_EQ(mkdir(in("t/m/more").c_str(), 0755), 0);
  const auto too_deep = [](const auto& result) { return !result && result.error().Is(ErrTooDeep); };
  // Strict is off here, yet the depth is an error: it is not among the things that are logged and
  // left out.
  EXPECT_TRUE(too_deep(Drain(**TarWithOptions(in("t"), {}))));
  EXPECT_TRUE(too_deep(OverlayChanges({}, in("t"))));
  EXPECT_FALSE(ChangesDirs(in("t"), {}, "", {}));
  EXPECT_FALSE(directory::Usage(in("t")));
  // To empty the root the extractor has to walk through what lower layers put there, and so meets
  // the level that is too deep.
  StringReader opaque(Archive({{".wh..wh..opq"}}));
  EXPECT_TRUE(too_deep(UnpackLayer(in("t"), opaque)));
}

// A short stream is read at once, and asks nothing of the context while its members are made.
TEST_F(ArchiveTest, UnpackingEndsWithItsContext) {
  Cancelable unpacking;
  // Canceled before the first byte is read, so the outcome does not depend on timing. Each way
  // gets a reader of its own, as reading uses a stream up.
  unpacking.Cancel();
  const std::string archive = Archive({{"f", "x"}});
  StringReader here(archive), untarred(archive), applied(archive);
  EXPECT_EQ(MessageOf(Unpack(unpacking.Get(), here, root_, {})), "context canceled");
  EXPECT_EQ(MessageOf(chrootarchive::UntarUncompressed(unpacking.Get(), untarred, root_)),
            "untar error on re-exec cmd: context canceled");
  EXPECT_EQ(MessageOf(chrootarchive::ApplyUncompressedLayer(unpacking.Get(), root_, applied)),
            "context canceled");
  EXPECT_FALSE(Lexists(in("f")));
}

// Whatever names an archive has for a directory, however often: the last entry holds, and only that is kept.
TEST_F(ArchiveTest, DirectoriesGetTheirTimesAtTheEnd) {
  const auto extractor = Extractor::New(root_, {.change_owner = false}).value();
  // Creates one entry without content. The time is the entry's own, and a failed ASSERT leaves
  // just this function.
  const auto create = [&](const std::string& name, char type, int64_t time, const std::string& target = "") {
    StringReader none("");
    const tar::Header header{
        .Typeflag = type, .Name = name, .Linkname = target, .Mode = 0755, .ModTime = Time::FromUnix(time)};
    const Status created = extractor->Create(name, header, none);
    ASSERT_TRUE(created) << name << ": " << created.error().Message();
  };
  // "d/x" and "link/x" are one directory under two names, so the later time, 3, has to win. The
  // file put into it afterwards changes the directory's time on disk, which is why times can't be
  // set before Finish().
  create("d/x", tar::kDirectory, 1);
  create("link", tar::kSymlink, 2, "d");
  create("link/x", tar::kDirectory, 3);
  create("d/x/f", tar::kRegular, 4);
  // The type's character serves as the time too. The name is a directory, then a file, then a
  // directory again, and the time of the last one must hold.
  for (const char type : {tar::kDirectory, tar::kRegular, tar::kDirectory}) create("again", type, type);

  // Five parts of 200 characters and four slashes make a name of 1004 bytes.
  std::string deep(200, 'd');
  for (int level = 0; level < 4; ++level) deep += "/" + deep.substr(0, 200);
  create(deep, tar::kDirectory, 5);
  // Heap bytes in use, with the large blocks that malloc maps separately.
  const auto allocated = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  const size_t before = allocated();
  // Were the name kept for each of the 2000 entries, that would take about 2 MB, twenty times the
  // bound below. The last time given is 1999.
  for (int i = 0; i < 2000; ++i) create(deep, tar::kDirectory, i);
  EXPECT_LT(allocated(), before + 100'000);

  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
  const rlimit none{.rlim_cur = 0, .rlim_max = usual.rlim_max};
  // With a limit of 0 no new descriptor can be opened, while those already open keep working. The
  // limit is put back before the outcome is checked, since a failing check needs files as well.
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  const Status unfinished = extractor->Finish();
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
  EXPECT_FALSE(unfinished) << "a directory that cannot be opened is not one that has gone";
  // Finish() can be called again after a failure, so the failed call must not have forgotten the
  // times still to be set.
  ASSERT_TRUE(extractor->Finish());
  const auto time = [&](const std::string& name) { return system::Lstat(in(name))->mtim.tv_sec; };
  EXPECT_EQ(time("d/x"), 3);
  EXPECT_EQ(time("again"), tar::kDirectory);
  EXPECT_EQ(time(deep), 1999);
}

TEST_F(ArchiveTest, OrdinaryUserUnpacksWhatIsReadOnly) {
  const std::string attribute = std::string(tar::kXattrPrefix) + "user.a";
  // The read-only directories get entries after their own, so their modes have to wait until those
  // exist. "gone" is a directory first and then a link to a closed one: what was noted for
  // "gone/below" must not be applied through the link.
  StringReader stream(Archive({{"d/", "", 0444},
                               {"d/e/", "", 0555, 0, 0, {{attribute, "1"}}},
                               {"d/e/f", "x", 0444, 0, 0, {{attribute, "1"}}},
                               {"again/", "", 0555},
                               {"again/", "", 0750},
                               {"gone/below/"},
                               {"d/e/closed/", "", 0},
                               {"gone -> d/e/closed"}}));
  // Lets the other user, as whom the thread below works, create files here.
  ASSERT_EQ(chmod(root_.c_str(), 0777), 0);
  // Runs on a thread of its own because setfsuid holds for the calling thread. The rest of the
  // test keeps its rights when that thread ends.
  const Status unpacked = Task([&] {
                            if (geteuid() == 0) setfsuid(65534);  // of this thread alone
                            return Unpack({}, stream, root_, {.NoLchown = true});
                          }).Join();
  ASSERT_TRUE(unpacked) << unpacked.error().Message();
  EXPECT_EQ(system::Lstat(in("again"))->mode & 0777, 0750u);
  EXPECT_EQ(system::Lstat(in("d"))->mode & 0777, 0444u);
  // Mode 0444 lacks the right to search, so an ordinary user could not look at what lies below d.
  // Its mode has been checked by now.
  run("chmod u+x d");
  EXPECT_EQ(system::Lstat(in("d/e"))->mode & 0777, 0555u);
  EXPECT_EQ(system::Lstat(in("d/e/f"))->mode & 0777, 0444u);
  // An ordinary user needs write permission on a file to set a "user." attribute. On a file that
  // ends as 0444 it must therefore be set before the mode.
  EXPECT_EQ(system::Lgetxattr(in("d/e/f"), "user.a")->value_or(""), "1");
}

// The kernel must see the same through an overlay as after applying the layer.
TEST_F(ArchiveTest, OverlayWhiteouts) {
  if (geteuid() != 0) GTEST_SKIP() << "whiteouts are devices";
  const auto opaque = [&](const std::string& name) {
    return system::Lgetxattr(in("t/" + name), GetOverlayXattrName("opaque"))->value_or("");
  };
  const TarOptions overlay{.WhiteoutFormat = WhiteoutFormat::kOverlay};
  for (const auto& [how, extract] : extractors()) {
    if (how.find("Layer") != how.npos) continue;
    // Four ways to say that d starts anew. After each of them the directory must bear the opaque
    // attribute, or the lower layer's content would show through.
    const std::pair<const char*, std::vector<Member>> replaced[] = {
        {"a new directory", {{".wh.d"}, {"d/"}, {"d/new", "x"}}},
        {"only implied", {{".wh.d"}, {"d/new", "x"}}},
        {"before the whiteout", {{"d/"}, {"d/new", "x"}, {".wh.d"}}},
        {"by its marker", {{"d/"}, {"d/.wh..wh..opq"}, {"d/.wh.f", "", 0, 5}}}};
    for (const auto& [what, members] : replaced) {
      fresh("t");
      const Status status = extract(Archive(members), in("t"), overlay);
      ASSERT_TRUE(status) << what << status.error().Message();
      EXPECT_EQ(opaque("d"), "y") << what << " by " << how;
    }
    // Looks at what the last of the four has left: the marker d/.wh.f became a character device
    // 0/0 named d/f, which keeps the marker's owner 5.
    const auto whiteout = *system::Lstat(in("t/d/f"));
    EXPECT_TRUE(S_ISCHR(whiteout.mode) && whiteout.rdev == 0 && whiteout.uid == 5);
    fresh("t");
    // The whiteouts name entries of the same layer and so must leave them alone: f keeps its
    // content and owner 0, not the marker's 5, and the one for l must not mark the directory
    // behind the link.
    ASSERT_TRUE(
        extract(Archive({{"d/"}, {"f", "x"}, {"l -> d"}, {".wh.f", "", 0, 5}, {".wh.l"}}), in("t"), overlay));
    EXPECT_EQ(ReadFile(in("t/f"), 10).value_or(""), "x");  // the layer's own stay as they are
    EXPECT_EQ(system::Lstat(in("t/f"))->uid, 0u);
    EXPECT_EQ(opaque("d"), "");
    fresh("t");
    // d is deleted in this layer, so a marker inside it has nothing left to do; f is a file and
    // can hold no marker. The destination, the whiteout d and f make three.
    ASSERT_TRUE(
        extract(Archive({{".wh.d"}, {"d/.wh.x"}, {".wh.d"}, {"f", "x"}, {"f/.wh.y"}}), in("t"), overlay));
    EXPECT_EQ(Snapshot(in("t")).size(), 3u);  // the deleted directory does not come back
  }
}

TEST_F(ArchiveTest, PacksWhatIsAskedFor) {
  fresh("s");
  ASSERT_TRUE(MkdirAll(in("s/a/keep"), 0755) && MkdirAll(in("s/b"), 0755));
  for (const char* name : {"s/a/keep/f", "s/a/x", "s/b/x.txt", "s/top"}) write(name, "x");
  // zlink sorts after top, so top is met first and carries the content, while zlink becomes a link
  // to it.
  run("ln s/top s/zlink; ln -s a s/link; mkfifo s/pipe");
  const int fd = socket(AF_UNIX, SOCK_STREAM, 0);
  sockaddr_un address{.sun_family = AF_UNIX};
  strcpy(address.sun_path, in("s/sock").c_str());
  // Binding creates the socket's file, which outlives the descriptor. It is missing from the
  // expected lists because sockets are passed over.
  ASSERT_EQ(bind(fd, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  close(fd);
  // Included paths keep their order, and the content of each is sorted by name. In "some, once"
  // the pattern hides b/x.txt while b is walked, but asked for by its own path it is taken, a
  // single time. In "renamed" the slash replaces b, so b/x.txt becomes "/x.txt".
  const struct {
    const char* what;
    TarOptions options;
    const char* names;
  } cases[] = {
      {"all", {}, "a/ a/keep/ a/keep/f a/x b/ b/x.txt link>a pipe top zlink>top "},
      {"with the source",
       {.ExcludePatterns = {"a", "**/*.txt"}, .IncludeSourceDir = true},
       "./ ./b/ ./link>a ./pipe ./top ./zlink>./top "},
      {"taken back in", {.ExcludePatterns = {"*", "!a/keep"}}, "a/keep/ a/keep/f "},
      {"some, once",
       {.IncludeFiles = {"b", "/a/keep/", "b/x.txt"}, .ExcludePatterns = {"b"}},
       "b/ a/keep/ a/keep/f b/x.txt "},
      {"renamed",
       {.IncludeFiles = {"a", "b"}, .RebaseNames = {{"a", "new"}, {"b", "/"}}},
       "new/ new/keep/ new/keep/f new/x / /x.txt "},
      {"missing", {.IncludeFiles = {"none", "top"}}, "top "},
  };
  for (const auto& c : cases) EXPECT_EQ(names(pack(in("s"), c.options)), c.names) << c.what;
  // A source that is a file is archived under its own name, and the list of included paths does
  // not matter.
  EXPECT_EQ(names(pack(in("s/top"), {.IncludeFiles = {"ignored"}})), "top ");
  // An empty archive is its end mark alone, two blocks of 512 zero bytes.
  EXPECT_EQ(pack(in("none")), std::string(1024, '\0'));
  // The missing source shows when the stream is read, whereas the unsupported compression and the
  // bad pattern below fail before there is a stream.
  EXPECT_FALSE(ReadAtMost(**TarWithOptions(in("none"), {.Strict = true}), 10000));
  EXPECT_EQ(TarWithOptions(in("s"), {.Compression = Compression::kXz}).error().Message(),
            "unsupported compression format tar.xz");
  EXPECT_FALSE(TarWithOptions(in("s"), {.ExcludePatterns = {"["}}));

  // Files of the kernel are shorter than they say. What follows them must still be there.
  const TarOptions short_files{.IncludeFiles = {"online", "possible"}};
  const std::string archive = pack("/sys/devices/system/cpu", short_files);
  // Finding "possible" at its place proves that "online" was filled up to the size in its header;
  // otherwise the reader would look for the next header in the wrong place.
  EXPECT_EQ(names(archive), "online possible ");
  TarOptions strict = short_files;
  strict.Strict = true;
  EXPECT_NE(ReadAtMost(**TarWithOptions("/sys/devices/system/cpu", strict), 1 << 20)
                .error()
                .Message()
                .find("became shorter"),
            std::string::npos);
  // A reader that leaves early.
  TarWithOptions("/usr/lib", {})->reset();
}

TEST_F(ArchiveTest, OwnersTimesAndAttributesInHeaders) {
  if (geteuid() != 0) GTEST_SKIP() << "changing owners needs root";
  fresh("s");
  write("s/f", "x");
  write("s/.wh.g", "");
  // The capability is set after the owner, because the kernel drops it when a file's owner
  // changes.
  run("chown 1005:1006 s/f s/.wh.g; touch -d @1000000000.75 s/f; setfattr -n user.a -v 1 s/f;"
      "setfattr -n user.overlay.origin -v 1 s/f; setcap cap_net_raw+ep s/f");
  // Returns a copy, as the reader goes away with the function. A name that is not found gives an
  // empty header, so the checks fail without a crash.
  const auto header = [&](const TarOptions& options, const std::string& name) {
    StringReader stream(pack(in("s"), options));
    tar::ArchiveReader reader(stream);
    while (const tar::Header* next = *reader.Next()) {
      if (next->Name == name) return *next;
    }
    return tar::Header();
  };
  const idtools::IDMapList map = {{0, 1000, 10}};
  // Host IDs 1000 to 1009 are 0 to 9 inside, so 1005:1006 becomes 5:6. CopyPass keeps the 0.75
  // seconds as 750,000,000 nanoseconds.
  const tar::Header mapped = header({.UIDMaps = map, .GIDMaps = map, .CopyPass = true}, "f");
  EXPECT_TRUE(mapped.Uid == 5 && mapped.Gid == 6 && mapped.ModTime.Nanoseconds() == 750000000);
  // A marker file's owner is not mapped, so 1005 stays, unlike the owner of the file f above.
  EXPECT_EQ(header({.UIDMaps = map, .GIDMaps = map}, ".wh.g").Uid, 1005);
  run("mknod s/deleted c 0 0; mknod s/unpacked c 0 0; chown 1005:1006 s/unpacked");
  const TarOptions overlay{.UIDMaps = map, .GIDMaps = map, .WhiteoutFormat = WhiteoutFormat::kOverlay};
  const tar::Header deleted = header(overlay, ".wh.deleted");
  EXPECT_TRUE(deleted.Name == ".wh.deleted" && deleted.Uid == 0) << "by the host's root, who is not mapped";
  // This device belongs to 1005, which the map covers, so its marker gets owner 5.
  EXPECT_EQ(header(overlay, ".wh.unpacked").Uid, 5);
  const tar::Header plain = header({.ChownOpts = idtools::IDPair{8, 9}}, "f");
  EXPECT_TRUE(plain.Uid == 8 && plain.Gid == 9 && plain.ModTime == Time::FromUnix(1000000000));
  std::string attributes;
  for (const auto& [key, value] : plain.PaxRecords) attributes += key + " ";
  // The records are sorted by key. The overlay's own attribute, set above, is not among them: it
  // describes the layer on this disk, not the file.
  EXPECT_EQ(attributes, "SCHILY.xattr.security.capability SCHILY.xattr.user.a ");
}

// Both directions against the programs that everybody else uses.
TEST_F(ArchiveTest, AgreesWithOtherArchivers) {
  if (geteuid() != 0) GTEST_SKIP() << "keeping owners needs root";
  fresh("s");
  RandomChanges(in("s"), 1).Make(200);
  // Longer than the 100 bytes that a tar header has for a name. The 150-character link target
  // below is too long for its field in the same way.
  write("s/" + std::string(200, 'n'), "long name");
  write("s/big", std::string(3 << 20, 'b'));
  // Values at the edges of the header's fields: group 3000000 exceeds 2097151, the most that seven
  // octal digits hold, 1960 is a negative time, 2200 needs more than 32 bits, and minor number 300
  // more than 8.
  run("chown 70000:3000000 s/big; mkfifo s/fifo; mknod s/dev c 5 300; setcap cap_net_raw+ep s/big;"
      "touch -d 2200-01-01 s/fifo; ln -s $(printf %0150d 7) s/longlink; touch -h -d 1960-01-01 s/longlink");
  const auto wanted = Snapshot(in("s"));
  for (const char* program : {"tar --xattrs --xattrs-include='*'", "bsdtar --xattrs"}) {
    ASSERT_TRUE(AtomicWriteFile(in("ours.tar"), pack(in("s")), 0644));
    fresh("t");
    run(std::string(program) + " -xpf ours.tar -C t");
    auto got = Snapshot(in("t"));
    got["/"] = wanted.at("/");  // is not in the archive
    EXPECT_EQ(Difference(wanted, got), "") << program;
    // Untar gets no hint about the compression and has to recognize it from the stream; "cat"
    // leaves the stream uncompressed.
    for (const char* filter : {"cat", "gzip", "bzip2", "xz", "zstd"}) {
      fresh("t");
      run(std::string(program) + " -cf - -C s . | " + filter + " > theirs");
      const auto stream = *OpenFile(in("theirs"));
      const Status status = Untar({}, *stream, in("t"), {});
      ASSERT_TRUE(status) << program << " " << filter << ": " << status.error().Message();
      got = Snapshot(in("t"));
      got["/"] = wanted.at("/");
      EXPECT_EQ(Difference(wanted, got), "") << program << " " << filter;
    }
  }
}

// ---- Against the kernel's own overlay ----

TEST_F(ArchiveTest, AgreesWithTheOverlayFileSystem) {
  if (geteuid() != 0) GTEST_SKIP() << "mounting needs root";
  // An overlay cannot lie on another one, as in a container.
  const auto mountOverlay = [&](const std::string& upper, const std::string& merged) {
    // The work directory has to lie on the same file system as the upper one, which holds here
    // since both are below root_.
    return mount::mount("overlay", in(merged), "overlay", 0,
                        "lowerdir=" + in("lower") + ",upperdir=" + in(upper) + ",workdir=" + in("work"));
  };
  bool on_memory = false;
  for (unsigned seed = 0; seed < 12; ++seed) {
    SCOPED_TRACE(seed);
    for (const char* name : {"lower", "upper", "work", "merged", "copy"}) fresh(name);
    RandomChanges(in("lower"), seed).Make(60);
    Status mounted = mountOverlay("upper", "merged");
    // The first failure puts a memory file system over root_ and repeats the round. For seed 0 the
    // decrement wraps around, which is defined for unsigned numbers, and the loop's increment
    // brings it back to 0. A second failure is reported below.
    if (!mounted && !on_memory) {
      ASSERT_TRUE(mount::mount("tmpfs", root_, "tmpfs", 0));
      on_memory = true;
      --seed;
      continue;
    }
    ASSERT_TRUE(mounted) << mounted.error().Message();
    // These changes go through the mounted overlay, so the kernel itself writes the whiteouts and
    // opaque marks into "upper". The lower tree was finished before mounting, as it must not
    // change underneath.
    RandomChanges(in("merged"), seed + 1000).Make(60);
    const auto wanted = Snapshot(in("merged"));
    // Two descriptions of the same changes: one translates the kernel's upper directory, the other
    // compares the merged tree with the lower one. The second needs the overlay still mounted, so
    // both are read into memory before it is taken down.
    const std::pair<const char*, std::string> layers[] = {
        {"TarWithOptions",
         pack(in("upper"), {.WhiteoutFormat = WhiteoutFormat::kOverlay, .WhiteoutData = {in("lower")}})},
        {"ChangesDirs",
         *ReadAtMost(*ExportChanges(in("merged"), *ChangesDirs(in("merged"), {}, in("lower"), {}), {}, {}),
                     1 << 30)}};
    ASSERT_TRUE(mount::Unmount(in("merged")));

    for (const auto& [origin, layer] : layers) {
      for (const auto& [how, extract] : extractors()) {
        // Two layers by four extractors make eight comparisons for a seed. Those for layers change
        // a copy of the lower tree directly; the others fill a directory that then serves as the
        // upper one.
        const bool applies = how.find("Layer") != how.npos;
        std::map<std::string, std::string> got;
        if (applies) {
          fresh("copy");
          // "lower/." copies the content rather than the directory, and -a keeps owners, modes,
          // times and links, on which the comparison depends.
          run("cp -a lower/. copy");
          const Status applied = extract(layer, in("copy"), {});
          ASSERT_TRUE(applied) << origin << " " << how << ": " << applied.error().Message();
          got = Snapshot(in("copy"));
        } else {
          fresh("copy");
          // The mount before has used the work directory, so it is emptied before it serves
          // another upper directory.
          fresh("work");
          const Status extracted = extract(layer, in("copy"), {.WhiteoutFormat = WhiteoutFormat::kOverlay});
          ASSERT_TRUE(extracted) << origin << " " << how << ": " << extracted.error().Message();
          ASSERT_TRUE(mountOverlay("copy", "merged"));
          got = Snapshot(in("merged"));
          // Comes before the comparison, and before "copy" and "work" are removed for the next
          // extractor.
          ASSERT_TRUE(mount::Unmount(in("merged")));
        }
        const std::string difference = Difference(wanted, got);
        ASSERT_EQ(difference, "") << origin << " " << how << "\n" << names(layer);
      }
    }
  }
  // The memory file system hides the temporary directory and has to go before the fixture does.
  if (on_memory) {
    ASSERT_TRUE(mount::Unmount(root_));
  }
}

}  // namespace
}  // namespace storage::archive
