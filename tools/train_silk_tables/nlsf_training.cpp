/*
 * Trains a multi-stage vector quantiser for NLSF vectors, one codebook for each pair of order and
 * signal type. Trainer first fits the stages one after another, each to what the earlier ones
 * leave over, and then refines them together: every frame searches all stages anew, and each stage
 * is refitted while the others stand still. The link between the steps is Item::rest, the part of
 * a frame that its chosen rows do not yet explain. Train then writes rows and probabilities into
 * the tables, and SetMinSpacing takes the smallest allowed gaps from the same frames.
 */
#include "tools/train_silk_tables/nlsf_training.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>

#include "tools/parallel.h"
#include "tools/train_silk_tables/table_building.h"

namespace OrvanRTC {
namespace {

constexpr int kFirstStagePasses = 15;
constexpr int kLaterStagePasses = 8;
constexpr int kJointPasses = 10;
constexpr int kSurvivors = 8;
constexpr int kFewestFrames = 20;  // a row with fewer starts again elsewhere

using Row = float[kSilkMaxOrder];

struct Stage {
  // Until counts exist, all rows cost the same: 5 bits each in a stage of 32.
  explicit Stage(int size) : rows(size), bits(size, std::log2(static_cast<float>(size))) {}
  struct Vector {
    // Wrapped in a struct because a std::vector cannot hold bare arrays as elements.
    Row values = {};
  };
  std::vector<Vector> rows;
  std::vector<float> bits;
};

// A frame on its way through the stages.
struct Item {
  const NlsfFrame* frame;
  Row rest;  // what the stages so far leave
  int indices[kSilkMaxNlsfStages];
};

// Weighted sums by row of one stage.
struct RowSums {
  // values holds weight times value, so values / weights is the weighted mean of each coefficient.
  struct Cell {
    double values[kSilkMaxOrder] = {};
    double weights[kSilkMaxOrder] = {};
    int count = 0;
  };
  std::vector<Cell> cells;

  void Add(int row, const float* values, const float* weights) {
    // A fresh sum has no cells and grows to the highest row seen, so callers must resize it to the
    // full stage before they index it by row.
    if (cells.size() <= static_cast<size_t>(row)) cells.resize(row + 1);
    Cell& cell = cells[row];
    for (int i = 0; i < kSilkMaxOrder; ++i) {
      cell.values[i] += static_cast<double>(weights[i]) * values[i];
      cell.weights[i] += weights[i];
    }
    ++cell.count;
  }
  RowSums& operator+=(const RowSums& other) {
    if (cells.size() < other.cells.size()) cells.resize(other.cells.size());
    for (size_t row = 0; row < other.cells.size(); ++row) {
      for (int i = 0; i < kSilkMaxOrder; ++i) {
        cells[row].values[i] += other.cells[row].values[i];
        cells[row].weights[i] += other.cells[row].weights[i];
      }
      cells[row].count += other.cells[row].count;
    }
    return *this;
  }
};

// Runs over kSilkMaxOrder, a multiple of four, for either order; unused places of a shorter frame
// must have zero weight. Four separate sums let the compiler use vector instructions without
// reordering float additions.
float Distance(const Row& x, const Row& y, const Row& weights) {
  float sums[4] = {};
  for (int i = 0; i < kSilkMaxOrder; i += 4) {
    for (int lane = 0; lane < 4; ++lane) {
      const float difference = x[i + lane] - y[i + lane];
      sums[lane] += weights[i + lane] * difference * difference;
    }
  }
  return (sums[0] + sums[1]) + (sums[2] + sums[3]);
}

void SetBits(Stage* stage, const RowSums& sums) {
  double total = 0;
  for (const RowSums::Cell& cell : sums.cells) total += std::max(cell.count, 1);
  // A row without frames counts as one, which keeps its logarithm finite. Counts of 6, 2 and 0
  // make a total of 9 and cost about 0.58, 2.17 and 3.17 bits.
  for (size_t v = 0; v < stage->bits.size(); ++v) {
    stage->bits[v] = static_cast<float>(-std::log2(std::max(sums.cells[v].count, 1) / total));
  }
}

// Keeps pointers to the frames, which must outlive it and must not be empty, since rows are drawn
// from them at random. Count may be called only after Train, whose joint passes fill counts_.
class Trainer {
 public:
  Trainer(const std::vector<NlsfFrame>& frames, const int* sizes, int stages) {
    for (const NlsfFrame& frame : frames) {
      Item item{&frame, {}, {}};
      std::copy(frame.nlsf, frame.nlsf + kSilkMaxOrder, item.rest);
      items_.push_back(item);
    }
    for (int s = 0; s < stages; ++s) stages_.emplace_back(sizes[s]);
  }

