/*
 * Plays networks on made-up clocks to NarrowWay, IncomingWay, StreamChoice and PacketArrival, and
 * checks when the way counts as narrow and whose small stream is then wanted. The larger
 * simulations are closed loops: the step, frame rate or stream that was settled on decides what is
 * sent next, and its losses and waits go back in. Ladder hands finished counts to NarrowWay, while
 * Group sends single packets through a queue and lets IncomingWay judge them. Time is handed in
 * and chance starts alike, so minutes pass at once and outcomes repeat.
 */
#include "chat_engine/video/views/narrow_way.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <deque>
#include <optional>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "chat_engine/video/views/incoming_way.h"
#include "chat_engine/video/views/packet_arrival.h"
#include "chat_engine/video/views/stream_choice.h"

namespace OrvanRTC {
namespace {

// A way has room for so many steps: 0 to 4 for that many of the frame rates, 5 for all small
// pictures, 6 for the large streams. It is full when more comes.
class Ladder {
 public:
  // A step that is too high fills it after so long.
  void Pass(double seconds, int room, int64_t fills_ms = 0) {
    // Each round tells Update how the step in force has fared. What Update changes is seen in the
    // next round, or in the first round of the next Pass, so no rise is lost between two calls.
    for (const int64_t end_ms = now_ms_ + std::llround(1000 * seconds); now_ms_ < end_ms;
         now_ms_ += NarrowWay::kIntervalMs) {
      if (Step() != last_step_) step_ms_ = now_ms_;
      // With fills_ms at 4000 a step above room seems fine for 4 s, and then 8 of 20 packets are
      // lost. step_ms_ starts anew with each change, so the next step gets its own 4 s.
      const bool is_full = Step() > room && now_ms_ - step_ms_ >= fills_ms;
      // Has to come before last_step_ is overwritten. Falls aren't counted.
      tries_ += Step() > last_step_;
      last_step_ = Step();
      way_.Update({.expected = 20,
                   .lost = is_full ? 8 : 0,
                   .wait_ms = is_full ? 250 : 0,
                   .kbps = room < 5 ? 55 : 200},
                  now_ms_);
    }
  }
  // Puts the answers of way_ on one scale, so that a rise is a larger number. Rates above 4 count
  // as 4, because 5 stands for small pictures without a limit.
  int Step() const {
    if (!way_.IsNarrow()) return 6;
    return way_.FrameRate() ? std::min(*way_.FrameRate(), 4) : 5;
  }
  int TakeTries() { return std::exchange(tries_, 0); }

