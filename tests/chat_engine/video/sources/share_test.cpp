// Cameras, the screen and windows of the simulated machine as sources of a call.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <span>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "common/byte_order.h"
#include "platform/sim_camera.h"
#include "platform/sim_desktop.h"
#include "system_wrappers/tick_time.h"
#include "tests/chat_engine/video/blocking_loop.h"

namespace OrvanRTC {
namespace {

// Camera, screen, window, another window, camera: what was set for the camera comes back.
TEST(CaptureControl, ASharedScreenGivesWayToTheCameraAsItWas) {
  // The simulated desktop is shared by all tests of the process, so it is reset before and after
  // use.
  SimDesktop_Reset();
  SimScreen_Set(0, 0, 1366, 768, 96);
  const int windows[] = {SimWindow_Open("one", 10, 10, 400, 300),
                         SimWindow_Open("two", 50, 50, 320, 480)};
  VideoLoop loop(R"("videoCodecIndex": 1, "maxBitRateSupported": 500000)");
  ASSERT_EQ(loop.engine->init(), 0);
  // The loop comes with an external source in place; it is withdrawn so that the engine films with
  // a camera.
  SetExternalVideoSource(nullptr);
  loop.Begin();
  const auto status = [&] {
    const std::string text = loop.engine->getStatusText();
    // Only the tail of the text from the last " bpscfg" on is compared. The label must be there,
    // as substr throws when rfind finds nothing.
    return text.substr(text.rfind(" bpscfg"));
  };
  const auto sees = [&](int32_t width, int32_t height) {
    return loop.WaitFor(
        [&](const SeenPictures& seen) { return seen.width == width && seen.height == height; });
  };
  EXPECT_EQ(loop.engine->stopScreenCapture(), 0) << "there is none";
  ASSERT_EQ(loop.engine->startCapture(nullptr), 0);
  EXPECT_TRUE(sees(640, 360));
  const std::string before = status();
  // Repeated, because something left over from one share might show only when the next one begins
  // or ends.
  for (int round = 0; round < 3; ++round) {
    SCOPED_TRACE(round);
    EXPECT_EQ(loop.engine->startScreenCapture(false), 0);
    // A width of 1366 is brought down to 1280, which makes the height 768 * 1280 / 1366 = 719.6;
    // the multiple of four below that is 716.
    EXPECT_TRUE(sees(1280, 716));
    if (round == 0) {
      SimScreen_Set(0, 0, 600, 800, 96);
      EXPECT_TRUE(sees(600, 800)) << "turned, and not squeezed";
      SimScreen_Set(0, 0, 1366, 768, 96);
    }
    for (const int window : windows) {
      loop.engine->setScreenCaptureWindow(window);
      // Each window takes over from the share that is running, without a stop in between.
      EXPECT_EQ(loop.engine->startScreenCapture(true), 0);
    }
    EXPECT_TRUE(loop.engine->isCapturing());
    // One stop is enough after three shares in a row: the camera returns, not the share before.
    EXPECT_EQ(loop.engine->stopScreenCapture(), 0);
    EXPECT_TRUE(loop.engine->isCapturing());
    EXPECT_EQ(status(), before);
    EXPECT_TRUE(sees(640, 360));
    for (const int32_t chosen : {2048, 0}) EXPECT_EQ(loop.engine->setCaptureDevice(chosen), 0);
    EXPECT_EQ(status(), before);

    // A window that is gone: refused, and the camera goes on.
    loop.engine->setScreenCaptureWindow(99999);
    EXPECT_EQ(loop.engine->startScreenCapture(true), -1);
    EXPECT_TRUE(loop.engine->isCapturing());
    EXPECT_EQ(status(), before);
  }
  EXPECT_EQ(loop.engine->stopCapture(), 0);
  loop.End();
  SimDesktop_Reset();
}

// Each edge has a grey of its own, a tenth of the shorter side wide.
constexpr uint8_t kEdges[] = {70, 120, 170, 220};  // from the left one clockwise

// Gives each pixel the grey of the edge it is nearest to, and black if it is a tenth of the
// shorter side or more away from all four. In a window of 600 x 400 the strips are 40 pixels wide.
// The distances are listed in the order of kEdges, so that the position of the least one selects
// the grey; in a tie the earlier edge wins.
void PaintEdges(int window, int width, int height) {
  std::vector<uint32_t> pixels(static_cast<size_t>(width * height));
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      const int distances[] = {x, y, width - 1 - x, height - 1 - y};
      const int* const nearest = std::ranges::min_element(distances);
      const bool is_inside = *nearest >= std::min(width, height) / 10;
      // The factor repeats the grey in all three colour bytes: 70 is 0x46 and becomes 0x464646.
      pixels[static_cast<size_t>(y * width + x)] =
          is_inside ? 0 : 0x10101u * kEdges[nearest - distances];
    }
  }
  SimWindow_Paint(window, 0, 0, width, height, pixels.data());
}

