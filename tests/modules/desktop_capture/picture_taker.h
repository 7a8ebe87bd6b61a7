// Takes pictures with a capturer and keeps the last one.
#ifndef TESTS_MODULES_DESKTOP_CAPTURE_PICTURE_TAKER_H_
#define TESTS_MODULES_DESKTOP_CAPTURE_PICTURE_TAKER_H_

#include <memory>
#include <vector>

#include "modules/desktop_capture/desktop_capturer.h"
#include "modules/desktop_capture/desktop_frame.h"

namespace OrvanRTC {

class PictureTaker final : public DesktopCapturerCallback {
 public:
  SharedMemory* CreateSharedMemory(size_t) override { return nullptr; }
  void OnCaptureCompleted(DesktopFrame* frame) override {
    last_.reset(frame);
    ++calls_;
  }

  // Null when there was no picture. It is gone with the next one.
  const DesktopFrame* Take(DesktopCapturer* capturer) {
    last_.reset();
    const int before = calls_;
    capturer->Start(this);
    capturer->Capture(DesktopRegion());
    if (calls_ != before + 1) return nullptr;
    return last_.get();
  }

 private:
  std::unique_ptr<DesktopFrame> last_;
  int calls_ = 0;
};

inline uint32_t PixelAt(const DesktopFrame* frame, int x, int y) {
  return reinterpret_cast<const uint32_t*>(frame->data() + y * frame->stride())[x];
}

inline std::vector<DesktopRect> Rects(const DesktopRegion& region) {
  std::vector<DesktopRect> rects;
  for (DesktopRegion::Iterator it(region); !it.IsAtEnd(); it.Advance()) rects.push_back(it.rect());
  return rects;
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_DESKTOP_CAPTURE_PICTURE_TAKER_H_
