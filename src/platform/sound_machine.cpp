#include "platform/sound_machine.h"

#include <pthread.h>
#include <time.h>

#include <algorithm>
#include <thread>

#include "platform/sim_audio.h"
#include "system_wrappers/event_wrapper.h"

namespace OrvanRTC {

namespace {

constexpr int64_t kUnitsPerSecond = 10000000;  // 100 ns
constexpr int64_t kShortestGap = 20000;        // 2 ms between ticks that are made up
constexpr int64_t kStoodStill = 10000000;      // 1 s late: so was the whole process

void SleepUntil(int64_t time) {
  const timespec deadline = {time / kUnitsPerSecond, time % kUnitsPerSecond * 100};
  while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &deadline, nullptr) != 0) {
  }
}

}  // namespace

int64_t MonotonicTime() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * kUnitsPerSecond + now.tv_nsec / 100;
}

SoundMachine& SoundMachine::Get() {
  // Never destroyed: its clock runs until the process ends.
  static SoundMachine* const machine = new SoundMachine;
  return *machine;
}

SoundMachine::SoundMachine() {
  Reset();
  std::thread(&SoundMachine::RunClock, this).detach();
}

void SoundMachine::Reset() {
  for (const auto& endpoint : endpoints) endpoint->SetState(SIM_NOT_PRESENT);
  for (auto& roles : chosen) {
    for (auto& endpoint : roles) endpoint.reset();
  }
  endpoints = {std::make_shared<Endpoint>("sim-speakers", "Speakers", false, 48000, 2),
               std::make_shared<Endpoint>("sim-microphone", "Microphone", true, 48000, 1)};
}

std::shared_ptr<Endpoint> SoundMachine::Find(const char* id) const {
  for (const auto& endpoint : endpoints) {
    if (endpoint->id == id) return endpoint;
  }
  return nullptr;
}

std::shared_ptr<Endpoint> SoundMachine::Default(bool capture, int role) const {
  const auto& set = chosen[capture][role];
  if (set && set->state == SIM_ACTIVE) return set;
  const auto active = Active(capture);
  return active.empty() ? nullptr : active.front();
}

std::vector<std::shared_ptr<Endpoint>> SoundMachine::Active(bool capture) const {
  std::vector<std::shared_ptr<Endpoint>> active;
  std::copy_if(endpoints.begin(), endpoints.end(), std::back_inserter(active),
               [capture](const auto& endpoint) {
                 return endpoint->capture == capture && endpoint->state == SIM_ACTIVE;
               });
  return active;
}

// Ticks have fixed deadlines, so late ones are made up and the average pace is exact. But time in
// which nothing ran (a debugger, a machine that sleeps) is over: sound goes on at its own pace.
void SoundMachine::RunClock() {
  pthread_setname_np(pthread_self(), "sim_sound_clock");
  // A sound card does not wait for busy programs.
  DWORD task_index = 0;
  clock_task_ = AvSetMmThreadCharacteristicsA("Pro Audio", &task_index);
  AvSetMmThreadPriority(clock_task_, AVRT_PRIORITY_CRITICAL + 1);
  int64_t deadline = MonotonicTime();
  int64_t last = 0;
  for (;;) {
    deadline += kSoundPeriod;
    SleepUntil(std::max(deadline, last + kShortestGap));
    last = MonotonicTime();
    if (last - deadline > kStoodStill) deadline = last;
    Tick(deadline);
  }
}

void SoundMachine::Tick(int64_t now) {
  std::unique_lock guard(lock);
  for (const auto& endpoint : endpoints) {
    if (endpoint->capture) continue;
    endpoint->PlayPeriod(now);
    if (endpoint->HasAwaited()) heard.notify_all();
  }
  for (const auto& endpoint : endpoints) {
    if (endpoint->capture) endpoint->RecordPeriod(now);
  }
  events_.clear();
  for (const auto& endpoint : endpoints) endpoint->CollectEvents(events_);
  std::lock_guard signalling(signalling_);
  guard.unlock();  // whom the events wake wants it at once
  for (const HANDLE event : events_) event->Set();
}

void SoundMachine::Close(Endpoint& endpoint, SoundStream* stream) {
  {
    std::lock_guard guard(lock);
    endpoint.RemoveStream(stream);
  }
  std::lock_guard signalling(signalling_);
}

}  // namespace OrvanRTC
