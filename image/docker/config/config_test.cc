/*
 * Runs the credential look-up, storing and removal against real files and small shell scripts that
 * act as helper programs, all inside a scratch directory. The fixture points PATH,
 * XDG_RUNTIME_DIR, XDG_CONFIG_HOME and DOCKER_CONFIG there, and the tests then vary the auth
 * files, the helper order and the SystemContext. Results are compared as short strings made by
 * Get, while what was written is checked byte by byte or with whitespace stripped.
 */
#include "image/docker/config/config.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/file.h"
#include "base/log.h"
#include "base/task.h"
#include "base/text.h"
#include "tests/support/scratch.h"
#include "tests/support/variable.h"

namespace docker::config {
namespace {

// A home of its own, with helper programs on PATH: "keeper" keeps one file for each server, "broken" prints a
// secret and fails.
class Credentials : public testing::Test {
 protected:
  void SetUp() override {
    // The action is the script's argument and its input comes on stdin. A file in the store is
    // named after its server and holds the entry as it was received; sed cuts that name out of the
    // ServerURL member. An absent entry is reported on stdout with exit status 1, and list joins
    // the file names into one JSON object.
    Program("docker-credential-keeper", R"sh(cd "$(dirname "$0")/store"
missing() { echo credentials not found in native keychain; exit 1; }
case $1 in
  get) IFS= read -r server; [ -f "$server" ] || missing; cat "$server" ;;
  store) read -r entry; echo "$entry" > "$(echo "$entry" | sed 's/.*"ServerURL":"//; s/".*//')" ;;
  erase) IFS= read -r server; rm "$server" 2>&1 ;;
  list) for f in *; do [ -f "$f" ] && list="$list$comma\"$f\":\"u\"" && comma=,; done; echo "{$list}" ;;
esac)sh");
    // The output alone would pass for a valid login, so only the exit status tells that it must
    // not be used.
    Program("docker-credential-broken", "echo '{\"Username\":\"u\",\"Secret\":\"s3cret\"}'; exit 3");
    EXPECT_TRUE(MkdirAll(scratch.Path("bin/store"), 0700));
    for (const char* directory : {"run/vantor", "config/vantor", "docker"})
      EXPECT_TRUE(MkdirAll(scratch.Path(directory), 0700));
    Helpers("");
  }
  void Program(const std::string& name, const std::string& script) {
    EXPECT_TRUE(MkdirAll(scratch.Path("bin"), 0700));
    scratch.Write("bin/" + name, "#!/bin/sh\n" + script + "\n");
    chmod(scratch.Path("bin/" + name).c_str(), 0700);
  }
  // The lookup order; a new file each time, since a configuration that was read is kept.
  void Helpers(const std::string& list) {
    const std::string name = fmt::format("{}.conf", ++configurations_);
    scratch.Write(name, list.empty() ? "" : "credential-helpers = [" + list + "]");
    sys.SystemRegistriesConfPath = scratch.Path(name);
    // This directory is never created, so no further configuration files can add to the one
    // written here.
    sys.SystemRegistriesConfDirPath = scratch.Path("none");
  }
  // "user/password/token", or the error without our paths.
  std::string Get(const std::string& key) const {
    const auto found = GetCredentials({}, sys, key);
    // Scratch paths differ from run to run; with them cut out, the expected messages can be fixed
    // text.
    if (!found) return ReplaceAll(found.error().Message(), scratch.Path(), "");
    // No credentials at all come out as "//", which a test can tell from an error because an error
    // is a message.
    return found->Username + "/" + found->Password.Reveal() + "/" + found->IdentityToken.Reveal();
  }
  static std::string Entry(const std::string& key, const std::string& login, const std::string& token = "") {
    // The login is "user:password" and is encoded here: Entry("a.test", "u:4") gives
    // "a.test":{"auth":"dTo0"}. Keys and tokens are inserted without JSON escaping, so they have
    // to be plain text.
    return fmt::format(R"("{}":{{"auth":"{}"{}}})", key, Base64(login),
                       token.empty() ? "" : ",\"identitytoken\":\"" + token + "\"");
  }
  static std::string Auths(const std::vector<std::string>& entries) {
    return "{\"auths\":{" + Join(entries, ",") + "}}";
  }

  // Must stay above the variables below: members are constructed in the order of declaration, and
  // their initializers call scratch.Path.
  Scratch scratch;
  SystemContext sys;

 private:
  const ScopedVariable path_ = FirstInPath(scratch.Path("bin"));
  const ScopedVariable runtime_{"XDG_RUNTIME_DIR", scratch.Path("run")};
  const ScopedVariable config_{"XDG_CONFIG_HOME", scratch.Path("config")};
  const ScopedVariable docker_{"DOCKER_CONFIG", scratch.Path("docker")};
  int configurations_ = 0;
};

