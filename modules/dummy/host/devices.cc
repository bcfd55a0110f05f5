// Network devices and the registry of link kinds.
//
// A device goes through three states: allocated, registered, unregistered. What changes them holds the
// routing-netlink lock. Senders hold none: they find a registered device by its index in a read section, and
// a device is taken out of the index, all sections are waited for, and only then it loses its resources.
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <map>
#include <memory>
#include <new>

#include "modules/dummy/host/internal.h"

// Keeps a table of devices by name for users, one by index for senders, and a registry of the link
// kinds that make them. NewLink takes a device from alloc_netdev_mqs through register_netdevice,
// which enters it into both tables. Unregister takes it out and queues it, and rtnl_unlock passes
// the queue on to be freed. Transmit reads the index table and the flag `up` without the lock,
// which is why both are atomic. Unregistering a kind removes its devices first.
struct ethtool_ts_info {
  uint32_t so_timestamping;
  int phc_index;
};

namespace host {
namespace {

// ChooseIndex starts at 1, so at most 4095 devices are registered at a time.
constexpr size_t kIndexes = 4096;
constexpr size_t kPage = 4096;
constexpr netdev_features_t kSoftwareFeatures = 1 << 14;  // what the kernel does for every device

// Has pages of its own, so that a test can forbid writing to them.
struct alignas(kPage) Device : net_device {
  enum { kAllocated, kRegistered, kUnregistered } state = kAllocated;
  int index = 0;
  std::atomic<bool> up = false;
  std::atomic<bool> carrier = true;
};

// Atomic because free_netdev also runs after the routing-netlink lock has been released.
std::atomic<size_t> devices;
std::atomic<Device*> by_index[kIndexes];
std::map<std::string, Device*> by_name;  // guarded by the lock, like the next
std::map<std::string, rtnl_link_ops*> kinds;

rtnl_link_stats64 deleted;  // what unregistered devices had counted

// Releases the lock on every return path. The release also frees what was unregistered meanwhile,
// so a device pointer must not outlive this object.
struct LinkLock {
  LinkLock() { rtnl_lock(); }
  ~LinkLock() { rtnl_unlock(); }
};

// Holds because alloc_netdev_mqs makes each device as a Device; a bare net_device must not be
// passed.
Device* Get(net_device* device) { return static_cast<Device*>(device); }

// The lowest bit of the first byte marks a group address, so 01:… and the broadcast address ff:…
// are refused, as is all zeros. 02:00:00:00:00:01 passes.
bool IsValid(const uint8_t* address) {
  static const uint8_t kZero[ETH_ALEN] = {};
  return !(address[0] & 1) && memcmp(address, kZero, ETH_ALEN);
}

// Replaces "%d" by the first number that is free.
int ChooseName(Device* device) {
  std::string name(device->name, strnlen(device->name, IFNAMSIZ));
  if (size_t number = name.find("%d"); number != name.npos) {
    std::string chosen;
    // An empty `chosen` forces the first round. With dummy0 and dummy2 present, "dummy%d" tries
    // dummy0, finds it taken, and ends with dummy1.
    for (int i = 0; chosen.empty() || by_name.count(chosen); i++) {
      chosen = name.substr(0, number) + std::to_string(i) + name.substr(number + 2);
    }
    name = chosen;
  }
  // The length is checked after the number is filled in, because that can lengthen the name. The
  // terminating zero needs one of the IFNAMSIZ bytes.
  if (name.empty() || name.size() >= IFNAMSIZ) return -EINVAL;
  if (by_name.count(name)) return -EEXIST;
  strcpy(device->name, name.c_str());
  return 0;
}

int ChooseIndex(Device* device) {
  for (size_t i = 1; i < kIndexes; i++) {
    // Relaxed is enough: entries change only under the lock, which the caller holds. The entry
    // stays empty until register_netdevice fills it, so the lock must be kept until then.
    if (by_index[i].load(std::memory_order_relaxed)) continue;
    device->index = i;
    return 0;
  }
  return -ENFILE;
}

// Works on a whole batch so that one Synchronize, the slow step, serves all its devices.
void Unregister(const std::vector<Device*>& gone) {
  RequireLinkLock();
  for (Device* device : gone) {
    // Must come before Synchronize: from here on no new section finds the device, and the wait
    // below covers those that already did.
    by_index[device->index] = nullptr;
    by_name.erase(device->name);
    device->up = false;
  }
  Synchronize();
  for (Device* device : gone) {
    rtnl_link_stats64 stats = {};
    // Read after the last sender has left, so that no packet is missed, and before ndo_uninit,
    // after which the counters may be gone.
    device->netdev_ops->ndo_get_stats64(device, &stats);
    deleted.tx_packets += stats.tx_packets;
    deleted.tx_bytes += stats.tx_bytes;
    if (device->netdev_ops->ndo_uninit) device->netdev_ops->ndo_uninit(device);
    device->state = Device::kUnregistered;
    Require(device->needs_free_netdev, "nobody frees the unregistered device");
    // Not freed here, because the caller still holds the lock and may still use the pointer;
    // rtnl_unlock empties this list.
    unregistered.push_back(device);
  }
}

}  // namespace

void FreeUnregistered(std::vector<net_device*> gone) {
  for (net_device* device : gone) free_netdev(device);
}

int NewLink(const std::string& kind, const std::string& name, const std::optional<Address>& address) {
  LinkLock lock;
  auto found = kinds.find(kind);
  if (found == kinds.end()) return -EOPNOTSUPP;
  rtnl_link_ops* ops = found->second;

  // The attribute ends where its memory ends, for a sanitizer to see who reads on.
  std::unique_ptr<uint8_t[]> attribute;
  nlattr* attributes[IFLA_MAX + 1] = {};
  if (address) {
    // The length includes the header: a 6-byte address gives 4 + 6 = 10.
    nlattr header = {static_cast<uint16_t>(sizeof(nlattr) + address->size()), IFLA_ADDRESS};
    attribute.reset(new uint8_t[header.nla_len]);
    memcpy(attribute.get(), &header, sizeof(header));
    std::copy(address->begin(), address->end(), attribute.get() + sizeof(header));
    attributes[IFLA_ADDRESS] = reinterpret_cast<nlattr*>(attribute.get());
  }
  // Runs before anything is allocated, so a refusal leaves nothing to undo.
  if (ops->validate) {
    if (int error = ops->validate(attributes, nullptr, nullptr); error < 0) return error;
  }

  // The temporary string with the kind's name lives until the call returns, which is enough
  // because the name is copied into the device.
  net_device* device = alloc_netdev_mqs(ops->priv_size, name.empty() ? (kind + "%d").c_str() : name.c_str(),
                                        name.empty() ? NET_NAME_ENUM : NET_NAME_USER, ops->setup, 1, 1);
  if (!device) return -ENOMEM;
  device->rtnl_link_ops = ops;
  if (address) {
    std::copy(address->begin(), address->end(), device->dev_addr);
    device->addr_assign_type = NET_ADDR_SET;
  }
  int error = register_netdevice(device);
  // A failed registration leaves the device in state kAllocated and in no table, so it still
  // belongs to this function.
  if (error < 0) free_netdev(device);
  return error;
}

// The function must not call anything that takes the lock itself, such as Links, since a second
// rtnl_lock ends the process. A device that it unregisters stays allocated until the lock is
// released.
int WithLink(const std::string& name, const std::function<int(net_device*)>& function) {
  LinkLock lock;
  auto found = by_name.find(name);
  return found == by_name.end() ? -ENODEV : function(found->second);
}

int DeleteLink(const std::string& name) {
  return WithLink(name, [](net_device* device) {
    Unregister({Get(device)});
    return 0;
  });
}

std::vector<std::string> Links() {
  LinkLock lock;
  std::vector<std::string> names;
  for (auto& [name, device] : by_name) names.push_back(name);
  return names;
}

// The address is checked and the receive mode set only on the way up; a refused address leaves the
// device as it was. Going down cannot fail.
int SwitchLink(net_device* device, bool up) {
  if (up) {
    if (int error = device->netdev_ops->ndo_validate_addr(device); error < 0) return error;
    device->netdev_ops->ndo_set_rx_mode(device);
  }
  Get(device)->up = up;
  return 0;
}

bool HasCarrier(const net_device* device) { return static_cast<const Device*>(device)->carrier; }
int Index(const net_device* device) { return static_cast<const Device*>(device)->index; }

int Transmit(int index, sk_buff* packet) {
  ReadSection section;
  Device* device = by_index[index];
  // The device may be switched off or unregistered right after this test. The section still keeps
  // it whole until ndo_start_xmit returns.
  if (device && device->up) return device->netdev_ops->ndo_start_xmit(packet, device);
  // The driver did not get the packet, so the caller's reference is dropped here.
  consume_skb(packet);
  return device ? -ENETDOWN : -ENODEV;
}

rtnl_link_stats64 DeletedStatistics() {
  LinkLock lock;
  return deleted;
}

Usage InUse() {
  LinkLock lock;
  return {kinds.size(), devices, ProcessorMemoryInUse(), PacketsInUse()};
}

}  // namespace host

