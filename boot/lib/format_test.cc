#include <gtest/gtest.h>

#include <cstdio>
#include <string>

#include "boot/lib/lib.h"

namespace boot {
namespace {

template <typename... Arguments>
std::string format(const char* text, Arguments... arguments) {
  char buffer[600];
  const int length = efi_snprintf(buffer, sizeof(buffer), text, arguments...);
  const std::string result(buffer);
  EXPECT_EQ(result.size(), size_t(length)) << text;
  return result;
}

// Numbers follow C, so the C library is the reference, for every combination of flags, width, precision and
// size.
TEST(Format, NumbersAgreeWithTheCLibrary) {
  const uint64_t values[] = {0,
                             1,
                             7,
                             8,
                             9,
                             10,
                             99,
                             9999,
                             10000,
                             65535,
                             65536,
                             0x8000,
                             0xffffff80,
                             0x7fffffff,
                             0x80000000,
                             4294967295,
                             1ull << 32,
                             1ull << 48,
                             99999999999999999,
                             ~0ull,
                             1ull << 63,
                             12345678901234567890ull,
                             10000000000000000000ull,
                             281474976710655};
  int compared = 0;
  for (const char* flags : {"", "-", "+", " ", "#", "0", "+0", "-#", "#0", "- ", "+ "}) {
    for (const char* width : {"", "1", "9", "30"}) {
      for (const char* precision : {"", ".", ".0", ".1", ".5", ".25"}) {
        for (const char* size : {"hh", "h", "", "l", "ll"}) {
          for (char kind : {'d', 'i', 'u', 'o', 'x', 'X'}) {
            const std::string conversion = std::string("<%") + flags + width + precision + size + kind + ">";
            for (uint64_t value : values) {
              char expected[100];
              snprintf(expected, sizeof(expected), conversion.c_str(), value);
              // Where C prints "0x" only for other values than 0, this prints it whenever there is a digit.
              if (value << (64 - 8 * (size[0] == 'h' ? (size[1] ? 1 : 2)
                                      : size[0]      ? 8
                                                     : 4)) ==
                      0 &&
                  conversion.find('#') != std::string::npos && (kind | 32) == 'x')
                continue;
              ASSERT_EQ(format(conversion.c_str(), value), expected) << conversion << " " << value;
              ++compared;
            }
          }
        }
      }
    }
  }
  EXPECT_GT(compared, 100'000);
}

TEST(Format, OwnRules) {
  const char16_t text[] = u"aé€\U0001F600z";
  const char16_t torn[] = {0xd83d, 'x', 0xde00, 0};
  EXPECT_EQ(format("%#x %#.0x|%#8x", 0, 0, 0), "0x0 |     0x0");
  EXPECT_EQ(format("%p", 0x1000ul), "0000000000001000");
  EXPECT_EQ(format("%+u", 5), "5");
  EXPECT_EQ(format("%s|%.3s|%.6s", nullptr, nullptr, nullptr), "(null)||(null)");
  EXPECT_EQ(format("%-4s|%4s|%.2s|%04s", "ab", "ab", "abc", "ab"), "ab  |  ab|ab|  ab");
  EXPECT_EQ(format("%c%3c%-3c|%lc", 'a', 'b', 'c', 0x20ac), "a  bc  |€");
  EXPECT_EQ(format("%*d|%-*d|%*d|%.*d|%.*d", 4, 1, 4, 2, -4, 3, 3, 4, -1, 5), "   1|2   |3   |004|5");
  EXPECT_EQ(format("%ls|%12ls|%ls", text, text, torn), "aé€\U0001F600z| aé€\U0001F600z|\uFFFDx\uFFFD");
  EXPECT_EQ(format("%.*ls|%.*ls|%.*ls|%.*ls", 4, text, 6, text, 9, text, 10, text),
            "aé|aé€|aé€|aé€\U0001F600");
  EXPECT_EQ(format("100%% %d %f %d", 1, 2.0, 3), "100% 1 ");
  EXPECT_EQ(format("cut %"), "cut ");
}

TEST(Format, StoresWhatFitsAndReportsTheFullLength) {
  char buffer[8];
  EXPECT_EQ(efi_snprintf(buffer, 5, "%s-%d", "abc", 1234), 8);
  EXPECT_STREQ(buffer, "abc-");
  EXPECT_EQ(efi_snprintf(buffer, 0, "%d", 1234), 4);
  EXPECT_EQ(efi_snprintf(buffer, 5, "ab%lsd", u"€"), 6);  // no half character, and nothing behind the gap
  EXPECT_STREQ(buffer, "ab");
}

}  // namespace
}  // namespace boot
