// The types that everything else compiles against.
#include <gtest/gtest.h>

#include <thread>

#include "base/context.h"
#include "base/digest.h"
#include "base/error.h"
#include "base/io.h"
#include "base/log.h"
#include "base/task.h"
#include "base/text.h"
#include "base/time.h"

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr Sentinel kLost{"lost"};
struct Refused {
  int code;
  std::string Message() const { return fmt::format("refused with {}", code); }
};

Result<std::unique_ptr<int>> Half(int n) {
  if (n % 2) return Error::Of(Refused{n}, {kLost});
  return std::make_unique<int>(n / 2);
}
Result<int> Quarter(int n) {
  const auto half = TRY(Half(n), "halving {}", n);
  return *TRY(Half(*half));
}

TEST(Error, FindsCausesThroughContextsAndJoins) {
  EXPECT_EQ(*Quarter(8), 2);
  const Error e = Quarter(3).error();
  EXPECT_EQ(e.Message(), "halving 3: refused with 3");
  EXPECT_EQ(e.As<Refused>()->code, 3);
  EXPECT_TRUE(e.Is(kLost));

  const Error joined = JoinErrors("none: ", "; ", ".", {MakeSystemError(ENOENT, "open", "/x"), e});
  EXPECT_EQ(joined.Message(), "none: open /x: no such file or directory; halving 3: refused with 3.");
  EXPECT_TRUE(joined.Joined() && joined.Is(kLost) && IsNotExist(joined));
  EXPECT_TRUE(JoinErrors("a", "b", "c", {e}).Same(e));

  const Error hidden = Errorf("only this{}", Hide(e));
  EXPECT_EQ(hidden.Message(), "only this");
  EXPECT_TRUE(hidden.Is(kLost));
  EXPECT_FALSE(Errorf("printed {}", e).Is(kLost));
}

