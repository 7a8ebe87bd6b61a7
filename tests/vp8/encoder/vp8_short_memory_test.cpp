// Each request for memory is refused in its turn: a codec doesn't open, does with fewer threads, or
// loses a picture, and whatever comes next works.
#include <gtest/gtest.h>

#include <cstdint>
#include <vector>

#include "tests/short_memory.h"
#include "tools/vp8_judge/session.h"
#include "vp8/decoder/vp8_dx.h"

namespace OrvanRTC {
namespace {

// An operation is repeated with the refused memory request moved one further each time, until a
// round ends with nothing refused. RefuseAfter opens each such stretch, and End closes it and
// tells whether a request was refused, so the checks that follow run with memory as usual. Success
// is accepted even after a refusal, but an error only with one.
TEST(Vp8ShortMemory, AnEncoderOpensOrSaysThatItDoesNot) {
  const DrawnClip clip("pan", 96, 64);
  Vp8Settings settings(96, 64);
  settings.config.g_threads = 3;
  int attempts = 0;
  bool refused = true;
  for (; refused; ++attempts) {
    vid_codec_ctx_t encoder;
    ShortMemory::RefuseAfter(attempts);
    const vid_codec_err_t result =
        vid_codec_enc_init(&encoder, vid_codec_vp8_cx(), &settings.config, VID_CODEC_FRAME_ID_MODE);
    refused = ShortMemory::End();
    ASSERT_TRUE(result == VID_CODEC_OK || (refused && result == VID_CODEC_MEM_ERROR)) << attempts;
    if (result == VID_CODEC_OK) {
      EXPECT_EQ(vid_codec_destroy(&encoder), VID_CODEC_OK);
    }
  }
  // The last round is the one without a refusal, so more than 20 rounds means that at least 20
  // were refused something.
  EXPECT_GT(attempts, 20);
}

TEST(Vp8ShortMemory, APictureIsLostAndTheNextOneComes) {
  for (const uint32_t threads : {1u, 3u}) {
    Vp8Settings settings(96, 64);
    settings.config.g_threads = settings.decoder_threads = threads;
    settings.token_partitions = 2;
    settings.noise_sensitivity = 1;
    Vp8Session session(settings);
    int picture = 0;
    bool refused = true;
    // A new size asks for most of it anew.
    for (int attempt = 0; refused; ++attempt) {
      vid_codec_enc_cfg_t config = session.Config();
      // Attempt 0 goes from 96 to 400, attempt 1 back to 96 and so on, so the first Configure of
      // each round changes the size.
      config.g_w = attempt % 2 ? 96 : 400;
      const DrawnClip clip("pan", static_cast<int>(config.g_w), 64);
      const DrawnPicture source = clip.Draw(picture++);
      ShortMemory::RefuseAfter(attempt);
      const vid_codec_err_t result = session.Configure(config);
      refused = ShortMemory::End();
      ASSERT_TRUE(result == VID_CODEC_OK || (refused && result == VID_CODEC_MEM_ERROR)) << attempt;
      if (result != VID_CODEC_OK) {
        // After a failed change the encoder must turn pictures away until the same configuration
        // has gone through.
        EXPECT_NE(session.Code(source).result, VID_CODEC_OK) << attempt;
        ASSERT_EQ(session.Configure(config), VID_CODEC_OK) << attempt;
      }
      EXPECT_TRUE(session.Code(source).equal) << attempt;
    }
  }
}

TEST(Vp8ShortMemory, ADecoderTakesTheNextKeyFrame) {
  Vp8Settings settings(96, 64);
  settings.token_partitions = 2;
  Vp8Session session(settings);
  const std::vector<uint8_t> key_frame = session.Code(DrawnClip("pan", 96, 64).Draw(0)).bytes;
  bool refused = true;
  for (int attempt = 0; refused; ++attempt) {
    vid_codec_ctx_t decoder;
    const vid_codec_dec_cfg_t config = {3, 0, 0};
    ASSERT_EQ(vid_codec_dec_init(&decoder, vid_codec_vp8_dx(), &config, VID_CODEC_STANDARD_MODE),
              VID_CODEC_OK);
    // Opening the decoder stays outside the stretch, so the count covers only what the first
    // decode call asks for.
    ShortMemory::RefuseAfter(attempt);
    const vid_codec_err_t result =
        vid_codec_decode(&decoder, key_frame.data(), key_frame.size(), nullptr, 0);
    refused = ShortMemory::End();
    EXPECT_TRUE(refused || result == VID_CODEC_OK) << attempt;
    // Without the decoder itself there is nothing to go on with.
    if (result != VID_CODEC_OK) {
      // The same key frame goes to the same decoder again, which must recover without being
      // reopened.
      EXPECT_EQ(vid_codec_decode(&decoder, key_frame.data(), key_frame.size(), nullptr, 0),
                VID_CODEC_OK)
          << attempt;
    }
    vid_codec_destroy(&decoder);
  }
}

}  // namespace
}  // namespace OrvanRTC