  void Train() {
    for (size_t s = 0; s < stages_.size(); ++s) TrainStage(static_cast<int>(s));
    for (int pass = 0; pass < kJointPasses; ++pass) TrainTogether();
  }

  const std::vector<Stage>& stages() const { return stages_; }
  int Count(int stage, int row) const { return counts_[stage].cells[row].count; }

 private:
  void TrainStage(int s) {
    Stage& stage = stages_[s];
    const int size = static_cast<int>(stage.rows.size());
    // Row 0 of a later stage starts as the zero vector, a choice that leaves the rest as it is;
    // the other rows start from random frames.
    for (int v = s == 0 ? 0 : 1; v < size; ++v) {
      std::copy_n(items_[random_() % items_.size()].rest, kSilkMaxOrder, stage.rows[v].values);
    }
    const int passes = s == 0 ? kFirstStagePasses : kLaterStagePasses;
    for (int pass = 0; pass < passes; ++pass) {
      RowSums sums = SumOver<RowSums>(items_, [&](RowSums* sum, Item& item) {
        item.indices[s] = Nearest(stage, item);
        sum->Add(item.indices[s], item.rest, item.frame->weights);
      });
      sums.cells.resize(size);
      Move(&stage, sums);
      SetBits(&stage, sums);
      // Not after the last pass, because a restarted row needs another round to settle and to get
      // a true count.
      if (pass + 1 < passes) RestartEmptyRows(&stage, s, &sums);
    }
    // The rows moved after the last assignment, so each item chooses once more before its row is
    // subtracted for the next stage. The bounds cover each item exactly once (of 100 items, piece
    // 0 takes item 0 and piece 1 takes 1 and 2), so the jobs share no item.
    RunJobs(64, [&](int piece) {
      const size_t end = items_.size() * (piece + 1) / 64;
      for (size_t i = items_.size() * piece / 64; i < end; ++i) {
        Item& item = items_[i];
        item.indices[s] = Nearest(stage, item);
        const Row& row = stage.rows[item.indices[s]].values;
        for (int j = 0; j < kSilkMaxOrder; ++j) item.rest[j] -= row[j];
      }
    });
  }

  static int Nearest(const Stage& stage, const Item& item) {
    int best = 0;
    float lowest = std::numeric_limits<float>::max();
    for (size_t v = 0; v < stage.rows.size(); ++v) {
      const float cost = Distance(item.rest, stage.rows[v].values, item.frame->weights) +
                         item.frame->mu * stage.bits[v];
      if (cost < lowest) {
        lowest = cost;
        best = static_cast<int>(v);
      }
    }
    return best;
  }

  // Each row becomes the mean of its vectors.
  static void Move(Stage* stage, const RowSums& sums) {
    for (size_t v = 0; v < stage->rows.size(); ++v) {
      const RowSums::Cell& cell = sums.cells[v];
      for (int i = 0; i < kSilkMaxOrder; ++i) {
        // Keeps the old value where nothing was weighed: in rows without frames, and in the places
        // beyond the order.
        if (cell.weights[i] > 0) {
          stage->rows[v].values[i] = static_cast<float>(cell.values[i] / cell.weights[i]);
        }
      }
    }
  }

