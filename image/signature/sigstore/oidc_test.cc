// The logins, against a real OpenID provider, and against one that does everything wrong in turn. The user's
// browser is a script by the name of the program that opens it.
#include "image/signature/sigstore/oidc.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/json.h"
#include "base/text.h"
#include "base/time.h"
#include "tests/support/http_server.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"
#include "tests/support/variable.h"

namespace signature::sigstore {
namespace {

// Puts a script in place of the program that opens the user's browser.
class Browser {
 public:
  // The script runs under bash with the address to open as its first argument. It stands under the
  // name of the opener in a directory of its own, so each test can bring its own behaviour.
  explicit Browser(const std::string& script) {
    work.Run("mkdir bin");
    work.Write("bin/xdg-open", "#!/bin/bash\n" + script);
    work.Run("chmod +x bin/xdg-open");
  }
  const Scratch work;

 private:
  // Declared after work, since it is initialised from the path of that directory. Members go in
  // reverse order, so it is also gone before the directory is.
  const ScopedVariable path_ = FirstInPath(work.Path("bin"));
};

// A user who does something as soon as he has read something.
class User : public Writer {
 public:
  explicit User(std::function<void(const std::string& text)> act = nullptr) : act_(std::move(act)) {}
  // The text is kept before the action runs, so the action may look at everything written so far.
  // It is handed only the newest piece, which means that an action looking for a prefix depends on
  // how the login splits its writes.
  Status Write(std::string_view data) override {
    text.append(data);
    if (act_) act_(std::string(data));
    return {};
  }
  std::string text;

