#include "modules/vbfec/encoder/fec_rtp_encoder.h"

#include <algorithm>
#include <random>

#include "common/byte_order.h"
#include "modules/vbfec/encoder/packet_code.h"
#include "modules/vbfec/reports.h"
#include "system_wrappers/trace.h"

namespace OrvanRTC {
namespace {

constexpr size_t kMaxChunk = 1363;  // bytes of a frame in one packet, before rounding up
// Receivers refuse shorter packets than 24 bytes.
constexpr size_t kMinChunk = 4;
constexpr uint8_t kVersion = 0x80;
constexpr uint8_t kMarker = 0x80;
constexpr uint8_t kPayloadTypeVP8 = 36;  // the sender writes the one of its codec over it

// Room for a packet whose payload ends on a whole block of the parity computation.
constexpr size_t kPacketStride = kMaxFecPacketSize + kGaloisBlock;

// Data packets for each parity packet, by level.
constexpr int kGroups[kMaxFecLevel] = {1, 2, 3, 4, 5, 6, 8, 10, 20, 255};

struct PacketCounts {
  int n;      // data
  int g;      // parity
  int level;  // used in the end
};

PacketCounts ChoosePacketCounts(int chunks, int level) {
  for (; level >= 1 && level <= kMaxFecLevel; ++level) {
    const int group = kGroups[level - 1];
    const int g = (chunks + group - 1) / group;
    if (g + g * group <= kMaxFecPackets) return {g * group, g, level};
  }
  return {chunks, 0, 0};
}

// Identifies the stream and its packets, not secret: peers expect 15 bits.
uint32_t Random15Bits() { return std::random_device()() & 0x7FFF; }

}  // namespace

FecRtpEncoder::FecRtpEncoder()
    : ssrc_(Random15Bits()),
      sequence_base_(Random15Bits()),
      packets_(std::make_unique<uint8_t[]>(kMaxFecPackets * kPacketStride)) {}

FecRtpEncoder::~FecRtpEncoder() = default;

int FecRtpEncoder::Encode(std::span<const uint8_t> frame, uint32_t timestamp, uint32_t frame_number,
                          int fec_level) {
  packet_count_ = 0;
  packet_length_ = 0;
  const size_t chunks = (frame.size() + kMaxChunk - 1) / kMaxChunk;
  if (chunks == 0) return 0;
  if (chunks > kMaxFecPackets) {
    Trace::Add(kTraceError, kModuleRtpRtcp, -1,
               "Could not send out video frame whose packet num is > 255");
    return 0;
  }
  const auto [n, g, level] =
      ChoosePacketCounts(static_cast<int>(chunks), std::clamp(fec_level, 0, kMaxFecLevel));

  const size_t length = std::max(frame.size() / n + 1, kMinChunk);
  const auto payload = [this](int index) {
    return packets_.get() + index * kPacketStride + kFecHeaderSize;
  };
  std::array<PacketCode::Packet, kMaxFecPackets> data;
  for (int k = 0; k < n; ++k) {
    const auto chunk = frame.subspan(std::min(k * length, frame.size()));
    const size_t bytes = std::min(length, chunk.size());
    std::copy_n(chunk.begin(), bytes, payload(k));
    std::fill(payload(k) + bytes, payload(k) + length, uint8_t{0});
    data[k] = {k, payload(k)};
  }
  if (g > 0) {
    const PacketCode code(g, std::span(data).first(n));
    for (int i = n; i < n + g; ++i) code.Compute(i, payload(i), length);
  }

  for (int index = 0; index < n + g; ++index) {
    BigEndianWriter header({packets_.get() + index * kPacketStride, kFecHeaderSize});
    header.Write8(kVersion);
    header.Write8(index == 0 ? kMarker | kPayloadTypeVP8 : kPayloadTypeVP8);
    header.Write16(static_cast<uint16_t>(sequence_base_ + index));
    header.Write32(timestamp);
    header.Write32(ssrc_);
    header.Write32(frame_number);
    header.Write8(static_cast<uint8_t>(n));
    header.Write8(static_cast<uint8_t>(g));
    header.Write8(static_cast<uint8_t>(index));
    header.Write8(0);
  }
  FecLog(FecLogCategory::kFecEncode, FecLogLevel::kInfo,
         "%s frame_number %u, FEC_ratio_level %d, byte_number %zu, data_packet_number %d, "
         "FEC_packet_number %d, total_packet_number %d.",
         "FEC_RTP_encode_a_frame", frame_number, level, frame.size(), n, g, n + g);

  packet_count_ = n + g;
  packet_length_ = kFecHeaderSize + length;
  sequence_base_ += packet_count_;
  return packet_count_;
}

size_t FecRtpEncoder::GetPacket(std::span<uint8_t> destination, int index) const {
  if (index < 0 || index >= packet_count_ || destination.size() < packet_length_) return 0;
  std::copy_n(packets_.get() + index * kPacketStride, packet_length_, destination.begin());
  return packet_length_;
}

}  // namespace OrvanRTC
