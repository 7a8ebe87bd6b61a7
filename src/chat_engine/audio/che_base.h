// Life of the audio engine, its calls, observers, device tests and playout settings.
#ifndef CHAT_ENGINE_AUDIO_CHE_BASE_H_
#define CHAT_ENGINE_AUDIO_CHE_BASE_H_

#include <cstdint>

#include "chat_engine/audio/audio_engine.h"
#include "chat_engine/audio/engine_callbacks.h"

namespace OrvanRTC {

// 0, or -1 with a last error, unless said otherwise. User id 0 means all users.
class ChEBase : public CountedInterface {
 public:
  static ChEBase* GetInterface(AudioEngine* engine);

  virtual int32_t RegisterAudioEngineObserver(AudioEngineObserver* observer) = 0;
  virtual int32_t DeRegisterAudioEngineObserver() = 0;
  virtual int32_t Init(bool stereo_recording = false) = 0;  // the argument has no effect
  virtual int32_t Terminate() = 0;
  virtual int32_t StartReceive() = 0;
  virtual int32_t StopReceive() = 0;
  virtual int32_t StartPlayout() = 0;
  virtual int32_t StopPlayout() = 0;
  virtual int32_t StartSend() = 0;
  virtual int32_t StopSend() = 0;
  virtual int32_t QueryLoudspeakerStatus(int32_t* route) = 0;
  virtual int32_t SetDualChannelProcessing(bool enable) = 0;

  // The devices without a call: InitTestADM first, TerminateTest last.
  virtual int32_t InitTestADM(bool for_playout) = 0;
  virtual int32_t TerminateTest() = 0;
  virtual int32_t StartTestSend(int32_t interval_ms) = 0;
  virtual int32_t StopTestSend() = 0;
  virtual int32_t StartTestPlayout(const char* file, int32_t bit_rate) = 0;  // -1: no coded file
  virtual int32_t StopTestPlayout(bool coded) = 0;

  virtual int32_t GetVersion(char* text) = 0;  // room for 1024 bytes
  virtual int32_t LastError() = 0;
  virtual int32_t SetOnHoldStatus(bool enable, int32_t mode) = 0;  // 0 both, 1 playout, 2 send
  virtual int32_t GetOnHoldStatus(bool* enabled, int32_t* mode) = 0;
  virtual int32_t StartRecapPlaying() = 0;
  virtual int32_t StopRecapPlaying() = 0;
  virtual int32_t SetBweEnable(bool enable) = 0;
  virtual int32_t SetRecapFunctionEnable(int32_t interval_ms) = 0;
  virtual int32_t SetVolumeReportEnable(int32_t interval_ms, int32_t smoothing) = 0;
  virtual int32_t SetCaptureTestFile(const char* file) = 0;
  virtual int32_t RewindCaptureTestFile() = 0;
  virtual int32_t StartTestRecording(const char* file, int32_t rate, int32_t duration_ms) = 0;
  virtual int32_t StopTestRecording() = 0;

  // A file that is heard here, and by the others when inject is set. Answers its length in ms.
  virtual int32_t StartRenderFarendAudioFile(const char* file, int32_t loops, bool inject,
                                             bool replace) = 0;
  virtual int32_t StopRenderFarendAudioFile() = 0;
  virtual int32_t PauseRenderFarendAudioFile(bool pause) = 0;
  virtual int32_t SetRenderFarendAudioFileMode(int32_t mode) = 0;
  virtual int32_t SetRenderFarendAudioFileVolume(int32_t percent) = 0;

  virtual int32_t EnableStereoPlayout(bool enable) = 0;
  virtual int32_t SetFrameNumberAndInterleave(int32_t frames, int32_t interleave) = 0;
  virtual int32_t SetJitterBufferPlayoutMode(int32_t mode) = 0;
  virtual int32_t GetJitterBufferPlayoutMode(int32_t* mode) = 0;
  virtual int32_t SetJitterBufferMaximumPlayoutDelay(uint32_t uid, int32_t delay_ms) = 0;
  virtual int32_t SetJitterBufferMinimumPlayoutDelay(uint32_t uid, int32_t delay_ms) = 0;
  virtual int32_t SetAudioRouting(int32_t routing) = 0;
  virtual int32_t SetExternalJitterInfo(uint32_t uid, int32_t delay_ms, int32_t value) = 0;
  virtual int32_t SuppressCaptureLevelReport(bool suppress) = 0;
  virtual int32_t SetDtxMode(int32_t mode) = 0;
  virtual int32_t SetMuteOutput(bool mute) = 0;
  virtual int32_t SetTestPlayoutDevice(const char* id) = 0;
  virtual int32_t SetTestRecordingDevice(const char* id) = 0;
  virtual int32_t GetPlayerPlayoutTimestamp(uint32_t uid, uint32_t* timestamp) = 0;
  virtual int32_t registerJitterStatisticsCallBack(JitterStatisticsCallback* callback) = 0;
  virtual int32_t deRegisterJitterStatisticsCallBack() = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_BASE_H_
