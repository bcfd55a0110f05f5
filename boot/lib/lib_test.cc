#include "boot/lib/lib.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "boot/tests/simulated/machine.h"

namespace boot {
namespace {

// A machine with a UART that records what is set and sent, and a command line at a low address, where loaders
// put it.
struct Console : ::testing::Test {
  Machine machine;
  boot_params params{};
  std::string sent;
  std::map<uint16_t, std::pair<uint32_t, uint8_t>> uart;  // base port: divisor, line control
  uint8_t crt_index = 0;
  std::map<uint8_t, uint8_t> crt;

  Console() {
    active_boot_params = &params;
    install_direct_port_access();
    serial_base_port = screen_lines = screen_cols = 0;
    machine.in = [this](uint16_t port) -> uint8_t {
      auto& [divisor, control] = uart[port & ~7];
      switch (port & 7) {
        case 0:
          return divisor;
        case 1:
          return divisor >> 8;
        case 3:
          return control;
        case 5:
          return 0x60;
        default:
          return 0;
      }
    };
    machine.out = [this](uint32_t value, uint16_t port, int) {
      if (port == 0x3d4) crt_index = value;
      if (port == 0x3d5) crt[crt_index] = value;
      if (port >> 4 == 0x3d) return;
      auto& [divisor, control] = uart[port & ~7];
      const bool latch = control & 0x80;
      if ((port & 7) == 0 && latch) divisor = (divisor & 0xff00) | value;
      if ((port & 7) == 0 && !latch) sent += char(value);
      if ((port & 7) == 1 && latch) divisor = (divisor & 0xff) | value << 8;
      if ((port & 7) == 3) control = value;
    };
  }
  ~Console() { serial_base_port = screen_lines = screen_cols = 0; }

