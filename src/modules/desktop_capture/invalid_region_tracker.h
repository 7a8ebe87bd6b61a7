// Gathers what has changed on the screen from one picture to the next.
#ifndef MODULES_DESKTOP_CAPTURE_INVALID_REGION_TRACKER_H_
#define MODULES_DESKTOP_CAPTURE_INVALID_REGION_TRACKER_H_

#include <mutex>

#include "modules/desktop_capture/desktop_region.h"

namespace OrvanRTC {

class InvalidRegionTracker {
 public:
  void ClearInvalidRegion() {
    std::lock_guard<std::mutex> guard(lock_);
    invalid_region_.Clear();
  }
  void InvalidateRegion(const DesktopRegion& region) {
    std::lock_guard<std::mutex> guard(lock_);
    invalid_region_.AddRegion(region);
  }
  void InvalidateScreen(const DesktopSize& size) {
    std::lock_guard<std::mutex> guard(lock_);
    invalid_region_.AddRect({0, 0, size.width, size.height});
  }
  void TakeInvalidRegion(DesktopRegion* region) {
    region->Clear();
    std::lock_guard<std::mutex> guard(lock_);
    region->Swap(&invalid_region_);
  }

  // Of the capturing thread.
  const DesktopSize& size_most_recent() const { return size_most_recent_; }
  void set_size_most_recent(const DesktopSize& size) { size_most_recent_ = size; }

 private:
  std::mutex lock_;
  DesktopRegion invalid_region_;
  DesktopSize size_most_recent_;
};

}  // namespace OrvanRTC

#endif  // MODULES_DESKTOP_CAPTURE_INVALID_REGION_TRACKER_H_
