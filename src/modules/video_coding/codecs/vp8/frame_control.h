// What only VP8's part of a call decides: how many frames a second there are, and what the encoder
// learns of each.
#ifndef MODULES_VIDEO_CODING_CODECS_VP8_FRAME_CONTROL_H_
#define MODULES_VIDEO_CODING_CODECS_VP8_FRAME_CONTROL_H_

#include <cstdint>
#include <optional>

#include "modules/video_coding/codecs/picture_control.h"
#include "vp8/common/vid_codec_extra.h"

namespace OrvanRTC {

struct VideoCodec;

// Keeps its state in the record that the encoder reads and writes with every frame. Times are in
// ms, cut to 32 bits; they are only subtracted.
class VP8FrameControl {
 public:
  static constexpr PictureControl::Traits kTraits = {.name = "VP8",
                                                     .most_confirmations = 16,
                                                     .needs_last_key = true,
                                                     .begins_anew_alone = false,
                                                     .limits_key_pictures = true};
  // Both outlive this.
  VP8FrameControl(vid_codec_extra_t* record, PictureControl* pictures)
      : record_(*record), pictures_(*pictures) {}

  // Sets up the record. May lower the codec's frame rate.
  void Start(VideoCodec* codec);

  struct Decision {
    bool withheld = true;
    bool key_frame = false;
    int32_t total_kbps = -1;  // with protection; -1: nothing new
  };
  // key_frame_wanted: by the sender. target_kbps: the encoder's rate, which reports may change.
  Decision Decide(int64_t now_ms, bool key_frame_wanted, uint32_t* target_kbps);

  void OnEncodeAttempt(uint32_t now_ms);
  // The encoder changes its quantiser in small steps. Where the way has become narrower its
  // pictures would hold up each other and the voice for seconds, so they are coded again with a
  // quantiser that fits, or in part; for that the record is then ready.
  bool MustCodeAgain();
  // False when the encoder took the frame back: it must not be sent.
  bool OnEncoded(int64_t now_ms);
  PictureControl::CodedPicture LastFrame() const {
    return {record_.frame_id, record_.frame_type == 0};
  }

  // Whether a frame may follow now, so that no second has more frames than the rate allows.
  bool IsDue(uint32_t now_ms) const;

 private:
  uint32_t FrameIntervalMs() const;
  // part_percent: of its size; 0: all of it.
  void CodeAgain(int32_t quantiser, int32_t part_percent);

  vid_codec_extra_t& record_;
  PictureControl& pictures_;
  double max_frame_rate_ = 0;
  std::optional<int32_t> usual_quantiser_;  // until pictures are as fine again as the way allows
  // In a row that were made coarser and added nothing. From the most on they are coded in part, or
  // so little use would keep the way's limit as low as it is.
  int32_t idle_frames_ = 0;
  bool starting_ = true;  // the first frame after a start is withheld
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_VP8_FRAME_CONTROL_H_
