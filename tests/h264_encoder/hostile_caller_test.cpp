// Whatever a caller asks for and whatever the far end reports, the encoder neither fails nor sends
// a picture that a decoder shows differently.
#include <gtest/gtest.h>

#include <climits>
#include <random>
#include <vector>

#include "tools/h264_judge/decoder.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

// A control code and the values to try with it. The list must not be empty, because AskSomething
// takes a remainder by its size.
struct Request {
  int code;
  std::vector<int> values;
};

// Values from both ends of int, from around the limits and from ordinary use. The last two
// entries, 0 and INT_MAX, stand for codes taken from the ends of the range.
const std::vector<Request> kRequests = {
    {kH264SetSyncInterval, {INT_MIN, 0, 1, 2, 6, INT_MAX}},
    {kH264RequestKeyFrame, {0}},
    {kH264SetAltRateModel, {0, 1, -7}},
    {kH264SetAltRateModelOff, {0, 1, INT_MAX}},
    {kH264CountCaller, {0}},
    {kH264SetBitrate, {INT_MIN, 0, 1, 8, 200, 3000, INT_MAX}},
    {kH264SetMaxFps, {INT_MIN, 0, 1, 15, INT_MAX}},
    {kH264SetKeyframeInterval, {INT_MIN, 0, 1, 2, 12, INT_MAX}},
    {kH264SetConstantBits, {0}},
    {kH264SetSpeedLevel, {INT_MIN, 0, 1, 2, 3, 4, 5, INT_MAX}},
    {kH264RestoreBitrateFast, {INT_MIN, 0, INT_MAX}},
    {kH264RestoreBitrateSlow, {INT_MIN, 0, INT_MAX}},
    {kH264SuggestResolution, {INT_MIN, 1, 2, INT_MAX}},
    {kH264RestoreCallerCount, {INT_MIN, INT_MAX}},
    {kH264SetSpsId, {INT_MIN, 0, 1, 31, 40, INT_MAX}},
    {kH264SetExternalSkip, {0, 1}},
    {kH264SetTargetFps, {INT_MIN, 0, 1500, INT_MAX}},
    {kH264SetMinFps, {INT_MIN, 0, 500, INT_MAX}},
    {kH264RequestSkip, {0, 1}},
    {0, {0}},
    {INT_MAX, {0}},
};
// Kept apart from the rest: a running stream is asked for these only before its first picture, and
// AskSomething doesn't draw from them.
const std::vector<Request> kRestoring = {
    {kH264RestoreFrame, {INT_MIN, -1, 0, 1000}},
    {kH264RestoreInput, {INT_MIN, -1, 0, 1000}},
    {kH264RestoreFrameNum, {INT_MIN, -1, 0, 65500}},
};

// One encoder with a decoder at its far end. Whatever was asked in between, each picture that Next
// gets must decode to exactly what the encoder holds as its reconstruction.
class Caller {
 public:
  // Everything random comes from this seed, so the usage and seed in a failure message are enough
  // to repeat the run.
  explicit Caller(int usage, uint32_t seed) : random_(seed) {
    H264Trial trial;
    trial.width = 84;
    trial.height = 48;
    trial.usage = usage;
    enc_ = OpenForTrial(trial);
  }
  ~Caller() { h264enc_close(enc_); }

  void Ask(const Request& request) {
    // All values are sent in turn, so the last one is what the encoder is left with, INT_MAX in
    // many of the lists.
    for (const int value : request.values) h264enc_control(enc_, request.code, value, nullptr);
  }
  void AskSomething() {
    const Request& request = kRequests[random_() % kRequests.size()];
    h264enc_control(enc_, request.code, request.values[random_() % request.values.size()], nullptr);
  }

