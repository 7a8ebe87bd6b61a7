// What the host registers for video before any engine exists; one of each for the process.
#ifndef CHAT_ENGINE_VIDEO_REGISTRATIONS_H_
#define CHAT_ENGINE_VIDEO_REGISTRATIONS_H_

#include <chat_engine/video_engine.h>

#include <cstdint>

namespace OrvanRTC {

// The observer and the factory are set before video starts and not changed while frames flow.
void SetVideoFrameObserver(VideoFrameObserver* observer);
VideoFrameObserver* GetVideoFrameObserver();
void SetVideoRenderFactory(VideoRenderFactory* factory);
VideoRenderFactory* GetVideoRenderFactory();

void SetVideoPreProcessor(VideoPreProcessorCallback callback, void* context);
// Writes the push function and its context into the source.
void SetExternalVideoSource(ExternalVideoSource* source);

int32_t BindUserView(uint32_t uid, void* window, int32_t render_mode, int32_t reserved);
int32_t ClearUserViews();
int32_t PendingUserView(void* window, uint32_t uid);

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_REGISTRATIONS_H_
