// The part of the device information that does not depend on the system: one camera's formats, and
// which of them fits best.
#ifndef MODULES_VIDEO_CAPTURE_DEVICE_INFO_IMPL_H_
#define MODULES_VIDEO_CAPTURE_DEVICE_INFO_IMPL_H_

#include <mutex>
#include <string>
#include <vector>

#include "modules/video_capture/device_info.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

struct CaptureCapabilityWindows {
  CaptureCapability capability;
  int32_t stream_index = 0;             // in the camera's own list
  bool has_frame_rate_control = false;  // its frame rate can be set
  bool is_taken = true;                 // false: the engine can't read it
};

class DeviceInfoImpl : public DeviceInfo {
 public:
  explicit DeviceInfoImpl(int32_t id) : trace_(kModuleVideoCapture, id) {}

  int32_t NumberOfCapabilities(const char* unique_id) override;
  int32_t GetCapability(const char* unique_id, uint32_t number,
                        CaptureCapability& capability) override;
  int32_t GetBestMatchedCapability(const char* unique_id, const CaptureCapability& requested,
                                   CaptureCapability& resulting) override;

  // Of the camera that was asked for last. 0 or -1.
  int32_t GetWindowsCapability(int32_t number, CaptureCapabilityWindows& capability);

 protected:
  // False, with the reason traced, when a camera's formats can't be read.
  virtual bool ReadCapabilities(const char* unique_id,
                                std::vector<CaptureCapabilityWindows>* capabilities) = 0;

  // In ms, for cameras of which it is known.
  int32_t ExpectedCaptureDelay(const char* product_id, int32_t width, int32_t height) const;

  const Tracer trace_;

 private:
  // Makes the table that of a camera, if it is another one's. Needs the lock.
  bool UseCamera(const char* unique_id);

  std::mutex capabilities_lock_;
  std::vector<CaptureCapabilityWindows> capabilities_;
  std::string camera_;  // whose they are; empty: nobody's
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CAPTURE_DEVICE_INFO_IMPL_H_
