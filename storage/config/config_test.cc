/*
 * Checks the default store options from outside: each row of the table runs in a child process,
 * whose output is compared with the row's text. The entry registered as "test-store-options" is
 * the child's half; UserFilesAndEnvironment is the parent's, and sets up files and environment
 * before it starts the child. Both halves and the table share one output format, so they change
 * together. A second test needs no child: it reads one file and compares the option strings for
 * several driver names.
 */
#include "storage/config/config.h"

#include <gtest/gtest.h>
#include <sys/personality.h>

#include "base/text.h"
#include "storage/config/file.h"
#include "storage/isolation_testing.h"
#include "storage/reexec_testing.h"
#include "storage/store/store.h"
#include "tests/support/scratch.h"

namespace storage::config {
namespace {

// The defaults are found once a process, so every case has its own.
const bool registered = AddTestEntry("test-store-options", [](int, char**) {
  if (std::getenv("OLD_KERNEL")) personality(UNAME26);  // it then calls itself 2.6
  if (const char* named = std::getenv("NAMED")) {  // as in "vantor-storage:[vfs@/graph/root]x", and first
    // Opened before the defaults are asked for, so that a named store that disturbed them would
    // show in the text after "then".
    const auto store = GetStore({.GraphRoot = named, .GraphDriverName = "vfs"});
    fmt::print("{}, then ", store ? (*store)->RunRoot() : store.error().Message());
  }
  const Result<StoreOptions> options = DefaultStoreOptions();
  if (options) {
    // Driver and priority list are printed with no space between: "overlay[]" is a driver and no
    // list, "[vfs]" a list and no driver.
    fmt::print("{} {} {}{} {}", options->RunRoot, options->GraphRoot, options->GraphDriverName,
               Plain(options->GraphDriverPriority), Plain(options->GraphDriverOptions));
  } else {
    fmt::print("{}", options.error());
  }
  // Tells two kinds of failure apart. The suffix appears when the base options fail too and
  // GetStore then refuses even a call that names its directories. A file that loads but lacks a
  // run root fails in DefaultStoreOptions alone, so "runroot must be set" stands without it.
  if (!BaseStoreOptions()) fmt::print("{}", GetStore({"/nowhere", "/nowhere"}) ? "" : ", also from GetStore");
  std::fflush(stdout);
});

// "@" stands for the scratch directory.
struct Case {
  const char* what;
  // Picks the user ID that the child is told, 0 or 1000; the isolation is the same for both.
  bool root;
  std::string system_file, own_file;  // without their first line, "[storage]"; empty: there is none
  std::vector<std::string> environment;
  // The outcome must match in full, the warning only in part. An empty warning means that the
  // child may write nothing to its error output.
  std::string outcome, warning;
};

const std::string kRoots = "runroot = '/r'\ngraphroot = '/g'\n";
const std::string kOverlay = kRoots + "driver = 'overlay'\n";
// The first comes from XDG_RUNTIME_DIR, which the test sets to "@/run", the second from HOME.
const std::string kOwnRoots = "@/run/vantor @/.local/share/vantor/storage ";

// In the second row size 1G comes from the generic options and 2G from the driver's own table;
// that table has no mask, so 700 appears in both halves. The row for the old name shows the order
// of work: the generic strings still carry overlay2, the driver's strings already overlay. In the
// row for a number out of range, 4294967296 is one more than 32 bits can hold.
const Case kCases[] = {
    {"no file", true, "", "", {}, "/run/vantor/storage /var/lib/vantor/storage [] []"},
    {"generic options reach the driver twice",
     true,
     kOverlay + "[storage.options]\nforce_mask = 0o700\nadditionalimagestores = ['/a']\nsize = '1G'\n"
                "[storage.options.overlay]\nsize = '2G'\n[storage.options.thinpool]",
     "",
     {},
     "/r /g overlay[] [overlay.imagestore=/a overlay.size=1G overlay.force_mask=700 overlay.size=2G "
     "overlay.force_mask=700]"},
    {"the old name",
     true,
     kRoots + "driver = 'overlay2'\noptions.mountopt = 'x'",
     "",
     {},
     "/r /g overlay[] [overlay2.mountopt=x overlay.mountopt=x]",
     "Switching default driver"},
    {"no driver",
     true,
     kRoots + "options.size = '1G'",
     "",
     {},
     "/r /g [] [.size=1G]",
     "picked automatically"},
    {"the environment wins",
     true,
     kOverlay + "options.size = '1G'",
     "",
     {"STORAGE_DRIVER=vfs", "STORAGE_OPTS=a,b"},
     "/r /g vfs[] [a b]"},
    {"empty options clear all",
     true,
     kOverlay + "options.size = '1G'",
     "",
     {"STORAGE_DRIVER=", "STORAGE_OPTS="},
     "/r /g overlay[] []"},
    {"files are not merged", true, "driver = 'vfs'\ngraphroot = '/g'", "", {}, "runroot must be set"},
    {"one directory for both",
     true,
     kOverlay + "imagestore = '/g'",
     "",
     {},
     "imagestore /g must either be not set or be a different than graphroot"},
    {"an unset variable is not the current directory",
     true,
     "driver = 'vfs'\nrunroot = '/r'\ngraphroot = '$NONE'",
     "",
     {},
     "graphroot must be set"},
    {"nor is it the run root of a named store",
     true,
     "driver = 'vfs'\nrunroot = '$NONE'\ngraphroot = '/g'",
     "",
     {"NAMED=@/named"},
     "/run/vantor/storage, then runroot must be set"},
    {"unknown keys",
     true,
     kOverlay + "foo = 1\noptions.vfs.bar = 2",
     "",
     {},
     "/r /g overlay[] []",
     R"([\"storage.foo\" \"storage.options.vfs.bar\"])"},
    {"a wrong type",
     true,
     "driver = 1",
     "",
     {},
     "storage.driver must be a string, also from GetStore",
     "Failed to read /etc/vantor/storage.conf"},
    {"out of range",
     false,
     "options.auto-userns-max-size = 4294967296",
     "",
     {},
     "storage.options.auto-userns-max-size must be an integer from 0 to 4294967295, also from GetStore",
     "Failed to read"},
    {"a named file must exist",
     true,
     kOverlay,
     "",
     {"VANTOR_STORAGE_CONF=/none"},
     "stat /none: no such file or directory, also from GetStore"},
    {"no file from the current directory",
     true,
     "",
     "",
     {"XDG_CONFIG_HOME="},
     "/run/vantor/storage /var/lib/vantor/storage [] []"},
    {"a named store gets the run root with its variables, and the default store gets them once",
     true,
     "",
     "driver = 'vfs'\nrunroot = '$HOME/link/$UID'\ngraphroot = '$DATA/g'",
     {"XDG_CONFIG_HOME=@/.config", "DATA=/$HOME", "NAMED=@/named"},
     "@/link/0, then @/used/0 /$HOME/g vfs[] []"},
    {"a named store leaves the default store where it was",
     true,
     kOverlay,
     "driver = 'vfs'\nrunroot = '$HOME/own'\ngraphroot = '/own'",
     {"XDG_CONFIG_HOME=@/.config", "NAMED=@/named"},
     "@/own, then /r /g overlay[] []"},

    {"a user inherits little",
     false,
     kOverlay + "[storage.options]\nsize = '1G'\nignore_chown_errors = 'true'",
     "",
     {"STORAGE_OPTS=a"},
     kOwnRoots + "overlay[] [a]"},
    {"but this",
     false,
     kOverlay + "[storage.options]\nsize = '1G'\nignore_chown_errors = 'true'",
     "",
     {},
     kOwnRoots + "overlay[] [overlay.ignore_chown_errors=true]"},
    {"the driver that was here before",
     false,
     "driver = 'zfs'\nrootless_storage_path = '${HOME}/link/$UID$NONE'",
     "",
     {},
     "@/run/vantor @/used/1000 aufs[] []"},
    {"overlay where it can work",
     false,
     "",
     "",
     {"XDG_DATA_HOME=/dev/shm"},
     "@/run/vantor /dev/shm/vantor/storage overlay[] []"},
    {"not on top of itself",
     false,
     "",
     "",
     {"XDG_DATA_HOME=/etc"},
     "@/run/vantor /etc/vantor/storage vfs[] []"},
    {"on an old kernel",
     false,
     "",
     "",
     {"OLD_KERNEL=1", "XDG_DATA_HOME=/dev/shm"},
     "@/run/vantor /dev/shm/vantor/storage vfs[] []"},
    {"with a mount program", false, "", "", {"OLD_KERNEL=1", "PATH=@/bin"}, kOwnRoots + "overlay[] []"},
    {"a list to choose from", false, "driver_priority = ['vfs']", "", {}, kOwnRoots + "[vfs] []"},
    {"a user's own file",
     false,
     kOverlay,
     "driver = 'vfs'\nrootless_storage_path = '$HOME/x'",
     {},
     "@/run/vantor @/x vfs[] []"},
    {"a broken one only warns", false, kOverlay, "driver = ", {}, kOwnRoots + "[] []", "Failed to reload"},
    {"unless a variable names it",
     false,
     kOverlay,
     "driver = true",
     {"XDG_CONFIG_HOME=@/.config"},
     "storage.driver must be a string, also from GetStore",
     "Failed to read"},
};

TEST(StoreConfig, UserFilesAndEnvironment) {
  ISOLATE(Isolation::kRoot);
  const Scratch scratch;
  // The options come back with links resolved, so the path that "@" replaces must be resolved too,
  // or it would not be found in the output.
  const std::string home = RealPath(scratch.Path()).value();
  // The layer over /etc holds a link to system.conf in the scratch directory, so a case can change
  // the administrator's file there; while system.conf is missing, the link leads nowhere and
  // counts as no file. The broken vantor/storage.conf is bait for a lookup relative to the working
  // directory. The aufs and vfs directories under used/1000 are traces of earlier drivers, and
  // tressfs is a mount program to be found through PATH.
  scratch.Run(
      "mkdir -p etc/vantor .config/vantor run vantor used/1000/{aufs,vfs}-images; ln -s used link;"
      "mkdir bin; ln -s /bin/true bin/tressfs;"
      "echo broken > vantor/storage.conf; ln -s $PWD/system.conf etc/vantor/storage.conf;"
      "mount -t overlay -o lowerdir=$PWD/etc:/etc overlay /etc; mount -t tmpfs tmpfs /run");
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.what);
    for (const auto& [name, text] :
         {std::pair("system.conf", c.system_file), {".config/vantor/storage.conf", c.own_file}}) {
      // Removed even when the case writes none, so that nothing is left from the case before.
      ASSERT_TRUE(RemoveAll(scratch.Path(name)));
      if (!text.empty()) scratch.Write(name, "[storage]\n" + text);
    }
    ProcessCommand command = reexec::Command({"test-store-options"});
    // This is where the broken file lies, for the case with an empty XDG_CONFIG_HOME.
    command.directory = home;
    command.environment = {"HOME=" + home, "XDG_RUNTIME_DIR=" + home + "/run",
                           c.root ? "_VANTOR_ROOTLESS_UID=0" : "_VANTOR_ROOTLESS_UID=1000"};
    for (const std::string& variable : c.environment)
      command.environment->push_back(ReplaceAll(variable, "@", home));
    const ProcessOutput output = RunProcess({}, command).value();
    // With "/tmp/x" as home, "/tmp/x/run/vantor" in the output becomes "@/run/vantor".
    EXPECT_EQ(ReplaceAll(output.out, home, "@"), c.outcome);
    EXPECT_TRUE(c.warning.empty() ? output.err.empty() : output.err.find(c.warning) != std::string::npos)
        << output.err;
  }
}

