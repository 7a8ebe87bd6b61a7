/*
 * Finds the line spectral frequencies of a predictor and picks the codebook indices that describe
 * them best under a weighted squared error. pc2lsf gives the target and lsp_weights the weights
 * for both searches. lsp_quantize shortlists first-stage rows, then tries a signed second stage on
 * each of them with and without prediction from the previous vector. lsp_enhancement refines the
 * result, so it has to run after lsp_quantize. The reconstruction steps mirror those of the
 * decoder, which must arrive at the same vector from the indices.
 */
#include "modules/audio_coding/codecs/hvxc/lsp_quantizer.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "modules/audio_coding/codecs/hvxc/lsp.h"
#include "modules/audio_coding/codecs/hvxc/reports.h"

namespace OrvanRTC {
namespace {

constexpr int kHalfOrder = kHvxcOrder / 2;
constexpr int kCandidates = 8;  // first-stage rows that the second stage tries
constexpr float kFar = 1e9f;

// sum of c[k] cos(k w) with x = cos w.
float chebyshev_eval(float x, const float* c) {
  // Clenshaw's recurrence needs no cosine calls. The last line reduces to x * b1 - b2 + c[0].
  float b1 = 0;
  float b2 = 0;
  for (int k = kHalfOrder; k > 0; --k) {
    const float b = 2 * x * b1 - b2 + c[k];
    b2 = b1;
    b1 = b;
  }
  return (2 * x * b1 - b2 + c[0] - b2 + c[0]) / 2;
}

// The sum and the difference of A(z) and its mirror image, without their trivial roots, as series
// in cos w.
void MakeSeries(const float* alpha, float (*series)[kHalfOrder + 1]) {
  float sum[kHalfOrder + 1] = {1};
  float difference[kHalfOrder + 1] = {1};
  for (int i = 1; i <= kHalfOrder; ++i) {
    const float a = -alpha[i - 1];
    const float mirrored = -alpha[kHvxcOrder - i];
    // Subtracting the previous quotient coefficient divides by 1 + z^-1; adding it, one line
    // below, divides by 1 - z^-1. Both quotients are symmetric, so coefficients 0..5 describe them
    // fully.
    sum[i] = a + mirrored - sum[i - 1];
    difference[i] = a - mirrored + difference[i - 1];
  }
  series[0][0] = sum[kHalfOrder];
  series[1][0] = difference[kHalfOrder];
  for (int k = 1; k <= kHalfOrder; ++k) {
    // Coefficients at equal distance k from the centre combine to 2 cos(k w), hence the factor;
    // the centre itself counts once.
    series[0][k] = 2 * sum[kHalfOrder - k];
    series[1][k] = 2 * difference[kHalfOrder - k];
  }
}

// The root between low and low + width, where the series has the given values. It lies below the
// previous root.
float RefineRoot(const float* series, float low, float width, float low_value, float high_value,
                 float previous_root) {
  // Four halvings shrink the bracket to 1/16 of its width, keeping the sign change between low and
  // low + width. A straight line through both end values then places the root.
  for (int i = 0; i < 4; ++i) {
    width *= 0.5f;
    const float middle_value = chebyshev_eval(low + width, series);
    if (low_value * middle_value <= 0) {
      high_value = middle_value;
    } else {
      low += width;
      low_value = middle_value;
    }
  }
  float root = low + width;
  if (low_value != high_value) root = low + width * low_value / (low_value - high_value);
  // Keeps the roots strictly falling in x, and so the frequencies rising, when interpolation lands
  // on or above the last root. The floor of -1 keeps the value within the domain of acos.
  if (root >= previous_root) root = low - width;
  return std::max(root, -1.0f);
}

float WeightedDistance(const float* a, const float* b, const float* weights, int count) {
  float sum = 0;
  for (int i = 0; i < count; ++i) sum += weights[i] * (a[i] - b[i]) * (a[i] - b[i]);
  return sum;
}

// Adds the row that comes closest to target - values, or subtracts it (index + kRows).
template <int kRows>
int32_t AddNearest(const float (&rows)[kRows][5], const float* target, const float* weights,
                   float* values) {
  float residual[5];
  for (int i = 0; i < 5; ++i) residual[i] = target[i] - values[i];
  // What the sign does not change is left out of both errors.
  float energy[kRows];
  float match[kRows];
  for (int row = 0; row < kRows; ++row) {
    float squares = 0;
    float products = 0;
    for (int i = 0; i < 5; ++i) {
      const float weighted = weights[i] * rows[row][i];
      squares += weighted * rows[row][i];
      products += weighted * residual[i];
    }
    energy[row] = squares;
    match[row] = 2 * products;
  }
  int32_t best = 0;
  float best_error = kFar;
  for (int row = 0; row < kRows; ++row) {
    const float error = energy[row] - std::abs(match[row]);
    if (error < best_error) {
      best_error = error;
      best = row;
    }
  }
  const bool subtract = match[best] < 0;
  for (int i = 0; i < 5; ++i) values[i] += subtract ? -rows[best][i] : rows[best][i];
  return subtract ? best + kRows : best;
}

// The best coding found so far in one mode. The error starts at kFar so that the first trial with
// a smaller error fills in the rest.
struct Choice {
  float error = kFar;
  float vector[kHvxcOrder];
  int32_t indices[4];  // LSP1 to LSP4
};

// Codes what the base leaves of the target and keeps the result if it is the best so far.
void TrySecondStage(const HvxcLspSplitTable& table, const float* base, const float* target,
                    const float* weights, int32_t first, bool predicted, Choice* best) {
  float vector[kHvxcOrder];
  std::copy_n(base, kHvxcOrder, vector);
  // The weighted error is a sum over elements, so the lower and upper five can be searched
  // separately and still give the best pair for this base.
  const int32_t lower = AddNearest(table.lower, target, weights, vector);
  const int32_t upper = AddNearest(table.upper, target + 5, weights + 5, vector + 5);
  const float error = WeightedDistance(target, vector, weights, kHvxcOrder);
  if (!(error < best->error)) return;
  best->error = error;
  std::copy_n(vector, kHvxcOrder, best->vector);
  const int32_t indices[4] = {first, lower, upper, predicted};
  std::copy_n(indices, 4, best->indices);
}

}  // namespace

bool pc2lsf(const float* alpha, float* frequencies) {
  float series[2][kHalfOrder + 1];
  MakeSeries(alpha, series);

  // Steps are small near 1 and -1, where the cosine hardly moves.
  constexpr double kStep = 0.031415927;
  static const float linear = static_cast<float>(std::sin(kStep));
  // The step is square * x * x + linear, with square negative: about 0.031 at x = 0 and about
  // 0.002 at x = 1 or -1.
  static const float square = static_cast<float>(4 - 4 * std::cos(kStep) - linear);

  int found = 0;
  int current = 0;  // the roots of the two series alternate
  float x = 1;
  float value = chebyshev_eval(x, series[current]);
  // Above any cosine, so the first root passes the order check in RefineRoot.
  float previous_root = 2;
  while (found < kHvxcOrder && x > -1) {
    const float next = std::max(x - (square * x * x + linear), -1.0f);
    const float next_value = chebyshev_eval(next, series[current]);
    if (value * next_value > 0) {
      x = next;
      value = next_value;
      continue;
    }
    // The scan moves down from x = 1, so next is the low end of the bracket and x the high end.
    // Falling x means rising frequency.
    x = RefineRoot(series[current], next, x - next, next_value, value, previous_root);
    frequencies[found++] = std::acos(x) / std::numbers::pi_v<float>;
    previous_root = x;
    // The next root belongs to the other series, whose value is needed at the same x before the
    // scan goes on.
    current ^= 1;
    value = chebyshev_eval(x, series[current]);
  }
  if (found == kHvxcOrder) return true;
  HvxcPrint(HvxcStream::kOutput, "\nWARNING: pc2lsf failed to find all lsf nf=%d np=%d\n", found,
            kHvxcOrder);
  return false;
}

void lsp_weights(const float* frequencies, float* weights) {
  constexpr float kFactors[kHvxcOrder] = {
      1, 1, 1, 1, 0.694f, 0.48163602f, 0.3342554f, 0.23197325f, 0.11830635f, 0.06033624f};
  // A frequency weighs more the closer its neighbours are, with 0 and 1 as the outer neighbours.
  // The floor limits a reciprocal to 64. With frequencies 0.1 and 0.2 at the start, the first
  // weight is 10 + 10 = 20.
  float below = 1 / std::max(frequencies[0], kLspMinSpacing);
  for (int i = 0; i < kHvxcOrder; ++i) {
    const float next = i + 1 < kHvxcOrder ? frequencies[i + 1] : 1.0f;
    const float above = 1 / std::max(next - frequencies[i], kLspMinSpacing);
    weights[i] = (below + above) * kFactors[i];
    below = above;
  }
}

void lsp_quantize(const HvxcTables& tables, const float* target, const float* previous,
                  const float* weights, float* quantized, int32_t* indices) {
  struct Candidate {
    float distance = kFar;
    int32_t row = 0;
  } candidates[kCandidates];
  for (int32_t row = 0; row < 32; ++row) {
    const float distance =
        WeightedDistance(target, tables.lsp_stage1_table[row], weights, kHvxcOrder);
    // Insertion into a list sorted by distance. A place equal to kCandidates means the row is no
    // better than the eight kept; otherwise the last entry drops out.
    int place = kCandidates;
    while (place > 0 && distance < candidates[place - 1].distance) --place;
    if (place == kCandidates) continue;
    std::copy_backward(candidates + place, candidates + kCandidates - 1, candidates + kCandidates);
    candidates[place] = {distance, row};
  }

  Choice direct;
  Choice predicted;
  for (const Candidate& candidate : candidates) {
    const float* row = tables.lsp_stage1_table[candidate.row];
    TrySecondStage(tables.lsp_stage2_table, row, target, weights, candidate.row, false, &direct);
    float base[kHvxcOrder];
    for (int i = 0; i < kHvxcOrder; ++i) {
      // The same mix as in DecodeLsps. previous must be the stabilised vector from before any
      // enhancement, as that is what the decoder stores.
      base[i] = kLspPrediction * previous[i] + (1 - kLspPrediction) * row[i];
    }
    TrySecondStage(tables.lsp_stage2_pred_table, base, target, weights, candidate.row, true,
                   &predicted);
  }
  const Choice& best = predicted.error < direct.error ? predicted : direct;
  std::copy_n(best.vector, kHvxcOrder, quantized);
  std::copy_n(best.indices, 4, indices);
  // DecodeLsps ends with this step too. Without it here, the two sides would predict from
  // different vectors.
  lsp_stabilize(quantized, kLspMinSpacing, kHvxcOrder);
}

int32_t lsp_enhancement(const HvxcTables& tables, const float* target, const float* weights,
                        float* quantized) {
  float residual[kHvxcOrder];
  // The rows are compared with what is still missing, all 256 of them, before order is restored.
  // The spacing rules in lsp_add_enhancement can therefore shift the final vector away from the
  // plain sum.
  for (int i = 0; i < kHvxcOrder; ++i) residual[i] = target[i] - quantized[i];
  int32_t best = 0;
  float best_error = kFar;
  for (int32_t row = 0; row < 256; ++row) {
    const float error =
        WeightedDistance(residual, tables.lsp_enhancement_table[row], weights, kHvxcOrder);
    if (error < best_error) {
      best_error = error;
      best = row;
    }
  }
  lsp_add_enhancement(quantized, tables.lsp_enhancement_table[best]);
  return best;
}

}  // namespace OrvanRTC
