#include "modules/audio_processing/aecm/echo_control_mobile.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <optional>

#include "common_audio/ring_buffer.h"
#include "modules/audio_processing/aecm/aecm_core.h"
#include "modules/audio_processing/debug_dumps.h"
#include "modules/audio_processing/utility/start_delay.h"

namespace OrvanRTC {
namespace {

constexpr int kMaxDelayMs = 500;
constexpr int kDelayMarginMs = 10;
constexpr int kMaxFramesPerBlock = 2;
constexpr int kMaxStartupFrames = 50;
constexpr int kFarBufferSize = kMaxStartupFrames * kAecmFrame;

static_assert(kAecmEchoPathBytes == kAecmEchoPathSize * sizeof(int16_t));

bool IsBlockLength(int32_t count) {
  return count == kAecmFrame || count == kMaxFramesPerBlock * kAecmFrame;
}

// How many frames of the far end to hold back.
struct AecmStartup {
  bool is_measuring = true;
  StartDelay delay;
  int wanted_frames = 0;

  void Measure(int device_delay_ms, int frames, int rate_factor) {
    if (!delay.Measure(device_delay_ms, frames, rate_factor)) return;
    // Three quarters of the delay: the control finds an echo that comes later, but none that comes
    // before its far end.
    wanted_frames =
        std::min(3 * delay.sum_ms() * rate_factor / (delay.readings() * 40), kMaxStartupFrames);
    is_measuring = false;
  }
};

struct Free {
  void operator()(AecmCore* core) const { RtcAecm_FreeCore(core); }
  void operator()(RingBuffer* buffer) const { RingBuffer_Free(buffer); }
};

}  // namespace

struct AecMobile {
  std::unique_ptr<AecmCore, Free> core;
  std::unique_ptr<RingBuffer, Free> far_buffer{RingBuffer_Create(kFarBufferSize, sizeof(int16_t))};

  bool is_initialized = false;
  int32_t last_error = 0;
  int rate_factor = 2;

  bool is_starting = true;
  AecmStartup startup;
  int16_t previous_far[kMaxFramesPerBlock][kAecmFrame] = {};  // for when the buffer runs empty

  int16_t call_balance = 0;  // blocks played minus blocks captured
  std::optional<bool> was_recording;

