// Lines up text in columns: a cell ends at a tab, and each column is as wide as its widest cell and the space
// behind it. A column reaches over the lines that have it, without a gap; what stands behind a line's last
// tab belongs to no column.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/io.h"

namespace report {

// How many characters a text has; they count as equally wide.
size_t characters(std::string_view text);

class ColumnWriter : public Writer {
 public:
  struct Options {
    size_t minimum = 12;  // the width of a column
    size_t padding = 2;
  };
  // Between two of these, tabs and line ends are text. They themselves are not written.
  static constexpr char kEscape = '\xff';

  explicit ColumnWriter(Writer& out) : ColumnWriter(out, Options()) {}
  ColumnWriter(Writer& out, Options options) : out_(out), options_(options) {}

  // Keeps the text: widths are known at the end only.
  Status Write(std::string_view data) override;
  Status Flush();

 private:
  Writer& out_;
  const Options options_;
  std::vector<std::vector<std::string>> lines_{{""}};  // of cells
  bool escaped_ = false;
};

}  // namespace report
