// Locks, processors with their memory, packets, and injected faults.
#include <asm/prctl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/random.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <map>
#include <mutex>
#include <thread>

#include "modules/dummy/host/internal.h"

// Lets ordinary threads act as processors, each owning one State and one unit of memory for as
// long as its Processor lives. A read section only changes its own processor's counter, and
// Synchronize does the waiting by watching all counters. Per-processor allocations are offsets
// that hold in every unit, and a fill pattern shows writes to free ones. Thread-local flags record
// who holds the two locks, so that Require can check their order: pernet_ops_rwsem first, the
// routing-netlink lock second. Releasing the latter also frees the devices that were unregistered
// under it.
struct rw_semaphore {
  std::mutex writer;  // nobody here reads
};

namespace host {
namespace {

// ---- Processors ----
//
// Every processor has a unit of memory, one after the other. A per-processor reference is an offset into the
// unit, and this_cpu_off, at offset 0, holds the unit's address.

constexpr size_t kUnit = 64 << 10;
// Keeps this_cpu_off at offset 0 from being handed out, and lets a null reference mean failure.
constexpr size_t kFirstOffset = 64;
constexpr uint8_t kFreed = 0x6b;  // what free memory is filled with

// Aligned so that no two processors write to the same 64-byte cache line.
struct alignas(64) State {
  std::atomic<bool> taken = false;
  std::atomic<uint64_t> section = 0;  // odd: in a read section
  // May be negative: if one processor makes 3 packets and another releases them, the two hold 3
  // and -3. Only the sum means anything.
  std::atomic<int64_t> packets = 0;   // made less released, by this processor
};
State states[kProcessors];
thread_local State* current = nullptr;

uint8_t* Units() {
  // A static local is initialized once, even if several threads make their Processor at the same
  // time.
  static uint8_t* const units = [] {
    void* memory =
        mmap(nullptr, kProcessors * kUnit, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    Require(memory != MAP_FAILED, "out of memory for the processors");
    memset(memory, kFreed, kProcessors * kUnit);
    for (unsigned cpu = 0; cpu < kProcessors; cpu++) {
      uint8_t* unit = static_cast<uint8_t*>(memory) + cpu * kUnit;
      // Each unit starts with its own address; the rest keeps the pattern of free memory, which
      // __alloc_percpu_gfp expects to find.
      memcpy(unit, &unit, sizeof(unit));
    }
    return static_cast<uint8_t*>(memory);
  }();
  return units;
}

std::mutex memory_lock;
// Sorted by offset, which the search for a gap relies on.
std::map<size_t, size_t> allocated;  // offset to size

State& Current() {
  Require(current, "the thread is no processor");
  return *current;
}

// One countdown for each value of Fault; 0 means that nothing fails.
std::atomic<int> faults[3];
std::atomic<size_t> reschedules;

thread_local bool holds_pernet_ops = false;
thread_local bool holds_rtnl = false;
std::mutex rtnl;

}  // namespace

std::vector<net_device*> unregistered;

void Require(bool kept, const char* rule) {
  if (kept) return;
  fprintf(stderr, "BUG: %s\n", rule);
  abort();
}

Processor::Processor() {
  Require(!current, "the thread is a processor already");
  for (unsigned cpu = 0; cpu < kProcessors && !current; cpu++) {
    // The exchange lets only one of several competing threads see false and get the slot. Section
    // and packet counts go on from the slot's previous owner.
    if (!states[cpu].taken.exchange(true)) current = &states[cpu];
  }
  Require(current, "more threads than processors");
  syscall(SYS_arch_prctl, ARCH_SET_GS, Units() + (current - states) * kUnit);
}

Processor::~Processor() {
  // Done before the slot is given back, since the next owner may use the unit at once.
  syscall(SYS_arch_prctl, ARCH_SET_GS, 0);
  current->taken = false;
  current = nullptr;
}

ReadSection::ReadSection() {
  Require(!InReadSection(), "read sections don't nest");
  // Sequentially consistent on purpose. Either the sender sees the index entry cleared, or
  // Synchronize sees this odd number and waits; a weaker store could let both miss.
  current->section.store(current->section.load(std::memory_order_relaxed) + 1);
}

ReadSection::~ReadSection() {
  // Release order makes everything done with the device come before the number that Synchronize
  // waits for.
  current->section.store(current->section.load(std::memory_order_relaxed) + 1, std::memory_order_release);
}

bool InReadSection() { return Current().section.load(std::memory_order_relaxed) & 1; }

void Synchronize() {
  Require(!InReadSection(), "waits in a read section");
  for (State& state : states) {
    // If a counter is 5, the loop waits until it is no longer 5; 7 will do as well, being a later
    // section that cannot have found the device. An even counter needs no wait.
    uint64_t section = state.section;
    while (section & 1 && state.section == section) std::this_thread::yield();
  }
}

size_t ProcessorMemoryInUse() {
  std::lock_guard lock(memory_lock);
  return allocated.size();
}

void FailNth(Fault fault, int nth) { faults[static_cast<int>(fault)] = nth; }

bool FailsNow(Fault fault) {
  std::atomic<int>& left = faults[static_cast<int>(fault)];
  // After FailNth(fault, 3) the calls count 3 to 2, 2 to 1 and 1 to 0, and the third one fails.
  // Later calls stop at the first test.
  return left > 0 && --left == 0;
}

size_t Reschedules() { return reschedules; }

Packet* NewPacket(uint32_t length, uint8_t tx_flags) {
  Current().packets.fetch_add(1, std::memory_order_relaxed);
  auto packet = new Packet;
  packet->len = length;
  packet->info.tx_flags = tx_flags;
  packet->shared_info = &packet->info;
  return packet;
}

size_t PacketsInUse() {
  int64_t packets = 0;
  // Exact only while no other thread makes or releases packets.
  for (State& state : states) packets += state.packets;
  return packets;
}

void RequireLinkLock() { Require(holds_rtnl, "the routing-netlink lock is not held"); }

}  // namespace host

using namespace host;

extern "C" {

rw_semaphore pernet_ops_rwsem;

void down_write(rw_semaphore* semaphore) {
  Require(!holds_rtnl, "pernet_ops_rwsem is taken after the routing-netlink lock");
  Require(!holds_pernet_ops, "pernet_ops_rwsem is taken twice");
  semaphore->writer.lock();
  holds_pernet_ops = true;
}

void up_write(rw_semaphore* semaphore) {
  Require(holds_pernet_ops, "pernet_ops_rwsem is released without being held");
  Require(!holds_rtnl, "pernet_ops_rwsem is released before the routing-netlink lock");
  holds_pernet_ops = false;
  semaphore->writer.unlock();
}

void rtnl_lock() {
  // Checked before locking, because a thread that locks a std::mutex twice would hang instead of
  // reporting the mistake.
  Require(!holds_rtnl, "the routing-netlink lock is taken twice");
  rtnl.lock();
  holds_rtnl = true;
}

void rtnl_unlock() {
  RequireLinkLock();
  // The list is taken while the lock still guards it, but freed after the release.
  std::vector<net_device*> devices = std::move(unregistered);
  unregistered.clear();
  holds_rtnl = false;
  rtnl.unlock();
  FreeUnregistered(std::move(devices));
}

void cond_resched() {
  Require(!InReadSection(), "gives up the processor in a transmit function");
  reschedules++;
}

extern const unsigned long __cpu_possible_mask[] = {(1ul << kProcessors) - 1};
unsigned int nr_cpu_ids = kProcessors;

// Returns `size` when no bit is left, which ends a caller's loop: with 32 processors, a search
// from 32 gives 32.
unsigned long _find_next_bit(const unsigned long* bits, unsigned long size, unsigned long start) {
  while (start < size && !(bits[start / 64] >> start % 64 & 1)) start++;
  return start < size ? start : size;
}

void __percpu* __alloc_percpu_gfp(size_t size, size_t alignment, unsigned) {
  Require(size && alignment && !(alignment & (alignment - 1)),
          "per-processor memory of no size or alignment");
  if (FailsNow(Fault::kProcessorMemory)) return nullptr;
  std::lock_guard lock(memory_lock);
  size_t offset = kFirstOffset;
  // Takes the first gap that fits. With 64..79 and 128..191 in use, 32 bytes aligned to 32 fail at
  // 64, move on to 80, are rounded up to 96 and end at 128, so they fit.
  for (auto [other, other_size] : allocated) {
    offset = (offset + alignment - 1) & ~(alignment - 1);
    if (offset + size <= other) break;
    offset = other + other_size;
  }
  // Needed when the loop ran to its end or had nothing to visit; after a break it changes nothing.
  offset = (offset + alignment - 1) & ~(alignment - 1);
  // The size is tested first so that the subtraction cannot wrap.
  if (size > kUnit || offset > kUnit - size) return nullptr;

  for (unsigned cpu = 0; cpu < kProcessors; cpu++) {
    uint8_t* memory = Units() + cpu * kUnit + offset;
    for (size_t i = 0; i < size; i++)
      Require(memory[i] == kFreed, "per-processor memory was written after its release");
    memset(memory, 0, size);
  }
  allocated[offset] = size;
  // An offset, not an address: it must be added to a unit's start before use.
  return reinterpret_cast<void*>(offset);
}

void free_percpu(void __percpu* reference) {
  if (!reference) return;
  std::lock_guard lock(memory_lock);
  auto found = allocated.find(reinterpret_cast<size_t>(reference));
  Require(found != allocated.end(), "per-processor memory is freed twice, or was never allocated");
  // Refilled in every unit, so that the next allocation here can tell whether somebody wrote in
  // between.
  for (unsigned cpu = 0; cpu < kProcessors; cpu++)
    memset(Units() + cpu * kUnit + found->first, kFreed, found->second);
  allocated.erase(found);
}

void dev_lstats_read(net_device* device, uint64_t* packets, uint64_t* bytes) {
  *packets = *bytes = 0;
  for (unsigned cpu = 0; cpu < kProcessors; cpu++) {
    // The device's lstats is an offset too. It must still be allocated, which is why Unregister
    // asks for statistics before ndo_uninit.
    auto counters =
        reinterpret_cast<pcpu_lstats*>(Units() + cpu * kUnit + reinterpret_cast<uintptr_t>(device->lstats));
    *packets += __atomic_load_n(&counters->packets, __ATOMIC_RELAXED);
    *bytes += __atomic_load_n(&counters->bytes, __ATOMIC_RELAXED);
  }
}

void get_random_bytes(void* buffer, size_t size) {
  Require(getrandom(buffer, size, 0) == static_cast<ssize_t>(size), "no random numbers");
}

void skb_clone_tx_timestamp(sk_buff* packet) { static_cast<Packet*>(packet)->clone_checks++; }

void skb_tstamp_tx(sk_buff* packet, skb_shared_hwtstamps* stamps) {
  if (!stamps) static_cast<Packet*>(packet)->software_stamps++;
}

void consume_skb(sk_buff* buffer) {
  auto packet = static_cast<Packet*>(buffer);
  // The last owner must see what the others wrote before they let go, hence acquire and release in
  // one.
  if (__atomic_sub_fetch(&packet->references, 1, __ATOMIC_ACQ_REL) > 0) return;
  if (packet->released) packet->released(*packet);
  delete packet;
  // Counted on the processor that releases, whichever made the packet, and only after `released`
  // has run.
  Current().packets.fetch_sub(1, std::memory_order_relaxed);
}

static int SetInt(const char* value, const kernel_param* parameter) {
  char* end;
  // strtol sets errno on overflow but never clears it.
  errno = 0;
  long number = strtol(value, &end, 0);
  // Refuses empty text and anything after the number, as in "12k". Base 0 accepts 0x10 as 16 and
  // 010 as 8.
  if (end == value || *end) return -EINVAL;
  // 3000000000 fits a long but not an int, so it ends here.
  if (errno || number != static_cast<int>(number)) return -ERANGE;
  *static_cast<int*>(parameter->arg) = static_cast<int>(number);
  return 0;
}
const kernel_param_ops param_ops_int = {.set = SetInt};

}  // extern "C"
