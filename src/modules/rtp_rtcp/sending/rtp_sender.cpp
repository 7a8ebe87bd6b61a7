#include "modules/rtp_rtcp/sending/rtp_sender.h"

#include <algorithm>

#include "common/byte_order.h"
#include "modules/rtp_rtcp/audio/rtp_sender_audio.h"
#include "modules/rtp_rtcp/rtp_header_parser.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "modules/rtp_rtcp/rtp_utility.h"
#include "modules/rtp_rtcp/sending/rtp_sender_video.h"
#include "modules/rtp_rtcp/transport.h"
#include "system_wrappers/check.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

constexpr uint16_t kOneByteExtensions = 0xBEDE;
constexpr size_t kElementLength = 4;

uint16_t FirstSequenceNumber() { return (Random15() + 1) & 0x7FFF; }

}  // namespace

RTPSender::RTPSender(int32_t id, bool audio, Clock* clock, Transport* transport,
                     RtpAudioFeedback* audio_feedback, PacedSender* pacer)
    : trace_(kModuleRtpRtcp, id),
      id_(id),
      clock_(clock),
      transport_(transport),
      pacer_(pacer),
      total_rate_(clock),
      nack_rate_(clock),
      history_(clock),
      ssrc_(ssrc_database_->NewSSRC()),
      sequence_number_(FirstSequenceNumber()),
      rtx_ssrc_(ssrc_database_->NewSSRC()),
      rtx_sequence_number_(FirstSequenceNumber()) {
  if (audio) {
    audio_ = std::make_unique<RTPSenderAudio>(id, clock, this, audio_feedback);
  } else {
    video_ = std::make_unique<RTPSenderVideo>(id, clock, this);
  }
  trace_.Memory("%s created", "OrvanRTC::RTPSender::RTPSender");
}

RTPSender::~RTPSender() {
  ssrc_database_->ReleaseSSRC(ssrc_);
  ssrc_database_->ReleaseSSRC(rtx_ssrc_);
  trace_.Memory("%s deleted", "OrvanRTC::RTPSender::~RTPSender");
}

int32_t RTPSender::SendOutgoingData(int32_t frame_type, int8_t payload_type,
                                    uint32_t capture_timestamp, int64_t capture_time_ms,
                                    std::span<const uint8_t> payload,
                                    const FragmentationHeader* fragmentation,
                                    const RTPVideoHeader* video_header, int32_t frame_number,
                                    int32_t stream) {
  if (!sending_media_) return 0;
  RtpVideoCodecType codec = kRtpVideoGeneric;
  if (ResolvePayloadType(payload_type, &codec) != 0) {
    trace_.Error("%s invalid argument failed to find payload_type:%d",
                 "OrvanRTC::RTPSender::SendOutgoingData", payload_type);
    return -1;
  }
  if (audio_) {
    return audio_->SendAudio(frame_type, payload_type, capture_timestamp, payload, fragmentation);
  }
  if (frame_type == kFrameEmpty) {
    if (pacer_ && pacer_->Enabled()) return 0;
    return PadToTargetBitrate(payload_type, capture_timestamp, capture_time_ms) ? 0 : -1;
  }
  return video_->SendVideo(codec, frame_type, payload_type, capture_timestamp, capture_time_ms,
                           payload, video_header, frame_number, stream);
}

int32_t RTPSender::RegisterSendPayload(const char* name, int8_t payload_type, uint32_t frequency,
                                       uint8_t channels, uint32_t rate) {
  std::lock_guard guard(send_lock_);
  const auto found = payloads_.find(payload_type);
  if (found == payloads_.end()) {
    Payload payload;
    if (audio_) {
      bool created = false;
      const int32_t result = audio_->RegisterAudioPayload(name, payload_type, frequency, channels,
                                                          rate, &payload, &created);
      if (created) payloads_[payload_type] = payload;
      return result;
    }
    CopyPayloadName(name, payload.name);
    payload.specific.video_codec = VideoCodecFromName(name);
    payload.specific.rate = rate;
    payloads_[payload_type] = payload;
    return 0;
  }
  Payload& payload = found->second;
  if (!StringCompare(payload.name, name, kPayloadNameSize - 1)) return -1;
  if (!audio_) return 0;
  PayloadUnion& specific = payload.specific;
  const bool same_rate = specific.rate == rate || specific.rate == 0 || rate == 0;
  if (specific.frequency != frequency || !same_rate) return -1;
  specific.rate = rate;
  return 0;
}

