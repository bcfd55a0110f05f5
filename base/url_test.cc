#include "base/url.h"

#include <gtest/gtest.h>

namespace {

TEST(Url, KeepsWhatWasWrittenAndMasksPasswords) {
  const struct {
    const char *text, *redacted, *hostname, *port;
  } cases[] = {
      {"https://reg.test/v2/a%2Fb/?n=1&last=a%20b", "https://reg.test/v2/a%2Fb/?n=1&last=a%20b", "reg.test",
       "443"},
      {"http://u%40x:p%3Aw@127.0.0.1:5000/x", "http://u%40x:xxxxx@127.0.0.1:5000/x", "127.0.0.1", "5000"},
      {"http://user:@h", "http://user:xxxxx@h", "h", "80"},
      {"https://[::1]:8443", "https://[::1]:8443", "::1", "8443"},
      {"file:///var/lib/x y", "file:///var/lib/x%20y", "", ""},
      {"/only/a/path?q", "/only/a/path?q", "", ""},
      {"docker.io", "docker.io", "", ""},
  };
  for (const auto& c : cases) {
    const auto url = Url::Parse(c.text);
    ASSERT_TRUE(url) << c.text;
    EXPECT_EQ(url->Redacted(), c.redacted);
    EXPECT_EQ(url->Hostname(), c.hostname);
    EXPECT_EQ(url->Port(), c.port);
  }
  EXPECT_EQ(Url::Parse("http://u%40x:p%3Aw@h/x")->String(), "http://u%40x:p%3Aw@h/x");

  const std::pair<const char*, const char*> refused[] = {
      {"http://h:5x/", R"(parse "http://h:5x/": invalid port ":5x" after host)"},
      {"http://h\r\nX: y/", R"(parse "http://h\r\nX: y/": invalid control character in URL)"},
      {"http://a b/", R"(parse "http://a b/": invalid character " " in host name)"},
      {"http://h/%zz", R"(parse "http://h/%zz": invalid URL escape "%zz")"},
      {"localhost:5000/x:y", nullptr},  // an unusual scheme, but one
      {"127.0.0.1:5000", R"(parse "127.0.0.1:5000": first path segment in URL cannot contain colon)"},
      {"http://me:secret@h:x", R"(parse "http://xxxxx@h:x": invalid port ":x" after host)"},
  };
  for (const auto& [text, message] : refused) {
    const auto url = Url::Parse(text);
    if (message)
      EXPECT_EQ(url ? "parsed" : url.error().Message(), message);
    else
      EXPECT_TRUE(url) << text;
  }
}

TEST(Url, Resolves) {
  const Url base = *Url::Parse("https://me:pw@h:1/v2/a/uploads/?state=1");
  const std::pair<const char*, const char*> cases[] = {
      {"/v2/x?s=2", "https://me:pw@h:1/v2/x?s=2"},
      {"x/../y", "https://me:pw@h:1/v2/a/uploads/y"},
      {"http://o/z", "http://o/z"},
      {"//o/z/./", "https://o/z/"},
      {"?s=3", "https://me:pw@h:1/v2/a/uploads/?s=3"},
      {"../../../../e", "https://me:pw@h:1/e"},
      {"", "https://me:pw@h:1/v2/a/uploads/?state=1"},
  };
  for (const auto& [reference, want] : cases) EXPECT_EQ(base.Resolve(reference)->String(), want) << reference;

  Url redirected = base;
  redirected.secret_query = true;
  EXPECT_EQ(redirected.Resolve("x?state=2")->Redacted(), "https://me:xxxxx@h:1/v2/a/uploads/x");
}

TEST(Url, EditsQueries) {
  UrlValues values = UrlValues::Parse("scope=b&_state=a%2Bb+c&scope=a&&x");
  values.Set("digest", "sha256:12");
  EXPECT_EQ(values.Encode(), "_state=a%2Bb+c&digest=sha256%3A12&scope=b&scope=a&x=");
  EXPECT_EQ(values.Get("_state"), "a+b c");
}

}  // namespace