TEST_F(Credentials, AreFound) {
  // The empty login for reg.test/a/b does not fall back to the wider reg.test/a beside it; the
  // next file's entry is taken. "host:2:3" is split at the first colon, so the password is "2:3".
  scratch.Write("run/vantor/auth.json",
                Auths({Entry("reg.test/a/b", ""), Entry("reg.test/a", "ns:1"), Entry("reg.test", "host:2:3"),
                       Entry("odd.test", "nocolon"), Entry("token.test", "x:", "refresh")}));
  scratch.Write("config/vantor/auth.json",
                Auths({Entry("reg.test/a/b", "second:5"), Entry("later.test", "later:6")}));
  scratch.Write("docker/config.json",
                "{\"auths\":{" + Entry("https://index.docker.io/v1/", "hub:7") + "},\"HttpHeaders\":{}}");
  const std::pair<const char*, const char*> cases[] = {
      {"reg.test/a/b", "second/5/"},
      {"reg.test/a/c", "ns/1/"},
      {"reg.test/x", "host/2:3/"},
      {"reg.test", "host/2:3/"},
      {"later.test/any", "later/6/"},
      {"docker.io/library/busybox", "hub/7/"},
      {"odd.test", "//"},
      {"token.test", "x//refresh"},
      {"nobody.test", "//"},
      {"https://reg.test", "key https://reg.test contains http[s]:// prefix"},
      {"reg.test/a:1", "key reg.test/a:1 contains a ':' character after host[:port]"},
  };
  std::string lines;
  // Capture hands back the previous target, which is put back below before the local string goes
  // out of scope.
  std::string* const former = logging::Capture(&lines);
  for (const auto& [key, want] : cases) EXPECT_EQ(Get(key), want) << key;
  logging::Capture(former);
  EXPECT_NE(lines.find("odd.test"), std::string::npos);
  // A malformed login is reported by its key alone, since the decoded text may be a password.
  EXPECT_EQ(lines.find("nocolon"), std::string::npos);

  // One broken file hides the rest of the files, but not the next helper.
  scratch.Write("run/vantor/auth.json", "{");
  EXPECT_TRUE(
      Get("later.test").starts_with("reading JSON file \"run/vantor/auth.json\": unmarshaling JSON at "))
      << Get("later.test");
  Helpers("'vantor-auth.json','keeper'");
  // The user name "<token>" marks the secret as an identity token, so user and password stay empty
  // and the result is "//t".
  scratch.Write("bin/store/later.test", R"({"username":"<token>","secret":"t"})");
  EXPECT_EQ(Get("later.test"), "//t");

  // A file that sends a registry to a helper; a helper's secret stays out of messages.
  scratch.Write("run/vantor/auth.json", R"({"credHelpers":{"later.test":"broken"}})");
  Helpers("");
  // The entry for later.test also serves later.test/x. The helper did print something, but its
  // JSON is withheld, which leaves nothing between the backquotes.
  EXPECT_EQ(Get("later.test/x"), "error getting credentials - err: exit status 3, out: ``");
  // Prints a plain line before the JSON, to show that the harmless part of the output still
  // reaches the message.
  Program("docker-credential-old", "echo The store is old.; exec docker-credential-broken");
  scratch.Write("run/vantor/auth.json", R"({"credHelpers":{"later.test":"old"}})");
  EXPECT_EQ(Get("later.test"), "error getting credentials - err: exit status 3, out: `The store is old.`");

  // Credentials given in the context win even when they are empty: the failing helper is not
  // reported and the result is simply none.
  sys.DockerAuthConfig.emplace();
  EXPECT_EQ(Get("later.test"), "//");
}

