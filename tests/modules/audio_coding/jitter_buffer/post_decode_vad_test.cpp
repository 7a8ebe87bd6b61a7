#include "modules/audio_coding/jitter_buffer/post_decode_vad.h"

#include <gtest/gtest.h>

#include "common_audio/signal_processing/signal_processing.h"
#include "tests/modules/audio_coding/jitter_buffer/test_signals.h"

namespace OrvanRTC {
namespace {

TEST(PostDecodeVad, ClassifiesBlocksOfAnyLength) {
  SplInit();
  PostDecodeVad vad;
  const std::vector<int16_t> voice = Vowel(16000, 130, 32000);
  const std::vector<int16_t> silence(960);
  vad.Update(silence.data(), 960, AudioDecoder::kSpeech, false, 16000);
  EXPECT_TRUE(vad.active_speech());  // not enabled: no verdict

  vad.Enable();
  ASSERT_TRUE(vad.running());
  for (int i = 0; i < 100; ++i) {
    vad.Update(silence.data(), 160, AudioDecoder::kSpeech, false, 16000);
  }
  EXPECT_EQ(vad.activity_class(), PostDecodeVad::kNoSpeech);
  for (const int length : {160, 320, 480, 960}) {
    vad.Update(&voice[length], length, AudioDecoder::kSpeech, false, 16000);
    EXPECT_TRUE(vad.active_speech()) << length;
    EXPECT_EQ(vad.activity_class(), PostDecodeVad::kNormalSpeech);
  }
  // Too short for the detector: nothing in it is speech.
  vad.Update(voice.data(), 159, AudioDecoder::kSpeech, false, 16000);
  EXPECT_EQ(vad.activity_class(), PostDecodeVad::kNoSpeech);
  // A noise description says nothing about the level, an empty block resets the class.
  vad.Update(nullptr, 0, AudioDecoder::kSpeech, false, 16000);
  EXPECT_EQ(vad.activity_class(), PostDecodeVad::kNormalSpeech);
  vad.Disable();
  vad.Update(silence.data(), 960, AudioDecoder::kSpeech, false, 16000);
  EXPECT_EQ(vad.activity_class(), PostDecodeVad::kNormalSpeech);
}

}  // namespace
}  // namespace OrvanRTC
