// What leaves while others take the small stream, on a clock that the test moves.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "system_wrappers/tick_time.h"
#include "tests/chat_engine/video/video_loop.h"

namespace OrvanRTC {
namespace {

// Films into an engine on a clock moved by hand and counts, stream by stream, the pictures that
// leave it. The fixture is itself the engine's transport: SendVideoPacket tallies into a map under
// a lock, Film empties that map and returns it, and Hear plays the remote user whose reports show
// that he is there. Each test has to call Start first, since the other helpers and the destructor
// use the loop it makes.
std::atomic<int64_t> now_ms;

class SmallStream : public ::testing::Test, public HostVideoTransport {
 protected:
  enum Stream : int32_t { kMain, kSmall };
  struct Sent {
    int pictures = 0, key_pictures = 0;
    bool is_for_all = true;  // whatever they wish
  };

  // May be called again within a test: the former loop is gone before the clock is set back. The
  // transport is set before init, and the resolution is that of the pictures pushed by Film.
  void Start(const std::string& settings) {
    loop_.reset();
    now_ms = 1'000'000;
    TickTime::SetSource([] { return now_ms.load(); });
    loop_ = std::make_unique<VideoLoop>(settings);
    engine().setHostVideoTransport(this);
    engine().init();
    engine().setCodecResolution(160, 96);
    engine().checkRemoteUsers();
  }
  // The engine holds a plain pointer to this object, so it is withdrawn before the loop and the
  // fixture go.
  ~SmallStream() override {
    engine().setHostVideoTransport(nullptr);
    loop_.reset();
    TickTime::SetSource(nullptr);
  }

  // Relies on OnStatistics being called before reportStatistics returns. A call whose result is
  // dropped starts a new count for the next one.
  VideoSendStats TakeStatistics() {
    engine().reportStatistics();
    return statistics_;
  }

  VideoEngineControl& engine() { return *loop_->engine; }

  // He is there, and has got this picture.
  void Hear(uint32_t uid, uint32_t picture = 1) {
    // The picture number goes in as its lower 16 bits, high byte first: 300 becomes 1 and 44.
    const uint8_t report[] = {0xAA,
                              0xAA,
                              8,
                              6,
                              0,
                              1,
                              0,
                              0,
                              static_cast<uint8_t>(picture >> 8),
                              static_cast<uint8_t>(picture),
                              0x80};
    engine().receiveNetMessage(uid, report, sizeof(report));
  }
  // What leaves meanwhile, by stream. viewer: confirms each picture.
  std::map<int32_t, Sent> Film(int64_t ms, uint32_t viewer = 0) {
    // Drops what left before this call. Each turn then pushes one picture and moves the clock by
    // 100 ms, so 1000 ms mean ten pictures, while the real wait of 10 ms gives the engine time to
    // work.
    TakeSent();
    for (const int64_t end_ms = now_ms + ms; now_ms < end_ms; now_ms += 100) {
      loop_->Push(160, 96, static_cast<uint8_t>(now_ms / 100));
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      if (viewer != 0) Hear(viewer, last_picture_);
    }
    return TakeSent();
  }

 private:
  std::map<int32_t, Sent> TakeSent() {
    std::lock_guard<std::mutex> guard(lock_);
    return std::exchange(sent_, {});
  }
  int32_t SendVideoPacket(const VideoPacketInfo* packet) override {
    // Taken from every packet, of either stream, so a viewer confirms whatever left last.
    last_picture_ = packet->frame_number;
    // Counting just the first packet of a picture makes the tallies count pictures and not
    // packets.
    if (packet->packet_index != 0) return 0;
    std::lock_guard<std::mutex> guard(lock_);
    Sent& sent = sent_[packet->stream];
    ++sent.pictures;
    sent.key_pictures += packet->frame_kind == 0;
    // One picture without the flag makes this false for good. A stream with no pictures reads as
    // true, so a test has to check the count as well.
    sent.is_for_all &= (packet->flags & 1) != 0;
    return 0;
  }
  int32_t SendVideoMessage(uint32_t, const uint8_t*, uint32_t length) override {
    return static_cast<int32_t>(length);
  }
  void OnStatistics(const VideoSendStats* sent, const VideoReceiverStats*, int32_t) override {
    statistics_ = *sent;
  }