// Whoever chooses a file gets that file alone; without a choice, a place that is missing costs a login but no
// look-up.
TEST_F(Credentials, ComeFromTheChosenFile) {
  // own.test is only in this default file, so finding it while a file is chosen would show that
  // the search went on past the choice.
  scratch.Write("config/vantor/auth.json", Auths({Entry("reg.test", "own:1"), Entry("own.test", "own:2")}));
  scratch.Write("chosen", Auths({Entry("reg.test", "chosen:3")}));
  // The old format has no "auths" around its entries, and its keys are URLs. It can be read, but
  // storing into it is refused.
  scratch.Write("legacy", "{" + Entry("https://reg.test/v1/", "legacy:4") + "}");
  std::string SystemContext::*const settings[] = {&SystemContext::AuthFilePath,
                                                  &SystemContext::DockerCompatAuthFilePath,
                                                  &SystemContext::LegacyFormatAuthFilePath};
  for (const auto setting : settings) {
    const bool legacy = setting == &SystemContext::LegacyFormatAuthFilePath;
    sys.*setting = scratch.Path(legacy ? "legacy" : "chosen");
    EXPECT_EQ(Get("reg.test/ns/x"), legacy ? "legacy/4/" : "chosen/3/");
    EXPECT_EQ(Get("own.test"), "//");
    EXPECT_EQ(SetCredentials({}, sys, "new.test", "u", Secret("p")).has_value(), !legacy);
    (sys.*setting).clear();
  }

  // A process that works on the local store has another user ID than the one that logged in.
  scratch.Run("mkdir -p root/run/vantor/4711; cp chosen root/run/vantor/4711/auth.json");
  sys.RootForImplicitAbsolutePaths = scratch.Path("root");
  {
    // The user ID becomes part of the path below the root, run/vantor/4711/auth.json. Were that
    // file missed, the login "chosen:3" would not be found, as the default file has "own:1" for
    // reg.test.
    const ScopedVariable user("_VANTOR_ROOTLESS_UID", "4711");
    EXPECT_EQ(Get("reg.test"), "chosen/3/");
  }
  sys.RootForImplicitAbsolutePaths.clear();

  // The look-up skips the missing directory and goes on to the file under XDG_CONFIG_HOME, whereas
  // storing refuses rather than creating the directory or picking another place.
  setenv("XDG_RUNTIME_DIR", scratch.Path("nowhere").c_str(), 1);
  EXPECT_EQ(Get("own.test"), "own/2/");
  const auto refused = SetCredentials({}, sys, "new.test", "u", Secret("p"));
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().Message().starts_with(Quote(scratch.Path("nowhere")) +
                                                    " directory set by $XDG_RUNTIME_DIR does not exist."))
      << refused.error().Message();
}

