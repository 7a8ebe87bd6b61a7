#include "modules/audio_coding/codecs/zelk/core_encoder.h"

#include <algorithm>
#include <iterator>

#include "modules/audio_coding/codecs/silk/integer_routines.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kApiRates[] = {8000, 12000, 16000, 24000, 32000, 44100, 48000};
constexpr int32_t kInternalRates[] = {8000, 12000, 16000, 24000};
constexpr int32_t kLowestBitRate = 5000;
constexpr int32_t kHighestBitRate = 100000;
constexpr int32_t kLog70Hz_Q15 = 200844;

// Listens for content above 8 kHz, which alone is worth an internal rate of 24 kHz.
void ZelkEnc_DetectSuperWideband(SilkSuperWidebandDetector* detector, const int16_t* input,
                                 int count) {
  constexpr int16_t kMa_Q13[3][3] = {{575, -948, 575}, {575, -221, 575}, {575, 104, 575}};
  constexpr int16_t kAr_Q13[3][2] = {{14613, 6868}, {12883, 7337}, {11586, 7911}};
  constexpr int kSamplesToBeSure = 7200;
  constexpr int kSpeechToGiveUpMs = 15000;

  int16_t filtered[kZelkMaxFrame];
  const int length = std::min(count, kZelkMaxFrame);
  std::copy_n(input, length, filtered);
  for (int i = 0; i < 3; ++i) {
    Silk_Biquad(filtered, kMa_Q13[i], kAr_Q13[i], detector->filter[i], filtered, length);
  }
  int32_t energy = 0;
  int shift = 0;
  SumSqrShift(&energy, &shift, filtered, length);
  if (energy > (10 * length) >> shift) {
    detector->samples_above_threshold += count;
    detector->super_wideband_detected |= detector->samples_above_threshold > kSamplesToBeSure;
  } else {
    detector->samples_above_threshold = std::max(detector->samples_above_threshold - count, 0);
  }
  detector->wideband_detected |=
      detector->active_speech_ms > kSpeechToGiveUpMs && !detector->super_wideband_detected;
}

// Fills state->input as far as the input reaches; returns the samples taken.
int TakeInput(ZelkCoreEncoderState* state, const int16_t* input, int remaining, int* status) {
  const int internal_Hz = 1000 * state->fs_kHz;
  const int blocks = 100 * remaining / state->api_Hz;
  const int filled = std::min(state->frame_length - state->input_fill, 10 * blocks * state->fs_kHz);
  const int taken = filled * state->api_Hz / internal_Hz;
  int16_t* const to = state->input + state->input_fill;
  if (state->api_Hz == internal_Hz) {
    std::copy_n(input, taken, to);
  } else {
    *status += SilkResample(&state->resampler, to, input, taken);
  }
  state->input_fill += filled;
  return taken;
}

}  // namespace

int ZelkEnc_GetStateSize(int32_t* size) {
  *size = sizeof(ZelkCoreEncoderState);
  return kSilkEncOk;
}

int ZelkEnc_ResetState(ZelkCoreEncoderState* state) {
  *state = {};
  state->tables = &kSilkTables;
  state->packet_ms = 20;
  state->high_pass_smoother1_Q15 = state->high_pass_smoother2_Q15 = kLog70Hz_Q15;
  state->first_frame_after_reset = 1;
  SilkVadInit(&state->vad);
  state->nsq.previous_inverse_gain_Q16 = state->lbrr_nsq.previous_inverse_gain_Q16 = 65536;
  return kSilkEncOk;
}

int ZelkEnc_Init(ZelkCoreEncoderState* state, ZelkEncoderControl* control) {
  return ZelkEnc_ResetState(state) + ZelkEnc_QueryControl(state, control);
}

int ZelkEnc_QueryControl(const ZelkCoreEncoderState* state, ZelkEncoderControl* control) {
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

int ZelkEnc_Encode(ZelkCoreEncoderState* state, const ZelkEncoderControl& control,
                   const int16_t* input, int32_t sample_count, uint8_t* output, int16_t* byte_count,
                   int16_t* dtx_refresh) {
  const auto is_one_of = [](const auto& rates, int32_t rate) {
    return std::find(std::begin(rates), std::end(rates), rate) != std::end(rates);
  };
  if (!is_one_of(kApiRates, control.api_Hz) ||
      !is_one_of(kInternalRates, control.max_internal_Hz)) {
    return kSilkEncBadRate;
  }
  const int64_t packet_ms = int64_t{1000} * control.packet_size / control.api_Hz;
  state->api_Hz = control.api_Hz;
  state->max_internal_kHz = control.max_internal_Hz / 1000;
  state->inband_fec = control.inband_fec;
  if (sample_count < 0 || int64_t{100} * sample_count % control.api_Hz != 0) {
    return kSilkEncBadSampleCount;
  }
  int status = ZelkEnc_Control(state, static_cast<int>(packet_ms),
                               std::clamp(control.bit_rate, kLowestBitRate, kHighestBitRate),
                               control.loss_percent, control.dtx, control.complexity,
                               control.complexity < 1 ? control.warping : 1);
  if (status != kSilkEncOk) return status;
  // A packet size that arrives in the middle of a frame takes effect after it.
  if (int64_t{1000} * sample_count >
      std::min<int64_t>(packet_ms, state->packet_ms) * control.api_Hz) {
    return kSilkEncBadSampleCount;
  }
  if (std::min(control.api_Hz, control.max_internal_Hz) == 24000 &&
      !state->detector.super_wideband_detected && !state->detector.wideband_detected) {
    ZelkEnc_DetectSuperWideband(&state->detector, input, sample_count);
  }

  int16_t packet_bytes = 0;
  for (int32_t remaining = sample_count; remaining > 0;) {
    const int taken = TakeInput(state, input, remaining, &status);
    input += taken;
    remaining -= taken;
    if (state->input_fill < state->frame_length) break;
    // A frame that follows a complete packet begins the next one and writes nothing.
    int16_t frame_bytes = *byte_count;
    status = ZelkEnc_EncodeFrame(state, output, &frame_bytes, dtx_refresh);
    if (packet_bytes == 0) packet_bytes = frame_bytes;
    state->input_fill = 0;
    state->settings_applied = 0;
  }
  *byte_count = state->dtx && state->in_dtx ? int16_t{0} : packet_bytes;
  return status;
}

}  // namespace OrvanRTC
