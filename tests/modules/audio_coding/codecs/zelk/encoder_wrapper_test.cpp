// ZELK and DRIM behind the interface that the sending module has for every codec.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "engine_profile/engine_profile.h"
#include "modules/audio_coding/codecs/zelk/zelk.h"
#include "modules/audio_coding/send/codec_database.h"
#include "modules/audio_coding/send/generic_codec.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// Drives the codec through the generic wrapper as a sending module would: the id picks a database
// entry, the entry creates the wrapper, and two blocks of 10 ms go in before each Encode. The
// tests check when a new bit rate takes effect, how pauses are reported, and that the engine
// profile selects the encoder's mode. The timestamp runs on through a restart, and the type of the
// last frame stays readable for the tests.
struct Sender {
  explicit Sender(int codec_id) {
    ACMCodecDB::Codec(codec_id, &params.codec_inst);
    wrapper = ACMCodecDB::CreateCodecInstance(params.codec_inst);
    Restart();
  }
  void Restart() {
    wrapper->DestructEncoder();
    EXPECT_EQ(0, wrapper->InitEncoder(&params, true));
  }

  // One frame; an empty payload of a pause counts as one byte.
  std::vector<uint8_t> Encode(const int16_t* samples) {
    const int block = params.codec_inst.plfreq / 100;
    for (int i = 0; i < 2; ++i, timestamp += block) {
      EXPECT_EQ(0, wrapper->Add10MsData(timestamp, samples + i * block, block, 1));
    }
    std::vector<uint8_t> payload(kMaxPayloadBytes);
    uint32_t encoded_timestamp;
    // A negative result becomes 0 and so an empty payload, because resize would read it as a huge
    // unsigned size.
    payload.resize(std::max(0, wrapper->Encode(payload.data(), &encoded_timestamp, &type)));
    return payload;
  }

  ACMCodecParams params;
  std::unique_ptr<ACMGenericCodec> wrapper;
  uint32_t timestamp = 0;
  AudioEncodingType type = kNotEncoded;
};

TEST(ZelkWrapperTest, NewBitRateWaitsForTheNextEncoder) {
  const std::vector<int16_t> speech = RecordedSpeech("fr", 5);
  Sender sender(17);
  const auto mean_bytes = [&] {
    size_t bytes = 0;
    for (int f = 0; f < 200; ++f) bytes += sender.Encode(&speech[f * 320]).size();
    return bytes / 200;
  };
  EXPECT_EQ(-1, sender.wrapper->SetBitRate(7999));
  EXPECT_EQ(-1, sender.wrapper->SetBitRate(40001));
  EXPECT_EQ(0, sender.wrapper->SetBitRate(40000));
  // At 50 frames a second 35 bytes are 14000 bit/s, so the running encoder has not taken up the
  // 40000 accepted above. Both means start from the same speech, which makes them comparable.
  EXPECT_LT(mean_bytes(), 35u);
  sender.Restart();
  EXPECT_GT(mean_bytes(), 45u);
}

TEST(ZelkWrapperTest, ReportsPausesAndTheirRefreshes) {
  const std::vector<int16_t> silence(640);
  Sender sender(18);
  bool dtx = true;
  bool vad = false;
  int32_t mode = 0;
  ASSERT_EQ(0, sender.wrapper->SetVAD(&dtx, &vad, &mode));
  EXPECT_TRUE(dtx);
  EXPECT_FALSE(vad);
  for (int frame = 1; frame <= 47; ++frame) {
    const size_t bytes = sender.Encode(silence.data()).size();
    // Five frames are coded in full, then every 21st is a refresh: 26 - 5 = 21 and 47 - 5 = 42
    // give state 2, the other pause frames state 1.
    const int state = frame <= 5 ? 0 : (frame - 5) % 21 == 0 ? 2 : 1;
    EXPECT_EQ(state, sender.wrapper->DtxState()) << "frame " << frame;
    EXPECT_EQ(state == 1, bytes == 1 && sender.type == kNotEncoded) << "frame " << frame;
  }
}

TEST(ZelkWrapperTest, WeakProcessorsGetTheCheapMode) {
  const std::vector<int16_t> speech = RecordedSpeech("fr", 2);
  for (int low_cpu : {0, 1}) {
    // The profile must be set before Sender initialises its encoder, while the reference encoder
    // gets the mode as an argument.
    SetChatEngineProfile(low_cpu ? R"({"audioEngine":{"cpuPower":1}})" : "{}");
    Sender sender(17);
    ZelkEncoderInstance* expected = nullptr;
    ASSERT_EQ(0, Zelk_CreateEncoder(&expected, 16000, 9600, low_cpu));
    for (size_t at = 0; at + 320 <= speech.size(); at += 320) {
      std::vector<uint8_t> payload(1300);
      int16_t refresh;
      payload.resize(Zelk_Encode(expected, &speech[at], 320, 1300, payload.data(), &refresh));
      ASSERT_EQ(payload, sender.Encode(&speech[at])) << at;
    }
    Zelk_FreeEncoder(expected);
  }
  SetChatEngineProfile("{}");
}

}  // namespace
}  // namespace OrvanRTC
