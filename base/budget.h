// A limit on many things together. One on each of them is not enough: ten thousand small ones add up, and
// what a server or an archive can send as often as it likes is charged here before it is kept.
#pragma once

#include <atomic>
#include <cstdint>
#include <string_view>

#include "base/error.h"

// Shared by threads where what they keep adds up too.
class Budget {
 public:
  // `unit` outlives the budget; it is for the message: "more than 50000 layers".
  explicit Budget(int64_t limit, std::string_view unit = "bytes")
      : limit_(limit), left_(limit), unit_(unit) {}
  // Fails when the limit is passed, and from then on.
  Status Take(int64_t amount) {
    if ((left_ -= amount) >= 0) return {};
    return Errorf("more than {} {}", limit_, unit_);
  }
  // For what is kept no longer.
  void GiveBack(int64_t amount) { left_ += amount; }
  int64_t Left() const { return left_ < 0 ? 0 : left_.load(); }

 private:
  const int64_t limit_;
  std::atomic<int64_t> left_;
  const std::string_view unit_;
};

// What one of many takes from a budget. It gives back in the end what it does not keep.
class Charge {
 public:
  explicit Charge(Budget& budget) : budget_(budget) {}
  Charge(const Charge&) = delete;
  ~Charge() { budget_.GiveBack(taken_); }

  // What is refused is not charged, so a smaller one may still pass.
  Status Take(int64_t amount) {
    Status status = budget_.Take(amount);
    if (status) {
      taken_ += amount;
    } else {
      budget_.GiveBack(amount);
    }
    return status;
  }
  void Keep() { taken_ = 0; }

 private:
  Budget& budget_;
  int64_t taken_ = 0;
};
