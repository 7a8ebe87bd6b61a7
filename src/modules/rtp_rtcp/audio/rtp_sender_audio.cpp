/*
 * Turns each frame into RTP packets, either of audio or of a running telephone event. SendAudio
 * drives it all: it starts a waiting event if one is due, asks AdvanceEvent what this frame means
 * for it, and sends audio only when no event is on. Events therefore need frames, even empty ones,
 * to move forward. State shared with the setters is read and written in short locked sections,
 * with the lock released before each call to the RTP sender.
 */
#include "modules/rtp_rtcp/audio/rtp_sender_audio.h"

#include <algorithm>
#include <vector>

#include "common/byte_order.h"
#include "common_video/video_packet.h"
#include "modules/rtp_rtcp/rtp_callbacks.h"
#include "modules/rtp_rtcp/rtp_utility.h"
#include "modules/rtp_rtcp/sending/rtp_sender.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kPauseBetweenEventsMs = 100;
constexpr uint32_t kLongestEventPacket = 65535;        // samples
// This and the next limit are the widths of the fields that BuildPayload packs together: 14 bits
// of offset above 10 bits of length.
constexpr uint32_t kLongestRedundancyOffset = 0x3FFF;  // samples
constexpr uint32_t kLongestRedundantBlock = 0x3FF;     // bytes
// The position here is also the index into comfort_noise_payload_types_.
constexpr std::array<uint32_t, 4> kComfortNoiseFrequencies = {8000, 16000, 32000, 48000};

// What goes behind the header; empty when the fragments are not what they should be.
std::vector<uint8_t> BuildPayload(std::span<const uint8_t> payload,
                                  const FragmentationHeader* fragmentation, bool redundant,
                                  uint32_t timestamp_offset) {
  if (!fragmentation || fragmentation->fragmentationVectorSize == 0) {
    return {payload.begin(), payload.end()};
  }
  const auto fragment = [&](size_t index) -> std::span<const uint8_t> {
    const size_t offset = fragmentation->fragmentationOffset[index];
    const size_t length = fragmentation->fragmentationLength[index];
    // Subtracting first keeps offset plus length from overflowing. A fragment outside the payload
    // comes back empty.
    if (offset > payload.size() || length > payload.size() - offset) return {};
    return payload.subspan(offset, length);
  };
  const auto primary = fragment(0);
  if (primary.empty()) return {};
  // Room for the worst case: both fragments as long as the payload, plus 5 bytes of block headers.
  std::vector<uint8_t> bytes(payload.size() * 2 + 5);
  BigEndianWriter writer(bytes);
  if (redundant && timestamp_offset <= kLongestRedundancyOffset) {
    if (fragmentation->fragmentationVectorSize != 2) return {};
    const auto earlier = fragment(1);
    // The second test catches a fragment that lay outside the payload.
    if (earlier.size() > kLongestRedundantBlock ||
        earlier.size() != fragmentation->fragmentationLength[1]) {
      return {};
    }
    // The top bit says that another block header follows. Offset 960 and length 100 then make
    // 0xF0064.
    writer.Write8(0x80 | fragmentation->fragmentationPlType[1]);
    writer.Write24((timestamp_offset << 10) + static_cast<uint32_t>(earlier.size()));
    writer.Write8(fragmentation->fragmentationPlType[0]);
    writer.WriteBytes(earlier);
  } else {
    writer.Write8(fragmentation->fragmentationPlType[0]);
  }
  writer.WriteBytes(primary);
  bytes.resize(writer.Position());
  return bytes;
}

}  // namespace

int32_t RTPSenderAudio::RegisterAudioPayload(const char* name, int8_t payload_type,
                                             uint32_t frequency, uint8_t channels, uint32_t rate,
                                             Payload* payload, bool* created) {
  std::lock_guard guard(lock_);
  *created = false;
  if (StringCompare(name, "telephone-event", 15)) {
    event_payload_type_ = payload_type;
    return 0;
  }
  if (StringCompare(name, "cn", 2)) {
    const auto known =
        std::find(kComfortNoiseFrequencies.begin(), kComfortNoiseFrequencies.end(), frequency);
    if (known == kComfortNoiseFrequencies.end()) return -1;
    comfort_noise_payload_types_[known - kComfortNoiseFrequencies.begin()] = payload_type;
  }
  CopyPayloadName(name, payload->name);
  payload->audio = true;
  payload->specific = {.frequency = frequency, .channels = channels, .rate = rate};
  *created = true;
  return 0;
}

