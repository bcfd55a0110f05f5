#include "common/auth/auth.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <list>
#include <map>

#include "base/log.h"
#include "base/text.h"
#include "tests/support/message.h"
#include "tests/support/registry.h"
#include "tests/support/variable.h"

namespace auth {
namespace {

using docker::TestRegistry;
using testing::HasSubstr;

// The environment that decides which credential files are used, put back afterwards.
class Environment {
 public:
  explicit Environment(const std::map<std::string, std::string>& values) {
    for (const char* name : {"HOME", "XDG_RUNTIME_DIR", "REGISTRY_AUTH_FILE", "DOCKER_CONFIG"}) {
      const auto wanted = values.find(name);
      variables_.emplace_back(name, wanted == values.end() ? std::nullopt : std::optional(wanted->second));
    }
  }

 private:
  std::list<ScopedVariable> variables_;
};

struct Outcome {
  std::string outcome, out, log;
};
template <class Options, class F>
Outcome run(Options options, F command) {
  Outcome result;
  StringWriter out;
  options.Stdout = &out;
  std::string* const before = logging::Capture(&result.log);
  const Status status = command(options);
  logging::Capture(before);
  result.outcome = OutcomeOf(status);
  result.out = out.text;
  return result;
}

class Auth : public testing::Test {
 protected:
  Auth() {
    sys = registry.System();
    sys.DockerAuthConfig.reset();
    sys.AuthFilePath.clear();
  }
  Outcome login(const LoginOptions& options, const std::vector<std::string>& arguments) {
    return run(options, [&](const LoginOptions& o) { return Login({}, sys, o, arguments); });
  }
  Outcome logout(const LogoutOptions& options, const std::vector<std::string>& arguments) {
    return run(options, [&](const LogoutOptions& o) { return Logout({}, sys, o, arguments); });
  }

  TestRegistry registry{{.access = TestRegistry::kPassword}};
  const std::string host = registry.Host();
  const LoginOptions good{.Password = "pass:word", .Username = "user", .Verbose = true};
  SystemContext sys;
  Scratch scratch;
};

TEST_F(Auth, ChoosesTheCredentialFile) {
  const std::string home = scratch.Path("home"), others = home + "/.docker/config.json",
                    a = scratch.Path("a.json"), b = scratch.Path("b.json");
  scratch.Run("mkdir -p home/.docker run");
  const struct {
    std::string option, compat_option;
    std::map<std::string, std::string> environment;
    std::string want, warning;
  } cases[] = {
      {"", "", {}, scratch.Path("run/vantor/auth.json"), ""},
      {a, "", {{"REGISTRY_AUTH_FILE", b}, {"DOCKER_CONFIG", scratch.Path("docker")}}, a, ""},
      {"", a, {{"REGISTRY_AUTH_FILE", b}}, a, ""},
      {"", "", {{"REGISTRY_AUTH_FILE", b}, {"DOCKER_CONFIG", scratch.Path("docker")}}, b, ""},
      {"", "", {{"DOCKER_CONFIG", scratch.Path("docker")}}, scratch.Path("docker/config.json"), ""},
      {"", "", {{"REGISTRY_AUTH_FILE", ""}, {"DOCKER_CONFIG", ""}}, scratch.Path("run/vantor/auth.json"), ""},
      {others, "", {}, others, "saving credentials to ~/.docker/config.json, but not using"},
      {"", others, {}, others, ""},
      {"",
       "",
       {{"REGISTRY_AUTH_FILE", others}},
       others,
       "$REGISTRY_AUTH_FILE points to ~/.docker/config.json"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.want + " " + Plain(c.environment));
    auto environment = c.environment;
    environment["HOME"] = home;
    environment["XDG_RUNTIME_DIR"] = scratch.Path("run");
    const Environment set(environment);
    LoginOptions options = good;
    options.AuthFile = c.option;
    options.DockerCompatAuthFile = c.compat_option;
    const Outcome in = login(options, {host});
    EXPECT_EQ(in.outcome, "success");
    EXPECT_EQ(in.out, "Used:  " + c.want + "\nLogin Succeeded!\n");
    EXPECT_EQ(in.log.empty(), c.warning.empty()) << in.log;
    EXPECT_THAT(in.log, HasSubstr(c.warning));
    const Outcome out = logout({.AuthFile = c.option, .DockerCompatAuthFile = c.compat_option},
                               {"https://" + host + "/path"});
    EXPECT_EQ(out.out, "Removed login credentials for " + host + "\n") << out.outcome;
  }
}

TEST_F(Auth, KeepsCredentialsOnlyAsAsked) {
  const Environment set({{"HOME", scratch.Path()}});
  sys.AuthFilePath = scratch.Path("auth.json");
  scratch.Write("registries.conf", "unqualified-search-registries = [\"" + host + "\", \"other.test\"]\n");
  LoginOptions options = good;
  options.NoWriteBack = true;
  EXPECT_EQ(login(options, {host}).out, "Login Succeeded!\n");
  EXPECT_EQ(login({.GetLoginSet = true}, {host}).outcome, "not logged into " + host);

  // Where namespaces have none of their own, they are the registry's.
  EXPECT_EQ(login(good, {host + "/team"}).outcome, "success");
  EXPECT_EQ(login({.GetLoginSet = true}, {host}).out, "user\n");
  EXPECT_EQ(logout({}, {host + "/other"}).outcome, "success");

  options = good;
  options.AcceptUnspecifiedRegistry = true;
  EXPECT_EQ(login(options, {}).outcome,
            "no registries found in registries.conf, a registry must be provided");
  sys.SystemRegistriesConfPath = scratch.Path("registries.conf");
  EXPECT_EQ(login(options, {}).outcome, "success");
  EXPECT_EQ(logout({.AcceptUnspecifiedRegistry = true}, {}).out,
            "Removed login credentials for " + host + "\n");
}

TEST_F(Auth, AFailedLoginChangesNothing) {
  const Environment set({{"HOME", scratch.Path()}});
  sys.AuthFilePath = scratch.Path("auth.json");
  ASSERT_EQ(login(good, {host}).outcome, "success");
  const std::string stored = scratch.Read("auth.json");
  LoginOptions options = good;
  options.Password = "wrong";
  StringWriter out;
  options.Stdout = &out;
  const Status refused = Login({}, sys, options, {host});
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().As<ErrNewCredentialsInvalid>());
  EXPECT_EQ(refused.error().Message(), fmt::format("logging into \"{}\": invalid username/password", host));
  EXPECT_EQ(out.text, "");
  // Nobody is there, which says nothing about the credentials.
  const std::string nobody = http::TestServer().Host();
  const Status unreachable = Login({}, sys, options, {nobody});
  ASSERT_FALSE(unreachable);
  EXPECT_FALSE(unreachable.error().As<ErrNewCredentialsInvalid>());
  EXPECT_TRUE(unreachable.error().Message().starts_with("authenticating creds for \"" + nobody + "\": "))
      << unreachable.error().Message();
  EXPECT_EQ(scratch.Read("auth.json"), stored);

  scratch.Write("auth.json", fmt::format(R"({{"auths": {{"{}": {{"auth": "{}", "identitytoken": "t"}}}}}})",
                                         host, Base64("user:")));
  EXPECT_EQ(login(good, {host}).outcome, "currently logged in, auth file contains an Identity token");
}

}  // namespace
}  // namespace auth
