/*
 * Runs QEMU as a child process and turns its serial output into a Report. Boot() builds the
 * command line, starts a Process that writes into the scratch folder, polls the serial file until
 * the machine ends, the awaited text appears or time runs out, and gives the text to Parse().
 * Process also carries RunTool(), which waits for the end, and Background, which waits for a
 * socket. The Scratch folder has to outlive the processes that write into it.
 */
#include "boot/tests/emulated/emulator.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <thread>

extern char** environ;

namespace matrix {

// A child with its output in a file, ended at the latest with this object.
class Process {
 public:
  Process(const Arguments& command, const std::filesystem::path& output) {
    std::vector<char*> argv;
    for (const std::string& argument : command) argv.push_back(const_cast<char*>(argument.c_str()));
    argv.push_back(nullptr);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 0, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_addopen(&actions, 1, output.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    // Errors go to the same file; this comes after descriptor 1 was opened, as the actions run in
    // order.
    posix_spawn_file_actions_adddup2(&actions, 1, 2);
    const int error = posix_spawnp(&pid_, argv[0], &actions, nullptr, argv.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    if (error) throw std::runtime_error("cannot start " + command[0] + ": " + strerror(error));
  }
  ~Process() {
    // 0 stands for a child already collected; kill(0) would signal our own process group.
    if (pid_ <= 0) return;
    kill(pid_, SIGKILL);
    waitpid(pid_, nullptr, 0);
  }
  bool Ended() {
    // Forgets the number once the child is collected, since the system may give it to another
    // process.
    if (pid_ > 0 && waitpid(pid_, &status_, WNOHANG) == pid_) pid_ = 0;
    return pid_ == 0;
  }
  int Wait() {
    if (pid_ > 0) waitpid(pid_, &status_, 0);
    pid_ = 0;
    // The raw status: nonzero for an exit code other than 0 and for death by a signal.
    return status_;
  }

 private:
  pid_t pid_ = 0;
  int status_ = 0;
};

namespace {

Report Parse(std::string text) {
  Report report;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    if (!line.empty() && line.back() == '\r') line.pop_back();
    // Splits at the first sign only: command_line=earlyprintk=serial has the value
    // earlyprintk=serial.
    const size_t equals = line.find('=');
    if (equals == std::string::npos) continue;
    const std::string key = line.substr(0, equals);
    if (key == "kernel") report.values.clear();  // a second image took over
    report.values[key].push_back(line.substr(equals + 1));
  }
  report.text = std::move(text);
  return report;
}

}  // namespace

const std::string& Report::operator[](const std::string& key) const {
  static const std::string none;
  auto found = values.find(key);
  return found == values.end() ? none : found->second[0];
}

std::vector<uint64_t> Report::Numbers(const std::string& key, size_t which) const {
  std::vector<uint64_t> numbers;
  auto found = values.find(key);
  if (found == values.end() || which >= found->second.size()) return numbers;
  std::istringstream words(found->second[which]);
  // Base 0 reads 0x10 as hexadecimal and 16 as decimal; a word that is no number gives 0.
  for (std::string word; words >> word;) numbers.push_back(strtoull(word.c_str(), nullptr, 0));
  return numbers;
}

uint64_t Report::Number(const std::string& key, size_t which) const {
  const auto numbers = Numbers(key, which);
  return numbers.empty() ? 0 : numbers[0];
}

Scratch::Scratch() {
  std::string name = std::filesystem::temp_directory_path() / "boot-XXXXXX";
  // mkdtemp() writes the folder's final name over the six X.
  if (!mkdtemp(name.data())) throw std::runtime_error("cannot make a temporary folder");
  path_ = name;
}
Scratch::~Scratch() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

std::string ReadFile(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}
void WriteFile(const std::filesystem::path& path, const std::string& content) {
  std::filesystem::create_directories(path.parent_path());
  std::ofstream file(path, std::ios::binary);
  file << content;
  // Content may still be in the buffer; without the flush a full disk could go unnoticed.
  if (!file.flush()) throw std::runtime_error("cannot write " + path.string());
}

void RunTool(const Arguments& command) {
  Scratch scratch;
  if (Process(command, scratch / "output").Wait())
    throw std::runtime_error(command[0] + " failed: " + ReadFile(scratch / "output"));
}

Background::Background(const Arguments& command, const std::filesystem::path& socket)
    : process_(std::make_unique<Process>(command, socket.string() + ".log")) {
  while (!std::filesystem::exists(socket)) {
    // A program that ends early would never make the socket; its log may say why.
    if (process_->Ended()) throw std::runtime_error(ReadFile(socket.string() + ".log"));
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
}
// Stands here because unique_ptr needs the complete Process to delete it.
Background::~Background() = default;

Report Boot(const Scratch& scratch, Arguments arguments, const std::string& until,
            std::chrono::seconds limit) {
  const auto serial = scratch / "serial", output = scratch / "output";
  Arguments command = {"qemu-system-x86_64", "-no-reboot", "-device", "isa-debug-exit"};
  const auto set = [&](const std::string& option, const std::string& value) {
    command.insert(command.end(), {option, value});
  };
  set("-display", "none");
  set("-monitor", "none");
  set("-net", "none");
  set("-serial", "file:" + serial.string());
  const auto set_default = [&](const std::string& option, const std::string& value) {
    // The caller's own choice wins, and -m is there in any case for the lookup further down.
    if (std::find(arguments.begin(), arguments.end(), option) == arguments.end()) set(option, value);
  };
  set_default("-M", "q35");
  set_default("-cpu", "max");
  set_default("-m", "1024M");
  command.insert(command.end(), arguments.begin(), arguments.end());
  // A machine may have more memory than this one, as long as it touches little of it.
  set("-object",
      "memory-backend-ram,id=ram,reserve=off,size=" + *(std::find(command.begin(), command.end(), "-m") + 1));
  set("-machine", "memory-backend=ram");

  Process emulator(command, output);
  const auto end = std::chrono::steady_clock::now() + limit;
  bool timed_out = false;
  while (!emulator.Ended() && !timed_out) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // Leaves timed_out false: reaching the text is a success.
    if (!until.empty() && ReadFile(serial).find(until) != std::string::npos) break;
    timed_out = std::chrono::steady_clock::now() > end;
  }
  Report report = Parse(ReadFile(serial));
  report.timed_out = timed_out;
  // Added after parsing, so that no line from the emulator itself can become a key. If still
  // running, the machine is killed when this function returns.
  report.text += ReadFile(output);
  return report;
}

Arguments Firmware(const Scratch& scratch, const std::string& code, const std::string& variables) {
  const std::string folder = "/usr/share/OVMF/";
  const auto copy = scratch / "variables.fd";
  // Throws if the copy exists, so one Scratch serves one call. The firmware writes to its
  // variables, and the original must stay as it is.
  std::filesystem::copy_file(folder + variables, copy);
  return {"-drive", "if=pflash,unit=0,format=raw,readonly=on,file=" + folder + code, "-drive",
          "if=pflash,unit=1,format=raw,file=" + copy.string()};
}

std::string BootImage() { return BOOTPACK_PATH; }

}  // namespace matrix
