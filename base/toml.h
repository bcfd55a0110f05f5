// Configuration files in TOML. The caller takes the keys that it knows, each into a variable of its type,
// and then asks which were left:
//
//   TomlTable file = TRY(TomlTable::Read(path));
//   TomlTable storage = TRY(file.TakeTable("storage"));
//   TRY(storage.Take("driver", driver));               // "storage.driver must be a string"
//   for (const std::string& key : file.Unknown()) ...
//
// An absent key leaves its variable as it is. All tables of one file belong to one thread.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

class TomlTable {
 public:
  // Fails with the file's own error, beyond limits::kConfigurationFile, or with "line 3: ...".
  static Result<TomlTable> Read(const std::string& path);

  Status Take(std::string_view key, std::string& to);
  Status Take(std::string_view key, bool& to);
  Status Take(std::string_view key, uint32_t& to);
  Status Take(std::string_view key, std::vector<std::string>& to);
  Status Take(std::string_view key, std::optional<std::vector<std::string>>& to);  // empty is not absent
  Status Take(std::string_view key, std::map<std::string, std::string>& to);
  // An absent key gives an empty table, and an empty array of tables.
  Result<TomlTable> TakeTable(std::string_view key);
  Result<std::vector<TomlTable>> TakeTables(std::string_view key);

  bool Has(std::string_view key) const;
  // The keys here and in the taken tables below that nobody took, dotted and quoted: "storage.foo".
  std::vector<std::string> Unknown() const;
  std::string OnOneLine() const;

 private:
  struct Place;
  explicit TomlTable(Place place);

  std::shared_ptr<const Place> place_;
};