TEST(StoreConfig, OptionsOfEachDriver) {
  const Scratch scratch;
  const auto file = ReadTomlConfig(scratch.Write("storage.conf", R"(
      [storage.options]
      size = "1G"
      mountopt = "nodev"
      use_plyfs = "unused"
      pull_options = {enable_partial_images = "true"}
      overlay = {force_mask = "shared", inodes = "9", mount_program = "/p"}
      zfs = {fsname = "tank", mountopt = "ro"}
      btrfs = {min_space = "2G", size = "3G"}
      vfs = {ignore_chown_errors = "true"})"));
  ASSERT_TRUE(file);
  EXPECT_EQ(Plain(file->Storage.Options.PullOptions), "map[enable_partial_images:true]");
  // The strings follow the order in the code, not in the file. Overlay has no size of its own and
  // takes 1G, zfs keeps "ro" over the generic "nodev", and btrfs drops both sizes, even its own
  // 3G, because min_space is set. The generic use_plyfs shows up nowhere.
  const std::pair<const char*, const char*> cases[] = {
      {"overlay",
       "[overlay.mount_program=/p overlay.mountopt=nodev overlay.size=1G overlay.inodes=9 "
       "overlay.force_mask=shared]"},
      {"zfs", "[zfs.fsname=tank zfs.mountopt=ro zfs.size=1G]"},
      {"btrfs", "[btrfs.min_space=2G]"},
      {"aufs", "[aufs.mountopt=nodev]"},
      {"vfs", "[vfs.ignore_chown_errors=true]"},
      {"", "[]"}};
  for (const auto& [driver, options] : cases) {
    EXPECT_EQ(Plain(GetGraphDriverOptions(driver, file->Storage.Options)), options);
  }
}

}  // namespace
}  // namespace storage::config
