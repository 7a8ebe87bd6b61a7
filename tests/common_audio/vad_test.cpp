/*
 * Tests the voice detector on recorded speech: with noise around it, at the supported rates and
 * frame lengths, and in the frames just after speech ends. The detector adapts as it runs, so its
 * frames must come in order and each measurement starts with a new one. Results are 1 for speech,
 * 0 for none and -1 for an error, and the tests add them up to count frames.
 */
#include "common_audio/vad/vad.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "common/numbers.h"
#include "common_audio/resampler/push_resampler.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// Owns a detector that is ready to use: mode and frames are accepted only after the
// initialization. The constructor uses EXPECT because ASSERT returns from the function, which a
// constructor does not allow.
struct Vad {
  explicit Vad(int mode) {
    EXPECT_EQ(0, RtcVad_Create(&handle));
    EXPECT_EQ(0, RtcVad_Init(handle));
    EXPECT_EQ(0, RtcVad_SetMode(handle, mode));
  }
  ~Vad() { RtcVad_Free(handle); }
  VadInst* handle = nullptr;
};

// Speech over white noise and the noise alone in turns of 3 s: what an energy threshold fails at.
TEST(Vad, FindsSpeechInNoise) {
  constexpr int kFrame = 160;
  constexpr int kTurn = 300;  // frames
  const std::vector<int16_t> speech = RecordedSpeech("en", 60);
  // Each speech frame is matched by one of noise alone, hence twice the count, cut to whole turns:
  // 960000 samples give 12000 frames.
  const int frames = 2 * static_cast<int>(speech.size()) / kFrame / kTurn * kTurn;
  for (int mode = 0; mode < 4; ++mode) {
    Vad vad(mode);
    uint32_t seed = 1;
    int spoken = 0, found = 0, silent = 0, mistaken = 0;
    for (int frame = 0; frame < frames; ++frame) {
      const bool speaking = frame / kTurn % 2 == 0;
      // Position in the recording, which stands still during noise turns: frame 650 is in turn 2
      // and takes speech frame 350.
      const int index = frame / kTurn / 2 * kTurn + frame % kTurn;
      // An odd number of turns can reach past the recording: 450 speech frames give three turns,
      // and the third would need 600.
      if ((index + 1) * kFrame > static_cast<int>(speech.size())) break;
      int16_t block[kFrame];
      double energy = 0;
      for (int i = 0; i < kFrame; ++i) {
        const int voice = speaking ? speech[index * kFrame + i] : 0;
        energy += voice * voice;
        block[i] = SaturateToInt16(voice + (SplRandUniform(&seed) >> 8) - 64);
      }
      const int result = RtcVad_Process(vad.handle, 16000, block, kFrame);
      // Pauses within the speech are not held against the detector; the level is taken before the
      // noise is added.
      if (std::sqrt(energy / kFrame) > 300) {
        ++spoken;
        found += result;
      }
      // The first half second after speech is left out, as the detector holds on for a while.
      if (!speaking && frame % kTurn >= 50) {
        ++silent;
        mistaken += result;
      }
    }
    EXPECT_GT(spoken, 1000);
    EXPECT_GE(found, 0.98 * spoken) << "mode " << mode;
    EXPECT_LT(mistaken, 0.02 * silent) << "mode " << mode;
  }
}

// The same speech is found at every rate and frame length.
TEST(Vad, RatesAndFrameLengths) {
  const std::vector<int16_t> speech = RecordedSpeech("it", 12);
  // A multiple of 6 divides evenly into frames of one, two and three blocks.
  const int blocks = static_cast<int>(speech.size()) / 160 / 6 * 6;
  double expected = 0;
  for (int rate : {8000, 16000, 32000, 48000}) {
    PushResampler resampler;
    std::vector<int16_t> samples(blocks * rate / 100);
    for (int i = 0; i < blocks; ++i) {
      ASSERT_EQ(rate / 100, Resample(&speech[160 * i], 160, 1, 16000, &samples[i * rate / 100],
                                     rate / 100, 1, rate, &resampler));
    }
    for (int length : {1, 2, 3}) {
      Vad vad(2);
      int found = 0;
      for (int i = 0; i < blocks; i += length) {
        const int result =
            RtcVad_Process(vad.handle, rate, &samples[i * rate / 100], length * rate / 100);
        ASSERT_GE(result, 0);
        // Counted in blocks of 10 ms, so that the frame lengths compare.
        found += result * length;
      }
      // The first run, 8 kHz with 10 ms frames, sets the measure for the others.
      if (expected == 0) expected = found;
      EXPECT_NEAR(expected, found, 0.1 * blocks) << rate << " Hz, " << length << "0 ms";
    }
  }
  EXPECT_GT(expected, 0.5 * blocks);
}

TEST(Vad, HangsOverAfterSpeech) {
  const std::vector<int16_t> speech = RecordedSpeech("en", 3);
  const std::vector<int16_t> zeros(480);
  // The search stops short of the end, so that a whole frame can be read from the peak it finds.
  const auto loudest = std::max_element(speech.begin(), speech.end() - 8 * 480);
  // The first silent frame still holds the filters' ringing and counts as speech.
  const struct {
    int burst;  // frames of 30 ms
    int after;
  } cases[] = {{5, 1 + 3}, {6, 1 + 5}};
  // One loud frame is repeated as the burst. The hold after it grows with its length: 3 frames
  // after 5, and 5 after 6, besides the ringing one.
  for (const auto& c : cases) {
    Vad vad(0);
    for (int i = 0; i < c.burst; ++i) {
      ASSERT_EQ(1, RtcVad_Process(vad.handle, 16000, &*loudest, 480));
    }
    int after = 0;
    while (RtcVad_Process(vad.handle, 16000, zeros.data(), 480) == 1) ++after;
    EXPECT_EQ(c.after, after) << "after " << c.burst;
  }
}

TEST(Vad, Errors) {
  VadInst* handle = nullptr;
  const std::vector<int16_t> frame(480);
  EXPECT_EQ(-1, RtcVad_Create(nullptr));
  ASSERT_EQ(0, RtcVad_Create(&handle));
  // Neither a frame nor a mode is accepted before the initialization.
  EXPECT_EQ(-1, RtcVad_Process(handle, 8000, frame.data(), 80));
  EXPECT_EQ(-1, RtcVad_SetMode(handle, 1));
  ASSERT_EQ(0, RtcVad_Init(handle));
  EXPECT_EQ(-1, RtcVad_SetMode(handle, 4));
  EXPECT_EQ(-1, RtcVad_SetMode(handle, -1));
  // At 16 kHz a frame is 160, 320 or 480 samples, so 300 is refused.
  EXPECT_EQ(-1, RtcVad_Process(handle, 16000, frame.data(), 300));
  EXPECT_EQ(-1, RtcVad_Process(handle, 44100, frame.data(), 441));
  EXPECT_EQ(-1, RtcVad_Process(handle, 16000, nullptr, 160));
  EXPECT_EQ(0, RtcVad_Process(handle, 16000, frame.data(), 160));
  EXPECT_EQ(0, RtcVad_Free(handle));
  EXPECT_EQ(-1, RtcVad_Free(nullptr));
}

}  // namespace
}  // namespace OrvanRTC
