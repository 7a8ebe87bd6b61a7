// How speech is brought to one loudness: the histogram of levels and the manager's decisions.
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <optional>
#include <vector>

#include "modules/audio_processing/agc/agc_manager_direct.h"
#include "modules/audio_processing/agc/histogram.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

TEST(Histogram, AveragesWhatWasSpeech) {
  // Entries left out of updates have a count of 0 and add nothing. Content is the number of
  // updates that counted as speech, and the level is their mean: 30 at 1000 and 10 at 4000 give
  // 70000 / 40 = 1750. Seven loud updates between quiet ones are dropped as a click, while eight
  // stay: (20 * 1000 + 8 * 9000) / 28 = 3286.
  const struct {
    const char* what;
    struct {
      int count;
      double rms, probability;
    } updates[4];
    double rms, content;
  } kCases[] = {
      {"nothing", {}, 0.076, 0},
      {"speech and noise", {{50, 1000, 1}, {50, 10, 0.1}}, 1000, 50},
      {"speech of two levels", {{30, 1000, 1}, {10, 4000, 1}}, 1750, 40},
      {"a short click is none", {{20, 1000, 1}, {5, 1, 0}, {7, 9000, 1}, {1, 1, 0}}, 1000, 20},
      {"a longer sound is", {{20, 1000, 1}, {5, 1, 0}, {8, 9000, 1}, {1, 1, 0}}, 3286, 28},
      {"only the last second counts", {{90, 9000, 1}, {100, 1000, 1}}, 1000, 100},
      {"levels beyond the scale", {{50, 1e9, 1}}, 35665, 50},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    // The window is 100 updates long. In the case of 90 loud and then 100 softer ones, the loud
    // ones have all been pushed out.
    Histogram histogram(100);
    for (const auto& update : c.updates) {
      for (int i = 0; i < update.count; ++i) histogram.Update(update.rms, update.probability);
    }
    // The level may be off by 9 percent, but the content has to match almost exactly.
    EXPECT_NEAR(histogram.CurrentRms(), c.rms, 0.09 * c.rms);
    EXPECT_NEAR(histogram.AudioContent(), c.content, 1e-9);
  }
}

// As loud as it is told to be.
class ToldAgc final : public Agc {
 public:
  float AnalyzePreproc(const int16_t*, int32_t) override { return clipped_ratio; }
  int32_t Process(const int16_t*, int32_t, int32_t) override { return 0; }
  // An error is handed out once and then forgotten, so a single TellError moves the manager once,
  // however many frames follow. clipped_ratio, in contrast, stays until a test changes it.
  bool GetRmsErrorDb(int32_t* value) override {
    if (!error) return false;
    *value = *error;
    error.reset();
    return true;
  }
  void Reset() override { ++resets; }

  float clipped_ratio = 0;
  std::optional<int32_t> error;
  int resets = 0;
};

class AgcManagerTest : public ::testing::Test {
 protected:
  // The level is set before Initialize, and one frame is run after it, so that tests begin with a
  // manager that has already dealt with the starting level.
  void Start(int32_t level) {
    volume_->SetMicVolume(level);
    ASSERT_EQ(manager_.Initialize(), 0);
    Process();
  }
  void Process(int frames = 1) {
    for (int i = 0; i < frames; ++i) {
      manager_.AnalyzePreProcess(silence_, 1, 160);
      manager_.Process(silence_, 160, 16000);
    }
  }
  void TellError(int32_t error) {
    agc_->error = error;
    Process();
  }
  int32_t level() { return volume_->GetMicVolume(); }
  // What the compressor arrives at.
  int32_t compression() {
    // The compressor moves by 1 dB at a time, and ChangesTheCompressionSlowly sees the first of
    // them after 20 frames. At that pace 600 frames leave room for 30 dB, more than any step in
    // these tests.
    Process(600);
    return gain_control_->compression_gain_db();
  }

  ProcessingContext context_;
  const std::unique_ptr<GainControlComponent> gain_control_ = CreateGainControl(&context_);
  const std::unique_ptr<GainControlWithVolume> volume_ =
      CreateGainControlWrapper(gain_control_.get());
  // manager_ owns this object; the raw pointer is kept so that tests can steer it. It has to be
  // declared before manager_, whose initializer reads it, as are the two controls that the manager
  // holds by plain pointer.
  ToldAgc* const agc_ = new ToldAgc;
  AgcManagerDirect manager_{gain_control_.get(), volume_.get(), 100, std::unique_ptr<Agc>(agc_)};
  const int16_t silence_[160] = {};
};

TEST_F(AgcManagerTest, TakesOverTheGainControlOnce) {
  Start(128);
  EXPECT_EQ(gain_control_->mode(), GainControl::kFixedDigital);
  EXPECT_EQ(gain_control_->target_level_dbfs(), 3);
  EXPECT_EQ(gain_control_->compression_gain_db(), 7);
  gain_control_->set_mode(GainControl::kAdaptiveAnalog);
  gain_control_->set_compression_gain_db(12);
  // A second Initialize must not touch the gain control again, so the mode and the gain set by
  // hand in between survive.
  EXPECT_EQ(manager_.Initialize(), 0);
  EXPECT_EQ(gain_control_->mode(), GainControl::kAdaptiveAnalog);
  EXPECT_EQ(gain_control_->compression_gain_db(), 12);
}

TEST_F(AgcManagerTest, RaisesALowLevelMoreAtTheStart) {
  Start(0);
  EXPECT_EQ(level(), 100);
  // Muted frames leave the level of 5 alone. The first frame after unmuting lifts it to 12, not to
  // 100 as at the start.
  manager_.SetCaptureMuted(true);
  volume_->SetMicVolume(5);
  Process();
  EXPECT_EQ(level(), 5);
  manager_.SetCaptureMuted(false);
  Process();
  EXPECT_EQ(level(), 12);
}

