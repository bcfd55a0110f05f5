// A network device that takes every packet, counts it and drops it: a place to hold an address that never
// goes down, or a sink to measure senders with.
//
// Any number of processors transmits at once. Each counts in memory of its own, so that the path has no lock
// and writes nothing that another processor reads, except when somebody asks for the statistics.
#include "modules/dummy/platform.h"

namespace {

template <typename... Bits>
constexpr netdev_features_t FeatureSet(Bits... bits) {
  return ((netdev_features_t{1} << bits) | ...);
}

// Whatever a sender could leave to the hardware is left to it: the packet is dropped anyway.
constexpr netdev_features_t kFeatures = FeatureSet(
    NETIF_F_SG_BIT, NETIF_F_HW_CSUM_BIT, NETIF_F_HIGHDMA_BIT, NETIF_F_FRAGLIST_BIT, NETIF_F_LLTX_BIT,
    NETIF_F_TSO_BIT, NETIF_F_TSO_ECN_BIT, NETIF_F_TSO_MANGLEID_BIT, NETIF_F_TSO6_BIT, NETIF_F_GSO_GRE_BIT,
    NETIF_F_GSO_GRE_CSUM_BIT, NETIF_F_GSO_IPXIP4_BIT, NETIF_F_GSO_IPXIP6_BIT, NETIF_F_GSO_UDP_TUNNEL_BIT,
    NETIF_F_GSO_UDP_TUNNEL_CSUM_BIT, NETIF_F_GSO_SCTP_BIT, NETIF_F_GSO_UDP_L4_BIT, NETIF_F_GSO_FRAGLIST_BIT);

}  // namespace

extern "C" {

static int numdummies = 1;

// The transmit busy locks of all dummy devices form one lock class of their own.
static lock_class_key qdisc_tx_busylock_key;

static int dummy_dev_init(net_device* dev) {
  dev->lstats = static_cast<pcpu_lstats __percpu*>(
      __alloc_percpu_gfp(sizeof(pcpu_lstats), alignof(pcpu_lstats), kGfpKernel));
  if (!dev->lstats) return -ENOMEM;
  for_each_possible_cpu([dev](unsigned long cpu) { u64_stats_init(dev->lstats, cpu); });
  dev->qdisc_tx_busylock = &qdisc_tx_busylock_key;
  return 0;
}

static void dummy_dev_uninit(net_device* dev) { free_percpu(dev->lstats); }

static netdev_tx_t dummy_xmit(sk_buff* skb, net_device* dev) {
  pcpu_lstats* lstats = this_cpu_ptr(dev->lstats);
  this_cpu_count(&lstats->bytes, skb->len);
  this_cpu_count(&lstats->packets, 1);

  skb_clone_tx_timestamp(skb);
  if (skb->shared_info->tx_flags & SKBTX_SW_TSTAMP) skb_tstamp_tx(skb, nullptr);
  consume_skb(skb);
  return NETDEV_TX_OK;
}

// Nothing is received, so there is nothing to filter.
static void set_multicast_list(net_device*) {}

static void dummy_get_stats64(net_device* dev, rtnl_link_stats64* stats) {
  dev_lstats_read(dev, &stats->tx_packets, &stats->tx_bytes);
}

static int dummy_change_carrier(net_device* dev, bool new_carrier) {
  if (new_carrier)
    netif_carrier_on(dev);
  else
    netif_carrier_off(dev);
  return 0;
}

static const net_device_ops dummy_netdev_ops = {
    .ndo_init = dummy_dev_init,
    .ndo_uninit = dummy_dev_uninit,
    .ndo_start_xmit = dummy_xmit,
    .ndo_set_rx_mode = set_multicast_list,
    .ndo_set_mac_address = eth_mac_addr,
    .ndo_validate_addr = eth_validate_addr,
    .ndo_get_stats64 = dummy_get_stats64,
    .ndo_change_carrier = dummy_change_carrier,
};

static const ethtool_ops dummy_ethtool_ops = {.get_ts_info = ethtool_op_get_ts_info};

// A random address that is nobody's: unicast, and marked as locally administered.
static void set_random_address(net_device* dev) {
  dev->addr_assign_type = NET_ADDR_RANDOM;
  get_random_bytes(dev->dev_addr, ETH_ALEN);
  dev->dev_addr[0] &= ~0x01;
  dev->dev_addr[0] |= 0x02;
}

static void dummy_setup(net_device* dev) {
  ether_setup(dev);
  dev->priv_flags |= IFF_LIVE_ADDR_CHANGE | IFF_NO_QUEUE;
  dev->netdev_ops = &dummy_netdev_ops;
  dev->needs_free_netdev = true;

  dev->flags |= IFF_NOARP;
  dev->flags &= ~IFF_MULTICAST;
  dev->features |= kFeatures;
  dev->hw_features |= dev->features;
  dev->hw_enc_features |= dev->features;
  dev->ethtool_ops = &dummy_ethtool_ops;
  set_random_address(dev);

  dev->min_mtu = 0;
  dev->max_mtu = 0;
}

static int dummy_validate(nlattr* tb[], nlattr*[], netlink_ext_ack*) {
  const nlattr* attribute = tb[IFLA_ADDRESS];
  if (!attribute) return 0;
  if (attribute->nla_len != sizeof(nlattr) + ETH_ALEN) return -EINVAL;

  auto address = reinterpret_cast<const uint8_t*>(attribute + 1);
  bool multicast = address[0] & 0x01;
  bool zero = !(address[0] | address[1] | address[2] | address[3] | address[4] | address[5]);
  return multicast || zero ? -EADDRNOTAVAIL : 0;
}

static rtnl_link_ops dummy_link_ops = {
    .kind = "dummy",
    .priv_size = 0,
    .setup = dummy_setup,
    .validate = dummy_validate,
};

static int dummy_init_one() {
  net_device* dev = alloc_netdev_mqs(0, "dummy%d", NET_NAME_ENUM, dummy_setup, 1, 1);
  if (!dev) return -ENOMEM;
  dev->rtnl_link_ops = &dummy_link_ops;
  int err = register_netdevice(dev);
  if (err < 0) {
    free_netdev(dev);
    return err;
  }
  return 0;
}

static int dummy_register() {
  int err = __rtnl_link_register(&dummy_link_ops);
  if (err < 0) return err;
  err = 0;
  for (int i = 0; i < numdummies && !err; i++) {
    err = dummy_init_one();
    cond_resched();
  }
  if (err) __rtnl_link_unregister(&dummy_link_ops);
  return err;
}

int dummy_init_module() {
  down_write(&pernet_ops_rwsem);
  rtnl_lock();
  int err = dummy_register();
  rtnl_unlock();
  up_write(&pernet_ops_rwsem);
  return err;
}

void dummy_cleanup_module() { rtnl_link_unregister(&dummy_link_ops); }

// The names that the module loader looks for.
int init_module() __attribute__((alias("dummy_init_module")));
void cleanup_module() __attribute__((alias("dummy_cleanup_module")));

[[gnu::section("__param"), gnu::used, gnu::aligned(8)]] static const kernel_param numdummies_parameter = {
    "numdummies", &param_ops_int, 0, &numdummies};

// One array: the compiler is free to reorder and pad several. The build adds what it knows itself.
[[gnu::section(".modinfo"), gnu::used, gnu::aligned(1)]] static const char module_information[] =
    "alias=rtnl-link-dummy\0"
    "license=GPL\0"
    "parm=numdummies:Number of dummy pseudo devices\0"
    "parmtype=numdummies:int";

}  // extern "C"
