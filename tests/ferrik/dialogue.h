// The program as a user at a terminal has it.
#pragma once

#include <fcntl.h>
#include <poll.h>
#include <pty.h>
#include <termios.h>
#include <unistd.h>

#include <memory>
#include <string>
#include <vector>

#include "tests/ferrik/ferrik.h"

// What it prints is awaited, what the user types is sent.
class Dialogue {
 public:
  Dialogue(const Ferrik& ferrik, const std::vector<std::string>& arguments)
      : Dialogue(ferrik.Command(arguments)) {}
  // Opens a pseudo-terminal and starts the program with one end as all three of its standard
  // streams. The other end stays here, to read and type.
  explicit Dialogue(ProcessCommand command) {
    int master, terminal;
    EXPECT_EQ(openpty(&master, &terminal, nullptr, nullptr, nullptr), 0);
    master_ = Fd(master), terminal_ = Fd(terminal);
    fcntl(master, F_SETFD, FD_CLOEXEC);
    fcntl(terminal, F_SETFD, FD_CLOEXEC);
    command.in = command.out = command.err = terminal;
    process_ = std::make_unique<Process>(Process::Start(command).value());
  }
  // Searches everything printed since the start, so text that came earlier is found at once.
  void Await(const std::string& text) {
    while (screen.find(text) == screen.npos) {
      // terminal_ stays open here, so the master reports no hangup when the program ends. The
      // process handle wakes poll in that case, which has no time limit of its own.
      pollfd ready[] = {{master_.Get(), POLLIN, 0}, {process_->Handle(), POLLIN, 0}};
      poll(ready, 2, -1);
      ASSERT_TRUE(ready[0].revents) << "it ended without \"" << text << "\":\n" << screen;
      char buffer[4096];
      const ssize_t n = read(master_.Get(), buffer, sizeof buffer);
      ASSERT_GT(n, 0) << screen;
      screen.append(buffer, static_cast<size_t>(n));
    }
  }
  void Type(const std::string& line) { ASSERT_TRUE(WriteAll(master_.Get(), line)); }
  Process& Program() { return *process_; }
  // Both ends share the settings, so this sees what the program has changed.
  bool Echoes() const {
    termios settings;
    tcgetattr(terminal_.Get(), &settings);
    return settings.c_lflag & ECHO;
  }

  std::string screen;

 private:
  Fd master_, terminal_;
  std::unique_ptr<Process> process_;
};
