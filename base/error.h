// Errors are values. Most callers add a context to what went wrong below them, some test the cause by
// identity or by kind, and some go on after a failure; all three are one line here:
//
//   auto manifest = TRY(source.GetManifest(ctx));                       // returns the error as it is
//   auto digest = TRY(Parse(text), "computing digest of {}", name);     // "computing digest of x: <cause>"
//   return Errorf("{} (while reconnecting: {})", Wrap(cause), other);   // a cause anywhere in the text
//   if (error.Is(ErrLayerNotKnown)) ...                                 // by identity,
//   if (auto* refusal = error.As<RegistryError>()) ...                  // by kind,
//   if (error.Errno() == ENOENT) ...                                    // by the kernel's number
//
// An Error is immutable, cheap to copy, never empty, and may be shared between threads. Only what stood in
// Wrap or Hide is a cause that Is, As and Errno find; an error that is merely printed is not.
#pragma once

#include <fmt/format.h>

#include <memory>
#include <string>
#include <string_view>
#include <tl/expected.hpp>
#include <typeinfo>
#include <utility>
#include <vector>

// An error value that callers recognise by identity:
//   inline constexpr Sentinel ErrLayerNotKnown{"layer not known"};
struct Sentinel {
  const char* text;
  Sentinel(const Sentinel&) = delete;  // its address is its identity
  constexpr explicit Sentinel(const char* t) : text(t) {}
};

class [[nodiscard]] Error {
 public:
  explicit Error(std::string message);
  Error(const Sentinel& sentinel);  // NOLINT: `return ErrLayerNotKnown;`
  // An error with this text and these causes.
  Error(std::string message, std::vector<Error> causes);

  // An error that carries a value, found again with As<T>(). T has `std::string Message() const`; the message
  // is taken once, here.
  template <class T>
  static Error Of(T value, std::vector<Error> causes = {}) {
    std::string message = value.Message();
    return Error(std::move(message), std::move(causes), std::make_shared<const T>(std::move(value)),
                 typeid(T));
  }

  const std::string& Message() const;

  // Whether this error or any of its causes, at any depth, is the sentinel.
  bool Is(const Sentinel& sentinel) const;

  // The value of this error or of the first cause that carries a T, outermost first; null when there is none.
  // Valid as long as this error or a copy of it lives.
  template <class T>
  const T* As() const {
    return static_cast<const T*>(find(typeid(T)));
  }

  // The kernel's error number of the first cause that has one (see SystemError), else 0.
  int Errno() const;

  // The direct causes.
  const std::vector<Error>& Causes() const;

  // Whether both are the same error value (not merely the same text).
  bool Same(const Error& other) const { return node_ == other.node_; }

 private:
  struct Node;
  Error(std::string message, std::vector<Error> causes, std::shared_ptr<const void> value,
        const std::type_info& type);
  const void* find(const std::type_info& type) const;

  std::shared_ptr<const Node> node_;
};

// A failure of the kernel. With a path its text is "openat /etc/x: no such file or directory", without one
// "read: input/output error", without an operation only the cause's.
struct SystemError {
  int number;
  std::string operation;
  std::string path;
  std::string Message() const;
};
Error MakeSystemError(int number, std::string operation = "", std::string path = "");
// The text of an error number, in lower case as it stands inside messages: "no such file or directory".
std::string ErrnoText(int number);

inline bool IsNotExist(const Error& e) { return e.Errno() == ENOENT; }

// Marks an argument of Errorf as a cause: Wrap prints its message, Hide prints nothing.
struct Wrapped {
  Error cause;
  bool hidden;
};
inline Wrapped Wrap(Error cause) { return {std::move(cause), false}; }
inline Wrapped Hide(Error cause) { return {std::move(cause), true}; }

template <>
struct fmt::formatter<Error> : fmt::formatter<std::string_view> {
  auto format(const Error& e, fmt::format_context& ctx) const {
    return fmt::formatter<std::string_view>::format(e.Message(), ctx);
  }
};
template <>
struct fmt::formatter<Wrapped> : fmt::formatter<std::string_view> {
  auto format(const Wrapped& w, fmt::format_context& ctx) const {
    return fmt::formatter<std::string_view>::format(w.hidden ? std::string_view() : w.cause.Message(), ctx);
  }
};

namespace error_internal {
template <class T>
void Collect(std::vector<Error>& causes, const T& argument) {
  if constexpr (std::is_same_v<std::remove_cvref_t<T>, Wrapped>) causes.push_back(argument.cause);
}
}  // namespace error_internal

template <class... Args>
Error Errorf(fmt::format_string<Args...> format, Args&&... args) {
  std::vector<Error> causes;
  (error_internal::Collect(causes, args), ...);
  return Error(fmt::format(format, std::forward<Args>(args)...), std::move(causes));
}

// Several errors as one: `first`, the messages with `middle` between them, `last`. One error is returned as
// it is.
Error JoinErrors(std::string_view first, std::string_view middle, std::string_view last,
                 std::vector<Error> errors);

// The failures of steps that were all tried, a line each under "1 error occurred:" or "3 errors occurred:".
// Found with As<ErrorList>(); Is and As look into every member.
struct ErrorList {
  std::vector<Error> errors;
  std::string Message() const;
};

// A value or an error. Default-constructed it holds a default T. Mind Result<bool>: `if (r)` asks for
// success, `*r` for the answer.
template <class T>
class [[nodiscard]] Result : public tl::expected<T, Error> {
  using Base = tl::expected<T, Error>;

 public:
  using Base::Base;
  Result() = default;
  Result(Error error) : Base(tl::unexpect, std::move(error)) {}       // NOLINT: `return Errorf(...)`
  Result(const Sentinel& sentinel) : Base(tl::unexpect, sentinel) {}  // NOLINT: `return ErrLayerNotKnown;`
  T Take() && { return std::move(**this); }
};

template <>
class [[nodiscard]] Result<void> : public tl::expected<void, Error> {
  using Base = tl::expected<void, Error>;

 public:
  Result() = default;
  Result(Error error) : Base(tl::unexpect, std::move(error)) {}       // NOLINT
  Result(const Sentinel& sentinel) : Base(tl::unexpect, sentinel) {}  // NOLINT
  void Take() && {}
};
using Status = Result<void>;

// Success for no errors, else their ErrorList.
Status ListErrors(std::vector<Error> errors);

namespace error_internal {
inline Error Context(Error&& cause) { return std::move(cause); }
template <class... Args>
Error Context(Error&& cause, fmt::format_string<Args...> format, Args&&... args) {
  std::string text = fmt::format(format, std::forward<Args>(args)...);
  text += ": ";
  text += cause.Message();
  return Error(std::move(text), {std::move(cause)});
}
}  // namespace error_internal

// The value of a Result, or a return from the enclosing function with its error, to which an optional format
// text and its arguments are put in front. In the braces of an aggregate or a list it stands only before all
// members that own memory: when it fails, those before it leak. A lambda that uses it states its return type.
#define TRY(expression, ...)                                                                    \
  ({                                                                                            \
    auto&& try_result = (expression);                                                           \
    if (!try_result) [[unlikely]]                                                               \
      return ::error_internal::Context(::Error(try_result.error()) __VA_OPT__(, ) __VA_ARGS__); \
    std::move(try_result).Take();                                                               \
  })

// Ends the program: for invariants of the program's own making only, never for anything that input can reach.
[[noreturn]] void Panic(std::string_view message);
