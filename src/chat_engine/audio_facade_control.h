// What the engine object and the parameter keys ask of the audio facade beyond the host's part.
#ifndef CHAT_ENGINE_AUDIO_FACADE_CONTROL_H_
#define CHAT_ENGINE_AUDIO_FACADE_CONTROL_H_

#include <chat_engine/audio_facade.h>

#include <cstdint>

namespace OrvanRTC {

class ChEVideoSync;

class AudioFacadeControl : public AudioFacade {
 public:
  virtual int32_t setStereoRecording(bool enable) = 0;  // from the next init or call on
  virtual int32_t setStereoPlayout(bool enable) = 0;
  virtual int32_t setVideoEnabled() = 0;
  // Keeps the audio engine alive until the caller releases it; null without one.
  virtual ChEVideoSync* getVideoSync() = 0;
  virtual int32_t setBssStatus(bool enable) = 0;
  virtual int32_t setBweStatus(bool enable) = 0;
  virtual int32_t setTransientSuppression(bool enable) = 0;
  virtual int32_t setListeningEnhancement(bool enable) = 0;
  virtual int32_t setMicrophoneBoost(int32_t level) = 0;
  virtual int32_t setMicSensitivity(int32_t value) = 0;  // 0..10, in steps of 2 dB
  virtual int32_t setMuteOutput(bool mute) = 0;
  virtual int32_t setExternalJitterInfo(uint32_t uid, int32_t jitter, bool video_received) = 0;
  // The device's own volume scale.
  virtual int32_t setSpeakerVolume(int32_t volume) = 0;
  virtual int32_t setMicrophoneVolume(int32_t volume) = 0;
  virtual int32_t getSpeakerVolume(int32_t* volume) = 0;
  virtual int32_t getMicrophoneVolume(int32_t* volume) = 0;
  // 0..255, whatever the device.
  virtual int32_t setScaledSpeakerVolume(int32_t volume) = 0;
  virtual int32_t setScaledMicVolume(int32_t volume) = 0;
  virtual int32_t notifyRouting(int32_t route) = 0;
  // inject: the others hear the file, too; replace: without the microphone.
  virtual int32_t startFileAsPlayout(const char* file, int32_t cycles, bool inject,
                                     bool replace) = 0;
  virtual int32_t stopFileAsPlayout() = 0;
  virtual int32_t pauseFileAsPlayout(bool pause) = 0;
  virtual int32_t setFileAsPlayoutReplace(int32_t replace) = 0;
  virtual int32_t setFileAsPlayoutVolume(int32_t volume) = 0;
  virtual int32_t startNearEndRecording(const char* file) = 0;
  virtual int32_t startFarEndRecording(const char* file) = 0;
  virtual int32_t stopNearEndRecording() = 0;
  virtual int32_t stopFarEndRecording() = 0;
  virtual int32_t startRecordIntro(const char* file, int32_t rate, int32_t duration) = 0;
  virtual int32_t stopRecordIntro() = 0;
  virtual int32_t setCodecByName(const char* name) = 0;
  virtual int32_t selectApplicationMode() = 0;
  virtual int32_t setApplicationSpecificMode(int32_t type) = 0;
  virtual int32_t setExternalDevice(bool enable) = 0;
  virtual int32_t doSetMode() = 0;
  virtual int32_t restart() = 0;
  virtual int32_t initInStereo() = 0;  // ends the call; what the host has chosen stays

  // Stored settings, with which the JSON form compares.
  virtual bool isMuted() const = 0;
  virtual int32_t framesPerPacket() const = 0;
  virtual int32_t frameInterleave() const = 0;
  virtual bool isRedOn() const = 0;
  virtual bool isAgcOn() const = 0;
  virtual bool isNsOn() const = 0;
  virtual bool isBssOn() const = 0;
  virtual bool isSpeakerOn() const = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_FACADE_CONTROL_H_
