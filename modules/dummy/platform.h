// What the module expects of the kernel that loads it: the records it fills and reads, and the functions it
// calls, under the kernel's own names. A record without members is the kernel's business alone.
//
// Every layout here is part of the contract: a module only loads into a kernel that was built with the same
// text of this file (see module_format.h). Functions that can fail return 0 or a negative error number.
#pragma once

#include <stddef.h>
#include <stdint.h>

// The error numbers that the module returns.
#define ENOMEM 12
#define EINVAL 22
#define EADDRNOTAVAIL 99

// Marks a reference to per-processor memory. It is no address: each processor finds its own copy at the
// reference plus its this_cpu_off.
#define __percpu

extern "C" {

struct ethtool_ts_info;
struct net_device;
struct netlink_ext_ack;
struct rw_semaphore;
struct sk_buff;
struct skb_shared_hwtstamps;

// ---- Locks and scheduling ----

// Guards the list of per-namespace operations. Taken before the routing-netlink lock, never while that is
// held.
extern rw_semaphore pernet_ops_rwsem;
void down_write(rw_semaphore* semaphore);
void up_write(rw_semaphore* semaphore);

// The routing-netlink lock guards the link registry and every device's registration. Unregistered devices are
// freed when it is released.
void rtnl_lock();
void rtnl_unlock();

// Lets others run, where they wait for the processor. Not from a transmit function.
void cond_resched();

// Locks that point at the same key form one class for the lock checker.
struct lock_class_key {
  uint8_t subkeys[8];
};

// ---- Processors and their memory ----

inline constexpr unsigned kGfpKernel = 0xcc0;  // may wait, reclaim memory and start I/O

extern unsigned long this_cpu_off;  // per-processor: its place is relative to the GS segment
extern unsigned int nr_cpu_ids;
extern const unsigned long __cpu_possible_mask[];
// The first set bit at or after `start`, or `size` when there is none.
unsigned long _find_next_bit(const unsigned long* bits, unsigned long size, unsigned long start);

// Zeroed memory on every possible processor, or null. `alignment` is a power of two.
void __percpu* __alloc_percpu_gfp(size_t size, size_t alignment, unsigned gfp);
void free_percpu(void __percpu* memory);

// ---- Module parameters ----

struct kernel_param;

struct kernel_param_ops {
  int (*set)(const char* value, const kernel_param* parameter);
};
extern const kernel_param_ops param_ops_int;

struct kernel_param {
  const char* name;
  const kernel_param_ops* ops;
  uint16_t perm;  // of its file in the module's parameter directory; 0: it has none
  void* arg;
};

// ---- Packets ----

enum { SKBTX_SW_TSTAMP = 1 << 1 };

struct skb_shared_info {
  uint8_t tx_flags;
};

struct sk_buff {
  uint32_t len;
  skb_shared_info* shared_info;
};

// Hands a copy to a time-stamping PHY, if the packet wants one.
void skb_clone_tx_timestamp(sk_buff* packet);
// Reports a transmit time stamp to the packet's sender: `stamps`, or the present time where that is null.
void skb_tstamp_tx(sk_buff* packet, skb_shared_hwtstamps* stamps);
// Gives up one reference to a packet that reached its destination.
void consume_skb(sk_buff* packet);

// ---- Network devices ----

using netdev_features_t = uint64_t;

enum {
  NETIF_F_SG_BIT = 0,
  NETIF_F_HW_CSUM_BIT = 3,
  NETIF_F_HIGHDMA_BIT = 5,
  NETIF_F_FRAGLIST_BIT = 6,
  NETIF_F_LLTX_BIT = 12,  // transmits without the transmit queue lock
  NETIF_F_TSO_BIT = 16,
  NETIF_F_TSO_ECN_BIT = 18,
  NETIF_F_TSO_MANGLEID_BIT = 19,
  NETIF_F_TSO6_BIT = 20,
  NETIF_F_GSO_GRE_BIT = 22,
  NETIF_F_GSO_GRE_CSUM_BIT = 23,
  NETIF_F_GSO_IPXIP4_BIT = 24,
  NETIF_F_GSO_IPXIP6_BIT = 25,
  NETIF_F_GSO_UDP_TUNNEL_BIT = 26,
  NETIF_F_GSO_UDP_TUNNEL_CSUM_BIT = 27,
  NETIF_F_GSO_SCTP_BIT = 30,
  NETIF_F_GSO_UDP_L4_BIT = 33,
  NETIF_F_GSO_FRAGLIST_BIT = 34,
};

enum { IFF_NOARP = 0x80, IFF_MULTICAST = 0x1000 };                  // net_device::flags
enum { IFF_LIVE_ADDR_CHANGE = 0x8000, IFF_NO_QUEUE = 0x80000 };     // net_device::priv_flags
enum { NET_ADDR_PERM = 0, NET_ADDR_RANDOM = 1, NET_ADDR_SET = 3 };  // net_device::addr_assign_type
enum { NET_NAME_ENUM = 1, NET_NAME_USER = 3 };                      // net_device::name_assign_type
enum { ETH_ALEN = 6, IFNAMSIZ = 16 };
enum netdev_tx_t { NETDEV_TX_OK = 0 };

// Lets a 32-bit kernel read 64-bit counters whole. A 64-bit kernel needs nothing for that.
struct u64_stats_sync {};

struct alignas(16) pcpu_lstats {
  uint64_t packets;
  uint64_t bytes;
  [[no_unique_address]] u64_stats_sync syncp;
};
static_assert(sizeof(pcpu_lstats) == 16);

struct rtnl_link_stats64 {
  uint64_t rx_packets, tx_packets, rx_bytes, tx_bytes;
  uint64_t rx_errors, tx_errors, rx_dropped, tx_dropped;
  uint64_t multicast, collisions;
};

struct net_device_ops {
  int (*ndo_init)(net_device* device);  // on registration
  // After the last transmission, or when registration fails after ndo_init.
  void (*ndo_uninit)(net_device* device);
  netdev_tx_t (*ndo_start_xmit)(sk_buff* packet, net_device* device);  // owns the packet
  void (*ndo_set_rx_mode)(net_device* device);
  int (*ndo_set_mac_address)(net_device* device, void* socket_address);
  int (*ndo_validate_addr)(net_device* device);
  void (*ndo_get_stats64)(net_device* device, rtnl_link_stats64* stats);
  int (*ndo_change_carrier)(net_device* device, bool carrier);
};

struct ethtool_ops {
  int (*get_ts_info)(net_device* device, ethtool_ts_info* info);
};

struct rtnl_link_ops;

struct net_device {
  const net_device_ops* netdev_ops;
  pcpu_lstats __percpu* lstats;
  netdev_features_t features;         // in use
  netdev_features_t hw_features;      // that users may switch
  netdev_features_t hw_enc_features;  // for encapsulated packets
  uint32_t flags;
  uint32_t priv_flags;
  uint32_t mtu, min_mtu, max_mtu;  // a limit of 0 is none
  uint16_t type;
  uint16_t hard_header_len;
  uint8_t addr_len;
  uint8_t addr_assign_type;
  uint8_t name_assign_type;
  bool needs_free_netdev;  // the kernel frees the device once it is unregistered
  uint8_t dev_addr[32];    // the first addr_len bytes count
  const ethtool_ops* ethtool_ops;
  const rtnl_link_ops* rtnl_link_ops;
  lock_class_key* qdisc_tx_busylock;
  char name[IFNAMSIZ];
};

// A new device, not registered, set up by `setup`; or null. A "%d" in its name is filled in on registration.
net_device* alloc_netdev_mqs(int private_size, const char* name, unsigned char name_assign_type,
                             void (*setup)(net_device*), unsigned tx_queues, unsigned rx_queues);
// Needs the routing-netlink lock. After a failure the device is as before and still the caller's.
int register_netdevice(net_device* device);
void free_netdev(net_device* device);

void netif_carrier_on(net_device* device);
void netif_carrier_off(net_device* device);
// The sums of device->lstats over all processors.
void dev_lstats_read(net_device* device, uint64_t* packets, uint64_t* bytes);

void ether_setup(net_device* device);
int eth_mac_addr(net_device* device, void* socket_address);
int eth_validate_addr(net_device* device);
int ethtool_op_get_ts_info(net_device* device, ethtool_ts_info* info);
void get_random_bytes(void* buffer, size_t size);

// ---- The link registry ----

enum { IFLA_ADDRESS = 1, IFLA_MAX = 63 };

// An attribute: this header, then nla_len - sizeof(nlattr) bytes.
struct nlattr {
  uint16_t nla_len;
  uint16_t nla_type;
};

struct rtnl_link_ops {
  const char* kind;
  size_t priv_size;
  void (*setup)(net_device* device);
  // `attributes` is indexed by type; absent ones are null.
  int (*validate)(nlattr* attributes[], nlattr* data[], netlink_ext_ack* extack);
};

// The first two need both locks, the third takes them. Unregistering removes every device of the kind.
int __rtnl_link_register(rtnl_link_ops* ops);
void __rtnl_link_unregister(rtnl_link_ops* ops);
void rtnl_link_unregister(rtnl_link_ops* ops);

}  // extern "C"

// This processor's copy. Holds as long as the caller stays on the processor, as in a transmit function.
template <typename T>
inline T* this_cpu_ptr(T __percpu* reference) {
  uintptr_t offset;
  asm("movq %%gs:%1, %0" : "=r"(offset) : "m"(this_cpu_off));
  return reinterpret_cast<T*>(reinterpret_cast<uintptr_t>(reference) + offset);
}

// Adds to a counter that only this processor writes, in one instruction: an interrupt can't fall in between,
// and other processors read a whole value.
inline void this_cpu_count(uint64_t* counter, uint64_t amount) {
  asm("addq %1, %0" : "+m"(*counter) : "re"(amount) : "cc");
}

template <typename Function>
inline void for_each_possible_cpu(Function function) {
  for (unsigned long cpu = 0;; cpu++) {
    cpu = _find_next_bit(__cpu_possible_mask, nr_cpu_ids, cpu);
    if (cpu >= nr_cpu_ids) return;
    function(cpu);
  }
}

inline void u64_stats_init(pcpu_lstats __percpu*, unsigned long) {}
