// Users whose window stays empty are asked for a picture. Whoever joins without microphone and
// camera sends nothing else, and pictures are coded only for those who were heard of.
#ifndef CHAT_ENGINE_VIDEO_USERS_PICTURE_REQUESTS_H_
#define CHAT_ENGINE_VIDEO_USERS_PICTURE_REQUESTS_H_

#include <cstdint>

#include "system_wrappers/module.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {

// Works on the video engine's process thread, in the custom codec mode.
class PictureRequests final : public Module {
 public:
  int32_t ChangeId(int32_t) override { return 0; }
  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

 private:
  int64_t last_process_ms_ = TickTime::NowMs();
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_USERS_PICTURE_REQUESTS_H_
