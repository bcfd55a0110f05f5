// "Rita (work) <rita@example.org>": a mailbox as mails name it (RFC 5322), which is also how OpenPGP keys
// name their owners.
#pragma once

#include <string>
#include <string_view>

#include "base/error.h"

namespace mirkal::keywrap {

struct Mailbox {
  std::string name;     // "Rita"; may be empty. Comments in parentheses are dropped
  std::string address;  // "rita@example.org"
};

Result<Mailbox> ParseMailbox(std::string_view text);

}  // namespace mirkal::keywrap
