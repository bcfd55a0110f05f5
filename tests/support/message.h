// Results as text, for tables of cases.
#pragma once

#include <string>

#include "base/error.h"

// The message of a failure; the empty text for a success.
template <class T>
std::string MessageOf(const Result<T>& result) {
  return result ? "" : result.error().Message();
}

// The same, but "success" for one: where the empty text would pass for a part of any message.
template <class T>
std::string OutcomeOf(const Result<T>& result) {
  return result ? "success" : result.error().Message();
}
