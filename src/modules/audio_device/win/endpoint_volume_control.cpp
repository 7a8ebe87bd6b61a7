#include "modules/audio_device/win/endpoint_volume_control.h"

#include <algorithm>
#include <cmath>

#include "common/numbers.h"

namespace OrvanRTC {

bool EndpointVolumeControl::Select(EDataFlow flow, const std::string& endpoint_id) {
  const CoreAudioEndpoints endpoints(trace_);
  endpoint_ =
      endpoint_id.empty() ? endpoints.Default(flow, eConsole) : endpoints.ById(flow, endpoint_id);
  return static_cast<bool>(endpoint_);
}

// A range without extent would divide by zero on one scale and set nothing on the other.
bool EndpointVolumeControl::OpenRange(Range* range) const {
  float step_db = 0;
  return endpoint_ &&
         ComSucceeded(trace_, endpoint_->Activate(IAudioEndpointVolume::kId, CLSCTX_ALL, nullptr,
                                                  range->volume.ReceiveVoid())) &&
         ComSucceeded(trace_, range->volume->GetVolumeRange(&range->minimum_db, &range->maximum_db,
                                                            &step_db)) &&
         range->maximum_db > range->minimum_db;
}

int32_t EndpointVolumeControl::GetVolume() const {
  if (!endpoint_) return 0;
  Range range;
  float db = 0;
  if (!OpenRange(&range) || !ComSucceeded(trace_, range.volume->GetMasterVolumeLevel(&db))) {
    return -1;
  }
  const double part = (db - range.minimum_db) / (range.maximum_db - range.minimum_db);
  return FloatToInt32(std::round(part * 255));
}

bool EndpointVolumeControl::SetVolume(uint32_t value) const {
  Range range;
  if (!OpenRange(&range)) return false;
  const double part = std::min(value, 255u) / 255.0;
  const double db = (range.maximum_db - range.minimum_db) * part + range.minimum_db;
  return ComSucceeded(trace_, range.volume->SetMasterVolumeLevel(static_cast<float>(db), nullptr));
}

}  // namespace OrvanRTC
