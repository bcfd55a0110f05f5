#include "mirkal/keywrap/gpg_client.h"

#include "base/file.h"
#include "base/process.h"
#include "base/regexp.h"
#include "base/task.h"
#include "base/text.h"

namespace mirkal::keywrap {

namespace {

const regexp::Regexp kUserId = regexp::Delayed(R"(uid\s+\[.*\]\s.*\s<(.+)>)");

// GnuPG takes 8 or 16 digits for a key ID and nothing between, so one that begins with a zero keeps it.
std::string idText(uint64_t key_id) {
  return key_id >> 32 ? fmt::format("0x{:016x}", key_id) : fmt::format("0x{:08x}", key_id);
}

// As it is written in programs: 0x1f, 0b11, 0o17, 017 or 17.
std::optional<uint64_t> keyIdOf(std::string_view text) {
  const std::string lower = ToLower(text);
  const std::string_view digits = lower;
  const auto number = [&](size_t skip, int base) -> std::optional<uint64_t> {
    const auto value = ParseInteger<uint64_t>(digits.substr(skip), base);
    return value ? std::optional(*value) : std::nullopt;
  };
  if (digits.starts_with("0x")) return number(2, 16);
  if (digits.starts_with("0b")) return number(2, 2);
  if (digits.starts_with("0o")) return number(2, 8);
  if (digits.size() > 1 && digits[0] == '0') return number(1, 8);
  return number(0, 10);
}

}  // namespace

GPGVersion GuessGPGVersion(const Context& ctx) {
  for (const auto& [program, version] :
       {std::pair("gpg2", GPGVersion::k2), std::pair("gpg", GPGVersion::k1)}) {
    const auto output = RunProcess(ctx, {.program = program, .arguments = {program, "--version"}});
    if (output && output->status) return version;
  }
  return GPGVersion::kUndetermined;
}

Result<GPGClient> GPGClient::New(const Context& ctx, std::string_view version, std::string home) {
  const GPGVersion found = version == "v1"   ? GPGVersion::k1
                           : version == "v2" ? GPGVersion::k2
                                             : GuessGPGVersion(ctx);
  if (found == GPGVersion::kUndetermined) return Errorf("unable to determine GPG version");
  return GPGClient(found, std::move(home));
}

Result<std::string> GPGClient::run(const Context& ctx, std::vector<std::string> arguments,
                                   int passphrase) const {
  const std::string program = version_ == GPGVersion::k2 ? "gpg2" : "gpg";
  const std::string path = TRY(LookPath(program));
  ProcessCommand command{.program = path, .arguments = {program}};
  if (!home_.empty()) command.arguments.insert(command.arguments.end(), {"--homedir", home_});
  command.arguments.insert(command.arguments.end(), arguments.begin(), arguments.end());
  if (passphrase >= 0) command.extra = {passphrase};
  ProcessOutput output = TRY(RunProcess(ctx, command));
  if (!output.status) return Errorf("error from {}: {}", command.program, output.err);
  return std::move(output.out);
}

Result<std::string> GPGClient::ReadGPGPubRingFile(const Context& ctx) const {
  return run(ctx, {"--batch", "--export"});
}

Result<Secret> GPGClient::GetGPGPrivateKey(const Context& ctx, uint64_t key_id,
                                           const Secret& passphrase) const {
  if (version_ == GPGVersion::k1) {
    return Secret(TRY(run(ctx, {"--batch", "--export-secret-key", idText(key_id)})));
  }
  DescriptorPipe pipe = TRY(MakeDescriptorPipe(), "could not create pipe");
  // Beside the program, as a pipe holds only so much. It ends when the read end is closed, also by failure.
  Task writer([fd = std::move(pipe.write), &passphrase]() -> Status {
    return WriteAll(fd.Get(), passphrase.Reveal());
  });
  TRY(writer.Started());
  const Fd read = std::move(pipe.read);
  return Secret(TRY(run(ctx,
                        {"--pinentry-mode", "loopback", "--batch", "--passphrase-fd", "3",
                         "--export-secret-key", idText(key_id)},
                        read.Get())));
}

Result<std::string> GPGClient::GetKeyDetails(const Context& ctx, uint64_t key_id) const {
  return run(ctx, {"-k", idText(key_id)});
}

Result<std::string> GPGClient::GetSecretKeyDetails(const Context& ctx, uint64_t key_id) const {
  return run(ctx, {"-K", idText(key_id)});
}

std::vector<std::string> GPGClient::ResolveRecipients(const Context& ctx,
                                                      std::vector<std::string> recipients) const {
  for (std::string& recipient : recipients) {
    const auto key_id = keyIdOf(recipient);
    if (!key_id) continue;
    const auto details = GetKeyDetails(ctx, *key_id);
    if (!details) continue;
    if (const auto match = kUserId.FindStringSubmatch(*details)) recipient = (*match)[1];
  }
  return recipients;
}

}  // namespace mirkal::keywrap
