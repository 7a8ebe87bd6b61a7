// The mixer's participants and its choice among them.
#ifndef MODULES_AUDIO_CONFERENCE_MIXER_AUDIO_CONFERENCE_MIXER_IMPL_H_
#define MODULES_AUDIO_CONFERENCE_MIXER_AUDIO_CONFERENCE_MIXER_IMPL_H_

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "common_audio/audio_frame.h"
#include "common_audio/audio_level.h"
#include "modules/audio_conference_mixer/audio_conference_mixer.h"
#include "modules/audio_processing/audio_processing.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// The lock guards the participants and the reports.
class AudioConferenceMixerImpl final : public AudioConferenceMixer {
 public:
  explicit AudioConferenceMixerImpl(int32_t id) : trace_(kModuleAudioEngine, id) {}
  bool Init();

  int32_t ChangeId(int32_t id) override;
  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;
  int32_t AddParticipantFrame(uint32_t uid, const AudioFrame& frame) override;
  int32_t RemoveParticipant(uint32_t uid) override;
  int32_t SetAnonymousMixabilityStatus(uint32_t uid, bool anonymous) override;
  bool AnonymousMixabilityStatus(uint32_t uid) const override;
  int32_t GetMixedFrame(AudioFrame* frame) const override;
  int32_t SetMinimumMixingFrequency(int32_t hz) override;
  void Set8kHzMixing(bool enable) override { mixes_at_8khz_ = enable; }
  void EnableVolumeReport(bool enable) override { reports_volume_ = enable; }
  void SetVolumeReportSmoothing(int32_t factor) override { smoothing_ = factor; }
  void GetVolumeReport(ParticipantLevel* levels, int32_t* count, int32_t* total) const override;

 private:
  struct Participant {
    uint32_t uid = 0;
    bool has_new_frame = false;
    bool was_mixed = false;
    bool is_anonymous = false;
    int32_t smoothed_level = 0;
    AudioFrame frame;
    AudioLevel level;
  };
  // A copy of a participant's frame, which may be ramped and scaled.
  struct Candidate {
    Participant* participant;
    AudioFrame* frame;
    uint64_t energy;
  };
  using Candidates = std::vector<Candidate>;

  Participant* Find(uint32_t uid) const;
  bool ChooseFrequency();
  void UpdateToMix();
  void ConsiderActive(Candidate candidate);
  void Mix();
  void AddFrames(const Candidates& list, bool weighted);
  int32_t LimitMixedAudio();
  void UpdateVolumeReport();

  AudioFrame* TakeFrame();
  void Return(Candidates* list);

  Tracer trace_;
  std::atomic<bool> mixes_at_8khz_{false};
  std::atomic<bool> reports_volume_{false};
  std::atomic<int32_t> smoothing_{3};
  std::unique_ptr<AudioProcessing> limiter_;

  mutable std::mutex lock_;
  std::vector<std::unique_ptr<Participant>> participants_;
  int32_t minimum_frequency_ = -1;
  int32_t frequency_ = 16000;
  uint32_t timestamp_ = 0;
  int64_t last_process_ms_ = -1;
  AudioFrame mixed_;
  AudioLevel mixed_level_;
  std::array<ParticipantLevel, kMaxMixedParticipants> report_{};
  int32_t report_count_ = 0;
  int32_t report_total_ = 0;

  // Of the running mix. They keep their room from block to block.
  Candidates active_, passive_mixed_, passive_new_, ramp_out_, anonymous_, to_mix_;
  std::vector<std::unique_ptr<AudioFrame>> all_frames_;
  std::vector<AudioFrame*> free_frames_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CONFERENCE_MIXER_AUDIO_CONFERENCE_MIXER_IMPL_H_
