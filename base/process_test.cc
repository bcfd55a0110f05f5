/*
 * Runs small shell scripts and checks from both sides what a started program gets and gives back.
 * The scripts report on themselves (their $0, directory, signal masks, process group), and the
 * tests compare that with the command. RunProcess serves for whole runs with input, output and
 * status, Process::Start where a test must hold the process itself, and FilterThrough where a
 * program stands between a source and a reader. The scripts need /proc and the usual tools on
 * PATH.
 */
#include "base/process.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include "base/task.h"
#include "base/text.h"

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

// Arguments pushed behind the script become its $0, $1 and so on, as `sh -c` has it.
ProcessCommand shell(const std::string& script) {
  return {.program = "sh", .arguments = {"sh", "-c", script}};
}

TEST(Process, GetsExactlyWhatTheCommandSays) {
  ProcessCommand command = shell(
      // $0, environment, directory, extra descriptor behind a gap, a process group of its own, SIGPIPE with
      // its default effect
      R"sh(echo "$0 $A $(pwd)"; read x <&4; echo "$x"; [ -e /proc/$$/fd/3 ] && echo third
           grep -h -e SigIgn -e SigBlk /proc/self/status
           [ $$ = "$(cut -d ' ' -f 5 /proc/$$/stat)" ] && echo leads
           echo bad >&2; exit 3)sh");
  command.arguments.push_back("-odd name");
  // A is there twice, and the script must see 2, the later one. PATH lets it find grep and cut.
  command.environment = {"A=1", "PATH=/usr/bin:/bin", "A=2"};
  command.directory = "/usr";
  command.own_group = true;
  DescriptorPipe pipe = *MakeDescriptorPipe();
  // Seven bytes fit into the pipe's buffer, so this returns although nobody reads yet.
  ASSERT_TRUE(WriteAll(pipe.write.Get(), "fourth\n"));
  // Descriptor 3 stays closed, so `echo third` must not run, and the read end becomes 4.
  command.extra = {-1, pipe.read.Get()};
  const auto output = RunProcess({}, command);
  ASSERT_TRUE(output) << output.error().Message();
  // grep prints lines in the order of /proc/self/status, hence SigBlk first. All zeros: nothing
  // blocked, nothing ignored.
  EXPECT_EQ(output->out,
            "-odd name 2 /usr\nfourth\nSigBlk:\t0000000000000000\nSigIgn:\t0000000000000000\nleads\n");
  EXPECT_EQ(output->err, "bad\n");
  EXPECT_EQ(output->status.error().Message(), "exit status 3");
  EXPECT_EQ(output->status.error().As<ExitError>()->code, 3);

  EXPECT_EQ(RunProcess({}, shell("kill -9 $$"))->status.error().Message(), "signal: killed");
  EXPECT_TRUE(Process::Start({.program = "no-such-program"}).error().Is(ErrNotFound));
  command.directory = "/nowhere";
  EXPECT_EQ(Process::Start(command).error().Message(), "fork/exec /usr/bin/sh: no such file or directory");
}

