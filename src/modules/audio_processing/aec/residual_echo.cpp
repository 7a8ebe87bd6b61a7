#include "modules/audio_processing/aec/residual_echo.h"

#include <algorithm>
#include <cmath>

namespace OrvanRTC {
namespace {

constexpr float kQuietestEcho = 1000;  // power of a band; what is weaker teaches nothing
constexpr float kLikenessMs = 570;
constexpr float kLikeEcho = 0.65f;

// The leak is a low quantile: pauses of a voice show it, too. While somebody talks it hardly rises,
// unless it was no voice after all.
constexpr float kQuantile = 0.3f;
constexpr float kLeakDbPerMs = 0.025f;
constexpr float kSlowly = 0.03f, kQuickly = 6;
constexpr float kLeastLeakDb = -35, kMostLeakDb = 3;

// Somebody talks from the upper limit to the lower one and a while longer.
constexpr float kTalksDb = 5, kStillTalksDb = 2;
constexpr float kLikeEchoDb = 6;  // on top, while all that is left moves like an echo
constexpr float kHoldMs = 400;
constexpr int kFastRelease = 5;
constexpr float kCertainEcho = 3;
constexpr float kNoise = 4;  // times the quietest moments

constexpr float kMostDoubtMs = 1000, kMostMissingMs = 300, kProofMs = 250;
constexpr float kSettlingMs = 60;
constexpr float kMovedLeakDb = -12;   // what a filter leaves once it has followed its echo
constexpr float kAudibleEcho = 1e5f;  // power
constexpr float kRemovedDb = -6;      // where a room reverberates for long, it is hardly more
// Blocks of clear evidence that the filter takes away an echo that is not there.
constexpr float kMisses = 6, kMostMisses = 10, kForgottenMisses = 0.1f;

constexpr float kOverestimate = 2;
constexpr float kLeastGain = 0.05f;

float Db(float ratio) { return 10 * std::log10(ratio); }

}  // namespace

ResidualEcho::ResidualEcho(int mult)
    : memory_(mult == 1 ? 0.9f : 0.93f),
      blocks_per_ms_(static_cast<float>(mult) / 8),
      voice_bands_(kBands / mult),
      most_doubtful_blocks_(static_cast<int>(kMostDoubtMs * blocks_per_ms_)),
      proof_blocks_(static_cast<int>(kProofMs * blocks_per_ms_)) {
  std::fill_n(echo_power_, kEchoBins, 1.f);
}

void ResidualEcho::Update(const EchoSpectrum& near, const EchoSpectrum& filtered,
                          const float near_power[kEchoBins], const float filtered_power[kEchoBins],
                          bool far_is_audible) {
  Smooth(near, filtered);
  // Otherwise a voice that begins would be taken for an echo that has gone.
  if (far_is_audible) NoticeLoss(near, filtered, near_power, filtered_power);
  FollowLikeness(filtered_power);
  float excess_db = 0, weights = 0, all_output = 1, all_echo = 1;
  for (int b = 0; b < kBands; ++b) {
    float output = 1, echo = 1, coherent = 0;
    for (int i = kBandBins * b + 1; i <= kBandBins * (b + 1); ++i) {
      output += filtered_power[i];
      echo += echo_power_[i];
      coherent += CoherentPower(i);
    }
    FollowLeak(output, echo, &bands_[b]);
    if (b >= voice_bands_) continue;
    all_output += output;
    all_echo += echo;
    const float expected =
        bands_[b].leak * echo + kCertainEcho * coherent + kNoise * bands_[b].quiet;
    // Where the filter leaves much of the echo, a voice hardly stands out.
    const float weight = std::max(-bands_[b].leak_db, 1.f);
    excess_db += weight * std::clamp(Db(output / expected), -10.f, 20.f);
    weights += weight;
  }
  FollowDoubt(far_is_audible, all_output, all_echo);
  Decide(excess_db / weights);
}

// An echo that the filter does not hold cannot be lost: there may be none.
void ResidualEcho::DoubtFilter() {
  if (removing_blocks_ < proof_blocks_) return;
  doubtful_blocks_ = most_doubtful_blocks_;
  removing_blocks_ = 0;
}

void ResidualEcho::FoundEcho(bool has_moved) {
  doubtful_blocks_ = has_moved ? static_cast<int>(kSettlingMs * blocks_per_ms_) : 0;
  if (!has_moved) return;
  for (Band& band : bands_) band.SetLeak(kMovedLeakDb);
}

// Where the echo no longer is, the sound becomes louder by taking the estimate away.
void ResidualEcho::NoticeLoss(const EchoSpectrum& near, const EchoSpectrum& filtered,
                              const float near_power[kEchoBins],
                              const float filtered_power[kEchoBins]) {
  const int bins = kBandBins * voice_bands_;
  float growth = 0;
  for (int i = 2; i < bins; ++i) {
    const float mean_power = (near_power[i] + filtered_power[i]) / 2;
    growth += (filtered.Power(i) - near.Power(i)) / mean_power / static_cast<float>(bins);
  }
  misses_ = std::clamp(misses_ + growth - kForgottenMisses, 0.f, kMostMisses);
  if (misses_ <= kMisses || removing_blocks_ < proof_blocks_) return;
  DoubtFilter();
  // There may be no echo any more. Otherwise it is found in this time.
  doubtful_blocks_ = static_cast<int>(kMostMissingMs * blocks_per_ms_);
}

void ResidualEcho::FollowDoubt(bool far_is_audible, float output_power, float echo_power) {
  if (far_is_audible && doubts_filter()) --doubtful_blocks_;
  echo_is_audible_ = far_is_audible && echo_power > kAudibleEcho;
  const bool removes_echo = echo_is_audible_ && Db(output_power / echo_power) < kRemovedDb;
  if (!removes_echo || removing_blocks_ == proof_blocks_) return;
  if (++removing_blocks_ == proof_blocks_) doubtful_blocks_ = 0;
}

void ResidualEcho::Smooth(const EchoSpectrum& near, const EchoSpectrum& filtered) {
  const float update = 1 - memory_;
  for (int i = 0; i < kEchoBins; ++i) {
    const float re = near.re[i] - filtered.re[i], im = near.im[i] - filtered.im[i];
    echo_power_[i] = memory_ * echo_power_[i] + update * (re * re + im * im) + kSpectrumFloor;
    cross_.re[i] = memory_ * cross_.re[i] + update * (filtered.re[i] * re + filtered.im[i] * im) +
                   kSpectrumFloor;
    cross_.im[i] = memory_ * cross_.im[i] + update * (filtered.re[i] * im - filtered.im[i] * re) +
                   kSpectrumFloor;
  }
}

void ResidualEcho::FollowLikeness(const float filtered_power[kEchoBins]) {
  float output = kQuietestEcho, echo = kQuietestEcho;
  for (int i = 2; i < kBandBins * voice_bands_; ++i) {
    output += filtered_power[i];
    echo += echo_power_[i];
  }
  const float update = 1 / (kLikenessMs * blocks_per_ms_);
  output = std::log10(output);
  echo = std::log10(echo);
  output_mean_ += update * (output - output_mean_);
  echo_mean_ += update * (echo - echo_mean_);
  output -= output_mean_;
  echo -= echo_mean_;
  output_variance_ += update * (output * output - output_variance_);
  echo_variance_ += update * (echo * echo - echo_variance_);
  covariance_ += update * (output * echo - covariance_);
  likeness_ = covariance_ / std::sqrt(output_variance_ * echo_variance_ + 1e-9f);
}

void ResidualEcho::FollowLeak(float filtered_power, float echo_power, Band* band) const {
  band->quiet = std::min(filtered_power, band->quiet * (1 + 0.000125f / blocks_per_ms_)) + 1;
  if (echo_power < 4 * band->quiet || echo_power < kQuietestEcho) return;
  float step = kQuantile - 1;
  if (Db(filtered_power / echo_power) > band->leak_db) {
    step = kQuantile;
    if (near_talks()) step *= likeness_ > kLikeEcho ? kQuickly : kSlowly;
  }
  band->SetLeak(
      std::clamp(band->leak_db + step * kLeakDbPerMs / blocks_per_ms_, kLeastLeakDb, kMostLeakDb));
}

void ResidualEcho::Band::SetLeak(float db) {
  leak_db = db;
  leak = std::pow(10.f, db / 10);
}

void ResidualEcho::Decide(float excess_db) {
  const int hold = static_cast<int>(kHoldMs * blocks_per_ms_);
  if (doubts_filter()) {
    blocks_to_talk_ = 0;  // what stands out may be the echo
  } else if (excess_db > kTalksDb + (likeness_ > kLikeEcho ? kLikeEchoDb : 0)) {
    blocks_to_talk_ = hold;
  } else if (excess_db > kStillTalksDb && near_talks()) {
    blocks_to_talk_ = std::max(blocks_to_talk_, hold / 2);
  } else {
    blocks_to_talk_ = std::max(blocks_to_talk_ - (excess_db < 0 ? kFastRelease : 1), 0);
  }
}

void ResidualEcho::RaiseGains(const float filtered_power[kEchoBins], float gains[kEchoBins]) const {
  for (int i = 0; i < kEchoBins; ++i) {
    const Band& band = bands_[std::clamp((i - 1) / kBandBins, 0, kBands - 1)];
    const float rest = band.leak * echo_power_[i] + CoherentPower(i);
    const float voice = 1 - kOverestimate * rest / (filtered_power[i] + 1e-3f);
    gains[i] = std::max({gains[i], std::sqrt(std::max(voice, 0.f)), kLeastGain});
  }
}

}  // namespace OrvanRTC
