#include "base/file.h"
#include "base/limits.h"
#include "cmd/ferrik/app.h"
#include "image/manifest/manifest.h"

namespace ferrik {

namespace {

Status run(const commandline::Command&, const commandline::Arguments& arguments, Writer& out) {
  if (arguments.size() != 1) return Errorf("Usage: ferrik manifest-digest manifest");
  const std::string manifest =
      TRY(ReadFile(arguments[0], limits::kManifest), "Error reading manifest from {}", arguments[0]);
  const digest::Digest digest = TRY(manifest::Digest(manifest), "Error computing digest");
  return out.Write(digest.String() + "\n");
}

}  // namespace

CommandPtr manifestDigestCmd() {
  auto command = std::make_unique<commandline::Command>();
  command->use = "manifest-digest MANIFEST-FILE";
  command->short_text = "Compute a manifest digest of a file";
  command->example = "ferrik manifest-digest manifest.json";
  command->run = run;
  return command;
}

}  // namespace ferrik
