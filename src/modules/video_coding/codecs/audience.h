// Who of the receivers counts. Pictures are predicted from what all who count confirmed, or nobody
// would see the others. One who confirms next to nothing, or nothing any more, would hold up
// everybody: he does not count until he confirms a picture again, and gets a key picture now and
// then to begin with.
#ifndef MODULES_VIDEO_CODING_CODECS_AUDIENCE_H_
#define MODULES_VIDEO_CODING_CODECS_AUDIENCE_H_

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>

namespace OrvanRTC {

// Times in ms. A receiver goes by the id of his stream; all questions are about one who joined.
class Audience {
 public:
  void Join(uint32_t uid, int64_t now_ms);
  void Leave(uint32_t uid) { members_.erase(uid); }
  void Clear();

  // is_for_all: otherwise some get no such picture, and aren't behind for that.
  void OnSent(uint32_t number, int64_t now_ms, bool is_for_all = true);

  // Of the pictures that the reports are on. Nobody waits for one who takes few.
  enum class Share { kNone, kFew, kAll };
  void SetShare(uint32_t uid, Share share) { members_.at(uid).share = share; }
  // He asks for another stream, of which he has confirmed nothing.
  void OnOtherStream(uint32_t uid, int64_t now_ms) {
    members_.at(uid).good.reset();
    members_.at(uid).asked_ms = now_ms;
  }
  // is_good: not 0 for those that came through, from the picture `start` on. False when there are
  // no such pictures: then nothing of it is believed.
  bool OnReport(uint32_t uid, uint32_t start, std::span<const uint8_t> is_good, int64_t now_ms);

  // After the reports.
  void ChooseWhoCounts(int64_t now_ms);
  bool Counts(uint32_t uid) const { return members_.at(uid).counts; }
  bool AnybodyCounts() const;
  bool Reports(uint32_t uid) const { return members_.at(uid).reports; }  // of late

  // Whether he gets a key picture now that the others don't need; the next one comes later.
  bool TakeKeyPicture(uint32_t uid, int64_t now_ms);

 private:
  struct Member {
    Share share = Share::kNone;
    bool reports = false;             // of late
    bool follows = false;             // confirms one picture after the other
    bool counts = false;              // follows, or reports while nobody follows
    uint32_t reported_end = 0;        // behind the last picture reported
    int64_t report_ms = 0;            // when the last report came
    int64_t asked_ms = 0;             // for another stream
    std::optional<uint32_t> good;     // the newest picture confirmed
    int64_t good_ms = 0;              // when that one was sent
    int64_t good_gap_ms = INT64_MAX;  // between it and the one confirmed before
    int32_t next_ones = 0;            // confirmed in a row, each the next one sent
    int64_t follows_since_ms = 0;
    int64_t next_key_ms = 0;  // no key picture for this one alone before
    int64_t key_interval_ms = 0;
  };

  int64_t SentMs(uint32_t number) const;
  // Nobody follows yet, so all wait for one who has confirmed nothing, and get only key pictures.
  bool IsHeldUp() const;

  std::map<uint32_t, Member> members_;
  std::array<int64_t, 256> sent_ms_ = {};  // by picture number
  std::optional<uint32_t> newest_sent_;
  uint32_t newest_for_all_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_AUDIENCE_H_
