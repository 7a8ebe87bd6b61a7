#include "modules/audio_coding/codecs/silk/noise_shaping_quantizer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <random>
#include <vector>

#include "modules/audio_coding/codecs/silk/nsq_paths.h"

namespace OrvanRTC {
namespace {

// Every vector version of the sample loop gives the bits of the plain one, on any state.
TEST(SilkNsqTest, VectorKernelsMatchThePlainOne) {
  NsqTable plain;
  InitNsq(&plain, kCpuPlain);
  const CpuFeatures features = CpuInfo::Features();
  if ((features & kCpuSse41) == 0) GTEST_SKIP();
  NsqTable fast;
  InitNsq(&fast, features);
  ASSERT_NE(plain.quantize_subframe, fast.quantize_subframe);

  std::mt19937 random(1);
  const auto small = [&random](int range) {
    return static_cast<int>(random() % range) - range / 2;
  };
  for (int run = 0; run < 500; ++run) {
    std::vector<int32_t> input(120), history(3 * 480);
    int16_t prediction[16], shaping[16], ltp[5];
    for (int32_t& x : input) x = small(run % 5 == 0 ? 400000 : 8000);
    for (int32_t& x : history) x = small(1 << 20);
    for (int16_t& a : prediction) a = static_cast<int16_t>(small(1500));
    for (int16_t& a : shaping) a = static_cast<int16_t>(small(3000));
    for (int16_t& a : ltp) a = static_cast<int16_t>(small(6000));
    NsqSubframe subframe = {.input_Q10 = input.data(),
                            .length = run % 2 == 0 ? 80 : 40,
                            .paths = run % 3 == 0 ? 2 : 4,
                            .delay = 12 + run % 21,
                            .voiced = run % 4 != 0,
                            .lag = 40 + run % 200,
                            .prediction_Q12 = prediction,
                            .lpc_order = run % 2 == 0 ? 16 : 10,
                            .ltp_Q14 = ltp,
                            .shaping_Q13 = shaping,
                            .shaping_order = run % 3 == 0 ? 12 : 16,
                            .warping_Q16 = run % 7 == 0 ? 0 : 15728,
                            .harmonic_Q14 = {2000, 4000},
                            .tilt_Q14 = -6000,
                            .lf_shaping_Q14 = static_cast<int32_t>(random()),
                            .gain_Q16 = 65536 * (1 + run),
                            .lambda_Q10 = 900 + run,
                            .offset_Q10 = 100};

    const auto first = std::make_unique<NsqPaths>();
    std::memset(first.get(), 0, sizeof(NsqPaths));
    for (int i = 0; i < 32; ++i) {
      for (int k = 0; k < 4; ++k) first->synthesis_Q14[i][k] = small(1 << 22);
    }
    for (int k = 0; k < 4; ++k) first->seed[k] = first->initial_seed[k] = k;

    std::vector<int8_t> pulses[2];
    std::vector<int16_t> output[2];
    std::vector<int32_t> shaped[2], predicted[2];
    NsqPaths paths[2] = {*first, *first};
    for (int version = 0; version < 2; ++version) {
      pulses[version].resize(240);
      output[version].resize(240);
      shaped[version] = predicted[version] = history;
      const NsqOutput out = {pulses[version].data() + 80, output[version].data() + 80,
                             shaped[version].data() + 480, predicted[version].data() + 480};
      (version == 0 ? plain : fast).quantize_subframe(subframe, out, &paths[version]);
    }
    ASSERT_EQ(pulses[0], pulses[1]) << run;
    ASSERT_EQ(output[0], output[1]) << run;
    ASSERT_EQ(shaped[0], shaped[1]) << run;
    ASSERT_EQ(predicted[0], predicted[1]) << run;
    ASSERT_EQ(0, std::memcmp(&paths[0], &paths[1], sizeof(NsqPaths))) << run;
  }
}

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
    state->previous_inverse_gain_Q16 = 65536;
    const std::vector<int16_t> silence(320);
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
