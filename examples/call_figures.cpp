/*
 * Compares a sound as it was said with what was heard, and measures delay, level and gaps.
 * CompareSpeech cuts the speech into overlapping pieces and lets FindPiece look for each twice,
 * first among all delays and then near the usual one; FindPiece slides the Envelope of the piece
 * along that of the heard sound. With the delays known, Power tells where speech is missing.
 * SpeechLevel and NoiseLevel share LevelOfHalf and differ in the order of sorting alone. Nothing
 * is kept between calls.
 */
#include "call_figures.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <functional>
#include <numeric>
#include <vector>

namespace {

constexpr int kLongestDelayMs = 1500;
constexpr double kPieceSeconds = 1, kPieceStepSeconds = 0.5;

// Loudness of each millisecond, with its slow part taken out, so that gain and codec do not matter.
std::vector<float> Envelope(const Sound& sound, double from_seconds, double seconds) {
  // 48 samples at 48000, 8 at 8000: sounds of different rates become comparable, with one value
  // for a millisecond.
  const size_t step = static_cast<size_t>(sound.rate / 1000);
  const size_t begin = static_cast<size_t>(std::max(0.0, from_seconds) * 1000) * step;
  std::vector<float> envelope;
  for (size_t i = begin; i + step <= sound.samples.size() && envelope.size() < seconds * 1000;
       i += step) {
    float sum = 0;
    for (size_t k = 0; k < step; ++k) sum += std::abs(static_cast<float>(sound.samples[i + k]));
    // The 30 keeps the logarithm finite in silence and flattens very faint noise.
    envelope.push_back(std::log10(sum / static_cast<float>(step) + 30));
  }
  float mean = 0;
  // A louder copy adds nearly a constant to the logarithms, which goes away with the mean.
  for (float value : envelope) mean += value / static_cast<float>(envelope.size());
  for (float& value : envelope) value -= mean;
  return envelope;
}

struct Match {
  int delay_ms = 0;
  double similarity = 0;  // 0..1
};

// The delay, within a range, at which a piece of speech is most like what was heard.
Match FindPiece(const Sound& said, const Sound& heard, double from_seconds, int least_delay_ms,
                int most_delay_ms) {
  // For delays from 0 to 1500 ms, first has 1000 values and second 2500, which makes 1501 places
  // to compare. If the heard sound ends earlier there are fewer; with none the match keeps
  // similarity 0.
  const std::vector<float> first = Envelope(said, from_seconds, kPieceSeconds);
  const std::vector<float> second =
      Envelope(heard, from_seconds + least_delay_ms / 1000.0,
               kPieceSeconds + (most_delay_ms - least_delay_ms) / 1000.0);
  const auto count = static_cast<ptrdiff_t>(first.size());
  const float energy = std::inner_product(first.begin(), first.end(), first.begin(), 1e-9f);
  double sum = 0, square_sum = 0;  // of the part of `second` that is compared
  Match best;
  // sum and square_sum move along with the window: end adds the value that enters, and the last
  // two lines take out the one that leaves.
  for (auto begin = second.begin(), end = begin; second.end() - begin >= count; ++begin) {
    for (; end - begin < count; ++end) {
      sum += *end;
      square_sum += *end * *end;
    }
    // The squared distance from the window's own mean, which need not be 0, as Envelope took out
    // the mean of the whole range. The floor keeps silence from dividing by almost nothing.
    const double spread = std::max(0.001 * static_cast<double>(count),  // in silence
                                   square_sum - sum * sum / static_cast<double>(count));
    // The values of first add up to about 0, so the mean of the window has next to no share in the
    // product.
    const double similarity =
        std::transform_reduce(first.begin(), first.end(), begin, 0.0f) / std::sqrt(energy * spread);
    if (similarity > best.similarity) {
      best = {least_delay_ms + static_cast<int>(begin - second.begin()), similarity};
    }
    sum -= *begin;
    square_sum -= *begin * *begin;
  }
  return best;
}

template <typename Number>
Number Median(std::vector<Number> numbers) {
  const auto middle = numbers.begin() + static_cast<ptrdiff_t>(numbers.size() / 2);
  std::nth_element(numbers.begin(), middle, numbers.end());
  return *middle;
}

// Power of 10 ms relative to full scale; 0 outside the sound.
double Power(const Sound& sound, double from_seconds) {
  const size_t count = static_cast<size_t>(sound.rate / 100);
  const size_t begin = static_cast<size_t>(std::max(0.0, from_seconds) * sound.rate);
  if (begin + count > sound.samples.size()) return 0;
  double energy = 0;
  for (size_t i = begin; i < begin + count; ++i) {
    energy += static_cast<double>(sound.samples[i]) * sound.samples[i];
  }
  return energy / static_cast<double>(count) / (32768.0 * 32768.0);
}

// The half of the 20 ms pieces that comes first in this order.
template <typename Order>
double LevelOfHalf(const Sound& sound, double from_seconds, double seconds, Order order) {
  const size_t piece = static_cast<size_t>(sound.rate / 50);
  const size_t begin = static_cast<size_t>(from_seconds * sound.rate);
  const size_t end =
      std::min(sound.samples.size(), begin + static_cast<size_t>(seconds * sound.rate));
  std::vector<double> energies;
  for (size_t i = begin; i + piece <= end; i += piece) {
    double energy = 0;
    for (size_t k = 0; k < piece; ++k) {
      energy += static_cast<double>(sound.samples[i + k]) * sound.samples[i + k];
    }
    energies.push_back(energy / static_cast<double>(piece));
  }
  if (energies.empty()) return -100;
  std::sort(energies.begin(), energies.end(), order);
  energies.resize((energies.size() + 1) / 2);
  double mean = 0;
  for (double energy : energies) mean += energy / static_cast<double>(energies.size());
  // The 1e-10 stands for -100 dB and keeps the logarithm of silence finite.
  return std::max(-100.0, 10 * std::log10(mean / (32768.0 * 32768.0) + 1e-10));
}

}  // namespace

