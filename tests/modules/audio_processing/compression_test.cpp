#include "modules/audio_processing/compression/compression.h"

#include <gtest/gtest.h>

#include "frames.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/compression/gain_component.h"
#include "modules/audio_processing/processing_component.h"

namespace OrvanRTC {
namespace {

TEST(Compression, GivesTheLastBlockWithAGainForItsLevel) {
  // The peak of a tone, and the gain at ratio 8 once it has settled.
  const struct {
    double peak;
    double gain;
  } cases[] = {{32767, 1}, {327, 2.738}, {16384, 1.834}};
  for (const auto& [peak, gain] : cases) {
    Compression compression(8);
    std::vector<int16_t> last;
    for (int32_t block = 0; block < 50; ++block) {
      const AudioFrame in = ToneFrame(32000, 400, peak, block);
      AudioFrame out = in;
      compression.Process(out.data_, 320);
      if (block == 0) {
        EXPECT_EQ(SamplesOf(out), SamplesOf(in));
      }
      if (block > 10) {
        EXPECT_NEAR(std::sqrt(Power(SamplesOf(out)) / Power(last)), gain, 0.02 * gain) << peak;
      }
      last = SamplesOf(in);
    }
  }
}

// A loud beginning must not be amplified like the silence before it.
TEST(Compression, TurnsTheGainDownAheadOfALoudBlock) {
  Compression compression(8);
  for (int32_t block = 0; block < 10; ++block) {
    AudioFrame quiet = ToneFrame(16000, 500, 300, block);
    compression.Process(quiet.data_, 160);
  }
  AudioFrame loud = MakeFrame(16000, 1, 16000);
  compression.Process(loud.data_, 160);
  AudioFrame next = MakeFrame(16000, 1, 16000);
  compression.Process(next.data_, 160);
  EXPECT_LT(*std::max_element(next.data_ + 16, next.data_ + 160), 32767);
  EXPECT_GT(next.data_[100], 16000);
}

TEST(Compression, LeavesBlocksAloneThatAreTooLong) {
  Compression compression(8);
  std::vector<int16_t> samples(480, 100);
  for (int i = 0; i < 3; ++i) compression.Process(samples.data(), 480);
  EXPECT_EQ(samples, std::vector<int16_t>(480, 100));
}

class GainComponentTest : public testing::Test {
 protected:
  GainComponentTest() { context_.routing = 3; }

  // The gain at the end of a block.
  double Play(float probability, bool activity = false, bool echo_canceller = true) {
    AudioFrame frame = MakeFrame(16000, 1, 10000);
    buffer_.DeinterleaveFrom(&frame);
    gain_.Process(&buffer_, probability, echo_canceller, activity);
    return frame.data_[159] / 10000.0;
  }

  ProcessingContext context_;
  GainComponent gain_{&context_};
  AudioBuffer buffer_{1, 160};
};

TEST_F(GainComponentTest, FollowsTheVoice) {
  EXPECT_DOUBLE_EQ(Play(0), 0.1);
  EXPECT_NEAR(Play(1), 1, 0.01) << "up within a block";
  const double after_one_block = Play(0);
  EXPECT_GT(after_one_block, 0.97) << "down slowly";
  for (int i = 0; i < 1000; ++i) Play(0);
  EXPECT_DOUBLE_EQ(Play(0), 0.1);
  EXPECT_NEAR(Play(0.2f), 0.8, 0.01) << "the onset of a voice";
}

TEST_F(GainComponentTest, StaysUpForTenBlocksOfNewActivity) {
  for (int i = 0; i < 10; ++i) EXPECT_NEAR(Play(0, true), 0.8, 0.01) << i;
  EXPECT_LT(Play(0, true), 0.795);
}

TEST_F(GainComponentTest, ActsOnASpeakerphoneWithEchoCanceller) {
  EXPECT_EQ(Play(0, false, false), 1);
  context_.routing = 1;
  EXPECT_EQ(Play(0), 1);
  context_.routing = 3;
  gain_.set_enabled(false);
  EXPECT_EQ(Play(0), 1);
}

}  // namespace
}  // namespace OrvanRTC
