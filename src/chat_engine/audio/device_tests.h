// Tests of microphone and speaker without a call: a level meter, a short recording and a played
// file. While a test runs, the device module delivers here instead of to the engine.
#ifndef CHAT_ENGINE_AUDIO_DEVICE_TESTS_H_
#define CHAT_ENGINE_AUDIO_DEVICE_TESTS_H_

#include <cstdint>
#include <memory>
#include <string>

#include "chat_engine/audio/engine_callbacks.h"
#include "chat_engine/audio/shared_data.h"
#include "chat_engine/host_object.h"

namespace OrvanRTC {

class DeviceTestTransport;

// Called by the engine base under the API lock.
class DeviceTests {
 public:
  DeviceTests(ChESharedData* shared, HostObject<JitterStatisticsCallback>* statistics);
  ~DeviceTests();

  // Gives the devices to the test; on failure the engine has them back. -1 then.
  int32_t InitTestADM(bool for_playout, AudioTransport* engine);
  int32_t StartTestSend(int32_t interval_ms);
  int32_t StopTestSend();
  int32_t StartTestPlayout(const char* file, int32_t bit_rate);
  int32_t StopTestPlayout(bool coded);
  int32_t StartTestRecording(const char* file, int32_t rate, int32_t duration_ms);
  int32_t StopTestRecording();

  void SetPlayoutDevice(const char* id) { playout_device_ = id ? id : ""; }
  void SetRecordingDevice(const char* id) { recording_device_ = id ? id : ""; }

 private:
  ChESharedData& shared_;
  HostObject<JitterStatisticsCallback>& jitter_statistics_;
  std::unique_ptr<DeviceTestTransport> transport_;
  bool playing_ = false;
  std::string playout_device_;  // empty: the default communication device
  std::string recording_device_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_DEVICE_TESTS_H_
