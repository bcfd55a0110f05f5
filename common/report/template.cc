/*
 * Parses template text into a tree of nodes and runs that tree against data. Parser reads text and
 * actions in one pass, and checks function names, variables and nesting as it goes, so such
 * mistakes show before any output. Run walks the tree, carries the current value, the dot, from
 * call to call, and keeps variables on a stack that shrinks at the end of a block. The tree owns
 * copies of all its text and isn't changed by running, so one Template can be executed repeatedly.
 */
#include "common/report/template.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>
#include <utility>
#include <vector>

#include "base/text.h"
#include "common/report/functions.h"

namespace report {

namespace {

constexpr std::string_view kSpaces = " \t\r\n";
// Parser calls itself for nested parentheses and blocks, so this limit protects the stack from
// deeply nested input.
constexpr int kMaxDepth = 500;  // of parentheses and of blocks

struct Pipeline;

// A value of an action, with the fields that are read from it: (index .LayersData 0).Size
struct Operand {
  enum Kind { kDot, kVariable, kConstant, kFunction, kGroup } kind = kDot;
  std::string name;  // of a variable or function
  Value constant;
  // Pipeline is still incomplete here, which a shared_ptr allows. Copies of an operand share the
  // group.
  std::shared_ptr<Pipeline> group;  // in parentheses
  std::vector<std::string> fields;
};

// A function with its arguments, or one operand.
using Call = std::vector<Operand>;

// The calls run from left to right, and the result of one becomes the last argument of the next.
// The parser makes sure there is at least one call and that none of them is empty.
struct Pipeline {
  std::vector<std::string> variables;  // that it sets
  bool declares = false;               // with := rather than =
  std::vector<Call> calls;
};

// Bytes with the high bit count as part of a word, so names may hold UTF-8 letters without being
// decoded.
bool isWord(char c) { return isalnum(static_cast<unsigned char>(c)) || c == '_' || (c & 0x80); }

}  // namespace

// One node of the tree. body holds the nodes of the main branch and otherwise those behind else,
// where an "else if" is a single nested node. The line stays 0 for text, and Run then keeps the
// line it had.
struct Template::Node {
  enum Kind { kText, kAction, kIf, kWith, kRange, kBreak, kContinue, kBlock } kind = kBlock;
  size_t line = 0;
  std::string text;
  Pipeline pipeline;
  std::vector<Node> body, otherwise;
};

namespace {

using Node = Template::Node;

// A recursive descent parser in which at_ is the only position. Reading methods move it forward,
// and a method that has to look again sets it back to a remembered start. It borrows name and
// text, so both must outlive it.
class Parser {
 public:
  Parser(const std::string& name, std::string_view text) : name_(name), text_(text) {}

  Result<Node> Run() {
    Node root;
    const std::string end = TRY(block(root.body, 0));
    // At the top no block is open, so an end or else here has no owner. In the message, fmt reads
    // two braces as one, hence the long row of them.
    if (!end.empty()) return fail("unexpected {{{{{}}}}}", end);
    return root;
  }

 private:
  template <class... Args>
  Error fail(fmt::format_string<Args...> format, Args&&... args) const {
    return Errorf("template: {}:{}: {}", name_, line(), fmt::format(format, std::forward<Args>(args)...));
  }
  // Counts line ends from the start up to at_, so an error is reported where reading stopped.
  size_t line() const {
    return 1 +
           static_cast<size_t>(std::count(text_.begin(), text_.begin() + static_cast<ptrdiff_t>(at_), '\n'));
  }

