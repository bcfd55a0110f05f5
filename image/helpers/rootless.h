#pragma once

#include <sys/types.h>

namespace helpers {

// Whose files to use: the user who invoked the tool, also when it runs again as "root" of a user namespace.
uid_t GetRootlessEUID();

}  // namespace helpers
