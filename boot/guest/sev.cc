// Finds out whether this is an AMD confidential guest and whether its hypervisor can be trusted as far as it
// must be, and changes the state of memory pages. Whatever does not add up ends the guest.
#include "boot/guest/ghcb.h"
#include "boot/lib/hw.h"

namespace boot {

// Copy of the status MSR taken by sev_guest_setup. Zero means no such guest, and snp_active and
// verify_cbit_64 go by it.
INITIALISED uint64_t sev_status_bits = 0;

// Also used by the 32-bit check.
extern "C" {
// Holds the random number that verify_cbit_64 writes through the present mapping and reads back
// through the new tables.
uint64_t cbit_check_word;
}

namespace {

constexpr uint32_t kSevLeaf = 0x8000001f;
constexpr uint64_t kSev = 1, kSevEs = 2, kSevSnp = 4;
// Comes to 0x24387. An SNP guest with a status bit outside this mask is stopped by
// check_snp_features.
constexpr uint64_t kSupportedFeatures =
    kSev | kSevEs | kSevSnp | 1 << 7 | 1 << 8 | 1 << 9 | 1 << 14 | 1 << 17;

// Laid directly over memory that the firmware filled in, so the order and width of the members are
// fixed.
struct cc_blob {
  uint32_t magic;
  uint16_t version, reserved_1;
  uint64_t secrets;
  uint32_t secrets_size, reserved_2;
  uint64_t cpuid_table;
  uint32_t cpuid_table_size, reserved_3;
};
static_assert(sizeof(cc_blob) == 40);
constexpr uint32_t kBlobMagic = 0x45444d41;  // "AMDE"
constexpr efi_guid kBlobTable{0x067b1f5f, 0xcf26, 0x44c5, {0x85, 0x54, 0x93, 0xd7, 0x77, 0x91, 0x2d, 0x42}};

// The highest extended leaf is asked for first, as the answer to a leaf above it would say nothing
// about SEV.
bool processor_has_sev() { return hw::cpuid(0x80000000).eax >= kSevLeaf && hw::cpuid(kSevLeaf).eax & 2; }

// ---- What the firmware handed over --------------------------------------------------------------

uint64_t blob_address(const boot_params* params) {
  uint64_t array;
  uint32_t count;
  // The EFI configuration table goes before the setup_data list. A zero address in either counts
  // as no blob, and the search goes on.
  if (efi_config_table_array(params, &array, &count) == 0)
    if (const uint64_t blob = efi_find_config_table(params, array, count, kBlobTable)) return blob;
  // The list ends at a next of zero. A matching node holds a 32-bit address right behind its
  // header.
  for (uint64_t at = params->hdr.setup_data; at; at = hw::at<setup_data>(at).next) {
    if (hw::at<setup_data>(at).type != kSetupCcBlob) continue;
    if (const uint32_t blob = hw::at<uint32_t>(at + sizeof(setup_data))) return blob;
  }
  return 0;
}

// No blob is no error and gives zero, but a blob without the right magic ends the guest.
uint64_t locate_cc_blob(const boot_params* params) {
  const uint64_t blob = blob_address(params);
  if (blob && hw::at<cc_blob>(blob).magic != kBlobMagic) ghcb_terminate(kGeneral, kSnpUnsupported);
  return blob;
}

// ---- What the hypervisor can do -----------------------------------------------------------------

void negotiate_protocol() {
  const uint64_t answer = ghcb_msr_request(kMsrSevInfo);
  // The top 16 bits are the highest version on offer and the 16 below them the lowest. An offer of
  // 1 to 5 settles on 2, one of 1 to 1 on 1, and 3 to 5 ends the guest.
  const uint16_t highest = answer >> 48, lowest = answer >> 32;
  if (!answer || highest < 1 || lowest > 2) ghcb_terminate(kGeneral, kNoCommonProtocol);
  ghcb_protocol_version = highest < 2 ? highest : 2;
}

// Must run after negotiate_protocol, because the version decides whether the features may be asked
// for at all.
void require_snp_support() {
  constexpr uint64_t kHypervisorSupportsSnp = 1 << 12, kVmpl1WithoutPermissions = 1;
  if (ghcb_protocol_version < 2) ghcb_terminate(kGeneral, kSnpUnsupported);
  if (!(ghcb_msr_request(kMsrFeatures) & kHypervisorSupportsSnp)) ghcb_terminate(kGeneral, kSnpUnsupported);
  // Only the most privileged level may take rights from a lower one.
  if (hw::rmpadjust(address_of(&ghcb_page), false, kVmpl1WithoutPermissions)) ghcb_terminate(kSnp, kNotVmpl0);
}

// ---- Pages --------------------------------------------------------------------------------------

enum page_state : uint64_t { kPrivate = 1, kShared = 2 };

// The request code fills the low 12 bits, so the address must be page-aligned. For page 0x1000
// made private the state adds 0x0010000000000000. A non-zero upper half of the answer is an error.
void request_page_state(uint64_t address, page_state state) {
  const uint64_t answer = ghcb_msr_request(address | uint64_t{state} << 52 | kMsrPageState);
  if (!answer || answer >> 32) ghcb_terminate(kSnp, kPageStateFailed);
}

// A page that already was in the state asked for is one that the hypervisor has exchanged.
bool is_done(const hw::PvalidateResult& result) { return result.code == 0 && !result.unchanged; }

void validate_page(uint64_t address, bool validate) {
  if (!is_done(hw::pvalidate(address, false, validate))) ghcb_terminate(kSnp, kPvalidateFailed);
}

// The hypervisor has to assign the page before the guest can validate it; make_page_shared goes
// the opposite way.
void accept_page(uint64_t address) {
  request_page_state(address, kPrivate);
  validate_page(address, true);
}

int change_page_flags(uint64_t address, uint64_t set, uint64_t clear) {
  uint64_t* entry = small_page_entry(address);
  if (!entry) return kErrNoMemory;
  // Callers pass bits in only one of `set` and `clear`, so a non-zero `clear` in this branch means
  // that the page becomes shared. That happens while the entry still maps it as private; the way
  // back validates only after the entry has the encryption bit.
  if ((set | clear) & cbit_mask) {
    hw::flush_cache_page(address);
    if (clear) make_page_shared(align_down(address, kPage));
  }
  *entry = (*entry | set) & ~clear;
  if (set & cbit_mask) make_page_private(align_down(address, kPage));
  // Reloading CR3 drops the old translation, which would otherwise go on being used with the
  // former flags.
  hw::write_cr3(top_level_table);
  return 0;
}

// Shared with the hypervisor, hence the fixed layout: 8 bytes of header and 64 entries of 8 make
// 520. `current` and `last` are both inclusive indices.
struct page_state_request {
  static constexpr int kEntries = 64;
  static constexpr uint64_t kTwoMegabytes = uint64_t{1} << 56;
  uint16_t current, last;
  uint32_t reserved;
  uint64_t entries[kEntries];
};
static_assert(sizeof(page_state_request) == 520);

// Describes as much of the range as fits and returns where it stopped, so the caller loops. It
// needs start < end, as `last` is count - 1, and an aligned start, as its low bits go into the
// entry. From 0x1000 to 0x400000 come 511 small pages up to 0x200000 and then one large one.
uint64_t fill_request(page_state_request* request, uint64_t start, uint64_t end) {
  mem_fill(request, 0, sizeof(*request));
  int count = 0;
  for (; start < end && count < page_state_request::kEntries; ++count) {
    const bool large = start % kLargePage == 0 && end - start >= kLargePage;
    request->entries[count] =
        start | uint64_t{kPrivate} << 52 | (large ? page_state_request::kTwoMegabytes : 0);
    start += large ? kLargePage : kPage;
  }
  request->last = count - 1;
  return start;
}

// The hypervisor may do a part at a time; it moves `current` on and must not touch anything else.
void send_request(const page_state_request& request) {
  ghcb* page = active_ghcb;
  ghcb_clear(page);
  memcpy(page->shared_buffer, &request, sizeof(request));
  // The hypervisor can write here at any time. Volatile makes each read below happen once, so the
  // values checked are the values used.
  auto* shared = reinterpret_cast<const volatile page_state_request*>(page->shared_buffer);
  uint16_t current = request.current, last = request.last;
  while (current <= last) {
    ghcb_set(page, &ghcb::scratch, address_of(page->shared_buffer));
    ghcb_fault fault;
    const ghcb_result result = ghcb_hypercall(page, &fault, kExitPageState, 0, 0);
    // Both indices are compared with private copies: `last` may not grow and `current` may not go
    // back. The loop ends once `current` has passed `last`.
    const uint16_t new_current = shared->current, new_last = shared->last;
    if (result != kGhcbDone || page->exit_info_2 || shared->reserved || new_last > last ||
        new_current < current)
      ghcb_terminate(kSnp, kPageStateFailed);
    current = new_current;
    last = new_last;
  }
}

void validate_entry(uint64_t entry) {
  constexpr uint32_t kSizeMismatch = 6;
  // Keeps bits 12 to 51, which drops the page state and the size flag.
  const uint64_t address = entry & 0xffffffffff000;
  const bool large = entry & page_state_request::kTwoMegabytes;
  if (!large) return validate_page(address, true);
  const hw::PvalidateResult result = hw::pvalidate(address, true, true);
  // A size mismatch means that the hypervisor backs the range with small pages, so the 512 of them
  // are validated one by one. Another failure, or a page found unchanged, ends the guest.
  if (result.code != kSizeMismatch) {
    if (!is_done(result)) ghcb_terminate(kSnp, kPvalidateFailed);
    return;
  }
  for (uint64_t offset = 0; offset < kLargePage; offset += kPage) validate_page(address + offset, true);
}

}  // namespace

void sev_guest_setup(boot_params* params) {
  // Cleared before anything else, so that a value left by the boot loader cannot pass for a blob
  // found here.
  if (params) params->cc_blob_address = 0;
  if (!processor_has_sev()) return;
  const uint64_t blob = params ? locate_cc_blob(params) : 0;
  if (blob) {
    const cc_blob& record = hw::at<cc_blob>(blob);
    load_cpuid_table(record.cpuid_table, record.cpuid_table_size);
    params->cc_blob_address = blob;
    // From here on CPUID is answered from that table.
    if (!processor_has_sev()) boot_fatal("SEV-SNP support indicated by CC blob, but not CPUID.");
  }

  // Read only after CPUID has reported SEV, since a processor without this MSR would raise a
  // fault.
  sev_status_bits = hw::read_msr(kSevStatusMsr);
  if (!(sev_status_bits & kSev)) return;
  if (sev_status_bits & kSevEs) negotiate_protocol();
  if (snp_active()) require_snp_support();
  // A blob announces SNP; a status register that denies it is a contradiction, and the guest does
  // not go on.
  if (blob && !snp_active()) boot_fatal("SEV-SNP supported indicated by CC blob, but not SEV status MSR.");
  // The low six bits of EBX are the position of the encryption bit: 0x33 makes the mask bit 51.
  cbit_mask = uint64_t{1} << (hw::cpuid(kSevLeaf).ebx & 0x3f);
}

bool snp_active() { return sev_status_bits & kSevSnp; }

uint64_t read_sev_status() { return processor_has_sev() ? hw::read_msr(kSevStatusMsr) : 0; }

// For status 0x10f the result is 8, as only bit 3 lies outside the mask. Without the SNP bit it is
// zero whatever else is set.
uint64_t snp_unsupported_features(uint64_t status) {
  return status & kSevSnp ? status & ~kSupportedFeatures : 0;
}

void check_snp_features() {
  const uint64_t unsupported = snp_active() ? snp_unsupported_features(sev_status_bits) : 0;
  if (!unsupported) return;
  // Naming the features takes a GHCB page and protocol version 2; failing either, the guest ends
  // with the general reason only.
  if (ghcb_protocol_version < 2 || (!active_ghcb && !setup_boot_ghcb()))
    ghcb_terminate(kGeneral, kSnpUnsupported);
  ghcb_clear(active_ghcb);
  ghcb_call(active_ghcb, kExitTerminate, kGeneral | kSnpUnsupported << 4, unsupported);
  // Should the hypervisor resume the guest after the exit, it still gets no further than this.
  for (;;) hw::halt();
}

uint64_t verify_cbit_64(uint64_t top_level) {
  if (!cbit_mask || !sev_status_bits) return top_level;
  uint64_t number;
  // RDRAND may have nothing ready, so it is asked until it delivers.
  while (!hw::rdrand(&number)) {
  }
  cbit_check_word = number;
  // With the encryption bit in the wrong place the new tables yield other bytes than were written,
  // and the processor stops before they come into use.
  if (hw::read_through_tables(top_level, address_of(&cbit_check_word)) != number) hw::halt_without_stack();
  return top_level;
}

void sev_map_blob_pages(uint64_t top_level) {
  if (const uint32_t address = snp_active() ? active_boot_params->cc_blob_address : 0) {
    const cc_blob& blob = hw::at<cc_blob>(address);
    // The blob itself has to be mapped first, because the next line reads the table's address and
    // size from it.
    map_identity_range(address, address + sizeof(blob));
    map_identity_range(blob.cpuid_table, blob.cpuid_table + blob.cpuid_table_size);
  }
  verify_cbit_64(top_level);
}

void make_page_private(uint64_t address) {
  if (snp_active()) accept_page(address);
}

void make_page_shared(uint64_t address) {
  if (!snp_active()) return;
  validate_page(address, false);
  request_page_state(address, kShared);
}

int mark_page_decrypted(uint64_t address) { return change_page_flags(address, 0, cbit_mask); }
int mark_page_encrypted(uint64_t address) { return change_page_flags(address, cbit_mask, 0); }
int mark_page_not_present(uint64_t address) { return change_page_flags(address, 0, kPagePresent); }

void snp_accept_range(uint64_t start, uint64_t end) {
  // The GHCB page is set up on first use; snp_accept_range_msr does without it, at the price of
  // one exit or more for each page.
  if (!active_ghcb && !setup_boot_ghcb()) ghcb_terminate(kSnp, kPageStateFailed);
  while (start < end) {
    page_state_request request;
    start = fill_request(&request, start, end);
    send_request(request);
    // Walks the private copy, not the shared buffer, so the hypervisor has no say in which pages
    // are validated.
    for (int i = 0; i <= request.last; ++i) validate_entry(request.entries[i]);
  }
}

void snp_accept_range_msr(uint64_t start, uint64_t end) {
  for (; start < end; start += kPage) accept_page(start);
}

}  // namespace boot
