/*
 * Loads the built module file through the host library and drives its devices as a kernel would:
 * links are made, looked up by name, switched on, sent to by index and deleted. A test calls Load
 * first, because no dummy link exists before that, and reaches a device's own operations through
 * WithLink. Faults can be ordered in advance with FailNth, and after each test the fixture unloads
 * the module and demands that nothing is still in use. The first tests examine the file itself,
 * the last ones send from many threads.
 */
#include <gtest/gtest.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>
#include <thread>

#include "modules/dummy/host/host.h"
#include "modules/dummy/host/module.h"
#include "modules/dummy/module_format.h"

using namespace host;

namespace {

std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  EXPECT_TRUE(file) << path;
  return {std::istreambuf_iterator<char>(file), {}};
}

// The output of a command; its result goes to `status`.
std::string Output(const std::string& command, int* status) {
  FILE* pipe = popen(command.c_str(), "r");
  std::string output;
  char buffer[4096];
  // Appends by size, not as a C string, since the sections read this way contain zero bytes.
  for (size_t size; (size = fread(buffer, 1, sizeof(buffer), pipe)) > 0;) output.append(buffer, size);
  *status = pclose(pipe);
  return output;
}

// Every test runs on a processor and leaves nothing behind.
class Dummy : public testing::Test {
 protected:
  // Unloading comes first, as the devices of a loaded module would count as in use. A count of 0
  // withdraws a fault that a test ordered and never reached.
  void TearDown() override {
    module.reset();
    FailNth(Fault::kDevice, 0);
    FailNth(Fault::kProcessorMemory, 0);
    FailNth(Fault::kRegistration, 0);
    EXPECT_EQ(InUse(), Usage{});
  }

  int Load(const std::string& parameters = "") {
    int error;
    // The new module is loaded before the old one in `module` is let go. A test that loads twice
    // must therefore reset `module` in between, or the second load meets the first copy and fails
    // with -EEXIST.
    module = Module::Load(file, parameters, &error);
    return error;
  }

  // Declared before `module` and so destroyed after it: loading and unloading both happen on a
  // processor.
  Processor processor;
  const std::string file = ReadFile(MODULE_FILE);
  std::unique_ptr<Module> module;
};

// Switches the link on and returns its index, which Transmit takes. The comma expression stores
// the index and hands the result of SwitchLink to WithLink. If there is no such link, the
// expectation fails and the index is 0.
int UpIndex(const std::string& name) {
  int index = 0;
  EXPECT_EQ(
      WithLink(name, [&](net_device* device) { return index = Index(device), SwitchLink(device, true); }), 0);
  return index;
}

// `stats` is what the structure holds before the device fills it in, so a caller can see which
// fields the device leaves alone.
rtnl_link_stats64 Statistics(const std::string& name, rtnl_link_stats64 stats = {}) {
  EXPECT_EQ(WithLink(name,
                     [&](net_device* device) {
                       device->netdev_ops->ndo_get_stats64(device, &stats);
                       return 0;
                     }),
            0);
  return stats;
}

TEST_F(Dummy, FileTellsKernelWhatItIsAndNeeds) {
  int status;
  std::string information =
      Output("objcopy -O binary --only-section=.modinfo " MODULE_FILE " /dev/stdout", &status);
  ASSERT_EQ(status, 0);
  size_t digits = information.find("srcversion=") + strlen("srcversion=");
  ASSERT_LT(digits + 23, information.size());
  EXPECT_EQ(information.substr(digits, 23).find_first_not_of("0123456789ABCDEF"), std::string::npos);
  // The source version changes with the source, so only its form is checked, 23 hexadecimal
  // digits, and a star takes its place in the comparison.
  information.replace(digits, 23, "*");
  const char expected[] =
      "alias=rtnl-link-dummy\0license=GPL\0parm=numdummies:Number of dummy pseudo devices\0"
      "parmtype=numdummies:int\0ovrinversion=9.5\0srcversion=*\0depends=\0retpoline=Y\0intree=Y\0name=dummy\0"
      "vermagic=5.14.0-503.11.1.wq9_5.x86_64 SMP preempt mod_unload modversions ";
  // sizeof counts the zero at the end of the literal too, which closes the last entry of the
  // section.
  EXPECT_EQ(information, std::string(expected, sizeof(expected)));

  std::string versions =
      Output("objcopy -O binary --only-section=__versions " MODULE_FILE " /dev/stdout", &status);
  ASSERT_EQ(versions.size() % sizeof(modversion_info), 0u);
  std::multiset<std::string> versioned;
  // An entry is 64 bytes, an 8-byte version and then the name, which ends at its first zero.
  for (size_t i = 0; i < versions.size(); i += 64) versioned.insert(versions.c_str() + i + 8);
  std::istringstream undefined(Output("nm -u " MODULE_FILE " | grep -Ev '__(a|t)san' | tr -d 'U '", &status));
  // module_layout has a version though no code refers to it, so nm doesn't list it. Being
  // multisets, the two sides also differ when a name is versioned twice.
  std::multiset<std::string> used = {"module_layout"};
  for (std::string name; undefined >> name;) used.insert(name);
  EXPECT_EQ(versioned, used);
}

