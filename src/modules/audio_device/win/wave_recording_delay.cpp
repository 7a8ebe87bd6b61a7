/*
 * Subtracts the samples collected so far from the card's position counter and gives the rest in
 * milliseconds. Start sets both counts to the same value, so a recording begins with a delay of 0.
 * Each measurement compares the counter with its previous value to notice a wrap.
 */
#include "modules/audio_device/win/wave_recording_delay.h"

#include "modules/audio_device/win/wave_counter.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kSamplesPerMs = 48;
constexpr uint32_t kHalfRange = 0x80000000;
constexpr uint32_t kJustWrapped = 96000;
constexpr uint32_t kLongestDelayMs = 2000;
constexpr int kMaxWraps = 200;

}  // namespace

void WaveRecordingDelay::Start(uint32_t position) {
  read_ = position;
  last_position_ = position;
  wraps_ = 0;
}

uint32_t WaveRecordingDelay::GetRecordingBufferDelay(
    const std::function<uint32_t()>& read_position) {
  const uint32_t position = read_position();
  if (CounterHasWrapped(last_position_, position)) {
    trace_.Debug("WRAP 1 (recDifference =%d)", static_cast<int32_t>(last_position_ - position));
    const int bits = CounterBits(last_position_);
    if (WrapNeedsCorrection(bits)) {
      // Moves the collected count back by the counter's range, so that the difference modulo 2^32
      // stays right. With 16 bits, read_ 65000 and position 440, read_ becomes -536 and 976
      // samples remain, which is 20 ms.
      read_ -= uint32_t{1} << bits;
      ++wraps_;
    } else {
      trace_.Warning("AEC (_rec_samples_old %u recSamples %u)", last_position_, position);
    }
  }

  const uint32_t delay_ms = (position - read_) / kSamplesPerMs;
  if (wraps_ <= kMaxWraps && position < kJustWrapped &&
      (last_position_ > kHalfRange || read_ > kHalfRange)) {
    // The counter has used all its 32 bits; the difference is right all the same.
    const bool first = last_position_ > kHalfRange;
    trace_.Debug(first ? "WRAP 2 (_rec_samples_old %u recSamples %u)"
                       : "WRAP 3 (readSamples %u recSamples %u)",
                 first ? last_position_ : read_, position);
    last_position_ = position;
    ++wraps_;
    return delay_ms;
  }

  last_position_ = position;
  // A collected count ahead of the card fails here too: -480 samples, taken as unsigned, come to
  // about 89 million ms. Start then counts all waiting sound as collected.
  const bool plausible = delay_ms <= kLongestDelayMs && wraps_ <= kMaxWraps;
  if (!plausible) {
    trace_.Warning("msec_read error (res %u wrapCounter %d)", delay_ms, wraps_);
    Start(read_position());
  }
  wraps_ = 0;
  return plausible ? delay_ms : 20;
}

int32_t WaveClockDrift::GetClockDrift(uint32_t played, uint32_t recorded) {
  // The cast makes the unsigned difference signed: increments of 480 and 528 give -48.
  const uint32_t drift =
      CounterIncrement(last_played_, played) - CounterIncrement(last_recorded_, recorded);
  last_played_ = played;
  last_recorded_ = recorded;
  return static_cast<int32_t>(drift);
}

}  // namespace OrvanRTC
