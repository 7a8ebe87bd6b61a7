// A start set made by rule, with every printed value in place: both halves of the codec work with
// it until the trained set takes its place.
#include "modules/audio_coding/codecs/hvxc/tables.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <initializer_list>
#include <numbers>

#include "modules/audio_coding/codecs/hvxc/lsp.h"

namespace OrvanRTC {
namespace {

// Starts from a fixed state, so the tables come out the same on every run. All fills share one
// instance, and an added, removed or reordered draw changes whatever is filled after it.
class Noise {
 public:
  float Uniform() {  // -1..1
    state_ = state_ * 1103515245 + 12345;
    return static_cast<float>(static_cast<int32_t>(state_)) / 2147483648.0f;
  }
  float Gaussian() {
    float sum = 0;
    // Each uniform value has variance 1/3, so twelve sum to 4, and halving the sum gives variance
    // 1.
    for (int i = 0; i < 12; ++i) sum += Uniform();
    return sum / 2;
  }

 private:
  uint32_t state_ = 1;
};

void Put(float* row, std::initializer_list<float> values) {
  std::copy(values.begin(), values.end(), row);
}

template <int kRows, int kWidth>
void FillRandom(float (&rows)[kRows][kWidth], float size, Noise* noise) {
  for (auto& row : rows) {
    for (float& value : row) value = size * noise->Gaussian();
  }
}

// Louder rows towards the end; row 0 stays zero.
template <int kRows, int kWidth>
void FillGrowing(float (&rows)[kRows][kWidth], Noise* noise) {
  for (int r = 1; r < kRows; ++r) {
    // The size grows with the square of the row: halfway down the table it is 100.
    const float size = 400 * std::pow(static_cast<float>(r) / kRows, 2.0f);
    for (float& value : rows[r]) value = size * noise->Gaussian();
  }
}

// Sparse noise of unit energy; the first values of row 0 are held.
template <int kRows, int kWidth>
void FillSparse(float (&rows)[kRows][kWidth], std::initializer_list<float> held, Noise* noise) {
  for (auto& row : rows) {
    const size_t start = &row == &rows[0] ? held.size() : 0;
    if (start) Put(row, held);
    float held_energy = 0;
    for (size_t i = 0; i < start; ++i) held_energy += row[i] * row[i];
    float energy = 0;
    for (size_t i = start; i < kWidth; ++i) {
      const float value = noise->Gaussian();
      // Values within 1.1 of zero vanish and the others move towards it: 1.5 becomes 0.4, -1.5
      // becomes -0.4. This makes the rows sparse.
      row[i] = std::copysign(std::max(0.0f, std::abs(value) - 1.1f), value);
      energy += row[i] * row[i];
    }
    // Only the random part is scaled, to the energy that the held values leave free. Holding
    // 0.0497 and -0.2944 uses about 0.089, so the rest is brought to about 0.911.
    const float scale = std::sqrt((1 - held_energy) / energy);
    for (size_t i = start; i < kWidth; ++i) row[i] *= scale;
  }
}

void FillLsps(HvxcTables* tables, Noise* noise) {
  constexpr float kTwoPi = 2 * std::numbers::pi_v<float>;
  for (int r = 0; r < 32; ++r) {
    float* row = tables->lsp_stage1_table[r];
    for (int k = 0; k < 10; ++k) {
      const float x = static_cast<float>(k + 1) / 11;
      // Integer division picks one of eight wave phases and the remainder one of four exponents,
      // which makes 32 different rows. Row 6 gets phase 1/8 and exponent 1.3.
      const float wave = std::sin(kTwoPi * (1.5f * x + static_cast<float>(r / 4) / 8));
      row[k] = std::pow(x, 1 + 0.15f * static_cast<float>(r % 4)) + 0.04f * wave;
    }
    lsp_stabilize(row, 2 * kLspMinSpacing, 10);
  }
  // Has to follow the loop, which would otherwise overwrite these values.
  Put(tables->lsp_stage1_table[0], {0.103f, 0.1499f, 0.19986f, 0.27588f, 0.33392f, 0.40515f,
                                    0.57367f, 0.65024f, 0.77319f, 0.87195f});
  for (HvxcLspSplitTable* table : {&tables->lsp_stage2_table, &tables->lsp_stage2_pred_table}) {
    FillRandom(table->lower, 0.02f, noise);
    FillRandom(table->upper, 0.02f, noise);
  }
  // Replaces just the first three values; others in the row stay random.
  Put(tables->lsp_stage2_table.lower[0], {-0.0009f, 0.0059f, 0.0216f});
  Put(tables->lsp_stage2_pred_table.lower[0], {0.0114f, 0.0075f, 0.014f});
  FillRandom(tables->lsp_enhancement_table, 0.008f, noise);
  Put(tables->lsp_enhancement_table[0], {-0.00568f, 0.00746f, 0.02514f});
}

void FillEnvelopes(HvxcTables* tables, Noise* noise) {
  constexpr float kPi = std::numbers::pi_v<float>;
  for (int i = 0; i < 32; ++i) {
    // Geometric steps from 60 at index 5 to 2100 at index 29; the entries outside that range are
    // overwritten below.
    tables->envelope_gain_table[i] = 60 * std::pow(35.0f, static_cast<float>(i - 5) / 24);
  }
  Put(tables->envelope_gain_table, {14.25f, 24.5f, 51.5f, 38.0f, 156.25f});
  Put(tables->envelope_gain_table + 30, {2238.5f, 2464.0f});
  for (int r = 0; r < 16; ++r) {
    for (int n = 0; n < 44; ++n) {
      const float x = (static_cast<float>(n) + 0.5f) / 44;
      const float a = static_cast<float>(r / 4) / 4;
      const float b = static_cast<float>(r % 4 + 1);
      // Four depths times four cosine rates. Rows 0 to 3 have depth 0 and are flat at 0.9; row 6
      // is 0.9 + 0.15 * cos(3 * pi * x).
      tables->envelope_shape_table[0][r][n] = 0.9f + 0.6f * a * std::cos(kPi * b * x);
      // Row 0 is all zero, so it adds nothing to a shape from the first table.
      tables->envelope_shape_table[1][r][n] = 0.3f * std::sin(kPi * static_cast<float>(r) * x);
    }
  }
  FillGrowing(tables->envelope_enhancement_table1, noise);
  FillGrowing(tables->envelope_enhancement_table2, noise);
  FillGrowing(tables->envelope_enhancement_table3, noise);
  FillGrowing(tables->envelope_enhancement_table4, noise);
}

HvxcTables MakeStartSet() {
  HvxcTables tables = {};
  Noise noise;
  FillLsps(&tables, &noise);
  FillEnvelopes(&tables, &noise);
  FillSparse(tables.vxc_shape_table, {0, 0, 0, 0.0497f, 0, -0.2944f}, &noise);
  Put(tables.vxc_gain_table,
      {16.25f, 41.0f, 81.25f, 191.0f, 376.25f, 517.25f, 607.0f, 814.25f, 1033.0f, 1171.75f,
       1432.25f, 1573.5f, 1784.25f, 2009.25f, 2850.5f, 4692.0f});
  FillSparse(tables.vxc_shape_table_enh, {0, 0, 0, 0, -0.112f, 0, -0.1096f, 0.2099f}, &noise);
  Put(tables.vxc_gain_table_enh,
      {14.5f, 175.5f, 761.5f, 410.0f, 8478.0f, 1285.5f, 3835.0f, 2151.5f});
  return tables;
}

}  // namespace

// Filled during static initialisation, so initialisers of globals in other source files must not
// depend on it.
const HvxcTables kHvxcTables = MakeStartSet();

}  // namespace OrvanRTC
