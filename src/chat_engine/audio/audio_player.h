// One remote user's audio: decoders and jitter buffer, noise, place in the stereo image, and a
// report on how it arrives.
#ifndef CHAT_ENGINE_AUDIO_AUDIO_PLAYER_H_
#define CHAT_ENGINE_AUDIO_AUDIO_PLAYER_H_

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "chat_engine/audio/engine_callbacks.h"
#include "common/host_object.h"
#include "common_audio/audio_frame.h"
#include "modules/audio_coding/audio_coding_module.h"

namespace OrvanRTC {

enum class StereoPlace : int { kCentre = 0, kLeft = 1, kRight = 2 };

// PushPacket runs on the host's threads, GetAudioFrame on the render thread; the coding module has
// locks of its own.
class AudioPlayer {
 public:
  AudioPlayer(uint32_t uid, HostObject<JitterStatisticsCallback>* statistics);

  uint32_t uid() const { return uid_; }
  AudioCodingModule& coding() { return *coding_; }

  // Registers the codec that the payload type names. 0 or more, -1 when it cannot be taken.
  int32_t PushPacket(const uint8_t* payload, int32_t length, uint8_t payload_type,
                     uint32_t timestamp, uint16_t sequence_number, uint8_t noise_score);
  // 10 ms at the frame's sample rate; silence after a failure.
  void GetAudioFrame(AudioFrame* frame);

  bool IsInactive() const;    // nothing has come for 15 s
  float NoiseWeight() const;  // grows with the noise that the sender's packets bring
  void SetFrameLayout(int32_t samples_per_payload, int32_t frames, int32_t interleave);
  int32_t average_delay_ms() const { return average_delay_ms_; }
  int64_t last_packet_ms() const { return last_packet_ms_; }

  // Of the output mixer.
  std::atomic<StereoPlace> place{StereoPlace::kCentre};
  int32_t activity = 0;

 private:
  bool TakeCodec(uint8_t payload_type);
  bool CountPull();
  void ReportReception();

  const uint32_t uid_;
  const std::unique_ptr<AudioCodingModule> coding_;
  HostObject<JitterStatisticsCallback>& statistics_;

  std::mutex push_lock_;  // one packet of a user after the other
  std::atomic<uint8_t> noise_score_{0};
  std::atomic<bool> receiving_{false};
  std::atomic<int64_t> last_packet_ms_;
  std::atomic<int32_t> average_delay_ms_{0};
  int32_t layout_samples_ = 0;
  int32_t layout_frames_ = 1;
  int32_t layout_interleave_ = 0;

  // Of the current report period, in samples at the codec's rate; the render thread's.
  int32_t pulls_ = 0;
  int64_t largest_delay_ = 0;
  int64_t delay_sum_ = 0;
  int32_t delay_count_ = 0;
  ReceptionReport report_{};
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_AUDIO_PLAYER_H_
