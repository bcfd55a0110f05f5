#include "image/docker/config/helper.h"

#include "base/json.h"
#include "base/log.h"
#include "base/poll.h"
#include "base/process.h"
#include "base/text.h"

namespace docker::config {

namespace {

struct Credentials {
  std::string ServerURL, Username;
  ::Secret Secret;
  static constexpr auto JsonFields() {
    return std::tuple(Field("ServerURL", &Credentials::ServerURL), Field("Username", &Credentials::Username),
                      Field("Secret", &Credentials::Secret));
  }
};

constexpr std::string_view kTokenUser = "<token>";
constexpr int64_t kMostOutput = 16 << 20;

// Runs one action; the result is the trimmed standard output. Standard error is the user's, who may have to
// unlock the store.
Result<std::string> run(const Context& ctx, const std::string& helper, const std::string& action,
                        std::string_view input, std::string_view doing) {
  const std::string program = "docker-credential-" + helper;
  std::string output;
  const auto execute = [&]() -> Status {
    DescriptorPipe in = TRY(MakeDescriptorPipe()), out = TRY(MakeDescriptorPipe());
    Process process = TRY(Process::Start({.program = program,
                                          .arguments = {program, action},
                                          .in = in.read.Get(),
                                          .out = out.write.Get(),
                                          .err = STDERR_FILENO}));
    in.read = Fd(), out.write = Fd();
    // The program may leave without reading it all; its exit status tells.
    static_cast<void>(WriteAll(in.write.Get(), input));
    in.write = Fd();
    WaitingReader reader(ctx, std::move(out.read));
    const auto text = ReadAtMost(reader, kMostOutput);
    if (!text) {
      process.Kill();
      return text.error();
    }
    output = TrimSpace(*text);
    return process.Wait(ctx);
  };
  const Status status = execute();
  if (status) return output;
  if (output == ErrCredentialsNotFound.text) return ErrCredentialsNotFound;
  const bool named = output == "no credentials server URL" || output == "no credentials username";
  const Error cause = named ? Error(output) : status.error();
  // A program that fails after it has answered must not spread the secret through messages; what it said
  // before may tell why.
  return Errorf("error {} credentials - err: {}, out: `{}`", doing, Wrap(cause),
                TrimSpace(Cut(output, "{").before));
}

}  // namespace

Result<DockerAuthConfig> getCredsFromCredHelper(const Context& ctx, const std::string& helper,
                                                const std::string& registry) {
  const auto output = run(ctx, helper, "get", registry, "getting");
  if (!output) {
    if (!output.error().Is(ErrCredentialsNotFound)) return output.error();
    LogDebug("Not logged in to {} with credential helper {}", registry, helper);
    return DockerAuthConfig();
  }
  const Credentials found = TRY(json::Decode<Credentials>(*output));
  if (found.Username == kTokenUser) return DockerAuthConfig{.IdentityToken = found.Secret};
  return DockerAuthConfig{.Username = found.Username, .Password = found.Secret};
}

Status setCredsInCredHelper(const Context& ctx, const std::string& helper, const std::string& registry,
                            const std::string& username, const Secret& password) {
  const std::string input = json::Encode(Credentials{registry, username, password}) + "\n";
  TRY(run(ctx, helper, "store", input, "storing"));
  return {};
}

Status deleteCredsFromCredHelper(const Context& ctx, const std::string& helper, const std::string& registry) {
  const auto erased = run(ctx, helper, "erase", registry, "erasing");
  if (erased) return {};
  // Some programs have words of their own for a server that they don't know; what they have for it tells.
  const auto stored = getCredsFromCredHelper(ctx, helper, registry);
  if (stored && stored->Empty()) return ErrCredentialsNotFound;
  return erased.error();
}

Result<std::map<std::string, std::string>> listCredsInCredHelper(const Context& ctx,
                                                                 const std::string& helper) {
  using Servers = std::map<std::string, std::string>;
  auto output = run(ctx, helper, "list", "unused", "listing");
  if (!output && output.error().Is(ErrNotFound)) return Servers();
  return json::Decode<Servers>(TRY(std::move(output)));
}

}  // namespace docker::config
