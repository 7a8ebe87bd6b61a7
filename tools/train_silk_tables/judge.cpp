/*
 * Measures how well a set of SILK tables codes speech. Jobs encode one stretch of speech each with
 * a FrameJudge listening: the encoder's reports during a frame are stored, and EndFrame adds them
 * to running sums if the frame is clear speech. Judge then joins the sums and divides them into
 * means, and Report prints these beside their limits and tells whether all were met.
 */
#include "tools/train_silk_tables/judge.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdio>

#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/linear_prediction.h"
#include "tools/parallel.h"

namespace OrvanRTC {
namespace {

constexpr float kClearSpeech = 0.5f;

// Totals, not means. The pitch gains are summed over voiced frames and the rest over all judged
// frames, so they have different divisors.
struct Sums {
  double frames = 0, bytes = 0;
  double distortion = 0, outliers = 0;
  double voiced = 0, pitch_gain = 0, best_pitch_gain = 0;
  double snr = 0;
};

// The rms difference of two predictors' envelopes up to highest_Hz, in dB.
double EnvelopeDistance(const float* a, const float* b, int order, int fs_kHz, double highest_Hz) {
  constexpr int kPoints = 64;
  double sum = 0;
  for (int i = 0; i < kPoints; ++i) {
    // Takes the middle of 64 equal strips, in radians per sample. Up to 3800 Hz the strips are
    // 59.375 Hz wide and the points run from about 29.7 to 3770.3 Hz.
    const double w = 2 * M_PI * highest_Hz * (i + 0.5) / kPoints / (1000.0 * fs_kHz);
    std::complex<double> response_a = 1, response_b = 1;
    for (int k = 0; k < order; ++k) {
      const std::complex<double> delay = std::polar(1.0, -w * (k + 1));
      response_a -= static_cast<double>(a[k]) * delay;
      response_b -= static_cast<double>(b[k]) * delay;
    }
    // These are the inverse filters' responses. Inverting both would just flip the sign, which the
    // square removes.
    const double difference = 10 * std::log10(std::norm(response_a) / std::norm(response_b));
    sum += difference * difference;
  }
  return std::sqrt(sum / kPoints);
}

class FrameJudge : public SilkTrainingListener {
 public:
  void OnNlsf(const SilkNlsfReport& report) override {
    std::copy_n(report.nlsf, report.order, nlsf_);
  }
  void OnLtp(const SilkLtpReport& report) override {
    // Must come before OnQuantizedLtp in a frame, because PitchGain reads the signal and lags
    // stored here.
    ltp_ = report;
    voiced_ = true;
    best_pitch_gain_ = PitchGain(report.taps);
  }
  void OnQuantizedLtp(const float (*taps)[5]) override { pitch_gain_ = PitchGain(taps); }
  void OnPulses(const SilkPulseReport&) override {}
  void OnSymbol(const uint16_t*, int) override {}

  void EndFrame(const SilkEncoderState& state, int bytes) {
    if (state.speech_activity > kClearSpeech) {
      sums_.frames += 1;
      sums_.bytes += bytes;
      const double distortion = NlsfDistortion(state);
      sums_.distortion += distortion;
      // Adds 1 for a frame above 2 dB, so the mean becomes a share of frames.
      sums_.outliers += distortion > 2.0;
      sums_.snr += Snr(state);
      if (voiced_) {
        sums_.voiced += 1;
        sums_.pitch_gain += pitch_gain_;
        sums_.best_pitch_gain += best_pitch_gain_;
      }
    }
    // Cleared for unclear frames too; otherwise their pitch gains could be counted for a later
    // frame without an LTP report.
    voiced_ = false;
  }

  const Sums& sums() const { return sums_; }

 private:
  // As the encoder reckons it: with some noise added, so that single frames that are nearly
  // periodic do not rule the mean.
  double PitchGain(const float (*taps)[5]) const {
    double before = 0, after = 0;
    for (int k = 0; k < 4; ++k) {
      const float* x = ltp_.residual + k * ltp_.subframe_length;
      // The five taps lie around the lag: with a lag of 100, tap 0 reads 98 samples back and tap 4
      // reads 102. The residual therefore needs that much history before the first subframe.
      const float* lagged = x - ltp_.lags[k] + 2;
      const int n = ltp_.subframe_length;
      double rest = 0;
      for (int i = 0; i < n; ++i) {
        double error = x[i];
        for (int j = 0; j < 5; ++j) error -= taps[k][j] * lagged[i - j];
        rest += error * error;
      }
      const double energy = SilkEnergy(x, n);
      // The constant 1 keeps both sums above zero in silence. The two lagged energies are those
      // seen by the first and the last tap.
      const double noise =
          0.01 / 3 * (1 + energy + SilkEnergy(lagged, n) + SilkEnergy(lagged - 4, n));
      before += energy + noise;
      // The added noise also passes through the taps, so large taps cost gain. With all taps 0,
      // after equals before and the gain is 0 dB.
      after += rest + noise * (1 + SilkEnergy(taps[k], 5));
    }
    return 10 * std::log10(before / after);
  }

