// What a newcomer is given: the README's examples, taken from the file itself, and the installation.
#include <gmock/gmock.h>
#include <unistd.h>

#include "base/text.h"
#include "tests/ferrik/ferrik.h"
#include "tests/support/registry.h"

namespace {

// The README's "sh" blocks as one script. A command may end in "# prints: TEXT" or "# fails: TEXT".
std::string readmeScript() {
  std::string script = R"(
    prints() { "${@:2}" > ~/said; grep -F "$1" ~/said; }
    fails() { if "${@:2}" 2> ~/said; then return 1; fi; grep -F "$1" ~/said; }
  )";
  bool inside = false;
  for (const std::string& line : Split(ReadFile(SOURCE "/README.md", 1 << 20).value(), "\n")) {
    if (line.starts_with("```")) {
      inside = line == "```sh";
    } else if (!inside) {
      EXPECT_FALSE(TrimSpace(line).starts_with("ferrik ")) << "an example that is not run: " << line;
    } else {
      for (const std::string check : {"prints", "fails"}) {
        const CutResult remark = Cut(line, "# " + check + ": ");
        if (remark.found) script += fmt::format("{} '{}' ", check, remark.after);
      }
      // bash -e overlooks a failure before "&&".
      script += ReplaceAll(line, " && ", "; ") + "\n";
    }
  }
  return script;
}

TEST(Readme, ExamplesWorkForAnOrdinaryUser) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root, to make an account";
  const docker::TestRegistry registry({.access = docker::TestRegistry::kPassword});
  const Scratch home;
  home.Write("script", ReplaceAll(readmeScript(), "localhost:5000", registry.Host()));
  // A fresh account, which only this mount namespace knows, with a clone that has been built. As under su or
  // cron it has no XDG_RUNTIME_DIR, and root has used the program before.
  home.Write("outer", R"(
    mkdir -p tmp clone/build; cp -r )" SOURCE R"(/examples clone; touch clone/build/ferrik
    { cat /etc/passwd; echo user:x:54321:54321::$PWD:/bin/sh; } > passwd; echo user:200000:65536 > subids
    chown -R 54321:54321 .; chmod 644 passwd subids; mount --bind passwd /etc/passwd
    for f in /etc/subuid /etc/subgid; do mount --bind subids $f; done
    mount -t tmpfs -o mode=755 run /run; mkdir -m 700 /run/vantor
    mount --bind )" FERRIK R"( clone/build/ferrik; cd clone
    setpriv --reuid 54321 --regid 54321 --clear-groups bash -ex -o pipefail ../script)");
  home.Run(
      "env -i PATH=/usr/sbin:/usr/bin HOME=$PWD TMPDIR=$PWD/tmp USER=user PASSWORD=pass:word "
      "unshare --mount bash -e outer");

  // The tour has left what it promises.
  EXPECT_EQ(home.Run("cd tour; ls backup checked/signature-*; tar -tf again.tar index.json"),
            "checked/signature-1\n\nbackup:\napp:1.0\nindex.json\n");
  EXPECT_EQ(home.Run("cd tour; for l in layout plain; do " FERRIK " inspect -f '{{.Layers}}' oci:$l; done"
                     " | uniq | wc -l"),
            "1\n");
}

TEST(Installation, GivesAProgramThatRunsAndAManualThatIsFound) {
  const Scratch root;
  // With a component named, the list of files of a real installation (install_manifest.txt) is left alone.
  root.Run("DESTDIR=$PWD cmake --install $(dirname " FERRIK ") --prefix /opt/f --component ferrik");
  EXPECT_EQ(root.Run("find . -type f ! -path '*/man/*' | sort"),
            "./opt/f/bin/ferrik\n"
            "./opt/f/share/bash-completion/completions/ferrik\n"
            "./opt/f/share/doc/ferrik/examples/policy.json\n");
  EXPECT_THAT(root.Run("readelf -S opt/f/bin/ferrik"), testing::Not(testing::HasSubstr(".symtab")));
  root.Run("opt/f/bin/ferrik --policy opt/f/share/doc/ferrik/examples/policy.json copy " + kHello +
           " dir:out");
  root.Run("source opt/f/share/bash-completion/completions/ferrik; complete -p ferrik");

  // Every page that the help or another page refers to is there, and renders without a warning.
  EXPECT_EQ(root.Run(R"sh(
    unset MANPATH; export PATH=$PWD/opt/f/bin:$PATH MANWIDTH=80 LC_ALL=C.UTF-8
    for command in copy delete inspect list-tags sync; do ferrik $command --help; done > text
    for page in opt/f/share/man/*/*; do man --warnings=w -l $page 2>&1 >> text; done
    for page in $(grep -oE 'ferrik[a-z-]*\([0-9]\)' text | LC_ALL=C sort -u); do
      found=$(man -w "$page"); echo ${found#$PWD/opt/f/share/man/}
    done
    grep -xE '(IMAGE|REPOSITORY) NAMES' text | sort)sh"),
            "man1/ferrik.1\nman5/ferrik-config.5\nman1/ferrik-list-tags.1\nman1/ferrik-sync.1\n"
            "IMAGE NAMES\nREPOSITORY NAMES\n");
}

}  // namespace