 private:
  NarrowWay way_;
  int64_t now_ms_ = 1000, step_ms_ = 0;
  int last_step_ = 6, tries_ = 0;
};

TEST(NarrowWay, TriesMoreAfterRestsThatGrow) {
  Ladder call;
  call.Pass(20, 6);
  EXPECT_EQ(call.Step(), 6);
  call.Pass(2, 3);
  EXPECT_EQ(call.Step(), 3) << "at once what has come through";
  call.Pass(120, 5);
  EXPECT_EQ(call.Step(), 5);
  // Going from 3 over 4 to 5 takes two rises, which leaves at most four tries of the large streams
  // in two minutes.
  EXPECT_LE(call.TakeTries(), 6) << "two to all small pictures, and few of the large ones";
  call.Pass(200, 6);
  EXPECT_EQ(call.Step(), 6);
  call.TakeTries();
  // The long rests are forgotten once it has held.
  call.Pass(400, 6);
  call.Pass(5, 3);
  // It has to climb from 3 to 6 within these 20 s, so the rests must be short again.
  call.Pass(20, 6);
  EXPECT_EQ(call.Step(), 6) << "soon after a bad moment";
}

// What fills the way long after the large streams came isn't their failure.
TEST(NarrowWay, TakesALaterBadMomentForANewOne) {
  for (const int room : {3, 5}) {
    Ladder call;
    call.Pass(20, 6);
    call.Pass(60, room);
    call.Pass(120, 6);
    // Three bad moments of 4 s with 50 s of room after each. If they counted as failed tries, the
    // rests would grow from gap to gap and 20 s might no longer be enough to come back.
    for (int gap = 1; gap <= 3; ++gap) {
      call.Pass(4, room);
      call.Pass(20, 6);
      EXPECT_EQ(call.Step(), 6) << "gap " << gap << ", room for " << room;
      call.Pass(30, 6);
    }
  }
}

TEST(NarrowWay, KnowsAStepThatFillsTheWaySlowly) {
  Ladder call;
  call.Pass(20, 2);
  call.TakeTries();
  // A step above 2 looks good for 4 s before it fills the way. Eight rises in 120 s are one in 15
  // s on average; climbing whenever a step has looked good for a moment would give more.
  call.Pass(120, 2, 4000);
  EXPECT_LE(call.TakeTries(), 8);
}

// Two others talk and send pictures over a way whose queue holds 300 ms.
TEST(NarrowWay, AsksForAsManyPicturesAsFitBesideTheVoice) {
  constexpr double kVoiceKbps = 45, kQueueMs = 300;
  constexpr int kMinute = 120;  // half seconds
  // One picture a second costs 10 kbps from each of two senders. Of 100 kbps the voice leaves 55,
  // enough for 2.75 pictures, hence 2 to 3; of 60 it leaves 15, which isn't enough for one. The
  // large streams and the voice need 545, which fit into 1000.
  const struct {
    int kbps, later_kbps;  // from the third minute on
    int least, most;       // pictures a second at the end; 6: all, 15: those of the large streams
  } cases[] = {{60, 60, 0, 0}, {100, 100, 2, 3}, {130, 130, 3, 6}, {100, 1000, 15, 15}};
  for (const auto& one : cases) {
    NarrowWay way;
    double queued_ms = 0;
    int full = 0, pictures = 15;
    for (int i = 0; i < 4 * kMinute; ++i) {
      const double width = i < 2 * kMinute ? one.kbps : one.later_kbps;
      pictures = way.IsNarrow() ? way.FrameRate().value_or(6) : 15;
      const double offered = kVoiceKbps + (pictures == 15 ? 500 : 2 * 10 * pictures);
      const double lost = std::max(1 - width / offered, 0.0);
      // Four pictures offer 125 kbps. On a way of 100 half a second of that takes 625 ms to send,
      // so the queue grows by 125 ms a round and stands at its 300 after three. Loss is reported
      // once it is full; before that the wait alone tells of it.
      queued_ms = std::clamp(queued_ms + 500 * (offered / width - 1), 0.0, kQueueMs);
      const bool is_full = lost > 0 && queued_ms == kQueueMs;
      // The first 5.5 s aren't counted: it begins with the large streams and has to find out
      // first.
      if (i > 10) full += is_full;
      // kbps is what arrives of the pictures of one sender: of 125 kbps on a way of 100 a fifth is
      // lost, so it is 80 * 0.8 / 2 = 32.
      way.Update({.expected = 20,
                  .lost = is_full ? static_cast<int32_t>(20 * lost + 0.5) : 0,
                  .wait_ms = static_cast<int64_t>(queued_ms),
                  .kbps = static_cast<int32_t>((offered - kVoiceKbps) * (1 - lost) / 2)},
                 500 * i);
    }
    EXPECT_GE(pictures, one.least) << one.kbps;
    EXPECT_LE(pictures, one.most) << one.kbps;
    // At most 24 of the 480 half seconds.
    EXPECT_LE(full, 4 * kMinute / 20) << one.kbps;
  }
}

// Others send pictures and talk over one way with a queue; the small streams are taken while it
// seems narrow.
class Group {
 public:
  struct Way {
    int kbps = 10000;
    // By chance, whether or not there is a queue.
    int lost_percent = 0;
    int delay_ms = 20;
    int burst_ms = 1;      // packets are read in bursts, as on a busy machine
    int others_kbps = 45;  // voice, and whatever else comes this way
    int senders = 2;       // of three; the cameras of the others are off
    size_t packet_bytes = 900;
    bool small = false;      // all windows are small, and so are the streams
    bool one_large = false;  // all but the first one's
    // Empty if it isn't known whether others are there.
    std::optional<bool> is_group = true;
    int queue_ms = 300;
    int lost_of_first = 0;      // percent, on his own way
    bool spares_first = false;  // what he sends never gets lost in the queue
    int anew_ahead = 0;         // he has started his program anew; its numbers are so far ahead
  };

