// Finds the one ID that begins with an abbreviation. In a sorted set all IDs with a prefix stand side by
// side, so two looks decide. Any thread may call.
#pragma once

#include <functional>
#include <set>
#include <shared_mutex>
#include <string>
#include <vector>

#include "base/error.h"

namespace storage::truncindex {

inline constexpr Sentinel ErrEmptyPrefix{"prefix can't be empty"};
inline constexpr Sentinel ErrIllegalCharacter{"illegal character: ' '"};
inline constexpr Sentinel ErrIDDoesNotExist{"ID does not exist"};

struct ErrAmbiguousPrefix {
  std::string prefix;
  std::string Message() const { return "Multiple IDs found with provided prefix: " + prefix; }
};

class TruncIndex {
 public:
  // IDs that Add would refuse are left out.
  explicit TruncIndex(const std::vector<std::string>& ids = {});

  // Refuses an ID that is empty, holds a blank or is there already.
  Status Add(const std::string& id);
  Status Delete(const std::string& id);
  // A whole ID with which another begins is ambiguous too: look for exact matches first.
  Result<std::string> Get(const std::string& prefix) const;
  // The handler must not call the index.
  void Iterate(const std::function<void(const std::string& id)>& handler) const;

 private:
  mutable std::shared_mutex mutex_;
  std::set<std::string> ids_;
};

}  // namespace storage::truncindex
