// Which camera the host wants, and where it stands in the list now: cameras that come or go change
// the places of the others.
#ifndef CHAT_ENGINE_VIDEO_SOURCES_CAMERA_CHOICE_H_
#define CHAT_ENGINE_VIDEO_SOURCES_CAMERA_CHOICE_H_

#include <cstdint>
#include <mutex>
#include <string>

namespace OrvanRTC {

class ViEInputManager;

struct WantedCamera {
  std::string id;      // empty: whichever stands at the place
  bool by_id = false;  // the host named this very camera
};

// Any thread may call any operation.
class CameraChoice {
 public:
  explicit CameraChoice(ViEInputManager* inputs) : inputs_(inputs) {}  // not owned

  WantedCamera Wanted() const;
  void Set(const WantedCamera& camera);
  // The camera that was opened for it, unless the host has chosen another one meanwhile.
  void SetOpened(const WantedCamera& wanted, const std::string& id);

  std::string IdAt(int32_t place) const;         // empty when there is none
  int32_t PlaceOf(const std::string& id) const;  // or -1
  // The id of the camera to open; empty when there is none. The place is where it stood, and then
  // where it stands. With same_camera no other one may take the place of the last.
  std::string Find(const WantedCamera& wanted, bool same_camera, int32_t* place) const;

 private:
  ViEInputManager* const inputs_;
  mutable std::mutex lock_;  // taken alone
  WantedCamera wanted_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_SOURCES_CAMERA_CHOICE_H_