// Looks at one point in the middle of each edge, half a strip inwards: in a picture of 360 x 268
// that is 134 / 10 = 13 pixels, while the strip is about 26 wide. If a side were cut off or bars
// were added, a point would meet the wrong grey.
bool ShowsEdges(const VideoFrameInfo& frame) {
  const int x = frame.width / 2, y = frame.height / 2, inside = std::min(x, y) / 10;
  const int luma[] = {frame.y[y * frame.y_stride + inside], frame.y[inside * frame.y_stride + x],
                      frame.y[y * frame.y_stride + frame.width - 1 - inside],
                      frame.y[(frame.height - 1 - inside) * frame.y_stride + x]};
  return std::ranges::equal(luma, kEdges, [](int seen, int grey) {
    // Greys of 0 to 255 become luma of 16 to 235, so 70 is expected as 76 and 120 as 119. The four
    // expected values lie at least 42 apart; with a tolerance below 20 no edge can pass for
    // another.
    return std::abs(seen - (16 + grey * 219 / 255)) < 20;
  });
}

// Whatever size the host asks for, and however it has turned the camera.
TEST(CaptureControl, ASharedScreenOrWindowIsSeenWhole) {
  SimDesktop_Reset();
  std::atomic<bool> is_whole{false};
  VideoLoop loop(R"("customRotation": true)",
                 {{}, [&](uint32_t, VideoFrameInfo& frame) { is_whole = ShowsEdges(frame); }});
  VideoEngineControl& engine = *loop.engine;
  ASSERT_EQ(engine.init(), 0);
  SetExternalVideoSource(nullptr);
  loop.Begin();
  // Marks the camera's pictures: they arrive with rotation 180, while those of a share must arrive
  // with 0.
  engine.setCaptureRotation(180);
  ASSERT_EQ(engine.startCapture(nullptr), 0);
  const auto films = [&] {
    return loop.WaitFor(
        [](const SeenPictures& seen) { return seen.width == 640 && seen.rotation == 180; });
  };
  EXPECT_TRUE(films());

  SimScreen_Set(0, 0, 800, 600, 96);
  // Handle 0 stands for the screen itself.
  PaintEdges(0, 800, 600);
  const int window = SimWindow_Open("shared", 0, 0, 600, 400);
  PaintEdges(window, 600, 400);
  const struct {
    const char* name;
    std::function<int32_t()> change;
    int32_t answer, width, height;
  } kSteps[] = {
      {"screen", [&] { return engine.startScreenCapture(false); }, 0, 800, 600},
      {"size", [&] { return engine.setCodecResolution(480, 270); }, 0, 360, 268},
      {"size that can't be sent", [&] { return engine.setCodec(0, 320, 0); }, -1, 360, 268},
      {"window",
       [&] {
         engine.setScreenCaptureWindow(window);
         return engine.startScreenCapture(true);
       },
       0, 404, 268},
      {"resized window",
       [&] {
         const int result = SimWindow_Place(window, 0, 0, 1000, 300);
         // Painted again, since strips made for the old size would not lie along the new edges.
         // 1000 x 300 fits into 480 x 270 as 480 x 144.
         PaintEdges(window, 1000, 300);
         return result;
       },
       0, 480, 144},
      {"size with a codec", [&] { return engine.setCodec(0, 320, 320); }, 0, 320, 96},
  };
  for (const auto& step : kSteps) {
    SCOPED_TRACE(step.name);
    EXPECT_EQ(step.change(), step.answer);
    // Two more pictures are needed, as one may have been on its way before the change. This
    // matters most for the refused size, where the picture from before looks just like the
    // expected one.
    const int before = loop.Seen().count;
    EXPECT_TRUE(loop.WaitFor([&](const SeenPictures& seen) {
      return seen.count > before + 1 && seen.width == step.width && seen.height == step.height &&
             seen.rotation == 0 && is_whole;
    }));
  }
  EXPECT_EQ(engine.stopScreenCapture(), 0);
  EXPECT_TRUE(films());
  loop.EndEngine();
  SimDesktop_Reset();
}

