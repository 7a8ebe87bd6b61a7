/*
 * Checks which operation is chosen for the next 10 ms of playout, given the previous mode, the
 * distance to the next packet and the filtered buffer level. The fixture describes a moment
 * through Decide, which builds a packet header relative to a fixed playout timestamp and passes it
 * to the logic. The level is set directly through SetLevel, so no packets need to be buffered. The
 * logic keeps counts from one decision to the next, so the order and number of Decide calls within
 * a test matter; SetMode starts again with a new logic.
 */
#include "modules/audio_coding/jitter_buffer/decision_logic.h"

#include <gtest/gtest.h>

#include "modules/audio_coding/jitter_buffer/buffer_level_filter.h"
#include "modules/audio_coding/jitter_buffer/decoder_database.h"
#include "modules/audio_coding/jitter_buffer/delay_manager.h"
#include "modules/audio_coding/jitter_buffer/delay_peak_detector.h"
#include "modules/audio_coding/jitter_buffer/packet_buffer.h"
#include "system_wrappers/clock.h"
#include "tests/modules/audio_coding/jitter_buffer/packets.h"

namespace OrvanRTC {
namespace {

constexpr int kFrame = 320;  // 20 ms at 16 kHz
constexpr uint8_t kSpeech = 107;
constexpr uint8_t kNoise = 98;
// Shares its type with the distances given to Decide, so a packet exactly one sample too old
// cannot be described there.
constexpr int kNoPacket = -1;

class DecisionLogicTest : public testing::Test {
 protected:
  DecisionLogicTest() {
    codecs_.RegisterPayload(kSpeech, kDecoderPCM16Bwb);
    codecs_.RegisterPayload(kNoise, kDecoderCNGwb);
    delay_manager_.SetPacketAudioLength(20);
    SetMode(kPlayoutOn);
  }

  void SetMode(JitterBufferPlayoutMode mode) {
    logic_ = DecisionLogic::Create(16000, 160, mode, &codecs_, packets_, &delay_manager_, &level_);
    logic_->state.packet_length_samples = kFrame;
  }
  void SetLevel(int packets_q8) {
    // The filter takes a change and not a value, so the difference to the current level is added.
    // Levels are in packets times 256.
    level_.AddToFilteredLevel(packets_q8 - level_.filtered_current_level());
  }

  // What is decided with a packet that many samples ahead of the playout.
  Operations Decide(Modes previous_mode, int samples_ahead, uint8_t payload_type = kSpeech) {
    RTPHeader header;
    header.payloadType = payload_type;
    // A packet 320 samples ahead has the timestamp 0x00000040, smaller than the target as a plain
    // number. Comparing without regard to the wrap would take it for an old one.
    const uint32_t target_timestamp = 0xFFFFFF00;  // the wrap comes next
    header.timestamp = target_timestamp + samples_ahead;
    const Situation now = {target_timestamp, 0,
                           kFrame,           samples_ahead == kNoPacket ? nullptr : &header,
                           previous_mode,    false};
    const Operations operation = logic_->GetDecision(now, &reset_decoder_);
    // Tells the logic what was chosen, from which it counts the concealments in a row. Without it
    // the waiting times tested below would never run out.
    logic_->ExpandDecision(operation);
    return operation;
  }

