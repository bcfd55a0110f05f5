// A simulated 64-bit UEFI firmware for tests: real tables with real functions in the firmware's own calling
// convention, so that the code under test cannot tell the difference. It watches over the rules that a real
// one only enforces by crashing: nothing is given back twice, fresh memory holds garbage, and after the first
// ExitBootServices nothing is called that is gone.
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "boot/efi/firmware.h"

namespace boot {

struct Quit {  // thrown by the boot service Exit
  efi_status status;
};

// The address of a function that firmware code can call and that runs a method of Owner::current.
template <auto method>
struct Native;
template <typename Owner, typename... Arguments, uint64_t (Owner::*method)(Arguments...)>
struct Native<method> {
  static __attribute__((ms_abi)) uint64_t Call(Arguments... arguments) {
    return (Owner::current->*method)(arguments...);
  }
};
template <auto method>
uint64_t NativeAddress() {
  return reinterpret_cast<uint64_t>(&Native<method>::Call);
}

inline bool operator==(const efi_guid& a, const efi_guid& b) { return !memcmp(&a, &b, sizeof(a)); }

class Firmware {
 public:
  Firmware();
  ~Firmware();  // fails the test when pool memory is left that was neither installed nor expected
  static Firmware* current;

  // ---- What the test scripts --------------------------------------------------------------------

  std::vector<efi_memory_descriptor> memory;  // reported 8 bytes longer than the structure
  std::map<std::u16string, std::pair<uint32_t, std::string>> variables;  // attributes, value; any vendor
  std::vector<std::pair<efi_guid, void*>> tables;
  std::map<std::string, efi_status> failures;  // service name: what it returns
  int allocations_left = -1;                   // then AllocatePool and AllocatePages fail; -1: never
  std::vector<efi_status> exit_results;        // of ExitBootServices, one after the other; then success
  std::function<void()> on_memory_map;         // before each answer of GetMemoryMap
  bool key_pressed = false;                    // else a wait ends with the timer

  // Adds a handle, or a protocol to a handle. `protocol` starts with what the protocol's structure starts
  // with.
  uint64_t Publish(const efi_guid& guid, void* protocol, uint64_t handle = 0);
  // LocateDevicePath for this protocol finds `handle` and leaves the path at `rest`.
  void FindPath(const efi_guid& guid, uint64_t handle, const void* rest);
  void SetVendor(const std::u16string& name, uint32_t revision = 0x20046);

  // ---- What the test looks at -------------------------------------------------------------------

  std::string console;  // UTF-8, lines end in "\n"
  struct Block {
    efi_memory_type type;
    uint64_t size;
  };
  std::map<uint64_t, Block> pool;
  std::map<uint64_t, Block> pages;     // size in bytes
  std::vector<uint64_t> limits;        // highest addresses given to AllocatePages
  std::vector<uint64_t> disconnected;  // handles
  bool exited = false;                 // ExitBootServices has succeeded
  void* Table(const efi_guid& guid);   // nullptr without
  std::string TakeConsole() { return std::exchange(console, {}); }
  void AllowLeaks() { leaks_allowed_ = true; }  // the code under test hands its memory to the kernel

 private:
  struct Handle {
    std::vector<std::pair<efi_guid, void*>> protocols;
  };
  bool Fails(const char* name, uint64_t* status);
  void* Find(uint64_t handle, const efi_guid& guid);

  uint64_t AllocatePages(uint64_t type, uint64_t memory, uint64_t pages, uint64_t* address);
  uint64_t FreePages(uint64_t address, uint64_t pages);
  uint64_t GetMemoryMap(uint64_t* size, void* map, uint64_t* key, uint64_t* descriptor_size,
                        uint32_t* version);
  uint64_t AllocatePool(uint64_t memory, uint64_t size, uint64_t* buffer);
  uint64_t FreePool(uint64_t buffer);
  uint64_t CreateEvent(uint64_t type, uint64_t level, uint64_t function, uint64_t context, uint64_t* event);
  uint64_t SetTimer(uint64_t event, uint64_t type, uint64_t time);
  uint64_t WaitForEvent(uint64_t count, uint64_t* events, uint64_t* index);
  uint64_t CloseEvent(uint64_t event);
  uint64_t HandleProtocol(uint64_t handle, efi_guid* guid, void** protocol);
  uint64_t LocateHandle(uint64_t type, efi_guid* guid, uint64_t key, uint64_t* size, uint64_t* handles);
  uint64_t LocateDevicePath(efi_guid* guid, uint64_t* path, uint64_t* handle);
  uint64_t InstallConfigurationTable(efi_guid* guid, void* table);
  uint64_t Exit(uint64_t image, uint64_t status, uint64_t size, uint64_t data);
  uint64_t ExitBootServices(uint64_t image, uint64_t key);
  uint64_t Stall(uint64_t microseconds);
  uint64_t DisconnectController(uint64_t handle, uint64_t driver, uint64_t child);
  uint64_t LocateProtocol(efi_guid* guid, uint64_t registration, void** protocol);
  uint64_t GetVariable(const char16* name, efi_guid* vendor, uint32_t* attributes, uint64_t* size,
                       void* data);
  uint64_t SetVariable(const char16* name, efi_guid* vendor, uint64_t attributes, uint64_t size, void* data);
  uint64_t OutputString(uint64_t self, const char16* text);
  uint64_t ReadKeyStroke(uint64_t self, uint32_t* key);
  uint64_t Missing();

  void UpdateTables();

  uint64_t system_table_[15] = {}, boot_services_[3 + 45], runtime_services_[3 + 14];
  uint64_t console_in_[3], console_out_[10];
  std::vector<std::pair<efi_guid, uint64_t>> table_array_;
  std::u16string vendor_ = u"test";
  std::vector<Handle> handles_;
  std::vector<std::tuple<efi_guid, uint64_t, const void*>> paths_;
  uint64_t key_ = 1;
  int exits_ = 0;
  bool leaks_allowed_ = false;
};

}  // namespace boot
