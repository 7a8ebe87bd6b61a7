#include "common_audio/vad/vad.h"

#include <algorithm>
#include <new>

#include "common_audio/resampler/block_converters.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "common_audio/vad/vad_features.h"
#include "common_audio/vad/vad_model.h"

namespace OrvanRTC {

struct VadInst {
  int32_t decision;         // of the last frame; above 1 during the hangover
  int32_t downsampling[4];  // 16 to 8 kHz, 32 to 16 kHz
  int32_t from_48_to_8[kMaxConverterState];
  VadModel model;
  VadFilterStates filters;
  const VadThresholds* thresholds;  // of the mode, for 10, 20 and 30 ms
  int32_t mark;                     // kInitialized, or RtcVad_Init has not run
};

namespace {

constexpr int32_t kInitialized = 42;
constexpr int kModes = 4;
constexpr VadThresholds kThresholds[kModes][3] = {
    {{8, 14, 24, 57}, {4, 7, 21, 48}, {3, 5, 24, 57}},
    {{8, 14, 37, 100}, {4, 7, 32, 80}, {3, 5, 37, 100}},
    {{6, 9, 82, 285}, {3, 5, 78, 260}, {2, 3, 82, 285}},
    {{6, 9, 94, 1100}, {3, 5, 94, 1050}, {2, 3, 94, 1100}},
};

// Returns the length at 8 kHz.
int ConvertTo8kHz(VadInst* vad, int rate_hz, const int16_t* frame, int length, int16_t* out) {
  if (rate_hz == 48000) {
    for (int block = 0; block < length / 480; ++block) {
      Convert48To8(frame + 480 * block, out + 80 * block, vad->from_48_to_8);
    }
    return length / 6;
  }
  int16_t at_16[2 * kVadMaxFrame];
  if (rate_hz == 32000) {
    VadDownsampleBy2(frame, length, at_16, vad->downsampling + 2);
    frame = at_16;
    length /= 2;
  }
  if (rate_hz == 8000) {
    std::copy_n(frame, length, out);
    return length;
  }
  VadDownsampleBy2(frame, length, out, vad->downsampling);
  return length / 2;
}

}  // namespace

int RtcVad_Create(VadInst** handle) {
  if (handle == nullptr) return -1;
  SplInit();
  *handle = new (std::nothrow) VadInst{};
  return *handle == nullptr ? -1 : 0;
}

int RtcVad_Free(VadInst* handle) {
  if (handle == nullptr) return -1;
  delete handle;
  return 0;
}

int RtcVad_Init(VadInst* handle) {
  if (handle == nullptr) return -1;
  *handle = {};
  handle->decision = 1;
  InitVadModel(&handle->model);
  handle->thresholds = kThresholds[0];
  handle->mark = kInitialized;
  return 0;
}

int RtcVad_SetMode(VadInst* handle, int mode) {
  if (handle == nullptr || handle->mark != kInitialized || mode < 0 || mode >= kModes) return -1;
  handle->thresholds = kThresholds[mode];
  return 0;
}

int RtcVad_ValidRateAndFrameLength(int rate_hz, int frame_length) {
  if (rate_hz != 8000 && rate_hz != 16000 && rate_hz != 32000 && rate_hz != 48000) return -1;
  const int ten_ms = rate_hz / 100;
  const bool valid =
      frame_length == ten_ms || frame_length == 2 * ten_ms || frame_length == 3 * ten_ms;
  return valid ? 0 : -1;
}

int RtcVad_Process(VadInst* handle, int rate_hz, const int16_t* frame, int frame_length) {
  if (handle == nullptr || frame == nullptr || handle->mark != kInitialized ||
      RtcVad_ValidRateAndFrameLength(rate_hz, frame_length) != 0) {
    return -1;
  }
  int16_t at_8[kVadMaxFrame];
  const int length = ConvertTo8kHz(handle, rate_hz, frame, frame_length, at_8);
  int16_t features[kVadChannels];
  const int32_t total_power = CalculateVadFeatures(at_8, length, &handle->filters, features);
  handle->decision =
      DecideVad(&handle->model, features, total_power, handle->thresholds[length / 80 - 1]);
  return handle->decision > 0 ? 1 : 0;
}

}  // namespace OrvanRTC
