// Takes what a capture module delivers.
#ifndef TESTS_MODULES_VIDEO_CAPTURE_PICTURE_RECORDER_H_
#define TESTS_MODULES_VIDEO_CAPTURE_PICTURE_RECORDER_H_

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>

#include "modules/video_capture/video_capture.h"

namespace OrvanRTC {

class PictureRecorder final : public VideoCaptureDataCallback {
 public:
  void OnIncomingCapturedFrame(int32_t, I420VideoFrame& frame) override {
    const auto copy = std::make_shared<I420VideoFrame>();
    copy->CopyFrom(frame);
    std::lock_guard guard(lock_);
    last_ = copy;
    ++count_;
    came_.notify_all();
  }
  void OnCaptureDelayChanged(int32_t, int32_t delay_ms) override { delay_ms_ = delay_ms; }

  // Whether so many more pictures come from now on.
  bool Await(int pictures, int timeout_ms = 20000) {
    std::unique_lock guard(lock_);
    const int wanted = count_ + pictures;
    return came_.wait_for(guard, std::chrono::milliseconds(timeout_ms),
                          [&] { return count_ >= wanted; });
  }
  int Count() {
    std::lock_guard guard(lock_);
    return count_;
  }
  int DelayMs() const { return delay_ms_; }
  std::shared_ptr<const I420VideoFrame> Last() {
    std::lock_guard guard(lock_);
    return last_;
  }

 private:
  std::mutex lock_;
  std::condition_variable came_;
  std::shared_ptr<const I420VideoFrame> last_;
  int count_ = 0;
  std::atomic<int> delay_ms_{0};
};

// Owns a module, as its users do.
class ModuleHolder {
 public:
  explicit ModuleHolder(VideoCaptureModule* module) : module_(module) {
    if (!module_) return;
    module_->AddRef();
    module_->RegisterCaptureDataCallback(pictures);
    module_->EnableFrameDecimation(true);
  }
  ~ModuleHolder() {
    if (!module_) return;
    module_->DeRegisterCaptureDataCallback();
    module_->Release();
  }
  ModuleHolder(const ModuleHolder&) = delete;
  ModuleHolder& operator=(const ModuleHolder&) = delete;

  explicit operator bool() const { return module_ != nullptr; }
  VideoCaptureModule* operator->() const { return module_; }

  PictureRecorder pictures;

 private:
  VideoCaptureModule* const module_;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CAPTURE_PICTURE_RECORDER_H_
