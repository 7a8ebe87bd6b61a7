// Trains the network that the band extension guesses the upper band with, from recorded speech, and
// writes it as src/modules/audio_coding/band_extension/bwe_network_weights.h.
//
// Each recording is compared with its narrow twin: the same speech after a telephone line of 8 kHz
// and the extension's own upsampler.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <numbers>
#include <numeric>
#include <random>
#include <string>
#include <vector>

#include "modules/audio_coding/band_extension/acm_bwe.h"
#include "modules/audio_coding/band_extension/bwe_network_ranges.h"
#include "tools/recorded_speech.h"

using namespace OrvanRTC;

namespace {

constexpr int kInputs = kBweNarrowOrder;
constexpr int kHidden = kBweHiddenUnits;
constexpr int kOutputs = kBweWideOrder;

// One training pair: the cepstrum of the narrow twin's frame as input and that of the same stretch
// of the wide recording as the wanted output.
struct Example {
  float narrow[kInputs];
  float wide[kOutputs];
};

// ---- Examples from recordings

std::vector<int16_t> NarrowTwin(const std::vector<int16_t>& speech) {
  // A low-pass of 321 taps, a sinc under a raised cosine window. The cut-off is a fraction of the
  // sampling rate, 3850 / 16000 = 0.240625, so the middle tap is 2 * 0.240625 = 0.48125. Dividing
  // by kReach + 1 keeps the outermost taps just above zero.
  constexpr int kReach = 160;  // taps on either side
  constexpr double kCutOff = 3850.0 / kRecordedSpeechRateHz;
  static const auto taps = [] {
    std::array<float, 2 * kReach + 1> values;
    for (int i = -kReach; i <= kReach; ++i) {
      const double x = 2 * std::numbers::pi * kCutOff * i;
      const double sinc = i == 0 ? 1 : std::sin(x) / x;
      const double window = 0.5 + 0.5 * std::cos(std::numbers::pi * i / (kReach + 1));
      values[i + kReach] = static_cast<float>(2 * kCutOff * sinc * window);
    }
    return values;
  }();

  const int length = static_cast<int>(speech.size());
  // Zeros on both sides let the filter run at either end of the speech. Because of the shift by
  // kReach, the taps laid from padded[n] onward are centred on speech[n], so the filter adds no
  // delay.
  std::vector<float> padded(length + 2 * kReach);
  std::copy(speech.begin(), speech.end(), padded.begin() + kReach);

  constexpr int kBlock = 80;
  constexpr int kUpsamplerDelay = 2;
  AcmBwe bwe;
  std::vector<int16_t> twin;
  // Works in blocks of 160 wide samples, which become 80 narrow ones and then 160 again. A shorter
  // remainder at the end is dropped, so the twin is never longer than the speech.
  for (int start = 0; start + 2 * kBlock <= length; start += 2 * kBlock) {
    int16_t narrow[kBlock];
    for (int i = 0; i < kBlock; ++i) {
      // Stepping by 2 * i computes only every second filtered sample, which filters and halves the
      // rate to 8 kHz in one go.
      const float value =
          std::inner_product(taps.begin(), taps.end(), padded.begin() + start + 2 * i, 0.0f);
      narrow[i] = static_cast<int16_t>(std::lround(std::clamp(value, -32768.0f, 32767.0f)));
    }
    int16_t wide[2 * kBlock];
    bwe.Upsample(narrow, kBlock, wide);
    twin.insert(twin.end(), wide, wide + 2 * kBlock);
  }
  // Taking off the upsampler's delay lines up twin[n] with speech[n]. AddExamples cuts both at the
  // same start and would otherwise pair slightly different stretches.
  twin.erase(twin.begin(), twin.begin() + std::min<size_t>(kUpsamplerDelay, twin.size()));
  return twin;
}

// False for silence.
bool WindowedFrame(const int16_t* samples, float* frame) {
  // The energy is taken before the window is applied, so the threshold on the mean square does not
  // depend on the window's shape. The frame is filled in either case.
  float energy = 0;
  for (int n = 0; n < kBweNumSamples; ++n) {
    const float value = BweToFloat(samples[n]);
    energy += value * value;
    frame[n] = value * BweWindow()[n];
  }
  return energy / kBweNumSamples >= 1e-5f;
}

// Frames overlap by half. The loop is bounded by the twin, which is the shorter of the two, so
// reads from the speech stay inside as well. A frame is dropped when the speech is silent or when
// either filter is implausible, so both halves of a stored example are filled.
void AddExamples(const std::vector<int16_t>& speech, std::vector<Example>* examples) {
  const std::vector<int16_t> twin = NarrowTwin(speech);
  for (size_t start = 0; start + kBweNumSamples <= twin.size(); start += kBweNumSamples / 2) {
    float frame[kBweNumSamples];
    float lpc[kBweWideOrder + 1];
    Example example;
    if (!WindowedFrame(&speech[start], frame)) continue;
    BweLpc(frame, kOutputs, lpc);
    if (!BwePlausible(lpc, kOutputs)) continue;
    BweLpcToCepstrum(lpc, kOutputs, example.wide);
    // Silence was already judged on the wide speech, so the result for the twin is ignored.
    WindowedFrame(&twin[start], frame);
    BweLpc(frame, kInputs, lpc);
    if (!BwePlausible(lpc, kInputs)) continue;
    BweLpcToCepstrum(lpc, kInputs, example.narrow);
    examples->push_back(example);
  }
}

// Per cent of all values within the ranges that the network is scaled to.
double ShareInRange(const std::vector<Example>& examples) {
  int64_t inside = 0;
  for (const Example& example : examples) {
    for (int i = 0; i < kInputs; ++i) {
      inside += example.narrow[i] >= kBweInputMinima[i] && example.narrow[i] <= kBweInputMaxima[i];
    }
    for (int i = 0; i < kOutputs; ++i) {
      inside += example.wide[i] >= kBweOutputMinima[i] && example.wide[i] <= kBweOutputMaxima[i];
    }
  }
  return 100.0 * static_cast<double>(inside) /
         (static_cast<double>(examples.size()) * (kInputs + kOutputs));
}

// ---- The network and its training

struct Network {
  float first[kHidden][kInputs] = {};
  float first_bias[kHidden] = {};
  float second[kOutputs][kHidden] = {};
  float second_bias[kOutputs] = {};

