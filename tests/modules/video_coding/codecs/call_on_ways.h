// A video call on a clock of its own: whole ends that send, receive and report, and a way to each
// of them, as in a call between processes. A minute takes some seconds, and every run is the same.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_CALL_ON_WAYS_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_CALL_ON_WAYS_H_

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include <libyuv.h>

#include "tests/modules/video_coding/codecs/call_member.h"
#include "tests/modules/video_coding/codecs/home_line.h"

namespace OrvanRTC {

// What one user sees and hears of another one.
class Seen {
 public:
  struct Second {
    int shown = 0;
    int large = 0;     // of those: of the main stream
    double psnr = 0;   // of those, against what was filmed; a sum
    int looks = 0;     // at the window, whenever the other one's camera has a picture
    double sharp = 0;  // what stands there against that one, in dB; a sum
    size_t bytes = 0;  // of pictures that arrived
    int voice = 0, voice_lost = 0;
    double voice_late_ms = 0;  // a sum
  };

  Second& At(double ms) {
    const auto second = static_cast<size_t>(ms / 1000);
    if (seconds.size() <= second) seconds.resize(second + 1);
    return seconds[second];
  }
  Second Sum(double from_s, double to_s) const {
    Second sum;
    for (auto i = static_cast<size_t>(from_s); i < std::min<size_t>(seconds.size(), to_s); ++i) {
      sum.shown += seconds[i].shown;
      sum.large += seconds[i].large;
      sum.psnr += seconds[i].psnr;
      sum.looks += seconds[i].looks;
      sum.sharp += seconds[i].sharp;
      sum.bytes += seconds[i].bytes;
      sum.voice += seconds[i].voice;
      sum.voice_lost += seconds[i].voice_lost;
      sum.voice_late_ms += seconds[i].voice_late_ms;
    }
    return sum;
  }
  // Between two moments in s; each end counts as a picture.
  double LongestStillS(double from_s, double to_s) const {
    double last_ms = 1000 * from_s, longest_ms = 0;
    for (const double ms : shown_ms) {
      if (ms < 1000 * from_s || ms > 1000 * to_s) continue;
      longest_ms = std::max(longest_ms, ms - std::exchange(last_ms, ms));
    }
    return std::max(longest_ms, 1000 * to_s - last_ms) / 1000;
  }
  // How long it takes until so many pictures are shown within a second.
  double AgainAfterS(double from_s, double to_s, size_t pictures) const {
    const auto begin = std::ranges::lower_bound(shown_ms, 1000 * from_s);
    for (auto first = begin; shown_ms.end() - first >= static_cast<ptrdiff_t>(pictures); ++first) {
      if (first[static_cast<ptrdiff_t>(pictures) - 1] - *first < 1000) {
        return *first / 1000 - from_s;
      }
    }
    return to_s - from_s;
  }

  std::vector<double> shown_ms;       // since the call began
  std::vector<double> voice_late_ms;  // of each packet that came
  std::vector<Second> seconds;
  DrawnPicture window;  // as large as the other one films; black at first
};

class CallOnWays {
 public:
  CallOnWays(VideoCodecType type, int width, int height)
      : type_(type), width_(width), height_(height) {
    clock_.SetMs(kStartMs);
    TickTime::SetSource([] { return clock_.NowMs(); });
    CustomCodecModeFlag = true;
  }
  ~CallOnWays() {
    members.clear();
    const_cast<std::shared_ptr<BcManager>&>(BcManager::GetInstance()) = own_;
    CustomCodecModeFlag = false;
    BcManager::SetDualStreamMode(false);
    TickTime::SetSource(nullptr);
  }

  // way: to this user; its times count from the beginning of the call.
  CallMember& Join(uint32_t uid, std::vector<Stretch> way, bool films = true) {
    lines_.insert_or_assign(uid, HomeLine(std::move(way), uid + 100 * seed));
    auto& member = members[uid];
    member = std::make_unique<CallMember>(
        uid, type_, width_, height_,
        CallMember::Network{
            [this](const CallPacket& packet) { Carry(packet); },
            [this, uid](double at_ms, std::function<void()> act) {
              Later(at_ms - kStartMs, uid, std::move(act));
            },
            [this, uid](uint32_t from, const RemoteUser& shown) { OnShown(uid, from, shown); }});
    // Cameras only tick together where one machine has them all, as in calls between processes.
    next_picture_ms_[uid] = now_ms_ + 23 * uid * seed % 66;
    if (films) member->StartCamera();
    return *member;
  }
  // His host tells the others.
  void Leave(uint32_t uid) {
    gone_[uid] = true;
    for (const auto& [other, member] : members) {
      member->Enter();
      member->Remove(uid);
    }
  }
  // Everybody hangs up; the engines stay for the next call.
  void End() {
    under_way_.clear();
    for (const auto& [uid, member] : members) {
      member->Enter();
      member->StopCamera();
      for (const auto& [other, unused] : members) member->Remove(other);
    }
    pauses_ = true;
  }
  void BeginAgain() {
    pauses_ = false;
    for (const auto& [uid, member] : members) {
      next_picture_ms_[uid] = now_ms_ + 23 * uid * seed % 66;
      member->StartCamera();
    }
  }
  // Does something on a user's behalf.
  template <typename Act>
  void As(uint32_t uid, Act act) {
    members.at(uid)->Enter();
    act(*members.at(uid));
  }

