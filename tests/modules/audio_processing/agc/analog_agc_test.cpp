// The gain control of one channel: proposed microphone levels, the virtual microphone and the
// compressor.
#include "modules/audio_processing/agc/analog_agc.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <vector>

#include "modules/audio_processing/agc/digital_agc.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// 10 ms at 16 kHz.
constexpr int kFrame = 160;

// Continues a tone of 500 Hz.
std::vector<int16_t> Tone(double peak, int frame) {
  std::vector<int16_t> samples(kFrame);
  for (int i = 0; i < kFrame; ++i) {
    // 32 samples a turn are 500 Hz at 16 kHz. A frame holds five whole turns, so the tone joins up
    // without a jump even where Hear starts counting frames at 0 again. A peak of 1e6 is cut to
    // the 16-bit range and becomes nearly a square wave, which stands for clipping.
    const double turn = 2 * std::numbers::pi * (frame * kFrame + i) / 32;
    samples[i] = static_cast<int16_t>(std::clamp(peak * std::sin(turn), -32768.0, 32767.0));
  }
  return samples;
}

// A microphone with its slider at the level that was proposed last.
class Microphone {
 public:
  Microphone(int32_t min_level, int32_t max_level, int32_t level) : level_(level) {
    EXPECT_EQ(AnalogAgc_Init(agc_.get(), min_level, max_level, kAgcModeAdaptiveAnalog, 16000), 0);
  }

  // Levels after each frame of a tone; after silence it counts as speech.
  std::vector<int32_t> Hear(double peak, int frames, bool echo = false) {
    std::vector<int32_t> levels;
    for (int i = 0; i < frames; ++i) {
      std::vector<int16_t> samples = Tone(peak, i);
      // The microphone signal is shown to AddMic before Process works on it in place. level_ goes
      // in as the present slider position and comes back as the proposed one, so the slider
      // follows each proposal at once.
      EXPECT_EQ(AnalogAgc_AddMic(agc_.get(), samples.data(), nullptr, kFrame), 0);
      EXPECT_EQ(AnalogAgc_Process(agc_.get(), samples.data(), nullptr, kFrame, samples.data(),
                                  nullptr, level_, &level_, echo, &saturated_),
                0);
      levels.push_back(level_);
    }
    return levels;
  }

  int32_t level() const { return level_; }
  void set_level(int32_t level) { level_ = level; }
  bool saturated() const { return saturated_; }

 private:
  const std::unique_ptr<AnalogAgc, void (*)(AnalogAgc*)> agc_{AnalogAgc_Create(), AnalogAgc_Free};
  int32_t level_;
  bool saturated_ = false;
};

struct Change {
  int frame;
  int32_t from, to;
};

// Lists the frames in which the level moved, counted from the start of the given levels. The first
// frame is compared with the level passed in from.
std::vector<Change> Changes(int32_t from, const std::vector<int32_t>& levels) {
  std::vector<Change> changes;
  for (size_t i = 0; i < levels.size(); ++i) {
    if (levels[i] != from) changes.push_back({static_cast<int>(i), from, levels[i]});
    from = levels[i];
  }
  return changes;
}

TEST(AnalogAgc, LowersAClippingMicrophoneAtOnce) {
  const struct {
    int32_t min_level, max_level, level;
  } kCases[] = {{0, 255, 200}, {0, 65535, 60000}, {100, 355, 300}, {0, 255, 20}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.level);
    Microphone microphone(c.min_level, c.max_level, c.level);
    microphone.Hear(20, 100);
    // Read again after the quiet frames, because the level may have moved during them.
    const int32_t before = microphone.level();
    const std::vector<Change> changes = Changes(before, microphone.Hear(1e6, 10));
    ASSERT_FALSE(changes.empty());
    // The cut applies to the part above the lowest level: 300 in a range from 100 becomes 100 +
    // 0.903 * 200 = 280.6. It is at least 2, which decides for a level of 20: 18 instead of 18.06.
    // The tolerance grows with the level, to 7 at 60000.
    const double expected = c.min_level + 0.903 * (before - c.min_level);
    EXPECT_NEAR(changes[0].to, std::min(expected, before - 2.0), 1 + 1e-4 * before);
  }
}

TEST(AnalogAgc, WarnsWhenTheLowestLevelIsTooLoud) {
  Microphone microphone(0, 255, 100);
  bool warned = false;
  for (int i = 0; i < 300 && !warned; ++i) {
    // Frames are fed one by one, because saturated is handed to Process each time and must be
    // looked at before the next frame can change it.
    microphone.Hear(1e6, 1);
    warned = microphone.saturated();
  }
  EXPECT_TRUE(warned);
  EXPECT_EQ(microphone.level(), 12);
}

