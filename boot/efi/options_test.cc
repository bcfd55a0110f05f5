// What a boot loader gives an EFI application: load options, and with them the command line and the RAM disk.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "boot/efi/efi.h"
#include "boot/tests/simulated/firmware.h"
#include "boot/tests/simulated/machine.h"

namespace boot {
namespace {

using testing::HasSubstr;

// Also the key under which RamDisk() expects the loaded RAM disk among the configuration tables.
constexpr efi_guid kInitrdMedia{0x5568e427, 0x68fc, 0x4f3d, {0xac, 0x74, 0xca, 0x55, 0x52, 0x31, 0xcc, 0x68}};
constexpr efi_guid kLoadFile2{0x4006c0c1, 0xfcb3, 0x403e, {0x99, 0x6d, 0x4a, 0x6c, 0x87, 0x24, 0xe0, 0x6d}};
constexpr efi_guid kFromText{0x05c99a21, 0xc70f, 0x4ad2, {0x8a, 0x5f, 0x35, 0xdf, 0x33, 0x43, 0xf5, 0x1e}};
constexpr efi_guid kFileSystem{0x964e5b22, 0x6459, 0x11d2, {0x8e, 0x39, 0x00, 0xa0, 0xc9, 0x69, 0x72, 0x3b}};

struct FileObject {
  // Must stay first: the object's address serves as the protocol pointer, and the callbacks
  // receive it back as a FileObject.
  uint64_t slots[12] = {};
  std::string content;
  size_t position = 0;
};

// A loaded image on a volume with files, a boot loader that may offer a RAM disk, and a TPM.
struct LoadedImage : testing::Test {
  // NativeAddress takes no object, so the callbacks need this pointer to reach the fixture.
  static LoadedImage* current;
  Machine machine;
  Firmware firmware;

  // Laid out as the loaded image protocol in 64-bit slots: 3 is the device handle, 6 the size of
  // the options and 7 their address.
  uint64_t image_slots[10] = {};
  std::string options;  // UTF-16
  uint64_t file_system[2] = {};
  FileObject volume;
  std::map<std::u16string, std::string> files;
  std::vector<std::unique_ptr<FileObject>> opened;
  int closed = 0;
  uint64_t longest_read = 0;
  std::map<std::string, uint64_t> false_sizes;  // what is reported for the file with this content
  efi_status read_status = EFI_SUCCESS;
  bool reads_nothing = false;

  uint64_t loader[1] = {};
  std::string offered;  // by the boot loader
  // A negative value makes the second size larger than the one first reported.
  int lost = 0;         // bytes at its end that are gone once its size has been asked
  // The first answer is for the size query, where a buffer that is too small is the proper reply;
  // the second is for the transfer.
  efi_status first_answer = EFI_BUFFER_TOO_SMALL, second_answer = EFI_SUCCESS;

  uint64_t tpm[4] = {};
  std::vector<std::string> events;  // measured data | event record
  efi_status tpm_status = EFI_SUCCESS;

  // The volume is published here, but the loader and the TPM only get their functions. A test that
  // wants them publishes them itself, so by default neither can be found.
  LoadedImage() {
    current = this;
    Options(u"");
    file_system[1] = NativeAddress<&LoadedImage::OpenVolume>();
    SetFunctions(&volume);
    image_slots[3] = firmware.Publish(kFileSystem, file_system);
    loader[0] = NativeAddress<&LoadedImage::LoadFile>();
    tpm[2] = NativeAddress<&LoadedImage::HashLogExtend>();
    tpm[3] = NativeAddress<&LoadedImage::MapPcr>();
  }
  // The options and the console level are globals that would carry over into the next test.
  ~LoadedImage() {
    opt_nokaslr = opt_noinitrd = opt_no5lvl = opt_nochunk = opt_nosoftreserve = opt_disable_bus_master =
        false;
    stub_console_level = 7;
  }
  uint64_t Image() { return reinterpret_cast<uint64_t>(image_slots); }

