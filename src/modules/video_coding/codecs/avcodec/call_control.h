// Decides for each picture of a call whether it is sent, as which kind, at which rate and with how
// much protection: the receivers must have got what it is predicted from. It begins with key
// frames until one of them, or a picture after it, is confirmed.
#ifndef MODULES_VIDEO_CODING_CODECS_AVCODEC_CALL_CONTROL_H_
#define MODULES_VIDEO_CODING_CODECS_AVCODEC_CALL_CONTROL_H_

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "modules/video_coding/codecs/picture_flow.h"
#include "modules/video_coding/codecs/receiver_feedback_set.h"

namespace OrvanRTC {

class H264CallControl {
 public:
  struct Settings {
    int32_t width, height;
    float max_frame_rate;
    int32_t second_kbps;  // most for the second stream
    float second_share;
  };
  // The set outlives this.
  explicit H264CallControl(ReceiverFeedbackSet* receivers) : receivers_(receivers) {}

  void Start(const Settings& settings);
  // Confirmations of the old size don't count for the new one.
  void ChangeSize(int32_t width, int32_t height);
  // Waits for a new confirmation.
  void BeginAnew(bool force_key_frame);
  bool IsKeyLeaving(int64_t now_ms) const { return flow_.IsKeyLeaving(now_ms); }

  // The picture that the encoder coded last.
  struct CodedPicture {
    int32_t number = 0;
    bool key_frame = false;
  };

  struct Decision {
    bool key_frame = false;
    int32_t encoder_kbps = 0;
    int32_t total_kbps = 0;  // with protection; 0 while nothing is confirmed
    int32_t fec_level = 0;
  };
  // None: the picture is withheld.
  std::optional<Decision> Decide(const CodedPicture& last, int64_t now_ms);

  // After a picture was coded. `references_left`: the encoder still has a confirmed one.
  void OnCoded(const CodedPicture& picture, int64_t now_ms, bool references_left);

  // Before its packets leave, when the sender knows its protection.
  PacketPlan OnSending(const CodedPicture& picture, size_t bytes, int64_t now_ms);

  bool IsConnected() const { return connected_; }
  int32_t AdaptiveLength() const { return flow_.LimitChain(adaptive_length_); }
  int32_t SecondKbps() const { return second_kbps_; }
  int32_t MinRoundTripMs() const { return min_round_trip_ms_; }
  int32_t LossPercent() const { return loss_percent_; }

  // A count, frame numbers and their statuses, as the encoder takes them.
  const int* Confirmations() const { return confirmations_.data(); }
  void ForgetConfirmations() { confirmations_[0] = 0; }

 private:
  static constexpr int kMostConfirmations = 32;

  void ReadReports();
  bool KeyFrameAsked(int64_t now_ms);
  void CheckRate();
  void UpdateFrameRate(int64_t now_ms);
  bool IsConfirmed(const CodedPicture& last) const;

  ReceiverFeedbackSet* const receivers_;
  Settings settings_ = {};
  PictureFlow flow_;

  bool connected_ = false;
  bool force_key_frame_ = false;
  int32_t first_key_number_ = -1;  // since BeginAnew; -1: none yet
  int32_t last_key_number_ = -1;
  std::optional<int64_t> last_key_ms_;
  int64_t confirmation_timeout_ms_ = 0;  // then another key frame follows
  std::array<int, 1 + 2 * kMostConfirmations> confirmations_ = {};

  // From the reports; rates in kbit/s.
  bool check_rate_ = false;
  int32_t min_round_trip_ms_ = 0;
  int32_t loss_percent_ = 0;
  int32_t adaptive_length_ = 0;
  int32_t fec_level_ = 0;
  int32_t total_kbps_ = 0;
  int32_t main_kbps_ = 0;
  int32_t second_kbps_ = 0;

  // How many pictures a second the receivers can follow; two seconds of bad ones are too many.
  double frame_rate_ = 0;
  int32_t reported_pictures_ = 0;
  int32_t good_pictures_ = 0;
  int32_t good_percent_ = 0;
  std::optional<int64_t> period_start_ms_;
  std::optional<int64_t> last_call_ms_;  // without receivers
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_AVCODEC_CALL_CONTROL_H_
