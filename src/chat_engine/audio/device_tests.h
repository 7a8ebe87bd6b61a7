// Tests of microphone and speaker without a call: a level meter, a short recording and a played
// file. While a test runs, the device module delivers here instead of to the engine.
#ifndef CHAT_ENGINE_AUDIO_DEVICE_TESTS_H_
#define CHAT_ENGINE_AUDIO_DEVICE_TESTS_H_

#include <cstdint>
#include <memory>

#include "chat_engine/audio/engine_callbacks.h"
#include "chat_engine/audio/shared_data.h"
#include "common/host_object.h"

namespace OrvanRTC {

class DeviceTestTransport;

// Called by the engine base under the API lock. Operations answer 0, or -1 on failure and before
// the first InitTestADM.
class DeviceTests {
 public:
  DeviceTests(ChESharedData* shared, HostObject<JitterStatisticsCallback>* statistics);
  ~DeviceTests();

  // Gives the devices to the test; on failure the engine has them back.
  int32_t InitTestADM(bool for_playout, AudioTransport* engine);
  int32_t StartTestSend(int32_t interval_ms);
  int32_t StopTestSend();
  // bit_rate -1: any media file, and 1 when it cannot be opened. Otherwise a coded file, and 10036
  // when there is no name.
  int32_t StartTestPlayout(const char* file, int32_t bit_rate);
  int32_t StopTestPlayout();
  int32_t StartTestRecording(const char* file);
  int32_t StopTestRecording();

 private:
  int32_t OpenFile(const char* file, int32_t bit_rate);
  // 0, or -1 with the message traced.
  int32_t Check(int32_t result, const char* message);

  ChESharedData& shared_;
  HostObject<JitterStatisticsCallback>& jitter_statistics_;
  std::unique_ptr<DeviceTestTransport> transport_;
  bool playing_ = false;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_DEVICE_TESTS_H_
