/*
 * Passes written bytes on to a tar scanner, which calls back with each member's header, and
 * returns success whatever the scanner makes of them.
 */
#include "base/tarlog.h"

namespace tar {

namespace {

class Logger : public Writer, private Events {
 public:
  explicit Logger(std::function<void(const Header&)> see) : see_(std::move(see)), scanner_(*this) {}
  Status Write(std::string_view data) override {
    // After its first failure the scanner is given nothing more.
    if (readable_) readable_ = scanner_.Write(data).has_value();
    return {};
  }

 private:
  Status Member(const Header& header) override {
    see_(header);
    return {};
  }

  std::function<void(const Header&)> see_;
  Scanner scanner_;
  bool readable_ = true;
};

}  // namespace

std::unique_ptr<Writer> NewLogger(std::function<void(const Header&)> see) {
  return std::make_unique<Logger>(std::move(see));
}

}  // namespace tar
