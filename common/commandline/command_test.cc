#include "common/commandline/command.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace {

using commandline::Arguments;

struct Tree {
  std::optional<bool> verify, root_verify;
  bool quiet = false, debug = false;
  std::string dir, said;
  std::optional<std::string> name;
  std::optional<int64_t> level;
  std::vector<std::string> list;
  std::optional<std::vector<int>> layers;
  std::chrono::nanoseconds timeout{0};
  commandline::Command root;

  Tree() {
    root.use = "tool";
    root.version = "1.0";
    root.flags.Add("tls-verify", &root_verify, "");
    root.inherited_flags.Add("debug", &debug, "enable debug output");
    root.inherited_flags.Add("timeout", &timeout, "");
    root.run = [](const commandline::Command&, const Arguments& a, Writer&) -> Status {
      return Errorf("no command in {}", Plain(a));
    };
    auto copy = std::make_unique<commandline::Command>();
    copy->use = "copy [command options] FROM TO";
    copy->short_text = "Copy things";
    copy->flags.Add("tls-verify", &verify, "verify certificates").Hide();
    copy->flags.Add("quiet", &quiet, "say nothing").Short('q');
    copy->flags.Add("dir", &dir, "use `DIRECTORY` for things").Short('d');
    copy->flags.Add("name", &name, "");
    copy->flags.Add("level", &level, "");
    copy->flags.AddList("list", &list, "");
    copy->flags.AddList("layers", &layers, "");
    copy->run = [this](const commandline::Command&, const Arguments& a, Writer&) -> Status {
      said = Plain(a);
      if (a.empty()) return commandline::ShowUsage(Errorf("too few"));
      return {};
    };
    root.Add(std::move(copy));
  }
  std::string Run(const Arguments& words) {
    StringWriter out;
    const Status status = commandline::Execute(root, words, out);
    return status ? out.text : "error: " + status.error().Message();
  }
};

TEST(CommandLine, ReadsOptionsWhereverTheyMayStand) {
  const auto shown = [](const auto& optional) { return optional ? fmt::format("{}", *optional) : "-"; };
  const struct {
    Arguments words;
    std::string want;
  } cases[] = {
      {{"copy", "a", "b"}, "[a b] verify=- root=- dir= name=- level=-"},
      {{"--tls-verify=false", "copy", "--tls-verify", "false", "b"},
       "[false b] verify=true root=false dir= name=- level=-"},
      {{"copy", "a", "--dir=x=y", "--name=", "--level", "-0x10"},
       "[a] verify=- root=- dir=x=y name= level=-16"},
      {{"copy", "-qdx", "--", "--dir", "-"}, "[--dir -] verify=- root=- dir=x name=- level=-"},
      {{"copy", "-d", "x", "copy", "-"}, "[copy -] verify=- root=- dir=x name=- level=-"},
      {{"copy", "a", "--level=010"}, "[a] verify=- root=- dir= name=- level=8"},
      {{"copy", "a", "--dir"}, "error: flag needs an argument: --dir"},
      {{"copy", "a", "--nosuch"}, "error: unknown flag: --nosuch"},
      {{"copy", "a", "-x"}, "error: unknown shorthand flag: \"x\" in -x"},
      {{"copy", "a", "--quiet=maybe"},
       "error: invalid argument \"maybe\" for \"--quiet\" flag: \"maybe\": invalid syntax"},
      {{"nosuch", "copy"}, "error: no command in [nosuch copy]"},
      {{"--version"}, "tool version 1.0\n"},
  };
  for (const auto& c : cases) {
    Tree t;
    std::string got = t.Run(c.words);
    if (got.empty()) {
      got = fmt::format("{} verify={} root={} dir={} name={} level={}", t.said, shown(t.verify),
                        shown(t.root_verify), t.dir, shown(t.name), shown(t.level));
    }
    EXPECT_EQ(got, c.want) << Plain(c.words);
  }
  Tree t;
  EXPECT_EQ(t.Run({"copy", "a", "--debug", "--list=", "--list=a,\"b,\"\"c\"", "--list=d", "--layers=0,-1",
                   "--timeout=1h30m0.5s"}),
            "");
  EXPECT_TRUE(t.debug);
  EXPECT_EQ(t.list, (Arguments{"a", "b,\"c", "d"}));
  EXPECT_EQ(t.layers, (std::vector<int>{0, -1}));
  EXPECT_EQ(DurationText(t.timeout), "1h30m0.5s");
}

TEST(CommandLine, HelpIsReadable) {
  const std::string help = R"(Copy things

Usage:
  tool copy [command options] FROM TO

Flags:
  -d, --dir DIRECTORY   use DIRECTORY for things
  -h, --help            help for copy)";
  Tree t;
  EXPECT_TRUE(t.Run({"copy", "--help"}).starts_with(help)) << t.Run({"copy", "--help"});
  StringWriter out;
  EXPECT_EQ(commandline::Execute(t.root, {"copy"}, out).error().Message(), "too few");
  EXPECT_EQ(out.text, t.Run({"help", "copy"}));
  EXPECT_EQ(t.Run({"copy", "--help"}).find("tls-verify"), std::string::npos);
  EXPECT_EQ(t.Run({"__complete", "c"}), "copy\n");
  EXPECT_EQ(t.Run({"__complete", "copy", "--d"}), "--dir\n--debug\n");
}

}  // namespace
