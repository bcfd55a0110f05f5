// gpgme runs the GnuPG programs and talks to them through pipes. What is peculiar here:
//
// - The messages come from registries and may be compressed a thousandfold. What they say is collected by a
//   callback that stops GnuPG as soon as there is more of it than any signature has.
// - While a message is checked nobody is asked for a passphrase: one that is encrypted in place of signed
//   must not put a prompt on the user's screen.
#include "image/signature/mechanism.h"

#include <gpgme.h>

#include <algorithm>
#include <list>
#include <mutex>

#include "base/crypto.h"
#include "base/file.h"
#include "base/limits.h"
#include "base/poll.h"
#include "base/text.h"
#include "image/signature/common/errors.h"

namespace signature {

namespace {

using GpgContext = crypto::Owner<gpgme_context, gpgme_release>;
using GpgKey = crypto::Owner<_gpgme_key, gpgme_key_unref>;
using GpgData = crypto::Owner<gpgme_data, gpgme_data_release>;

std::string describe(gpgme_error_t error) {
  char text[256] = "";
  // The reentrant form writes to the local buffer; gpgme_strerror would use one that is shared
  // between threads.
  gpgme_strerror_r(error, text, sizeof text);
  return text;
}

Status check(gpgme_error_t error) {
  if (!error) return {};
  // A gpgme error holds its source beside its code, so the code has to be taken out before it is
  // compared. Only zero as a whole means success.
  if (gpgme_err_code(error) == GPG_ERR_INV_ENGINE) return Errorf("{}: is GnuPG installed?", describe(error));
  return Error(describe(error));
}

Result<GpgContext> newGPGMEContext(const std::string& directory) {
  static std::once_flag once;
  // gpgme wants this call before others, to initialize itself; contexts may be made from several
  // threads, so it is made exactly once. The null asks for no particular version.
  std::call_once(once, [] { gpgme_check_version(nullptr); });
  gpgme_ctx_t created = nullptr;
  TRY(check(gpgme_new(&created)));
  // Owned from here on, so that a failure in one of the next steps releases the context.
  GpgContext context(created);
  TRY(check(gpgme_set_protocol(created, GPGME_PROTOCOL_OpenPGP)));
  if (!directory.empty()) {
    // The null keeps the default GnuPG program; only its home directory, and with it the set of
    // keys, is replaced.
    TRY(check(gpgme_ctx_set_engine_info(created, GPGME_PROTOCOL_OpenPGP, nullptr, directory.c_str())));
  }
  gpgme_set_armor(created, 0);
  gpgme_set_textmode(created, 0);
  return context;
}

// The text must outlive the result.
Result<GpgData> input(std::string_view text) {
  gpgme_data_t data = nullptr;
  // The final 0 tells gpgme to refer to the text in place and not to copy it.
  TRY(check(gpgme_data_new_from_mem(&data, text.data(), text.size(), 0)));
  return GpgData(data);
}

// Collects what GnuPG writes, and stops it beyond the limit.
class Output {
 public:
  // gpgme keeps the addresses of the callbacks and of this object, so an Output must neither move
  // nor go away before the data made here. Callers declare it first for that reason.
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
    // Tested before appending, so the text never grows past the limit: a chunk that fills it
    // exactly is kept, one that goes a byte beyond is refused whole. The -1 makes gpgme end the
    // operation with an error, and the flag lets Verify tell this failure from others.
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

// Waits for GnuPG in the place of gpgme, which hears of a cancelled operation only when GnuPG says something.
// That may be waiting for a passphrase.
class Operation {
 public:
  // Has to exist before the operation is started, because gpgme registers its descriptors through
  // these callbacks. They hold the address of this object, which therefore must stay where it is.
  explicit Operation(gpgme_ctx_t gpg) : gpg_(gpg) {
    gpgme_io_cbs callbacks{
        .add = add, .add_priv = this, .remove = remove, .event = event, .event_priv = this};
    gpgme_set_io_cbs(gpg, &callbacks);
  }
  ~Operation() {
    // No result yet means that the start or the waiting failed, so GnuPG may still be running. It
    // is cancelled while the callbacks are installed and the list of watches is alive, since gpgme
    // may use both in doing so; only then are they taken away.
    if (!error_) gpgme_cancel(gpg_);
    gpgme_set_io_cbs(gpg_, nullptr);
  }

