// Produces every playout block: pulls 10 ms from each remote user's player, mixes, adds the
// far-end file, offers the mix to the host and hands it to the echo control.
#ifndef CHAT_ENGINE_AUDIO_OUTPUT_MIXER_H_
#define CHAT_ENGINE_AUDIO_OUTPUT_MIXER_H_

#include <cstdint>
#include <memory>

#include "chat_engine/audio/engine_callbacks.h"
#include "common/host_object.h"

namespace OrvanRTC {

class AudioProcessing;

// MixPlayout runs on the render thread, PushPacket on the host's packet threads, the settings on
// any thread.
class OutputMixer {
 public:
  // Neither object is owned; both outlive the mixer.
  static std::unique_ptr<OutputMixer> Create(int32_t instance_id, AudioProcessing* near_end,
                                             HostObject<JitterStatisticsCallback>* statistics);
  virtual ~OutputMixer() = default;

  // 10 ms for the device. bytes_per_sample covers all channels. 0, or -1.
  virtual int32_t MixPlayout(uint32_t samples_per_channel, uint8_t bytes_per_sample,
                             uint8_t channels, uint32_t sample_rate_hz, void* samples,
                             uint32_t& samples_out) = 0;

  // One codec payload of a user; the first one makes the user's player.
  virtual int32_t PushPacket(uint32_t uid, const uint8_t* payload, int32_t length,
                             uint8_t payload_type, uint32_t timestamp, uint16_t sequence_number,
                             uint8_t noise_score) = 0;
  virtual void SetFrameLayout(uint32_t uid, int32_t samples_per_payload, int32_t frames,
                              int32_t interleave) = 0;

  // For all users, also later ones. User id 0 means all.
  virtual int32_t SetAudioRouting(int32_t routing) = 0;
  virtual int32_t SetDtxMode(int32_t mode) = 0;
  virtual int32_t SetMaximumPlayoutDelay(uint32_t uid, int32_t delay_ms) = 0;
  virtual int32_t SetMinimumPlayoutDelay(uint32_t uid, int32_t delay_ms) = 0;
  virtual int32_t SetBweEnable(bool enable) = 0;
  virtual int32_t SetRecapFunctionEnable(int32_t interval_ms) = 0;
  virtual int32_t StartRecapPlaying() = 0;
  virtual int32_t StopRecapPlaying() = 0;

  // -1 for a user without a player.
  virtual int32_t SetExternalJitterInfo(uint32_t uid, int32_t delay_ms, int32_t value) = 0;
  virtual int32_t SetInitialPlayoutDelay(uint32_t uid, int32_t delay_ms) = 0;
  virtual int32_t GetPlayoutTimestamp(uint32_t uid, uint32_t* timestamp) = 0;
  virtual int32_t GetAverageDelay(uint32_t uid, int32_t* delay_ms) = 0;
  virtual int32_t GetLastPacketTime(uint32_t uid, int64_t* time_ms) = 0;
  virtual uint32_t CountComers() = 0;  // players made so far; without a lock

  virtual int32_t EnableStereoPlayout(bool enable) = 0;
  virtual int32_t SetVolumeReportEnable(int32_t interval_ms, int32_t smoothing) = 0;

  virtual int32_t StartRenderFarendAudioFile(const char* path, int32_t loops, bool inject,
                                             bool replace) = 0;
  virtual int32_t StopRenderFarendAudioFile() = 0;
  virtual int32_t PauseRenderFarendAudioFile(bool pause) = 0;
  virtual int32_t SetRenderFarendAudioFileMode(int32_t mode) = 0;
  virtual int32_t SetRenderFarendAudioFileVolume(int32_t percent) = 0;
};

// The host's frame observer; one for the process. Seen by the capture path and by the mixer.
HostObject<AudioFrameObserver>& GetAudioFrameObserver();

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_OUTPUT_MIXER_H_
