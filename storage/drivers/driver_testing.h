// What the tests of all drivers share.
#pragma once

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <vector>

#include "storage/archive/tree_testing.h"
#include "storage/drivers/driver.h"
#include "tests/support/message.h"

namespace storage::drivers {

// The value; a failure ends the test with its message.
template <class T>
T Must(Result<T> result) {
  if (!result) throw std::runtime_error(result.error().Message());
  return std::move(result).Take();
}

// Applies a tar stream to a layer.
inline Result<int64_t> Apply(Driver& driver, const std::string& id, const std::string& parent,
                             std::string tar) {
  StringReader stream(std::move(tar));
  return driver.ApplyDiff(id, parent, {.Diff = &stream});
}

// Creates a layer of an image with these members.
inline void MakeLayer(Driver& driver, const std::string& id, const std::string& parent,
                      const std::vector<archive::Member>& members) {
  Must(driver.Create(id, parent, {}));
  Must(Apply(driver, id, parent, archive::Archive(members)));
}

}  // namespace storage::drivers
