// Recognises large delays that come back every few seconds.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_DELAY_PEAK_DETECTOR_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_DELAY_PEAK_DETECTOR_H_

#include <list>

namespace OrvanRTC {

class DelayPeakDetector {
 public:
  void Reset();
  void SetPacketAudioLength(int length_ms);
  bool peak_found() const { return peak_found_; }
  // -1 without peaks. One that is far higher than all others doesn't count.
  int MaxPeakHeight() const;  // packets
  int MaxPeakPeriod() const;  // ms

  // Takes the time between two packets and the target level, both in packets; answers whether
  // peaks are to be expected.
  bool Update(int inter_arrival_time, int target_level);
  void IncrementCounter(int elapsed_ms);

 private:
  struct Peak {
    int period_ms;
    int peak_height_packets;
  };

  std::list<Peak> peak_history_;  // oldest first
  bool peak_found_ = false;
  int peak_detection_threshold_ = 0;
  int peak_period_counter_ms_ = -1;  // since the last peak, -1 before the first
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_DELAY_PEAK_DETECTOR_H_
