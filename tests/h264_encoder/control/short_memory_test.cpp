// Each request for memory is refused in its turn: an encoder doesn't open, or a picture is lost,
// and whatever comes next works.
#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "h264_encoder/control/encoder.h"
#include "h264_encoder/control/instance.h"
#include "tests/short_memory.h"
#include "tools/h264_judge/records.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

// Lets one more request through at each attempt until opening succeeds with none refused, so that
// every request made on the way has been the first to fail once.
TEST(H264ShortMemory, AnEncoderOpensOrSaysThatItDoesNot) {
  h264enc_settings_t settings = {};
  settings.i_usage = kH264UsageCall;
  settings.i_ladder_width[0] = 96;
  settings.i_ladder_height[0] = 64;
  settings.f_max_fps = 15;
  settings.i_qp_max = 51;
  int attempts = 0;
  bool refused = true;
  do {
    h264enc_t* enc = nullptr;
    ShortMemory::RefuseAfter(attempts++);
    const int result = h264enc_open(&enc, &settings);
    // Refusal ends before anything is checked, since the assertions may need memory themselves.
    refused = ShortMemory::End();
    ASSERT_EQ(result, refused ? -1 : 0) << attempts;
    // Closing follows a failed opening as well, so it has to cope with whatever was left in enc.
    h264enc_close(enc);
  } while (refused);
  // The last attempt is the one without a refusal, so more than ten attempts mean at least ten
  // refusals were really tried.
  EXPECT_GT(attempts, 10);

  // What a film's first pass keeps beside it.
  const std::string notes = testing::TempDir() + "h264_short_memory_" + std::to_string(getpid());
  // The process number in the name keeps test runs beside each other from sharing files.
  h264_param_t param = PlainRecordOfB(96, 64);
  param.rc.b_stat_write = 1;
  param.rc.psz_stat_out = notes.c_str();
  param.rc.psz_zones = "0,3,q=20/4,5,b=0.5,me=umh";
  attempts = 0;
  do {
    ShortMemory::RefuseAfter(attempts++);
    h264_t* const h = h264_encoder_open(param);
    refused = ShortMemory::End();
    ASSERT_EQ(h == nullptr, refused) << attempts;
    if (h) h264_encoder_close(h);
  } while (refused);
  // Refused openings may leave some of these files behind; removing one that doesn't exist is no
  // error.
  for (const char* const suffix : {"", ".temp", ".mbtree", ".mbtree.temp"})
    std::filesystem::remove(notes + suffix);
}

TEST(H264ShortMemory, APictureIsLostAndTheNextOneComes) {
  for (const int usage : {kH264UsageCall, kH264UsageBroadcast}) {
    H264Trial trial;
    trial.usage = usage;
    trial.width = 96;
    trial.height = 64;
    const DrawnClip clip("noise", trial.width, trial.height);
    for (int attempt = 0; attempt < 12; ++attempt) {
      h264enc_t* const enc = OpenForTrial(trial);
      enc->enc->param.ext.settings.b_pre_denoise = 1;
      for (int i = 0; i < 20; ++i) {
        const DrawnPicture source = clip.Draw(i);
        const h264enc_image_t image = ImageOf(source);
        PassTime(70);
        const uint8_t* data = nullptr;
        // Set anew for each picture. The first picture may need more requests than later ones, so
        // the same attempt can refuse one picture and let the next through.
        ShortMemory::RefuseAfter(attempt);
        const int size = h264enc_encode(enc, image, &data);
        if (!ShortMemory::End()) {
          EXPECT_GT(size, 0) << i;
          // The picture needed no more requests than were allowed, so nothing was lost and there
          // is nothing to repeat.
          continue;
        }
        EXPECT_EQ(size, -1) << i;
        PassTime(70);
        // The same image goes in again, now with memory to be had, and has to give a picture on
        // the same instance.
        EXPECT_GT(h264enc_encode(enc, image, &data), 0) << i;
      }
      h264enc_close(enc);
    }
  }
}

TEST(H264ShortMemory, AKeyPictureThatWasAskedForComesAfterALostOne) {
  H264Trial trial;
  trial.width = 96;
  trial.height = 64;
  const DrawnClip clip("noise", trial.width, trial.height);
  h264enc_t* const enc = OpenForTrial(trial);
  int picture = 0;
  const auto code = [&](bool short_of_memory = false) {
    const DrawnPicture source = clip.Draw(picture++);
    const uint8_t* data = nullptr;
    PassTime(70);
    // Comes after the picture is drawn, so that the first request refused is one of the encoder's.
    if (short_of_memory) ShortMemory::RefuseAfter(0);
    const int size = h264enc_encode(enc, ImageOf(source), &data);
    // End is called only if refusal was switched on, and it must then say that a request was
    // really refused.
    EXPECT_TRUE(!short_of_memory || ShortMemory::End());
    return size;
  };
  code();
  // The first value is the count, ids follow from 1 and their statuses from 33: one report, saying
  // that picture 0 arrived.
  int first_is_confirmed[65] = {1, 0};
  first_is_confirmed[33] = 1;
  h264enc_control(enc, kH264Acknowledge, 0, first_is_confirmed);
  while (picture < 10) code();  // the spare frames are used up
  // Type 3 is what an ordinary picture has here. Without this check, the 2 expected at the end
  // would prove nothing.
  ASSERT_EQ(h264enc_query(enc, kH264QueryFrameType), 3);
  h264enc_control(enc, kH264RequestKeyFrame, 1, nullptr);
  // The lost picture must not use up the request; the key picture is still owed to the next call.
  EXPECT_EQ(code(true), -1);
  EXPECT_GT(code(), 0);
  EXPECT_EQ(h264enc_query(enc, kH264QueryFrameType), 2);
  h264enc_close(enc);
}

}  // namespace
}  // namespace OrvanRTC