  void RestartEmptyRows(Stage* stage, int s, RowSums* sums) {
    std::vector<int> empty;
    for (size_t v = 0; v < stage->rows.size(); ++v) {
      if (sums->cells[v].count < kFewestFrames) empty.push_back(static_cast<int>(v));
    }
    for (const int v : empty) {
      // Looked up anew for each empty row: the count is halved below, so several empty rows can
      // split different crowded ones.
      const auto fullest = std::max_element(
          sums->cells.begin(), sums->cells.end(),
          [](const RowSums::Cell& a, const RowSums::Cell& b) { return a.count < b.count; });
      const int crowded = static_cast<int>(fullest - sums->cells.begin());
      // Walks on from a random item to a member of the crowded row; the indices must still be
      // those that were counted in sums.
      size_t i = random_() % items_.size();
      while (items_[i].indices[s] != crowded) i = (i + 1) % items_.size();
      std::copy_n(items_[i].rest, kSilkMaxOrder, stage->rows[v].values);
      // The two will share what the crowded row had.
      fullest->count /= 2;
      // Half the frames means one bit more: if the crowded row cost 3 bits, both now cost 4.
      stage->bits[v] = stage->bits[crowded] += 1.0f;
    }
  }

  void TrainTogether() {
    RunJobs(64, [&](int piece) {
      const size_t end = items_.size() * (piece + 1) / 64;
      for (size_t i = items_.size() * piece / 64; i < end; ++i) Search(&items_[i]);
    });
    counts_.clear();
    for (size_t s = 0; s < stages_.size(); ++s) {
      Stage& stage = stages_[s];
      // The items' rests still refer to these rows, so they are needed after Move has changed the
      // stage.
      const Stage old = stage;
      RowSums sums = SumOver<RowSums>(items_, [&](RowSums* sum, Item& item) {
        Row wanted;
        const Row& row = old.rows[item.indices[s]].values;
        // Adding the row back gives what this stage would have to supply for no error at all,
        // given the rows of the other stages.
        for (int i = 0; i < kSilkMaxOrder; ++i) wanted[i] = item.rest[i] + row[i];
        sum->Add(item.indices[s], wanted, item.frame->weights);
      });
      sums.cells.resize(stage.rows.size());
      Move(&stage, sums);
      SetBits(&stage, sums);
      counts_.push_back(sums);
      // Keeps rest equal to the frame minus its current rows, so that the next stage is fitted to
      // the new values. A rest of 0.20 becomes 0.18 when the row moves from 0.30 to 0.32.
      for (Item& item : items_) {
        const int v = item.indices[s];
        for (int i = 0; i < kSilkMaxOrder; ++i) {
          item.rest[i] += old.rows[v].values[i] - stage.rows[v].values[i];
        }
      }
    }
  }

  // The encoder's search with fewer survivors; leaves the final error in item->rest.
  void Search(Item* item) const {
    struct Path {
      Row rest;
      float bits;
      int indices[kSilkMaxNlsfStages];
    };
    struct Candidate {
      float cost;
      int path, row;
    };
    // Stages read one buffer and write the other, because several survivors may descend from the
    // same path.
    Path paths[2][kSurvivors];
    std::copy_n(item->frame->nlsf, kSilkMaxOrder, paths[0][0].rest);
    paths[0][0].bits = 0;
    int survivors = 1;
    for (size_t s = 0; s < stages_.size(); ++s) {
      const Stage& stage = stages_[s];
      const Path* from = paths[s % 2];
      Path* to = paths[(s + 1) % 2];
      Candidate best[kSurvivors];
      int kept = 0;
      for (int n = 0; n < survivors; ++n) {
        for (size_t v = 0; v < stage.rows.size(); ++v) {
          // The rest already holds the whole error so far, so only the bits are added up along the
          // path.
          const float cost = Distance(from[n].rest, stage.rows[v].values, item->frame->weights) +
                             item->frame->mu * (from[n].bits + stage.bits[v]);
          if (kept == kSurvivors && cost >= best[kept - 1].cost) continue;
          // Insertion into a list sorted by cost; once it is full, the worst entry is dropped.
          // With 1, 3 and 5 kept, a cost of 2 shifts 5 and 3 up and lands in second place.
          int place = kept < kSurvivors ? kept++ : kept - 1;
          for (; place > 0 && cost < best[place - 1].cost; --place) best[place] = best[place - 1];
          best[place] = {cost, n, static_cast<int>(v)};
        }
      }
      for (int k = 0; k < kept; ++k) {
        to[k] = from[best[k].path];
        const Row& row = stage.rows[best[k].row].values;
        for (int i = 0; i < kSilkMaxOrder; ++i) to[k].rest[i] -= row[i];
        to[k].bits += stage.bits[best[k].row];
        to[k].indices[s] = best[k].row;
      }
      survivors = kept;
    }
    // The last stage wrote to this buffer, and its first path is the cheapest.
    const Path& winner = paths[stages_.size() % 2][0];
    std::copy_n(winner.rest, kSilkMaxOrder, item->rest);
    std::copy_n(winner.indices, stages_.size(), item->indices);
  }