// Black letters, or what looks like them.
void PaintPage(int width, int height) {
  std::vector<uint32_t> page(static_cast<size_t>(width * height));
  // Three of the seven remainders are black. The squares make the runs uneven, so that the page
  // fills many packets; the next test counts only pictures of 20 or more.
  for (size_t i = 0; i < page.size(); ++i) page[i] = i * i / 64 % 7 < 3 ? 0 : 0xFFFFFF;
  SimWindow_Paint(0, 0, 0, width, height, page.data());
}

// It takes seconds to leave, as nobody knows yet how much the way carries.
TEST(CaptureControl, APageThatIsSharedAnewNeedNotWaitForTheOldOne) {
  SimDesktop_Reset();
  SimScreen_Set(0, 0, 1280, 720, 96);
  PaintPage(1280, 180);
  const std::pair<const char*, bool> kCases[] = {{R"("videoCodecIndex": 0)", true},
                                                 {R"("videoCodecIndex": 1)", false}};
  for (const auto& [codec, films] : kCases) {
    SCOPED_TRACE(codec);
    // Declared before the loop, whose hook writes to them, so that they outlive it.
    std::atomic<int> pages{0}, of_first{0}, packets{0};
    uint32_t timestamp = 0;
    VideoLoop loop(codec, {[&](LoopedPacket& packet) {
                     // Messages and small pictures, such as the camera's, pass without being
                     // counted.
                     if (packet.is_message || packet.info.packet_count < 20) return true;
                     // In an RTP header the timestamp stands in bytes 4 to 7, and all packets of
                     // one picture share it.
                     const uint32_t its =
                         BigEndianReader(std::span(packet.data).subspan(4)).Read32();
                     // A timestamp other than the last one means that a new page has begun. Until
                     // the second begins, each packet adds to the count for the first.
                     if (std::exchange(timestamp, its) != its) ++pages;
                     if (pages == 1) ++of_first;
                     packets = packet.info.packet_count;
                     return true;
                   }});
    VideoEngineControl& engine = *loop.engine;
    ASSERT_EQ(engine.init(), 0);
    SetExternalVideoSource(nullptr);
    loop.Begin();
    ASSERT_EQ(films ? engine.startCapture(nullptr) : 0, 0);
    for (const int shared : {1, 2}) {
      ASSERT_EQ(engine.startScreenCapture(false), 0);
      // Waits up to 4000 * 5 ms, which is 20 seconds, and goes on as soon as the page's first
      // packet has left.
      for (int i = 0; i < 4000 && pages < shared; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
      }
      ASSERT_EQ(pages, shared);
      if (shared == 1) {
        // Stops while most of the first page is still waiting to leave, which is the state that
        // this test is about.
        ASSERT_EQ(engine.stopScreenCapture(), 0);
      }
    }
    // Fewer than half of a page's packets left for the first one: the rest was dropped and not
    // sent ahead of the second.
    EXPECT_LT(of_first, packets / 2);
    EXPECT_TRUE(loop.WaitFor([](const SeenPictures& seen) { return seen.width == 1280; }));
    loop.EndEngine();
  }
  SimDesktop_Reset();
}

// Nobody tells how much of it arrives.
TEST(CaptureControl, SharesInPlainRtpLeaveAtTheHostsRate) {
  SimDesktop_Reset();
  std::atomic<size_t> bytes{0};
  VideoLoop loop(R"("standardVP8": true)", {[&](LoopedPacket& packet) {
                   bytes += packet.data.size();
                   return true;
                 }});
  VideoEngineControl& engine = *loop.engine;
  ASSERT_EQ(engine.init(), 0);
  SetExternalVideoSource(nullptr);
  loop.Begin();
  ASSERT_EQ(engine.setMaxVideoBitrate(200000), 0);
  // The second size is taller than wide, and the share that is already running has to adapt to it.
  for (const auto& [width, height] : {std::pair{1280, 800}, {800, 1000}}) {
    SCOPED_TRACE(width);
    SimScreen_Set(0, 0, width, height, 96);
    PaintPage(width, height);
    EXPECT_EQ(engine.startScreenCapture(false), 0);  // the second time it only goes on
    // Counted from here on, so that the first round's bytes do not enter the second.
    bytes = 0;
    const int64_t begin_ms = TickTime::NowMs();
    std::this_thread::sleep_for(std::chrono::seconds(2));
    // Bits per millisecond are kbit/s: at the set rate 50000 bytes leave in 2000 ms, which gives
    // 200. The time is measured, as a sleep may last longer than asked, and the bound leaves room
    // for overshoot.
    EXPECT_LT(8 * bytes / static_cast<size_t>(TickTime::NowMs() - begin_ms), 350u) << "kbit/s";
  }
  loop.EndEngine();
  SimDesktop_Reset();
}