TEST(AnalogAgc, LowersLoudSpeechInSteps) {
  Microphone microphone(0, 255, 200);
  microphone.Hear(20, 200);
  // A peak of 25000 is loud but does not clip, so the level comes down in cuts of 5 percent, about
  // 34 frames or 340 ms apart: 200, 190, about 180 and so on.
  const std::vector<Change> changes = Changes(200, microphone.Hear(25000, 200));
  ASSERT_GE(changes.size(), 3u);
  for (size_t i = 0; i < changes.size(); ++i) {
    EXPECT_NEAR(changes[i].to, 0.95 * changes[i].from, 1);
    if (i == 0) continue;
    EXPECT_NEAR(changes[i].frame - changes[i - 1].frame, 34, 2);
  }
}

TEST(AnalogAgc, RaisesQuietSpeechUnlessThereIsEcho) {
  // A low level of 60 may jump by any amount, and from 150 a frame may add 5 at most. With echo
  // the level must not move at all.
  const struct {
    int32_t level;
    bool echo;
    int32_t most_a_frame;
  } kCases[] = {{60, false, 255}, {150, false, 5}, {60, true, 0}, {150, true, 0}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.level);
    Microphone microphone(0, 255, c.level);
    microphone.Hear(20, 200, c.echo);
    // The levels are compared with c.level, so a move during the quiet frames before would be
    // counted as well, at frame 0.
    const std::vector<Change> changes = Changes(c.level, microphone.Hear(600, 200, c.echo));
    EXPECT_EQ(changes.empty(), c.echo);
    for (const Change& change : changes) {
      EXPECT_GT(change.to, change.from);
      EXPECT_LE(change.to, change.from + c.most_a_frame);
    }
  }
}

TEST(AnalogAgc, AcceptsTheHandOnTheSlider) {
  // Levels down to 13 are taken as they are. 11 and 0 lie below 12, the level at which
  // WarnsWhenTheLowestLevelIsTooLoud ends, and both are raised to 31.
  const struct { int32_t moved_to, expected; } kCases[] = {{150, 150}, {13, 13}, {11, 31}, {0, 31}};
  for (const auto& c : kCases) {
    Microphone microphone(0, 255, 200);
    microphone.Hear(20, 10);
    microphone.set_level(c.moved_to);
    microphone.Hear(20, 1);
    EXPECT_EQ(microphone.level(), c.expected) << c.moved_to;
  }
}

// Some microphones are off at the low end of their slider.
TEST(AnalogAgc, RaisesTheLevelInDigitalSilence) {
  Microphone microphone(0, 255, 40);
  microphone.Hear(0, 300);
  EXPECT_GT(microphone.level(), 45);
}

TEST(AnalogAgc, RefusesWhatItCannotProcess) {
  const std::unique_ptr<AnalogAgc, void (*)(AnalogAgc*)> agc{AnalogAgc_Create(), AnalogAgc_Free};
  // One value is wrong in each case: the mode, a range without width, a range that is too large,
  // and the rate.
  const struct {
    int32_t min_level, max_level, mode, rate_hz;
  } kCases[] = {
      {0, 255, 4, 16000}, {255, 255, 1, 16000}, {0, 1 << 26, 1, 16000}, {0, 255, 1, 48000}};
  for (const auto& c : kCases) {
    EXPECT_EQ(AnalogAgc_Init(agc.get(), c.min_level, c.max_level, c.mode, c.rate_hz), -1);
  }
  // Without a successful Init the configuration is refused, and the error code tells why.
  EXPECT_EQ(AnalogAgc_SetConfig(agc.get(), {}), -1);
  EXPECT_EQ(AnalogAgc_get_error_code(agc.get()), kAgcUninitializedError);

  ASSERT_EQ(AnalogAgc_Init(agc.get(), 0, 255, kAgcModeAdaptiveAnalog, 32000), 0);
  EXPECT_EQ(AnalogAgc_SetConfig(agc.get(), {.target_level_dbfs = 32}), -1);
  EXPECT_EQ(AnalogAgc_get_error_code(agc.get()), kAgcBadParameterError);
  int16_t band[320] = {};
  int32_t level = 0;
  bool saturated = false;
  // At 32 kHz the signal comes as two bands, so a missing high band is an error, and so is a frame
  // length that does not fit.
  EXPECT_EQ(AnalogAgc_AddMic(agc.get(), band, nullptr, 160), -1) << "the high band is missing";
  EXPECT_EQ(AnalogAgc_AddMic(agc.get(), band, band, 100), -1);
  EXPECT_EQ(AnalogAgc_AddFarend(agc.get(), band, 80), -1);
  EXPECT_EQ(
      AnalogAgc_Process(agc.get(), band, band, 160, band, band, 256, &level, false, &saturated),
      -1);
  // 320 samples a band are 20 ms and are accepted, and the level of 100 lies within the range,
  // unlike the 256 before.
  EXPECT_EQ(
      AnalogAgc_Process(agc.get(), band, band, 320, band, band, 100, &level, false, &saturated), 0);
}

