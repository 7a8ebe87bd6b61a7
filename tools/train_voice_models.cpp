// Trains the two mixture models that the voice detector of the gain control compares its features
// with, from recorded speech and made noise, and writes them as
// src/modules/audio_processing/vad/voice_models.cpp. Models that do not tell the two apart are not
// written.
#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <numbers>
#include <numeric>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "common/numbers.h"
#include "modules/audio_processing/vad/linear_prediction.h"
#include "modules/audio_processing/vad/vad_audio_proc.h"
#include "modules/audio_processing/vad/voice_activity_detector.h"
#include "tools/recorded_speech.h"

using namespace OrvanRTC;

namespace {

constexpr int kFrame = kLength10Ms;
constexpr int kDimensions = MixtureModel::kDimensions;
constexpr int kComponents = MixtureModel::kComponents;
// What both judged shares must reach before anything is written.
constexpr double kWantedShare = 90;  // per cent

using Features = std::array<double, kDimensions>;
using Sound = std::vector<int16_t>;

// Runs task(0) to task(count - 1) on three threads; results must not depend on their order.
void InParallel(int count, const std::function<void(int)>& task) {
  std::atomic<int> next = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&] {
      // next++ gives each number to exactly one thread. A thread stops when it draws one that is
      // past the end.
      for (int job; (job = next++) < count;) task(job);
    });
  }
  // Callers read the results right after the call, so all tasks must have ended.
  for (std::thread& thread : threads) thread.join();
}

// ---- Made noise

enum NoiseKind { kWhite, kPink, kBrown, kFan, kHum50, kHum60, kKeys, kNoiseKinds };

// With an RMS value of about 1.
std::vector<float> MakeNoise(NoiseKind kind, int length, std::mt19937* random) {
  // Starts at 0, which the hums rely on as they add one harmonic after another.
  std::vector<float> noise(length);
  std::normal_distribution<float> normal;
  std::uniform_real_distribution<float> uniform;
  constexpr float kTurn = 2 * std::numbers::pi_v<float>;
  const auto at = [](int n) { return static_cast<float>(n) / kRecordedSpeechRateHz; };
  switch (kind) {
    case kWhite:
      for (float& value : noise) value = normal(*random);
      break;
    case kPink: {
      // The sum of noises that change at halved rates.
      constexpr int kRates = 12;
      float parts[kRates] = {};
      for (int n = 0; n < length; ++n) {
        for (int i = 0; i < kRates; ++i) {
          // Part i is drawn anew every 2^i samples: at sample 8 parts 0 to 3 change, while the
          // slowest part holds for 2048. Every halving of the rate adds equal power, so the
          // spectrum falls roughly with 1 / frequency.
          if (n % (1 << i) == 0) parts[i] = normal(*random);
        }
        noise[n] = std::accumulate(parts, parts + kRates, 0.0f);
      }
      break;
    }
    case kBrown: {
      float sum = 0;
      // A running sum of white noise. The factor just below 1 lets it forget, so the deviation
      // settles near 16 instead of growing without end.
      for (float& value : noise) value = sum = 0.998f * sum + normal(*random);
      break;
    }
    case kFan: {
      // Noise around a few hundred Hz that swells with the blades' turning.
      const float centre = 200 + 600 * uniform(*random), swell = 0.3f + 2 * uniform(*random);
      // The two coefficients of a resonance at centre. A radius below 1 keeps the recursion from
      // growing, and nearer to 1 the peak would be sharper.
      const float radius = 0.93f, middle = 2 * radius * std::cos(kTurn * at(1) * centre);
      float last = 0, before = 0;
      for (int n = 0; n < length; ++n) {
        const float value = normal(*random) + middle * last - radius * radius * before;
        before = last;
        last = value;
        // The loudness swings by 30 per cent; the white noise on top doesn't swing.
        noise[n] = value * (1 + 0.3f * std::sin(kTurn * swell * at(n))) + 0.5f * normal(*random);
      }
      break;
    }
    case kHum50:
    case kHum60: {
      const float base = kind == kHum50 ? 50 : 60;
      for (int harmonic = 1; harmonic <= 20; ++harmonic) {
        // Higher harmonics are weaker, each with its own random strength and phase.
        const float peak = (0.5f + uniform(*random)) / static_cast<float>(harmonic);
        const float phase = kTurn * uniform(*random);
        for (int n = 0; n < length; ++n) {
          // Whole turns are removed in double precision before the angle becomes a float. In a
          // long sound the full angle would be too large for a float to keep the phase exact.
          const double angle =
              std::fmod(static_cast<double>(base) * harmonic * n / kRecordedSpeechRateHz, 1.0);
          noise[n] += peak * std::sin(kTurn * static_cast<float>(angle) + phase);
        }
      }
      for (float& value : noise) value += 0.05f * normal(*random);
      break;
    }
    case kKeys:
    default:
      // Short bursts at the pace of a typist, on faint noise.
      for (float& value : noise) value = 0.02f * normal(*random);
      for (int start = 0; start < length;) {
        // 5 to 24 ms.
        const int click =
            kRecordedSpeechRateHz / 1000 * (5 + static_cast<int>(20 * uniform(*random)));
        for (int n = 0; n < click && start + n < length; ++n) {
          // The burst fades to e^-5, less than a hundredth, by its end.
          noise[start + n] += 3 * normal(*random) * std::exp(-5 * static_cast<float>(n) / click);
        }
        // Bursts start at least 80 ms apart, so they can't overlap.
        start += static_cast<int>(kRecordedSpeechRateHz * (0.08f + 0.3f * uniform(*random)));
      }
  }
  double energy = 0;
  for (float value : noise) energy += static_cast<double>(value) * value;
  // The kinds come out at very different strengths. Dividing by the RMS value lets callers set the
  // level by one factor.
  const float scale = static_cast<float>(1 / std::sqrt(energy / length));
  for (float& value : noise) value *= scale;
  return noise;
}

