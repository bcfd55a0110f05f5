/*
 * Builds SIF files byte by byte and reads them through the transport, to check the finished image,
 * the error texts and cancellation. sifFile lays out header, table and contents, and squashfs
 * makes a real file system for the test that unpacks one. The fixture's directory for big files
 * has to be empty again after each test, so successful, failed and cancelled conversions are all
 * checked for leftovers. The tests run real helpers such as mksquashfs and fakeroot, which must be
 * installed.
 */
#include "image/sif/sif.h"

#include <gtest/gtest.h>
#include <sys/mount.h>

#include <cstring>
#include <filesystem>

#include "base/json.h"
#include "base/task.h"
#include "image/manifest/config.h"
#include "tests/support/images.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"
#include "tests/support/variable.h"

namespace sif {
namespace {

struct Object {
  int32_t type, partition_type;
  std::string content;
  int64_t size = -1;  // what the descriptor says, when it lies
};

template <class T>
void put(std::string& bytes, size_t offset, T value) {
  std::memcpy(bytes.data() + offset, &value, sizeof value);
}

// A SIF file, with its tables where the program that makes them puts them.
std::string sifFile(const std::vector<Object>& objects, int64_t count = -1) {
  // The default 48 descriptors end at 4096 + 48 * 585 = 32176, inside the 32768 bytes that are
  // filled with zeros first.
  constexpr size_t kTable = 4096, kDescriptor = 585;
  std::string file(32768, '\0');
  // The 32 bytes are 10 of magic, 3 of version, 3 of architecture from offset 45, and 16 of
  // identifier from offset 48. The literal is split because "\0" directly followed by "01" would
  // be read as one octal escape.
  std::memcpy(file.data() + 32,
              "SIF_MAGIC\0"
              "01\0"
              "02\0"
              "\x12\x34\x56\x78\x9a\xbc\xde\xf0\x12\x34\x56\x78\x9a\xbc\xde\xf0",
              32);
  put<int64_t>(file, 64 + 8, 1700000000);
  // Usually more slots than objects: the rest stay zero, which marks them as unused, and the
  // reader has to skip them.
  put<int64_t>(file, 64 + 3 * 8, count < 0 ? 48 : count);
  put<int64_t>(file, 64 + 4 * 8, kTable);
  for (size_t i = 0; i < objects.size(); ++i) {
    const size_t at = kTable + i * kDescriptor;
    put<int32_t>(file, at, objects[i].type);
    put<char>(file, at + 4, 1);
    // The content is appended further down, so the present length of the file is where it will
    // start.
    put<int64_t>(file, at + 17, static_cast<int64_t>(file.size()));
    put<int64_t>(file, at + 25,
                 objects[i].size < 0 ? static_cast<int64_t>(objects[i].content.size()) : objects[i].size);
    put<int32_t>(file, at + 205, objects[i].partition_type);
    file += objects[i].content;
  }
  return file;
}

class SifTest : public testing::Test {
 protected:
  SifTest() {
    // A directory whose name would end the script's command and begin another one.
    sys_.BigFilesTemporaryDir = temporary_.Path("a;touch canary;' b");
    std::filesystem::create_directory(sys_.BigFilesTemporaryDir);
  }
  void TearDown() override {
    // Checked before unmounting, so that a mounted file system is the one examined. Without a
    // mount the unmounting fails, which does not matter.
    EXPECT_TRUE(std::filesystem::is_empty(sys_.BigFilesTemporaryDir));
    (void)umount(sys_.BigFilesTemporaryDir.c_str());
  }

  std::string squashfs() const {
    Scratch root;
    Scratch().Run("cd " + root.Path() + "; mkdir etc; echo hello > etc/motd; cd ..; mksquashfs " +
                  root.Path() + " " + temporary_.Path("squashfs") +
                  " -all-root -noappend -quiet -no-progress > /dev/null");
    return ReadFile(temporary_.Path("squashfs"), 1 << 30).value();
  }

