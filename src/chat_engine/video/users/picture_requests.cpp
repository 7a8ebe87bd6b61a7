/*
 * Runs in cycles of 100 ms: takes the users whose empty windows are due from the participant
 * manager, which also sets their next turn, and sends each an intra request over the back channel.
 */
#include "chat_engine/video/users/picture_requests.h"

#include "chat_engine/video/users/participant_manager.h"
#include "common_video/video_packet.h"
#include "modules/vbfec/back_channel/back_channel_dispatcher.h"

namespace OrvanRTC {

int32_t PictureRequests::TimeUntilNextProcess() {
  constexpr int64_t kCycleMs = 100;
  // Negative when the run is overdue: after a run at 1000, asking at 1130 gives -30.
  return static_cast<int32_t>(last_process_ms_ + kCycleMs - TickTime::NowMs());
}

int32_t PictureRequests::Process() {
  last_process_ms_ = TickTime::NowMs();
  if (!CustomCodecModeFlag) return 0;
  for (const uint32_t uid : ParticipantManager::Instance().TakeEmptyWindows(last_process_ms_)) {
    BackChannelDispatcher().Send(static_cast<int32_t>(uid), {kMessageIntraRequest, {}});
  }
  return 0;
}

}  // namespace OrvanRTC