// 0 dB is an RMS value of 32768, and -20 dB is 3277.
float AmplitudeOf(double dbfs) { return static_cast<float>(32768 * std::pow(10, dbfs / 20)); }

// In dB below full scale, from an RMS value of about 184 to about 10362.
double RandomLevel(std::mt19937* random) {
  return std::uniform_real_distribution<double>(-45, -10)(*random);
}

// ---- Labels, made without the detector

enum Label : uint8_t { kNeither, kVoiced, kPause };

double FrameLevel(const Sound& sound, int frame) {
  // Starting at 1 keeps the logarithm finite for a frame of zeros. The level is relative to a
  // sample value of 1, not to full scale.
  double energy = 1;
  for (int i = 0; i < kFrame; ++i) {
    const double value = sound[frame * kFrame + i];
    energy += value * value;
  }
  return 10 * std::log10(energy / kFrame);
}

// Whether the 30 ms around a frame repeat after 2.5 to 12.5 ms.
bool IsPeriodic(const Sound& sound, int frame) {
  // Lags in samples at 16 kHz, which means pitches from 400 down to 80 Hz.
  constexpr int kWindow = 3 * kFrame, kMinLag = 40, kMaxLag = 200;
  const int start = (frame - 1) * kFrame;
  // The first and the last frame lack a neighbour and count as not periodic.
  if (start < 0 || start + kWindow > static_cast<int>(sound.size())) return false;
  // Zeros follow the window, so a lagged product that reaches past its end adds nothing.
  float samples[kWindow + kMaxLag + 1] = {}, correlation[kMaxLag + 1];
  std::copy_n(sound.begin() + start, kWindow, samples);
  Autocorrelation<kMaxLag>(samples, kWindow, correlation);
  // Compared with the energy at lag 0, so loudness plays no part. Digital silence isn't periodic,
  // as 0 is not above 0.
  return *std::max_element(correlation + kMinLag, correlation + kMaxLag + 1) >
         0.8f * correlation[0];
}

