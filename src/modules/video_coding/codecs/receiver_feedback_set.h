// What the receivers of the local video report, folded into one decision for each picture. Each
// video encoder has a set of its own, used by the encode thread and by calls that never run beside
// it.
#ifndef MODULES_VIDEO_CODING_CODECS_RECEIVER_FEEDBACK_SET_H_
#define MODULES_VIDEO_CODING_CODECS_RECEIVER_FEEDBACK_SET_H_

#include <array>
#include <bitset>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <tuple>

#include "modules/vbfec/decisions/way_meter.h"
#include "modules/video_coding/codecs/audience.h"

namespace OrvanRTC {

class BcManager;

class ReceiverFeedbackSet {
 public:
  // small_stream_reports: whoever takes the small stream reports on the pictures of the main one,
  // whose numbers it has. Otherwise only those who take the main stream belong to the set.
  explicit ReceiverFeedbackSet(bool small_stream_reports = true)
      : small_stream_reports_(small_stream_reports) {}

  // --- Members, by stream id ---

  // Replaces a manager with the same id; null only removes it.
  void AddStream(uint32_t uid, const std::shared_ptr<BcManager>& manager);
  void RemoveStream(uint32_t uid);
  void ClearStreams();
  bool IsEmpty() const;
  bool HasNobody() const { return receivers_.empty(); }
  int64_t Count() const { return static_cast<int64_t>(receivers_.size()); }
  // All of them, for long enough to have its first picture.
  bool AllTakeSmallStream() const;
  bool AreBothStreamsTaken() const;
  // The least time between two pictures of the small stream, as the best way of those who take it
  // allows, or a little more for the voice on the worst one; 0 without a limit.
  int64_t SmallStreamIntervalMs() const;
  // Somebody whose way has hardly room for the voice gets as many pictures of it as others want.
  bool DoesSmallStreamFlood() const { return WantedOfSmallStream().HasHardlyRoom(); }
  // When somebody last asked for it instead of the main one, and the other way round.
  int64_t SmallStreamBeganMs() const { return StreamBeganMs(true); }
  int64_t MainStreamBeganMs() const { return StreamBeganMs(false); }
  // Somebody's way has no room for the whole small stream, though others may take all of it.
  bool IsSmallStreamTooMuch() const;
  // The same of now or the last minute.
  bool WasSmallStreamTooMuch() const;

  // --- Settings, for every member and for the sender's own manager ---

  void SetMaxBitrate(int32_t kbps);     // 0: none
  void SetSendFecLevel(int32_t level);  // 0: chosen by each manager
  void SetFecMode(int32_t mode, int32_t interval_ms);
  int32_t FecMode() const { return fec_mode_; }
  int32_t FecIntervalMs() const { return fec_interval_ms_; }

  // --- Reports on pictures ---

  struct Reports {
    uint32_t first = 0;         // picture number
    uint32_t pictures = 0;      // from there on, on which every receiver that counts reported
    uint32_t good = 0;          // that all of them got
    std::bitset<1024> is_good;  // the first bit is the first picture's
    // The newest good ones, oldest first, at the end of the array.
    std::array<uint32_t, 32> good_numbers;
    size_t good_numbers_count = 0;
    // These two are news only when there are good ones.
    bool check_rate = false;  // at once, as a round trip takes much longer
    int32_t min_round_trip_ms = 0;

    std::span<const uint32_t> GoodNumbers() const {
      return std::span(good_numbers).last(good_numbers_count);
    }
    // True when somebody reported that it did not come through.
    bool IsLost(uint32_t number) const;
  };
  // What came since the last time, once all that count have reported.
  Reports TakeReports();

  bool IsAnybodyBehind() const;  // and does not count
  // At which the next key picture has to leave for somebody who reports, but has lost others that
  // filled his queue; 0: at any. While small streams are taken he can have that one.
  int32_t PaceOfLostKeys() const;
  // For somebody who comes back to the main stream, which his way has had no room for.
  int32_t PaceOfReturn() const;
  // Until then the same ones get no other.
  void WaitWithLostKeys(int64_t until_ms) { next_slow_key_ms_ = until_ms; }

  // Of the receiver with the best one.
  WayState BestWay() const;

  // Pictures in a row that did not reach everybody: the longest row.
  int32_t MaxBadFrameCount() const;
  void ForgetBadFrames();

  // 1 asked for on this side, 2 by a receiver, 0 not at all.
  int32_t IntraRequestState();
  void RequestIntra(int32_t value);
  // Whether somebody has asked for a key picture of the small stream since the last time. Those
  // whose way has no room even for a picture in a second may have to wait.
  bool TakeSmallStreamRequest(bool of_all = true);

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
  int32_t SmallStreamFecLevel() const { return small_stream_fec_level_; }  // as it was then
  int32_t MaxTotalRate() const;
  int32_t MaxVideoBandwidth() const;

  // --- What was sent ---

  // These two tell the sender's own manager, too. is_for_all: not only for the small stream.
  void ReportEncoded(uint32_t frame_number, int32_t quantiser, bool is_for_all = true);
  void ReportSent(const SentPicture& picture);
  void ReportFrameNumber(uint32_t frame_number);
  void NotifyFrameSent();

 private:
  static constexpr size_t kMostNumbers = std::tuple_size_v<decltype(Reports::good_numbers)>;

  struct Receiver {
    std::shared_ptr<BcManager> manager;
    bool takes_small = false;
    int64_t stream_since_ms = 0;               // when he changed to the one that he takes; 0: never
    bool main_had_limit = false;               // his way, before he took the small one
    std::optional<int64_t> small_too_much_ms;  // when it last was
    bool begins_stream = false;                // and needs a key picture
    int32_t keys_in_vain = 1;  // while he doesn't count; the first one was for everybody
    int32_t width_kbps = 0;    // of his way, when he last counted; 0: not known
    bool takes_few = false;    // pictures of the small stream
    bool has_reports = false;  // to be taken
  };

  // Pictures of the small stream that are wanted each second; the most are -1 if nobody takes it.
  struct Wanted {
    int32_t fewest = kAllPictures, most = -1;
    bool HasHardlyRoom() const { return fewest <= kNextToNone && fewest < most; }
  };
  static constexpr int32_t kAllPictures = 1000, kNextToNone = 2;
  Wanted WantedOfSmallStream() const;
  int64_t StreamBeganMs(bool small) const;

  bool TakesPart(const Receiver& receiver) const {
    return small_stream_reports_ || !receiver.takes_small;
  }
  // small_is_slow: the small stream has few pictures just now.
  void ReadRecord(uint32_t uid, bool small_is_slow, Receiver* receiver, int64_t now_ms);
  // With the manager; of all of them while nobody counts.
  template <typename Function>
  void ForEachThatCounts(Function function) const;
  // Those who take the main stream, if anybody does. False when none of them counts, but others do.
  template <typename Function>
  bool ForEachThatSetsRate(Function function) const;

  const bool small_stream_reports_;
  std::map<uint32_t, Receiver> receivers_;  // by stream id
  Audience audience_;                       // the same receivers
  int32_t small_stream_fec_level_ = 0;
  int32_t own_request_ = 0;  // for a key picture, from this side
  SentPicture last_sent_;
  int64_t next_slow_key_ms_ = 0;

  int32_t fec_mode_ = 0;
  int32_t fec_interval_ms_ = 1000;
  float fec_factor_ = 1;  // what the protection leaves of the rate in mode 1
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_RECEIVER_FEEDBACK_SET_H_
