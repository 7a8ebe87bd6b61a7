/*
 * Trains the LSP tables in three steps, each of which codes with the tables made before it, so
 * their order is fixed. The first stage is plain k-means over loud frames. The two second-stage
 * tables, direct and predicted, improve together: whole runs go through the real quantizer, and
 * its choices decide which row each remainder is averaged into. The enhancement table is then
 * trained on what the finished quantizer still leaves over. Fixed seeds make the random choices
 * repeatable.
 */
#include "tools/train_hvxc_tables/lsp_training.h"

#include <algorithm>
#include <random>

#include "modules/audio_coding/codecs/hvxc/lsp_quantizer.h"
#include "tools/train_hvxc_tables/row_sums.h"

namespace OrvanRTC {
namespace {

using LspVector = WeightedVector<kHvxcOrder>;

// Here row 0 is held in all ten values. The three sets below hold just the first three values of
// row 0, and the other values of that row are trained.
const HeldRows kFirstStageHeld = {{0,
                                   {0.103f, 0.1499f, 0.19986f, 0.27588f, 0.33392f, 0.40515f,
                                    0.57367f, 0.65024f, 0.77319f, 0.87195f}}};
const HeldRows kDirectHeld = {{0, {-0.0009f, 0.0059f, 0.0216f}}};
const HeldRows kPredictedHeld = {{0, {0.0114f, 0.0075f, 0.014f}}};
const HeldRows kEnhancementHeld = {{0, {-0.00568f, 0.00746f, 0.02514f}}};

LspVector MakeVector(const LspFrame& frame) {
  LspVector vector;
  std::copy_n(frame.lsf, kHvxcOrder, vector.values);
  std::copy_n(frame.weights, kHvxcOrder, vector.weights);
  return vector;
}

void TrainFirstStage(const std::vector<LspRun>& runs, HvxcTables* tables) {
  std::vector<LspVector> vectors;
  for (const LspRun& run : runs) {
    for (const LspFrame& frame : run) {
      if (frame.is_loud) vectors.push_back(MakeVector(frame));
    }
  }
  // Starting rows are drawn from the vectors themselves, so there must be at least one loud frame.
  TrainRows(vectors, 25, kFirstStageHeld, tables->lsp_stage1_table);
}

// What the second stage has to code: the first stage's row, or the prediction with it.
void MakeBase(const HvxcTables& tables, int row, bool predicted, const float* previous,
              float* base) {
  std::copy_n(tables.lsp_stage1_table[row], kHvxcOrder, base);
  if (!predicted) return;
  for (int i = 0; i < kHvxcOrder; ++i) {
    // The two shares add up to 1: where the previous frame equals the row, the base equals both.
    base[i] = kLspPrediction * previous[i] + (1 - kLspPrediction) * base[i];
  }
}

// Second-stage rows to begin with: what random frames leave.
void StartSecondStage(const std::vector<LspRun>& runs, bool predicted, const HeldRows& held,
                      std::mt19937* random, HvxcTables* tables) {
  HvxcLspSplitTable* table = predicted ? &tables->lsp_stage2_pred_table : &tables->lsp_stage2_table;
  const auto fill = [&](auto& rows, int first_value) {
    for (auto& row : rows) {
      const LspRun* run = nullptr;
      size_t at = 0;
      // Draws until it has a loud frame with one before it, as the prediction needs a previous
      // frame. A run of one frame gives 0 and is drawn again, so some run must have a loud frame
      // after its first.
      do {
        run = &runs[(*random)() % runs.size()];
        at = run->size() > 1 ? 1 + (*random)() % (run->size() - 1) : 0;
      } while (at == 0 || !(*run)[at].is_loud);
      const LspVector vector = MakeVector((*run)[at]);
      float base[kHvxcOrder];
      // The previous frame's true values serve for the prediction here; its coded ones would need
      // the very rows that are being filled.
      MakeBase(*tables, NearestRow(tables->lsp_stage1_table, vector), predicted, (*run)[at - 1].lsf,
               base);
      for (int i = 0; i < 5; ++i) {
        row[i] = vector.values[first_value + i] - base[first_value + i];
      }
    }
  };
  fill(table->lower, 0);
  fill(table->upper, 5);
  // Comes after the filling, which would overwrite the held values.
  PutHeld(held, table->lower);
}

struct SplitSums {
  RowSums<64, 5> lower;
  RowSums<16, 5> upper;
  SplitSums& operator+=(const SplitSums& other) {
    lower += other.lower;
    upper += other.upper;
    return *this;
  }
};
struct SecondStageSums {
  SplitSums modes[2];  // direct, predicted
  SecondStageSums& operator+=(const SecondStageSums& other) {
    modes[0] += other.modes[0];
    modes[1] += other.modes[1];
    return *this;
  }
};

// A row that was subtracted moves the other way.
template <int kRows>
void AddSigned(int index, const float* rest, const float* weights, RowSums<kRows, 5>* sums) {
  float values[5];
  // Indices from kRows on mean that the row was subtracted. With 64 rows, index 70 is row 6
  // subtracted, so the negated remainder is what row 6 should come close to.
  for (int i = 0; i < 5; ++i) values[i] = index < kRows ? rest[i] : -rest[i];
  sums->Add(index % kRows, values, weights);
}

void AddRun(const HvxcTables& tables, const LspRun& run, SecondStageSums* sums) {
  float previous[kHvxcOrder];
  lsp_set_flat(previous);
  for (const LspFrame& frame : run) {
    float quantized[kHvxcOrder];
    int32_t indices[4];
    lsp_quantize(tables, frame.lsf, previous, frame.weights, quantized, indices);
    if (frame.is_loud) {
      float rest[kHvxcOrder];
      // rest first receives the base, and the next line turns it into the target minus that base.
      MakeBase(tables, indices[0], indices[3] != 0, previous, rest);
      for (int i = 0; i < kHvxcOrder; ++i) rest[i] = frame.lsf[i] - rest[i];
      SplitSums* mode = &sums->modes[indices[3]];
      AddSigned(indices[1], rest, frame.weights, &mode->lower);
      AddSigned(indices[2], rest + 5, frame.weights + 5, &mode->upper);
    }
    // Done for quiet frames too, so the prediction runs on through the whole recording as it does
    // in JudgeLsps.
    std::copy_n(quantized, kHvxcOrder, previous);
  }
}

void TrainSecondStages(std::vector<LspRun>& runs, HvxcTables* tables) {
  std::mt19937 random(2);
  StartSecondStage(runs, false, kDirectHeld, &random, tables);
  StartSecondStage(runs, true, kPredictedHeld, &random, tables);
  for (int pass = 0; pass < 12; ++pass) {
    // The tables stay as they are while the sums are gathered. Both modes are renewed from the
    // same pass, because the quantizer's choice between them decides which vectors each one gets.
    const SecondStageSums sums = SumOver<SecondStageSums>(
        runs, [&](SecondStageSums* sum, const LspRun& run) { AddRun(*tables, run, sum); });
    sums.modes[0].lower.Renew(kDirectHeld, &random, tables->lsp_stage2_table.lower);
    // The upper halves have no held values.
    sums.modes[0].upper.Renew({}, &random, tables->lsp_stage2_table.upper);
    sums.modes[1].lower.Renew(kPredictedHeld, &random, tables->lsp_stage2_pred_table.lower);
    sums.modes[1].upper.Renew({}, &random, tables->lsp_stage2_pred_table.upper);
  }
}

void TrainEnhancement(const std::vector<LspRun>& runs, HvxcTables* tables) {
  // One list for each run, so that jobs do not share a list and the joined order does not depend
  // on which job ends first.
  std::vector<std::vector<LspVector>> rests(runs.size());
  RunJobs(static_cast<int>(runs.size()), [&](int i) {
    float quantized[kHvxcOrder];
    lsp_set_flat(quantized);
    for (const LspFrame& frame : runs[i]) {
      float previous[kHvxcOrder];
      std::copy_n(quantized, kHvxcOrder, previous);
      int32_t indices[4];
      lsp_quantize(*tables, frame.lsf, previous, frame.weights, quantized, indices);
      if (!frame.is_loud) continue;
      LspVector rest = MakeVector(frame);
      // The remainder is taken from the result without enhancement, which is also what the next
      // frame is predicted from.
      for (int k = 0; k < kHvxcOrder; ++k) rest.values[k] -= quantized[k];
      rests[i].push_back(rest);
    }
  });
  std::vector<LspVector> vectors;
  for (const auto& run : rests) vectors.insert(vectors.end(), run.begin(), run.end());
  TrainRows(vectors, 15, kEnhancementHeld, tables->lsp_enhancement_table);
}

}  // namespace

void TrainLsps(std::vector<LspRun>& runs, HvxcTables* tables) {
  TrainFirstStage(runs, tables);
  TrainSecondStages(runs, tables);
  TrainEnhancement(runs, tables);
}

}  // namespace OrvanRTC
