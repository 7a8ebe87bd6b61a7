/*
 * Learns the three codebooks much as k-means does: frames pick rows, then rows move to suit their
 * frames. TrainLtpCodebooks sorts the frames by the sum of their taps, cuts them into three groups
 * and seeds each book from its own group. In each pass Assign chooses one book per frame and one
 * row per subframe, and Update solves for new taps and probabilities. The results go back into
 * SilkTables after each pass, so the next one works with taps already rounded to Q14.
 */
#include "tools/train_silk_tables/ltp_training.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <random>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "tools/parallel.h"
#include "tools/train_silk_tables/table_building.h"

namespace OrvanRTC {
namespace {

constexpr int kPasses = 20;
// Passes 0 to 3 leave a frame in the book its tap sum gave it; from pass 4 on it may move.
constexpr int kPassesInOwnBook = 4;
// At the encoder's full price of a bit, rows that only some frames need would fade away.
constexpr float kBitPrice = 0.5f;
constexpr int kRows = 70;  // of all three books
// Row v of book p sits at kFirstRow[p] + v, so the books have 10, 20 and 40 rows; the last entry
// only marks the end.
constexpr int kFirstRow[4] = {0, 10, 30, kRows};

// The normal equations of one row: the taps with the least total error satisfy weights * taps =
// weighted_taps.
struct RowSum {
  double weights[5][5] = {};
  double weighted_taps[5] = {};
  int count = 0;
};

struct Sums {
  RowSum rows[kRows];