// Meanwhile the encoder cannot be replaced, and may take pictures of its own size only.
TEST(CaptureControl, SharesGetTheirSizeOnceTheTransportNoLongerBlocks) {
  SimDesktop_Reset();
  const struct {
    const char* settings;
    size_t steps;    // of those below
    bool sets_rate;  // the host, meanwhile
  } kCases[] = {{R"("videoCodecIndex": 0)", 1, false},
                {R"("videoCodecIndex": 0, "standardVP8": true)", 1, false},
                {R"("videoCodecIndex": 1)", 3, true}};
  for (const auto& [settings, steps, sets_rate] : kCases) {
    SCOPED_TRACE(settings);
    SimScreen_Set(0, 0, 1366, 768, 96);
    BlockingLoop loop(settings);
    VideoEngineControl& engine = *loop.engine;
    ASSERT_EQ(engine.init(), 0);
    SetExternalVideoSource(nullptr);
    loop.Begin();
    ASSERT_EQ(engine.startCapture(nullptr), 0);
    const struct {
      const char* name;
      std::function<int32_t()> change;
      int32_t width, height;
    } kSteps[] = {
        {"begins", [&] { return engine.startScreenCapture(false); }, 1280, 716},
        {"is turned",
         [] {
           const int32_t result = SimScreen_Set(0, 0, 600, 800, 96);
           std::this_thread::sleep_for(std::chrono::milliseconds(2800));  // until it is refused
           return result;
         },
         600, 800},
        {"ends", [&] { return engine.stopScreenCapture(); }, 640, 360},
    };
    // The first two cases go through the beginning of a share only; the third is also turned and
    // ended while blocked.
    for (const auto& step : std::span(kSteps).first(steps)) {
      SCOPED_TRACE(step.name);
      loop.Block();
      // The change has to come while a packet is held in the transport, so the test waits up to 20
      // seconds for one to get there.
      for (int i = 0; i < 4000 && !loop.IsSending(); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
      }
      ASSERT_TRUE(loop.IsSending());
      // Must succeed while the transport still blocks; the new size is expected only after
      // Unblock.
      EXPECT_EQ(step.change(), 0);
      EXPECT_EQ(sets_rate ? engine.setCodecRates(0, 10) : 0, 0);
      loop.Unblock();
      EXPECT_TRUE(loop.WaitFor([&](const SeenPictures& seen) {
        return seen.width == step.width && seen.height == step.height;
      }));
    }
  }
  SimDesktop_Reset();
}

// No camera takes the share's place, whose settings would go with it.
TEST(CaptureControl, WhoPushesPicturesMayShareMeanwhile) {
  for (const bool pushes_before : {false, true}) {
    SCOPED_TRACE(pushes_before);
    SimDesktop_Reset();
    SimScreen_Set(0, 0, 600, 800, 96);
    VideoLoop loop;
    // A copy, taken before the source is withdrawn, with which it can be put back after the share.
    ExternalVideoSource source = loop.source();
    ASSERT_EQ(loop.engine->init(), 0);
    if (!pushes_before) SetExternalVideoSource(nullptr);
    loop.Begin();
    // Looks at the last picture seen and pushes another if it does not match, up to 100 times.
    // Pushed ones are 640 wide and turned by 90, those of the share 600 wide and not turned, so
    // the two cannot be confused.
    const auto sees = [&](int32_t width, int32_t rotation) {
      for (int i = 0; i < 100; ++i) {
        const SeenPictures seen = loop.Seen();
        if (seen.width == width && seen.rotation == rotation) return true;
        loop.PushInTime(640, 360, 100, 90);
      }
      return false;
    };
    EXPECT_TRUE(!pushes_before || sees(640, 90));
    ASSERT_EQ(loop.engine->startScreenCapture(false), 0);
    EXPECT_TRUE(sees(600, 0));
    for (int i = 0; i < 10; ++i) {
      loop.PushInTime(640, 360, 100, 90);
      EXPECT_EQ(loop.Seen().width, 600) << "pushed ones are left out";
    }
    ASSERT_EQ(loop.engine->stopScreenCapture(), 0);
    // The second round never withdrew its source; there this only sets the same one again.
    SetExternalVideoSource(&source);
    EXPECT_TRUE(sees(640, 90));
    loop.EndEngine();
  }
  SimDesktop_Reset();
}