TEST(Process, KeepsTheDescriptorLimitForItself) {
  rlimit before, limit;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  // The hard limit is kept, since an unprivileged process could not raise it again.
  limit = {.rlim_cur = 1000, .rlim_max = before.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
  RaiseDescriptorLimit();
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
  EXPECT_EQ(limit.rlim_cur, before.rlim_max);
  EXPECT_EQ(RunProcess({}, shell("ulimit -n"))->out, "1000\n");
}

// More input, output and errors than any pipe holds, all at once; a program that ignores its input; one that
// leaves a child with its standard error behind; one that says too much.
TEST(Process, TalksInAllDirections) {
  const std::string big(5 << 20, 'x');
  // tee gives 5 MiB back on both streams while it is still being fed; feeding everything before
  // reading would block on full pipes.
  const auto output = RunProcess({}, shell("tee /dev/stderr"), big);
  ASSERT_TRUE(output) << output.error().Message();
  EXPECT_TRUE(output->out == big && output->err == big && output->status);
  EXPECT_EQ(RunProcess({}, shell("exec <&-; echo done"), big)->out, "done\n");
  // Standard output ends at once while standard error has 5 MiB to come, so the end of one must
  // not end the reading of the other.
  EXPECT_TRUE(RunProcess({}, shell("exec >&-; cat >&2"), big)->err == big);
  // The sleep holds standard error open after the shell has gone. Waiting for that stream to end
  // would run into the 30 seconds.
  EXPECT_EQ(RunProcess(Context().WithTimeout(seconds(30)), shell("sleep 60 >/dev/null & echo $!"))->err, "");
  EXPECT_EQ(RunProcess({}, {.program = "yes", .arguments = {"yes"}}, "", 1000).error().Message(),
            "exceeded maximum allowed size of 1000 bytes");
}

TEST(Process, EndsWithItsContextAndItsOwner) {
  // The shell has a child of its own, which would survive with the output open if only the shell
  // were killed.
  ProcessCommand sleeper = shell("sleep 60 & echo $!; wait");
  sleeper.own_group = true;
  Cancelable cancel;
  Task canceller([&]() -> Status {
    static_cast<void>(Context().Sleep(milliseconds(50)));
    cancel.Cancel();
    return {};
  });
  EXPECT_TRUE(RunProcess(cancel.Get(), sleeper).error().Is(ErrCanceled));

  // The death signal follows the thread that started the child, which here ends at once.
  DescriptorPipe out = *MakeDescriptorPipe();
  sleeper.out = out.write.Get();
  sleeper.death_signal = SIGKILL;
  std::optional<Process> process;
  ASSERT_TRUE(Task([&]() -> Status {
                process = TRY(Process::Start(sleeper));
                return {};
              }).Join());
  // While this copy of the write end is open, the read below could not come to an end.
  out.write = Fd();
  // The starting thread has been joined, so a deadline here, and not an exit, shows that the death
  // signal has not struck.
  EXPECT_TRUE(process->Wait(Context().WithTimeout(milliseconds(50))).error().Is(ErrDeadlineExceeded));
  process.reset();
  FileReader reader(std::move(out.read));
  const std::string child = *ReadAtMost(reader, 100);  // ends when the whole group is gone
  EXPECT_NE(child, "");
}

TEST(Process, Filters) {
  const std::string big(3 << 20, 'y');
  auto same = FilterThrough({}, shell("cat"), std::make_unique<StringReader>(big));
  EXPECT_TRUE(*ReadAtMost(*same, 10 << 20) == big);

  auto bad = FilterThrough({}, shell("cat; echo 'not\nso'; printf 'oh no\n\n' >&2; exit 2"),
                           std::make_unique<StringReader>("a"));
  char buffer[100];
  // The 8 bytes are "a" from cat and "not\nso\n" from echo; the failure must wait for the next
  // read.
  EXPECT_EQ(std::string(buffer, *ReadUpTo(*bad, std::span(buffer, 8))), "anot\nso\n");
  EXPECT_EQ(bad->Read(buffer).error().Message(), "oh no: exit status 2");
  EXPECT_EQ(bad->Read(buffer).error().Message(), "oh no: exit status 2");

  // The failure of the source wins over what the program makes of it.
  auto broken = FilterThrough({}, shell("cat; exit 1"), Produce({}, [](const Context&, Writer& w) -> Status {
                                TRY(w.Write("half"));
                                return Errorf("lost");
                              }));
  EXPECT_EQ(Drain(*broken).error().Message(), "lost");

  // What the program leaves is still read, and leaving early ends program and source.
  int64_t seen = 0;
  auto counted = [&] {
    return std::make_unique<TeeReader>(std::make_unique<StringReader>(big),
                                       [&](std::string_view data) -> Status {
                                         seen += static_cast<int64_t>(data.size());
                                         return {};
                                       });
  };
  auto head = FilterThrough({}, shell("head -c 5"), counted());
  EXPECT_EQ(*ReadAtMost(*head, 10), "yyyyy");
  // head leaves after five bytes, yet all 3 MiB of the source have been pulled.
  EXPECT_EQ(seen, 3 << 20);
  FilterThrough({}, shell("sleep 60"), counted()).reset();

  // Even a program that cannot start gives a reader; the error comes from Read.
  auto missing = FilterThrough({}, {.program = "/nowhere/x", .arguments = {"x"}}, counted());
  EXPECT_TRUE(IsNotExist(missing->Read(buffer).error()));
}

}  // namespace
