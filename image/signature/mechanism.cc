// gpgme runs the GnuPG programs and talks to them through pipes. What is peculiar here:
//
// - The messages come from registries and may be compressed a thousandfold. What they say is collected by a
//   callback that stops GnuPG as soon as there is more of it than any signature has.
// - While a message is checked nobody is asked for a passphrase: one that is encrypted in place of signed
// must
//   not put a prompt on the user's screen.
#include "image/signature/mechanism.h"

#include <gpgme.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "base/crypto.h"
#include "base/file.h"
#include "base/limits.h"
#include "base/task.h"
#include "base/text.h"
#include "image/signature/errors.h"

namespace signature {

namespace {

using GpgContext = crypto::Owner<gpgme_context, gpgme_release>;
using GpgKey = crypto::Owner<_gpgme_key, gpgme_key_unref>;
using GpgData = crypto::Owner<gpgme_data, gpgme_data_release>;

std::string describe(gpgme_error_t error) {
  char text[256] = "";
  gpgme_strerror_r(error, text, sizeof text);
  return text;
}

Status check(gpgme_error_t error) {
  if (!error) return {};
  if (gpgme_err_code(error) == GPG_ERR_INV_ENGINE) return Errorf("{}: is GnuPG installed?", describe(error));
  return Error(describe(error));
}

Result<GpgContext> newGPGMEContext(const std::string& directory) {
  static std::once_flag once;
  std::call_once(once, [] { gpgme_check_version(nullptr); });
  gpgme_ctx_t created = nullptr;
  TRY(check(gpgme_new(&created)));
  GpgContext context(created);
  TRY(check(gpgme_set_protocol(created, GPGME_PROTOCOL_OpenPGP)));
  if (!directory.empty()) {
    TRY(check(gpgme_ctx_set_engine_info(created, GPGME_PROTOCOL_OpenPGP, nullptr, directory.c_str())));
  }
  gpgme_set_armor(created, 0);
  gpgme_set_textmode(created, 0);
  return context;
}

// The text must outlive the result.
Result<GpgData> input(std::string_view text) {
  gpgme_data_t data = nullptr;
  TRY(check(gpgme_data_new_from_mem(&data, text.data(), text.size(), 0)));
  return GpgData(data);
}

// Collects what GnuPG writes, and stops it beyond the limit.
class Output {
 public:
  Result<GpgData> Data() {
    gpgme_data_t data = nullptr;
    TRY(check(gpgme_data_new_from_cbs(&data, &callbacks_, this)));
    return GpgData(data);
  }
  bool TooLarge() const { return too_large_; }
  std::string Take() && { return std::move(text_); }

 private:
  static ssize_t write(void* self, const void* bytes, size_t size) {
    Output& output = *static_cast<Output*>(self);
    if (output.text_.size() + size > static_cast<size_t>(limits::kManifest)) {
      output.too_large_ = true;
      errno = EFBIG;
      return -1;
    }
    output.text_.append(static_cast<const char*>(bytes), size);
    return static_cast<ssize_t>(size);
  }

  gpgme_data_cbs callbacks_{.read = nullptr, .write = write, .seek = nullptr, .release = nullptr};
  std::string text_;
  bool too_large_ = false;
};

// The error of an operation that ends early when the context does.
template <class Operation>
Result<gpgme_error_t> run(const Context& ctx, gpgme_ctx_t gpg, Operation operation) {
  TRY(ctx.Check());
  std::mutex mutex;
  std::condition_variable_any changed;
  bool done = false;
  Task watcher([&]() -> Status {
    std::unique_lock lock(mutex);
    if (ctx.Wait(changed, lock, [&] { return done; })) return {};
    // More than once: an operation that is just about to begin forgets it.
    do {
      gpgme_cancel_async(gpg);
    } while (!changed.wait_for(lock, std::chrono::milliseconds(100), [&] { return done; }));
    return {};
  });
  const gpgme_error_t error = operation();
  {
    const std::lock_guard lock(mutex);
    done = true;
  }
  changed.notify_all();
  TRY(watcher.Join());
  if (error) TRY(ctx.Check());
  return error;
}

std::string describe(const _gpgme_signature& s) {
  return fmt::format(
      "{{Summary: {:#x}, Fingerprint: {}, Status: {}, Timestamp: {}, ExpTimestamp: {}, WrongKeyUsage: {}, "
      "PKATrust: {}, ChainModel: {}, Validity: {}, ValidityReason: {}, PubkeyAlgo: {}, HashAlgo: {}}}",
      static_cast<unsigned>(s.summary), Quote(s.fpr ? s.fpr : ""), Quote(describe(s.status)), s.timestamp,
      s.exp_timestamp, s.wrong_key_usage != 0, static_cast<unsigned>(s.pka_trust), s.chain_model != 0,
      static_cast<int>(s.validity), Quote(describe(s.validity_reason)), static_cast<int>(s.pubkey_algo),
      static_cast<int>(s.hash_algo));
}

}  // namespace

struct SigningMechanism::State {
  ~State() { gpg.reset(); }  // before its directory goes

  std::optional<TemporaryDirectory> home;  // absent: the user's
  GpgContext gpg;
  Secret passphrase;  // GnuPG asks for it whenever it signs