  // Reads text and actions up to an {{end}} or {{else}} that belongs to the caller, and returns that word;
  // nothing at the end of the text.
  Result<std::string> block(std::vector<Node>& nodes, int depth) {
    if (depth > kMaxDepth) return fail("too many nested blocks");
    while (true) {
      const size_t open = std::min(text_.find("{{", at_), text_.size());
      std::string_view literal = text_.substr(at_, open - at_);
      // Set when the action before closed with a minus sign: blanks and line ends after it are
      // dropped, up to the whole literal.
      if (trim_next_) literal.remove_prefix(std::min(literal.find_first_not_of(kSpaces), literal.size()));
      trim_next_ = false;
      const std::string_view marker = text_.substr(open).substr(0, 4);
      // The minus trims only with a blank behind it; without one it belongs to a number, as in
      // {{-1}}.
      const bool trim = marker.size() == 4 && marker[2] == '-' && kSpaces.find(marker[3]) != kSpaces.npos;
      // If the literal is all blanks, find_last_not_of gives npos, and adding 1 wraps to 0, which
      // leaves it empty.
      if (trim) literal = literal.substr(0, literal.find_last_not_of(kSpaces) + 1);
      if (!literal.empty()) nodes.push_back({.kind = Node::kText, .text = std::string(literal)});
      at_ = open;
      if (open == text_.size()) return std::string();
      at_ += trim ? 3 : 2;

      skipSpaces();
      if (text_.substr(at_).starts_with("/*")) {
        const size_t end = text_.find("*/", at_);
        if (end == text_.npos) return fail("unclosed comment");
        at_ = end + 2;
        TRY(close());
        continue;
      }
      const size_t begin = at_;
      const std::string keyword = word();
      if (keyword == "end" || keyword == "else") {
        // After "end" the action is closed here, but after "else" it stays open, because control
        // still has to see whether "if" or "with" follows.
        if (keyword == "end") TRY(close());
        return keyword;
      }
      Node node{.line = line()};
      if (keyword == "if" || keyword == "with" || keyword == "range") {
        TRY(control(node, keyword, depth));
      } else if (keyword == "break" || keyword == "continue") {
        if (!loops_) return fail("{{{{{}}}}} outside {{{{range}}}}", keyword);
        node.kind = keyword == "break" ? Node::kBreak : Node::kContinue;
        TRY(close());
      } else {
        // The word was no keyword, so reading starts again in front of it, this time as a
        // pipeline.
        at_ = begin;
        node.kind = Node::kAction;
        node.pipeline = TRY(pipeline(0));
        TRY(close());
      }
      nodes.push_back(std::move(node));
    }
  }

  // Behind "if", "with" or "range"; up to its {{end}}.
  Status control(Node& node, const std::string& keyword, int depth) {
    // Remembered before the condition is parsed: a variable set there is known in the branches and
    // forgotten after the end.
    const size_t variables = variables_.size();
    node.kind = keyword == "if" ? Node::kIf : keyword == "with" ? Node::kWith : Node::kRange;
    node.pipeline = TRY(pipeline(0, node.kind == Node::kRange));
    TRY(close());
    loops_ += node.kind == Node::kRange;
    std::string end = TRY(block(node.body, depth + 1));
    // Lowered before the else branch is read, so a break in there belongs to an enclosing loop, as
    // it does when the template runs.
    loops_ -= node.kind == Node::kRange;
    if (end == "else") {
      skipSpaces();
      if (const std::string next = word(); next == "if" || next == "with") {
        Node inner{.line = line()};  // its {{end}} is this one's, too
        // The nested node reads on through the shared end, so there is no other end to look for
        // afterwards. The depth grows here too, which limits long chains of "else if".
        TRY(control(inner, next, depth + 1));
        node.otherwise.push_back(std::move(inner));
        variables_.resize(variables);
        return {};
      }
      TRY(close());
      end = TRY(block(node.otherwise, depth + 1));
    }
    if (end != "end") return fail("an {{{{end}}}} is missing");
    variables_.resize(variables);
    return {};
  }

  void skipSpaces() { at_ = std::min(text_.find_first_not_of(kSpaces, at_), text_.size()); }
  char peek() const { return at_ < text_.size() ? text_[at_] : '\0'; }
  std::string word() {
    const size_t begin = at_;
    while (at_ < text_.size() && isWord(text_[at_])) ++at_;
    return std::string(text_.substr(begin, at_ - begin));
  }

  // Whether the action ends here, also with a minus sign.
  bool atClose() const {
    // A closing minus needs a blank in front, which tells it apart from a sign inside the action.
    const std::string_view rest = text_.substr(at_);
    return rest.starts_with("}}") ||
           (rest.starts_with("-}}") && at_ > 0 && kSpaces.find(text_[at_ - 1]) != kSpaces.npos);
  }
  Status close() {
    skipSpaces();
    if (!atClose()) {
      if (at_ == text_.size()) return fail("unclosed action");
      return fail("unexpected {} in an action", Quote(text_.substr(at_, 1)));
    }
    trim_next_ = peek() == '-';
    at_ += trim_next_ ? 3 : 2;
    return {};
  }

