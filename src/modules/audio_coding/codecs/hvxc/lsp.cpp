/*
 * Converts line spectral pairs to predictor coefficients and keeps LSP vectors ordered and apart.
 * The conversion multiplies out two polynomials, one from the odd and one from the even LSPs, and
 * averages them. The repair functions work on the 0..1 scale, the conversion on fractions of the
 * sampling rate, so callers halve a vector in between.
 */
#include "modules/audio_coding/codecs/hvxc/lsp.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace OrvanRTC {
namespace {

// Coefficients 0..10 of the product of (1 - 2 cos(w) z^-1 + z^-2) over every second LSP.
void ExpandQuadratics(const float* lsp, double* product) {
  std::fill_n(product, kHvxcOrder + 1, 0.0);
  product[0] = 1;
  for (int pair = 0; pair < kHvxcOrder / 2; ++pair) {
    const double c = -2 * std::cos(2 * std::numbers::pi * lsp[2 * pair]);
    // Runs downwards so that product[i - 1] and product[i - 2] still belong to the product without
    // this factor.
    for (int i = 2 * pair + 2; i >= 2; --i) product[i] += c * product[i - 1] + product[i - 2];
    product[1] += c;
  }
}

}  // namespace

void hvxc_lsp_to_lpc(const float* lsp, float* alpha) {
  double p[kHvxcOrder + 1];
  double q[kHvxcOrder + 1];
  ExpandQuadratics(lsp + 1, p);
  ExpandQuadratics(lsp + 2, q);
  for (int k = 1; k <= kHvxcOrder; ++k) {
    // p gets its trivial factor 1 + z^-1 and q its 1 - z^-1; half their sum is A(z), and the minus
    // sign turns its coefficients into alpha_k.
    alpha[k] = static_cast<float>(-(p[k] + p[k - 1] + q[k] - q[k - 1]) / 2);
  }
}

void lsp_stabilize(float* vector, float min_spacing, int count) {
  std::sort(vector, vector + count);
  for (int i = 0; i < count; ++i) vector[i] = std::max(vector[i], min_spacing);
  for (int i = 1; i < count; ++i) {
    if (vector[i] - vector[i - 1] < min_spacing) vector[i] = vector[i - 1] + min_spacing;
  }
  for (int i = 0; i < count; ++i) vector[i] = std::min(vector[i], 1 - min_spacing);
  // The upward pass can push values past the upper limit. After the cut this pass makes room again
  // from the top down.
  for (int i = count - 1; i > 0; --i) {
    if (vector[i] - vector[i - 1] < min_spacing) vector[i - 1] = vector[i] - min_spacing;
  }
}

void lsp_add_enhancement(float* lsp, const float* row) {
  constexpr float kGap = 0.02f;
  for (int i = 0; i < kHvxcOrder; ++i) lsp[i] += row[i];
  for (int i = 0; i < 2; ++i) {
    if (lsp[i + 1] < lsp[i]) std::swap(lsp[i], lsp[i + 1]);
    if (lsp[i + 1] - lsp[i] < kGap) lsp[i + 1] = lsp[i] + kGap;
  }
  for (int i = 2; i < 6; ++i) {
    if (lsp[i + 1] - lsp[i] >= kGap) continue;
    const float mean = (lsp[i] + lsp[i + 1]) / 2;
    // Both move equally far from their mean, which also puts a reversed pair in order: 0.41 and
    // 0.40 become 0.395 and 0.415.
    lsp[i] = mean - kGap / 2;
    lsp[i + 1] = mean + kGap / 2;
  }
  for (int i = 6; i < 9; ++i) {
    if (lsp[i + 1] < lsp[i]) std::swap(lsp[i], lsp[i + 1]);
  }
  for (int i = 6; i < 9; ++i) {
    if (lsp[i + 1] - lsp[i] < kGap) lsp[i] = lsp[i + 1] - kGap;
  }
  // No speech needs it, but a filter of any other vector grows beyond all bounds.
  if (!std::is_sorted(lsp, lsp + kHvxcOrder) || lsp[0] <= 0 || lsp[kHvxcOrder - 1] >= 1) {
    lsp_stabilize(lsp, kLspMinSpacing, kHvxcOrder);
  }
}

void lsp_set_flat(float* lsp) {
  for (int i = 0; i < kHvxcOrder; ++i) {
    lsp[i] = static_cast<float>(i + 1) / static_cast<float>(kHvxcOrder + 1);
  }
}

}  // namespace OrvanRTC