  std::unique_ptr<VideoLoop> loop_;
  std::atomic<uint32_t> last_picture_{0};
  VideoSendStats statistics_{};
  std::mutex lock_;
  std::map<int32_t, Sent> sent_;
};

// Next to nothing leaves in the main one, with which he begins.
TEST_F(SmallStream, WhoComesBackToThoseWhoTakeItSeesSomething) {
  Start(R"("videoCodecIndex": 1)");
  for (const bool host_tells : {false, true}) {
    SCOPED_TRACE(host_tells);
    Hear(7);
    engine().setRemoteLowStreamRequest(7, 1);
    // Time for the change to the small stream; its pictures aren't judged.
    Film(4000);
    std::map<int32_t, Sent> sent = Film(2000);
    EXPECT_EQ(sent[kMain].pictures, 0);
    EXPECT_GT(sent[kSmall].pictures, 0);
    if (host_tells) {
      engine().stopRemoteVideo(7);
      // Heard again at once, he counts as one who never left, and his wish for the small stream
      // holds. After the second stop he stays silent for 2000 ms and is then treated as new.
      Hear(7);
      EXPECT_LE(Film(1000)[kMain].pictures, 1) << "he has stayed";
      engine().stopRemoteVideo(7);
      now_ms += 2000;
    } else {
      now_ms += 5000;
      engine().checkRemoteUsers();
    }
    Hear(7);
    sent = Film(1000);
    EXPECT_GE(sent[kMain].key_pictures, 1);
    // After a stop by the host the main stream goes on. After mere silence exactly one main
    // picture leaves, a key picture, as the line above asks for at least one.
    EXPECT_EQ(sent[kMain].pictures > 1, host_tells) << "who was silent may take the small one yet";
  }
}

// No main picture is coded by H.264, and VP8's stay here.
TEST_F(SmallStream, IsToldOfWhereNothingElseLeaves) {
  for (const char* const codec : {R"("videoCodecIndex": 0)", R"("videoCodecIndex": 1)"}) {
    SCOPED_TRACE(codec);
    Start(codec);
    Hear(7);
    engine().setRemoteLowStreamRequest(7, 1);
    Film(4000, 7);
    // Clears the count, so that the statistics and the tallies cover the same 2000 ms.
    TakeStatistics();
    std::map<int32_t, Sent> sent = Film(2000, 7);
    const VideoSendStats told = TakeStatistics();
    EXPECT_GT(sent[kSmall].pictures, 0);
    EXPECT_EQ(told.main_stream.frames, sent[kMain].pictures);
    // One picture may be counted on one side and still be on its way on the other.
    EXPECT_NEAR(told.second_stream.frames, sent[kSmall].pictures, 1);
    EXPECT_GT(told.target_rate_kbps, 0);
    EXPECT_GT(told.main_stream.quantiser, 0);
    EXPECT_GT(engine().getSendTargetBitRate(), 0);
  }
}

// Plain RTP has none.
TEST_F(SmallStream, EndsWithTheOwnPackets) {
  for (const int32_t codec : {0, 1}) {
    SCOPED_TRACE(codec);
    Start("");
    // Off for the first codec and on for the second, so that one loop covers both settings.
    engine().setLargeGroupVideoMode(codec == 1);
    Hear(7);
    engine().setRemoteLowStreamRequest(7, 1);
    Film(500);
    EXPECT_EQ(engine().setCodec(codec), 0);
    std::map<int32_t, Sent> sent = Film(1000);
    EXPECT_GT(sent[kMain].pictures, 0);
    EXPECT_TRUE(sent[kMain].is_for_all);
    EXPECT_EQ(sent[kSmall].pictures, 0);
    // Adding 6 leads back to packets that can carry a small stream; the user is heard and his wish
    // stated again before it is expected.
    engine().setCodec(codec + 6);
    Hear(7);
    engine().setRemoteLowStreamRequest(7, 1);
    EXPECT_GT(Film(1000)[kSmall].pictures, 0);
  }
}

}  // namespace
}  // namespace OrvanRTC
