// Damaged profile texts: the settings behind them can still be read and changed.
#include <gtest/gtest.h>

#include <random>
#include <string>

#include "damaged.h"
#include "engine_profile/engine_profile.h"
#include "fuzz_setting.h"

namespace OrvanRTC {
namespace {

// Damages one of three texts, applies it to the profile and checks two things: the sample rate
// reads as 0 or lies from 8000 to 48000, and a codec written by SetProfile reads back unchanged.
TEST(ProfileFuzz, ADamagedTextLeavesAUsableProfile) {
  const std::string texts[] = {
      R"({"audioEngine":{"codec":"OPUS","applicationMode":1,"aecOn":false,"list":[1,[2,{"a":null}]]}})",
      R"({"audioEngine":{"audioSampleRate":1.6e4,"codec":"\ud83d\ude00\u0000x","Codec":{}},"b":-0.0})",
      std::string(3000, '[') + std::string(3000, ']'),
  };
  std::mt19937 random(static_cast<uint32_t>(FuzzSetting("FUZZ_SEED", 1)));
  for (uint64_t i = FuzzSetting("FUZZ_PAYLOADS", 20000); i > 0; --i) {
    const std::string& good = texts[random() % std::size(texts)];
    const Payload bytes = Damaged({good.begin(), good.end()}, random);
    const std::string text(bytes.begin(), bytes.end());
    // Half of the rounds set the text first and then merge it into itself; the others merge it
    // into what earlier rounds left behind.
    if (random() % 2 == 0) SetChatEngineProfile(text.c_str());
    MergeChatEngineProfile(text.c_str());

    const int32_t rate = ProfileAudioSampleRate();
    ASSERT_TRUE(rate == 0 || (rate >= 8000 && rate <= 48000)) << text;
    SetProfile("codec", "SILKWB");
    ASSERT_EQ(ProfileString("codec", ""), "SILKWB") << text;
  }
  SetChatEngineProfile(nullptr);
}

}  // namespace
}  // namespace OrvanRTC
