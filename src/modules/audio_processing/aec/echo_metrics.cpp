/*
 * Turns signal powers into echo figures in dB, and reported delays into a median, a spread and a
 * share out of reach. PowerLevel gathers blocks into frames and frames into an interval;
 * EchoMetrics::Update reads the finished averages into the EchoStats. Only the far end's counters
 * tell Update that an interval is complete, so all four levels must be fed in step. DelayLog works
 * apart from this, on its own histogram.
 */
#include "modules/audio_processing/aec/echo_metrics.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "modules/audio_processing/aec/echo_filter.h"

namespace OrvanRTC {
namespace {

constexpr int kBlocksPerFrame = 4;
constexpr int kFramesPerAverage = 50;
constexpr float kAlmostMin = 0.99995f;
constexpr int kMinEchoBlocks = 100;  // of an interval, for values that mean something
constexpr float kMinPower = 1;       // of a sample; below it is silence
constexpr int kDelaysPerSummary = 1250;

float Decibels(float numerator, float denominator) {
  // Both powers are lifted to at least 1, so silence against silence gives 0 dB and 1000 against
  // 0.01 gives 30.
  return 10 *
         std::log10(std::max(numerator, kMinPower) / std::max(denominator, kMinPower) + 1e-10f);
}

}  // namespace

void EchoStats::Add(float value) {
  instant = value;
  max = std::max(max, value);
  min = std::min(min, value);
  sum_ += value;
  average = sum_ / static_cast<float>(++count_);
  // Older values are not judged again when the average moves: 10, 20, 12 leave an average of 14
  // and an upper mean of 15.
  if (value >= average) {  // a steady value is known from the first time on
    upper_sum_ += value;
    upper_mean = upper_sum_ / static_cast<float>(++upper_count_);
  }
}

void PowerLevel::Add(const EchoSpectrum& spectrum) {
  float energy =
      (spectrum.re[0] * spectrum.re[0] + spectrum.re[kEchoBlock] * spectrum.re[kEchoBlock]) / 2;
  for (int i = 1; i < kEchoBlock; ++i) energy += spectrum.Power(i);
  block_sum_ += energy / kEchoSpan;
  if (++blocks_ <= kBlocksPerFrame) return;

  const float frame = block_sum_ / (kBlocksPerFrame * kEchoBlock);
  block_sum_ = 0;
  blocks_ = 0;
  // The minimum creeps upwards, so that it follows a room that became louder.
  if (frame > 0) min_ = frame < min_ ? frame : min_ * 1.001f;
  frame_sum_ += frame;
  if (++frames_ <= kFramesPerAverage) return;

  average_ = frame_sum_ / kFramesPerAverage;
  frame_sum_ = 0;
  frames_ = 0;
}

// Steady noise differs from its own minimum by chance alone: less than a hundredth tells nothing.
float PowerLevel::above_min() const {
  // An average of 1000 over a minimum of 995 would leave about 5, so 10 is returned.
  return std::max(average_ - kAlmostMin * min_, 0.01f * average_);
}

void EchoMetrics::Update(bool has_echo) {
  if (has_echo) ++echo_blocks_;
  if (!far.is_interval_start()) return;

  // A minimum of 200000 asks for an average above 8000000, one of 400000 only for 3200000.
  const float threshold = (far.min() < 300000 ? 40 : 8) * far.min();
  if (echo_blocks_ > kMinEchoBlocks && far.is_new() && far.average() > threshold) {
    // The outputs are spectra of half as many samples.
    return_loss.Add(Decibels(far.average(), near.average()));
    const float echo = near.above_min();
    filter_enhancement.Add(Decibels(near.average(), 2 * linear_output.average()));
    // Replaces the instant value that Add has just stored, so it must come second; average, min
    // and max keep the background in.
    filter_enhancement.instant = Decibels(echo, 2 * linear_output.above_min());
    return_loss_enhancement.Add(Decibels(echo, 2 * suppressed_output.above_min()));
  }
  echo_blocks_ = 0;
}

void DelayLog::Add(int delay_blocks) {
  if (delay_blocks < 0 || delay_blocks >= kHistory) return;
  ++histogram_[delay_blocks];
  ++count_;
  if (ms_per_block_ != 0 && count_ >= kDelaysPerSummary) Evaluate();
}

void DelayLog::ClearHistogram() {
  std::fill_n(histogram_, kHistory, 0);
  count_ = 0;
}

// Later calls ignore ms_per_block, and the summary behind the reference changes with each
// evaluation.
const DelayLog::Summary& DelayLog::StartSummaries(int ms_per_block) {
  if (ms_per_block_ == 0) {
    ms_per_block_ = ms_per_block;
    Evaluate();
  }
  return summary_;
}

DelayLog::Summary DelayLog::Look(int ms_per_block) const {
  return ms_per_block_ == 0 ? Summarize(ms_per_block) : summary_;
}

void DelayLog::Evaluate() {
  summary_ = Summarize(ms_per_block_);
  ClearHistogram();
}

DelayLog::Summary DelayLog::Summarize(int ms_per_block) const {
  if (count_ == 0) return {};
  int median = 0;
  // For the delays 60, 62, 62, 70 left runs from 2 to 1 to -1, so the median is 62: 8 ms at 4 ms a
  // block.
  for (int i = 0, left = count_ / 2; i < kHistory; ++i) {
    left -= histogram_[i];
    if (left < 0) {
      median = i;
      break;
    }
  }
  int distance = 0, reached = 0;
  for (int i = 0; i < kHistory; ++i) distance += std::abs(i - median) * histogram_[i];
  for (int i = 0; i < kFilterPartitions; ++i) reached += histogram_[kLookahead + i];
  Summary summary;
  summary.median_ms = (median - kLookahead) * ms_per_block;
  // Rounded to whole blocks before it becomes ms: those four delays give (10 + 2) / 4 = 3 blocks,
  // 12 ms.
  summary.deviation_ms = (distance + count_ / 2) / count_ * ms_per_block;
  summary.fraction_poor = static_cast<float>(count_ - reached) / static_cast<float>(count_);
  return summary;
}

}  // namespace OrvanRTC
