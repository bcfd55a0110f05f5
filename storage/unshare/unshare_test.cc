#include "storage/unshare/unshare.h"

#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/file.h"
#include "base/log.h"
#include "base/text.h"
#include "storage/homedir/homedir.h"
#include "storage/mount/mount.h"
#include "storage/reexec_testing.h"

namespace storage::unshare {
namespace {

// Prints what a copy of the program finds around it, and exits with status 3.
void printSurroundings(int argc, char** argv) {
  std::string text;
  for (int i = 0; i < argc; ++i) text += std::string(argv[i]) + " ";
  text += fmt::format("\nuid {} gid {}\n", geteuid(), getegid());
  for (const char* file : {"uid_map", "gid_map", "oom_score_adj"}) {
    const auto content = ReadFile(std::string("/proc/self/") + file, 10000);
    std::vector<std::string> words;
    for (auto& word : Split(ReplaceAll(*content, "\n", " ; "), " ")) {
      if (!word.empty()) words.push_back(word);
    }
    text += std::string(file) + " " + Join(words, " ") + "\n";
  }
  for (char** entry = environ; *entry; ++entry) {
    const std::string_view variable = *entry;
    if (variable.starts_with("_V") || variable.starts_with("TESSIK")) text += std::string(variable) + "\n";
  }
  const int program = open("/proc/self/exe", O_WRONLY);
  text += program < 0 ? "program is safe\n" : "program can be overwritten\n";
  text += fmt::format("rootless {}\n", IsRootless());
  char gift[10] = "";
  if (read(3, gift, 2) > 0 && read(60, gift + 2, sizeof gift - 3) > 0) {
    text += std::string("given ") + gift + "\n";
  }
  if (geteuid() == 0 && std::getenv("_VANTOR_ROOTLESS_UID"))
    MaybeReexecUsingUserNamespace(true);  // it is there: returns at once
  static_cast<void>(WriteAll(STDOUT_FILENO, text));
  _exit(3);
}
const bool print = AddTestEntry("test-print", printSurroundings);
const bool print_in_userns = AddTestEntry("test-launch-in-a-user-namespace", printSurroundings);

// As the user "daemon", who owns 1000 IDs if argv[1] says so, starts itself again in a user namespace, with a
// descriptor as high as a script's lock may be.
const bool as_daemon = AddTestEntry("test-as-daemon", [](int, char** argv) {
  constexpr rlimit kFewFiles = {.rlim_cur = 100, .rlim_max = 100};
  const std::string line = std::string(argv[1]) + "\n";
  auto replace = [&](const char* file) -> Status {
    const std::string own = std::string("/tmp/") + std::to_string(getpid());
    TRY(AtomicWriteFile(own, line, 0644));
    const Status mounted = mount::mount(own, file, "none", MS_BIND);
    unlink(own.c_str());
    return mounted;
  };
  if (::unshare(CLONE_NEWNS) != 0 || !mount::mount("", "/", "", MS_PRIVATE | MS_REC) ||
      !replace("/etc/subuid") || !replace("/etc/subgid") || setgroups(0, nullptr) != 0 || setgid(1) != 0 ||
      setuid(1) != 0 || setrlimit(RLIMIT_NOFILE, &kFewFiles) != 0 || dup2(3, 60) < 0) {
    _exit(99);
  }
  execl("/proc/self/exe", "test-launch", "argument", nullptr);
  _exit(98);
});
const bool launch = AddTestEntry("test-launch", [](int, char**) {
  logging::SetLevel(logging::Level::kDebug);
  MaybeReexecUsingUserNamespace(false);
  _exit(97);
});

Result<std::string> outputOf(Cmd& cmd, Status& ended) {
  DescriptorPipe out = TRY(MakeDescriptorPipe());
  cmd.Process.out = cmd.Process.err = out.write.Get();
  ended = cmd.Start();
  out.write = Fd();
  FileReader reader(std::move(out.read));
  std::string text = TRY(ReadAtMost(reader, 1 << 20));
  if (ended) ended = cmd.Wait();
  return text;
}

TEST(Unshare, StartsAgainInANamespace) {
  if (geteuid() != 0) GTEST_SKIP() << "writes maps as root";
  Cmd cmd = Command({"test-print", "an argument"});
  const Fd null = *Open("/dev/null", O_RDONLY);
  cmd.Process.extra = {null.Get(), null.Get()};
  cmd.UnshareFlags = CLONE_NEWUSER | CLONE_NEWNS;
  cmd.UidMappings = {{0, 5000, 10}, {10, 7000, 5}};
  cmd.OOMScoreAdj = 100;
  cmd.Setsid = true;
  pid_t hooked = 0;
  cmd.Hook = [&](pid_t child) -> Status {
    hooked = child;
    return {};
  };
  Status ended;
  const std::string text = *outputOf(cmd, ended);
  EXPECT_EQ(ended.error().Message(), "exit status 3") << text;
  EXPECT_EQ(hooked, cmd.Child().Id());
  // The GID map was left open, so every ID of this namespace maps to itself.
  EXPECT_EQ(text,
            "test-print an argument \nuid 0 gid 0\nuid_map 0 5000 10 ; 10 7000 5 ;\n"
            "gid_map 0 0 4294967295 ;\noom_score_adj 100 ;\nprogram is safe\nrootless true\n");

  cmd.Hook = [](pid_t) -> Status { return Errorf("no such luck"); };
  EXPECT_EQ(*outputOf(cmd, ended), "Error: hook error: no such luck\n");
  EXPECT_EQ(ended.error().Message(), "no such luck");

  cmd.Hook = nullptr;
  cmd.UidMappings = {{0, 0, 1}, {0, 0, 1}};
  EXPECT_TRUE(outputOf(cmd, ended)->starts_with("Error: error writing \"0 0 1\\n0 0 1\\n\" to /proc/"));
  EXPECT_EQ(ended.error().Errno(), EINVAL);
}

TEST(Unshare, BecomesRootAsAnOrdinaryUser) {
  if (geteuid() != 0) GTEST_SKIP() << "changes the user";
  const auto run = [](const std::string& ranges, const std::string& path) {
    ProcessCommand command = reexec::Command({"test-as-daemon", ranges});
    DescriptorPipe pipe = *MakeDescriptorPipe();  // for the program's command line, through all its copies
    EXPECT_TRUE(WriteAll(pipe.write.Get(), "this"));
    command.extra = {pipe.read.Get()};
    command.environment = {"PATH=" + path, "HOME=/", "_VANTOR_USERNS_CONFIGURED=1"};
    auto output = *RunProcess(Context().WithTimeout(std::chrono::seconds(60)), command);
    EXPECT_EQ(output.status.error().Message(), "exit status 3") << output.err;
    // Arguments may be passwords.
    EXPECT_TRUE(output.err.find("Running test-launch") != output.err.npos &&
                output.err.find("argument") == output.err.npos)
        << output.err;
    return output;
  };
  const std::string common = "program is safe\nrootless true\ngiven this\n",
                    variables =
                        "TESSIK_ISOLATION=rootless\n_VANTOR_ROOTLESS_GID=1\n_VANTOR_ROOTLESS_UID=1\n_VANTOR_"
                        "USERNS_CONFIGURED=done\n";
  const auto sorted = [](std::string text) {
    auto lines = Split(text, "\n");
    std::sort(lines.begin() + 5, lines.end());
    return Join(lines, "\n");
  };
  const std::string path = std::getenv("PATH");
  EXPECT_EQ(sorted(run("daemon:100000:1000", path).out),
            sorted("test-launch-in-a-user-namespace argument \nuid 0 gid 0\nuid_map 0 1 1 ; 1 100000 1000 ;\n"
                   "gid_map 0 1 1 ; 1 100000 1000 ;\noom_score_adj 0 ;\n" +
                   variables + common));

  // Helpers that fail: the user alone is mapped.
  const TemporaryDirectory bin = *TemporaryDirectory::New("", "unshare-test-");
  ASSERT_EQ(chmod(bin.Path().c_str(), 0755), 0);
  for (const char* name : {"/newuidmap", "/newgidmap"}) {
    ASSERT_TRUE(AtomicWriteFile(bin.Path() + name, "#!/bin/sh\necho refused >&2; exit 1\n", 0755));
  }
  const auto output = run("daemon:100000:1000", bin.Path() + ":" + path);
  EXPECT_NE(output.out.find("\nuid_map 0 1 1 ;\ngid_map 0 1 1 ;\n"), output.out.npos) << output.out;
  EXPECT_NE(output.err.find("newuidmap should be setuid or have filecaps setuid"), output.err.npos);
}

TEST(Unshare, ConstructorRefusesNonsense) {
  ProcessCommand command = reexec::Command({"test-print"});
  command.environment = {"_Vantor-unshare=268435456x"};
  const auto refused = *RunProcess({}, command);
  EXPECT_EQ(refused.err, "Error parsing \"_Vantor-unshare\"=\"268435456x\"!\n");
  EXPECT_EQ(refused.status.error().Message(), "exit status 1");
  // Nothing to unshare, no launcher: it runs again from memory without the variables that it knows.
  command.environment = {"_Vantor-unshare=", "_Vantor-setsid=2", "_VANTOR_ROOTLESS_UID=5"};
  const auto again = *RunProcess({}, command);
  EXPECT_NE(again.out.find("_VANTOR_ROOTLESS_UID=5\nprogram is safe"), again.out.npos)
      << again.out << again.err;
  EXPECT_EQ(again.out.find("_Vantor"), again.out.npos);
}

TEST(Unshare, State) {
  EXPECT_EQ(*HasCapability(CAP_SYS_ADMIN), *HasCapSysAdmin());
  const TemporaryDirectory directory = *TemporaryDirectory::New("", "unshare-test-");
  const std::string file = directory.Path() + "/f";
  ASSERT_TRUE(AtomicWriteFile(file, "", 0755));
  EXPECT_FALSE(*IsSetID(file, S_ISUID, CAP_SETUID));
  if (geteuid() == 0) {
    ASSERT_TRUE(
        RunProcess({}, {.program = "setcap", .arguments = {"setcap", "cap_setuid+ep", file}})->status);
    EXPECT_TRUE(*IsSetID(file, S_ISUID, CAP_SETUID));
    EXPECT_FALSE(*IsSetID(file, S_ISGID, CAP_SETGID));
  }
  ASSERT_EQ(chmod(file.c_str(), 04755), 0);
  EXPECT_TRUE(*IsSetID(file, S_ISUID, CAP_SETUID));
  EXPECT_TRUE(IsNotExist(IsSetID("/nowhere", S_ISUID, CAP_SETUID).error()));
}

}  // namespace
}  // namespace storage::unshare
