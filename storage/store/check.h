// What Check and Repair share.
#pragma once

#include <string>
#include <vector>

#include "storage/store/store.h"

namespace storage {

// The layer and those below it, as far as the report knows their parents. Each once: in a damaged file they
// may form a circle.
std::vector<std::string> layerChain(const CheckReport& report, const std::string& top);

}  // namespace storage
