// login and logout.
#include <gmock/gmock.h>
#include <signal.h>

#include "base/text.h"
#include "tests/ferrik/dialogue.h"
#include "tests/support/http_server.h"
#include "tests/support/registry.h"

namespace {

using testing::HasSubstr;

// As one does that waits for a locked keyring.
TEST(Login, ASilentHelperEndsWithTheTimeOut) {
  // The helper that auth.json names "silent" is the script docker-credential-silent, and it is
  // found because the working directory is put first in PATH.
  const Ferrik ferrik;
  // The sleep of 25 seconds outlasts the 20 after which timeout kills the program, so a run that
  // waited for the helper would die without the expected message. With exec the shell itself
  // becomes the sleep, and no child is left behind to hold the output open.
  ferrik.home.Write("docker-credential-silent", "#!/bin/sh\nexec sleep 25\n");
  ferrik.home.Write("auth.json", R"({"credHelpers": {"127.0.0.1:1": "silent"}})");
  for (const std::string command : {"inspect docker://127.0.0.1:1/app", "logout 127.0.0.1:1"}) {
    // The program's own limit of 500 ms has to strike first. As the run then fails, "|| true" lets
    // the shell line end with status 0.
    EXPECT_THAT(ferrik.home.Run("chmod +x docker-*; PATH=$PWD:$PATH timeout -s KILL 20 " FERRIK
                                " --command-timeout=500ms " +
                                command + " --authfile=auth.json 2>&1 || true"),
                HasSubstr("deadline exceeded"))
        << command;
  }
}

TEST(Login, StoresWhatTheRegistryAccepts) {
  const docker::TestRegistry registry({.access = docker::TestRegistry::kPassword});
  const std::string host = registry.Host();
  const Ferrik ferrik;
  const std::vector<std::string> login = {"login", "--tls-verify=false", "-u", "user", host};
  // The varied options land behind the host, so the program has to accept options after its
  // positional argument.
  const auto with = [&](std::vector<std::string> more) {
    more.insert(more.begin(), login.begin(), login.end());
    return more;
  };
  // The refused login comes first, while nothing is stored: the next check can then tell that a
  // failure leaves no user behind.
  EXPECT_EQ(ferrik.Failure(with({"-p", "wrong"})),
            fmt::format(R"(1 "logging into \"{}\": invalid username/password")", host));
  EXPECT_EQ(ferrik.Failure({"login", "--get-login", host}), fmt::format("1 \"not logged into {}\"", host));
  // The password is "pass:word", as given outright further down. The login succeeds only if the
  // line break inside the input is dropped as well as the one at its end.
  EXPECT_EQ(ferrik.Output(with({"--password-stdin", "-v"}), "pass:\r\nword\n"),
            "Used:  " + ferrik.home.Path("run/vantor/auth.json") + "\nLogin Succeeded!\n");
  EXPECT_EQ(ferrik.Output({"login", "--get-login", host}), "user\n");
  // No user is given, so this relies on what the login before it stored. The scheme and the path
  // "/x" are cut off: the messages name the bare host.
  EXPECT_EQ(ferrik.Output({"login", "--tls-verify=false", "http://" + host + "/x"}),
            fmt::format("Authenticating with existing credentials for {0}\nExisting credentials are valid. "
                        "Already logged in to {0}\n",
                        host));
  // A namespace keeps its own.
  ferrik.Output({"login", "--tls-verify=false", "-u", "user", "-p", "pass:word", host + "/team"});
  EXPECT_THAT(ferrik.home.Read("run/vantor/auth.json"), HasSubstr("\"" + host + "/team\""));
  // The namespace goes first and by its own key. The host's entry is then left for --all, and the
  // query after it shows that it is gone.
  EXPECT_EQ(ferrik.Output({"logout", host + "/team"}), "Removed login credentials for " + host + "/team\n");
  EXPECT_EQ(ferrik.Output({"logout", "--all"}), "Removed login credentials for all registries\n");
  EXPECT_EQ(ferrik.Run({"login", "--get-login", host}).status, 1);

  // What another tool stored is left to that tool.
  ferrik.home.Run("mkdir .docker");
  // The doubled braces stand for single ones in the format. The first colon in the encoded text
  // parts the user from the password, which has a colon of its own.
  ferrik.home.Write(".docker/config.json", fmt::format(R"({{"auths": {{"{}": {{"auth": "{}"}}}}}})", host,
                                                       Base64("user:pass:word")));
  EXPECT_THAT(ferrik.Output({"logout", "--tls-verify=false", host}),
              HasSubstr("Existing credentials were established via docker login."));
}

TEST(Login, AsksAtTheTerminal) {
  const docker::TestRegistry registry({.access = docker::TestRegistry::kPassword});
  const Ferrik ferrik;
  const std::vector<std::string> login = {"login", "--tls-verify=false", registry.Host()};
  Dialogue first(ferrik, login);
  first.Await("Username: ");
  first.Type(" user \n");
  first.Await("Password: ");
  // 0x7f is the terminal's erase key: "pass:wort" loses its last letter and gets a "d". The
  // literal is split because "\x7fd" would be read as one longer hex escape.
  first.Type(
      "pass:wort\x7f"
      "d\n");
  first.Await("Login Succeeded!");
  EXPECT_TRUE(first.Program().Wait());
  EXPECT_EQ(first.screen.find("pass:"), std::string::npos) << "the password is not shown";

  // What is stored does no longer hold; who it was for does.
  ferrik.home.Write("run/vantor/auth.json", fmt::format(R"({{"auths": {{"{}": {{"auth": "{}"}}}}}})",
                                                        registry.Host(), Base64("user:old")));
  Dialogue again(ferrik, login);
  again.Await(
      "Existing credentials are invalid, please enter valid username and password\r\nUsername (user): ");
  // An empty line accepts the name that the prompt shows in parentheses.
  again.Type("\n");
  again.Await("Password: ");
  again.Type("pass:word\n");
  // With echo off the typed line end is not shown, so the line break before the message has to
  // come from the program.
  again.Await("\r\nLogin Succeeded!");
  EXPECT_TRUE(again.Program().Wait());

  Dialogue interrupted(ferrik, {"login", "--tls-verify=false", "-u", "user", registry.Host()});
  interrupted.Await("Password: ");
  while (interrupted.Echoes()) usleep(1000);
  // The loop above waits until echo is off. A signal sent sooner could arrive before the terminal
  // was changed, and there would be no settings to put back.
  EXPECT_TRUE(interrupted.Program().Signal(SIGINT));
  interrupted.Await("getting username and password: reading password: interrupted");
  EXPECT_FALSE(interrupted.Program().Wait());
  EXPECT_TRUE(interrupted.Echoes()) << "the terminal has its settings back";

  // Nobody types here, so the time-out of one second has to end the prompt, and echo has to be on
  // again afterwards.
  Dialogue late(ferrik, {"--command-timeout=1s", "login", "-u", "user", registry.Host()});
  late.Await("reading password: context deadline exceeded");
  EXPECT_TRUE(late.Echoes());

  // Started in the background, and stopped at its prompt. A shell that continues it has echo switched on.
  ProcessCommand shell = ferrik.Command(login);
  // After this the shell gets the program's path as $0 and the login's arguments as $@, since
  // "bash -c" hands on what follows its script in that way.
  shell.arguments[0] = shell.program;
  shell.program = "setsid";
  // "set -m" gives the background job a process group of its own, so the terminal stops it when it
  // wants to prompt. The first fg brings it to the prompt, the second continues it after Ctrl-Z.
  const char* script = R"(set -m; "$0" "$@" -u user & wait; fg; stty echo; echo Continued.; fg)";
  // Job control needs a controlling terminal, which "setsid --ctty" gives to the new session.
  shell.arguments.insert(shell.arguments.begin(), {"setsid", "--ctty", "bash", "-c", script});
  Dialogue stopped(shell);
  stopped.Await("Password: ");
  // 0x1a is Ctrl-Z, which the terminal turns into a stop signal for the foreground job.
  stopped.Type("\x1a");
  stopped.Await("Continued.");
  // The continued program has to switch echo off again before the password is typed. The wait ends
  // after some ten seconds, so that a program which never does so fails at the check of the screen
  // and does not hang the test.
  for (int i = 0; i < 10'000 && stopped.Echoes(); ++i) usleep(1000);
  stopped.Type("pass:word\n");
  stopped.Await("Login Succeeded!");
  EXPECT_EQ(stopped.screen.find("pass:word"), std::string::npos) << "the password is not shown";

  // The default file holds a user by now, and the prompt would name him. An --authfile that was
  // never written gives the plain prompt.
  Dialogue nameless(ferrik, {"login", "--tls-verify=false", "--authfile=none.json", registry.Host()});
  nameless.Await("Username: ");
  EXPECT_TRUE(nameless.Program().Signal(SIGINT));
  nameless.Await("reading username: context canceled");
}

TEST(Login, SaysWhatIsWrong) {
  const Ferrik ferrik;
  // Each `want` is the exit status followed by the message in quotes, with the quotes inside it
  // escaped.
  const struct {
    std::vector<std::string> arguments;
    std::string want;
  } cases[] = {
      {{"login"}, R"(1 "please provide a registry to log in to")"},
      {{"login", "a", "b"}, R"(1 "login accepts only one registry to log in to")"},
      {{"login", "--authfile=a", "--compat-auth-file=b"},
       R"(1 "options for paths to the credential file and to the Docker-compatible credential file can not be set )"
       R"(simultaneously")"},
      {{"login", "reg.test/team:v1"}, R"(1 "reference \"reg.test/team:v1\" contains tag or digest")"},
      {{"login", "team/app"},
       R"(1 "internal error: key \"team/app\" registry mismatch, \"docker.io/team/app\" vs. \"docker.io\"")"},
      {{"login", "--password-stdin", "reg.test"}, R"(1 "Must provide --username with --password-stdin")"},
      {{"login", "--password-stdin", "-u", "u", "-p", "p", "reg.test"},
       R"(1 "Can't specify both --password-stdin and --password")"},
      {{"login", "reg.test"},
       R"(1 "getting username and password: reading username: unexpected end of data")"},
      {{"logout"}, R"(1 "please provide a registry to log out from")"},
      {{"logout", "--all", "reg.test"}, R"(1 "--all takes no arguments")"},
      {{"logout", "--authfile=nosuch", "reg.test"},
       R"(1 "credential file is not accessible: faccessat nosuch: no such file or directory")"},
      // Nobody is asked: the address leads nowhere.
      {{"logout", "192.0.2.1"}, R"(1 "not logged into 192.0.2.1")"},
  };
  for (const auto& c : cases) EXPECT_EQ(ferrik.Failure(c.arguments), c.want);
  // Only the first 21 characters are compared, which is just the prefix up to the blank after the
  // colon. The reason that follows is left open.
  EXPECT_EQ(ferrik.Failure({"login", "--password-stdin", "-u", "u", "reg.test"}, std::string(70'000, 'x'))
                .substr(0, 21),
            "1 \"reading password: ");
}

}  // namespace
