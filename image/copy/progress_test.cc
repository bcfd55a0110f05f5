/*
 * Checks the bars by what remains on a pseudo terminal, and the events by what a callback receives
 * during a whole copy. Terminal collects the raw bytes in a task and replays them into lines only
 * at the end, so the expectations don't depend on how many frames the timer allowed. A test lets
 * its pool go before it calls Lines(), because that closes the writer through which the pool
 * draws.
 */
#include "image/copy/progress.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <sys/ioctl.h>
#include <termios.h>

#include "base/text.h"
#include "image/copy/scripted_testing.h"

namespace copy {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// A terminal, and what a person sees on it: it understands as much as the bars use.
class Terminal {
 public:
  explicit Terminal(unsigned short columns = 80, unsigned short rows = 24) {
    int screen, program;
    winsize size{rows, columns, 0, 0};
    EXPECT_EQ(openpty(&screen, &program, nullptr, nullptr, &size), 0);
    screen_ = Fd(screen);
    writer = std::make_unique<FileWriter>(Fd(program));
    reader_ = Task([this]() -> Status {
      char buffer[4096];
      // Must read all the while: once the terminal's buffer is full, the drawing task would block.
      // Zero and an error both end the loop, as Linux reports EIO when the program's end is
      // closed.
      for (ssize_t n; (n = read(screen_.Get(), buffer, sizeof buffer)) > 0;) {
        text_.append(buffer, static_cast<size_t>(n));
      }
      return {};  // the program's end is closed
    });
  }

  std::vector<std::string> Lines() {
    // Closing the program's end is what lets the task finish, and joining it comes before text_ is
    // touched here. Nothing can be drawn afterwards.
    writer.reset();
    EXPECT_TRUE(reader_.Join());
    std::vector<std::string> lines(1);
    size_t row = 0, column = 0;
    for (size_t i = 0; i < text_.size(); ++i) {
      if (text_[i] == '\r') {
        column = 0;
      } else if (text_[i] == '\n') {
        // Moves down only. The bars write a bare line feed, which the terminal's default output
        // mode turns into "\r\n", so the column is reset by the '\r'. Rows are never scrolled
        // away, whatever the window's height.
        if (++row == lines.size()) lines.emplace_back();
      } else if (text_.compare(i, 2, "\x1b[") == 0) {
        // The end is the command's letter: "\x1b[6A" gives the number 6 and 'A'. For K and J the
        // number is empty and stays unparsed.
        const size_t end = text_.find_first_not_of("0123456789", i + 2);
        const std::string number = text_.substr(i + 2, end - i - 2);
        if (text_[end] == 'A') {
          const size_t up = ParseInteger<size_t>(number).value();
          EXPECT_LE(up, row) << "drawn above the first line";
          row -= std::min(row, up);
        }
        if (text_[end] == 'K') lines[row].resize(std::min(lines[row].size(), column));
        if (text_[end] == 'J') {
          lines.resize(row + 1);
          lines[row].resize(std::min(lines[row].size(), column));
        }
        i = end;
      } else {
        // Writing past the end of a shortened line fills the gap with blanks, as a screen would
        // show it.
        if (column >= lines[row].size()) lines[row].resize(column + 1, ' ');
        lines[row][column++] = text_[i];
      }
    }
    return lines;
  }

  std::unique_ptr<FileWriter> writer;  // what the program has

