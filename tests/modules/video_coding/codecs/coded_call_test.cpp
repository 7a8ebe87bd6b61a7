// A whole engine on real codecs: what it sends and what it shows of its own frames, some of which
// get lost.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "common/byte_order.h"
#include "tests/chat_engine/video/video_loop.h"

namespace OrvanRTC {
namespace {

// Runs a real engine in a VideoLoop that brings its own packets back to it. The tests push flat
// pictures in two tones, look at each packet on its way, where returning false loses it, and judge
// what is shown at the end. The tones depend on each other, so a picture decoded from wrong
// references gives itself away. Counters and maps filled by the callbacks are declared before the
// loop, so that they outlive it.
constexpr int kWidth = 640, kHeight = 360;
constexpr int kPictureMs = 66;

// The right half follows from the left one, but not in a straight line: sums and differences of
// pictures, which wrong references leave behind, do not look like one.
int RightOf(int left) { return left * left / 256; }

void Push(VideoLoop* loop, int left) {
  // Both chroma planes stay at 128, which is grey; only luma tells the pictures apart.
  std::vector<uint8_t> picture(kWidth * kHeight * 3 / 2, 128);
  for (int y = 0; y < kHeight; ++y) {
    uint8_t* const row = &picture[static_cast<size_t>(y) * kWidth];
    std::fill_n(row, kWidth / 2, static_cast<uint8_t>(left));
    std::fill_n(row + kWidth / 2, kWidth / 2, static_cast<uint8_t>(RightOf(left)));
  }
  const ExternalVideoSource& source = loop->source();
  source.push(source.context, picture.data(), kWidth, kHeight, 0, TickTime::NowMs());
}

// Samples at eighths of the frame's own size, so it also works after scaling. Column 4 is where
// the halves meet and is left out, as coding blurs that edge.
bool IsWhole(const VideoFrameInfo& frame) {
  const auto sample = [&](int x, int y) {
    return int{frame.y[frame.height * y / 8 * frame.y_stride + frame.width * x / 8]};
  };
  const int left = sample(1, 1), right = sample(7, 1);
  // A mixture fails here: the mean of the pictures 60 and 200 has 130 on the left and (14 + 156) /
  // 2 = 85 on the right, but RightOf(130) is 66.
  bool whole = std::abs(right - RightOf(left)) <= 4;
  for (int y = 1; y < 8; ++y) {
    for (int x = 1; x < 4; ++x) {
      whole &= std::abs(sample(x, y) - left) <= 3 && std::abs(sample(x + 4, y) - right) <= 3;
    }
  }
  return whole;
}

// Pushes pictures for some seconds, of which each is told from its neighbours.
int PushFor(VideoLoop* loop, int seconds) {
  // Runs on through all calls and tests of the process, so a new call does not repeat the last
  // tones.
  static int next = 0;
  const int count = seconds * 1000 / kPictureMs;
  for (int i = 0; i < count; ++i) {
    // Gives 40, 77, 114, 151, 188, 45 and so on, within 40 to 219. Neighbours differ by 37 or 143,
    // far more than IsWhole tolerates, and a tone returns only after 180 pictures.
    Push(loop, 40 + 37 * next++ % 180);
    std::this_thread::sleep_for(std::chrono::milliseconds(kPictureMs));
  }
  return count;
}

struct Viewer {
  void operator()(uint32_t, VideoFrameInfo& frame) {
    ++*shown;
    *broken += !IsWhole(frame);
  }
  std::atomic<int>* shown;
  std::atomic<int>* broken;
};

class CodedCall : public testing::TestWithParam<int> {
 protected:
  std::string Profile(bool standard) const {
    return std::string(R"("standardVP8": )") + (standard ? "true" : "false") +
           R"(, "videoCodecIndex": )" + std::to_string(GetParam());
  }
};

TEST_P(CodedCall, OnlyKeyFramesLeaveUntilOneIsConfirmed) {
  constexpr int kTimeoutMs = 320, kDelayMs = 200;
  std::atomic<bool> messages_arrive = false;
  std::map<uint32_t, bool> frames;  // by number: whether it is a key frame
  std::vector<int64_t> key_times_ms;
  const auto on_packet = [&](LoopedPacket& packet) {
    // While the messages are lost nothing can be confirmed to the sender.
    if (packet.is_message) return messages_arrive.load();
    const bool key_frame = packet.info.frame_kind == 0;
    // A frame may have several packets; only the first one to come with its number inserts it, so
    // a key frame's time is noted once.
    if (frames.emplace(packet.info.frame_number, key_frame).second && key_frame) {
      key_times_ms.push_back(TickTime::NowMs());
    }
    return true;
  };
  VideoLoop loop(Profile(false), {on_packet});
  ASSERT_EQ(loop.engine->init(), 0);
  loop.Begin();
  PushFor(&loop, 3);
  messages_arrive = true;
  PushFor(&loop, 4);
  loop.End();

  ASSERT_GE(key_times_ms.size(), 3u);
  // Four key frames have three timeouts between them, so they must span at least 3 * 320 - 200 =
  // 760 ms.
  const auto timeouts = static_cast<int64_t>(key_times_ms.size()) - 1;
  // The first one may have taken longer on its way than the last one.
  EXPECT_GE(key_times_ms.back() - key_times_ms.front(), timeouts * kTimeoutMs - kDelayMs);
  const auto first_other =
      std::find_if(frames.begin(), frames.end(), [](const auto& frame) { return !frame.second; });
  // The frames are in order of their numbers, so this holds only if all key frames stand before
  // the first other one. Without any other frame it would hold too, which the next check rules
  // out.
  EXPECT_EQ(static_cast<size_t>(std::distance(frames.begin(), first_other)), key_times_ms.size())
      << "no key frame after the confirmation";
  EXPECT_GT(frames.size(), key_times_ms.size() + 15);
}

// With one frame in ten lost the pictures go on, and each that is shown is whole.
TEST_P(CodedCall, NoPictureIsShownWhoseReferencesAreMissing) {
  std::atomic<bool> lossy = false;
  std::atomic<int> shown = 0, broken = 0;
  std::set<uint32_t> lost;
  const auto on_packet = [&](LoopedPacket& packet) {
    // All packets of such a frame are dropped, and the set counts it once however many there were.
    if (packet.is_message || !lossy || packet.info.frame_number % 10 != 0) return true;
    lost.insert(packet.info.frame_number);
    return false;
  };
  VideoLoop loop(Profile(false), {on_packet, Viewer{&shown, &broken}});
  ASSERT_EQ(loop.engine->init(), 0);
  loop.Begin();
  PushFor(&loop, 1);
  const int before = shown;
  lossy = true;
  const int pushed = PushFor(&loop, 5);
  loop.End();
  EXPECT_GT(before, 0);
  EXPECT_GT(lost.size(), 4u);
  EXPECT_EQ(broken, 0);
  // Five seconds are 75 pictures, so more than 37 must be shown despite the losses.
  EXPECT_GT(shown - before, pushed / 2);
}

TEST_P(CodedCall, PushedPicturesGoOnWhenTheSourceStops) {
  std::atomic<int> shown = 0, broken = 0;
  // The empty first callback leaves the packets alone; only the shown pictures matter here.
  VideoLoop loop(Profile(false), {{}, Viewer{&shown, &broken}});
  ASSERT_EQ(loop.engine->init(), 0);
  loop.Begin();
  ASSERT_EQ(loop.engine->startCapture(nullptr), 0);
  PushFor(&loop, 1);
  ASSERT_EQ(loop.engine->stopCapture(), 0);
  // Taken after the capture has stopped, so that only pictures pushed from then on count.
  const int before = shown;
  const int pushed = PushFor(&loop, 2);
  loop.End();
  EXPECT_GT(shown - before, pushed / 2);
}

// A way loses a part of what comes all at once, and all later pictures refer to a key picture.
TEST_P(CodedCall, PlainRtpLeavesAtTheHostsRateAndIsDroppedWhenTheSizeChanges) {
  constexpr int kKbps = 100, kPaceKbps = 120, kAtOnceMs = 100;
  struct Sent {
    LoopedPacket packet;
    int64_t time_ms;
  };
  std::mutex lock;
  std::vector<Sent> sent;
  VideoLoop loop(Profile(true), {[&](LoopedPacket& packet) {
                   std::lock_guard guard(lock);
                   sent.push_back({packet, TickTime::NowMs()});
                   return true;
                 }});
  ASSERT_EQ(loop.engine->init(), 0);
  ASSERT_EQ(loop.engine->setMaxVideoBitrate(1000 * kKbps), 0);
  loop.Begin();
  std::vector<uint8_t> noise(kWidth * kHeight * 3 / 2);
  // Noise hardly compresses, so this one key picture fills many packets and takes long to leave at
  // the host's rate. The default seed makes it the same in each run.
  std::ranges::generate(noise, std::minstd_rand());
  const int64_t begin_ms = TickTime::NowMs();
  const ExternalVideoSource& source = loop.source();
  source.push(source.context, noise.data(), kWidth, kHeight, 0, begin_ms);
  const auto has_sent = [&](size_t packets) {
    std::lock_guard guard(lock);
    return sent.size() >= packets;
  };
  while (!has_sent(6) && TickTime::NowMs() < begin_ms + 20000) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  // Comes while the noise is still leaving, after six packets, so that the rest of it has to be
  // dropped.
  ASSERT_EQ(loop.engine->setCodecResolution(320, 180), 0);
  for (int i = 0; i < 100 && loop.Seen().width != 320; ++i) loop.PushInTime(320, 180, 90);
  EXPECT_EQ(loop.Seen().width, 320);
  EXPECT_NEAR(loop.Seen().luma, 90, 2);
  loop.End();

  const VideoPacketInfo first = sent.front().packet.info;
  int packets = 0;
  // Beginning 100 ms early allows 100 * 120 = 12000 bits, or 1500 bytes, at once. With packets of
  // 1000 bytes the earliest times are -100, -33 and 33 ms.
  double due_ms = -kAtOnceMs;
  for (const auto& [packet, time_ms] : sent) {
    // Takes the packets of the noise alone; a later key frame that has the same number is told by
    // its packet count.
    if (packet.info.frame_number != first.frame_number || packet.info.frame_kind != 0 ||
        packet.info.packet_count != first.packet_count) {
      continue;
    }
    EXPECT_GE(static_cast<double>(time_ms - begin_ms + 2), due_ms) << "packet " << packets;
    due_ms += 8 * static_cast<double>(packet.data.size()) / kPaceKbps;
    ++packets;
  }
  EXPECT_GE(packets, 6);
  EXPECT_LT(packets, first.packet_count) << "nobody would look at it any more";
}

TEST_P(CodedCall, TheNextPictureIsAKeyPictureWhenTheHostAsks) {
  for (const bool standard : {false, true}) {
    SCOPED_TRACE(standard);
    std::mutex lock;
    std::map<uint32_t, bool> frames;  // by number: whether it is a key frame
    VideoLoop loop(Profile(standard), {[&](LoopedPacket& packet) {
                     std::lock_guard guard(lock);
                     if (!packet.is_message) {
                       frames[packet.info.frame_number] = packet.info.frame_kind == 0;
                     }
                     return true;
                   }});
    ASSERT_EQ(loop.engine->init(), 0);
    loop.Begin();
    PushFor(&loop, 3);
    {
      // Let go before more is pushed, since the packet callback needs the same lock.
      std::lock_guard guard(lock);
      EXPECT_GT(frames.size(), 10u);
      frames.clear();
    }
    EXPECT_EQ(loop.engine->RequestEncodeKeyFrame(), 0);
    PushFor(&loop, 1);
    loop.End();
    // Guards the two looks at the beginning of the map below. The lowest number left after
    // clearing is the first frame since the request, and the one behind it must be an ordinary one
    // again.
    ASSERT_GT(frames.size(), 3u);
    EXPECT_TRUE(frames.begin()->second);
    EXPECT_FALSE(std::next(frames.begin())->second);
  }
}

INSTANTIATE_TEST_SUITE_P(Codecs, CodedCall, testing::Values(0, 1),
                         [](const auto& call) { return call.param == 0 ? "VP8" : "H264"; });

// 0 VP8, 1 H.264; 6 and 7 the same in the engine's own packets.
TEST(ChangingCall, ShowsPicturesOfEveryCodecAndSize) {
  VideoLoop loop;
  ASSERT_EQ(loop.engine->init(), 0);
  loop.Begin();
  // From one case to the next the codec changes, or the size, or both.
  const struct {
    int codec, width, height;
  } kCases[] = {{7, 640, 360}, {6, 640, 360}, {6, 320, 180}, {1, 320, 180},
                {0, 640, 480}, {7, 176, 144}, {7, 640, 360}, {0, 1280, 720}};
  uint8_t luma = 40;
  for (const auto& c : kCases) {
    EXPECT_EQ(loop.engine->setCodec(c.codec), 0);
    EXPECT_EQ(loop.engine->setCodecResolution(c.width, c.height), 0);
    // Runs from 60 to 200 in steps of 20. As the tolerance is 2, a late picture of the case before
    // cannot pass for a new one, even at the same width.
    luma = static_cast<uint8_t>(luma + 20);
    bool shown = false;
    const int64_t begin_ms = TickTime::NowMs();
    while (!shown && TickTime::NowMs() < begin_ms + 5000) {
      loop.Push(c.width, c.height, luma);
      shown = loop.WaitFor(
          [&](const SeenPictures& seen) {
            return std::abs(seen.luma - luma) <= 2 && seen.width == c.width;
          },
          kPictureMs);
    }
    EXPECT_TRUE(shown) << c.codec << ", " << c.width;
  }
}

// The payload of one of the packets, behind RTP's header and the payload's own byte.
std::span<const uint8_t> PayloadOf(const std::vector<uint8_t>& packet) {
  BigEndianReader reader(packet);
  const uint8_t first = reader.Read8();
  // Eleven bytes complete RTP's fixed header of twelve; the low four bits of the first byte count
  // the sources that follow, of four bytes each.
  reader.Skip(11 + 4 * size_t{first & 0xFu});
  // An extension has two bytes of its own, then its length in words of four bytes, which does not
  // include these first four.
  if (first & 0x10) {
    reader.Skip(2);
    reader.Skip(4 * size_t{reader.Read16()});
  }
  reader.Skip(1);
  // The result owns nothing, so the packet has to outlive it.
  return reader.ReadBytes(reader.Remaining());
}

// Small ones, so that each frame is one packet.
TEST(BroadcastCall, HasRegularKeyFramesAndLosesOnlyWhatIsLost) {
  // The lost frame is not a key frame: 17 % 12 is 5. As the frames between key frames are checked
  // to be no reference for others, its loss may cost just that one picture.
  constexpr uint32_t kKeyFrameInterval = 12, kLost = 17;
  constexpr int kNalSlice = 1, kNalIdrSlice = 5;
  std::atomic<int> shown = 0, broken = 0, sent = 0;
  const auto on_packet = [&](LoopedPacket& packet) {
    if (packet.is_message) return true;
    // Counted before the loss, and with one packet to a frame it counts frames; hence one less is
    // shown than sent.
    ++sent;
    EXPECT_EQ(packet.info.packet_count, 1);
    const std::span<const uint8_t> unit = PayloadOf(packet.data);
    const bool key_frame = packet.info.frame_number % kKeyFrameInterval == 0;
    int slices = 0;
    for (size_t i = 0; i + 3 < unit.size(); ++i) {
      // Finds H.264's start code 0, 0, 1, also at the end of the longer form with three zeros.
      if (unit[i] != 0 || unit[i + 1] != 0 || unit[i + 2] != 1) continue;
      // The unit's first byte holds its type in the low five bits and its importance as a
      // reference above: 0x65 is type 5 with importance 3, 0x01 type 1 with importance 0.
      const int type = unit[i + 3] & 0x1F, importance = unit[i + 3] >> 5;
      // Parameter sets and other units may stand beside the slices and are not judged.
      if (type != kNalSlice && type != kNalIdrSlice) continue;
      ++slices;
      EXPECT_EQ(type, key_frame ? kNalIdrSlice : kNalSlice) << packet.info.frame_number;
      EXPECT_EQ(importance > 0, key_frame) << packet.info.frame_number;
    }
    EXPECT_GT(slices, 0);
    return packet.info.frame_number != kLost;
  };
  VideoLoop loop(R"("standardVP8": true, "videoCodecIndex": 1)",
                 {on_packet, Viewer{&shown, &broken}});
  ASSERT_EQ(loop.engine->init(), 0);
  loop.Begin();
  PushFor(&loop, 3);
  const auto all_shown = [&](const SeenPictures&) { return shown == sent - 1; };
  loop.WaitFor(all_shown);
  loop.End();
  // Once more, as frames may still have been sent between the first wait and the end.
  loop.WaitFor(all_shown);
  EXPECT_GT(sent, 30);
  EXPECT_EQ(shown, sent - 1);
  EXPECT_EQ(broken, 0);
}

}  // namespace
}  // namespace OrvanRTC
