// Who gets a provider's frames, and who may keep them from the others.
#include "chat_engine/video/engine/frame_provider.h"

#include <gtest/gtest.h>

#include <string>

namespace OrvanRTC {
namespace {

// Hands one frame to a provider with up to three observers and reads from a text who got it and
// whether as a copy. Observers append to that shared text, and the test empties it before each
// delivery. Provider adds only a count of the calls to ObserversChanged. The steps build on each
// other: later results depend on who has registered, been refused or left before.
class Provider final : public ViEFrameProviderBase {
 public:
  Provider() : ViEFrameProviderBase(4097, 0) {}
  int changes = 0;

 private:
  void ObserversChanged() override { ++changes; }
};

// Notes its calls as "<name><id>", with a "c" behind when the frame is a copy.
class Observer final : public ViEFrameObserver {
 public:
  Observer(char name, std::string* calls, const I420VideoFrame& original, int32_t width = 0,
           int32_t height = 0)
      : name_(name), calls_(*calls), original_(original), width_(width), height_(height) {}

  void DeliverFrame(int32_t id, I420VideoFrame& frame, std::span<const uint32_t>) override {
    // Compares addresses, not pixels: only the very object that the test delivered counts as the
    // original.
    calls_ += name_ + std::to_string(id) + (&frame == &original_ ? " " : "c ");
  }
  bool OnCapturedFrame(I420VideoFrame&) override { return accepts; }
  void OnFrameDelayChanged(int32_t, int32_t ms) override { delay_ms = ms; }
  int32_t GetPreferedFrameSettings(int32_t* width, int32_t* height, int32_t* rate) override {
    *width = width_;
    *height = height_;
    *rate = 15;
    // With the default width of 0 the observer answers -1, so it has no say in the preferred
    // format.
    return width_ > 0 ? 0 : -1;
  }
  void OnProviderGone(int32_t) override {}

  bool accepts = true;
  int32_t delay_ms = -1;

 private:
  const char name_;
  std::string& calls_;
  const I420VideoFrame& original_;
  const int32_t width_, height_;
};

TEST(FrameProvider, FramesGoWhereTheyBelong) {
  std::string calls;
  I420VideoFrame frame;
  ASSERT_EQ(frame.AllocateEmpty(16, 16, 16, 8, 8), 0);
  const auto engine = std::make_shared<Observer>('e', &calls, frame, 640, 360);
  const auto view = std::make_shared<Observer>('v', &calls, frame);
  const auto remote = std::make_shared<Observer>('r', &calls, frame, 320, 480);
  Provider provider;
  const auto deliver = [&](int32_t target) {
    calls.clear();
    provider.DeliverFrame(frame, target, {});
    return calls;
  };
  EXPECT_EQ(deliver(kEveryObserver), "");
  // Set before anybody registers, so the 30 below can only come from the registration itself.
  provider.SetFrameDelay(30);
  EXPECT_EQ(provider.RegisterFrameCallback(0, engine), 0);
  EXPECT_EQ(engine->delay_ms, 30);
  EXPECT_EQ(deliver(kEveryObserver), "e4097 ") << "alone it needs no copy";
  EXPECT_EQ(provider.RegisterFrameCallback(kEveryObserver, view), 0);
  EXPECT_EQ(provider.RegisterFrameCallback(7, remote), 0);
  EXPECT_EQ(provider.RegisterFrameCallback(7, view), -1) << "it is there already";
  // The last observer in line gets the original, and the one before it a copy.
  EXPECT_EQ(deliver(kEveryObserver), "e4097c v4097 ");
  EXPECT_EQ(deliver(7), "r7 ");
  EXPECT_EQ(deliver(8), "");
  engine->accepts = false;
  // One refusal keeps the frame from all, so the view gets nothing either.
  EXPECT_EQ(deliver(kEveryObserver), "");
  EXPECT_EQ(deliver(7), "r7 ") << "only captured frames are asked about";

  int32_t width, height, frame_rate;
  EXPECT_EQ(provider.PreferredFormat(&width, &height, &frame_rate), 0);
  EXPECT_EQ(width, 640);
  // Width and height are each the largest asked for: 640x360 and 320x480 give 640x480.
  EXPECT_EQ(height, 480);
  EXPECT_EQ(provider.DeregisterFrameCallback(engine.get()), 0);
  EXPECT_EQ(provider.DeregisterFrameCallback(engine.get()), -1);
  // Three registrations and one removal; the two calls answered with -1 change nothing.
  EXPECT_EQ(provider.changes, 4);
  EXPECT_EQ(deliver(kEveryObserver), "v4097 ");
}

}  // namespace
}  // namespace OrvanRTC