  // Each unit has a weight for each of its inputs plus one bias, hence the + 1 in both terms.
  static constexpr int kSize = kHidden * (kInputs + 1) + kOutputs * (kHidden + 1);
  float* values() { return &first[0][0]; }
};
// Fails to compile if a new member or padding makes the struct differ from the flat array that
// Train steps through.
static_assert(sizeof(Network) == Network::kSize * sizeof(float));

// These four are given; training works around them.
void HoldGivenWeights(Network* network) {
  // These are the first weights of hidden unit 0. They lie within the limits that Train clamps to,
  // the lowest, -2.287, only just.
  constexpr float kGiven[] = {-1.5113f, -2.287f, 0.8623f, 1.287f};
  std::copy(std::begin(kGiven), std::end(kGiven), network->first[0]);
}

struct Activity {
  float input[kInputs];
  float hidden[kHidden];
  float wide[kOutputs];
};

// Inputs are scaled so that a range's minimum becomes -1 and its maximum 1. The output layer is
// linear and scaled back the other way: a sum of 0 gives the middle of the range, 1 its maximum.
// Nothing is clamped, so values outside the ranges pass through. All steps are kept in the
// activity, since AddGradient needs them.
void Run(const Network& network, const float* narrow, Activity* a) {
  for (int i = 0; i < kInputs; ++i) {
    a->input[i] =
        2 * (narrow[i] - kBweInputMinima[i]) / (kBweInputMaxima[i] - kBweInputMinima[i]) - 1;
  }
  for (int j = 0; j < kHidden; ++j) {
    float sum = network.first_bias[j];
    for (int i = 0; i < kInputs; ++i) sum += network.first[j][i] * a->input[i];
    a->hidden[j] = std::tanh(sum);
  }
  for (int l = 0; l < kOutputs; ++l) {
    float sum = network.second_bias[l];
    for (int j = 0; j < kHidden; ++j) sum += network.second[l][j] * a->hidden[j];
    a->wide[l] =
        (kBweOutputMaxima[l] - kBweOutputMinima[l]) * (sum + 1) * 0.5f + kBweOutputMinima[l];
  }
}

// Adds the gradient of the squared error of one example.
void AddGradient(const Network& network, const Example& example, Network* gradient) {
  Activity a;
  Run(network, example.narrow, &a);
  float hidden_error[kHidden] = {};
  for (int l = 0; l < kOutputs; ++l) {
    // The factor after the difference is the slope of Run's output scaling. The 2 from
    // differentiating a square is left out; it hardly matters, as Train divides by the gradient's
    // own size.
    const float error =
        (a.wide[l] - example.wide[l]) * (kBweOutputMaxima[l] - kBweOutputMinima[l]) * 0.5f;
    gradient->second_bias[l] += error;
    for (int j = 0; j < kHidden; ++j) {
      gradient->second[l][j] += error * a.hidden[j];
      hidden_error[j] += error * network.second[l][j];
    }
  }
  // Needs hidden_error summed over all outputs, so it can't be merged into the loop above. 1 -
  // tanh² is the slope of tanh, taken from the stored result.
  for (int j = 0; j < kHidden; ++j) {
    const float error = hidden_error[j] * (1 - a.hidden[j] * a.hidden[j]);
    gradient->first_bias[j] += error;
    for (int i = 0; i < kInputs; ++i) gradient->first[j][i] += error * a.input[i];
  }
}

// Trains with the Adam method on shuffled batches. The fixed seed gives the start weights and
// every shuffle, so equal examples give an equal network with the same standard library.
Network Train(const std::vector<Example>& examples) {
  constexpr int kPasses = 12;
  constexpr int kBatch = 256;
  constexpr double kFirstStep = 0.003;
  constexpr double kLastStep = 0.00006;
  constexpr float kMinWeight = -2.29f;
  constexpr float kMaxWeight = 2.18f;

  std::mt19937 random(1);
  Network network;
  std::uniform_real_distribution<float> start(-0.3f, 0.3f);
  for (int i = 0; i < Network::kSize; ++i) network.values()[i] = start(random);
  HoldGivenWeights(&network);

  std::vector<int> order(examples.size());
  std::iota(order.begin(), order.end(), 0);
  Network mean;
  Network square;
  // Rounded down, so a remainder sits out each pass: of 1000 examples 3 batches use 768. The new
  // shuffle picks others to sit out next time. Fewer than 256 examples leave the network at its
  // random start.
  const int batches = static_cast<int>(examples.size()) / kBatch;
  int step = 0;
  for (int pass = 0; pass < kPasses; ++pass) {
    std::shuffle(order.begin(), order.end(), random);
    for (int batch = 0; batch < batches; ++batch) {
      Network gradient;
      for (int i = 0; i < kBatch; ++i) {
        AddGradient(network, examples[order[batch * kBatch + i]], &gradient);
      }
      ++step;
      // Runs from just above 0 to exactly 1 at the last step. The rate therefore falls
      // geometrically from kFirstStep to kLastStep, and halfway it is about 0.00042.
      const double progress = static_cast<double>(step) / (kPasses * batches);
      // The last two factors make up for means that start at zero. At step 1, m is 0.1 g and the
      // root of s about 0.0316 |g|, a ratio of 3.16; the factors give 0.0316 / 0.1 = 0.316, so the
      // first move is one full rate against the gradient's sign.
      const double rate = kFirstStep * std::pow(kLastStep / kFirstStep, progress) *
                          std::sqrt(1 - std::pow(0.999, step)) / (1 - std::pow(0.9, step));
      for (int i = 0; i < Network::kSize; ++i) {
        const float g = gradient.values()[i] / kBatch;
        float& m = mean.values()[i];
        float& s = square.values()[i];
        m = 0.9f * m + 0.1f * g;
        s = 0.999f * s + 0.001f * g * g;
        float& value = network.values()[i];
        // Biases are in the flat array too, so the same limits hold for them.
        value = std::clamp(value - static_cast<float>(rate) * m / (std::sqrt(s) + 1e-8f),
                           kMinWeight, kMaxWeight);
      }
      // The update has just moved the given weights as well. They are put back before the next
      // batch, so the others always learn next to the true values.
      HoldGivenWeights(&network);
    }
  }
  return network;
}

// ---- How good it is

// The envelope in dB, levelled over 500 to 3200 Hz; bins are 125 Hz apart.
std::array<float, 64> LevelledEnvelope(const float* wide_cepstrum, BweTransforms* transforms) {
  float data[128] = {};
  BweWideCepstrumToLpc(wide_cepstrum, transforms, data);
  transforms->Forward128(data);
  std::array<float, 64> magnitude;
  for (int k = 1; k < 64; ++k) magnitude[k] = 1 / std::hypot(data[2 * k], data[2 * k + 1]);
  // Sums bins 4 to 25. Dividing by it removes loudness, so two envelopes are compared by how their
  // upper band stands against their lower one.
  const float level = std::accumulate(&magnitude[4], &magnitude[26], 0.0f);
  for (int k = 1; k < 64; ++k) magnitude[k] = 20 * std::log10(magnitude[k] / level);
  return magnitude;
}

// By how many dB a guess misses the true envelope between 4.25 and 7.75 kHz on average.
template <typename Guess>
double MissedDb(const std::vector<Example>& examples, Guess guess) {
  // The guess returns a pointer to a cepstrum that it may overwrite at its next call, so each one
  // is used up before the next example.
  BweTransforms transforms;
  double sum = 0;
  for (const Example& example : examples) {
    const auto truth = LevelledEnvelope(example.wide, &transforms);
    const auto guessed = LevelledEnvelope(guess(example), &transforms);
    // Bins 34 to 62 are 4250 to 7750 Hz, 29 of them, which makes the inner sum a mean.
    for (int k = 34; k <= 62; ++k) sum += std::fabs(truth[k] - guessed[k]) / 29;
  }
  return sum / static_cast<double>(examples.size());
}

// ---- The source file

void WriteValues(FILE* file, const char* name, const char* size, const float* values, int rows,
                 int columns) {
  // A single row is written as a flat list, several rows with braces of their own, to match the
  // one- and two-dimensional sizes passed in.
  fprintf(file, "constexpr float %s%s = {", name, size);
  for (int row = 0; row < rows; ++row) {
    fprintf(file, rows > 1 ? "\n    {" : "\n    ");
    for (int i = 0; i < columns; ++i) {
      const bool last = i + 1 == columns;
      // The # keeps the decimal point, so 1 comes out as 1.00000f; 1f would not compile. A line
      // breaks after seven values.
      fprintf(file, "%#.6gf%s", values[row * columns + i],
              last         ? ""
              : i % 7 == 6 ? ",\n     "
                           : ", ");
    }
    if (rows > 1) fprintf(file, row + 1 == rows ? "}" : "},");
  }
  fprintf(file, "};\n");
}

bool WriteNetwork(const char* path, Network network) {
  FILE* file = fopen(path, "w");
  if (!file) return false;
  fprintf(
      file,
      "// Written by tools/train_bwe_network.cpp; don't edit.\n"
      "//\n"
      "// Trained from the recorded voices of Debian's asterisk-core-sounds packages: Allison\n"
      "// Smith (en, es), June Wallack (fr), Carlo Flora (it; all CC-BY-SA-3.0) and Maxim Topal\n"
      "// (ru, CC-BY-3.0).\n"
      "#ifndef MODULES_AUDIO_CODING_BAND_EXTENSION_BWE_NETWORK_WEIGHTS_H_\n"
      "#define MODULES_AUDIO_CODING_BAND_EXTENSION_BWE_NETWORK_WEIGHTS_H_\n"
      "\n"
      "#include \"modules/audio_coding/band_extension/bwe_network_ranges.h\"\n"
      "\n"
      "namespace OrvanRTC {\n"
      "\n"
      "// clang-format off\n"
      "// A row for each hidden unit, then for each output.\n");
  WriteValues(file, "kBweFirstWeights", "[kBweHiddenUnits][kBweNarrowOrder]", network.first[0],
              kHidden, kInputs);
  WriteValues(file, "kBweFirstBiases", "[kBweHiddenUnits]", network.first_bias, 1, kHidden);
  WriteValues(file, "kBweSecondWeights", "[kBweWideOrder][kBweHiddenUnits]", network.second[0],
              kOutputs, kHidden);
  WriteValues(file, "kBweSecondBiases", "[kBweWideOrder]", network.second_bias, 1, kOutputs);
  fprintf(file,
          "// clang-format on\n"
          "\n"
          "}  // namespace OrvanRTC\n"
          "\n"
          "#endif  // MODULES_AUDIO_CODING_BAND_EXTENSION_BWE_NETWORK_WEIGHTS_H_\n");
  // Closing writes out what is still buffered, so a full disk can show up only here.
  return fclose(file) == 0;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    fprintf(stderr, "usage: %s bwe_network_weights.h\n", argv[0]);
    return 1;
  }
  std::vector<Example> training;
  // Whole recordings are held back, not single frames, because neighbouring frames overlap and
  // would make the test too easy.
  std::vector<Example> left_out;  // every tenth recording
  int recording = 0;
  for (const char* language : {"en", "es", "fr", "it", "ru"}) {
    for (const std::string& path : RecordingPaths(language)) {
      if (std::filesystem::file_size(path) == 0) continue;
      AddExamples(ReadRecording(path), ++recording % 10 == 0 ? &left_out : &training);
    }
  }
  printf("examples: %zu, left out: %zu\n", training.size(), left_out.size());
  printf("values within the ranges: %.2f %%\n", ShareInRange(training));

  const Network network = Train(training);
  Activity activity;
  printf("upper band missed by: %.2f dB\n", MissedDb(left_out, [&](const Example& example) {
           Run(network, example.narrow, &activity);
           return activity.wide;
         }));

  // The mean wide cepstrum of the training examples, as a yardstick: the network is worth its cost
  // only if it misses by clearly less than this guess, which ignores the input.
  float average[kOutputs] = {};
  for (const Example& example : training) {
    for (int l = 0; l < kOutputs; ++l) {
      average[l] += example.wide[l] / static_cast<float>(training.size());
    }
  }
  printf("by a constant average envelope: %.2f dB\n",
         MissedDb(left_out, [&](const Example&) { return average; }));
  // The header is opened only now, so a run that ends earlier leaves an existing one untouched.
  return WriteNetwork(argv[1], network) ? 0 : 1;
}