TEST_F(Dummy, SignatureCoversModule) {
  std::string_view elf, signature;
  ASSERT_TRUE(SplitSignature(file, &elf, &signature));
  std::string folder = (std::filesystem::temp_directory_path() / "dummy.XXXXXX").string();
  // mkdtemp writes the real name over the X's in place, so `folder` is right from here on.
  ASSERT_TRUE(mkdtemp(folder.data()));
  std::ofstream(folder + "/signature", std::ios::binary) << signature;
  std::string changed(elf);
  // A single flipped bit in the middle: the length stays, and only a signature over the content
  // can tell.
  changed[changed.size() / 2] ^= 1;
  std::ofstream(folder + "/module", std::ios::binary) << elf;
  // Each of these streams is a temporary that closes at the end of its statement, so the files are
  // complete before openssl reads them.
  std::ofstream(folder + "/changed", std::ios::binary) << changed;

  auto verify = [&](const std::string& content) {
    int status;
    // -noverify leaves out the check of the certificate chain; the signature is still checked
    // against the content.
    Output("openssl cms -verify -binary -inform DER -in " + folder + "/signature -content " + folder + "/" +
               content + " -certfile " SIGNING_CERTIFICATE " -noverify -out /dev/null 2>&1",
           &status);
    return status;
  };
  EXPECT_EQ(verify("module"), 0);
  EXPECT_NE(verify("changed"), 0);
  std::filesystem::remove_all(folder);
}

TEST_F(Dummy, OtherKernelRefusesFile) {
  auto replaced = [&](const std::string& from, const std::string& to) {
    std::string changed = file;
    size_t place = changed.find(from);
    EXPECT_NE(place, std::string::npos);
    return changed.replace(place, to.size(), to);
  };
  uint64_t version = SymbolVersion("consume_skb");
  // Version and name together, as they stand in the table of versions. The name alone could be
  // found first in another section.
  std::string entry = std::string(reinterpret_cast<char*>(&version), 8) + "consume_skb";
  struct {
    const char* what;
    std::string file;
    int error;
  } cases[] = {
      {"unsigned", file.substr(0, file.size() - 1), -EKEYREJECTED},
      {"another release", replaced("vermagic=5.14", "vermagic=5.15"), -ENOEXEC},
      {"a symbol changed", replaced(entry, "????"), -ENOEXEC},
      {"a symbol without version", replaced(entry, entry.substr(0, 8) + "?"), -ENOEXEC},
      {"no object", replaced("\177ELF", "????"), -ENOEXEC},
  };
  for (auto& test : cases) {
    int error = 0;
    EXPECT_FALSE(Module::Load(test.file, "", &error)) << test.what;
    EXPECT_EQ(error, test.error) << test.what;
  }
}

// The loop in the module counts up from 0, so zero and negative numbers load well and make no
// device. 0x10 is read as 16, and 2147483648 is one more than an int holds.
TEST_F(Dummy, LoadsWithParameters) {
  struct {
    const char* parameters;
    int error;
    size_t devices;
  } cases[] = {
      {"", 0, 1},
      {"numdummies=0", 0, 0},
      {"numdummies=-7", 0, 0},
      {"numdummies=-2147483648", 0, 0},
      {"numdummies=0x10", 0, 16},
      {"numdummies=2147483648", -ERANGE, 0},
      {"numdummies=two", -EINVAL, 0},
      {"dummies=2", -EINVAL, 0},
  };
  for (auto& test : cases) {
    EXPECT_EQ(Load(test.parameters), test.error) << test.parameters;
    std::set<std::string> names;
    for (size_t i = 0; i < test.devices; i++) names.insert("dummy" + std::to_string(i));
    std::vector<std::string> links = Links();
    EXPECT_EQ(std::set(links.begin(), links.end()), names) << test.parameters;

    // The kind is there in any case, unless loading failed.
    EXPECT_EQ(NewLink("dummy", "", std::nullopt), test.error ? -EOPNOTSUPP : 0) << test.parameters;
    // This also removes the link that NewLink just made, so the next case starts at dummy0 again.
    module.reset();
    EXPECT_EQ(InUse(), Usage{}) << test.parameters;
  }
}

