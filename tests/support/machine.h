// What a test changes about the machine, seen by its own program alone.
#pragma once

#include <sys/mount.h>

#include <string>

// Whether nobody else sees what this program mounts. The main of every test program sees to it, where it may.
inline bool mounts_are_hidden = false;

// Puts a file in the place of one like /etc/hosts for as long as the object lives; false where it cannot.
class Instead {
 public:
  Instead(std::string place, const std::string& file)
      : place_(std::move(place)),
        done_(mounts_are_hidden && mount(file.c_str(), place_.c_str(), nullptr, MS_BIND, nullptr) == 0) {}
  Instead(const Instead&) = delete;
  ~Instead() {
    if (done_) umount(place_.c_str());
  }
  explicit operator bool() const { return done_; }

 private:
  const std::string place_;
  const bool done_;
};