  // Slot 7 points into the member string, which must therefore not change until the next call. Raw
  // bytes also allow odd sizes.
  void RawOptions(const std::string& bytes) {
    options = bytes;
    image_slots[6] = options.size();
    image_slots[7] = reinterpret_cast<uint64_t>(options.data());
  }
  // No zero unit is added, so the code under test has to stop at the given size.
  void Options(const std::u16string& text) {
    RawOptions({reinterpret_cast<const char*>(text.data()), text.size() * 2});
  }
  std::string CommandLine() {
    int length = 0;
    char* text = efi_build_cmdline(Image(), &length);
    if (!text) return "none";
    const std::string result = text;
    // The reported length counts the final zero.
    EXPECT_EQ(size_t(length), result.size() + 1);
    fw::free_pool(text);
    return result;
  }
  // The RAM disk, or the status as "error N".
  std::string RamDisk(uint64_t image, uint64_t soft_limit = 0) {
    linux_efi_initrd* initrd = nullptr;
    const efi_status status = efi_fetch_initrd(image, soft_limit, ~uint64_t{0}, &initrd);
    // Drops the high bit that marks a UEFI error: 0x800000000000000e becomes "error 14".
    if (status) return "error " + std::to_string(status & 0xff);
    if (!initrd) return "none";
    EXPECT_EQ(firmware.Table(kInitrdMedia), initrd);
    // The content is copied before its pages are freed. Pages, table entry and pool memory are
    // then released, so that a test can call this repeatedly.
    const std::string content(reinterpret_cast<char*>(initrd->base), initrd->size);
    efi_free_pages(initrd->size, initrd->base);
    fw::install_configuration_table(kInitrdMedia, nullptr);
    fw::free_pool(initrd);
    return content;
  }

  // ---- Functions that the firmware offers -------------------------------------------------------