  Result<Pipeline> pipeline(int depth, bool range = false) {
    if (depth > kMaxDepth) return fail("too many nested parentheses");
    Pipeline result;
    skipSpaces();
    // "$x :=", "$x =" and "$i, $x :=" stand in front; "$x" alone is a value.
    const size_t begin = at_;
    // Reads variable names before knowing whether they are set. If no "=" or ":=" follows, begin
    // restores the position and the same text is parsed as an operand. Only range may name two.
    while (peek() == '$') {
      ++at_;
      result.variables.push_back("$" + word());
      skipSpaces();
      if (!range || peek() != ',' || result.variables.size() == 2) break;
      ++at_;
      skipSpaces();
    }
    result.declares = text_.substr(at_).starts_with(":=");
    if (!result.variables.empty() && (result.declares || peek() == '=')) {
      at_ += result.declares ? 2 : 1;
      for (const std::string& name : result.variables) {
        // Plain "=" changes a variable, so it has to exist already; ":=" makes a new one and needs
        // no check.
        if (!result.declares) TRY(known(name));
      }
    } else {
      at_ = begin;
      result.variables.clear();
    }

    do {
      Call call;
      for (skipSpaces(); !atClose() && peek() != '|' && peek() != ')' && at_ < text_.size(); skipSpaces()) {
        call.push_back(TRY(operand(depth)));
        // Operands must be separated: after one there has to be a blank, a bar, a closing
        // parenthesis or the end of the action. This catches a text such as "a"b.
        if (!atClose() && at_ < text_.size() && (kSpaces.find(peek()) == kSpaces.npos) && peek() != '|' &&
            peek() != ')') {
          return fail("unexpected {} behind an operand", Quote(text_.substr(at_, 1)));
        }
      }
      if (call.empty()) return fail("missing value for a command");
      if (call.size() > 1 && call[0].kind != Operand::kFunction) {
        return fail("can't give arguments to something that is no function");
      }
      // A value in front of the bar has to go somewhere, and only a function can take it as an
      // argument.
      if (!result.calls.empty() && call[0].kind != Operand::kFunction) {
        return fail("only a function can follow \"|\"");
      }
      result.calls.push_back(std::move(call));
    } while (peek() == '|' && ++at_);
    // Added after the calls are parsed, so in $x := $x the right side still means an earlier $x.
    if (result.declares)
      variables_.insert(variables_.end(), result.variables.begin(), result.variables.end());
    return result;
  }

  Status known(const std::string& variable) const {
    if (variable == "$" || std::find(variables_.begin(), variables_.end(), variable) != variables_.end()) {
      return {};
    }
    return fail("undefined variable {}", Quote(variable));
  }

  Result<Operand> operand(int depth) {
    Operand result;
    const char c = peek();
    if (c == '(') {
      ++at_;
      result.kind = Operand::kGroup;
      // The inner pipeline stops in front of the closing parenthesis without taking it, which the
      // next line checks.
      result.group = std::make_shared<Pipeline>(TRY(pipeline(depth + 1)));
      if (peek() != ')') return fail("unclosed left parenthesis");
      ++at_;
    } else if (c == '$') {
      ++at_;
      result.kind = Operand::kVariable;
      result.name = "$" + word();
      TRY(known(result.name));
    } else if (c == '"' || c == '\'') {
      result.kind = Operand::kConstant;
      const std::string text = TRY(quoted());
      result.constant = Value(text);
      if (c == '\'') {  // one character, as its number
        std::string_view rest = text;
        if (rest.empty()) return fail("empty character constant");
        // NextRune takes one character off rest, so anything left means there were more: 'a' gives
        // 97, 'ab' is an error.
        result.constant = Value(static_cast<int64_t>(NextRune(rest)));
        if (!rest.empty()) return fail("malformed character constant");
      }
    } else if (c == '`') {
      const size_t end = text_.find('`', at_ + 1);
      if (end == text_.npos) return fail("unterminated raw quoted string");
      result.kind = Operand::kConstant;
      // Between backquotes nothing is an escape, and line ends are allowed.
      result.constant = Value(std::string(text_.substr(at_ + 1, end - at_ - 1)));
      at_ = end + 1;
    } else if (isdigit(static_cast<unsigned char>(c)) || c == '-' || c == '+' ||
               (c == '.' && at_ + 1 < text_.size() && isdigit(static_cast<unsigned char>(text_[at_ + 1])))) {
      result.kind = Operand::kConstant;
      result.constant = TRY(number());
    } else if (isWord(c)) {
      result.name = word();
      result.kind = Operand::kConstant;
      if (result.name == "true" || result.name == "false") {
        result.constant = Value(result.name == "true");
      } else if (result.name == "nil") {
        result.constant = Value(Nil());
      } else {
        result.kind = Operand::kFunction;
        // Looked up while parsing, so an unknown function fails before anything is written.
        if (!FindFunction(result.name)) return fail("function {} not defined", Quote(result.name));
      }
    } else if (c != '.') {
      return fail("unexpected {} in an action", Quote(text_.substr(at_, 1)));
    }

    // Here the dot is both the operand and the start of its first field. It may stand alone,
    // whereas a dot in the loop below needs a name behind it.
    if (result.kind == Operand::kDot) {  // "." alone, or its first field
      ++at_;
      if (const std::string field = word(); !field.empty()) result.fields.push_back(field);
    }
    while (peek() == '.') {
      ++at_;
      const std::string field = word();
      if (field.empty()) return fail("missing field name behind \".\"");
      result.fields.push_back(field);
    }
    return result;
  }

