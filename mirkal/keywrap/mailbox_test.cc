/*
 * Runs ParseMailbox over a table of texts and compares the name and the address, joined by a bar,
 * with what is wanted. The table has nested comments, quoted names and a domain in brackets, and
 * then texts that must be refused.
 */
#include "mirkal/keywrap/mailbox.h"

#include <gtest/gtest.h>

namespace mirkal::keywrap {
namespace {

TEST(Mailbox, Parse) {
  const struct {
    std::string text, want;  // "name|address", or nothing for an error
  } cases[] = {
      {"rita@example.org", "|rita@example.org"},
      {"Rita <rita@example.org>", "Rita|rita@example.org"},
      {"Rita J. Müller (work (old)) <r.m+x@example.org>", "Rita J. Müller|r.m+x@example.org"},
      {"\"Müller, \\\"R\\\"\" < rita@[10.0.0.1] > (x)", "Müller, \"R\"|rita@[10.0.0.1]"},
      {"Rita", ""},
      {"", ""},
      {"Müller, Rita <rita@example.org>", ""},
      {"Rita <rita@example.org", ""},
      {"Rita <rita>", ""},
      {"Rita (work <rita@example.org>", ""},
      {"Rita <rita@example.org> x", ""},
      {"a b@example.org", ""},
      {"\"Rita", ""},
      {"R\xff <rita@example.org>", ""},
  };
  for (const auto& c : cases) {
    const auto mailbox = ParseMailbox(c.text);
    // A success has at least the "|" in it, so it can't pass for the empty text of an error.
    EXPECT_EQ(mailbox ? mailbox->name + "|" + mailbox->address : "", c.want) << c.text;
  }
}

}  // namespace
}  // namespace mirkal::keywrap
