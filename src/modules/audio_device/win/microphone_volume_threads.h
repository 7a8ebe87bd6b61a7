// The two threads that tie the microphone's volume to the engine's gain control: one reads it once
// a second, the other sets what the engine asks for.
#ifndef MODULES_AUDIO_DEVICE_WIN_MICROPHONE_VOLUME_THREADS_H_
#define MODULES_AUDIO_DEVICE_WIN_MICROPHONE_VOLUME_THREADS_H_

#include <atomic>
#include <memory>

#include "modules/audio_device/audio_device_buffer.h"
#include "modules/audio_device/audio_device_generic.h"
#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/thread_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// The threads hold this object, and with it device and buffer.
class MicrophoneVolumeThreads : public std::enable_shared_from_this<MicrophoneVolumeThreads> {
 public:
  MicrophoneVolumeThreads(Tracer trace, std::shared_ptr<AudioDeviceGeneric> device,
                          std::shared_ptr<AudioDeviceBuffer> buffer);

  // False, traced, when a thread cannot be made; call Stop then.
  bool Start();
  // False, traced, when a thread does not end within two seconds.
  bool Stop();

  // Tells the engine the level. Once before recording starts, so that the first block brings it;
  // then the thread does it.
  void PassLevelOn();
  // After each recorded block: what the engine asks for is set by the thread.
  void TakeNewLevel();

 private:
  static bool ReadLevel(void* threads);
  static bool SetLevel(void* threads);
  bool ReadLevel();
  bool SetLevel();

  const Tracer trace_;
  const std::shared_ptr<AudioDeviceGeneric> device_;
  const std::shared_ptr<AudioDeviceBuffer> buffer_;  // may be null
  const std::unique_ptr<EventWrapper> getter_wake_up_ = EventWrapper::Create();
  const std::unique_ptr<EventWrapper> setter_wake_up_ = EventWrapper::Create();
  std::atomic<bool> stopping_ = false;
  std::atomic<uint32_t> new_level_ = 0;
  std::unique_ptr<ThreadWrapper> getter_;
  std::unique_ptr<ThreadWrapper> setter_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_MICROPHONE_VOLUME_THREADS_H_
