/*
 * Keeps one rate estimate and holds, raises or cuts it. Update stores the newest measurement and
 * UpdateBandwidthEstimate then spends it once: the usage picks the state, and the state picks the
 * step. Rates seen during overuse feed a running average of the path's maximum. How the incoming
 * rate compares with that average sets the region, which in turn sets how fast the estimate grows
 * and how deep it is cut.
 */
#include "modules/remote_bitrate_estimator/remote_rate_control.h"

#include <algorithm>
#include <cmath>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kMinimumBitrate = 30000;
constexpr int64_t kInitialisationMs = 500;

uint32_t ToRate(double bitrate) { return FloatTo<uint32_t>(bitrate); }

}  // namespace

RateControlRegion RemoteRateControl::Update(const RateControlInput& input, int64_t now_ms) {
  // The first non-zero rate only starts the clock. A rate more than 500 ms later replaces the
  // built-in start value and makes the estimate valid: after a start at 1000, an update at 1500 is
  // too early and one at 1501 counts.
  if (!initialised_ && input.incoming_bitrate > 0) {
    if (first_incoming_ms_ < 0) {
      first_incoming_ms_ = now_ms;
    } else if (now_ms - first_incoming_ms_ > kInitialisationMs) {
      current_bitrate_ = input.incoming_bitrate;
      initialised_ = true;
    }
  }
  // An overuse is acted on before anything else can take its place.
  const bool keep_overuse = updated_ && input_.usage == BandwidthUsage::kOverusing;
  input_ = input;
  if (keep_overuse) input_.usage = BandwidthUsage::kOverusing;
  updated_ = true;
  return region_;
}

uint32_t RemoteRateControl::UpdateBandwidthEstimate(int64_t now_ms) {
  current_bitrate_ =
      ChangeBitrate(current_bitrate_, input_.incoming_bitrate, input_.noise_variance, now_ms);
  return current_bitrate_;
}

uint32_t RemoteRateControl::ChangeBitrate(uint32_t bitrate, uint32_t incoming,
                                          double noise_variance, int64_t now_ms) {
  if (!updated_) return current_bitrate_;
  updated_ = false;
  const int64_t period_ms = last_change_ms_ > -1 ? now_ms - last_change_ms_ : 0;
  last_change_ms_ = now_ms;
  average_change_period_ms_ =
      0.9f * average_change_period_ms_ + 0.1f * static_cast<float>(period_ms);
  ChangeState(now_ms);

  const float incoming_kbps = static_cast<float>(incoming) / 1000;
  // The variance is stored relative to the average, so it is multiplied back: 0.4 at 1000 kbit/s
  // gives a deviation of 20 kbit/s. An unknown average, -1, counts as 0.
  const float deviation = std::sqrt(maximum_variance_ * std::max(average_maximum_kbps_, 0.0f));
  bool recovery = false;
  switch (state_) {
    case State::kHold:
      maximum_hold_rate_ = std::max(maximum_hold_rate_, incoming);
      break;
    case State::kIncrease:
      bitrate = Increase(bitrate, incoming_kbps, deviation, noise_variance, now_ms, &recovery);
      break;
    case State::kDecrease:
      bitrate = Decrease(incoming, incoming_kbps, deviation, now_ms);
      break;
  }
  // Far beyond what comes in, a higher estimate would be a guess.
  if (!recovery && (incoming > 100000 || bitrate > 150000) && bitrate > 1.5 * incoming) {
    bitrate = current_bitrate_;
    last_bitrate_change_ms_ = now_ms;
  }
  return bitrate;
}

uint32_t RemoteRateControl::Increase(uint32_t bitrate, float incoming_kbps, float deviation,
                                     double noise_variance, int64_t now_ms, bool* recovery) {
  if (average_maximum_kbps_ >= 0) {
    // With an average of 1000 and a deviation of 20, more than 1060 kbit/s coming in discards the
    // old maximum; more than 1050 only marks it as passed.
    if (incoming_kbps > average_maximum_kbps_ + 3 * deviation) {
      ChangeRegion(RateControlRegion::kMaximumUnknown);
      average_maximum_kbps_ = -1;
    } else if (incoming_kbps > average_maximum_kbps_ + 2.5f * deviation) {
      ChangeRegion(RateControlRegion::kAboveMaximum);
    }
  }
  const double response_time_ms =
      std::trunc(average_change_period_ms_ + 0.5f) + round_trip_ms_ + 300;
  // The added 1000 bit/s let the rate grow even when the factor is 1.
  bitrate =
      ToRate(std::trunc(bitrate * IncreaseFactor(now_ms, response_time_ms, noise_variance)) + 1000);
  const float held_rate = beta_ * static_cast<float>(maximum_hold_rate_);
  // After a hold, the highest rate that came in meanwhile can lift the estimate at once: 1000000
  // with beta 0.9 gives 900000. That rate was measured, so ChangeBitrate exempts the step from its
  // limit.
  if (maximum_hold_rate_ > 0 && held_rate > static_cast<float>(bitrate)) {
    bitrate = ToRate(held_rate);
    average_maximum_kbps_ = held_rate / 1000;
    ChangeRegion(RateControlRegion::kNearMaximum);
    *recovery = true;
  }
  maximum_hold_rate_ = 0;
  last_bitrate_change_ms_ = now_ms;
  return bitrate;
}

