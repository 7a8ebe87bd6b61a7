// The packer's share of rates and its answers to requests of the receivers.
#include "chat_engine/video/engine/video_packer.h"

#include <gtest/gtest.h>

#include <future>

#include "system_wrappers/process_thread.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

TEST(VideoPacker, SharesOutRatesInStreamOrder) {
  VideoStream streams[3];
  streams[0].max_bitrate = 300;
  streams[1].max_bitrate = 500;
  streams[2].max_bitrate = 2000;
  EXPECT_EQ(AllocateStreamBitrates(1000000, streams),
            (std::vector<uint32_t>{300000, 500000, 200000}));
  EXPECT_EQ(AllocateStreamBitrates(700000, streams), (std::vector<uint32_t>{300000, 400000, 0}));
  EXPECT_EQ(AllocateStreamBitrates(700000, {}), (std::vector<uint32_t>{700000}));
}

std::atomic<int64_t> now_ms;

TEST(VideoPacker, KeyFramesAreAskedForEvery300Ms) {
  struct FrameTypes final : VCMPacketizationCallback {
    int32_t SendData(FrameType type, uint8_t, uint32_t, int64_t, std::span<const uint8_t>,
                     const FragmentationHeader*, const RTPVideoHeader*, int32_t, int32_t) override {
      next.set_value(type);
      return 0;
    }
    std::promise<FrameType> next;
  } types;
  now_ms = 5000;
  TickTime::SetSource([] { return now_ms.load(); });
  const std::shared_ptr<VideoCodingModule> module = VideoCodingModule::Create(0);
  VideoCodec codec;
  VideoCodingModule::GetCodec(0, &codec);
  module->RegisterTransportCallback(&types);
  ASSERT_EQ(module->RegisterSendCodec(&codec, 1, 1400), 0);
  ProcessThread* const process_thread = ProcessThread::Create("test");
  {
    ViEPacker packer(0, process_thread, module);
    packer.SetStreamIndex(1, 0);
    const auto next_type = [&] {
      I420VideoFrame frame;
      frame.AllocateEmpty(32, 32, 32, 16, 16);
      types.next = {};
      std::future<FrameType> type = types.next.get_future();
      module->AddVideoFrame(frame, nullptr, nullptr);
      return type.get();
    };
    next_type();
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
      packer.OnReceivedIntraFrameRequest(request.ssrc);
      EXPECT_EQ(next_type(), request.type);
    }
    packer.OnLocalSsrcChanged(1, 2);
    packer.OnReceivedIntraFrameRequest(2);
    EXPECT_EQ(next_type(), kVideoFrameKey);
    packer.OnReceivedIntraFrameRequest(1);
    EXPECT_EQ(next_type(), kVideoFrameDelta);
    EXPECT_EQ(packer.SetCSRCs(std::vector<uint32_t>(16)), -1);
    EXPECT_EQ(packer.SetCSRCs(std::vector<uint32_t>(15)), 0);
  }
  module->RegisterTransportCallback(nullptr);
  ProcessThread::Destroy(process_thread);
  TickTime::SetSource(nullptr);
}

}  // namespace
}  // namespace OrvanRTC