  // Of pictures that were, that never were, and that are still to come.
  void AcknowledgeAnything() {
    // A report has room for 32 entries, so -1, 33 and both ends of int are counts that can't be
    // taken at their word.
    constexpr int kCounts[] = {-1, 0, 1, 3, 32, 33, INT_MAX, INT_MIN};
    // One count, 32 ids from index 1 and 32 statuses from index 33.
    int values[65];
    values[0] = kCounts[random_() % 8];
    const int now = h264enc_query(enc_, kH264QueryFrame);
    // All 32 entries are filled whatever the count says, so a count cut down to 32 still reads
    // values that were set.
    for (int i = 1; i < 33; ++i) {
      const int ids[] = {now, now - 1, now - 5, now + 1, now + 100, -1, INT_MIN, INT_MAX};
      values[i] = ids[random_() % 8];
      // Seven statuses in eight say that the picture arrived; the rest are any number at all.
      values[32 + i] = random_() % 8 ? 1 : static_cast<int>(random_());
    }
    h264enc_control(enc_, kH264Acknowledge, 0, values);
  }

  void AcknowledgeLate() {
    // A single report: the id is one less than the current picture number, and its status at index
    // 33 says that it arrived.
    int values[65] = {1, h264enc_query(enc_, kH264QueryFrame) - 1};
    values[33] = 1;
    h264enc_control(enc_, kH264Acknowledge, 0, values);
  }

  void NextAtAnyTime() { Next(static_cast<int>(random_() % 200)); }
  void Next(int milliseconds) {
    PassTime(milliseconds);
    // The clip starts again after 100 pictures, and drawn_ moves on even when the encoder gives
    // nothing.
    const DrawnPicture picture = clip_.Draw(drawn_++ % 100);
    const uint8_t* data = nullptr;
    const int size = h264enc_encode(enc_, ImageOf(picture), &data);
    // A fatal assertion leaves only this function, so whoever calls Next in a loop has to look at
    // HasFatalFailure.
    ASSERT_GE(size, 0);
    // Zero means that no picture was sent, which is allowed; the decoder then gets nothing and
    // there is nothing to compare.
    if (size == 0) return;
    DrawnPicture shown;
    ASSERT_TRUE(decoder_.Decode({data, static_cast<size_t>(size)}, &shown));
    ASSERT_TRUE(shown == Reconstruction(*enc_));
    ++coded;
  }

  // Pictures that were sent, decoded and found equal. Tests look at it to be sure that the encoder
  // didn't just stay silent.
  int coded = 0;

 private:
  const DrawnClip clip_{"cut", 84, 48};
  std::mt19937 random_;
  h264enc_t* enc_;
  H264Decoder decoder_;
  int drawn_ = 0;
};

TEST(H264HostileCaller, GetsAStreamThatDecodes) {
  for (const int usage : {kH264UsageCall, kH264UsageExtraStream, kH264UsageBroadcast}) {
    for (uint32_t seed = 1; seed <= 20; ++seed) {
      Caller caller(usage, seed);
      // Some start with everything asked for before there is a picture.
      if (seed % 2) {
        // Odd seeds only. The values are sent in order, so the encoder meets its first picture
        // with the last value of each list.
        for (const Request& request : kRequests) caller.Ask(request);
        for (const Request& request : kRestoring) caller.Ask(request);
        caller.AcknowledgeAnything();
      }
      for (int i = 0; i < 200; ++i) {
        // Requests come at every third picture and reports at every second, so across the run they
        // fall together and apart.
        if (i % 3 == 0) caller.AskSomething();
        if (i % 2 == 0) caller.AcknowledgeAnything();
        caller.NextAtAnyTime();
        if (HasFatalFailure())
          FAIL() << "picture " << i << ", usage " << usage << ", seed " << seed;
      }
      EXPECT_GT(caller.coded, 0) << usage << " " << seed;
    }
  }
}

