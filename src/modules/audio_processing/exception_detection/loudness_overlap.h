// How often the far end is loud when the near end is.
#ifndef MODULES_AUDIO_PROCESSING_EXCEPTION_DETECTION_LOUDNESS_OVERLAP_H_
#define MODULES_AUDIO_PROCESSING_EXCEPTION_DETECTION_LOUDNESS_OVERLAP_H_

namespace OrvanRTC {

class LoudnessOverlap {
 public:
  // Mean powers of a bin, once a block; nothing is learnt without counting.
  void Add(float near_power, float far_power, bool counts);
  // Of the last 1250 blocks that were counted; 1 when the near end was hardly ever loud.
  int percent() const { return percent_; }

 private:
  float near_power_ = 0, far_power_ = 0;  // smoothed
  int blocks_ = 0, near_blocks_ = 0, both_blocks_ = 0;
  int percent_ = 1;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_EXCEPTION_DETECTION_LOUDNESS_OVERLAP_H_
