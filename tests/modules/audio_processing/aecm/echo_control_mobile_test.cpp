/*
 * Runs the mobile echo control on simulated calls and judges it by levels before and after.
 * EchoRoom supplies blocks of played sound, recorded sound and the talker's own voice;
 * MobileControl::Run passes each block to RtcAecm_BufferFarend and then to RtcAecm_Process, and
 * sums the result up in a Stretch. Both the room and the control keep their state between runs, so
 * tests first let the control adapt, often with TakeTurns, and measure in a later Run.
 */
#include "modules/audio_processing/aecm/echo_control_mobile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <vector>

#include "../aec/echo_room.h"

namespace OrvanRTC {
namespace {

struct FreeControl {
  void operator()(AecMobile* control) const { RtcAecm_Free(control); }
};

// What a stretch of the call was like.
struct Stretch {
  double in_db, out_db;
  int statuses[4];  // blocks with each of them
  int loudest_high;
  double share_of_voice;
};

class MobileControl {
 public:
  // The room delivers at most 16 kHz: for a rate of 32000 the signal is handed over as two bands,
  // and the room's sound serves as the low one.
  explicit MobileControl(int rate, AecmConfig config = {}) : room(std::min(rate, 16000)) {
    AecMobile* control = nullptr;
    EXPECT_EQ(RtcAecm_Create(&control), 0);
    handle.reset(control);
    EXPECT_EQ(RtcAecm_Init(control, rate), 0);
    EXPECT_EQ(RtcAecm_set_config(control, config), 0);
  }

  Stretch Run(double seconds) {
    Stretch stretch = {};
    double in = 0, out = 0;
    size_t samples = 0;
    std::vector<int16_t> voice, heard;
    // A block is 10 ms, so 5 seconds make 500 blocks.
    for (int i = 0; i < seconds * 100; ++i) {
      RoomBlock block = room.Next();
      const int count = static_cast<int>(block.played.size());
      for (double sample : block.recorded) in += sample * sample;
      // The high band is a copy of the low one taken before Process overwrites it. The room's
      // sound thus reaches both bands, and loudest_high shows whether the high one was let
      // through.
      std::vector<int16_t> high = block.recorded;
      // The played block goes in before the recorded one, so that the control knows the source of
      // an echo by the time it handles the block.
      EXPECT_EQ(RtcAecm_BufferFarend(handle.get(), block.played.data(), count, false), 0);
      // Input and output are the same buffer, which is why the level before is summed above and
      // the level after below.
      EXPECT_EQ(RtcAecm_Process(handle.get(), block.recorded.data(), nullptr, block.recorded.data(),
                                count, stated_delay_ms, high.data(), high.data(), false),
                0);
      for (double sample : block.recorded) out += sample * sample;
      samples += block.recorded.size();
      voice.insert(voice.end(), block.voice.begin(), block.voice.end());
      heard.insert(heard.end(), block.recorded.begin(), block.recorded.end());
      for (int sample : high)
        stretch.loudest_high = std::max(stretch.loudest_high, std::abs(sample));
      int32_t status = -1;
      EXPECT_EQ(RtcAecm_get_status(handle.get(), &status), 0);
      ++stretch.statuses[status];
    }
    stretch.in_db = LevelDb(in, samples);
    stretch.out_db = LevelDb(out, samples);
    stretch.share_of_voice = ShareOfVoice(voice, heard);
    return stretch;
  }
  // Only one side speaks, in two sentences of 2 s.
  void TakeTurns(bool far, bool near) {
    for (int i = 0; i < 2; ++i) {
      room.far_talks = far;
      room.near_talks = near;
      Run(2);
      room.far_talks = room.near_talks = false;
      Run(0.5);
    }
    // Leaves the talkers as asked, so that the Run after this call measures them from its first
    // block.
    room.far_talks = far;
    room.near_talks = near;
  }

