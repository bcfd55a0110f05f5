// Text with actions between {{ and }}:
//
//   {{.Name}}  {{.Config.Env}}  {{$x := index .Layers 0}}{{$x}}  {{.Name | upper | printf "%-20s"}}
//   {{if eq .Os "linux"}}...{{else if .Tag}}...{{else}}...{{end}}   {{with .Labels}}...{{end}}
//   {{range .RepoTags}}{{.}} {{end}}   {{range $i, $tag := .RepoTags}}...{{break}}...{{end}}
//   {{- a minus sign next to the braces removes the white space beside them -}}   {{/* a comment */}}
//
// Functions (functions.cc): and or not, eq ne lt le gt ge, len index slice, print printf println, html
// urlquery, and join json lower pad split title truncate upper.
//
// What is wrong with a text shows when it is parsed; what is wrong with the data, when it is executed.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/io.h"
#include "common/report/value.h"

namespace report {

class Template {
 public:
  // `name` is for messages.
  static Result<Template> Parse(std::string name, std::string_view text);
  // What was written before a failure stays written.
  Status Execute(Writer& out, const Value& data) const;

  struct Node;

 private:
  std::string name_;
  std::shared_ptr<const Node> root_;
};

}  // namespace report
