#include "common_audio/vad/vad_model.h"

#include <algorithm>

#include "common_audio/signal_processing/signal_processing.h"

namespace OrvanRTC {
namespace {

constexpr VadMixture kInitialNoise = {
    {{6738, 4892, 7065, 6715, 6771, 3369}, {7646, 3863, 7820, 7266, 5020, 4362}},
    {{378, 1064, 493, 582, 688, 593}, {474, 697, 475, 688, 421, 455}}};
constexpr VadMixture kInitialSpeech = {
    {{8306, 10085, 10078, 11823, 11843, 6309}, {9473, 9571, 10879, 7581, 8180, 7483}},
    {{555, 505, 567, 524, 585, 1231}, {509, 828, 492, 1540, 1079, 850}}};

// Q7; those of a channel add up to one.
constexpr int16_t kNoiseWeights[kVadGaussians][kVadChannels] = {{34, 62, 72, 66, 53, 25},
                                                                {94, 66, 56, 62, 75, 103}};
constexpr int16_t kSpeechWeights[kVadGaussians][kVadChannels] = {{48, 82, 45, 87, 50, 47},
                                                                 {80, 46, 83, 41, 78, 81}};

constexpr int16_t kSpectrumWeights[kVadChannels] = {6, 8, 10, 12, 14, 16};
constexpr int16_t kMinModelDistance[kVadChannels] = {544, 544, 576, 576, 576, 576};           // Q5
constexpr int16_t kMaxSpeechMean[kVadChannels] = {11392, 11392, 11520, 11520, 11520, 11520};  // Q7
constexpr int16_t kMaxNoiseMean[kVadChannels] = {9216, 9088, 8960, 8832, 8704, 8576};         // Q7
constexpr int16_t kMinSpeechMean[kVadGaussians] = {640, 768};                                 // Q7

constexpr int32_t kNoiseUpdate = 655;     // Q15
constexpr int32_t kSpeechUpdate = 6554;   // Q15
constexpr int32_t kBackCorrection = 154;  // Q8, pulls the noise model to the tracked minimum
constexpr int16_t kMinDeviation = 384;    // Q7
constexpr int16_t kMaxCountedSpeech = 6;

constexpr int16_t kMaxAge = 100;
constexpr int16_t kNoMinimum = 10000;
constexpr int16_t kFirstMinimum = 1600;

// Probability density of a feature (Q4) in Q20, and delta = (feature - mean) / deviation^2 in Q11.
int32_t Density(int16_t feature, int16_t mean, int16_t deviation, int16_t* delta) {
  constexpr int32_t kLargestExponent = 22005;  // beyond, the density counts as 0
  constexpr int32_t kLog2OfE = 5909;           // Q12

  const int16_t inverse =
      static_cast<int16_t>(SplDivW32ByW16(131072 + (deviation >> 1), deviation));  // Q10
  const int16_t quarter = static_cast<int16_t>(inverse >> 2);
  const int16_t inverse_square = static_cast<int16_t>((quarter * quarter) >> 2);  // Q14
  const int16_t distance = static_cast<int16_t>(feature * 8 - mean);              // Q7
  *delta = static_cast<int16_t>((inverse_square * distance) >> 10);

  const int32_t exponent = (*delta * distance) >> 9;  // Q10
  if (exponent >= kLargestExponent) return 0;
  const int16_t power = static_cast<int16_t>(-((kLog2OfE * exponent) >> 12));
  const int32_t exponential = (0x400 | (power & 0x3FF)) >> (((~power) >> 10) + 1);
  return inverse * exponential;
}

// How a frame's feature lies to one mixture in one channel.
struct Match {
  int16_t deltas[kVadGaussians];
  int16_t shares[kVadGaussians];  // each Gaussian's part of the density, Q14
  int shift;                      // grows as the density falls
};

Match MatchMixture(const VadMixture& mixture, const int16_t (&weights)[kVadGaussians][kVadChannels],
                   int channel, int16_t feature, int16_t share_of_first_if_unknown) {
  Match match;
  int32_t weighted[kVadGaussians];
  for (int k = 0; k < kVadGaussians; ++k) {
    weighted[k] = weights[k][channel] * Density(feature, mixture.means[k][channel],
                                                mixture.deviations[k][channel], &match.deltas[k]);
  }
  const int32_t sum = weighted[0] + weighted[1];
  match.shift = sum == 0 ? 31 : NormShiftW32(sum);

  const int16_t coarse_sum = static_cast<int16_t>(sum >> 12);
  if (coarse_sum > 0) {
    const int32_t first = static_cast<int32_t>(static_cast<uint32_t>(weighted[0]) & 0xFFFFF000);
    match.shares[0] = static_cast<int16_t>(SplDivW32ByW16(first * 4, coarse_sum));
    match.shares[1] = static_cast<int16_t>(16384 - match.shares[0]);
  } else {
    match.shares[0] = share_of_first_if_unknown;
    match.shares[1] = 0;
  }
  return match;
}

// The background level of a channel: a smoothed low percentile of the last 100 frames.
int16_t TrackMinimum(VadMinimum* minimum, int16_t feature, int32_t frame_counter) {
  int kept = 0;
  for (int i = 0; i < kVadTrackedMinima; ++i) {
    if (minimum->ages[i] == kMaxAge) continue;
    minimum->values[kept] = minimum->values[i];
    minimum->ages[kept++] = static_cast<int16_t>(minimum->ages[i] + 1);
  }
  for (; kept < kVadTrackedMinima; ++kept) {
    minimum->values[kept] = kNoMinimum;
    minimum->ages[kept] = kMaxAge + 1;
  }

  int16_t* const end = minimum->values + kVadTrackedMinima;
  const int place =
      static_cast<int>(std::upper_bound(minimum->values, end, feature) - minimum->values);
  if (place < kVadTrackedMinima) {
    std::copy_backward(minimum->values + place, end - 1, end);
    std::copy_backward(minimum->ages + place, minimum->ages + kVadTrackedMinima - 1,
                       minimum->ages + kVadTrackedMinima);
    minimum->values[place] = feature;
    minimum->ages[place] = 1;
  }

  int16_t median = kFirstMinimum;
  if (frame_counter > 2) {
    median = minimum->values[2];
  } else if (frame_counter > 0) {
    median = minimum->values[0];
  }
  int32_t inertia = 0;  // Q15
  if (frame_counter > 0) inertia = median < minimum->smoothed ? 6553 : 32439;
  minimum->smoothed = static_cast<int16_t>(
      ((inertia + 1) * minimum->smoothed + (32767 - inertia) * median + 16384) >> 15);
  return minimum->smoothed;
}

// Q14
int32_t GlobalMean(const VadMixture& mixture, const int16_t (&weights)[kVadGaussians][kVadChannels],
                   int channel) {
  int32_t mean = 0;
  for (int k = 0; k < kVadGaussians; ++k) mean += mixture.means[k][channel] * weights[k][channel];
  return mean;
}

void MoveMeans(VadMixture* mixture, int channel, int distance) {
  for (auto& means : mixture->means)
    means[channel] = static_cast<int16_t>(means[channel] + distance);
}

int16_t Adapted(int16_t deviation, int32_t change) {
  return std::max(static_cast<int16_t>(deviation + change), kMinDeviation);
}

int32_t SignedQuotient(int32_t num, int16_t den) {
  return num > 0 ? SplDivW32ByW16(num, den) : -SplDivW32ByW16(-num, den);
}

void LearnSpeech(VadMixture* speech, int channel, int k, int16_t feature, const Match& match,
                 int max_speech_mean) {
  int16_t& mean = speech->means[k][channel];
  int16_t& deviation = speech->deviations[k][channel];
  const int16_t old_mean = mean;
  const int32_t delta = match.deltas[k];

  const int16_t step = static_cast<int16_t>((match.shares[k] * delta) >> 11);
  const int16_t moved =
      static_cast<int16_t>(old_mean + ((((step * kSpeechUpdate) >> 21) + 1) >> 1));
  mean = std::clamp(moved, kMinSpeechMean[k], static_cast<int16_t>(max_speech_mean + 640));

  const int32_t spread = ((delta * (feature - ((old_mean + 4) >> 3))) >> 3) - 4096;
  const int32_t change =
      SignedQuotient(((match.shares[k] >> 2) * spread) >> 4, static_cast<int16_t>(deviation * 10));
  deviation = Adapted(deviation, (change + 128) >> 8);
}

void LearnNoiseDeviation(VadMixture* noise, int channel, int k, int16_t feature, int16_t old_mean,
                         const Match& match) {
  int16_t& deviation = noise->deviations[k][channel];
  const int32_t spread = ((match.deltas[k] * (feature - (old_mean >> 3))) >> 3) - 4096;
  const int32_t change = SignedQuotient((((match.shares[k] + 2) >> 2) * spread) >> 14, deviation);
  deviation = Adapted(deviation, (change + 32) >> 6);
}

// Keeps the two models apart and their means within the channel's limits.
void Separate(VadModel* model, int channel) {
  int32_t noise_mean = GlobalMean(model->noise, kNoiseWeights, channel);
  int32_t speech_mean = GlobalMean(model->speech, kSpeechWeights, channel);
  const int shortfall =
      kMinModelDistance[channel] - ((speech_mean >> 9) - (noise_mean >> 9));  // Q5
  if (shortfall > 0) {
    MoveMeans(&model->speech, channel, (13 * shortfall) >> 2);
    MoveMeans(&model->noise, channel, -((3 * shortfall) >> 2));
    noise_mean = GlobalMean(model->noise, kNoiseWeights, channel);
    speech_mean = GlobalMean(model->speech, kSpeechWeights, channel);
  }
  const int speech_excess = (speech_mean >> 7) - kMaxSpeechMean[channel];
  if (speech_excess > 0) MoveMeans(&model->speech, channel, -speech_excess);
  const int noise_excess = (noise_mean >> 7) - kMaxNoiseMean[channel];
  if (noise_excess > 0) MoveMeans(&model->noise, channel, -noise_excess);
}

void Learn(VadModel* model, const int16_t* features, bool speech, const Match* noise_matches,
           const Match* speech_matches) {
  int max_speech_mean = 12800;
  for (int channel = 0; channel < kVadChannels; ++channel) {
    const Match& noise_match = noise_matches[channel];
    const int32_t minimum =
        TrackMinimum(&model->minima[channel], features[channel], model->frame_counter);
    const int32_t noise_mean = GlobalMean(model->noise, kNoiseWeights, channel);
    const int32_t correction = minimum * 16 - (noise_mean >> 6);  // Q8

    for (int k = 0; k < kVadGaussians; ++k) {
      int16_t& mean = model->noise.means[k][channel];
      const int16_t old_mean = mean;
      int32_t moved = old_mean;
      if (!speech) {
        const int16_t step =
            static_cast<int16_t>((noise_match.shares[k] * noise_match.deltas[k]) >> 11);
        moved += (step * kNoiseUpdate) >> 22;
      }
      moved += (correction * kBackCorrection) >> 9;
      mean = static_cast<int16_t>(std::clamp(moved, (k + 5) << 7, (72 + k - channel) << 7));

      if (speech) {
        LearnSpeech(&model->speech, channel, k, features[channel], speech_matches[channel],
                    max_speech_mean);
      } else {
        LearnNoiseDeviation(&model->noise, channel, k, features[channel], old_mean, noise_match);
      }
    }
    Separate(model, channel);
    max_speech_mean = kMaxSpeechMean[channel];
  }
  ++model->frame_counter;
}

}  // namespace

void InitVadModel(VadModel* model) {
  *model = {};
  model->noise = kInitialNoise;
  model->speech = kInitialSpeech;
  for (VadMinimum& minimum : model->minima) {
    std::fill_n(minimum.values, kVadTrackedMinima, kNoMinimum);
    minimum.smoothed = kFirstMinimum;
  }
}

int DecideVad(VadModel* model, const int16_t* features, int32_t total_power,
              const VadThresholds& thresholds) {
  bool speech = false;
  if (total_power > kVadMinTotalPower) {
    Match noise_matches[kVadChannels];
    Match speech_matches[kVadChannels];
    int32_t weighted_ratio = 0;
    for (int channel = 0; channel < kVadChannels; ++channel) {
      noise_matches[channel] =
          MatchMixture(model->noise, kNoiseWeights, channel, features[channel], 16384);
      speech_matches[channel] =
          MatchMixture(model->speech, kSpeechWeights, channel, features[channel], 0);
      // log2 of speech over noise, roughly.
      const int ratio = noise_matches[channel].shift - speech_matches[channel].shift;
      weighted_ratio += ratio * kSpectrumWeights[channel];
      speech |= ratio * 4 > thresholds.local;
    }
    speech |= weighted_ratio >= thresholds.global;
    Learn(model, features, speech, noise_matches, speech_matches);
  }

  if (speech) {
    if (++model->speech_frames > kMaxCountedSpeech) {
      model->speech_frames = kMaxCountedSpeech;
      model->hangover = thresholds.hangover_long;
    } else {
      model->hangover = thresholds.hangover_short;
    }
    return 1;
  }
  model->speech_frames = 0;
  return model->hangover > 0 ? 2 + model->hangover-- : 0;
}

}  // namespace OrvanRTC
