// The volume interface over the device module.
#ifndef CHAT_ENGINE_AUDIO_CHE_VOLUME_CONTROL_IMPL_H_
#define CHAT_ENGINE_AUDIO_CHE_VOLUME_CONTROL_IMPL_H_

#include "chat_engine/audio/che_volume_control.h"
#include "chat_engine/audio/shared_data.h"

namespace OrvanRTC {

// Implements the volume interface on state that it shares with its owner. The constructor and
// destructor are protected, so an object exists only as the base of a derived class and cannot be
// deleted through a pointer to this type. It holds the shared data by reference and does not own
// it, so that data has to outlive it.
class ChEVolumeControlImpl : public ChEVolumeControl {
 public:
  int32_t SetSpeakerVolume(uint32_t volume) override;
  int32_t GetSpeakerVolume(uint32_t* volume) override;
  int32_t SetSystemOutputMute(bool enable) override;
  int32_t GetSystemOutputMute(bool* enabled) override;
  int32_t SetMicVolume(uint32_t volume) override;
  int32_t GetMicVolume(uint32_t* volume) override;
  int32_t SetInputMute(bool enable) override;
  int32_t GetInputMute(bool* enabled) override;
  int32_t SetSystemInputMute(bool enable) override;
  int32_t GetSystemInputMute(bool* enabled) override;
  int32_t GetSpeechInputLevel(uint32_t* level) override;
  int32_t GetSpeechOutputLevel(uint32_t* level) override;
  int32_t GetSpeechInputLevelFullRange(uint32_t* level) override;
  int32_t GetSpeechOutputLevelFullRange(uint32_t* level) override;
  int32_t SetChannelOutputVolumeScaling(float scaling) override;
  int32_t GetChannelOutputVolumeScaling(float* scaling) override;
  int32_t SetOutputVolumePan(float left, float right) override;
  int32_t GetOutputVolumePan(float* left, float* right) override;

 protected:
  explicit ChEVolumeControlImpl(ChESharedData* shared);
  ~ChEVolumeControlImpl() override;

 private:
  int32_t Answer(const char* format_name, uint32_t value);
  bool StereoPlayoutIsAvailable();

  ChESharedData& shared_;
  // Declared after shared_, so it is also initialised after it, whatever order a constructor's
  // initialiser list has. As both are references, they are bound once and objects of this class
  // cannot be assigned.
  Reporter& report_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_VOLUME_CONTROL_IMPL_H_