// Also where the window becomes so small that it needs next to none, and after it has ended.
TEST(CaptureControl, ASharesRateIsTheHostsOnceHeHasSetIt) {
  SimDesktop_Reset();
  const int window = SimWindow_Open("shared", 0, 0, 1280, 720);
  VideoLoop loop(R"("maxBitRateSupported": 900000)");
  VideoEngineControl& engine = *loop.engine;
  ASSERT_EQ(engine.init(), 0);
  SetExternalVideoSource(nullptr);
  loop.Begin();
  // Set before the share, this rate binds the camera but not the share, which is expected at 900
  // in the first step.
  ASSERT_EQ(engine.setMaxVideoBitrate(250000), 0);
  ASSERT_EQ(engine.startCapture(nullptr), 0);
  engine.setScreenCaptureWindow(window);
  const auto set = [&](int32_t rate) { return engine.setMaxVideoBitrate(rate); };
  const auto place = [&](int width, int height) {
    return SimWindow_Place(window, 0, 0, width, height);
  };
  // Each step starts from the state that the one before has left, so the order matters. The 250
  // from before the share counts only while plain RTP is sent. Once 120 is set during the share,
  // it holds for a larger window and for the camera afterwards, but the next share begins at 900
  // again.
  const struct {
    const char* name;
    std::function<int32_t()> change;
    int32_t kbps;
  } kSteps[] = {
      {"share", [&] { return engine.startScreenCapture(true); }, 900},
      {"small window", [&] { return place(300, 200); }, 900},
      {"plain RTP", [&] { return engine.setCodec(1); }, 250},
      {"own packets", [&] { return engine.setCodec(7); }, 900},
      {"middling window", [&] { return place(640, 720); }, 600},
      {"no limit", [&] { return set(0); }, 900},
      {"rate", [&] { return set(120000); }, 120},
      {"large window", [&] { return place(1280, 700); }, 120},
      {"camera", [&] { return engine.stopScreenCapture(); }, 120},
      {"next share",
       [&] {
         engine.setScreenCaptureWindow(window);
         return engine.startScreenCapture(true);
       },
       900},
  };
  for (const auto& step : kSteps) {
    SCOPED_TRACE(step.name);
    EXPECT_EQ(step.change(), 0);
    std::this_thread::sleep_for(std::chrono::seconds(18));  // the rate rises step by step
    // The target is given in kbit/s, the settings in bit/s: 120000 is expected as 120. Ten steps
    // of 18 seconds make this test last at least three minutes.
    EXPECT_NEAR(engine.getSendTargetBitRate(), step.kbps, 1);
  }
  loop.EndEngine();
  SimDesktop_Reset();
}

