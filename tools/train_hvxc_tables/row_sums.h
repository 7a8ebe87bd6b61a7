// Codebook rows as weighted means of the vectors that chose them.
#ifndef TOOLS_TRAIN_HVXC_TABLES_ROW_SUMS_H_
#define TOOLS_TRAIN_HVXC_TABLES_ROW_SUMS_H_

#include <algorithm>
#include <random>
#include <vector>

#include "tools/parallel.h"

namespace OrvanRTC {

// The first values of a row that every build of the codec has.
struct HeldRow {
  // The list may be shorter than the row; values past its end are left to training.
  int row;
  std::vector<float> values;
};
using HeldRows = std::vector<HeldRow>;

// Overwrites the start of the held rows. A list must not be longer than kWidth.
template <int kRows, int kWidth>
void PutHeld(const HeldRows& held, float (&rows)[kRows][kWidth]) {
  for (const HeldRow& row : held) {
    std::copy(row.values.begin(), row.values.end(), rows[row.row]);
  }
}

// Collects, for each row and position, the weighted sum and the weights needed for a mean. The
// members have no initial values, so an object has to be zeroed before the first Add.
template <int kRows, int kWidth>
struct RowSums {
  double values[kRows][kWidth];
  double weights[kRows][kWidth];
  int counts[kRows];

  void Add(int row, const float* vector, const float* vector_weights) {
    ++counts[row];
    for (int i = 0; i < kWidth; ++i) {
      values[row][i] += static_cast<double>(vector_weights[i]) * vector[i];
      weights[row][i] += vector_weights[i];
    }
  }

  RowSums& operator+=(const RowSums& other) {
    for (int row = 0; row < kRows; ++row) {
      counts[row] += other.counts[row];
      for (int i = 0; i < kWidth; ++i) {
        values[row][i] += other.values[row][i];
        weights[row][i] += other.weights[row][i];
      }
    }
    return *this;
  }

  // Rows that hardly anything chose start again near the busiest one.
  void Renew(const HeldRows& held, std::mt19937* random, float (&rows)[kRows][kWidth]) const {
    constexpr int kFewest = 20;
    for (int row = 0; row < kRows; ++row) {
      for (int i = 0; i < kWidth; ++i) {
        // The weighted mean is the value with the least error as NearestRow measures it: 0.2 with
        // weight 1 and 0.5 with weight 3 give 1.7 / 4 = 0.425. A position without weight keeps its
        // old value, which also avoids dividing by zero.
        if (weights[row][i] > 0) {
          rows[row][i] = static_cast<float>(values[row][i] / weights[row][i]);
        }
      }
    }
    // Needs the loop above to be complete, since the busiest row's new mean is what the others are
    // copied from.
    const auto busiest = std::max_element(counts, counts + kRows) - counts;
    for (int row = 0; row < kRows; ++row) {
      if (counts[row] >= kFewest) continue;
      for (int i = 0; i < kWidth; ++i) {
        const float part = static_cast<float>((*random)() % 1001) / 1000;  // the same everywhere
        // Each value gets its own factor between 0.9 and 1.1, so the copies part from the busiest
        // row and share its vectors in the next pass.
        rows[row][i] = rows[busiest][i] * (0.9f + 0.2f * part);
      }
    }
    // Last, because both loops above write over held values.
    PutHeld(held, rows);
  }
};

template <int kWidth>
struct WeightedVector {
  float values[kWidth];
  float weights[kWidth];
};

template <int kRows, int kWidth>
int NearestRow(const float (&rows)[kRows][kWidth], const WeightedVector<kWidth>& vector) {
  float errors[kRows];
  for (int row = 0; row < kRows; ++row) {
    float error = 0;
    for (int i = 0; i < kWidth; ++i) {
      const float difference = rows[row][i] - vector.values[i];
      error += vector.weights[i] * difference * difference;
    }
    errors[row] = error;
  }
  // On a tie the lowest row wins. Of two equal rows the second is thus chosen by nothing, and
  // Renew moves it.
  return static_cast<int>(std::min_element(errors, errors + kRows) - errors);
}

// k-means from the given rows on.
template <int kRows, int kWidth>
void ImproveRows(std::vector<WeightedVector<kWidth>>& vectors, int passes, const HeldRows& held,
                 float (&rows)[kRows][kWidth]) {
  std::mt19937 random(1);
  // Held values must be in place before the first pass lets vectors choose their rows.
  PutHeld(held, rows);
  for (int pass = 0; pass < passes; ++pass) {
    using Sums = RowSums<kRows, kWidth>;
    // Rows are only read here and change afterwards in Renew, so all vectors of a pass choose
    // among the same rows.
    const Sums sums = SumOver<Sums>(vectors, [&](Sums* sum, const WeightedVector<kWidth>& vector) {
      sum->Add(NearestRow(rows, vector), vector.values, vector.weights);
    });
    sums.Renew(held, &random, rows);
  }
}

// k-means from random vectors on.
template <int kRows, int kWidth>
void TrainRows(std::vector<WeightedVector<kWidth>>& vectors, int passes, const HeldRows& held,
               float (&rows)[kRows][kWidth]) {
  std::mt19937 random(0);
  // The modulo needs at least one vector. The same vector may be drawn for two rows.
  for (auto& row : rows) std::copy_n(vectors[random() % vectors.size()].values, kWidth, row);
  ImproveRows(vectors, passes, held, rows);
}

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_HVXC_TABLES_ROW_SUMS_H_