TEST_F(Dummy, FailedLoadLeavesNothing) {
  struct {
    Fault fault;
    int error;
  } cases[] = {{Fault::kDevice, -ENOMEM}, {Fault::kProcessorMemory, -ENOMEM}, {Fault::kRegistration, -EBUSY}};
  for (auto [fault, error] : cases) {
    // With three devices, fault number 2 hits the second, after one has been registered that must
    // be taken back. Number 4 is never reached, so that load succeeds.
    for (int nth = 1; nth <= 4; nth++) {
      SCOPED_TRACE(testing::Message() << "fault " << static_cast<int>(fault) << ", number " << nth);
      size_t before = Reschedules();
      FailNth(fault, nth);
      EXPECT_EQ(Load("numdummies=3"), nth <= 3 ? error : 0);
      // The module offers to reschedule after each attempt, also the failed one: twice for fault
      // 2, three times for faults 3 and 4.
      EXPECT_EQ(Reschedules() - before, static_cast<size_t>(std::min(nth, 3)));
      if (nth <= 3) {
        EXPECT_EQ(InUse(), Usage{});
      }
      module.reset();
      FailNth(fault, 0);
    }
  }
}

TEST_F(Dummy, SecondCopyFailsAndHarmsNothing) {
  ASSERT_EQ(Load("numdummies=2"), 0);
  int error;
  // Not through the fixture's Load, which would assign to `module` and so unload the first copy.
  EXPECT_FALSE(Module::Load(file, "", &error));
  EXPECT_EQ(error, -EEXIST);
  EXPECT_EQ(Links(), (std::vector<std::string>{"dummy0", "dummy1"}));
}

TEST_F(Dummy, ChecksAddressOfNewLink) {
  ASSERT_EQ(Load("numdummies=0"), 0);
  // Five, seven and no bytes fail on the length. Six bytes fail if the lowest bit of the first is
  // set, as in 0x01 and 0xff, or if all are zero; 0xfe has that bit clear and passes.
  struct {
    Address address;
    int error;
  } cases[] = {
      {{2, 0, 0, 0, 0}, -EINVAL},
      {{2, 0, 0, 0, 0, 0, 0}, -EINVAL},
      {{}, -EINVAL},
      {{1, 0, 0x5e, 0, 0, 1}, -EADDRNOTAVAIL},
      {{0xff, 0xff, 0xff, 0xff, 0xff, 0xff}, -EADDRNOTAVAIL},
      {{0, 0, 0, 0, 0, 0}, -EADDRNOTAVAIL},
      {{0, 0, 0, 0, 0, 1}, 0},
      {{0xfe, 1, 1, 1, 1, 1}, 0},
  };
  for (auto& test : cases) {
    SCOPED_TRACE(testing::PrintToString(test.address));
    EXPECT_EQ(NewLink("dummy", "sink", test.address), test.error);
    // A refused address must leave no link behind, so there is nothing to delete.
    EXPECT_EQ(DeleteLink("sink"), test.error ? -ENODEV : 0);
  }
}

TEST_F(Dummy, InventsAddresses) {
  ASSERT_EQ(Load("numdummies=100"), 0);
  std::set<Address> addresses;
  for (const std::string& name : Links()) {
    WithLink(name, [&](net_device* device) {
      EXPECT_EQ(device->dev_addr[0] & 3, 2) << "multicast, or another maker's";
      EXPECT_EQ(device->addr_assign_type, NET_ADDR_RANDOM);
      addresses.emplace(device->dev_addr, device->dev_addr + ETH_ALEN);
      return 0;
    });
  }
  // 46 of the 48 bits are random, so the chance that two of 100 addresses agree is less than one
  // in ten billion.
  EXPECT_EQ(addresses.size(), 100u);
}