  static gpgme_error_t givePassphrase(void* self, const char*, const char*, int was_bad, int fd) {
    if (was_bad) return gpgme_error(GPG_ERR_CANCELED);
    const Secret line(static_cast<State*>(self)->passphrase.Reveal() + "\n");
    return WriteAll(fd, line.Reveal()) ? 0 : gpgme_error(GPG_ERR_CANCELED);
  }
};

SigningMechanism::SigningMechanism(std::unique_ptr<State> state) : state_(std::move(state)) {}
SigningMechanism::SigningMechanism(SigningMechanism&&) noexcept = default;
SigningMechanism& SigningMechanism::operator=(SigningMechanism&&) noexcept = default;
SigningMechanism::~SigningMechanism() = default;

Result<std::string> SigningMechanism::Sign(const Context& ctx, std::string_view text,
                                           const std::string& key_identity, const Secret& passphrase) {
  const gpgme_ctx_t gpg = state_->gpg.get();
  gpgme_key_t found = nullptr;
  const gpgme_error_t lookup =
      TRY(run(ctx, gpg, [&] { return gpgme_get_key(gpg, key_identity.c_str(), &found, 1); }));
  const GpgKey key(found);
  if (gpgme_err_code(lookup) == GPG_ERR_EOF) return Errorf("key {} not found", Quote(key_identity));
  TRY(check(lookup));

  const GpgData data = TRY(input(text));
  Output output;
  const GpgData signed_message = TRY(output.Data());
  if (!passphrase.Empty()) {
    state_->passphrase = passphrase;
    gpgme_set_passphrase_cb(gpg, State::givePassphrase, state_.get());
    TRY(check(gpgme_set_pinentry_mode(gpg, GPGME_PINENTRY_MODE_LOOPBACK)), "setting gpgme pinentry mode");
  }
  gpgme_signers_clear(gpg);
  TRY(check(gpgme_signers_add(gpg, key.get())));
  TRY(check(TRY(run(ctx, gpg, [&] {
    return gpgme_op_sign(gpg, data.get(), signed_message.get(), GPGME_SIG_MODE_NORMAL);
  }))));
  return std::move(output).Take();
}

Result<SigningMechanism::Verified> SigningMechanism::Verify(const Context& ctx, std::string_view message) {
  const gpgme_ctx_t gpg = state_->gpg.get();
  const GpgData data = TRY(input(message));
  Output output;
  const GpgData contents = TRY(output.Data());
  const gpgme_pinentry_mode_t asking = gpgme_get_pinentry_mode(gpg);
  TRY(check(gpgme_set_pinentry_mode(gpg, GPGME_PINENTRY_MODE_ERROR)));
  auto checked = run(ctx, gpg, [&] { return gpgme_op_verify(gpg, data.get(), nullptr, contents.get()); });
  TRY(check(gpgme_set_pinentry_mode(gpg, asking)));
  if (output.TooLarge()) {
    return Refuse<InvalidSignatureError>("the signed text exceeds the maximum allowed size of {} bytes",
                                         limits::kManifest);
  }
  TRY(check(TRY(std::move(checked))));

  int count = 0;
  const gpgme_verify_result_t result = gpgme_op_verify_result(gpg);
  for (gpgme_signature_t s = result ? result->signatures : nullptr; s; s = s->next) ++count;
  if (count != 1) return Refuse<InvalidSignatureError>("Unexpected GPG signature count {}", count);
  const _gpgme_signature& s = *result->signatures;
  if (s.status || s.validity == GPGME_VALIDITY_NEVER || s.validity_reason || s.wrong_key_usage || !s.fpr) {
    return Refuse<InvalidSignatureError>("Invalid GPG signature: {}", describe(s));
  }
  return Verified{.contents = std::move(output).Take(), .key_identity = s.fpr};
}

std::optional<std::string> SigningMechanism::AcceptedIdentity(const std::string& signer,
                                                              const std::vector<std::string>& accepted) {
  const auto among = [&](const std::string& fingerprint) {
    return std::find(accepted.begin(), accepted.end(), fingerprint) != accepted.end();
  };
  if (among(signer)) return signer;
  // GnuPG lists a subkey only below the primary key that has vouched for it, and that it has vouched for.
  gpgme_key_t found = nullptr;
  const gpgme_error_t lookup = gpgme_get_key(state_->gpg.get(), signer.c_str(), &found, 0);
  const GpgKey key(found);
  if (lookup || !key->subkeys || !key->subkeys->fpr) return std::nullopt;
  const std::string primary = key->subkeys->fpr;
  return among(primary) ? std::optional(primary) : std::nullopt;
}

struct MechanismMaker {
  // An empty directory means the user's.
  static Result<SigningMechanism> Make(std::optional<TemporaryDirectory> home) {
    auto state = std::make_unique<SigningMechanism::State>();
    state->gpg = TRY(newGPGMEContext(home ? home->Path() : ""));
    state->home = std::move(home);
    return SigningMechanism(std::move(state));
  }

  static Status Import(SigningMechanism& mechanism, std::string_view blob,
                       std::vector<std::string>& imported) {
    const gpgme_ctx_t gpg = mechanism.state_->gpg.get();
    const GpgData data = TRY(input(blob));
    TRY(check(gpgme_op_import(gpg, data.get())));
    const gpgme_import_result_t result = gpgme_op_import_result(gpg);
    for (gpgme_import_status_t key = result ? result->imports : nullptr; key; key = key->next) {
      if (!key->result && key->fpr) imported.push_back(key->fpr);
    }
    return {};
  }
};

Result<SigningMechanism> NewGPGSigningMechanism() { return MechanismMaker::Make(std::nullopt); }

Result<EphemeralMechanism> NewEphemeralGPGSigningMechanism(const std::vector<std::string>& key_blobs) {
  SigningMechanism mechanism =
      TRY(MechanismMaker::Make(TRY(TemporaryDirectory::New("", "vantor-ephemeral-gpg-"))));
  std::vector<std::string> imported;
  for (const std::string& blob : key_blobs) TRY(MechanismMaker::Import(mechanism, blob, imported));
  return EphemeralMechanism{std::move(mechanism), std::move(imported)};
}

}  // namespace signature
