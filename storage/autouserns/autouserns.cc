/*
 * Picks host IDs for a container out of the subordinate ranges of one user. The ranges become one
 * set for users and one for groups; IDs in use or bound by additional maps are taken out, and the
 * lowest that remain are paired with the container's IDs. Account files are scanned separately for
 * their largest ID. Nothing is remembered between calls, so a choice is only as current as the
 * maps in use that come with it.
 */
#include "storage/autouserns/autouserns.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "base/environment.h"
#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/text.h"
#include "storage/unshare/unshare.h"

namespace storage::autouserns {

namespace {

constexpr int64_t kNobody = 65534;

std::string ownerOfSubIDs(const std::string& configured) {
  if (!unshare::IsRootless()) return configured.empty() ? "vantor" : configured;
  if (std::string user = Getenv("USER"); !user.empty()) return user;
  // Effective ID 0 is root only inside the user namespace here, so the ID outside it is looked up.
  // A failed lookup and an unknown account both give an empty name.
  const auto account = unshare::LookupAccount(geteuid() != 0 ? geteuid() : unshare::GetRootlessUID());
  return account && *account ? (*account)->name : "";
}

idset::idSet seenFromHere(const idtools::IDMapList& granted) {
  const idset::idSet host = idset::getHostIDs(granted);
  // Only the number of IDs matters to an ordinary user: ranges of 10 and 5 IDs become 1 to 15,
  // wherever they lie on the host.
  return unshare::IsRootless() ? idset::getHostIDs({{.HostID = 1, .Size = host.size()}}) : host;
}

Result<idtools::IDMapList> chooseMap(int64_t size, const idset::idSet& available,
                                     const idtools::IDMapList& in_use, const idtools::IDMapList& additional) {
  // Intervals exclude their end. With size 100 and container ID 5 mapped by hand, 99 IDs are left
  // to place, and the same number of free host IDs is asked for so that both sides pair up.
  const idset::idSet inner = idset::idSet({{0, size}}).subtract(idset::getContainerIDs(additional));
  const idset::idSet free =
      available.subtract(idset::getHostIDs(in_use)).subtract(idset::getHostIDs(additional));
  idtools::IDMapList map = TRY(free.findAvailable(inner.size())).zip(inner);
  map.insert(map.end(), additional.begin(), additional.end());
  return map;
}

Result<std::string> readAccounts(const std::string& given, const std::string& mount_point, const char* name) {
  // A given path is opened as it stands, outside the image.
  if (!given.empty()) return ReadFile(given, limits::kConfigurationFile);
  const Fd root = TRY(Open(mount_point, O_PATH | O_DIRECTORY));
  FileReader file(TRY(OpenRegularInRoot(root.Get(), name)));
  return ReadAtMost(file, limits::kConfigurationFile);
}

// Of lines "name:password:ID:...", with `count` IDs in a row.
int64_t largestID(std::string_view text, int count) {
  int64_t largest = 0;
  while (!text.empty()) {
    const CutResult line = Cut(text, "\n");
    text = line.after;
    CutResult field = Cut(TrimSpace(line.before), ":");
    if (field.before == "nobody" || field.before.starts_with('#')) continue;
    field = Cut(field.after, ":");
    for (int i = 0; i < count; ++i) {
      // The first pass reads the ID after the password, a second one the primary group of a passwd
      // line. Missing or malformed fields count as 0 and cannot raise the result.
      field = Cut(field.after, ":");
      const int64_t id = ParseInteger<int64_t>(field.before).value_or(0);
      if (id != kNobody) largest = std::max(largest, id);
    }
  }
  return largest;
}

}  // namespace

std::optional<AvailableIDs> getAvailableIDs(const std::string& user) {
  const std::string name = ownerOfSubIDs(user);
  const Result<idtools::IDMappings> granted = idtools::NewIDMappings(name, name);
  if (granted) return AvailableIDs{seenFromHere(granted->UIDs()), seenFromHere(granted->GIDs())};
  LogError("Cannot find mappings for user {}: {}", Quote(name), granted.error());
  return std::nullopt;
}

Result<idtools::IDMappings> getAutoUserNSIDMappings(int64_t size, const AvailableIDs& available,
                                                    const idtools::IDMappings& in_use,
                                                    const AutoUserNsOptions& wishes) {
  idtools::IDMapList uids = TRY(chooseMap(size, available.UIDs, in_use.UIDs(), wishes.AdditionalUIDMappings));
  idtools::IDMapList gids = TRY(chooseMap(size, available.GIDs, in_use.GIDs(), wishes.AdditionalGIDMappings));
  return idtools::IDMappings(std::move(uids), std::move(gids));
}

int64_t parseMountedFiles(const std::string& mount_point, const std::string& passwd_file,
                          const std::string& group_file) {
  return std::max(largestID(readAccounts(passwd_file, mount_point, "etc/passwd").value_or(""), 2),
                  largestID(readAccounts(group_file, mount_point, "etc/group").value_or(""), 1));
}

}  // namespace storage::autouserns
