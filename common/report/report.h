// Turns the template that a user gave with --format into output. The data is a list of values, so that one
// template serves for one image and for many; a template that does not range over it is applied to each
// value:
//
//   report::Formatter formatter(out, "ferrik inspect");
//   TRY(formatter.Parse("table {{.Name}} {{.Digest}}"));
//   TRY(formatter.Execute(report::Value(report::List{report::From(record)})));
//   TRY(formatter.Flush());
//
// "table " in front asks for aligned columns; "\t" and "\n" may be written as two characters.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/io.h"
#include "common/report/columns.h"
#include "common/report/template.h"

namespace report {

class Formatter {
 public:
  // `out` is borrowed; `name` is for messages.
  Formatter(Writer& out, std::string name) : out_(out), name_(std::move(name)) {}

  Status Parse(std::string_view format);
  Status Execute(const Value& data);
  // Writes out what waits for its columns. Call it on every way out.
  Status Flush() { return columns_ ? columns_->Flush() : Status(); }

 private:
  Writer& out_;
  const std::string name_;
  std::unique_ptr<ColumnWriter> columns_;
  std::optional<Template> template_;
};

// The text of a format as a template needs it: with real tabs and line ends, and one at its end. In a table a
// blank separates columns, too.
std::string NormalizeFormat(std::string_view format);

}  // namespace report
