/*
 * Turns an encoded frame into equally long packets in two steps: PlanPackets chooses the counts
 * and the length, and Encode follows that plan to fill one buffer with data chunks, parity
 * computed by PacketCode, and headers. GetPacket then copies single packets out of this buffer
 * until the next Encode overwrites it. Sequence numbers run on from frame to frame, while the SSRC
 * stays the same for the encoder's life.
 */
#include "modules/vbfec/encoder/fec_rtp_encoder.h"

#include <algorithm>
#include <random>

#include "common/byte_order.h"
#include "modules/vbfec/encoder/packet_code.h"
#include "modules/vbfec/reports.h"
#include "system_wrappers/trace.h"

namespace OrvanRTC {
namespace {

// Bytes of a frame in one packet, before rounding up.
constexpr size_t kMaxChunk = 1363;
constexpr size_t kChunkOfSlowWays = 600;
// At 150 kbps a packet of 621 bytes takes about 33 ms to leave, one of 1384 bytes about 74 ms.
constexpr int32_t kSlowKbps = 150;
// Receivers refuse shorter packets than 24 bytes.
constexpr size_t kMinChunk = 4;
constexpr uint8_t kVersion = 0x80;
constexpr uint8_t kMarker = 0x80;

// Room for a packet whose payload ends on a whole block of the parity computation.
constexpr size_t kPacketStride = kMaxFecPacketSize + kGaloisBlock;

// Data packets for each parity packet, by level.
constexpr int kGroups[kMaxFecLevel] = {1, 2, 3, 4, 5, 6, 8, 10, 20, 255};

// Identifies the stream and its packets, not secret: peers expect 15 bits.
uint32_t Random15Bits() { return std::random_device()() & 0x7FFF; }

}  // namespace

PacketPlan PlanPackets(size_t frame_bytes, int fec_level, int32_t pace_kbps) {
  // A pace of 0 doesn't count as slow. The size limit of 76500 bytes keeps short chunks to 128 at
  // most, so that about half of the 255 packets is left for parity.
  const bool slow = pace_kbps > 0 && pace_kbps < kSlowKbps &&
                    frame_bytes <= kChunkOfSlowWays * kMaxFecPackets / 2;
  const size_t longest = slow ? kChunkOfSlowWays : kMaxChunk;
  const size_t chunks = (frame_bytes + longest - 1) / longest;
  if (chunks == 0 || chunks > kMaxFecPackets) return {};
  PacketPlan plan = {.data_packets = static_cast<int>(chunks)};
  // Higher levels have less parity, so going up finds the first that fits: 200 chunks need 400
  // packets at level 1, 300 at 2, 268 at 3 and 250 at 4, which is taken.
  for (int level = std::clamp(fec_level, 0, kMaxFecLevel); level >= 1 && level <= kMaxFecLevel;
       ++level) {
    const int group = kGroups[level - 1];
    const int parity = (static_cast<int>(chunks) + group - 1) / group;
    if (parity + parity * group > kMaxFecPackets) continue;
    // Data packets are rounded up to whole groups: 5000 bytes at level 3 are 4 chunks, which
    // become 6 data and 2 parity packets.
    plan = {.data_packets = parity * group, .parity_packets = parity, .fec_level = level};
    break;
  }
  // Adding 1 makes up for the division's rounding down: 5000 / 6 + 1 = 834, and 6 * 834 = 5004
  // bytes hold the frame.
  plan.packet_length =
      kFecHeaderSize +
      std::max(frame_bytes / static_cast<size_t>(plan.data_packets) + 1, kMinChunk);
  plan.pace_kbps = pace_kbps;
  return plan;
}

FecRtpEncoder::FecRtpEncoder()
    : ssrc_(Random15Bits()),
      sequence_base_(Random15Bits()),
      packets_(std::make_unique<uint8_t[]>(kMaxFecPackets * kPacketStride)) {}

FecRtpEncoder::~FecRtpEncoder() = default;

int FecRtpEncoder::Encode(std::span<const uint8_t> frame, uint32_t timestamp, uint32_t frame_number,
                          const PacketPlan& plan) {
  // Cleared first, so that GetPacket finds nothing after a frame that could not be encoded.
  packet_count_ = 0;
  packet_length_ = 0;
  if (frame.empty()) return 0;
  const int n = plan.data_packets;
  const int g = plan.parity_packets;
  if (n == 0) {
    Trace::Add(kTraceError, kModuleRtpRtcp, -1,
               "Could not send out video frame whose packet num is > 255");
    return 0;
  }
  const size_t length = plan.packet_length - kFecHeaderSize;
  const auto payload = [this](int index) {
    return packets_.get() + index * kPacketStride + kFecHeaderSize;
  };
  std::array<PacketCode::Packet, kMaxFecPackets> data;
  for (int k = 0; k < n; ++k) {
    // A small frame can end before its last packets. The limit keeps subspan within the frame, and
    // such packets are all zeros.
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
    // The sender writes the type of its codec over it.
    header.Write8(index == 0 ? kMarker | kOwnPayloadTypeVP8 : kOwnPayloadTypeVP8);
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
         "FEC_RTP_encode_a_frame", frame_number, plan.fec_level, frame.size(), n, g, n + g);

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
