/*
 * Converts between RFC 3339 text and a count of UTC seconds with nanoseconds and an offset. The
 * offset does not take part in the count: Parse subtracts it from the clock time that it reads,
 * and Text adds it again before splitting the sum into date and clock. Local changes the offset
 * and leaves the moment alone.
 */
#include "base/time.h"

#include <chrono>
#include <ctime>

#include "base/text.h"

Time Time::FromUnix(int64_t seconds, int32_t nanoseconds, int32_t offset_seconds) {
  Time t;
  t.seconds_ = seconds;
  t.nanoseconds_ = nanoseconds;
  t.offset_ = offset_seconds;
  return t;
}

Time Time::Now() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  return FromUnix(now.tv_sec, static_cast<int32_t>(now.tv_nsec)).Local();
}

Time Time::Local() const {
  tm local{};
  const time_t seconds = seconds_;
  localtime_r(&seconds, &local);
  return FromUnix(seconds_, nanoseconds_, static_cast<int32_t>(local.tm_gmtoff));
}

Result<Time> Time::Parse(std::string_view text) {
  const std::string_view whole = text;
  bool good = true;
  // Takes a number of exactly `digits` digits off the text. After the first failure `good` stays
  // false and later calls take nothing, so the fields can be read in a row and checked once at the
  // end.
  auto number = [&](size_t digits, int least, int most) {
    int value = 0;
    good = good && text.size() >= digits;
    for (size_t i = 0; good && i < digits; ++i) {
      good = text[i] >= '0' && text[i] <= '9';
      value = value * 10 + (text[i] - '0');
    }
    if (good) text.remove_prefix(digits);
    good = good && value >= least && value <= most;
    return value;
  };
  auto mark = [&](char c) {
    good = good && text.starts_with(c);
    if (good) text.remove_prefix(1);
  };
  const int year = number(4, 0, 9999);
  mark('-');
  const int month = number(2, 1, 12);
  mark('-');
  const int day = number(2, 1, 31);
  mark('T');
  const int hour = number(2, 0, 23);
  mark(':');
  const int minute = number(2, 0, 59);
  mark(':');
  const int second = number(2, 0, 59);
  int32_t nanoseconds = 0;
  if (good && text.starts_with('.')) {
    text.remove_prefix(1);
    // The first digit counts 100000000 ns, the ninth 1; then `unit` is 0, so further digits are
    // read but add nothing.
    int32_t unit = 100000000;
    good = !text.empty() && text[0] >= '0' && text[0] <= '9';
    for (; !text.empty() && text[0] >= '0' && text[0] <= '9'; text.remove_prefix(1), unit /= 10) {
      nanoseconds += unit * (text[0] - '0');
    }
  }
  int offset = 0;
  if (good && text == "Z") {
    text.remove_prefix(1);
  } else if (good && !text.empty() && (text[0] == '+' || text[0] == '-')) {
    const int sign = text[0] == '-' ? -1 : 1;
    text.remove_prefix(1);
    const int hours = number(2, 0, 23);
    mark(':');
    // The hours were read in a statement of their own because `number` consumes text, so the order
    // of the calls matters.
    offset = sign * (hours * 3600 + number(2, 0, 59) * 60);
  } else {
    good = false;
  }
  using namespace std::chrono;
  const year_month_day date{std::chrono::year(year), std::chrono::month(month), std::chrono::day(day)};
  // The day was checked against 31 alone; date.ok() also refuses 30 February.
  if (!good || !text.empty() || !date.ok()) return Errorf("{} is not a time in RFC 3339 form", Quote(whole));
  const int64_t days = sys_days(date).time_since_epoch().count();
  // 23:59:59+05:30 has the offset 19800 and is stored as 18:29:59 UTC.
  return FromUnix(days * 86400 + hour * 3600 + minute * 60 + second - offset, nanoseconds, offset);
}

std::string Time::Text() const {
  using namespace std::chrono;
  const sys_seconds moment{seconds(seconds_ + offset_)};
  // floor rounds down before 1970 as well, so `rest` stays within 0 to 86399.
  const auto day = floor<days>(moment);
  const year_month_day date{day};
  const int64_t rest = (moment - day).count();
  std::string text = fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}", static_cast<int>(date.year()),
                                 static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
                                 rest / 3600, rest / 60 % 60, rest % 60);
  if (nanoseconds_) {
    text += fmt::format(".{:09}", nanoseconds_);
    text.erase(text.find_last_not_of('0') + 1);
  }
  if (offset_ == 0) return text + "Z";
  // The sign is taken off before dividing: -5400 gives 90 minutes, written as -01:30.
  const int32_t minutes = (offset_ < 0 ? -offset_ : offset_) / 60;
  return text + fmt::format("{}{:02}:{:02}", offset_ < 0 ? '-' : '+', minutes / 60, minutes % 60);
}
