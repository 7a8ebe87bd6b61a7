// Turns the caller's settings into the encoder's: internal rate, complexity, quality, redundancy.
#include <algorithm>
#include <iterator>

#include "modules/audio_coding/codecs/silk/encoder_base.h"
#include "modules/audio_coding/codecs/silk/fixed_point.h"

namespace OrvanRTC {
namespace {

// BitRate() holds each requested rate between these limits, so the target rate is never 0 when the
// frame encoder divides by it.
constexpr int32_t kLowestBitRate = 5000;
constexpr int32_t kHighestBitRate = 100000;
// Bits (times 1000) by which the rate must have stayed short before the internal rate drops.
constexpr int32_t kRateShortfall = -30000000;

// One row for each internal rate. A rate of at least threshold_up allows a step up in a pause;
// time spent below threshold_down adds to the shortfall that leads to a step down.
struct RateSettings {
  int fs_kHz;
  int32_t threshold_up, threshold_down;  // bit/s
  int32_t lbrr_threshold;                // below this rate there is no redundancy
  int32_t snr_rates[8];                  // bit/s that give kHalfDecibels
};
// NextRate() moves by index, so the rows must stay in ascending order. The thresholds overlap to
// keep the rate from flapping: 8 kHz is left at 14000 bit/s, but 12 kHz builds up a shortfall only
// below 10000. The 0 and the INT32_MAX close the two ends.
constexpr RateSettings kRateSettings[] = {
    {8, 14000, 0, 9000, {0, 8000, 9000, 11000, 13000, 16000, 22000, 100000}},
    {12, 18000, 10000, 12000, {0, 10000, 12000, 14000, 17000, 21000, 28000, 100000}},
    {16, 30000, 14000, 15000, {0, 11000, 14000, 17000, 21000, 26000, 36000, 100000}},
    {24, INT32_MAX, 25000, 18000, {0, 13000, 16000, 19000, 25000, 32000, 46000, 100000}}};
constexpr int32_t kHalfDecibels[8] = {19, 31, 35, 39, 43, 47, 54, 64};

const RateSettings& SettingsFor(int fs_kHz) {
  // The search stops one row early, so a rate that matches nothing gives the 24 kHz row and the
  // result can always be dereferenced.
  return *std::find_if(std::begin(kRateSettings), std::end(kRateSettings) - 1,
                       [fs_kHz](const RateSettings& row) { return row.fs_kHz == fs_kHz; });
}

// The next internal rate below or above; the outermost ones stay.
int NextRate(int fs_kHz, int direction) {
  // SettingsFor() returns a reference into the table itself, which makes this subtraction a row
  // number. From 8 kHz downwards it gives -1, which the clamp turns back into row 0.
  const int row = static_cast<int>(&SettingsFor(fs_kHz) - kRateSettings) + direction;
  return kRateSettings[std::clamp(row, 0, 3)].fs_kHz;
}

int32_t BitRate(const SilkEncoderControl& control) {
  return std::clamp(control.bit_rate, kLowestBitRate, kHighestBitRate);
}

// Switches wait for a pause, where nobody hears them.
int SwitchInPause(SilkEncoderBase* state, int32_t bit_rate) {
  SilkTransitionState& transition = state->transition;
  const int current = state->fs_kHz;
  // Stays 0 until the detector has given up on content above 8 kHz. After that, 24 kHz is left
  // whatever the bit rate, and the test for less than 16 below keeps 16 kHz from going up again.
  const int wideband_kHz = state->detector.wideband_detected ? current : 0;
  int fs_kHz = current;
  if (transition.frame_number == 0 &&
      (state->rate_difference <= kRateShortfall || wideband_kHz == 24)) {
    // Starts the fade down at frame 1 in mode 0. The internal rate itself stays until enough
    // frames of the fade have been counted.
    transition = {{}, 1, 0};
  } else if (transition.frame_number >= kSilkTransitionDownFrames && transition.mode == 0) {
    // The fade is over, so the rate can drop. The shortfall is cleared as well, or it would start
    // the next step down at once.
    transition.frame_number = 0;
    state->rate_difference = 0;
    fs_kHz = NextRate(current, -1);
  }
  if (1000 * current < state->api_Hz && bit_rate >= SettingsFor(current).threshold_up &&
      wideband_kHz < 16 && NextRate(current, 1) <= state->max_internal_kHz &&
      transition.frame_number == 0) {
    // Going up, the switch comes first and the fade after it: SilkEnc_SetupSampleRate() sees mode
    // 1 and starts the frame count at 1.
    transition.mode = 1;
    state->rate_difference = 0;
    fs_kHz = NextRate(current, 1);
  }
  return fs_kHz;
}

// Reads fs_kHz and lpc_order, so the sample rate must be set up before. A complexity out of range
// is reported, but the last valid one stays and its settings are still worked out for the present
// rate.
int SetupComplexity(SilkEncoderBase* state, int complexity, bool warping) {
  struct Settings {
    int pitch_threshold_Q16;
    int whitening_order, shaping_order, shaping_lookahead_ms, delayed_decision_states;
    int interpolate_nlsf, low_complexity_ltp, nlsf_survivors;
  };
  constexpr Settings kSettings[3] = {{52429, 6, 8, 3, 1, 0, 1, 2},
                                     {49152, 12, 12, 5, 2, 0, 0, 4},
                                     {45875, 16, 16, 5, 4, 1, 0, 16}};
  const bool valid = complexity >= 0 && complexity <= 2;
  if (valid) state->complexity = complexity;
  const Settings& settings = kSettings[state->complexity];
  state->pitch_threshold_Q16 = settings.pitch_threshold_Q16;
  // At 8 kHz the predictor has order 10, which caps the 12 and 16 of the higher complexities.
  state->whitening_order = std::min(settings.whitening_order, state->lpc_order);
  state->shaping_order = settings.shaping_order;
  // Milliseconds times kHz gives samples: 5 ms at 16 kHz are 80.
  state->shaping_lookahead = settings.shaping_lookahead_ms * state->fs_kHz;
  state->delayed_decision_states = settings.delayed_decision_states;
  state->interpolate_nlsf = settings.interpolate_nlsf;
  state->low_complexity_ltp = settings.low_complexity_ltp;
  state->nlsf_survivors = settings.nlsf_survivors;
  // 983 is about 0.015 in Q16, so warping grows with the rate: 16 kHz gives 15728, about 0.24.
  // Complexity 0 has none unless the caller asks for it.
  state->warping_Q16 = state->complexity > 0 || warping ? 983 * state->fs_kHz : 0;
  return valid ? kSilkEncOk : kSilkEncBadComplexity;
}

int SetupLbrr(SilkEncoderBase* state) {
  const bool affordable = state->target_rate >= SettingsFor(state->fs_kHz).lbrr_threshold;
  state->lbrr_enabled = state->inband_fec != 0 && affordable && state->loss_percent > 1;
  // The less loss, the more the gain index of the copy is raised: 2 percent gives 7, 10 percent
  // gives 3, and from 16 percent on it is 0.
  state->lbrr_gain_increase = std::max(8 - state->loss_percent / 2, 0);
  return state->inband_fec < 0 || state->inband_fec > 1 ? kSilkEncBadInbandFec : kSilkEncOk;
}

}  // namespace

// The product is 64 bits wide so that a large packet size cannot overflow it. The API rate must
// have passed SilkEnc_BeginCall(), since a zero would divide here.
int SilkEnc_PacketMs(const SilkEncoderControl& control) {
  return static_cast<int>(int64_t{1000} * control.packet_size / control.api_Hz);
}

// Must come before SilkEnc_SetupSampleRate(), which looks up its codebooks through `tables`. The
// 20 ms stay in force if the first packet size is refused.
void SilkEnc_ResetBase(SilkEncoderBase* state) {
  state->tables = &kSilkTables;
  state->packet_ms = 20;
  SilkVadInit(&state->vad);
}

// Reports what is in force, not what was asked for: the bit rate is the clamped one, and a refused
// packet size or complexity shows the value kept instead.
void SilkEnc_QueryControl(const SilkEncoderBase& state, SilkEncoderControl* control) {
  control->api_Hz = state.api_Hz;
  control->max_internal_Hz = 1000 * state.max_internal_kHz;
  control->packet_size = state.packet_ms * state.api_Hz / 1000;
  control->bit_rate = state.target_rate;
  control->loss_percent = state.loss_percent;
  control->complexity = state.complexity;
  control->inband_fec = state.inband_fec;
  control->dtx = state.dtx;
}

int SilkEnc_SelectInternalRate(SilkEncoderBase* state, const SilkEncoderControl& control) {
  // Settings are frozen from SilkEnc_ApplySettings() until SilkEnc_WriteFrame() clears the flag,
  // so the rate cannot change while a frame is still being filled.
  if (state->settings_applied) return state->fs_kHz;
  const int32_t bit_rate = BitRate(control);
  const int highest = std::min(state->api_Hz / 1000, state->max_internal_kHz);
  if (state->fs_kHz == 0) {
    // The first choice uses the threshold_down values of the table, so a call does not start at a
    // rate that it is already too slow to hold.
    const int wanted = bit_rate >= 25000 ? 24 : bit_rate >= 14000 ? 16 : bit_rate >= 10000 ? 12 : 8;
    return std::min(wanted, highest);
  }
  // A limit lowered by the caller is obeyed at once, without a pause or a fade.
  if (state->fs_kHz > highest) return highest;

  int fs_kHz = state->fs_kHz;
  const bool pause = state->vad_flag == 0;
  if (state->api_Hz > 8000) {
    // Milliseconds times bit/s gives thousandths of a bit. With 20 ms packets at 16 kHz and 10000
    // bit/s this is 20 * (10000 - 14000) = -80000, which reaches kRateShortfall after 375 frames.
    // The limit at 0 keeps good times from being saved up against later bad ones.
    const int32_t surplus = state->packet_ms * (bit_rate - SettingsFor(fs_kHz).threshold_down);
    state->rate_difference = std::min(AddSaturated(state->rate_difference, surplus), 0);
    if (pause) fs_kHz = SwitchInPause(state, bit_rate);
  }
  SilkTransitionState& transition = state->transition;
  if (pause && transition.mode == 1 && transition.frame_number >= kSilkTransitionUpFrames) {
    // The fade up is complete. The filter memory is cleared and frame number 0 allows the next
    // transition to start.
    transition = {{}, 0, 1};
  }
  return fs_kHz;
}

bool SilkEnc_ResamplerChanges(const SilkEncoderBase& state, int fs_kHz) {
  return fs_kHz != state.fs_kHz || state.api_Hz != state.previous_api_Hz;
}

// The buffered signal goes by way of the API rate, so that the analysis goes on without a gap and
// the input resampler starts with a settled history.
void SilkEnc_SetupResamplers(SilkEncoderBase* state, int fs_kHz, int16_t* analysis) {
  // Must run before SilkEnc_SetupSampleRate(), because state->fs_kHz still has to hold the old
  // rate here.
  constexpr int kLongest = 45 * 48 + 64;  // 45 ms, and what batches round up
  int16_t at_api_rate[kLongest] = {};
  int16_t resampled[kLongest] = {};
  const int old_fs_kHz = state->fs_kHz;
  SilkResamplerInit(&state->resampler, state->api_Hz, 1000 * fs_kHz);
  state->previous_api_Hz = state->api_Hz;
  // At the first setup there is no earlier signal to carry over.
  if (old_fs_kHz == 0) return;

  // 45 ms is the whole analysis buffer. From 16 to 24 kHz with a 48 kHz API, 720 samples become
  // 2160 and then 1080, so `analysis` must have room for 45 ms at the higher of the two rates.
  const int length = 45 * old_fs_kHz;
  SilkResamplerState to_api_rate;
  SilkResamplerInit(&to_api_rate, 1000 * old_fs_kHz, state->api_Hz);
  SilkResample(&to_api_rate, at_api_rate, analysis, length);
  SilkResample(&state->resampler, resampled, at_api_rate,
               length * state->api_Hz / (1000 * old_fs_kHz));
  std::copy_n(resampled, 45 * fs_kHz, analysis);
}

void SilkEnc_SetupSampleRate(SilkEncoderBase* state, int fs_kHz) {
  state->fs_kHz = fs_kHz;
  state->frame_length = 20 * fs_kHz;
  state->subframe_length = 5 * fs_kHz;
  state->lpc_order = fs_kHz == 8 ? 10 : 16;
  for (int type : {kSilkVoiced, kSilkUnvoiced}) {
    state->nlsf_codebooks[type] = GetSilkNlsfCodebook(*state->tables, state->lpc_order, type);
  }

  // A packet that was begun is dropped.
  state->input_fill = 0;
  state->frames_in_packet = 0;
  state->packet_bytes = 0;
  state->previous_lbrr_bytes = 0;
  state->last_gain_index = 1;
  state->previous_lag = 100;
  state->previous_signal_type = kSilkUnvoiced;
  state->first_frame_after_reset = 1;
  state->nsq = {};
  state->nsq.previous_lag = 100;
  state->nsq.previous_inverse_gain_Q16 = 65536;
  state->lbrr_nsq = state->nsq;
  // In mode 1 the frame number becomes 1, which starts the fade up; in mode 0 it becomes 0 and no
  // transition runs.
  state->transition = {{}, state->transition.mode, state->transition.mode};
}

// Runs after the sample rate is set up. A bad value does not stop it: the other settings are still
// applied and the error is returned at the end.
int SilkEnc_ApplySettings(SilkEncoderBase* state, const SilkEncoderControl& control, bool warping) {
  if (state->settings_applied) return kSilkEncOk;
  int status = kSilkEncOk;
  const int packet_ms = SilkEnc_PacketMs(control);
  if (packet_ms % 20 != 0 || packet_ms < 20 || packet_ms > 100) {
    status = kSilkEncBadPacketSize;
  } else if (packet_ms != state->packet_ms) {
    state->packet_ms = packet_ms;
    state->previous_lbrr_bytes = 0;
  }
  status += SetupComplexity(state, control.complexity, warping);
  // SetupLbrr() compares this rate with its threshold, so it has to be set first.
  state->target_rate = BitRate(control);
  if (control.loss_percent < 0 || control.loss_percent > 100) status = kSilkEncBadLoss;
  state->loss_percent = control.loss_percent;
  status += SetupLbrr(state);
  state->dtx = control.dtx;
  state->settings_applied = 1;
  return control.dtx < 0 || control.dtx > 1 ? kSilkEncBadDtx : status;
}

void SilkEnc_TargetSnr(const SilkEncoderBase& state, SilkSnrPoint* below, SilkSnrPoint* above) {
  const int32_t* const rates = SettingsFor(state.fs_kHz).snr_rates;
  // k stays within 1 to 7, so both neighbours exist. At 16 kHz and 20000 bit/s it stops at 4,
  // giving 17000 with 39 below and 21000 with 43 above.
  int k = 1;
  while (k < 7 && state.target_rate >= rates[k]) ++k;
  *below = {rates[k - 1], kHalfDecibels[k - 1]};
  *above = {rates[k], kHalfDecibels[k]};
}

}  // namespace OrvanRTC