// Whatever has begun anew while there were few pictures.
TEST(CaptureControl, AFormerFrameRateComesBackWhileACameraFilms) {
  for (const char* const codec : {R"("videoCodecIndex": 0)", R"("videoCodecIndex": 1)"}) {
    std::atomic<int> in_time{0};  // pictures in a row
    int64_t last_ms = 0;
    VideoLoop loop(codec, {{}, [&](uint32_t, VideoFrameInfo&) {
                             // Counts pictures that follow the one before within 150 ms, and
                             // starts from 0 after a longer gap. At 5 a second the gaps are about
                             // 200 ms and the count stays at 0; at 15 they are about 67 ms and it
                             // grows.
                             const int64_t now_ms = TickTime::NowMs();
                             in_time =
                                 now_ms - std::exchange(last_ms, now_ms) < 150 ? in_time + 1 : 0;
                           }});
    VideoEngineControl& engine = *loop.engine;
    ASSERT_EQ(engine.init(), 0);
    SetExternalVideoSource(nullptr);
    loop.Begin();
    ASSERT_EQ(engine.startCapture(nullptr), 0);
    const std::pair<const char*, std::function<int32_t()>> kChanges[] = {
        {"camera", [&] { return engine.stopCapture() + engine.startCapture(nullptr); }},
        {"size", [&] { return engine.setCodecResolution(480, 270); }},
        {"share", [&] { return engine.startScreenCapture(false) + engine.stopScreenCapture(); }}};
    for (const auto& [name, change] : kChanges) {
      SCOPED_TRACE(std::string(codec) + " " + name);
      EXPECT_EQ(engine.setCodecRates(0, 5), 0);
      EXPECT_EQ(change(), 0);
      // Three more pictures and a count of 0 show that the low rate is still in force after the
      // change. The earlier count is taken when the lambda is made, before the waiting begins.
      EXPECT_TRUE(loop.WaitFor([&, before = loop.Seen().count](const SeenPictures& seen) {
        return seen.count > before + 2 && in_time == 0;
      }));
      EXPECT_EQ(engine.setCodecRates(0, 15), 0);
      // Ten pictures in a row without a long gap, as a single short one might be chance.
      EXPECT_TRUE(loop.WaitFor([&](const SeenPictures&) { return in_time >= 10; }, 10000));
    }
    loop.EndEngine();
  }
}

// A device that is asked for in the host's own words.
TEST(CaptureControl, CamerasAreFoundByTheirId) {
  const SimCameraFormat format = {"I420", 640, 360, 30, 1, 1};
  const int camera = SimCamera_Plug("\\\\?\\usb#second", "Second", "Second", &format, 1);
  ASSERT_GT(camera, 0);
  VideoLoop loop;
  ASSERT_EQ(loop.engine->init(), 0);
  SetExternalVideoSource(nullptr);
  // The simulated machine has one camera of its own, so the new one has index 1.
  EXPECT_EQ(loop.engine->getCaptureDeviceCount(), 2);
  char name[8], id[1024];
  // Without a place for the name the call fails, and so it does for an index beyond the list.
  EXPECT_EQ(loop.engine->getCaptureDeviceName(1, nullptr, 8, id, sizeof(id)), -1);
  EXPECT_EQ(loop.engine->getCaptureDeviceName(5, name, sizeof(name), id, sizeof(id)), -1);
  ASSERT_EQ(loop.engine->getCaptureDeviceName(1, name, sizeof(name), id, sizeof(id)), 0);
  EXPECT_STREQ(name, "Second");
  EXPECT_EQ(loop.engine->setCaptureDeviceById("nothing"), -1);
  EXPECT_EQ(loop.engine->setCaptureDeviceById(id), 0);
  EXPECT_STREQ(loop.engine->getCurrentCameraId(), id);
  EXPECT_EQ(loop.engine->startCapture(nullptr), 0);
  loop.EndEngine();
  SimCamera_Unplug(camera);
}

