/*
 * Runs whole templates through Formatter and compares the text that comes out, faults included.
 * Report builds a list of equal Thing records, parses, executes and flushes, and returns output
 * and error message as one string. One test goes through the template language and its functions,
 * the other through aligned tables and ColumnWriter on its own. The expected strings depend on the
 * default values in Layer and Thing, so changing a default changes many results.
 */
#include "common/report/report.h"

#include <gtest/gtest.h>

namespace report {
namespace {

// Nested in Thing to show records inside a list. Templates read it by the names in kFieldNames,
// while the json function uses the lower-case names given here.
struct Layer {
  digest::Digest Digest{"sha256:1"};
  int64_t Size = 7;
  static constexpr auto JsonFields() {
    return std::tuple(Field("digest", &Layer::Digest), Field("size", &Layer::Size));
  }
};

// Has one field for each kind of value the cases need: text, lists, times, a map, records and a
// bool. None and Unknown stay empty, to cover how absent values print, test as false and behave in
// range.
struct Thing {
  std::string Name = "a/<b>";
  std::vector<std::string> Tags{"v1", "v2", "latest"};
  std::optional<std::vector<std::string>> None;
  std::optional<Time> Created = Time::Parse("2026-12-26T07:18:15.5Z").value();
  std::optional<Time> Unknown;
  // Written out of order on purpose of the expected output: std::map sorts its keys, so a comes
  // before b.c. The dot in b.c makes a key that only index can reach, since a field name ends at a
  // dot.
  std::map<std::string, std::string> Labels{{"b.c", "2"}, {"a", "1"}};
  // The first layer keeps size 7 and the second sets 9, so the results show which one was read.
  std::vector<Layer> Layers{{}, {.Size = 9}};
  bool Big = true;
  static constexpr auto JsonFields() {
    using T = Thing;
    return std::tuple(Field("name", &T::Name), Field("tags", &T::Tags), Field("none", &T::None),
                      Field("created", &T::Created), Field("unknown", &T::Unknown),
                      Field("labels", &T::Labels), Field("layers", &T::Layers), Field("big", &T::Big));
  }
};

}  // namespace

// A specialisation has to stand in the namespace of its template, so the unnamed namespace is
// closed for these two and opened again below. The names follow the order of the fields in
// JsonFields.
template <>
inline constexpr std::string_view kFieldNames<Layer>[] = {"Digest", "Size"};
template <>
inline constexpr std::string_view kFieldNames<Thing>[] = {"Name",    "Tags",   "None",   "Created",
                                                          "Unknown", "Labels", "Layers", "Big"};

namespace {

// A parse error returns at once, with no output. An error during execution is added behind what
// was already written, so a case can check both.
std::string Report(std::string_view format, int things = 1) {
  StringWriter out;
  Formatter formatter(out, "test");
  const Status parsed = formatter.Parse(format);
  if (!parsed) return "parse: " + parsed.error().Message();
  const Status status = formatter.Execute(Value(List(static_cast<size_t>(things), From(Thing()))));
  // Flushed after a failed Execute as well; otherwise text waiting for its columns would be
  // missing from the result.
  EXPECT_TRUE(formatter.Flush());
  return out.text + (status ? "" : "error: " + status.error().Message());
}

TEST(Report, PrintsWhatTemplatesAskFor) {
  // The formats have no loop of their own over the data, so they run once for the single Thing,
  // with the dot set to it. The dollar sign still means the whole list, which is why reading the
  // field Name from it fails after "1-" has been written.
  const struct {
    const char *format, *want;
  } cases[] = {
      {"{{.Name}}", "a/<b>\n"},
      {"JSON", "JSON\n"},
      {R"({{.Name}}\t{{.Big}}\n)", "a/<b>\ttrue\n"},
      {"{{.Created}} {{.Unknown}}", "2026-12-26 07:18:15.5 +0000 UTC <nil>\n"},
      {"{{.Tags}} {{.None}} {{.Labels}}", "[v1 v2 latest] [] map[a:1 b.c:2]\n"},
      {"{{.Layers}}", "[{sha256:1 7} {sha256:1 9}]\n"},
      // Fields, keys and positions
      {"{{.Labels.a}} {{.Labels.x}} {{index .Labels \"b.c\"}}[{{index .Labels \"x\"}}]",
       "1 <no value> 2[]\n"},
      {"{{(index .Layers 1).Size}} {{index .Tags 0}} {{len .Tags}}", "9 v1 3\n"},
      // Control
      {"{{range .Tags}}{{.}} {{end}}", "v1 v2 latest \n"},
      {"{{range $i, $t := .Tags}}{{if $i}}, {{end}}{{$i}}={{$t}}{{end}}", "0=v1, 1=v2, 2=latest\n"},
      {"{{range $k, $v := .Labels}}{{$k}}:{{$v}};{{end}}", "a:1;b.c:2;\n"},
      {"{{range .None}}x{{else}}none{{end}}", "none\n"},
      {"{{range .Tags}}{{if eq . \"v2\"}}{{continue}}{{end}}{{.}}{{if eq . "
       "\"latest\"}}{{break}}{{end}}{{end}}",
       "v1latest\n"},
      {"{{if and .Big (gt (len .Tags) 5)}}many{{else if .Unknown}}x{{else}}few{{end}}", "few\n"},
      {"{{with .Labels}}{{.a}}{{end}}{{with .None}}x{{else}}-{{end}}{{$.Name}}",
       "1-error: template: test:1: can't "
       "read the field Name of a value of "
       "type list"},
      {"{{$n := 1}}{{range .Tags}}{{$n = len .}}{{end}}{{$n}}", "6\n"},
      {"a  {{- /* not shown */ -}}  b {{- \" c\" }}", "ab c\n"},
      // Functions
      {"{{join .Tags \", \" | upper | printf \"%-20s|%5.1f|%03d|%q|%v\" }}",
       "V1, V2, LATEST      |%!f(MISSING)|%!d(MISSING)|%!q(MISSING)|%!v(MISSING)\n"},
      {"{{printf \"%-4s|%5.1f|%03d|%q|%v|%x%%\" \"é\" 2.25 -7 .Tags .Created \"az\"}}",
       "é   |  2.2|-07|[\"v1\" \"v2\" \"latest\"]|2026-12-26 07:18:15.5 +0000 UTC|617a%\n"},
      {"{{json .Name}} {{json .None}} {{.Layers | json}}",
       "\"a/<b>\" null [{\"digest\":\"sha256:1\",\"size\":7},{\"digest\":\"sha256:1\",\"size\":9}]\n"},
      {"{{title \"éa b-c d_e\"}} {{lower \"ÀB\"}} {{truncate \"abc\" 2}} {{truncate \"abc\" 9}}[{{pad \"x\" "
       "1 2}}]"
       "[{{pad \"\" 1 2}}] {{split \"a,b\" \",\"}}",
       "Éa B-C D_e àb ab abc[ x  ][] [a b]\n"},
      {"{{or .Unknown .None \"x\"}} {{not .Big}} {{ne 1 2}} {{eq \"c\" \"a\" \"c\"}} {{le 2 2}} {{lt .5 "
       "1e3}}",
       "x false true true true true\n"},
      {"{{print 1 2 \"a\" 3}}{{println `\"` 1}}{{html .Name}} {{slice .Tags 1 2}} {{'a'}} {{0x1F}} "
       "{{\"\\u00e9\\n\"}}",
       "1 2a3\" 1\na/&lt;b&gt; [v2] 97 31 é\n"},
      // Faults
      {"{{.Nmae}}", "error: template: test:1: there is no field Nmae"},
      {"{{.Name.X}}", "error: template: test:1: can't read the field X of a value of type string"},
      {"{{index .Tags 3}}", "error: template: test:1: error calling index: index out of range: 3"},
      {"{{pad .Name 0 -1}}", "error: template: test:1: error calling pad: negative count"},
      {"{{truncate .Name -1}}", "error: template: test:1: error calling truncate: negative length"},
      {"{{eq .Name 1}}",
       "error: template: test:1: error calling eq: incompatible types for comparison: string and int"},
      {"{{.Name", "parse: template: test:1: unexpected \"{\" behind an operand"},
      {"a\n{{nope .Name}}", "parse: template: test:2: function \"nope\" not defined"},
      {"{{$x}}", "parse: template: test:1: undefined variable \"$x\""},
      {"{{if .Name}}a", "parse: template: test:1: an {{end}} is missing"},
      {"{{end}}", "parse: template: test:1: unexpected {{end}}"},
      {"{{.Name | .Tags}}", "parse: template: test:1: only a function can follow \"|\""},
  };
  for (const auto& c : cases) EXPECT_EQ(Report(c.format), c.want) << c.format;
  // Two things and a loop written in the format: if Formatter added a second loop around it, the
  // inner one would try to walk a single record.
  EXPECT_EQ(Report("{{range .}}<{{.Big}}>{{end}}", 2), "<true><true>\n") << "it ranges over the data itself";
  // Far more parentheses than the parser's limit of 500 levels. It has to answer with an error, as
  // unlimited recursion would run out of stack.
  EXPECT_TRUE(Report(std::string(100'000, '(').insert(0, "{{")).starts_with("parse: "));
}

TEST(Report, LinesUpTables) {
  // A column is as wide as its longest cell plus two blanks, and at least 12 in these cases:
  // "true" gets eight blanks behind it, "latestlatest" gets two.
  const struct {
    const char* format;
    int things;
    const char* want;
  } cases[] = {
      {"table {{.Name}} {{.Big}}", 2, "a/<b>       true\na/<b>       true\n"},
      {"table {{index .Tags 2}}{{index .Tags 2}} x", 1, "latestlatest  x\n"},
      // Also a blank inside quotes.
      {R"(table {{.Big}}\t{{printf "%s x" .Name}})", 1, "true        a/<b>       x\n"},
      // A line end would break the quoted text: such a format is taken as it was written.
      {R"(table {{.Big}} {{printf "a\nb"}})", 1, "true a\nb"},
  };
  for (const auto& c : cases) EXPECT_EQ(Report(c.format, c.things), c.want) << c.format;

  StringWriter out;
  ColumnWriter columns(out);
  // The é shows that widths count characters. The empty line starts the widths afresh, so x gets
  // 12 places instead of the 18 above. Text between two \xff bytes passes unchanged, its tab
  // included, and the bytes themselves vanish.
  EXPECT_TRUE(columns.Write("a\tb\tc\nlonger than that\té\n\nx\ty\n\xffkept\ttab\xff\tz"));
  EXPECT_TRUE(columns.Flush());
  EXPECT_EQ(out.text, "a                 b           c\nlonger than that  é\n\nx           y\nkept\ttab    z")
      << "a line without columns ends them";
}

}  // namespace
}  // namespace report