TEST(AgcVad, HearsNothingInDigitalSilence) {
  AgcVad vad;
  const int16_t silence[kFrame] = {};
  // 20000 frames are 200 s at 16 kHz, so a slow climb of the ratio would show as well as an early
  // jump.
  for (int i = 0; i < 20000; ++i) {
    AgcVad_Process(&vad, silence, kFrame);
    ASSERT_LE(vad.log_ratio, 0) << i;
  }
}

// --- Compressor ----------------------------------------------------------------------------------

double Power(const std::vector<int16_t>& samples, size_t from) {
  // Starting at 1 keeps the logarithm of the result finite for silence. from must be less than the
  // number of samples, or the division below has no valid divisor.
  double sum = 1;
  for (size_t i = from; i < samples.size(); ++i)
    sum += static_cast<double>(samples[i]) * samples[i];
  return sum / static_cast<double>(samples.size() - from);
}

std::vector<int16_t> Scale(std::vector<int16_t> samples, double gain) {
  for (int16_t& sample : samples) sample = static_cast<int16_t>(gain * sample);
  return samples;
}

TEST(DigitalAgc, HardlyAmplifiesInItsFirstSeconds) {
  DigitalAgc agc;
  DigitalAgc_Init(&agc, kAgcModeAdaptiveDigital);
  ASSERT_EQ(DigitalAgc_CalculateGainTable(agc.gain_table, 30, 3, true, 18), 0);
  const struct {
    int until_frame;
    double most;
  } kStages[] = {{200, 1}, {300, 1.5}, {400, 2}, {500, 3}};
  agc.envelope_slow = 0;  // as after a long silence
  int frame = 0;
  // frame runs on across the stages, so each covers the frames after the one before it: gain 1 up
  // to frame 200, then at most 1.5, 2 and 3. The tone peaks at 200, so the largest samples are
  // 200, 300, 400 and 600.
  for (const auto& stage : kStages) {
    double largest = 0;
    for (; frame < stage.until_frame; ++frame) {
      std::vector<int16_t> samples = Tone(200, frame);
      DigitalAgc_Process(&agc, samples.data(), kFrame, false);
      largest = std::max<double>(largest, *std::max_element(samples.begin(), samples.end()));
    }
    EXPECT_NEAR(largest, 200 * stage.most, 3);
  }
  std::vector<int16_t> samples = Tone(200, frame);
  DigitalAgc_Process(&agc, samples.data(), kFrame, false);
  // With frame 500 the last limit is gone, and the gain jumps to more than 4.
  EXPECT_GT(*std::max_element(samples.begin(), samples.end()), 800);
}

TEST(DigitalAgc, CompressesSpeechToItsTarget) {
  const std::vector<int16_t> speech = RecordedSpeech("fr", 12);
  const double power = Power(speech, 0);
  const struct {
    double speech_dbfs;
    AnalogAgcConfig config;
    double gain_db;
  } kCases[] = {
      // Quiet speech gets the whole gain, loud speech ends around the target.
      {-45, {3, 9, true}, 9},
      {-45, {7, 0, true}, 0},
      {-60, {0, 20, true}, 20},
      {-12, {6, 20, true}, -2},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.speech_dbfs);
    const std::unique_ptr<AnalogAgc, void (*)(AnalogAgc*)> agc{AnalogAgc_Create(), AnalogAgc_Free};
    ASSERT_EQ(AnalogAgc_Init(agc.get(), 0, 255, kAgcModeFixedDigital, 16000), 0);
    ASSERT_EQ(AnalogAgc_SetConfig(agc.get(), c.config), 0);
    // Dividing by the root of the power brings the speech to an RMS of 1, and the other factor to
    // the wanted level: -45 dBFS is 32768 * 10^-2.25, about 184.
    const std::vector<int16_t> in =
        Scale(speech, 32768 * std::pow(10, c.speech_dbfs / 20) / std::sqrt(power));
    std::vector<int16_t> out = in;
    for (size_t i = 0; i + kFrame <= out.size(); i += kFrame) {
      int32_t level = 0;
      bool saturated;
      ASSERT_EQ(AnalogAgc_Process(agc.get(), &out[i], nullptr, kFrame, &out[i], nullptr, 0, &level,
                                  false, &saturated),
                0);
    }
    // The first 6 s are left out of the comparison, so that the gain has settled by then.
    constexpr size_t kStart = 6 * 16000;
    EXPECT_NEAR(10 * std::log10(Power(out, kStart) / Power(in, kStart)), c.gain_db, 1.5);
    const auto [least, most] = std::minmax_element(out.begin(), out.end());
    // The signs turn both samples into int: this lets -32768 be negated without overflow and gives
    // std::max two arguments of one type. Staying below 32767 means that no sample reached full
    // scale.
    EXPECT_LT(std::max(-*least, +*most), 32767);
  }
}

}  // namespace
}  // namespace OrvanRTC
