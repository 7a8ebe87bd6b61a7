// Costs of what every 10 ms path passes: locks, events, the trace and the clock.
#include <benchmark/benchmark.h>
#include <pthread.h>

#include <mutex>

#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/rw_lock_wrapper.h"
#include "system_wrappers/tick_time.h"
#include "system_wrappers/trace.h"

namespace OrvanRTC {
namespace {

// The measure for the next one, which may cost twice as much.
void RecursivePthreadMutex(benchmark::State& state) {
  pthread_mutexattr_t attributes;
  pthread_mutexattr_init(&attributes);
  pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
  pthread_mutex_t mutex;
  pthread_mutex_init(&mutex, &attributes);
  // Only this thread uses the mutex, so the figure is that of a lock and unlock without
  // contention.
  for (auto _ : state) {
    pthread_mutex_lock(&mutex);
    pthread_mutex_unlock(&mutex);
  }
}
BENCHMARK(RecursivePthreadMutex);

void CriticalSection(benchmark::State& state) {
  const auto lock = CriticalSectionWrapper::Create();
  // The guard lives for one iteration, which makes each a complete lock and unlock.
  for (auto _ : state) std::lock_guard guard(*lock);
}
BENCHMARK(CriticalSection);

void RWLockShared(benchmark::State& state) {
  const auto lock = RWLockWrapper::Create();
  // A single reader takes the lock, so the cost of several readers at once is not in the figure.
  for (auto _ : state) std::shared_lock guard(*lock);
}
BENCHMARK(RWLockShared);

void EventSetAndWait(benchmark::State& state) {
  const auto event = EventWrapper::Create();
  for (auto _ : state) {
    // Set comes first and on the same thread, so the wait has its signal already and need not
    // block.
    event->Set();
    event->Wait(0);
  }
}
BENCHMARK(EventSetAndWait);

void TickTimeNow(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(TickTime::NowMs());
}
BENCHMARK(TickTimeNow);

void TraceWithoutListener(benchmark::State& state) {
  // No callback is registered here, so this is the price of a trace call that nobody listens to.
  for (auto _ : state) Trace::Add(kTraceInfo, kModulePlatform, -1, "value=%d", 1);
}
BENCHMARK(TraceWithoutListener);

void TraceFiltered(benchmark::State& state) {
  Trace::Acquire();
  // Differs from the call in TraceToCallback by its level, and there is no listener.
  for (auto _ : state) Trace::Add(kTraceDebug, kModulePlatform, -1, "value=%d", 1);
  Trace::Release();
}
BENCHMARK(TraceFiltered);

// Drops the text, so that the cost of the way to the callback is measured and not that of any
// output.
class Listener : public TraceCallback {
  void Print(uint32_t, const char*, int) override {}
};

void TraceToCallback(benchmark::State& state) {
  Listener listener;
  Trace::Acquire();
  Trace::SetTraceCallback(&listener);
  for (auto _ : state) Trace::Add(kTraceInfo, kModulePlatform, -1, "value=%d", 1);
  // The listener is a local object, so the trace has to let go of it before the function returns.
  Trace::SetTraceCallback(nullptr);
  Trace::Release();
}
BENCHMARK(TraceToCallback);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
