#include "modules/audio_processing/agc/digital_agc.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr int kSubFrames = 10;  // of 1 ms

// --- Gain table, in Q14 --------------------------------------------------------------------------

constexpr int64_t kLog2Of10 = 54426;
constexpr int64_t kDbPerDoubling = 49321;  // 10 log10(2)
constexpr int64_t kLog2OfE = 23637;
constexpr int64_t kHalfOctave = 22817;  // stands for the square root of 2 between two lines

// log2(1 + e^k) in Q8.
const std::array<int32_t, 128> kSoftKnee = [] {
  std::array<int32_t, 128> values;
  for (int k = 0; k < 128; ++k) {
    values[k] = FloatToInt32(256 * std::log2(1 + std::exp(static_cast<double>(k))) + 0.5);
  }
  return values;
}();

// log2(1 + e^x).
int64_t SoftKnee(int64_t x) {
  const int64_t magnitude = std::abs(x);
  const size_t whole = std::min<size_t>(magnitude >> 14, kSoftKnee.size() - 2);
  const int64_t fraction = magnitude & 0x3FFF;
  const int64_t step = kSoftKnee[whole + 1] - kSoftKnee[whole];
  const int64_t value = ((int64_t{kSoftKnee[whole]} << 14) + step * fraction) >> 8;
  return x < 0 ? value - (magnitude * kLog2OfE >> 14) : value;
}

// 2^x in Q16.
int32_t PowerOfTwo(int64_t x) {
  const int64_t exponent = x + (16 << 14);
  if (exponent <= 0) return 0;
  const int32_t whole = static_cast<int32_t>(exponent >> 14);
  const int64_t fraction = exponent & 0x3FFF;
  const int64_t one = 1 << 14;
  const int64_t above_one = fraction < one / 2
                                ? fraction * (kHalfOctave - one) >> 13
                                : one - ((one - fraction) * (2 * one - kHalfOctave) >> 13);
  if (whole > 30) return INT32_MAX;
  return ShiftLeftW32(1, whole) + ShiftLeftW32(static_cast<int32_t>(above_one), whole - 14);
}

// --- Levels --------------------------------------------------------------------------------------

int32_t LeadingZeros(int32_t level) { return level == 0 ? 31 : NormShiftU32(level); }

// The highest `bits` bits below the leading one.
int32_t Mantissa(int32_t level, int32_t zeros, int32_t bits) {
  return static_cast<int32_t>((static_cast<uint32_t>(level) << zeros & 0x7FFFFFFF) >> (31 - bits));
}

// Falls by 512 when the level doubles.
int32_t Quietness(int32_t level) {
  const int32_t zeros = LeadingZeros(level);
  return 512 * zeros - Mantissa(level, zeros, 9);
}

int32_t Share(int32_t value, int32_t per_65536) {
  return static_cast<int32_t>(int64_t{value} * per_65536 >> 16);
}

// How fast the slow follower lets go, per 65536 and ms: only while somebody speaks.
int32_t SlowDecay(const DigitalAgc& agc, bool low_level_signal) {
  int32_t activity = agc.vad_near.log_ratio;
  if (agc.vad_far.updates > 10) activity = (3 * activity - agc.vad_far.log_ratio) >> 2;
  int32_t decay = activity > 1024 ? -65 : activity < 0 ? 0 : (0 - activity) * 65 >> 10;
  if (agc.mode != kAgcModeFixedDigital) {
    const int32_t deviation = agc.vad_near.deviation_long_term;
    if (deviation < 4000) {
      decay = 0;
    } else if (deviation < 8096) {
      decay = (deviation - 4000) * decay >> 12;
    }
    if (low_level_signal) decay = 0;
  }
  return decay;
}

// Pulls the gains towards that of the loudest sound while there is only background.
void CloseGate(DigitalAgc* agc, int32_t last_level, int32_t* gains) {
  int32_t gate = 1000 + Quietness(agc->envelope_fast) - Quietness(last_level) -
                 agc->vad_near.deviation_short_term;
  if (gate < 0) {
    agc->gate = 0;
    return;
  }
  gate = (gate + 7 * agc->gate) >> 3;
  agc->gate = gate;
  if (gate == 0) return;
  const int32_t open = 178 + (gate < 2500 ? (2500 - gate) >> 5 : 0);
  const int64_t rest = agc->gain_table[0];
  for (int k = 0; k < kSubFrames; ++k) {
    gains[k] = static_cast<int32_t>(rest + ((gains[k] - rest) * open >> 8));
  }
}

// The gain may not lift an envelope (of squares) above the 16-bit range.
int32_t Limit(int32_t gain, int32_t envelope) {
  constexpr double kMaxPower = 32767.0 * 32767.0 * 65536.0 * 65536.0;
  while (static_cast<double>(gain) * gain * envelope > kMaxPower) {
    gain = static_cast<int32_t>(int64_t{gain} * 253 >> 8);
  }
  return gain;
}

