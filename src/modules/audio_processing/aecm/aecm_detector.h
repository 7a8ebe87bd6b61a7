// Who is heard in a block of the mobile echo control: the other side from the loudspeaker, somebody
// at the microphone, or both. It follows how loud both sides usually are and judges by that.
//
// Levels are logarithmic: 256 is a factor of 2. The routes are 0 quiet earpiece or headset,
// 1 earpiece, 2 loud earpiece, 3 speakerphone and 4 loud speakerphone.
#ifndef MODULES_AUDIO_PROCESSING_AECM_AECM_DETECTOR_H_
#define MODULES_AUDIO_PROCESSING_AECM_AECM_DETECTOR_H_

#include "modules/audio_processing/aecm/aecm_echo_path.h"
#include "modules/audio_processing/aecm/fixed_spectrum.h"

namespace OrvanRTC {

constexpr int kAecmSpeakerphone = 3;

// Follows a value upwards and downwards at two speeds: by 2^-shift of the difference.
int RtcAecm_AsymFilt(int old, int in, int up_shift, int down_shift);

struct AecmRange {
  static constexpr int kUnsetMin = 32767, kUnsetMax = -32768;
  int min = kUnsetMin, max = kUnsetMax, range = 0;

  int middle() const { return min + (range >> 1); }
  int quarter() const { return min + (range >> 2); }
  double At(double share) const { return min + share * range; }
};

struct AecmLevel {
  int now = 0;
  int smoothed = 0, previous_smoothed = 0;
  int slow = 0;
  AecmRange range;

  int rise() const { return smoothed - previous_smoothed; }
};

// Of the last five blocks.
template <typename Value>
struct AecmRecent {
  static constexpr int kBlocks = 5;
  Value values[kBlocks] = {};
  int next = 0;

  void Add(Value value) {
    values[next] = value;
    next = (next + 1) % kBlocks;
  }
  Value Sum() const {
    Value sum = 0;
    for (Value value : values) sum += value;
    return sum;
  }
  int CountPositive() const {
    int count = 0;
    for (Value value : values) count += value > 0;
    return count;
  }
};

struct AecmDetector {
  // Levels and flags from a block of both sides, the far end moved to where its echo is.
  void CalcEnergiesAndDetect(const FixedSpectrum& far, const FixedSpectrum& near, float coherence,
                             AecmEchoPath* path);

  bool is_starting() const { return blocks < 100; }

  // Settings.
  int echo_mode = kAecmSpeakerphone;
  int magic_id = 0;  // device model

  int blocks = 0;  // since the initialisation, up to a limit

  AecmLevel near, low_near;  // low: bins 0 and 1
  AecmLevel far, far_high;   // high: from bin 8 on
  AecmLevel stored_echo;     // as the stored path would have it
  AecmLevel residual;        // near end above that
  float mean_coherence = 0;  // of far and near end, in the bins of speech

  bool far_active = false;
  bool double_talk = false;  // somebody talks here, whether the far end does or not
  bool echo_latch = false;   // the far end has just ended, its echo may not have
  int echo_latch_blocks = 0;

 private:
  void FollowLevels();
  void FollowRanges();
  void DetectFarEnd();
  int CountFarBlocks() const;
  void DetectDoubleTalk();
  int CountTalkBlocks() const;

  int previous_echo_mode_ = kAecmSpeakerphone;
  AecmRecent<int> far_rises_, low_near_rises_, residual_rises_;
  AecmRecent<float> coherence_drops_;
  int far_excess_ = 0, near_excess_ = 0;  // above the minimum, on average
  int mean_residual_rise_ = 0;

  int far_active_blocks_ = 0;  // up to 5, which is proof
  bool far_was_falling_ = false;
  int far_exit_blocks_ = 0;
  int talk_blocks_ = 0;  // likewise
  int talk_hold_blocks_ = 0;
  bool path_may_be_too_loud_ = true;
};

// Finds out on an earpiece whether there is an echo at all: without one, its delay stays vague.
class AecmEarpieceDetector {
 public:
  void Update(int delay_quality, bool far_active);
  bool needs_no_suppression() const { return state_ == kNoEcho; }

 private:
  enum State { kUnknown, kNoEcho, kEcho };
  State state_ = kUnknown;
  int blocks_ = 0, last_quality_block_ = 0;
  int average_quality_ = 8192;  // Q14
  int good_checks_ = 0, poor_checks_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AECM_AECM_DETECTOR_H_