  Scratch temporary_;
  SystemContext sys_;
};

TEST_F(SifTest, BecomesAnImage) {
  // Comments and blank lines vanish from the environment but stay in the run script, "%post" ends
  // a section without starting a wanted one, and indentation is trimmed.
  const std::string definition =
      "Bootstrap: x\r\n%environment\n  export A=1\n\n# no\n%post\n  ignored\n%runscript\n# kept\n\nexec sh";
  // The second partition has another partition type: a search by object type alone would find two
  // and fail.
  const std::string path = temporary_.Write(
      "image.sif", sifFile({{0x4001, 0, definition}, {0x4004, 2, squashfs()}, {0x4004, 3, "x"}}));
  const auto image = image_testing::Read(**NewReference(path), sys_);
  ASSERT_TRUE(image) << image.error().Message();
  const auto config = json::Decode<manifest::ImageConfig>(image->blobs[1].second);
  EXPECT_EQ(config->Architecture, "amd64");
  EXPECT_EQ(config->Config.Cmd, std::vector<std::string>{"/gandro/runscript"});
  EXPECT_EQ(config->Created->Unix(), 1700000000);
  EXPECT_EQ(config->History[0].Comment, "imported from SIF, uuid: 12345678-9abc-def0-1234-56789abcdef0");
  const std::string layer = temporary_.Write("layer", image->blobs[0].second);
  EXPECT_EQ(Scratch().Run("tar -xOf " + layer + " ./etc/motd ./gandro/runscript"),
            "hello\n#!/bin/bash\nexport A=1\n# kept\n\nexec sh\n");
  // Counts the entries whose owner is not 0/0. When there are none, grep prints 0 but exits with a
  // failure, hence the "|| true".
  EXPECT_EQ(Scratch().Run("tar --numeric-owner -tvf " + layer + " | grep -vc ' 0/0 ' || true"), "0\n");

  // Hardened hosts let nothing be executed there. Only root can have it so; TearDown ends it.
  (void)mount("none", sys_.BigFilesTemporaryDir.c_str(), "tmpfs", MS_NOEXEC, nullptr);
  const auto hardened = image_testing::Read(**NewReference(path), sys_);
  EXPECT_TRUE(hardened) << MessageOf(hardened);
}

TEST_F(SifTest, RefusesBrokenFiles) {
  const Object root{0x4004, 2, "not squashfs"};
  // The huge count would overflow if multiplied by 585, and the huge size if added to its offset,
  // so both must be refused without that arithmetic. The 70000 characters exceed the limit of
  // 65536 for one line.
  const struct {
    std::string content, want;
  } cases[] = {
      {"short", "loading SIF file: reading the header: unexpected end of data"},
      {std::string(40000, 'x'), "loading SIF file: not a SIF file"},
      {sifFile({}, INT64_MAX / 585 + 2), "loading SIF file: invalid table of descriptors"},
      {sifFile({{0x4004, 2, "x", INT64_MAX}}), "loading SIF file: invalid data object"},
      {sifFile({}),
       "converting rootfs from SquashFS to Tarball: looking up rootfs from SIF file: object not found"},
      {sifFile({root, root}),
       "converting rootfs from SquashFS to Tarball: looking up rootfs from SIF file: multiple objects found"},
      {sifFile({root}),
       "converting rootfs from SquashFS to Tarball: converting image: exit status 1, output: "},
      {sifFile({{0x4001, 0, std::string(70000, 'x')}, root}),
       "converting rootfs from SquashFS to Tarball: reading lines from SIF definition file object: "},
  };
  for (const auto& c : cases) {
    const auto source = (*NewReference(temporary_.Write("image.sif", c.content)))->NewImageSource({}, sys_);
    ASSERT_FALSE(source);
    // Only the beginning is compared, because what follows can hold numbers or the output of the
    // helpers.
    EXPECT_TRUE(source.error().Message().starts_with(c.want)) << source.error().Message();
  }
}

// Whoever gives up waits for nobody: the helpers end, also those that fakeroot started.
TEST_F(SifTest, CancelledConversion) {
  // Opening a fifo waits for the other side, so the read below returns only once the false
  // unsquashfs has started. Its "exec" keeps the process number that it has just written.
  const std::string pid = temporary_.Path("pid");
  Scratch().Run("mkdir " + temporary_.Path() + "/bin; mkfifo " + pid);
  Scratch().Run("chmod 755 " +
                temporary_.Write("bin/unsquashfs", "#!/bin/sh\necho $$ > " + pid + "\nexec sleep 1000\n"));
  const ScopedVariable path = FirstInPath(temporary_.Path("bin"));
  const auto reference = NewReference(temporary_.Write("image.sif", sifFile({{0x4004, 2, "x"}})));
  Cancelable context;
  // Runs beside the test, which meanwhile has to read the fifo and cancel; the helper would
  // otherwise sleep for 1000 seconds.
  Task conversion([&]() -> Status {
    TRY((*reference)->NewImageSource(context.Get(), sys_));
    return {};
  });
  const pid_t helper = std::stoi(ReadFile(pid, 1 << 30).value());  // when it runs
  context.Cancel();
  EXPECT_TRUE(conversion.Join().error().Is(ErrCanceled));
  // It is not our child: a moment may pass until it has died, and any time until somebody reaps it.
  const auto runs = [helper] {
    // A missing entry means that the process is gone, and state Z that it is dead but not reaped;
    // both count as ended.
    const auto state = ReadFile(fmt::format("/proc/{}/stat", helper), 4096);
    return state && state->find(") Z ") == std::string::npos;
  };
  const Context patience = Context().WithTimeout(std::chrono::seconds(30));
  while (runs() && patience.Sleep(std::chrono::milliseconds(5))) continue;
  EXPECT_FALSE(runs());
}

}  // namespace
}  // namespace sif
