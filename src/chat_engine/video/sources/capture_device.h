// The capture module behind one source. A camera that was unplugged and comes back is opened anew.
#ifndef CHAT_ENGINE_VIDEO_SOURCES_CAPTURE_DEVICE_H_
#define CHAT_ENGINE_VIDEO_SOURCES_CAPTURE_DEVICE_H_

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "modules/video_capture/video_capture.h"
#include "system_wrappers/process_thread.h"

namespace OrvanRTC {

// Any thread but the one that brings pictures may call any operation. Results are 0 or -1 unless
// stated. Callback and process thread are not owned, and not used after Close.
class CaptureDevice {
 public:
  // Null when there is no such camera; without an id it is a module for pictures of the engine's.
  static std::unique_ptr<CaptureDevice> Create(int32_t module_id, const std::string& camera_id,
                                               VideoCaptureDataCallback* callback,
                                               ProcessThread* process_thread);

  void Close();  // the camera is free for others

  int32_t Start(const CaptureCapability& format);
  int32_t Stop();
  bool Settings(CaptureCapability* current);  // false: nothing is captured
  int32_t SetFrameRateCap(bool enable);

  // To be called now and then while a running camera brings no pictures.
  void Recover();

 private:
  using Module = std::unique_ptr<VideoCaptureModule, void (*)(VideoCaptureModule*)>;

  CaptureDevice(int32_t module_id, const std::string& camera_id, VideoCaptureDataCallback* callback,
                ProcessThread* process_thread)
      : module_id_(module_id),
        camera_id_(camera_id),
        callback_(callback),
        process_thread_(process_thread) {}

  // All under the lock.
  bool Open();
  void Release();
  bool IsListed() const;

  const int32_t module_id_;
  const std::string camera_id_;
  VideoCaptureDataCallback* const callback_;
  ProcessThread* const process_thread_;

  std::mutex lock_;  // guards all that follows, also while the module works
  Module module_{nullptr, [](VideoCaptureModule* module) { module->Release(); }};
  CaptureCapability format_;
  bool started_ = false;
  bool caps_frame_rate_ = false;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_SOURCES_CAPTURE_DEVICE_H_