int32_t RTPSender::DeRegisterSendPayload(int8_t payload_type) {
  std::lock_guard guard(send_lock_);
  return payloads_.erase(payload_type) == 1 ? 0 : -1;
}

int32_t RTPSender::ResolvePayloadType(int8_t payload_type, RtpVideoCodecType* codec) {
  if (payload_type < 0) {
    trace_.Error("\tinvalid payload_type (%d)", payload_type);
    return -1;
  }
  if (audio_) {
    int8_t red_payload_type;
    if (audio_->RED(&red_payload_type) == 0 && payload_type == red_payload_type) return 0;
  }
  std::lock_guard guard(send_lock_);
  if (payload_type == last_payload_type_) {
    if (video_) *codec = video_->VideoCodecType();
    return 0;
  }
  const auto payload = payloads_.find(payload_type);
  if (payload == payloads_.end()) {
    trace_.Error("\tpayloadType:%d not registered", payload_type);
    return -1;
  }
  last_payload_type_ = payload_type;
  if (video_) {
    *codec = payload->second.specific.video_codec;
    video_->SetVideoCodecType(*codec);
    video_->SetMaxConfiguredBitrate(payload->second.specific.rate);
  }
  return 0;
}

int8_t RTPSender::LastPayloadType() const {
  std::lock_guard guard(send_lock_);
  return last_payload_type_;
}

int32_t RTPSender::FrequencyHz() const {
  return audio_ ? audio_->AudioFrequency() : kVideoFrequency;
}

void RTPSender::SetSendingStatus(bool sending) {
  if (sending) {
    SetStartTimestamp(GetCurrentRtp(clock_, static_cast<uint32_t>(FrequencyHz())), false);
    return;
  }
  std::lock_guard guard(send_lock_);
  if (!ssrc_forced_) {
    ssrc_database_->ReleaseSSRC(ssrc_);
    ssrc_ = ssrc_database_->NewSSRC();
    if (!sequence_number_forced_) sequence_number_ = Random15();
  }
}

int32_t RTPSender::SetMaxPayloadLength(size_t length) {
  if (length < 100 || length > kMaxPacketLength) {
    trace_.Error("%s invalid argument", "OrvanRTC::RTPSender::SetMaxPayloadLength");
    return -1;
  }
  max_payload_length_ = length;
  return 0;
}

void RTPSender::SetTargetSendBitrate(uint32_t bitrate_bps) { target_kbps_ = bitrate_bps / 1000; }

uint32_t RTPSender::SSRC() const {
  std::lock_guard guard(send_lock_);
  return ssrc_;
}

void RTPSender::SetSSRC(uint32_t ssrc) {
  std::lock_guard guard(send_lock_);
  if (ssrc == ssrc_ && ssrc_forced_) return;
  ssrc_forced_ = true;
  ssrc_database_->ReleaseSSRC(ssrc_);
  ssrc_database_->ReserveSSRC(ssrc);
  ssrc_ = ssrc;
  if (!sequence_number_forced_) sequence_number_ = Random15();
}

uint32_t RTPSender::RenewSSRC() {
  std::lock_guard guard(send_lock_);
  if (ssrc_forced_) return 0;
  // The old one stays reserved: somebody else uses it.
  ssrc_ = ssrc_database_->NewSSRC();
  return ssrc_;
}

uint16_t RTPSender::SequenceNumber() const {
  std::lock_guard guard(send_lock_);
  return sequence_number_;
}

