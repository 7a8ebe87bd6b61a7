/*
 * Drives the concealment of lost SILK frames directly on a decoder state, without any bitstream.
 * Good hands over the parameters of a received frame, Lose asks for a replacement, and the tests
 * read the fading gain, noise and lag from the state or the parameters. Excitation, loss count and
 * voice flag are set by hand where a test needs them, since no decoder runs here to maintain them.
 * Two neighbours are covered as well: the function that joins a concealed frame to the next good
 * one, and the one that adds background noise to losses.
 */
#include "modules/audio_coding/codecs/silk/concealment.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "modules/audio_coding/codecs/silk/decoder.h"

namespace OrvanRTC {
namespace {

constexpr int kLength = 320;

class SilkConcealmentTest : public testing::Test {
 protected:
  SilkConcealmentTest() {
    SilkDec_Init(state_.get());
    SilkDecoderSetRate(state_.get(), 16);
    for (int i = 0; i < kLength; ++i) state_->excitation_Q10[i] = i % 80 == 0 ? 20000 : 300 - i;
  }

  // Presents a received frame, so that the concealment remembers its pitch and gains. The loss
  // count is cleared by hand afterwards, or the next loss would fade at the pace of a later one.
  void Good(int signal_type, int tap_sum_Q14, int lag) {
    SilkFrameParams params = {};
    params.signal_type = signal_type;
    if (signal_type == kSilkVoiced) {
      std::fill_n(params.pitch_lags, 4, lag);
      for (auto& taps : params.ltp_Q14) taps[1] = static_cast<int16_t>(tap_sum_Q14);
    }
    params.ltp_scale_Q14 = signal_type == kSilkVoiced ? 15565 : 0;
    std::fill_n(params.gains_Q16, 4, 65536 * 20);
    SilkConceal(state_.get(), &params, out_, kLength, false);
    state_->loss_count = 0;
  }
  int Lose() {
    SilkFrameParams params = {};
    SilkConceal(state_.get(), &params, out_, kLength, true);
    return params.pitch_lags[3];
  }

  std::unique_ptr<SilkDecoderState> state_ = std::make_unique<SilkDecoderState>();
  int16_t out_[kLength] = {};
};

TEST_F(SilkConcealmentTest, PitchAndNoiseDieAwayAtTheirOwnPace) {
  // The pitch gain starts inside 0.7 ... 0.95, the noise where the pitch leaves off.
  const struct {
    int signal_type, tap_sum;
    // In Q14, 16384 is 1. A tap sum of 17000 is cut to 0.95 (15565) and one of 5000 raised to 0.7
    // (11469). The voiced noise is 1 minus that gain but at least 0.2 (3277), times the filter
    // scale of 0.95; for 13000 it is 16384 - 13000 = 3384 before scaling.
    double first_gain, first_noise;
  } kCases[] = {{kSilkVoiced, 17000, 15565, 3277 * 0.95},
                {kSilkVoiced, 13000, 13000, 3384 * 0.95},
                {kSilkVoiced, 5000, 11469, 4915 * 0.95},
                {kSilkUnvoiced, 0, 0, 16384}};
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.tap_sum);
    Good(row.signal_type, row.tap_sum, 100);
    const SilkConcealState& conceal = state_->conceal;
    EXPECT_NEAR(row.first_gain, conceal.ltp_Q14[2], 12);
    const bool voiced = row.signal_type == kSilkVoiced;
    double gain = conceal.ltp_Q14[2];
    double noise = row.first_noise;
    for (int lost = 0; lost < 4; ++lost) {
      Lose();
      // The factor applies once a subframe, hence the fourth power: 32440 / 32768 is 0.99, so the
      // first loss leaves 0.96 of the pitch gain and each later one 0.81 of the rest.
      gain *= std::pow((lost == 0 ? 32440 : 31130) / 32768.0, 4);
      noise *=
          std::pow((lost == 0 ? (voiced ? 31130 : 32440) : (voiced ? 26214 : 29491)) / 32768.0, 4);
      EXPECT_NEAR(gain, conceal.ltp_Q14[2], 20) << lost;
      EXPECT_NEAR(noise, conceal.random_scale_Q14, 20) << lost;
    }
  }
}

TEST_F(SilkConcealmentTest, LagDriftsUpToEighteenMilliseconds) {
  Good(kSilkVoiced, 16000, 100);
  EXPECT_EQ(104, Lose());  // 1 % a subframe
  int lag = 0;
  for (int lost = 0; lost < 40; ++lost) lag = Lose();
  // Without the limit, 164 subframes of 1 % would have taken the lag from 100 to about 511.
  EXPECT_EQ(18 * 16, lag);
}

TEST_F(SilkConcealmentTest, NothingIsHeardBeforeTheFirstGoodFrame) {
  EXPECT_LE(Lose(), 1);
  EXPECT_EQ(0, *std::max_element(out_, out_ + kLength));
}

TEST_F(SilkConcealmentTest, LouderFrameFadesIn) {
  const struct {
    int concealed, good;
    double first, last;  // of the good frame
  } kCases[] = {{1000, 4000, 0.25, 1}, {3000, 4000, 0.75, 1}, {4000, 1000, 1, 1}, {0, 4000, 0, 1}};
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.concealed);
    std::fill_n(out_, kLength, static_cast<int16_t>(row.concealed));
    state_->loss_count = 1;
    // With a loss count above 0 the call notes the level of the concealed frame and leaves its
    // samples alone. The good frames below are scaled against that level, so this call must come
    // first.
    SilkConcealGlue(state_.get(), out_, kLength);
    EXPECT_EQ(row.concealed, out_[0]);
    state_->loss_count = 0;
    for (int frame = 0; frame < 2; ++frame) {  // only the first of them
      std::fill_n(out_, kLength, static_cast<int16_t>(row.good));
      SilkConcealGlue(state_.get(), out_, kLength);
      EXPECT_NEAR(row.good * (frame == 0 ? row.first : 1), out_[0], 0.02 * row.good);
      EXPECT_NEAR(row.good * row.last, out_[kLength - 1], 0.08 * row.good);
    }
  }
}

TEST_F(SilkConcealmentTest, BackgroundIsLearntFromPausesAndHeardInLosses) {
  const auto run = [&](int frames, int vad_flag, int loss_count) {
    SilkFrameParams params = {};
    std::fill_n(params.gains_Q16, 4, 65536 * 40);
    double energy = 0;
    for (int f = 0; f < frames; ++f) {
      // Cleared for each frame, so that the measured energy is that of the added noise alone.
      std::fill_n(out_, kLength, int16_t{0});
      state_->vad_flag = vad_flag;
      state_->loss_count = loss_count;
      SilkComfortNoise(state_.get(), params, out_, kLength);
      for (const double x : out_) energy += x * x;
    }
    return energy / frames / kLength;
  };
  for (int i = 0; i < kLength; ++i) state_->excitation_Q10[i] = i % 2 == 0 ? 1024 : -1024;
  // Lines at even distances, 32768 / 17 = 1927, describe a flat filter.
  for (int i = 0; i < 16; ++i) state_->previous_nlsf_Q15[i] = (i + 1) * 1927;

  EXPECT_EQ(0, run(10, 1, 0));
  EXPECT_EQ(0, run(1, 1, 1)) << "speech taught a background";
  EXPECT_EQ(0, run(100, 0, 0)) << "good frames are left alone";
  // The excitation of +-1 times the gain of 40, through a flat filter.
  EXPECT_NEAR(40, std::sqrt(run(10, 0, 1)), 4);
}

}  // namespace
}  // namespace OrvanRTC
