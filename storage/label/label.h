// SELinux labels, "user:role:type:level", for containers and their mounts. Containers share user, role and
// type, and are kept from each other's files by their levels: each gets a pair of categories that no other
// has. Which are taken is known from the layers' records, and kept here for the whole process.
//
// Where SELinux is off no labels are chosen and none are set. Any thread may call.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace storage::label {

bool Enabled();

struct Labels {
  std::string ProcessLabel, MountLabel;
};

// The labels of a new container, from the host's policy, with a level that is reserved from now on. Options
// replace parts: "user:", "role:", "type:" (of the process), "filetype:" (of the mount) or "level:", each
// with its value. "disable" asks for no process label and the mount label of privileged containers.
Result<Labels> InitLabels(const std::vector<std::string>& options);
// The same under the given text of a policy's file of container contexts, whether SELinux is on or not.
Result<Labels> ChooseLabels(std::string_view contexts, const std::vector<std::string>& options);

// For the mounts of privileged containers; empty where the policy has none.
std::string PrivContainerMountLabel();
// Whether the loaded policy knows the label.
Status SecurityCheckContext(const std::string& label);
// Follows links. An empty label changes nothing.
Status SetFileLabel(const std::string& path, const std::string& label);

// Mount options with `context="label"` at their end; unchanged for an empty label.
std::string FormatMountLabel(std::string_view options, std::string_view mount_label);

// Mark the level of a label as taken, as free again, and all levels as free.
void ReserveLabel(const std::string& label);
void ReleaseLabel(const std::string& label);
void ClearLabels();

}  // namespace storage::label
