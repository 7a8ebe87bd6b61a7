/*
 * Supplies the steps that turn raw gains into the final ones. FindPreferredGains picks two order
 * statistics from a band, Overdrive::Update follows the minimum of a middle gain over many blocks
 * and derives an exponent, and ShapeGains applies a preferred gain and an overdrive to all bins.
 * Only Overdrive keeps state between blocks; the tables are constant.
 */
#include "modules/audio_processing/utility/echo_gains.h"

#include <algorithm>
#include <cmath>

#include "system_wrappers/check.h"

namespace OrvanRTC {

// The squares of entries i and 64 - i add up to 1, as at i = 32: 0.5 + 0.5. The declaration in the
// header gives the table external linkage, which a const here would not have by itself.
const float kSqrtHanning[kEchoBins] = {
    0.00000000f, 0.02454123f, 0.04906767f, 0.07356456f, 0.09801714f, 0.12241068f, 0.14673047f,
    0.17096189f, 0.19509032f, 0.21910124f, 0.24298018f, 0.26671276f, 0.29028468f, 0.31368174f,
    0.33688985f, 0.35989504f, 0.38268343f, 0.40524131f, 0.42755509f, 0.44961133f, 0.47139674f,
    0.49289819f, 0.51410274f, 0.53499762f, 0.55557023f, 0.57580819f, 0.59569930f, 0.61523159f,
    0.63439328f, 0.65317284f, 0.67155895f, 0.68954054f, 0.70710678f, 0.72424708f, 0.74095113f,
    0.75720885f, 0.77301045f, 0.78834643f, 0.80320753f, 0.81758481f, 0.83146961f, 0.84485357f,
    0.85772861f, 0.87008699f, 0.88192126f, 0.89322430f, 0.90398929f, 0.91420976f, 0.92387953f,
    0.93299280f, 0.94154407f, 0.94952818f, 0.95694034f, 0.96377607f, 0.97003125f, 0.97570213f,
    0.98078528f, 0.98527764f, 0.98917651f, 0.99247953f, 0.99518473f, 0.99729046f, 0.99879546f,
    0.99969882f, 1.00000000f,
};

// 0, then 0.1 + 0.3 sqrt((i - 1) / 63).
const float kWeightCurve[kEchoBins] = {
    0.0000f, 0.1000f, 0.1378f, 0.1535f, 0.1655f, 0.1756f, 0.1845f, 0.1926f, 0.2000f, 0.2069f,
    0.2134f, 0.2195f, 0.2254f, 0.2309f, 0.2363f, 0.2414f, 0.2464f, 0.2512f, 0.2558f, 0.2604f,
    0.2648f, 0.2690f, 0.2732f, 0.2773f, 0.2813f, 0.2852f, 0.2890f, 0.2927f, 0.2964f, 0.3000f,
    0.3035f, 0.3070f, 0.3104f, 0.3138f, 0.3171f, 0.3204f, 0.3236f, 0.3268f, 0.3299f, 0.3330f,
    0.3360f, 0.3390f, 0.3420f, 0.3449f, 0.3478f, 0.3507f, 0.3535f, 0.3563f, 0.3591f, 0.3619f,
    0.3646f, 0.3673f, 0.3699f, 0.3726f, 0.3752f, 0.3777f, 0.3803f, 0.3828f, 0.3854f, 0.3878f,
    0.3903f, 0.3928f, 0.3952f, 0.3976f, 0.4000f,
};

// 1 + sqrt(i / 64).
const float kOverdriveCurve[kEchoBins] = {
    1.0000f, 1.1250f, 1.1768f, 1.2165f, 1.2500f, 1.2795f, 1.3062f, 1.3307f, 1.3536f, 1.3750f,
    1.3953f, 1.4146f, 1.4330f, 1.4507f, 1.4677f, 1.4841f, 1.5000f, 1.5154f, 1.5303f, 1.5449f,
    1.5590f, 1.5728f, 1.5863f, 1.5995f, 1.6124f, 1.6250f, 1.6374f, 1.6495f, 1.6614f, 1.6731f,
    1.6847f, 1.6960f, 1.7071f, 1.7181f, 1.7289f, 1.7395f, 1.7500f, 1.7603f, 1.7706f, 1.7806f,
    1.7906f, 1.8004f, 1.8101f, 1.8197f, 1.8292f, 1.8385f, 1.8478f, 1.8570f, 1.8660f, 1.8750f,
    1.8839f, 1.8927f, 1.9014f, 1.9100f, 1.9186f, 1.9270f, 1.9354f, 1.9437f, 1.9520f, 1.9601f,
    1.9682f, 1.9763f, 1.9843f, 1.9922f, 2.0000f,
};

PreferredGains FindPreferredGains(const float* gains, int count) {
  float sorted[24];
  ENGINE_CHECK(count > 0 && count <= 24);
  // Sorts a copy, so the caller's gains stay in the order of their bins.
  std::copy_n(gains, count, sorted);
  std::sort(sorted, sorted + count);
  // For 24 gains these are indices 17 and 11, for a single gain both are 0.
  return {.upper = sorted[3 * (count - 1) / 4], .middle = sorted[(count - 1) / 2]};
}

void Overdrive::Update(float middle_gain, int mult, float target_suppression, float min_overdrive) {
  // One minus a coherence may lie slightly below 0, where there is no logarithm.
  middle_gain = std::clamp(middle_gain, 0.f, 1.f);
  // Only a gain below 0.6 counts as a sign of echo.
  if (middle_gain < 0.6f && middle_gain < preferred_local_min) {
    preferred_min = preferred_local_min = middle_gain;
    has_new_min = true;
    new_min_age = 0;
  }
  // The local minimum creeps up so that a later, weaker one can count again: with mult 2 it takes
  // 1000 blocks from 0.2 to 0.6.
  preferred_local_min = std::min(preferred_local_min + 0.0008f / static_cast<float>(mult), 1.f);
  // The block that finds a minimum already counts as 1, so the target is set one block later, and
  // a still lower minimum in that block starts the wait anew.
  if (has_new_min && ++new_min_age == 2) {
    has_new_min = false;
    new_min_age = 0;
    // Solves minimum^target = e^target_suppression: for -6.9 and a minimum of 0.1 the target is
    // about 3. The small term keeps the logarithm finite at 0.
    target =
        std::max(target_suppression / (std::log(preferred_min + 1e-10f) + 1e-10f), min_overdrive);
  }
  // From 2 towards 5 the first step reaches 2.3; from 5 towards 2 only 4.97.
  const float memory = target < smoothed ? 0.99f : 0.9f;
  smoothed = memory * smoothed + (1 - memory) * target;
}

void ShapeGains(float gains[kEchoBins], float preferred_gain, float overdrive) {
  preferred_gain = std::clamp(preferred_gain, 0.f, 1.f);
  for (int i = 0; i < kEchoBins; ++i) {
    float gain = std::clamp(gains[i], 0.f, 1.f);
    // Only gains above the preferred one are drawn down; lower ones keep their value.
    if (gain > preferred_gain) {
      gain = kWeightCurve[i] * preferred_gain + (1 - kWeightCurve[i]) * gain;
    }
    // At bin 64, a gain of 1 with a preferred gain of 0.5 becomes 0.8 above, and an overdrive of 2
    // makes the exponent 4, leaving 0.41.
    gains[i] = std::pow(gain, overdrive * kOverdriveCurve[i]);
  }
}

}  // namespace OrvanRTC
