// What the video engine asks of the audio engine to keep lips and voice together.
#ifndef CHAT_ENGINE_AUDIO_CHE_VIDEO_SYNC_H_
#define CHAT_ENGINE_AUDIO_CHE_VIDEO_SYNC_H_

#include <atomic>
#include <cstdint>

#include "chat_engine/audio/audio_engine.h"

namespace OrvanRTC {

class ChEVideoSync : public CountedInterface {
 public:
  static ChEVideoSync* GetInterface(AudioEngine* engine);

  virtual int32_t GetPlayoutBufferSize(int32_t* size_ms) = 0;
  virtual int32_t SetMinimumPlayoutDelay(uint32_t uid, int32_t delay_ms) = 0;
  virtual int32_t SetInitialPlayoutDelay(uint32_t uid, int32_t delay_ms) = 0;
  virtual int32_t GetDelayEstimate(uint32_t uid, int32_t* delay_ms, int32_t* playout_delay_ms) = 0;
  virtual int32_t GetLeastRequiredDelayMS(uint32_t uid) = 0;
  virtual int32_t SetInitTimestamp(uint32_t uid, uint32_t timestamp) = 0;
  virtual int32_t SetInitSequenceNumber(uint32_t uid, int16_t sequence_number) = 0;
  virtual int32_t GetPlayoutTimestamp(uint32_t uid, uint32_t* timestamp) = 0;
  virtual int32_t GetNTP(uint32_t uid, int32_t* seconds, int32_t* fraction) = 0;
  virtual int32_t GetLeastRequiredDelayMS(uint32_t uid, int32_t* delay_ms) = 0;
  virtual int32_t GetLastPacketTime(uint32_t uid, int64_t* time_ms) = 0;
  // Users whose voice has begun to come, so far. Asked with each picture.
  virtual uint32_t CountComers() = 0;

  // Set by the video engine: the file that plays as microphone begins anew before the next packet.
  std::atomic<bool> rewind_requested{false};
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_VIDEO_SYNC_H_
