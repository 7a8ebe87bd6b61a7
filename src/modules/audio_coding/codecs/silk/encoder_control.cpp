// Turns the caller's settings into the encoder's: internal rate, complexity, quality, redundancy.
#include <algorithm>
#include <cstring>

#include "modules/audio_coding/codecs/silk/fixed_point.h"
#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/nlsf_quantizer.h"
#include "modules/audio_coding/codecs/silk/silk_encoder.h"

namespace OrvanRTC {
namespace {

// Bits (times 1000) by which the rate must have stayed short before the internal rate drops.
constexpr int32_t kRateShortfall = -30000000;

struct RateSettings {
  int fs_kHz;
  float ltp_rate_weight;
  int32_t threshold_up, threshold_down;  // bit/s
  int32_t lbrr_threshold;                // below this rate there is no redundancy
  int32_t snr_rates[8];                  // bit/s that give kHalfDecibels
};
constexpr RateSettings kRateSettings[] = {
    {8, 0.03f, 14000, 0, 9000, {0, 8000, 9000, 11000, 13000, 16000, 22000, 100000}},
    {12, 0.025f, 18000, 10000, 12000, {0, 10000, 12000, 14000, 17000, 21000, 28000, 100000}},
    {16, 0.02f, 30000, 14000, 15000, {0, 11000, 14000, 17000, 21000, 26000, 36000, 100000}},
    {24, 0.016f, INT32_MAX, 25000, 18000, {0, 13000, 16000, 19000, 25000, 32000, 46000, 100000}}};
constexpr float kHalfDecibels[8] = {19, 31, 35, 39, 43, 47, 54, 64};

const RateSettings& SettingsFor(int fs_kHz) {
  for (const RateSettings& settings : kRateSettings) {
    if (settings.fs_kHz == fs_kHz) return settings;
  }
  return kRateSettings[0];
}

int StepDown(int fs_kHz) { return fs_kHz == 24 ? 16 : fs_kHz == 16 ? 12 : 8; }
int StepUp(int fs_kHz) { return fs_kHz == 8 ? 12 : fs_kHz == 12 ? 16 : 24; }

int SilkEnc_SelectInternalRate(SilkEncoderState* state, int32_t bit_rate) {
  const int current = state->fs_kHz;
  const int highest = std::min(state->api_Hz / 1000, state->max_internal_kHz);
  if (current == 0) {
    const int wanted = bit_rate >= 25000 ? 24 : bit_rate >= 14000 ? 16 : bit_rate >= 10000 ? 12 : 8;
    return std::min(wanted, highest);
  }
  if (current > highest) return highest;

  int fs_kHz = current;
  SilkTransitionState& transition = state->transition;
  const bool speech = state->vad_flag != 0;
  if (state->api_Hz > 8000) {
    state->rate_difference =
        std::min(AddSaturated(state->rate_difference,
                              state->packet_ms * (bit_rate - state->rate_threshold_down)),
                 0);
    // Switches wait for a pause, where nobody hears them.
    if (!speech) {
      const int wideband_kHz = state->detector.wideband_detected ? current : 0;
      if (transition.frame_number == 0 &&
          (state->rate_difference <= kRateShortfall || wideband_kHz == 24)) {
        transition.frame_number = 1;
        transition.mode = 0;
      } else if (transition.frame_number >= kSilkTransitionDownFrames && transition.mode == 0) {
        transition.frame_number = 0;
        state->rate_difference = 0;
        fs_kHz = StepDown(current);
      }
      if (1000 * current < state->api_Hz && bit_rate >= state->rate_threshold_up &&
          wideband_kHz < 16 && StepUp(current) <= state->max_internal_kHz &&
          transition.frame_number == 0) {
        transition.mode = 1;
        state->rate_difference = 0;
        fs_kHz = StepUp(current);
      }
    }
  }
  if (transition.mode == 1 && transition.frame_number >= kSilkTransitionUpFrames && !speech) {
    transition.frame_number = 0;
    std::fill(transition.filter, transition.filter + 2, 0);
  }
  return fs_kHz;
}

// Brings the buffered signal to the new rate, by way of the API rate, so that the analysis goes on
// without a gap and the input resampler starts with a settled history.
int CarryAnalysisBufferOver(SilkEncoderState* state, int fs_kHz) {
  constexpr int kLongest = 45 * 48 + 64;  // 45 ms, and what batches round up
  int16_t buffered[45 * 24];
  int16_t at_api_rate[kLongest] = {};
  int16_t resampled[kLongest] = {};
  const int length = 45 * state->fs_kHz;
  SilkFloatToInt16(buffered, state->analysis, length);

  SilkResamplerState to_api_rate;
  int status = SilkResamplerInit(&to_api_rate, 1000 * state->fs_kHz, state->api_Hz);
  status += SilkResample(&to_api_rate, at_api_rate, buffered, length);
  status += SilkResamplerInit(&state->resampler, state->api_Hz, 1000 * fs_kHz);
  status += SilkResample(&state->resampler, resampled, at_api_rate,
                         length * state->api_Hz / (1000 * state->fs_kHz));
  SilkInt16ToFloat(state->analysis, resampled, 45 * fs_kHz);
  return status;
}

int SilkEnc_SetupResamplers(SilkEncoderState* state, int fs_kHz) {
  if (fs_kHz == state->fs_kHz && state->api_Hz == state->previous_api_Hz) return kSilkEncOk;
  const int status = state->fs_kHz == 0
                         ? SilkResamplerInit(&state->resampler, state->api_Hz, 1000 * fs_kHz)
                         : CarryAnalysisBufferOver(state, fs_kHz);
  state->previous_api_Hz = state->api_Hz;
  return status;
}

void SilkEnc_SetupSampleRate(SilkEncoderState* state, int fs_kHz) {
  if (fs_kHz == state->fs_kHz) return;
  state->noise_shaping = {};
  state->noise_shaping.last_gain_index = 1;
  state->prefilter = {};
  state->prefilter.previous_lag = 100;
  state->prediction = {};
  state->nsq = {};
  state->nsq.previous_lag = 100;
  state->nsq.previous_inverse_gain_Q16 = 65536;
  std::memset(state->lbrr_nsq.output, 0, sizeof(state->lbrr_nsq.output));
  state->lbrr_nsq.previous_inverse_gain_Q16 = 65536;
  for (SilkLbrrSlot& slot : state->lbrr_ring) slot = {};
  std::fill(state->transition.filter, state->transition.filter + 2, 0);
  state->transition.frame_number = state->transition.mode == 1 ? 1 : 0;

  state->input_fill = 0;
  state->frames_in_packet = 0;
  state->packet_bytes = 0;
  state->oldest_lbrr_slot = 0;
  state->target_rate = 0;  // has the coding quality computed anew
  state->previous_lag = 100;
  state->previous_signal_type = kSilkUnvoiced;
  state->first_frame_after_reset = 1;

  const RateSettings& settings = SettingsFor(fs_kHz);
  state->fs_kHz = fs_kHz;
  state->frame_length = 20 * fs_kHz;
  state->subframe_length = 5 * fs_kHz;
  state->pitch_lookahead = 2 * fs_kHz;
  state->pitch_window = 24 * fs_kHz;
  state->ltp_rate_weight = settings.ltp_rate_weight;
  state->rate_threshold_up = settings.threshold_up;
  state->rate_threshold_down = settings.threshold_down;
  state->lpc_order = fs_kHz == 8 ? 10 : 16;
  for (int type : {kSilkVoiced, kSilkUnvoiced}) {
    state->nlsf_codebooks[type] = GetSilkNlsfCodebook(*state->tables, state->lpc_order, type);
    SilkFillFloatNlsfCodebook(&state->float_codebooks[type], state->nlsf_codebooks[type]);
  }
}

int SilkEnc_SetupComplexity(SilkEncoderState* state, int complexity) {
  struct Settings {
    float pitch_threshold;
    int whitening_order, shaping_order, shaping_lookahead_ms, delayed_decision_states;
    int interpolate_nlsf, low_complexity_ltp, nlsf_survivors, warping_Q16;
  };
  constexpr Settings kSettings[3] = {{0.8f, 6, 8, 3, 1, 0, 1, 2, 0},
                                     {0.75f, 12, 12, 5, 2, 0, 0, 4, 983},
                                     {0.7f, 16, 16, 5, 4, 1, 0, 16, 983}};
  int status = kSilkEncOk;
  if (complexity < 0 || complexity > 2) {
    status = kSilkEncBadComplexity;
    complexity = state->complexity;
  }
  const Settings& settings = kSettings[complexity];
  state->complexity = complexity;
  state->pitch_complexity = complexity;
  state->pitch_threshold_Q16 = SilkRoundToInt(settings.pitch_threshold * 65536.0f);
  state->whitening_order = std::min(settings.whitening_order, state->lpc_order);
  state->shaping_order = settings.shaping_order;
  state->shaping_lookahead = settings.shaping_lookahead_ms * state->fs_kHz;
  state->shaping_window = state->subframe_length + 2 * state->shaping_lookahead;
  state->delayed_decision_states = settings.delayed_decision_states;
  state->interpolate_nlsf = settings.interpolate_nlsf;
  state->low_complexity_ltp = settings.low_complexity_ltp;
  state->nlsf_survivors = settings.nlsf_survivors;
  state->warping_Q16 = settings.warping_Q16 * state->fs_kHz;
  return status;
}

void SilkEnc_SetupTargetRate(SilkEncoderState* state, int32_t bit_rate) {
  if (bit_rate == state->target_rate) return;
  state->target_rate = bit_rate;
  const int32_t* rates = SettingsFor(state->fs_kHz).snr_rates;
  int k = 1;
  while (k < 7 && bit_rate > rates[k]) ++k;
  const float position =
      static_cast<float>(bit_rate - rates[k - 1]) / static_cast<float>(rates[k] - rates[k - 1]);
  state->coding_snr_dB =
      0.5f * (kHalfDecibels[k - 1] + position * (kHalfDecibels[k] - kHalfDecibels[k - 1]));
}

int SilkEnc_SetupLbrr(SilkEncoderState* state) {
  const bool affordable = state->target_rate >= SettingsFor(state->fs_kHz).lbrr_threshold;
  if (affordable) state->lbrr_gain_increase = std::max(8 - state->loss_percent / 2, 0);
  state->lbrr_enabled = state->inband_fec != 0 && affordable && state->loss_percent > 1;
  state->fec_snr_compensation_dB =
      state->lbrr_enabled ? 6.0f - 0.5f * static_cast<float>(state->lbrr_gain_increase) : 0.0f;
  return state->inband_fec < 0 || state->inband_fec > 1 ? kSilkEncBadInbandFec : kSilkEncOk;
}

}  // namespace

int SilkEnc_Control(SilkEncoderState* state, int packet_ms, int32_t bit_rate, int loss_percent,
                    int dtx, int complexity) {
  if (state->settings_applied) {
    if (state->api_Hz != state->previous_api_Hz && state->fs_kHz > 0) {
      return SilkEnc_SetupResamplers(state, state->fs_kHz);
    }
    return kSilkEncOk;
  }
  const int fs_kHz = SilkEnc_SelectInternalRate(state, bit_rate);
  int status = SilkEnc_SetupResamplers(state, fs_kHz);
  if (packet_ms % 20 != 0 || packet_ms < 20 || packet_ms > 100) {
    status += kSilkEncBadPacketSize;
  } else if (packet_ms != state->packet_ms) {
    state->packet_ms = packet_ms;
    for (SilkLbrrSlot& slot : state->lbrr_ring) slot.usage = 0;
  }
  SilkEnc_SetupSampleRate(state, fs_kHz);
  status += SilkEnc_SetupComplexity(state, complexity);
  SilkEnc_SetupTargetRate(state, bit_rate);
  if (loss_percent < 0 || loss_percent > 100) status = kSilkEncBadLoss;
  state->loss_percent = loss_percent;
  status += SilkEnc_SetupLbrr(state);
  state->dtx = dtx;
  state->settings_applied = 1;
  return dtx < 0 || dtx > 1 ? kSilkEncBadDtx : status;
}

}  // namespace OrvanRTC
