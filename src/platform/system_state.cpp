/*
 * Answers for Windows on version, processor, keys and clock, and turns its thread priorities into
 * Linux scheduling. Version and keys are kept in atomics, written by the Sim functions and read
 * without a lock. The Av functions belong together: the first hands out the thread's former
 * policy, and the last puts it back and frees the handle.
 */
#include "platform/system_state.h"

#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <string>

#include "platform/sim_audio.h"
#include "platform/sound_machine.h"

namespace OrvanRTC {

namespace {

// major << 32 | minor << 16 | service pack
std::atomic<uint64_t> version_word{6ull << 32 | 1 << 16 | 1};

std::atomic<uint8_t> pressed_keys[256];

}  // namespace

BOOL GetVersionExW(OSVERSIONINFOEXW* version) {
  if (!version || version->dwOSVersionInfoSize < sizeof(OSVERSIONINFOEXW)) return 0;
  // Read once, so that the three parts belong together even if SimSystem_SetVersion runs
  // meanwhile.
  const uint64_t word = version_word;
  *version = {};
  version->dwOSVersionInfoSize = sizeof(OSVERSIONINFOEXW);
  version->dwMajorVersion = static_cast<DWORD>(word >> 32);
  version->dwMinorVersion = static_cast<DWORD>(word >> 16 & 0xFFFF);
  version->wServicePackMajor = static_cast<WORD>(word & 0xFFFF);
  version->dwBuildNumber = 7600u + version->wServicePackMajor;
  version->dwPlatformId = VER_PLATFORM_WIN32_NT;
  version->wProductType = VER_NT_WORKSTATION;
  if (version->wServicePackMajor > 0) {
    const std::u16string text =
        Utf8ToWide(("Service Pack " + std::to_string(version->wServicePackMajor)).c_str());
    // copy adds no terminator; the zeros from the clearing above end the text.
    text.copy(version->szCSDVersion, text.size());
  }
  return 1;
}

void GetNativeSystemInfo(SYSTEM_INFO* info) {
  info->wProcessorArchitecture = PROCESSOR_ARCHITECTURE_AMD64;
}

SHORT GetAsyncKeyState(int virtual_key) {
  if (virtual_key < 0 || virtual_key > 255) return 0;
  // Reads and clears in one step, so a press is reported once; several presses between two calls
  // count as one.
  return pressed_keys[virtual_key].exchange(0);
}

BOOL QueryPerformanceCounter(int64_t* counter) {
  *counter = MonotonicTime();
  return 1;
}

BOOL QueryPerformanceFrequency(int64_t* per_second) {
  *per_second = 10000000;
  return 1;
}

void SetThreadNameAndPriority(const char* name, int priority) {
  // On Linux a lower niceness means more time: a priority of 2 becomes -10.
  constexpr int kNicenessPerStep = -5;
  pthread_setname_np(pthread_self(), name);
  // More time needs a right; without it all stays as it is.
  setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), priority * kNicenessPerStep);
}

// What the thread had before it joined.
struct AvTask {
  int policy;
  sched_param parameter;
};

AvTask* AvSetMmThreadCharacteristicsA(const char* task, DWORD* task_index) {
  if (!task || !task_index) return nullptr;
  auto* handle = new AvTask;
  // Must come before the change, as this is what the revert restores.
  pthread_getschedparam(pthread_self(), &handle->policy, &handle->parameter);
  sched_param real_time = {};
  real_time.sched_priority = sched_get_priority_min(SCHED_RR);
  pthread_setschedparam(pthread_self(), SCHED_RR, &real_time);  // needs a right; else all stays
  *task_index = 1;
  return handle;
}

BOOL AvSetMmThreadPriority(AvTask* task, int priority) {
  if (!task) return 0;
  sched_param real_time = {};
  // The 2 keeps priorities down to -2 within the range. With a minimum of 1, a priority of 2 gives
  // 5.
  real_time.sched_priority = sched_get_priority_min(SCHED_RR) + 2 + priority;
  pthread_setschedparam(pthread_self(), SCHED_RR, &real_time);
  return 1;
}

BOOL AvRevertMmThreadCharacteristics(AvTask* task) {
  if (!task) return 0;
  // Acts on the calling thread, so it has to be the one that joined. The handle is gone
  // afterwards.
  pthread_setschedparam(pthread_self(), task->policy, &task->parameter);
  delete task;
  return 1;
}

}  // namespace OrvanRTC

void SimSystem_SetVersion(int major, int minor, int service_pack) {
  OrvanRTC::version_word = static_cast<uint64_t>(major & 0xFFFF) << 32 |
                           static_cast<uint64_t>(minor & 0xFFFF) << 16 |
                           static_cast<uint64_t>(service_pack & 0xFFFF);
}

void SimKeys_Press(int virtual_key) {
  if (virtual_key >= 0 && virtual_key <= 255) OrvanRTC::pressed_keys[virtual_key] = 1;
}
