/*
 * Predicts the echo by multiplying far-end magnitudes by two sets of gains, one stored and one
 * adaptive. UpdateChannel moves the adaptive set towards what the microphone picked up and, after
 * enough counted blocks, compares how close both sets came in recent_, so the block's log energies
 * have to be added before it. A clear winner is copied over the other set. The adaptive gains
 * exist in Q28 for learning and in Q12 for use, so that steps too small for Q12 still add up.
 */
#include "modules/audio_processing/aecm/aecm_echo_path.h"

#include <algorithm>
#include <cstdlib>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr int kFirstHighBin = 8;
constexpr int kBlocksPerCheck = 30;
constexpr int kStartError = 1000;
constexpr int kNoThreshold = INT32_MAX;

constexpr int16_t kPath8kHz[kAecmBins] = {
    2040, 1815, 1590, 1498, 1405, 1395, 1385, 1418, 1451, 1506, 1562, 1644, 1726,
    1804, 1882, 1918, 1953, 1982, 2010, 2025, 2040, 2034, 2027, 2021, 2014, 1997,
    1980, 1925, 1869, 1800, 1732, 1683, 1635, 1604, 1572, 1545, 1517, 1481, 1444,
    1405, 1367, 1331, 1294, 1270, 1245, 1239, 1233, 1247, 1260, 1282, 1303, 1338,
    1373, 1407, 1441, 1470, 1499, 1524, 1549, 1565, 1582, 1601, 1621, 1649, 1676};
// Bins are twice as wide here, so the first 33 gains are every second one of the 8000 Hz path:
// 1405 is gain 2 here and gain 4 there.
constexpr int16_t kPath16kHz[kAecmBins] = {
    2040, 1590, 1405, 1385, 1451, 1562, 1726, 1882, 1953, 2010, 2040, 2027, 2014,
    1980, 1869, 1732, 1635, 1572, 1517, 1444, 1367, 1294, 1245, 1233, 1260, 1303,
    1373, 1441, 1499, 1549, 1582, 1621, 1676, 1741, 1802, 1861, 1921, 1983, 2040,
    2102, 2170, 2265, 2375, 2515, 2651, 2781, 2922, 3075, 3253, 3471, 3738, 3976,
    4151, 4258, 4308, 4288, 4270, 4253, 4237, 4179, 4086, 3947, 3757, 3484, 3153};

// By more than a tenth.
bool IsMuchSmaller(int error, int other) { return 32 * error < 29 * other; }

}  // namespace

AecmEchoPath::AecmEchoPath(int rate_hz) { Load(rate_hz == 8000 ? kPath8kHz : kPath16kHz); }

void AecmEchoPath::Load(const int16_t path[kAecmBins]) {
  std::copy_n(path, kAecmBins, stored_);
  ResetAdaptiveChannel();
  // Equal errors keep the first check from resetting the adaptive path, but it may already store
  // it.
  adaptive_error_ = stored_error_ = kStartError;
  store_threshold_ = kNoThreshold;
  blocks_since_check_ = 0;
}

void AecmEchoPath::StoreAdaptiveChannel() { std::copy_n(adaptive_, kAecmBins, stored_); }

void AecmEchoPath::ResetAdaptiveChannel() {
  std::copy_n(stored_, kAecmBins, adaptive_);
  // From Q12 to Q28. Without this the next Adapt would bring back the gains from before the reset.
  for (int i = 0; i < kAecmBins; ++i) adaptive_fine_[i] = stored_[i] * 65536;
}

AecmEchoPath::LinearEnergies AecmEchoPath::CalcLinearEnergies(const FixedSpectrum& far) const {
  LinearEnergies energies;
  for (int i = 0; i < kAecmBins; ++i) {
    energies.far += far.magnitude[i];
    if (i >= kFirstHighBin) energies.far_high += far.magnitude[i];
    energies.adaptive_echo += adaptive_[i] * far.magnitude[i];
    energies.stored_echo += stored_[i] * far.magnitude[i];
  }
  return energies;
}