uint32_t RemoteRateControl::Decrease(uint32_t incoming, float incoming_kbps, float deviation,
                                     int64_t now_ms) {
  uint32_t bitrate = kMinimumBitrate;
  if (incoming >= kMinimumBitrate) {
    bitrate = ToRate(beta_ * static_cast<double>(incoming) + 0.5);
    // A cut must not raise the rate. Outside kMaximumUnknown the average is always known and can
    // stand in; the minimum then settles it.
    if (bitrate > current_bitrate_) {
      if (region_ != RateControlRegion::kMaximumUnknown) {
        bitrate = ToRate(beta_ * average_maximum_kbps_ * 1000 + 0.5f);
      }
      bitrate = std::min(bitrate, current_bitrate_);
    }
    ChangeRegion(RateControlRegion::kNearMaximum);
    // Far below the old average, the average restarts from the present rate.
    if (incoming_kbps < average_maximum_kbps_ - 3 * deviation) average_maximum_kbps_ = -1;
    UpdateMaximumEstimate(incoming_kbps);
  }
  state_ = State::kHold;
  last_bitrate_change_ms_ = now_ms;
  return bitrate;
}

void RemoteRateControl::ChangeState(int64_t now_ms) {
  switch (input_.usage) {
    case BandwidthUsage::kNormal:
      if (state_ == State::kHold) {
        // Growth is counted from now and not across the hold, so the first step is just the 1000
        // bit/s unless a held rate lifts it.
        last_bitrate_change_ms_ = now_ms;
        state_ = State::kIncrease;
      }
      break;
    case BandwidthUsage::kOverusing:
      state_ = State::kDecrease;
      break;
    case BandwidthUsage::kUnderusing:
      state_ = State::kHold;
      break;
  }
}

void RemoteRateControl::ChangeRegion(RateControlRegion region) {
  region_ = region;
  beta_ = region == RateControlRegion::kNearMaximum ? 0.95f : 0.9f;
}

double RemoteRateControl::IncreaseFactor(int64_t now_ms, double response_time_ms,
                                         double noise_variance) const {
  constexpr double kNoiseWeight = 6700.0 / (33 * 33);
  // Growth for one second, between 1.005 and 1.0457, and smaller with slow response or much noise:
  // 1500 ms without noise gives about 1.0145.
  double alpha = 1.005 + 0.0407 / (1 + std::exp(0.0025 * (0.85 * response_time_ms -
                                                          (800 - kNoiseWeight * noise_variance))));
  alpha = std::clamp(alpha, 1.005, 1.3);
  if (last_bitrate_change_ms_ >= 0) {
    alpha = std::pow(alpha, static_cast<double>(now_ms - last_bitrate_change_ms_) / 1000);
  }
  // Growth of 1.04 becomes 1.02 near the maximum and 1.12 where the maximum is unknown.
  switch (region_) {
    case RateControlRegion::kNearMaximum:
      return alpha - (alpha - 1) / 2;
    case RateControlRegion::kMaximumUnknown:
      return alpha + 2 * (alpha - 1);
    case RateControlRegion::kAboveMaximum:
      break;
  }
  return alpha;
}

void RemoteRateControl::UpdateMaximumEstimate(float incoming_kbps) {
  constexpr float kWeight = 0.05f;
  // An average of 1000 and a new 950 kbit/s make 997.5, and a variance of 0.4 becomes about 0.49.
  average_maximum_kbps_ = average_maximum_kbps_ == -1
                              ? incoming_kbps
                              : (1 - kWeight) * average_maximum_kbps_ + kWeight * incoming_kbps;
  const float difference = average_maximum_kbps_ - incoming_kbps;
  maximum_variance_ = (1 - kWeight) * maximum_variance_ +
                      kWeight * difference * difference / std::max(average_maximum_kbps_, 1.0f);
  maximum_variance_ = std::clamp(maximum_variance_, 0.4f, 2.5f);
}

bool RemoteRateControl::TimeToReduceFurther(int64_t now_ms, uint32_t incoming_bitrate) const {
  const int64_t interval_ms = std::clamp<int64_t>(round_trip_ms_, 10, 200);
  // One cut per round trip, taken as 10 to 200 ms, unless a valid estimate exceeds 2.05 times the
  // incoming rate, such as 205000 for 100000. The signed difference stays right when the estimate
  // is the lower one.
  if (now_ms - last_bitrate_change_ms_ >= interval_ms) return true;
  return initialised_ && int64_t{current_bitrate_} - incoming_bitrate >
                             static_cast<int64_t>(1.05 * incoming_bitrate);
}

}  // namespace OrvanRTC