 private:
  const std::function<void(const std::string&)> act_;
};

// ---- A real provider ----

// With a user "me", who has logged in already, and two clients.
class Glewlwyd {
 public:
  // Sets up in the order that the server needs: helpers and configuration, then the database, then
  // the process, then all else through its HTTP interface. When it returns, "me" has a session in
  // the cookie file and both clients have been granted their scopes.
  Glewlwyd() {
    // The port is chosen before the server runs because the configuration, the issuer and the
    // helper script must all name the same one.
    const std::string port = http::FreePort();
    base = "http://127.0.0.1:" + port + "/api";
    // The helper api takes the name of a cookie file first, so "admin" and "me" are two sessions.
    // The helper agree first registers the redirect address found in the page, because the port in
    // it differs between logins. Then it continues as "me" and prints the address that a browser
    // would be sent to. The helper decode turns "%2F" into "\x2F", which printf prints as "/".
    work.Write("functions", "base=" + base + R"sh(
api() { curl -fsS -b $1.cookies -c $1.cookies -H 'Content-Type: application/json' "${@:2}"; }
client() {  # NAME CONFIDENTIAL REDIRECT
  printf '{"client_id":"%s","name":"%s","confidential":%s,"client_secret":"s3cret+/=&",' $1 $1 $2
  printf '"redirect_uri":["%s"],"authorization_type":["code","device_authorization"],' "$3"
  printf '"token_endpoint_auth_method":["client_secret_basic","client_secret_post"],'
  printf '"scope":["openid","email"],"enabled":true}'
}
decode() { printf '%b' "$(sed 's/%/\\x/g' <<<"$1")"; }
value() { decode "$(sed "s/.*[?&]$1=\([^&]*\).*/\1/" <<<"$page")"; }
# The user agrees to the page. Prints where the provider sends the browser then.
agree() {
  page=$1
  local name=$(value client_id) confidential=true
  [ $name = confidential ] || confidential=false
  api admin -X PUT $base/client/$name -d "$(client $name $confidential "$(value redirect_uri)")"
  api me -o /dev/null -w '%{redirect_url}' "$page&g_continue"
}
)sh");
    work.Write("configuration", "port=" + port + "\nexternal_url=\"http://127.0.0.1:" + port + "\"\n" +
                                    "log_file=\"" + work.Path("log") +
                                    "\"\ndatabase={type=\"sqlite3\" path=\"" + work.Path("database") +
                                    "\"};\n" + R"(bind_address="127.0.0.1"
login_url="login.html"
api_prefix="api"
log_mode="file"
log_level="WARNING"
cookie_secure=0
session_expiration=3600
session_key="SESSION"
admin_scope="g_admin"
profile_scope="g_profile"
user_module_path="/usr/lib/glewlwyd/user"
client_module_path="/usr/lib/glewlwyd/client"
user_auth_scheme_module_path="/usr/lib/glewlwyd/scheme"
plugin_module_path="/usr/lib/glewlwyd/plugin"
hash_algorithm="SHA512"
)");
    // The tables have to exist before the server opens the database.
    work.Run("sqlite3 database </usr/share/dbconfig-common/data/glewlwyd/install/sqlite3");
    server_ = Process::Start({.program = "glewlwyd",
                              .arguments = {"glewlwyd", "--config-file=" + work.Path("configuration")},
                              .death_signal = SIGKILL})
                  .value();
    // Starting the process doesn't mean that it listens yet, so the script first tries the port
    // until a connection succeeds. The admin's login comes next because later calls use its
    // cookies. The helper line joins the lines of a PEM file with a literal \n, as a JSON string
    // can't hold line breaks. The property email_verified is declared before the user is made who
    // carries it. The clients start with the redirect address "x", which agree replaces.
    work.Run("port=" + port + R"sh(
until (exec 3<>/dev/tcp/127.0.0.1/$port) 2>/dev/null; do :; done
. ./functions
api admin $base/auth/ -d '{"username":"admin","password":"password"}'
openssl genrsa -out key 2048
openssl rsa -in key -pubout -out cert
line() { sed ':a; N; $!ba; s/\n/\\n/g' $1; }
cat >plugin <<END
{"module":"oidc","name":"oidc","display_name":"oidc","parameters":{"iss":"$base/oidc","jwt-type":"rsa",
"jwt-key-size":"256","key":"$(line key)","cert":"$(line cert)","access-token-duration":3600,
"refresh-token-duration":3600,"code-duration":600,"auth-type-code-enabled":true,"auth-type-device-enabled":true,
"pkce-allowed":true,"pkce-required":true,"device-authorization-expiration":600,"device-authorization-interval":1,
"email-claim":"mandatory","claims":[{"name":"email_verified","user-property":"email_verified","type":"boolean",
"boolean-value-true":"1","boolean-value-false":"0","mandatory":true}]}}
END
api admin $base/mod/plugin/ -d @plugin
api admin $base/scope/ -d '{"name":"email","display_name":"email","scheme":{}}'
api admin $base/mod/user/database | sed 's/"data-format":{/&"email_verified":{"read":true,"write":true},/' >users
api admin -X PUT $base/mod/user/database -d @users
api admin -X PUT $base/mod/user/database/reset
api admin $base/user/ -d '{"username":"me","name":"Me","password":"password","email":"me@example.org",
  "email_verified":"1","scope":["openid","email","g_profile"],"enabled":true}'
api me $base/auth/ -d '{"username":"me","password":"password"}'
for name in public confidential; do
  [ $name = public ] && confidential=false || confidential=true
  api admin $base/client/ -d "$(client $name $confidential x)"
  api me -X PUT $base/auth/grant/$name/ -d '{"scope":"openid email"}'
done
)sh");
  }

  // The secret of the confidential client has characters with a meaning of their own in form
  // encoding and Base64, so a login that escapes them wrongly fails here. The client only points
  // to the output, which must outlive the login.
  OIDCClient Client(bool confidential, Writer& output) const {
    return {.issuer_url = base + "/oidc",
            .client_id = confidential ? "confidential" : "public",
            .client_secret = Secret(confidential ? "s3cret+/=&" : ""),
            .output = &output};
  }

  const Scratch work;
  std::string base;

