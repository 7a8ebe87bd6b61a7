// The capture module: one source of pictures, which it converts, stamps, thins out to the wanted
// rate and hands on.
#ifndef MODULES_VIDEO_CAPTURE_VIDEO_CAPTURE_H_
#define MODULES_VIDEO_CAPTURE_VIDEO_CAPTURE_H_

#include <cstdint>

#include "common_video/i420_video_frame.h"
#include "common_video/pixel_formats.h"
#include "common_video/video_packet.h"
#include "system_wrappers/module.h"

namespace OrvanRTC {

class DeviceInfo;

constexpr int32_t kRawTypeUnknown = 99;
constexpr int32_t kCodecTypeUncompressed = 6;  // the only one that capture uses

// A picture format of a source, or one that is wanted of it.
struct CaptureCapability {
  int32_t width = 0;
  int32_t height = 0;  // negative: rows from bottom to top
  int32_t maxFPS = 0;
  int32_t expectedCaptureDelay = 0;   // ms
  int32_t rawType = kRawTypeUnknown;  // RawVideoType
  int32_t codecType = kCodecTypeUncompressed;
  bool interlaced = false;
  int32_t sourceWidth = 0;  // of a buffer that is larger than the picture; 0: the same
  int32_t sourceHeight = 0;
};

enum class CaptureRotation : int32_t { k0 = 0, k90 = 5, k180 = 10, k270 = 15 };

enum class CaptureAlarm : int32_t { kRaised = 0, kCleared = 1 };

// A picture that is I420 already.
struct I420FrameBuffers {
  const uint8_t* y;
  const uint8_t* u;
  const uint8_t* v;
  int32_t y_stride;
  int32_t u_stride;
  int32_t v_stride;
  uint16_t width;
  uint16_t height;
};

// Called on the source's delivery thread, with the module's callback lock held: do not register or
// remove callbacks in here.
class VideoCaptureDataCallback {
 public:
  // The frame belongs to the module; its planes may be taken by Swap.
  virtual void OnIncomingCapturedFrame(int32_t id, I420VideoFrame& frame) = 0;
  virtual void OnCaptureDelayChanged(int32_t id, int32_t delay_ms) = 0;

 protected:
  ~VideoCaptureDataCallback() = default;
};

class VideoCaptureFeedback {
 public:
  virtual void OnCaptureFrameRate(int32_t id, uint32_t frame_rate) = 0;
  virtual void OnNoPictureAlarm(int32_t id, CaptureAlarm alarm) = 0;

 protected:
  ~VideoCaptureFeedback() = default;
};

// Where a source puts its pictures in. 0 when the frame was delivered or left out for the rate, -1
// when it was refused.
class VideoCaptureInput {
 public:
  // capture_time: NTP ms; 0 stands for now.
  virtual int32_t IncomingFrame(const uint8_t* frame, int32_t length, const CaptureCapability& info,
                                int64_t capture_time) = 0;
  virtual int32_t IncomingI420VideoFrame(const I420FrameBuffers& frame, int64_t capture_time) = 0;

 protected:
  ~VideoCaptureInput() = default;
};

// Reference-counted from 0: the first AddRef takes it, the last Release deletes it. Results are 0
// or -1 unless stated.
class VideoCaptureModule : public Module {
 public:
  virtual int32_t AddRef() = 0;
  virtual int32_t Release() = 0;
  virtual void RegisterCaptureDataCallback(VideoCaptureDataCallback& callback) = 0;
  virtual void DeRegisterCaptureDataCallback() = 0;
  virtual void RegisterFeedbackCallback(VideoCaptureFeedback& callback) = 0;
  virtual void DeRegisterFeedbackCallback() = 0;
  virtual int32_t StartCapture(const CaptureCapability& capability) = 0;
  virtual int32_t StopCapture() = 0;
  virtual const char* CurrentDeviceName() const = 0;  // its unique id; null without a device
  virtual bool CaptureStarted() = 0;
  virtual int32_t CaptureSettings(CaptureCapability& settings) = 0;
  virtual void SetCaptureDelay(int32_t delay_ms) = 0;
  virtual int32_t CaptureDelay() = 0;
  virtual int32_t SetCaptureRotation(CaptureRotation rotation) = 0;
  virtual void* GetEncodeInterface(const VideoCodec& codec) = 0;  // no source has one: null
  virtual void EnableFrameRateCallback(bool enable) = 0;
  virtual void EnableNoPictureAlarm(bool enable) = 0;
  virtual int32_t EnableFrameDecimation(bool enable) = 0;
};

// Each answers null when it cannot be made.
struct VideoCaptureFactory {
  // A camera.
  static VideoCaptureModule* Create(int32_t id, const char* device_unique_id_utf8);
  // A module without a device; *input takes its pictures.
  static VideoCaptureModule* CreateExternal(int32_t id, VideoCaptureInput** input);
  static DeviceInfo* CreateDeviceInfo(int32_t id);  // owned by the caller
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CAPTURE_VIDEO_CAPTURE_H_
