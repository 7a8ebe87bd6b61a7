// Trains the first stage of the ZELK codec's envelope codebook on recorded speech, judges it on a
// voice that it never met, and writes it if it is good.
//
// There are no recordings of the band from 8 to 16 kHz. Envelopes are relative to their band, so
// the spectra of 4 to 8 kHz stand in.
//
// The speech: the recorded voices of Debian's asterisk-core-sounds-*-g722 packages (see their
// copyright files).
#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <cstdio>
#include <fstream>
#include <numbers>
#include <random>
#include <string>
#include <vector>

#include "modules/audio_coding/codecs/silk/nlsf.h"
#include "modules/audio_coding/codecs/zelk/high_band.h"
#include "tools/recorded_speech.h"

using namespace OrvanRTC;

namespace {

constexpr int kOrder = kZelkEnvelopeOrder;
constexpr int kRows = kZelkEnvelopeRows;
constexpr int kPasses = 25;
// Passes 0 to 7 settle the rows on plain means. From pass 8 on, the second stage's correction is
// taken off each envelope before averaging.
constexpr int kPassesWithoutSecondStage = 8;
constexpr int kFewestHits = 5;
constexpr int kMinSpacing = 60;
// A level in sample units: a band whose root mean square is at or below it gives no envelope.
constexpr double kQuietBelow = 20;

constexpr double kAllowedErrorDb = 2.0;
constexpr int kFewestRowsUsed = 200;

using Nlsf = std::array<int32_t, kOrder>;
using Codebook = std::array<Nlsf, kRows>;

// Every build of the codec has these rows, and no column leaves its range.
struct FixedRow {
  int index;
  Nlsf row;
};
constexpr FixedRow kFixedRows[] = {{0, {5773, 8765, 14301, 20042, 24103, 26271, 28519, 30521}},
                                   {1, {5693, 8328, 12939, 17349, 23791, 26376, 28634, 30611}},
                                   {255, {3637, 7277, 10913, 14556, 18203, 21845, 25487, 29124}}};
// Neighbouring limits lie much further apart than kMinSpacing, so a row that is clamped and then
// spaced upwards still ends within kHighest. The fixed rows touch some of these limits themselves:
// row 0 holds 20042 and 24103, row 1 holds 26376.
constexpr Nlsf kLowest = {2874, 5612, 8806, 11126, 14667, 17483, 21509, 26659};
constexpr Nlsf kHighest = {9378, 13631, 17170, 20042, 24103, 26376, 29218, 31175};

bool IsFixed(int index) {
  return std::any_of(std::begin(kFixedRows), std::end(kFixedRows),
                     [index](const FixedRow& fixed) { return fixed.index == index; });
}

// The envelopes of all frames of one language whose upper band can be heard.
std::vector<Nlsf> Envelopes(const std::string& language) {
  std::vector<Nlsf> envelopes;
  for (const std::string& path : RecordingPaths(language)) {
    const std::vector<int16_t> speech = ReadRecording(path);
    ZelkHighBandEncoder state = {};
    state.frame_length = ZelkFrameLength(kRecordedSpeechRateHz);
    const int band = state.frame_length / 2;
    // A tail shorter than one frame is dropped. The state lives as long as one recording, so each
    // frame follows on from the history of the one before it, and a new recording starts from
    // zeros.
    for (size_t at = 0; at + state.frame_length <= speech.size(); at += state.frame_length) {
      int16_t low[kZelkMaxBandFrame];
      ZelkSplitBands(&state, &speech[at], low);
      // The low band is not used. The upper band is read inside the history rather than at its
      // start, because the analysis below also reads the kOrder samples in front of it.
      const int16_t* const x = state.history + band;
      double energy = 0;
      for (int i = 0; i < band; ++i) energy += x[i] * x[i];
      if (energy <= kQuietBelow * kQuietBelow * band) continue;
      Nlsf nlsf;
      ZelkEnvelopeAnalysis(nlsf.data(), x - kOrder, band / 4);
      envelopes.push_back(nlsf);
    }
  }
  return envelopes;
}

int Nearest(const Codebook& codebook, const Nlsf& x) {
  int nearest = 0;
  int64_t smallest = INT64_MAX;
  for (int row = 0; row < kRows; ++row) {
    // Needs 64 bits: eight differences of 20000 already add up to 3.2 billion, more than an
    // int32_t holds.
    int64_t distance = 0;
    for (int k = 0; k < kOrder; ++k) {
      const int64_t difference = x[k] - codebook[row][k];
      distance += difference * difference;
    }
    // The strict comparison gives a tie to the lower index. Of two equal rows the later one is
    // therefore never chosen, and Train reseeds it for want of hits.
    if (distance < smallest) {
      smallest = distance;
      nearest = row;
    }
  }
  return nearest;
}

Nlsf Correction(const Nlsf& x, const Nlsf& row) {
  Nlsf weights, difference, correction;
  // The weights come from the envelope that is being coded, not from the row, while the second
  // stage searches for the remainder that the row leaves.
  ZelkEnvelopeWeights(weights.data(), x.data());
  for (int k = 0; k < kOrder; ++k) difference[k] = x[k] - row[k];
  const int index = ZelkEnvelopeSecondStage(difference.data(), weights.data());
  std::copy_n(kZelkEnvelopeStage2[index], kOrder, correction.begin());
  return correction;
}

void KeepToTheRules(Codebook* codebook) {
  for (Nlsf& row : *codebook) {
    for (int k = 0; k < kOrder; ++k) {
      // Works from left to right, as each column leans on the finished one before it. With 9400
      // and 9000 in the first two columns, the first is clamped to 9378 and the second is raised
      // to 9438.
      row[k] = std::clamp(row[k], kLowest[k], kHighest[k]);
      if (k > 0) row[k] = std::max(row[k], row[k - 1] + kMinSpacing);
    }
  }
  // Comes last, so that whatever a mean or a random draw put into these rows is overwritten.
  for (const FixedRow& fixed : kFixedRows) (*codebook)[fixed.index] = fixed.row;
}

// Moves the row that is nearest to `end` there, unless one stands there already.
void Reach(Codebook* codebook, int column, int32_t end) {
  Nlsf* nearest = nullptr;
  for (int i = 0; i < kRows; ++i) {
    Nlsf& row = (*codebook)[i];
    // A fixed row counts here too: for the highest value of column 3, row 0 already stands at
    // 20042 and nothing moves.
    if (row[column] == end) return;
    // Only this one column will change, so both neighbours must already leave kMinSpacing around
    // the new value. If no row fits, the codebook stays as it is.
    const bool fits = (column == 0 || row[column - 1] + kMinSpacing <= end) &&
                      (column == kOrder - 1 || row[column + 1] - kMinSpacing >= end);
    if (IsFixed(i) || !fits) continue;
    if (nearest == nullptr || std::abs(row[column] - end) < std::abs((*nearest)[column] - end)) {
      nearest = &row;
    }
  }
  if (nearest != nullptr) (*nearest)[column] = end;
}

// K-means: each pass assigns the envelopes to their nearest rows, then moves each row to the mean
// of its share. The rules are restored after each pass, so the next search sees only rows that the
// codec may have. Needs at least one envelope to draw from.
Codebook Train(const std::vector<Nlsf>& envelopes) {
  // The fixed seed makes a run repeatable: the same envelopes in the same order give the same
  // codebook.
  std::mt19937 random(1);
  const auto any = [&]() -> const Nlsf& { return envelopes[random() % envelopes.size()]; };
  Codebook codebook;
  for (Nlsf& row : codebook) row = any();
  KeepToTheRules(&codebook);
  for (int pass = 0; pass < kPasses; ++pass) {
    std::vector<std::array<int64_t, kOrder>> sums(kRows);
    std::vector<int> hits(kRows);
    for (const Nlsf& x : envelopes) {
      const int row = Nearest(codebook, x);
      const Nlsf correction =
          pass < kPassesWithoutSecondStage ? Nlsf{} : Correction(x, codebook[row]);
      ++hits[row];
      // The row should land where row plus correction meets the envelope. A value of 5800 with a
      // correction of 40 thus counts as 5760.
      for (int k = 0; k < kOrder; ++k) sums[row][k] += x[k] - correction[k];
    }
    for (int row = 0; row < kRows; ++row) {
      // A row with too few hits restarts at a random envelope, which also keeps a count of zero
      // out of the division below.
      if (hits[row] < kFewestHits) {
        codebook[row] = any();
        continue;
      }
      for (int k = 0; k < kOrder; ++k) {
        codebook[row][k] =
            static_cast<int32_t>(std::lround(static_cast<double>(sums[row][k]) / hits[row]));
      }
    }
    KeepToTheRules(&codebook);
  }
  // Done after the last pass, since another averaging would pull the rows away from the ends
  // again. Reach checks the spacing itself, so the rules need no further round.
  for (int k = 0; k < kOrder; ++k) {
    Reach(&codebook, k, kLowest[k]);
    Reach(&codebook, k, kHighest[k]);
  }
  return codebook;
}

// The level of the envelope at points all over the band, dB.
std::array<double, 64> Spectrum(const Nlsf& nlsf) {
  int16_t a_Q12[kOrder];
  Nlsf2AStable(a_Q12, nlsf.data(), kOrder);
  std::array<double, 64> spectrum;
  for (size_t i = 0; i < spectrum.size(); ++i) {
    // The points sit in the middle of 64 equal steps, from pi / 128 up to just below pi.
    const double w = std::numbers::pi * (static_cast<double>(i) + 0.5) / spectrum.size();
    std::complex<double> inverse = 1.0;
    // The coefficients are in Q12, so 4096 stands for 1.0. The envelope is one over this
    // polynomial, hence the minus sign in the level: a magnitude of 0.5 gives about +6 dB.
    for (int k = 0; k < kOrder; ++k) inverse -= std::polar(a_Q12[k] / 4096.0, -w * (k + 1));
    spectrum[i] = -20 * std::log10(std::abs(inverse));
  }
  return spectrum;
}

// Root mean square over the band, averaged over the frames.
double ErrorDb(const std::vector<Nlsf>& envelopes, const Codebook& codebook, bool second_stage,
               int* rows_used) {
  double sum = 0;
  std::vector<int> hits(kRows);
  for (const Nlsf& x : envelopes) {
    const int row = Nearest(codebook, x);
    // A mark, not a tally: the count of ones at the end is the number of rows that were chosen at
    // least once.
    hits[row] = 1;
    Nlsf quantised = codebook[row];
    if (second_stage) {
      const Nlsf correction = Correction(x, quantised);
      for (int k = 0; k < kOrder; ++k) quantised[k] += correction[k];
    }
    // The correction shifts each value by its own amount and can bring neighbours too close, so
    // the spacing is applied before the filter is computed.
    ZelkEnvelopeSpace(quantised.data());
    const std::array<double, 64> before = Spectrum(x);
    const std::array<double, 64> after = Spectrum(quantised);
    double squares = 0;
    for (size_t i = 0; i < before.size(); ++i) {
      squares += (before[i] - after[i]) * (before[i] - after[i]);
    }
    sum += std::sqrt(squares / before.size());
  }
  *rows_used = static_cast<int>(std::count(hits.begin(), hits.end(), 1));
  return sum / static_cast<double>(envelopes.size());
}

bool Write(const char* path, const Codebook& codebook) {
  std::ofstream file(path);
  file << "// Written by tools/train_zelk_envelope; not edited by hand.\n"
          "#include \"modules/audio_coding/codecs/zelk/envelope.h\"\n\n"
          "namespace OrvanRTC {\n\n"
          "const int16_t kZelkEnvelopeStage1[kZelkEnvelopeRows][kZelkEnvelopeOrder] = {\n";
  for (const Nlsf& row : codebook) {
    file << "    {";
    // The values fit the int16_t of the written table, as no column goes above 31175.
    for (int k = 0; k < kOrder; ++k) file << (k > 0 ? ", " : "") << row[k];
    file << "},\n";
  }
  file << "};\n\n}  // namespace OrvanRTC\n";
  return file.good();
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    fprintf(stderr, "usage: %s envelope_codebook.cpp\n", argv[0]);
    return 1;
  }
  std::vector<Nlsf> training;
  for (const char* language : {"en", "it", "ru"}) {
    const std::vector<Nlsf> envelopes = Envelopes(language);
    training.insert(training.end(), envelopes.begin(), envelopes.end());
  }
  const std::vector<Nlsf> judging = Envelopes("fr");
  printf("envelopes: %zu, of the judge: %zu\n", training.size(), judging.size());

  const Codebook codebook = Train(training);
  int rows_used = 0;
  printf("first stage alone: off by %.2f dB\n", ErrorDb(judging, codebook, false, &rows_used));
  // Fills rows_used with the same number as the call before, because the second stage has no say
  // in the choice of the row.
  const double error_dB = ErrorDb(judging, codebook, true, &rows_used);
  printf("both stages: off by %.2f dB, %d rows used\n", error_dB, rows_used);
  // A codebook that fails either limit leaves the output file untouched. Exactly 2.0 dB and
  // exactly 200 rows still pass.
  if (error_dB > kAllowedErrorDb || rows_used < kFewestRowsUsed) return 1;
  return Write(argv[1], codebook) ? 0 : 1;
}
