/*
 * Checks the default judgement of errors and the retry loop. The first test runs a table of plain,
 * wrapped and listed errors through IsErrorRetryable. The second drives Fetch with an operation
 * that counts its runs, and looks at the count, the log and the final error.
 */
#include "common/retry/retry.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "base/log.h"
#include "image/docker/errors.h"
#include "tests/support/http_server.h"

namespace retry {
namespace {

Error registryError(std::string_view code) {
  return Error::Of(docker::RegistryError{.code = docker::CodeFor(code), .message = "x"});
}
// The errors are both the list's content and its causes, so a list of two passes only if it is
// recognized before its causes are counted.
Error list(std::vector<Error> errors) { return Error::Of(docker::RegistryErrorList{errors}, errors); }

// Gets the error from a real exchange with a local server that closes the connection during the
// body. Server and client are gone when the error is returned.
Error endOfConnection() {
  http::TestServer server;
  server.On("GET /", {{.body = "abc", .cut = 1, .then = http::Then::kClose}});
  http::Client client;
  const auto response = client.Send({}, {.url = server.At("/")});
  return ReadAtMost(*response->body, 100).error();
}

TEST(Retry, KnowsWhatIsWorthAnotherTry) {
  const Error reset = MakeSystemError(ECONNRESET, "read"), missing = MakeSystemError(ENOENT, "open");
  // Wrap makes an error a cause, while plain formatting keeps just its text; hence "text only" is
  // final although it mentions a reset. "two causes" and "store's list" hold the same two resets,
  // but only the list is retryable.
  const struct {
    const char* name;
    Error error;
    bool retryable;
  } cases[] = {
      {"reset", reset, true},
      {"wrapped reset", Errorf("reading: {}", Wrap(Errorf("blob: {}", Wrap(reset)))), true},
      {"lost connection", Errorf("reading: {}", Wrap(endOfConnection())), true},
      {"short file", ErrUnexpectedEnd, false},
      {"missing", missing, false},
      {"text only", Errorf("connection reset: {}", reset), false},
      {"two causes", Errorf("{} and {}", Wrap(reset), Wrap(reset)), false},
      {"store's list", ListErrors({reset, reset}).error(), true},
      {"store's mixed list", ListErrors({reset, missing}).error(), false},
      {"canceled", Errorf("x: {}", Wrap(ErrCanceled)), false},
      {"too slow", ErrDeadlineExceeded, false},
      {"unknown manifest", Errorf("x: {}", Wrap(registryError("MANIFEST_UNKNOWN"))), false},
      {"denied", registryError("DENIED"), false},
      {"too many requests", registryError("TOOMANYREQUESTS"), true},
      {"a busy token server", Errorf("x: {}", Wrap(docker::ErrRegistryTooManyRequests)), true},
      {"a code without a message", Error::Of(docker::CodeFor("UNAVAILABLE")), true},
      {"a final code without a message", Error::Of(docker::CodeFor("DENIED")), false},
      {"a list of good ones", list({registryError("UNKNOWN"), reset}), true},
      {"a list with a bad one", list({reset, missing}), false},
      {"an empty list", list({}), true},
  };
  for (const auto& c : cases) EXPECT_EQ(IsErrorRetryable(c.error), c.retryable) << c.name;
}

TEST(Retry, TriesAgainAsOftenAsAsked) {
  std::string log;
  logging::Capture(&log);
  int tries = 0;
  // The operation fails until run number `good` and then returns that number. `good` is captured
  // by value because the inner lambda outlives the call that makes it.
  const auto fail_until = [&](int good) {
    return [&tries, good]() -> Result<int> {
      if (++tries >= good) return tries;
      return MakeSystemError(ETIMEDOUT, "connect");
    };
  };
  // A delay of 0 would select the doubling waits that start at 1 s, so the shortest nonzero one
  // keeps the test fast.
  const Options twice{.MaxRetry = 2, .Delay = std::chrono::nanoseconds(1)};
  // Runs 1 and 2 fail and run 3, the last one allowed, succeeds.
  EXPECT_EQ(Fetch({}, fail_until(3), twice).value(), 3);
  EXPECT_NE(log.find("Failed, retrying in 1ns ... (2/2). Error: connect: connection timed out"), log.npos)
      << log;
  tries = 0;
  EXPECT_FALSE(Fetch({}, fail_until(4), twice));
  // One first run and two retries; the fourth, which would succeed, is not reached.
  EXPECT_EQ(tries, 3);

  // The end of the context ends the wait, and the operation's own error is returned.
  tries = 0;
  // Delay is left at 0, so the first wait would take 1 s and the context ends long before that.
  const auto ended =
      Fetch(Context().WithTimeout(std::chrono::milliseconds(1)), fail_until(9), {.MaxRetry = 9});
  EXPECT_EQ(ended.error().Errno(), ETIMEDOUT);
  EXPECT_EQ(tries, 1);
  // `log` is local to this test, so the capture must end before it goes away.
  logging::Capture(nullptr);
}

}  // namespace
}  // namespace retry
