// A password, token or key. No formatter accepts it, it compares in constant time, and it wipes its memory.
#pragma once

#include <string.h>

#include <string>
#include <string_view>

class Secret {
 public:
  Secret() = default;
  explicit Secret(std::string text) : text_(std::move(text)) {}
  Secret(const Secret&) = default;
  Secret(Secret&& other) noexcept : text_(other.text_) { other.wipe(); }  // a short string moves by copying
  Secret& operator=(const Secret& other) {
    if (this != &other) wipe(), text_ = other.text_;
    return *this;
  }
  Secret& operator=(Secret&& other) noexcept {
    if (this != &other) wipe(), text_ = other.text_, other.wipe();
    return *this;
  }
  ~Secret() { wipe(); }

  bool Empty() const { return text_.empty(); }
  // The plain text, for the one place that must send or use it.
  const std::string& Reveal() const { return text_; }
  friend bool operator==(const Secret& a, const Secret& b) {
    if (a.text_.size() != b.text_.size()) return false;
    unsigned char difference = 0;
    for (size_t i = 0; i < a.text_.size(); ++i)
      difference |= static_cast<unsigned char>(a.text_[i] ^ b.text_[i]);
    return difference == 0;
  }

 private:
  void wipe() {
    explicit_bzero(text_.data(), text_.size());
    text_.clear();
  }
  std::string text_;
};
