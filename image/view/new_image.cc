/*
 * Answers NewImage with an error; a program links this or view.cc, not both.
 */
#include "image/types/types.h"

Result<std::unique_ptr<Image>> ImageReference::NewImage(const Context&, const SystemContext&) const {
  return Errorf("image views are not built yet");
}
