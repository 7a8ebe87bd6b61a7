#include "modules/audio_processing/aec/echo_cancellation.h"

#include <algorithm>
#include <memory>
#include <new>

#include "common/numbers.h"
#include "common_audio/ring_buffer.h"
#include "modules/audio_processing/aec/aec_core.h"
#include "modules/audio_processing/aec/aec_resampler.h"
#include "modules/audio_processing/aec/delay_tracker.h"

namespace OrvanRTC {
namespace {

constexpr int kFarBufferSize = kEchoSpan + AecResampler::kMaxOutput;
constexpr int kMaxDelayMs = 500;
constexpr int kDelayMarginMs = 10;
constexpr int kBlocksWithoutSkew = 25;
constexpr int kUnknown = -100;  // dB

struct Free {
  void operator()(RingBuffer* buffer) const { RingBuffer_Free(buffer); }
  void operator()(AecCore* core) const { RtcAec_FreeAec(core); }
};

bool IsBlockLength(int32_t count) { return count == kAecFrame || count == 2 * kAecFrame; }

}  // namespace

struct Aec {
  std::unique_ptr<AecCore, Free> core;
  // Samples until they make up a block for the core, half of which is the block before.
  std::unique_ptr<RingBuffer, Free> far_buffer{RingBuffer_Create(kFarBufferSize, sizeof(float))};

  bool is_initialized = false;
  int32_t last_error = 0;
  int32_t rate_hz = 0;
  float sound_card_factor = 1;  // the sound card's rate / that of the band

  DelayTracker delay;

  AecResampler resampler;
  bool compensates_skew = false;
  bool resamples = false;  // the skew is worth it
  int blocks_before_skew = 0;
  float skew = 0;  // relative

