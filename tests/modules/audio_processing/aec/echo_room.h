// A room with a loudspeaker, a microphone and two talkers for the tests of echo cancellation.
#ifndef TESTS_MODULES_AUDIO_PROCESSING_AEC_ECHO_ROOM_H_
#define TESTS_MODULES_AUDIO_PROCESSING_AEC_ECHO_ROOM_H_

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <random>
#include <vector>

#include "common/numbers.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {

// 10 ms at 8000 or 16000 Hz.
struct RoomBlock {
  std::vector<int16_t> played, recorded;
  std::vector<int16_t> voice;  // what is recorded of the talker here
};

class EchoRoom {
 public:
  explicit EchoRoom(int rate) : rate_(rate), far_(AtRate("it", rate)), near_(AtRate("fr", rate)) {}

  int delay_ms = 60;
  double gain = 0.5;
  bool far_talks = false, near_talks = false;
  std::function<double(size_t sample)> far_sound;  // instead of talking
  double noise = 5;                                // standard deviation
  double clock_ppm = 0;  // by which the microphone's clock is slower than the speaker's

  RoomBlock Next() {
    const int samples = rate_ / 100;
    RoomBlock block{std::vector<int16_t>(samples), std::vector<int16_t>(samples),
                    std::vector<int16_t>(samples)};
    for (int i = 0; i < samples; ++i, ++position_) {
      const int16_t played = far_sound   ? static_cast<int16_t>(far_sound(position_))
                             : far_talks ? far_[position_ % far_.size()]
                                         : int16_t{0};
      played_.push_back(played);
      block.played[i] = played;
      // The straight way and a wall.
      const double echo = gain * (Heard(delay_ms) + 0.3 * Heard(delay_ms + 3));
      block.voice[i] = near_talks ? near_[position_ % near_.size()] : int16_t{0};
      block.recorded[i] =
          SaturateToInt16(std::lround(echo + block.voice[i] + noise * normal_(random_)));
    }
    return block;
  }

 private:
  static constexpr int kSeconds = 40;

  static std::vector<int16_t> AtRate(const char* language, int rate) {
    std::vector<int16_t> speech = RecordedSpeech(language, kSeconds);
    if (rate == kRecordedSpeechRateHz) return speech;
    std::vector<int16_t> half(speech.size() / 2);
    for (size_t i = 0; i < half.size(); ++i) {
      half[i] = static_cast<int16_t>((speech[2 * i] + speech[2 * i + 1]) / 2);
    }
    return half;
  }
  double Heard(int ago_ms) const {
    const double ago = ago_ms * rate_ / 1000 + static_cast<double>(position_) * clock_ppm * 1e-6;
    const size_t whole = static_cast<size_t>(ago);
    if (whole + 1 >= played_.size()) return 0;
    const auto newer = played_.end() - 1 - static_cast<ptrdiff_t>(whole);
    return newer[0] + (ago - static_cast<double>(whole)) * (newer[-1] - newer[0]);
  }

  const int rate_;
  const std::vector<int16_t> far_, near_;
  std::vector<int16_t> played_;
  size_t position_ = 0;
  std::mt19937 random_{1};
  std::normal_distribution<double> normal_;
};

inline double LevelDb(double power_sum, size_t samples) {
  return 10 * std::log10(std::max(power_sum, 1e-3) / static_cast<double>(samples));
}

// How much of what comes out of an echo control is the voice and nothing else, 0..1. Both controls
// answer 112 samples late.
inline double ShareOfVoice(const std::vector<int16_t>& voice, const std::vector<int16_t>& out) {
  constexpr size_t kLate = 112;
  double product = 0, voice_power = 1, out_power = 1;
  for (size_t i = kLate; i < out.size(); ++i) {
    const double a = voice[i - kLate], b = out[i];
    product += a * b;
    voice_power += a * a;
    out_power += b * b;
  }
  return product / std::sqrt(voice_power * out_power);
}

// The share of its loud pieces, 20 ms each, of which next to nothing comes out: 0..1.
inline double LostVoice(const std::vector<int16_t>& voice, const std::vector<int16_t>& out) {
  constexpr size_t kLate = 112, kPiece = 320;
  const auto power = [](auto at, size_t count) {
    double sum = 0;
    for (; count > 0; --count, ++at) sum += static_cast<double>(*at) * *at;
    return sum;
  };
  const double mean =
      power(voice.begin(), voice.size()) * kPiece / static_cast<double>(voice.size());
  int pieces = 0, lost = 0;
  for (size_t i = 0; i + kPiece + kLate <= voice.size(); i += kPiece) {
    const double said = power(voice.begin() + i, kPiece);
    if (said < mean / 4) continue;
    ++pieces;
    lost += power(out.begin() + i + kLate, kPiece) < said / 10;
  }
  return static_cast<double>(lost) / pieces;
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_AUDIO_PROCESSING_AEC_ECHO_ROOM_H_