// A new instance hears the room first: in its first seconds it hardly amplifies. Q20.
int64_t StartCap(int32_t frames) {
  if (frames < 200) return 1 << 20;
  if (frames < 300) return 3 << 19;
  if (frames < 400) return 2 << 20;
  return frames < 500 ? 3 << 20 : INT64_MAX;
}

}  // namespace

void DigitalAgc_Init(DigitalAgc* agc, AgcMode mode) {
  *agc = {};
  agc->mode = mode;
  if (mode != kAgcModeFixedDigital) agc->envelope_slow = 1 << 27;
}

int32_t DigitalAgc_CalculateGainTable(int32_t* gain_table, int32_t compression_gain_db,
                                      int32_t target_level_dbfs, bool limiter,
                                      int32_t analog_target) {
  // Of three dB more in, one comes out.
  const int32_t loudest_gain = analog_target - target_level_dbfs;
  const int32_t max_gain =
      std::max(loudest_gain, loudest_gain + (2 * (compression_gain_db - analog_target) + 1) / 3);
  const int32_t diff_gain = (2 * compression_gain_db + 1) / 3;
  if (diff_gain < 0 || diff_gain >= static_cast<int32_t>(kSoftKnee.size())) return -1;

  const int64_t limiter_index = 2 + (int64_t{analog_target} << 13) / (kDbPerDoubling >> 1);
  const int64_t knee = kSoftKnee[diff_gain];
  for (int i = 0; i < kGainTableSize; ++i) {
    int64_t log_gain;  // log10
    if (limiter && i < limiter_index) {
      log_gain = ((i - 1) * kDbPerDoubling - (int64_t{target_level_dbfs} << 14) + 10) / 20;
    } else {
      const int64_t level = (2 * (i - 1) * kDbPerDoubling + 1) / 3;
      const int64_t compressed = SoftKnee((int64_t{diff_gain} << 14) - level) * diff_gain;
      const int64_t gain = (max_gain * knee * 64 - compressed) * 256;
      const int64_t divisor = 20 * knee;
      log_gain = (gain + (gain < 0 ? -divisor : divisor) / 2) / divisor;
    }
    gain_table[i] = PowerOfTwo(log_gain * kLog2Of10 >> 14);
  }
  return 0;
}

void DigitalAgc_AddFarend(DigitalAgc* agc, const int16_t* samples, int32_t count) {
  AgcVad_Process(&agc->vad_far, samples, count);
}

void DigitalAgc_Process(DigitalAgc* agc, int16_t* samples, int32_t count, bool low_level_signal) {
  const int32_t length = count / kSubFrames;
  AgcVad_Process(&agc->vad_near, samples, count);
  const int32_t decay = SlowDecay(*agc, low_level_signal);

  int32_t envelopes[kSubFrames], gains[kSubFrames + 1];  // each gain holds at the end of its ms
  int32_t level = 0;
  gains[0] = agc->gain;
  for (int k = 0; k < kSubFrames; ++k) {
    const int32_t envelope = envelopes[k] = LargestSquare(&samples[k * length], length);
    agc->envelope_fast = std::max(envelope, agc->envelope_fast + Share(agc->envelope_fast, -1000));
    agc->envelope_slow += envelope > agc->envelope_slow ? Share(envelope - agc->envelope_slow, 500)
                                                        : Share(agc->envelope_slow, decay);
    level = std::max(agc->envelope_fast, agc->envelope_slow);
    const int32_t zeros = LeadingZeros(level);
    const int64_t louder = agc->gain_table[zeros - 1] - int64_t{agc->gain_table[zeros]};
    gains[k + 1] =
        static_cast<int32_t>(agc->gain_table[zeros] + (louder * Mantissa(level, zeros, 12) >> 12));
  }

  CloseGate(agc, level, gains + 1);
  for (int k = 0; k < kSubFrames; ++k) gains[k + 1] = Limit(gains[k + 1], envelopes[k]);
  // A reduction begins 1 ms early.
  for (int k = 1; k < kSubFrames; ++k) gains[k] = std::min(gains[k], gains[k + 1]);
  agc->gain = gains[kSubFrames];

  const int64_t cap = StartCap(agc->frames);
  if (agc->frames < 500) ++agc->frames;
  for (int k = 0; k < kSubFrames; ++k) {
    int64_t gain = int64_t{gains[k]} << 4;  // Q20
    const int64_t step = ((int64_t{gains[k + 1]} - gains[k]) << 4) / length;
    for (int i = 0; i < length; ++i) {
      int16_t* sample = &samples[k * length + i];
      *sample = SaturateToInt16(*sample * (std::min(gain, cap) >> 4) >> 16);
      gain += step;
    }
  }
}

}  // namespace OrvanRTC