  void Pass(double seconds, const Way& way) {
    // The numbers of both his streams jump, wrapping at 16 bits. His packets carry a new program
    // number from then on, by which the jump can be told from a great loss.
    if (way.anew_ahead != 0) {
      ++program_of_first_;
      for (uint16_t& number : numbers_[0]) number += static_cast<uint16_t>(way.anew_ahead);
    }
    const int end = now_ms_ + static_cast<int>(1000 * seconds);
    for (; now_ms_ < end; ++now_ms_) Step(way);
  }
  bool IsNarrow() const { return incoming_.IsNarrow(); }
  int narrow_ms() const { return narrow_ms_; }

 private:
  struct OnWay {
    uint32_t uid;
    PacketArrival::Packet packet;
    size_t bytes;
    int64_t arrives_ms;
  };

  // Tells whether a packet gets through. Kbps are bits a millisecond, so 900 bytes at 300 kbps add
  // 7200 / 300 = 24 ms to the queue. A packet is refused once the queue is beyond its length,
  // which may therefore be exceeded by one packet. What is lost by chance has taken its room in
  // the queue all the same.
  bool Carry(double bytes, const Way& way) {
    if (queued_ms_ > way.queue_ms) return false;
    queued_ms_ += 8 * bytes / way.kbps;
    return random_() % 100 >= static_cast<unsigned>(way.lost_percent);
  }
  // One millisecond: the queue drains, the senders fill it, what is due is handed over, and the
  // verdict is counted. That verdict decides through StreamOf and FrameRate what is sent in the
  // next one.
  void Step(const Way& way) {
    constexpr int kPictureMs = 66;
    queued_ms_ = std::max(queued_ms_ - 1, 0.0);
    // What others send comes as one lump every 20 ms; 45 kbps are 112.5 bytes.
    if (now_ms_ % 20 == 0) Carry(way.others_kbps * 20 / 8.0, way);
    for (int i = 0; i < way.senders; ++i) {
      // The senders are 20 ms apart, so that their pictures don't reach the queue together.
      if ((now_ms_ + 20 * i) % kPictureMs != 0) continue;
      const int32_t stream = StreamOf(i, way);
      // Small ones as rarely as they are asked for.
      const int32_t most = incoming_.FrameRate().value_or(1000 / kPictureMs);
      // A rate of 2 leaves the first 3 * 66 = 198 ms of each second, which is three pictures, and
      // 0 still leaves one. Without a limit the bound is 16 * 66 = 1056 and nothing is skipped.
      if (now_ms_ % 1000 >= (most + 1) * kPictureMs) continue;
      // Five packets of 900 bytes every 66 ms are 545 kbps, one of 350 bytes is 42. With the
      // voice, two senders need about 1136 kbps for large streams and 130 for small ones; the
      // widths in the cases below are to be read against these.
      const int count = stream ? 1 : 5;
      for (int index = 0; index < count; ++index) {
        const size_t bytes = stream ? 350 : way.packet_bytes;
        // Counts up even if the packet is lost after that: the gap in the numbers is what shows
        // the loss.
        const uint16_t number = numbers_[i][stream]++;
        const bool leaves = i > 0 || random_() % 100 >= static_cast<unsigned>(way.lost_of_first);
        // What is lost on his own way never gets to Carry, and so takes no room in the common
        // queue.
        const bool comes = leaves && Carry(static_cast<double>(bytes), way);
        if (!comes && !(i == 0 && way.spares_first)) continue;
        // The queue already holds the packet's own time of sending.
        const int64_t arrives_ms = now_ms_ + way.delay_ms + static_cast<int64_t>(queued_ms_);
        on_way_.push_back({static_cast<uint32_t>(i + 1),
                           {stream, number, index, static_cast<uint32_t>(90 * now_ms_),
                            i == 0 ? program_of_first_ : 0},
                           bytes,
                           arrives_ms});
      }
    }
    // Handed over strictly in the order of sending: if the next part has a shorter delay, its
    // packets wait behind those still on the way. With burst_ms at 200 whatever has come in 200 ms
    // is read in one go.
    for (; !on_way_.empty() && on_way_.front().arrives_ms <= now_ms_ && now_ms_ % way.burst_ms == 0;
         on_way_.pop_front()) {
      const OnWay& due = on_way_.front();
      // Judge is called just when OnPacket answers true, so without packets the verdict stays as
      // it is.
      if (incoming_.OnPacket(due.uid, due.packet, due.bytes, now_ms_)) {
        incoming_.Judge(way.is_group, now_ms_);
      }
    }
    narrow_ms_ += incoming_.IsNarrow();
  }
  int32_t StreamOf(int sender, const Way& way) const {
    // While the way seems narrow everybody sends the small stream. The load falls with the verdict
    // and is back as soon as it is lifted, which makes each try of the large streams a real one.
    return way.small || incoming_.IsNarrow() || (way.one_large && sender > 0) ? 1 : 0;
  }

