// Watches whether the filter has the echo, and where the echo is: it leaves the place where the
// filter holds it when a device changes its delay or somebody carries the loudspeaker away.
#ifndef MODULES_AUDIO_PROCESSING_AEC_ECHO_SEARCH_H_
#define MODULES_AUDIO_PROCESSING_AEC_ECHO_SEARCH_H_

#include "modules/audio_processing/aec/echo_finder.h"

namespace OrvanRTC {

// Places are blocks of 64 samples by which the echo lies behind the far end as it is read now.
class EchoSearch {
 public:
  explicit EchoSearch(int rate_hz);  // 8000 or 16000

  // Once a block in which the far end is heard: the near end before and after the filter. The
  // finder wants the same block, and then Look does.
  void Add(const float* near, const float* filtered, bool doubts_filter);
  EchoFinder* finder() { return &finder_; }
  // True when the echo was found.
  bool Look(const EchoFilter& filter);
  // Of that one: the filter has it, or will when its echo comes so many samples later.
  bool filter_has_echo() const { return filter_has_echo_; }
  int samples_later() const { return samples_later_; }
  bool is_out_of_reach() const { return is_out_of_reach_; }
  // The echo was lost a moment ago. What the filter knows of it will be of use where it is found,
  // so it learns nothing else meanwhile.
  bool has_lost_echo() const { return blocks_to_find_ > 0; }

  // The delay estimator's opinion after the same block.
  void FollowEstimate(int delay_ms);
  // The filter has not held an echo yet, and the estimate has been the same for a while. In a sound
  // that repeats itself, and while somebody talks here, it is wrong now and then.
  bool MissesEcho() const;
  bool HoldsEcho() const { return blocks_with_echo_ == blocks_per_second_; }

  // True when the echo was found out of the filter's reach. The far end is to be read from there,
  // and the estimator to forget the old place.
  bool Take(int* delay_ms);

 private:
  bool RemovesEcho() const;

  int blocks_per_second_;
  float near_power_ = 0, filtered_power_ = 0;
  int blocks_with_echo_ = 0;  // that the filter removed; up to a second of them

  bool doubted_filter_ = false;
  int blocks_to_find_ = 0;  // left, until the filter learns anew
  int place_ = 0;
  bool filter_has_echo_ = false;
  int samples_later_ = 0;
  bool is_out_of_reach_ = false;
  EchoFinder finder_;

  int estimate_ms_ = 0;
  int steady_blocks_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_ECHO_SEARCH_H_
