/*
 * Draws random record IDs, shortens them for display and checks their form.
 */
#include "storage/stringid/stringid.h"

#include "base/crypto.h"
#include "base/text.h"

namespace storage::stringid {

std::string GenerateRandomID() {
  while (true) {
    const auto random = crypto::RandomBytes(32);
    if (!random) Panic(random.error().Message());
    std::string id = Hex(*random);
    // Draws again when the first 12 digits are all decimal, about 0.36% of the time (0.625^12).
    if (TruncateID(id).find_first_not_of("0123456789") != std::string::npos) return id;
  }
}

std::string TruncateID(std::string_view id) {
  // "sha256:abcdef0123456789" gives "abcdef012345"; shorter text comes back whole.
  const CutResult digest = Cut(id, ":");
  return std::string((digest.found ? digest.after : id).substr(0, 12));
}

Status ValidateID(std::string_view id) {
  if (id.size() == 64 && id.find_first_not_of("0123456789abcdef") == std::string_view::npos) return {};
  return Errorf("image ID {} is invalid", Quote(id));
}

}  // namespace storage::stringid