int32_t RTPSenderAudio::SendAudio(int32_t frame_type, int8_t payload_type,
                                  uint32_t capture_timestamp, std::span<const uint8_t> payload,
                                  const FragmentationHeader* fragmentation) {
  // A waiting event must start before AdvanceEvent looks, so that it takes this very frame. While
  // an event is on, the encoded audio of the frame is not sent.
  StartWaitingEvent(capture_timestamp);
  const EventPacket event = AdvanceEvent(frame_type, capture_timestamp);
  if (event.action == EventPacket::kNothingNow) return 0;
  if (event.action == EventPacket::kSend) {
    if (event.duration <= kLongestEventPacket) {
      return SendEventPacket(event, event.timestamp, static_cast<uint16_t>(event.duration),
                             event.ended, event.marker);
    }
    // The rest goes on as an event that began at this frame.
    SendEventPacket(event, event.timestamp, kLongestEventPacket, false, event.marker);
    // A duration of 65600 goes out as 65535 and 65.
    const uint32_t rest = std::min(event.duration - kLongestEventPacket, kLongestEventPacket);
    return SendEventPacket(event, capture_timestamp, static_cast<uint16_t>(rest), event.ended,
                           false);
  }

  if (payload.empty()) return frame_type == kFrameEmpty ? 0 : -1;
  const bool marker = MarkerBit(frame_type, payload_type);
  int8_t red_payload_type;
  // A packet that opens speech carries no redundancy. red_payload_type is set only when RED
  // returns 0, and is read only then.
  const bool redundant = RED(&red_payload_type) == 0 && fragmentation &&
                         fragmentation->fragmentationVectorSize > 1 && !marker;
  uint8_t buffer[kMaxPacketLength];
  // Read before BuildHeader and again after it: the difference tells how far back the redundant
  // block lies.
  const uint32_t previous_timestamp = sender_->CurrentTimestamp();
  size_t header_length = sender_->BuildHeader(buffer, redundant ? red_payload_type : payload_type,
                                              marker, capture_timestamp, -1);
  const uint32_t timestamp_offset = sender_->CurrentTimestamp() - previous_timestamp;

  BigEndianWriter writer{std::span(buffer).subspan(header_length)};
  {
    std::lock_guard guard(lock_);
    const bool has_extensions = buffer[0] & 0x10;  // then there is no place for this one
    if (level_extension_on_ && !has_extensions) {
      buffer[0] |= 0x10;
      writer.Write32(0xBEDE0001);
      // A length of one byte is coded as 0 beside the id, and the two zero bytes fill up the
      // 32-bit word. Id 3 and speech at level 20 give 0x30 and 0x94.
      writer.Write8(static_cast<uint8_t>(level_extension_id_ << 4));
      writer.Write8(static_cast<uint8_t>((frame_type == kAudioFrameSpeech ? 0x80 : 0) |
                                         (level_d_bov_ & 0x7F)));
      writer.Write16(0);
      header_length += writer.Position();
    }
  }
  const auto bytes = BuildPayload(payload, fragmentation, redundant, timestamp_offset);
  if (bytes.empty() || header_length + bytes.size() > sender_->MaxPayloadLength()) return -1;
  writer.WriteBytes(bytes);
  {
    std::lock_guard guard(lock_);
    // Reached only by a frame that fits, so after a refused one the change of payload type is
    // still seen.
    last_payload_type_ = payload_type;
  }
  return sender_->StoreAndSend(std::span(buffer).first(header_length + bytes.size()), header_length,
                               -1, kAllowRetransmission, kNormalPacing, {});
}

void RTPSenderAudio::StartWaitingEvent(uint32_t capture_timestamp) {
  uint8_t key, level;
  uint16_t duration_ms;
  {
    std::lock_guard guard(lock_);
    // One event at a time, and the next only when more than 100 ms have passed since the last one
    // ended.
    if (event_on_ || clock_->NowMs() - last_event_end_ms_ <= kPauseBetweenEventsMs) return;
    if (queue_.NextDTMF(&key, &duration_ms, &level) != 0) return;
    event_on_ = true;
    event_first_packet_sent_ = false;
    event_timestamp_ = capture_timestamp;
    event_key_ = key;
    event_level_ = level;
    event_length_ = kFrequency / 1000 * duration_ms;
  }
  // Told from local copies after the lock is released, so the callback can call in here without a
  // deadlock.
  if (feedback_) feedback_->OnTelephoneEvent(id_, key, duration_ms, level);
}

RTPSenderAudio::EventPacket RTPSenderAudio::AdvanceEvent(int32_t frame_type,
                                                         uint32_t capture_timestamp) {
  std::lock_guard guard(lock_);
  EventPacket event;
  if (!event_on_) return event;
  event.action = EventPacket::kNothingNow;
  // Empty frames are spaced by packet_size_, while other frames always move the event on. The
  // unsigned difference survives a wrap of the timestamp.
  if (frame_type == kFrameEmpty &&
      capture_timestamp - last_event_packet_timestamp_ < packet_size_) {
    return event;
  }
  last_event_packet_timestamp_ = capture_timestamp;
  event.timestamp = event_timestamp_;
  event.duration = capture_timestamp - event_timestamp_;
  // An event of 100 ms is 800 samples. With frames of 160, the first sends nothing, the next four
  // report 160 to 640, and the sixth ends it at 800.
  event.ended = event.duration >= event_length_;
  event.key = event_key_;
  event.level = event_level_;
  if (event.ended) {
    event_on_ = false;
    last_event_end_ms_ = clock_->NowMs();
  } else if (event.duration == 0) {
    return event;
  }
  event.marker = !event_first_packet_sent_;
  event_first_packet_sent_ = true;
  // Moves the start so that later durations fit 16 bits again; event.timestamp still holds the old
  // start for the full part. An event that goes on is longer than this duration, so the
  // subtraction can't wrap, and for an ended one the result is not used.
  if (event.duration > kLongestEventPacket) {
    event_timestamp_ = capture_timestamp;
    event_length_ -= kLongestEventPacket;
  }
  event.action = EventPacket::kSend;
  return event;
}

