// What a command runs under, so that being stopped leaves no temporary files behind.
//
// SIGHUP, SIGINT or SIGTERM cancels the context: the command fails, everything on its way out cleans up, and
// then the program dies of that signal, as whoever sent it expects. Another one that comes more than a second
// later ends it at once; so does the first, after ten seconds, when what the command does cannot be
// cancelled.
#pragma once

#include "base/context.h"

namespace ferrik {

// The context that those signals end. The first call begins to watch for them; a signal that was ignored when
// the program started (nohup) stays ignored.
Context InterruptibleContext();

// Dies of the signal that ended the context, if one did.
void DieIfInterrupted();

}  // namespace ferrik