void RTPSender::SetSequenceNumber(uint16_t sequence_number) {
  std::lock_guard guard(send_lock_);
  sequence_number_forced_ = true;
  sequence_number_ = sequence_number;
}

uint32_t RTPSender::StartTimestamp() const {
  std::lock_guard guard(send_lock_);
  return start_timestamp_;
}

void RTPSender::SetStartTimestamp(uint32_t timestamp, bool force) {
  std::lock_guard guard(send_lock_);
  if (!force && start_timestamp_forced_) return;
  start_timestamp_forced_ = force;
  start_timestamp_ = timestamp;
}

int32_t RTPSender::SetCSRCs(const uint32_t* csrcs, uint8_t count) {
  if (count > kRtpCsrcSize) return -1;
  std::lock_guard guard(send_lock_);
  std::copy_n(csrcs, count, csrcs_.begin());
  csrc_count_ = count;
  return 0;
}

int32_t RTPSender::CSRCs(uint32_t csrcs[kRtpCsrcSize]) const {
  std::lock_guard guard(send_lock_);
  std::copy_n(csrcs_.begin(), csrc_count_, csrcs);
  return csrc_count_;
}

void RTPSender::SetIncludeCSRCs(bool include) {
  std::lock_guard guard(send_lock_);
  include_csrcs_ = include;
}

void RTPSender::SetRtxStatus(int32_t mode, bool ssrc_given, uint32_t ssrc) {
  std::lock_guard guard(send_lock_);
  rtx_mode_ = mode;
  if (mode == kRtxOff) return;
  ssrc_database_->ReleaseSSRC(rtx_ssrc_);
  if (ssrc_given) {
    ssrc_database_->ReserveSSRC(ssrc);
    rtx_ssrc_ = ssrc;
  } else {
    rtx_ssrc_ = ssrc_database_->NewSSRC();
  }
}

void RTPSender::SetRtxPayloadType(int32_t payload_type) {
  std::lock_guard guard(send_lock_);
  rtx_payload_type_ = payload_type;
}

void RTPSender::RtxStatus(int32_t* mode, uint32_t* ssrc, int32_t* payload_type) const {
  std::lock_guard guard(send_lock_);
  *mode = rtx_mode_;
  *ssrc = rtx_ssrc_;
  *payload_type = rtx_payload_type_;
}

int32_t RTPSender::RegisterRtpHeaderExtension(RTPExtensionType type, uint8_t id) {
  std::lock_guard guard(send_lock_);
  return extensions_.Register(type, id);
}

int32_t RTPSender::DeregisterRtpHeaderExtension(RTPExtensionType type) {
  std::lock_guard guard(send_lock_);
  return extensions_.Deregister(type);
}

void RTPSender::SetStorePacketsStatus(bool enable, uint16_t number) {
  history_.SetStorePacketsStatus(enable, number);
}

int32_t RTPSender::SetPacedSending(bool enable) {
  if (!video_ || !pacer_) return -1;
  pacer_->SetStatus(enable);
  video_->SetPacedSending(enable);
  return 0;
}

uint32_t RTPSender::PacketCountSent() const {
  std::lock_guard guard(statistics_lock_);
  return packets_sent_;
}

uint32_t RTPSender::ByteCountSent() const {
  std::lock_guard guard(statistics_lock_);
  return payload_bytes_sent_;
}

void RTPSender::ResetSendDataCountersRTP() {
  std::lock_guard guard(statistics_lock_);
  packets_sent_ = payload_bytes_sent_ = 0;
}

void RTPSender::ProcessBitrate() {
  total_rate_.Process();
  nack_rate_.Process();
  if (video_) video_->ProcessBitrate();
}

size_t RTPSender::HeaderLength() const {
  std::lock_guard guard(send_lock_);
  return kRtpHeaderLength + (include_csrcs_ ? 4 * csrc_count_ : 0) +
         extensions_.GetTotalLengthInBytes();
}