// Levels are compared with the loudest frame of the same recording, so its gain doesn't matter.
// With a loudest frame of 60 dB, a periodic frame above 35 is voiced; a pause needs every frame up
// to five away to stay below 30. Loud frames without a period, such as hissing sounds, stay
// kNeither. Samples after the last whole frame get no label.
std::vector<Label> LabelFrames(const Sound& speech) {
  constexpr double kVoicedRange = 25, kPauseRange = 30;  // dB below the loudest frame
  const int count = static_cast<int>(speech.size()) / kFrame;
  std::vector<double> levels(count);
  for (int frame = 0; frame < count; ++frame) levels[frame] = FrameLevel(speech, frame);
  const double loudest = count ? *std::max_element(levels.begin(), levels.end()) : 0;
  std::vector<Label> labels(count, kNeither);
  for (int frame = 0; frame < count; ++frame) {
    if (levels[frame] > loudest - kVoicedRange) {
      if (IsPeriodic(speech, frame)) labels[frame] = kVoiced;
    } else {
      // The breath before and the fading after a word belong to neither.
      const auto around = levels.begin() + frame;
      // Five frames to either side, fewer at the ends of the recording. The end of the range is
      // exclusive, hence the 6.
      const double near_by =
          *std::max_element(around - std::min(frame, 5), around + std::min(count - frame, 6));
      if (near_by < loudest - kPauseRange) labels[frame] = kPause;
    }
  }
  return labels;
}

// ---- Sounds as they reach the detector

struct Example {
  // Label i belongs to the kFrame samples from i * kFrame on.
  Sound sound;
  std::vector<Label> labels;
};

// As it was recorded.
Example Recording(const std::string& path) {
  Example example;
  example.sound = ReadRecording(path);
  example.labels = LabelFrames(example.sound);
  return example;
}

// At a random level, and with noise every other time.
Example VariedRecording(const std::string& path, uint32_t seed) {
  std::mt19937 random(seed);
  // Labels come from the recording before gain and noise are applied, so neither can change them.
  Example example = Recording(path);
  double energy = 0;
  int voiced = 0;
  for (size_t frame = 0; frame < example.labels.size(); ++frame) {
    if (example.labels[frame] != kVoiced) continue;
    // Back from dB to mean power. Only voiced frames count, or long pauses would make the speech
    // seem quieter than it is.
    energy += std::pow(10, FrameLevel(example.sound, static_cast<int>(frame)) / 10);
    ++voiced;
  }
  // Without voiced frames there is nothing to set the level by. The empty example adds no frames
  // to training.
  if (voiced == 0) return {};
  const double level = RandomLevel(&random);
  // Brings the voiced frames to the drawn level: an RMS value of 1000 and a level of -20 dB give a
  // gain of 3.28.
  const float gain = AmplitudeOf(level) / static_cast<float>(std::sqrt(energy / voiced));
  std::vector<float> noise(example.sound.size());
  // With an odd seed the noise stays all zeros and only the gain applies.
  if (seed % 2 == 0) {
    const auto kind = static_cast<NoiseKind>(random() % kNoiseKinds);
    noise = MakeNoise(kind, static_cast<int>(noise.size()), &random);
    // The noise lies 10 to 30 dB below the voiced frames.
    const float peak = AmplitudeOf(level - std::uniform_real_distribution<double>(10, 30)(random));
    for (float& value : noise) value *= peak;
  }
  for (size_t i = 0; i < noise.size(); ++i) {
    example.sound[i] = FloatToInt16(gain * static_cast<float>(example.sound[i]) + noise[i]);
  }
  return example;
}

Example NoiseExample(NoiseKind kind, int seconds, uint32_t seed) {
  std::mt19937 random(seed);
  const std::vector<float> noise = MakeNoise(kind, seconds * kRecordedSpeechRateHz, &random);
  const float peak = AmplitudeOf(RandomLevel(&random));
  Example example;
  for (float value : noise) example.sound.push_back(FloatToInt16(peak * value));
  // Made noise counts as one long pause, whatever its level.
  example.labels.assign(noise.size() / kFrame, kPause);
  return example;
}

