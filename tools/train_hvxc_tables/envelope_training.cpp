/*
 * Fits the envelope tables of the HVXC coder to voiced frames: two books of shapes whose rows are
 * added, a table of gains, and four tables that refine the first harmonics. The stages build on
 * each other and must run in this order. The shapes are scaled so that nearly all gains fit their
 * table, the gains are then trained on the codes those shapes give, and the refinement learns from
 * what shapes and gains together leave over. Each stage codes the frames anew with shape_gain_vq
 * and the tables so far.
 */
#include "tools/train_hvxc_tables/envelope_training.h"

#include <algorithm>
#include <cmath>
#include <random>

#include "tools/train_hvxc_tables/row_sums.h"

namespace OrvanRTC {
namespace {

constexpr int kPoints = kHvxcEnvelopePoints;
constexpr float kHighestGain = 2464;

// Row numbers with the values that training must leave in them. The last one is also the gain that
// TrainShapes scales the shapes to.
const HeldRows kHeldGains = {{0, {14.25f}},  {1, {24.5f}},    {2, {51.5f}},        {3, {38.0f}},
                             {4, {156.25f}}, {30, {2238.5f}}, {31, {kHighestGain}}};

// A frame with the two shapes that it chose. Its weight does not depend on how loud it is.
struct ShapedFrame {
  // Points into the caller's frames, which must stay in place while the shapes and gains are
  // trained.
  const HvxcEnvelope* envelope;
  HvxcEnvelopeCode code;
  float weights[kPoints];
};

std::vector<ShapedFrame> AllFrames(const std::vector<VoicedFrame>& frames) {
  std::vector<ShapedFrame> shaped;
  for (const VoicedFrame& frame : frames) {
    const HvxcEnvelope& envelope = frame.envelope;
    ShapedFrame entry = {&envelope, {}, {}};
    float energy = 0;
    for (int i = 0; i < kPoints; ++i) {
      const float weighted = envelope.weights[i] * envelope.points[i];
      energy += weighted * weighted;
    }
    // Written this way round, the test also drops a frame whose energy is not a number.
    if (!(energy > 0)) continue;
    for (int i = 0; i < kPoints; ++i) {
      // The squared weight over the frame's energy. A frame twice as loud has four times the
      // squared error but a quarter of the weight, so it counts the same.
      entry.weights[i] = envelope.weights[i] * envelope.weights[i] / energy;
    }
    shaped.push_back(entry);
  }
  return shaped;
}

void ChooseShapes(const HvxcTables& tables, std::vector<ShapedFrame>* frames) {
  constexpr int kPiece = 256;
  // Rounded up, so 600 frames make 3 pieces, the last of 88. Each job writes only the codes of its
  // own frames and needs no lock.
  const int pieces = (static_cast<int>(frames->size()) + kPiece - 1) / kPiece;
  RunJobs(pieces, [&](int piece) {
    const size_t end = std::min(frames->size(), static_cast<size_t>(piece + 1) * kPiece);
    for (size_t i = static_cast<size_t>(piece) * kPiece; i < end; ++i) {
      shape_gain_vq(tables, *(*frames)[i].envelope, &(*frames)[i].code);
    }
  });
}

// Makes each row of one book the mean of what the other book leaves of its frames.
void RenewShapes(int book, std::mt19937* random, std::vector<ShapedFrame>* frames,
                 HvxcTables* tables) {
  using Sums = RowSums<16, kPoints>;
  const Sums sums = SumOver<Sums>(*frames, [&](Sums* sum, const ShapedFrame& frame) {
    const float gain = frame.code.exact_gain;
    if (!(gain > 0)) return;
    const float* other = tables->envelope_shape_table[1 - book][frame.code.shape[1 - book]];
    float rest[kPoints];
    float weights[kPoints];
    // A frame is about gain * (row + other), so points / gain - other is what the row should be.
    // An error in the row appears in the frame multiplied by the gain, hence the gain's square in
    // the weight.
    for (int i = 0; i < kPoints; ++i) {
      rest[i] = frame.envelope->points[i] / gain - other[i];
      weights[i] = frame.weights[i] * gain * gain;
    }
    sum->Add(frame.code.shape[book], rest, weights);
  });
  sums.Renew({}, random, tables->envelope_shape_table[book]);
}

void ScaleShapes(float scale, HvxcTables* tables) {
  for (auto& book : tables->envelope_shape_table) {
    for (auto& row : book) {
      for (float& value : row) value *= scale;
    }
  }
}

// Mean square 1 over all sums of two rows.
void NormaliseShapes(HvxcTables* tables) {
  double energy = 0;
  for (const auto& first : tables->envelope_shape_table[0]) {
    for (const auto& second : tables->envelope_shape_table[1]) {
      for (int i = 0; i < kPoints; ++i) energy += std::pow(first[i] + second[i], 2);
    }
  }
  // There are 16 * 16 = 256 pairs of kPoints values each, so this brings the energy to one per
  // value.
  ScaleShapes(static_cast<float>(std::sqrt(256 * kPoints / energy)), tables);
}

// Needs at least one frame. The first book starts from random frames brought to mean square 1, the
// second from small values between -0.1 and 0.1, so that it begins as a correction of the first.
void TrainShapes(std::vector<ShapedFrame>* frames, HvxcTables* tables) {
  std::mt19937 random(3);
  for (int row = 0; row < 16; ++row) {
    const HvxcEnvelope& start = *(*frames)[random() % frames->size()].envelope;
    float energy = 1e-9f;
    for (const float point : start.points) energy += point * point;
    const float scale = std::sqrt(kPoints / energy);
    for (int i = 0; i < kPoints; ++i) {
      tables->envelope_shape_table[0][row][i] = start.points[i] * scale;
      tables->envelope_shape_table[1][row][i] = static_cast<float>(random() % 201) / 1000 - 0.1f;
    }
  }
  // Both books are renewed from the choices made at the start of the pass, but the second already
  // works against the new rows of the first.
  for (int pass = 0; pass < 14; ++pass) {
    ChooseShapes(*tables, frames);
    RenewShapes(0, &random, frames, tables);
    RenewShapes(1, &random, frames, tables);
    NormaliseShapes(tables);
  }

  // Nearly all gains lie within the range of their table.
  ChooseShapes(*tables, frames);
  std::vector<float> gains;
  for (const ShapedFrame& frame : *frames) gains.push_back(frame.code.exact_gain);
  const auto high =
      gains.begin() + static_cast<ptrdiff_t>(0.995 * static_cast<double>(gains.size()));
  std::nth_element(gains.begin(), high, gains.end());
  // Larger shapes need smaller gains. If 99.5 % of the gains lie below 4928, the shapes are
  // doubled and that limit comes down to 2464.
  ScaleShapes(*high / kHighestGain, tables);
}

// The error counts relative to the gain.
void TrainGains(std::vector<ShapedFrame>* frames, HvxcTables* tables) {
  // TrainShapes scaled the shapes after its last choice, so the stored gains are out of date.
  ChooseShapes(*tables, frames);
  std::vector<WeightedVector<1>> gains;
  for (const ShapedFrame& frame : *frames) {
    const float gain = std::min(frame.code.exact_gain, kHighestGain);
    // Dividing by the gain's square makes a miss of 10 at a gain of 100 count as much as a miss of
    // 1 at 10.
    if (gain > 0) gains.push_back({{gain}, {1 / (gain * gain)}});
  }
  float rows[32][1];
  // Starts with equal ratios, from 60 in row 0 to 2000 in row 31, about 12 % apart, which suits an
  // error relative to the gain.
  for (int i = 0; i < 32; ++i) rows[i][0] = 60 * std::pow(2000.0f / 60, static_cast<float>(i) / 31);
  ImproveRows(gains, 100, kHeldGains, rows);
  for (int i = 0; i < 32; ++i) tables->envelope_gain_table[i] = rows[i][0];
}

// Trains one table on the columns from first on; the table's own type sets how many.
template <int kRows, int kWidth>
void TrainSplit(const std::vector<HvxcEnvelopeRest>& rests, int first,
                float (&rows)[kRows][kWidth]) {
  std::vector<WeightedVector<kWidth>> vectors;
  for (const HvxcEnvelopeRest& rest : rests) {
    if (rest.weights[first + kWidth - 1] == 0) continue;  // a high voice without these harmonics
    WeightedVector<kWidth> vector;
    std::copy_n(rest.values + first, kWidth, vector.values);
    std::copy_n(rest.weights + first, kWidth, vector.weights);
    vectors.push_back(vector);
  }
  // With a row of zeros the enhancement never makes a frame worse.
  TrainRows(vectors, 15, {{0, std::vector<float>(kWidth)}}, rows);
}

void TrainEnhancement(const std::vector<VoicedFrame>& frames, HvxcTables* tables) {
  std::vector<HvxcEnvelopeRest> rests;
  for (const VoicedFrame& frame : frames) {
    HvxcEnvelopeCode code;
    shape_gain_vq(*tables, frame.envelope, &code);
    HvxcEnvelopeRest rest;
    MeasureRest(frame.magnitudes, frame.pitch, frame.bin_weights, code, &rest);
    float energy = 0;
    for (int i = 0; i < kHvxcEnhancedHarmonics; ++i) {
      // Entry i of the rest belongs to magnitude i + 1; magnitude 0 is not used here.
      const float weighted = rest.weights[i] * frame.magnitudes[i + 1];
      energy += weighted * weighted;
    }
    if (!(energy > 0)) continue;
    // Multiplying the weight by itself over the energy gives the same loudness-free weight as in
    // AllFrames.
    for (float& weight : rest.weights) weight *= weight / energy;
    rests.push_back(rest);
  }
  TrainSplit(rests, 0, tables->envelope_enhancement_table1);
  TrainSplit(rests, 2, tables->envelope_enhancement_table2);
  TrainSplit(rests, 6, tables->envelope_enhancement_table3);
  TrainSplit(rests, 10, tables->envelope_enhancement_table4);
}

}  // namespace

void TrainEnvelopes(const std::vector<VoicedFrame>& frames, HvxcTables* tables) {
  std::vector<ShapedFrame> shaped = AllFrames(frames);
  TrainShapes(&shaped, tables);
  TrainGains(&shaped, tables);
  TrainEnhancement(frames, tables);
}

}  // namespace OrvanRTC
