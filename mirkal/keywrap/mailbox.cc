/*
 * Reads one mailbox by walking over the text from left to right. ParseMailbox makes a Parser,
 * whose Run takes words and a domain off the front of `rest_` and calls skip between them, so that
 * white space and comments may stand between the parts. `text_` stays whole for the error
 * messages. The first failure ends the run, and anything left behind the address is a failure too.
 */
#include "mirkal/keywrap/mailbox.h"

#include <cstring>

#include "base/text.h"

namespace mirkal::keywrap {

namespace {

class Parser {
 public:
  explicit Parser(std::string_view text) : text_(text), rest_(text) {}

  Result<Mailbox> Run() {
    if (!ValidUtf8(text_)) return fail("invalid UTF-8");
    Mailbox mailbox;
    TRY(skip());
    // Words up to an "@" are an address of its own, words up to a "<" the name of its owner.
    std::vector<std::string> words;
    while (!rest_.empty() && rest_[0] != '<' && rest_[0] != '@') {
      words.push_back(TRY(word()));
      TRY(skip());
    }
    if (rest_.empty()) return fail("missing '@' or angle-addr");
    const bool bracketed = rest_[0] == '<';
    if (bracketed) {
      mailbox.name = Join(words, " ");
      rest_.remove_prefix(1);
      TRY(skip());
      words.clear();
      words.push_back(TRY(word()));
      TRY(skip());
    }
    if (words.size() != 1 || !take('@')) return fail("no address");
    TRY(skip());
    mailbox.address = words[0] + "@" + TRY(domain());
    TRY(skip());
    if (bracketed && !take('>')) return fail("unclosed angle-addr");
    TRY(skip());
    if (!rest_.empty()) return fail("expected a single address");
    return mailbox;
  }

 private:
  Error fail(std::string_view what) const { return Errorf("mail: {}: {}", what, Quote(text_)); }

  bool take(char c) {
    if (!rest_.starts_with(c)) return false;
    rest_.remove_prefix(1);
    return true;
  }

  // White space and comments, which may be nested.
  Status skip() {
    for (int depth = 0; !rest_.empty(); rest_.remove_prefix(1)) {
      const char c = rest_[0];
      if (c == '(') {
        ++depth;
      } else if (depth > 0 && c == ')') {
        --depth;
      } else if (depth > 0 && c == '\\' && rest_.size() > 1) {
        // The step of the loop then takes the escaped character itself, so "\)" closes nothing.
        rest_.remove_prefix(1);
      } else if (depth == 0 && !strchr(" \t\r\n", c)) {
        return {};
      }
      // The last character is about to go while a comment is still open.
      if (depth > 0 && rest_.size() == 1) return fail("misformatted parenthetical comment");
    }
    return {};
  }

  // A quoted text, or everything up to a special character; dots may stand inside.
  Result<std::string> word() {
    std::string word;
    if (take('"')) {
      while (!rest_.empty() && !take('"')) {
        if (rest_[0] == '\\' && rest_.size() > 1) rest_.remove_prefix(1);
        word += rest_[0];
        rest_.remove_prefix(1);
        if (rest_.empty()) return fail("unclosed quoted-string");
      }
      return word;
    }
    // Without a special character the search gives npos, which becomes the whole rest.
    const size_t end = std::min(rest_.find_first_of(" \t\r\n()<>[]:;@\\,\""), rest_.size());
    if (end == 0) return fail("invalid string");
    word = rest_.substr(0, end);
    rest_.remove_prefix(end);
    return word;
  }

  Result<std::string> domain() {
    if (!rest_.starts_with('[')) return word();
    const size_t end = rest_.find(']');
    if (end == rest_.npos) return fail("unclosed domain-literal");
    std::string literal(rest_.substr(0, end + 1));
    rest_.remove_prefix(end + 1);
    return literal;
  }

  const std::string_view text_;
  std::string_view rest_;
};

}  // namespace

Result<Mailbox> ParseMailbox(std::string_view text) { return Parser(text).Run(); }

}  // namespace mirkal::keywrap
