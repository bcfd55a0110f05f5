// OpenPGP data (RFC 4880) is a row of packets, each a tag and a body. This file takes the row apart and puts
// it together; key.h and message.h know what the packets mean. Everything is in memory: keyrings, signatures
// and encrypted keys are small, and whoever read them from outside has limited their size.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace openpgp {

enum Tag : uint8_t {
  kEncryptedSessionKey = 1,  // for a public key
  kSignature = 2,
  kPassphraseSessionKey = 3,
  kOnePassSignature = 4,
  kSecretKey = 5,
  kPublicKey = 6,
  kSecretSubkey = 7,
  kCompressed = 8,
  kEncrypted = 9,  // without protection against changes
  kMarker = 10,
  kLiteral = 11,
  kTrust = 12,
  kUserId = 13,
  kPublicSubkey = 14,
  kUserAttribute = 17,
  kProtectedEncrypted = 18,
  kModificationDetection = 19
};

struct Packet {
  int tag = 0;
  std::string body;  // partial lengths joined
};

class PacketReader {
 public:
  explicit PacketReader(std::string_view data) : rest_(data) {}  // must outlive the reader
  // The next packet; nothing at the end.
  Result<std::optional<Packet>> Next();

 private:
  std::string_view rest_;
};

std::string MakePacket(Tag tag, std::string_view body);

// Takes the values off a packet's body, one by one. Past the end it gives zeros and empty texts, and Ok tells
// so: check it once, behind the last value.
class Fields {
 public:
  explicit Fields(std::string_view data) : rest_(data) {}

  bool Ok() const { return ok_; }
  uint8_t Byte() { return static_cast<uint8_t>(Integer(1)); }
  uint32_t Integer(size_t bytes);  // big-endian
  std::string_view Take(size_t bytes);
  std::string_view Number();  // a multiprecision integer, without leading zeros
  std::string_view Rest() const { return rest_; }

 private:
  std::string_view rest_;
  bool ok_ = true;
};

std::string BigEndian(uint64_t value, size_t bytes);
// A multiprecision integer as packets hold it.
std::string WriteNumber(std::string_view big_endian);

}  // namespace openpgp
