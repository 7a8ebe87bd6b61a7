// The video engine's questions, answered by the output mixer and the device module.
#ifndef CHAT_ENGINE_AUDIO_CHE_VIDEO_SYNC_IMPL_H_
#define CHAT_ENGINE_AUDIO_CHE_VIDEO_SYNC_IMPL_H_

#include "chat_engine/audio/che_video_sync.h"
#include "chat_engine/audio/shared_data.h"

namespace OrvanRTC {

// Implements the video engine's timing interface over the shared data of one audio engine, adding
// just references and no timing values of its own. Constructor and destructor are protected, so an
// object is made through a derived class.
class ChEVideoSyncImpl : public ChEVideoSync {
 public:
  int32_t GetPlayoutBufferSize(int32_t* size_ms) override;
  int32_t SetMinimumPlayoutDelay(uint32_t uid, int32_t delay_ms) override;
  int32_t SetInitialPlayoutDelay(uint32_t uid, int32_t delay_ms) override;
  int32_t GetDelayEstimate(uint32_t uid, int32_t* delay_ms, int32_t* playout_delay_ms) override;
  // Fixed at -1; the overload with delay_ms is the one that can succeed.
  int32_t GetLeastRequiredDelayMS(uint32_t uid) override;
  int32_t SetInitTimestamp(uint32_t uid, uint32_t timestamp) override;
  int32_t SetInitSequenceNumber(uint32_t uid, int16_t sequence_number) override;
  int32_t GetPlayoutTimestamp(uint32_t uid, uint32_t* timestamp) override;
  int32_t GetNTP(uint32_t uid, int32_t* seconds, int32_t* fraction) override;
  int32_t GetLeastRequiredDelayMS(uint32_t uid, int32_t* delay_ms) override;
  int32_t GetLastPacketTime(uint32_t uid, int64_t* time_ms) override;
  uint32_t CountComers() override;

 protected:
  explicit ChEVideoSyncImpl(ChESharedData* shared);
  ~ChEVideoSyncImpl() override;

 private:
  bool HasPlayer(uint32_t uid);

  // Not owned. The shared data must outlive this object, whose destructor still writes to the
  // reporter.
  ChESharedData& shared_;
  Reporter& report_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_VIDEO_SYNC_IMPL_H_
