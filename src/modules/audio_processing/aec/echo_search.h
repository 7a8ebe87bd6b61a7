// Watches whether the filter has the echo, and looks for the echo when it has left the place where
// the filter held it, because a device changed its delay or somebody carried the loudspeaker away.
#ifndef MODULES_AUDIO_PROCESSING_AEC_ECHO_SEARCH_H_
#define MODULES_AUDIO_PROCESSING_AEC_ECHO_SEARCH_H_

#include "modules/audio_processing/aec/echo_finder.h"

namespace OrvanRTC {

// Places are blocks of 64 samples by which the echo lies behind the far end as it is read now.
class EchoSearch {
 public:
  explicit EchoSearch(int rate_hz);  // 8000 or 16000

  // Once a block in which the far end is heard: the near end before and after the filter, and the
  // place where the filter has most of the echo.
  void Add(const float* near, const float* filtered, int filter_place, bool doubts_filter);
  // While it is on, the finder wants every block, and then Look does. True when the echo was found
  // where the filter had it, or at a new place.
  bool is_on() const { return is_on_; }
  EchoFinder* finder() { return &finder_; }
  bool Look();
  bool has_moved() const { return has_moved_; }

  // The delay estimator's opinion after the same block.
  void FollowEstimate(int delay_ms);
  // The filter has not held an echo yet, and the estimate has been the same for a while. In a sound
  // that repeats itself, and while somebody talks here, it is wrong now and then.
  bool MissesEcho() const;
  bool HoldsEcho() const { return blocks_with_echo_ == blocks_per_second_; }

  // True when the echo was found out of the filter's reach. The far end is to be read from there,
  // and the estimator to forget the old place. The search goes on until the filter has the echo.
  bool Take(int* delay_ms);

 private:
  bool RemovesEcho() const;

  int blocks_per_second_;
  float near_power_ = 0, filtered_power_ = 0;
  int blocks_with_echo_ = 0;     // that the filter removed; up to a second of them
  int blocks_without_echo_ = 0;  // since the last of those

  bool is_on_ = false;
  int blocks_left_ = 0;  // until it is given up
  int old_place_ = 0, place_ = 0;
  bool has_moved_ = false;
  bool is_out_of_reach_ = false;
  EchoFinder finder_;

  int estimate_ms_ = 0;
  int steady_blocks_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_ECHO_SEARCH_H_
