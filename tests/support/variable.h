// A variable of the environment that a test changes for a while.
#pragma once

#include <cstdlib>
#include <optional>
#include <string>

#include "base/environment.h"

// Sets the variable, or unsets it without a value, and puts back what was there when it goes.
class ScopedVariable {
 public:
  ScopedVariable(std::string name, const std::optional<std::string>& value) : name_(std::move(name)) {
    if (const char* before = std::getenv(name_.c_str())) before_ = before;
    set(value);
  }
  ScopedVariable(const ScopedVariable&) = delete;
  ~ScopedVariable() { set(before_); }

 private:
  void set(const std::optional<std::string>& value) const {
    value ? setenv(name_.c_str(), value->c_str(), 1) : unsetenv(name_.c_str());
  }

  const std::string name_;
  std::optional<std::string> before_;
};

// Programs are looked for in this directory first.
inline ScopedVariable FirstInPath(const std::string& directory) {
  return {"PATH", directory + ":" + Getenv("PATH")};
}
