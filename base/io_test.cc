/*
 * Tests the bounded and buffered readers on a few bytes, and the pipe with real tasks. The pipe
 * cases bring one side to an early end and check which error the other side sees; a missed wake-up
 * would show as a hang, not as a failed check.
 */
#include "base/io.h"

#include <gtest/gtest.h>

namespace {

constexpr Sentinel kLost{"lost"};

TEST(Io, BoundedRead) {
  StringReader four("abcd"), five("abcde");
  EXPECT_EQ(*ReadAtMost(four, 4), "abcd");
  EXPECT_EQ(ReadAtMost(five, 4).error().Message(), "exceeded maximum allowed size of 4 bytes");
}

TEST(Io, BufferedLinesAndPeeks) {
  StringReader source("one\n\nlast and longer");
  // The buffer first holds "one\n\nlas". Peek(100) moves "las" to the front and fills up to the 8
  // bytes "last and"; the last line then takes two rounds.
  BufferedReader reader(source, 8);
  EXPECT_EQ(*reader.Peek(3), "one");
  EXPECT_EQ(*reader.ReadLine(), "one\n");
  EXPECT_EQ(*reader.ReadLine(), "\n");
  EXPECT_EQ(*reader.Peek(100), "last and");
  EXPECT_EQ(*reader.ReadLine(), "last and longer");
  EXPECT_EQ(*reader.ReadLine(), "");
}

// A producer that leaves early, an error behind data, a consumer that leaves early: none may hang or pass for
// an end.
TEST(Pipe, EndsInBothDirections) {
  // Three times the ring, so the writer must wait for the reader and wrap around.
  const std::string big(3 << 20, 'x');
  auto whole = Produce({}, [&](const Context&, Writer& w) -> Status { return w.Write(big); });
  EXPECT_EQ(*Drain(*whole), static_cast<int64_t>(big.size()));

  auto failing = Produce({}, [](const Context&, Writer& w) -> Status {
    TRY(w.Write("half"));
    return kLost;
  });
  char buffer[10];
  EXPECT_EQ(*ReadUpTo(*failing, std::span(buffer, 4)), 4u);
  EXPECT_TRUE(failing->Read(buffer).error().Is(kLost));
  EXPECT_TRUE(failing->Read(buffer).error().Is(kLost));

  Pipe abandoned = MakePipe();
  ASSERT_TRUE(abandoned.writer->Write("half"));
  abandoned.writer.reset();
  EXPECT_TRUE(Drain(*abandoned.reader).error().Is(ErrAbandoned));

  Status seen;
  // The data cannot fit, so the write fails by the early destruction. `seen` may be read
  // afterwards because reset joins the task.
  Produce({}, [&](const Context&, Writer& w) -> Status { return seen = w.Write(big); }).reset();
  EXPECT_FALSE(seen);

  auto strict = Consume({}, [](const Context&, Reader&) -> Status { return kLost; });
  Status status;
  while (status) status = strict->Write(big);
  EXPECT_TRUE(status.error().Is(kLost));

  std::string got;
  auto good = Consume({}, [&](const Context&, Reader& r) -> Status {
    got = TRY(ReadAtMost(r, 100));
    return {};
  });
  ASSERT_TRUE(good->Write("data"));
  ASSERT_TRUE(good->Close());
  EXPECT_EQ(got, "data");

  // A writer that was refused cannot end the stream well.
  Cancelable cancel;
  // Eight bytes do not fit into four, so the write has to wait and meets the ended context.
  Pipe full = MakePipe(cancel.Get(), 4);
  cancel.Cancel();
  EXPECT_TRUE(full.writer->Write("too much").error().Is(ErrCanceled));
  EXPECT_TRUE(full.writer->Close().error().Is(ErrCanceled));
  EXPECT_TRUE(Drain(*full.reader).error().Is(ErrCanceled));

  auto left = Consume(
      {}, [&](const Context&, Reader& r) -> Status { return seen = TRY(Drain(r)) >= 0 ? Status() : kLost; });
  ASSERT_TRUE(left->Write("data"));
  left.reset();
}

}  // namespace
