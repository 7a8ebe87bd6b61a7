// One run of a Core Audio stream: an initialised client, and the thread that moves its sound.
#ifndef MODULES_AUDIO_DEVICE_WIN_CORE_AUDIO_STREAM_H_
#define MODULES_AUDIO_DEVICE_WIN_CORE_AUDIO_STREAM_H_

#include <array>
#include <atomic>
#include <memory>

#include "modules/audio_device/audio_device_buffer.h"
#include "modules/audio_device/win/core_audio_endpoints.h"
#include "modules/audio_device/win/windows_sound_device.h"
#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/thread_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// What a client was opened with.
struct CoreAudioFormat {
  uint32_t rate = 0;
  uint32_t channels = 0;
  uint32_t BlockFrames() const { return rate / 100; }
  uint32_t FrameBytes() const { return channels * 2; }
};

// Opens a client with the first format that the endpoint supports exactly: the usual rates, best
// first, with the preferred channel counts. Null, traced, when there is none.
ComPointer<IAudioClient> OpenCoreAudioClient(Tracer trace, IMMDevice& endpoint, DWORD flags,
                                             REFERENCE_TIME buffer_at_44100_hz,
                                             const std::array<int, 2>& channel_priority,
                                             CoreAudioFormat* format);

// The thread holds a reference to its stream, and the stream everything that the thread uses: one
// that hangs in a driver does no harm when the device has let go of it.
class CoreAudioStream : public std::enable_shared_from_this<CoreAudioStream> {
 public:
  virtual ~CoreAudioStream() = default;

  // Once. False when the thread does not report within three seconds that sound moves, or when
  // somebody stops it; call Stop then.
  bool Start();
  // False when it does not end within two seconds. True also when it never ran, and at once while
  // the system still opens its device: it ends after that, and moves no sound.
  bool Stop();
  // Waits for the end in any case.
  bool Join(int64_t timeout_ms = 2000);
  bool opening() const { return state_ == kOpening; }
  bool given_up() const { return given_up_; }  // somebody has waited in vain
  virtual const char* ThreadName() const = 0;
  virtual const char* Purpose() const = 0;  // of the thread, for the trace

 protected:
  explicit CoreAudioStream(Tracer trace) : trace_(trace) {}

  // The thread's body.
  virtual void Run() = 0;
  void ReportStarted();
  bool stopping() const { return stopping_; }
  // Until there is sound to move or the thread is to end; kEventTimeout when the device is silent.
  EventResult WaitForDevice();
  // The second look after each call into the engine: a stop may have come meanwhile, and may even
  // have given up on this thread.
  bool StoppedMeanwhile(const char* side) const;

  const Tracer trace_;
  // Set when there is sound to move, or when the thread is to end: look at stopping() first.
  const std::unique_ptr<EventWrapper> wake_up_ = EventWrapper::Create();

 private:
  enum State { kOpening, kRunning, kEnded };

  static bool RunOnce(void* stream);

  const std::unique_ptr<EventWrapper> started_ = EventWrapper::Create();
  std::atomic<State> state_ = kOpening;
  std::atomic<bool> stopping_ = false;
  std::atomic<bool> given_up_ = false;
  const std::unique_ptr<CriticalSectionWrapper> thread_lock_ = CriticalSectionWrapper::Create();
  std::unique_ptr<ThreadWrapper> thread_;  // made once, under the lock
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_CORE_AUDIO_STREAM_H_
