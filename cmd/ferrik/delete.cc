/*
 * Builds the `delete` command, which removes one image through the transport named in its
 * argument. The parsed flags live in a shared deleteOptions, whose `run` resolves the name,
 * prepares the system context and calls DeleteImage under the retry rules.
 */
#include "base/text.h"
#include "cmd/ferrik/app.h"
#include "image/alltransports/alltransports.h"
#include "image/transports/transports.h"

namespace ferrik {

namespace {

struct deleteOptions : oneImageOptions {
  using oneImageOptions::oneImageOptions;
  Status run(const commandline::Arguments& arguments) const {
    if (arguments.size() != 1) return Errorf("Usage: delete imageReference");
    TRY(reexecIfNecessaryForImages(arguments));
    const auto reference =
        TRY(alltransports::ParseImageName(arguments[0]), "Invalid source name {}", arguments[0]);
    // Made once, ahead of the retries, so a mistake in the name or the options is reported without
    // an attempt to delete.
    const SystemContext sys = TRY(image.newSystemContext());
    const Context ctx = global.commandTimeoutContext();
    return retry::IfNecessary(
        ctx, [&] { return reference->DeleteImage(ctx, sys); }, retryOpts);
  }
};

}  // namespace

CommandPtr deleteCmd(const globalOptions& global) {
  // Shared with the action below, as the merged flags point into this object and must find it when
  // the command line is parsed.
  auto opts = std::make_shared<deleteOptions>(global);
  auto command = std::make_unique<commandline::Command>();
  command->use = "delete [command options] IMAGE-NAME";
  command->short_text = "Delete image IMAGE-NAME";
  command->long_text = fmt::format(
      "Delete an \"IMAGE_NAME\" from a transport\nSupported transports:\n{}\nSee ferrik(1) section \"IMAGE "
      "NAMES\" for the expected format\n",
      Join(transports::ListNames(), ", "));
  command->example = "ferrik delete docker://registry.example/example/pause:latest";
  command->complete = autocompleteSupportedTransports;
  command->run = [opts](const commandline::Command&, const commandline::Arguments& arguments, Writer&) {
    return opts->run(arguments);
  };
  command->flags.Merge(opts->Flags());
  return command;
}

}  // namespace ferrik
