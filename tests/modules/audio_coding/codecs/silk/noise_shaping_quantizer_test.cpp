/*
 * Checks that 320 zero samples come out as zero pulses, through SilkEnc_Nsq with one decision
 * state and through SilkEnc_NsqDelayedDecision with two or four.
 */
#include "modules/audio_coding/codecs/silk/noise_shaping_quantizer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <vector>

namespace OrvanRTC {
namespace {

TEST(SilkNsqTest, SilenceGivesNoPulses) {
  for (int states : {1, 2, 4}) {
    SilkNsqParameters parameters = {};
    parameters.frame_length = 320;
    parameters.subframe_length = 80;
    parameters.lpc_order = 16;
    parameters.shaping_order = 16;
    parameters.delayed_decision_states = states;
    parameters.signal_type = kSilkUnvoiced;
    parameters.offset_type = 1;
    parameters.nlsf_interpolation = 4;
    std::fill_n(parameters.gains_Q16, 4, 65536 * 3);
    parameters.lambda_Q10 = 1000;
    const auto state = std::make_unique<SilkNsqState>();
    // 1.0 in Q16, while the gains of the new frame are 3.0.
    state->previous_inverse_gain_Q16 = 65536;
    const std::vector<int16_t> silence(320);
    // Starts as ones, so a quantiser that leaves the buffer untouched fails the comparison below.
    std::vector<int8_t> pulses(320, 1);
    int32_t seed = 0;
    if (states == 1) {
      SilkEnc_Nsq(parameters, seed, silence.data(), state.get(), pulses.data());
    } else {
      SilkEnc_NsqDelayedDecision(parameters, &seed, silence.data(), state.get(), pulses.data());
    }
    EXPECT_EQ(std::vector<int8_t>(320), pulses) << states;
  }
}

}  // namespace
}  // namespace OrvanRTC
