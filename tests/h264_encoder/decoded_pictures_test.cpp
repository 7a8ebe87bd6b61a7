// A decoder that knows nothing of this encoder shows exactly the pictures that the encoder goes on
// predicting from.
#include <gtest/gtest.h>

#include <cstdint>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "h264_encoder/kernels/cpu_flags.h"
#include "tools/h264_judge/decoder.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

struct Case {
  const char* clip;
  int usage;
  int level;
  int width;
  int height;
  int qp;  // 0: free
  int pictures = 100;
};

// Judge encodes each clip, decodes the stream and counts the pictures that come out wrong or not
// at all. The cases mix usage, speed level, size and quantiser rather than trying every
// combination.
TEST(H264DecodedPictures, EqualTheReconstruction) {
  // Several sizes don't divide by 16: 84 takes six macroblocks, which cover 96 columns, and 360
  // takes 23 rows of them, which cover 368. Cropping and padding are thus tested along with the
  // rest.
  const Case cases[] = {
      // Noise finds what is wrong in any corner of prediction and residual.
      {"noise", 257, 1, 84, 48, 0},      {"noise", 257, 2, 84, 48, 10},
      {"noise", 257, 3, 84, 48, 26},     {"noise", 258, 1, 84, 48, 10},
      {"noise", 258, 2, 84, 48, 26},     {"noise", 258, 3, 84, 48, 0},
      {"noise", 513, 1, 84, 48, 26},     {"noise", 513, 2, 84, 48, 0},
      {"noise", 513, 3, 84, 48, 10},     {"pan", 257, 3, 640, 360, 0, 40},
      {"pan", 513, 2, 48, 64, 40},       {"fade", 258, 3, 84, 48, 26},  // weighted
      {"fade", 257, 1, 640, 360, 0, 40}, {"fade", 513, 3, 16, 16, 10},
      {"cut", 257, 2, 48, 64, 0},        {"cut", 258, 1, 640, 360, 40, 40},
      {"still", 257, 3, 16, 16, 0},      {"still", 513, 1, 640, 360, 26, 20},
      {"black", 258, 2, 16, 16, 10},     {"black", 513, 3, 84, 48, 0},
      {"noise", 257, 0, 84, 48, 10},     {"noise", 258, 0, 84, 48, 26},
      {"pan", 513, 0, 640, 360, 0, 40},  {"fade", 257, 0, 48, 64, 40},
      {"noise", 257, 4, 84, 48, 26},     {"pan", 258, 4, 640, 360, 0, 40},
      {"cut", 513, 4, 84, 48, 10},       {"fade", 257, 4, 16, 16, 0},
      {"noise", 257, 5, 84, 48, 26},     {"noise", 258, 5, 84, 48, 10, 40},
      {"pan", 513, 5, 84, 48, 40},       {"fade", 257, 5, 48, 64, 0},
      {"cut", 258, 5, 16, 16, 10},       {"pan", 257, 5, 640, 360, 0, 5},
      {"pan", 257, 3, 1280, 720, 0, 6},  {"noise", 258, 2, 1280, 720, 40, 12},
  };
  for (const Case& c : cases) {
    const H264Verdict verdict = Judge({.clip = c.clip,
                                       .width = c.width,
                                       .height = c.height,
                                       .pictures = c.pictures,
                                       .usage = c.usage,
                                       .speed_level = c.level,
                                       .qp = c.qp});
    // Set after Judge has run, so it names the case for the expectations that follow.
    SCOPED_TRACE(std::string(c.clip) + " " + std::to_string(c.usage) + " level " +
                 std::to_string(c.level) + " " + std::to_string(c.width));
    // Every picture has to be coded, otherwise an empty stream would pass the two checks below.
    EXPECT_EQ(verdict.coded, c.pictures);
    EXPECT_EQ(verdict.undecoded, 0);
    EXPECT_EQ(verdict.different, 0);
  }
}