// The end of an event is said three times, in case it gets lost.
int32_t RTPSenderAudio::SendEventPacket(const EventPacket& event, uint32_t timestamp,
                                        uint16_t duration, bool ended, bool marker) {
  int8_t payload_type;
  {
    std::lock_guard guard(lock_);
    payload_type = event_payload_type_;
  }
  int32_t result = 0;
  // A failed copy stops the rest, and its result is returned.
  for (int copies = ended ? 3 : 1; copies > 0 && result == 0; --copies) {
    uint8_t packet[kRtpHeaderLength + 4];
    const size_t header_length =
        sender_->BuildFixedHeader(packet, payload_type, marker, timestamp, -1);
    BigEndianWriter writer{std::span(packet).subspan(header_length)};
    writer.Write8(event.key);
    // The level keeps 6 bits below the end bit: level 10 at the end gives 0x8A.
    writer.Write8(static_cast<uint8_t>((ended ? 0x80 : 0) | (event.level & 0x3F)));
    writer.Write16(duration);
    result =
        sender_->StoreAndSend(packet, header_length, -1, kAllowRetransmission, kNormalPacing, {});
  }
  return result;
}

// It tells where speech begins.
bool RTPSenderAudio::MarkerBit(int32_t frame_type, int8_t payload_type) {
  std::lock_guard guard(lock_);
  const bool comfort_noise = frame_type == kAudioFrameCN;
  const bool changed = payload_type != last_payload_type_;
  // A switch to a registered comfort noise type gets no marker and leaves inband_vad_active_ as it
  // was.
  if (changed && std::find(comfort_noise_payload_types_.begin(), comfort_noise_payload_types_.end(),
                           payload_type) != comfort_noise_payload_types_.end()) {
    return false;
  }
  const bool speech_after_noise = inband_vad_active_ && !comfort_noise;
  // This changes state, so ask once for each frame: within one payload type, noise, speech, speech
  // gives false, true, false.
  inband_vad_active_ = comfort_noise;
  return !comfort_noise && (changed || speech_after_noise);
}

int32_t RTPSenderAudio::SendTelephoneEvent(uint8_t key, uint16_t time_ms, uint8_t level) {
  {
    std::lock_guard guard(lock_);
    // Without a registered payload type the event could not be labelled. An accepted one waits
    // until a later SendAudio picks it up.
    if (event_payload_type_ < 0) return -1;
  }
  return queue_.AddDTMF(key, time_ms, level);
}

bool RTPSenderAudio::TelephoneEventActive(int8_t* event) const {
  std::lock_guard guard(lock_);
  // The pause after the end counts as active too. A last end of 0 means that none has ended yet.
  const bool active = event_on_ || (last_event_end_ms_ > 0 &&
                                    clock_->NowMs() - last_event_end_ms_ < kPauseBetweenEventsMs);
  *event = active ? static_cast<int8_t>(event_key_) : int8_t{-1};
  return active;
}

int32_t RTPSenderAudio::SetRED(int8_t payload_type) {
  // -1 is let through, as it switches redundancy off.
  if (payload_type < -1) return -1;
  std::lock_guard guard(lock_);
  red_payload_type_ = payload_type;
  return 0;
}

int32_t RTPSenderAudio::RED(int8_t* payload_type) const {
  std::lock_guard guard(lock_);
  if (red_payload_type_ == -1) return -1;
  *payload_type = red_payload_type_;
  return 0;
}

int32_t RTPSenderAudio::SetAudioLevelIndicationStatus(bool enable, uint8_t id) {
  // The id shares a byte with the length and has 4 bits, of which 0 and 15 are not usable. When
  // switching off, it is stored unchecked.
  if (enable && (id < 1 || id > 14)) return -1;
  std::lock_guard guard(lock_);
  level_extension_on_ = enable;
  level_extension_id_ = id;
  return 0;
}

int32_t RTPSenderAudio::AudioLevelIndicationStatus(bool* enable, uint8_t* id) const {
  std::lock_guard guard(lock_);
  *enable = level_extension_on_;
  *id = level_extension_id_;
  return 0;
}

int32_t RTPSenderAudio::SetAudioLevel(uint8_t level_d_bov) {
  std::lock_guard guard(lock_);
  level_d_bov_ = level_d_bov;
  return 0;
}

int32_t RTPSenderAudio::SetAudioPacketSize(uint16_t samples) {
  std::lock_guard guard(lock_);
  // Spaces event packets on empty frames only; audio packets take no notice of it.
  packet_size_ = samples;
  return 0;
}

}  // namespace OrvanRTC
