// Finds the pitch of a voice: how long a period is and how alike the periods are.
#ifndef MODULES_AUDIO_PROCESSING_VAD_PITCH_ANALYSIS_H_
#define MODULES_AUDIO_PROCESSING_VAD_PITCH_ANALYSIS_H_

#include "modules/audio_processing/vad/half_rate.h"
#include "modules/audio_processing/vad/pitch_filter.h"

namespace OrvanRTC {

struct Pitch {
  float lags[kPitchPieces];   // samples at 8 kHz, 20..140
  float gains[kPitchPieces];  // 0..0.45
};

class PitchAnalysis {
 public:
  static constexpr int kBlockLength = 2 * kPitchBlockLength;  // at 16 kHz

  // `block` follows the one before it without a gap.
  Pitch Process(const float* block);

 private:
  // Lags of the search, on every second sample of the 8 kHz sound.
  static constexpr int kMinLag = 8, kNumLags = 64;
  static constexpr int kSearchBlock = kPitchBlockLength / 2;
  static constexpr int kSearchHistory = kMinLag + kNumLags - 1;
  static constexpr int kPredictionOrder = 6;

  void TakeLowerBand(const float* block, float* band);
  void Weight(const float* band, float* weighted);
  // The lags at the start and at the end of the block.
  void FindLags(const float* weighted, float* start, float* end);
  void Correlate(const float* segment, const float* boost, float* correlation) const;

  float high_pass_[2] = {}, second_high_pass_[2] = {};
  HalfRate to_8_khz_, to_4_khz_;
  // The last piece and what the predictors reach back to.
  float last_piece_[kPitchPieceLength] = {};
  float past_weighted_[kPredictionOrder] = {};  // the newest last
  float smoothing_[2] = {};
  float search_history_[kSearchHistory] = {};
  PitchFilter filter_;
  float last_lag_ = 50;
  float last_gain_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_VAD_PITCH_ANALYSIS_H_
