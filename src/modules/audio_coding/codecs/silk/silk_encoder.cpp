#include "modules/audio_coding/codecs/silk/silk_encoder.h"

#include <algorithm>
#include <cmath>

#include "modules/audio_coding/codecs/silk/integer_routines.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kApiRates[] = {8000, 12000, 16000, 24000, 32000, 44100, 48000};
constexpr int32_t kInternalRates[] = {8000, 12000, 16000, 24000};
constexpr int32_t kLowestBitRate = 5000;
constexpr int32_t kHighestBitRate = 100000;

template <size_t kCount>
bool IsOneOf(const int32_t (&values)[kCount], int32_t value) {
  return std::find(values, values + kCount, value) != values + kCount;
}

// Listens for content above 8 kHz, which alone is worth an internal rate of 24 kHz.
void SilkEnc_DetectSuperWideband(SilkSuperWidebandDetector* detector, const int16_t* input,
                                 int count) {
  constexpr int16_t kMa_Q13[3][3] = {{575, -948, 575}, {575, -221, 575}, {575, 104, 575}};
  constexpr int16_t kAr_Q13[3][2] = {{14613, 6868}, {12883, 7337}, {11586, 7911}};
  constexpr int kSamplesToBeSure = 7200;
  constexpr int kSpeechToGiveUpMs = 15000;

  int16_t filtered[kSilkMaxFrame];
  const int length = std::min(count, kSilkMaxFrame);
  std::copy(input, input + length, filtered);
  for (int i = 0; i < 3; ++i) {
    Silk_Biquad(filtered, kMa_Q13[i], kAr_Q13[i], detector->filter[i], filtered, length);
  }
  int32_t energy = 0;
  int shift = 0;
  SumSqrShift(&energy, &shift, filtered, length);
  if (energy > (10 * length) >> shift) {
    detector->samples_above_threshold += count;
    if (detector->samples_above_threshold > kSamplesToBeSure) detector->super_wideband_detected = 1;
  } else {
    detector->samples_above_threshold = std::max(detector->samples_above_threshold - count, 0);
  }
  if (detector->active_speech_ms > kSpeechToGiveUpMs && !detector->super_wideband_detected) {
    detector->wideband_detected = 1;
  }
}

// Fills state->input as far as the input reaches; returns the samples taken.
int TakeInput(SilkEncoderState* state, const int16_t* input, int remaining, int* status) {
  const int room = state->frame_length - state->input_fill;
  int16_t* const to = state->input + state->input_fill;
  const int internal_Hz = 1000 * state->fs_kHz;
  if (state->api_Hz == internal_Hz) {
    const int taken = std::min(room, remaining);
    std::copy(input, input + taken, to);
    state->input_fill += taken;
    return taken;
  }
  const int blocks = 100 * remaining / state->api_Hz;
  const int filled = std::min(room, 10 * blocks * state->fs_kHz);
  const int taken = filled * state->api_Hz / internal_Hz;
  *status += SilkResample(&state->resampler, to, input, taken);
  state->input_fill += filled;
  return taken;
}

}  // namespace

int SilkEnc_GetStateSize(size_t* size) {
  *size = sizeof(SilkEncoderState);
  return kSilkEncOk;
}

int SilkEnc_ResetState(SilkEncoderState* state) {
  *state = SilkEncoderState{};
  state->tables = &kSilkTables;
  state->packet_ms = 20;
  state->high_pass_smoother1 = state->high_pass_smoother2 = std::log2(70.0f);
  state->first_frame_after_reset = 1;
  SilkVadInit(&state->vad);
  state->nsq.previous_inverse_gain_Q16 = 65536;
  state->lbrr_nsq.previous_inverse_gain_Q16 = 65536;
  return kSilkEncOk;
}

int SilkEnc_Init(SilkEncoderState* state, SilkEncoderControl* control) {
  return SilkEnc_ResetState(state) + SilkEnc_QueryControl(state, control);
}

int SilkEnc_QueryControl(const SilkEncoderState* state, SilkEncoderControl* control) {
  control->api_Hz = state->api_Hz;
  control->max_internal_Hz = 1000 * state->max_internal_kHz;
  control->packet_size = state->packet_ms * state->api_Hz / 1000;
  control->bit_rate = state->target_rate;
  control->loss_percent = state->loss_percent;
  control->complexity = state->complexity;
  control->inband_fec = state->inband_fec;
  control->dtx = state->dtx;
  return kSilkEncOk;
}

int SilkEnc_Encode(SilkEncoderState* state, const SilkEncoderControl& control, const int16_t* input,
                   int32_t sample_count, uint8_t* output, int32_t* byte_count,
                   int32_t* primary_bytes) {
  if (!IsOneOf(kApiRates, control.api_Hz) || !IsOneOf(kInternalRates, control.max_internal_Hz)) {
    return kSilkEncBadRate;
  }
  const int64_t packet_ms = int64_t{1000} * control.packet_size / control.api_Hz;
  state->api_Hz = control.api_Hz;
  state->max_internal_kHz = control.max_internal_Hz / 1000;
  state->inband_fec = control.inband_fec;
  if (sample_count < 0 || int64_t{100} * sample_count % control.api_Hz != 0) {
    return kSilkEncBadSampleCount;
  }
  int status = SilkEnc_Control(state, static_cast<int>(packet_ms),
                               std::clamp(control.bit_rate, kLowestBitRate, kHighestBitRate),
                               control.loss_percent, control.dtx, control.complexity);
  if (status != kSilkEncOk) return status;
  // A packet size that arrives in the middle of a frame takes effect after it.
  if (int64_t{1000} * sample_count >
      std::min<int64_t>(packet_ms, state->packet_ms) * control.api_Hz) {
    return kSilkEncBadSampleCount;
  }
  if (std::min(control.api_Hz, control.max_internal_Hz) == 24000 &&
      !state->detector.super_wideband_detected && !state->detector.wideband_detected) {
    SilkEnc_DetectSuperWideband(&state->detector, input, sample_count);
  }

  int32_t packet_bytes = 0;
  int32_t remaining = sample_count;
  while (true) {
    const int taken = TakeInput(state, input, remaining, &status);
    input += taken;
    remaining -= taken;
    if (state->input_fill < state->frame_length) break;
    if (packet_bytes == 0) {
      packet_bytes = *byte_count;
      status = SilkEnc_EncodeFrame(state, output, &packet_bytes, primary_bytes);
    } else {
      // The packet is complete; this frame begins the next one.
      status = SilkEnc_EncodeFrame(state, output, byte_count, nullptr);
    }
    state->input_fill = 0;
    state->settings_applied = 0;
    if (remaining == 0) break;
  }
  *byte_count = state->dtx && state->in_dtx ? 0 : packet_bytes;
  return status;
}

}  // namespace OrvanRTC
