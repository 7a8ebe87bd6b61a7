/*
 * These are the outside controls of the simulated sound machine: they add and change endpoints,
 * feed microphones, drain speakers and plant faults. Calls check plain arguments first, then take
 * the machine's lock, which the 10 ms clock also holds while it moves sound, so a change falls
 * between two ticks and not inside one. Samples written to a microphone wait in its queue for the
 * clock; a speaker read can sleep until the clock has played enough. Reset brings back the
 * starting endpoints, and only once no stream or listener is left.
 */
#include "platform/sim_audio.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "platform/endpoint_announcer.h"
#include "platform/sound_machine.h"
#include "platform/system_state.h"
#include "platform/wave_mixers.h"

using OrvanRTC::Endpoint;
using OrvanRTC::EndpointAnnouncer;
using OrvanRTC::SoundMachine;

namespace {

constexpr int kSecondsQueued = 120;

using EndpointPointer = std::shared_ptr<Endpoint>;

// Needs the machine's lock.
EndpointPointer FindOfKind(const char* id, bool capture) {
  const SoundMachine& machine = SoundMachine::Get();
  const EndpointPointer endpoint =
      id ? machine.Find(id) : machine.Default(capture, SIM_ROLE_CONSOLE);
  return endpoint && endpoint->capture == capture ? endpoint : nullptr;
}

// Runs an action on the endpoint of an id; -1 when there is none.
template <typename Action>
auto WithEndpoint(const char* id, Action action) -> decltype(action(std::declval<Endpoint&>())) {
  SoundMachine& machine = SoundMachine::Get();
  std::lock_guard guard(machine.lock);
  const EndpointPointer endpoint = id ? machine.Find(id) : nullptr;
  if (!endpoint) return -1;
  return action(*endpoint);
}

// Each of these rates divides by 100, so a 10 ms period is a whole number of frames: 44100 gives
// 441.
bool IsRate(int rate) {
  constexpr int kRates[] = {8000, 16000, 32000, 44100, 48000, 96000};
  return std::find(std::begin(kRates), std::end(kRates), rate) != std::end(kRates);
}

}  // namespace

int SimAudio_Add(const char* id, const char* name, int capture, int rate, int channels) {
  if (!id || !*id || !IsRate(rate) || channels < 1 || channels > 2) return -1;
  SoundMachine& machine = SoundMachine::Get();
  std::lock_guard guard(machine.lock);
  if (machine.Find(id)) return -1;
  const auto endpoint = std::make_shared<Endpoint>(id, name, capture != 0, rate, channels);
  machine.endpoints.push_back(endpoint);
  EndpointAnnouncer::Get().Announce(endpoint->wide_id, endpoint->state);
  return 0;
}

int SimAudio_SetState(const char* id, int state) {
  if (state != SIM_ACTIVE && state != SIM_DISABLED && state != SIM_NOT_PRESENT &&
      state != SIM_UNPLUGGED) {
    return -1;
  }
  return WithEndpoint(id, [state](Endpoint& endpoint) {
    // Setting the same state again succeeds without a second announcement.
    if (endpoint.state == state) return 0;
    endpoint.SetState(state);
    EndpointAnnouncer::Get().Announce(endpoint.wide_id, state);
    return 0;
  });
}

int SimAudio_SetDefault(int capture, int role, const char* id) {
  if (role < SIM_ROLE_CONSOLE || role > SIM_ROLE_COMMUNICATIONS) return -1;
  SoundMachine& machine = SoundMachine::Get();
  std::lock_guard guard(machine.lock);
  // A null id clears the choice, so lookups fall back to the first active endpoint.
  const EndpointPointer endpoint = id ? FindOfKind(id, capture != 0) : nullptr;
  if (id && !endpoint) return -1;
  machine.chosen[capture != 0][role] = endpoint;
  return 0;
}

int SimAudio_WriteMic(const char* id, const int16_t* frames, int count) {
  if (!frames || count < 0) return -1;
  std::lock_guard guard(SoundMachine::Get().lock);
  const EndpointPointer endpoint = FindOfKind(id, true);
  if (!endpoint) return -1;
  const int channels = endpoint->channels;
  const int queued = static_cast<int>(endpoint->spoken.size()) / channels;
  // The queue is capped at 120 s, 5760000 frames at 48000. When less room is left, only the
  // beginning of the input is taken, and the caller learns how much.
  const int taken = std::min(count, kSecondsQueued * endpoint->rate - queued);
  endpoint->spoken.Append(frames, static_cast<size_t>(taken * channels));
  return taken;
}

