#include "chat_engine/video/sources/camera_choice.h"

#include "chat_engine/video/sources/input_manager.h"

namespace OrvanRTC {

WantedCamera CameraChoice::Wanted() const {
  std::lock_guard<std::mutex> guard(lock_);
  return wanted_;
}

void CameraChoice::Set(const WantedCamera& camera) {
  std::lock_guard<std::mutex> guard(lock_);
  wanted_ = camera;
}

void CameraChoice::SetOpened(const WantedCamera& wanted, const std::string& id) {
  std::lock_guard<std::mutex> guard(lock_);
  if (wanted_.id == wanted.id) wanted_.id = id;
}

std::string CameraChoice::IdAt(int32_t place) const {
  char name[kCaptureNameLength] = "";
  char id[kCaptureUniqueIdLength] = "";
  const bool exists = place >= 0 && inputs_->GetDeviceName(static_cast<uint32_t>(place), name,
                                                           sizeof(name), id, sizeof(id)) == 0;
  return exists ? id : "";
}

int32_t CameraChoice::PlaceOf(const std::string& id) const {
  const int32_t count = inputs_->NumberOfCaptureDevices();
  for (int32_t place = 0; place < count; ++place) {
    if (!id.empty() && IdAt(place) == id) return place;
  }
  return -1;
}

// Another camera stands in for the one of the last time only where the host chose a place, and
// starts the source itself: who pulls out a camera must not be filmed by the next.
std::string CameraChoice::Find(const WantedCamera& wanted, bool same_camera, int32_t* place) const {
  const int32_t found = PlaceOf(wanted.id);
  if (found >= 0) {
    *place = found;
    return wanted.id;
  }
  const bool replaceable = wanted.id.empty() || (!wanted.by_id && !same_camera);
  return replaceable ? IdAt(*place) : "";
}

}  // namespace OrvanRTC
