/*
 * Takes the first line of a file as a Secret, reading no more than the configuration limit; the
 * line break is cut only if there is one, since a last line may lack it.
 */
#include "image/signature/common/passphrase.h"

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"

namespace signature {

Result<Secret> ReadPassphraseFile(const std::string& path) {
  if (path.empty()) return Secret();
  LogDebug("Reading user-specified passphrase for signing from {}", path);
  const auto file = TRY(OpenFile(path));
  BufferedReader lines(*file);
  std::string line = TRY(lines.ReadLine(limits::kConfiguration), "reading passphrase file");
  if (line.ends_with('\n')) line.pop_back();
  return Secret(std::move(line));
}

}  // namespace signature
