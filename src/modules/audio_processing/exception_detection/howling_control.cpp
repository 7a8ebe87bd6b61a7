/*
 * Looks for howling in the spectrum of each block and turns the sound down in pieces. Analyze
 * picks the highest peak, tests it as a clear tone and as a loud upper band that persists, and
 * moves the gain at once, while the level follows only when the evidence repeats. Apply uses the
 * gain only while the level is above 0, so a single tonal block changes nothing that is heard.
 * TakeState and TakeEvent report and clear what has gathered.
 */
#include "modules/audio_processing/exception_detection/howling_control.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr int kLastPeak = kHowlingBins - 2;  // has two neighbours
constexpr int kFirstTone = 4;
// A sine of peak A gives A * 64 in a transform of 128 samples, so 2500 becomes 160000.
constexpr float kLoudTone = 160000;  // a sine with a peak of 2500
constexpr float kLoudBand = 130000;
constexpr float kAboveHarmonics = 5.6234f;   // 15 dB
constexpr float kAboveNeighbours = 1.4125f;  // 3 dB
constexpr float kSpeech = 0.9f, kCertainSpeech = 0.95f;

constexpr int kRepeatedTones = 5;
constexpr float kBandProof = 10;
constexpr size_t kPersistentMarks = 21;

constexpr float kFall = 0.92f, kQuickFall = 0.5f, kRise = 1.002f;
constexpr float kLeastGain = 0.01f;

constexpr int kHighestLevel = 7;
constexpr int kBlocksToRise = 100, kBlocksToFall = 1250;

struct Peak {
  float position;  // in bins
  float magnitude;
};

// The top of a parabola through the peak and its neighbours.
Peak Interpolate(const float* magnitudes, int peak) {
  // For magnitudes 1, 4, 3 the slope is 1 and the curvature -4, so the offset is -0.25: the top
  // lies 0.25 bins above the peak and is 4.125 high. Three values in a line have no top, and the
  // peak stays as it is.
  const float slope = 0.5f * (magnitudes[peak + 1] - magnitudes[peak - 1]);
  const float curvature = magnitudes[peak - 1] + magnitudes[peak + 1] - 2 * magnitudes[peak];
  const float offset = curvature == 0 ? 0 : slope / curvature;
  return {static_cast<float>(peak) - offset, magnitudes[peak] - 0.5f * offset * slope};
}

float MagnitudeAt(const float* magnitudes, float position) {
  position = std::clamp(position, 1.f, static_cast<float>(kHowlingBins - 1));
  // At position 63 the bin is held at 62 and the share is 1, which gives the last magnitude
  // without reading past it.
  const int bin = std::min(static_cast<int>(position), kLastPeak);
  const float share = position - static_cast<float>(bin);
  return (1 - share) * magnitudes[bin] + share * magnitudes[bin + 1];
}

bool IsTone(const float* magnitudes, int peak) {
  if (peak < kFirstTone || magnitudes[peak] < kLoudTone) return false;
  const Peak top = Interpolate(magnitudes, peak);
  for (float factor : {0.5f, 2.f, 3.f}) {
    // Half the frequency is tried too, as the peak may itself be a harmonic. Double and triple may
    // lie past the end: for a peak at bin 40 both are held at 62, and bins 61 to 63 are compared.
    const int bin = std::min(static_cast<int>(std::lround(factor * top.position)), kLastPeak);
    const float harmonic = *std::max_element(magnitudes + bin - 1, magnitudes + bin + 2);
    if (top.magnitude < kAboveHarmonics * harmonic) return false;
  }
  for (float offset = 1; offset <= 4; ++offset) {
    const float neighbour = std::max(MagnitudeAt(magnitudes, top.position - offset),
                                     MagnitudeAt(magnitudes, top.position + offset));
    if (top.magnitude < kAboveNeighbours * neighbour) return false;
  }
  return true;
}

}  // namespace

void HowlingControl::Reset(int rate_hz) {
  rate_hz_ = rate_hz;
  gain_ = 1;
  is_detected_ = false;
  state_ = {};
}

void HowlingControl::Enable(bool enable) {
  is_on_ = enable;
  Reset(rate_hz_);
}

