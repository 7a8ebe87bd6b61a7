// What goes out for a picture, byte for byte: parameter sets, messages, and the kind of its slice.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <vector>

#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

using Bytes = std::vector<uint8_t>;

constexpr int kWidth = 640;
constexpr int kHeight = 360;

// Uses the encoder through its public calls, as an application would, with one clip drawn picture
// by picture. It owns the encoder from the constructor to the destructor.
class Caller {
 public:
  explicit Caller(int usage, bool adapt) : clip_("pan", kWidth, kHeight) {
    H264Trial trial;  // Only for its clock.
    // Opening for a trial sets up the clock that Next moves on. That encoder is closed at once,
    // since the one under test needs its own settings.
    h264enc_close(OpenForTrial(trial));
    h264enc_settings_t settings = {};
    settings.i_usage = usage;
    settings.i_ladder_width[0] = kWidth;
    settings.i_ladder_height[0] = kHeight;
    settings.f_max_fps = 15;
    settings.f_min_fps = 5;
    settings.i_qp_min = 10;
    settings.i_qp_max = 51;
    settings.b_fps_adapt = adapt;
    settings.i_max_skip_frames = adapt;
    EXPECT_EQ(h264enc_open(&enc_, &settings), 0);
    EXPECT_EQ(Control(kH264SetBitrate, 200), 0);
  }
  ~Caller() { h264enc_close(enc_); }

  int Control(int code, int value) { return h264enc_control(enc_, code, value, nullptr); }

  // The array holds a count, then the ids from index 1 and a second field for them from index 33,
  // with room for 32 of each.
  void Acknowledge(int id) {
    int values[65] = {1, id};
    values[33] = 1;
    EXPECT_EQ(h264enc_control(enc_, kH264Acknowledge, 0, values), 0);
  }

  Bytes Next() {
    // Time has to pass between pictures, as the encoder works to a bitrate and a range of frame
    // rates.
    PassTime(100);
    const DrawnPicture picture = clip_.Draw(drawn_++);
    const uint8_t* data = nullptr;
    const int size = h264enc_encode(enc_, ImageOf(picture), &data);
    EXPECT_GT(size, 0);
    // The bytes are copied before another call can change the encoder's buffer. A failed call
    // gives an empty unit instead of a negative range.
    return Bytes(data, data + std::max(size, 0));
  }

 private:
  const DrawnClip clip_;
  h264enc_t* enc_ = nullptr;
  int drawn_ = 0;
};

// Just the beginning is fixed; the slice data behind it may vary. A unit shorter than the start
// doesn't match.
bool StartsWith(const Bytes& unit, const Bytes& start) {
  return unit.size() >= start.size() && std::equal(start.begin(), start.end(), unit.begin());
}

Bytes operator+(const Bytes& a, const Bytes& b) {
  Bytes sum = a;
  sum.insert(sum.end(), b.begin(), b.end());
  return sum;
}

const Bytes kPps = {0, 0, 0, 1, 0x68, 0xEF, 0x3C, 0xB0};

TEST(H264AccessUnits, BroadcastHasAnIdrEveryTwelvePictures) {
  const Bytes sps = {0,    0,    0,    1,    0x67, 0x64, 0x00, 0x16, 0xAC, 0xC6,
                     0xA0, 0x28, 0x0B, 0xFE, 0x58, 0x40, 0x00, 0x00, 0x03, 0x00,
                     0x40, 0x00, 0x00, 0x07, 0xA3, 0xC5, 0x8B, 0xA8};
  Caller caller(kH264UsageBroadcast, false);
  // 26 pictures take in the IDR pictures 0, 12 and 24.
  for (int i = 0; i < 26; ++i) {
    // 0x65 is an IDR slice. 0x01 is a slice that nothing refers to, so a lost picture between two
    // IDR pictures harms no other.
    const Bytes expected =
        i % 12 == 0 ? sps + kPps + Bytes{0, 0, 1, 0x65} : Bytes{0, 0, 0, 1, 0x01};
    EXPECT_TRUE(StartsWith(caller.Next(), expected)) << i;
  }
  // Without the 8x8 transform the picture parameter set is another. It goes out at once.
  EXPECT_EQ(caller.Control(kH264SetSpeedLevel, 1), 0);
  // The last byte shrinks from 0xB0 to 0x80: the bits 1, 0, 1 of the extension for the 8x8
  // transform are gone, and the stop bit moves up into their place.
  const Bytes short_pps = {0, 0, 0, 1, 0x68, 0xEF, 0x3C, 0x80};
  // The new set goes out in front of an ordinary slice, without waiting for an IDR picture, and
  // isn't repeated with the next one.
  EXPECT_TRUE(StartsWith(caller.Next(), sps + short_pps + Bytes{0, 0, 1, 0x01}));
  EXPECT_TRUE(StartsWith(caller.Next(), {0, 0, 0, 1, 0x01}));
}

TEST(H264AccessUnits, CallsNameTheReferenceAndHaveNoIdr) {
  // The message 0x06 0x01 0xC4 is a recovery point with a count of 0: decoding may begin right at
  // this picture, although its slice, 0x41, is not an IDR one.
  const Bytes key = Bytes{0,    0,    0,    1,    0x67, 0x64, 0x00, 0x1F, 0xAC, 0x1B, 0x1A,
                          0x11, 0x02, 0x80, 0xBF, 0xE5, 0x84, 0x00, 0x00, 0x03, 0x00, 0x04,
                          0x00, 0x00, 0x03, 0x00, 0x62, 0x3C, 0x60, 0xC8, 0x46} +
                    kPps + Bytes{0, 0, 1, 0x06, 0x06, 0x01, 0xC4, 0x80, 0, 0, 1, 0x41};
  Caller caller(kH264UsageCall, true);
  // As long as nothing is confirmed, each picture stands alone.
  for (int i = 0; i < 6; ++i) EXPECT_TRUE(StartsWith(caller.Next(), key)) << i;
  // Pictures are numbered from 0, so 5 is the last of the six.
  caller.Acknowledge(5);
  // Message type 0x63 has four bytes, 5, 0, 0, 0, the id of the reference with its low byte first.
  // The 0x03 among them is no part of it: it keeps the zeros from looking like a start code.
  EXPECT_TRUE(StartsWith(caller.Next(), {0, 0, 0, 1, 0x06, 0x63, 0x04, 0x05, 0x00, 0x00, 0x03, 0x00,
                                         0x80, 0, 0, 1, 0x41}));
  // A request for a key picture sets the confirmed reference aside.
  EXPECT_EQ(caller.Control(kH264RequestKeyFrame, 0), 0);
  EXPECT_TRUE(StartsWith(caller.Next(), key));
}

}  // namespace
}  // namespace OrvanRTC
