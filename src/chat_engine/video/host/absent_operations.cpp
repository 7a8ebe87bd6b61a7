// Cameras and shared screens are not there yet: these operations answer -1, and what the rest of
// the engine asks finds no source.
#include "chat_engine/video/engine/video_engine_impl.h"

namespace OrvanRTC {

int32_t VideoEngineImpl::startCapture(const CaptureRequest*) { return -1; }
int32_t VideoEngineImpl::stopCapture() { return -1; }
int32_t VideoEngineImpl::getCaptureDeviceCount() { return -1; }
int32_t VideoEngineImpl::getCaptureDeviceName(int32_t, char*, int32_t, char*, int32_t) {
  return -1;
}
int32_t VideoEngineImpl::setCaptureDeviceById(const char*) { return -1; }
int32_t VideoEngineImpl::setCaptureDevice(int32_t) { return -1; }
int32_t VideoEngineImpl::EnableLocalVideoCapture(bool) { return -1; }
int32_t VideoEngineImpl::setScreenCaptureWindow(int32_t) { return -1; }
int32_t VideoEngineImpl::startScreenCapture(bool) { return -1; }
int32_t VideoEngineImpl::stopScreenCapture() { return -1; }
const char* VideoEngineImpl::getCurrentCameraId() { return ""; }
void VideoEngineImpl::SetCapturerSize(int32_t, int32_t) {}
std::shared_ptr<ViEFrameProviderBase> VideoEngineImpl::LocalFrames() { return nullptr; }
void VideoEngineImpl::GetCapturedSize(int32_t* width, int32_t* height) { *width = *height = 0; }

}  // namespace OrvanRTC