using namespace host;

extern "C" {

net_device* alloc_netdev_mqs(int private_size, const char* name, unsigned char name_assign_type,
                             void (*setup)(net_device*), unsigned tx_queues, unsigned rx_queues) {
  Require(!private_size && tx_queues == 1 && rx_queues == 1,
          "private memory and several queues are not supported");
  Require(strlen(name) < IFNAMSIZ, "the device's name is too long");
  if (FailsNow(Fault::kDevice)) return nullptr;
  // The parentheses zero the net_device part, so setup starts from cleared fields.
  auto device = new Device();
  devices++;
  setup(device);
  strcpy(device->name, name);
  device->name_assign_type = name_assign_type;
  return device;
}

int register_netdevice(net_device* registered) {
  RequireLinkLock();
  Device* device = Get(registered);
  Require(device->state == Device::kAllocated, "the device was registered before");
  // Transmit calls ndo_start_xmit from many threads at once, with no queue or lock around it, so
  // the device must declare that it can do without them.
  Require(device->priv_flags & IFF_NO_QUEUE && device->features & 1 << NETIF_F_LLTX_BIT,
          "transmit queues and their locks are not supported");
  if (int error = ChooseName(device); error < 0) return error;
  if (device->netdev_ops->ndo_init) {
    // A failed ndo_init has to clean up after itself: ndo_uninit is called only for failures after
    // it succeeded.
    if (int error = device->netdev_ops->ndo_init(device); error < 0) return error;
  }
  // The injected failure comes after ndo_init, so it takes the same way back as a full index
  // table.
  int error = FailsNow(Fault::kRegistration) ? -EBUSY : ChooseIndex(device);
  if (error < 0) {
    if (device->netdev_ops->ndo_uninit) device->netdev_ops->ndo_uninit(device);
    return error;
  }
  device->state = Device::kRegistered;
  by_name[device->name] = device;
  // Comes last, because it shows the device to senders, who must find it complete. They get
  // -ENETDOWN until SwitchLink sets `up`.
  by_index[device->index] = device;
  return 0;
}

void free_netdev(net_device* device) {
  Require(Get(device)->state != Device::kRegistered, "a registered device is freed");
  delete Get(device);
  devices--;
}

void netif_carrier_on(net_device* device) { Get(device)->carrier = true; }
void netif_carrier_off(net_device* device) { Get(device)->carrier = false; }

void ether_setup(net_device* device) {
  device->type = 1;
  device->hard_header_len = 14;
  device->addr_len = ETH_ALEN;
  device->mtu = device->max_mtu = 1500;
  device->min_mtu = 68;
  device->flags = IFF_MULTICAST | 0x2;  // and broadcasts
  device->features |= kSoftwareFeatures;
}

int eth_validate_addr(net_device* device) { return IsValid(device->dev_addr) ? 0 : -EADDRNOTAVAIL; }

int eth_mac_addr(net_device* device, void* socket_address) {
  auto address = reinterpret_cast<const uint8_t*>(static_cast<const sockaddr*>(socket_address)->sa_data);
  // A device that is up changes its address only if it has declared that it can do so while
  // sending.
  if (Get(device)->up && !(device->priv_flags & IFF_LIVE_ADDR_CHANGE)) return -EBUSY;
  if (!IsValid(address)) return -EADDRNOTAVAIL;
  memcpy(device->dev_addr, address, ETH_ALEN);
  return 0;
}

int ethtool_op_get_ts_info(net_device*, ethtool_ts_info* info) {
  *info = {.so_timestamping = 1 << 1 | 1 << 3 | 1 << 4, .phc_index = -1};  // software only, both ways
  return 0;
}

int __rtnl_link_register(rtnl_link_ops* ops) {
  RequireLinkLock();
  // Keeps the pointer, so `ops` must stay valid until it is unregistered. A second kind of the
  // same name leaves the first in place.
  return kinds.emplace(ops->kind, ops).second ? 0 : -EEXIST;
}

void __rtnl_link_unregister(rtnl_link_ops* ops) {
  RequireLinkLock();
  // Collected first, because Unregister erases from by_name and would invalidate the iterator of
  // this loop.
  std::vector<Device*> gone;
  for (auto& [name, device] : by_name) {
    if (device->rtnl_link_ops == ops) gone.push_back(device);
  }
  Unregister(gone);
  kinds.erase(ops->kind);
}

void rtnl_link_unregister(rtnl_link_ops* ops) {
  // This lock goes first, as down_write demands. The devices are freed inside rtnl_unlock, so none
  // of this kind is left when the function returns.
  down_write(&pernet_ops_rwsem);
  rtnl_lock();
  __rtnl_link_unregister(ops);
  rtnl_unlock();
  up_write(&pernet_ops_rwsem);
}

}  // extern "C"
