/*
 * Records each cleaned path and whether it is a directory. See enters the parents first, then the
 * member; once possible_ is set, later members are ignored.
 */
#include "storage/archive/overlaps.h"

#include <climits>

#include "base/path.h"

namespace storage::archive {

// Of all implied directories together. A layer with more counts as one whose members may have met.
constexpr int64_t kLongestImplied = 4 << 20;

void Overlaps::See(const std::string& name, bool directory) {
  if (possible_) return;
  const std::string clean = path::Clean("/" + name);
  if (clean.size() >= PATH_MAX) possible_ = true;
  enter(path::Dir(clean));
  const auto [place, is_new] = is_directory_.try_emplace(std::hash<std::string>()(clean), directory);
  // Only directories may repeat: "f" and "/f" both become "/f" and set possible_.
  if (!is_new && !(directory && place->second)) possible_ = true;
}

void Overlaps::enter(std::string directory) {
  // Climbs to the first known path, at the latest "/", which is there from the start.
  for (; !possible_; directory = path::Dir(directory)) {
    const auto [place, is_new] = is_directory_.try_emplace(std::hash<std::string>()(directory), true);
    if (!is_new) {
      possible_ = !place->second;
      return;
    }
    implied_.push_back(directory);
    implied_length_ += std::ssize(directory);
    possible_ = implied_length_ > kLongestImplied;
  }
}

}  // namespace storage::archive
