// The packer's share of rates and its answers to requests of the receivers.
#include "chat_engine/video/engine/video_packer.h"

#include <gtest/gtest.h>

#include <chrono>
#include <condition_variable>
#include <future>
#include <map>
#include <thread>

#include "system_wrappers/process_thread.h"
#include "system_wrappers/tick_time.h"
#include "tests/modules/video_coding/scripted_encoder.h"

namespace OrvanRTC {
namespace {

// Limits are in kbps, rates in bits a second. Each stream is filled up to its limit before the
// next gets anything: of 1,000,000 the third gets the 200,000 that are left after 300,000 and
// 500,000, though it could take 2,000,000.
TEST(VideoPacker, SharesOutRatesInStreamOrder) {
  VideoStream streams[3];
  streams[0].max_bitrate = 300;
  streams[1].max_bitrate = 500;
  streams[2].max_bitrate = 2000;
  EXPECT_EQ(AllocateStreamBitrates(1000000, streams),
            (std::vector<uint32_t>{300000, 500000, 200000}));
  // The second stays below its limit, so nothing is left for the third, which keeps its entry with
  // 0.
  EXPECT_EQ(AllocateStreamBitrates(700000, streams), (std::vector<uint32_t>{300000, 400000, 0}));
  // Without streams the whole rate comes back as one entry.
  EXPECT_EQ(AllocateStreamBitrates(700000, {}), (std::vector<uint32_t>{700000}));
}

// Read by a lambda without captures, hence outside the fixture; atomic, as a host may move it on
// another thread.
std::atomic<int64_t> now_ms;

// With an encode thread, whose frames' types are seen, and a settable clock.
class RunningPacker : public testing::Test, public VCMPacketizationCallback {
 protected:
  RunningPacker() {
    now_ms = 5000;
    TickTime::SetSource([] { return now_ms.load(); });
    CustomCodecModeFlag = false;
    VideoCodec codec;
    VideoCodingModule::GetCodec(0, &codec);
    module_->RegisterTransportCallback(this);
    // Under the payload type of the codec that is registered next, so that this encoder serves it.
    module_->RegisterExternalEncoder(&encoder_, codec.payload_type, false);
    EXPECT_EQ(module_->RegisterSendCodec(&codec, 1, 1400), 0);
  }
  // The packer goes first, as it was given both the module and the process thread. The callback is
  // taken back while this object can still answer.
  ~RunningPacker() override {
    packer_.reset();
    module_->RegisterTransportCallback(nullptr);
    ProcessThread::Destroy(process_thread_);
    TickTime::SetSource(nullptr);
  }

  // Hands in one frame and blocks until SendData tells its type. The promise is renewed before the
  // frame goes in, since the answer may come at once on the encode thread and a promise takes just
  // one value.
  FrameType NextType() {
    I420VideoFrame frame;
    frame.AllocateEmpty(32, 32, 32, 16, 16);
    next_ = {};
    std::future<FrameType> type = next_.get_future();
    module_->AddVideoFrame(frame, nullptr, nullptr);
    return type.get();
  }
  int32_t SendData(FrameType type, uint8_t, uint32_t, int64_t, std::span<const uint8_t>,
                   const FragmentationHeader*, const RTPVideoHeader*, int32_t, int32_t) override {
    next_.set_value(type);
    return 0;
  }

