// What a thread that works on sound joins while it runs: the system's apartment for its calls, and
// the "Pro Audio" task that gives it its time.
#ifndef MODULES_AUDIO_DEVICE_WIN_SOUND_THREAD_H_
#define MODULES_AUDIO_DEVICE_WIN_SOUND_THREAD_H_

#include "platform/com.h"
#include "platform/system_state.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class ComApartment {
 public:
  ComApartment() : joined_(SUCCEEDED(CoInitializeEx(nullptr, COINIT_MULTITHREADED))) {}
  ~ComApartment() {
    if (joined_) CoUninitialize();
  }
  ComApartment(const ComApartment&) = delete;
  ComApartment& operator=(const ComApartment&) = delete;

  bool joined() const { return joined_; }

 private:
  const bool joined_;
};

class ProAudioTask {
 public:
  // The names are those of the thread in the trace: "render" and "play", say.
  ProAudioTask(Tracer trace, const char* thread, const char* short_name) {
    DWORD task_index = 0;
    task_ = AvSetMmThreadCharacteristicsA("Pro Audio", &task_index);
    if (!task_) {
      trace.Warning("failed to enable MMCSS on %s thread (err=%d)", thread, 0);
    } else if (!AvSetMmThreadPriority(task_, AVRT_PRIORITY_CRITICAL)) {
      trace.Warning("failed to boost %s-thread using MMCSS", short_name);
    }
  }
  ~ProAudioTask() {
    if (task_) AvRevertMmThreadCharacteristics(task_);
  }
  ProAudioTask(const ProAudioTask&) = delete;
  ProAudioTask& operator=(const ProAudioTask&) = delete;

 private:
  AvTask* task_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_SOUND_THREAD_H_
