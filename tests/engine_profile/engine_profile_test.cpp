// The JSON node's merge and conversions, and the profile under concurrent changes.
#include "engine_profile/engine_profile.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace OrvanRTC {
namespace {

// Objects merge at every depth and arrays are appended to, but an empty object or array replaces
// what was there, as does a value of another type. Names match regardless of case and take the
// spelling of the source. A source that doesn't parse or isn't an object changes nothing, and new
// members go to the end.
TEST(JsonNode, MergesMemberByMember) {
  struct {
    const char *target, *source, *merged;
  } cases[] = {
      {R"({"a":{"codec":"x"}})", R"({"a":{"appMode":4}})", R"({"a":{"codec":"x","appMode":4}})"},
      {R"({"a":{"appMode":4}})", R"({"a":{"appMode":5}})", R"({"a":{"appMode":5}})"},
      {R"({"a":{"codec":"x"}})", R"({"a":7})", R"({"a":7})"},
      {R"({"a":7})", R"({"a":{"b":1}})", R"({"a":{"b":1}})"},
      {R"({"a":[1,2]})", R"({"a":[3]})", R"({"a":[1,2,3]})"},
      {R"({"a":[1,2]})", R"({"a":[]})", R"({"a":[]})"},
      {R"({"a":{"b":1}})", R"({"a":{}})", R"({"a":{}})"},
      {R"({"a":{"b":{"c":1},"d":2}})", R"({"e":3,"a":{"b":{"f":4}}})",
       R"({"a":{"b":{"c":1,"f":4},"d":2},"e":3})"},
      {R"({"Codec":"x"})", R"({"codec":"y"})", R"({"codec":"y"})"},
      {R"({"a":1})", R"({"a":on})", R"({"a":1})"},
      {R"({"a":1})", R"([2])", R"({"a":1})"},
      {"", R"({"a":1})", R"({"a":1})"},
  };
  for (const auto& c : cases) {
    JsonNode node(c.target);
    node.MergeText(c.source);
    EXPECT_EQ(node.ToString(false), c.merged) << c.target << " + " << c.source;
  }
}

TEST(JsonNode, ConvertsWithoutLeavingTheRange) {
  JsonNode node(R"({"small":2.9,"huge":1e999,"low":-1e999,"two32":4294967296,"uid":4294967295,
                    "minus":-1,"zero":0,"text":"1","list":["x",2]})");
  // Fractions are cut off, and numbers beyond the range stop at its ends: 1e999 becomes INT32_MAX
  // or INT64_MAX.
  EXPECT_EQ(node.GetInt("small", 0), 2);
  EXPECT_EQ(node.GetInt("huge", 0), INT32_MAX);
  EXPECT_EQ(node.GetInt64("huge", 0), INT64_MAX);
  EXPECT_EQ(node.GetInt64("low", 0), INT64_MIN);
  EXPECT_EQ(node.GetInt64("two32", 0), int64_t{1} << 32);
  uint32_t uid = 0;
  EXPECT_TRUE(node.TryGetUInt("uid", &uid));
  EXPECT_EQ(uid, 4294967295u);
  // Here -1 isn't held at 0 but wraps to 2^32 - 1, and the call still succeeds.
  EXPECT_TRUE(node.TryGetUInt("minus", &uid));
  EXPECT_EQ(uid, 4294967295u);
  EXPECT_TRUE(node.GetBool("zero", true)) << "a number is no bool";
  EXPECT_EQ(node.GetInt("text", 5), 5);
  JsonNode list = node.GetArray("list");
  EXPECT_STREQ(list.GetStringAt(0, "-"), "x");
  EXPECT_STREQ(list.GetStringAt(1, "-"), "-") << "an element of another type";
  // A wrong type and an index behind the end both give the caller's default.
  EXPECT_EQ(list.GetIntAt(0, 7), 7);
  EXPECT_EQ(list.GetIntAt(9, 7), 7);
}

TEST(EngineProfile, FindsTheDeviceWithTheLongestMatch) {
  EXPECT_NE(strstr(FindDeviceProfile("Windows 10"), "3000"), nullptr);
  EXPECT_NE(strstr(FindDeviceProfile("Microsoft Corporation/Surface Pro"), "3003"), nullptr);
  EXPECT_EQ(FindDeviceProfile("microsoft corporation/surface"), nullptr);
  // An empty name and a null one are valid questions that match nothing.
  EXPECT_EQ(FindDeviceProfile(""), nullptr);
  EXPECT_EQ(FindDeviceProfile(nullptr), nullptr);
}

TEST(EngineProfile, KeepsTheFastSettingsUpToDate) {
  SetChatEngineProfile(R"({"audioEngine":{"audioSampleRate":16000,"zuapp":true}})");
  EXPECT_EQ(ProfileAudioSampleRate(), 16000);
  EXPECT_TRUE(ProfileIsZuapp());
  // The merge names only the sample rate, and the value read through the fast getter has to follow
  // at once.
  MergeChatEngineProfile(R"({"audioEngine":{"audioSampleRate":32000}})");
  EXPECT_EQ(ProfileAudioSampleRate(), 32000);
  // The quote would end a JSON string if it went in unescaped. The next call must still be able to
  // replace the value.
  SetProfile("codec", "a\"b");
  SetProfile("codec", "SILK");
  EXPECT_EQ(ProfileString("codec", ""), "SILK");
  // Setting replaces the whole profile, so text that doesn't parse leaves the defaults 0 and
  // false. Merging such text into a JsonNode keeps the old content instead.
  SetChatEngineProfile("not JSON");
  EXPECT_EQ(ProfileAudioSampleRate(), 0);
  EXPECT_FALSE(ProfileIsZuapp());
}

TEST(EngineProfile, BearsReadersWhileItChanges) {
  std::atomic<bool> stop{false};
  std::vector<std::thread> readers;
  for (int i = 0; i < 3; ++i) {
    // The readers may look before the first reset below, so the profile that earlier tests leave
    // must not hold any other codec.
    readers.emplace_back([&] {
      while (!stop) {
        std::string codec = ProfileString("codec", "none");
        EXPECT_TRUE(codec == "none" || codec == "DRIM" || codec == "SILKWB") << codec;
      }
    });
  }
  // Each pass goes from no codec to DRIM to SILKWB. Those are the three answers a reader may get;
  // anything else would be a half written value.
  for (int i = 0; i < 3000; ++i) {
    SetChatEngineProfile(nullptr);
    MergeChatEngineProfile(R"({"audioEngine":{"codec":"DRIM"}})");
    SetProfile("codec", "SILKWB");
  }
  // Has to come before the joins, or the readers would loop forever.
  stop = true;
  for (std::thread& reader : readers) reader.join();
}

}  // namespace
}  // namespace OrvanRTC
