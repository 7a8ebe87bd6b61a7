// Pictures of the screen or of a window, with what changed since the one before.
#ifndef MODULES_DESKTOP_CAPTURE_DESKTOP_FRAME_H_
#define MODULES_DESKTOP_CAPTURE_DESKTOP_FRAME_H_

#include <cstdint>
#include <memory>
#include <utility>

#include "modules/desktop_capture/desktop_region.h"

namespace OrvanRTC {

// Four bytes a pixel: blue, green, red, alpha; rows from the top.
class DesktopFrame {
 public:
  virtual ~DesktopFrame() = default;
  DesktopFrame(const DesktopFrame&) = delete;
  DesktopFrame& operator=(const DesktopFrame&) = delete;

  DesktopSize size() const { return size_; }
  int32_t stride() const { return stride_; }  // bytes a row
  uint8_t* data() const { return data_; }

  const DesktopRegion& updated_region() const { return updated_region_; }
  DesktopRegion* mutable_updated_region() { return &updated_region_; }
  DesktopVector dpi() const { return dpi_; }
  void set_dpi(DesktopVector dpi) { dpi_ = dpi; }
  int32_t capture_time_ms() const { return capture_time_ms_; }  // how long the capture took
  void set_capture_time_ms(int32_t time_ms) { capture_time_ms_ = time_ms; }

 protected:
  DesktopFrame(DesktopSize size, int32_t stride, uint8_t* data)
      : size_(size), stride_(stride), data_(data) {}

 private:
  const DesktopSize size_;
  const int32_t stride_;
  uint8_t* const data_;  // the derived class's
  DesktopRegion updated_region_;
  DesktopVector dpi_;
  int32_t capture_time_ms_ = 0;
};

// In memory of its own, which begins as zeros.
class BasicDesktopFrame final : public DesktopFrame {
 public:
  explicit BasicDesktopFrame(DesktopSize size)
      : BasicDesktopFrame(size, std::make_unique<uint8_t[]>(static_cast<size_t>(size.width) *
                                                            static_cast<size_t>(size.height) * 4)) {
  }

 private:
  BasicDesktopFrame(DesktopSize size, std::unique_ptr<uint8_t[]> pixels)
      : DesktopFrame(size, size.width * 4, pixels.get()), pixels_(std::move(pixels)) {}

  const std::unique_ptr<uint8_t[]> pixels_;
};

// One of several views of the same pixels, which live as long as any of them, on whatever thread.
class SharedDesktopFrame final : public DesktopFrame {
 public:
  static std::unique_ptr<SharedDesktopFrame> Wrap(std::unique_ptr<DesktopFrame> frame) {
    return std::unique_ptr<SharedDesktopFrame>(new SharedDesktopFrame(std::move(frame)));
  }
  std::unique_ptr<SharedDesktopFrame> Share() const {
    std::unique_ptr<SharedDesktopFrame> other(new SharedDesktopFrame(frame_));
    other->set_dpi(dpi());
    other->set_capture_time_ms(capture_time_ms());
    *other->mutable_updated_region() = updated_region();
    return other;
  }
  bool IsShared() const { return frame_.use_count() != 1; }
  DesktopFrame* GetUnderlyingFrame() const { return frame_.get(); }

 private:
  explicit SharedDesktopFrame(std::shared_ptr<DesktopFrame> frame)
      : DesktopFrame(frame->size(), frame->stride(), frame->data()), frame_(std::move(frame)) {}

  const std::shared_ptr<DesktopFrame> frame_;
};

// The present picture and the one before. Whoever got a share of a frame has given it up before the
// queue comes back to it.
class ScreenCaptureFrameQueue {
 public:
  void MoveToNextFrame() { current_ = 1 - current_; }
  void ReplaceCurrentFrame(std::unique_ptr<DesktopFrame> frame) {
    frames_[current_] = SharedDesktopFrame::Wrap(std::move(frame));
  }
  void EmptyCurrentFrame() { frames_[current_].reset(); }
  void Reset() {
    for (auto& frame : frames_) frame.reset();
  }
  SharedDesktopFrame* current_frame() const { return frames_[current_].get(); }       // or null
  SharedDesktopFrame* previous_frame() const { return frames_[1 - current_].get(); }  // or null

 private:
  int current_ = 0;
  std::unique_ptr<SharedDesktopFrame> frames_[2];
};

}  // namespace OrvanRTC

#endif  // MODULES_DESKTOP_CAPTURE_DESKTOP_FRAME_H_
