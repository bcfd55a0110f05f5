// The re-execution table. Some work must happen in a process of its own (inside a changed root, with other
// mounts); the program then starts itself again with the name of an entry as argv[0], and `main` runs that
// entry instead of the command line. The table is filled by explicit calls before Init and only read
// afterwards.
#pragma once

#include <string>

namespace reexec {

// The arguments of the re-executed process, from argv[0]. An entry returns, for status 0, or exits with its
// own status.
using Entry = void (*)(int argc, char** argv);

// A name that is taken already ends the program.
void Register(const std::string& name, Entry entry);

// The very first step of every program's main, before any thread: runs the entry whose name is exactly
// argv[0] and returns true when there is one. The caller then returns 0 at once.
bool Init(int argc, char** argv);

// Whether Init has run; starting an entry before that is a fault of the program (see process.h).
bool Initialised();

}  // namespace reexec
