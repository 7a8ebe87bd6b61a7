// Turns what a remote user reports into the rate of the sender, the rate of its encoder and the
// protection of each frame.
#ifndef MODULES_VBFEC_DECISIONS_SEND_DECISIONS_H_
#define MODULES_VBFEC_DECISIONS_SEND_DECISIONS_H_

#include <array>
#include <cstdint>

#include "modules/vbfec/decisions/round_trip_delay.h"
#include "modules/vbfec/decisions/way_meter.h"

namespace OrvanRTC {

// Of the rate that the link carries, the video takes nine tenths: 900 bit/s of each kbit/s.
constexpr int32_t kVideoShare = 900;

struct NetworkReport {
  uint32_t bandwidth_kbps = 0;
  double loss = 0;             // 0 to 2
  int32_t faster_percent = 0;  // than the pictures were taken; negative while a queue grows
  int32_t shorter_ms = 0;      // that the way has become since the stream began
};

// Copyable, without a lock of its own. Rates are in kbit/s unless said otherwise.
class SendDecisions {
 public:
  // Forgets what was reported, and the rates that were set, also the reserved one. The cap, the
  // forced level, the FEC mode and the kind of the last frame stay.
  void Reset();

  // --- Reports ---
  void OnNetworkReport(const NetworkReport& report, int64_t now_ms);
  void OnFrameEncoded(uint32_t frame_number, int64_t now_ms);
  WayMeter& Way() { return way_; }
  // The outputs keep their values where there is nothing to say.
  void UpdateRoundTrip(uint32_t last_good_frame, uint32_t reported_ms, bool& check_needed,
                       int32_t& average_ms);

  // --- Rate and protection ---
  struct Outcome {
    int32_t fec_level;
    int32_t adaptive_length;
    int32_t loss_percent;
  };
  Outcome CheckBandwidth(int32_t picture_pixels);
  void SetFrameFecLevel(int32_t level, bool connected, int32_t interval_ms, int64_t now_ms);

  uint32_t Bandwidth() const { return static_cast<uint32_t>(bandwidth_); }
  uint32_t EncoderRate() const { return static_cast<uint32_t>(encoder_rate_); }
  int32_t SendRate() const { return send_rate_; }
  void SetSendRate(int32_t kbps) { send_rate_ = kbps; }
  int32_t MaxVideoBandwidth() const { return max_video_bandwidth_; }
  void SetMaxVideoBandwidth(int32_t kbps) { max_video_bandwidth_ = kbps; }
  void SetMaxBitrate(uint32_t kbps);
  void SetReservedRate(int32_t bits_per_s) { reserved_bps_ = bits_per_s; }

  int32_t FecLevel() const { return fec_level_; }
  void ForceFecLevel(int32_t level);
  void SetFecMode(int32_t mode);
  void SetReferenceKind(int32_t kind) { reference_kind_ = kind; }

 private:
  void FollowWay(int32_t first_free_kbps);
  void LimitByPictureSize(int32_t picture_pixels);

  // Set from outside; only these outlive a reset.
  int32_t max_bitrate_ = 0;       // 0: by picture size
  int32_t forced_fec_level_ = 0;  // 0: chosen here
  int32_t fec_mode_ = 0;
  int32_t reference_kind_ = 0;  // of the frame encoded last

  int32_t reserved_bps_ = 0;  // other traffic on the link
  int32_t bandwidth_ = 0;
  double smoothed_loss_ = 0;
  std::array<int32_t, 16> shorter_ms_ = {};  // of the last reports
  size_t reports_ = 0;
  RoundTripDelay round_trip_;
  std::array<uint32_t, 256> encode_times_ms_ = {};  // by frame number; 0: none

  WayMeter way_;
  bool way_was_free_ = false;

  bool first_check_ = true;
  int32_t max_video_bandwidth_ = 0;
  int32_t total_rate_bps_ = 0;
  int32_t send_rate_ = 256;
  int32_t encoder_rate_ = 0;
  int32_t fec_level_ = 0;
  int64_t last_protected_ms_ = -1;  // frame with parity in FEC mode; -1: none
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECISIONS_SEND_DECISIONS_H_
