// A kernel in a process, as far as a network device module needs one: it stands behind the functions of
// modules/dummy/platform.h, so that a module file can be loaded, used from many threads and unloaded without
// a machine to risk.
//
// A thread is a processor: it takes a number and per-processor memory when it makes its Processor, and
// reaches that memory through its GS segment, as the module's code expects. What a kernel would only suffer
// from later ends the process at once, with a message: locks taken in the wrong order or not at all, a device
// freed while registered, per-processor memory written after it was freed.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "modules/dummy/platform.h"

namespace host {

// Ends the process with `rule` unless the module kept it.
void Require(bool kept, const char* rule);

// ---- Processors ----

inline constexpr unsigned kProcessors = 32;

// Makes the calling thread a processor for as long as it lives. There are kProcessors at most.
class Processor {
 public:
  Processor();
  ~Processor();
  Processor(const Processor&) = delete;
  Processor& operator=(const Processor&) = delete;
};

// While a processor is in such a section, a device that it found there keeps working and is not freed. Costs
// no write to memory of others. Sections don't nest.
class ReadSection {
 public:
  ReadSection();
  ~ReadSection();
  ReadSection(const ReadSection&) = delete;
  ReadSection& operator=(const ReadSection&) = delete;
};

// Waits until every section has ended that was open at the call.
void Synchronize();

// ---- Packets ----

// The caller's reference passes on to whoever it gives the packet to. `released` runs when the last one is
// gone.
struct Packet : sk_buff {
  int references = 1;
  int clone_checks = 0;     // calls of skb_clone_tx_timestamp
  int software_stamps = 0;  // calls of skb_tstamp_tx without hardware stamps
  std::function<void(const Packet&)> released;
  skb_shared_info info = {};
};
Packet* NewPacket(uint32_t length, uint8_t tx_flags = 0);

// ---- Links: what a user reaches through routing-netlink. All take the lock themselves. ----

using Address = std::vector<uint8_t>;

// Creates a device of a registered kind; without a name, the kind's next number. -EOPNOTSUPP: no such kind.
int NewLink(const std::string& kind, const std::string& name, const std::optional<Address>& address);
int DeleteLink(const std::string& name);
std::vector<std::string> Links();  // sorted by name

// Runs `function` on a registered device, under the lock. -ENODEV: no such device.
int WithLink(const std::string& name, const std::function<int(net_device*)>& function);

// For WithLink.
int SwitchLink(net_device* device, bool up);
bool HasCarrier(const net_device* device);
int Index(const net_device* device);

// The packets and bytes that all deleted devices had sent when they went.
rtnl_link_stats64 DeletedStatistics();

// Sends a packet through a device, which owns it from then on, whatever the result. -ENODEV, -ENETDOWN: there
// is no such device, or it is not up.
int Transmit(int index, sk_buff* packet);

// ---- Faults and leaks ----

enum class Fault { kDevice, kProcessorMemory, kRegistration };
// Lets the nth such operation from now fail, once. 0: none.
void FailNth(Fault fault, int nth);

struct Usage {
  size_t link_kinds, devices, processor_memory, packets;
  bool operator==(const Usage&) const = default;
};
Usage InUse();

// How often a module gave the scheduler a chance to run.
size_t Reschedules();

}  // namespace host