TEST_F(AgcManagerTest, SplitsTheErrorBetweenCompressorAndMicrophone) {
  // Rows build on each other, so their order matters. Compression goes half of the way to its
  // goal, with the half cut towards zero: from 12 to 25 is 13, so it rises by 6 to 18; from 25 to
  // 2 is -23, so it falls by 11 to 14. A last step of 1 dB is taken whole, or the goal would not
  // be reached.
  const struct {
    int32_t error, compression, level;
  } kSteps[] = {
      {5, 7, 128},    // already there
      {15, 12, 128},  // half way from 7 to 17
      {30, 18, 152},  // 25 dB at most, 7 from the microphone
      {23, 21, 152},  // half way
      {23, 23, 152},  //
      {23, 24, 152},  //
      {23, 25, 152},  // the last step is taken whole
      {-5, 14, 137},  // 2 dB at least, 3 fewer from the microphone
      {-40, 8, 88},   // at most 15 dB at once
      {0, 5, 88},     //
      {0, 4, 88},     //
      {0, 3, 88},     //
      {0, 2, 88},     //
  };
  Start(128);
  for (const auto& step : kSteps) {
    SCOPED_TRACE(step.error);
    TellError(step.error);
    EXPECT_EQ(compression(), step.compression);
    EXPECT_EQ(level(), step.level);
  }
}

TEST_F(AgcManagerTest, ChangesTheCompressionSlowly) {
  Start(128);
  TellError(15);
  // TellError has already run one frame, so these 18 make 19, and the change comes with the
  // twentieth.
  Process(18);
  EXPECT_EQ(gain_control_->compression_gain_db(), 7);
  Process(1);
  EXPECT_EQ(gain_control_->compression_gain_db(), 8);
}

TEST_F(AgcManagerTest, GivesWayToAClippingMicrophone) {
  Start(200);
  agc_->clipped_ratio = 0.101f;
  Process();
  EXPECT_EQ(level(), 185);
  EXPECT_GE(agc_->resets, 2);
  // Clipping goes on during these frames, but the level is held; the cut to 170 comes with the
  // frame after them.
  Process(300);
  EXPECT_EQ(level(), 185) << "waits for what it has done";
  Process();
  EXPECT_EQ(level(), 170);
  // Long enough for a third cut. The level stays at 170, but the ceiling still drops by 15, which
  // is why three cuts are counted below although the level fell twice.
  Process(301);
  EXPECT_EQ(level(), 170) << "does not fall lower";

  agc_->clipped_ratio = 0;
  for (int i = 0; i < 30; ++i) TellError(60);
  EXPECT_EQ(level(), 255 - 3 * 15) << "the ceiling came down each time";
  // The compressor makes up for the lost ceiling: its limit of 25 dB has grown by 3.
  EXPECT_EQ(compression(), 25 + 3);
}

TEST_F(AgcManagerTest, FollowsTheHandOnTheSlider) {
  Start(128);
  // The slider reads 25 more than the manager set. That is still taken for rounding, so the error
  // of 30 leads from 128 to 152, just as without the move.
  volume_->SetMicVolume(128 + 25);
  TellError(30);
  EXPECT_EQ(level(), 152) << "a device may round";
  const int resets = agc_->resets;
  // Now the slider is 52 away from the 152 that was set, which counts as a move by the user: the
  // level stays, the measurement starts over, and the error told in this frame is not applied.
  volume_->SetMicVolume(100);
  TellError(30);
  EXPECT_EQ(level(), 100) << "taken as it is";
  EXPECT_EQ(agc_->resets, resets + 1);
  TellError(30);
  EXPECT_GT(level(), 100);
  for (int32_t unusable : {0, -1, 256}) {
    volume_->SetMicVolume(unusable);
    TellError(30);
    EXPECT_EQ(level(), unusable);
  }
}

TEST(Agc, MeasuresHowLoudSpeechIs) {
  const std::vector<int16_t> speech = RecordedSpeech("ru", 10);
  int32_t errors[2] = {};
  for (int quieter : {0, 1}) {
    Agc agc;
    int count = 0, sum = 0;
    for (size_t i = 0; i + 160 <= speech.size(); i += 160) {
      int16_t frame[160];
      // A tenth of the amplitude is 20 dB less, so the error, the gain that is still wanted, must
      // come out about 20 dB larger.
      for (int j = 0; j < 160; ++j) frame[j] = speech[i + j] / (quieter ? 10 : 1);
      agc.Process(frame, 160, 16000);
      int32_t error;
      // Most frames yield no error, as a value comes after about a second of speech.
      if (!agc.GetRmsErrorDb(&error)) continue;
      ++count;
      sum += error;
    }
    ASSERT_GT(count, 3);
    ASSERT_LE(count, 10) << "a second of speech each";
    errors[quieter] = sum / count;
  }
  EXPECT_NEAR(errors[1] - errors[0], 20, 2);

  Agc silent;
  int32_t error;
  const int16_t silence[160] = {};
  for (int i = 0; i < 1000; ++i) {
    silent.Process(silence, 160, 16000);
    ASSERT_FALSE(silent.GetRmsErrorDb(&error));
  }
  EXPECT_EQ(silent.set_target_level_dbfs(0), -1);
  EXPECT_EQ(silent.set_target_level_dbfs(-100), -1);
  EXPECT_EQ(silent.set_target_level_dbfs(-20), 0);
}

}  // namespace
}  // namespace OrvanRTC