TEST_F(Credentials, AreStoredAndRemoved) {
  const std::string file = scratch.Path("run/vantor/auth.json");
  EXPECT_EQ(*SetCredentials({}, sys, "reg.test/ns", "me", Secret("p:w")), file);
  // The layout is fixed too: tabs, and no newline at the end. "bWU6cDp3" is the encoded "me:p:w",
  // which is read back as user "me" and password "p:w".
  EXPECT_EQ(scratch.Read("run/vantor/auth.json"),
            "{\n\t\"auths\": {\n\t\t\"reg.test/ns\": {\n\t\t\t\"auth\": \"bWU6cDp3\"\n\t\t}\n\t}\n}");
  struct stat info;
  stat(file.c_str(), &info);
  EXPECT_EQ(info.st_mode & 0777, 0600u);
  EXPECT_EQ(Get("reg.test/ns/x"), "me/p:w/");

  // A helper that does not take namespaces passes them on to the next one.
  Helpers("'keeper','vantor-auth.json'");
  EXPECT_EQ(*SetCredentials({}, sys, "reg.test", "u", Secret("1")), "credential helper: keeper");
  EXPECT_EQ(*SetCredentials({}, sys, "reg.test/other", "u", Secret("2")), file);
  EXPECT_EQ(Get("reg.test"), "u/1/");
  EXPECT_TRUE(RemoveAuthentication({}, sys, "reg.test"));
  // The file still holds reg.test/ns and reg.test/other at this point, so removing a registry does
  // not take its namespaces along, nor does it count them as a login.
  EXPECT_TRUE(RemoveAuthentication({}, sys, "reg.test").error().Is(ErrNotLoggedIn));
  EXPECT_TRUE(RemoveAuthentication({}, sys, "reg.test/other"));

  // Nor does one that the file names for the registry: what the file had for a namespace would not be found.
  scratch.Write("run/vantor/auth.json", "{\"auths\":{" + Entry("h.test:5000/old", "u:3") +
                                            "},\"credHelpers\":{\"h.test:5000\":\"keeper\"}}");
  Helpers("");
  const auto refused = SetCredentials({}, sys, "h.test:5000/ns", "u", Secret("4"));
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().Message(),
            "updating " + Quote(file) + ": namespaced key is not supported for credential helper keeper");
  EXPECT_EQ(*SetCredentials({}, sys, "h.test:5000", "u", Secret("5")), "credential helper: keeper");
  // Without the port this is another registry, so the helper named for h.test:5000 has no say and
  // the file takes the namespace.
  EXPECT_EQ(*SetCredentials({}, sys, "h.test/ns", "u", Secret("6")), file);
  EXPECT_TRUE(RemoveAuthentication({}, sys, "h.test:5000/old"));
  // The helper is asked for the whole registry, hence "u/5/" for h.test:5000/ns; the second half
  // comes from the file.
  EXPECT_EQ(Get("h.test:5000/ns") + Get("h.test/ns"), "u/5/u/6/");
  Helpers("'keeper','vantor-auth.json'");

  // Everything goes, also when one entry names a helper that has nothing, or none that is there.
  EXPECT_TRUE(SetCredentials({}, sys, "kept.test", "u", Secret("3")));
  scratch.Write("run/vantor/auth.json", "{\"auths\":{" + Entry("a.test", "u:4") +
                                            "},\"credHelpers\":{\"b.test\":\"keeper\",\"c.test\":\"gone\"}}");
  EXPECT_TRUE(RemoveAllAuthentication({}, sys));
  // The credHelpers member is gone as well, while "auths" stays as an empty object.
  EXPECT_EQ(scratch.Read("run/vantor/auth.json"), "{\n\t\"auths\": {}\n}");
  EXPECT_EQ(Get("kept.test") + Get("a.test"), "////");
  Helpers("'no-such-helper'");
  EXPECT_TRUE(RemoveAllAuthentication({}, sys));
  // Having nowhere to store is an error, although removing everything with the same absent helper
  // succeeded.
  EXPECT_FALSE(SetCredentials({}, sys, "a.test", "u", Secret("5")));

  // The other tool's file keeps what is not ours.
  scratch.Write("docker.json", R"({"psFormat":"<b>","auths":{}})");
  Helpers("");
  sys.DockerCompatAuthFilePath = scratch.Path("docker.json");
  EXPECT_TRUE(SetCredentials({}, sys, "docker.io", "me", Secret("pw")));
  // Namespaces are refused for this file, which keeps docker.io under its URL key. Rewriting it
  // turns "<b>" into escapes that mean the same string in JSON.
  EXPECT_FALSE(SetCredentials({}, sys, "docker.io/me", "me", Secret("pw")));
  EXPECT_EQ(
      scratch.Read("docker.json"),
      "{\n\t\"auths\": {\n\t\t\"https://index.docker.io/v1/\": {\n\t\t\t\"auth\": \"bWU6cHc=\"\n\t\t}\n\t},\n"
      "\t\"psFormat\": \"\\u003cb\\u003e\"\n}");
  EXPECT_EQ(Get("docker.io/library/x"), "me/pw/");
}

