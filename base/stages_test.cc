/*
 * Puts ReadAhead and SeeBeside through the same cases, with a failure in the source, in `see`, in
 * `end` or nowhere, and checks that the caller gets what a plain tee would give. A second test
 * leaves a stream without end early.
 */
#include <gtest/gtest.h>

#include <thread>

#include "base/io.h"
#include "tests/support/noise.h"

namespace {

constexpr Sentinel kLost{"lost"};

TEST(Stages, GiveWhatATeeGivesOnOtherThreads) {
  enum Failing { kNobody, kSource, kSee, kEnd };
  const std::string long_text = Noise(7'000'001);
  for (const auto cut : {ReadAhead, SeeBeside}) {
    for (const size_t size : {size_t{0}, size_t{70'000}, size_t{1} << 20, long_text.size()}) {
      for (const Failing failing : {kNobody, kSource, kSee, kEnd}) {
        // `see` fails on getting the last byte, and without bytes it is not called.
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
        // The result that ended the loop and that of one more read, since the outcome must stay.
        for (const Result<size_t>& last : {n, reader->Read(buffer)}) {
          EXPECT_TRUE(failing == kNobody ? last && *last == 0 : !last && last.error().Is(kLost));
        }
        EXPECT_TRUE(seen == text);
        // When `see` fails on its own thread, the caller may have had only a beginning of the
        // text.
        EXPECT_TRUE(failing == kSee ? text.starts_with(got) : got == text);
        EXPECT_EQ(ends, failing == kNobody || failing == kEnd);
        // 1 << 20 bytes are still handled on the caller's thread; only the longest text goes
        // beyond that.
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
    // 3 MiB are past the point where threads start, so the destructor meets them at work.
    LimitedReader some(*reader, 3 << 20);
    EXPECT_EQ(Drain(some).value_or(0), 3 << 20);
  }
}

}  // namespace
