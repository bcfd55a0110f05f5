// sync: which images it finds, and where it puts them.
#include <gmock/gmock.h>

#include <algorithm>

#include "base/text.h"
#include "tests/ferrik/dialogue.h"
#include "tests/support/registry.h"

namespace {

using testing::HasSubstr;

// Each test gets fresh members, and they are initialized in the order of their declaration, so
// `host` has to stay below `registry`, which it is read from. The helpers are const, as the tests
// change only what lies in the registry and in the home directory of `ferrik`.
class Sync : public testing::Test {
 protected:
  const docker::TestRegistry registry;
  const Ferrik ferrik;
  const std::string host = registry.Host();

  // Stores the image kHello under the given name. Different names pushed by one test therefore
  // share a digest, which several tests below depend on.
  void Push(const std::string& name) const {
    ferrik.Output({"copy", "-q", "--dest-tls-verify=false", kHello, "docker://" + host + "/" + name});
  }
  // Puts the subcommand and both TLS options before what the caller gives, so that the caller's
  // list may end with the source and the destination. The list is taken by value and the insertion
  // leaves the caller's own untouched.
  std::vector<std::string> Arguments(std::vector<std::string> more) const {
    more.insert(more.begin(), {"sync", "--src-tls-verify=false", "--dest-tls-verify=false"});
    return more;
  }
  // The image directories below one, without the name of the registry.
  std::string Images(const std::string& directory) const {
    // For example, "./app:1.0/manifest.json" and "./app:1.1/manifest.json" become "app:1.0 app:1.1
    // ". Every name ends with a space, so the expected strings do too. What is sorted is the whole
    // path: by bytes "app:1.10-rc1/" comes before "app:1.10/", since '-' is less than '/'.
    const std::string found = ferrik.home.Run("cd " + directory + " && find . -name manifest.json | sort");
    return ReplaceAll(ReplaceAll(ReplaceAll(found, "/manifest.json\n", " "), "./", ""), host, "HOST");
  }
};

TEST_F(Sync, CopiesRepositoriesAndDirectories) {
  // A source without a tag stands for its repository, so ns/app yields two images from one source.
  // The tool repository is there for the dry run at the end.
  for (const char* name : {"ns/app:1.0", "ns/app:1.1", "tool:v2"}) Push(name);
  const auto all = ferrik.Run(Arguments({"--src=docker", "--dest=dir", host + "/ns/app", "all"}));
  EXPECT_EQ(all.status, 0) << all.err;
  EXPECT_THAT(all.err, HasSubstr("msg=\"Synced 2 images from 1 sources\""));
  EXPECT_EQ(Images("all"), "app:1.0 app:1.1 ");
  // The first run has already made all/app:1.1, and a destination directory that exists is refused
  // rather than filled again. The text from Failure starts with the exit status, followed by the
  // quoted message.
  EXPECT_THAT(ferrik.Failure(Arguments({"--src=docker", "--dest=dir", host + "/ns/app:1.1", "all"})),
              testing::StartsWith("1 \"Refusing to overwrite destination directory \\\"all/app:1.1\\\"\""));
  // With --scoped the registry and the namespace become directories as well, where the run above
  // kept just the last part of the name.
  ferrik.Output(Arguments({"--src=docker", "--dest=dir", "--scoped", host + "/ns/app:1.0", "scoped"}));
  EXPECT_EQ(Images("scoped"), "HOST/ns/app:1.0 ");
  // The name of the image is then also the path of its directory.
  ferrik.Output(Arguments({"--src=docker", "--dest=dir", "--scoped", host + "/ns/app:1.0", "."}));

  // Back again: from nested directories, and from one that is the image.
  ferrik.home.Run(
      "mkdir tree && cp -r all/app:1.0 tree/one && mkdir tree/deep && cp -r all/app:1.1 tree/deep/two");
  // Images in directories have no tag of their own, so the suffix ":x" becomes the tag. With
  // --scoped the path below the tree is kept: the names are back/one:x and back/deep/two:x.
  ferrik.Output(Arguments({"--src=dir", "--dest=docker", "--append-suffix=:x", "--scoped",
                           ferrik.home.Path("tree"), host + "/back"}));
  // Here the source directory is itself an image. Without a suffix it gets the tag latest, next to
  // the x that the run before gave to back/one.
  ferrik.Output(Arguments({"--src=dir", "--dest=docker", ferrik.home.Path("tree/one"), host + "/back"}));
  // Cuts the list out of the JSON that list-tags prints. What separates the tags remains in the
  // result, which is why the expectation for two tags contains a comma and a line break.
  const auto tags = [&](const std::string& repository) {
    const std::string text =
        ferrik.Output({"list-tags", "--tls-verify=false", "docker://" + host + "/" + repository});
    return ReplaceAll(Split(text, "\"Tags\": [\n        ")[1], "\n    ]\n}\n", "");
  };
  EXPECT_EQ(tags("back/one"), "\"latest\",\n        \"x\"");
  EXPECT_EQ(tags("back/deep/two"), "\"x\"");

  const auto dry = ferrik.Run(Arguments({"--src=docker", "--dest=dir", "--dry-run", host + "/tool", "dry"}));
  EXPECT_EQ(dry.status, 0);
  EXPECT_THAT(dry.err, HasSubstr("Would have synced 1 images from 1 sources"));
  // The dry run has made the directory for the image but put nothing into it.
  EXPECT_EQ(ferrik.home.Run("ls dry dry/tool:v2"), "dry:\ntool:v2\n\ndry/tool:v2:\n");
}

TEST_F(Sync, FollowsAFile) {
  // The tags are chosen to tell the three ways of selecting apart. Compared as versions, 1.10 is
  // greater than 1.3 although it sorts before it as text; 1.10-rc1 is a prerelease, which the
  // plain ranges below leave out; v2.0 has a prefix; and latest is no version at all.
  for (const char* tag : {"1.2", "1.10", "1.10-rc1", "v2.0", "latest"}) Push(std::string("app:") + tag);
  Push("other:x");
  // `file` goes below the registry's key, `want` is what Images then returns, and `log` is a part
  // of the error output, where an empty one matches anything. An empty list of tags asks for the
  // whole repository. An unquoted 1.10 has to stay the text "1.10": read as a number it would be
  // 1.1, which does not exist. The case with "<<" takes its images from a merged anchor.
  const struct {
    std::string file, want, log;
  } cases[] = {
      {"images: {app: [1.10, " + kHelloDigest + "], other: []}", "app:1.10 app@" + kHelloDigest + " other:x ",
       ""},
      {"images-by-tag-regex: {app: '^1\\.'}", "app:1.10-rc1 app:1.10 app:1.2 ", ""},
      {"images-by-semver: {app: '>= 1.3 || 1.2'}", "app:1.10 app:1.2 app:v2.0 ", ""},
      // What is wrong leaves out its own kind only.
      {"images: {other: [], APP: [], 'app:x': []}\n  images-by-tag-regex: {app: v2, other: '('}", "other:x ",
       "error parsing regexp"},
      {"images: {app: [nosuch, 1.2]}", "app:1.2 ", "Error copying ref"},
      {"x: &common {images: {other: [], app: [1.2]}}\n  <<: *common", "app:1.2 other:x ", ""},
      {"images: {}", "", "No images specified for registry"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.file);
    // Images left from the case before would be counted by Images, and their directories would be
    // refused as destinations.
    ferrik.home.Run("rm -rf out; mkdir out");
    // The second line of the file is indented by two spaces, so a case of more than one line has
    // to indent its further lines the same way to stay within the registry's settings.
    ferrik.home.Write("sources.yaml", "\"" + host + "\":\n  tls-verify: false\n  " + c.file + "\n");
    const auto run =
        ferrik.Run(Arguments({"--src=yaml", "--dest=dir", "--keep-going", "sources.yaml", "out"}));
    // The comparison yields 1 for the case whose copy fails and 0 for the others: with
    // --keep-going a failed copy is still told by the status, while a bad name or a bad expression
    // in the file is only logged.
    EXPECT_EQ(run.status, c.log == "Error copying ref") << run.err;
    EXPECT_EQ(Images("out"), c.want);
    EXPECT_THAT(run.err, HasSubstr(c.log));
  }
  // sources.yaml still holds the last case, "images: {}". Having nothing to copy is no error, even
  // without --keep-going, so the status is 0 and no message follows.
  EXPECT_THAT(ferrik.Failure(Arguments({"--src=yaml", "--dest=dir", "sources.yaml", "out"})), "0 ");

  // Without --keep-going the first failure ends it, and a missing image is told by the status.
  ferrik.home.Write("sources.yaml", "\"" + host + "\": {tls-verify: false, images: {app: [nosuch]}}");
  // The same missing tag ended with status 1 in the loop above, where --keep-going was given.
  const std::string failure =
      ferrik.Failure(Arguments({"--src=yaml", "--dest=dir", "sources.yaml", "again"}));
  EXPECT_THAT(failure,
              testing::StartsWith("2 \"Error copying ref \\\"docker://" + host + "/app:nosuch\\\": "));
}

// What is typed is compared with cleaned paths.
TEST_F(Sync, NamesDestinations) {
  // Empty manifests are enough here, as the runs are dry and only the names of the destinations
  // are looked at. The tree has images at two depths, so that scoped and plain names differ:
  // a/b/d/e is "e" when plain and "d/e" when scoped.
  ferrik.home.Run(
      "mkdir -p a/b/c a/b/d/e one; touch a/b/c/manifest.json a/b/d/e/manifest.json one/manifest.json");
  const std::string tree = ferrik.home.Path("a/b"), digest = "@" + kHelloDigest;
  // Where the typed directory is the start of the cleaned path, it is dropped: "a/b" leaves "c"
  // and "d/e". "./a" is not the start of "a/b/c", so that path is kept whole, and likewise "one/"
  // does not start a path that ends in "one". Short docker names get docker.io, and library where
  // they have one part, but only in scoped names. A suffix after a digest makes the reference
  // invalid.
  const struct {
    std::vector<std::string> arguments;
    std::string want;
  } cases[] = {
      {{"--src=dir", tree}, "reg.test/x/c:latest reg.test/x/e:latest"},
      {{"--src=dir", "--scoped", tree}, "reg.test/x/c:latest reg.test/x/d/e:latest"},
      {{"--src=dir", "--scoped", tree + "/"}, "reg.test/x/c:latest reg.test/x/d/e:latest"},
      {{"--src=dir", "--scoped", "a/b"}, "reg.test/x/c:latest reg.test/x/d/e:latest"},
      {{"--src=dir", "--scoped", "./a"}, "reg.test/x/a/b/c:latest reg.test/x/a/b/d/e:latest"},
      {{"--src=dir", "--scoped", ferrik.home.Path("one")}, "reg.test/x/one:latest"},
      {{"--src=dir", "--scoped", ferrik.home.Path("one/")},
       "reg.test/x" + ferrik.home.Path("one") + ":latest"},
      {{"--src=docker", "ns/app:1.0"}, "reg.test/x/app:1.0"},
      {{"--src=docker", "--append-suffix=-m", "ns/app:1.0"}, "reg.test/x/app:1.0-m"},
      {{"--src=docker", "--scoped", "ns/app:1.0"}, "reg.test/x/docker.io/ns/app:1.0"},
      {{"--src=docker", "--scoped", "busybox" + digest}, "reg.test/x/docker.io/library/busybox" + digest},
      {{"--src=docker", "--append-suffix=-m", "--keep-going", "busybox" + digest},
       "invalid reference format"},
  };
  for (const auto& c : cases) {
    std::vector<std::string> arguments = {"sync", "--dest=docker", "--dry-run"};
    arguments.insert(arguments.end(), c.arguments.begin(), c.arguments.end());
    // The doubled slash and the one at the end are there on purpose: the expected names have a
    // single slash between their parts.
    arguments.push_back("reg.test//x/");
    const auto run = ferrik.Run(arguments);
    std::vector<std::string> names;
    // Collects the destinations from the log, one for each line with a " to=" field, in the order
    // in which they were logged. The scheme and any quotes around the value are removed, which
    // leaves names such as reg.test/x/app:1.0.
    for (const std::string& line : Split(run.err, "\n")) {
      const CutResult to = Cut(line, " to=");
      if (to.found) names.push_back(ReplaceAll(ReplaceAll(std::string(to.after), "docker://", ""), "\"", ""));
    }
    // `want` is a list of names if the run succeeds and a piece of the error if it fails. A case
    // that ends the other way round does not pass unnoticed, since its text fits only one of the
    // two.
    if (run.status == 0)
      EXPECT_EQ(Join(names, " "), c.want) << run.err;
    else
      EXPECT_THAT(run.err, HasSubstr(c.want));
  }

  // What lies elsewhere is copied below the destination all the same, and never to the default registry.
  const struct {
    // An image at "." adds no name, so the destination is used as it is; there it has to name a
    // repository, and a bare registry is refused. "short" has to stay as typed, without docker.io
    // in front. The path "./../one" leads out of the working directory and back, and still ends up
    // as "one" below the destination.
    std::string source, target, want;
  } from_one[] = {
      {"./../one", "reg.test/x/y", " to=docker://reg.test/x/y/one:latest\n"},
      {".", "reg.test/x", " to=docker://reg.test/x:latest\n"},
      {".", "short", " to=docker://short:latest\n"},
      {".", "reg.test/", "\\\"reg.test/\\\" is a registry"},
      {".", "localhost:5000", "\\\"localhost:5000\\\" is a registry"},
  };
  for (const auto& c : from_one) {
    ProcessCommand command =
        ferrik.Command({"sync", "--src=dir", "--dest=docker", "--dry-run", "--scoped", c.source, c.target});
    // The working directory is the image itself, which is what "." refers to in the cases.
    command.directory = ferrik.home.Path("one");
    // The exit status is not looked at, because two of the cases are meant to fail.
    EXPECT_THAT(RunProcess({}, command)->err, HasSubstr(c.want));
  }
}

// An image that a mirror of the destination has, or the place that pulls are led to, has not arrived there.
TEST_F(Sync, AsksTheRegistryThatItWritesTo) {
  const docker::TestRegistry target;
  Push("app:v1");
  // {0} is the registry written to and {1} the one that already has the image. Reads of the target
  // may be answered by its mirror, and reads below target/moved are led to the other registry
  // altogether. In both ways app:v1 would seem to be present before anything was written.
  ferrik.home.Write("registries.conf",
                    fmt::format("[[registry]]\nlocation = \"{0}\"\n[[registry.mirror]]\nlocation = \"{1}\"\n"
                                "insecure = true\n[[registry]]\nprefix = \"{0}/moved\"\nlocation = \"{1}\"\n",
                                target.Host(), host));
  for (const std::string& to : {target.Host(), target.Host() + "/moved"}) {
    const std::vector<std::string> sync =
        Arguments({"--registries-conf=registries.conf", "--src=docker", "--dest=docker", host + "/app", to});
    // The first run has to copy. If the destination were looked up through registries.conf, the
    // image would be found and the run would skip it, leaving the target empty.
    EXPECT_THAT(ferrik.Output(sync), testing::Not(HasSubstr("Skipping")));
    // Now the image is really there, so the same command has to skip it.
    EXPECT_THAT(ferrik.Output(sync), HasSubstr("Skipping: image already present at destination"));
    // This command gets no --registries-conf with the mirror and the redirection in it, so the
    // digest comes from the target itself.
    EXPECT_EQ(ferrik.Output(
                  {"inspect", "--tls-verify=false", "--format={{.Digest}}", "docker://" + to + "/app:v1"}),
              kHelloDigest + "\n");
  }
}

// What a tag means is for the registry to say, not for the mirrors that are filled or that lag behind.
TEST_F(Sync, BringsTagsThatMovedToMirrors) {
  const docker::TestRegistry one, two;
  const std::string mirrors[] = {one.Host(), two.Host()};
  // The source registry lists both destinations as its mirrors. While the first one is being
  // filled the second may be stale, and both may be asked when the source is read.
  ferrik.home.Write("registries.conf",
                    fmt::format("[[registry]]\nlocation = \"{}\"\n[[registry.mirror]]\nlocation = \"{}\"\n"
                                "[[registry.mirror]]\nlocation = \"{}\"\n",
                                host, mirrors[0], mirrors[1]));
  const auto digest = [&](const std::string& registry) {
    return ferrik.Output(
        {"inspect", "--tls-verify=false", "--format={{.Digest}}", "docker://" + registry + "/app:latest"});
  };
  // Fills the mirrors one after the other, each from the registry that names them as its mirrors.
  const auto sync = [&] {
    for (const std::string& mirror : mirrors) {
      ferrik.Output(Arguments(
          {"--registries-conf=registries.conf", "--src=docker", "--dest=docker", host + "/app", mirror}));
    }
  };
  Push("app:latest");
  sync();
  // Writing the same image in another manifest format changes its digest, which moves the tag
  // latest in the registry while both mirrors keep the old one. A reference without a tag means
  // latest.
  ferrik.Output({"copy", "--dest-tls-verify=false", "--format=v2s2", kHello, "docker://" + host + "/app"});
  const std::string moved = digest(host);
  for (const std::string& mirror : mirrors) EXPECT_NE(digest(mirror), moved);
  // Copies the tag onto itself with the mirrors configured. Were it read from a stale mirror, the
  // old image would be written back, and the tag would no longer have the moved digest.
  ferrik.Output({"--registries-conf=registries.conf", "copy", "--src-tls-verify=false",
                 "--dest-tls-verify=false", "docker://" + host + "/app", "docker://" + host + "/app"});
  EXPECT_EQ(digest(host), moved);
  sync();
  for (const std::string& mirror : mirrors) EXPECT_EQ(digest(mirror), moved);
}

// The file's access settings replace those of the options, and what it leaves out does not.
TEST_F(Sync, LogsInAsTheFileSays) {
  const docker::TestRegistry locked({.access = docker::TestRegistry::kPassword, .tls = true});
  const std::string to = "docker://" + locked.Host() + "/app:v1";
  // The password contains a colon, so the user name has to end at the first one and the rest
  // belongs to the password.
  ferrik.Output({"copy", "-q", "--dest-tls-verify=false", "--dest-creds=user:pass:word", kHello, to});
  const std::string good = "credentials: {username: user, password: 'pass:word'}",
                    bad = "credentials: {username: user, password: wrong}";
  // One repository with one tag is asked for, so `want` is the number of images and of sources
  // alike: 1 if the login works and 0 if not. Credentials in the file win over the option, for
  // better or worse, and the option's are used where the file has none. --src-tls-verify=false is
  // set aside not only by "tls-verify: true" but also where the file does not mention it, and the
  // server's certificate is then refused.
  const struct {
    std::string settings, option;
    size_t want;
  } cases[] = {
      {"tls-verify: false, " + good, "--src-creds=user:wrong", 1},
      {"tls-verify: false", "--src-creds=user:pass:word", 1},
      {"tls-verify: false, " + bad, "--src-creds=user:pass:word", 0},
      {"tls-verify: true, " + good, "--src-tls-verify=false", 0},
      {good, "--src-tls-verify=false", 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.settings + " " + c.option);
    ferrik.home.Write("sources.yaml",
                      fmt::format("\"{}\": {{images: {{app: []}}, {}}}", locked.Host(), c.settings));
    // Arguments is not used, since it would add --src-tls-verify=false to every case. Each case
    // has its own destination, "to 0", "to 1" and so on, by its index in the table.
    const auto run = ferrik.Run({"sync", "--src=yaml", "--dest=dir", "--dry-run", c.option, "sources.yaml",
                                 fmt::format("to {}", &c - cases)});
    // A repository of the file that cannot be listed is left out without failing the run, so only
    // the summary tells the cases apart.
    EXPECT_EQ(run.status, 0);
    EXPECT_THAT(run.err, HasSubstr(fmt::format("Would have synced {0} images from {0} sources", c.want)));
  }
}

TEST_F(Sync, StopsWaitingInTime) {
  http::TestServer stalled;
  stalled.On("GET /v2/", {{.status = 200}});
  // The answer announces one byte of body, sends none of it and leaves the connection open. The
  // client has its headers and waits for the rest until the time for the whole command is up.
  stalled.On("GET /v2/app/tags/list", {{.body = "{", .cut = 0, .then = http::Then::kStall}});
  EXPECT_THAT(ferrik.Failure({"--command-timeout=500ms", "sync", "--src-tls-verify=false", "--src=docker",
                              "--dest=dir", stalled.Host() + "/app", "out"}),
              testing::AllOf(HasSubstr("Error determining repository tags for repo"),
                             HasSubstr("context deadline exceeded")));

  // A file's repository that does not answer is skipped, but not when it is the run that has ended.
  ferrik.home.Write("sources.yaml", "\"" + stalled.Host() + "\": {tls-verify: false, images: {app: []}}");
  const auto run =
      ferrik.Run({"--command-timeout=500ms", "sync", "--src=yaml", "--dest=dir", "sources.yaml", "out"});
  EXPECT_EQ(run.status, 1);
  // The summary has to be missing: had the repository merely been skipped, the run would have gone
  // on to report its count.
  EXPECT_THAT(run.err, testing::Not(HasSubstr("Synced")));
}

TEST_F(Sync, GivesATagToOneSource) {
  // Both repositories end in "app", so without --scoped both images are meant for mirror/app:1.
  for (const char* name : {"a/app:1", "b/app:1"}) Push(name);
  // Two sources for one tag conflict: one image is copied and the other fails the run. The same
  // source listed twice is no conflict and counts twice. Copies by digest claim no tag, so two
  // repositories may share the destination.
  const struct {
    std::string images;
    int status, synced;
  } cases[] = {
      {"a/app: [1], b/app: [1]", 1, 1},
      {"a/app: [1, 1]", 0, 2},
      {fmt::format("a/app: ['{0}'], b/app: ['{0}']", kHelloDigest), 0, 2},
  };
  for (const auto& c : cases) {
    ferrik.home.Write("sources.yaml", "\"" + host + "\": {tls-verify: false, images: {" + c.images + "}}");
    const auto run = ferrik.Run(
        Arguments({"--src=yaml", "--dest=docker", "--keep-going", "sources.yaml", host + "/mirror"}));
    EXPECT_EQ(run.status, c.status) << run.err;
    EXPECT_THAT(run.err, HasSubstr(fmt::format("Synced {} images", c.synced)));
  }
}

// The passphrase that is typed is for the key that it was asked for; GnuPG asks for its own.
TEST_F(Sync, SignsWithTwoLockedKeys) {
  // This stands in for the program that GnuPG asks for passphrases. It greets with OK and answers
  // each command with OK, and for GETPIN it first sends the passphrase on a line that starts with
  // "D ".
  ferrik.home.Write("pinentry", R"(#!/bin/bash
echo OK
while read -r command _; do
  [ "$command" = GETPIN ] && echo "D of gnupg"
  echo OK
done
)");
  // The key is made with a passphrase given in loopback mode, so pinentry is not needed yet. The
  // agent is stopped afterwards, since it could have kept the passphrase, and then the signing
  // below would not have to ask. The last command prints the fingerprint, which is the tenth field
  // of the first "fpr" record.
  const std::string fingerprint = ferrik.home.Run(R"(
      export GNUPGHOME=$PWD/.gnupg; mkdir -m 700 .gnupg; chmod +x pinentry
      echo "pinentry-program $PWD/pinentry" > .gnupg/gpg-agent.conf
      gpg -q --batch --pinentry-mode loopback --passphrase 'of gnupg' --quick-gen-key me ed25519 sign never
      gpgconf --kill all
      gpg --with-colons -k me 2>/dev/null | awk -F: '/^fpr/ {printf "%s", $10; exit}')");
  ferrik.home.Write("passphrase", "of sigstore\n");
  ferrik.Output({"generate-sigstore-key", "--output-prefix=key", "--passphrase-file=passphrase"});
  ferrik.home.Run("mkdir registries.d");
  // The two kinds of signatures go to different places: those of sigstore into the registry, those
  // of GnuPG into files below the lookaside directory. That lets the test check them one by one.
  ferrik.home.Write("registries.d/default.yaml",
                    "default-docker: {use-sigstore-attachments: true, lookaside: 'file://" +
                        ferrik.home.Path("signatures") + "'}");
  Push("ns/app:v1");
  Dialogue sync(ferrik, Arguments({"--registries.d=registries.d", "--src=docker", "--dest=docker",
                                   "--sign-by=" + fingerprint, "--sign-by-sigstore-private-key=key.private",
                                   host + "/ns/app:v1", host + "/signed"}));
  // Only the sigstore key is prompted for here. If GnuPG were given the typed passphrase, it would
  // be the wrong one, as the two keys have different ones.
  sync.Await("Passphrase for key key.private: ");
  sync.Type("of sigstore\n");
  sync.Await("Synced 1 images from 1 sources");
  EXPECT_TRUE(sync.Program().Wait());
  EXPECT_NE(ferrik.home.Run("find signatures -name signature-1"), "");
  const std::string tags =
      ferrik.Output({"list-tags", "--tls-verify=false", "docker://" + host + "/signed/app"});
  EXPECT_THAT(tags, HasSubstr(".sig\""));
  // The agent was started for signing and would otherwise go on running after its home directory
  // is gone.
  ferrik.home.Run("GNUPGHOME=$PWD/.gnupg gpgconf --kill all");
}

// Sigstore signatures have a tag in the repository, which is copied like any other: here between two
// tags of their image.
TEST_F(Sync, AddsToTheSignaturesOfAMirror) {
  ferrik.home.Run("mkdir registries.d; touch passphrase");
  ferrik.home.Write("registries.d/default.yaml", "default-docker: {use-sigstore-attachments: true}");
  ferrik.Output({"generate-sigstore-key", "--output-prefix=key", "--passphrase-file=passphrase"});
  ferrik.home.Write("signed.json", R"({"default": [{"type": "sigstoreSigned", "keyPath": "key.pub",
                                       "signedIdentity": {"type": "matchRepository"}}]})");
  // Both tags have the same digest, so they share one signature tag.
  for (const char* name : {"app:1", "app:v"}) Push(name);
  // A digest "sha256:..." has its signatures under the tag "sha256-....sig".
  const std::string tag = ReplaceAll(kHelloDigest, ":", "-") + ".sig";
  // The signature tag stands between the two tags of the image, so that it is copied after one of
  // them and before the other. Signatures written with the first must survive that copy, and so
  // must what the copy brings when the last one follows.
  ferrik.home.Write("sources.yaml",
                    "\"" + host + "\": {tls-verify: false, images: {app: [1, " + tag + ", v]}}");
  // Copies the image onto itself with a signature added, so that its digest and its tag stay the
  // same.
  const auto sign = [&](const std::string& name) {
    const std::string image = "docker://" + host + "/" + name;
    ferrik.Output({"--registries.d=registries.d", "copy", "-q", "--src-tls-verify=false",
                   "--dest-tls-verify=false", "--sign-by-sigstore-private-key=key.private",
                   "--sign-passphrase-file=passphrase", image, image});
  };
  const auto sync = [&](const std::string& to, std::vector<std::string> more) {
    more.insert(more.end(), {"--registries.d=registries.d", "--src=yaml", "--dest=docker", "sources.yaml",
                             host + "/" + to});
    const auto run = ferrik.Run(Arguments(more));
    EXPECT_EQ(run.status, 0) << run.err;
    return run.err;
  };
  const auto signatures = [&] {
    const std::string manifest =
        ferrik.Output({"inspect", "--raw", "--tls-verify=false", "docker://" + host + "/mirror/app:" + tag});
    // Splitting at n occurrences gives n + 1 parts. A manifest with a configuration and two
    // signatures has three digests and thus four parts, and four less two is two.
    return Split(manifest, "\"digest\"").size() - 2;  // beside the configuration
  };
  sign("app:1");
  sync("mirror", {});
  sign("mirror/app:1");
  // The mirror has the signature of the source and one made there. Copying the source's signature
  // tag over its own would lose the latter; both must remain, while the tag still counts among the
  // three images.
  EXPECT_THAT(sync("mirror", {}), HasSubstr("Synced 3 images"));
  EXPECT_EQ(signatures(), 2);
  const std::vector<std::string> signing = {"--sign-by-sigstore-private-key=key.private",
                                            "--sign-passphrase-file=passphrase"};
  sync("mirror", signing);
  // Each of the two image tags is signed anew, which adds two signatures to the two that were
  // there.
  EXPECT_EQ(signatures(), 4);

  // They are not signed themselves: not under another name, nor from where they are mere images.
  const auto tags = [&](const std::string& repository) {
    const std::string text =
        ferrik.Output({"list-tags", "--tls-verify=false", "docker://" + host + "/" + repository});
    return Split(text, "sha256-").size() - 1;
  };
  EXPECT_EQ(tags("mirror/app"), 1);
  ferrik.home.Write("signer.yaml", "{privateKeyFile: key.private, privateKeyPassphraseFile: passphrase}");
  sync("renamed", {"--append-suffix=-m", "--sign-by-sigstore=signer.yaml"});
  EXPECT_EQ(tags("renamed/app"), 2);  // the copy, and that of the images' new signatures
  ferrik.Output(Arguments({"--src=yaml", "--dest=dir", "sources.yaml", "all"}));
  ferrik.Output(Arguments({"--registries.d=registries.d", signing[0], signing[1], "--src=dir",
                           "--dest=docker", "all", host + "/back"}));
  // Coming back from directories, the signature image is an ordinary image by its looks. Had it
  // been signed too, there would be a second tag that starts with "sha256-".
  EXPECT_EQ(tags("back/app"), 1);

  // So a policy may refuse them, and they are not asked for where none are wanted.
  EXPECT_THAT(sync("checked", {"--policy=signed.json"}), HasSubstr("Synced 2 images"));
  ferrik.Output(Arguments({"--policy=signed.json", "--registries.d=registries.d", "--src=yaml", "--dest=dir",
                           "sources.yaml", "checked"}));
  EXPECT_EQ(ferrik.home.Run("ls checked"), "app:1\napp:v\n");
  EXPECT_THAT(sync("bare", {"--remove-signatures", "--dry-run"}), HasSubstr("Would have synced 2 images"));
  EXPECT_THAT(sync("bare", {"--remove-signatures"}), HasSubstr("Synced 2 images"));
  EXPECT_EQ(tags("bare/app"), 0);

  // Where the images are read from now they are mere images, whatever holds for the source's name and for the
  // mirror that is filled. As they are refused, they stay behind.
  ferrik.home.Write("registries.conf",
                    fmt::format("[[registry]]\nprefix = '{0}/app'\nlocation = '{0}/back/app'\n"
                                "[[registry.mirror]]\nlocation = '{0}/mirror/app'\ninsecure = true\n",
                                host));
  // Attachments are now enabled for the name of the source and for the mirror, but not for
  // back/app, where the images are really read from.
  ferrik.home.Write("registries.d/default.yaml",
                    ReplaceAll("docker: {HOST/app: {use-sigstore-attachments: true}, "
                               "HOST/mirror: {use-sigstore-attachments: true}}",
                               "HOST", host));
  // Accepts the two image tags by name and rejects the rest, the signature tag among them. As it
  // is now treated as an image, the run has to fail on it.
  ferrik.home.Write("images.json", ReplaceAll(R"({"default": [{"type": "reject"}], "transports": {"docker": {
      "HOST/app:1": [{"type": "insecureAcceptAnything"}], "HOST/app:v": [{"type": "insecureAcceptAnything"}]}}})",
                                              "HOST", host));
  EXPECT_THAT(ferrik.Failure(Arguments({"--registries-conf=registries.conf", "--policy=images.json",
                                        "--registries.d=registries.d", "--src=yaml", "--dest=docker",
                                        "sources.yaml", host + "/mirror"})),
              HasSubstr(tag + " is rejected by policy."));
}