  void RunUntil(double end_s) {
    constexpr double kPictureMs = 1000.0 / 15;
    for (; now_ms_ < 1000 * end_s; ++now_ms_, clock_.AdvanceMs(1)) {
      while (!under_way_.empty() && under_way_.begin()->first <= now_ms_) {
        auto [uid, act] = std::move(under_way_.extract(under_way_.begin()).mapped());
        if (gone_[uid]) continue;
        Enter(uid);
        act();
      }
      const auto ms = static_cast<int64_t>(now_ms_);
      for (const auto& [uid, member] : members) {
        if (pauses_ || gone_[uid]) continue;
        Enter(uid);
        if (ms % 10 == 0) member->Work();
        if (ms % 20 == 0) member->Speak(ms / kTurnMs % std::ssize(members) == uid - 1);
        if (now_ms_ < next_picture_ms_[uid]) continue;
        next_picture_ms_[uid] += kPictureMs;
        Film(uid, member.get());
      }
    }
  }

  Seen& What(uint32_t viewer, uint32_t of) { return seen_[{viewer, of}]; }

  unsigned seed = 0;                 // another one draws other jitter and losses
  std::map<uint32_t, Scene> scenes;  // by user; a film if not named
  int page_s = 0;  // shows a page of text for so long, then another; 0: a camera's pictures
  std::map<uint32_t, std::unique_ptr<CallMember>> members;  // by user
  std::map<uint32_t, bool> gets_nothing;

  static constexpr int64_t kStartMs = 100000;

 private:
  static constexpr int64_t kTurnMs = 5000;  // of those who speak

  void Enter(uint32_t uid) {
    members.at(uid)->Enter();
    current_ = uid;
  }
  void Later(double at_ms, uint32_t uid, std::function<void()> act) {
    under_way_.emplace(at_ms, std::pair(uid, std::move(act)));
  }

  void Film(uint32_t uid, CallMember* member) {
    const int number = static_cast<int>(pictures_[uid]++ + 37 * uid);
    const DrawnPicture& filmed =
        page_s ? PageOfText(width_, height_, static_cast<int>(now_ms_ / 1000) / page_s)
               : FilmedPicture(scenes[uid], width_, height_, number);
    auto& originals = originals_[uid];
    originals[static_cast<uint32_t>(90 * clock_.NowMs())] = &filmed;
    if (originals.size() > 100) originals.erase(originals.begin());
    member->Film(Scaled(filmed, member->width(), member->height()));
    for (const auto& [viewer, unused] : members) {
      if (viewer == uid || gone_[viewer]) continue;
      Seen& seen = What(viewer, uid);
      if (seen.window.width == 0) seen.window = DrawnPicture(width_, height_);
      Seen::Second& second = seen.At(now_ms_);
      ++second.looks;
      second.sharp += std::min(LumaPsnr(seen.window, filmed), kAsGoodAsEqual);
    }
  }

  // For an encoder that has asked for smaller pictures.
  static DrawnPicture Scaled(const DrawnPicture& picture, int width, int height) {
    DrawnPicture scaled(width, height);
    const int chroma = picture.ChromaWidth(), scaled_chroma = scaled.ChromaWidth();
    libyuv::I420Scale(picture.plane[0].data(), picture.width, picture.plane[1].data(), chroma,
                      picture.plane[2].data(), chroma, picture.width, picture.height,
                      scaled.plane[0].data(), width, scaled.plane[1].data(), scaled_chroma,
                      scaled.plane[2].data(), scaled_chroma, width, height, libyuv::kFilterBox);
    return scaled;
  }