// Half an hour of noise, and every recording that is (or is not) kept for judging.
std::vector<std::function<Example()>> Examples(bool for_judging) {
  std::vector<std::function<Example()>> makers;
  uint32_t seed = 0;
  for (const char* language : {"en", "es", "fr", "it", "ru"}) {
    for (const std::string& path : RecordingPaths(language)) {
      // Empty files are left out before numbering, so they don't shift which recordings are kept
      // for judging.
      if (std::filesystem::file_size(path) == 0) continue;
      ++seed;
      // Every tenth recording is for judging and the others for training. seed is raised before
      // this test, so both calls number the recordings alike and the two sets share none.
      if ((seed % 10 == 0) != for_judging) continue;
      // Sounds are made only when a task calls the maker, so they needn't all be in memory at
      // once. The copies are needed because path and seed change with the loop.
      makers.push_back([=] { return for_judging ? Recording(path) : VariedRecording(path, seed); });
    }
  }
  // 120 noises of 15 seconds, going through the seven kinds in turn.
  constexpr int kSeconds = 15, kNoises = 30 * 60 / kSeconds;
  for (int i = 0; i < kNoises; ++i) {
    // Separate ranges of seeds, so that judging doesn't hear the noise used in training.
    const uint32_t noise_seed = (for_judging ? 2'000'000 : 1'000'000) + i;
    makers.push_back([=] {
      return NoiseExample(static_cast<NoiseKind>(i % kNoiseKinds), kSeconds, noise_seed);
    });
  }
  return makers;
}

// ---- Training

struct Training {
  std::vector<Features> voiced, noise;
};

Training CollectFeatures() {
  const auto makers = Examples(false);
  // One place for each job, joined in order below, so the frames come in the same order whichever
  // thread was faster. Fit depends on that, as it draws its first centres by index.
  std::vector<Training> parts(makers.size());
  InParallel(static_cast<int>(makers.size()), [&](int job) {
    const Example example = makers[job]();
    // One extractor for each example, fed with its frames in order, so that nothing carries over
    // from another sound.
    VadAudioProc extraction;
    VoiceFeatures features;
    for (int frame = 0; frame < static_cast<int>(example.labels.size()); ++frame) {
      extraction.ExtractFeatures(&example.sound[frame * kFrame], kFrame, &features);
      if (features.num_frames == 0 || features.silence) continue;
      for (int i = 0; i < kMaxNumFrames; ++i) {
        // The features of several frames arrive together and end with the current one. With
        // kMaxNumFrames at 3, frame 8 brings those of frames 6, 7 and 8.
        const Label label = example.labels[frame - kMaxNumFrames + 1 + i];
        const Features values = {features.log_pitch_gain[i], features.spectral_peak_hz[i],
                                 features.pitch_frequency_hz[i]};
        // Without any pitch the models are not asked.
        if (label == kNeither || values[0] < -3) continue;
        (label == kVoiced ? parts[job].voiced : parts[job].noise).push_back(values);
      }
    }
  });
  Training all;
  for (const Training& part : parts) {
    all.voiced.insert(all.voiced.end(), part.voiced.begin(), part.voiced.end());
    all.noise.insert(all.noise.end(), part.noise.begin(), part.noise.end());
  }
  return all;
}

// Values of a model that stay as they are.
struct Anchors {
  // Null if no mean is fixed.
  const Features* first_mean;
  // For the first three components; the others are free.
  std::array<double, 3> log_weights;
};

struct Matrix {
  double at[kDimensions][kDimensions] = {};

