#include "image/helpers/rootless.h"

#include <unistd.h>

#include <cstdlib>

#include "base/text.h"

namespace helpers {

uid_t GetRootlessEUID() {
  const char* invoking = std::getenv("_VANTOR_ROOTLESS_UID");  // set by whoever started the namespace
  if (!invoking || !*invoking) return geteuid();
  return ParseInteger<uid_t>(invoking).value_or(0);
}

}  // namespace helpers
