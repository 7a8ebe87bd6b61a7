// Compares sound with what it was one pitch period earlier.
#ifndef MODULES_AUDIO_PROCESSING_VAD_PITCH_FILTER_H_
#define MODULES_AUDIO_PROCESSING_VAD_PITCH_FILTER_H_

namespace OrvanRTC {

constexpr int kPitchPieces = 4;  // in a block of 30 ms
constexpr int kPitchPieceLength = 60;
constexpr int kPitchBlockLength = kPitchPieces * kPitchPieceLength;  // at 8 kHz
constexpr float kMinPitchLag = 20, kMaxPitchLag = 140;

// Filters that delay by 3.5 samples and by one more eighth of a sample a row.
constexpr int kPitchFractions = 8;
constexpr int kPitchFractionTaps = 9;
using PitchFractionTable = float[kPitchFractions][kPitchFractionTaps];
const PitchFractionTable& PitchFractions();

// Its memory is the sound in which every period is averaged with those before it. A copy can try
// lags and gains without touching the original.
class PitchFilter {
 public:
  // Lags in samples and gains of 0..0.45 are reached gradually within their piece. `similarity`,
  // -1..1, tells how well each piece repeats.
  void Process(const float* block, const float* lags, const float* gains, float* similarity);

 private:
  static constexpr int kStep = 12;         // samples with the same lag and gain
  static constexpr int kMemory = 140 + 8;  // what the longest lag reaches back to
  void Predict(const float* sound, float lag, float* predicted) const;

  const PitchFractionTable& fractions_ = PitchFractions();
  float memory_[kMemory] = {};
  float lag_ = 50;  // at the end of the last block
  float gain_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_VAD_PITCH_FILTER_H_
