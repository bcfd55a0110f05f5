/*
 * Plays UEFI firmware inside the test process. The constructor fills the system, boot, runtime and
 * console tables with addresses of native functions that forward to the methods of `current`, and
 * code under test gets in through stub_system_table. The services answer from public members that
 * the test scripts and record calls in others, such as console, pool and limits. Many ask Fails
 * first, which applies scripted errors and reports calls made too late. The destructor then looks
 * for memory that was not given back. Only one Firmware can be in use at a time, because `current`
 * and stub_system_table are global.
 */
#include "boot/tests/simulated/firmware.h"

#include <gtest/gtest.h>

#include <codecvt>
#include <cstdlib>
#include <locale>

#include "boot/efi/efi.h"

namespace boot {
namespace {

// Larger than the structure on purpose: code that steps by sizeof instead of the reported size
// reads wrong entries. With 40 bytes and a step of 48, the third entry starts at 96, not at 80.
constexpr uint64_t kDescriptorSize = sizeof(efi_memory_descriptor) + 8;
// Arbitrary but distinct values: code under test only passes them back, and WaitForEvent compares
// them.
constexpr uint64_t kKeyEvent = 0x77, kTimerEvent = 0x78;

// Clears the whole table, since the arrays of services have no initial values. A UEFI table header
// takes 24 bytes, which is why services start at slot 3.
template <size_t size>
void Header(uint64_t (&table)[size], uint64_t signature) {
  std::fill(std::begin(table), std::end(table), 0);
  table[0] = signature;
}

}  // namespace

Firmware* Firmware::current;

Firmware::Firmware() {
  current = this;
  Header(system_table_, 0x5453595320494249);
  Header(boot_services_, 0x56524553544f4f42);
  Header(runtime_services_, 0x56524553544e5552);
  // Fills each boot service with Missing before the known ones replace it, so an unexpected call
  // fails the test by message instead of jumping to address 0.
  for (uint64_t* slot = boot_services_ + 3; slot < std::end(boot_services_); ++slot)
    *slot = NativeAddress<&Firmware::Missing>();
  // Indices from here on count services, not slots: boot[2] is slot 5, byte 40 of the table.
  uint64_t* boot = boot_services_ + 3;
  boot[2] = NativeAddress<&Firmware::AllocatePages>();
  boot[3] = NativeAddress<&Firmware::FreePages>();
  boot[4] = NativeAddress<&Firmware::GetMemoryMap>();
  boot[5] = NativeAddress<&Firmware::AllocatePool>();
  boot[6] = NativeAddress<&Firmware::FreePool>();
  boot[7] = NativeAddress<&Firmware::CreateEvent>();
  boot[8] = NativeAddress<&Firmware::SetTimer>();
  boot[9] = NativeAddress<&Firmware::WaitForEvent>();
  boot[11] = NativeAddress<&Firmware::CloseEvent>();
  boot[16] = NativeAddress<&Firmware::HandleProtocol>();
  boot[19] = NativeAddress<&Firmware::LocateHandle>();
  boot[20] = NativeAddress<&Firmware::LocateDevicePath>();
  boot[21] = NativeAddress<&Firmware::InstallConfigurationTable>();
  boot[24] = NativeAddress<&Firmware::Exit>();
  boot[26] = NativeAddress<&Firmware::ExitBootServices>();
  boot[28] = NativeAddress<&Firmware::Stall>();
  boot[31] = NativeAddress<&Firmware::DisconnectController>();
  boot[37] = NativeAddress<&Firmware::LocateProtocol>();
  // The other runtime services stay 0; they have no Missing behind them.
  runtime_services_[3 + 6] = NativeAddress<&Firmware::GetVariable>();
  runtime_services_[3 + 8] = NativeAddress<&Firmware::SetVariable>();
  console_in_[1] = NativeAddress<&Firmware::ReadKeyStroke>();
  // The event to wait on for a key, which WaitForEvent expects as its first.
  console_in_[2] = kKeyEvent;
  console_out_[1] = NativeAddress<&Firmware::OutputString>();
  SetVendor(vendor_);
  UpdateTables();
  stub_system_table = reinterpret_cast<uint64_t>(system_table_);
  // This global outlives a Firmware, so a test that left boot services must not affect the next
  // one.
  efi_boot_services_gone = false;
}

// A pool block may remain if an installed table starts exactly at its address, because such tables
// are meant for the kernel. Pages have no such exception. Everything left is freed in either case,
// so that one test's leak does not add to another's.
Firmware::~Firmware() {
  for (const auto& [address, block] : pool) {
    bool installed = false;
    for (const auto& table : tables) installed |= table.second == reinterpret_cast<void*>(address);
    EXPECT_TRUE(installed || leaks_allowed_) << block.size << " bytes of pool memory are lost";
    free(reinterpret_cast<void*>(address));
  }
  for (const auto& [address, block] : pages) {
    EXPECT_TRUE(leaks_allowed_) << block.size << " bytes of pages are lost";
    free(reinterpret_cast<void*>(address));
  }
  current = nullptr;
  stub_system_table = 0;
}

void Firmware::SetVendor(const std::u16string& name, uint32_t revision) {
  // The zeros leave room for code that reads a fixed number of characters past a short name. The
  // sum is a new string, so passing vendor_ itself, as the constructor does, works; its address is
  // taken only after the assignment.
  vendor_ = name + std::u16string(40, u'\0');
  system_table_[1] = revision;
  system_table_[3] = reinterpret_cast<uint64_t>(vendor_.data());
}

// Rebuilds the flat array of GUID and address that the system table points to. Count and pointer
// are set again each time, since the vector may have moved. An entry put into `tables` directly is
// not in the array until this runs again.
void Firmware::UpdateTables() {
  table_array_.clear();
  for (const auto& [guid, table] : tables) table_array_.emplace_back(guid, reinterpret_cast<uint64_t>(table));
  system_table_[3 + 3] = reinterpret_cast<uint64_t>(console_in_);
  system_table_[3 + 5] = reinterpret_cast<uint64_t>(console_out_);
  system_table_[3 + 8] = reinterpret_cast<uint64_t>(runtime_services_);
  system_table_[3 + 9] = reinterpret_cast<uint64_t>(boot_services_);
  system_table_[3 + 10] = table_array_.size();
  system_table_[3 + 11] = reinterpret_cast<uint64_t>(table_array_.data());
}

// Handles are positions plus one, so that 0 can mean "make a new one": the first call returns 1
// and stores into handles_[0]. A nonzero handle must come from an earlier call. If a GUID is
// published twice on one handle, Find returns the first.
uint64_t Firmware::Publish(const efi_guid& guid, void* protocol, uint64_t handle) {
  if (!handle) {
    handles_.emplace_back();
    handle = handles_.size();
  }
  handles_[handle - 1].protocols.emplace_back(guid, protocol);
  return handle;
}

void Firmware::FindPath(const efi_guid& guid, uint64_t handle, const void* rest) {
  paths_.emplace_back(guid, handle, rest);
}

void* Firmware::Table(const efi_guid& guid) {
  for (const auto& table : tables)
    if (table.first == guid) return table.second;
  return nullptr;
}

void* Firmware::Find(uint64_t handle, const efi_guid& guid) {
  if (!handle || handle > handles_.size()) return nullptr;
  for (const auto& protocol : handles_[handle - 1].protocols)
    if (protocol.first == guid) return protocol.second;
  return nullptr;
}

// Counts attempts, not successes: even a failed ExitBootServices makes later calls an error,
// though the service still runs. `status` is written only when the result is true, and a scripted
// failure applies to every call until the test removes it.
bool Firmware::Fails(const char* name, uint64_t* status) {
  EXPECT_EQ(exits_, 0) << name << " after ExitBootServices";
  const auto failure = failures.find(name);
  if (failure != failures.end()) *status = failure->second;
  return failure != failures.end();
}

// ---- Memory -------------------------------------------------------------------------------------

uint64_t Firmware::AllocatePages(uint64_t type, uint64_t memory_type, uint64_t count, uint64_t* address) {
  uint64_t status;
  if (Fails("AllocatePages", &status)) return status;
  // Recorded before anything can fail, so the test also sees the limits of refused requests. The
  // blocks come from the host's heap and do not obey the limit themselves.
  limits.push_back(*address);
  // With 2, two requests pass and the third fails, which leaves -1, so later ones pass again.
  // AllocatePool shares the count.
  if (allocations_left >= 0 && allocations_left-- == 0) return EFI_OUT_OF_RESOURCES;
  // Refuses absurd counts before the multiplication below.
  if (count > 1 << 20) return EFI_OUT_OF_RESOURCES;
  // Nothing is recorded for a fixed address, so FreePages answers EFI_NOT_FOUND for it.
  if (type == fw::kAtAddress) return EFI_SUCCESS;  // the test's own memory, or none at all
  void* block = aligned_alloc(kPage, count * kPage);
  // Garbage rather than zeros exposes code that relies on cleared memory.
  memset(block, 0xcc, count * kPage);
  *address = reinterpret_cast<uint64_t>(block);
  pages[*address] = {efi_memory_type(memory_type), count * kPage};
  return EFI_SUCCESS;
}

uint64_t Firmware::FreePages(uint64_t address, uint64_t count) {
  uint64_t status;
  if (Fails("FreePages", &status)) return status;
  const auto block = pages.find(address);
  if (block == pages.end()) return EFI_NOT_FOUND;
  // A wrong count fails the test, but the whole block is still released.
  EXPECT_EQ(block->second.size, count * kPage) << "not all pages are given back";
  free(reinterpret_cast<void*>(address));
  pages.erase(block);
  return EFI_SUCCESS;
}

uint64_t Firmware::AllocatePool(uint64_t memory_type, uint64_t size, uint64_t* buffer) {
  uint64_t status;
  if (Fails("AllocatePool", &status)) return status;
  if (allocations_left >= 0 && allocations_left-- == 0) return EFI_OUT_OF_RESOURCES;
  void* block = malloc(size);
  memset(block, 0xcc, size);
  *buffer = reinterpret_cast<uint64_t>(block);
  pool[*buffer] = {efi_memory_type(memory_type), size};
  return EFI_SUCCESS;
}

uint64_t Firmware::FreePool(uint64_t buffer) {
  uint64_t status;
  if (Fails("FreePool", &status)) return status;
  EXPECT_EQ(pool.erase(buffer), 1u) << "given back twice, or never allocated";
  free(reinterpret_cast<void*>(buffer));
  return EFI_SUCCESS;
}

uint64_t Firmware::GetMemoryMap(uint64_t* size, void* map, uint64_t* key, uint64_t* descriptor_size,
                                uint32_t* version) {
  // Checks `exited`, not the attempts: after a failed ExitBootServices a new map is just what the
  // caller must fetch.
  EXPECT_FALSE(exited) << "GetMemoryMap after ExitBootServices";
  // Comes before the size is computed, so the hook can let the map grow between the size query and
  // the real call.
  if (on_memory_map) on_memory_map();
  // The size query, with a null map, has its own name and can fail separately.
  const auto failure = failures.find(map ? "GetMemoryMap" : "GetMemoryMap size");
  if (failure != failures.end()) return failure->second;
  // *size is both input and output, so the caller's room is saved before it is overwritten. A call
  // with too little room still learns size, descriptor size and version, but gets no key.
  const uint64_t room = *size;
  *size = memory.size() * kDescriptorSize;
  *descriptor_size = kDescriptorSize;
  *version = 1;
  if (room < *size || !map) return EFI_BUFFER_TOO_SMALL;
  // The 8 extra bytes of each entry keep what the caller's buffer held. Each success then issues a
  // new key and so outdates the earlier ones.
  for (size_t i = 0; i < memory.size(); ++i)
    memcpy(static_cast<char*>(map) + i * kDescriptorSize, &memory[i], sizeof(memory[i]));
  *key = ++key_;
  return EFI_SUCCESS;
}

// ---- Events -------------------------------------------------------------------------------------

uint64_t Firmware::CreateEvent(uint64_t type, uint64_t, uint64_t, uint64_t, uint64_t* event) {
  uint64_t status;
  if (Fails("CreateEvent", &status)) return status;
  EXPECT_EQ(type, 0x80000000u);
  *event = kTimerEvent;
  return EFI_SUCCESS;
}
uint64_t Firmware::SetTimer(uint64_t event, uint64_t type, uint64_t time) {
  EXPECT_EQ(event, kTimerEvent);
  EXPECT_EQ(type, 2u);
  // UEFI counts time in units of 100 ns: 50,000,000 gives "<timer 5 s>". The note goes to the
  // console so that a test sees its order among the printed text.
  console += "<timer " + std::to_string(time / 10'000'000) + " s>";
  return EFI_SUCCESS;
}
uint64_t Firmware::WaitForEvent(uint64_t count, uint64_t* events, uint64_t* index) {
  uint64_t status;
  if (Fails("WaitForEvent", &status)) return status;
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(events[0], kKeyEvent);
  // Nothing really waits: key_pressed decides at once which of the two events has fired.
  EXPECT_EQ(events[1], kTimerEvent);
  *index = key_pressed ? 0 : 1;
  return EFI_SUCCESS;
}
uint64_t Firmware::CloseEvent(uint64_t event) {
  EXPECT_EQ(event, kTimerEvent);
  return EFI_SUCCESS;
}
uint64_t Firmware::Stall(uint64_t microseconds) {
  console += "<stall " + std::to_string(microseconds / 1'000'000) + " s>";
  return EFI_SUCCESS;
}

// ---- Protocols ----------------------------------------------------------------------------------

uint64_t Firmware::HandleProtocol(uint64_t handle, efi_guid* guid, void** protocol) {
  uint64_t status;
  if (Fails("HandleProtocol", &status)) return status;
  void* found = Find(handle, *guid);
  if (!found) return EFI_UNSUPPORTED;
  *protocol = found;
  return EFI_SUCCESS;
}

uint64_t Firmware::LocateProtocol(efi_guid* guid, uint64_t, void** protocol) {
  uint64_t status;
  if (Fails("LocateProtocol", &status)) return status;
  // Handles are tried in ascending order, so the one published first wins.
  for (uint64_t handle = 1; handle <= handles_.size(); ++handle) {
    if (void* found = Find(handle, *guid)) {
      *protocol = found;
      return EFI_SUCCESS;
    }
  }
  return EFI_NOT_FOUND;
}

uint64_t Firmware::LocateHandle(uint64_t type, efi_guid* guid, uint64_t, uint64_t* size, uint64_t* buffer) {
  uint64_t status;
  // Callers ask twice, first without a buffer for the size, then for the handles; each step can be
  // made to fail by its own name.
  if (Fails(buffer ? "LocateHandle" : "LocateHandle size", &status)) return status;
  EXPECT_EQ(type, 2u);
  std::vector<uint64_t> found;
  for (uint64_t handle = 1; handle <= handles_.size(); ++handle)
    if (Find(handle, *guid)) found.push_back(handle);
  if (found.empty()) return EFI_NOT_FOUND;
  const uint64_t room = *size;
  *size = found.size() * 8;
  if (room < *size) return EFI_BUFFER_TOO_SMALL;
  memcpy(buffer, found.data(), *size);
  return EFI_SUCCESS;
}

uint64_t Firmware::LocateDevicePath(efi_guid* guid, uint64_t* path, uint64_t* handle) {
  uint64_t status;
  if (Fails("LocateDevicePath", &status)) return status;
  // The incoming path is not looked at; the first entry registered for the GUID decides.
  for (const auto& [known, target, rest] : paths_) {
    if (!(known == *guid)) continue;
    *handle = target;
    *path = reinterpret_cast<uint64_t>(rest);
    return EFI_SUCCESS;
  }
  return EFI_NOT_FOUND;
}

uint64_t Firmware::DisconnectController(uint64_t handle, uint64_t driver, uint64_t child) {
  // Zero for both means that all drivers are to leave the device.
  EXPECT_TRUE(!driver && !child);
  disconnected.push_back(handle);
  return EFI_SUCCESS;
}

uint64_t Firmware::InstallConfigurationTable(efi_guid* guid, void* table) {
  uint64_t status;
  if (Fails("InstallConfigurationTable", &status)) return status;
  // Replaces an entry with the same GUID, and a null table only removes it. The loop must end
  // after erase, which invalidates the iterator.
  for (auto known = tables.begin(); known != tables.end(); ++known) {
    if (!(known->first == *guid)) continue;
    tables.erase(known);
    break;
  }
  if (table) tables.emplace_back(*guid, table);
  UpdateTables();
  return EFI_SUCCESS;
}

// ---- Leaving ------------------------------------------------------------------------------------

uint64_t Firmware::Exit(uint64_t, uint64_t status, uint64_t size, uint64_t data) {
  EXPECT_EQ(exits_, 0) << "Exit after ExitBootServices";
  EXPECT_TRUE(!size && !data);
  throw Quit{status};
}

uint64_t Firmware::ExitBootServices(uint64_t, uint64_t key) {
  EXPECT_EQ(key, key_) << "not the key of the last memory map";
  // The attempt counts even if it fails. With one error in exit_results the first call fails and
  // leaves `exited` false, so GetMemoryMap stays allowed; the second finds no entry and succeeds.
  const size_t attempt = exits_++;
  const efi_status status = attempt < exit_results.size() ? exit_results[attempt] : EFI_SUCCESS;
  exited = status == EFI_SUCCESS;
  return status;
}

uint64_t Firmware::Missing() {
  ADD_FAILURE() << "a boot service that the simulated firmware does not have";
  return EFI_UNSUPPORTED;
}

// ---- Variables, console -------------------------------------------------------------------------

uint64_t Firmware::GetVariable(const char16* name, efi_guid*, uint32_t* attributes, uint64_t* size,
                               void* data) {
  // The lookup comes before Fails, so a scripted failure strikes only variables that exist; others
  // give EFI_NOT_FOUND. The vendor GUID is ignored.
  const auto found = variables.find(name);
  if (found == variables.end()) return EFI_NOT_FOUND;
  uint64_t status;
  if (Fails("GetVariable", &status)) return status;
  const auto& [flags, value] = found->second;
  const uint64_t room = *size;
  *size = value.size();
  if (room < value.size()) return EFI_BUFFER_TOO_SMALL;
  if (attributes) *attributes = flags;
  memcpy(data, value.data(), value.size());
  return EFI_SUCCESS;
}

uint64_t Firmware::SetVariable(const char16* name, efi_guid*, uint64_t attributes, uint64_t size, void*) {
  uint64_t status;
  if (Fails("SetVariable", &status)) return status;
  // Size 0 without attributes is how UEFI deletes a variable.
  EXPECT_TRUE(!attributes && !size) << "the stub only deletes variables";
  return variables.erase(name) ? EFI_SUCCESS : EFI_NOT_FOUND;
}

uint64_t Firmware::OutputString(uint64_t self, const char16* text) {
  EXPECT_EQ(exits_, 0) << "OutputString after ExitBootServices";
  // Protocol functions get their own structure as first argument; this catches a caller that
  // passes another.
  EXPECT_EQ(self, reinterpret_cast<uint64_t>(console_out_));
  std::wstring_convert<std::codecvt_utf8_utf16<char16_t>, char16_t> utf8;
  // Dropping "\r" lets tests compare with plain "\n" line ends.
  for (char c : utf8.to_bytes(text))
    if (c != '\r') console += c;
  return EFI_SUCCESS;
}

// The scan code takes the low 16 bits and the character the high 16, so the answer is a plain `x`
// with scan code 0, whatever key_pressed says.
uint64_t Firmware::ReadKeyStroke(uint64_t self, uint32_t* key) {
  EXPECT_EQ(self, reinterpret_cast<uint64_t>(console_in_));
  *key = 'x' << 16;
  return EFI_SUCCESS;
}

}  // namespace boot
