/*
 * Writes configuration texts to a scratch directory and puts questions to the public functions
 * through a SystemContext that points there. Files prepares the directory, and its Sources() goes
 * the way of a pull, from FindRegistry to PullSourcesFromReference, and flattens the outcome to
 * one line of text. That lets one table hold good results, missing entries and error messages
 * alike. The other tests cover blocked hosts in several spellings and the merging of drop-ins. The
 * files must be complete before the first question, as later changes to them would go unseen.
 */
#include "image/sysregistries/sysregistries.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/file.h"
#include "base/text.h"
#include "tests/support/scratch.h"

namespace sysregistries {
namespace {

// One set of files, each in its own place, since a configuration that was read is kept.
struct Files {
  // Both paths are given explicitly, so that no configuration of the machine or the user running
  // the tests gets in. The directory is made even without drop-ins, which are numbered in the
  // order given.
  explicit Files(const std::string& main, const std::vector<std::string>& drop_ins = {}) {
    scratch.Write("registries.conf", main);
    EXPECT_TRUE(MkdirAll(scratch.Path("d"), 0700));
    for (size_t i = 0; i < drop_ins.size(); ++i) scratch.Write(fmt::format("d/{}.conf", i), drop_ins[i]);
    sys.SystemRegistriesConfPath = scratch.Path("registries.conf");
    sys.SystemRegistriesConfDirPath = scratch.Path("d");
  }
  // "insecure:place mirror …" in the order in which they are tried; or the error, without our paths.
  std::string Sources(const std::string& image, const std::string& copied_to = "") const {
    // The lookup gets the name without its digest, but with a tag if it has one.
    const auto registry = FindRegistry(sys, Cut(image, "@").before);
    if (!registry) return clean(registry.error());
    if (!*registry) return "none";
    std::optional<reference::Named> target;
    // Dereferenced unchecked, as is the image below: the names in the tables must be valid.
    if (!copied_to.empty()) target = *reference::ParseNamed(copied_to);
    const auto sources = (*registry)->PullSourcesFromReference(*reference::ParseNamed(image), target);
    if (!sources) return clean(sources.error());
    std::string text = (*registry)->Blocked ? "blocked " : "";
    for (const PullSource& source : *sources)
      text += (source.Endpoint.Insecure ? "insecure:" : "") + source.Reference.String() + " ";
    // Takes off the last space. There is always one, since the primary location is in every list.
    text.pop_back();
    return text;
  }
  // The scratch directory differs from run to run. Without it the messages can be compared
  // literally.
  std::string clean(const Error& error) const { return ReplaceAll(error.Message(), scratch.Path(""), ""); }
  Scratch scratch;
  SystemContext sys;
};

// 64 hex digits, the length of a SHA-256 digest, as the reference parser wants it.
const std::string kDigest = "@sha256:" + std::string(64, 'a');
// What load puts before an error in the main file, with the path already shortened by clean().
const std::string kFailed = R"(loading registries configuration "registries.conf": )";

TEST(SysRegistries, FindsPullSources) {
  // One mirror for everything, one for digests and one for tags. A tag is thus sought at m1, m3
  // and a.test, a digest at m1, m2 and a.test. The slashes after "cache" check the trimming.
  const std::string mirrors = R"(
[[registry]]
location = "a.test"
[[registry.mirror]]
location = "m1.test/cache//"
insecure = true
[[registry.mirror]]
location = "m2.test"
pull-from-mirror = "digest-only"
[[registry.mirror]]
location = "m3.test"
pull-from-mirror = "tag-only"
)";
  // The same mirrors with the registry blocked: everything before the first location is replaced
  // by a new head.
  const std::string blocked = "[[registry]]\nblocked=true" + mirrors.substr(mirrors.find("\nlocation"));
  // `copied_to` stands last so that most cases can leave it out. Take a copy to m1.test/cache/x of
  // a digest: m1 is the target and is left out, m3 refuses digests, and a.test moves to the front,
  // which gives "a.test m2.test". Blocked, m1 stays in behind m2, and a.test is last.
  const struct {
    std::string conf, image, want, copied_to = "";
  } cases[] = {
      {"", "a.test/x:1", "none"},
      {mirrors, "a.test/x:1", "insecure:m1.test/cache/x:1 m3.test/x:1 a.test/x:1"},
      {mirrors, "a.test/x" + kDigest,
       "insecure:m1.test/cache/x" + kDigest + " m2.test/x" + kDigest + " a.test/x" + kDigest},
      {mirrors, "a.test/x:1", "insecure:m1.test/cache/x:1 m3.test/x:1 a.test/x:1", "a.test/other:1"},
      {mirrors, "a.test/x:1", "a.test/x:1", "a.test/x:signed"},
      {mirrors, "a.test/x:1", "a.test/x:1", "M2.test/x:1"},  // although it is not asked for tags
      {mirrors, "a.test/x:1", "a.test/x:1", "m3.test:443/x:1"},
      {mirrors, "a.test/x" + kDigest, "a.test/x" + kDigest + " m2.test/x" + kDigest, "m1.test/cache/x:1"},
      {blocked, "a.test/x:1", "blocked m3.test/x:1 a.test/x:1", "m1.test/cache/x:1"},
      {blocked, "a.test/x" + kDigest,
       "blocked m2.test/x" + kDigest + " insecure:m1.test/cache/x" + kDigest + " a.test/x" + kDigest,
       "m1.test/cache/x:1"},
      {blocked, "a.test/x" + kDigest,
       "blocked insecure:m1.test/cache/x" + kDigest + " m2.test/x" + kDigest + " a.test/x" + kDigest,
       "m3.test/x:1"},
      {mirrors, "a.testx/x:1", "none"},
      {"[[registry]]\nprefix='a.test'\nlocation='first.test'\n[[registry]]\nprefix='a.test'\nlocation='next."
       "test'",
       "a.test:5000/x:1", "first.test:5000/x:1"},
      {"[[registry]]\nlocation='a.test'\nmirror-by-digest-only=true\n[[registry.mirror]]\nlocation='m.test'",
       "a.test/x:1", "a.test/x:1"},
      {"[[registry]]\nlocation='a.test'\n[[registry]]\nprefix='a.test/ns'\nlocation='b.test/"
       "deep'\nblocked=true",
       "a.test/ns/img:1", "blocked b.test/deep/img:1"},
      {"[[registry]]\nprefix='*.corp.test'\nlocation='mirror.test:5000/cache'", "a.corp.test/team/app:1",
       "mirror.test:5000/cache/team/app:1"},
      {"[[registry]]\nprefix='*.corp.test'\ninsecure=true", "x.y.corp.test/app:1",
       "insecure:x.y.corp.test/app:1"},
      {"[[registry]]\nprefix='*.corp.test'", "corp.test/app:1", "none"},
      {"[[registry]]\nprefix='*.corp.test'", "x.corp.test.evil/app:1", "none"},
      {"[[registry]]\nprefix='*.corp.test'\nblocked=true", "a.corp.tests.corp.test:5000/app:1",
       "blocked a.corp.tests.corp.test:5000/app:1"},
      {"[[registry]]\nprefix='*.b.test'\nlocation='w.test'\n[[registry]]\nprefix='x.b.test'\nlocation='n."
       "test'",
       "x.b.test/i:1", "w.test/i:1"},
      {"[registries.insecure]\nregistries=['i.test/']\n[registries.block]\nregistries=['i.test','b.test']",
       "i.test/i:1", "blocked insecure:i.test/i:1"},

      {"[[registry]]\nlocation='https://a.test/'", "a.test/x:1",
       kFailed + "invalid location 'https://a.test/': URI schemes are not supported"},
      {"[[registry]]\nprefix='a.test'", "a.test/x:1",
       kFailed + "invalid condition: location is unset and prefix is not in the format: *.example.com"},
      {"[[registry]]\nprefix='*.a.test:5000'", "a.test/x:1",
       kFailed +
           "Wildcarded prefix should be in the format: *.example.com. Current prefix \"*.a.test:5000\" is "
           "incorrectly formatted"},
      {"[[registry]]\nlocation='a.test'\n[[registry]]\nprefix='b.test'\nlocation='a.test'\ninsecure=true",
       "a.test/x:1",
       kFailed + "registry 'a.test' is defined multiple times with conflicting 'insecure' setting"},
      {"[registries.search]\nregistries=[]\n[[registry]]\nlocation='a.test'", "a.test/x:1",
       kFailed + "mixing sysregistry v1/v2 is not supported: "
                 "{ registries = { search = { registries = [] } }, registry = [ { location = 'a.test' } ] }"},
      {"[[registry]]\nlocation='a.test'\n[[registry.mirror]]\nlocation='m.test'\npull-from-mirror='never'",
       "a.test/x:1", kFailed + "unsupported pull-from-mirror value \"never\" for mirror \"m.test\""},
      {"unqualified-search-registries=['a.test/ns']", "a.test/x:1",
       kFailed + "Invalid unqualified-search-registries entry \"a.test/ns\""},
      {"short-name-mode='Permissive'", "a.test/x:1", kFailed + "invalid short-name mode: \"Permissive\""},
      {"[aliases]\n'app'='team/app'\n'b:1'='b.test/b'", "a.test/x:1",
       kFailed +
           "validating short-name aliases: invalid alias \"team/app\": must contain registry and repository\n"
           "invalid short name \"b:1\": must not contain tag"},
      {"[[registry]]\nlocation=5", "a.test/x:1", kFailed + "registry.location must be a string"},
  };
  // Each case gets its own Files, which lives until the comparison is done. The configuration is
  // printed on failure, as the cases have no names.
  for (const auto& c : cases) EXPECT_EQ(Files(c.conf).Sources(c.image, c.copied_to), c.want) << c.conf;
}

TEST(SysRegistries, BlocksEverySpelling) {
  // b.test:443 is blocked only in lower case, and c.test is blocked while c.test:443 is not. These
  // pairs show whether the search stops at the right spelling.
  const Files files(R"(
registry = [{location='a.test/ns', blocked=true}, {location='b.test:443', blocked=true}, {location='B.test:443'},
            {location='c.test', blocked=true}, {location='c.test:443'}]
)");
  // "A.test:443/ns/x" is blocked only once the case and the usual port are gone.
  // "a.test:5000/ns/x" is another place than a.test/ns, whereas "c.test:5000/x" falls under
  // c.test, because a prefix may end before a port.
  const std::pair<const char*, bool> cases[] = {
      {"a.test/ns/x", true},   {"A.test/ns/x", true},  {"A.test:443/ns/x", true}, {"a.test:5000/ns/x", false},
      {"a.test/x", false},     {"B.test:443/x", true}, {"C.test/x", true},        {"c.test:5000/x", true},
      {"c.test:443/x", false},  // has an entry of its own
      {"C.test:443/x", false},
  };
  // The function fails for a blocked name, hence the negation.
  for (const auto& [name, want] : cases) EXPECT_EQ(!CheckNotBlocked(files.sys, name), want) << name;
}

TEST(SysRegistries, MergesDropIns) {
  // The first drop-in has an empty search list and a new a.test, the second an empty helper list
  // and an unknown key, which must not make it fail.
  const Files files(
      "unqualified-search-registries=['one.test']\ncredential-helpers=['first']\n"
      "[[registry]]\nlocation='a.test'\ninsecure=true\n[[registry]]\nlocation='b.test'",
      {"unqualified-search-registries=[]\n[[registry]]\nprefix='a.test'\nlocation='new.test'",
       "credential-helpers=[]\nadditional-layer-store-auth-helper='tell'\nunknown-key=1"});
  // No "insecure:" in front: the entry of the drop-in replaces the old one whole and inherits no
  // flags.
  EXPECT_EQ(files.Sources("a.test/x:1"), "new.test/x:1");
  // An entry that no drop-in mentions survives the merge.
  EXPECT_EQ(files.Sources("b.test/x:1"), "b.test/x:1");
  const auto search = *UnqualifiedSearchRegistriesWithOrigin(files.sys);
  // The empty list has replaced 'one.test', and the origin has moved with it to the file that said
  // so.
  EXPECT_TRUE(search.Registries.empty());
  EXPECT_EQ(search.Origin, files.scratch.Path("d/0.conf"));
  // An empty list replaces 'first' too, but here the default takes its place.
  EXPECT_EQ(*CredentialHelpers(files.sys), (std::vector<std::string>{"vantor-auth.json"}));
  EXPECT_EQ(*AdditionalLayerStoreAuthHelper(files.sys), "tell");

  // A directory that is a link is not followed.
  Files linked("");
  // The target is the directory of the files above. If the link were followed, a.test would be
  // found there as new.test.
  ASSERT_EQ(symlink(files.scratch.Path("d").c_str(), linked.scratch.Path("link").c_str()), 0);
  linked.sys.SystemRegistriesConfDirPath = linked.scratch.Path("link");
  EXPECT_EQ(linked.Sources("a.test/x:1"), "none");

  // The same text would be accepted in the main file.
  EXPECT_EQ(
      Files("", {"[registries.search]\nregistries=['x.test']"}).Sources("a.test/x:1"),
      "loading drop-in registries configuration \"d/0.conf\": registry must be in v2 format but is in v1");
}

}  // namespace
}  // namespace sysregistries