  static void SetFunctions(FileObject* file) {
    // The slot numbers follow the UEFI file protocol, whose slot 0 is the revision.
    file->slots[1] = NativeAddress<&LoadedImage::Open>();
    file->slots[2] = NativeAddress<&LoadedImage::Close>();
    file->slots[4] = NativeAddress<&LoadedImage::Read>();
    file->slots[8] = NativeAddress<&LoadedImage::GetInfo>();
  }
  uint64_t OpenVolume(uint64_t, FileObject** root) {
    *root = &volume;
    return EFI_SUCCESS;
  }
  uint64_t Open(FileObject* directory, FileObject** file, const char16* name, uint64_t mode, uint64_t) {
    EXPECT_TRUE(directory == &volume && mode == 1);
    const auto found = files.find(name);
    if (found == files.end()) return EFI_NOT_FOUND;
    // Each opening gets an object of its own and so starts at position 0. Objects stay in the list
    // after Close, which lets tests compare openings with closings.
    opened.push_back(std::make_unique<FileObject>());
    SetFunctions(opened.back().get());
    opened.back()->content = found->second;
    *file = opened.back().get();
    return EFI_SUCCESS;
  }
  uint64_t Close(FileObject*) {
    ++closed;
    return EFI_SUCCESS;
  }
  uint64_t Read(FileObject* file, uint64_t* size, char* buffer) {
    // Recorded before the failure check, so refused reads count as well.
    longest_read = std::max(longest_read, *size);
    if (read_status) return read_status;
    *size = reads_nothing ? 0 : file->content.copy(buffer, *size, file->position);
    file->position += *size;
    return EFI_SUCCESS;
  }
  uint64_t GetInfo(FileObject* file, uint64_t, uint64_t* size, uint64_t* info) {
    // 0x250 is 592: 80 bytes of fixed file information and room for a name of 256 UTF-16 units.
    // Slot 1 of the result is the file size.
    EXPECT_EQ(*size, 0x250u);
    info[1] = false_sizes.contains(file->content) ? false_sizes[file->content] : file->content.size();
    return EFI_SUCCESS;
  }
  uint64_t LoadFile(uint64_t, const char* path, uint64_t policy, uint64_t* size, char* buffer) {
    EXPECT_TRUE(!policy && !strcmp(path, "rest"));
    // A null buffer asks for the size alone, and nothing is lost yet in that answer.
    const bool asked = !buffer;
    *size = offered.size() - (asked ? 0 : lost);
    if (buffer) offered.copy(buffer, *size);
    return asked ? first_answer : second_answer;
  }
  uint64_t HashLogExtend(uint64_t, uint64_t flags, const char* data, uint64_t size, const char* event) {
    EXPECT_EQ(flags, 0u);
    // An event record starts with its own total size, which tells how many bytes to keep.
    uint32_t event_size;
    memcpy(&event_size, event, 4);
    events.push_back(std::string(data, size) + "|" + std::string(event, event_size));
    return tpm_status;
  }
  uint64_t MapPcr(uint64_t, uint64_t pcr, uint32_t* index) {
    *index = pcr + 100;
    return EFI_SUCCESS;
  }
};
LoadedImage* LoadedImage::current;

// ---- Command line -------------------------------------------------------------------------------

std::u16string Repeat(const std::u16string& text, int count) {
  std::u16string all;
  while (count--) all += text;
  return all;
}

TEST_F(LoadedImage, CommandLineIsUtf8) {
  // Text ends at a zero or a line break. A high surrogate at the very end vanishes, while lone
  // halves elsewhere become U+FFFD. 2047 bytes fit; 2048 without a blank leave nothing. "a b"
  // followed by 2045 letters is cut at its blank, and in the row after it the blank inside the
  // quotes does not count, so the cut falls before the quote.
  const struct {
    std::u16string options;
    std::string line;
  } cases[] = {
      {u"", ""},
      {std::u16string(u"quiet\0x", 7), "quiet"},
      {u"a\nb", "a"},
      {u"n=é€\U0001F600", "n=é€\U0001F600"},
      {std::u16string{'a', 0xd83d}, "a"},
      {std::u16string{'a', 0xd83d, 'b', 0xde00}, "a\uFFFDb\uFFFD"},
      {Repeat(u"x", 2047), std::string(2047, 'x')},
      {Repeat(u"x", 2048), ""},
      {u"a b" + Repeat(u"x", 2045), "a"},
      {u"a \"b " + Repeat(u"x", 2045), "a"},
      {u"a " + Repeat(u"€", 682), "a"},  // the limit falls into a character
  };
  for (const auto& c : cases) {
    Options(c.options);
    EXPECT_EQ(CommandLine(), c.line);
  }
  EXPECT_THAT(firmware.console, HasSubstr("ERROR: Command line is too long: truncated to 1 bytes\n"));
  firmware.failures = {{"AllocatePool", EFI_OUT_OF_RESOURCES}};
  EXPECT_EQ(CommandLine(), "none");
}

// A firmware's record of a boot entry: attributes, length of the device path, description, path, options.
std::string Descriptor(uint32_t attributes, int length_error, const std::string& path_end,
                       const std::u16string& rest) {
  // The literal is split because "\x00abcd" would read the letters as further hex digits of the
  // escape. The explicit 8 keeps the zero byte, and equals the length stored in the node.
  std::string paths = std::string(
                          "\x04\x01\x08\x00"
                          "abcd",
                          8) +
                      path_end;
  // A nonzero length_error makes the header disagree with the real length of the paths.
  const uint16_t length = paths.size() + length_error;
  // Six units, so the zero that ends the description is included and fills the 12 bytes copied
  // below.
  const std::u16string name(u"Linux\0", 6);
  return std::string(reinterpret_cast<char*>(&attributes), 4) +
         std::string(reinterpret_cast<const char*>(&length), 2) +
         std::string(reinterpret_cast<const char*>(name.data()), 12) + paths +
         std::string(reinterpret_cast<const char*>(rest.data()), rest.size() * 2);
}

TEST_F(LoadedImage, BootEntryInPlaceOfOptionsIsSeenThrough) {
  const std::string end("\x7f\xff\x04\x00", 4), other_end("\xff\xff\x04\x00", 4),
      no_end("\x7f\x01\x04\x00", 4);
  // 3 has a bit outside the known attributes. After no_end the walk continues into "quiet", where
  // 'u' reads as a length of 117 with 10 bytes left. The last two rows run out of bytes, one
  // inside the final node and one inside the six-byte header.
  const struct {
    std::string options;
    bool recognised;
  } cases[] = {
      {Descriptor(1, 0, end, u"quiet"), true},        {Descriptor(0x1f09, 0, other_end, u"quiet"), true},
      {Descriptor(3, 0, end, u"quiet"), false},       {Descriptor(1, 1, end, u"quiet"), false},
      {Descriptor(1, 0, no_end, u"quiet"), false},    {Descriptor(1, 0, end.substr(0, 3), u""), false},
      {std::string("\x01\x00\x00\x00\x00", 5), false}};
  for (const auto& c : cases) {
    RawOptions(c.options);
    const void* options = this->options.data();
    uint32_t size = this->options.size();
    efi_fix_load_options(&options, &size);
    // Ten bytes are the five units of "quiet"; whatever is not recognised must keep its size.
    EXPECT_EQ(size, c.recognised ? 10 : c.options.size());
    if (c.recognised) {
      EXPECT_EQ(memcmp(options, u"quiet", 10), 0);
    }
  }
  // Nothing follows the paths, so the options become null with size 0, which must still give an
  // empty line.
  RawOptions(Descriptor(1, 0, end, u""));
  EXPECT_EQ(CommandLine(), "");
}

TEST_F(LoadedImage, OptionsOfTheStubItself) {
  // One digit for each option in the order of the list, then the console level.
  const auto state = [] {
    std::string text;
    for (bool option :
         {opt_nokaslr, opt_noinitrd, opt_no5lvl, opt_nochunk, opt_nosoftreserve, opt_disable_bus_master})
      text += option ? '1' : '0';
    return text + " " + std::to_string(stub_console_level);
  };
  // "nokaslrx" is not nokaslr, and efi without a value does nothing. The second efi= clears
  // nochunk but leaves the level at 10. The "no_" word wins although it comes first, and "--" ends
  // the reading unless it has a value.
  const struct {
    const char *line, *state;
  } cases[] = {
      {nullptr, "000000 7"},
      {"root=/dev/sda nokaslrx efi", "000000 7"},
      {"nokaslr noinitrd no5lvl quiet", "111000 4"},
      {"efi=nochunk,debug", "000100 10"},
      {"efi=nochunk,debug efi=nosoftreserve", "000010 10"},
      {"efi=disable_early_pci_dma", "000001 7"},
      {"efi=no_disable_early_pci_dma,disable_early_pci_dma", "000000 7"},
      {"a -- nokaslr", "000000 7"},
      {"--=x nokaslr", "100000 7"},
  };
  // The reset is needed between rows because most options are only ever switched on by reading.
  for (const auto& c : cases) {
    opt_nokaslr = opt_noinitrd = opt_no5lvl = opt_nochunk = opt_nosoftreserve = opt_disable_bus_master =
        false;
    stub_console_level = 7;
    EXPECT_EQ(efi_read_options(c.line), EFI_SUCCESS);
    EXPECT_EQ(state(), c.state) << c.line;
  }
}

// ---- RAM disk -----------------------------------------------------------------------------------

TEST_F(LoadedImage, RamDiskFromTheBootLoader) {
  offered = "from the loader";
  firmware.FindPath(kLoadFile2, firmware.Publish(kLoadFile2, loader), "rest");
  // No such file exists, so success shows that the boot loader's offer comes before the command
  // line.
  Options(u"initrd=file");
  EXPECT_EQ(RamDisk(Image()), "from the loader");
  EXPECT_EQ(firmware.TakeConsole(), "EFI stub: Loaded initrd from LINUX_EFI_INITRD_MEDIA_GUID device path\n");
  // An image of 0 is enough here, since the loader is found without looking at the image.
  EXPECT_EQ(RamDisk(0), "from the loader");
  firmware.TakeConsole();

  // A size query that succeeds without a buffer makes no sense and becomes a load error.
  first_answer = EFI_SUCCESS;
  EXPECT_EQ(RamDisk(Image()), "error 1");
  EXPECT_EQ(firmware.TakeConsole(), "EFI stub: ERROR: Failed to load initrd: 0x8000000000000001\n");
  first_answer = EFI_BUFFER_TOO_SMALL;
  // A failed transfer is also reported as 1, the load error, and not as its own status of 7.
  second_answer = EFI_DEVICE_ERROR;
  EXPECT_EQ(RamDisk(Image()), "error 1");
  second_answer = EFI_SUCCESS;
  // The transfer now claims 16 bytes where 15 were announced, more than was asked for, and is
  // refused.
  lost = -1;
  EXPECT_EQ(RamDisk(Image()), "error 1");
  // A shorter transfer is accepted with its new size: 15 - 7 leaves the 8 characters of "from
  // the".
  lost = 7;
  EXPECT_EQ(RamDisk(Image()), "from the");
  firmware.failures = {{"InstallConfigurationTable", EFI_OUT_OF_RESOURCES}};
  EXPECT_EQ(RamDisk(Image()), "error 9");
  opt_noinitrd = true;
  EXPECT_EQ(RamDisk(Image()), "none");
}

TEST_F(LoadedImage, RamDiskFromFiles) {
  // Larger than 1 MiB, so that reading takes several chunks.
  const std::string large(3'000'000, 'x');
  files = {{u"a\\b", "one"}, {u"c", "two"}, {u"large", large}, {u"empty", ""}};
  // Leading separators are dropped and slashes become backslashes, so "//c" names c. Files are
  // joined in order with nothing between them. "initrd=" is also found inside "xinitrd=". Empty
  // names and empty files add up to no RAM disk at all.
  const struct {
    std::u16string options;
    std::string content;
  } cases[] = {
      {u"quiet", "none"},
      {u"initrd=", "none"},
      {std::u16string(u"initrd=\0", 8), "none"},
      {u"initrd=empty", "none"},
      {u"x initrd=\\a\\b quiet initrd=//c\n", "onetwo"},
      {u"initrd=c initrd=large xinitrd=a/b", "two" + large + "one"},
      {u"initrd=c initrd=missing", "error 14"},
  };
  for (const auto& c : cases) {
    Options(c.options);
    opened.clear();
    closed = 0;
    // A plain comparison keeps three million characters out of a failure message.
    EXPECT_TRUE(RamDisk(Image()) == c.content) << testing::PrintToString(c.options);
    // Each named file closes its volume and, once opened, itself, which makes two per file. With
    // the missing one, c is closed once and the volume twice.
    EXPECT_EQ(size_t(closed), opened.size() + (c.content == "error 14" ? 2 : opened.size()));
  }
  EXPECT_THAT(firmware.console, HasSubstr("ERROR: Failed to open file: missing\n"));
  // The largest single read is 1 MiB, one chunk. With nochunk the whole file is requested at once,
  // which raises this maximum.
  EXPECT_EQ(longest_read, 1u << 20);
  opt_nochunk = true;
  Options(u"initrd=large");
  EXPECT_EQ(RamDisk(Image()).size(), large.size());
  EXPECT_EQ(longest_read, large.size());
  EXPECT_EQ(RamDisk(0), "none");  // a handover: nobody says where files are
}

TEST_F(LoadedImage, LimitsAreTriedInOrder) {
  files = {{u"c", "two"}};
  Options(u"initrd=c");
  EXPECT_EQ(RamDisk(Image(), 0x7fffffff), "two");
  EXPECT_EQ(firmware.limits, std::vector<uint64_t>{0x7fffffff});
  firmware.allocations_left = 0;  // the first attempt fails
  linux_efi_initrd initrd{};
  // 14 is the length of the prefix in bytes: seven UTF-16 units without the zero.
  EXPECT_EQ(efi_load_cmdline_files(Image(), u"initrd=", 14, 0x7fffffff, ~0ull, &initrd.base, &initrd.size),
            EFI_SUCCESS);
  // The list keeps growing: the first entry is from the call above, then come the soft limit that
  // failed and the hard limit that worked.
  EXPECT_EQ(firmware.limits, (std::vector<uint64_t>{0x7fffffff, 0x7fffffff, ~0ull}));
  efi_free_pages(initrd.size, initrd.base);
}

// What a damaged or hostile file system can claim.
TEST_F(LoadedImage, ImpossibleFilesAreRefused) {
  files = {{u"c", std::string(5000, 'c')}, {u"d", "x"}};
  Options(u"initrd=c initrd=d");
  // Added to 5000, the first three sizes wrap around, to 4999, 904 and 0. The last gives 2^64 -
  // 3001, which fits but overflows once it is rounded up to whole pages. Each would end in a
  // buffer far too small for what the file claims.
  for (uint64_t size : {~0ull, ~0ull - 4095, ~0ull - 4999, ~0ull - 8000}) {
    false_sizes["x"] = size;  // added to the 5000 bytes that are there
    EXPECT_EQ(RamDisk(Image()), "error 9");
    EXPECT_THAT(firmware.TakeConsole(), HasSubstr("ERROR: Failed to allocate memory for files\n"));
  }
  false_sizes.clear();
  // A read that succeeds with no bytes before the end of the file must fail, as repeating it would
  // make no progress.
  reads_nothing = true;
  EXPECT_EQ(RamDisk(Image()), "error 1");
  reads_nothing = false;
  // Here the status of the read itself comes through, as 7.
  read_status = EFI_DEVICE_ERROR;
  EXPECT_EQ(RamDisk(Image()), "error 7");
  EXPECT_THAT(firmware.console, HasSubstr("ERROR: Failed to read file\n"));
}

// ---- Measurements -------------------------------------------------------------------------------

TEST_F(LoadedImage, MeasuredIntoPcr9) {
  // Builds the expected record without padding: 18 bytes up to the event type, 8 for the id and
  // the text size, then the text with its zero. That gives 26 + size. The 14 is the length of the
  // inner header: 4 + 2 + 4 + 4.
  const auto record = [](uint32_t pcr, uint32_t id, const std::string& text) {
    const uint32_t size = text.size() + 1;
    std::string bytes;
    const auto add = [&](auto value) { bytes.append(reinterpret_cast<char*>(&value), sizeof(value)); };
    add(uint32_t(26 + size));
    add(uint32_t{14});
    add(uint16_t{1});
    add(pcr);
    add(uint32_t{6});
    add(id);
    add(size);
    return bytes + text + std::string(1, '\0');
  };
  // Without a measurement protocol the call reports EFI_UNSUPPORTED but prints nothing.
  EXPECT_EQ(efi_measure_event(0, 0, kMeasureInitrd), EFI_UNSUPPORTED);
  EXPECT_EQ(firmware.console, "");
  const uint64_t handle = firmware.Publish(kCcMeasurement, tpm);
  const char data[] = "data";
  const auto address = reinterpret_cast<uint64_t>(data);
  EXPECT_EQ(efi_measure_event(address, 4, kMeasureInitrd), EFI_SUCCESS);
  EXPECT_EQ(events.back(), "data|" + record(109, 0x8f3b22ec, "Linux initrd"));
  // With both protocols present TCG2 is used: the next record has PCR 9 itself and not the mapped
  // 109.
  firmware.Publish(kTcg2, tpm, handle);
  Options(u"x");
  CommandLine();
  // The measured data is the raw UTF-16 option, 'x' and a zero byte, so the string needs its
  // explicit length of 3.
  EXPECT_EQ(events.back(), std::string("x\0|", 3) + record(9, 0x8f3b22ed, "LOADED_IMAGE::LoadOptions"));
  tpm_status = EFI_DEVICE_ERROR;
  EXPECT_EQ(efi_measure_event(address, 4, kMeasureInitrd), EFI_DEVICE_ERROR);
  EXPECT_EQ(firmware.console, "EFI stub: WARNING: Failed to measure data for event 0: 0x8000000000000007\n");
}

// ---- Files named by a whole device path ---------------------------------------------------------

struct DevicePath : LoadedImage {
  // Hides the pointer of the base, which its own callbacks still use; both are set for one object.
  static DevicePath* current;
  uint64_t converter[2] = {0, NativeAddress<&DevicePath::Convert>()};
  // Has the layout of a device path node, with the name right after the four header bytes. The
  // length of 10 covers that header and the units '/', 'c' and zero.
  struct {
    uint8_t type, subtype;
    uint16_t length;
    char16 name[300];
  } node = {4, 4, 4 + 2 * 3, u"/c"};