size_t RTPSender::MaxDataPayloadLength() const {
  size_t reserved = HeaderLength();
  if (video_) {
    reserved += video_->FecPacketOverhead();
    std::lock_guard guard(send_lock_);
    if (rtx_mode_ != kRtxOff) reserved += kRtxHeaderLength;
  }
  const size_t length = max_payload_length_;
  return length > reserved ? length - reserved : 0;
}

uint32_t RTPSender::CurrentTimestamp() const {
  std::lock_guard guard(send_lock_);
  return timestamp_;
}

uint16_t RTPSender::NextSequenceNumber() {
  std::lock_guard guard(send_lock_);
  return sequence_number_++;
}

size_t RTPSender::BuildHeader(std::span<uint8_t> buffer, int8_t payload_type, bool marker,
                              uint32_t capture_timestamp, int64_t capture_time_ms) {
  std::lock_guard guard(send_lock_);
  size_t length =
      WriteFixedHeader(buffer, payload_type, marker, capture_timestamp, capture_time_ms);
  if (include_csrcs_) {
    BigEndianWriter writer(buffer.subspan(length));
    for (int i = 0; i < csrc_count_; ++i) writer.Write32(csrcs_[i]);
    buffer[0] |= csrc_count_;
    length += writer.Position();
  }
  const size_t extensions_length = WriteExtensions(buffer.subspan(length));
  if (extensions_length > 0) buffer[0] |= 0x10;
  return length + extensions_length;
}

size_t RTPSender::BuildFixedHeader(std::span<uint8_t> buffer, int8_t payload_type, bool marker,
                                   uint32_t capture_timestamp, int64_t capture_time_ms) {
  std::lock_guard guard(send_lock_);
  return WriteFixedHeader(buffer, payload_type, marker, capture_timestamp, capture_time_ms);
}

size_t RTPSender::WriteFixedHeader(std::span<uint8_t> buffer, int8_t payload_type, bool marker,
                                   uint32_t capture_timestamp, int64_t capture_time_ms) {
  timestamp_ = start_timestamp_ + capture_timestamp;
  capture_time_ms_ = capture_time_ms;
  last_marker_ = marker;
  BigEndianWriter writer(buffer);
  writer.Write8(0x80);
  writer.Write8(static_cast<uint8_t>(payload_type) | (marker ? kMarkerBit : 0));
  writer.Write16(sequence_number_++);
  writer.Write32(timestamp_);
  writer.Write32(ssrc_);
  ENGINE_CHECK(!writer.Failed());
  return writer.Position();
}

// The times in it are those of sending and are filled in then.
size_t RTPSender::WriteExtensions(std::span<uint8_t> buffer) const {
  const size_t length = extensions_.GetTotalLengthInBytes();
  if (length == 0) return 0;
  BigEndianWriter writer(buffer);
  writer.Write16(kOneByteExtensions);
  writer.Write16(static_cast<uint16_t>(length / 4 - 1));
  for (uint8_t id = 1; id < 15; ++id) {
    RTPExtensionType type;
    if (extensions_.GetType(id, &type) != 0 || type == RTPExtensionType::AudioLevel) continue;
    if (type == RTPExtensionType::VideoOrientation) {
      writer.Write8(static_cast<uint8_t>(id << 4));
      writer.Write8(video_rotation_);
      writer.Write16(0);
    } else {
      writer.Write8(static_cast<uint8_t>(id << 4 | 2));
      writer.Write24(0);
    }
  }
  ENGINE_CHECK(!writer.Failed());
  return writer.Position();
}

// Empty when the packet has no such element where the sender would have put it.
std::span<uint8_t> RTPSender::ExtensionElement(std::span<uint8_t> packet, const RTPHeader& header,
                                               RTPExtensionType type) const {
  uint8_t id;
  if (extensions_.GetId(type, &id) != 0) return {};
  const size_t block = kRtpHeaderLength + 4 * header.numCSRCs;
  const size_t element = block + extensions_.GetLengthUntilBlockStartInBytes(type);
  const size_t end = element + kElementLength;
  if (packet.size() < end || header.headerLength < end) return {};
  if (packet[block] != 0xBE || packet[block + 1] != 0xDE) return {};
  if (packet[element] != (id << 4 | 2)) return {};
  return packet.subspan(element, kElementLength);
}