TEST_F(Dummy, DeviceOffersEverythingAndLimitsNothing) {
  ASSERT_EQ(Load("numdummies=2"), 0);
  lock_class_key* key = nullptr;
  for (const char* name : {"dummy0", "dummy1"}) {
    WithLink(name, [&](net_device* device) {
      // Those of every Ethernet device are bit 14 here.
      EXPECT_EQ(device->features, 0x64fdd1069u | 1 << 14);
      EXPECT_EQ(device->hw_features, device->features);
      EXPECT_EQ(device->hw_enc_features, device->features);
      EXPECT_EQ(device->flags & (IFF_NOARP | IFF_MULTICAST), static_cast<uint32_t>(IFF_NOARP));
      // A maximum of 0 means that there is no upper limit.
      EXPECT_EQ(device->min_mtu | device->max_mtu, 0u);
      EXPECT_TRUE(device->qdisc_tx_busylock);
      // The first device only supplies the key; the second must point to the same one.
      EXPECT_TRUE(!key || key == device->qdisc_tx_busylock) << "a lock class of its own";
      key = device->qdisc_tx_busylock;

      uint32_t time_stamping[2] = {};
      auto info = reinterpret_cast<ethtool_ts_info*>(time_stamping);
      EXPECT_EQ(device->ethtool_ops->get_ts_info(device, info), 0);
      EXPECT_EQ(time_stamping[0], 0x1au);
      return 0;
    });
  }
}

TEST_F(Dummy, ChangesCarrierAndAddressWhileUp) {
  ASSERT_EQ(Load(), 0);
  UpIndex("dummy0");
  WithLink("dummy0", [](net_device* device) {
    // Switches both ways and also sets a state that is already there.
    for (bool carrier : {true, false, false, true}) {
      EXPECT_EQ(device->netdev_ops->ndo_change_carrier(device, carrier), 0);
      EXPECT_EQ(HasCarrier(device), carrier);
    }
    sockaddr address = {.sa_family = 1, .sa_data = {2, 3, 4, 5, 6, 7}};
    // The link is up, and eth_mac_addr would answer -EBUSY if dummy_setup had not set
    // IFF_LIVE_ADDR_CHANGE.
    EXPECT_EQ(device->netdev_ops->ndo_set_mac_address(device, &address), 0);
    EXPECT_EQ(memcmp(device->dev_addr, address.sa_data, ETH_ALEN), 0);
    return 0;
  });
}

TEST_F(Dummy, CountsAndReleasesPackets) {
  ASSERT_EQ(Load("numdummies=2"), 0);
  int index = UpIndex("dummy0");
  uint64_t bytes = 0;
  int released = 0;
  // Five lengths with four flags each make 20 packets. Their bytes add up to 17180137672, more
  // than 32 bits hold, so a counter that is too narrow would show.
  for (uint32_t length : {60u, 1514u, 0u, 65549u, 0xffffffffu}) {
    for (uint8_t flags : {0, 1, 2, 0xff}) {
      Packet* packet = NewPacket(length, flags);
      // Runs when the last reference is gone, which happens inside Transmit, while `flags` still
      // exists.
      packet->released = [&](const Packet& gone) {
        EXPECT_EQ(gone.clone_checks, 1);
        EXPECT_EQ(gone.software_stamps, flags & SKBTX_SW_TSTAMP ? 1 : 0);
        released++;
      };
      EXPECT_EQ(Transmit(index, packet), NETDEV_TX_OK);
      bytes += length;
    }
  }
  EXPECT_EQ(released, 20);

  // Counters that are not the device's own stay what they were.
  rtnl_link_stats64 before;
  // A pattern other than zero, so that a field which the device clears or adds to stands out in
  // the comparison of the whole structure.
  memset(&before, 0x55, sizeof(before));
  rtnl_link_stats64 expected = before;
  expected.tx_packets = 20;
  expected.tx_bytes = bytes;
  rtnl_link_stats64 stats = Statistics("dummy0", before);
  EXPECT_EQ(memcmp(&stats, &expected, sizeof(stats)), 0)
      << stats.tx_packets << " packets, " << stats.tx_bytes;
  EXPECT_EQ(Statistics("dummy1").tx_packets, 0u);

  // A packet that its sender holds on to survives.
  Packet* packet = NewPacket(1);
  packet->references = 2;
  EXPECT_EQ(Transmit(index, packet), NETDEV_TX_OK);
  EXPECT_EQ(packet->references, 1);
  consume_skb(packet);
}

