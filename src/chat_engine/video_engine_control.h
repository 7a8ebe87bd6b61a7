// What the engine object and the parameter keys ask of the video side beyond the host's part.
#ifndef CHAT_ENGINE_VIDEO_ENGINE_CONTROL_H_
#define CHAT_ENGINE_VIDEO_ENGINE_CONTROL_H_

#include <chat_engine/video_engine.h>

#include <cstdint>
#include <string>

namespace OrvanRTC {

class VideoEngineControl : public VideoEngine {
 public:
  virtual int32_t EnableLocalVideoCapture(bool enable) = 0;
  virtual int32_t enableLocalVideoRender(bool enable) = 0;
  virtual int32_t enableLocalVideoSend(bool enable) = 0;
  virtual int32_t EnableLocalViewMirror(bool enable) = 0;
  virtual int32_t EnableAutoVideoResize(bool enable) = 0;
  virtual int32_t EnableRemoteVideo(uint32_t uid, bool enable) = 0;
  virtual int32_t setRemoteVideoStream(uint32_t uid, int32_t stream) = 0;
  virtual int32_t SwitchViewByUid(uint32_t uid1, uint32_t uid2) = 0;
  virtual int32_t enableAvSync(bool enable) = 0;
  virtual int32_t setFecMode(int32_t mode, int32_t interval_ms) = 0;
  virtual int32_t setCaptureRotation(int32_t degrees) = 0;
  virtual int32_t setRenderRotation(int32_t degrees) = 0;
  virtual int32_t setLayoutType(int32_t type) = 0;
  virtual void setReceiveOnly(bool enable) = 0;  // each time that it changes
  virtual int32_t setDefaultLiveVideoDelay(int32_t delay_ms) = 0;
  virtual int32_t setScreenCaptureWindow(int32_t window) = 0;
  virtual int32_t startScreenCapture(bool is_window) = 0;
  virtual int32_t stopScreenCapture() = 0;
  virtual int32_t stopRemoteVideo(uint32_t uid) = 0;
  virtual void onCallStart() = 0;  // users of the last one may have left
  virtual int32_t setLargeGroupVideoMode(bool enable) = 0;
  virtual const char* getUserVideoStatus(uint32_t uid) = 0;  // until this thread asks again
  virtual const char* getStatusText() = 0;
  virtual const char* getCurrentCameraId() = 0;
  virtual int32_t getCameraParameter(const char* name, std::string* value) = 0;
  virtual int32_t setCameraParameter(const char* name, const char* value) = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_ENGINE_CONTROL_H_
