// The cameras of this machine, their names and the formats that they offer.
#ifndef MODULES_VIDEO_CAPTURE_DEVICE_INFO_H_
#define MODULES_VIDEO_CAPTURE_DEVICE_INFO_H_

#include <cstdint>

#include "modules/video_capture/video_capture.h"

namespace OrvanRTC {

constexpr uint32_t kCaptureNameLength = 256;       // bytes, with the terminator
constexpr uint32_t kCaptureUniqueIdLength = 1024;  // bytes, with the terminator

// Texts are UTF-8. Results are 0 or -1 unless stated.
class DeviceInfo {
 public:
  virtual uint32_t NumberOfDevices() = 0;
  // A length of 0 leaves that text out.
  virtual int32_t GetDeviceName(uint32_t device_number, char* name, uint32_t name_length,
                                char* unique_id, uint32_t unique_id_length,
                                char* product_unique_id = nullptr,
                                uint32_t product_unique_id_length = 0) = 0;
  virtual int32_t NumberOfCapabilities(const char* unique_id) = 0;  // or -1
  virtual int32_t GetCapability(const char* unique_id, uint32_t number,
                                CaptureCapability& capability) = 0;
  virtual int32_t GetOrientation(const char* unique_id, CaptureRotation& orientation) = 0;
  // The number of the chosen format, or -1.
  virtual int32_t GetBestMatchedCapability(const char* unique_id,
                                           const CaptureCapability& requested,
                                           CaptureCapability& resulting) = 0;
  virtual int32_t DisplayCaptureSettingsDialogBox(const char* unique_id, const char* title,
                                                  void* parent_window, uint32_t x, uint32_t y) = 0;
  virtual int32_t DevicesAvailable() = 0;  // 0: none can be used at all; -1: not known
  virtual ~DeviceInfo() = default;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CAPTURE_DEVICE_INFO_H_