TEST(H264DecodedPictures, SurviveAnyOrderOfSpeeds) {
  for (const int usage : {257, 258, 513}) {
    // With any_speed the level isn't fixed for the run, so state left by one speed is met by
    // another.
    const H264Verdict verdict = Judge({.clip = "pan",
                                       .width = 84,
                                       .height = 48,
                                       .pictures = 600,
                                       .usage = usage,
                                       .any_speed = true});
    EXPECT_EQ(verdict.coded, 600);
    EXPECT_EQ(verdict.undecoded, 0);
    EXPECT_EQ(verdict.different, 0);
  }
}

// Noise behind a still scene takes more than anybody expected.
TEST(H264DecodedPictures, SurviveRowsCodedAgain) {
  const H264Verdict verdict =
      Judge({.clip = "noise", .width = 320, .height = 240, .pictures = 30, .usage = 258});
  // Shows that rows were really coded again; without it the test could pass and say nothing about
  // that path.
  EXPECT_GT(verdict.rows_again, 0);
  EXPECT_EQ(verdict.undecoded, 0);
  EXPECT_EQ(verdict.different, 0);
}

using Unit = std::vector<uint8_t>;

// Gives the coded bytes picture by picture, so that tests can drop some of them or compare them
// whole.
std::vector<Unit> Encode(const H264Trial& trial) {
  H264Trial noted = trial;
  // Only the bytes are wanted, so the decoding that Judge would do is left out.
  noted.decode = false;
  std::vector<Unit> units;
  noted.on_picture = [&units](const h264enc_t&, std::span<const uint8_t> unit) {
    // A span doesn't own its bytes, so they are copied while the callback runs.
    units.emplace_back(unit.begin(), unit.end());
  };
  Judge(noted);
  return units;
}

// One decoder gets every picture and sets what is right; the other misses about half of them at
// random. Where both decode a picture they must agree, which holds only if nothing that was
// dropped is needed.
TEST(H264DecodedPictures, OfABroadcastDontNeedEachOther) {
  const H264Trial trial = {.clip = "pan", .width = 84, .height = 48, .usage = kH264UsageBroadcast};
  const std::vector<Unit> units = Encode(trial);
  // One unit for each picture, so the index below is also the place of the picture in its group of
  // twelve.
  ASSERT_EQ(units.size(), 100u);
  H264Decoder all;
  H264Decoder some;
  // A fixed seed drops the same pictures in every run.
  std::mt19937 random(1);
  for (size_t i = 0; i < units.size(); ++i) {
    DrawnPicture expected;
    ASSERT_TRUE(all.Decode(units[i], &expected));
    // Pictures 0, 12, 24 and so on always go through, and no random number is drawn for them. Each
    // of the others is dropped on an odd number.
    if (i % 12 != 0 && random() % 2) continue;
    DrawnPicture shown;
    ASSERT_TRUE(some.Decode(units[i], &shown)) << i;
    EXPECT_TRUE(shown == expected) << i;
  }
}

// For each level, one encoding with all processor features allowed sets the bytes. Two threads
// running together and then four narrower feature masks must give the same.
TEST(H264DecodedPictures, AreTheSameBytesOnEveryProcessorAndThread) {
  H264Trial trial = {.clip = "pan", .width = 320, .height = 180, .pictures = 30};
  for (int level = 0; level <= 5; ++level) {
    trial.speed_level = level;
    trial.pictures = level == 5 ? 6 : 30;  // it takes its time
    trial.cpu = ~0u;
    const std::vector<Unit> expected = Encode(trial);
    std::vector<Unit> beside[2];
    std::thread threads[2];
    // The index is captured by value because the loop goes on changing it while the threads run.
    // Each thread writes its own slot, and both only read trial.
    for (int i = 0; i < 2; ++i) threads[i] = std::thread([&, i] { beside[i] = Encode(trial); });
    // Both must be done before trial.cpu is changed below, since they read trial by reference.
    for (std::thread& thread : threads) thread.join();
    EXPECT_TRUE(beside[0] == expected && beside[1] == expected) << level;
    // From no feature bits at all to the lowest eight, each mask containing the one before.
    for (const uint32_t cpu : {0u, 0x1Fu, 0x7Fu, 0xFFu}) {
      trial.cpu = cpu;
      EXPECT_TRUE(Encode(trial) == expected) << level << " " << cpu;
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
