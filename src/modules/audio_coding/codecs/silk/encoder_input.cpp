// Takes the caller's samples, checks their number and cuts them into frames at the internal rate.
#include <algorithm>
#include <iterator>

#include "modules/audio_coding/codecs/silk/encoder_base.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kApiRates[] = {8000, 12000, 16000, 24000, 32000, 44100, 48000};
constexpr int32_t kInternalRates[] = {8000, 12000, 16000, 24000};

// Listens for content above 8 kHz, which alone is worth an internal rate of 24 kHz.
void DetectSuperWideband(SilkSuperWidebandDetector* detector, const int16_t* input, int count) {
  constexpr int16_t kMa_Q13[3][3] = {{575, -948, 575}, {575, -221, 575}, {575, 104, 575}};
  constexpr int16_t kAr_Q13[3][2] = {{14613, 6868}, {12883, 7337}, {11586, 7911}};
  constexpr int kSamplesToBeSure = 7200;
  constexpr int kSpeechToGiveUpMs = 15000;

  int16_t filtered[kSilkMaxFrame];
  // `filtered` holds one longest frame, so only that much of a longer input is examined, though
  // all of `count` is added to the tally.
  const int length = std::min(count, kSilkMaxFrame);
  std::copy_n(input, length, filtered);
  for (int i = 0; i < 3; ++i) {
    // The three sections run one after another in place, and their memory stays in the detector so
    // that the filter goes on across calls.
    Silk_Biquad(filtered, kMa_Q13[i], kAr_Q13[i], detector->filter[i], filtered, length);
  }
  int32_t energy = 0;
  int shift = 0;
  SumSqrShift(&energy, &shift, filtered, length);
  // Compares the mean square with 10. SumSqrShift() scales the energy down by `shift`, so the
  // limit is scaled alike: 480 samples give 4800 >> shift.
  if (energy > (10 * length) >> shift) {
    detector->samples_above_threshold += count;
    // 7200 samples are 300 ms at 24 kHz. Quiet input is subtracted again below, so short bursts
    // far apart do not add up.
    detector->super_wideband_detected |= detector->samples_above_threshold > kSamplesToBeSure;
  } else {
    detector->samples_above_threshold = std::max(detector->samples_above_threshold - count, 0);
  }
  // Both flags are only ever set here, and SilkEnc_BeginInput() stops calling once either is. This
  // one lets SwitchInPause() leave 24 kHz.
  detector->wideband_detected |=
      detector->active_speech_ms > kSpeechToGiveUpMs && !detector->super_wideband_detected;
}

}  // namespace

int SilkEnc_BeginCall(SilkEncoderBase* state, const SilkEncoderControl& control,
                      int32_t sample_count) {
  const auto is_one_of = [](const auto& rates, int32_t rate) {
    return std::find(std::begin(rates), std::end(rates), rate) != std::end(rates);
  };
  // Rates are tested before anything is stored, so a refused call leaves the state as it was.
  if (!is_one_of(kApiRates, control.api_Hz) ||
      !is_one_of(kInternalRates, control.max_internal_Hz)) {
    return kSilkEncBadRate;
  }
  state->api_Hz = control.api_Hz;
  state->max_internal_kHz = control.max_internal_Hz / 1000;
  state->inband_fec = control.inband_fec;
  // Input must come in blocks of 10 ms, such as 441 samples at 44100 Hz. A negative multiple would
  // pass this test too, hence the separate one for the sign.
  const bool whole_blocks = int64_t{100} * sample_count % control.api_Hz == 0;
  return sample_count >= 0 && whole_blocks ? kSilkEncOk : kSilkEncBadSampleCount;
}

int SilkEnc_BeginInput(SilkEncoderBase* state, const SilkEncoderControl& control,
                       const int16_t* input, int32_t sample_count) {
  // A packet size that arrives in the middle of a frame takes effect after it.
  const int64_t packet_ms = std::min(SilkEnc_PacketMs(control), state->packet_ms);
  if (int64_t{1000} * sample_count > packet_ms * control.api_Hz) return kSilkEncBadSampleCount;
  if (std::min(control.api_Hz, control.max_internal_Hz) == 24000 &&
      !state->detector.super_wideband_detected && !state->detector.wideband_detected) {
    DetectSuperWideband(&state->detector, input, sample_count);
  }
  return kSilkEncOk;
}

// Takes what fits and moves the caller's pointer and count past it; true means a full frame is
// ready to be coded. SilkEnc_WriteFrame() empties the buffer for the next one.
bool SilkEnc_FillFrame(SilkEncoderBase* state, const int16_t** input, int32_t* sample_count) {
  const int internal_Hz = 1000 * state->fs_kHz;
  // Dividing first counts whole 10 ms blocks: 882 samples at 44100 Hz are 2 blocks, or 320 samples
  // at 16 kHz. Line by line back again, 320 * 44100 / 16000 takes exactly 882.
  const int available = 100 * *sample_count / state->api_Hz * 10 * state->fs_kHz;
  const int filled = std::min(state->frame_length - state->input_fill, available);
  const int taken = filled * state->api_Hz / internal_Hz;
  int16_t* const to = state->input + state->input_fill;
  if (state->api_Hz == internal_Hz) {
    std::copy_n(*input, taken, to);
  } else {
    SilkResample(&state->resampler, to, *input, taken);
  }
  state->input_fill += filled;
  *input += taken;
  *sample_count -= taken;
  return state->input_fill == state->frame_length;
}

}  // namespace OrvanRTC