// A host that begins anew in the middle of a picture, and a camera that somebody unplugs.
TEST(CaptureControl, CamerasComeBack) {
  struct Host final : VideoLoop {
    ~Host() { EndEngine(); }
    bool OnCaptureVideoFrame(VideoFrameInfo*) override {
      // The exchange lets one picture only cause the restart. Stopping and starting from within
      // the capture callback must not block, though the picture is still being handled.
      if (!restarts.exchange(false)) return true;
      EXPECT_EQ(engine->stopCapture(), 0);
      EXPECT_EQ(engine->startCapture(nullptr), 0);
      return true;
    }
    // Asks for four further pictures, so that those already on their way are not taken for a
    // camera that films again.
    bool SeesMore() {
      const int before = Seen().count;
      return WaitFor([&](const SeenPictures& seen) { return seen.count > before + 3; });
    }
    std::atomic<bool> restarts{false};
  } loop;
  const SimCameraFormat format = {"I420", 640, 360, 30, 1, 1};
  const auto plug = [&] { return SimCamera_Plug("second", "Second", "Second", &format, 1); };
  int camera = plug();
  ASSERT_EQ(loop.engine->init(), 0);
  SetExternalVideoSource(nullptr);
  loop.Begin();
  ASSERT_EQ(loop.engine->setCaptureDevice(1), 0);
  ASSERT_EQ(loop.engine->startCapture(nullptr), 0);
  EXPECT_TRUE(loop.SeesMore());
  loop.restarts = true;
  // Waits until the callback has taken the flag; only pictures after that tell something about the
  // restart.
  EXPECT_TRUE(loop.WaitFor([&](const SeenPictures&) { return !loop.restarts; }));
  EXPECT_TRUE(loop.SeesMore());

  for (const bool at_once : {false, true}) {
    SCOPED_TRACE(at_once);
    SimCamera_Unplug(camera);
    // Once the camera is missing for a while, once it is back at once. In both cases it films
    // again without a new call of startCapture.
    if (!at_once) std::this_thread::sleep_for(std::chrono::milliseconds(1500));
    camera = plug();
    EXPECT_TRUE(loop.SeesMore());
  }

  // Another camera, and none, while the first one starts, which takes 60 ms and more.
  for (const bool another : {true, false}) {
    SCOPED_TRACE(another);
    ASSERT_EQ(loop.engine->stopCapture(), 0);
    ASSERT_EQ(loop.engine->setCaptureDevice(0), 0);
    std::thread starts([&] { EXPECT_EQ(loop.engine->startCapture(nullptr), 0); });
    while (!loop.engine->isCapturing()) std::this_thread::yield();
    EXPECT_EQ(another ? loop.engine->setCaptureDevice(1) : loop.engine->stopCapture(), 0);
    starts.join();
    // The later call decides: with another camera the capture goes on, after a stop it is off,
    // though the start itself has succeeded.
    EXPECT_EQ(loop.engine->isCapturing(), another);
    EXPECT_TRUE(!another || loop.SeesMore());
  }

  // The place of one that is gone belongs to the next.
  ASSERT_EQ(loop.engine->startCapture(nullptr), 0);
  // Takes away the machine's own camera, so that the plugged one moves to index 0.
  SimCamera_Unplug(1);
  EXPECT_EQ(loop.engine->setCaptureDevice(0), 0);
  EXPECT_STREQ(loop.engine->getCurrentCameraId(), "second");
  EXPECT_TRUE(loop.SeesMore());
  loop.EndEngine();
  EXPECT_EQ(SimCamera_Reset(), 0);
}

// A scene of one luma, by which the camera is known.
int PlugCamera(const char* id, uint8_t luma) {
  // Two widths to choose from, by which a later test sees which format the camera was opened with.
  const SimCameraFormat formats[] = {{"I420", 640, 480, 30, 1, 1}, {"I420", 1280, 720, 30, 1, 1}};
  const int camera = SimCamera_Plug(id, id, id, formats, 2);
  // A scene of 16 x 16 in I420: 256 bytes of luma and 128 of chroma, which at 128 is without
  // colour.
  std::vector<uint8_t> scene(16 * 16 * 3 / 2, 128);
  std::fill_n(scene.begin(), 16 * 16, luma);
  SimCamera_Show(camera, scene.data(), 16, 16);
  return camera;
}

// Plugs a camera to learn its handle, then unplugs from that one down to 1, which removes the new
// one too.
void UnplugEveryCamera() {
  for (int camera = PlugCamera("last", 0); camera > 0; --camera) SimCamera_Unplug(camera);
}

