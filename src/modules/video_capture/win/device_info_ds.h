// Lists the system's cameras, opens them and reads their formats.
#ifndef MODULES_VIDEO_CAPTURE_WIN_DEVICE_INFO_DS_H_
#define MODULES_VIDEO_CAPTURE_WIN_DEVICE_INFO_DS_H_

#include <functional>
#include <string>

#include "modules/video_capture/device_info_impl.h"
#include "platform/com_pointer.h"
#include "platform/direct_show.h"

namespace OrvanRTC {

class DeviceInfoDS final : public DeviceInfoImpl {
 public:
  explicit DeviceInfoDS(int32_t id);
  ~DeviceInfoDS() override;

  int32_t Init();

  uint32_t NumberOfDevices() override;
  int32_t GetDeviceName(uint32_t device_number, char* name, uint32_t name_length, char* unique_id,
                        uint32_t unique_id_length, char* product_unique_id,
                        uint32_t product_unique_id_length) override;
  int32_t GetOrientation(const char* unique_id, CaptureRotation& orientation) override;
  int32_t DisplayCaptureSettingsDialogBox(const char* unique_id, const char* title,
                                          void* parent_window, uint32_t x, uint32_t y) override;
  int32_t DevicesAvailable() override { return -1; }

  // Null, with the reason traced, when there is none that can be opened.
  ComPointer<IBaseFilter> GetDeviceFilter(const char* unique_id);

 protected:
  bool ReadCapabilities(const char* unique_id,
                        std::vector<CaptureCapabilityWindows>* capabilities) override;

 private:
  // For each camera until the function answers false.
  using Visitor = std::function<bool(IMoniker* camera, const ComPointer<IPropertyBag>& properties)>;
  void VisitCameras(const Visitor& visitor) const;
  std::string GetProductId(const std::string& device_path) const;

  const bool joined_apartment_;
  ComPointer<ICreateDevEnum> devices_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CAPTURE_WIN_DEVICE_INFO_DS_H_