  EchoRoom room;
  std::unique_ptr<AecMobile, FreeControl> handle;
  // This is what Process is told, not what the room does: room.delay_ms is set apart, so a true
  // delay of 60 or 200 ms meets a stated 40.
  int stated_delay_ms = 40;
};

TEST(EchoControlMobileTest, RemovesTheEchoAndKeepsTheTalker) {
  const struct {
    int rate, delay_ms, echo_mode;
  } kCases[] = {{8000, 60, 1}, {8000, 200, 3}, {16000, 60, 3}, {16000, 200, 1}, {32000, 60, 4}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << c.rate << " Hz, " << c.delay_ms << " ms, " << c.echo_mode);
    MobileControl call(c.rate, {.echo_mode = c.echo_mode});
    call.room.delay_ms = c.delay_ms;
    call.TakeTurns(true, false);
    const Stretch far_only = call.Run(5);
    // 27 dB less means about a 500th of the power. Later, when the far end speaks alone again
    // after the other scenes, 30 dB is asked for, a 1000th.
    EXPECT_LT(far_only.out_db, far_only.in_db - 27);
    EXPECT_EQ(far_only.statuses[2], 0);
    EXPECT_EQ(far_only.loudest_high, 0);

    call.TakeTurns(false, true);
    const Stretch near_only = call.Run(5);
    EXPECT_NEAR(near_only.out_db, near_only.in_db, 1);
    // 5 s are 500 blocks, so status 2 must hold for more than nine tenths of them, while it must
    // not occur at all with the far end alone.
    EXPECT_GT(near_only.statuses[2], 450);
    EXPECT_GT(near_only.loudest_high, 10000);

    call.TakeTurns(true, true);
    const Stretch both = call.Run(5);
    EXPECT_GT(both.out_db, both.in_db - 15);
    EXPECT_GT(both.share_of_voice, 0.3);  // not the echo
    EXPECT_LT(both.out_db, both.in_db - 3);

    call.TakeTurns(true, false);
    const Stretch again = call.Run(5);
    EXPECT_LT(again.out_db, again.in_db - 30);
  }
}

// A device change: nobody takes what is played.
TEST(EchoControlMobileTest, FindsTheEchoAgainAfterAPauseOfTheCapture) {
  MobileControl call(16000);
  call.TakeTurns(true, false);
  // 100 blocks of 160 samples put one second of far-end sound into the buffer without a single
  // call of Process to take it out.
  for (int i = 0; i < 100; ++i) {
    const RoomBlock block = call.room.Next();
    EXPECT_EQ(RtcAecm_BufferFarend(call.handle.get(), block.played.data(), 160, false), 0);
  }
  // The beginnings of words show whether the far end is heard in time.
  double worst_db = -100;
  for (int word = 0; word < 20; ++word) {
    call.room.far_talks = true;
    const Stretch stretch = call.Run(0.3);
    // The first four words, 2.4 s with their pauses, are left for finding the echo again; after
    // them the worst word counts, not the mean.
    if (word >= 4) worst_db = std::max(worst_db, stretch.out_db - stretch.in_db);
    call.room.far_talks = false;
    call.Run(0.3);
  }
  EXPECT_LT(worst_db, -20);
}

TEST(EchoControlMobileTest, LeavesAHeadsetWithoutEchoAlone) {
  MobileControl call(16000, {.echo_mode = 0, .quiet_earpiece = true});
  call.room.gain = 0;
  call.room.far_talks = call.room.near_talks = true;
  call.Run(3);
  const Stretch stretch = call.Run(4);
  EXPECT_NEAR(stretch.out_db, stretch.in_db, 0.2);
}

// While the others spoke, the microphone gave nothing at all: no echo, and no noise either. Their
// words must not be taken for the source of those that follow here.
TEST(EchoControlMobileTest, KeepsTheFirstWordsAfterListening) {
  const struct { double listening, pause; } kCases[] = {{1.42, 0.3}, {1.19, 0.6}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.listening);
    MobileControl call(16000, {.echo_mode = 1});
    call.room.gain = call.room.noise = 0;
    call.room.far_talks = true;
    call.Run(c.listening);
    call.room.far_talks = false;
    call.Run(c.pause);
    call.room.near_talks = true;
    // Pieces of 0.2 s are judged one by one, since a swallowed first word would hardly show in the
    // level of the whole. A piece passes if it is nearly silent anyway, under 30 dB, or loses less
    // than 12 dB.
    for (int i = 0; i < 8; ++i) {
      const Stretch words = call.Run(0.2);
      EXPECT_TRUE(words.in_db < 30 || words.out_db > words.in_db - 12) << i;
    }
  }
}

TEST(EchoControlMobileTest, FillsSilenceWithNoiseWhenAskedTo) {
  for (bool comfort_noise : {true, false}) {
    MobileControl call(16000, {.comfort_noise = comfort_noise});
    call.room.noise = 50;  // 34 dB
    call.TakeTurns(true, false);
    const double out_db = call.Run(3).out_db;
    if (comfort_noise) {
      EXPECT_NEAR(out_db, 34, 6);
    } else {
      EXPECT_LT(out_db, 3);
    }
  }
}

TEST(EchoControlMobileTest, SurvivesSilenceAndOverload) {
  MobileControl call(8000);
  call.TakeTurns(true, true);
  std::vector<int16_t> block(80);
  for (int value : {0, INT16_MIN, INT16_MAX, 0}) {
    for (int i = 0; i < 1000; ++i) {
      for (size_t k = 0; k < block.size(); ++k) {
        // Makes a lopsided square wave of 8 samples a period. INT16_MIN alternates with 16383 and
        // INT16_MAX with -16384, while 0 gives -(0 + 1) / 2, which integer division cuts to 0, so
        // the block is silent.
        block[k] = static_cast<int16_t>(k % 8 < 4 ? value : -(value + 1) / 2);
      }
      RtcAecm_BufferFarend(call.handle.get(), block.data(), 80, false);
      ASSERT_EQ(RtcAecm_Process(call.handle.get(), block.data(), nullptr, block.data(), 80, 40,
                                nullptr, nullptr, false),
                0);
    }
  }
  call.TakeTurns(true, false);
  // This run is not measured: it gives the control 5 s more to recover from the overload.
  call.Run(5);
  const Stretch stretch = call.Run(5);
  EXPECT_LT(stretch.out_db, stretch.in_db - 25);
}

}  // namespace
}  // namespace OrvanRTC
