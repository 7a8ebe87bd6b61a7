// What the receivers of the local video report, folded into one decision for each picture. Each
// video encoder has a set of its own, used by the encode thread and by calls that never run beside
// it.
#ifndef MODULES_VIDEO_CODING_CODECS_RECEIVER_FEEDBACK_SET_H_
#define MODULES_VIDEO_CODING_CODECS_RECEIVER_FEEDBACK_SET_H_

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <span>

namespace OrvanRTC {

class BcManager;

class ReceiverFeedbackSet {
 public:
  // --- Members, by stream id ---

  // Replaces a manager with the same id; null only removes it.
  void AddStream(uint32_t uid, const std::shared_ptr<BcManager>& manager);
  void RemoveStream(uint32_t uid) { managers_.erase(uid); }
  void ClearStreams() { managers_.clear(); }
  bool IsEmpty() const { return managers_.empty(); }

  // --- Settings, for every member and for the sender's own manager ---

  void SetMaxBitrate(int32_t kbps);     // 0: none
  void SetSendFecLevel(int32_t level);  // 0: chosen by each manager
  void SetFecMode(int32_t mode, int32_t interval_ms);
  int32_t FecMode() const { return fec_mode_; }
  int32_t FecIntervalMs() const { return fec_interval_ms_; }

  // --- Reports on pictures ---

  struct Reports {
    uint32_t first = 0;     // picture number
    uint32_t pictures = 0;  // from there on, on which every receiver reported
    uint32_t good = 0;      // that all of them got
    // The newest good ones, oldest first.
    std::array<uint32_t, 32> good_numbers;
    size_t good_numbers_count = 0;
    // These two are news only when there are good ones.
    bool check_rate = false;  // at once, as a round trip takes much longer
    int32_t min_round_trip_ms = 0;

    std::span<const uint32_t> GoodNumbers() const {
      return {good_numbers.data(), good_numbers_count};
    }
    // True when somebody reported that it did not come through.
    bool IsLost(uint32_t number) const;
  };
  // What came since the last time, once all members have reported.
  Reports TakeReports();

  // How much later than usual reports come, in ms, from the receiver with the best link.
  int64_t ReportDelayMs() const;

  // Pictures in a row that did not reach everybody: the longest row.
  int32_t MaxBadFrameCount() const;
  void ForgetBadFrames();

  // 1 asked for on this side, 2 by a receiver, 0 not at all.
  int32_t IntraRequestState() const;
  void RequestIntra(int32_t value);

  // --- Rates in kbit/s ---

  bool AnyNetworkStatistics() const;
  void ClearNetworkStatistics();

  struct Bandwidth {
    uint32_t encoder_kbps = 0;  // without the share of the protection
    int32_t fec_level = 0;
    int32_t adaptive_length = 5;
    int32_t loss_percent = 0;
  };
  Bandwidth CheckBandwidth(int32_t picture_pixels);
  int32_t MaxTotalRate() const;
  int32_t MaxVideoBandwidth() const;

  // --- What was sent ---

  // These two tell the sender's own manager, too.
  void ReportEncoded(uint32_t frame_number, int32_t quantiser);
  void ReportFrameNumber(uint32_t frame_number);
  void NotifyFrameSent();

 private:
  std::map<uint32_t, std::shared_ptr<BcManager>> managers_;
  int32_t fec_mode_ = 0;
  int32_t fec_interval_ms_ = 1000;
  float fec_factor_ = 1;  // what the protection leaves of the rate in mode 1
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_RECEIVER_FEEDBACK_SET_H_
