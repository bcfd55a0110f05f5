// Starts the boot image in an emulated machine and reads back what the kernel in it reports.
#pragma once

#include <chrono>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace matrix {

// One key=value a line; a key may come several times. With a chained second image the report is the second
// one's, and `text` has both.
struct Report {
  std::string text;
  std::map<std::string, std::vector<std::string>> values;
  bool timed_out = false;

  const std::string& operator[](const std::string& key) const;  // the first one, "" without
  std::vector<uint64_t> Numbers(const std::string& key, size_t which = 0) const;
  uint64_t Number(const std::string& key, size_t which = 0) const;  // 0 without
};

// A folder of its own, removed at the end.
class Scratch {
 public:
  Scratch();
  ~Scratch();
  Scratch(const Scratch&) = delete;
  std::filesystem::path operator/(const std::string& name) const { return path_ / name; }
  const std::filesystem::path& path() const { return path_; }

 private:
  std::filesystem::path path_;
};

using Arguments = std::vector<std::string>;

std::string ReadFile(const std::filesystem::path& path);
void WriteFile(const std::filesystem::path& path, const std::string& content);

// Runs a program to its end; throws, with its output, when it fails.
void RunTool(const Arguments& command);

// A program that runs as long as this object. The constructor returns when `socket` exists.
class Background {
 public:
  Background(const Arguments& command, const std::filesystem::path& socket);
  ~Background();

 private:
  std::unique_ptr<class Process> process_;
};

// Runs the machine until the kernel ends it. A machine that hangs is stopped: at once when `until` appears on
// its serial port, else after `limit`, which no start comes near on a busy computer either.
Report Boot(const Scratch& scratch, Arguments arguments, const std::string& until = "",
            std::chrono::seconds limit = std::chrono::minutes(10));

// Drives of UEFI firmware: its code and a fresh copy of its variables.
Arguments Firmware(const Scratch& scratch, const std::string& code, const std::string& variables);

std::string BootImage();  // path of build/bootpack

}  // namespace matrix
