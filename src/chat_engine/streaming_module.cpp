#include "chat_engine/streaming_module.h"

#include <optional>
#include <utility>

#include "chat_engine/streaming_state.h"
#include "common/wrapping.h"
#include "system_wrappers/sleep.h"
#include "system_wrappers/tick_time.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTracer{kModuleChatEngine, 0};
constexpr int32_t kIntervalMs = 4000;

// All that the thread uses.
class Adaptation {
 public:
  explicit Adaptation(std::shared_ptr<VideoEngineControl> video) : video_(std::move(video)) {}

  void Tick() {
    const auto now = static_cast<uint32_t>(TickTime::NowMs());
    if (!last_run_ms_) last_run_ms_ = now;
    const int32_t elapsed_ms = TimestampDifference(now, *last_run_ms_);
    if (elapsed_ms <= kIntervalMs) return;
    if (state_.Parse(video_->getStatusText(), elapsed_ms) == 0 && state_.Evaluate() == 0) Apply();
    last_run_ms_ = now;
  }

 private:
  void Apply() {
    for (const StreamingUser& user : state_.users()) {
      if (user.uid == 0) continue;
      const bool high = user.decision == StreamingUser::kHigh;
      kTracer.Info("[STREAMING] Set %s resolution video for user %u", high ? "high" : "low",
                   user.uid);
      video_->setRemoteVideoStream(user.uid, high ? 0 : 1);
    }
    const StreamingConfiguration& wanted = state_.current();
    if (state_.size_changed()) {
      kTracer.Info("[STREAMING] set video resolution %d x %d", wanted.width, wanted.height);
      video_->setCodecResolution(wanted.width, wanted.height);
    }
    if (state_.bitrate_changed()) {
      kTracer.Info("[STREAMING] set video bitrate %d", wanted.bitrate);
      video_->setMaxVideoBitrate(wanted.bitrate);
    }
    if (state_.frame_rate_changed()) {
      kTracer.Info("[STREAMING] set video fps %d", wanted.frame_rate);
      video_->setCodecRates(0, wanted.frame_rate);
    }
  }

  const std::shared_ptr<VideoEngineControl> video_;
  StreamingState state_;
  std::optional<uint32_t> last_run_ms_;
};

bool RunAdaptation(void* adaptation) {
  SleepMs(200);
  static_cast<Adaptation*>(adaptation)->Tick();
  return true;
}

}  // namespace

void StreamingModule::setLargeGroupCall(bool enable) {
  large_group_ = enable;
  kTracer.Info("[MYDEBUG] large group call %s", enable ? "true" : "false");
}

void StreamingModule::applyLargeGroupMode(VideoEngineControl& video) {
  if (large_group_) video.setLargeGroupVideoMode(true);
}

void StreamingModule::start(std::shared_ptr<VideoEngineControl> video) {
  if (!large_group_ || thread_) return;
  const auto adaptation = std::make_shared<Adaptation>(std::move(video));
  thread_ = ThreadWrapper::Create(RunAdaptation, adaptation, kLowPriority, "StreamingModuleThread");
  uint32_t thread_id = 0;
  if (thread_ && !thread_->Start(thread_id)) thread_.reset();
}

void StreamingModule::terminate() {
  if (!thread_) return;
  kTracer.Info("[MYDEBUG] Stop streaming module thread ...");
  if (thread_->Stop()) kTracer.Info("[MYDEBUG] Stop thread streaming module done");
  thread_.reset();
}

}  // namespace OrvanRTC
