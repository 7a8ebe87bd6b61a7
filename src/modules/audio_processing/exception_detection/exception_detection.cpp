#include "modules/audio_processing/exception_detection/exception_detection.h"

#include <algorithm>
#include <new>

namespace OrvanRTC {
namespace {

constexpr int kMaxDelayMs = 500;
constexpr int kBlock = ExceptionDetectionCore::kBlock;
constexpr int kPiece = ExceptionDetectionCore::kPiece;

bool IsBlockLength(int32_t count) { return count == kPiece || count == 2 * kPiece; }

// By how many samples the far end has to be held back, so that it is heard with its echo. Follows
// the device slowly, and its core only when the difference lasts.
class HeldBack {
 public:
  void Update(ExceptionDetectionCore* core, int delay_ms, int rate_factor) {
    constexpr float kTooLittle = 96, kTooMuch = 224, kKept = 160;
    constexpr int kMaxChangeBlocks = 50;
    const int ms = 8 * rate_factor;
    if (core->far_level() < ms) {
      *this = {};
      return;
    }
    int delay = delay_ms * ms + kPiece * rate_factor - core->far_level();
    if (delay < kBlock) delay += core->MoveFarReadPtr(1) * kBlock;
    smoothed_ = std::max(0.f, 0.8f * smoothed_ + 0.2f * static_cast<float>(delay));
    const float difference = smoothed_ - known_;
    if (difference > kTooMuch) {
      change_blocks_ = last_difference_ < kTooLittle ? 0 : change_blocks_ + 1;
    } else if (difference < kTooLittle && known_ > 0) {
      change_blocks_ = last_difference_ > kTooMuch ? 0 : change_blocks_ + 1;
    } else {
      change_blocks_ = 0;
    }
    last_difference_ = difference;
    if (change_blocks_ > kMaxChangeBlocks) known_ = std::max(0.f, smoothed_ - kKept);
  }
  int samples() const { return static_cast<int>(known_); }

 private:
  float smoothed_ = 0, known_ = 0, last_difference_ = 0;
  int change_blocks_ = 0;
};

}  // namespace

struct ExceptionDetector {
  ExceptionDetectionCore core;
  HeldBack held_back;
  int rate_factor = 2;  // of the low band, 1 at 8000 Hz
  bool has_high_band = false;
  bool is_initialized = false;
  int32_t last_error = 0;

  int32_t Fail(int32_t error) {
    last_error = error;
    return -1;
  }
};

int32_t ExceptionDetection_Create(ExceptionDetector** handle) {
  if (handle == nullptr) return -1;
  *handle = new (std::nothrow) ExceptionDetector;
  if (*handle != nullptr && (*handle)->core.is_complete()) return 0;
  delete *handle;
  *handle = nullptr;
  return -1;
}

int32_t ExceptionDetection_Free(ExceptionDetector* handle) {
  if (handle == nullptr) return -1;
  delete handle;
  return 0;
}

int32_t ExceptionDetection_Init(ExceptionDetector* handle, int32_t rate_hz) {
  if (handle == nullptr) return -1;
  if (rate_hz != 8000 && rate_hz != 16000 && rate_hz != 32000) {
    return handle->Fail(kEdBadParameterError);
  }
  const int32_t band_rate_hz = std::min(rate_hz, 16000);
  handle->core.Initialize(band_rate_hz);
  handle->held_back = {};
  handle->rate_factor = band_rate_hz / 8000;
  handle->has_high_band = rate_hz == 32000;
  handle->is_initialized = true;
  return 0;
}

int32_t ExceptionDetection_BufferFarend(ExceptionDetector* handle, const int16_t* far,
                                        int32_t count) {
  if (handle == nullptr) return -1;
  if (far == nullptr) return handle->Fail(kEdNullPointerError);
  if (!handle->is_initialized) return handle->Fail(kEdUninitializedError);
  if (!IsBlockLength(count)) return handle->Fail(kEdBadParameterError);
  handle->core.BufferFarend(far, count);
  return 0;
}

int32_t ExceptionDetection_Process(ExceptionDetector* handle, int16_t* low_band, int16_t* high_band,
                                   int32_t count, int32_t delay_ms, float voice_probability) {
  if (handle == nullptr) return -1;
  if (low_band == nullptr || (handle->has_high_band && high_band == nullptr)) {
    return handle->Fail(kEdNullPointerError);
  }
  if (!handle->is_initialized) return handle->Fail(kEdUninitializedError);
  if (!IsBlockLength(count)) return handle->Fail(kEdBadParameterError);

  int32_t result = 0;
  if (delay_ms < 0 || delay_ms > kMaxDelayMs) {
    delay_ms = std::clamp(delay_ms, 0, kMaxDelayMs);
    result = handle->Fail(kEdBadParameterWarning);
  }
  handle->held_back.Update(&handle->core, delay_ms, handle->rate_factor);
  for (int32_t at = 0; at < count; at += kPiece) {
    handle->core.ProcessPiece(low_band + at, handle->has_high_band ? high_band + at : nullptr,
                              handle->held_back.samples(), voice_probability);
  }
  return result;
}

int32_t ExceptionDetection_get_error_code(const ExceptionDetector* handle) {
  return handle == nullptr ? -1 : handle->last_error;
}

ExceptionDetectionCore* ExceptionDetection_core(ExceptionDetector* handle) {
  return handle == nullptr ? nullptr : &handle->core;
}

}  // namespace OrvanRTC