  // To all others, or to the one whom the packet names.
  void Carry(const CallPacket& packet) {
    if (gone_[packet.from]) return;
    if (packet.kind == CallPacket::Kind::kStreamWish) {
      streams_[{packet.from, packet.to}].wish = packet.stream;
    }
    const auto shared = std::make_shared<const CallPacket>(packet);
    for (const auto& [uid, member] : members) {
      if (uid == packet.from || gone_[uid] || (packet.to != 0 && packet.to != uid)) continue;
      if (packet.kind == CallPacket::Kind::kPicture && !Wants(uid, packet)) continue;
      const bool report = packet.kind == CallPacket::Kind::kMessage;
      double at_ms = lines_.at(uid).Pass(packet.bytes.size(), report, now_ms_);
      // Wishes go with the hosts' own messages, which arrive for certain.
      if (packet.kind == CallPacket::Kind::kStreamWish) at_ms = std::max(at_ms, now_ms_);
      if (packet.kind == CallPacket::Kind::kVoice) {
        Seen::Second& second = What(uid, packet.from).At(now_ms_);
        ++second.voice;
        second.voice_lost += at_ms < 0;
        if (at_ms < 0) continue;
        second.voice_late_ms += at_ms - now_ms_;
        What(uid, packet.from).voice_late_ms.push_back(at_ms - now_ms_);
        if (std::exchange(heard_[{uid, packet.from}], true)) continue;
      }
      if (at_ms < 0 || gets_nothing[uid]) continue;
      Later(at_ms, uid, [this, uid = uid, member = member.get(), shared] {
        if (gone_[shared->from]) return;
        if (shared->kind == CallPacket::Kind::kPicture) {
          What(uid, shared->from).At(now_ms_).bytes += shared->bytes.size();
        }
        member->OnPacket(*shared);
      });
    }
  }
  // A receiver gets the stream that he wishes; it changes with a key picture.
  bool Wants(uint32_t to, const CallPacket& packet) {
    Stream& stream = streams_[{to, packet.from}];
    if (packet.single_stream) {
      stream.present = 0;
      return true;
    }
    const bool begins = packet.key_picture && packet.position.index == 0;
    if (begins && packet.stream == stream.wish) stream.present = stream.wish;
    return packet.stream == stream.present;
  }

  void OnShown(uint32_t viewer, uint32_t from, const RemoteUser& shown) {
    Seen& seen = What(viewer, from);
    seen.shown_ms.push_back(now_ms_);
    Seen::Second& second = seen.At(now_ms_);
    ++second.shown;
    second.large += shown.stream == 0;
    seen.window = DrawnPicture(width_, height_);
    libyuv::ScalePlane(shown.shown.plane[0].data(), shown.shown.width, shown.shown.width,
                       shown.shown.height, seen.window.plane[0].data(), width_, width_, height_,
                       libyuv::kFilterBilinear);
    const auto original = originals_[from].find(shown.timestamp);
    if (original != originals_[from].end()) {
      second.psnr += std::min(LumaPsnr(seen.window, *original->second), kAsGoodAsEqual);
    }
  }

  static constexpr double kAsGoodAsEqual = 50;  // dB
  static inline SettableClock clock_{0};

  const VideoCodecType type_;
  const int width_, height_;
  const std::shared_ptr<BcManager> own_ = BcManager::GetInstance();  // of the process
  double now_ms_ = 0;                                                // since the call began
  std::map<uint32_t, HomeLine> lines_;                               // to each user
  std::multimap<double, std::pair<uint32_t, std::function<void()>>> under_way_;  // by time
  uint32_t current_ = 0;  // on whose behalf something is done
  MessageOutlet outlet_{[this](int32_t uid, std::span<const uint8_t> message) {
    members.at(current_)->SendMessage(static_cast<uint32_t>(uid), message);
  }};
  bool pauses_ = false;
  std::map<uint32_t, bool> gone_;
  std::map<uint32_t, double> next_picture_ms_;
  std::map<uint32_t, uint32_t> pictures_;
  std::map<uint32_t, std::map<uint32_t, const DrawnPicture*>> originals_;  // by timestamp
  struct Stream {
    int32_t wish = 0, present = 0;
  };
  std::map<std::pair<uint32_t, uint32_t>, Stream> streams_;  // by receiver and sender
  std::map<std::pair<uint32_t, uint32_t>, Seen> seen_;       // the same
  std::map<std::pair<uint32_t, uint32_t>, bool> heard_;      // the same
};

// What each user got in each second.
inline void ShowSeconds(CallOnWays& call) {
  for (const auto& [viewer, unused] : call.members) {
    for (const auto& [of, sender] : call.members) {
      if (viewer == of) continue;
      printf(
          "user %u of user %u\n   s pictures large   dB window kbit/s  sent  key  voice lost %%, "
          "late\n",
          viewer, of);
      const std::vector<Seen::Second>& seconds = call.What(viewer, of).seconds;
      for (size_t s = 0; s < seconds.size(); ++s) {
        const Seen::Second& second = seconds[s];
        const int64_t clock_s = CallOnWays::kStartMs / 1000 + static_cast<int64_t>(s);
        printf("%4zu %8d %5d %4.0f %6.0f %6zu %5zu %4td %7d %7.0f\n", s, second.shown, second.large,
               second.psnr / std::max(second.shown, 1), second.sharp / std::max(second.looks, 1),
               second.bytes * 8 / 1000, sender->sent_bytes[clock_s] * 8 / 1000,
               std::ranges::count_if(sender->key_pictures_ms,
                                     [=](int64_t ms) { return ms / 1000 == clock_s; }),
               100 * second.voice_lost / std::max(second.voice, 1),
               second.voice_late_ms / std::max(second.voice - second.voice_lost, 1));
      }
    }
  }
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_CALL_ON_WAYS_H_
