// Decides when a wave device needs its next playout block. It measures how much sound waits in the
// sound card, from the card's position counter, and adapts how much shall wait.
#ifndef MODULES_AUDIO_DEVICE_WIN_WAVE_PLAYOUT_PACER_H_
#define MODULES_AUDIO_DEVICE_WIN_WAVE_PLAYOUT_PACER_H_

#include <atomic>
#include <cstdint>

#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Sample counts and times are 32 bits wide and wrap.
class WavePlayoutPacer {
 public:
  static constexpr uint32_t kSamplesPerMs = 48;

  explicit WavePlayoutPacer(Tracer trace) : trace_(trace) {}

  // Before a new run of the device, and when it begins to play.
  void Reset();
  void Start();

  void AddWritten(uint32_t samples) { written_ += samples; }

  // Milliseconds of sound that the card holds. position: its counter, which may wrap at any power
  // of two from 2^16 on. queued_blocks: 10 ms blocks that it has not handed back.
  uint32_t MeasureDelay(uint32_t position, uint32_t queued_blocks, uint32_t now_ms);

  // One look at the measured delay: true when a block is to be written. Adapt follows each look.
  // fixed_threshold_ms: takes the place of the adapted one; 0: none.
  bool NeedsBlock(uint32_t delay_ms, uint16_t fixed_threshold_ms);
  void Adapt();

  uint16_t check_interval_ms() const { return check_interval_ms_; }
  uint16_t threshold_ms() const { return threshold_ms_; }
  uint16_t min_threshold_ms() const { return min_threshold_ms_; }
  // The card plays slower than the clock: its position counter is not believed until it has kept
  // the clock's pace for 10 s.
  bool distrusts_position() const { return distrust_ > 0; }
  // Raised with each rise of the distrust; any thread may ask.
  bool warning() const { return warning_; }
  void ClearWarning() { warning_ = false; }

 private:
  void FollowWrap(uint32_t position);
  void FilterDrift(uint32_t delay_ms, uint32_t position, uint32_t now_ms);
  // By so much. looks: those that count already towards the next rise.
  void RaiseThresholds(uint16_t min_by_ms, uint16_t by_ms, uint16_t looks);

  const Tracer trace_;

  std::atomic<uint16_t> check_interval_ms_ = 10;  // read by the thread without the device's lock
  uint16_t threshold_ms_ = 80;
  uint16_t min_threshold_ms_ = 20;
  bool intro_ = true;
  int underruns_ = 0;
  int looks_ = 0;  // since the last change

  uint32_t written_ = 0;
  uint32_t last_written_ = 0;
  uint32_t last_position_ = 0;
  int distrust_ = 0;
  uint32_t last_slow_ms_ = 0;
  uint16_t trusted_min_threshold_ms_ = 0;  // from before the distrust
  std::atomic<bool> warning_ = false;

  int32_t drift_ = 0;               // filtered, 10 for each ms
  int32_t last_difference_ms_ = 0;  // of played time and clock
  int looks_until_filter_ = 0;
  uint32_t last_filter_ms_ = 0;

  int delay_reports_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_WAVE_PLAYOUT_PACER_H_
