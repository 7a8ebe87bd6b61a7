// Decides for each frame of a call whether it is sent, as which kind, at which rate and with how
// much protection: receivers must have what it is predicted from. It begins with key frames until
// one of them, or a frame after it, is confirmed.
#ifndef MODULES_VIDEO_CODING_CODECS_VP8_FRAME_CONTROL_H_
#define MODULES_VIDEO_CODING_CODECS_VP8_FRAME_CONTROL_H_

#include <cstddef>
#include <cstdint>

#include "modules/video_coding/codecs/picture_flow.h"
#include "modules/video_coding/codecs/receiver_feedback_set.h"
#include "vp8/common/vid_codec_extra.h"

namespace OrvanRTC {

struct VideoCodec;

// Keeps its state in the record that the encoder reads and writes with every frame. Times are in
// ms, cut to 32 bits; they are only subtracted.
class VP8FrameControl {
 public:
  // Both outlive this.
  VP8FrameControl(vid_codec_extra_t* record, ReceiverFeedbackSet* receivers)
      : record_(*record), receivers_(*receivers) {}

  // Sets up the record. May lower the codec's frame rate.
  void Start(VideoCodec* codec);
  void SetSize(int32_t width, int32_t height) { pixels_ = width * height; }
  // Forgets what was confirmed.
  void BeginAnew(bool force_key_frame);

  struct Decision {
    bool withheld = true;
    bool key_frame = false;
    int32_t total_kbps = -1;  // with protection; -1: nothing new
  };
  // key_frame_wanted: by the sender. target_kbps: the encoder's rate, which reports may change.
  Decision Decide(int64_t now_ms, bool key_frame_wanted, uint32_t* target_kbps);

  void OnEncodeAttempt(uint32_t now_ms);
  void OnEncodeFailed() { record_.ack_count = 0; }
  // False when the encoder took the frame back: it must not be sent.
  bool OnEncoded(int64_t now_ms);
  // Before its packets leave, when the sender knows its protection.
  PacketPlan OnSending(size_t bytes, int64_t now_ms);

  // Whether a frame may follow now, so that no second has more frames than the rate allows.
  bool IsDue(uint32_t now_ms) const;

  bool IsKeyLeaving(int64_t now_ms) const { return flow_.IsKeyLeaving(now_ms); }
  bool IsConnected() const { return record_.connected == 1; }
  int32_t LastTotalKbps() const { return last_total_kbps_; }

 private:
  void ReadReports();
  bool KeyFrameAsked();
  bool CheckRate(uint32_t* target_kbps);
  void UpdateGoodPercent(uint32_t now_ms);
  bool IsConfirmed() const;
  uint32_t FrameIntervalMs() const;

  vid_codec_extra_t& record_;
  ReceiverFeedbackSet& receivers_;
  PictureFlow flow_;
  int32_t adaptive_length_ = 0;
  int32_t pixels_ = 0;
  double max_frame_rate_ = 0;
  bool check_rate_ = false;
  int32_t last_total_kbps_ = 0;

  bool force_key_frame_ = false;
  int32_t first_key_frame_id_ = -1;  // since BeginAnew; -1: none yet
  bool any_key_frame_ = false;
  int64_t last_key_frame_ms_ = 0;
  int64_t confirmation_timeout_ms_ = 0;  // then another key frame follows
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_VP8_FRAME_CONTROL_H_
