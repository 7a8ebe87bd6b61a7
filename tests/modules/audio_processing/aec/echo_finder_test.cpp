/*
 * Feeds EchoFinder random spectra and counts in how many of 200 calls it reports an echo. A call
 * goes Begin(), then for each block AddNear(), AddFar() for each distance, and Find(). One finder
 * serves all calls of a case, so Begin() has to clear what the last one left.
 */
#include "modules/audio_processing/aec/echo_finder.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace OrvanRTC {
namespace {

TEST(EchoFinderTest, FindsAnEchoAndNothingElse) {
  std::mt19937 random(1);
  std::normal_distribution<float> normal(0, 1000);
  const auto sound = [&] {
    EchoSpectrum spectrum;
    for (int i = 0; i < kEchoBins; ++i) {
      spectrum.re[i] = normal(random);
      spectrum.im[i] = normal(random);
    }
    return spectrum;
  };
  constexpr int kBehind = 30, kCalls = 200, kBlocks = 60;
  const struct {
    const char* name;
    int period;  // of the far end, in blocks
    int echo_blocks;
    int found;             // of all calls
    float reflection = 0;  // 12 ms later
  } kCases[] = {{"an echo", 1000, kBlocks, kCalls},
                {"an echo and its reflection", 1000, kBlocks, kCalls, 0.8f},
                {"two voices", 1000, 0, 0},
                {"two voices that are alike for a moment", 1000, 4, 0},
                {"a sound that repeats itself", 20, kBlocks, 0}};
  for (const auto& c : kCases) {
    int found = 0;
    EchoFinder finder;
    for (int call = 0; call < kCalls; ++call) {
      finder.Begin();
      // Long enough that even the first block can look back kMostBehind blocks: its oldest index
      // is 0.
      std::vector<EchoSpectrum> far(EchoFinder::kMostBehind + kBlocks);
      for (size_t i = 0; i < far.size(); ++i) {
        // With a period of 20 the far end also matches at 10 and 50 blocks behind, so 30 cannot be
        // told from them.
        far[i] = i < static_cast<size_t>(c.period) ? sound() : far[i - c.period];
      }
      bool is_found = false;
      for (int block = 0; block < kBlocks && !is_found; ++block) {
        const int now = EchoFinder::kMostBehind + block;
        EchoSpectrum near = block < c.echo_blocks ? far[now - kBehind] : sound();
        for (int i = 0; i < kEchoBins; ++i) {
          // Three blocks further back, so kMostBehind must be at least 33.
          near.re[i] += c.reflection * far[now - kBehind - 3].re[i];
          near.im[i] += c.reflection * far[now - kBehind - 3].im[i];
        }
        finder.AddNear(near);
        for (int behind = EchoFinder::kMostBehind; behind >= 0; --behind) {
          finder.AddFar(behind, &far[now - behind]);
        }
        int place = 0;
        is_found = finder.Find(&place);
        EXPECT_TRUE(!is_found || place == kBehind) << c.name;
      }
      found += is_found;
    }
    EXPECT_EQ(found, c.found) << c.name;
  }
}

}  // namespace
}  // namespace OrvanRTC
