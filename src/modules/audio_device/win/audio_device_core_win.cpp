// The Core Audio device's life, and the question whether the system offers Core Audio.
#include "modules/audio_device/win/audio_device_core_win.h"

#include <algorithm>

#include "modules/audio_device/win/sound_thread.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

bool HasFirstServicePackOfVersion6() {
  OSVERSIONINFOEXW version = {};
  version.dwOSVersionInfoSize = sizeof(version);
  if (!GetVersionExW(&version)) return false;
  if (version.dwMajorVersion != 6 || version.dwMinorVersion != 0) {
    return version.dwMajorVersion >= 6;
  }
  return version.wServicePackMajor > 0 || version.wProductType != VER_NT_WORKSTATION;
}

}  // namespace

bool AudioDeviceWindowsCore::CoreAudioIsSupported() {
  const Tracer trace(kModuleAudioDevice);
  if (!HasFirstServicePackOfVersion6()) {
    trace.Info(
        "*** Windows Core Audio is only supported on Vista SP1 or later => will revert to "
        "the Wave API ***");
    return false;
  }
  const ComApartment apartment;
  if (!apartment.joined()) return false;
  bool supported = CoreAudioEndpoints(trace).enumerator() != nullptr;
  if (supported) {
    const std::shared_ptr<AudioDeviceWindowsCore> device = Create(trace);
    supported = device->EveryEndpointWorks();
  } else {
    trace.Error(
        "AudioDeviceWindowsCore::CoreAudioIsSupported() Failed to create the required COM "
        "object");
  }
  trace.Info("%s", supported
                       ? "*** Windows Core Audio is supported ***"
                       : "*** Windows Core Audio is NOT supported => will revert to the Wave API "
                         "***");
  return supported;
}

bool AudioDeviceWindowsCore::EveryEndpointWorks() {
  bool works = Init() == 0;
  const auto report = [this, &works](const char* direction, int device) {
    if (works) return;
    trace_.Warning(
        "AudioDeviceWindowsCore::CoreAudioIsSupported() Failed to use Core Audio %s for "
        "device id=%i",
        direction, device);
  };
  bool available = false;
  const int recording_devices = RecordingDevices();
  for (int i = 0; i < recording_devices; ++i) {
    works &= SetRecordingDevice(static_cast<uint16_t>(i)) == 0;
    works &= RecordingIsAvailable(&available) == 0;
    works &= available && InitMicrophone() == 0;
    report("Recording", i);
  }
  const int playout_devices = PlayoutDevices();
  for (int i = 0; i < playout_devices; ++i) {
    works &= SetPlayoutDevice(static_cast<uint16_t>(i)) == 0;
    works &= PlayoutIsAvailable(&available) == 0;
    works &= available && InitSpeaker() == 0;
    report("Playout", i);
  }
  return Terminate() == 0 && works;
}

std::shared_ptr<AudioDeviceWindowsCore> AudioDeviceWindowsCore::Create(Tracer trace) {
  return std::shared_ptr<AudioDeviceWindowsCore>(new AudioDeviceWindowsCore(trace));
}

AudioDeviceWindowsCore::AudioDeviceWindowsCore(Tracer trace)
    : WindowsSoundDevice(trace), endpoints_(trace) {
  if (SUCCEEDED(CoInitializeEx(nullptr, COINIT_MULTITHREADED))) {
    apartment_thread_ = std::this_thread::get_id();
  }
  ComSucceeded(trace_, CoCreateInstance(CLSID_CWMAudioAEC, nullptr, CLSCTX_INPROC_SERVER,
                                        IMediaObject::kId, dsp_.ReceiveVoid()));
  notifications_ =
      ComPointer<AudioDeviceNotificationWindows>(new AudioDeviceNotificationWindows(trace, this));
  if (endpoints_.enumerator()) {
    ComSucceeded(trace_, endpoints_.enumerator()->RegisterEndpointNotificationCallback(
                             notifications_.get()));
  }
  trace_.Memory("OrvanRTC::AudioDeviceWindowsCore::AudioDeviceWindowsCore created");
}

AudioDeviceWindowsCore::~AudioDeviceWindowsCore() {
  trace_.Memory("OrvanRTC::AudioDeviceWindowsCore::~AudioDeviceWindowsCore destroyed");
  // Before anything that a notification uses goes.
  if (endpoints_.enumerator()) {
    endpoints_.enumerator()->UnregisterEndpointNotificationCallback(notifications_.get());
  }
  Terminate();
  if (apartment_thread_ == std::this_thread::get_id()) CoUninitialize();
}

int32_t AudioDeviceWindowsCore::ActiveAudioLayer(AudioLayer* layer) const {
  *layer = kWindowsCoreAudio;
  return 0;
}

int32_t AudioDeviceWindowsCore::Init() {
  std::lock_guard guard(*lock_);
  if (initialized_) return 0;
  status_->playout_error = false;
  status_->recording_error = false;
  device_changed_ = false;
  initialized_ = true;
  return 0;
}

int32_t AudioDeviceWindowsCore::Terminate() {
  StopRecording();
  StopPlayout();
  StopLoopback();
  // Threads that still open a device get two seconds, all together and only once: a host may unload
  // the library now.
  const int64_t deadline_ms = TickTime::NowMs() + 2000;
  for (Direction* direction : {&playout_, &recording_, &loopback_}) {
    for (const Direction::Ending& one : Ending(*direction)) {
      const std::shared_ptr<CoreAudioStream> stream = one.stream.lock();
      if (!stream || !stream->opening() || stream->given_up()) continue;
      stream->Join(std::max<int64_t>(deadline_ms - TickTime::NowMs(), 0));
    }
  }
  std::lock_guard guard(*lock_);
  initialized_ = false;
  speaker_initialized_ = false;
  microphone_initialized_ = false;
  for (Direction* direction : {&playout_, &recording_, &loopback_}) direction->endpoint.Release();
  return 0;
}

void AudioDeviceWindowsCore::AttachAudioBuffer(const std::shared_ptr<AudioDeviceBuffer>& buffer) {
  std::lock_guard guard(*lock_);
  buffer_ = buffer;
  if (!buffer_) return;
  // The real values follow from the initialisations.
  buffer_->SetRecordingSampleRate(0);
  buffer_->SetPlayoutSampleRate(0);
  buffer_->SetRecordingChannels(0);
  buffer_->SetPlayoutChannels(0);
}

uint16_t AudioDeviceWindowsCore::AdaptedBufferMs() const {
  return static_cast<uint16_t>(status_->playout_delay_ms);
}

}  // namespace OrvanRTC
