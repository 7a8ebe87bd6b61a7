// How long each remote user's pictures are held back, and who sets it.
#ifndef CHAT_ENGINE_VIDEO_USERS_VIDEO_DELAY_H_
#define CHAT_ENGINE_VIDEO_USERS_VIDEO_DELAY_H_

#include <atomic>
#include <cstdint>
#include <vector>

#include "chat_engine/video/users/sync_module.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class ChEVideoSync;
class ViERenderManager;
class ViEUnpacker;

// Any thread may call any operation.
class VideoDelay final : public ViESyncCallback {
 public:
  // None is owned; voices may be null.
  VideoDelay(int32_t engine_id, ChEVideoSync* voices, ViEUnpacker* unpacker,
             ViERenderManager* renderers);

  // At once. -1 for a user who has no pictures.
  int32_t Set(uint32_t uid, int32_t delay_ms);

  // What pictures and voice have at least while the user watches a live broadcast; else 0.
  int32_t AudienceMs() const;
  void SetLiveMs(int32_t delay_ms) { live_ms_ = delay_ms; }

  // For lip sync, which leaves an audience its buffer.
  int32_t GetVideoDelay(uint32_t uid) override;
  int32_t SetVideoDelay(uint32_t uid, int32_t delay_ms) override;
  std::vector<uint32_t> ListUsers() override;

 private:
  int32_t SetStreamDelay(uint32_t uid, int32_t delay_ms);  // -1 without a stream
  int32_t GetStreamDelay(uint32_t uid);                    // 0 without a stream

  const Tracer trace_;
  ChEVideoSync* const voices_;
  ViEUnpacker* const unpacker_;
  ViERenderManager* const renderers_;
  std::atomic<int32_t> live_ms_{200};
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_USERS_VIDEO_DELAY_H_
