// What the RTP sender sends besides fresh media: packets once more, paced ones, and padding.
#include <algorithm>

#include "common/byte_order.h"
#include "common/numbers.h"
#include "modules/rtp_rtcp/rtp_header_parser.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "modules/rtp_rtcp/rtp_utility.h"
#include "modules/rtp_rtcp/sending/rtp_sender.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

// The padding count goes into the packet's last byte, so it must stay below 256; 224 is the
// largest multiple of 32 that does.
constexpr int32_t kMaxPaddingLength = 224;

}  // namespace

// The media packet behind a header of its own stream, with its number in front of its payload.
// 0: not an RTP packet, or no room.
size_t RTPSender::BuildRtxCopy(std::span<const uint8_t> packet, std::span<uint8_t> copy) {
  // The length of the header decides where the original number goes: with a 20-byte header it
  // takes bytes 20 and 21, and the payload follows from 22.
  RTPHeader header;
  if (!ParseRtpHeader(packet, nullptr, &header)) return 0;
  BigEndianWriter writer(copy);
  writer.WriteBytes(packet.first(header.headerLength));
  writer.Write16(header.sequenceNumber);
  writer.WriteBytes(packet.subspan(header.headerLength));
  if (writer.Failed()) return 0;

  // Reached only when the copy fitted, so a failed one uses up no number of this stream. Type,
  // number and SSRC change; timestamp and marker stay those of the media packet.
  std::lock_guard guard(send_lock_);
  if (rtx_payload_type_ != -1) {
    copy[1] = static_cast<uint8_t>((rtx_payload_type_ & 0x7F) | (packet[1] & kMarkerBit));
  }
  BigEndianWriter(copy.subspan(2)).Write16(rtx_sequence_number_++);
  BigEndianWriter(copy.subspan(8)).Write32(rtx_ssrc_);
  return writer.Position();
}

// Bytes sent; 0 when there is nothing to send again, -1 when it failed.
int32_t RTPSender::ReSendPacket(uint16_t sequence_number, int64_t minimum_elapsed_ms) {
  uint8_t media[kMaxPacketLength];
  RtpPacketHistory::Packet stored;
  if (!history_.GetPacket(sequence_number, minimum_elapsed_ms, media, &stored)) return 0;
  // TimeToSendPacket does not look at the storage class, so a kDontRetransmit packet can still be
  // fetched for the pacer, while a NACK for it counts as nothing sent.
  if (stored.length == 0 || stored.storage == kDontRetransmit) return 0;

  std::span<uint8_t> packet = std::span(media).first(stored.length);
  // Parsed before packet may turn to the copy: the pacer gets the media packet's number, which
  // TimeToSendPacket later looks up in the history.
  RTPHeader header;
  ParseRtpHeader(packet, nullptr, &header);
  uint8_t copy[kMaxPacketLength + kRtxHeaderLength];
  int32_t rtx_mode, rtx_payload_type;
  uint32_t rtx_ssrc;
  RtxStatus(&rtx_mode, &rtx_ssrc, &rtx_payload_type);
  if (rtx_mode != kRtxOff) packet = std::span(copy).first(BuildRtxCopy(packet, copy));

  history_.MarkResent(sequence_number);
  const auto length = static_cast<int32_t>(packet.size());
  total_rate_.Update(static_cast<uint32_t>(length));
  {
    std::lock_guard guard(statistics_lock_);
    ++packets_sent_;
  }
  if (pacer_ && !pacer_->SendPacket(kHighPacing, header.ssrc, header.sequenceNumber,
                                    stored.capture_time_ms, length - header.headerLength)) {
    return length;  // the pacer will ask for the media packet itself
  }
  return SendPacketToNetwork(packet, stored.position) ? length : -1;
}

