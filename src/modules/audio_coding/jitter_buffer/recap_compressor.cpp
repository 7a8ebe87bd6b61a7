#include "modules/audio_coding/jitter_buffer/recap_compressor.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace OrvanRTC {
namespace {

constexpr float kSpeechShare = 0.8f;
constexpr float kQuietShare = 0.4f;
constexpr int kQuietMagnitude = 200;  // the mean that speech exceeds

}  // namespace

void RecapCompressor::Reset(int sample_rate_hz, int num_channels, int max_input) {
  num_channels_ = num_channels;
  first_step_ = true;
  Configure(sample_rate_hz / 8000 * 120, kSpeechShare);
  const int required = window_ + output_per_step_;
  input_.clear();
  input_.reserve(required + max_input);
  work_.assign(required, 0);
}

void RecapCompressor::Configure(int block_size, float share) {
  block_size_ = block_size;
  window_ = block_size + block_size / 2;
  const float advance = static_cast<float>(block_size / 2) / std::fabs(share - 1.0f);
  input_advance_ = static_cast<int>(advance + 0.5f);
  output_per_step_ = static_cast<int>(advance * share + 0.5f);
}

bool RecapCompressor::Process(const int16_t* input, int count, std::vector<int16_t>* output) {
  input_.insert(input_.end(), input, input + count);
  const int required = window_ + output_per_step_;
  if (static_cast<int>(input_.size()) < required) return false;

  const bool first_step = first_step_;
  if (first_step) {
    first_step_ = false;
    std::copy_n(input_.begin(), required, work_.begin());
  } else {
    const int overlap = FindOverlap();
    int16_t* const end = work_.data() + window_ - overlap;
    const int gain = 65536 / (overlap - 1);
    for (int i = 0; i < overlap; ++i) {
      end[i] = static_cast<int16_t>((gain * (end[i] * (overlap - 1 - i) + input_[i] * i)) >> 16);
    }
    std::copy_n(input_.begin() + overlap, output_per_step_, work_.begin() + window_);
  }
  output->insert(output->end(), work_.begin(), work_.begin() + output_per_step_);
  std::copy(work_.begin() + output_per_step_, work_.begin() + required, work_.begin());
  input_.erase(input_.begin(), input_.begin() + input_advance_);

  if (!first_step) {
    // Pauses pass faster.
    int64_t magnitude = 0;
    for (const int16_t sample : input_) magnitude += std::abs(sample);
    const bool quiet = magnitude <= kQuietMagnitude * static_cast<int64_t>(input_.size());
    Configure(block_size_, quiet ? kQuietShare : kSpeechShare);
  }
  return static_cast<int>(input_.size()) >= window_ + output_per_step_;
}

int RecapCompressor::FindOverlap() const {
  // Whole sample frames, so that the channels keep their places.
  const int step = num_channels_ == 1 ? 2 : num_channels_;
  int overlap = window_ - block_size_ + 1;
  if (num_channels_ > 1) overlap = (overlap + num_channels_ - 1) / num_channels_ * num_channels_;
  int best = overlap;
  int64_t best_correlation = INT64_MIN;
  for (; overlap <= window_ - 3; overlap += step) {
    const int16_t* const end = work_.data() + window_ - overlap;
    int64_t correlation = 0;
    for (int i = 0; i < overlap; ++i) correlation += input_[i] * end[i];
    if (correlation > best_correlation) {
      best_correlation = correlation;
      best = overlap;
    }
  }
  return best;
}

}  // namespace OrvanRTC
