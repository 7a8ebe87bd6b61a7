// Finds the tone of a feedback loop in the microphone's sound, and lowers the sound until the loop
// breaks. Howling is one narrow peak without harmonics that stays where it is; speech is not.
#ifndef MODULES_AUDIO_PROCESSING_EXCEPTION_DETECTION_HOWLING_CONTROL_H_
#define MODULES_AUDIO_PROCESSING_EXCEPTION_DETECTION_HOWLING_CONTROL_H_

#include <bitset>
#include <cstdint>

namespace OrvanRTC {

constexpr int kHowlingBins = 64;  // bin k is at k * rate / 128 Hz

class HowlingControl {
 public:
  // What was found so far is forgotten; the switch stays.
  void Reset(int rate_hz);
  void Enable(bool enable);

  // Once for each block of 64 samples, with the magnitudes of it and the block before. Bin 0 is not
  // looked at. The probability is that of speech.
  void Analyze(const float magnitudes[kHowlingBins], float voice_probability);

  // Lowers the sound while there is howling; the band above 8000 Hz, or null, is then silent.
  void Apply(int16_t* low_band, int16_t* high_band, int count, float voice_probability);

  bool is_tone_detected() const { return is_detected_; }
  float gain() const { return gain_; }
  // 1024 while there is howling, plus the pieces of speech that were lowered since the last call.
  int TakeState();
  // Whether howling began or grew worse since the last call.
  bool TakeEvent(float* peak_frequency_hz);

 private:
  static constexpr int kSlots = 25;  // blocks that are remembered
  static constexpr int kFirstBand = kHowlingBins / 2;
  using Slots = std::bitset<kSlots>;

  struct State {
    float peak_frequency_hz = 0;
    int last_peak = -1;  // bin
    Slots tones;

    // The upper bins, in which a loud peak counts even if it is no clear tone.
    float band_counts[kHowlingBins - kFirstBand] = {};
    Slots band_marks[kHowlingBins - kFirstBand];
    int slot = 0;

    int level = 0;                            // 0 is no howling, then 1, 3, 5 and 7
    int active_blocks = 0, quiet_blocks = 0;  // since the level changed
    int lowered_pieces = 0;                   // of speech
    bool has_event = false;
  };

  bool FindPersistentBand(int peak, int second, float magnitude);
  void UpdateLevel(bool is_howling);

  bool is_on_ = false;
  int rate_hz_ = 16000;
  float gain_ = 1;
  bool is_detected_ = false;  // in the last block
  State state_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_EXCEPTION_DETECTION_HOWLING_CONTROL_H_
