#include "modules/audio_processing/agc/analog_agc.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "common/numbers.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_processing/agc/analog_adaptation.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kInitialized = 42;
constexpr int32_t kUnityIndex = 127;  // the virtual microphone's level that changes nothing

// `size` gains from first_db on, each step_db more than the one before.
template <size_t size>
std::array<int32_t, size> GainTable(double unity, double first_db, double step_db) {
  std::array<int32_t, size> gains;
  for (size_t k = 0; k < size; ++k) {
    const double db = first_db + static_cast<double>(k) * step_db;
    gains[k] = FloatToInt32(unity * std::pow(10, db / 20) + 0.5);
  }
  return gains;
}

// Raises the signal where the slider is at its end: 0 to +10 dB, Q12.
constexpr int32_t kInputGains = 32;
const auto kInputGainTable = GainTable<kInputGains>(4096, 0, 10.0 / 31);
// The virtual microphone's gains, Q10: 30 dB above its middle level and 20 dB below.
const auto kVirtualGainTable = GainTable<128>(1024, 30.0 / 128, 30.0 / 128);
const auto kSuppressionTable = GainTable<128>(1024, 0, -20.0 / 127);

int32_t VirtualGain(int32_t index) {
  return index > kUnityIndex ? kVirtualGainTable[index - kUnityIndex - 1]
                             : kSuppressionTable[kUnityIndex - index];
}

void Amplify(int16_t* samples, int32_t count, int32_t gain, int shift) {
  for (int32_t i = 0; i < count; ++i) samples[i] = SaturateToInt16(samples[i] * gain >> shift);
}

}  // namespace

struct AnalogAgc {
  int32_t initialized = 0;
  int32_t last_error = 0;
  int32_t rate_hz = 0;
  AgcMode mode = kAgcModeUnchanged;
  AnalogAgcConfig config;
  DigitalAgc digital;

  AnalogAdaptation adaptation;
  AgcVad vad_mic;
  MicFrame frames[2];  // the one to be processed, and the second half of 20 ms
  int32_t queued_frames = 0;
  int32_t downsampling_state[kSplByTwoStateSize] = {};
  int32_t input_gain_index = 0;
  bool low_level_signal = false;

  int32_t virtual_reference = 0;  // the level that the application set last

  int32_t FrameLength() const { return rate_hz == 8000 ? 80 : 160; }
};

namespace {

int32_t Fail(AnalogAgc* agc, AgcError error) {
  agc->last_error = error;
  return -1;
}

// 10 or 20 ms, and two bands at 32 kHz.
bool IsBlock(const AnalogAgc* agc, int32_t count, const int16_t* low, const int16_t* high) {
  const int32_t length = agc->FrameLength();
  return agc->initialized == kInitialized && low != nullptr &&
         (count == length || count == 2 * length) && (agc->rate_hz != 32000 || high != nullptr);
}

MicFrame Measure(AnalogAgc* agc, const int16_t* samples) {
  MicFrame frame;
  const int32_t length = agc->FrameLength(), sub_frame = length / 10;
  for (int32_t ms = 0; ms < 10; ++ms)
    frame.envelope[ms] = LargestSquare(&samples[ms * sub_frame], sub_frame);
  constexpr int kPiece = 16;
  for (int i = 0; i < 5; ++i) {
    int16_t halved[kPiece];
    const int16_t* piece = &samples[kPiece * i];
    if (agc->rate_hz == 16000) {
      SplDownsampleBy2(&samples[2 * kPiece * i], 2 * kPiece, halved, agc->downsampling_state);
      piece = halved;
    }
    frame.energy[i] = SplDotProductScaled(piece, piece, kPiece, 4);
  }
  return frame;
}

// Noise, or nearly nothing; its gain shall not be raised.
bool IsLowLevel(const int16_t* samples, int32_t count, int32_t rate_hz) {
  const int32_t limit = rate_hz == 8000 ? 5500 : 11000;
  int64_t energy = samples[0] * samples[0];
  int32_t crossings = 0;
  for (int32_t i = 1; i < count; ++i) {
    if (energy < limit) energy += samples[i] * samples[i];
    crossings += (samples[i] ^ samples[i - 1]) < 0;
  }
  if (energy < 500 || crossings <= 5) return true;
  return crossings > 15 && (energy <= limit || crossings >= 20);
}

}  // namespace

