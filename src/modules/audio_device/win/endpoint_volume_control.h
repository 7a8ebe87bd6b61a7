// The master volume of an endpoint on a scale of 0 to 255. Made for one reading or one setting.
#ifndef MODULES_AUDIO_DEVICE_WIN_ENDPOINT_VOLUME_CONTROL_H_
#define MODULES_AUDIO_DEVICE_WIN_ENDPOINT_VOLUME_CONTROL_H_

#include <string>

#include "modules/audio_device/win/core_audio_endpoints.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class EndpointVolumeControl {
 public:
  explicit EndpointVolumeControl(Tracer trace) : trace_(trace) {}

  bool Select(EDataFlow flow, const std::string& endpoint_id);  // empty: the console's default

  int32_t GetVolume() const;             // 0 to 255; -1 when it cannot be read
  bool SetVolume(uint32_t value) const;  // more than 255 counts as 255

 private:
  struct Range {
    ComPointer<IAudioEndpointVolume> volume;
    float minimum_db = 0;
    float maximum_db = 0;
  };
  bool OpenRange(Range* range) const;

  const Tracer trace_;
  ComPointer<IMMDevice> endpoint_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_ENDPOINT_VOLUME_CONTROL_H_
