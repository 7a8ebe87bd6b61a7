/*
 * Trains an AecmEchoPath on random far-end magnitudes and on the echo that a room of known gain
 * makes of them, then checks that the stored path comes near that gain. Each block goes through
 * CalcLinearEnergies, AddLogEnergies and UpdateChannel in this order, since the log energies are
 * derived from the linear ones. The random numbers of a Room run on from one Play to the next and
 * start from a fixed seed.
 */
#include "modules/audio_processing/aecm/aecm_echo_path.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

namespace OrvanRTC {
namespace {

// Speech and its echo, as far as magnitudes go.
class Room {
 public:
  explicit Room(int gain) : gain_(gain) {}  // Q12

  // Lets the path learn from a number of blocks.
  void Play(int blocks, bool store_at_once, AecmEchoPath* path) {
    std::uniform_int_distribution<int> magnitude(300, 3000);
    for (int block = 0; block < blocks; ++block) {
      FixedSpectrum far, near;
      far.q = 2;
      near.q = 4;
      for (int i = 0; i < kAecmBins; ++i) {
        far.magnitude[i] = static_cast<uint16_t>(magnitude(random_));
        // The factor 4 lifts the product from far's q of 2 to near's 4: with gain 1000, a far
        // value of 2000 becomes 488 and then 1952.
        near.magnitude[i] = static_cast<uint16_t>((far.magnitude[i] * gain_ >> 12) * 4);
      }
      const AecmEchoPath::LinearEnergies energies = path->CalcLinearEnergies(far);
      path->AddLogEnergies(0, Distance(energies.adaptive_echo, energies.far),
                           Distance(energies.stored_echo, energies.far));
      path->UpdateChannel(far, near, 3, 2000, store_at_once);
    }
  }

 private:
  // Between the path's loudness and the room's, 256 for a factor of 2.
  int Distance(int64_t echo, uint32_t far) const {
    // The 1 added to the echo keeps the logarithm finite for a path that predicts nothing, as with
    // a start of 0.
    return static_cast<int>(
        256 * std::log2(static_cast<double>(echo + 1) / (static_cast<double>(far) * gain_)));
  }

  int gain_;
  std::mt19937 random_{1};
};

void ExpectGain(const AecmEchoPath& path, int gain) {
  for (int i = 4; i < 24; ++i) EXPECT_NEAR(path.stored()[i], gain, gain / 5) << i;
}

TEST(AecmEchoPathTest, LearnsARoomAndStoresWhatProvesBetter) {
  AecmEchoPath path(16000);
  Room(1000).Play(300, true, &path);
  ExpectGain(path, 1000);

  Room other(3000);
  other.Play(29, false, &path);
  ExpectGain(path, 1000);
  other.Play(600, false, &path);
  ExpectGain(path, 3000);
}

TEST(AecmEchoPathTest, LearnsFromAnyStart) {
  int16_t start[kAecmBins];
  for (int gain : {0, INT16_MAX, INT16_MIN}) {
    SCOPED_TRACE(gain);
    std::fill_n(start, kAecmBins, static_cast<int16_t>(gain));
    AecmEchoPath path(8000);
    path.Load(start);
    Room(2000).Play(600, true, &path);
    ExpectGain(path, 2000);
  }
}

}  // namespace
}  // namespace OrvanRTC
