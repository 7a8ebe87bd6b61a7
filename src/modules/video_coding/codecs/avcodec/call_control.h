// What only H.264's part of a call decides: the rates of its two streams, and how many pictures a
// second the receivers can follow.
#ifndef MODULES_VIDEO_CODING_CODECS_AVCODEC_CALL_CONTROL_H_
#define MODULES_VIDEO_CODING_CODECS_AVCODEC_CALL_CONTROL_H_

#include <array>
#include <cstdint>
#include <optional>

#include "modules/video_coding/codecs/picture_control.h"

namespace OrvanRTC {

class H264CallControl {
 public:
  static constexpr PictureControl::Traits kTraits = {.name = "H264",
                                                     .most_confirmations = 32,
                                                     .needs_last_key = false,
                                                     .begins_anew_alone = true,
                                                     .limits_key_pictures = false};
  struct Settings {
    int32_t width, height;
    float max_frame_rate;
    int32_t second_kbps;  // most for the second stream
    float second_share;
  };
  // The pictures outlive this.
  explicit H264CallControl(PictureControl* pictures) : pictures_(*pictures) {}

  void Start(const Settings& settings);
  // Confirmations of the old size don't count for the new one.
  void ChangeSize(int32_t width, int32_t height);
  // As PictureControl::Decide.
  std::optional<PictureControl::Decision> Decide(const PictureControl::CodedPicture& last,
                                                 bool key_frame_wanted, int64_t now_ms);
  int32_t SecondKbps() const { return second_kbps_; }
  // A count, picture numbers and their statuses, as the encoder takes them.
  using Acknowledgements = std::array<int, 1 + 2 * kTraits.most_confirmations>;
  Acknowledgements ListConfirmations() const;

 private:
  void SetRate(int32_t kbps);
  void UpdateFrameRate();

  PictureControl& pictures_;
  Settings settings_ = {};
  int32_t main_kbps_ = 0;
  int32_t second_kbps_ = 0;
  double frame_rate_ = 0;  // that the receivers can follow
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_AVCODEC_CALL_CONTROL_H_