bool RTPSender::StampSendTime(std::span<uint8_t> packet, const RTPHeader& header,
                              int64_t capture_time_ms) {
  const int64_t now_ms = clock_->NowMs();
  std::lock_guard guard(send_lock_);
  bool stamped = false;
  const auto stamp = [&](RTPExtensionType type, int64_t value) {
    const auto element = ExtensionElement(packet, header, type);
    if (element.empty()) return;
    BigEndianWriter(element.subspan(1)).Write24(static_cast<uint32_t>(value));
    stamped = true;
  };
  if (capture_time_ms > 0) {
    stamp(RTPExtensionType::TransmissionTimeOffset,
          (now_ms - capture_time_ms) * (kVideoFrequency / 1000));
  }
  // Seconds with 18 bits behind the point.
  stamp(RTPExtensionType::AbsoluteSendTime, (now_ms << 18) / 1000);
  return stamped;
}

int32_t RTPSender::StoreAndSend(std::span<uint8_t> packet, size_t header_length,
                                int64_t capture_time_ms, StorageClass storage,
                                PacerPriority priority, const FramePosition& position) {
  RTPHeader header;
  // A key-frame request has no RTP header and leaves as it is.
  if (ParseRtpHeader(packet, nullptr, &header)) StampSendTime(packet, header, capture_time_ms);

  const auto stored = history_.PutPacket(packet, capture_time_ms, storage, position);
  if (stored == RtpPacketHistory::PutResult::kRefused) return -1;

  uint32_t copies = 1;
  int32_t rtx_mode, rtx_payload_type;
  uint32_t rtx_ssrc;
  RtxStatus(&rtx_mode, &rtx_ssrc, &rtx_payload_type);
  if (rtx_mode == kRtxAll && storage == kAllowRetransmission) {
    uint8_t copy[kMaxPacketLength + kRtxHeaderLength];
    const size_t length = BuildRtxCopy(packet, copy);
    if (length == 0 || !SendPacketToNetwork(std::span(copy).first(length), {})) return -1;
    ++copies;
  }

  const auto payload_length = static_cast<uint32_t>(packet.size() - header_length);
  total_rate_.Update(static_cast<uint32_t>(packet.size()));
  {
    std::lock_guard guard(statistics_lock_);
    packets_sent_ += copies;
    payload_bytes_sent_ += copies * payload_length;
  }

  // The pacer asks for a packet by its number, so that only a stored one may wait there.
  if (pacer_ && stored == RtpPacketHistory::PutResult::kStored &&
      !pacer_->SendPacket(priority, header.ssrc, header.sequenceNumber, capture_time_ms,
                          static_cast<int32_t>(payload_length))) {
    return 0;
  }
  return SendPacketToNetwork(packet, position) ? 0 : -1;
}

bool RTPSender::SendPacketToNetwork(std::span<uint8_t> packet, const FramePosition& position) {
  if (!transport_) return false;
  transport_->SendPacket(id_, packet.data(), static_cast<int32_t>(packet.size()),
                         position.frame_type, position.frame_number, position.packet_count,
                         position.packet_index, position.stream, position.pace_kbps);
  return true;
}

bool RTPSender::SendMessageToNetwork(int32_t destination, std::span<const uint8_t> message) {
  if (!transport_) return false;
  if (transport_->SendRTCPPacket(destination, message.data(),
                                 static_cast<int32_t>(message.size())) > 0) {
    return true;
  }
  trace_.Warning("Transport failed to send message");
  return false;
}

int32_t RTPSender::SetPacerRate(int32_t target_kbps, int32_t maximum_padding_kbps,
                                int32_t pad_up_to_kbps) {
  if (!pacer_) return -1;
  pacer_->UpdateBitrate(target_kbps, maximum_padding_kbps, pad_up_to_kbps);
  return 0;
}

}  // namespace OrvanRTC