TEST_F(Sync, SaysWhatIsWrong) {
  // In bad.yaml the setting is a quoted text where a boolean is expected, and twice.yaml has the
  // same key two times; printf turns its \n into a line break.
  ferrik.home.Run(
      "mkdir empty; echo 'r: {tls-verify: \"true\"}' > bad.yaml; printf 'a: {}\\na: {}' > twice.yaml");
  // Each prefix leads to a registry that a case below also writes to, so that the source would be
  // read from its own destination. The second has to be recognized despite the capitals in
  // LOCALHOST:1, the third although new.test is given without the port 443.
  ferrik.home.Write("moved.conf", "[[registry]]\nprefix = 'old.test'\nlocation = '" + host +
                                      "'\n[[registry]]\nprefix = 'older.test'\nlocation = 'localhost:1'\n"
                                      "[[registry]]\nprefix = 'oldest.test'\nlocation = 'new.test:443'\n");
  const struct {
    std::vector<std::string> arguments;
    std::string want;
  } cases[] = {
      {{"a", "b"}, R"(1 "A source transport must be specified")"},
      {{"--src=oci", "a", "b"}, R"(1 "\"oci\" is not a valid source transport")"},
      {{"--src=dir", "a", "b"}, R"(1 "A destination transport must be specified")"},
      {{"--src=dir", "--dest=yaml", "a", "b"}, R"(1 "\"yaml\" is not a valid destination transport")"},
      {{"--src=dir", "--dest=dir", "a", "b"},
       R"(1 "sync from 'dir' to 'dir' not implemented, consider using rsync instead")"},
      {{"--src=dir", "--dest=docker", "empty", "b"}, R"(1 "No images to sync found in \"empty\"")"},
      {{"--src=dir", "--dest=docker", "nosuch", "b"},
       R"(1 "Invalid source directory specified: faccessat nosuch: no such file or directory")"},
      {{"--src=docker", "--dest=dir", "A", "b"},
       R"(1 "Cannot obtain a valid image reference for transport \"docker\" and reference \"A\": )"},
      {{"--src=yaml", "--dest=dir", "bad.yaml", "b"}, R"(1 "Failed to unmarshal \"bad.yaml\": )"},
      {{"--src=yaml", "--dest=dir", "twice.yaml", "b"}, R"(1 "Failed to unmarshal \"twice.yaml\": )"},
      {{"--registries-conf=moved.conf", "--src=docker", "--dest=docker", "old.test/app:1", host},
       R"(1 "Error copying ref \"docker://old.test/app:1\": registries.conf has it read from )"},
      {{"--registries-conf=moved.conf", "--src=docker", "--dest=docker", "older.test/app:1", "LOCALHOST:1"},
       R"(1 "Error copying ref \"docker://older.test/app:1\": registries.conf has it read from )"},
      {{"--registries-conf=moved.conf", "--src=docker", "--dest=docker", "oldest.test/app:1", "new.test"},
       R"(1 "Error copying ref \"docker://oldest.test/app:1\": registries.conf has it read from )"},
  };
  // Only the start is compared, since some messages go on with details after the colon.
  for (const auto& c : cases)
    EXPECT_THAT(ferrik.Failure(Arguments(c.arguments)), testing::StartsWith(c.want));
  EXPECT_THAT(ferrik.Run({"sync", "a"}).out, HasSubstr("Usage:\n  ferrik sync [command options]"));
}

}  // namespace
