#include "common/report/columns.h"

#include <algorithm>

#include "base/text.h"

namespace report {

size_t characters(std::string_view text) {
  size_t count = 0;
  for (; !text.empty(); ++count) NextRune(text);
  return count;
}

Status ColumnWriter::Write(std::string_view data) {
  for (const char c : data) {
    if (c == kEscape) {
      escaped_ = !escaped_;
    } else if (c == '\t' && !escaped_) {
      lines_.back().emplace_back();
    } else if (c == '\n' && !escaped_) {
      lines_.push_back({""});
    } else {
      lines_.back().back() += c;
    }
  }
  return {};
}

Status ColumnWriter::Flush() {
  const auto has = [&](size_t line, size_t column) {
    return line < lines_.size() && column + 1 < lines_[line].size();
  };
  size_t columns = 0;
  for (const auto& line : lines_) columns = std::max(columns, line.size());
  for (size_t column = 0; column < columns; ++column) {
    for (size_t begin = 0, end; begin < lines_.size(); begin = end + 1) {
      size_t width = 0;
      for (end = begin; has(end, column); ++end) {
        width = std::max({width, characters(lines_[end][column]) + options_.padding, options_.minimum});
      }
      for (size_t line = begin; line < end; ++line) {
        std::string& cell = lines_[line][column];
        cell.append(width - characters(cell), ' ');
      }
    }
  }
  std::string text;
  for (size_t line = 0; line < lines_.size(); ++line) {
    if (line) text += '\n';
    for (const std::string& cell : lines_[line]) text += cell;
  }
  lines_ = {{""}};
  return text.empty() ? Status() : out_.Write(text);
}

}  // namespace report