void AecmEchoPath::AddLogEnergies(int near, int adaptive_echo, int stored_echo) {
  std::copy_backward(recent_, recent_ + kCompared - 1, recent_ + kCompared);
  recent_[0] = {near, adaptive_echo, stored_echo};
}

void AecmEchoPath::ScaleDown() {
  for (int16_t& gain : adaptive_) gain = static_cast<int16_t>(gain >> 3);
  // An eighth is three halvings of 256 each, so the newest entry has to drop by 768 with the
  // gains.
  recent_[0].adaptive_echo -= 3 * 256;
}

void AecmEchoPath::UpdateChannel(const FixedSpectrum& far, const FixedSpectrum& near, int step,
                                 int far_log, bool store_at_once) {
  if (step != 0) Adapt(far, near, step);
  if (store_at_once) {
    StoreAdaptiveChannel();
    return;
  }
  // A negative far_log starts the count again; blocks stored at once do not touch it.
  blocks_since_check_ = far_log < 0 ? 0 : blocks_since_check_ + 1;
  if (blocks_since_check_ >= kBlocksPerCheck) CompareChannels();
}

void AecmEchoPath::Adapt(const FixedSpectrum& far, const FixedSpectrum& near, int step) {
  for (int i = 0; i < kAecmBins; ++i) {
    const int64_t far_magnitude = far.magnitude[i];
    if (far_magnitude <= 16 << far.q) continue;  // too quiet to learn from
    // Everything fits: 16 bits of the near end are shifted by 42 at most, and what is taken off the
    // error on the way is what the far end's square adds.
    const int64_t echo = adaptive_fine_[i] * far_magnitude;  // Q(28 + far.q)
    const int64_t error = (int64_t{near.magnitude[i]} << (28 + far.q - near.q)) - echo;
    // Replaces a division by the magnitude squared. A magnitude of 1000 has 10 bits, so the shift
    // is 8; 1000 / 256 is 3.9, and the gain moves by about 15 * 2^-step of what is missing,
    // divided by i + 1.
    const int far_shift = SplGetSizeInBits(far.magnitude[i]) - 2;
    const int64_t change = ((error >> far_shift) * far_magnitude >> (far_shift + step)) / (i + 1);
    // The upper limit also makes the Q12 gain fit into 16 bits.
    adaptive_fine_[i] = std::max(0, SaturateToInt32(adaptive_fine_[i] + change));
    adaptive_[i] = static_cast<int16_t>(adaptive_fine_[i] >> 16);
  }
}

void AecmEchoPath::CompareChannels() {
  int stored_error = 0, adaptive_error = 0;
  for (const LogEnergies& block : recent_) {
    stored_error += std::abs(block.stored_echo - block.near);
    adaptive_error += std::abs(block.adaptive_echo - block.near);
  }
  // Twice in a row.
  if (IsMuchSmaller(stored_error, adaptive_error) &&
      IsMuchSmaller(stored_error_, adaptive_error_)) {
    ResetAdaptiveChannel();
  } else if (IsMuchSmaller(adaptive_error, stored_error) && adaptive_error < store_threshold_ &&
             adaptive_error_ < store_threshold_) {
    StoreAdaptiveChannel();
    if (store_threshold_ == kNoThreshold) {
      store_threshold_ = adaptive_error + adaptive_error_;
    } else {
      // Settles at 1.6 times the usual error. From 1600, an error of 800 gives (800 - 1000) * 205
      // >> 8 = -161, so 1439.
      store_threshold_ += ((adaptive_error - store_threshold_ * 5 / 8) * 205) >> 8;
    }
  }
  blocks_since_check_ = 0;
  stored_error_ = stored_error;
  adaptive_error_ = adaptive_error;
}

}  // namespace OrvanRTC