AnalogAgc* AnalogAgc_Create() { return new AnalogAgc; }

void AnalogAgc_Free(AnalogAgc* agc) { delete agc; }

int32_t AnalogAgc_Init(AnalogAgc* agc, int32_t min_level, int32_t max_level, int32_t mode,
                       int32_t rate_hz) {
  if (agc == nullptr) return -1;
  *agc = {};
  if (mode < kAgcModeUnchanged || mode > kAgcModeFixedDigital ||
      (rate_hz != 8000 && rate_hz != 16000 && rate_hz != 32000)) {
    return Fail(agc, kAgcBadParameterError);
  }
  agc->mode = static_cast<AgcMode>(mode);
  agc->rate_hz = rate_hz;
  if (agc->mode == kAgcModeAdaptiveDigital) {
    min_level = 0;
    max_level = 255;
  }
  if (min_level >= max_level || max_level >= 1 << 26) return Fail(agc, kAgcBadParameterError);
  DigitalAgc_Init(&agc->digital, agc->mode);
  agc->adaptation.Init(min_level, max_level, agc->mode != kAgcModeAdaptiveDigital);
  agc->virtual_reference = agc->adaptation.level();
  agc->initialized = kInitialized;
  if (AnalogAgc_SetConfig(agc, AnalogAgcConfig()) != 0) return Fail(agc, kAgcUnspecifiedError);
  return 0;
}

int32_t AnalogAgc_SetConfig(AnalogAgc* agc, const AnalogAgcConfig& config) {
  if (agc == nullptr) return -1;
  if (agc->initialized != kInitialized) return Fail(agc, kAgcUninitializedError);
  const int32_t target = config.target_level_dbfs;
  if (target < 0 || target > 31) return Fail(agc, kAgcBadParameterError);
  // Without a microphone to adapt, the gain is the one up to the target.
  const bool is_fixed = agc->mode == kAgcModeFixedDigital;
  const int32_t gain = config.compression_gain_db + (is_fixed ? target : 0);
  const int32_t analog_target = is_fixed ? gain : std::max(4, 4 + (5 * gain + 5) / 11);
  int32_t table[kGainTableSize];
  if (DigitalAgc_CalculateGainTable(table, gain, target, config.limiter, analog_target) != 0) {
    return Fail(agc, kAgcBadParameterError);
  }
  std::copy_n(table, kGainTableSize, agc->digital.gain_table);
  agc->config = config;
  agc->adaptation.ResetLimits();
  return 0;
}

int32_t AnalogAgc_AddFarend(AnalogAgc* agc, const int16_t* samples, int32_t count) {
  if (agc == nullptr) return -1;
  const int32_t length = agc->FrameLength();
  if (agc->initialized != kInitialized || samples == nullptr ||
      (count != length && count != 2 * length)) {
    return Fail(agc, kAgcBadParameterError);
  }
  for (int32_t i = 0; i < count; i += length) {
    DigitalAgc_AddFarend(&agc->digital, samples + i, length);
  }
  return 0;
}