double SpeechLevel(const Sound& sound, double from_seconds, double seconds) {
  return LevelOfHalf(sound, from_seconds, seconds, std::greater<>());
}

double NoiseLevel(const Sound& sound, double from_seconds, double seconds) {
  return LevelOfHalf(sound, from_seconds, seconds, std::less<>());
}

Hearing CompareSpeech(const Sound& said, const Sound& heard, double from_seconds, double seconds) {
  constexpr int kMostChangeMs = 250;
  constexpr double kClearlySaid = 0.06, kHardlyHeard = 0.015;  // -12 and -18 dB
  // A short piece may resemble another one more, so a first search tells where the delays lie.
  const int pieces =
      1 + std::max(0, static_cast<int>((seconds - kPieceSeconds) / kPieceStepSeconds));
  // Three seconds make 5 pieces, beginning from 0 to 2 in steps of a half. There is at least one,
  // which Median needs.
  std::vector<int> delays;
  std::vector<double> similarities;
  for (int i = 0; i < pieces; ++i) {
    delays.push_back(
        FindPiece(said, heard, from_seconds + i * kPieceStepSeconds, 0, kLongestDelayMs).delay_ms);
  }
  const int usual_delay = Median(delays);
  for (int i = 0; i < pieces; ++i) {
    const Match match =
        FindPiece(said, heard, from_seconds + i * kPieceStepSeconds,
                  std::max(0, usual_delay - kMostChangeMs), usual_delay + kMostChangeMs);
    // A piece with no clear match takes the usual delay, so that a chance find does not widen the
    // range of delays.
    delays[static_cast<size_t>(i)] = match.similarity > 0.5 ? match.delay_ms : usual_delay;
    similarities.push_back(match.similarity);
  }
  Hearing hearing;
  if (Median(similarities) < 0.5) return hearing;
  const auto [least, most] = std::ranges::minmax(delays);
  hearing = {true, least, most, SpeechLevel(heard, from_seconds + usual_delay / 1000.0, seconds)};

  const double said_power =
      std::pow(10, SpeechLevel(said, from_seconds, seconds) / 10) * kClearlySaid;
  const double heard_power = std::pow(10, hearing.level / 10) * kHardlyHeard;
  int gap = 0;
  for (double time = 0; time < seconds; time += 0.01) {
    // The two pieces in which this moment lies know the delays before and after a change.
    const int piece = std::min(pieces - 1, static_cast<int>(time / kPieceStepSeconds));
    // At 1.2 seconds these are the pieces that begin at 1.0 and at 0.5.
    const int other = std::max(0, piece - 1);
    const auto [shorter, longer] =
        std::minmax(delays[static_cast<size_t>(piece)], delays[static_cast<size_t>(other)]);
    const double now = from_seconds + time + usual_delay / 1000.0;
    bool is_missing = Power(heard, now) < heard_power;
    // Delays of 100 and 120 are tried as 90 to 130 in steps of 10. One quiet moment in the said
    // sound is enough to explain the silence, so pauses do not count as gaps.
    for (int delay = shorter - 10; is_missing && delay <= longer + 10; delay += 10) {
      is_missing = Power(said, now - delay / 1000.0) > said_power;
    }
    gap = is_missing ? gap + 10 : 0;
    hearing.longest_gap_ms = std::max(hearing.longest_gap_ms, gap);
  }
  return hearing;
}
