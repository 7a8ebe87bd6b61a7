// The inside of the simulated cameras: which are plugged in, what they look at, and who has them.
#ifndef PLATFORM_CAMERAS_CAMERA_MACHINE_H_
#define PLATFORM_CAMERAS_CAMERA_MACHINE_H_

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/call_faults.h"
#include "platform/cameras/scene.h"
#include "platform/com_pointer.h"
#include "platform/direct_show.h"

namespace OrvanRTC {

enum class FormatBlock : int { kShort = 1, kLong = 2, kLongInterlaced = 3 };

struct CameraFormat {
  GUID subtype;
  int width;
  int height;
  int fps;  // 0: it does not tell
  bool rate_list;
  FormatBlock block;
};

using OptionalText = std::optional<std::u16string>;

struct Camera {
  int number;
  OptionalText path;
  OptionalText description;
  OptionalText friendly_name;
  std::vector<CameraFormat> formats;

  // Guarded by the machine's lock.
  bool plugged = true;
  const IGraphBuilder* owner = nullptr;
  std::shared_ptr<const I420Picture> shown = nullptr;  // the test scene
  bool still = false;
  int missing_bytes = 0;
};

class CameraMachine {
 public:
  // Lives as long as the process.
  static CameraMachine& Get();

  // These need the lock.
  void Reset();
  int Plug(Camera camera);
  std::shared_ptr<Camera> Find(int number) const;

  bool IsPlugged(const Camera& camera) {
    std::lock_guard guard(lock);
    return camera.plugged;
  }

  std::mutex lock;
  std::vector<std::shared_ptr<Camera>> cameras;  // that are plugged in
  int open_filters = 0;
  CallFaults faults;  // needs no lock

 private:
  CameraMachine();
  int last_number_ = 0;
};

// The filter of a camera.
ComPointer<IBaseFilter> OpenCamera(std::shared_ptr<Camera> camera);

// A type that describes a format; both it and its block are from CoTaskMemAlloc.
AM_MEDIA_TYPE* NewMediaType(const CameraFormat& format);
void DeleteMediaType(AM_MEDIA_TYPE* type);
// What the format block says, whatever kind it is; null when it has none of the known kinds.
const BITMAPINFOHEADER* PictureHeader(const AM_MEDIA_TYPE& type);

}  // namespace OrvanRTC

#endif  // PLATFORM_CAMERAS_CAMERA_MACHINE_H_