  DevicePath() { current = this; }
  // The returned text is just a marker; which volume and remaining node it leads to is decided by
  // FindPath.
  uint64_t Convert(const char16*) { return reinterpret_cast<uint64_t>("a path"); }
};
DevicePath* DevicePath::current;

TEST_F(DevicePath, NamesVolumeAndFile) {
  files = {{u"\\c", "two"}, {u"HD(1)c", "by name"}};
  Options(u"initrd=HD(1)/c");
  firmware.Publish(kFromText, converter);
  firmware.FindPath(kFileSystem, image_slots[3], &node);
  // The content of "\c" shows that the name came from the node, with its slash converted, and not
  // from the text in the options.
  EXPECT_EQ(RamDisk(Image()), "two");
  node.type = 3;
  EXPECT_EQ(RamDisk(Image()), "error 1");
  EXPECT_THAT(firmware.TakeConsole(), HasSubstr("WARNING: Unexpected device path node type: (3, 4)\n"));
  node.type = 4;
  // 600 bytes are the 300 units of the array, filled below with no zero among them, so copying the
  // name has to stop at a bound of its own.
  node.length = 4 + 600;  // longer than any name can be, and without an end
  std::fill(std::begin(node.name), std::end(node.name), u'n');
  EXPECT_EQ(RamDisk(Image()), "error 14");
  EXPECT_THAT(firmware.console, HasSubstr("Failed to open file: nnn"));
}

}  // namespace
}  // namespace boot