 private:
  Fd screen_;
  std::string text_;
  Task reader_;
};

// One digit repeated 64 times makes each bar easy to tell by the digits in its name.
BlobInfo blob(char digit, int64_t size) {
  return {.Digest = digest::FromEncoded("sha256", std::string(64, digit)), .Size = size};
}

TEST(Progress, BarsOnATerminal) {
  Terminal terminal;
  {
    // Declared before the bars, so it is destroyed after them, when their destructors have ended
    // those still running.
    progressPool pool(terminal.writer.get());
    const auto bar = [&](char digit, int64_t size, std::string_view done = "done", bool partial = false) {
      return createProgressBar(pool, partial, blob(digit, size), "blob", done).value();
    };
    progressBar first = bar('1', 100), second = bar('2', 2048),
                third = bar('3', 0, "skipped: already exists"), fourth = bar('4', 100, "done", true),
                fifth = bar('5', 100, "done", true), sixth = bar('6', -1);
    progressBar config = createProgressBar(pool, false, blob('c', 5), "config", "done").value();
    third.mark100PercentComplete();
    // Never completed: its destructor aborts it, and the line stays at half with 1024 bytes in one
    // second, 1.0 KiB/s.
    second.Advance(1024, std::chrono::seconds(1));
    fourth.Advance(40, std::chrono::seconds(1));
    fourth.SetRefill(60);
    // Sets the position rather than adding to it: 40 fetched and 60 refilled make 100, and the
    // refill is shown as 60.00%.
    fourth.SetCurrent(100);
    fourth.mark100PercentComplete();
    fifth.Abort(true);
    sixth.Advance(10, std::chrono::seconds(1));
    // Several frames, while the first line still runs.
    ASSERT_TRUE(Context().Sleep(std::chrono::milliseconds(300)));
    // Lands on the empty line below the bars. The next frame returns to the first column before it
    // goes up, and the erasing at the end of the block wipes the text, hence the empty last line
    // expected below.
    ASSERT_TRUE(WriteAll(terminal.writer->Descriptor(), "^C"));  // the echo of what the user types
    first.mark100PercentComplete();
    first.Abort(true);  // too late to change anything
    sixth.mark100PercentComplete();
    config.mark100PercentComplete();
  }
  EXPECT_THAT(terminal.Lines(),
              ElementsAre("Copying blob 111111111111 done  | ",
                          "Copying blob 222222222222 [==========>------------] 1.0KiB / 2.0KiB | 1.0 KiB/s",
                          "Copying blob 333333333333 skipped: already exists",
                          "Copying blob 444444444444 done 100.0b / 100.0b (skipped: 60.0b = 60.00%)",
                          "Copying blob 666666666666 done", "Copying config cccccccccc done  | ", ""));
}

TEST(Progress, MoreBarsThanLines) {
  Terminal terminal(40, 4);
  {
    progressPool pool(terminal.writer.get());
    std::vector<progressBar> bars;
    for (char digit = '0'; digit <= '9'; ++digit) {
      bars.push_back(createProgressBar(pool, false, blob(digit, 10), "blob", "done").value());
    }
    // Completed from the last to the first, so nothing can be printed for good until bar 0 ends.
    // Until then a frame holds at most 3 of the 10 lines; the last frame prints them all, however
    // few rows there are.
    for (size_t i = bars.size(); i-- > 0;) {
      ASSERT_TRUE(Context().Sleep(std::chrono::milliseconds(30)));
      bars[i].mark100PercentComplete();
    }
  }
  const auto lines = terminal.Lines();
  // Ten bars and the empty line after the final line break.
  ASSERT_EQ(lines.size(), 11u);
  for (size_t i = 0; i < 10; ++i) {
    EXPECT_EQ(lines[i], fmt::format("Copying blob {} done  | ", std::string(12, static_cast<char>('0' + i))));
  }
}

TEST(Progress, OfACopy) {
  Terminal terminal;
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  const auto image = OciImage({{Noise(5 << 20)}, {"x"}});
  from->Add(image);
  ASSERT_TRUE(Copy(from, to, {.ReportWriter = terminal.writer.get()}));
  // A config shows 10 digits and a blob 12, because "config" is two letters longer and names are
  // cut at 25 characters.
  const auto name = [&](size_t i, size_t digits) {
    return std::string(image.blobs[i].first.Digest.Encoded().substr(0, digits));
  };
  std::vector<std::string> lines = terminal.Lines();
  // Only the two layer lines are sorted; the places of the others are part of what is checked.
  std::sort(lines.begin() + 1, lines.begin() + 3);  // layers start in any order
  std::vector<std::string> layers = {"Copying blob " + name(0, 12) + " done  | ",
                                     "Copying blob " + name(1, 12) + " done  | "};
  std::ranges::sort(layers);
  EXPECT_THAT(lines, ElementsAre("Getting image source signatures", layers[0], layers[1],
                                 "Copying config " + name(2, 10) + " done  | ",
                                 "Writing manifest to image destination", ""));
}

TEST(Progress, Events) {
  const std::string content = Noise(1 << 20);
  for (const bool fails : {false, true}) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage({{content}}));
    to->put = [&](const Context&, Reader& stream, const BlobInfo& info) -> Result<UploadedBlob> {
      std::string half(content.size() / 2, '\0');
      TRY(ReadFull(stream, half));
      // Fails with exactly half of the layer read, 524288 of 1048576 bytes, which the last Offset
      // must then show.
      if (fails) return Errorf("disk full");
      return UploadedBlob{info.Digest, TRY(Drain(stream)) + static_cast<int64_t>(half.size())};
    };
    std::string kinds;
    uint64_t total = 0, offset = 0;
    const auto copied = Copy(from, to,
                             {.Progress =
                                  [&](const ProgressProperties& p) {
                                    // The config is copied too, and its events would mix with
                                    // those of the layer.
                                    if (p.Artifact.MediaType != manifest::kOciLayerType) return;
                                    kinds += static_cast<char>('0' + static_cast<int>(p.Event));
                                    total += p.OffsetUpdate;
                                    offset = p.Offset;
                                    EXPECT_EQ(p.Artifact.Digest, digest::FromBytes(content));
                                  },
                              .ProgressInterval = std::chrono::nanoseconds(1)});
    EXPECT_EQ(copied.has_value(), !fails);
    // One start, at least one read and one end, which must come after a failed upload as well. The
    // interval of 1 ns lets practically every read send an event.
    EXPECT_THAT(kinds, testing::MatchesRegex("01+2"));
    EXPECT_EQ(offset, fails ? content.size() / 2 : content.size());
    // Holds only if the closing event carries the bytes not yet reported.
    EXPECT_EQ(total, offset);
  }
}

TEST(Progress, TheRestOfABlobMovesNoBar) {
  auto place = std::make_shared<Place>();
  const auto source = At(place)->NewImageSource({}, {}).value();
  // Nothing is drawn, but the bars still count.
  progressPool pool(nullptr);
  progressBar bar = createProgressBar(pool, true, blob('1', 100), "blob", "done").value();
  blobChunkAccessorProxy accessor(*source, bar);
  ASSERT_TRUE(accessor.GetBlobAt({}, blob('1', 100), {{0, 1}, {2, 3}}));
  EXPECT_EQ(bar.Current(), 4);
  // The open range makes the whole request uncounted, its first chunk of 1 byte included, so the
  // bar stays at the 1 + 3 from before.
  ASSERT_TRUE(accessor.GetBlobAt({}, blob('1', 100), {{0, 1}, {2, ImageSourceChunk::kToEnd}}));
  EXPECT_EQ(bar.Current(), 4);
  // An escape sequence in place of the digits is refused before a bar is made.
  EXPECT_FALSE(createProgressBar(pool, false, {.Digest = digest::Digest("sha256:\x1b[2J")}, "blob", "done"));
}

}  // namespace
}  // namespace copy