  double Determinant() const {
    return at[0][0] * (at[1][1] * at[2][2] - at[1][2] * at[2][1]) -
           at[0][1] * (at[1][0] * at[2][2] - at[1][2] * at[2][0]) +
           at[0][2] * (at[1][0] * at[2][1] - at[1][1] * at[2][0]);
  }
  void Invert(double inverse[][kDimensions]) const {
    const double determinant = Determinant();
    for (int i = 0; i < 3; ++i) {
      for (int j = 0; j < 3; ++j) {
        // Counting round modulo 3 gives each cofactor its sign by itself. Taking a and b from j
        // but c and d from i also transposes, as the inverse needs. The determinant may not be 0.
        const int a = (j + 1) % 3, b = (j + 2) % 3, c = (i + 1) % 3, d = (i + 2) % 3;
        inverse[i][j] = (at[a][c] * at[b][d] - at[a][d] * at[b][c]) / determinant;
      }
    }
  }
};

// What the frames contribute to one component.
struct Sums {
  // The sum of the shares, so a number of frames that needn't be whole. With the two sums below it
  // gives mean and covariance without going through the frames again.
  double weight = 0;
  double values[kDimensions] = {};
  Matrix products;  // of the values
};
using AllSums = std::array<Sums, kComponents>;

// Adds up over all frames; share(features, shares) says how much each component has of a frame and
// returns the frame's log likelihood.
template <typename Share>
double Collect(const std::vector<Features>& frames, const Share& share, AllSums* sums) {
  // The number of parts is fixed and they are added in order. Floating-point sums depend on
  // grouping, so this keeps the result the same however the threads run.
  constexpr int kParts = 24;
  std::vector<AllSums> parts(kParts);
  std::vector<double> likelihoods(kParts);
  InParallel(kParts, [&](int part) {
    // Each part ends where the next begins, even if the division leaves a rest: 100 frames are
    // split at 4, 8, 12, 16, 20, 25 and so on.
    const size_t end = frames.size() * (part + 1) / kParts;
    double shares[kComponents];
    for (size_t n = frames.size() * part / kParts; n < end; ++n) {
      likelihoods[part] += share(frames[n], shares);
      for (int k = 0; k < kComponents; ++k) {
        Sums& sum = parts[part][k];
        sum.weight += shares[k];
        for (int i = 0; i < kDimensions; ++i) {
          sum.values[i] += shares[k] * frames[n][i];
          for (int j = 0; j < kDimensions; ++j) {
            sum.products.at[i][j] += shares[k] * frames[n][i] * frames[n][j];
          }
        }
      }
    }
  });
  *sums = {};
  for (const AllSums& part : parts) {
    for (int k = 0; k < kComponents; ++k) {
      Sums& sum = (*sums)[k];
      sum.weight += part[k].weight;
      for (int i = 0; i < kDimensions; ++i) {
        sum.values[i] += part[k].values[i];
        for (int j = 0; j < kDimensions; ++j) {
          sum.products.at[i][j] += part[k].products.at[i][j];
        }
      }
    }
  }
  return std::accumulate(likelihoods.begin(), likelihoods.end(), 0.0);
}

// The component that fits the frames behind the sums. Its log weight contains the normalisation, so
// an anchored one is met by scaling the covariance. A component without frames stays as it was.
void SetComponent(const Sums& sums, double num_frames, const Features* mean,
                  const double* log_weight, int k, MixtureModel* model) {
  // For the log pitch gain, the spectral peak in Hz and the pitch in Hz.
  constexpr double kMinDeviation[] = {0.02, 10, 2};
  const double weight = sums.weight;
  // Too few frames for a usable covariance count as none.
  if (weight < 10) return;
  Matrix covariance;
  for (int i = 0; i < kDimensions; ++i) {
    model->mean[k][i] = mean ? (*mean)[i] : sums.values[i] / weight;
  }
  for (int i = 0; i < kDimensions; ++i) {
    for (int j = 0; j < kDimensions; ++j) {
      // The spread around the mean that is used, which may be a given one instead of the frames'
      // own. That is why all four terms are needed; with the frames' own mean they shrink to the
      // mean product less the product of the means.
      covariance.at[i][j] =
          sums.products.at[i][j] / weight - sums.values[i] / weight * model->mean[k][j] -
          sums.values[j] / weight * model->mean[k][i] + model->mean[k][i] * model->mean[k][j];
    }
  }
  for (int i = 0; i < kDimensions; ++i) {
    // Keeps a component from closing in on a few equal frames, where the determinant would go to 0
    // and the weight to infinity.
    covariance.at[i][i] = std::max(covariance.at[i][i], kMinDeviation[i] * kMinDeviation[i]);
  }
  const double log_share = std::log(weight / num_frames);
  const double log_volume = 0.5 * kDimensions * std::log(2 * std::numbers::pi);
  // The logarithm of the component's share times the peak of its normal density. Evaluating the
  // model then takes only exp(log_weight - distance / 2).
  const double natural = log_share - log_volume - 0.5 * std::log(covariance.Determinant());
  if (log_weight) {
    // Scaling a 3 by 3 covariance by s lowers the log weight by 1.5 * log(s), and this solves for
    // s. From a natural -10 to a wanted -13, s is e^2, about 7.4: a lower weight means a wider
    // component.
    const double scale = std::exp(2 * (natural - *log_weight) / kDimensions);
    for (auto& row : covariance.at) {
      for (double& value : row) value *= scale;
    }
  }
  model->log_weight[k] = log_weight ? *log_weight : natural;
  covariance.Invert(model->inverse_covariance[k]);
}