// Senders write nothing that they share: neither the device nor the module's variables. Either would end the
// process.
TEST_F(Dummy, SendersShareNoWrites) {
  ASSERT_EQ(Load(), 0);
  int index = UpIndex("dummy0");
  net_device* device = nullptr;
  WithLink("dummy0", [&](net_device* found) { return device = found, 0; });
  ASSERT_FALSE(module->Variables().empty());
  auto protect = [&](int protection) {
    // mprotect works on whole pages and wants an aligned start, so the device and the variables
    // must each begin on a page. The packet counters are allocated apart from the device and stay
    // writable.
    ASSERT_EQ(mprotect(device, 4096, protection), 0);
    ASSERT_EQ(mprotect(module->Variables().data(), module->Variables().size(), protection), 0);
  };
  // Only now, because switching the link on writes to the device.
  protect(PROT_READ);
  std::vector<std::thread> senders;
  for (int i = 0; i < 8; i++) {
    senders.emplace_back([index] {
      Processor processor;
      for (int n = 0; n < 1000; n++) Transmit(index, NewPacket(100, SKBTX_SW_TSTAMP));
    });
  }
  for (std::thread& sender : senders) sender.join();
  // Before TearDown, as unloading writes to the device again.
  protect(PROT_READ | PROT_WRITE);
  // Eight senders with 1000 packets of 100 bytes each; none may be lost.
  EXPECT_EQ(Statistics("dummy0").tx_packets, 8000u);
  EXPECT_EQ(Statistics("dummy0").tx_bytes, 800000u);
}

// Devices are made, used and deleted, and in the end the module is unloaded, all under fire. What the devices
// counted is what the senders got through.
TEST_F(Dummy, SendsWhileDevicesComeAndGo) {
  constexpr int kSenders = 8, kMakers = 3, kRounds = 1000;
  ASSERT_EQ(Load(), 0);
  int steady = UpIndex("dummy0");
  std::atomic<uint64_t> sent = 0;
  std::atomic<int> failures = 0;
  // Devices deleted in earlier tests may be counted here already, so only the growth is compared.
  rtnl_link_stats64 before = DeletedStatistics();

  std::vector<std::thread> senders, makers;
  for (int i = 0; i < kSenders; i++) {
    senders.emplace_back([&] {
      Processor processor;
      uint64_t accepted = 0;
      // The makers' devices take the indexes behind the steady one, which only goes with the module.
      for (int index = steady, result = 0; index != steady || result != -ENODEV;) {
        // Goes round the three indexes behind the steady one and then back to it. -ENODEV from one
        // of the three only means that its device is gone for now; from the steady one it means
        // that the module is, and ends the loop.
        index = index < steady + kMakers ? index + 1 : steady;
        result = Transmit(index, NewPacket(10));
        accepted += result == NETDEV_TX_OK;
        // Else a sender is mostly interrupted inside a read section, and everybody waits for it.
        if (index == steady) std::this_thread::yield();
      }
      sent += accepted;
    });
  }
  for (int i = 0; i < kMakers; i++) {
    makers.emplace_back([&, i] {
      Processor processor;
      std::string name = "sink" + std::to_string(i);
      for (int n = 0; n < kRounds; n++) {
        if (NewLink("dummy", name, std::nullopt)) failures++;
        if (WithLink(name, [](net_device* device) { return SwitchLink(device, true); })) failures++;
        while (!Statistics(name).tx_packets) std::this_thread::yield();
        // A packet has come through by now, so every round deletes a device that senders are
        // using.
        if (DeleteLink(name)) failures++;
      }
    });
  }
  for (std::thread& maker : makers) maker.join();
  // Before the senders are joined: they stop only when dummy0 is gone, so the other order would
  // wait forever.
  module.reset();
  for (std::thread& sender : senders) sender.join();
  EXPECT_EQ(failures, 0);
  // dummy0 went with the module, so its packets are in this sum as well as those of the sinks.
  rtnl_link_stats64 after = DeletedStatistics();
  EXPECT_EQ(after.tx_packets - before.tx_packets, sent);
  EXPECT_EQ(after.tx_bytes - before.tx_bytes, 10 * sent);
}

}  // namespace
