// The capture module of a camera, which stays open and connected from its creation on.
#ifndef MODULES_VIDEO_CAPTURE_WIN_VIDEO_CAPTURE_DS_H_
#define MODULES_VIDEO_CAPTURE_WIN_VIDEO_CAPTURE_DS_H_

#include <string>

#include "modules/video_capture/video_capture_impl.h"
#include "modules/video_capture/win/device_info_ds.h"
#include "modules/video_capture/win/sink_filter.h"

namespace OrvanRTC {

class VideoCaptureDS final : public VideoCaptureImpl {
 public:
  // Null when the camera can't be opened.
  static VideoCaptureModule* Create(int32_t id, const char* device_unique_id);

  int32_t StartCapture(const CaptureCapability& capability) override;
  int32_t StopCapture() override;
  const char* CurrentDeviceName() const override { return device_id_.c_str(); }
  bool CaptureStarted() override;
  int32_t CaptureSettings(CaptureCapability& settings) override;

 private:
  explicit VideoCaptureDS(int32_t id) : VideoCaptureImpl(id), device_info_(id) {}
  ~VideoCaptureDS() override;

  int32_t Init(const char* device_unique_id);
  // Chooses the camera's format and connects the graph.
  int32_t SetCameraOutput(const CaptureCapability& requested);
  int32_t DisconnectGraph();
  HRESULT ConnectDVCamera();

  // Guarded by the API lock.
  DeviceInfoDS device_info_;
  std::string device_id_;
  ComPointer<IBaseFilter> camera_;
  ComPointer<IGraphBuilder> graph_;
  ComPointer<IMediaControl> control_;
  ComPointer<CaptureSinkFilter> sink_;
  ComPointer<IPin> sink_pin_;
  ComPointer<IPin> camera_pin_;
  ComPointer<IBaseFilter> dv_decoder_;  // for DV cameras only
  ComPointer<IPin> dv_input_pin_;
  ComPointer<IPin> dv_output_pin_;
  bool connected_ = false;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CAPTURE_WIN_VIDEO_CAPTURE_DS_H_
