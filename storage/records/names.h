// The rules for names that the three record stores share.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace storage::records {

using NameList = std::vector<std::string>;

enum class updateNameOperation { nameOpSet = 0, nameOpAdd = 1, nameOpRemove = 2 };
using enum updateNameOperation;

// The names afterwards, each once. Added ones come first.
Result<NameList> applyNameOperation(const NameList& old_names, const NameList& given, updateNameOperation op);
// The first of each, in order.
NameList dedupeStrings(const NameList& list);

// The file that holds an item of big data: the key itself when it has only a-z, 0-9 and ".", else "=" and
// the key in base64.
std::string makeBigDataBaseName(std::string_view key);

// IDs become paths below the store's directories, so none may have an element that is empty, "." or "..".
Status CheckID(const std::string& id);

}  // namespace storage::records
