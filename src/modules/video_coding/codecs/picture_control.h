// What the video encoders of a call decide alike for each picture: whether it is sent, as which
// kind, at which rate and with how much protection. Receivers must have what it is predicted from,
// so a call begins with key pictures until one of them, or a picture after it, is confirmed.
#ifndef MODULES_VIDEO_CODING_CODECS_PICTURE_CONTROL_H_
#define MODULES_VIDEO_CODING_CODECS_PICTURE_CONTROL_H_

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "modules/video_coding/codecs/picture_flow.h"
#include "modules/video_coding/codecs/receiver_feedback_set.h"

namespace OrvanRTC {

// Times in ms, rates in kbit/s.
class PictureControl {
 public:
  static constexpr int32_t kLargePicture = 921600;  // pixels

  // What encoders differ in.
  struct Traits {
    const char* name;
    size_t most_confirmations;  // that one takes with a picture, up to 32
    // All pictures refer to what came since the last key picture, whatever was confirmed before it.
    bool needs_last_key;
    // Begins anew with a key picture when nobody is left, and after a pause without receivers.
    bool begins_anew_alone;
    // On a way with a limit key pictures, too, get only the encoder's part of the pace.
    bool limits_key_pictures;
  };
  // The set outlives this.
  PictureControl(ReceiverFeedbackSet* receivers, const Traits& traits)
      : receivers_(*receivers), traits_(traits) {}

  // total_kbps: with protection, until receivers report.
  void Start(int32_t pixels, int32_t total_kbps);
  void SetSize(int32_t pixels) { pixels_ = pixels; }
  void OnLastReceiverLeft() { flow_.Reset(); }
  // Waits for a new confirmation.
  void BeginAnew(bool force_key_frame);

  // --- Before each picture ---

  struct News {
    bool key_frame = false;               // somebody asks for one
    std::optional<int32_t> encoder_kbps;  // for all streams together
  };
  // frame_rate: that the receivers can follow.
  News ReadReports(int32_t pixels, double frame_rate, int64_t now_ms);

  // The picture that the encoder coded last.
  struct CodedPicture {
    int32_t number = 0;
    bool key_frame = false;
  };
  struct Decision {
    bool key_frame = false;
    int32_t encoder_kbps = 0;
    int32_t total_kbps = 0;  // with protection; 0 for a key picture
    int32_t fec_level = 0;
    int32_t adaptive_length = 0;  // pictures in a row that nobody has confirmed
  };
  // None: the picture is withheld.
  std::optional<Decision> Decide(const CodedPicture& last, bool key_frame, int32_t encoder_kbps,
                                 int64_t now_ms);
  // Picture numbers, the oldest first. They are for one picture.
  std::span<const int32_t> Confirmations() const {
    return std::span(confirmations_).first(confirmation_count_);
  }
  void ForgetConfirmations() { confirmation_count_ = 0; }

  // --- After it ---

  // See PictureFlow.
  double RelativeSize(size_t bytes, double interval_ms) const {
    return flow_.RelativeSize(bytes, interval_ms);
  }
  bool IsOverdue() const { return flow_.IsOverdue(); }

  // references_left: the encoder still has a confirmed one.
  void OnCoded(const CodedPicture& picture, int64_t now_ms, bool references_left = true);
  // Before its packets leave, when the sender knows its protection. Without packets it is too
  // large.
  PacketPlan OnSending(const CodedPicture& picture, size_t bytes, int64_t now_ms);
  void OnSendingSmallKey(const PacketPlan& plan, int32_t number, int64_t now_ms);
  bool BeginsAnew() const { return force_key_frame_; }  // with the next picture

  // For whoever has just come, too.
  bool IsKeyUnderWay(int64_t now_ms) const;
  bool IsConnected() const { return connected_; }
  int32_t TotalKbps() const { return total_kbps_; }
  int32_t MinRoundTripMs() const { return min_round_trip_ms_; }
  int32_t LossPercent() const { return loss_percent_; }
  int32_t GoodPercent() const { return good_percent_; }  // of the pictures; 0: not known yet

 private:
  void TakeReports();
  bool KeyFrameAsked(int64_t now_ms);
  std::optional<int32_t> CheckRate(int32_t pixels);
  void UpdateGoodPercent(int64_t now_ms);
  bool IsConfirmed(const CodedPicture& last) const;

  ReceiverFeedbackSet& receivers_;
  const Traits traits_;
  PictureFlow flow_;
  int32_t pixels_ = 0;

  bool connected_ = false;
  bool force_key_frame_ = false;
  int32_t first_key_number_ = -1;  // since BeginAnew; -1: none yet
  int64_t first_key_ms_ = 0;
  int32_t last_key_number_ = -1;
  std::optional<int64_t> last_key_ms_;
  int64_t small_key_left_ms_ = 0;        // that one, in the small stream
  int64_t confirmation_timeout_ms_ = 0;  // then another key picture follows
  std::array<int32_t, 32> confirmations_ = {};
  size_t confirmation_count_ = 0;

  // Pictures are predicted from the last key picture alone: any of them does for one who fell
  // behind.
  bool somebody_may_follow_ = false;

  // From the reports.
  bool check_rate_ = false;
  int32_t min_round_trip_ms_ = 0;
  int32_t loss_percent_ = 0;
  int32_t adaptive_length_ = 0;
  int32_t fec_level_ = 0;
  int32_t total_kbps_ = 0;
  int32_t reported_pictures_ = 0;
  int32_t good_pictures_ = 0;
  int32_t good_percent_ = 0;
  std::optional<int64_t> period_start_ms_;
  std::optional<int64_t> last_alone_ms_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_PICTURE_CONTROL_H_
