// What all commands have in common.
#include <gmock/gmock.h>

#include <csignal>
#include <future>

#include "base/digest.h"
#include "base/text.h"
#include "tests/ferrik/dialogue.h"
#include "tests/support/http_server.h"

namespace {

TEST(Commands, CompleteInBash) {
  const Ferrik ferrik;
  const struct {
    const char *words, *want;
  } cases[] = {
      {"insp", "inspect"},
      {"l", "login logout list-tags"},
      {"inspect --no-t", "--no-tags"},
      {"copy oci", "no-files no-space oci: oci-archive:"},
      {"copy docker : //host/app : v", "no-files "},  // a tag, not "vantor-storage:"
      {"copy --authfile = oci", ""},
      {"copy -f oci", ""},
      {"copy --he", "--help"},
      {"--ver", "--version"},
      {"list-tags nosuch", ""},
  };
  ferrik.home.Write("completion", ferrik.Output({"completion", "bash"}));
  ferrik.home.Run("ln -s " FERRIK " ferrik");
  for (const auto& c : cases) {
    const std::string script = fmt::format(
        "HOME=$PWD; compopt() {{ case $1$2 in -onospace) printf 'no-space ';; "
        "+odefault) printf 'no-files ';; esac; }}; "
        "source completion; COMP_WORDS=('~/ferrik' {}); COMP_CWORD=$((${{#COMP_WORDS[@]}} - 1)); "
        "_ferrik_complete || true; echo \"${{COMPREPLY[*]}}\"",
        c.words);
    EXPECT_EQ(ferrik.home.Run(script), std::string(c.want) + "\n") << c.words;
  }
}

// Line ends are kept, what could drive the terminal is not.
TEST(Commands, SpeakToPeopleOnATerminal) {
  const Ferrik ferrik;
  Dialogue dialogue(ferrik, {"\x1b[2J"});
  dialogue.Await(
      "fatal: Unrecognized command `ferrik \\x1b[2J`\r\nTry 'ferrik --help' for more information\r\n");
  EXPECT_FALSE(dialogue.Program().Wait());
}

// "ferrik ... | head": ends as other programs do, without a word.
TEST(Commands, EndWithTheirReader) {
  const Ferrik ferrik;
  auto pipe = MakeDescriptorPipe().value();
  pipe.read = Fd();
  const auto errors = TemporaryFile::New(ferrik.home.Path(), "errors").value();
  ProcessCommand command = ferrik.Command({"inspect", kHello});
  command.out = pipe.write.Get();
  command.err = errors.Descriptor();
  const Status ended = Process::Start(command)->Wait();
  ASSERT_FALSE(ended);
  EXPECT_EQ(ended.error().Message(), "signal: broken pipe");
  EXPECT_EQ(ReadFile(errors.Path(), 1000).value(), "");
}

// Input that never comes, and a FIFO that nobody opens, do not outlast the time-out. Input that comes is
// read.
TEST(Commands, WaitForInputWithinTheirTime) {
  const Ferrik ferrik;
  ferrik.home.Run("mkfifo silent unopened; mkdir temporary");
  const std::string run = "timeout -s KILL 20 " FERRIK " --insecure-policy --tmpdir=temporary ";
  for (const char* command : {"inspect tarball:-", "copy tarball:- dir:out",
                              "inspect docker-archive:/dev/stdin", "list-tags docker-archive:unopened",
                              "inspect oci-archive:unopened", "login -u u --password-stdin r.test"}) {
    EXPECT_THAT(ferrik.home.Run(run + "--command-timeout=100ms " + command + " <> silent 2>&1 || true"),
                testing::HasSubstr("deadline exceeded"))
        << command;
  }
  EXPECT_EQ(ferrik.home.Run("ls temporary"), "");

  // Nor does a layer that never ends.
  ferrik.Output({"copy", kHello, "dir:endless"});
  const std::string layer = "endless/" + kHelloLayer.substr(7);
  EXPECT_THAT(ferrik.home.Run("rm " + layer + "; mkfifo " + layer + "; dd bs=1 if=/dev/zero of=" + layer +
                              " >/dev/null 2>&1 & " + run +
                              "--command-timeout=1s layers dir:endless 2>&1 || true; kill $! || true"),
              testing::HasSubstr("deadline exceeded"));

  ferrik.Output({"copy", kHello, "oci-archive:oci-archive.tar"});
  ferrik.Output({"copy", kHello, "docker-archive:docker-archive.tar"});
  for (const char* script :
       {"cat oci-archive.tar | {} tarball:-", "cat docker-archive.tar | {} docker-archive:/dev/stdin",
        "cat oci-archive.tar > unopened & {} oci-archive:unopened"}) {
    EXPECT_EQ(ferrik.home.Run(fmt::format(fmt::runtime(script), run + "inspect -f '{{len .Layers}}'")), "1\n")
        << script;
  }
  EXPECT_EQ(ferrik.Output({"inspect", "-f", "{{.Layers}}", "tarball:-:-"}, "x"),
            fmt::format("[{0} {0}]\n", digest::FromBytes("x")));

  // The layer's writer does not see the destination, even when reading has begun: a pipe holds less.
  ferrik.home.Run("{ head -c 2M /dev/zero; ls > seen; } | " + run + "copy -q tarball:- oci:early");
  EXPECT_THAT(ferrik.home.Read("seen"), testing::Not(testing::HasSubstr("early")));
}

// As in a service with LimitFSIZE=: an error that says so, and no part of a file.
TEST(Commands, ReportAFileThatMayNotGrow) {
  const Ferrik ferrik;
  ferrik.home.Run("mkdir temporary; head -c 2M /dev/urandom > layer");
  for (const char* destination : {"dir:dir", "oci:oci", "docker-archive:docker.tar", "oci-archive:oci.tar"}) {
    EXPECT_THAT(ferrik.home.Run("ulimit -f 1000; " FERRIK " --insecure-policy --tmpdir=temporary copy -q "
                                "tarball:layer " +
                                std::string(destination) + " 2>&1 || echo $?"),
                testing::ContainsRegex("file too large\"\n1\n$"))
        << destination;
  }
  EXPECT_EQ(ferrik.home.Run("find -size +100k"), "./layer\n");
}

// Stopped in the middle of a copy, it dies of the signal, and big temporary files do not stay behind.
TEST(Commands, CleanUpWhenStopped) {
  const Ferrik ferrik;
  http::TestServer registry;
  std::promise<void> asked;
  registry.On("GET /v2/", [&](const http::TestRequest&) -> http::TestAnswer {
    asked.set_value();
    return {.raw = "H", .then = http::Then::kStall};  // a whole header would let the copy go on
  });
  ferrik.home.Run("mkdir temporary");
  Process copy =
      Process::Start(ferrik.Command({"--tmpdir=temporary", "copy", "--src-tls-verify=false",
                                     "docker://" + registry.Host() + "/app", "oci-archive:app.tar"}))
          .value();
  asked.get_future().wait();
  EXPECT_THAT(ferrik.home.Run("ls temporary"), testing::StartsWith("container_images_oci"));
  ASSERT_TRUE(copy.Signal(SIGTERM));
  const Status ended = copy.Wait(Context().WithTimeout(std::chrono::seconds(30)));
  ASSERT_FALSE(ended);
  EXPECT_EQ(ended.error().Message(), "signal: terminated");
  EXPECT_EQ(ferrik.home.Run("ls temporary"), "");
}

}  // namespace
