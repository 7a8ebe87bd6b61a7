/*
 * Turns the bytes of an RTP packet into an RTPHeader: ParseRtpHeader reads the fixed fields and
 * the CSRCs, then hands a one-byte extension block to ParseExtensions, which looks up each id in
 * the map. RtpHeaderParserImpl adds a map of its own, which it copies under a lock for each
 * packet.
 */
#include "modules/rtp_rtcp/rtp_header_parser.h"

#include <mutex>

#include "common/byte_order.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr uint16_t kOneByteExtensions = 0xBEDE;
constexpr uint8_t kReservedId = 15;
constexpr Tracer kTrace{kModuleRtpRtcp};

// Elements behind one that is unknown or wrong are not read; that does not spoil the header.
void ParseExtensions(std::span<const uint8_t> block, const RtpHeaderExtensionMap& extensions,
                     RTPHeader* header) {
  BigEndianReader reader(block);
  while (reader.Remaining() > 0) {
    const uint8_t element = reader.Read8();
    const uint8_t id = element >> 4;
    const int length = element & 0x0F;  // one less than the bytes of data
    if (id == kReservedId) {
      kTrace.Warning("Ext id: 15 encountered, parsing terminated.");
      return;
    }
    RTPExtensionType type;
    // Id 0 is never registered, so a zero byte at the very start of the block ends the parsing
    // too.
    if (extensions.GetType(id, &type) != 0) return;
    const auto data = reader.ReadBytes(static_cast<size_t>(length) + 1);
    // A cut-off element is noted here but judged after the length check, so a wrong length is
    // still traced.
    const bool whole = !reader.Failed();
    BigEndianReader value(data);
    switch (type) {
      case RTPExtensionType::TransmissionTimeOffset:
        if (length != 2) {
          kTrace.Warning("Incorrect transmission time offset len: %d", length);
          return;
        }
        if (!whole) return;
        // Moves the sign bit of the 24-bit value to bit 31 and back: 0xFFFFFF becomes 0xFFFFFF00,
        // then -1.
        header->transmissionTimeOffset = static_cast<int32_t>(value.Read24() << 8) >> 8;
        break;
      case RTPExtensionType::AbsoluteSendTime:
        if (length != 2) {
          kTrace.Warning("Incorrect absolute send time len: %d", length);
          return;
        }
        if (!whole) return;
        header->absoluteSendTime = value.Read24();
        break;
      case RTPExtensionType::VideoOrientation:
        if (length != 0) {
          kTrace.Warning("Incorrect cvo len: %d", length);
          return;
        }
        if (!whole) return;
        header->videoRotation = value.Read8();
        break;
      // AudioLevel lands here: its data is stepped over, not stored, and the next element is read.
      default:
        if (!whole) return;
        break;
    }
    while (reader.Remaining() > 0 && block[reader.Position()] == 0) reader.Skip(1);
  }
}

class RtpHeaderParserImpl final : public RtpHeaderParser {
 public:
  bool Parse(std::span<const uint8_t> packet, RTPHeader* header) const override {
    RtpHeaderExtensionMap extensions;
    {
      std::lock_guard guard(lock_);
      // The copy keeps the lock short: the packet is parsed without holding it.
      extensions = extensions_;
    }
    if (ParseRtpHeader(packet, &extensions, header)) return true;
    kTrace.Debug("IncomingPacket invalid RTP header");
    return false;
  }

  bool RegisterExtension(RTPExtensionType type, uint8_t id) override {
    std::lock_guard guard(lock_);
    return extensions_.Register(type, id) == 0;
  }

  bool DeregisterExtension(RTPExtensionType type) override {
    std::lock_guard guard(lock_);
    return extensions_.Deregister(type) == 0;
  }

 private:
  mutable std::mutex lock_;
  RtpHeaderExtensionMap extensions_;
};

}  // namespace

bool ParseRtpHeader(std::span<const uint8_t> packet, const RtpHeaderExtensionMap* extensions,
                    RTPHeader* header) {
  *header = {};
  BigEndianReader reader(packet);
  const uint8_t first = reader.Read8();
  const uint8_t second = reader.Read8();
  header->markerBit = second >> 7;
  header->payloadType = second & 0x7F;
  header->sequenceNumber = reader.Read16();
  header->timestamp = reader.Read32();
  header->ssrc = reader.Read32();
  header->numCSRCs = first & 0x0F;
  for (int i = 0; i < header->numCSRCs; ++i) header->csrcs[i] = reader.Read32();
  // One check covers all reads so far, including up to 15 CSRCs. It must come before
  // packet.back(), which needs a packet that is not empty.
  if (reader.Failed() || first >> 6 != 2) return false;
  if (first & 0x20) header->paddingLength = packet.back();

  if (first & 0x10) {
    const uint16_t profile = reader.Read16();
    const size_t words = reader.Read16();
    // The length field counts 32-bit words without the four bytes of profile and length: 2 words
    // give a block of 8 bytes.
    const auto block = reader.ReadBytes(4 * words);
    // The length of such a header, and of no real packet, would not fit its field.
    if (reader.Failed() || reader.Position() > UINT16_MAX) return false;
    if (profile == kOneByteExtensions && extensions) ParseExtensions(block, *extensions, header);
  }
  // With two CSRCs and one extension word: 12 + 8 + 4 + 4 = 28.
  header->headerLength = static_cast<uint16_t>(reader.Position());
  return true;
}

std::unique_ptr<RtpHeaderParser> RtpHeaderParser::Create() {
  return std::make_unique<RtpHeaderParserImpl>();
}

}  // namespace OrvanRTC
