// Foresees delay spikes that come back every 12 to 35 seconds, as a periodic scan on some wireless
// links causes them, and asks for more delay shortly before the next one.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_LONG_PERIOD_PREDICTOR_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_LONG_PERIOD_PREDICTOR_H_

#include <cstdint>
#include <list>

namespace OrvanRTC {

class Clock;

class LongPeriodPredictor {
 public:
  explicit LongPeriodPredictor(const Clock* clock) : clock_(clock) {}

  // Nothing is learned before the first call. -1 for lengths below 1.
  int SetPacketLengthMs(int length_ms);
  // Takes the time between two packets and the target level, both in packets.
  void UpdatePeaks(int inter_arrival_time, int target_level);
  int PredictedDelay();  // packets

 private:
  struct PeakGroup {
    int64_t time_ms;
    int32_t level_ms;
  };
  struct Period {
    int32_t period_ms;
    int32_t level_ms;
    int32_t count;    // confirmations
    int64_t time_ms;  // of the newest confirmation
  };
  struct Prediction {
    int64_t start_ms;
    int32_t extra_delay_ms;
  };

  void CloseGroup();
  void AnalyzePeakGroups();

  const Clock* const clock_;
  int packet_length_ms_ = 0;
  int64_t last_high_ms_ = -1;  // -1 while no group is open
  int64_t first_high_ms_ = -1;
  int32_t group_level_ms_ = 0;
  std::list<PeakGroup> peak_group_list_;  // newest first
  std::list<Period> periods_;
  std::list<Prediction> predictions_;  // oldest first
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_LONG_PERIOD_PREDICTOR_H_
