// Notices that the echo has left the place where the filter held it, because a device changed its
// delay or somebody carried the loudspeaker away, and finds it again within seconds.
#ifndef MODULES_AUDIO_PROCESSING_AEC_ECHO_SEARCH_H_
#define MODULES_AUDIO_PROCESSING_AEC_ECHO_SEARCH_H_

namespace OrvanRTC {

class EchoSearch {
 public:
  explicit EchoSearch(int rate_hz);  // 8000 or 16000

  // Once a block of 64 samples in which the far end is heard, with the near end before and after
  // the filter. True when a search begins: the delay estimator has to forget the old place.
  bool Add(const float* near, const float* filtered);
  // Then the estimate after the same block: how far the echo lies behind the far end.
  void FollowEstimate(int delay_ms, int quality);
  // The filter has not held an echo yet, and the estimate has been the same for a while. In a sound
  // that repeats itself, and while somebody talks here, it is wrong now and then.
  bool MissesEcho() const;

  // True when the echo is steadily somewhere out of the filter's reach. The far end is to be read
  // from there, and the estimator to forget once more; the search ends when the filter has the
  // echo.
  bool Take(int* delay_ms);

 private:
  bool RemovesEcho() const;

  int blocks_per_second_;
  float near_power_ = 0, filtered_power_ = 0;
  int blocks_with_echo_ = 0;     // that the filter removed; up to a second of them
  int blocks_without_echo_ = 0;  // since the last of those
  bool is_searching_ = false;

  int delay_ms_ = 0;
  int steady_blocks_ = 0;
  bool has_found_ = false;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_ECHO_SEARCH_H_