  int32_t Fail(int32_t error) {
    last_error = error;
    return -1;
  }
};

int32_t RtcAec_Create(Aec** handle) {
  if (handle == nullptr) return -1;
  std::unique_ptr<Aec> created(new (std::nothrow) Aec);
  AecCore* core = nullptr;
  if (created && RtcAec_CreateAec(&core) == 0) created->core.reset(core);
  const bool is_complete = created && created->core && created->far_buffer;
  *handle = is_complete ? created.release() : nullptr;
  return is_complete ? 0 : -1;
}

int32_t RtcAec_Free(Aec* handle) {
  if (handle == nullptr) return -1;
  delete handle;
  return 0;
}

int32_t RtcAec_Init(Aec* handle, int32_t rate_hz, int32_t sound_card_rate_hz) {
  if (handle == nullptr) return -1;
  const bool is_known_rate = rate_hz == 8000 || rate_hz == 16000 || rate_hz == 32000;
  if (!is_known_rate || sound_card_rate_hz < 1 || sound_card_rate_hz > 96000) {
    return handle->Fail(kAecBadParameterError);
  }
  if (RtcAec_InitAec(handle->core.get(), rate_hz) != 0 ||
      RingBuffer_Init(handle->far_buffer.get()) != 0) {
    return handle->Fail(kAecUnspecifiedError);
  }
  RingBuffer_MoveReadPtr(handle->far_buffer.get(), -kEchoBlock);  // silence before the first block

  const int32_t band_rate_hz = std::min(rate_hz, 16000);
  handle->rate_hz = rate_hz;
  handle->sound_card_factor =
      static_cast<float>(sound_card_rate_hz) / static_cast<float>(band_rate_hz);
  handle->delay = DelayTracker(band_rate_hz / 8000);
  handle->resampler = AecResampler(sound_card_rate_hz);
  handle->resamples = false;
  handle->blocks_before_skew = 0;
  handle->skew = 0;
  handle->is_initialized = true;
  return RtcAec_set_config(handle, AecConfig{});
}

int32_t RtcAec_set_config(Aec* handle, const AecConfig& config) {
  if (handle == nullptr) return -1;
  if (!handle->is_initialized) return handle->Fail(kAecUninitializedError);
  if (config.nlp_mode < 0 || config.nlp_mode > 2) return handle->Fail(kAecBadParameterError);
  handle->compensates_skew = config.skew_mode;
  if (config.delay_mode != 0) handle->delay.EnableCorrection(config.delay_mode == 2);
  RtcAec_SetConfigCore(handle->core.get(), config.nlp_enabled ? config.nlp_mode : -1,
                       config.metrics_mode, config.delay_logging);
  return 0;
}

int32_t RtcAec_SetMagicId(Aec* handle, int32_t magic_id, int32_t routing, int32_t hw_apm,
                          int32_t delay_offset_ms) {
  if (handle == nullptr) return -1;
  // Without an offset for the device, its delay is anybody's guess.
  if (handle->delay.is_correction_enabled() && delay_offset_ms == 0) {
    handle->delay.EnableCorrection(/*early=*/true);
  }
  return RtcAec_SetMagicIdCore(handle->core.get(), magic_id, routing, hw_apm);
}

int32_t RtcAec_BufferFarend(Aec* handle, const int16_t* farend, int32_t count) {
  if (handle == nullptr) return -1;
  if (farend == nullptr) return handle->Fail(kAecNullPointerError);
  if (!handle->is_initialized) return handle->Fail(kAecUninitializedError);
  if (!IsBlockLength(count)) return handle->Fail(kAecBadParameterError);

  int16_t resampled[AecResampler::kMaxOutput];
  if (handle->compensates_skew && handle->resamples) {
    count = handle->resampler.ResampleLinear(farend, count, handle->skew, resampled);
    farend = resampled;
  }
  AecCore* core = handle->core.get();
  RtcAec_SetSystemDelay(core, RtcAec_system_delay(core) + count);
  float samples[AecResampler::kMaxOutput];
  std::copy_n(farend, count, samples);
  RingBuffer* buffer = handle->far_buffer.get();
  RingBuffer_Write(buffer, samples, count);
  while (RingBuffer_AvailableRead(buffer) >= kEchoSpan) {
    float span[kEchoSpan];
    RingBuffer_Read(buffer, nullptr, span, kEchoSpan);
    RtcAec_BufferFarendPartition(core, span);
    RingBuffer_MoveReadPtr(buffer, -kEchoBlock);
  }
  return 0;
}

namespace {

// False when the drift could not be estimated.
bool FollowSkew(Aec* aec, int32_t count, int32_t raw_skew) {
  if (aec->blocks_before_skew < kBlocksWithoutSkew) {
    ++aec->blocks_before_skew;
    return true;
  }
  const bool is_good = aec->resampler.GetSkew(raw_skew, &aec->skew);
  aec->skew /= aec->sound_card_factor * static_cast<float>(count);
  aec->resamples = aec->skew <= -1e-3f || aec->skew >= 1e-3f;
  aec->skew = std::clamp(aec->skew, -0.5f, 1.f);
  return is_good;
}

int ReturnLoss(Aec* aec) {
  AecMetrics metrics;
  return RtcAec_GetMetrics(aec, &metrics) == 0 ? metrics.erl.average : kUnknown;
}

}  // namespace

int32_t RtcAec_Process(Aec* handle, const int16_t* near, const int16_t* near_high, int16_t* out,
                       int16_t* out_high, int32_t count, int32_t delay_ms, int32_t skew) {
  if (handle == nullptr) return -1;
  const bool has_high_band = handle->rate_hz == 32000;
  if (near == nullptr || out == nullptr) return handle->Fail(kAecNullPointerError);
  if (!handle->is_initialized) return handle->Fail(kAecUninitializedError);
  if (!IsBlockLength(count)) return handle->Fail(kAecBadParameterError);
  if (has_high_band && (near_high == nullptr || out_high == nullptr)) {
    return handle->Fail(kAecNullPointerError);
  }

  int32_t result = 0;
  if (delay_ms < 0 || delay_ms > kMaxDelayMs) {
    delay_ms = std::clamp(delay_ms, 0, kMaxDelayMs);
    result = handle->Fail(kAecBadParameterWarning);
  }
  if (handle->compensates_skew && !FollowSkew(handle, count, skew)) {
    result = handle->Fail(kAecBadParameterWarning);
  }

  AecCore* core = handle->core.get();
  const int device_delay_ms = delay_ms + kDelayMarginMs;
  if (handle->delay.is_starting()) {
    handle->delay.MeasureAtStart(core, device_delay_ms, count / kAecFrame);
    if (out != near) std::copy_n(near, count, out);
    if (has_high_band && out_high != near_high) std::copy_n(near_high, count, out_high);
    return result;
  }
  const int return_loss_db = ReturnLoss(handle);
  handle->delay.Update(core, device_delay_ms, handle->compensates_skew && handle->resamples,
                       return_loss_db);
  for (int32_t i = 0; i < count; i += kAecFrame) {
    RtcAec_ProcessFrame(core, near + i, has_high_band ? near_high + i : nullptr,
                        handle->delay.known_delay(), out + i,
                        has_high_band ? out_high + i : nullptr, return_loss_db);
  }
  return result;
}

namespace {

int32_t GetStatus(Aec* handle, bool (*read)(const AecCore*), int32_t* status) {
  if (handle == nullptr) return -1;
  if (status == nullptr) return handle->Fail(kAecNullPointerError);
  if (!handle->is_initialized) return handle->Fail(kAecUninitializedError);
  *status = read(handle->core.get());
  return 0;
}

AecLevel ToLevel(const EchoStats& stats) {
  // The values above the average tell more: the others are of moments with other sounds.
  const bool is_known = stats.upper_mean > kUnknown && stats.average > kUnknown;
  return {
      .instant = FloatToInt32(stats.instant),
      .average = is_known ? FloatToInt32(0.7f * stats.upper_mean + 0.3f * stats.average) : kUnknown,
      .maximum = FloatToInt32(stats.max),
      .minimum = stats.min < -kUnknown ? FloatToInt32(stats.min) : kUnknown};
}

}  // namespace

int32_t RtcAec_get_echo_status(Aec* handle, int32_t* status) {
  return GetStatus(handle, RtcAec_echo_state, status);
}

int32_t RtcAec_get_far_only_status(Aec* handle, int32_t* status) {
  return GetStatus(handle, RtcAec_far_only_state, status);
}

int32_t RtcAec_get_output_activity(Aec* handle, int32_t* status) {
  return GetStatus(handle, RtcAec_output_activity, status);
}

int32_t RtcAec_GetMetrics(Aec* handle, AecMetrics* metrics) {
  if (handle == nullptr) return -1;
  if (metrics == nullptr) return handle->Fail(kAecNullPointerError);
  if (!handle->is_initialized) return handle->Fail(kAecUninitializedError);
  const EchoMetrics& stats = RtcAec_GetEchoStats(handle->core.get());
  metrics->erl = ToLevel(stats.return_loss);
  metrics->erle = ToLevel(stats.return_loss_enhancement);
  metrics->a_nlp = ToLevel(stats.filter_enhancement);
  const bool is_known = metrics->erl.average > kUnknown && metrics->erle.average > kUnknown;
  const int32_t sum = is_known ? metrics->erl.average + metrics->erle.average : kUnknown;
  metrics->rerl = {sum, sum, sum, sum};
  return 0;
}

int32_t RtcAec_GetDelayMetrics(Aec* handle, int32_t* median, int32_t* std, float* fraction_poor) {
  if (handle == nullptr) return -1;
  if (median == nullptr || std == nullptr || fraction_poor == nullptr) {
    return handle->Fail(kAecNullPointerError);
  }
  if (!handle->is_initialized) return handle->Fail(kAecUninitializedError);
  if (RtcAec_LookAtDelayMetrics(handle->core.get(), median, std, fraction_poor) != 0) {
    return handle->Fail(kAecUnsupportedFunctionError);
  }
  return 0;
}

int32_t RtcAec_GetDelayEstimate(Aec* handle, int32_t* delay_ms, int32_t* quality) {
  if (handle == nullptr) return -1;
  if (delay_ms == nullptr || quality == nullptr) return handle->Fail(kAecNullPointerError);
  RtcAec_GetDelayEstimate(handle->core.get(), delay_ms, quality);
  return 0;
}

int32_t RtcAec_GetExtraSuppression(const Aec* handle) {
  return handle == nullptr ? 0 : RtcAec_GetExtraSuppression(handle->core.get());
}

int32_t RtcAec_delay_shift_ms(const Aec* handle) {
  return handle == nullptr ? 0 : handle->delay.correction_ms();
}

int32_t RtcAec_get_error_code(const Aec* handle) {
  return handle == nullptr ? -1 : handle->last_error;
}

AecCore* RtcAec_aec_core(Aec* handle) { return handle == nullptr ? nullptr : handle->core.get(); }

}  // namespace OrvanRTC
