/*
 * Exercises the file functions on a real file system: the fixture makes a fresh temporary
 * directory for each test, which fills it, makes its calls and then looks at content, mode, owner
 * or error. The umask and the descriptor limit, which the whole process shares, are changed
 * briefly and put back, while a new root or user namespace stays within a thread or a child
 * process. A run without root covers less.
 */
#include "base/file.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "base/text.h"

namespace {

class FileTest : public testing::Test {
 protected:
  const TemporaryDirectory directory_ = *TemporaryDirectory::New("", "file-test-");
  const std::string root_ = directory_.Path();
  std::string in(const std::string& name) const { return root_ + "/" + name; }
  void write(const std::string& name, const std::string& text) {
    // A failed assertion leaves only this helper, so the test itself runs on without the file.
    ASSERT_TRUE(AtomicWriteFile(in(name), text, 0644, {.NoSync = true}));
  }
};

TEST_F(FileTest, Existence) {
  write("f", "");
  ASSERT_EQ(symlink("nowhere", in("dangling").c_str()), 0);
  EXPECT_TRUE(IsNotExist(Exists(in("dangling")).error()));
  EXPECT_TRUE(Lexists(in("dangling")));
  EXPECT_EQ(Exists(in("f/below")).error().Errno(), ENOTDIR);
  EXPECT_EQ(Exists("/nowhere").error().Message(), "faccessat /nowhere: no such file or directory");
}

// The target has its old content or the new one, and nothing is left beside it, however the writer ends.
TEST_F(FileTest, ReplacesInOneStep) {
  write("f", "old");
  const auto text = [&] { return *ReadFile(in("f"), 100); };
  {
    auto abandoned = *AtomicFileWriter::New(in("f"), 0600);
    ASSERT_TRUE(abandoned->Write("half"));
  }
  auto discarded = *AtomicFileWriter::New(in("f"), 0600, {.ExplicitCommit = true});
  ASSERT_TRUE(discarded->Write("half") && discarded->Close());
  EXPECT_EQ(text(), "old");

  // Under this mask a plain creation with 0664 would end up as 0600, so the mode seen below must
  // have been set explicitly.
  const mode_t mask = umask(077);
  auto committed = *AtomicFileWriter::New(in("f"), 0664, {.ExplicitCommit = true});
  ASSERT_TRUE(committed->Write("new") && committed->Commit() && committed->Close());
  umask(mask);
  struct stat info;
  ASSERT_EQ(stat(in("f").c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 07777, 0664u);
  EXPECT_EQ(text(), "new");
  EXPECT_EQ(committed->ModTime().Nanoseconds(), info.st_mtim.tv_nsec);

  ASSERT_TRUE(MkdirAll(in("d/e"), 0755));
  Time modified;
  // d is a directory with something in it, so the data gets written and only the rename fails.
  // Hence the time is set in spite of the error.
  EXPECT_EQ(AtomicWriteFile(in("d"), "x", 0644, {}, &modified).error().Errno(), EISDIR);
  EXPECT_FALSE(modified.IsZero());
  std::string names;
  // The writers discarded and committed are still alive here, so their temporary files must have
  // gone in Close and Commit, not in a destructor.
  const auto entries = *ReadDirectory(root_);
  for (const auto& entry : entries) names += entry.name + " ";
  EXPECT_EQ(names, "d f ");
}

TEST_F(FileTest, KeepsAnOwnerWhoIsKnown) {
  if (geteuid() != 0) GTEST_SKIP() << "giving files away needs root";
  for (const uid_t owner : {4711, 65534}) {
    write("f", "old");
    ASSERT_EQ(chown(in("f").c_str(), owner, owner), 0);
    // A user namespace without the first shows him as the second.
    const pid_t child = fork();
    // The child stops itself until the parent has written its id maps. Owner 4711 is not in them
    // and shows up as 65534, so KeepsAll must be false; 65534 is mapped to itself, so it must be
    // true. Exit code 0 means that this held, or that no user namespace was to be had.
    if (child == 0) {
      if (unshare(CLONE_NEWUSER) != 0) _exit(0);
      raise(SIGSTOP);
      const auto writer = AtomicFileWriter::New(in("f"), 0600, {.KeepOwner = true});
      _exit(writer && (*writer)->KeepsAll() == (owner == 65534) ? 0 : 1);
    }
    int status = 0;
    if (waitpid(child, &status, WUNTRACED) == child && WIFSTOPPED(status)) {
      for (const char* map : {"uid_map", "gid_map"}) {
        const Fd file = *Open(fmt::format("/proc/{}/{}", child, map), O_WRONLY);
        // A line holds the id inside, the id outside and a count. The kernel takes a map only once
        // and in a single write, so both lines go together.
        ASSERT_TRUE(WriteAll(file.Get(), "0 0 1\n65534 65534 1\n"));
      }
      kill(child, SIGCONT);
      waitpid(child, &status, 0);
    }
    EXPECT_EQ(status, 0);

    const auto writer = *AtomicFileWriter::New(in("f"), 0600, {.KeepOwner = true});
    EXPECT_TRUE(writer->KeepsAll());
    ASSERT_TRUE(writer->Commit());
    struct stat info;
    ASSERT_EQ(stat(in("f").c_str(), &info), 0);
    EXPECT_TRUE(info.st_uid == owner && info.st_gid == owner);
  }
}

TEST_F(FileTest, OpensNothingOutsideTheRoot) {
  ASSERT_TRUE(MkdirAll(in("root/etc"), 0755) && MkdirAll(in("root/a/b"), 0755));
  write("secret", "outside");
  write("root/secret", "inside");
  write("root/etc/f", "etc");
  // Target first, then the name of the link. root/proc leads to /proc/self/root, whose first
  // element is that same link again when counted from the root, hence ELOOP below. a/b/far climbs
  // two levels to the root, takes abs to /etc and ends at etc/f.
  const std::pair<const char*, const char*> links[] = {{"/etc", "root/abs"},
                                                       {"../../../../secret", "root/a/up"},
                                                       {"loop", "root/loop"},
                                                       {"/secret", "root/a/b/abs"},
                                                       {"../../abs/f", "root/a/b/far"},
                                                       {"etc/new", "root/dangling"},
                                                       {"/proc/self/root", "root/proc"}};
  for (const auto& [target, name] : links) ASSERT_EQ(symlink(target, in(name).c_str()), 0);
  const Fd root = *Open(in("root"), O_PATH | O_DIRECTORY);
  const struct {
    const char* name;
    int flags;
    const char* want;  // content, or null for the error
    int error;
  } cases[] = {{"secret", 0, "inside", 0},
               {"/secret", 0, "inside", 0},
               {"../../secret", 0, "inside", 0},
               {"a/up", 0, "inside", 0},
               {"a/b/abs", 0, "inside", 0},
               {"abs/f", 0, "etc", 0},
               {"a/b/far", 0, "etc", 0},
               {"a/b/../../abs/../secret", 0, "inside", 0},
               {"abs/f", O_NOFOLLOW, "etc", 0},
               {"a/up", O_NOFOLLOW, nullptr, ELOOP},
               {"loop", 0, nullptr, ELOOP},
               {"proc/secret", 0, nullptr, ELOOP},
               {"secret/", 0, nullptr, ENOTDIR},
               {"secret/x", 0, nullptr, ENOTDIR},
               {"missing", 0, nullptr, ENOENT},
               {"", 0, nullptr, ENOENT},
               {"a/up", O_CREAT | O_EXCL | O_WRONLY, nullptr, EEXIST},
               {"a/b/", O_CREAT | O_WRONLY, nullptr, EISDIR}};
  std::string endless = "m";  // whoever creates missing parents goes up one by one
  while (endless.size() < 100'000) endless += "/m";
  for (const auto open : {OpenInRoot, file_internal::WalkInRoot}) {
    // The first m is missing as well, so a walk that started before looking at the length would
    // answer ENOENT, and such a caller would go on creating parents.
    EXPECT_EQ(open(root.Get(), endless, 0, 0).error().Errno(), ENAMETOOLONG);
    for (const auto& c : cases) {
      Result<Fd> fd = open(root.Get(), c.name, c.flags, 0600);
      if (c.want) {
        ASSERT_TRUE(fd) << c.name << fd.error().Message();
        FileReader reader(std::move(*fd));
        EXPECT_EQ(*ReadAtMost(reader, 100), c.want) << c.name;
      } else {
        EXPECT_EQ(fd ? 0 : fd.error().Errno(), c.error) << c.name;
      }
    }
    // The link leads to a file that does not exist yet. The unlink shows that it was created
    // inside the root, and leaves the link dangling again for the second opener.
    EXPECT_TRUE(open(root.Get(), "dangling", O_CREAT | O_WRONLY, 0600));
    EXPECT_EQ(unlink(in("root/etc/new").c_str()), 0);
    EXPECT_TRUE(open(root.Get(), "a/b/..", O_DIRECTORY, 0));
  }
}

TEST_F(FileTest, OpensOnlyRegularFiles) {
  write("file", "content");
  ASSERT_EQ(symlink("/file", in("link").c_str()), 0);
  ASSERT_EQ(mkfifo(in("fifo").c_str(), 0600), 0);
  // Nobody drives this device, so opening it would fail in another way.
  const bool is_root = mknod(in("device").c_str(), S_IFCHR | 0600, makedev(4000, 1)) == 0;
  const Fd root = *Open(root_, O_PATH | O_DIRECTORY);
  const auto content = [&](const std::string& name) {
    Result<Fd> fd = OpenRegularInRoot(root.Get(), name);
    if (!fd) return fd.error().Message();
    FileReader reader(std::move(*fd));
    return ReadAtMost(reader, 100).value();
  };
  const auto check = [&] {
    EXPECT_EQ(content("link"), "content");
    EXPECT_EQ(content("fifo"), "fifo is not a regular file");
    if (!is_root) return;
    EXPECT_EQ(content("device"), "device is not a regular file");
  };
  check();
  if (!is_root) return;

  // Again in a thread whose root has no proc file system, but a stranger's files under its name.
  ASSERT_TRUE(MkdirAll(in("proc/self/fd"), 0755));
  // An opener that went through /proc/self/fd/N by path would read one of these after the chroot
  // instead of the file it had checked.
  for (int fd = 0; fd < 100; ++fd) write(fmt::format("proc/self/fd/{}", fd), "forged");
  // unshare gives this thread a root of its own, so the chroot leaves the other threads alone. The
  // checks still work because they start from a descriptor opened before.
  std::thread([&] {
    ASSERT_EQ(unshare(CLONE_FS), 0);
    ASSERT_EQ(chroot(root_.c_str()), 0);
    check();
  }).join();
}

TEST_F(FileTest, RemovesDeepTrees) {
  ASSERT_TRUE(MkdirAll(in("t"), 0755));
  write("kept", "");
  Fd at = *Open(in("t"), O_DIRECTORY);
  for (int i = 0; i < 3000; ++i) {  // deeper than any path and than the limit of descriptors
    ASSERT_EQ(mkdirat(at.Get(), "d", 0755), 0);
    ASSERT_EQ(symlinkat("/", at.Get(), "root"), 0);
    // The assignment closes the directory above, so building the tree takes few descriptors. 3000
    // times "/d" makes 6000 bytes, more than the 4096 of PATH_MAX.
    at = *OpenAt(at.Get(), "d", O_DIRECTORY);
  }
  ASSERT_EQ(symlink(root_.c_str(), in("t/up").c_str()), 0);
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
  const rlimit few{.rlim_cur = 200, .rlim_max = usual.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
  // The result is judged only once the limit is back, since a failed assertion would return with
  // 200 still in force.
  const Status removed = RemoveAll(in("t/"));
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
  EXPECT_TRUE(removed) << removed.error().Message();
  EXPECT_TRUE(IsNotExist(Lexists(in("t")).error()));
  EXPECT_TRUE(Exists(in("kept")));
  EXPECT_TRUE(RemoveAll(in("t")) && RemoveAll(in("no/where")));
}

TEST_F(FileTest, RemovalNeverEntersAMount) {
  if (geteuid() != 0) GTEST_SKIP() << "mounting needs root";
  ASSERT_TRUE(MkdirAll(in("home/docs"), 0755) && MkdirAll(in("t/a/mnt"), 0755) && MkdirAll(in("t/z"), 0755));
  // A bind mount within one file system has the same device number on both sides, so comparing
  // those would not reveal it.
  ASSERT_EQ(mount(in("home").c_str(), in("t/a/mnt").c_str(), nullptr, MS_BIND, nullptr), 0);
  const Status removed = RemoveAll(in("t"));
  EXPECT_EQ(removed.error().Message(), "unlinkat " + in("t/a/mnt") + ": device or resource busy");
  EXPECT_EQ(RemoveAll(in("t/a/mnt")).error().Errno(), EBUSY);
  EXPECT_TRUE(Exists(in("home/docs")));
  EXPECT_FALSE(Exists(in("t/z")));  // the rest is gone
  // The checks above do not return on failure, so the mount is undone before the fixture removes
  // its directory.
  ASSERT_EQ(umount(in("t/a/mnt").c_str()), 0);
  EXPECT_TRUE(RemoveAll(in("t")));
}

}  // namespace
