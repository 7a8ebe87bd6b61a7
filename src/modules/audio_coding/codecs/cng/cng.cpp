// The comfort-noise codec: describes silence by its level and spectral shape, and makes noise of
// that description.
#include "modules/audio_coding/codecs/cng/cng.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include "common/numbers.h"
#include "common_audio/signal_processing/signal_processing.h"

namespace OrvanRTC {
namespace {

constexpr int kLevels = 94;
// One past the last index; Cng_UpdateSid pulls it back to the last entry.
constexpr int kSilentLevel = kLevels;  // sent when the energy lies below the whole table

// Energy per sample of noise at -i dBov.
constexpr int32_t kLevelEnergy[kLevels] = {
    1081109975, 858756178, 682134279, 541838517, 430397633, 341876992, 271562548, 215709799,
    171344384,  136103682, 108110997, 85875618,  68213428,  54183852,  43039763,  34187699,
    27156255,   21570980,  17134438,  13610368,  10811100,  8587562,   6821343,   5418385,
    4303976,    3418770,   2715625,   2157098,   1713444,   1361037,   1081110,   858756,
    682134,     541839,    430398,    341877,    271563,    215710,    171344,    136104,
    108111,     85876,     68213,     54184,     43040,     34188,     27156,     21571,
    17134,      13610,     10811,     8588,      6821,      5418,      4304,      3419,
    2716,       2157,      1713,      1361,      1081,      859,       682,       542,
    430,        342,       272,       216,       171,       136,       108,       86,
    68,         54,        43,        34,        27,        22,        17,        14,
    11,         9,         7,         5,         4,         3,         3,         2,
    2,          1,         1,         1,         1,         1};

// Widens the spectral peaks a little, Q15.
constexpr int16_t kCorrelationWindow[kCngMaxLpcOrder] = {32702, 32636, 32570, 32505, 32439, 32374,
                                                         32309, 32244, 32179, 32114, 32049, 31985};

// The shift rounds down, for negative values too: 1000 weighted by 19661 gives 600, but -1 stays
// -1.
int16_t ScaleQ15(int value, int weight) { return static_cast<int16_t>((value * weight) >> 15); }

int32_t EnergyPerSample(const int16_t* samples, int count) {
  int shift = 0;
  int64_t energy = SplEnergy(samples, count, &shift);
  // Undo the shift on whichever side keeps the precision.
  if (shift > 5) {
    energy <<= shift - 5;
    shift = 5;
  }
  const int divisor = count >> shift;
  // A short block can shift down to zero samples, as 10 >> 4 does, and then counts as loudest.
  return divisor == 0 ? INT32_MAX : SaturateToInt32(energy / divisor);
}

// False when the block has no stable model.
bool AnalyzeSpectrum(const int16_t* samples, int count, int order, int16_t* reflection) {
  int16_t window[kCngMaxBlockSamples];
  const int half = count / 2;
  SplHanningWindow(window, half);
  // The middle sample of an odd block belongs to neither half and gets 1.0 in Q14. The reversed
  // copy then makes the window symmetric.
  if (count % 2 != 0) window[half] = 16384;
  std::reverse_copy(window, window + half, window + count - half);
  int16_t windowed[kCngMaxBlockSamples];
  SplMultiplyElementwise(windowed, window, samples, count, 14);

  int32_t correlation[kCngMaxLpcOrder + 1] = {};
  int scale = 0;
  // A block has no more lags than samples; those beyond stay zero from the initialiser.
  SplAutoCorrelation(windowed, count, std::min(order, count), correlation, &scale);
  if (correlation[0] == 0) correlation[0] = INT16_MAX;
  for (int i = 0; i < order; ++i) {
    // The product needs more than 32 bits, and the magnitude of the lowest 32-bit value does not
    // fit in 32. Shifting the magnitude also rounds both signs towards zero.
    const int64_t magnitude = std::abs(static_cast<int64_t>(correlation[i]));
    const auto windowed_magnitude = static_cast<int32_t>((magnitude * kCorrelationWindow[i]) >> 15);
    correlation[i] = correlation[i] < 0 ? -windowed_magnitude : windowed_magnitude;
  }
  int16_t lpc[kCngMaxLpcOrder + 1];
  return SplLevinsonDurbin(correlation, lpc, reflection, order) == 1;
}

}  // namespace

struct CngEncoder {
  int16_t order;
  uint16_t sample_rate_hz;
  int16_t sid_interval_ms;
  int16_t ms_since_sid;
  int32_t energy;                           // averaged, per sample
  int16_t reflection[kCngMaxLpcOrder + 1];  // averaged, Q15
  int16_t error_code;
  bool initialized;
};

struct CngDecoder {
  uint32_t seed;
  int32_t target_energy;
  int32_t used_energy;
  int16_t target_reflection[kCngMaxLpcOrder + 1];  // Q15
  int16_t used_reflection[kCngMaxLpcOrder + 1];
  // Both states go to SplFilterAR with each block, so the noise continues across block borders.
  int16_t filter_state[kCngMaxLpcOrder];
  int16_t filter_state_low[kCngMaxLpcOrder];
  int16_t order;
  int16_t error_code;
  bool initialized;
};

int Cng_CreateEncoder(CngEncoder** instance) {
  if (instance == nullptr) return -1;
  SplInit();
  *instance = new (std::nothrow) CngEncoder{};
  return *instance != nullptr ? 0 : -1;
}

int Cng_CreateDecoder(CngDecoder** instance) {
  if (instance == nullptr) return -1;
  SplInit();
  *instance = new (std::nothrow) CngDecoder{};
  return *instance != nullptr ? 0 : -1;
}

int Cng_Free(CngEncoder* instance) {
  delete instance;
  return 0;
}

int Cng_Free(CngDecoder* instance) {
  delete instance;
  return 0;
}

int Cng_InitEncoder(CngEncoder* instance, int sample_rate_hz, int sid_interval_ms, int lpc_order) {
  *instance = {};
  // The state has been cleared by now, so after a refused order initialized is false and
  // Cng_Encode refuses as well.
  if (lpc_order < 1 || lpc_order > kCngMaxLpcOrder) {
    instance->error_code = kCngDisallowedLpcOrder;
    return -1;
  }
  // 48000 fits in 16 bits only without a sign.
  instance->sample_rate_hz = static_cast<uint16_t>(sample_rate_hz);
  instance->sid_interval_ms = static_cast<int16_t>(sid_interval_ms);
  instance->order = static_cast<int16_t>(lpc_order);
  instance->initialized = true;
  return 0;
}

int Cng_InitDecoder(CngDecoder* instance) {
  *instance = {};
  // A fixed start makes the noise repeatable after each Init.
  instance->seed = 7777;
  instance->order = 5;
  instance->initialized = true;
  return 0;
}

// Returns the bytes written, 0 when no SID is sent, or -1 on error. The averages are updated in
// calls that send nothing, too, so a later SID describes the time since the last one.
int Cng_Encode(CngEncoder* instance, const int16_t* samples, int count, uint8_t* sid,
               int* sid_length, bool force_sid) {
  if (!instance->initialized) {
    instance->error_code = kCngEncoderNotInitialized;
    return -1;
  }
  if (count < 1 || count > kCngMaxBlockSamples) {
    instance->error_code = kCngDisallowedFrameSize;
    return -1;
  }
  *sid_length = 0;

  const int order = instance->order;
  const int32_t energy = EnergyPerSample(samples, count);
  int16_t reflection[kCngMaxLpcOrder] = {};
  // Almost silent blocks skip the analysis and count as flat. A block without a stable model
  // changes neither averages nor clock and sends nothing, even when forced.
  if (energy > 1 && !AnalyzeSpectrum(samples, count, order, reflection)) return 0;

  if (force_sid) {
    std::copy_n(reflection, order, instance->reflection);
    instance->energy = energy;
  } else {
    for (int i = 0; i < order; ++i) {
      // Six tenths old and four tenths new: an old 10000 and a new 0 give 6000.
      instance->reflection[i] = static_cast<int16_t>(ScaleQ15(instance->reflection[i], 19661) +
                                                     ScaleQ15(reflection[i], 13107));
    }
    // A quarter new and three quarters old, shifted term by term so that the sum can't overflow:
    // 1000 new and 2000 old give 250 + 1000 + 500 = 1750.
    instance->energy = (energy >> 2) + (instance->energy >> 1) + (instance->energy >> 2);
  }
  instance->energy = std::max(instance->energy, 1);

  const auto block_ms =
      static_cast<int16_t>(1000 * count / std::max<int>(instance->sample_rate_hz, 1));
  if (!force_sid && instance->ms_since_sid < instance->sid_interval_ms) {
    instance->ms_since_sid = static_cast<int16_t>(instance->ms_since_sid + block_ms);
    return 0;
  }

  sid[0] = kSilentLevel;
  // The table falls, so the first entry below the energy is the level: 1000000 lies under entry 30
  // and above entry 31, which gives 31. The search starts at 1, so level 0 is not sent.
  for (int i = 1; i < kLevels - 1; ++i) {
    if (instance->energy > kLevelEnergy[i]) {
      sid[0] = static_cast<uint8_t>(i);
      break;
    }
  }
  for (int i = 0; i < order; ++i) {
    // Beyond +-127 the byte would come out with the other sign.
    const int quantized = std::clamp((instance->reflection[i] + 128) >> 8, -127, 127);
    // The full order sends signed bytes, lower ones an offset of 127. A reflection of 16384, one
    // half, rounds to 64 and goes out as 64 or as 191. Cng_UpdateSid tells the two forms apart by
    // the length alone.
    sid[i + 1] = static_cast<uint8_t>(order == kCngMaxLpcOrder ? quantized : 127 + quantized);
  }
  // The block just described counts too: with 20 ms blocks and an interval of 100, every fifth
  // block sends.
  instance->ms_since_sid = block_ms;
  *sid_length = order + 1;
  return order + 1;
}

int Cng_UpdateSid(CngDecoder* instance, uint8_t* sid, int length) {
  if (!instance->initialized) {
    instance->error_code = kCngDecoderNotInitialized;
    return -1;
  }
  if (length <= 0) return 0;
  // The order follows from the length; bytes beyond the longest SID are ignored.
  const int order = std::min(length, kCngMaxSidBytes) - 1;
  instance->order = static_cast<int16_t>(order);
  // Changes the caller's buffer. The silent level becomes the last entry, whose energy of 1 halves
  // to 0, so the target is true silence.
  sid[0] = std::min<uint8_t>(sid[0], kLevels - 1);
  // Five eighths of the level that was sent.
  const int32_t half_energy = kLevelEnergy[sid[0]] >> 1;
  instance->target_energy = half_energy + (half_energy >> 2);

  // Runs over the full order so that coefficients missing from a shorter SID become zero instead
  // of keeping old values.
  for (int i = 0; i < kCngMaxLpcOrder; ++i) {
    int value = 0;
    if (i < order) value = order == kCngMaxLpcOrder ? sid[i + 1] : sid[i + 1] - 127;
    // The cast restores the sign of the full-order form: byte 192 shifts to 49152, which becomes
    // -16384.
    instance->target_reflection[i] = static_cast<int16_t>(value << 8);
  }
  return 0;
}

int Cng_Generate(CngDecoder* instance, int16_t* output, int count, bool new_period) {
  if (count < 0 || count > kCngMaxBlockSamples) {
    instance->error_code = kCngDisallowedFrameSize;
    return -1;
  }
  // A new period moves faster towards what the last SID asked for.
  const int old_weight = new_period ? 19661 : 26214;
  const int new_weight = new_period ? 13107 : 6553;
  // Covers half the distance in each call: from 0 towards 1000 it goes 500, 750, 875.
  instance->used_energy = (instance->target_energy >> 1) + (instance->used_energy >> 1);
  int32_t residual_gain = 8192;  // Q13, what the filter leaves of the signal's energy
  for (int i = 0; i < kCngMaxLpcOrder; ++i) {
    int16_t& reflection = instance->used_reflection[i];
    reflection = static_cast<int16_t>(ScaleQ15(reflection, old_weight) +
                                      ScaleQ15(instance->target_reflection[i], new_weight));
    // Multiplies up 1 - k * k over the stages. A single reflection of 16384 turns 8192 into 6143,
    // about three quarters.
    residual_gain = (residual_gain * (INT16_MAX - ((reflection * reflection) >> 15))) >> 15;
  }
  int16_t lpc[kCngMaxLpcOrder + 1];
  Cng_ReflectionToLpc(instance->used_reflection, kCngMaxLpcOrder, lpc);

  // For a nearly flat filter the root is 90, which becomes 5760 and then 8640. With used_energy
  // 10000 the scale is 8640 * 100 >> 12 = 210.
  int gain = static_cast<int16_t>(SplSqrt(residual_gain) << 6);
  gain = (gain * 3) >> 1;
  // Large energies exceed 16 bits here, so the scale is capped rather than wrapped.
  const int16_t scale = SaturateToInt16((gain * SplSqrt(instance->used_energy)) >> 12);  // Q13

  int16_t excitation[kCngMaxBlockSamples];
  for (int i = 0; i < count; ++i) {
    excitation[i] = static_cast<int16_t>(SplRandNormal(&instance->seed) >> 1);
  }
  SplScaleVectorShift(excitation, excitation, scale, count, 13);
  int16_t output_low[kCngMaxBlockSamples];
  SplFilterAR(lpc, kCngMaxLpcOrder + 1, excitation, count, instance->filter_state, kCngMaxLpcOrder,
              instance->filter_state_low, kCngMaxLpcOrder, output, output_low, count);
  return 0;
}

// Holds the last error until the next Init; calls that succeed do not clear it.
int Cng_DecoderError(const CngDecoder* instance) { return instance->error_code; }

int Cng_EncoderError(const CngEncoder* instance) { return instance->error_code; }

// Builds the filter one stage at a time, from Q15 reflections to Q12 coefficients, where 4096 is
// 1. Reflections 16384 and 8192 give first 2048, then 2560 and 1024. The order must be at least 1
// and at most kCngMaxLpcOrder.
void Cng_ReflectionToLpc(const int16_t* reflection, int order, int16_t* lpc) {
  lpc[0] = 4096;
  lpc[1] = static_cast<int16_t>((reflection[0] + 4) >> 3);
  // Each new coefficient needs the old values at both ends, so a stage is collected here before it
  // replaces lpc.
  int16_t next[kCngMaxLpcOrder + 1];
  for (int m = 1; m < order; ++m) {
    for (int j = 1; j <= m; ++j) {
      next[j] = static_cast<int16_t>(lpc[j] + ((lpc[m + 1 - j] * reflection[m] + 16384) >> 15));
    }
    std::copy(next + 1, next + m + 1, lpc + 1);
    lpc[m + 1] = static_cast<int16_t>((reflection[m] + 4) >> 3);
  }
}

}  // namespace OrvanRTC