  Result<Value> number() {
    const size_t begin = at_;
    if (peek() == '-' || peek() == '+') ++at_;
    const bool hex = text_.substr(at_, 2) == "0x" || text_.substr(at_, 2) == "0X";
    // Takes everything that could belong to a number and leaves the judgement to the conversions
    // below. A sign inside counts only behind an exponent's e, which in a hexadecimal number is a
    // digit.
    for (char last = 0; isWord(peek()) || peek() == '.' ||
                        ((peek() == '+' || peek() == '-') && !hex && (last == 'e' || last == 'E'));) {
      last = text_[at_++];
    }
    std::string text = ReplaceAll(std::string(text_.substr(begin, at_ - begin)), "_", "");
    const bool negative = text[0] == '-';
    if (negative || text[0] == '+') text.erase(0, 1);
    int base = 10;
    std::string digits = text;
    // The bare "0" has to be last, since it also matches the longer prefixes; once base has
    // changed, no other entry applies. The size check keeps a lone 0 decimal. 0x1F leaves the
    // digits 1F in base 16, which is 31.
    for (const auto& [prefix, prefix_base] :
         {std::pair("0x", 16), std::pair("0b", 2), std::pair("0o", 8), std::pair("0", 8)}) {
      if (base == 10 && text.size() > strlen(prefix) && ToLower(text).starts_with(prefix)) {
        base = prefix_base;
        digits = text.substr(strlen(prefix));
      }
    }
    // Whole numbers are tried first. What fails, such as 1e3 or .5, is read again from text, which
    // still has its prefix but no sign. The minus goes into the integer text so that the smallest
    // int64_t fits.
    if (const auto whole = ParseInteger<int64_t>((negative ? "-" : "") + digits, base)) return Value(*whole);
    double fraction = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), fraction);
    // from_chars stops at the first character it can't use, so the end is compared as well; 1.2.3
    // is refused this way.
    if (error != std::errc() || end != text.data() + text.size()) return fail("bad number: {}", Quote(text));
    return Value(negative ? -fraction : fraction);
  }

  // A string or character constant with its escapes.
  Result<std::string> quoted() {
    const char quote = text_[at_++];
    std::string result;
    while (true) {
      if (at_ >= text_.size() || text_[at_] == '\n') return fail("unterminated quoted string");
      const char c = text_[at_++];
      if (c == quote) return result;
      if (c != '\\') {
        result += c;
        continue;
      }
      const char escape = at_ < text_.size() ? text_[at_++] : '\0';
      // The two strings run in parallel: the position of the escape's letter is the position of
      // its value.
      constexpr std::string_view kNames = "abfnrtv\\\"'", kValues = "\a\b\f\n\r\t\v\\\"'";
      if (const size_t i = kNames.find(escape); escape && i != kNames.npos) {
        result += kValues[i];
        continue;
      }
      const bool octal = escape >= '0' && escape <= '7';
      const size_t digits = escape == 'x' ? 2 : escape == 'u' ? 4 : escape == 'U' ? 8 : octal ? 3 : 0;
      // The first octal digit is part of the number, so it is put back and read with the other
      // two: \101 is 65, the letter A.
      if (octal) --at_;
      const auto code = ParseInteger<uint32_t>(text_.substr(at_, digits), octal ? 8 : 16);
      // Covers an unknown escape, too few characters, wrong digits, and octal values over 255,
      // which don't fit a byte: \400 would be 256.
      if (!digits || text_.size() - at_ < digits || !code || (octal && *code > 255)) {
        return fail("invalid escape in a quoted string");
      }
      at_ += digits;
      if (octal || escape == 'x') {
        result += static_cast<char>(*code);
      } else {
        AppendRune(result, static_cast<char32_t>(*code));
      }
    }
  }

