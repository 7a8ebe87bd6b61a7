#include "vp8/encoder/control/adaptation.h"

#include <algorithm>
#include <numeric>

#include "vp8/encoder/control/reference_frames.h"

namespace OrvanRTC {
namespace {

constexpr int kFramesBetweenSteps = 4;
constexpr int kFirstStep = 8;
constexpr int kFirstLadderStep = 20;
constexpr int kLadder = 4;          // entries, the largest picture first
constexpr int kLastingMotion = 15;  // frames; a turned page is still sooner

double AdaptFrameRate(const vp8_comp* cpi, const vid_codec_extra_t& extra, int64_t buffer_change) {
  const vp8_rate_control& rc = cpi->rc;
  const double worst = rc.worst_quality;
  const int quantisers = std::accumulate(extra.q_history, extra.q_history + 4, 0);
  const double fullness =
      rc.maximum_buffer_size > 0
          ? static_cast<double>(rc.buffer_level) / static_cast<double>(rc.maximum_buffer_size)
          : 0;
  const double budget = std::max(rc.per_frame_bandwidth, 1);
  double rate = extra.frame_rate;
  // Frames that leave most of their bits may be twice as many, as when a camera comes to rest.
  const double left = static_cast<double>(buffer_change) / (kFramesBetweenSteps * budget);
  if (left > 0.5) rate *= 1 + std::min(left, 1.0);
  rate -= std::accumulate(extra.drop_history, extra.drop_history + 4, 0);
  if (fullness > 0.9) rate += 2.0;
  if (3.4 * worst > quantisers) {
    rate += 0.5;
    if (3.0 * worst > quantisers) {
      rate += 1.0;
      if (2.6 * worst > quantisers) rate += 1.5;
    }
  }
  if (buffer_change < 0 || fullness < 0.2) {
    const auto loss = static_cast<double>(-buffer_change);
    const double frames = loss / budget;
    if (frames > 1.0) {
      rate -= frames > 2.0 ? 2.0 : 1.0;
    } else if (2 * loss > rc.per_frame_bandwidth) {
      if (quantisers >= 4 * worst - 10) rate -= 1.0;
    } else if (quantisers >= 4 * worst) {
      rate -= 1.0;
    } else if (quantisers >= 4 * worst - 10) {
      rate -= 0.5;
    }
  }
  return rate;
}

bool MayGrow(const vp8_comp* cpi) {
  const vp8_size_rest& rest = cpi->size_rest;
  return rest.now >= rest.end || cpi->rc.target_bandwidth >= 3 * rest.bandwidth / 2;
}

void OnSizeStep(vp8_comp* cpi, int step) {
  constexpr double kShortest = 15, kLongest = 240, kLastingGrowth = 60;
  vp8_size_rest& rest = cpi->size_rest;
  if (step > 0) {
    rest.grown = rest.now;
  } else if (step < 0) {
    const bool was_wrong = rest.grown > 0 && rest.now - rest.grown < kLastingGrowth;
    rest.length = was_wrong ? std::min(2 * rest.length, kLongest) : kShortest;
    rest.end = rest.now + rest.length;
    rest.bandwidth = cpi->rc.target_bandwidth;
  }
}

// Moves along the ladder as long as the rate leaves the range of the entry that it has come to.
int LadderStep(const vp8_comp* cpi, const vid_codec_extra_t& extra, int width, double* rate) {
  const float* const upper = extra.ladder_frame_rates;
  const float* const lower = extra.ladder_min_frame_rates;
  const int32_t* const found = std::find(extra.ladder_widths, extra.ladder_widths + kLadder, width);
  const int start = static_cast<int>(found - extra.ladder_widths);
  if (start == kLadder) return 0;

  int i = start;
  while (i > 0 && *rate > upper[i] + 2.0 && MayGrow(cpi)) {
    *rate -= static_cast<double>(upper[i]) - lower[i - 1];
    --i;
  }
  // A smaller page of text can't be read, however fine it is. It may just have been turned.
  if (i != start || cpi->moving_frames < kLastingMotion) return start - i;
  while (i + 1 < kLadder && *rate < lower[i] - 2.0) {
    *rate += static_cast<double>(upper[i + 1]) - lower[i];
    ++i;
  }
  return start - i;
}

}  // namespace

void vp8_adapt_to_network(vp8_comp* cpi, vid_codec_extra_t* extra, int width) {
  if (cpi->codes_again) return;
  cpi->size_rest.now += 1 / cpi->rc.framerate;
  const auto slot = static_cast<uint32_t>(extra->adapt_frame_count) % 4;
  extra->q_history[slot] = cpi->common.base_qindex;
  extra->drop_history[slot] = cpi->common.drop_count;
  extra->ladder_step = 0;
  if (++extra->adapt_frame_count < kFirstStep ||
      extra->adapt_frame_count % kFramesBetweenSteps != 0) {
    return;
  }

  const int64_t buffer_change = cpi->rc.buffer_level - extra->adapt_bits_mark;
  extra->adapt_bits_mark = static_cast<int32_t>(cpi->rc.buffer_level);
  double rate = extra->frame_rate;
  if (extra->frame_rate_adaptation == 1) rate = AdaptFrameRate(cpi, *extra, buffer_change);
  if (extra->ladder_enabled == 1) {
    if (width > 0 && extra->adapt_frame_count >= kFirstLadderStep) {
      extra->ladder_step = LadderStep(cpi, *extra, width, &rate);
      OnSizeStep(cpi, extra->ladder_step);
    }
    // Also before the first step: at less than a frame a second that one would not come for long.
    rate = std::max(std::min(rate, extra->ladder_frame_rates[0] + 1.0),
                    extra->ladder_min_frame_rates[kLadder - 1] - 1.0);
  } else {
    rate = std::max<double>(std::min<double>(rate, extra->ladder_frame_rates[0]),
                            extra->ladder_min_frame_rates[0]);
  }
  extra->frame_rate = rate;
  // The first frame of another size starts from the worst quality.
  if (extra->ladder_step != 0) cpi->common.base_qindex = cpi->rc.worst_quality;
}

}  // namespace OrvanRTC