  ScriptedEncoder encoder_;  // key frames only when they are asked for
  // Members are built in the order of their declaration, and the packer needs this one and the
  // next.
  const std::shared_ptr<VideoCodingModule> module_ = VideoCodingModule::Create(0);
  ProcessThread* const process_thread_ = ProcessThread::Create("test");
  std::unique_ptr<ViEPacker> packer_ = std::make_unique<ViEPacker>(0, process_thread_, module_);
  std::promise<FrameType> next_;
};

TEST_F(RunningPacker, KeyFramesAreAskedForEvery300Ms) {
  packer_->SetStreamIndex(1, 0);
  // 5299 is 299 ms after the first key frame and too soon; 5300 is exactly 300 ms after it and
  // counts.
  const struct {
    int64_t time_ms;
    uint32_t ssrc;
    FrameType type;
  } kRequests[] = {{5000, 1, kVideoFrameKey},
                   {5299, 1, kVideoFrameDelta},
                   {5300, 1, kVideoFrameKey},
                   {6000, 2, kVideoFrameDelta}};  // nobody knows this one
  for (const auto& request : kRequests) {
    SCOPED_TRACE(request.time_ms);
    now_ms = request.time_ms;
    packer_->OnReceivedIntraFrameRequest(request.ssrc);
    EXPECT_EQ(NextType(), request.type);
  }
  // The stream is known by 2 from here on. The clock stands at 6000, 700 ms after the last key
  // frame, so the interval doesn't hold the next request back.
  packer_->OnLocalSsrcChanged(1, 2);
  packer_->OnReceivedIntraFrameRequest(2);
  EXPECT_EQ(NextType(), kVideoFrameKey);
  packer_->OnReceivedIntraFrameRequest(1);
  EXPECT_EQ(NextType(), kVideoFrameDelta);
  // An RTP header has four bits for the number of CSRCs, so 15 are the most.
  EXPECT_EQ(packer_->SetCSRCs(std::vector<uint32_t>(16)), -1);
  EXPECT_EQ(packer_->SetCSRCs(std::vector<uint32_t>(15)), 0);
}

// It takes its time with the eighth packet of each picture.
struct BlockingHost final : ViEPacketSink {
  explicit BlockingHost(const ViEPacker& its_packer) : packer(its_packer) {}
  // Blocking is played by moving the clock; no thread really waits. 150 ms must not be late yet,
  // and was_late keeps what the packer says after the whole of block_ms.
  int32_t SendPacket(std::span<uint8_t>, int32_t, int32_t picture, int32_t, int32_t index,
                     int32_t) override {
    if (index == 7) {
      now_ms += 150;
      EXPECT_FALSE(packer.IsLate());
      now_ms += block_ms - 150;
      was_late = packer.IsLate();
    }
    std::lock_guard guard(lock);
    ++left[picture];
    changed.notify_all();
    return 0;
  }
  int32_t SendMessage(uint32_t, std::span<const uint8_t>) override { return 0; }

  const ViEPacker& packer;
  std::atomic<int64_t> block_ms = 0;
  std::atomic<bool> was_late = false;
  std::mutex lock;
  std::condition_variable changed;
  std::map<int32_t, int> left;  // packets of each picture
};

TEST_F(RunningPacker, PlainRtpBeginsAnewAfterAHostThatBlocked) {
  constexpr int kPackets = 10;
  // All leave on the thread that encodes, or the last four of a picture on the pacer's.
  for (const int kbps : {8000, 400}) {
    SCOPED_TRACE(kbps);
    packer_ = std::make_unique<ViEPacker>(0, process_thread_, module_);
    BlockingHost host(*packer_);
    packer_->SetPacketSink(&host);
    const auto send = [&](int32_t picture, FrameType type, int64_t block_ms) {
      host.block_ms = block_ms;
      for (int i = 0; i < kPackets; ++i) {
        // Ten of these are 80,000 bits: 10 ms at 8000 kbps, but 200 ms at 400.
        uint8_t packet[1000] = {};
        packer_->SendPacket(0, packet, sizeof(packet), type, picture, kPackets, i, 0, kbps);
      }
      now_ms += 100;
    };
    const auto leaves_whole = [&](int32_t picture) {
      std::unique_lock guard(host.lock);
      return host.changed.wait_for(guard, std::chrono::seconds(20),
                                   [&] { return host.left[picture] == kPackets; });
    };
    // With the pacer the request comes from another thread and perhaps a little later, so frames
    // are encoded until one is a key frame, 1000 at most.
    const auto asks_for_key_picture = [&] {
      for (int i = 0; i < 1000; ++i) {
        if (NextType() == kVideoFrameKey) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
      return false;
    };
    // A block of 1000 ms drops nothing and asks for nothing. One of 2000 ms ends a delta picture
    // after its eighth packet, but the key picture that follows comes whole in spite of it; the
    // delta picture after that is cut again.
    send(1, kVideoFrameDelta, 1000);
    EXPECT_TRUE(leaves_whole(1));
    EXPECT_EQ(host.was_late, kbps == 400);
    EXPECT_EQ(NextType(), kVideoFrameDelta);
    send(2, kVideoFrameDelta, 2000);
    EXPECT_TRUE(asks_for_key_picture());
    send(3, kVideoFrameKey, 2000);
    EXPECT_TRUE(leaves_whole(3)) << "a host that blocks often would show nothing";
    send(4, kVideoFrameDelta, 2000);
    EXPECT_TRUE(asks_for_key_picture());
    // The packer must go before the host it points to. After that left is read without the lock.
    packer_.reset();
    EXPECT_EQ(host.left, (std::map<int32_t, int>{{1, 10}, {2, 8}, {3, 10}, {4, 8}}));
  }
}

}  // namespace
}  // namespace OrvanRTC