  SettableClock clock_;
  DecoderDatabase codecs_;
  PacketBuffer packets_{150};
  DelayPeakDetector peak_detector_;
  // Takes pointers to the peak detector and the clock, which are therefore declared before it.
  DelayManager delay_manager_{150, &peak_detector_, &clock_};
  BufferLevelFilter level_;
  std::unique_ptr<DecisionLogic> logic_;
  bool reset_decoder_ = false;
};

TEST_F(DecisionLogicTest, ComfortNoiseWaitsForItsTime) {
  EXPECT_EQ(Decide(kModeNormal, 320, kNoise), kExpand);
  EXPECT_EQ(Decide(kModeNormal, 0, kNoise), kRfc3389Cng);
  // Each block of noise brings the packet 10 ms nearer.
  EXPECT_EQ(Decide(kModeRfc3389Cng, 320, kNoise), kRfc3389CngNoPacket);
  // The packet is 320 samples ahead, which is two blocks of 160. The first call counted one block
  // and fell short; this one reaches the packet's time.
  EXPECT_EQ(Decide(kModeRfc3389Cng, 320, kNoise), kRfc3389Cng);
  EXPECT_EQ(Decide(kModeRfc3389Cng, kNoPacket), kRfc3389CngNoPacket);
}

TEST_F(DecisionLogicTest, TheLevelDecidesOnTimeStretching) {
  // The cases are relative to the target, so they hold whatever the delay manager starts with.
  const int target = delay_manager_.TargetLevel();
  struct Case {
    int level;
    bool just_stretched;
    Operations expected;
  };
  const Case cases[] = {
      {target - 100, false, kPreemptiveExpand},
      {target + 40, false, kNormal},
      {target + 400, false, kAccelerate},
      {target - 100, true, kNormal},
      {target + 400, true, kNormal},
      {4 * (target + 300), true, kAccelerate},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << test.level << (test.just_stretched ? " stretched" : ""));
    SetMode(kPlayoutOn);
    // The filter moves little within these steps.
    for (int i = 0; i < 6; ++i) Decide(kModeNormal, 0);
    // A reset begins the pause after a stretch anew, during which moderate deviations are left
    // alone. Only a level of four times the upper range, as in the last case, breaks through it.
    if (test.just_stretched) logic_->SoftReset();
    SetLevel(test.level);
    EXPECT_EQ(Decide(kModeNormal, 0), test.expected);
  }
}

TEST_F(DecisionLogicTest, AfterConcealmentALaterPacketWaitsForTheMissingOnes) {
  // Five blocks, or 50 ms. One concealment from normal playout and four more fill this time, and
  // then the packet is merged.
  const int ahead = 5 * 160;
  SetLevel(100);
  EXPECT_EQ(Decide(kModeNormal, ahead), kExpand);
  for (int i = 1; i < 5; ++i) EXPECT_EQ(Decide(kModeExpand, ahead), kExpand) << i;
  EXPECT_EQ(Decide(kModeExpand, ahead), kMerge);
  // Enough other packets are there: no reason to wait.
  SetLevel(delay_manager_.TargetLevel() + 300);
  // The packet is not due yet, so the first block is concealed in any case; with a full buffer the
  // merge follows at once.
  EXPECT_EQ(Decide(kModeNormal, ahead), kExpand);
  EXPECT_EQ(Decide(kModeExpand, ahead), kMerge);
  // No wait of more than 100 ms.
  SetLevel(0);
  int waited = 0;
  while (Decide(kModeExpand, 50 * 160) == kExpand) ++waited;
  // The packet lies 50 blocks ahead, but the wait ends after 10.
  EXPECT_EQ(waited, 10);
}

TEST_F(DecisionLogicTest, AStreamWithPausesWaitsForAPacketByItsTimestamp) {
  logic_->state.dtx_stream_state = kDtxZelkWithoutCng;
  SetLevel(0);
  int waited = 0;
  while (Decide(kModeExpand, 99 * 160) == kExpand) ++waited;
  // In this state the wait is much longer than the 10 blocks of an ordinary stream, 420 ms, but
  // still ends before the 99 blocks to the packet are over.
  EXPECT_EQ(waited, 42);
}

TEST_F(DecisionLogicTest, StartsOverWhenNothingElseHelps) {
  EXPECT_EQ(Decide(kModeNormal, -320), kUndefined);  // older than what was played
  EXPECT_EQ(Decide(kModeError, 320), kUndefined);
  // After this many concealments in a row the logic no longer tries to join on. The packet 50000
  // samples ahead, more than 3 seconds, is played directly and the decoder is reset.
  for (int i = 0; i < 101; ++i) EXPECT_EQ(Decide(kModeExpand, kNoPacket), kExpand);
  EXPECT_FALSE(reset_decoder_);
  EXPECT_EQ(Decide(kModeExpand, 50000), kNormal);
  EXPECT_TRUE(reset_decoder_);
}

TEST_F(DecisionLogicTest, FaxAndDataAreNeverStretched) {
  struct Case {
    JitterBufferPlayoutMode mode;
    int samples_ahead;
    Operations expected;
  };
  const Case cases[] = {
      {kPlayoutFax, kNoPacket, kAudioRepetition},
      {kPlayoutFax, 320, kAudioRepetitionIncreaseTimestamp},
      {kPlayoutFax, 0, kNormal},
      {kPlayoutOff, kNoPacket, kAlternativePlc},
      {kPlayoutOff, 320, kAlternativePlcIncreaseTimestamp},
      {kPlayoutOff, 0, kNormal},
  };
  // About 78 packets, a level at which ordinary playout would accelerate. In these two modes just
  // the packet's time decides.
  SetLevel(20000);
  for (const Case& test : cases) {
    SetMode(test.mode);
    EXPECT_EQ(Decide(kModeNormal, test.samples_ahead), test.expected)
        << test.mode << ", " << test.samples_ahead;
  }
}

}  // namespace
}  // namespace OrvanRTC