bool HowlingControl::FindPersistentBand(int peak, int second, float magnitude) {
  if (magnitude > kLoudBand) {
    for (int bin : {peak, second}) {
      if (bin >= kFirstBand) ++state_.band_counts[bin - kFirstBand];
    }
  }
  bool is_persistent = false;
  for (int band = 0; band < kHowlingBins - kFirstBand; ++band) {
    float& count = state_.band_counts[band];
    // A band hit in every block reaches 10.36 at the 11th, passes the proof of 10, and has the 22
    // marks it needs at the 32nd block.
    count = count > 1e-3f ? 0.99f * count : 0;  // never a denormal number
    Slots& marks = state_.band_marks[band];
    marks[state_.slot] = count >= kBandProof;
    is_persistent |= marks.count() > kPersistentMarks;
  }
  return is_persistent;
}

void HowlingControl::Analyze(const float magnitudes[kHowlingBins], float voice_probability) {
  if (!is_on_) return;
  int peak = 1, second = 2;
  for (int bin = 1; bin <= kLastPeak; ++bin) {
    if (magnitudes[bin] > magnitudes[peak]) {
      // The old peak moves down to second place, as it is higher than what stood there.
      second = peak;
      peak = bin;
    } else if (bin != peak && magnitudes[bin] > magnitudes[second]) {
      second = bin;
    }
  }
  state_.peak_frequency_hz =
      static_cast<float>(peak) * static_cast<float>(rate_hz_) / (2 * kHowlingBins);

  const bool is_persistent = FindPersistentBand(peak, second, magnitudes[peak]);
  const bool is_tone = voice_probability <= kSpeech && IsTone(magnitudes, peak);
  // Tones count together only if they stay in one bin; a tone elsewhere starts a new history.
  if (is_tone && peak != state_.last_peak) {
    state_.tones.reset();
    state_.last_peak = peak;
  }
  state_.tones[state_.slot] = is_tone;
  // Moves on only now, because the band marks and the tone of a block share one slot.
  state_.slot = (state_.slot + 1) % kSlots;
  const bool is_repeated = state_.tones.count() > kRepeatedTones;

  is_detected_ = is_tone || is_persistent;
  if (is_detected_) {
    // From 1 to the least gain takes 56 blocks at 0.92 but 7 at 0.5. The way back at 1.002 takes
    // about 2300 blocks, unless certain speech restores the gain at once.
    gain_ *= is_repeated && is_persistent ? kQuickFall : kFall;
  } else {
    gain_ = voice_probability > kCertainSpeech ? 1 : gain_ * kRise;
  }
  gain_ = std::clamp(gain_, kLeastGain, 1.f);
  UpdateLevel(is_repeated || is_persistent);
}

void HowlingControl::UpdateLevel(bool is_howling) {
  State& s = state_;
  if (is_howling) {
    s.quiet_blocks = 0;
    if (s.level == 0) {
      s.level = 1;
      s.active_blocks = 0;
      s.has_event = true;
    } else if (++s.active_blocks == kBlocksToRise) {
      s.level = std::min(s.level + 2, kHighestLevel);
      s.active_blocks = 0;
      s.has_event = true;
    }
  } else if (s.level > 0 && ++s.quiet_blocks == kBlocksToFall) {
    // Takes 1250 quiet blocks in a row, since one howling block starts the count again. From level
    // 7 it goes 5, 3, 1, 0.
    s.level = std::max(s.level - 2, 0);
    s.quiet_blocks = 0;
    if (s.level == 0) s.active_blocks = 0;
  }
}

void HowlingControl::Apply(int16_t* low_band, int16_t* high_band, int count,
                           float voice_probability) {
  if (!is_on_ || state_.level == 0) return;
  float before = 0, after = 0;
  for (int i = 0; i < count; ++i) {
    const float sample = low_band[i];
    low_band[i] = FloatToInt16(sample * gain_);
    before += sample * sample;
    after += static_cast<float>(low_band[i]) * low_band[i];
  }
  if (high_band != nullptr) std::fill_n(high_band, count, int16_t{0});
  // These are energies, so a piece counts as lowered when the gain is below about 0.84.
  if (voice_probability > kSpeech && after < 0.707f * before) ++state_.lowered_pieces;
}

int HowlingControl::TakeState() {
  const int state = (state_.level > 0 ? 1024 : 0) + state_.lowered_pieces;
  state_.lowered_pieces = 0;
  return state;
}

// The frequency is that of the last analyzed block, not of the one that raised the event, and it
// is written even without an event.
bool HowlingControl::TakeEvent(float* peak_frequency_hz) {
  *peak_frequency_hz = state_.peak_frequency_hz;
  return std::exchange(state_.has_event, false);
}

}  // namespace OrvanRTC