  // The error of the operation that was started, or the context's.
  Result<gpgme_error_t> Finish(const Context& ctx) {
    const Poller poller(ctx);
    // The value 0 is a result too: error_ without a value means unfinished, with 0 it means
    // success. When Wait fails, this returns with error_ unset and the destructor cancels.
    while (!error_) {
      std::vector<pollfd> waiting;
      for (const Watch& watch : watches_) waiting.push_back({watch.fd, watch.events, 0});
      TRY(poller.Wait(waiting));
      // The loop goes over the snapshot that was polled, not over the list, and looks each
      // descriptor up again: a watch that an earlier call removed is simply not found.
      for (const pollfd& ready : waiting) {
        // Each call may remove others.
        const auto watch = std::find_if(watches_.begin(), watches_.end(),
                                        [&](const Watch& w) { return w.fd == ready.fd && ready.revents; });
        if (watch != watches_.end()) watch->call(watch->data, watch->fd);
      }
    }
    return *error_;
  }

 private:
  struct Watch {
    Operation* operation;
    int fd;
    short events;
    gpgme_io_cb_t call;
    void* data;
  };

  // The address of the new element becomes the tag by which gpgme later removes it. That works
  // because a std::list never moves its elements; in a vector the next addition could invalidate
  // the tags.
  static gpgme_error_t add(void* self, int fd, int reads, gpgme_io_cb_t call, void* data, void** tag) {
    auto* const operation = static_cast<Operation*>(self);
    const short events = reads ? POLLIN : POLLOUT;
    *tag = &operation->watches_.emplace_back(Watch{operation, fd, events, call, data});
    return 0;
  }
  static void remove(void* tag) {
    static_cast<Watch*>(tag)->operation->watches_.remove_if([&](const Watch& w) { return &w == tag; });
  }
  static void event(void* self, gpgme_event_io_t type, void* data) {
    // gpgme reports other events here as well, but only this one ends the loop in Finish.
    if (type != GPGME_EVENT_DONE) return;
    const auto& done = *static_cast<gpgme_io_event_done_data*>(data);
    // An error of the engine as such goes before one of the operation; if both are 0, that 0 is
    // stored and marks success.
    static_cast<Operation*>(self)->error_ = done.err ? done.err : done.op_err;
  }

  const gpgme_ctx_t gpg_;
  std::list<Watch> watches_;  // gpgme knows them by their addresses
  std::optional<gpgme_error_t> error_;
};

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
    // A second question means that the passphrase was wrong. The same answer would not help, so
    // the operation is given up.
    if (was_bad) return gpgme_error(GPG_ERR_CANCELED);
    // GnuPG reads the passphrase up to a line break, so one is added. The joined text is again a
    // Secret.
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
  // The 1 restricts the search to secret keys: a key of which only the public half is present
  // counts as not found.
  const gpgme_error_t lookup = gpgme_get_key(gpg, key_identity.c_str(), &found, 1);
  const GpgKey key(found);
  if (gpgme_err_code(lookup) == GPG_ERR_EOF) return Errorf("key {} not found", Quote(key_identity));
  if (gpgme_err_code(lookup) == GPG_ERR_INV_VALUE) {
    return Errorf("key {} is too short: give its fingerprint, or at least 8 characters of its name",
                  Quote(key_identity));
  }
  TRY(check(lookup));