  // Has the default seed, so each Group draws the same numbers.
  std::minstd_rand random_;
  std::deque<OnWay> on_way_;
  int now_ms_ = 1000, narrow_ms_ = 0;
  double queued_ms_ = 0;
  uint16_t numbers_[3][2] = {{0, 100}, {0, 100}, {0, 100}};  // each stream has its own
  uint32_t program_of_first_ = 0;
  IncomingWay incoming_;
};

TEST(IncomingWay, IsNarrowOnlyWhereAQueueTellsSo) {
  // Two large streams fit into kFree many times over. kNarrow has room for two small ones and the
  // voice, but not for the large ones.
  constexpr Group::Way kFree, kNarrow = {.kbps = 300};
  // The bounds hold for the sum over all parts of a case. "narrow, and tried once" has to seem
  // narrow for 34 to 39 of its 40 s: at least one second may go by until it is noticed, and at
  // most 6 s in all for that and for the try.
  const struct {
    const char* name;
    std::vector<std::pair<double, Group::Way>> parts;  // seconds
    int least, most;                                   // seconds that it seems narrow
  } cases[] = {
      {"free", {{60, kFree}}, 0, 0},
      {"much is lost", {{60, {.lost_percent = 30}}}, 0, 0},
      {"much is lost where little is sent",
       {{60, {.lost_percent = 40, .packet_bytes = 50}}},
       0,
       21},
      {"a burst of loss", {{10, kFree}, {3, {.lost_percent = 40}}, {20, kFree}}, 0, 0},
      {"an outage", {{10, kFree}, {2, {.lost_percent = 100}}, {20, kFree}}, 0, 0},
      {"a long way that loses", {{60, {.lost_percent = 15, .delay_ms = 600}}}, 0, 0},
      {"it becomes longer", {{10, kFree}, {60, {.delay_ms = 300}}}, 0, 0},
      {"it becomes longer soon", {{1, kFree}, {60, {.delay_ms = 300}}}, 0, 0},
      {"it has become longer, and loses much for a moment",
       {{10, kFree},
        {10, {.delay_ms = 220}},
        {1.5, {.lost_percent = 30, .delay_ms = 220}},
        {10, {.delay_ms = 220}}},
       0,
       0},
      {"late for a second soon after the beginning",
       {{1, kFree}, {1, {.delay_ms = 220}}, {20, kFree}},
       0,
       0},
      {"the same where little is sent",
       {{1, {.packet_bytes = 100}},
        {1, {.delay_ms = 220, .packet_bytes = 100}},
        {60, {.packet_bytes = 100}}},
       0,
       0},
      {"an outage at the beginning", {{1, kFree}, {1, {.lost_percent = 100}}, {20, kFree}}, 0, 0},
      {"somebody starts his program anew", {{10, kFree}, {60, {.anew_ahead = 900}}}, 0, 0},
      {"a busy machine, and losses", {{60, {.lost_percent = 15, .burst_ms = 200}}}, 0, 0},
      {"a very busy machine", {{5, {.burst_ms = 450}}, {20, kFree}}, 0, 0},
      {"windows become large one after the other",
       {{10, {.senders = 1}}, {1, {.senders = 1, .small = true}}, {9, {.senders = 1}}},
       0,
       0},
      {"it becomes longer, and loses a little",
       {{10, kFree}, {60, {.lost_percent = 5, .delay_ms = 300}}},
       0,
       12},
      {"a little longer, and loses a little",
       {{10, kFree}, {60, {.lost_percent = 5, .delay_ms = 100}}},
       0,
       3},
      {"the same with small windows",
       {{10, {.small = true}}, {60, {.lost_percent = 10, .delay_ms = 170, .small = true}}},
       0,
       12},
      {"it becomes longer before somebody joins",
       {{5, {.senders = 1, .packet_bytes = 100, .is_group = false}},
        {5, {.delay_ms = 300, .senders = 1, .packet_bytes = 100, .is_group = false}},
        {20, {.delay_ms = 300, .packet_bytes = 100}}},
       0,
       0},
      {"it becomes longer and narrow", {{10, kFree}, {30, {.kbps = 300, .delay_ms = 300}}}, 22, 29},
      {"it is narrow, then only longer",
       {{10, kFree}, {6, kNarrow}, {60, {.delay_ms = 300}}},
       10,
       20},
      {"narrow, and tried once", {{40, kNarrow}}, 34, 39},
      {"a little too narrow", {{60, {.kbps = 1060}}}, 30, 54},
      {"the same with a short queue", {{60, {.kbps = 950, .queue_ms = 100}}}, 30, 57},
      {"the same with one large window",
       {{60, {.kbps = 480, .one_large = true, .queue_ms = 80}}},
       30,
       55},
      {"narrow later", {{10, kFree}, {30, kNarrow}}, 22, 29},
      {"a long queue, in which nothing gets lost yet",
       {{5, {.kbps = 700, .queue_ms = 2500}}},
       2,
       4},
      {"somebody's download fills it while a page stands still",
       {{10, {.packet_bytes = 100}},
        {1.5, {.others_kbps = 16000, .packet_bytes = 100, .queue_ms = 1000}},
        {8, {.others_kbps = 9800, .packet_bytes = 100, .queue_ms = 1000}},
        {20, {.packet_bytes = 100}}},
       0,
       0},
      {"narrow after a camera went off", {{10, {.senders = 3}}, {30, kNarrow}}, 25, 29},
      {"full before the first picture",
       {{1, {.kbps = 300, .others_kbps = 400, .senders = 0}}, {20, kNarrow}},
       14,
       19},
      {"one joins", {{10, {.kbps = 600, .senders = 1}}, {20, {.kbps = 600}}}, 12, 19},
      {"one joins just when it is full",
       {{10, kFree},
        {1, {.lost_percent = 40, .delay_ms = 320}},
        {10, {.lost_percent = 40, .delay_ms = 320, .senders = 3}}},
       8,
       10},
      {"full for a while", {{10, kFree}, {5, {.kbps = 100}}, {60, kFree}}, 10, 20},
      {"too narrow for small windows", {{40, {.kbps = 100, .small = true}}}, 30, 40},
      {"a little too narrow for small windows, with a short queue",
       {{60, {.kbps = 95, .small = true, .queue_ms = 120}}},
       30,
       60},
      {"the same with hardly a queue", {{60, {.kbps = 90, .small = true, .queue_ms = 20}}}, 30, 60},
      {"small ones that get lost by chance",
       {{60, {.lost_percent = 10, .burst_ms = 100, .small = true}}},
       0,
       10},
      {"with hardly a queue, and tried once", {{45, {.kbps = 300, .queue_ms = 40}}}, 37, 43},
      {"the same with one large window",
       {{45, {.kbps = 150, .senders = 3, .one_large = true, .queue_ms = 40}}},
       37,
       43},
      {"full, but one comes whole",
       {{30, {.kbps = 300, .senders = 3, .spares_first = true}}},
       24,
       29},
      {"full, but its queue is short and some large pictures hardly wait",
       {{60, {.kbps = 500, .senders = 3, .one_large = true, .queue_ms = 60}}},
       45,
       55},
      {"one sends over a bad way", {{60, {.senders = 3, .lost_of_first = 70}}}, 0, 0},
      {"the only one in a large window does",
       {{60, {.senders = 3, .one_large = true, .lost_of_first = 70}}},
       0,
       0},
      {"a single other user fills it for a while",
       {{30, {.kbps = 300, .senders = 1, .is_group = false}}},
       0,
       0},
      {"the same, if others may watch",
       {{30, {.kbps = 300, .senders = 1, .is_group = {}}}},
       20,
       28},
  };
  // Each case has a Group of its own, but its parts share it: the queue, the packets on the way
  // and what incoming_ has learnt go over from one part to the next.
  for (const auto& one : cases) {
    Group group;
    for (const auto& [seconds, way] : one.parts) group.Pass(seconds, way);
    EXPECT_GE(group.narrow_ms(), 1000 * one.least) << one.name;
    EXPECT_LE(group.narrow_ms(), 1000 * one.most) << one.name;
  }
}

// A large stream would fill it.
TEST(StreamChoice, AsksWhoeverBeginsOnANarrowWay) {
  StreamChoice choice;
  int64_t now_ms = 0;
  // Users with the streams that come from them; who is asked for the small one.
  const auto asked = [&](const std::vector<std::pair<uint32_t, int32_t>>& streams) {
    std::vector<StreamChoice::Sender> senders;
    for (const auto& [uid, stream] : streams) senders.push_back({uid, stream});
    std::set<uint32_t> uids;
    for (const StreamChoice::Wish& wish : choice.Judge(senders, 0, true, now_ms)) {
      if (wish.stream == 1) uids.insert(wish.uid);
    }
    return uids;
  };
  std::set<uint32_t> uids;
  // Runs for 5 s at most. The timestamps grow by 45 a millisecond where video has 90, so a packet
  // that comes 50 ms after the last one claims to be 25 ms younger and seems to have waited 25 ms
  // longer.
  for (int i = 0; i < 100 && uids.empty(); ++i) {
    now_ms += 50;
    for (const uint32_t uid : {1, 2}) {
      // Four of five packets get lost, and each waits for longer than the one before.
      const PacketArrival::Packet packet = {0, static_cast<uint16_t>(5 * i), 0,
                                            static_cast<uint32_t>(45 * now_ms)};
      if (choice.OnPacket(uid, packet, 900, now_ms)) uids = asked({{1, 0}, {2, 0}});
    }
  }
  EXPECT_EQ(uids, (std::set<uint32_t>{1, 2}));
  // Both send the small stream now. This call lets choice see that, and the next one must not ask
  // again.
  asked({{1, 1}, {2, 1}});
  EXPECT_TRUE(asked({{1, 1}, {2, 1}}).empty());
  EXPECT_TRUE(asked({{1, 1}, {3, 0}}).contains(3)) << "in another one's place";
  EXPECT_TRUE(asked({{1, 0}, {3, 0}}).contains(1)) << "has started anew";
  choice.LeaveToRules(true);
  // Among the four are 4, who is new, and 1 and 3, who have been asked before.
  EXPECT_EQ(asked({{1, 0}, {2, 0}, {3, 0}, {4, 0}}).size(), 4) << "whatever the rules say";
  EXPECT_EQ(choice.StreamFor(0), 1);
}

// Looked at every 2 s: '-' pictures of one of two users come, '+' one of them was decoded, too. The
// outcome has a '1' where his small stream is wanted.
TEST(StreamChoice, TakesTheSmallStreamOfWhomItNeverSees) {
  // In the first case the small stream is wanted from the sixth look without a picture, at 12 s.
  // Pictures come again from the seventh look on, and the large stream is tried at the tenth of
  // them, at 32 s. The second look without a picture after that is enough to go back, and the
  // eight good ones that follow don't bring the large stream again.
  const struct {
    const char* name;
    std::string pictures, outcome;
    std::optional<bool> is_group;
    int32_t height = 360;
  } cases[] = {
      {"nothing", "------++++++++++------++++++++", "000001111111111001111111111111", {}},
      {"no window", "------++++++++++++++", "00000111111111100000", {}, 0},
      {"something now and then", "+---+---+---+---+---", "00000000000000000000", true},
      {"a call between two", "---------", "000000000", false},
  };
  for (const auto& one : cases) {
    StreamChoice choice;
    // With a height of 0 the width is 0 as well, which is the case without a window.
    StreamChoice::Sender sender = {1, 0, one.height * 16 / 9, one.height};
    std::string outcome;
    for (const char picture : one.pictures) {
      // outcome grows by one character with each look, so its length gives the time; the first
      // look is at 2 s.
      const int64_t now_ms = 2000 * (static_cast<int64_t>(outcome.size()) + 1);
      if (picture == '+') sender.decoded_ms = now_ms;
      // Pictures of the other user are decoded at each look, so only the first one goes unseen.
      const StreamChoice::Sender other = {2, 0, 640, 360, now_ms};
      for (const StreamChoice::Wish& wish :
           choice.Judge({{sender, other}}, 0, one.is_group, now_ms)) {
        // The wish is granted at once, so the next look finds the new stream. A wish that names no
        // stream changes nothing.
        if (wish.uid == 1) sender.stream = wish.stream.value_or(sender.stream);
      }
      outcome += sender.stream == 1 ? '1' : '0';
    }
    EXPECT_EQ(outcome, one.outcome) << one.name;
  }
}

// Pictures of four packets, 50 ms apart.
TEST(PacketArrival, TellsAFullWayFromJitterAndSingleLosses) {
  // With 3 of 4 packets lost 75 percent are missing, and with one picture of five coming it is 80.
  // Jitter, a queue alone or the jump to another stream's numbers must not count as loss.
  const struct {
    const char* name;
    int lost_of_four, jitter_ms, queue_ms;  // the queue from the third second on
    int every;                              // other pictures are lost as a whole
    int missing;
    int ahead = 0;  // the numbers of another stream, from the third second on
  } cases[] = {{"calm", 0, 0, 0, 1, 0},     {"another stream", 0, 0, 0, 1, 0, 50},
               {"jitter", 0, 300, 0, 1, 0}, {"a queue", 0, 100, 250, 1, 0},
               {"full", 3, 0, 250, 1, 75},  {"full, by pictures", 0, 0, 250, 5, 80}};
  for (const auto& one : cases) {
    PacketArrival arrival;
    std::optional<int64_t> wait_ms;
    int most_missing = 0;
    // The sender's clock wraps on the way.
    const uint32_t clock = 0xFFFFFFFF - 90 * 3000;
    for (int now = 0; now < 6000; ++now) {
      // Looks back 600 ms for pictures whose packets may come now; jitter and queue together hold
      // none back for more than 350.
      for (int picture = std::max(0, (now - 600) / 50); 50 * picture <= now; ++picture) {
        for (int index = 0; picture % one.every == 0 && index < 4 - one.lost_of_four; ++index) {
          // Gives 0 to jitter_ms - 1 without chance, spread so that later packets overtake earlier
          // ones.
          const int late = one.jitter_ms == 0 ? 0 : (picture * 7 + index) * 37 % one.jitter_ms;
          if (50 * picture + late + (picture >= 60 ? one.queue_ms : 0) != now) continue;
          const int32_t stream = picture >= 60 && one.ahead > 0 ? 1 : 0;
          // The numbers wrap, too, at the tenth picture: 65500 + 4 * 9 = 65536. Another stream
          // goes on from the third second with numbers that are ahead by 50.
          const int number = 65500 + 4 * picture + index + stream * one.ahead;
          arrival.OnPacket({stream, static_cast<uint16_t>(number), index,
                            clock + static_cast<uint32_t>(90 * 50 * picture)},
                           now);
        }
      }
      if (now % 1000 != 999) continue;
      const PacketArrival::Count count = arrival.TakeCount();
      const int missing = count.expected - count.arrived;
      // Keeps the worst second. A second in which nothing was expected is divided by 1 instead of
      // 0.
      most_missing = std::max(most_missing, 100 * missing / std::max(count.expected, 1));
      // Overwritten each second, so the last one counts, when the queue has stood for about 3 s.
      wait_ms = arrival.TakeWaitMs();
    }
    EXPECT_EQ(most_missing, one.missing) << one.name;
    EXPECT_NEAR(static_cast<double>(wait_ms.value_or(-1)), one.queue_ms, 20) << one.name;
  }
}

TEST(PacketArrival, TellsAQueueThatStaysFullFromALongerWay) {
  // Whoever gets few pictures may be behind such a queue, but not for good.
  const struct {
    // From the third second on each picture comes 250 ms late, for good. With 7 a second this is
    // taken for a longer way by 15 s, so nothing counts as waiting; with one a second it still
    // counts as a queue then, but no longer at 60 s.
    int pictures, end_s, wait_ms;  // pictures a second
  } cases[] = {{7, 15, 0}, {1, 15, 250}, {1, 60, 0}};
  for (const auto& one : cases) {
    PacketArrival arrival;
    for (int sent_ms = 0; sent_ms < 1000 * one.end_s; sent_ms += 1000 / one.pictures) {
      // Taken before each packet, so that the answer at the end is about the last one alone.
      arrival.TakeWaitMs();
      arrival.OnPacket({1, 0, 0, 90u * static_cast<uint32_t>(sent_ms)},
                       sent_ms + (sent_ms < 3000 ? 0 : 250));
    }
    EXPECT_EQ(arrival.TakeWaitMs(), one.wait_ms) << one.pictures << ", " << one.end_s << " s";
  }
}

}  // namespace
}  // namespace OrvanRTC