int32_t AnalogAgc_AddMic(AnalogAgc* agc, int16_t* low, int16_t* high, int32_t count) {
  if (agc == nullptr) return -1;
  if (!IsBlock(agc, count, low, high)) return Fail(agc, kAgcBadParameterError);
  const int32_t length = agc->FrameLength();
  const AnalogAdaptation& adaptation = agc->adaptation;
  for (int32_t i = 0; i < count; i += length) {
    const int32_t headroom = adaptation.max_level() - adaptation.max_analog();
    const int32_t above = adaptation.level() - adaptation.max_analog();
    if (above > 0 && headroom > 0) {
      const int32_t wanted =
          std::min<int32_t>(int64_t{kInputGains - 1} * above / headroom, kInputGains - 1);
      agc->input_gain_index += (wanted > agc->input_gain_index) - (wanted < agc->input_gain_index);
      const int32_t gain = kInputGainTable[agc->input_gain_index];
      Amplify(low + i, length, gain, 12);
      if (agc->rate_hz == 32000) Amplify(high + i, length, gain, 12);
    } else {
      agc->input_gain_index = 0;
    }
    agc->frames[agc->queued_frames > 0] = Measure(agc, low + i);
    agc->queued_frames = std::min(agc->queued_frames + 1, 2);
    AgcVad_Process(&agc->vad_mic, low + i, length);
  }
  return 0;
}

int32_t AnalogAgc_VirtualMic(AnalogAgc* agc, int16_t* low, int16_t* high, int32_t count,
                             int32_t level_in, int32_t* level_out) {
  if (agc == nullptr) return -1;
  if (!IsBlock(agc, count, low, high)) return Fail(agc, kAgcBadParameterError);
  agc->low_level_signal = IsLowLevel(low, count, agc->rate_hz);

  AnalogAdaptation* adaptation = &agc->adaptation;
  int32_t index = std::min(adaptation->level(), adaptation->max_analog());
  if (level_in != agc->virtual_reference) {
    // The application has set another level: the gain starts anew.
    agc->virtual_reference = level_in;
    adaptation->set_level(kUnityIndex);
    index = kUnityIndex;
  }
  int32_t gain = VirtualGain(index);
  for (int32_t i = 0; i < count; ++i) {
    const int32_t raised = low[i] * gain >> 10;
    low[i] = SaturateToInt16(raised);
    if (low[i] != raised && index > 0) gain = VirtualGain(--index);
    if (agc->rate_hz == 32000) high[i] = SaturateToInt16(high[i] * gain >> 10);
  }
  *level_out = index;
  return AnalogAgc_AddMic(agc, low, high, count);
}

int32_t AnalogAgc_Process(AnalogAgc* agc, const int16_t* low_in, const int16_t* high_in,
                          int32_t count, int16_t* low_out, int16_t* high_out, int32_t level_in,
                          int32_t* level_out, bool echo, bool* saturated) {
  if (agc == nullptr) return -1;
  *level_out = level_in;
  *saturated = false;
  if (!IsBlock(agc, count, low_in, high_in) || !IsBlock(agc, count, low_out, high_out)) {
    return Fail(agc, kAgcBadParameterError);
  }
  if (low_out != low_in) std::copy_n(low_in, count, low_out);
  if (agc->rate_hz == 32000 && high_out != high_in) std::copy_n(high_in, count, high_out);

  const int32_t length = agc->FrameLength();
  for (int32_t i = 0; i < count; i += length) {
    DigitalAgc_Process(&agc->digital, low_out + i, length, agc->low_level_signal);
    const bool adapts = agc->mode == kAgcModeAdaptiveAnalog ||
                        (agc->mode == kAgcModeAdaptiveDigital && !agc->low_level_signal);
    if (adapts && agc->adaptation.Process(agc->frames[0], agc->vad_mic, *level_out, echo, level_out,
                                          saturated) != 0) {
      return Fail(agc, kAgcBadParameterError);
    }
    if (agc->queued_frames == 2) agc->frames[0] = agc->frames[1];
    if (agc->queued_frames > 0) --agc->queued_frames;
  }
  return 0;
}

int32_t AnalogAgc_get_error_code(const AnalogAgc* agc) { return agc->last_error; }

}  // namespace OrvanRTC
