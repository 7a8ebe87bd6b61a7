// Keeps pictures coming through when the link to the receivers is full or loses some: what piles up
// passes before more is added, smaller pictures follow, and none is predicted from a lost one.
#ifndef MODULES_VIDEO_CODING_CODECS_PICTURE_FLOW_H_
#define MODULES_VIDEO_CODING_CODECS_PICTURE_FLOW_H_

#include <algorithm>
#include <cstdint>

#include "modules/video_coding/codecs/receiver_feedback_set.h"

namespace OrvanRTC {

// Times are in ms, cut to 32 bits; they are only subtracted.
class PictureFlow {
 public:
  void OnReports(const ReceiverFeedbackSet::Reports& reports) {
    if (reports.pictures > 0) some_lost_ = reports.good < reports.pictures;
  }
  // Before each picture, after the reports. delay_ms: how much later than usual they come.
  void Update(int64_t delay_ms, uint32_t now_ms) {
    link_is_full_ = delay_ms > kFullLinkMs;
    if (link_is_full_) last_full_ms_ = now_ms;
    if (!link_is_full_) attempts_ = 0;
    recovers_ = link_is_full_ || (recovers_ && now_ms - last_full_ms_ < kRecoveryMs);
  }
  void OnPicture(uint32_t now_ms) {
    last_picture_ms_ = now_ms;
    if (link_is_full_) attempts_ = std::min(attempts_ + 1, kMostAttempts);
  }

  // Not for ever: it may be the reports that do not come through.
  bool MustWait(uint32_t now_ms) const {
    return link_is_full_ && now_ms - last_picture_ms_ < kLongestPauseMs;
  }
  int32_t LimitRate(int32_t kbps) const { return recovers_ ? (kbps * 3 / 5) >> attempts_ : kbps; }
  // How many pictures may follow each other before one is predicted from a confirmed one.
  int32_t LimitChain(int32_t length) const { return some_lost_ || link_is_full_ ? 0 : length; }

 private:
  static constexpr int64_t kFullLinkMs = 200;
  static constexpr uint32_t kLongestPauseMs = 250;
  static constexpr uint32_t kRecoveryMs = 500;
  static constexpr int32_t kMostAttempts = 3;

  bool some_lost_ = false;  // of the pictures in the last reports
  bool link_is_full_ = false;
  bool recovers_ = false;
  int32_t attempts_ = 0;  // pictures sent although the link was full; each is smaller
  uint32_t last_full_ms_ = 0;
  uint32_t last_picture_ms_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_PICTURE_FLOW_H_
