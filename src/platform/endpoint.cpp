// An endpoint of the simulated sound machine: what happens to its sound in each 10 ms period.
#include <algorithm>
#include <cmath>

#include "platform/sound_machine.h"

namespace OrvanRTC {

namespace {

// At 48000 Hz with two channels the ring of played sound holds 10 * 48000 * 2 = 960000 samples. A
// reader that falls further behind loses the oldest part.
constexpr int kSecondsKept = 10;

// A plain cast would wrap round: 40000 would turn into -25536, where this gives 32767.
int16_t Saturate(int32_t value) {
  return static_cast<int16_t>(std::clamp<int32_t>(value, INT16_MIN, INT16_MAX));
}

}  // namespace

// Copes with equal counts, one to two and two to one; the indices fit no other pair. The target
// needs room for frames * to_channels samples.
void ConvertChannels(const int16_t* from, int from_channels, int16_t* to, int to_channels,
                     int frames) {
  if (from_channels == to_channels) {
    std::copy_n(from, frames * to_channels, to);
  } else if (from_channels == 1) {
    for (int i = 0; i < frames; ++i) to[2 * i] = to[2 * i + 1] = from[i];
  } else {
    for (int i = 0; i < frames; ++i) {
      // The sum is an int, so two samples of 32767 don't overflow, and the mean fits 16 bits
      // again.
      to[i] = static_cast<int16_t>((from[2 * i] + from[2 * i + 1]) / 2);
    }
  }
}

// RecordPeriod doesn't write to the ring of played sound, so a microphone gets a single sample; 1
// instead of 0 keeps the modulo by played_size_ defined. played_ is allocated from played_size_,
// which therefore has to be declared before it in the class.
Endpoint::Endpoint(const char* endpoint_id, const char* friendly_name, bool is_capture, int rate_hz,
                   int channel_count)
    : id(endpoint_id),
      wide_id(Utf8ToWide(endpoint_id)),
      name(Utf8ToWide(friendly_name ? friendly_name : "")),
      capture(is_capture),
      rate(rate_hz),
      channels(channel_count),
      played_size_(is_capture ? 1 : static_cast<size_t>(kSecondsKept * rate_hz * channel_count)),
      played_(static_cast<int16_t*>(std::calloc(played_size_, sizeof(int16_t))), std::free) {}

HRESULT Endpoint::BeginCall(const SoundStream* stream) {
  // Counts down to one failure: 3 lets two calls pass and fails the third, and the 0 that is left
  // switches the fault off.
  if (faults.calls_until_failure > 0 && --faults.calls_until_failure == 0) return E_FAIL;
  // Without a stream, the endpoint's state alone decides.
  if (state != static_cast<int>(DEVICE_STATE_ACTIVE) || (stream && stream->lost)) {
    return AUDCLNT_E_DEVICE_INVALIDATED;
  }
  return S_OK;
}

void Endpoint::SetDb(float new_db) { db = std::clamp(new_db, kLeastDb, kGreatestDb); }

void Endpoint::AddStream(SoundStream* stream, bool plays) {
  (plays ? players_ : listeners_).push_back(stream);
}

// The lists hold plain pointers that PlayPeriod and GiveToListeners follow, so a stream has to be
// taken out before it is destroyed.
void Endpoint::RemoveStream(SoundStream* stream) {
  std::erase(players_, stream);
  std::erase(listeners_, stream);
}

// Marks the streams as lost when the endpoint stops being active. A return to the active state
// doesn't take the mark away, so BeginCall goes on refusing those streams.
void Endpoint::SetState(int new_state) {
  state = new_state;
  if (state == static_cast<int>(DEVICE_STATE_ACTIVE)) return;
  for (SoundStream* stream : players_) stream->lost = true;
  for (SoundStream* stream : listeners_) stream->lost = true;
}

// Moves the clock, counted in frames, by one period and answers how many whole frames that makes.
// With 480 frames a period and 1000 ppm it goes 480.48, 960.96, 1441.44, so the periods have 480,
// 480 and 481 frames and no fraction gets lost.
int Endpoint::AdvanceClock() {
  last_period_start_ = period_start_;
  period_start_ = clock_;
  clock_ += PeriodFrames() * (1 + faults.clock_ppm * 1e-6);
  // Drops the fraction that an earlier drift left behind.
  if (faults.clock_ppm == 0) clock_ = std::floor(clock_);
  return static_cast<int>(std::floor(clock_) - std::floor(period_start_));
}

float Endpoint::Gain() const {
  if (mute) return 0;
  const float total_db = db + (boost ? kMicrophoneBoostDb : 0);
  // 20 dB are a factor of 10, so -6 dB give about 0.5. ApplyGain leaves the samples alone when
  // this is exactly 1.
  return total_db == 0 ? 1 : std::pow(10.0f, total_db / 20);
}

void Endpoint::ApplyGain(std::vector<int16_t>& samples) const {
  const float gain = Gain();
  if (gain == 1) return;
  for (int16_t& sample : samples) {
    sample = Saturate(static_cast<int32_t>(std::lrintf(static_cast<float>(sample) * gain)));
  }
}

void Endpoint::PlayPeriod(int64_t now) {
  const int frames = AdvanceClock();
  const auto samples = static_cast<size_t>(frames * channels);
  // Before the first player the ring still holds the zeros of its allocation, so moving its end is
  // enough to play silence. Once something was played this no longer holds: old sound has to be
  // overwritten, even when the players are gone.
  if (players_.empty() && !was_played_) {
    block_.assign(samples, 0);
    played_end_ += frames;
    GiveToListeners({block_.data(), block_.data(), frames, channels, now});
    return;
  }
  was_played_ = true;
  mix_.assign(samples, 0);
  for (SoundStream* stream : players_) {
    if (!stream->started || stream->lost || faults.no_events) continue;
    block_.assign(samples, 0);
    // A stream that delivers too little counts as one gap for the period, however many frames are
    // short. The zeros were put there beforehand so that nothing of the previous stream remains in
    // the block.
    if (stream->Play(block_.data(), frames) < frames) ++gaps;
    ApplyGain(block_);
    // Summed with more than 16 bits and clamped after the last stream: 30000 + 30000 - 30000 stays
    // 30000, while clamping at each step would give 2767.
    for (size_t i = 0; i < samples; ++i) mix_[i] += block_[i];
  }
  block_.resize(samples);
  std::transform(mix_.begin(), mix_.end(), block_.begin(), Saturate);

  // played_end_ counts frames from the start and doesn't wrap; just the place in the ring does.
  // The ring's size is a multiple of the channel count, so a frame is not split at its end.
  for (int i = 0; i < frames; ++i, ++played_end_) {
    const auto place = static_cast<size_t>(played_end_ * channels) % played_size_;
    std::copy_n(&block_[static_cast<size_t>(i * channels)], channels, &played_[place]);
  }
  GiveToListeners({block_.data(), block_.data(), frames, channels, now});
}

void Endpoint::RecordPeriod(int64_t now) {
  const int frames = AdvanceClock();
  block_.assign(static_cast<size_t>(frames * channels), 0);
  // Taken before the check for listeners, so this happens in each period, whether anyone records
  // or not.
  spoken.Take(block_.data(), block_.size());
  if (listeners_.empty()) return;
  // The echo has to join before the gain, as the microphone amplifies it like the voice. The copy
  // without echo gets the same gain, so the two differ by the echo and its effect on clamping.
  without_echo_ = block_;
  ApplyGain(without_echo_);
  if (echo_speaker) AddEcho();
  ApplyGain(block_);
  GiveToListeners({block_.data(), without_echo_.data(), frames, channels, now - kSoundPeriod});
}

void Endpoint::GiveToListeners(const SoundBlock& block) {
  for (SoundStream* stream : listeners_) {
    if (stream->started && !stream->lost && !faults.no_events) stream->Record(block);
  }
}

void Endpoint::CollectEvents(std::vector<HANDLE>& events) const {
  if (faults.no_events) return;
  for (const auto* streams : {&players_, &listeners_}) {
    for (SoundStream* stream : *streams) {
      if (!stream->started || stream->lost) continue;
      if (const HANDLE event = stream->ReadyEvent()) events.push_back(event);
    }
  }
}

// This period of the microphone began when the speaker's last period did: what enters a microphone
// between two ticks is handed out at the second one.
void Endpoint::AddEcho() {
  const Endpoint& speaker = *echo_speaker;
  // Speaker frames per microphone frame: 480 against 160 gives 3. AdvanceClock has run for this
  // period, so the divisor isn't 0. The speaker has to have had its tick before, or
  // last_period_start_ would lie one period too early.
  const double speed = (speaker.clock_ - speaker.period_start_) / (clock_ - period_start_);
  const double start = speaker.last_period_start_ - echo_delay;
  // The block begins at a whole frame, which may lie before the exact start of the period: for
  // 480.48 the offset is -0.48.
  const double offset = std::floor(period_start_) - period_start_;
  for (size_t i = 0; i < block_.size(); ++i) {
    const auto frame = static_cast<double>(i / static_cast<size_t>(channels));
    const int channel = static_cast<int>(i) % channels;
    const float heard = speaker.Heard(start + (frame + offset) * speed, channel, channels);
    block_[i] = Saturate(block_[i] + static_cast<int32_t>(std::lrintf(heard * echo_gain)));
  }
}

// Between two frames when the clocks of speaker and microphone differ.
float Endpoint::Heard(double position, int channel, int channels_wanted) const {
  // Rounds down below zero too, so the part stays between 0 and 1.
  const double whole = std::floor(position);
  const auto part = static_cast<float>(position - whole);
  const auto frame = static_cast<int64_t>(whole);
  const float first = HeardFrame(frame, channel, channels_wanted);
  if (part == 0) return first;
  // Position 10.25 between samples of 100 and 200 gives 125.
  return first + part * (HeardFrame(frame + 1, channel, channels_wanted) - first);
}

float Endpoint::HeardFrame(int64_t frame, int channel, int channels_wanted) const {
  // Silence before the first frame and after the last one played.
  if (frame < 0 || frame >= played_end_) return 0;
  const int16_t* samples = &played_[static_cast<size_t>(frame * channels) % played_size_];
  if (channels == 1) return samples[0];
  if (channels_wanted == 2) return samples[channel];
  return static_cast<float>(samples[0] + samples[1]) / 2;
}

// Limited to what the ring still holds, which also keeps the number within an int.
int Endpoint::FramesToRead() const {
  return static_cast<int>(std::min<int64_t>(played_end_ - read_, kSecondsKept * rate));
}

// Remembers the smallest request that could not be met: after 960 and 480, HasAwaited answers true
// from 480 frames on.
bool Endpoint::Await(int frames) {
  if (FramesToRead() >= frames) return true;
  awaited_ = std::min(awaited_, frames);
  return false;
}

bool Endpoint::HasAwaited() {
  if (FramesToRead() < awaited_) return false;
  // Forgets the request, so each wait is reported once. FramesToRead doesn't get as far as
  // INT_MAX.
  awaited_ = INT_MAX;
  return true;
}

// Gives up to count frames and answers how many. With 500000 frames played at 48000 Hz and none
// read, it starts at frame 20000.
int Endpoint::Read(int16_t* frames, int count) {
  read_ = played_end_ - FramesToRead();  // older sound is gone
  count = std::min(count, FramesToRead());
  for (int i = 0; i < count; ++i, ++read_) {
    const auto place = static_cast<size_t>(read_ * channels) % played_size_;
    std::copy_n(&played_[place], channels, frames + i * channels);
  }
  return count;
}

}  // namespace OrvanRTC