  Sums& operator+=(const Sums& other) {
    for (int v = 0; v < kRows; ++v) {
      for (int i = 0; i < 5; ++i) {
        for (int j = 0; j < 5; ++j) rows[v].weights[i][j] += other.rows[v].weights[i][j];
        rows[v].weighted_taps[i] += other.rows[v].weighted_taps[i];
      }
      rows[v].count += other.rows[v].count;
    }
    return *this;
  }
};

struct Item {
  const LtpFrame* frame;
  int book;
};

struct Codebooks {
  float taps[kRows][5];
  float bits[kRows];
};

float TapSum(const LtpFrame& frame) {
  float sum = 0;
  for (const auto& taps : frame.taps) sum = std::accumulate(taps, taps + 5, sum);
  return sum;
}

void Load(Codebooks* books, const SilkTables& tables) {
  for (int p = 0; p < 3; ++p) {
    const SilkLtpCodebook codebook = GetSilkLtpCodebook(tables, p);
    for (int v = 0; v < codebook.size; ++v) {
      for (int i = 0; i < 5; ++i) {
        // Q14 to float: 8192 becomes 0.5. The bits below are in Q6, where 160 means 2.5 bits.
        books->taps[kFirstRow[p] + v][i] = static_cast<float>(codebook.taps_Q14[v][i]) / 16384.0f;
      }
      books->bits[kFirstRow[p] + v] = static_cast<float>(codebook.bits_Q6[v]) / 64.0f;
    }
  }
}

// Weighted squared error plus the price of the row's bits: with mu at 0.1, a row of 3 bits adds
// 0.5 * 0.1 * 3 = 0.15.
float Cost(const LtpFrame& frame, int k, const Codebooks& books, int row) {
  float difference[5];
  for (int i = 0; i < 5; ++i) difference[i] = frame.taps[k][i] - books.taps[row][i];
  float cost = kBitPrice * frame.mu * books.bits[row];
  for (int i = 0; i < 5; ++i) {
    float sum = 0;
    for (int j = 0; j < 5; ++j) sum += frame.weights[k][i][j] * difference[j];
    cost += difference[i] * sum;
  }
  return cost;
}

// The rows that fit the subframes best within one book; returns their cost.
float SearchBook(const LtpFrame& frame, const Codebooks& books, int book, int rows[4]) {
  float total = 0;
  for (int k = 0; k < 4; ++k) {
    float lowest = std::numeric_limits<float>::max();
    for (int v = kFirstRow[book]; v < kFirstRow[book + 1]; ++v) {
      const float cost = Cost(frame, k, books, v);
      if (cost < lowest) {
        lowest = cost;
        rows[k] = v;
      }
    }
    total += lowest;
  }
  return total;
}

void Assign(Sums* sums, Item* item, const Codebooks& books, bool free_choice) {
  int rows[4];
  // The frame's present book is searched first and yields only to a strictly lower cost, so a tie
  // does not move the frame.
  float lowest = SearchBook(*item->frame, books, item->book, rows);
  for (int book = 0; free_choice && book < 3; ++book) {
    int candidate[4];
    const float cost = SearchBook(*item->frame, books, book, candidate);
    if (cost < lowest) {
      lowest = cost;
      item->book = book;
      std::copy(candidate, candidate + 4, rows);
    }
  }
  for (int k = 0; k < 4; ++k) {
    RowSum& row = sums->rows[rows[k]];
    for (int i = 0; i < 5; ++i) {
      for (int j = 0; j < 5; ++j) {
        row.weights[i][j] += item->frame->weights[k][i][j];
        row.weighted_taps[i] +=
            static_cast<double>(item->frame->weights[k][i][j]) * item->frame->taps[k][j];
      }
    }
    ++row.count;
  }
}

// Solves weights * taps = weighted_taps; the matrix is symmetric and positive.
void Solve(const RowSum& sum, double taps[5]) {
  double m[5][6];
  for (int i = 0; i < 5; ++i) {
    std::copy_n(sum.weights[i], 5, m[i]);
    // Lifts the diagonal a hair, to keep the pivots off zero when few subframes leave the matrix
    // nearly singular.
    m[i][i] *= 1.0 + 1e-9;
    m[i][5] = sum.weighted_taps[i];
  }
  for (int column = 0; column < 5; ++column) {
    for (int row = column + 1; row < 5; ++row) {
      const double factor = m[row][column] / m[column][column];
      for (int j = column; j < 6; ++j) m[row][j] -= factor * m[column][j];
    }
  }
  for (int i = 4; i >= 0; --i) {
    taps[i] = m[i][5];
    for (int j = i + 1; j < 5; ++j) taps[i] -= m[i][j] * taps[j];
    taps[i] /= m[i][i];
  }
}

int16_t TapQ14(double tap) {
  // The differences between taps must fit 16 bits.
  return static_cast<int16_t>(std::clamp(std::lround(tap * 16384.0), -4767L, 16768L));
}

template <int kVectors>
void Update(SilkLtpTables<kVectors>* tables, const RowSum* sums) {
  std::vector<double> shares;
  for (int v = 0; v < kVectors; ++v) {
    shares.push_back(sums[v].count);
    // Without subframes the matrix is all zero and Solve would divide by zero, so the row keeps
    // its taps. Its zero share is pushed all the same, to keep shares in step with the rows.
    if (sums[v].count == 0) continue;
    double taps[5];
    Solve(sums[v], taps);
    std::transform(taps, taps + 5, tables->taps_Q14[v], TapQ14);
  }
  MakeCdf(tables->cdf, shares, kMinRowWidth);
}

void Update(SilkTables* tables, const Sums& sums) {
  Update(&tables->ltp_weak, sums.rows + kFirstRow[0]);
  Update(&tables->ltp_middle, sums.rows + kFirstRow[1]);
  Update(&tables->ltp_strong, sums.rows + kFirstRow[2]);
  // Has to follow the three updates, which would overwrite pinned taps.
  PinFirstLtpRows(tables);
  SetCosts(tables);
}

template <int kVectors>
void StartFrom(SilkLtpTables<kVectors>* tables, const std::vector<Item>& items, size_t begin,
               size_t end, std::mt19937* random) {
  for (auto& row : tables->taps_Q14) {
    // Draws a random subframe of a random frame in the group, which must not be empty.
    const auto& taps = items[begin + (*random)() % (end - begin)].frame->taps[(*random)() % 4];
    std::transform(taps, taps + 5, row, TapQ14);
  }
}

}  // namespace

void TrainLtpCodebooks(SilkTables* tables, const std::vector<LtpFrame>& frames) {
  std::vector<Item> items;
  for (const LtpFrame& frame : frames) items.push_back({&frame, 0});
  std::stable_sort(items.begin(), items.end(), [](const Item& a, const Item& b) {
    return TapSum(*a.frame) < TapSum(*b.frame);
  });
  size_t cuts[4];
  // With 1000 frames, an entry of 20000 puts the cut at frame 305, and one of 65535 puts it at the
  // end.
  for (int p = 0; p < 4; ++p) cuts[p] = items.size() * kSilkPeriodicityCdf[p] / 65535;
  for (int p = 0; p < 3; ++p) {
    for (size_t i = cuts[p]; i < cuts[p + 1]; ++i) items[i].book = p;
  }
  std::mt19937 random(3);
  StartFrom(&tables->ltp_weak, items, cuts[0], cuts[1], &random);
  StartFrom(&tables->ltp_middle, items, cuts[1], cuts[2], &random);
  StartFrom(&tables->ltp_strong, items, cuts[2], cuts[3], &random);
  PinFirstLtpRows(tables);

  for (int pass = 0; pass < kPasses; ++pass) {
    Codebooks books;
    Load(&books, *tables);
    const Sums sums = SumOver<Sums>(
        items, [&](Sums* sum, Item& item) { Assign(sum, &item, books, pass >= kPassesInOwnBook); });
    Update(tables, sums);
  }
}

}  // namespace OrvanRTC