void RTPSender::OnReceivedNACK(std::span<const uint16_t> sequence_numbers,
                               uint16_t average_round_trip_ms) {
  const auto now_ms = static_cast<uint32_t>(clock_->NowMs());
  if (!NackRateAllows(now_ms)) return;
  // Kbit/s times ms gives bits: 800 kbit/s and a round trip of 100 ms allow 10000 bytes. A target
  // or round trip of 0 gives 0, which means no limit here.
  const uint64_t limit = uint64_t{target_kbps_} * average_round_trip_ms / 8;
  uint32_t bytes = 0;
  for (const uint16_t sequence_number : sequence_numbers) {
    // Waiting a round trip and 5 ms keeps a repeated NACK from fetching a packet whose last copy
    // may still be on its way.
    const int32_t sent = ReSendPacket(sequence_number, 5 + average_round_trip_ms);
    if (sent < 0) {
      trace_.Warning("Failed resending RTP packet %d, Discard rest of packets", sequence_number);
      break;
    }
    bytes += static_cast<uint32_t>(sent);
    // Checked after the sending, so the packet that crosses the limit still goes out and is
    // counted.
    if (sent > 0 && limit > 0 && bytes > limit) break;
  }
  if (bytes == 0) return;
  RecordNackBytes(bytes, now_ms);
  nack_rate_.Update(bytes);
}

bool RTPSender::NackRateAllows(uint32_t now_ms) const {
  constexpr int32_t kWindowMs = 1000;
  const uint64_t target_kbps = target_kbps_;
  if (target_kbps == 0) return true;
  std::lock_guard guard(send_lock_);
  uint64_t bytes = 0;
  int32_t interval_ms = kWindowMs;
  // The signed difference stays right when the 32-bit time wraps.
  const auto too_old = [=](const ResentBytes& entry) {
    return entry.time_ms == 0 || static_cast<int32_t>(now_ms - entry.time_ms) > kWindowMs;
  };
  const auto end = std::find_if(resent_bytes_.begin(), resent_bytes_.end(), too_old);
  for (auto entry = resent_bytes_.begin(); entry != end; ++entry) bytes += entry->bytes;
  // With all 60 entries recent, others of the same second may have been pushed out. The bytes are
  // then held against the time they span: at 500 kbit/s and 400 ms that is 200000 bits, not
  // 500000.
  if (end == resent_bytes_.end()) {
    const auto span_ms = static_cast<int32_t>(now_ms - resent_bytes_.back().time_ms);
    if (span_ms >= 0) interval_ms = span_ms;
  }
  return bytes * 8 < target_kbps * static_cast<uint64_t>(interval_ms);
}

void RTPSender::RecordNackBytes(uint32_t bytes, uint32_t now_ms) {
  std::lock_guard guard(send_lock_);
  // The ranges overlap, so the copy runs from the end; the oldest entry drops out.
  std::copy_backward(resent_bytes_.begin(), resent_bytes_.end() - 1, resent_bytes_.end());
  resent_bytes_[0] = {std::max<uint32_t>(now_ms, 1), bytes};  // 0 means "none"
}

bool RTPSender::TimeToSendPacket(uint16_t sequence_number, int64_t capture_time_ms) {
  uint8_t buffer[kMaxPacketLength];
  RtpPacketHistory::Packet stored;
  // A packet no longer in the history answers true like a sent one; false is left for a failed
  // sending.
  if (!history_.GetPacket(sequence_number, 0, buffer, &stored)) return true;
  const auto packet = std::span(buffer).first(stored.length);
  RTPHeader header;
  if (ParseRtpHeader(packet, nullptr, &header) && StampSendTime(packet, header, capture_time_ms)) {
    history_.ReplaceHeader(packet.first(header.headerLength), sequence_number);
  }
  return SendPacketToNetwork(packet, stored.position);
}

int32_t RTPSender::PadForPacer(int32_t bytes) {
  if (!sending_media_) return 0;
  int8_t payload_type;
  uint32_t timestamp;
  int64_t capture_time_ms;
  {
    // One lock for all three, so that timestamp and capture time belong to the same header.
    std::lock_guard guard(send_lock_);
    payload_type =
        rtx_mode_ == kRtxOff ? last_payload_type_ : static_cast<int8_t>(rtx_payload_type_);
    timestamp = timestamp_;
    capture_time_ms = capture_time_ms_;
  }
  return SendPadding(payload_type, timestamp, capture_time_ms, bytes, kDontStore, true, true);
}