// A first division of the frames, each going to the nearest centre in units of the features'
// deviations. The first centre may be given.
void Divide(const std::vector<Features>& frames, const Features* first, const Features& unit,
            AllSums* sums) {
  // A fixed seed, so that the same frames give the same start.
  std::mt19937 random(1);
  std::vector<Features> centres;
  if (first) centres.push_back(*first);
  while (centres.size() < kComponents) centres.push_back(frames[random() % frames.size()]);
  // Always 50 rounds. The sums left at the end are those of the last division, before the centres
  // moved once more.
  for (int round = 0; round < 50; ++round) {
    Collect(
        frames,
        [&](const Features& frame, double* shares) {
          double nearest = 1e300;
          int best = 0;
          for (int k = 0; k < kComponents; ++k) {
            double distance = 0;
            for (int i = 0; i < kDimensions; ++i) {
              // Without the units, features measured in Hz would drown the pitch gain, whose
              // numbers are much smaller.
              const double difference = (frame[i] - centres[k][i]) / unit[i];
              distance += difference * difference;
            }
            if (distance < nearest) {
              nearest = distance;
              best = k;
            }
          }
          std::fill_n(shares, kComponents, 0.0);
          // Each frame goes wholly to one centre, so the weights are plain counts.
          shares[best] = 1;
          return 0.0;
        },
        sums);
    // A given first centre stays where it is.
    for (int k = first ? 1 : 0; k < kComponents; ++k) {
      // A centre that got no frames keeps its place; dividing by its weight would give no number.
      if ((*sums)[k].weight == 0) continue;
      for (int i = 0; i < kDimensions; ++i)
        centres[k][i] = (*sums)[k].values[i] / (*sums)[k].weight;
    }
  }
}

