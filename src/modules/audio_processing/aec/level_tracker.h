// Levels of smoothed powers, and when such a level means that somebody talks.
#ifndef MODULES_AUDIO_PROCESSING_AEC_LEVEL_TRACKER_H_
#define MODULES_AUDIO_PROCESSING_AEC_LEVEL_TRACKER_H_

namespace OrvanRTC {

constexpr int kLevelBins = 40;         // what counts as the low band in a level
constexpr float kPowerFloor = 1e-10f;  // silence, which has no logarithm

// In dB, 10 for a factor of 10 in amplitude; -58 for silence. power is a sum over kLevelBins.
float LowBandLevel(float power);
// The same of a single bin.
float BinLevel(float power);

// Becomes active when the level rises steeply, and inactive when it has fallen as much.
class LevelTracker {
 public:
  struct Limits {
    float threshold;  // rise or fall that counts
    float floor;      // above this level half a rise does
    float margin;     // movement against the trend that ends it
  };
  explicit LevelTracker(const Limits& limits) : limits_(limits) {}

  void Add(float level);  // once a block
  bool is_active() const { return is_active_; }

 private:
  void TrackSilence(float level);
  void TrackActivity(float level);
  void SetActive(bool is_active);

  Limits limits_;
  bool is_first_ = true;
  bool is_active_ = false;
  float rise_ = 0, fall_ = 0;  // since the trend began
  float last_ = 0;
  float max_ = 0, min_ = 0;  // range seen
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_LEVEL_TRACKER_H_