  const std::string& name_;
  const std::string_view text_;
  size_t at_ = 0;
  bool trim_next_ = false;
  int loops_ = 0;
  std::vector<std::string> variables_;  // in scope
};

// The value of a field or of a map's key.
Result<Value> member(const Value& value, const std::string& name) {
  if (const auto* record = value.As<Record>()) {
    for (const auto& field : record->fields) {
      if (field.name == name) return field.value;
    }
    return Errorf("there is no field {}", name);
  }
  if (const auto* map = value.As<Map>()) {
    const auto item = map->items.find(name);
    return item == map->items.end() ? Value() : item->second;
  }
  return Errorf("can't read the field {} of a value of type {}", name, value.TypeName());
}

// Holds the state of one execution. variables_ is a stack searched from the top, so an inner
// variable hides an outer one of the same name; "$" at the bottom stays the whole data.
class Run {
 public:
  Run(Writer& out, const Value& data) : out_(out), variables_{{"$", data}} {}

  enum Flow { kGoOn, kBreak, kContinue };
  Result<Flow> Block(const std::vector<Node>& nodes, const Value& dot) {
    const size_t scope = variables_.size();
    Flow flow = kGoOn;
    for (const Node& node : nodes) {
      // Not set back when a nested block ends or fails, so after an error Line gives the line of
      // the node that was running.
      line_ = node.line ? node.line : line_;
      flow = TRY(step(node, dot));
      // A break or continue skips the remaining nodes and is handed up through if and with until a
      // range takes it.
      if (flow != kGoOn) break;
    }
    variables_.resize(scope);
    return flow;
  }
  size_t Line() const { return line_; }

 private:
  Result<Flow> step(const Node& node, const Value& dot) {
    switch (node.kind) {
      case Node::kText:
        TRY(out_.Write(node.text));
        return kGoOn;
      case Node::kAction: {
        const Value value = TRY(evaluate(node.pipeline, dot));
        // An action that sets a variable prints nothing.
        if (node.pipeline.variables.empty()) TRY(out_.Write(value.Text()));
        return kGoOn;
      }
      case Node::kBreak:
        return kBreak;
      case Node::kContinue:
        return kContinue;
      case Node::kRange:
        return range(node, dot);
      default:
        break;
    }
    const size_t scope = variables_.size();
    // Evaluated after scope is noted, so a variable set in the condition lives through the chosen
    // branch and is dropped below.
    const Value value = TRY(evaluate(node.pipeline, dot));
    const bool truth = value.Truth();
    // Only a with whose value is true moves the dot; its else branch and both branches of an if
    // keep the old one.
    const Flow flow =
        TRY(Block(truth ? node.body : node.otherwise, truth && node.kind == Node::kWith ? value : dot));
    variables_.resize(scope);
    return flow;
  }

  Result<Flow> range(const Node& node, const Value& dot) {
    const size_t scope = variables_.size();
    Pipeline source = node.pipeline;
    // Cleared in a copy, or evaluate would set the loop's variables to the whole collection. round
    // sets them for each item instead.
    source.variables.clear();
    const Value value = TRY(evaluate(source, dot));
    bool any = false;
    // One variable gets the item, two get its position or key as well.
    const auto round = [&](const Value& key, const Value& item) -> Result<Flow> {
      any = true;
      const auto& names = node.pipeline.variables;
      if (names.size() == 2) set(names[0], key, node.pipeline.declares);
      if (!names.empty()) set(names.back(), item, node.pipeline.declares);
      const Flow flow = TRY(Block(node.body, item));
      // Drops what this round declared, so the next one starts with the same stack. Variables set
      // with "=" lie further down and keep their new value.
      variables_.resize(scope);
      return flow;
    };
    if (const auto* list = value.As<List>()) {
      for (size_t i = 0; i < list->size(); ++i) {
        // Only a break is looked at: a continue has already ended the round's block, so the loop
        // just goes on.
        if (TRY(round(Value(static_cast<int64_t>(i)), (*list)[i])) == kBreak) break;
      }
    } else if (const auto* map = value.As<Map>()) {
      for (const auto& [key, item] : map->items) {
        if (TRY(round(Value(key), item)) == kBreak) break;
      }
    } else if (const auto* count = value.As<int64_t>()) {
      // A number n gives the rounds 0 to n - 1; zero and negative numbers give none and lead to
      // the else branch.
      for (int64_t i = 0; i < *count; ++i) {
        if (TRY(round(Value(i), Value(i))) == kBreak) break;
      }
    } else if (!value.As<Missing>() && !value.As<Nil>()) {
      return Errorf("range can't iterate over a value of type {}", value.TypeName());
    }
    // The else branch runs outside this loop, so its break or continue is passed on. After real
    // rounds kGoOn is returned, and a break ends just this one loop.
    if (!any) return Block(node.otherwise, dot);
    return kGoOn;
  }