// Expectation maximisation: a hard division gives the first sums. Then SetComponent makes a model
// from the sums and Collect makes new sums from the model, until the likelihood settles. The
// anchored values are set again in every round.
MixtureModel Fit(const std::vector<Features>& frames, const Anchors& anchors) {
  const double count = static_cast<double>(frames.size());
  AllSums sums;
  Collect(
      frames,
      [](const Features&, double* shares) {
        // Every component gets every frame whole, so sums[0] holds the plain totals for the units
        // below.
        std::fill_n(shares, kComponents, 1.0);
        return 0.0;
      },
      &sums);
  Features unit;
  for (int i = 0; i < kDimensions; ++i) {
    const double mean = sums[0].values[i] / count;
    unit[i] = std::sqrt(sums[0].products.at[i][i] / count - mean * mean);
  }
  Divide(frames, anchors.first_mean, unit, &sums);

  // The components that come closest to the anchored weights by themselves take their places.
  MixtureModel model = {};
  // So low that its exponential is 0: a component that SetComponent never fills takes no share of
  // any frame.
  std::fill_n(model.log_weight, kComponents, -1e9);
  // With a given first mean, place 0 already belongs to the group around it.
  for (int place = anchors.first_mean ? 1 : 0; place < 3; ++place) {
    int best = place;
    double least = 1e300;
    for (int k = place; k < kComponents; ++k) {
      // Called without anchors to see which weight the group takes by itself. The values it leaves
      // in the model are only for this comparison.
      SetComponent(sums[k], count, nullptr, nullptr, k, &model);
      const double missed = std::fabs(model.log_weight[k] - anchors.log_weights[place]);
      if (missed < least) {
        least = missed;
        best = k;
      }
    }
    // The sums are swapped, not the model, as the rounds below rebuild the model from the sums.
    std::swap(sums[place], sums[best]);
  }

  double last = -1e300;
  for (int round = 0; round < 500; ++round) {
    for (int k = 0; k < kComponents; ++k) {
      SetComponent(sums[k], count, k == 0 ? anchors.first_mean : nullptr,
                   k < 3 ? &anchors.log_weights[k] : nullptr, k, &model);
    }
    const double likelihood =
        Collect(
            frames,
            [&](const Features& frame, double* shares) {
              // A frame far from all components would otherwise give 0 / 0 below and the logarithm
              // of 0.
              double total = 1e-300;
              for (int k = 0; k < kComponents; ++k) {
                double distance = 0, difference[kDimensions];
                for (int i = 0; i < kDimensions; ++i) difference[i] = frame[i] - model.mean[k][i];
                for (int i = 0; i < kDimensions; ++i) {
                  for (int j = 0; j < kDimensions; ++j) {
                    // The squared distance in units of the component's own spread and slant.
                    distance += difference[i] * model.inverse_covariance[k][i][j] * difference[j];
                  }
                }
                shares[k] = std::exp(model.log_weight[k] - 0.5 * distance);
                total += shares[k];
              }
              // Now the shares of a frame add up to 1 unless it is far from everything, and it
              // counts once over all components.
              for (int k = 0; k < kComponents; ++k) shares[k] /= total;
              return std::log(total);
            },
            &sums) /
        count;
    // Per frame, so the limit doesn't depend on how many there are.
    if (std::fabs(likelihood - last) < 1e-6) break;
    last = likelihood;
  }
  return model;
}

// ---- How good it is

struct Result {
  int voiced = 0, found = 0, noise = 0, rejected = 0;

  // Without any voiced frames this is 0 per cent instead of a division by 0, and so falls short of
  // the wanted share.
  double FoundShare() const { return 100.0 * found / std::max(voiced, 1); }
  double RejectedShare() const { return 100.0 * rejected / std::max(noise, 1); }
};

Result Judge(const MixtureModel& noise, const MixtureModel& speech) {
  const auto makers = Examples(true);
  std::vector<Result> parts(makers.size());
  InParallel(static_cast<int>(makers.size()), [&](int job) {
    const Example example = makers[job]();
    Result& result = parts[job];
    // The detector is fed the frames of one example in order, and a new one is used for each, as
    // for training.
    VoiceActivityDetector detector(noise, speech);
    for (int frame = 0; frame < static_cast<int>(example.labels.size()); ++frame) {
      detector.ProcessChunk(&example.sound[frame * kFrame], kFrame, kRecordedSpeechRateHz);
      const std::vector<double>& probabilities = detector.chunkwise_voice_probabilities();
      for (int i = 0; i < static_cast<int>(probabilities.size()); ++i) {
        // Same alignment as in CollectFeatures: the last of a full batch belongs to the current
        // frame.
        const Label label = example.labels[frame - kMaxNumFrames + 1 + i];
        result.voiced += label == kVoiced;
        // A voiced frame must get above 0.5 and a pause below 0.1. Values between fail both, and
        // frames marked kNeither aren't counted at all.
        result.found += label == kVoiced && probabilities[i] > 0.5;
        result.noise += label == kPause;
        result.rejected += label == kPause && probabilities[i] < 0.1;
      }
    }
  });
  Result all;
  for (const Result& part : parts) {
    all.voiced += part.voiced;
    all.found += part.found;
    all.noise += part.noise;
    all.rejected += part.rejected;
  }
  return all;
}