  double NlsfDistortion(const SilkEncoderState& state) const {
    float before[kSilkMaxOrder], after[kSilkMaxOrder];
    // Compares the values reported during the frame with those that the encoder's state holds at
    // its end.
    SilkNlsfToPredictor(before, nlsf_, state.lpc_order);
    SilkNlsfToPredictor(after, state.prediction.previous_nlsf, state.lpc_order);
    return EnvelopeDistance(before, after, state.lpc_order, state.fs_kHz,
                            state.fs_kHz == 8 ? 3800 : 7000);
  }

  static double Snr(const SilkEncoderState& state) {
    // The small start values keep the ratio finite; a frame of zeros coded as zeros gives 0 dB.
    double signal = 1e-3, noise = 1e-3;
    for (int i = 0; i < state.frame_length; ++i) {
      const double x = state.analysis[i];
      const double error = x - state.nsq.output[i];
      signal += x * x;
      noise += error * error;
    }
    // Bounds what a single frame can do to the mean.
    return std::clamp(10 * std::log10(signal / noise), -10.0, 35.0);
  }

  Sums sums_;
  float nlsf_[kSilkMaxOrder];
  SilkLtpReport ltp_;
  bool voiced_ = false;
  double pitch_gain_ = 0, best_pitch_gain_ = 0;
};

}  // namespace

Figures Judge(const SilkTables& tables, const std::vector<Speech>& minutes, RunSettings settings) {
  // Sized once, so the listener pointers given to the encoder stay valid during the jobs.
  std::vector<FrameJudge> judges(minutes.size());
  RunJobs(static_cast<int>(minutes.size()), [&](int i) {
    EncodeMinute(
        tables, minutes[i], settings, &judges[i],
        [&](const SilkEncoderState& state, int bytes) { judges[i].EndFrame(state, bytes); });
  });
  Sums total;
  for (const FrameJudge& judge : judges) {
    const Sums& sums = judge.sums();
    total.frames += sums.frames;
    total.bytes += sums.bytes;
    total.distortion += sums.distortion;
    total.outliers += sums.outliers;
    total.voiced += sums.voiced;
    total.pitch_gain += sums.pitch_gain;
    total.best_pitch_gain += sums.best_pitch_gain;
    total.snr += sums.snr;
  }
  // The order must match the fields of Figures. With no judged or no voiced frames the means are
  // 0/0, which fails the comparisons in Report.
  return {total.bytes / total.frames,           total.distortion / total.frames,
          total.outliers / total.frames,        total.pitch_gain / total.voiced,
          total.best_pitch_gain / total.voiced, total.snr / total.frames};
}

bool Report(const std::string& title, const Figures& figures, const Limits& limits) {
  bool all_good = true;
  std::printf("%s (limits)\n", title.c_str());
  const auto line = [&](const char* name, double value, const char* unit, double least,
                        double most) {
    std::printf("  %-36s %6.2f %-3s (%.3g to %.3g)\n", name, value, unit, least, most);
    // Both limits are inclusive. Later lines are still printed after one has failed.
    all_good = all_good && value >= least && value <= most;
  };
  line("bytes per frame", figures.bytes_per_frame, "", limits.least_bytes, limits.most_bytes);
  line("spectral distortion", figures.distortion_dB, "dB", 0, 1.7);
  line("frames above 2 dB", 100 * figures.outliers, "%", 0, 20);
  line("pitch prediction gain", figures.pitch_gain_dB, "dB", 0, figures.best_pitch_gain_dB);
  // Rounded before the comparison, so a share of 89.6% counts as 90 and passes.
  line("  share of what unquantised taps give",
       std::round(100 * figures.pitch_gain_dB / figures.best_pitch_gain_dB), "%", 90, 100);
  // The upper limit is the clamp in Snr, which a mean of clamped values cannot exceed.
  line("segmental SNR", figures.snr_dB, "dB", limits.least_snr_dB, 35);
  return all_good;
}

}  // namespace OrvanRTC