int SimAudio_ReadSpeaker(const char* id, int16_t* frames, int count, int timeout_ms) {
  if (!frames || count < 0) return -1;
  SoundMachine& machine = SoundMachine::Get();
  std::unique_lock guard(machine.lock);
  const EndpointPointer endpoint = FindOfKind(id, false);
  if (!endpoint) return -1;
  // Beyond what the speaker keeps nobody can wait.
  count = std::min(count, 10 * endpoint->rate);
  // Waiting releases the lock, or the clock could not play the frames awaited. The shared pointer
  // keeps the endpoint alive meanwhile. After a timeout, whatever is there is read.
  machine.heard.wait_for(guard, std::chrono::milliseconds(std::max(timeout_ms, 0)),
                         [&] { return endpoint->Await(count); });
  return endpoint->Read(frames, count);
}

int SimAudio_SetEcho(const char* mic, const char* speaker, int delay_ms, float gain) {
  if (delay_ms < 0 || delay_ms > 1000 || !std::isfinite(gain)) return -1;
  std::lock_guard guard(SoundMachine::Get().lock);
  const EndpointPointer microphone = FindOfKind(mic, true);
  const EndpointPointer source = FindOfKind(speaker, false);
  // The delay is kept in frames, which mean the same time on both sides only at equal rates.
  if (!microphone || !source || microphone->rate != source->rate) return -1;
  microphone->echo_speaker = gain == 0 ? nullptr : source;
  // Rounds to the nearest frame: 15 ms at 44100 is 661.5, which becomes 662.
  microphone->echo_delay = (delay_ms * source->rate + 500) / 1000;
  microphone->echo_gain = gain;
  return 0;
}

int SimAudio_SetVolume(const char* id, float db, int mute) {
  // NaN would slip through the range comparisons below, as both are false for it.
  if (!std::isfinite(db)) return -1;
  return WithEndpoint(id, [db, mute](Endpoint& endpoint) {
    if (db < OrvanRTC::kLeastDb || db > OrvanRTC::kGreatestDb) return -1;
    endpoint.SetDb(db);
    endpoint.mute = mute != 0;
    return 0;
  });
}

float SimAudio_Volume(const char* id) {
  return WithEndpoint(id, [](Endpoint& endpoint) { return endpoint.db; });
}

int SimAudio_Gaps(const char* id) {
  // Reading and zeroing happen under one lock, so no gap is lost or counted twice.
  return WithEndpoint(id, [](Endpoint& endpoint) { return std::exchange(endpoint.gaps, 0); });
}

int SimAudio_Fault(const char* id, int kind, int value) {
  return WithEndpoint(id, [kind, value](Endpoint& endpoint) {
    OrvanRTC::EndpointFaults& faults = endpoint.faults;
    const bool is_switch = value == 0 || value == 1;
    // A bad value leaves the earlier fault setting untouched.
    const auto set = [](auto& fault, auto new_value, bool good) {
      if (good) fault = new_value;
      return good ? 0 : -1;
    };
    switch (kind) {
      case SIM_FAIL_CALL:
        return set(faults.calls_until_failure, value, value >= 0);
      case SIM_NO_EVENTS:
        return set(faults.no_events, value != 0, is_switch);
      case SIM_PACKET_FRAMES:
        return set(faults.packet_frames, value, value >= 0 && value <= endpoint.rate);
      case SIM_POSITION_BITS:
        // Zero ends this fault by restoring the full 32 bits, not by storing 0.
        return set(faults.position_bits, value ? value : 32,
                   value == 0 || (value >= 16 && value <= 32));
      case SIM_START_DELAY:
        return set(faults.start_delay_ms, value, value >= 0);
      case SIM_CLOCK_PPM:
        return set(faults.clock_ppm, value, value >= -100000 && value <= 100000);
      case SIM_NO_VOLUME:
        return set(faults.no_volume, value != 0, is_switch);
      case SIM_FLAT_VOLUME:
        return set(faults.flat_volume, value != 0, is_switch);
      default:
        return -1;
    }
  });
}

int SimAudio_SetMixer(const struct SimMixerLine* lines, int count) {
  if (count < 0 || (count > 0 && !lines)) return -1;
  std::lock_guard guard(SoundMachine::Get().lock);
  return OrvanRTC::SetMixerLines(lines, count) ? 0 : -1;
}

int SimAudio_Reset(void) {
  SoundMachine& machine = SoundMachine::Get();
  std::lock_guard guard(machine.lock);
  const bool in_use = std::any_of(machine.endpoints.begin(), machine.endpoints.end(),
                                  [](const auto& endpoint) { return endpoint->HasStreams(); });
  // Checked before anything changes, so a refused reset leaves the machine as it was.
  if (in_use || EndpointAnnouncer::Get().HasListeners()) return -1;
  machine.Reset();
  OrvanRTC::SetMixerLines(nullptr, 0);
  SimSystem_SetVersion(6, 1, 1);
  // The answers are dropped; asking uses up key presses remembered since the last query, as with
  // the Windows call of this name.
  for (int key = 0; key < 256; ++key) OrvanRTC::GetAsyncKeyState(key);
  return 0;
}