  void command_line(const std::string& text) {
    memcpy(&machine.low[0x20000], text.c_str(), text.size() + 1);
    params.hdr.cmd_line_ptr = 0x20000;
  }
};

TEST_F(Console, SerialPortFromTheCommandLine) {
  const struct {
    const char* text;
    uint32_t port, divisor;
  } cases[] = {
      {"quiet", 0, 0},
      {"earlyprintk=serial", 0x3f8, 12},
      {"earlyprintk=serial,0x2f8,115200", 0x2f8, 1},
      {"earlyprintk=serial,ttyS1,115200", 0x2f8, 1},
      {"earlyprintk=serial,ttyS0,57600,keep", 0x3f8, 2},
      {"earlyprintk=ttyS0,57600", 0x3f8, 2},
      {"earlyprintk=ttyS2", 0x3f8, 12},
      {"earlyprintk=ttyS", 0x3f8, 12},
      {"earlyprintk=serial,0x0", 0x3f8, 12},
      {"earlyprintk=serial,0x3e8,0", 0x3e8, 12},
      {"earlyprintk=vga console=uart8250,io,0x3f8,115200n8", 0x3f8, 1},
      {"earlyprintk=serial console=uart8250,io,0x2f8", 0x3f8, 12},
      {"console=uart,io,0x2f8", 0x2f8, 3},   // what the UART is set to
      {"console=uart,io,0x3e8", 0x3e8, 12},  // not set to anything
      {"console=uart,io,0x2f8,0", 0x2f8, 12},
      {"console=uart,io,0", 0, 0},
      {"console=ttyS0,115200", 0, 0},
  };
  for (const auto& c : cases) {
    serial_base_port = 0;
    uart = {{0x2f8, {3, 3}}};
    command_line(c.text);
    parse_early_serial_options();
    EXPECT_EQ(serial_base_port, c.port) << c.text;
    if (c.port) {
      EXPECT_EQ(uart[c.port], std::pair(c.divisor, uint8_t{3})) << c.text;
    }
  }
}

TEST_F(Console, FatalErrorsReachSerialAndScreenAndStop) {
  serial_port_init(0x3f8, 9600);
  sent.clear();
  screen_cols = 40;
  screen_lines = 4;
  vga_memory = 0xb8000;
  vga_port = 0x3d4;
  machine.low[0xb8000 + 40 * 2 * 3 + 1] = 7;  // an attribute, to be left alone
  params.screen_info.orig_y = 3;
  params.screen_info.orig_x = 5;
  EXPECT_THROW(fatal_formatted("bad %s %d\n", "thing", 5), Halted);
  EXPECT_EQ(sent, "\r\n\r\nbad thing 5\r\n\r\n -- System halted");
  const auto line = [&](int y) {
    std::string text;
    for (int x = 0; x < 40; ++x) text += char(machine.low[0xb8000 + 2 * (40 * y + x)]);
    return text.substr(0, text.find_last_not_of(' ') + 1);
  };
  EXPECT_EQ(line(1), "bad thing 5");
  EXPECT_EQ(line(2), "");
  EXPECT_EQ(line(3), " -- System halted");
  EXPECT_EQ(machine.low[0xb8000 + 40 * 2 * 3 + 1], 7);
  EXPECT_EQ(params.screen_info.orig_x, 17);
  EXPECT_EQ(params.screen_info.orig_y, 3);
  EXPECT_EQ(crt[14] << 8 | crt[15], 3 * 40 + 17);

  sent.clear();
  console_write_str((std::string(40, 'x') + "y").c_str());
  EXPECT_EQ(line(3), std::string(17, 'x') + "y");
  sent.clear();
  console_write_hex(0x1234abcd);
  EXPECT_EQ(sent, "000000001234abcd");
}

TEST_F(Console, CommandLineSearches) {
  const auto value = [&](const char* text, const char* name, int size = 32) {
    command_line(text);
    char buffer[32] = "untouched";
    const int length = find_option_value(name, buffer, size);
    return std::to_string(length) + ":" + buffer;
  };
  EXPECT_EQ(value("foo=1 foo=22", "foo"), "2:22");
  EXPECT_EQ(value("foo=22 foo=", "foo"), "0:");
  EXPECT_EQ(value("foo=22 foo xfoo=1 fo=2 fooo=3 a=foo=4", "foo"), "2:22");
  EXPECT_EQ(value("root=/dev/sda1", "root", 4), "9:/de");
  EXPECT_EQ(value("a b", "foo"), "-1:");
  EXPECT_EQ(value("a=b\tfoo=x=y\n", "foo"), "3:x=y");
  const struct {
    const char *text, *word;
    int position;
  } cases[] = {{"quietly quiet", "quiet", 9}, {"quiet=1", "quiet", 0},  {"quiet", "quiet", 1},
               {"  a\tquiet b", "quiet", 5},  {"qui quie", "quiet", 0}, {"", "quiet", 0}};
  for (const auto& c : cases) {
    command_line(c.text);
    EXPECT_EQ(find_option_word(c.word), c.position) << c.text;
  }
  command_line(std::string(0xffff - 5, ' ') + "quietly");  // cut to "quiet" by the limit
  EXPECT_EQ(find_option_word("quiet"), 0);
  params.hdr.cmd_line_ptr = 0;
  char buffer[8];
  EXPECT_EQ(find_option_value("foo", buffer, 8), -1);
  EXPECT_EQ(find_option_word("foo"), -1);
}

TEST(Params, SplitIntoNamesAndValues) {
  const struct {
    const char *text, *param, *value, *rest;
  } cases[] = {
      {"a=b c", "a", "b", "c"},
      {"a  \t c", "a", nullptr, "c"},
      {"a=\"b c\" d", "a", "b c", "d"},
      {"\"a=b c\" d", "a", "b c", "d"},
      {"\"a b\"", "a b", nullptr, ""},
      {"a=b=c", "a", "b=c", ""},
      {"a=\"", "a", "", ""},
      {"\"", "", nullptr, ""},
      {"a=\xa0z", "a", "", "z"},
  };
  for (const auto& c : cases) {
    std::string text = c.text;
    char *param, *value;
    const char* rest = next_param(text.data(), &param, &value);
    EXPECT_STREQ(param, c.param) << c.text;
    EXPECT_STREQ(value, c.value) << c.text;
    EXPECT_STREQ(rest, c.rest) << c.text;
  }
}

TEST(Params, NumbersListsAndSizes) {
  int numbers[8] = {};
  EXPECT_STREQ(int_option_list("3,0x10,5-8,-1x", 8, numbers), "x");
  EXPECT_EQ(std::vector(numbers, numbers + 8), (std::vector{7, 3, 16, 5, 6, 7, 8, -1}));
  int_option_list("1-2000000000", 0, numbers);
  EXPECT_EQ(numbers[0], 2'000'000'000);
  int_option_list("1-9", 4, numbers);
  EXPECT_EQ(std::vector(numbers, numbers + 5), (std::vector{3, 1, 2, 3, 6}));

  const struct {
    const char* text;
    uint64_t value;
    const char* rest;
  } sizes[] = {{"4G", 1ull << 32, ""},  {"0x10k", 0x4000, ""}, {"2e@", 2ull << 60, "@"},
               {"010M$", 8 << 20, "$"}, {"12x", 12, "x"},      {"G", 0, "G"}};
  for (const auto& c : sizes) {
    char* rest;
    EXPECT_EQ(parse_size(c.text, &rest), c.value) << c.text;
    EXPECT_STREQ(rest, c.rest);
  }
  EXPECT_TRUE(list_has_item("ab,cd", "cd") && list_has_item("ab", "ab") && list_has_item("ab,cd", "ab"));
  EXPECT_FALSE(list_has_item("abc,cd", "ab") || list_has_item("xcd,cdx", "cd") || list_has_item("", "a"));
}

TEST(Strings, StrictNumbers) {
  const struct {
    const char* text;
    unsigned base;
    int result;
    uint64_t value;
  } cases[] = {
      {"18446744073709551615", 10, 0, ~0ull},
      {"18446744073709551616", 10, kErrRange, 1},
      {"12\n", 0, 0, 12},
      {"12x", 0, kErrInvalid, 1},
      {"12\n\n", 0, kErrInvalid, 1},
      {"+0x1F", 0, 0, 31},
      {"0xfe", 16, 0, 254},
      {"017", 0, 0, 15},
      {"0x", 0, kErrInvalid, 1},
      {"", 10, kErrInvalid, 1},
      {"-1", 10, kErrInvalid, 1},
  };
  for (const auto& c : cases) {
    uint64_t value = 1;
    EXPECT_EQ(parse_u64_strict(c.text, c.base, &value), c.result) << c.text;
    EXPECT_EQ(value, c.value) << c.text;
  }
  EXPECT_EQ(parse_s64("-0x10", nullptr, 0), -16);
  EXPECT_EQ(parse_decimal_u32("0123x"), 123u);
}

TEST(Strings, MovesAndComparisons) {
  Machine machine;
  boot_params params{};
  active_boot_params = &params;
  std::string sample;
  for (int i = 0; i < 100; ++i) sample += char('0' + i);
  for (int shift : {1, 3, 8, 11}) {
    for (auto move : {mem_move, memcpy}) {  // an overlapping memcpy only warns
      std::string up = sample, down = sample;
      move(&up[shift], &up[0], 60);
      EXPECT_EQ(up, sample.substr(0, shift) + sample.substr(0, 60) + sample.substr(60 + shift));
      move(&down[0], &down[shift], 61);
      EXPECT_EQ(down, sample.substr(shift, 61) + sample.substr(61));
    }
    std::string filled = sample;
    mem_fill(&filled[shift], 'x', 13);
    EXPECT_EQ(filled, sample.substr(0, shift) + std::string(13, 'x') + sample.substr(shift + 13));
  }
  EXPECT_EQ(mem_equal("abc", "abd", 2), 0);
  EXPECT_EQ(mem_equal("abc", "abd", 3), 1);
  EXPECT_LT(str_compare("a", "\xff"), 0);
  EXPECT_EQ(str_compare_n("abc", "abd", 2), 0);
  EXPECT_EQ(str_compare_n("ab\xff", "ab", 9), 1);
  EXPECT_STREQ(str_find("xxaab", "aab"), "aab");
  EXPECT_STREQ(str_find("x", ""), "x");
  EXPECT_EQ(str_find("xaa", "aab"), nullptr);
  EXPECT_EQ(str_find_char("ab", 'c'), nullptr);
  EXPECT_STREQ(str_find_char("ab", 0), "");
}

TEST(Heap, ComesBackOnlyWhenEmpty) {
  const uint64_t base = stub_heap_base, limit = stub_heap_limit;
  stub_heap_base = reinterpret_cast<uint64_t>(stub_heap_area) + 1;
  stub_heap_limit = stub_heap_base + 100;
  heap_free(heap_alloc(0));  // whatever used the heap before: it starts here now
  void* first = heap_alloc(10);
  void* second = heap_alloc(10);
  EXPECT_EQ(static_cast<char*>(second) - static_cast<char*>(first), 16);
  EXPECT_EQ(uintptr_t(first) % 8, 0u);
  EXPECT_EQ(heap_alloc(-1), nullptr);
  EXPECT_EQ(heap_alloc(1000), nullptr);
  EXPECT_EQ(heap_alloc(1), nullptr);  // one that did not fit closes the heap
  heap_free(first);
  EXPECT_EQ(heap_alloc(1), nullptr);
  heap_free(second);
  EXPECT_EQ(heap_alloc(10), first);
  heap_free(first);
  stub_heap_base = base;
  stub_heap_limit = limit;
}

TEST(CpuFeatures, ProbedOnceFromAllLeaves) {
  boot_cpu = {};
  Machine machine;
  machine.cr0 |= 0xc;
  machine.fpu = {0xffff, 0xffff};
  machine.cpuid = [](uint32_t leaf, uint32_t) -> hw::Cpuid {
    switch (leaf) {
      case 0:
        return {7, 0x756e6547, 0x6c65746e, 0x49656e69};
      case 1:
        return {0x000a06f2, 0, 1u << 30, 1u << 4};
      case 7:
        return {0, 0, 1u << 16, 0};
      case 0x80000000:
        return {0x80000008, 0, 0, 0};
      case 0x80000001:
        return {0, 0, 1, 1u << 29};
      default:
        return {};
    }
  };
  EXPECT_TRUE(cpu_has_feature(kFeatureRdrand));
  EXPECT_TRUE(cpu_has_feature(kFeatureTsc));
  EXPECT_TRUE(cpu_has_feature(32 + 29) && cpu_has_feature(6 * 32) && cpu_has_feature(16 * 32 + 16));
  EXPECT_FALSE(cpu_has_feature(0));
  EXPECT_EQ(boot_cpu.family, 6u);
  EXPECT_EQ(boot_cpu.model, 0xafu);
  EXPECT_EQ(machine.cr0 & 0xc, 0u);
  machine.flags_writable = 0;
  EXPECT_TRUE(cpu_has_feature(kFeatureRdrand));
  boot_cpu = {};
  EXPECT_FALSE(cpu_has_feature(kFeatureRdrand));  // a processor without CPUID
  boot_cpu = {};
}

}  // namespace
}  // namespace boot
