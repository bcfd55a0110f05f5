/*
 * Hands out a "userdata" directory per image or container below the graph root or the run root,
 * and reads and writes files in a container's. The public methods differ in the root they pass on;
 * the helpers take the read lock of the record store, settle the identifier and create the
 * directory. The file methods fetch that directory first, so reading a file creates it too, and
 * the lock is gone by the time the file is opened. Identifiers and file names both go through
 * joinBelow, which keeps them inside their parent.
 */
#include "base/file.h"
#include "base/limits.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/store/state.h"

namespace storage {

namespace {

Result<std::string> makeUserData(const std::string& directory, const std::string& id) {
  const std::string own = TRY(joinBelow(directory, id));
  const std::string user_data = path::Join(own, "userdata");
  TRY(MkdirAll(user_data, 0700));
  return user_data;
}

// The image need not exist.
Result<std::string> imageDirectory(StoreState& state, const std::string& root, const std::string& id) {
  const records::Guard guard = TRY(state.imageStore().startReading());
  return makeUserData(state.directory(root, "images"), id);
}

Result<std::string> containerDirectory(StoreState& state, const std::string& root, const std::string& id) {
  const records::Guard guard = TRY(state.containerStore->startReading());
  // The directory bears the full ID, so it is the same one whichever identifier the caller has. An
  // unknown container fails here, before anything is created.
  const std::string full_id = TRY(state.containerStore->Lookup(id));
  return makeUserData(state.directory(root, "containers"), full_id);
}

Status writeBelow(const std::string& directory, const std::string& name, std::string_view data) {
  const std::string file = TRY(joinBelow(directory, name));
  // A name may hold slashes: for "a/b" the directory "a" has to exist before the file can be
  // written.
  TRY(MkdirAll(path::Dir(file), 0700));
  return AtomicWriteFile(file, data, 0600);
}

Result<std::string> readBelow(const std::string& directory, const std::string& name) {
  return ReadFile(TRY(joinBelow(directory, name)), limits::kStoreFile);
}

}  // namespace

Result<std::string> joinBelow(const std::string& directory, const std::string& name) {
  const std::string joined = path::Join(directory, name);
  // A name that joins to the directory itself is refused as well. A NUL byte would end the path
  // early in the system calls, which would then open another file than the one checked here.
  if (joined != directory && path::IsBelow(joined, directory) && name.find('\0') == name.npos) return joined;
  return Errorf("{} does not name anything below {}", Quote(name), Quote(directory));
}

Result<std::string> Store::ImageDirectory(const std::string& id) {
  return imageDirectory(*state_, GraphRoot(), id);
}

Result<std::string> Store::ImageRunDirectory(const std::string& id) {
  return imageDirectory(*state_, RunRoot(), id);
}

Result<std::string> Store::ContainerDirectory(const std::string& id) {
  return containerDirectory(*state_, GraphRoot(), id);
}

Result<std::string> Store::ContainerRunDirectory(const std::string& id) {
  return containerDirectory(*state_, RunRoot(), id);
}

Status Store::SetContainerDirectoryFile(const std::string& id, const std::string& file,
                                        std::string_view data) {
  return writeBelow(TRY(ContainerDirectory(id)), file, data);
}

Result<std::string> Store::FromContainerDirectory(const std::string& id, const std::string& file) {
  return readBelow(TRY(ContainerDirectory(id)), file);
}

Status Store::SetContainerRunDirectoryFile(const std::string& id, const std::string& file,
                                           std::string_view data) {
  return writeBelow(TRY(ContainerRunDirectory(id)), file, data);
}

Result<std::string> Store::FromContainerRunDirectory(const std::string& id, const std::string& file) {
  return readBelow(TRY(ContainerRunDirectory(id)), file);
}

}  // namespace storage
