// What the canceller tells of itself: how much echo the room returns and how much of it is removed,
// and how far the echo lies behind the sound that was played.
#ifndef MODULES_AUDIO_PROCESSING_AEC_ECHO_METRICS_H_
#define MODULES_AUDIO_PROCESSING_AEC_ECHO_METRICS_H_

#include "modules/audio_processing/aec/echo_spectrum.h"

namespace OrvanRTC {

// In dB; -100 and 100 until the first value.
struct EchoStats {
  float instant = -100;
  float average = -100;
  float min = 100;
  float max = -100;
  float upper_mean = -100;  // of the values that were not below the average

  void Add(float value);

 private:
  float sum_ = 0, upper_sum_ = 0;
  int count_ = 0, upper_count_ = 0;
};

// Mean power over about a second and the quietest moment of it.
class PowerLevel {
 public:
  void Add(const EchoSpectrum& spectrum);  // once a block

  float average() const { return average_; }
  float min() const { return min_; }
  float above_min() const;  // the average without what is always there
  bool is_new() const { return blocks_ == 0 && frames_ == 0; }
  bool is_interval_start() const { return frames_ == 0; }

 private:
  float block_sum_ = 0, frame_sum_ = 0;
  int blocks_ = 0, frames_ = 0;
  float min_ = 1e17f;
  float average_ = 0;
};

// All members want one call a block, Update the last.
struct EchoMetrics {
  PowerLevel far, near;
  PowerLevel linear_output;      // after the filter
  PowerLevel suppressed_output;  // after the suppressor as well

  EchoStats return_loss;              // from the loudspeaker to the microphone
  EchoStats return_loss_enhancement;  // by filter and suppressor
  EchoStats filter_enhancement;       // by the filter alone

  void Update(bool has_echo);

 private:
  int echo_blocks_ = 0;  // of the interval at hand
};

// Counts delays as the estimator reports them.
class DelayLog {
 public:
  // In blocks. A correction that the room no longer needs makes the echo come that much too early.
  static constexpr int kHistory = 185;
  static constexpr int kLookahead = 60;

  void Add(int delay_blocks);  // lookahead included; negative when not known
  void ClearHistogram();

  // -1 in all three without a delay since the last time.
  struct Summary {
    int median_ms = -1;
    int deviation_ms = -1;
    float fraction_poor = -1;  // of the delays that the filter does not reach
  };
  // The first call evaluates what there is; from then on the log does so by itself, every 1250
  // delays, and counts anew.
  const Summary& StartSummaries(int ms_per_block);
  // The same for somebody who only wants to know: does not begin the evaluations.
  Summary Look(int ms_per_block) const;

 private:
  Summary Summarize(int ms_per_block) const;
  void Evaluate();

  int histogram_[kHistory] = {};
  int count_ = 0;
  int ms_per_block_ = 0;  // 0 until StartSummaries
  Summary summary_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_ECHO_METRICS_H_
