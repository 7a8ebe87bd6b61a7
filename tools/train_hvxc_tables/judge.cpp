/*
 * Scores a set of tables on analysed speech in two separate passes that fill one Figures. The LSP
 * pass codes a recording's frames in order, as each coded frame is handed on to the next for
 * prediction, and averages spectral distances. The envelope pass takes voiced frames one by one:
 * it codes the envelope, measures what is left of the low harmonics, subtracts the enhancement
 * rows and averages the error ratios. PrintFigures then holds the results against fixed limits.
 */
#include "tools/train_hvxc_tables/judge.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "modules/audio_coding/codecs/hvxc/lsp_quantizer.h"

namespace OrvanRTC {
namespace {

constexpr int kSpectrumBins = 122;  // 0 to 3800 Hz

// lsf are on the 0..1 scale.
void EnvelopeDb(const float* lsf, double* db) {
  // lsp is filled, and alpha read, from index 1. Halving undoes the doubling in AnalyseLsps.
  float lsp[kHvxcOrder + 1];
  for (int i = 0; i < kHvxcOrder; ++i) lsp[i + 1] = lsf[i] / 2;
  float alpha[kHvxcOrder + 1];
  hvxc_lsp_to_lpc(lsp, alpha);
  float real[256] = {1};
  float imaginary[256] = {};
  for (int k = 1; k <= kHvxcOrder; ++k) real[k] = -alpha[k];
  hvxc_fft(real, imaginary, 8);
  for (int i = 0; i < kSpectrumBins; ++i) {
    // The transform holds the prediction error filter and the envelope is its inverse; the minus
    // sign inverts it in dB.
    db[i] = -10 * std::log10(real[i] * real[i] + imaginary[i] * imaginary[i]);
  }
}

double Distortion(const float* lsf, const float* coded_lsf) {
  double db[kSpectrumBins];
  double coded_db[kSpectrumBins];
  EnvelopeDb(lsf, db);
  EnvelopeDb(coded_lsf, coded_db);
  double sum = 0;
  for (int i = 0; i < kSpectrumBins; ++i) sum += (db[i] - coded_db[i]) * (db[i] - coded_db[i]);
  return std::sqrt(sum / kSpectrumBins);
}

void JudgeLsps(const HvxcTables& tables, const std::vector<LspRun>& runs, Figures* figures) {
  double plain = 0;
  double enhanced = 0;
  int frames = 0;
  for (const LspRun& run : runs) {
    float coded[kHvxcOrder];
    lsp_set_flat(coded);
    for (const LspFrame& frame : run) {
      float previous[kHvxcOrder];
      // lsp_quantize reads the last coded frame while it writes the new one into coded, so the old
      // one needs a copy.
      std::copy_n(coded, kHvxcOrder, previous);
      int32_t indices[4];
      lsp_quantize(tables, frame.lsf, previous, frame.weights, coded, indices);
      // Quiet frames are coded but not scored; leaving them out before the quantizer would break
      // the chain of predictions.
      if (!frame.is_loud) continue;
      float better[kHvxcOrder];
      // The enhancement works on a copy, so the next frame is still predicted from the 18-bit
      // result.
      std::copy_n(coded, kHvxcOrder, better);
      lsp_enhancement(tables, frame.lsf, frame.weights, better);
      plain += Distortion(frame.lsf, coded);
      enhanced += Distortion(frame.lsf, better);
      ++frames;
    }
  }
  // Without a loud frame this is 0/0, not a number, and PrintFigures then returns false.
  figures->lsp_distortion = plain / frames;
  figures->enhanced_lsp_distortion = enhanced / frames;
}

double Energy(const float* values, const float* weights, int count) {
  double sum = 0;
  for (int i = 0; i < count; ++i) {
    // The weight is squared along with the value: 3 with weight 2 counts 36, not 18.
    const double weighted = static_cast<double>(values[i]) * weights[i];
    sum += weighted * weighted;
  }
  return sum;
}

// The mean of the frames' errors relative to their energy, as a ratio.
class ErrorMean {
 public:
  void Add(double error, double energy) {
    sum_ += error / energy;
    ++count_;
  }
  // The sign turns error to signal into signal to error: a mean ratio of 0.1 gives 10 dB.
  double Db() const { return -10 * std::log10(sum_ / count_); }

