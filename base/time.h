// A moment with nanoseconds that remembers the zone offset it was written with, since times are copied from
// one document to another as they stand. The zero Time is the start of year 1 in UTC: "not set", as stored
// files have it.
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"

class Time {
 public:
  Time() = default;   // zero
  static Time Now();  // in the local zone
  static Time FromUnix(int64_t seconds, int32_t nanoseconds = 0, int32_t offset_seconds = 0);
  // RFC 3339, as in 2026-12-26T07:18:15.5+01:00.
  static Result<Time> Parse(std::string_view text);

  bool IsZero() const { return *this == Time(); }
  int64_t Unix() const { return seconds_; }
  int32_t Nanoseconds() const { return nanoseconds_; }
  int32_t Offset() const { return offset_; }  // seconds east of UTC
  Time Utc() const { return FromUnix(seconds_, nanoseconds_); }
  Time Local() const;  // the same moment, as people here write it

  // RFC 3339: a fraction only when there is one, without trailing zeros; "Z" at offset zero.
  std::string Text() const;

  // Two times are equal when they are the same moment, whatever their offsets.
  friend std::strong_ordering operator<=>(const Time& a, const Time& b) {
    if (auto c = a.seconds_ <=> b.seconds_; c != 0) return c;
    return a.nanoseconds_ <=> b.nanoseconds_;
  }
  friend bool operator==(const Time& a, const Time& b) { return (a <=> b) == 0; }

 private:
  int64_t seconds_ = -62135596800;  // since 1970
  int32_t nanoseconds_ = 0;
  int32_t offset_ = 0;
};
