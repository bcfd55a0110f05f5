/*
 * Splits OpenPGP data into packets and puts packets together, with Fields as the cursor over
 * headers and bodies alike. Next reads one header at the front of what is left, joins the parts of
 * the body and moves on only when the packet was whole. Reads are bounded in one place, Take,
 * which the other readers of values go through.
 */
#include "base/openpgp/packet.h"

#include <bit>

namespace openpgp {

namespace {

// One length of the newer kind: 192 and more takes a second byte, 255 four of them, 224 to 254 is the length
// of a part that others follow.
size_t length(Fields& fields, bool& partial) {
  const size_t first = fields.Byte();
  partial = first >= 224 && first < 255;
  if (first < 192) return first;
  // The bytes 193 and 10 give 256 + 10 + 192 = 458.
  if (first < 224) return ((first - 192) << 8) + fields.Byte() + 192;
  if (partial) return size_t{1} << (first & 31);
  return fields.Integer(4);
}

}  // namespace

Result<std::optional<Packet>> PacketReader::Next() {
  if (rest_.empty()) return std::optional<Packet>();
  Fields fields(rest_);
  const uint8_t head = fields.Byte();
  if (!(head & 0x80)) return Errorf("openpgp: invalid data: tag byte does not have MSB set");

  Packet packet;
  if (head & 0x40) {
    packet.tag = head & 0x3f;
    for (bool partial = true; partial && fields.Ok();) {
      const size_t size = length(fields, partial);
      packet.body.append(fields.Take(size));
    }
  } else {
    packet.tag = (head >> 2) & 0xf;
    const int kind = head & 3;  // of the length: 1, 2 or 4 bytes, or everything that is left
    packet.body =
        kind == 3 ? fields.Take(fields.Rest().size()) : fields.Take(fields.Integer(size_t{1} << kind));
  }
  if (!fields.Ok()) return Errorf("openpgp: {}", Wrap(Error("unexpected EOF")));
  if (packet.tag == 0) return Errorf("openpgp: invalid data: packet with tag 0");
  rest_ = fields.Rest();
  return std::optional(std::move(packet));
}

std::string MakePacket(Tag tag, std::string_view body) {
  std::string packet(1, static_cast<char>(0xc0 | tag));
  const size_t size = body.size();
  if (size < 192) {
    packet += static_cast<char>(size);
  } else if (size < 8384) {
    // A size of 1000 becomes 0xc328. Read back, 0xc3 is 195, which calls for a second byte, and 3
    // * 256 + 40 + 192 is 1000 again.
    packet += BigEndian(size - 192 + (192 << 8), 2);
  } else {
    packet += '\xff' + BigEndian(size, 4);
  }
  return packet.append(body);
}

uint32_t Fields::Integer(size_t bytes) {
  uint32_t value = 0;
  for (const char c : Take(bytes)) value = value << 8 | static_cast<uint8_t>(c);
  return value;
}

std::string_view Fields::Take(size_t bytes) {
  if (bytes > rest_.size()) {
    // Emptying the rest makes later reads of a value fail too, so one check of Ok at the end
    // covers them.
    ok_ = false;
    rest_ = {};
    return {};
  }
  const std::string_view taken = rest_.substr(0, bytes);
  rest_.remove_prefix(bytes);
  return taken;
}

std::string_view Fields::Number() {
  // The count in front is in bits and is rounded up: 9 bits take 2 bytes.
  std::string_view number = Take((Integer(2) + 7) / 8);
  while (!number.empty() && number[0] == 0) number.remove_prefix(1);
  return number;
}

std::string BigEndian(uint64_t value, size_t bytes) {
  std::string text(bytes, '\0');
  for (size_t i = bytes; i-- > 0; value >>= 8) text[i] = static_cast<char>(value & 0xff);
  return text;
}

std::string WriteNumber(std::string_view number) {
  while (!number.empty() && number[0] == 0) number.remove_prefix(1);
  // The bytes 01 00 count as 9 bits, 8 for the lower byte and 1 for the leading one. Leading zeros
  // must be gone before this.
  const size_t bits =
      number.empty() ? 0 : (number.size() - 1) * 8 + std::bit_width(static_cast<uint8_t>(number[0]));
  return BigEndian(bits, 2).append(number);
}

}  // namespace openpgp