// The decoder keeps pictures by what it was told last, which may have been that there are key
// pictures only.
TEST(H264HostileCaller, MayChangeTheKeyIntervalAtAnyTime) {
  for (const int usage : {kH264UsageCall, kH264UsageExtraStream, kH264UsageBroadcast}) {
    Caller caller(usage, 1);
    for (int i = 0; i < 200; ++i) {
      // Rounds of ten: a key picture is asked for at step 0, the interval becomes 1 at step 3 and
      // 1000 at step 4. From step 4 on, the picture before is reported as arrived, which invites
      // the encoder to predict from it.
      const int step = i % 10;
      if (step == 0) caller.Ask({kH264RequestKeyFrame, {0}});
      if (step == 3) caller.Ask({kH264SetKeyframeInterval, {1}});
      if (step == 4) caller.Ask({kH264SetKeyframeInterval, {1000}});
      if (step > 3) caller.AcknowledgeLate();
      caller.Next(100);
      if (HasFatalFailure()) FAIL() << "picture " << i << ", usage " << usage;
    }
  }
}

TEST(H264HostileCaller, GetsNothingFromAnInstanceThatFailedToOpen) {
  // Nothing, a negative width, one sample short of 16 either way, and sizes whose products are too
  // large: 2 to the power of 20 squared is 2 to the power of 40, more than an int holds.
  constexpr int kSizes[][2] = {{0, 0},   {-16, 16},        {15, 16},
                               {16, 15}, {INT_MAX - 1, 2}, {1 << 20, 1 << 20}};
  const DrawnPicture picture(16, 16);
  const uint8_t* data = nullptr;
  for (const auto& size : kSizes) {
    h264enc_settings_t settings = {};
    settings.i_usage = kH264UsageCall;
    settings.f_max_fps = 15;
    settings.i_qp_max = 51;
    h264enc_t* enc = nullptr;
    EXPECT_EQ(h264enc_open_sized(&enc, &settings, size[0], size[1]), -1) << size[0];
    // One well-formed report, so a refusal comes from the instance and not from the values.
    int values[65] = {1, 1};
    for (const auto* requests : {&kRequests, &kRestoring}) {
      for (const Request& request : *requests)
        EXPECT_EQ(h264enc_control(enc, request.code, 1, values), -1) << request.code;
    }
    EXPECT_EQ(h264enc_control(enc, kH264Acknowledge, 0, values), -1);
    // Relies on the query codes following each other without a gap between these two.
    for (int code = kH264QueryFrame; code <= kH264QueryCallerCount; ++code)
      EXPECT_EQ(h264enc_query(enc, code), -1);
    EXPECT_EQ(h264enc_encode(enc, ImageOf(picture), &data), -1);
    EXPECT_EQ(h264enc_close(enc), 0);
  }
}

TEST(H264HostileCaller, CannotMakeTheEncoderReadPastAPicture) {
  H264Trial trial;
  trial.width = 64;
  trial.height = 48;
  h264enc_t* enc = OpenForTrial(trial);
  const DrawnPicture picture(64, 48);
  const uint8_t* data = nullptr;
  // Each call starts from a correct description of the picture and spoils a single field, so one
  // refusal tells of one check.
  const auto encode = [&](auto change) {
    h264enc_image_t image = ImageOf(picture);
    change(&image);
    PassTime(1000);
    return h264enc_encode(enc, image, &data);
  };
  EXPECT_EQ(encode([](h264enc_image_t* image) { image->i_width = 62; }), -1);
  EXPECT_EQ(encode([](h264enc_image_t* image) { image->i_height = 46; }), -1);
  // The brightness rows are 64 samples wide and the colour rows 32, so strides of 63 and 31 are
  // each one too short.
  EXPECT_EQ(encode([](h264enc_image_t* image) { image->i_stride[0] = 63; }), -1);
  EXPECT_EQ(encode([](h264enc_image_t* image) { image->i_stride[2] = 31; }), -1);
  EXPECT_EQ(encode([](h264enc_image_t* image) { image->plane[1] = nullptr; }), -1);
  // The unchanged image must still be coded, which shows that the refusals came from the changes
  // and that they left the instance working.
  EXPECT_GT(encode([](h264enc_image_t*) {}), 0);
  h264enc_close(enc);
}

}  // namespace
}  // namespace OrvanRTC
