// Volumes on one scale of 0 to 255 whatever the device, and mutes.
#ifndef CHAT_ENGINE_AUDIO_CHE_VOLUME_CONTROL_H_
#define CHAT_ENGINE_AUDIO_CHE_VOLUME_CONTROL_H_

#include <cstdint>

#include "chat_engine/audio/audio_engine.h"

namespace OrvanRTC {

// The abstract volume interface of an engine, covering speaker and microphone volumes, mutes,
// speech levels, scaling and panning. Setters take values and getters take pointers for their
// answers, while the returned number tells how the call went. In ChEVolumeControlImpl the System
// mutes act on the device, unlike SetInputMute.
class ChEVolumeControl : public CountedInterface {
 public:
  static ChEVolumeControl* GetInterface(AudioEngine* engine);

  // ChEVolumeControlImpl refuses values above 255 instead of clamping them.
  virtual int32_t SetSpeakerVolume(uint32_t volume) = 0;
  virtual int32_t GetSpeakerVolume(uint32_t* volume) = 0;
  virtual int32_t SetSystemOutputMute(bool enable) = 0;
  virtual int32_t GetSystemOutputMute(bool* enabled) = 0;
  virtual int32_t SetMicVolume(uint32_t volume) = 0;
  virtual int32_t GetMicVolume(uint32_t* volume) = 0;
  virtual int32_t SetInputMute(bool enable) = 0;
  virtual int32_t GetInputMute(bool* enabled) = 0;
  virtual int32_t SetSystemInputMute(bool enable) = 0;
  virtual int32_t GetSystemInputMute(bool* enabled) = 0;
  virtual int32_t GetSpeechInputLevel(uint32_t* level) = 0;
  virtual int32_t GetSpeechOutputLevel(uint32_t* level) = 0;
  virtual int32_t GetSpeechInputLevelFullRange(uint32_t* level) = 0;
  virtual int32_t GetSpeechOutputLevelFullRange(uint32_t* level) = 0;
  // ChEVolumeControlImpl reports an error for a scaling outside 0 to 10.
  virtual int32_t SetChannelOutputVolumeScaling(float scaling) = 0;
  virtual int32_t GetChannelOutputVolumeScaling(float* scaling) = 0;
  // Each side is expected between 0 and 1.
  virtual int32_t SetOutputVolumePan(float left, float right) = 0;
  virtual int32_t GetOutputVolumePan(float* left, float* right) = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_VOLUME_CONTROL_H_
