/*
 * Runs the program in a scratch home directory with a policy that accepts every image, and boils
 * the result down to a status and the two outputs, which Output and Failure then check or shorten.
 */
#include "tests/ferrik/ferrik.h"

#include <cstdlib>

#include "base/text.h"

Ferrik::Ferrik() {
  home.Run("mkdir -p .config/vantor run");
  home.Write(".config/vantor/policy.json", R"({"default": [{"type": "insecureAcceptAnything"}]})");
}

ProcessCommand Ferrik::Command(const std::vector<std::string>& arguments) const {
  ProcessCommand command{.program = FERRIK, .arguments = {"ferrik"}, .directory = home.Path()};
  command.arguments.insert(command.arguments.end(), arguments.begin(), arguments.end());
  // HOME leads the program to the policy written by the constructor.
  command.environment = {"HOME=" + home.Path(), "XDG_RUNTIME_DIR=" + home.Path("run"),
                         std::string("PATH=") + std::getenv("PATH")};
  return command;
}

Ferrik::Outcome Ferrik::Run(const std::vector<std::string>& arguments, std::string_view input) const {
  const ProcessOutput output =
      RunProcess(Context().WithTimeout(std::chrono::seconds(60)), Command(arguments), input).value();
  const ExitError* failed = output.status ? nullptr : output.status.error().As<ExitError>();
  return {failed ? failed->code : 0, output.out, output.err};
}

std::string Ferrik::Output(const std::vector<std::string>& arguments, std::string_view input) const {
  const Outcome outcome = Run(arguments, input);
  EXPECT_EQ(outcome.status, 0) << Join(arguments, " ") << "\n" << outcome.err;
  return outcome.out;
}

std::string Ferrik::Failure(const std::vector<std::string>& arguments, std::string_view input) const {
  const Outcome outcome = Run(arguments, input);
  // The line ' level=fatal msg="no such tag"' with status 1 becomes '1 "no such tag"'. Without
  // such a line nothing follows the status, which makes "0 " the sign of success.
  const std::string_view line = Cut(outcome.err, " level=fatal msg=").after;
  return fmt::format("{} {}", outcome.status, TrimSpace(line));
}
