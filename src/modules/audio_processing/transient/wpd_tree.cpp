/*
 * Splits a block into ever narrower bands: each node filters its parent's values, drops every
 * other result and keeps the magnitudes. The nodes lie in one array as in a binary heap, so a
 * single pass in index order carries the data from the root to the leaves. Each node's filter
 * remembers the end of the last block, so blocks have to follow one another.
 */
#include "modules/audio_processing/transient/wpd_tree.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace OrvanRTC {
namespace {

constexpr size_t kTaps = 16;

// Of unit energy and at right angles to itself moved by two samples, so that the two halves of a
// band together keep its energy.
constexpr std::array<float, kTaps> kWavelet = {
    0.054415842243f,  0.312871590914f,  0.675630736297f, 0.585354683654f,
    -0.015829105256f, -0.284015542962f, 0.000472484574f, 0.128747426620f,
    -0.017369301002f, -0.044088253931f, 0.013981027917f, 0.008746094047f,
    -0.004870352993f, -0.000391740373f, 0.000675449406f, -0.000117476784f};

// The wavelet backwards; kHighPass takes it forwards with every odd coefficient negated, which
// makes the two a matching pair.
constexpr std::array<float, kTaps> kLowPass = [] {
  std::array<float, kTaps> filter = {};
  for (size_t i = 0; i < kTaps; ++i) filter[i] = kWavelet[kTaps - 1 - i];
  return filter;
}();
constexpr std::array<float, kTaps> kHighPass = [] {
  std::array<float, kTaps> filter = {};
  for (size_t i = 0; i < kTaps; ++i) filter[i] = i % 2 == 0 ? kWavelet[i] : -kWavelet[i];
  return filter;
}();
constexpr float kNoFilter[] = {1};

}  // namespace

size_t DyadicDecimate(const float* in, size_t in_length, bool odd, float* out,
                      size_t out_capacity) {
  const size_t first = odd ? 1 : 0;
  // Five samples give 3 when even (0, 2, 4) and 2 when odd (1, 3).
  const size_t length = (in_length + 1 - first) / 2;
  if (length > out_capacity) return 0;
  for (size_t i = 0; i < length; ++i) out[i] = in[2 * i + first];
  return length;
}

WPDNode::WPDNode(size_t length, const float* coefficients, size_t coefficient_count)
    : data_(length),
      filtered_(2 * length),
      filter_(FIRFilter::Create(coefficients, coefficient_count, 2 * length)) {}

int WPDNode::Update(const float* parent_data, size_t parent_length) {
  if (parent_data == nullptr || parent_length != filtered_.size()) return -1;
  filter_->Filter(parent_data, parent_length, filtered_.data());
  DyadicDecimate(filtered_.data(), parent_length, true, data_.data(), data_.size());
  // The next level therefore filters magnitudes, not signed band samples.
  for (float& value : data_) value = std::fabs(value);
  return 0;
}

int WPDNode::set_data(const float* data, size_t length) {
  if (data == nullptr || length != data_.size()) return -1;
  std::copy_n(data, length, data_.begin());
  return 0;
}

// Each level must halve without remainder, as a node accepts only a parent of exactly twice its
// length: 160 gives 80, 40 and 20.
WPDTree::WPDTree(size_t data_length, int levels) : data_length_(data_length), levels_(levels) {
  nodes_.reserve(size_t{2} << levels);
  // Node 0 only fills the place that lets children be found at 2k and 2k + 1. It has no length and
  // thus no filter, so it must not be updated.
  nodes_.emplace_back(0, kNoFilter, 1);
  nodes_.emplace_back(data_length, kNoFilter, 1);
  for (int level = 1; level <= levels; ++level) {
    for (int index = 0; index < 1 << level; ++index) {
      const auto& filter = index % 2 == 0 ? kLowPass : kHighPass;
      nodes_.emplace_back(data_length >> level, filter.data(), kTaps);
    }
  }
}

int WPDTree::Update(const float* data, size_t length) {
  if (data == nullptr || length != data_length_) return -1;
  nodes_[1].set_data(data, length);
  // A parent's index is half its child's, so it already holds this block when the child reads it.
  for (size_t node = 2; node < nodes_.size(); ++node) {
    const WPDNode& parent = nodes_[node / 2];
    nodes_[node].Update(parent.data(), parent.length());
  }
  return 0;
}

const WPDNode* WPDTree::NodeAt(int level, int index) const {
  if (level < 0 || level > levels_ || index < 0 || index >= 1 << level) return nullptr;
  // A level starts at index 2^level: level 3, index 5 is node 13, a child of node 6.
  return &nodes_[(size_t{1} << level) + index];
}

}  // namespace OrvanRTC
