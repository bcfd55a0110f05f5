/*
 * Builds errors as immutable nodes behind shared pointers, so that a copy shares its node. A
 * node's causes are errors again, which makes a tree that Is and find search depth first from the
 * outermost node; As and Errno rest on find. The text is put together once, when the node is made,
 * and Message only hands it out.
 */
#include "base/error.h"

#include <unistd.h>

#include <cctype>
#include <cstdlib>
#include <cstring>

// `value` and `type` are set together or not at all, since find tests the type before it hands out
// the untyped pointer.
struct Error::Node {
  std::string message;
  std::vector<Error> causes;
  const Sentinel* sentinel = nullptr;
  std::shared_ptr<const void> value;
  const std::type_info* type = nullptr;
};

Error::Error(std::string message) : node_(std::make_shared<const Node>(Node{std::move(message)})) {}

Error::Error(const Sentinel& sentinel)
    : node_(std::make_shared<const Node>(Node{.message = sentinel.text, .sentinel = &sentinel})) {}

Error::Error(std::string message, std::vector<Error> causes)
    : node_(std::make_shared<const Node>(Node{std::move(message), std::move(causes)})) {}

Error::Error(std::string message, std::vector<Error> causes, std::shared_ptr<const void> value,
             const std::type_info& type)
    : node_(std::make_shared<const Node>(Node{.message = std::move(message),
                                              .causes = std::move(causes),
                                              .value = std::move(value),
                                              .type = &type})) {}

const std::string& Error::Message() const { return node_->message; }
const std::vector<Error>& Error::Causes() const { return node_->causes; }

bool Error::Is(const Sentinel& sentinel) const {
  if (node_->sentinel == &sentinel) return true;
  for (const Error& cause : node_->causes) {
    if (cause.Is(sentinel)) return true;
  }
  return false;
}

const void* Error::find(const std::type_info& type) const {
  // Compares the type_info objects, not their addresses. The whole tree below the first cause is
  // searched before the second cause.
  if (node_->type && *node_->type == type) return node_->value.get();
  for (const Error& cause : node_->causes) {
    if (const void* found = cause.find(type)) return found;
  }
  return nullptr;
}

int Error::Errno() const {
  const auto* system = As<SystemError>();
  return system ? system->number : 0;
}

std::string ErrnoText(int number) {
  char buffer[128];
  // The returned pointer counts, not `buffer`: the GNU variant may return a fixed text and leave
  // the buffer untouched.
  std::string text = strerror_r(number, buffer, sizeof buffer);
  // "No such file" becomes "no such file", but "RPC struct is bad" keeps its capitals.
  if (text.size() > 1 && std::islower(static_cast<unsigned char>(text[1]))) {
    text[0] = static_cast<char>(std::tolower(static_cast<unsigned char>(text[0])));
  }
  return text;
}

std::string SystemError::Message() const {
  std::string text = operation;
  if (!path.empty()) text += (text.empty() ? "" : " ") + path;
  if (!text.empty()) text += ": ";
  return text + ErrnoText(number);
}

Error MakeSystemError(int number, std::string operation, std::string path) {
  return Error::Of(SystemError{number, std::move(operation), std::move(path)});
}

Error JoinErrors(std::string_view first, std::string_view middle, std::string_view last,
                 std::vector<Error> errors) {
  if (errors.empty()) return Error("internal error: JoinErrors called with 0 errors");
  // `first` and `last` are dropped here, and Same still holds for the result and its only member.
  if (errors.size() == 1) return errors[0];
  std::string text(first);
  for (size_t i = 0; i < errors.size(); ++i) {
    if (i > 0) text += middle;
    text += errors[i].Message();
  }
  text += last;
  return Error(std::move(text), std::move(errors));
}

std::string ErrorList::Message() const {
  std::string text = fmt::format("{} error{} occurred:\n", errors.size(), errors.size() == 1 ? "" : "s");
  for (const Error& error : errors) text += fmt::format("\t* {}\n", error);
  return text + "\n";
}

Status ListErrors(std::vector<Error> errors) {
  if (errors.empty()) return {};
  // The errors go in twice: inside the value for As<ErrorList>, and as causes for Is, which does
  // not look into values.
  return Error::Of(ErrorList{errors}, errors);
}

void Panic(std::string_view message) {
  std::string line = "fatal: ";
  line += message;
  line += '\n';
  // A short or failed write is ignored because the process aborts next.
  [[maybe_unused]] ssize_t written = write(STDERR_FILENO, line.data(), line.size());
  std::abort();
}
