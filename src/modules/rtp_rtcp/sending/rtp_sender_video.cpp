/*
 * Turns one encoded frame into packets and hands them to the RTPSender, which numbers, stores and
 * transmits them. SendVideo picks the way: the engine's own packets with built-in protection, or
 * generic and VP8 packets that pass through SendVideoPacket, where RED and FEC are added if
 * enabled. Settings may change on other threads, so the FEC settings sit behind a lock and are
 * copied into fec_ at the start of a standard frame. The encoders, fec_ and the FEC producer have
 * no lock and rely on frames coming from one thread.
 */
#include "modules/rtp_rtcp/sending/rtp_sender_video.h"

#include <algorithm>

#include "common/byte_order.h"
#include "modules/rtp_rtcp/rtp_utility.h"
#include "modules/rtp_rtcp/sending/rtp_sender.h"
#include "modules/rtp_rtcp/sending/vp8_packetizer.h"
#include "modules/vbfec/back_channel/bc_manager.h"

namespace OrvanRTC {
namespace {

// Counted in FecPacketOverhead, so that a packet still fits after BuildRedPacket has wrapped it.
constexpr size_t kRedHeaderLength = 1;

// Flags in the byte before each generic payload slice. A key frame starts with 3 and goes on with
// 1; other frames start with 2 and go on with 0.
enum GenericHeader : uint8_t { kKeyFrame = 0x01, kFirstPacket = 0x02 };

// With the initial setting of 2, FEC packets and higher VP8 layers are sent as kDontRetransmit.
enum Retransmissions : uint8_t { kFecPackets = 1, kBaseLayer = 2, kHigherLayers = 4 };

// The lowest two bits stay free for the orientation.
int8_t OwnPayloadType(int8_t payload_type) {
  // The result is combined with the marker bit by OR, so it has to fit into the lower seven bits.
  // Types other than these two pass unchanged.
  if (payload_type == kPayloadTypeVP8) return kOwnPayloadTypeVP8;
  if (payload_type == kPayloadTypeH264) return kOwnPayloadTypeH264;
  return payload_type;
}

}  // namespace

// The outlet registration is the last member, so it is built after the others and destroyed before
// them; SendMessage relies on sender_ being set by then.
RTPSenderVideo::RTPSenderVideo(int32_t id, const Clock* clock, RTPSender* sender)
    : trace_(kModuleRtpRtcp, id),
      sender_(sender),
      producer_fec_(id),
      video_rate_(clock),
      fec_overhead_rate_(clock) {}

// The length is answered whatever the transport reported, so it does not prove that the message
// left.
int32_t RTPSenderVideo::SendMessage(int32_t destination, std::span<const uint8_t> message) {
  sender_->SendMessageToNetwork(destination, message);
  return static_cast<int32_t>(message.size());
}

int32_t RTPSenderVideo::SendVideo(RtpVideoCodecType codec, int32_t frame_type, int8_t payload_type,
                                  uint32_t capture_timestamp, int64_t capture_time_ms,
                                  std::span<const uint8_t> frame,
                                  const RTPVideoHeader* video_header, int32_t frame_number,
                                  int32_t stream) {
  if (frame.empty()) return -1;
  const Frame whole{payload_type, capture_timestamp, capture_time_ms, frame};
  // The packet count is still unknown here; each way of sending fills it in after cutting the
  // frame and then moves the index along.
  const FramePosition position{.frame_type = frame_type,
                               .frame_number = frame_number,
                               .stream = stream,
                               .pace_kbps = video_header ? video_header->packets.pace_kbps : 0};
  // This way ignores the codec argument and the RED and FEC settings, as the packets bring their
  // own protection.
  if (CustomCodecModeFlag) {
    return SendOwnPackets(whole, video_header ? video_header->packets : PacketPlan(), position);
  }

  // One copy for the whole frame: a setting changed meanwhile cannot switch RED on or off between
  // its packets.
  fec_ = CurrentFec();
  producer_fec_.SetFecParameters(frame_type == kVideoFrameKey ? fec_.key : fec_.delta, 0);
  switch (codec) {
    case kRtpVideoGeneric:
    case kRtpVideoH264:
      return SendGeneric(whole, position);
    case kRtpVideoVP8:
      return SendVP8(whole, video_header ? video_header->vp8 : VP8PacketInfo(), position);
    default:
      return -1;
  }
}

// Runs for every packet of every call: one copy, no allocation, and no lock during the sending.
int32_t RTPSenderVideo::SendOwnPackets(const Frame& frame, PacketPlan plan,
                                       FramePosition position) {
  if (position.frame_type == kVideoFrameKey) {
    trace_.DebugInfo("RTPSenderVideo::Key frame is sent, frame number = %u, payloadSize = %u",
                     static_cast<uint32_t>(position.frame_number),
                     static_cast<uint32_t>(frame.data.size()));
  }
  BcManager& manager = *BcManager::GetInstance();
  const bool main_stream = position.stream == 0;
  // Each stream has its own encoder object, so frames of the two do not mix in one.
  FecRtpEncoder& encoder = main_stream ? main_stream_encoder_ : second_stream_encoder_;
  if (plan.data_packets == 0) {  // an encoder from outside makes none
    // An H264 frame on a stream other than 0 is planned with level 0 instead of the manager's
    // level.
    const bool protects = main_stream || frame.payload_type != kPayloadTypeH264;
    plan = PlanPackets(frame.data.size(), protects ? manager.GetFecRatioLevel() : 0);
  }
  position.packet_count = encoder.Encode(frame.data, frame.capture_timestamp,
                                         static_cast<uint32_t>(position.frame_number), plan);
  const int32_t rate_kbps = manager.GetTotalRate();
  // A total rate of 0 is replaced by 256 kbit/s, so the pacer does not get a target of 0.
  sender_->SetPacerRate(rate_kbps == 0 ? 256 : rate_kbps, 0, 0);

  const int8_t payload_type = OwnPayloadType(frame.payload_type);
  // The loop variable is a reference to the position's own index, so the position handed over
  // below fits the packet without further copying.
  for (int32_t& i = position.packet_index; i < position.packet_count; ++i) {
    uint8_t buffer[kMaxFecPacketSize];
    const auto packet = std::span(buffer).first(encoder.GetPacket(buffer, i));
    position.pace_kbps = plan.PaceOf(i);
    // Keeps the marker the encoder set and replaces the type; on the paced way BuildFixedHeader
    // then writes both anew.
    buffer[1] = static_cast<uint8_t>((buffer[1] & kMarkerBit) | payload_type);
    // The paced way needs the packet in the history, from which TimeToSendPacket fetches it, so
    // one too long for that goes straight to the network. So do all packets of other streams.
    if (paced_sending_ && main_stream && packet.size() <= RtpPacketHistory::kLongestPacket) {
      // The protection's own header follows the first 12 bytes and has to stay.
      const size_t header_length = sender_->BuildFixedHeader(
          packet, payload_type, i == 0, frame.capture_timestamp, frame.capture_time_ms);
      sender_->StoreAndSend(packet, header_length, frame.capture_time_ms, kDontRetransmit,
                            kNormalPacing, position);
    } else {
      sender_->SendPacketToNetwork(packet, position);
    }
  }
  return position.packet_count > 0 ? 0 : -1;
}

int32_t RTPSenderVideo::SendGeneric(const Frame& frame, FramePosition position) {
  const size_t header_length = sender_->HeaderLength();
  // The 1 is the generic header byte.
  const size_t reserved = header_length + FecPacketOverhead() + 1;
  const size_t maximum_length = sender_->MaxPayloadLength();
  // Also guards the unsigned subtraction and the division below: an equal length would leave a
  // room of 0.
  if (maximum_length <= reserved) return -1;
  const size_t room = maximum_length - reserved;
  const size_t packet_count = (frame.data.size() + room - 1) / room;
  // Spreads the frame evenly instead of leaving a short last packet: 2100 bytes with room for 1000
  // make 3 packets of 700, not 1000, 1000 and 100.
  const size_t packet_share = (frame.data.size() + packet_count - 1) / packet_count;

  position.packet_count = static_cast<int32_t>(packet_count);
  uint8_t generic_header = kFirstPacket | (position.frame_type == kVideoFrameKey ? kKeyFrame : 0);
  for (auto rest = frame.data; !rest.empty(); ++position.packet_index) {
    const auto slice = rest.first(std::min(rest.size(), packet_share));
    rest = rest.subspan(slice.size());
    uint8_t buffer[kMaxPacketLength];
    // Somebody may have registered another extension meanwhile.
    if (sender_->BuildHeader(buffer, frame.payload_type, rest.empty(), frame.capture_timestamp,
                             frame.capture_time_ms) != header_length) {
      return -1;
    }
    BigEndianWriter writer{std::span(buffer).subspan(header_length)};
    writer.Write8(generic_header);
    writer.WriteBytes(slice);
    generic_header &= static_cast<uint8_t>(~kFirstPacket);
    if (SendVideoPacket(std::span(buffer).first(header_length + writer.Position()), header_length,
                        frame.capture_time_ms, kAllowRetransmission, true, position) != 0) {
      return -1;
    }
  }
  return 0;
}

int32_t RTPSenderVideo::SendVP8(const Frame& frame, const VP8PacketInfo& info,
                                FramePosition position) {
  const size_t maximum_payload_length = sender_->MaxDataPayloadLength();
  Vp8Packetizer packetizer(frame.data, info, maximum_payload_length);
  if (packetizer.PacketsRemaining() == 0) return -1;
  // 255 stands for a frame without temporal layers. It may always be sent again and is protected
  // like the base layer.
  const bool has_layer = info.temporalIdx != 255;
  const uint8_t layer_setting = info.temporalIdx == 0 ? kBaseLayer : kHigherLayers;
  const StorageClass storage =
      has_layer && !(retransmissions_ & layer_setting) ? kDontRetransmit : kAllowRetransmission;
  // Frames of higher layers are left out of the FEC; they still go out as RED when FEC is enabled.
  const bool protect = !has_layer || info.temporalIdx == 0;

  position.packet_count = packetizer.PacketsRemaining();
  for (; packetizer.PacketsRemaining() > 0; ++position.packet_index) {
    uint8_t buffer[kMaxPacketLength];
    // The header has to be built before NextPacket, since the marker depends on one packet still
    // remaining.
    const size_t header_length =
        sender_->BuildHeader(buffer, frame.payload_type, packetizer.PacketsRemaining() == 1,
                             frame.capture_timestamp, frame.capture_time_ms);
    const size_t length = packetizer.NextPacket(std::span(buffer).subspan(header_length));
    if (length == 0) return -1;
    if (SendVideoPacket(std::span(buffer).first(header_length + length), header_length,
                        frame.capture_time_ms, storage, protect, position) == -1) {
      trace_.Error("RTPSenderVideo::SendVP8 failed to send packet number %d",
                   sender_->SequenceNumber());
    }
  }
  return 0;
}

int32_t RTPSenderVideo::SendVideoPacket(std::span<uint8_t> packet, size_t header_length,
                                        int64_t capture_time_ms, StorageClass storage, bool protect,
                                        const FramePosition& position) {
  // Counts the whole packet, header included, and only when StoreAndSend answered 0. The caller
  // chooses the rate, which keeps media and FEC overhead apart.
  const auto send = [&](std::span<uint8_t> one, StorageClass one_storage,
                        const FramePosition& one_position, Bitrate& rate) {
    const int32_t result = sender_->StoreAndSend(one, header_length, capture_time_ms, one_storage,
                                                 kNormalPacing, one_position);
    if (result == 0) rate.Update(static_cast<uint32_t>(one.size()));
    return result;
  };
  if (!fec_.enabled) return send(packet, storage, position, video_rate_);

  auto red = ProducerFec::BuildRedPacket(packet, header_length, fec_.red_payload_type);
  int32_t result = send(red, storage, {}, video_rate_);
  if (!protect) return result;
  // The producer gets the plain packet, not its RED form. It may have no FEC packet ready yet, in
  // which case the loop below does nothing.
  if (const int32_t error = producer_fec_.AddRtpPacketAndGenerateFec(packet, header_length)) {
    return error;
  }
  const StorageClass fec_storage =
      retransmissions_ & kFecPackets ? kAllowRetransmission : kDontRetransmit;
  while (producer_fec_.FecAvailable()) {
    // Each FEC packet takes the next number of the media stream, so it must be sent in the order
    // in which it is fetched.
    red = producer_fec_.GetFecPacket(fec_.red_payload_type, fec_.fec_payload_type,
                                     sender_->NextSequenceNumber());
    // Combined by OR, the result is 0 only if every sending answered 0.
    result |= send(red, fec_storage, position, fec_overhead_rate_);
  }
  return result;
}

int32_t RTPSenderVideo::SendIntraRequest() {
  uint8_t request[8];
  BigEndianWriter writer(request);
  writer.Write32(0x80C00001);
  writer.Write32(sender_->SSRC());
  // The whole message is passed as header, without payload or capture time, and is not stored, so
  // it cannot be sent again from the history.
  return sender_->StoreAndSend(request, sizeof(request), -1, kDontStore, kNormalPacing, {});
}

int32_t RTPSenderVideo::SetGenericFECStatus(bool enable, int8_t red_payload_type,
                                            int8_t fec_payload_type) {
  std::lock_guard guard(fec_lock_);
  // Replaces the whole structure, so the delta and key parameters fall back to their defaults.
  // SetFecParameters has to be called after this, not before.
  fec_settings_ = {enable, red_payload_type, fec_payload_type};
  return 0;
}

int32_t RTPSenderVideo::GenericFECStatus(bool* enable, int8_t* red_payload_type,
                                         int8_t* fec_payload_type) const {
  // A single copy, so the three values come from the same setting.
  const GenericFec fec = CurrentFec();
  *enable = fec.enabled;
  *red_payload_type = fec.red_payload_type;
  *fec_payload_type = fec.fec_payload_type;
  return 0;
}

int32_t RTPSenderVideo::SetFecParameters(const FecProtectionParams& delta,
                                         const FecProtectionParams& key) {
  // Both sets change under one lock, so no frame sees a new one beside an old one. The frame type
  // decides which of them SendVideo uses.
  std::lock_guard guard(fec_lock_);
  fec_settings_.delta = delta;
  fec_settings_.key = key;
  return 0;
}

size_t RTPSenderVideo::FecPacketOverhead() const {
  // Reads the locked settings rather than fec_, which belongs to the encode thread. A 20-byte
  // header adds 8 bytes here besides RED and the FEC overhead.
  if (!CurrentFec().enabled) return 0;
  // What follows the first 12 bytes of a header is protected, too.
  return ForwardErrorCorrection::kPacketOverhead + kRedHeaderLength + sender_->HeaderLength() -
         kRtpHeaderLength;
}

int32_t RTPSenderVideo::SetSelectiveRetransmissions(uint8_t settings) {
  retransmissions_ = settings;
  return 0;
}

void RTPSenderVideo::ProcessBitrate() {
  video_rate_.Process();
  fec_overhead_rate_.Process();
}

RTPSenderVideo::GenericFec RTPSenderVideo::CurrentFec() const {
  // Returns a copy, so callers work without the lock. The mutex is not recursive: calling this
  // with fec_lock_ held would deadlock.
  std::lock_guard guard(fec_lock_);
  return fec_settings_;
}

}  // namespace OrvanRTC
