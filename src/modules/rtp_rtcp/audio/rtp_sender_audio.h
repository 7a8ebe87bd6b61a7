// Sends encoded audio as RTP, with redundancy and the speaker's level where they are switched on,
// and key presses as telephone events.
#ifndef MODULES_RTP_RTCP_AUDIO_RTP_SENDER_AUDIO_H_
#define MODULES_RTP_RTCP_AUDIO_RTP_SENDER_AUDIO_H_

#include <array>
#include <cstdint>
#include <mutex>
#include <span>

#include "modules/common_records.h"
#include "modules/rtp_rtcp/audio/dtmf_queue.h"
#include "modules/rtp_rtcp/rtp_payload.h"

namespace OrvanRTC {

class Clock;
class RTPSender;
class RtpAudioFeedback;

// Frames come from one thread at a time, everything else from any. Results are 0 or -1. The RTP
// sender is never called with the lock held, as it calls in here under its own.
class RTPSenderAudio {
 public:
  RTPSenderAudio(int32_t id, const Clock* clock, RTPSender* sender, RtpAudioFeedback* feedback)
      : id_(id), clock_(clock), sender_(sender), feedback_(feedback) {}

  // Comfort noise and telephone events are remembered here; of the latter no payload is created.
  int32_t RegisterAudioPayload(const char* name, int8_t payload_type, uint32_t frequency,
                               uint8_t channels, uint32_t rate, Payload* payload, bool* created);
  int32_t AudioFrequency() const { return kFrequency; }

  int32_t SendAudio(int32_t frame_type, int8_t payload_type, uint32_t capture_timestamp,
                    std::span<const uint8_t> payload, const FragmentationHeader* fragmentation);

  int32_t SendTelephoneEvent(uint8_t key, uint16_t time_ms, uint8_t level);
  bool TelephoneEventActive(int8_t* event) const;  // event: the key, -1 none

  int32_t SetRED(int8_t payload_type);
  int32_t RED(int8_t* payload_type) const;
  int32_t SetAudioLevelIndicationStatus(bool enable, uint8_t id);
  int32_t AudioLevelIndicationStatus(bool* enable, uint8_t* id) const;
  int32_t SetAudioLevel(uint8_t level_d_bov);
  int32_t SetAudioPacketSize(uint16_t samples);

 private:
  static constexpr int32_t kFrequency = 8000;

  // What a telephone event wants of one frame.
  struct EventPacket {
    enum { kNoEvent, kNothingNow, kSend } action = kNoEvent;
    bool ended = false;
    bool marker = false;
    uint32_t timestamp = 0;
    uint32_t duration = 0;  // samples
    uint8_t key = 0;
    uint8_t level = 0;
  };

  void StartWaitingEvent(uint32_t capture_timestamp);
  EventPacket AdvanceEvent(int32_t frame_type, uint32_t capture_timestamp);
  int32_t SendEventPacket(const EventPacket& event, uint32_t timestamp, uint16_t duration,
                          bool ended, bool marker);
  bool MarkerBit(int32_t frame_type, int8_t payload_type);

  const int32_t id_;
  const Clock* const clock_;
  RTPSender* const sender_;
  RtpAudioFeedback* const feedback_;
  DtmfQueue queue_;

  mutable std::mutex lock_;     // guards what follows
  uint32_t packet_size_ = 160;  // samples
  bool event_on_ = false;
  bool event_first_packet_sent_ = false;
  int8_t event_payload_type_ = -1;
  uint32_t event_timestamp_ = 0;
  uint8_t event_key_ = 0;
  uint32_t event_length_ = 0;  // samples
  uint8_t event_level_ = 0;
  int64_t last_event_end_ms_ = 0;
  uint32_t last_event_packet_timestamp_ = 0;
  int8_t red_payload_type_ = -1;
  bool inband_vad_active_ = false;
  std::array<int8_t, 4> comfort_noise_payload_types_ = {-1, -1, -1, -1};
  int8_t last_payload_type_ = -1;
  bool level_extension_on_ = false;
  uint8_t level_extension_id_ = 0;
  uint8_t level_d_bov_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_AUDIO_RTP_SENDER_AUDIO_H_