  std::vector<Item> items_;
  std::vector<Stage> stages_;
  std::vector<RowSums> counts_;  // by stage
  // A fixed seed makes the random draws the same in every run.
  std::mt19937 random_{2};
};

// The value that one frame in 500 falls below, gap by gap.
void SetMinSpacing(int16_t* min_spacing_Q15, const std::vector<NlsfFrame>& frames, int order) {
  std::vector<float> gaps(frames.size());
  // There is one gap more than coefficients: the first is measured from 0 and the last up to 1.
  for (int i = 0; i <= order; ++i) {
    for (size_t f = 0; f < frames.size(); ++f) {
      const float above = i < order ? frames[f].nlsf[i] : 1.0f;
      const float below = i > 0 ? frames[f].nlsf[i - 1] : 0.0f;
      gaps[f] = above - below;
    }
    // Only the element at this position needs to be in its sorted place: index 120 for 60000
    // frames.
    std::nth_element(gaps.begin(), gaps.begin() + gaps.size() / 500, gaps.end());
    const float gap = gaps[gaps.size() / 500] * 32768.0f;
    // A gap of 0.01 gives 328, while 0.02 would give 655 and is held at 400.
    min_spacing_Q15[i] = static_cast<int16_t>(std::clamp(std::lround(gap), 3L, 400L));
  }
}

template <int kOrder, int kStages, int kVectors>
void Train(SilkNlsfTables<kOrder, kStages, kVectors>* tables, const int* sizes,
           const std::vector<NlsfFrame>& frames) {
  Trainer trainer(frames, sizes, kStages);
  trainer.Train();
  int row = 0;
  for (int s = 0; s < kStages; ++s) {
    std::vector<double> shares;
    const int first = row;
    for (int v = 0; v < sizes[s]; ++v, ++row) {
      shares.push_back(trainer.Count(s, v));
      for (int i = 0; i < kOrder; ++i) {
        const float value = trainer.stages()[s].rows[v].values[i];
        tables->vectors_Q15[row][i] = static_cast<int16_t>(std::lround(value * 32768.0f));
      }
    }
    // Each stage's cdf has one entry more than it has rows, hence the extra s: after a first stage
    // of 32 rows, the second cdf starts at 33.
    MakeCdf(tables->cdfs + first + s, shares, kMinRowWidth);
  }
  SetMinSpacing(tables->min_spacing_Q15, frames, kOrder);
}

}  // namespace

void TrainNlsfCodebook(SilkTables* tables, int order, int signal_type,
                       const std::vector<NlsfFrame>& frames) {
  // Any order other than 16 is treated as 10. The sizes must belong to the same table that is
  // chosen below, since Train fills its rows stage after stage.
  const int* sizes = kSilkNlsfStageSizes[order == 16][signal_type];
  if (order == 16 && signal_type == kSilkVoiced) {
    Train(&tables->nlsf16_voiced, sizes, frames);
  } else if (order == 16) {
    Train(&tables->nlsf16_unvoiced, sizes, frames);
  } else if (signal_type == kSilkVoiced) {
    Train(&tables->nlsf10_voiced, sizes, frames);
  } else {
    Train(&tables->nlsf10_unvoiced, sizes, frames);
  }
}

}  // namespace OrvanRTC