// ---- The source file

void WriteModel(FILE* file, const char* name, const MixtureModel& model) {
  const auto write_row = [&](const double* values, int count) {
    fprintf(file, "{");
    // Seven significant digits, with a comma before all but the first.
    for (int i = 0; i < count; ++i) fprintf(file, i ? ", %.7g" : "%.7g", values[i]);
    fprintf(file, "}");
  };
  // Log weights, means and inverse covariances, in the order of the struct's members, since the
  // initialiser has no field names.
  fprintf(file, "const MixtureModel %s = {\n    ", name);
  write_row(model.log_weight, kComponents);
  fprintf(file, ",\n    {");
  for (int k = 0; k < kComponents; ++k) {
    if (k) fprintf(file, ",\n     ");
    write_row(model.mean[k], kDimensions);
  }
  fprintf(file, "},\n    {");
  for (int k = 0; k < kComponents; ++k) {
    fprintf(file, k ? ",\n     {" : "{");
    for (int i = 0; i < kDimensions; ++i) {
      if (i) fprintf(file, ", ");
      write_row(model.inverse_covariance[k][i], kDimensions);
    }
    fprintf(file, "}");
  }
  fprintf(file, "}};\n");
}

bool WriteModels(const char* path, const MixtureModel& noise, const MixtureModel& speech) {
  // Empties an existing file at once, which is why main judges the models first.
  FILE* file = fopen(path, "w");
  if (!file) return false;
  fprintf(
      file,
      "// Written by tools/train_voice_models.cpp; don't edit.\n"
      "//\n"
      "// Trained from the recorded voices of Debian's asterisk-core-sounds packages: Allison\n"
      "// Smith (en, es), June Wallack (fr), Carlo Flora (it; all CC-BY-SA-3.0) and Maxim Topal\n"
      "// (ru, CC-BY-3.0).\n"
      "#include \"modules/audio_processing/vad/voice_models.h\"\n"
      "\n"
      "namespace OrvanRTC {\n"
      "\n"
      "// clang-format off\n"
      "// Log weights, means and inverse covariances.\n");
  WriteModel(file, "kNoiseModel", noise);
  fprintf(file, "\n");
  WriteModel(file, "kSpeechModel", speech);
  fprintf(file,
          "// clang-format on\n"
          "\n"
          "}  // namespace OrvanRTC\n");
  // Buffered text may only reach the disk here, so a full disk can show up as late as this.
  return fclose(file) == 0;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    fprintf(stderr, "usage: %s voice_models.cpp\n", argv[0]);
    return 1;
  }
  const Training training = CollectFeatures();
  printf("voiced frames: %zu, noise frames: %zu\n", training.voiced.size(), training.noise.size());
  // The anchors hold the first noise component in place and fix three log weights of each model.
  // The speech model has no fixed mean.
  constexpr Features kFirstNoiseMean = {-2.014, 169.702, 74.172};
  const MixtureModel noise = Fit(training.noise, {&kFirstNoiseMean, {-10.942, -11.085, -13.677}});
  const MixtureModel speech = Fit(training.voiced, {nullptr, {-13.979, -11.953, -13.240}});

  const Result result = Judge(noise, speech);
  printf("voiced frames above 0.5: %.1f %%\n", result.FoundShare());
  printf("noise frames below 0.1: %.1f %%\n", result.RejectedShare());
  // One share below the limit is enough to leave the old file untouched. The shares are printed
  // before, so a failed run still shows how far off it was.
  if (result.FoundShare() < kWantedShare || result.RejectedShare() < kWantedShare) {
    fprintf(stderr, "not good enough, nothing is written: both must reach %.0f %%\n", kWantedShare);
    return 1;
  }
  return WriteModels(argv[1], noise, speech) ? 0 : 1;
}
