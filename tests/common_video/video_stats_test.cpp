// The counters, as the host reads them.
#include "common_video/video_stats.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// Static, so that the clock's lambda needs no capture, and atomic, because a second thread asks
// for the time too.
std::atomic<int64_t> now_ms;

// Puts the sequence number into bytes 2 and 3 with the high byte first, as in an RTP header. The
// length must be at least 4 for that.
void Receive(uint32_t uid, std::initializer_list<int> sequence_numbers, size_t length = 16) {
  for (const int number : sequence_numbers) {
    std::vector<uint8_t> packet(length);
    packet[2] = static_cast<uint8_t>(number >> 8);
    packet[3] = static_cast<uint8_t>(number);
    VideoStatsCountReceivedPacket(uid, packet);
  }
}

// One process has one table, so that one test tells its whole story.
TEST(VideoStats, ReportsWhatWasCountedSinceTheLastOne) {
  // The first period begins at 0 and the report gives only its low 32 bits: 3 * 2^32 + 5000 shows
  // as 5000 ms, while the end is printed in full.
  now_ms = (int64_t{3} << 32) + 5000;
  TickTime::SetSource([] { return now_ms.load(); });
  Receive(7, {1, 2});
  VideoStatsSet(134, 1);
  const char kUnknown[] =
      "\n++++++++Remote: merge all unknown users\n"
      "  sdkRxBig=0 sdkRxSmall=0 Rx=0 lost=0 decInFrms=0 decOutFrms=0 renderInFrms=0 "
      "renderOutSize=0x0\n";
  const char kLocal[] =
      "\n++++++++local:\n"
      "  setCam=0x0@0fps camOut=0x0 videoMuted=0 stopVidSent=0 camOutFrms=0\n"
      "  encInFrms=0 encOutFrmsMaster=0 encOutFrmsSmall=0 willTxMaster=0 willTxSmall=0 TxMaster=0 "
      "TxSmall=0 sdkTxMaster=0 sdkTxSmall=0\n"
      "  renderInFrms=0 renderOutSize=0x0 prp=0.0fps\n"
      "nolistener=0\n";
  EXPECT_EQ(VideoStatsReport(), "Period: 5000 ms (0 - 12884906888)\nuid: 0 qulTimeout: 0\n" +
                                    std::string(kUnknown) + kLocal)
      << "nothing counts before the first report";

  now_ms += 1500;
  // All seven count as received, even the repeated 12. The 65525 lost add up from one packet to
  // the next: 10 to 14 skips 3 and 12 to 65535 skips 65522, while steps back, repeats and the wrap
  // to 0 add nothing.
  Receive(7, {10, 14, 12, 12, 65535, 0, 1});
  Receive(7, {9}, 15);  // too short to have a number
  VideoStatsCountDecoderInput(7);
  VideoStatsCountDecoderOutput(7);
  VideoStatsCountRenderedFrame(7, 640, 360);
  // User 4097 counts as local just like user 0: the report shows two local frames, with the size
  // of the later one.
  VideoStatsCountRenderedFrame(4097, 320, 240);
  VideoStatsCountRenderedFrame(0, 320, 180);
  // 40 ms for each frame gives 1000 / 40 = 25.0 fps.
  VideoStatsCountPreprocessedFrame(40);
  VideoStatsCountPreprocessedFrame(40);
  // Width in the upper 16 bits, height in the lower ones.
  VideoStatsSet(kStatsReqCameraSize, 640 << 16 | 480);
  VideoStatsSet(kStatsReqCameraFps, 15);
  VideoStatsSet(kStatsNoListener, 1);
  VideoStatsIncrement(kStatsEncInFrames);
  // An unknown counter must change nothing in the report.
  VideoStatsIncrement(77777);
  EXPECT_EQ(VideoStatsReport(),
            "Period: 1500 ms (12884906888 - 12884908388)\nuid: 0 qulTimeout: 0\n"
            "\n++++++++Remote: uid=7\n"
            "  sdkRxBig=0 sdkRxSmall=0 Rx=7 lost=65525 decInFrms=1 decOutFrms=1 renderInFrms=1 "
            "renderOutSize=640x360\n" +
                std::string(kUnknown) +
                "\n++++++++local:\n"
                "  setCam=640x480@15fps camOut=0x0 videoMuted=0 stopVidSent=0 camOutFrms=0\n"
                "  encInFrms=1 encOutFrmsMaster=0 encOutFrmsSmall=0 willTxMaster=0 willTxSmall=0 "
                "TxMaster=0 TxSmall=0 sdkTxMaster=0 sdkTxSmall=0\n"
                "  renderInFrms=2 renderOutSize=320x180 prp=25.0fps\n"
                "nolistener=1\n");

  // Sizes stay, counts begin anew, and a slot that changes hands has none.
  VideoStatsRemoveUser(7);
  // Of these forty users, 100 to 138 find a slot. User 100 gets the one of user 7 and with it the
  // old size 640x360, but no old counts.
  for (uint32_t uid = 100; uid < 140; ++uid) VideoStatsAddUser(uid);
  Receive(100, {5});
  Receive(138, {5});
  Receive(139, {5, 7});  // finds no slot
  const std::string report = VideoStatsReport();
  EXPECT_NE(report.find("uid=100\n  sdkRxBig=0 sdkRxSmall=0 Rx=1 lost=0 decInFrms=0 decOutFrms=0 "
                        "renderInFrms=0 renderOutSize=640x360\n"),
            std::string::npos);
  EXPECT_NE(report.find("uid=138\n  sdkRxBig=0 sdkRxSmall=0 Rx=1 "), std::string::npos);
  EXPECT_EQ(report.find("uid=139"), std::string::npos);
  EXPECT_NE(report.find("unknown users\n  sdkRxBig=0 sdkRxSmall=0 Rx=2 lost=1 "),
            std::string::npos);

  // A thread's text stays while others ask.
  const char* const kept = VideoStatsReport();
  // The pointer alone proves nothing, so the text is copied before another thread makes its own
  // report.
  const std::string copy = kept;
  now_ms += 100;
  std::thread([] { VideoStatsReport(); }).join();
  EXPECT_EQ(kept, copy);
  // Takes the test's clock away again, so that nothing that runs later in this process sees a time
  // that stands still.
  TickTime::SetSource(nullptr);
}

}  // namespace
}  // namespace OrvanRTC