 private:
  double sum_ = 0;
  int count_ = 0;
};

void JudgeEnvelopes(const HvxcTables& tables, const std::vector<VoicedFrame>& frames,
                    Figures* figures) {
  ErrorMean envelope_errors;
  ErrorMean harmonic_errors;
  ErrorMean enhanced_errors;
  for (const VoicedFrame& frame : frames) {
    const HvxcEnvelope& envelope = frame.envelope;
    HvxcEnvelopeCode code;
    shape_gain_vq(tables, envelope, &code);
    float difference[kHvxcEnvelopePoints];
    for (int i = 0; i < kHvxcEnvelopePoints; ++i) {
      difference[i] = envelope.points[i] - code.points[i];
    }
    const double energy = Energy(envelope.points, envelope.weights, kHvxcEnvelopePoints);
    // Add divides by this energy. The negated test also skips a frame whose energy is not a
    // number.
    if (!(energy > 0)) continue;
    envelope_errors.Add(Energy(difference, envelope.weights, kHvxcEnvelopePoints), energy);

    HvxcEnvelopeRest rest;
    MeasureRest(frame.magnitudes, frame.pitch, frame.bin_weights, code, &rest);
    const double low_energy = Energy(frame.magnitudes + 1, rest.weights, kHvxcEnhancedHarmonics);
    if (!(low_energy > 0)) continue;
    harmonic_errors.Add(Energy(rest.values, rest.weights, kHvxcEnhancedHarmonics), low_energy);
    int32_t indices[4];
    split_vq(tables, rest, indices);
    const float* rows[4] = {tables.envelope_enhancement_table1[indices[0]],
                            tables.envelope_enhancement_table2[indices[1]],
                            tables.envelope_enhancement_table3[indices[2]],
                            tables.envelope_enhancement_table4[indices[3]]};
    for (int i = 0; i < kHvxcEnhancedHarmonics; ++i) {
      // The four rows cover 2, 4, 4 and 4 harmonics. For i = 2, (i + 2) / 4 is 1 and the remainder
      // 0, the start of the second row; i = 13 gives row 3, value 3.
      rest.values[i] -= i < 2 ? rows[0][i] : rows[(i + 2) / 4][(i + 2) % 4];
    }
    enhanced_errors.Add(Energy(rest.values, rest.weights, kHvxcEnhancedHarmonics), low_energy);
  }
  figures->envelope = envelope_errors.Db();
  figures->harmonics = harmonic_errors.Db();
  figures->enhanced_harmonics = enhanced_errors.Db();
}

}  // namespace

Figures Judge(const HvxcTables& tables, const std::vector<Recording>& recordings) {
  Figures figures;
  JudgeLsps(tables, AnalyseLsps(recordings), &figures);
  JudgeEnvelopes(tables, AnalyseEnvelopes(tables, recordings), &figures);
  return figures;
}

bool PrintFigures(const Figures& figures) {
  const double gain = figures.enhanced_harmonics - figures.harmonics;
  printf("LSP distortion, 18 bits: %.2f dB (at most 1.8)\n", figures.lsp_distortion);
  printf("LSP distortion, 26 bits: %.2f dB (at most 1.3)\n", figures.enhanced_lsp_distortion);
  printf("envelope, signal to error: %.1f dB (at least 15)\n", figures.envelope);
  printf("harmonics 1 to 14, signal to error: %.1f dB, enhanced %.1f dB (at least 7 more)\n",
         figures.harmonics, figures.enhanced_harmonics);
  return figures.lsp_distortion <= 1.8 && figures.enhanced_lsp_distortion <= 1.3 &&
         figures.envelope >= 15 && gain >= 7;
}

}  // namespace OrvanRTC
