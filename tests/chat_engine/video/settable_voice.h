// The audio engine as the video engine sees it: delays, and who was heard, are what the test says.
#ifndef TESTS_CHAT_ENGINE_VIDEO_SETTABLE_VOICE_H_
#define TESTS_CHAT_ENGINE_VIDEO_SETTABLE_VOICE_H_

#include <atomic>
#include <cstdint>
#include <map>

#include "chat_engine/audio/che_video_sync.h"

namespace OrvanRTC {

class SettableVoice : public ChEVideoSync {
 public:
  struct Delay {
    int32_t jitter_ms;
    int32_t playout_ms;
  };
  std::map<uint32_t, Delay> delays;  // a user who is missing here has no voice
  int32_t least_ms = -1;             // as it was set last
  std::atomic<uint32_t> comers{0};   // users who were heard

  int32_t GetDelayEstimate(uint32_t uid, int32_t* jitter_ms, int32_t* playout_ms) override {
    const auto found = delays.find(uid);
    if (found == delays.end()) return -1;
    // The real one leaves this output alone for a user without sound.
    if (found->second.jitter_ms != 0) *jitter_ms = found->second.jitter_ms;
    *playout_ms = found->second.playout_ms;
    return 0;
  }

  int32_t Release() override { return 0; }
  int32_t GetPlayoutBufferSize(int32_t*) override { return -1; }
  int32_t SetMinimumPlayoutDelay(uint32_t, int32_t delay_ms) override {
    least_ms = delay_ms;
    return 0;
  }
  int32_t SetInitialPlayoutDelay(uint32_t, int32_t) override { return -1; }
  int32_t GetLeastRequiredDelayMS(uint32_t) override { return -1; }
  int32_t SetInitTimestamp(uint32_t, uint32_t) override { return -1; }
  int32_t SetInitSequenceNumber(uint32_t, int16_t) override { return -1; }
  int32_t GetPlayoutTimestamp(uint32_t, uint32_t*) override { return -1; }
  int32_t GetNTP(uint32_t, int32_t*, int32_t*) override { return -1; }
  int32_t GetLeastRequiredDelayMS(uint32_t, int32_t*) override { return -1; }
  int32_t GetLastPacketTime(uint32_t, int64_t*) override { return -1; }
  uint32_t CountComers() override { return comers; }
};

}  // namespace OrvanRTC

#endif  // TESTS_CHAT_ENGINE_VIDEO_SETTABLE_VOICE_H_