TEST(Log, EscapesWhatAServerSays) {
  std::string lines;
  logging::Capture(&lines);
  LogWarning("said {}", "\x1b[2J\nlevel=info");
  LogDebug("not shown");
  logging::Capture(nullptr);
  EXPECT_EQ(std::count(lines.begin(), lines.end(), '\n'), 1);
  EXPECT_NE(lines.find(R"(level=warning msg="said \x1b[2J\nlevel=info")"), lines.npos);
}

TEST(Digest, ChecksAndVerifies) {
  const std::string empty = "sha256:e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855";
  EXPECT_EQ(digest::FromBytes("").String(), empty);
  EXPECT_TRUE(digest::Parse(empty));
  for (const char* bad : {"", "sha256:", ":ab", "sha256:E3B0", "md5:d41d8cd98f00b204e9800998ecf8427e",
                          "sha256:E3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855",
                          "sha256:../c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b8555"}) {
    EXPECT_FALSE(digest::Parse(bad)) << bad;
  }
  auto wrong = digest::Verify(std::make_unique<StringReader>("x"), digest::Digest(empty));
  const auto result = ReadAtMost(*wrong, 100);
  ASSERT_FALSE(result);
  EXPECT_TRUE(
      result.error().Message().starts_with("Digest did not match, expected " + empty + ", got sha256:2d71"));
  EXPECT_TRUE(Drain(*wrong).error().Same(result.error()));
  auto right = digest::Verify(std::make_unique<StringReader>("x"), digest::FromBytes("x", digest::kSha512));
  EXPECT_EQ(*ReadAtMost(*right, 1), "x");
}

TEST(Io, BoundedRead) {
  StringReader four("abcd"), five("abcde");
  EXPECT_EQ(*ReadAtMost(four, 4), "abcd");
  EXPECT_EQ(ReadAtMost(five, 4).error().Message(), "exceeded maximum allowed size of 4 bytes");
}

TEST(Io, BufferedLinesAndPeeks) {
  StringReader source("one\n\nlast and longer");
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

// Long enough to go round the ring several times, and never the same at the same place in it.
std::string Numbers(size_t size) {
  std::string text;
  for (size_t n = 0; text.size() < size; ++n) text += std::to_string(n);
  text.resize(size);
  return text;
}

TEST(Stages, GiveWhatATeeGivesOnOtherThreads) {
  enum Failing { kNobody, kSource, kSee, kEnd };
  const std::string long_text = Numbers(7'000'001);
  for (const auto cut : {ReadAhead, SeeBeside}) {
    for (const size_t size : {size_t{0}, size_t{70'000}, size_t{1} << 20, long_text.size()}) {
      for (const Failing failing : {kNobody, kSource, kSee, kEnd}) {
        if (size == 0 && failing == kSee) continue;
        SCOPED_TRACE(fmt::format("{} bytes, failing {}", size, static_cast<int>(failing)));
        const std::string text = long_text.substr(0, size);
        const auto fails = [&](Failing who) { return failing == who ? Status(kLost) : Status(); };
        std::string seen, got;
        bool beside = false;
        int ends = 0;
        const auto reader = cut(
            std::make_unique<TeeReader>(
                std::make_unique<StringReader>(text), [](std::string_view) { return Status(); },
                [&] { return fails(kSource); }),
            [&, caller = std::this_thread::get_id()](std::string_view piece) {
              beside |= std::this_thread::get_id() != caller;
              seen += piece;
              return seen.size() == size ? fails(kSee) : Status();
            },
            [&] { return ++ends, fails(kEnd); });
        std::string buffer(100'003, '\0');
        Result<size_t> n;
        while ((n = reader->Read(buffer)) && *n > 0) got.append(buffer, 0, *n);
        for (const Result<size_t>& last : {n, reader->Read(buffer)}) {
          EXPECT_TRUE(failing == kNobody ? last && *last == 0 : !last && last.error().Is(kLost));
        }
        EXPECT_TRUE(seen == text);
        EXPECT_TRUE(failing == kSee ? text.starts_with(got) : got == text);
        EXPECT_EQ(ends, failing == kNobody || failing == kEnd);
        EXPECT_EQ(beside, size == long_text.size());
      }
    }
  }
}

TEST(Stages, ThreadsEndWithTheReader) {
  for (const auto cut : {ReadAhead, SeeBeside}) {
    const auto endless = Produce({}, [](const Context&, Writer& writer) -> Status {
      while (true) TRY(writer.Write(std::string(50'000, 'x')));
    });
    const auto reader = cut(
        Borrow(*endless), [](std::string_view) { return Status(); }, nullptr);
    LimitedReader some(*reader, 3 << 20);
    EXPECT_EQ(Drain(some).value_or(0), 3 << 20);
  }
}

// In a process of its own, where every thread wants a stack that cannot be had.
TEST(TaskDeathTest, WithoutAnyThread) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto check = [] {
    pthread_attr_t huge;
    pthread_attr_init(&huge);
    pthread_attr_setstacksize(&huge, size_t{1} << 50);
    pthread_setattr_default_np(&huge);
    const auto refused = [](const auto& result) {
      return !result && result.error().Message().starts_with("starting a thread");
    };
    EXPECT_TRUE(refused(Task([] { return Status(); }).Join()));
    EXPECT_TRUE(refused(Drain(*Produce({}, [](const Context&, Writer&) { return Status(); }))));
    EXPECT_TRUE(refused(Consume({}, [](const Context&, Reader&) { return Status(); })->Write("x")));
    EXPECT_EQ(Pool::Shared().Submit([] { return 7; }).get(), 7);
    const std::string text = Numbers(4 << 20);
    std::string seen;
    const auto see = [&](std::string_view piece) { return seen += piece, Status(); };
    const auto reader = ReadAhead(ReadAhead(std::make_unique<StringReader>(text)), see);
    EXPECT_TRUE(ReadAtMost(*reader, 4 << 20).value_or("") == text && seen == text);
    _exit(testing::Test::HasFailure());
  };
  EXPECT_EXIT(check(), testing::ExitedWithCode(0), "");
}

TEST(Context, EndsEveryWait) {
  Cancelable outer;
  Cancelable inner(outer.Get());
  Pipe pipe = MakePipe(inner.Get());
  Task waiter([&]() -> Status {
    TRY(Drain(*pipe.reader));
    return {};
  });
  Semaphore none(0);
  Task taker([&]() -> Status { return none.Acquire(inner.Get()); });
  outer.Cancel();
  EXPECT_TRUE(waiter.Join().error().Is(ErrCanceled));
  EXPECT_TRUE(taker.Join().error().Is(ErrCanceled));
  EXPECT_TRUE(inner.Get().Sleep(seconds(60)).error().Is(ErrCanceled));
  EXPECT_TRUE(Context().WithTimeout(milliseconds(1)).Sleep(seconds(60)).error().Is(ErrDeadlineExceeded));
  EXPECT_TRUE(none.Acquire(Context().WithTimeout(milliseconds(1))).error().Is(ErrDeadlineExceeded));
  none.Release(2);
  EXPECT_TRUE(none.Acquire({}, 2));
}

TEST(RwLock, AnotherThreadReleasesAndWritersComeFirst) {
  RwLock lock;
  lock.RLock();
  Task writer([&]() -> Status {
    lock.Lock();
    return {};
  });
  while (lock.TryRLock()) lock.RUnlock();  // until the writer waits
  Task([&]() -> Status {
    lock.RUnlock();
    return {};
  });
  ASSERT_TRUE(writer.Join());
  EXPECT_FALSE(lock.TryRLock() || lock.TryLock());
  lock.Unlock();
  EXPECT_TRUE(lock.TryLock());
}

}  // namespace
