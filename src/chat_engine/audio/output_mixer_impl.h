// The output mixer: players by user id, the mono and the stereo mix.
#ifndef CHAT_ENGINE_AUDIO_OUTPUT_MIXER_IMPL_H_
#define CHAT_ENGINE_AUDIO_OUTPUT_MIXER_IMPL_H_

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "chat_engine/audio/audio_player.h"
#include "chat_engine/audio/far_end_file.h"
#include "chat_engine/audio/output_mixer.h"
#include "common_audio/audio_frame.h"
#include "common_audio/resampler/push_resampler.h"
#include "modules/audio_conference_mixer/audio_conference_mixer.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// The lock guards the players' map and what new players get; nothing is decoded under it. Frames,
// resamplers and counters belong to the render thread.
class OutputMixerImpl final : public OutputMixer {
 public:
  OutputMixerImpl(int32_t instance_id, AudioProcessing* near_end,
                  HostObject<JitterStatisticsCallback>* statistics,
                  std::unique_ptr<AudioConferenceMixer> conference);
  ~OutputMixerImpl() override;

  int32_t MixPlayout(uint32_t samples_per_channel, uint8_t bytes_per_sample, uint8_t channels,
                     uint32_t sample_rate_hz, void* samples, uint32_t& samples_out) override;
  int32_t PushPacket(uint32_t uid, const uint8_t* payload, int32_t length, uint8_t payload_type,
                     uint32_t timestamp, uint16_t sequence_number, uint8_t noise_score) override;
  void SetFrameLayout(uint32_t uid, int32_t samples_per_payload, int32_t frames,
                      int32_t interleave) override;

  int32_t SetAudioRouting(int32_t routing) override;
  int32_t SetDtxMode(int32_t mode) override;
  int32_t SetMaximumPlayoutDelay(uint32_t uid, int32_t delay_ms) override;
  int32_t SetMinimumPlayoutDelay(uint32_t uid, int32_t delay_ms) override;
  int32_t SetBweEnable(bool enable) override;
  int32_t SetRecapFunctionEnable(int32_t interval_ms) override;
  int32_t StartRecapPlaying() override;
  int32_t StopRecapPlaying() override;
  int32_t SetExternalJitterInfo(uint32_t uid, int32_t delay_ms, int32_t value) override;
  int32_t SetInitialPlayoutDelay(uint32_t uid, int32_t delay_ms) override;
  int32_t GetPlayoutTimestamp(uint32_t uid, uint32_t* timestamp) override;
  int32_t GetAverageDelay(uint32_t uid, int32_t* delay_ms) override;
  int32_t GetLastPacketTime(uint32_t uid, int64_t* time_ms) override;
  uint32_t CountComers() override { return comers_; }
  int32_t EnableStereoPlayout(bool enable) override;
  int32_t SetVolumeReportEnable(int32_t interval_ms, int32_t smoothing) override;

  int32_t StartRenderFarendAudioFile(const char* path, int32_t loops, bool inject,
                                     bool replace) override {
    return file_.Start(path, loops, inject, replace);
  }
  int32_t StopRenderFarendAudioFile() override;
  int32_t PauseRenderFarendAudioFile(bool pause) override;
  int32_t SetRenderFarendAudioFileMode(int32_t mode) override;
  int32_t SetRenderFarendAudioFileVolume(int32_t percent) override;

 private:
  using Player = std::shared_ptr<AudioPlayer>;

  // What every player gets, also those to come.
  struct PlayerSettings {
    int32_t maximum_delay_ms = 0;
    int32_t minimum_delay_ms = 0;
    int32_t routing = 1;
    int32_t dtx_mode = 0;
    bool recap = false;
    bool band_extension = false;
    bool operator==(const PlayerSettings&) const = default;
  };

  PlayerSettings Settings();
  Player Find(uint32_t uid);
  Player FindOrCreate(uint32_t uid);
  void ChoosePlaceOf(AudioPlayer* newcomer);
  std::vector<Player> AllPlayers();
  // For one user, or for all when uid is 0; the default is then stored too.
  int32_t SetPlayoutDelay(uint32_t uid, int32_t delay_ms, int32_t PlayerSettings::*stored,
                          int32_t (AudioCodingModule::*set)(int32_t));

  void TakePlayers();
  int32_t MixingRate();
  void Pull(AudioPlayer& player, int32_t rate);
  void MixMono(int32_t rate);
  void MixStereo(int32_t rate);
  void AddFile(bool stereo);
  void SpreadToStereo();
  void ChooseStereoPlaces();
  void ReportRecap();
  void ReportVolumes();
  void OfferToObserver(AudioFrame* frame);
  void TellProcessing();
  void GiveReference(AudioFrame* played);  // mono
  void AnalyzeAtRate(const AudioFrame& played, int32_t rate);
  int32_t PutOut(uint32_t samples_per_channel, uint8_t channels, uint32_t rate, void* samples,
                 uint32_t& samples_out);

  const Tracer trace_;
  AudioProcessing* const near_end_;
  HostObject<JitterStatisticsCallback>& statistics_;
  const std::unique_ptr<AudioConferenceMixer> conference_;
  FarEndFile file_;

  std::mutex lock_;
  std::map<uint32_t, Player> players_;
  PlayerSettings settings_;

  std::atomic<uint32_t> comers_{0};
  std::atomic<bool> stereo_{false};
  std::atomic<int32_t> recap_interval_{24};  // in blocks, like the next one
  std::atomic<int32_t> volume_interval_{10};
  std::atomic<bool> reports_volume_{false};

  std::vector<Player> playing_;  // in ascending order of user ids
  std::vector<Player> leaving_;
  AudioFrame mixed_, work_, left_, right_, reference_;
  PushResampler output_resampler_;
  PushResampler render_resampler_;
  int32_t stereo_calls_ = 0;
  int32_t recap_blocks_ = 0;
  int32_t volume_blocks_ = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_OUTPUT_MIXER_IMPL_H_