// The others move up in the list when a camera goes.
TEST(CaptureControl, NoCameraFilmsInTheChosenOnesPlace) {
  UnplugEveryCamera();
  // Each id begins with the one before it, so a search that compared only the beginnings could
  // find the wrong camera.
  const int red = PlugCamera("Camera", 40);
  int green = PlugCamera("Camera 2", 100);
  const int blue = PlugCamera("Camera 22", 160);
  VideoLoop loop;
  VideoEngineControl& engine = *loop.engine;
  ASSERT_EQ(engine.init(), 0);
  SetExternalVideoSource(nullptr);
  loop.Begin();
  // The scenes are 60 apart in luma, so a tolerance below 10 tells the cameras apart even after
  // coding.
  const auto films = [&](int luma) {
    const int before = loop.Seen().count;
    return loop.WaitFor([&](const SeenPictures& seen) {
      return seen.count > before + 3 && std::abs(seen.luma - luma) < 10;
    });
  };
  ASSERT_EQ(engine.setCaptureDeviceById("Camera 2"), 0);
  ASSERT_EQ(engine.EnableLocalVideoCapture(true), 0);
  EXPECT_TRUE(films(100));
  ASSERT_EQ(engine.EnableLocalVideoCapture(false), 0);
  // The chosen camera moves from index 1 to 0; it must still be found, as it was chosen by its id.
  SimCamera_Unplug(red);
  EXPECT_STREQ(engine.getCurrentCameraId(), "Camera 2");
  EXPECT_EQ(engine.EnableLocalVideoCapture(true), 0);
  EXPECT_TRUE(films(100));

  // Gone while it is off, and while the screen is shared: nobody asked for the other one.
  for (const bool shares : {false, true}) {
    SCOPED_TRACE(shares);
    EXPECT_EQ(shares ? engine.startScreenCapture(false) : engine.stopCapture(), 0);
    SimCamera_Unplug(green);
    // With the chosen camera gone the call fails, although another one is plugged in and could
    // film.
    EXPECT_NE(shares ? engine.stopScreenCapture() : engine.startCapture(nullptr), 0);
    EXPECT_FALSE(engine.isCapturing());
    green = PlugCamera("Camera 2", 100);  // behind the other now
    // The choice has outlasted the failure: the camera is found by its id, without being chosen
    // again.
    EXPECT_EQ(engine.startCapture(nullptr), 0);
    EXPECT_TRUE(films(100));
  }

  // Who wants the first camera gets it, whichever that is.
  EXPECT_EQ(engine.setCaptureDevice(99), -1);
  // Index 0 is now the camera of luma 160, since the one of luma 100 was plugged in again behind
  // it.
  EXPECT_EQ(engine.setCaptureDevice(0), 0);
  EXPECT_TRUE(films(160));
  ASSERT_EQ(engine.stopCapture(), 0);
  SimCamera_Unplug(blue);
  // Chosen by index 0, the first camera is meant and not a certain one, so the start succeeds with
  // the one that is left.
  EXPECT_EQ(engine.startCapture(nullptr), 0);
  EXPECT_TRUE(films(100));
  loop.EndEngine();
  EXPECT_EQ(SimCamera_Reset(), 0);
}

// Each change takes a camera a moment, so it stays with larger pictures for a while.
TEST(CaptureControl, ACameraFollowsTheSizeThatIsSent) {
  struct Host final : VideoLoop {
    ~Host() { EndEngine(); }
    bool OnCaptureVideoFrame(VideoFrameInfo* frame) override {
      // Noted as the picture comes from the camera, before it is scaled for sending, so this is
      // the width of the camera's own format.
      width = frame->width;
      return true;
    }
    std::atomic<int32_t> width{0};
  } loop;
  UnplugEveryCamera();
  PlugCamera("Camera", 100);
  ASSERT_EQ(loop.engine->init(), 0);
  SetExternalVideoSource(nullptr);
  loop.Begin();
  ASSERT_EQ(loop.engine->startCapture(nullptr), 0);
  const auto films = [&](int32_t width) {
    return loop.WaitFor([&](const SeenPictures&) { return loop.width == width; });
  };
  EXPECT_TRUE(films(640));
  EXPECT_EQ(loop.engine->setCodecResolution(1280, 720), 0);
  EXPECT_TRUE(films(1280));
  EXPECT_EQ(loop.engine->setCodecResolution(320, 180), 0);
  // Four more pictures pass at the small size, and the camera must still deliver 1280.
  const int before = loop.Seen().count;
  EXPECT_TRUE(loop.WaitFor([&](const SeenPictures& seen) { return seen.count > before + 3; }));
  EXPECT_EQ(loop.width, 1280);
  // The engine's clock jumps ahead by a minute and runs on from there, which spares the test the
  // real wait.
  TickTime::SetSource([] {  // a minute later
    const auto now = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    return int64_t{
        std::chrono::duration_cast<std::chrono::milliseconds>(now.time_since_epoch()).count()};
  });
  EXPECT_TRUE(films(640));
  loop.EndEngine();
  // Put back only after the engine has ended; the clock belongs to the whole process, and later
  // tests would run with the shifted one.
  TickTime::SetSource(nullptr);
  EXPECT_EQ(SimCamera_Reset(), 0);
}

}  // namespace
}  // namespace OrvanRTC