  const GpgData data = TRY(input(text));
  Output output;
  const GpgData signed_message = TRY(output.Data());
  if (!passphrase.Empty()) {
    state_->passphrase = passphrase;
    // The callback gets the address of the State and not of the mechanism. The State stays in
    // place on the heap when the mechanism is moved. Without loopback mode GnuPG would ask through
    // its own prompt and not through the callback.
    gpgme_set_passphrase_cb(gpg, State::givePassphrase, state_.get());
    TRY(check(gpgme_set_pinentry_mode(gpg, GPGME_PINENTRY_MODE_LOOPBACK)), "setting gpgme pinentry mode");
  }
  // Signers stay with the context from one call to the next. Without clearing them a second Sign
  // with another key would produce a message with two signatures, which Verify refuses.
  gpgme_signers_clear(gpg);
  TRY(check(gpgme_signers_add(gpg, key.get())));
  // Declared after the data objects and so destroyed before them: a cancelled operation is over
  // before its buffers are released.
  Operation signing(gpg);
  TRY(check(gpgme_op_sign_start(gpg, data.get(), signed_message.get(), GPGME_SIG_MODE_NORMAL)));
  // The inner TRY is for waiting that failed, the outer check for what GnuPG made of the
  // operation.
  TRY(check(TRY(signing.Finish(ctx))));
  return std::move(output).Take();
}

Result<SigningMechanism::Verified> SigningMechanism::Verify(const Context& ctx, std::string_view message) {
  const gpgme_ctx_t gpg = state_->gpg.get();
  const GpgData data = TRY(input(message));
  Output output;
  const GpgData contents = TRY(output.Data());
  const gpgme_pinentry_mode_t asking = gpgme_get_pinentry_mode(gpg);
  TRY(check(gpgme_set_pinentry_mode(gpg, GPGME_PINENTRY_MODE_ERROR)));
  // The status is kept and not returned at once, so that the pinentry mode is restored on failure
  // too. The inner scope also ends the Operation before the context is used again.
  const auto verify = [&]() -> Status {
    Operation verifying(gpg);
    TRY(check(gpgme_op_verify_start(gpg, data.get(), nullptr, contents.get())));
    return check(TRY(verifying.Finish(ctx)));
  };
  Status verified = verify();
  TRY(check(gpgme_set_pinentry_mode(gpg, asking)));
  // Comes before the general status: stopping the output makes the operation fail as well, and
  // that plain gpgme error would hide the InvalidSignatureError.
  if (output.TooLarge()) {
    return Refuse<InvalidSignatureError>("the signed text exceeds the maximum allowed size of {} bytes",
                                         limits::kManifest);
  }
  TRY(verified);

  int count = 0;
  const gpgme_verify_result_t result = gpgme_op_verify_result(gpg);
  // The result belongs to the context and lasts until its next operation, so all that is needed is
  // taken from it here. A message without signatures gives 0 and is refused like one with two.
  for (gpgme_signature_t s = result ? result->signatures : nullptr; s; s = s->next) ++count;
  if (count != 1) return Refuse<InvalidSignatureError>("Unexpected GPG signature count {}", count);
  const _gpgme_signature& s = *result->signatures;
  // Each of these alone is enough to refuse. An unknown or undefined validity passes, because it
  // speaks of trust in the key and not of the signature.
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
  // An exact match wins and needs no lookup. Say B is a subkey of A: with B accepted the answer is
  // B; with only A accepted, B is looked up, the key that has it lists A first, and the answer is
  // A.
  if (among(signer)) return signer;
  // GnuPG lists a subkey only below the primary key that has vouched for it, and that it has vouched for.
  gpgme_key_t found = nullptr;
  const gpgme_error_t lookup = gpgme_get_key(state_->gpg.get(), signer.c_str(), &found, 0);
  const GpgKey key(found);
  // A failed lookup gives the same answer as a signer that is not accepted. The first entry in
  // gpgme's list of subkeys is the primary key itself.
  if (lookup || !key->subkeys || !key->subkeys->fpr) return std::nullopt;
  const std::string primary = key->subkeys->fpr;
  return among(primary) ? std::optional(primary) : std::nullopt;
}

// A friend of SigningMechanism, so that the functions below can build one around a State without
// making its constructor public.
struct MechanismMaker {
  // An empty directory means the user's.
  static Result<SigningMechanism> Make(std::optional<TemporaryDirectory> home) {
    auto state = std::make_unique<SigningMechanism::State>();
    // The path is read before the directory is moved into the State. If no context can be made,
    // the directory is still owned by the parameter and goes with it.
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
      // A non-zero result marks a key that could not be imported; it is left out without failing
      // the others. Fingerprints are appended as they come, with no search for duplicates.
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
  // The first text that gpgme fails to import ends the whole, and the mechanism made so far goes
  // with its keys. An empty list gives a mechanism that knows no keys.
  for (const std::string& blob : key_blobs) TRY(MechanismMaker::Import(mechanism, blob, imported));
  return EphemeralMechanism{std::move(mechanism), std::move(imported)};
}

}  // namespace signature
