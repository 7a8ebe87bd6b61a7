// Turns the caller's settings into the core encoder's: internal rate, complexity, quality,
// redundancy.
#include <algorithm>
#include <iterator>

#include "modules/audio_coding/codecs/silk/fixed_point.h"
#include "modules/audio_coding/codecs/zelk/core_encoder.h"

namespace OrvanRTC {
namespace {

// Bits (times 1000) by which the rate must have stayed short before the internal rate drops.
constexpr int32_t kRateShortfall = -30000000;

struct RateSettings {
  int fs_kHz;
  int32_t ltp_rate_weight_Q8;
  int32_t threshold_up, threshold_down;  // bit/s
  int32_t lbrr_threshold;                // below this rate there is no redundancy
  int32_t lbrr_pulse_threshold;          // up to this rate redundant copies have no pulses
  int32_t snr_rates[8];                  // bit/s that give kHalfDecibels
};
// The rows must stay in ascending order of rate, since NextRate steps from row to row.
constexpr RateSettings kRateSettings[] = {
    {8, 8, 14000, 0, 9000, 13500, {0, 8000, 9000, 11000, 13000, 16000, 22000, 100000}},
    {12, 6, 18000, 10000, 12000, 15500, {0, 10000, 12000, 14000, 17000, 21000, 28000, 100000}},
    {16, 5, 30000, 14000, 15000, 17500, {0, 11000, 14000, 17000, 21000, 26000, 36000, 100000}},
    {24, 4, INT32_MAX, 25000, 18000, 19500, {0, 13000, 16000, 19000, 25000, 32000, 46000, 100000}}};
constexpr int32_t kHalfDecibels[8] = {19, 31, 35, 39, 43, 47, 54, 64};

const RateSettings& SettingsFor(int fs_kHz) {
  // The search leaves out the last row, so a rate that matches none of the others gets the 24 kHz
  // settings.
  return *std::find_if(std::begin(kRateSettings), std::end(kRateSettings) - 1,
                       [fs_kHz](const RateSettings& row) { return row.fs_kHz == fs_kHz; });
}

// The next internal rate below or above; the outermost ones stay.
int NextRate(int fs_kHz, int direction) {
  const int row = static_cast<int>(&SettingsFor(fs_kHz) - kRateSettings) + direction;
  return kRateSettings[std::clamp(row, 0, 3)].fs_kHz;
}

// Switches wait for a pause, where nobody hears them.
int SwitchInPause(ZelkCoreEncoderState* state, int32_t bit_rate) {
  // A step down takes two stages: the low-pass first narrows over many frames at the old rate, and
  // the rate drops only when the counter has reached its end. A step up changes the rate at once
  // and lets the low-pass widen afterwards.
  SilkTransitionState& transition = state->transition;
  const int current = state->fs_kHz;
  const int wideband_kHz = state->detector.wideband_detected ? current : 0;
  int fs_kHz = current;
  // Starts the narrowing, either because the bit rate has been short for long enough or because
  // wideband was detected at 24 kHz. Frame number 1 switches the filter on.
  if (transition.frame_number == 0 &&
      (state->rate_difference <= kRateShortfall || wideband_kHz == 24)) {
    transition = {{}, 1, 0};
  } else if (transition.frame_number >= kSilkTransitionDownFrames && transition.mode == 0) {
    transition.frame_number = 0;
    state->rate_difference = 0;
    fs_kHz = NextRate(current, -1);
  }
  // Goes up only with no transition under way, and only if the API rate, the bit rate and the
  // caller's limit all leave room for the next rate. Detected wideband at 16 kHz also forbids it.
  if (1000 * current < state->api_Hz && bit_rate >= state->rate_threshold_up && wideband_kHz < 16 &&
      NextRate(current, 1) <= state->max_internal_kHz && transition.frame_number == 0) {
    // Only the mode is set here; ZelkEnc_SetupSampleRate starts the counter when it takes over the
    // new rate.
    transition.mode = 1;
    state->rate_difference = 0;
    fs_kHz = NextRate(current, 1);
  }
  return fs_kHz;
}

int ZelkEnc_SelectInternalRate(ZelkCoreEncoderState* state, int32_t bit_rate) {
  const int highest = std::min(state->api_Hz / 1000, state->max_internal_kHz);
  // On the first call nothing has been coded, so the bit rate alone picks the rate, within the
  // limits: 14000 bit/s asks for 16 kHz, but an API rate of 8000 Hz holds it to 8.
  if (state->fs_kHz == 0) {
    const int wanted = bit_rate >= 25000 ? 24 : bit_rate >= 14000 ? 16 : bit_rate >= 10000 ? 12 : 8;
    return std::min(wanted, highest);
  }
  // A limit that has fallen below the current rate applies at once, without a pause or a narrowing
  // filter.
  if (state->fs_kHz > highest) return highest;

  int fs_kHz = state->fs_kHz;
  const bool pause = state->vad_flag == 0;
  if (state->api_Hz > 8000) {
    // Milliseconds times bit/s gives thousandths of a bit. With 20 ms packets and 1500 bit/s too
    // little, each update adds -30000, so the shortfall is reached after 1000 updates.
    const int32_t surplus = state->packet_ms * (bit_rate - state->rate_threshold_down);
    // Capped at 0, so that a good spell pays back an earlier shortage but builds up no credit
    // against a later one.
    state->rate_difference = std::min(AddSaturated(state->rate_difference, surplus), 0);
    if (pause) fs_kHz = SwitchInPause(state, bit_rate);
  }
  SilkTransitionState& transition = state->transition;
  // The widening has run its course: frame number 0 turns the filter into a plain copy, and a new
  // transition may begin.
  if (pause && transition.mode == 1 && transition.frame_number >= kSilkTransitionUpFrames) {
    transition = {{}, 0, 1};
  }
  return fs_kHz;
}

// Brings the buffered signal to the new rate, by way of the API rate, so that the analysis goes on
// without a gap and the input resampler starts with a settled history.
int CarryAnalysisBufferOver(ZelkCoreEncoderState* state, int fs_kHz) {
  // The 45 ms are the buffer's 20 ms of history, the 20 ms frame and 5 ms of look-ahead; 48 is the
  // number of samples a millisecond at 48 kHz.
  constexpr int kLongest = 45 * 48 + 64;  // 45 ms, and what batches round up
  int16_t at_api_rate[kLongest] = {};
  int16_t resampled[kLongest] = {};
  const int length = 45 * state->fs_kHz;
  SilkResamplerState to_api_rate;
  int status = SilkResamplerInit(&to_api_rate, 1000 * state->fs_kHz, state->api_Hz);
  status += SilkResample(&to_api_rate, at_api_rate, state->analysis, length);
  // Sets up the encoder's own input resampler, not a temporary one: running the old signal through
  // it fills the history that the next input continues from.
  status += SilkResamplerInit(&state->resampler, state->api_Hz, 1000 * fs_kHz);
  status += SilkResample(&state->resampler, resampled, at_api_rate,
                         length * state->api_Hz / (1000 * state->fs_kHz));
  std::copy_n(resampled, 45 * fs_kHz, state->analysis);
  return status;
}

// Must run before ZelkEnc_SetupSampleRate, because state->fs_kHz still has to tell the rate of the
// buffered signal. On the first call it is 0 and there is nothing to carry over. A changed API
// rate alone also leads here.
int ZelkEnc_SetupResamplers(ZelkCoreEncoderState* state, int fs_kHz) {
  if (fs_kHz == state->fs_kHz && state->api_Hz == state->previous_api_Hz) return kSilkEncOk;
  state->previous_api_Hz = state->api_Hz;
  if (state->fs_kHz != 0) return CarryAnalysisBufferOver(state, fs_kHz);
  return SilkResamplerInit(&state->resampler, state->api_Hz, 1000 * fs_kHz);
}

void ZelkEnc_SetupSampleRate(ZelkCoreEncoderState* state, int fs_kHz) {
  if (fs_kHz == state->fs_kHz) return;
  // Filter memories, lags and predictors belong to the old rate and start afresh. The analysis
  // buffer is left alone, as it has already been converted.
  state->noise_shaping = {};
  state->noise_shaping.last_gain_index = 1;
  state->prefilter = {};
  state->prefilter.previous_lag = 100;
  state->prediction = {};
  state->nsq = {};
  state->nsq.previous_lag = 100;
  state->nsq.previous_inverse_gain_Q16 = 65536;
  state->lbrr_nsq = state->nsq;
  state->lbrr_ring[0] = state->lbrr_ring[1] = {};
  // The mode doubles as the frame number: after a step up, mode 1 starts the widening at frame 1;
  // after a step down, mode 0 leaves the filter off.
  state->transition = {{}, state->transition.mode, state->transition.mode};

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
  state->ltp_rate_weight_Q8 = settings.ltp_rate_weight_Q8;
  state->lbrr_pulse_threshold = settings.lbrr_pulse_threshold;
  state->rate_threshold_up = settings.threshold_up;
  state->rate_threshold_down = settings.threshold_down;
  state->lpc_order = fs_kHz == 8 ? 10 : 16;
  for (int type : {kSilkVoiced, kSilkUnvoiced}) {
    state->nlsf_codebooks[type] = GetSilkNlsfCodebook(*state->tables, state->lpc_order, type);
  }
}

int ZelkEnc_SetupComplexity(ZelkCoreEncoderState* state, int complexity, int warping) {
  struct Settings {
    int pitch_threshold_Q16;
    int whitening_order, shaping_order, shaping_lookahead_ms, delayed_decision_states;
    int interpolate_nlsf, low_complexity_ltp, nlsf_survivors;
  };
  constexpr Settings kSettings[3] = {{52429, 6, 8, 3, 1, 0, 1, 2},
                                     {49152, 12, 12, 5, 2, 0, 0, 4},
                                     {45875, 16, 16, 5, 4, 1, 0, 16}};
  const bool valid = complexity >= 0 && complexity <= 2;
  // An invalid value keeps the complexity in force, and everything derived from it is still set up
  // before the error is returned.
  if (!valid) complexity = state->complexity;
  const Settings& settings = kSettings[complexity];
  state->complexity = complexity;
  state->pitch_threshold_Q16 = settings.pitch_threshold_Q16;
  // Never above the prediction order: at 8 kHz, where that is 10, the orders 12 and 16 both become
  // 10.
  state->whitening_order = std::min(settings.whitening_order, state->lpc_order);
  state->shaping_order = settings.shaping_order;
  // Needs the new fs_kHz, so the sample rate is set up first: 5 ms at 16 kHz are 80 samples.
  state->shaping_lookahead = settings.shaping_lookahead_ms * state->fs_kHz;
  state->delayed_decision_states = settings.delayed_decision_states;
  state->interpolate_nlsf = settings.interpolate_nlsf;
  state->low_complexity_ltp = settings.low_complexity_ltp;
  state->nlsf_survivors = settings.nlsf_survivors;
  // The warping grows with the rate: 983 * 16 = 15728, about 0.24 in Q16. The lowest complexity
  // warps only on request.
  state->warping_Q16 = complexity > 0 || warping != 0 ? 983 * state->fs_kHz : 0;
  return valid ? kSilkEncOk : kSilkEncBadComplexity;
}

void ZelkEnc_SetupTargetRate(ZelkCoreEncoderState* state, int32_t bit_rate) {
  if (bit_rate == state->target_rate) return;
  state->target_rate = bit_rate;
  const int32_t* const rates = SettingsFor(state->fs_kHz).snr_rates;
  int k = 1;
  while (k < 7 && bit_rate >= rates[k]) ++k;
  // Interpolates between two points of the table. 20000 bit/s at 16 kHz lies between 17000 and
  // 21000, so the position is 48 of 64 and the SNR 39 * 64 + 48 * 4 = 2688, which is 21 dB in Q7.
  // Half decibels times 64 are decibels in Q7.
  const int32_t position_Q6 = ((bit_rate - rates[k - 1]) << 6) / (rates[k] - rates[k - 1]);
  state->coding_snr_Q7 =
      (kHalfDecibels[k - 1] << 6) + position_Q6 * (kHalfDecibels[k] - kHalfDecibels[k - 1]);
}

int ZelkEnc_SetupLbrr(ZelkCoreEncoderState* state) {
  const bool affordable = state->target_rate >= SettingsFor(state->fs_kHz).lbrr_threshold;
  // The more packets are lost, the less the copy's gain is raised: 7 steps at 2 percent, 3 at 10,
  // none from 16 on.
  if (affordable) state->lbrr_gain_increase = std::max(8 - state->loss_percent / 2, 0);
  state->lbrr_enabled = state->inband_fec != 0 && affordable && state->loss_percent > 1;
  // Falls as the gain increase rises: 3 steps leave 1536 - 384 = 1152, or 4.5 in Q8.
  state->fec_snr_compensation_Q8 = state->lbrr_enabled ? 1536 - 128 * state->lbrr_gain_increase : 0;
  return state->inband_fec < 0 || state->inband_fec > 1 ? kSilkEncBadInbandFec : kSilkEncOk;
}

}  // namespace

int ZelkEnc_Control(ZelkCoreEncoderState* state, int packet_ms, int32_t bit_rate, int loss_percent,
                    int dtx, int complexity, int warping) {
  // With the settings already applied, only a change of the API rate still needs work; the
  // internal rate stays as it is.
  if (state->settings_applied) return ZelkEnc_SetupResamplers(state, state->fs_kHz);

  const int fs_kHz = ZelkEnc_SelectInternalRate(state, bit_rate);
  int status = ZelkEnc_SetupResamplers(state, fs_kHz);
  // Accepts 20, 40, 60, 80 and 100 ms; with anything else the previous packet length stays in
  // force.
  if (packet_ms % 20 != 0 || packet_ms < 20 || packet_ms > 100) {
    status += kSilkEncBadPacketSize;
  } else if (packet_ms != state->packet_ms) {
    state->packet_ms = packet_ms;
    for (SilkLbrrSlot& slot : state->lbrr_ring) slot.usage = 0;
  }
  // From here on the order matters: complexity and target rate read the new fs_kHz, and the
  // redundancy reads the target rate and the loss.
  ZelkEnc_SetupSampleRate(state, fs_kHz);
  status += ZelkEnc_SetupComplexity(state, complexity, warping);
  ZelkEnc_SetupTargetRate(state, bit_rate);
  if (loss_percent < 0 || loss_percent > 100) status = kSilkEncBadLoss;
  state->loss_percent = loss_percent;
  status += ZelkEnc_SetupLbrr(state);
  state->dtx = dtx;
  state->settings_applied = 1;
  return dtx < 0 || dtx > 1 ? kSilkEncBadDtx : status;
}

}  // namespace OrvanRTC