int32_t RTPSender::SendPadding(int8_t payload_type, uint32_t timestamp, int64_t capture_time_ms,
                               int32_t bytes, StorageClass storage, bool full_size,
                               bool only_after_marker) {
  // Answers as if all was sent, so PadToTargetBitrate succeeds while media is off. PadForPacer
  // checks first and answers 0 instead.
  if (!sending_media_) return bytes;
  int32_t sent = 0;
  while (bytes > 0) {
    if (bytes < kMaxPaddingLength) {
      // Without full_size the rest is rounded to the nearest multiple of 32: 100 becomes 96, 16
      // becomes 32, and 15 becomes 0, which ends the loop.
      bytes = full_size ? kMaxPaddingLength : (bytes + 16) & ~31;
      if (bytes < 32) break;
    }
    const auto padding_length = static_cast<size_t>(std::min(bytes, kMaxPaddingLength));
    uint8_t packet[kMaxPacketLength];
    size_t header_length = kRtpHeaderLength;
    {
      std::lock_guard guard(send_lock_);
      // Asked again for each packet, under the lock that also guards the numbers, so padding does
      // not take a media number in the middle of a frame.
      if (only_after_marker && !last_marker_) break;
      const bool rtx = rtx_mode_ != kRtxOff;
      BigEndianWriter writer(packet);
      writer.Write8(0xA0);  // with padding
      writer.Write8(static_cast<uint8_t>(payload_type) & 0x7F);
      writer.Write16(rtx ? rtx_sequence_number_++ : sequence_number_++);
      writer.Write32(timestamp);
      writer.Write32(rtx ? rtx_ssrc_ : ssrc_);
      header_length += WriteExtensions(std::span(packet).subspan(kRtpHeaderLength));
      if (header_length > kRtpHeaderLength) packet[0] |= 0x10;
    }
    const size_t length = header_length + padding_length;
    // Whole 32-bit words fill the padding exactly, as its length is a multiple of 32. The count
    // has to be written afterwards, over the last random byte.
    BigEndianWriter padding{std::span(packet).first(length).subspan(header_length)};
    while (padding.Remaining() > 0) padding.Write32(Random15());
    packet[length - 1] = static_cast<uint8_t>(padding_length);
    if (StoreAndSend(std::span(packet).first(length), header_length, capture_time_ms, storage,
                     kLowPacing, {}) < 0) {
      break;
    }
    sent += static_cast<int32_t>(padding_length);
    bytes -= static_cast<int32_t>(padding_length);
  }
  return sent;
}

bool RTPSender::PadToTargetBitrate(int8_t payload_type, uint32_t capture_timestamp,
                                   int64_t capture_time_ms) {
  const int64_t target_kbps = target_kbps_;
  const int64_t current_bps = total_rate_.InstantBitrate();
  const int64_t missing_bps = target_kbps * 1000 - current_bps;
  // A target of 0 ends here too. Below, bit/s divided by 240 is a thirtieth of a second in bytes:
  // 240 kbit/s missing gives 1000.
  if (missing_bps < 1) return true;
  // A batch for 33 ms at the start, then for 200 ms at most.
  const int32_t bytes = SaturateToInt32(
      current_bps == 0 ? missing_bps / 240 : std::min(target_kbps * 25, missing_bps / 8));
  uint32_t timestamp;
  {
    std::lock_guard guard(send_lock_);
    // Also kept as the last header's values, which PadForPacer reuses.
    timestamp = timestamp_ = start_timestamp_ + capture_timestamp;
    capture_time_ms_ = capture_time_ms;
  }
  const int32_t sent =
      SendPadding(payload_type, timestamp, capture_time_ms, bytes, kDontRetransmit, false, false);
  // Rounding alone leaves at most 15 bytes unsent, which still counts as reaching the target.
  return bytes - sent < 31;
}

}  // namespace OrvanRTC
