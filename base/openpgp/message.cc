/*
 * Builds and opens OpenPGP messages held whole in memory. Encrypt settles on one cipher, wraps one
 * random session key for the recipients in turn and seals a literal packet with a SHA-1 sum behind
 * it. Decrypt collects the session key packets that stand before the sealed data, turns them into
 * candidate keys and has open try these until the sum fits. What open uncovers goes through
 * readPlain, the parser that ReadUnverified uses for messages that aren't encrypted.
 */
#include "base/openpgp/message.h"

#include <bzlib.h>
#include <zlib.h>

#include <algorithm>

#include "base/io.h"
#include "base/limits.h"
#include "base/openpgp/cipher.h"
#include "base/text.h"
#include "base/time.h"

namespace openpgp {

namespace {

// Two header bytes, 0xd3 for tag 19 and 0x14 for a length of 20, then the 20 bytes of a SHA-1 sum.
constexpr size_t kDetectionSize = 22;  // the packet behind the data that holds their hash

// ---- What stands inside ----

Result<std::string> inflated(std::string_view data, int window) {
  z_stream stream{};
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
  stream.avail_in = static_cast<uInt>(data.size());
  if (inflateInit2(&stream, window) != Z_OK) return Errorf("openpgp: cannot decompress");
  std::string out;
  int state = Z_OK;
  // Resizing may move the buffer, so next_out is set anew from total_out on each turn. Data that
  // are too large end the loop with state still Z_OK, which the check below refuses like broken
  // data.
  while (state == Z_OK && out.size() <= limits::kManifest) {
    out.resize(out.size() + kBufferSize);
    stream.next_out = reinterpret_cast<Bytef*>(out.data()) + stream.total_out;
    stream.avail_out = static_cast<uInt>(out.size() - stream.total_out);
    state = inflate(&stream, Z_NO_FLUSH);
  }
  out.resize(stream.total_out);
  inflateEnd(&stream);
  if (state != Z_STREAM_END) return Errorf("openpgp: invalid data: compressed data are broken or too large");
  return out;
}

Result<std::string> bunzipped(std::string_view data) {
  // The one-shot call can't grow its output, so the full limit is allocated first. `size` goes in
  // as that capacity and comes back as the length; a longer result fails instead of being cut.
  std::string out(static_cast<size_t>(limits::kManifest), '\0');
  auto size = static_cast<unsigned>(out.size());
  if (BZ2_bzBuffToBuffDecompress(out.data(), &size, const_cast<char*>(data.data()),
                                 static_cast<unsigned>(data.size()), 0, 0) != BZ_OK) {
    return Errorf("openpgp: invalid data: compressed data are broken or too large");
  }
  out.resize(size);
  return out;
}

Result<std::string> decompressed(std::string_view body) {
  Fields fields(body);
  switch (const uint8_t algorithm = fields.Byte()) {
    case 0:
      return std::string(fields.Rest());
    case 1:
      // Negative window bits mean raw deflate without a header; the positive 15 in the next case
      // expects the zlib header and checksum.
      return inflated(fields.Rest(), -15);
    case 2:
      return inflated(fields.Rest(), 15);
    case 3:
      return bunzipped(fields.Rest());
    default:
      return Errorf("openpgp: unsupported compression: {}", algorithm);
  }
}

uint64_t keyId(Fields& fields) {
  const uint64_t high = fields.Integer(4);
  return high << 32 | fields.Integer(4);
}

// Reads up to the literal data. Compressed data hold a row of packets of their own.
Result<UnverifiedMessage> readPlain(std::string_view data, int depth = 0) {
  UnverifiedMessage message;
  PacketReader packets(data);
  while (const std::optional<Packet> packet = TRY(packets.Next())) {
    Fields fields(packet->body);
    switch (packet->tag) {
      case kCompressed: {
        // The first call has depth 0, so eight layers of compression open and the ninth is
        // refused. This bounds the recursion.
        if (depth == 8) return Errorf("openpgp: invalid data: compressed too often");
        UnverifiedMessage inner = TRY(readPlain(TRY(decompressed(packet->body)), depth + 1));
        if (!inner.signer) inner.signer = message.signer;
        return inner;
      }
      case kOnePassSignature:  // version, type, hash and algorithm, then the key
        fields.Take(4);
        // The first signature packet names the signer, and later ones at this level don't replace
        // it.
        if (!message.signer) message.signer = keyId(fields);
        break;
      case kSignature:  // an older form: the signature stands in front
        if (const auto signature = Signature::Read(packet->body); signature && !message.signer) {
          message.signer = signature->issuer;
        }
        break;
      case kLiteral:  // format, name, time, data
        fields.Byte();
        fields.Take(fields.Byte());
        fields.Take(4);
        // Fields gives empty texts past the end, so without this check a cut header would pass for
        // an empty message. Packets behind the literal data aren't read.
        if (!fields.Ok()) return Errorf("openpgp: invalid data: truncated literal data");
        message.contents = fields.Rest();
        return message;
      case kEncrypted:
      case kProtectedEncrypted:
        return Errorf("openpgp: the message is encrypted");
      default:
        break;
    }
  }
  return Errorf("openpgp: invalid data: no literal data in the message");
}

// ---- Encrypted data ----

// The cipher that all of them prefer; a key that prefers none has only the one that every program once had.
Result<uint8_t> commonCipher(const std::vector<Recipient>& recipients) {
  // An empty list stands for `implied` alone. When one recipient lists kAes256 and kAes128 and
  // another only kAes128, the first cipher fails here and the second is chosen.
  const auto all = [&](uint8_t id, std::string Recipient::*list, uint8_t implied) {
    return std::all_of(recipients.begin(), recipients.end(), [&](const Recipient& r) {
      return (r.*list).empty() ? id == implied : (r.*list).find(static_cast<char>(id)) != std::string::npos;
    });
  };
  bool hash_shared = false;
  for (const uint8_t hash : {kSha1, kSha256, Hash(9), Hash(10), Hash(11)}) {
    hash_shared = hash_shared || all(hash, &Recipient::hashes, kSha1);
  }
  if (hash_shared) {
    for (const uint8_t cipher : {kAes256, kAes128, kCast5}) {
      if (all(cipher, &Recipient::ciphers, kCast5)) return cipher;
    }
  }
  return Errorf("openpgp: cannot encrypt because recipient set shares no common algorithms");
}

Result<std::string> hashOf(std::string_view data) {
  std::string sum(20, '\0');
  if (EVP_Digest(data.data(), data.size(), crypto::Bytes(sum), nullptr, EVP_sha1(), nullptr) != 1) {
    return crypto::LastError();
  }
  return sum;
}

// `session_key` is the cipher's number and its key.
Result<Secret> open(const Secret& session_key, std::string_view body) {
  Fields fields(body);
  if (fields.Byte() != 1) return Errorf("openpgp: unsupported version of encrypted data");
  const std::string_view key = session_key.Reveal();
  const auto cipher = static_cast<uint8_t>(key[0]);
  const std::string plain = TRY(Feedback(Direction::kDecrypt, cipher, key.substr(1), "", fields.Rest()));
  const size_t head = BlockSize(cipher) + 2;  // random bytes, of which the last two are repeated
  // With a 16-byte block the head is 18 bytes, so 40 is the least. Shorter data would make the
  // subtractions below wrap around.
  if (plain.size() < head + kDetectionSize) return Errorf("openpgp: invalid data: truncated encrypted data");
  const std::string_view hashed = std::string_view(plain).substr(0, plain.size() - 20);
  // The sum also covers the random head and the two header bytes, and it must fit before readPlain
  // sees the contents.
  if (!hashed.ends_with("\xd3\x14") || TRY(hashOf(hashed)) != plain.substr(hashed.size())) {
    return Errorf("openpgp: wrong key, or the data were changed");
  }
  // Of 100 decrypted bytes with a 16-byte block, 80 are hashed, and the packets inside are the 60
  // from offset 18.
  const std::string_view inside = hashed.substr(head, hashed.size() - 2 - head);
  return Secret(TRY(readPlain(inside)).contents);
}

struct EncryptedMessage {
  std::vector<Packet> session_keys;  // for public keys and for passphrases
  std::string data;
};

Result<EncryptedMessage> readEncrypted(std::string_view message) {
  EncryptedMessage result;
  PacketReader packets(message);
  while (std::optional<Packet> packet = TRY(packets.Next())) {
    if (packet->tag == kEncryptedSessionKey || packet->tag == kPassphraseSessionKey) {
      result.session_keys.push_back(std::move(*packet));
    } else if (packet->tag == kProtectedEncrypted) {
      result.data = std::move(packet->body);
      return result;
    } else if (packet->tag == kEncrypted) {
      return Errorf("openpgp: the message isn't protected against changes");
    }
  }
  return Errorf("openpgp: invalid data: no encrypted data in the message");
}

// Without an encrypted key in the packet, the passphrase's own key is the session key.
Result<Secret> fromPassphrase(std::string_view body, const Secret& passphrase) {
  Fields fields(body);
  if (fields.Byte() != 4) return Errorf("openpgp: unsupported version of an encrypted key");
  const uint8_t cipher = fields.Byte();
  const StringToKey s2k = StringToKey::Read(fields);
  if (KeySize(cipher) == 0) return Errorf("openpgp: unsupported cipher: {}", cipher);
  const std::string key = TRY(s2k.Key(passphrase, KeySize(cipher)));
  if (fields.Rest().empty()) return Secret(static_cast<char>(cipher) + key);
  std::string session_key = TRY(Feedback(Direction::kDecrypt, cipher, key, "", fields.Rest()));
  // The first byte decides how long the key has to be, which catches many wrong passphrases. One
  // that slips through by chance fails on the sum in open.
  if (session_key.size() != 1 + KeySize(static_cast<uint8_t>(session_key[0])))
    return Errorf("openpgp: wrong key");
  return Secret(std::move(session_key));
}

}  // namespace

Result<std::string> Encrypt(const std::vector<Recipient>& recipients, const Secret& data) {
  const uint8_t cipher = TRY(commonCipher(recipients));
  const Secret key(TRY(crypto::RandomBytes(KeySize(cipher))));
  std::string message;
  for (const Recipient& recipient : recipients) {
    if (!recipient.key) {
      // One recipient without a key fails the whole message, so nobody is left out unnoticed. The
      // text relies on a first user ID, which AsRecipient makes sure of.
      return Errorf("openpgp: cannot encrypt a message to {} because it has no valid encryption keys",
                    Quote(recipient.user_ids[0]));
    }
    message += MakePacket(kEncryptedSessionKey,
                          TRY(recipient.key->EncryptSessionKey(static_cast<char>(cipher) + key.Reveal())));
  }

  std::string plain = TRY(crypto::RandomBytes(BlockSize(cipher)));
  // After a 16-byte block, bytes 15 and 16 come again as 17 and 18. This is the head that open
  // skips.
  plain += plain.substr(plain.size() - 2);
  // The length 2 is given because a C string would end at the zero, which is the length of an
  // empty file name. The four zero bytes are the time.
  plain += MakePacket(kLiteral, std::string("b\0", 2) + BigEndian(0, 4) + data.Reveal());
  // These header bytes go in before hashing, since open hashes them as well.
  plain += "\xd3\x14";
  plain += TRY(hashOf(plain));
  const std::string sealed = TRY(Feedback(Direction::kEncrypt, cipher, key.Reveal(), "", plain));
  return message + MakePacket(kProtectedEncrypted, '\x01' + sealed);
}

Result<Secret> Decrypt(const Context& ctx, std::string_view message, const std::vector<Entity>& keys,
                       const Secret& passphrase) {
  const EncryptedMessage encrypted = TRY(readEncrypted(message));
  // Returned when no packet leads to a try; otherwise the error of the last try replaces it.
  Error failure("openpgp: incorrect key");
  const auto attempt = [&](const Result<Secret>& session_key) -> std::optional<Secret> {
    auto data = session_key ? open(*session_key, encrypted.data) : Result<Secret>(session_key.error());
    if (data) return std::move(*data);
    failure = data.error();
    return std::nullopt;
  };
  int passphrase_tries = 0;
  for (const Packet& packet : encrypted.session_keys) {
    TRY(ctx.Check());
    if (packet.tag == kPassphraseSessionKey) {
      // Once the tries are spent, only passphrase packets are skipped; packets for public keys
      // behind them still get their turn.
      if (passphrase.Empty() || ++passphrase_tries > limits::kPassphraseTries) continue;
      if (auto data = attempt(fromPassphrase(packet.body, passphrase))) return std::move(*data);
      continue;
    }
    Fields fields(packet.body);
    if (fields.Byte() != 3) continue;
    const uint64_t id = keyId(fields);  // 0: the sender doesn't say
    fields.Byte();
    const auto try_key = [&](const Key& key) -> std::optional<Secret> {
      // An id of 0 lets through any secret key that can encrypt; other ids must match exactly.
      if (!key.IsSecret() || !key.CanEncrypt() || (id != 0 && id != key.Id())) return std::nullopt;
      // Rest takes nothing off, so the next key is offered the same values.
      return attempt(key.DecryptSessionKey(fields.Rest(), passphrase));
    };
    for (const Entity& entity : keys) {
      if (auto data = try_key(entity.key)) return std::move(*data);
      for (const Subkey& subkey : entity.subkeys) {
        if (auto data = try_key(subkey.key)) return std::move(*data);
      }
    }
  }
  return failure;
}

Result<std::vector<uint64_t>> RecipientIds(std::string_view message) {
  std::vector<uint64_t> ids;
  PacketReader packets(message);
  while (const std::optional<Packet> packet = TRY(packets.Next())) {
    // The ids keep the order of the packets, with duplicates and zeros left in.
    if (packet->tag == kEncrypted || packet->tag == kProtectedEncrypted) break;
    if (packet->tag != kEncryptedSessionKey) continue;
    Fields fields(packet->body);
    fields.Byte();
    ids.push_back(keyId(fields));
  }
  return ids;
}

Result<UnverifiedMessage> ReadUnverified(std::string_view message) { return readPlain(message); }

}  // namespace openpgp
