// What the host registers for video before any engine exists; one of each for the process.
#ifndef CHAT_ENGINE_VIDEO_HOST_VIDEO_REGISTRATIONS_H_
#define CHAT_ENGINE_VIDEO_HOST_VIDEO_REGISTRATIONS_H_

#include <chat_engine/video_engine.h>

#include <cstdint>
#include <optional>

#include "common/host_object.h"
#include "common_video/i420_video_frame.h"

namespace OrvanRTC {

HostObject<VideoFrameObserver>& VideoFrameObserverObject();
// The frame as the observer sees it; valid as long as the frame.
VideoFrameInfo DescribeFrame(I420VideoFrame& frame, int32_t rotation);

void SetVideoPreProcessor(VideoPreProcessorCallback callback, void* context);
// Lets the host's pre-processor change the frame, if there is one.
void PreProcessVideoFrame(I420VideoFrame* frame);

// Writes the push function and its context into the source. Waits for a push that is under way.
void SetExternalVideoSource(ExternalVideoSource* source);
// The rotation pushed last, in degrees; none without a source.
std::optional<int32_t> ExternalSourceRotation();

// Where pushed pictures go.
class PushedPictureReceiver {
 public:
  virtual void OnPushedPicture(I420VideoFrame& frame) = 0;

 protected:
  ~PushedPictureReceiver() = default;
};
// The newest receiver counts. Removing one waits for a push that is under way.
void SetPushedPictureReceiver(PushedPictureReceiver* receiver);
void RemovePushedPictureReceiver(const PushedPictureReceiver* receiver);

int32_t BindUserView(uint32_t uid, void* window, int32_t render_mode, int32_t reserved);
int32_t ClearUserViews();
int32_t PendingUserView(void* window, uint32_t uid);

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_HOST_VIDEO_REGISTRATIONS_H_
