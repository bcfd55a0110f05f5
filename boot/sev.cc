/*
 * Answers as a machine without SEV does: the status is 0, SNP is inactive, and no page is a GHCB
 * page. Addresses come back unchanged and the setup calls do nothing; only ghcb_terminate() acts,
 * by calling boot_fatal().
 */
#include "boot/guest.h"

namespace boot {

INITIALISED uint64_t sev_status_bits = 0;

void sev_guest_setup(boot_params*) {}
uint64_t verify_cbit_64(uint64_t top_level) { return top_level; }
void sev_map_blob_pages(uint64_t) {}
void check_snp_features() {}
uint64_t snp_unsupported_features(uint64_t) { return 0; }
uint64_t read_sev_status() { return 0; }
bool snp_active() { return false; }
bool is_ghcb_page(uint64_t) { return false; }
void shutdown_boot_ghcb() {}
void make_page_private(uint64_t) {}
void make_page_shared(uint64_t) {}
void snp_accept_range(uint64_t, uint64_t) {}
void snp_accept_range_msr(uint64_t, uint64_t) {}
void ghcb_terminate(unsigned, unsigned) { boot_fatal("terminated"); }

}  // namespace boot