  int32_t Fail(int32_t error) {
    last_error = error;
    return -1;
  }
  void RestartAlignment() {
    is_starting = true;
    startup = {};
  }
};

int32_t RtcAecm_Create(AecMobile** handle) {
  if (handle == nullptr) return -1;
  std::unique_ptr<AecMobile> created(new (std::nothrow) AecMobile);
  AecmCore* core = nullptr;
  if (created && RtcAecm_CreateCore(&core) == 0) created->core.reset(core);
  const bool is_complete = created && created->core && created->far_buffer;
  *handle = is_complete ? created.release() : nullptr;
  return is_complete ? 0 : -1;
}

int32_t RtcAecm_Free(AecMobile* handle) {
  if (handle == nullptr) return -1;
  delete handle;
  return 0;
}

int32_t RtcAecm_Init(AecMobile* handle, int32_t rate_hz) {
  if (handle == nullptr) return -1;
  if (rate_hz != 8000 && rate_hz != 16000 && rate_hz != 32000) {
    return handle->Fail(kAecmBadParameterError);
  }
  if (RtcAecm_InitCore(handle->core.get(), rate_hz) != 0 ||
      RingBuffer_Init(handle->far_buffer.get()) != 0) {
    return handle->Fail(kAecmUnspecifiedError);
  }
  handle->rate_factor = std::min(rate_hz, 16000) / 8000;
  handle->RestartAlignment();
  std::memset(handle->previous_far, 0, sizeof(handle->previous_far));
  handle->call_balance = 0;
  handle->was_recording.reset();
  handle->is_initialized = true;
  return RtcAecm_set_config(handle, AecmConfig{});
}

int32_t RtcAecm_set_config(AecMobile* handle, const AecmConfig& config) {
  if (handle == nullptr) return -1;
  if (!handle->is_initialized) return handle->Fail(kAecmUninitializedError);
  if (config.echo_mode < 0 || config.echo_mode > 4) return handle->Fail(kAecmBadParameterError);
  RtcAecm_SetConfigCore(handle->core.get(), config.comfort_noise, config.echo_mode,
                        config.quiet_earpiece, config.magic_id);
  return 0;
}

namespace {

// The file begins anew with each recording.
void FollowDebugRecording(AecMobile* handle, bool is_recording) {
  if (handle->was_recording == is_recording) return;
  handle->was_recording = is_recording;
  if (is_recording) {
    OpenDebugDump(DebugDump::kMobileEchoControl);
  } else {
    CloseDebugDump(DebugDump::kMobileEchoControl);
  }
}

void WriteDebugRecord(const int16_t (&record)[4]) {
  WriteDebugDump(DebugDump::kMobileEchoControl, record, std::size(record));
}

int FramesReady(const AecMobile& handle) {
  return static_cast<int>(RingBuffer_AvailableRead(handle.far_buffer.get())) / kAecmFrame;
}

// Ends the start with exactly the wanted frames in the buffer.
void AlignFarEnd(AecMobile* handle, int device_delay_ms, int frames) {
  AecmStartup* startup = &handle->startup;
  if (startup->is_measuring) startup->Measure(device_delay_ms, frames, handle->rate_factor);
  const int excess = FramesReady(*handle) - startup->wanted_frames;
  if (startup->is_measuring || excess < 0) return;
  RingBuffer_MoveReadPtr(handle->far_buffer.get(), excess * kAecmFrame);
  handle->is_starting = false;
}

}  // namespace

int32_t RtcAecm_BufferFarend(AecMobile* handle, const int16_t* far, int32_t count,
                             bool debug_recording) {
  if (handle == nullptr) return -1;
  FollowDebugRecording(handle, debug_recording);
  if (far == nullptr) return handle->Fail(kAecmNullPointerError);
  if (!handle->is_initialized) return handle->Fail(kAecmUninitializedError);
  if (!IsBlockLength(count)) return handle->Fail(kAecmBadParameterError);

  RingBuffer* buffer = handle->far_buffer.get();
  const int missing = count - static_cast<int>(RingBuffer_AvailableWrite(buffer));
  if (missing > 0) {
    RingBuffer_MoveReadPtr(buffer, missing);
    // The capture has paused, and what waits here is too old for it. Not so for the longest delays,
    // which need the whole buffer.
    const bool fits = handle->startup.wanted_frames < kMaxStartupFrames;
    if (!handle->is_starting && fits) handle->RestartAlignment();
  }
  RingBuffer_Write(buffer, far, count);

  const int16_t balance = ++handle->call_balance;
  if (debug_recording) WriteDebugRecord({balance, balance, balance, balance});
  return 0;
}

int32_t RtcAecm_Process(AecMobile* handle, const int16_t* near_noisy, const int16_t* near_clean,
                        int16_t* out, int32_t count, int32_t delay_ms, const int16_t* near_high,
                        int16_t* out_high, bool debug_recording) {
  if (handle == nullptr) return -1;
  FollowDebugRecording(handle, debug_recording);
  if (near_noisy == nullptr || out == nullptr) return handle->Fail(kAecmNullPointerError);
  if (!handle->is_initialized) return handle->Fail(kAecmUninitializedError);
  if (!IsBlockLength(count)) return handle->Fail(kAecmBadParameterError);

  int32_t result = 0;
  if (delay_ms < 0 || delay_ms > kMaxDelayMs) {
    delay_ms = std::clamp(delay_ms, 0, kMaxDelayMs);
    result = handle->Fail(kAecmBadParameterWarning);
  }
  const int device_delay_ms = delay_ms + kDelayMarginMs;
  const int frames = count / kAecmFrame;
  const bool has_high = near_high != nullptr && out_high != nullptr;
  int frames_ready = FramesReady(*handle);
  if (handle->is_starting) {
    const int16_t* near = near_clean != nullptr ? near_clean : near_noisy;
    if (out != near) std::copy_n(near, count, out);
    if (has_high && out_high != near_high) std::copy_n(near_high, count, out_high);
    AlignFarEnd(handle, device_delay_ms, frames);
  } else {
    for (int i = 0; i < frames; ++i) {
      int16_t* far = handle->previous_far[i];
      frames_ready = FramesReady(*handle);
      if (frames_ready > 0) RingBuffer_Read(handle->far_buffer.get(), nullptr, far, kAecmFrame);
      const int at = i * kAecmFrame;
      if (RtcAecm_ProcessFrame(handle->core.get(), far, near_noisy + at,
                               near_clean != nullptr ? near_clean + at : nullptr, out + at,
                               has_high ? near_high + at : nullptr,
                               has_high ? out_high + at : nullptr) != 0) {
        return handle->Fail(kAecmUnspecifiedError);
      }
    }
  }

  --handle->call_balance;
  if (debug_recording) {
    WriteDebugRecord({handle->call_balance, static_cast<int16_t>(frames_ready),
                      static_cast<int16_t>(device_delay_ms), handle->is_starting});
  }
  return result;
}

namespace {

int32_t CheckEchoPath(AecMobile* handle, const void* path, size_t size) {
  if (handle == nullptr) return -1;
  if (path == nullptr) return handle->Fail(kAecmNullPointerError);
  if (size != kAecmEchoPathBytes) return handle->Fail(kAecmBadParameterError);
  return handle->is_initialized ? 0 : handle->Fail(kAecmUninitializedError);
}

}  // namespace

int32_t RtcAecm_InitEchoPath(AecMobile* handle, const void* path, size_t size) {
  if (CheckEchoPath(handle, path, size) != 0) return -1;
  int16_t values[kAecmEchoPathSize];
  std::memcpy(values, path, size);
  RtcAecm_InitEchoPathCore(handle->core.get(), values);
  return 0;
}

int32_t RtcAecm_GetEchoPath(AecMobile* handle, void* path, size_t size) {
  if (CheckEchoPath(handle, path, size) != 0) return -1;
  std::memcpy(path, RtcAecm_EchoPathCore(handle->core.get()), size);
  return 0;
}

int32_t RtcAecm_get_status(AecMobile* handle, int32_t* status) {
  if (handle == nullptr) return -1;
  if (status == nullptr) return handle->Fail(kAecmNullPointerError);
  if (!handle->is_initialized) return handle->Fail(kAecmUninitializedError);
  *status = RtcAecm_GetStatus(handle->core.get());
  return 0;
}

int32_t RtcAecm_GetExtraSuppression(const AecMobile* handle) {
  return handle == nullptr ? 0 : RtcAecm_GetExtraSuppressionLevel(handle->core.get());
}

int32_t RtcAecm_get_error_code(const AecMobile* handle) {
  return handle == nullptr ? -1 : handle->last_error;
}

}  // namespace OrvanRTC