// After a logout nothing may find the password: under no other name of the registry, and behind no link.
TEST_F(Credentials, AreRemovedForGood) {
  const std::pair<const char*, const char*> cases[] = {
      {"reg.test", "https://reg.test/v1/"},
      {"reg.test", "http://reg.test"},
      {"docker.io", "https://index.docker.io/v1/"},
  };
  // Neither may be removed with reg.test: one is a namespace of it, the other a different host
  // whose name merely starts the same way.
  const std::string kept = Entry("reg.test/ns", "ns:2") + "," + Entry("https://reg.test.other", "o:3");
  for (const auto setting : {&SystemContext::AuthFilePath, &SystemContext::DockerCompatAuthFilePath}) {
    sys.*setting = scratch.Path("link.json");
    for (const auto& [key, stored] : cases) {
      scratch.Write("docker/target.json", Auths({Entry(stored, "u:1"), kept}));
      // Only root can give a file away; for others the owner check below compares their own IDs.
      scratch.Run(
          "ln -sf docker/target.json link.json; [ $UID != 0 ] || chown 54321:54322 docker/target.json");
      const std::string owner = scratch.Run("stat -c %u:%g docker/target.json");
      EXPECT_EQ(Get(key), "u/1/") << stored;
      EXPECT_TRUE(RemoveAuthentication({}, sys, key)) << stored;
      EXPECT_EQ(Get(key), "//") << stored;
      // Reads the target, not the link, so an edit that replaced the link with a file would leave
      // the old login here and fail. The entries come back sorted by key.
      EXPECT_EQ(scratch.Run("tr -d ' \\t\\n' < docker/target.json"),
                Auths({Entry("https://reg.test.other", "o:3"), Entry("reg.test/ns", "ns:2")}));
      EXPECT_EQ(scratch.Run("stat -c %u:%g docker/target.json"), owner);  // as root edits a user's file
    }
    // The target may be missing, also with its directory.
    scratch.Run("rm -r docker");
    // The path returned is the chosen one, the link, even though the data goes to the target
    // behind it.
    EXPECT_EQ(SetCredentials({}, sys, "reg.test", "u", Secret("1")).value_or("refused"), sys.*setting);
    EXPECT_EQ(scratch.Run("readlink link.json; grep -c reg.test docker/target.json"),
              "docker/target.json\n1\n");
    (sys.*setting).clear();
  }
}

TEST_F(Credentials, LeaveTheRestOfTheFile) {
  // Holds what a careless rewrite would change: an entry with unfamiliar members, the number 1.0,
  // and "z" ahead of "a". The outer members are already in sorted order, so the text can be
  // compared once whitespace is stripped.
  const std::string before =
      R"({"auths":{"o.test":{"username":"u","password":"p","email":"e"}},"credHelpers":{"h.test":"keeper"},)"
      R"("credsStore":"desktop","proxies":{"z":1.0,"a":[]}})";
  for (const auto setting : {&SystemContext::AuthFilePath, &SystemContext::DockerCompatAuthFilePath}) {
    sys.*setting = scratch.Write("shared.json", before);
    EXPECT_TRUE(SetCredentials({}, sys, "new.test", "me", Secret("pw")));
    EXPECT_EQ(Get("new.test"), "me/pw/");
    EXPECT_TRUE(RemoveAuthentication({}, sys, "new.test"));
    EXPECT_EQ(scratch.Run("tr -d ' \\t\\n' < shared.json"), before);
    EXPECT_TRUE(RemoveAllAuthentication({}, sys));
    EXPECT_NE(scratch.Read("shared.json").find("credsStore"), std::string::npos);
    (sys.*setting).clear();
  }
}

// Logins that run at the same time must all be kept.
TEST_F(Credentials, SurviveSimultaneousLogins) {
  std::vector<Task> logins;
  for (int i = 0; i < 20; ++i) {
    // Each login reads, changes and replaces the same file, so without mutual exclusion one could
    // write back a state that lacks another's entry. The index is captured by value because the
    // loop moves on while the task runs.
    logins.emplace_back([this, i]() -> Status {
      TRY(SetCredentials({}, sys, fmt::format("{}.test", i), "u", Secret("p")));
      return {};
    });
  }
  // All tasks have to finish before the look-ups start, and each one's own error is checked here.
  for (Task& login : logins) EXPECT_TRUE(login.Join());
  for (int i = 0; i < 20; ++i) EXPECT_EQ(Get(fmt::format("{}.test", i)), "u/p/");
}

}  // namespace
}  // namespace docker::config
