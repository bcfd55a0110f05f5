// Confidential guests: memory that the hypervisor cannot read, instructions that it must be asked for
// politely, and memory that has to be accepted before its first use. Outside such a guest every function here
// returns at once.
#pragma once

#include "boot/boot.h"

namespace boot {

extern "C" uint64_t sev_status_bits;  // SEV_STATUS: bit 0 SEV, 1 SEV-ES, 2 SEV-SNP

extern "C" {

void sev_guest_setup(boot_params* params);  // params may be nullptr; may terminate the guest
// Checks that the C-bit is real by reading a random number through the table; halts when it is not. Returns
// the table.
uint64_t verify_cbit_64(uint64_t top_level);
void early_vc_handler(exception_frame* frame, uint64_t exit_code);
void boot_vc_handler(exception_frame* frame, uint64_t exit_code);

// 32-bit code, called before paging is on. They are position-independent and need a stack and the stub's own
// data as loaded. sev_cbit_position returns the C-bit's number or 0 in EAX and keeps the other registers, or
// ends the guest; verify_cbit_32 keeps all registers; vc_handler_32 is the gate for vector 29.
void sev_cbit_position();
void verify_cbit_32();
void vc_handler_32();

}  // extern "C"

void sev_map_blob_pages(uint64_t top_level);
void check_snp_features();
uint64_t snp_unsupported_features(uint64_t status);
uint64_t read_sev_status();  // the register itself, 0 without SEV; leaves sev_status_bits alone
bool snp_active();
bool is_ghcb_page(uint64_t address);
void shutdown_boot_ghcb();
void make_page_private(uint64_t address);
void make_page_shared(uint64_t address);
// Change one 4 KB page of the tables in use, splitting the 2 MB page around it. 0, or kErrNoMemory.
int mark_page_decrypted(uint64_t address);
int mark_page_encrypted(uint64_t address);
int mark_page_not_present(uint64_t address);
void snp_accept_range(uint64_t start, uint64_t end);
// Accepts page by page with MSR requests only, for use while the firmware's tables are live.
void snp_accept_range_msr(uint64_t start, uint64_t end);
[[noreturn]] void ghcb_terminate(unsigned reason_set, unsigned reason);

void detect_tdx_guest();  // replaces port_access_ops in a TDX guest
bool tdx_accept_range(uint64_t start, uint64_t end);
void accept_memory_range(uint64_t start, uint64_t end);  // fatal when nothing here can accept
bool find_unaccepted_table();                            // sets unaccepted_memory_table

// One bit per unit: set means not accepted yet. A configuration table that the kernel goes on with.
struct efi_unaccepted_memory {
  uint32_t version, unit_size;
  uint64_t phys_base;
  uint64_t size;  // bytes of bitmap
  uint64_t bitmap[];
};
constexpr efi_guid kUnacceptedMemoryTable{
    0xd5d1de3c, 0x105c, 0x44f9, {0x9e, 0xa9, 0xbc, 0xef, 0x98, 0x12, 0x00, 0x31}};
extern efi_unaccepted_memory* unaccepted_memory_table;

void efi_mark_unaccepted(uint64_t start, uint64_t end);
void accept_pending_memory(uint64_t start, uint64_t end);

void bitmap_set_range(uint64_t* bitmap, uint32_t first, uint32_t count);
void bitmap_clear_range(uint64_t* bitmap, uint32_t first, uint32_t count);
uint32_t find_next_set_bit(const uint64_t* bitmap, uint32_t size, uint32_t from);
uint32_t find_next_clear_bit(const uint64_t* bitmap, uint32_t size, uint32_t from);

}  // namespace boot
