/*
 * Prepares a user's format and runs it as a template. Parse tidies the text, wraps it in a loop
 * over the data unless it has one, and sets up aligned columns for a table. Execute then writes
 * through those columns or straight to the output. Parse must have succeeded before Execute, which
 * uses the stored template without a check.
 */
#include "common/report/report.h"

#include <utility>
#include <vector>

#include "base/regexp.h"

namespace report {

namespace {

constexpr std::string_view kTable = "table ";
// The leading (?s) lets the dot match line ends too, so the loop may span several lines.
constexpr regexp::Regexp kRangesOverData =
    regexp::Delayed(R"((?s)\{\{\s*range\s*\.\s*\}\}.*\{\{\s*end\s*-?\s*\}\})");

}  // namespace

std::string NormalizeFormat(std::string_view format) {
  std::vector<std::pair<std::string_view, std::string_view>> replacements = {{R"(\t)", "\t"},
                                                                             {R"(\n)", "\n"}};
  if (format.starts_with(kTable)) {
    // The first match wins, so the table prefix has to stand before the single blank; otherwise
    // its own blank would become a tab.
    replacements = {{kTable, ""}, {R"(\t)", "\t"}, {" ", "\t"}, {R"(\n)", "\n"}};
  }
  std::string result;
  // One pass over the input: what a replacement puts in is not looked at again.
  while (!format.empty()) {
    size_t taken = 0;
    for (const auto& [from, to] : replacements) {
      if (!format.starts_with(from)) continue;
      result += to;
      taken = from.size();
      break;
    }
    if (!taken) result += format[0], taken = 1;
    format.remove_prefix(taken);
  }
  if (!result.ends_with('\n')) result += '\n';
  return result;
}

Status Formatter::Parse(std::string_view format) {
  const bool table = format.starts_with(kTable);
  if (table) columns_ = std::make_unique<ColumnWriter>(out_);
  const auto ranged = [&](std::string text) {
    if (!table && kRangesOverData.MatchString(text)) return text;
    return "{{range .}}" + text + "{{end -}}";
  };
  // Tabs in place of blanks can break a text in quotes, so the format also gets a chance as it was written.
  auto parsed = Template::Parse(name_, ranged(NormalizeFormat(format)));
  if (!parsed) {
    // This second attempt drops the table prefix but replaces nothing and adds no line end. If it
    // fails too, its error is the one reported.
    parsed = Template::Parse(name_, ranged(std::string(format.substr(table ? kTable.size() : 0))));
  }
  template_ = TRY(std::move(parsed));
  return {};
}

Status Formatter::Execute(const Value& data) {
  return template_->Execute(columns_ ? static_cast<Writer&>(*columns_) : out_, data);
}

}  // namespace report
