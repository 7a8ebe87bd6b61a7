// Row threads and the loop-filter thread, through all that may happen to an encoder.
#include <gtest/gtest.h>

#include <cstdint>

#include "tools/vp8_judge/session.h"
#include "vp8/encoder/control/frame_driver.h"

namespace OrvanRTC {
namespace {

// Two hundred encoders in turn are opened, fed, made to fail, resized and destroyed, each with
// settings unlike the last one's. The round number picks thread count, mode, noise setting and
// speed, a mix that repeats after twelve rounds. Each session must still code correctly after a
// failure and a change of size.
TEST(Vp8EncoderThreads, SurviveLifeAndDeathOfTheirEncoder) {
  const DrawnClip small("pan", 80, 64), large("pan", 112, 96);
  for (int round = 0; round < 200; ++round) {
    Vp8Settings settings(80, 64);
    settings.flags = round % 2 ? VID_CODEC_STANDARD_MODE : VID_CODEC_FRAME_ID_MODE;
    settings.config.g_threads = 2 + static_cast<uint32_t>(round % 3);
    settings.noise_sensitivity = round % 2;
    settings.cpu_used = -3 - round % 4;
    Vp8Session session(settings);
    vp8_comp& compressor = session.Compressor();
    ASSERT_TRUE(compressor.threads || compressor.common.processor_core_count == 1);
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(session.Code(small.Draw(i)).equal) << round;

    uint8_t room[10];
    vp8_compressed_frame frame;
    const yv12_buffer_config source = *compressor.Source;
    ASSERT_EQ(vp8_receive_raw_frame(&compressor, 0, &source, 0, 1), 0);
    // Ten bytes can't hold the frame, so this call has to fail, and the new configuration below
    // must bring the encoder back.
    ASSERT_EQ(vp8_get_compressed_data(&compressor, &frame, room, room + sizeof(room), false),
              VID_CODEC_CORRUPT_FRAME);

    vid_codec_enc_cfg_t config = session.Config();
    config.g_w = 112;
    config.g_h = 96;
    config.g_threads = 1 + static_cast<uint32_t>(round % 4);
    ASSERT_EQ(session.Configure(config), VID_CODEC_OK);
    for (int i = 0; i < 2; ++i) ASSERT_TRUE(session.Code(large.Draw(i)).equal) << round;
    // The last frame may still be in the filter when the encoder goes.
    session.Code(large.Draw(2), 0, true);
  }
}

}  // namespace
}  // namespace OrvanRTC
