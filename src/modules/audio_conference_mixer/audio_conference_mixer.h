// Mixes the users' 10 ms frames: at most three of them, the loudest talkers first, faded in and out
// when the choice changes.
#ifndef MODULES_AUDIO_CONFERENCE_MIXER_AUDIO_CONFERENCE_MIXER_H_
#define MODULES_AUDIO_CONFERENCE_MIXER_AUDIO_CONFERENCE_MIXER_H_

#include <cstdint>
#include <memory>

#include "system_wrappers/module.h"

namespace OrvanRTC {

class AudioFrame;

struct ParticipantLevel {
  int32_t uid;
  int32_t level;
};

constexpr int kMaxMixedParticipants = 3;

// Frames, Process and GetMixedFrame belong to the render thread; the settings to any thread.
class AudioConferenceMixer : public Module {
 public:
  // Null when the limiter cannot be made.
  static std::unique_ptr<AudioConferenceMixer> Create(int32_t id);

  // A participant is mixed from its first frame on, until it is removed.
  virtual int32_t AddParticipantFrame(uint32_t uid, const AudioFrame& frame) = 0;
  virtual int32_t RemoveParticipant(uint32_t uid) = 0;
  // An anonymous participant is always mixed, beside the three. -1 for an unknown one, or when
  // nothing changes.
  virtual int32_t SetAnonymousMixabilityStatus(uint32_t uid, bool anonymous) = 0;
  virtual bool AnonymousMixabilityStatus(uint32_t uid) const = 0;

  virtual int32_t GetMixedFrame(AudioFrame* frame) const = 0;

  // 8000, 12000, 16000, 24000 or 32000 Hz; -1: the participants decide.
  virtual int32_t SetMinimumMixingFrequency(int32_t hz) = 0;
  virtual void Set8kHzMixing(bool enable) = 0;

  // Smoothed loudness, 0..252, of the voices in the last mix.
  virtual void EnableVolumeReport(bool enable) = 0;
  virtual void SetVolumeReportSmoothing(int32_t factor) = 0;  // 0..10; 10 does not smooth
  virtual void GetVolumeReport(ParticipantLevel* levels, int32_t* count, int32_t* total) const = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CONFERENCE_MIXER_AUDIO_CONFERENCE_MIXER_H_