 private:
  std::optional<Process> server_;
};

// Reads the address that the user was told last, agrees to it and types the code that the provider shows.
class Typist : public Reader {
 public:
  Typist(const Glewlwyd& provider, const User& user) : provider_(provider), user_(user) {}
  // The work waits for the first read, because only then has the login written the page's address.
  // The provider's redirect is cut down to the code: "...?code=abc&state=s" becomes "abc". The
  // line break stands for the user's Enter key. Later reads go on in the same text, so the code is
  // typed once.
  Result<size_t> Read(std::span<char> buffer) override {
    if (!typed_) {
      // The search runs from the end, since the user may have been shown an address earlier, for
      // the browser that failed to open. The address ends at its line break.
      const size_t begin = user_.text.rfind("http");
      const std::string page = user_.text.substr(begin, user_.text.find('\n', begin) - begin);
      typed_.emplace(provider_.work.Run(". ./functions; agree '" + page + "' | sed 's/.*code=//; s/&.*//'") +
                     "\n");
    }
    return typed_->Read(buffer);
  }

 private:
  const Glewlwyd& provider_;
  const User& user_;
  std::optional<StringReader> typed_;
};

// Takes both kinds of client through three ways in: a browser that works, one that fails so that
// the user types a code, and the device login. Each must end with the verified e-mail address as
// the subject.
TEST(OpenIDProvider, EveryLoginNamesTheUser) {
  const Glewlwyd provider;
  for (const bool confidential : {false, true}) {
    {
      // The script changes to the provider's directory, where the helpers and the cookie files
      // are. The inner agree prints the redirect to the listener, and the outer curl follows it,
      // which delivers the code as a browser would.
      const Browser browser("cd " + provider.work.Path() + "; . ./functions; curl -sS \"$(agree \"$1\")\"");
      User user;
      const auto token = LogInWithBrowser({}, provider.Client(confidential, user));
      ASSERT_TRUE(token) << MessageOf(token) << user.text;
      EXPECT_EQ(token->subject, "me@example.org");
      EXPECT_TRUE(user.text.starts_with("Your browser will now be opened to:\nhttp://127.0.0.1:"))
          << user.text;
    }
    {
      // An opener that fails must not end the login. Its exit status is told to the user, who is
      // then asked for the code.
      const Browser browser("exit 3");
      User user;
      // The typist reads from the same user that the login writes to, so the output of the login
      // decides what it gets as input.
      Typist typist(provider, user);
      OIDCClient client = provider.Client(confidential, user);
      client.input = &typist;
      const auto token = LogInWithBrowser({}, client);
      ASSERT_TRUE(token) << MessageOf(token) << user.text;
      EXPECT_EQ(token->subject, "me@example.org");
      EXPECT_NE(user.text.find("opening the browser: exit status 3"), std::string::npos) << user.text;
      EXPECT_TRUE(user.text.ends_with("Enter verification code: "));
    }
    // Plays the user at another device. From "Enter the verification code ABC in your browser" it
    // cuts "ABC", up to the first space, and confirms it as "me". This happens inside the write,
    // so the code is confirmed before the login goes on. Other messages are passed over.
    User user([&](const std::string& text) {
      const std::string before = "Enter the verification code ";
      if (!text.starts_with(before)) return;
      const std::string code(Cut(std::string_view(text).substr(before.size()), " ").before);
      provider.work.Run(". ./functions; api me -o /dev/null \"$base/oidc/device?g_continue&code=" + code +
                        "\"");
    });
    const auto token = LogInOnAnyDevice({}, provider.Client(confidential, user));
    ASSERT_TRUE(token) << MessageOf(token) << user.text;
    EXPECT_EQ(token->subject, "me@example.org");
    // The 600 seconds are the device-authorization-expiration set in the plugin above.
    EXPECT_TRUE(user.text.ends_with("Code will be valid for 600 seconds\nToken received!\n")) << user.text;
  }
}

// ---- A provider that does everything wrong ----

class BadProvider {
 public:
  // The handlers read answer, token and status when a request comes, so a test can change them
  // between logins without registering anything again. They hold a pointer to this object, which
  // must therefore stay where it is.
  BadProvider() {
    // The endpoint already has a query, so the login has to add its own parameters to it and not
    // start a second one.
    Discover("authorization_endpoint", server.At("/authorize?x=1").String());
    // The state is sent back as it came, so the login accepts the answer as its own and what it
    // makes of the rest can be tested.
    server.On("GET /authorize*", [this](const http::TestRequest& request) -> http::TestAnswer {
      const UrlValues query = UrlValues::Parse(Cut(request.target, "?").after);
      return {.status = 302,
              .headers = {
                  {"Location", query.Get("redirect_uri") + "?state=" + query.Get("state") + "&" + answer}}};
    });
    // The user code holds an escape sequence that would clear a terminal, to see that it is not
    // printed raw. The interval of 0 spares the test a wait between polls.
    server.On("POST /device",
              {{.body = R"({"device_code":"d","user_code":"u\u001b[2J","verification_uri":"v",)"
                        R"("expires_in":600,"interval":0})"}});
    server.On("POST /token", [this](const http::TestRequest&) -> http::TestAnswer {
      return {.status = status, .body = token};
    });
  }
  // Builds the whole document anew from right values and then sets one member. What an earlier
  // call had set is not carried over: after a call for "issuer" there is no authorization endpoint
  // in it.
  void Discover(const std::string& member, const std::string& value) {
    const std::string base = server.At("").String();
    std::map<std::string, std::string> members{{"issuer", base},
                                               {"token_endpoint", base + "/token"},
                                               {"device_authorization_endpoint", base + "/device"}};
    members[member] = value;
    server.On("GET /.well-known/openid-configuration", {{.body = json::Encode(members)}});
  }
  // A token with these claims; what is missing is right.
  void Answer(std::map<std::string, json::Value> claims) {
    // A claim that the test gave stays, since try_emplace leaves present keys alone. The header
    // and the signature are both "e30", the Base64 form of "{}", which will do because the login
    // doesn't check the signature.
    claims.try_emplace("iss", server.At("").String());
    claims.try_emplace("aud", "client");
    claims.try_emplace("exp", Time::Now().Unix() + 100);
    claims.try_emplace("sub", "someone");
    token = R"({"id_token":"e30.)" + Base64(json::Encode(claims), Base64Form::kUrlRaw) + R"(.e30"})";
  }
  OIDCClient Client(Writer& output) {
    return {.issuer_url = server.At("").String(), .client_id = "client", .output = &output};
  }

  http::TestServer server;
  std::string answer = "code=c", token = "{}";
  int status = 200;
};

TEST(OpenIDProvider, TokensThatAreNotForUs) {
  BadProvider provider;
  User user;
  // Gives the message of the failure, or an empty text when the login succeeds, which is what the
  // cases without an error expect.
  const auto login = [&] { return MessageOf(LogInOnAnyDevice({}, provider.Client(user))); };
  using List = json::Value::List;
  // An audience may be a list, as long as our client is in it. The expiry 1000 lies in 1970. For
  // email_verified the text "true" counts like the boolean, while false refuses the token.
  const struct {
    std::map<std::string, json::Value> claims;
    std::string error;
  } cases[] = {
      {{}, ""},
      {{{"aud", List{"other", "client"}}}, ""},
      {{{"aud", "other"}}, "the token is not for the client \"client\""},
      {{{"iss", "https://other.example"}}, "the token is from another issuer: \"https://other.example\""},
      {{{"exp", 1000}}, "the token has expired; is the clock right?"},
      {{{"email", "a@b"}, {"email_verified", "true"}}, ""},
      {{{"email", "a@b"}, {"email_verified", false}},
       "the identity provider has not verified the e-mail address \"a@b\""},
  };
  for (const auto& c : cases) {
    provider.Answer(c.claims);
    EXPECT_EQ(login(), c.error);
  }
  // The escape character arrives as a question mark. The user has collected the output of all the
  // logins so far, so only its beginning is compared.
  EXPECT_TRUE(user.text.starts_with("Enter the verification code u?[2J in your browser at: v\n"))
      << user.text;
  provider.token = "{}";
  EXPECT_EQ(login(), "the identity provider sent no identity token");
  // These are 2 MiB of blanks before valid JSON. Blanks are allowed there, so it is the limit of 1
  // MiB that stops the answer and not its form.
  provider.token = std::string(2 << 20, ' ') + "{}";
  EXPECT_TRUE(login().ends_with("exceeded maximum allowed size of 1048576 bytes")) << login();
  provider.status = 400;
  provider.token = R"({"error":"access_denied","error_description":"The user said no"})";
  EXPECT_EQ(login(), "400 Bad Request: access_denied: The user said no");
}

TEST(OpenIDProvider, WhatTheBrowserBrings) {
  BadProvider provider;
  // The login makes its own nonce, which this one can't match. So the first login below gets
  // through state and code and fails only at the token.
  provider.Answer({{"nonce", "other"}});
  User user;
  const auto login = [&] { return MessageOf(LogInWithBrowser({}, provider.Client(user))); };
  {
    // Others may come before the right one: a connection without a request, the answer of another login.
    const Browser browser(R"sh(cd "$(dirname "$0")"
uri=$(sed 's/.*redirect_uri=\([^&]*\).*/\1/; s/%3A/:/g; s/%2F/\//g' <<<"$1")
port=${uri#*localhost:}
exec 3<>/dev/tcp/127.0.0.1/${port%%/*}
curl -s -w '%{http_code}\n' -o /dev/null "$uri?state=x&code=evil" >answers
curl -s -w '%{http_code}\n' -o /dev/null "${uri%/callback}" >>answers
exec curl -sL "$1"
)sh");
    // The script turns "http%3A%2F%2Flocalhost%3A5000%2Fauth%2Fcallback" into a plain address and
    // takes "5000" from it. Descriptor 3 stays open and silent throughout, even after the exec, so
    // the listener must serve the others beside it. That this message comes at all shows that the
    // right answer still got through.
    EXPECT_EQ(login(), "the token is from another login");
    // The wrong state got 400, and the path cut down to "/auth" got 404. Neither ended the wait.
    EXPECT_EQ(browser.work.Read("bin/answers"), "400\n404\n");
  }
  const Browser browser("curl -sL \"$1\"");
  // The error comes with the right state, so it ends the login. The "%21" must be decoded to "!".
  provider.answer = "error=access_denied&error_description=No%21";
  EXPECT_EQ(login(), "access_denied: No!");
}

TEST(OpenIDProvider, AddressesThatAreNoWebPages) {
  BadProvider provider;
  User user;
  // Leaves a file beside itself if it is ever run, which the listing of the directory below would
  // show.
  const Browser browser("touch \"$(dirname \"$0\")/opened\"");
  // Besides foreign schemes there is "-x", which an opener could take for an option, and a bare
  // path.
  for (const std::string page :
       {"file:///etc/passwd", "javascript:alert(1)", "-x", "/usr/bin/id", "ssh://h/x"}) {
    provider.Discover("authorization_endpoint", page);
    EXPECT_TRUE(MessageOf(LogInWithBrowser({}, provider.Client(user)))
                    .starts_with("the authorization endpoint of the identity provider is no web address: "))
        << page;
  }
  EXPECT_EQ(browser.work.Run("ls bin"), "xdg-open\n");
  // This also puts the authorization endpoint back out of the document, so the complaint about the
  // issuer has to come first.
  provider.Discover("issuer", "https://other.example");
  EXPECT_TRUE(MessageOf(LogInWithBrowser({}, provider.Client(user)))
                  .ends_with("calls itself \"https://other.example\""));
}

}  // namespace
}  // namespace signature::sigstore