  void set(const std::string& name, const Value& value, bool declare) {
    if (declare) {
      variables_.emplace_back(name, value);
    } else {
      find(name) = value;
    }
  }
  // The parser has seen to it that there is one.
  Value& find(const std::string& name) {
    for (size_t i = variables_.size(); i-- > 0;) {
      if (variables_[i].first == name) return variables_[i].second;
    }
    Panic("template variable " + name + " is not set");
  }

  Result<Value> evaluate(const Pipeline& pipeline, const Value& dot) {
    std::optional<Value> value;
    // value is empty for the first call and afterwards holds the result of the call before, which
    // is passed on as piped.
    for (const Call& call : pipeline.calls) value = TRY(evaluate(call, dot, value));
    for (const std::string& name : pipeline.variables) set(name, *value, pipeline.declares);
    return *value;
  }

  // `piped`, if any, is the last argument.
  Result<Value> evaluate(const Call& call, const Value& dot, const std::optional<Value>& piped) {
    const Operand& first = call[0];
    if (first.kind != Operand::kFunction) return evaluate(first, dot);
    std::vector<Value> arguments;
    const bool stops_at_true = first.name == "or", stops_at_false = first.name == "and";
    for (size_t i = 1; i < call.size(); ++i) {
      arguments.push_back(TRY(evaluate(call[i], dot)));
      const bool truth = arguments.back().Truth();
      // Stops before the remaining arguments are evaluated, so an error in them doesn't arise:
      // "or" ends at the first true value, "and" at the first false one. The result is that value,
      // not a bool.
      if (truth ? stops_at_true : stops_at_false) return arguments.back();
    }
    if (piped) arguments.push_back(*piped);
    Value result = TRY(FindFunction(first.name)(arguments), "error calling {}", first.name);
    for (const std::string& field : first.fields) result = TRY(member(result, field));
    return result;
  }

  Result<Value> evaluate(const Operand& operand, const Value& dot) {
    Value value = dot;
    if (operand.kind == Operand::kVariable) value = find(operand.name);
    if (operand.kind == Operand::kConstant) value = operand.constant;
    if (operand.kind == Operand::kGroup) value = TRY(evaluate(*operand.group, dot));
    // A function used as an operand, such as an argument without parentheses, is called with no
    // arguments. The call reads its fields as well, so this returns before the loop below would
    // read them again.
    if (operand.kind == Operand::kFunction) return evaluate(Call{operand}, dot, {});
    for (const std::string& field : operand.fields) value = TRY(member(value, field));
    return value;
  }

  Writer& out_;
  std::vector<std::pair<std::string, Value>> variables_;
  size_t line_ = 1;
};

}  // namespace

Result<Template> Template::Parse(std::string name, std::string_view text) {
  Template result;
  result.name_ = std::move(name);
  // The parser refers to name_ and text only while it runs; the tree it returns holds neither.
  result.root_ = std::make_shared<const Node>(TRY(Parser(result.name_, text).Run()));
  return result;
}

Status Template::Execute(Writer& out, const Value& data) const {
  // Each execution gets its own Run, so variables never carry over from one to the next.
  Run run(out, data);
  const auto flow = run.Block(root_->body, data);
  // What was written before the error stays written; the message adds the template's name and the
  // line Run had reached.
  if (!flow) return Errorf("template: {}:{}: {}", name_, run.Line(), Wrap(flow.error()));
  return {};
}

}  // namespace report
