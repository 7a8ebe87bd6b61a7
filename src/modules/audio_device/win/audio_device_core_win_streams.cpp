// The Core Audio device's directions, from initialisation to stop.
#include <utility>

#include "modules/audio_device/win/audio_device_core_win.h"
#include "modules/audio_device/win/capture_stream.h"
#include "modules/audio_device/win/render_stream.h"
#include "modules/audio_device/win/voice_dsp_stream.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr int kMostOpening = 2;  // threads that wait for the same endpoint

}  // namespace

void AudioDeviceWindowsCore::SetInitialized(Direction& direction,
                                            std::shared_ptr<CoreAudioStream> stream,
                                            const CoreAudioFormat& format) {
  direction.stream = std::move(stream);
  direction.channels = format.channels;
  direction.initialized = true;
}

int32_t AudioDeviceWindowsCore::Start(Direction& direction) {
  std::lock_guard start_guard(*direction.start_lock);
  std::shared_ptr<CoreAudioStream> stream;
  {
    std::lock_guard guard(*lock_);
    if (!direction.initialized) return -1;
    if (direction.running) return 0;
    stream = direction.stream;
  }
  const bool started = JoinEnding(direction) && stream->Start();
  {
    std::lock_guard guard(*lock_);
    if (direction.stream != stream) return -1;  // stopped meanwhile
    direction.running = started;
  }
  if (started) return 0;
  Stop(direction);
  return -1;
}

int32_t AudioDeviceWindowsCore::Stop(Direction& direction) {
  std::shared_ptr<CoreAudioStream> stream;  // goes after the lock
  {
    std::lock_guard guard(*lock_);
    if (direction.initialized) {
      stream = std::move(direction.stream);
      direction.ending.push_back({direction.id, stream});
    }
    direction.initialized = false;
    direction.running = false;
  }
  const bool ended = !stream || stream->Stop();
  std::lock_guard start_guard(*direction.start_lock);  // nothing of an old start comes later
  return ended ? 0 : -1;
}

std::vector<AudioDeviceWindowsCore::Direction::Ending> AudioDeviceWindowsCore::Ending(
    Direction& direction) {
  std::lock_guard guard(*lock_);
  std::erase_if(direction.ending, [](const auto& one) { return one.stream.expired(); });
  return direction.ending;
}

// A thread that does not end in time stays in the list, and no other one starts before it has.
// Those that still open their device move no sound, but each try would add one where that hangs.
bool AudioDeviceWindowsCore::JoinEnding(Direction& direction) {
  const std::string id = EndpointId(direction);
  bool all_ended = true;
  int opening = 0;
  for (const Direction::Ending& one : Ending(direction)) {
    const std::shared_ptr<CoreAudioStream> stream = one.stream.lock();
    if (!stream) continue;
    if (!stream->Stop()) all_ended = false;
    if (stream->opening() && one.id == id) ++opening;
  }
  return all_ended && opening < kMostOpening;
}

// Hosts ask these at any time. What runs or is about to is available; else the device opens and
// closes under the lock, so that a start waits for it.

int32_t AudioDeviceWindowsCore::PlayoutIsAvailable(bool* available) {
  std::lock_guard guard(*lock_);
  *available = playout_.initialized || OpenPlayout() != nullptr;
  return 0;
}

int32_t AudioDeviceWindowsCore::RecordingIsAvailable(bool* available) {
  std::lock_guard guard(*lock_);
  *available = true;
  if (recording_.initialized) return 0;
  CoreAudioFormat format;
  *available = OpenRecording(nullptr, &format) != nullptr;
  if (built_in_aec_) ComSucceeded(trace_, dsp_->FreeStreamingResources());
  return 0;
}

std::shared_ptr<RenderStream> AudioDeviceWindowsCore::OpenPlayout() {
  if (!playout_.IsSelected()) return nullptr;
  if (InitSpeaker() == -1) {
    trace_.Warning("InitSpeaker() failed");
  }
  if (!playout_.endpoint) return nullptr;
  // The processor has to learn which speakers its microphone hears.
  if (built_in_aec_ && recording_.initialized && !SetDspProperties()) return nullptr;
  return RenderStream::Open(trace_, *playout_.endpoint.get(), playout_.channel_priority, buffer_,
                            status_);
}

int32_t AudioDeviceWindowsCore::InitPlayout() {
  std::lock_guard guard(*lock_);
  if (playout_.running) return -1;
  if (playout_.initialized) return 0;
  const std::shared_ptr<RenderStream> stream = OpenPlayout();
  if (!stream) return -1;
  if (buffer_) {
    buffer_->SetPlayoutSampleRate(stream->format().rate);
    buffer_->SetPlayoutChannels(static_cast<uint8_t>(stream->format().channels));
  }
  SetInitialized(playout_, stream, stream->format());
  return 0;
}

std::shared_ptr<CoreAudioStream> AudioDeviceWindowsCore::OpenRecording(
    const std::shared_ptr<MicrophoneVolumeThreads>& volume, CoreAudioFormat* format) {
  if (!recording_.IsSelected()) return nullptr;
  if (InitMicrophone() == -1) {
    trace_.Warning("InitMicrophone() failed");
  }
  if (!recording_.endpoint) return nullptr;
  if (built_in_aec_) {
    *format = VoiceDspStream::kFormat;
    return SetDspProperties() ? VoiceDspStream::Open(trace_, dsp_, buffer_, status_) : nullptr;
  }
  const std::shared_ptr<CaptureStream> capture = CaptureStream::Open(
      trace_, *recording_.endpoint.get(), recording_.channel_priority, buffer_, status_, volume);
  if (capture) *format = capture->format();
  return capture;
}

int32_t AudioDeviceWindowsCore::InitRecording() {
  std::lock_guard guard(*lock_);
  if (recording_.running) return -1;
  if (recording_.initialized) return 0;
  const auto volume =
      std::make_shared<MicrophoneVolumeThreads>(trace_, shared_from_this(), buffer_);
  CoreAudioFormat format;
  std::shared_ptr<CoreAudioStream> stream = OpenRecording(volume, &format);
  if (!stream) return -1;
  if (buffer_) {
    buffer_->SetRecordingSampleRate(format.rate);
    buffer_->SetRecordingChannels(static_cast<uint8_t>(format.channels));
  }
  microphone_volume_ = volume;
  SetInitialized(recording_, std::move(stream), format);
  return 0;
}

int32_t AudioDeviceWindowsCore::InitLoopbackDevice() {
  std::lock_guard guard(*lock_);
  if (loopback_.running || !loopback_.endpoint) return -1;
  loopback_.endpoint = endpoints_.Default(eRender, eCommunications);
  if (loopback_.endpoint) return 0;
  trace_.Error("failed to initialize the loopback enpoint device");
  return -1;
}

int32_t AudioDeviceWindowsCore::InitLoopback() {
  std::lock_guard guard(*lock_);
  if (loopback_.running) return -1;
  if (loopback_.initialized) return 0;
  if (!loopback_.endpoint) return -1;
  if (InitLoopbackDevice() == -1) {
    trace_.Warning("InitLoopback() failed");
  }
  if (!loopback_.endpoint) return -1;
  const std::shared_ptr<LoopbackStream> stream =
      LoopbackStream::Open(trace_, *loopback_.endpoint.get(), recording_.channel_priority, buffer_);
  if (!stream) return -1;
  if (buffer_) {
    buffer_->SetLoopbackSampleRate(stream->format().rate);
    buffer_->SetLoopbackChannels(static_cast<uint8_t>(stream->format().channels));
  }
  SetInitialized(loopback_, stream, stream->format());
  return 0;
}

int32_t AudioDeviceWindowsCore::StartPlayout() { return Start(playout_); }
int32_t AudioDeviceWindowsCore::StartLoopback() { return Start(loopback_); }
int32_t AudioDeviceWindowsCore::StopLoopback() { return Stop(loopback_); }

int32_t AudioDeviceWindowsCore::StartRecording() {
  std::lock_guard start_guard(*recording_.start_lock);
  std::shared_ptr<MicrophoneVolumeThreads> volume;
  {
    std::lock_guard guard(*lock_);
    if (!recording_.initialized) return -1;
    if (recording_.running) return 0;
    volume = microphone_volume_;
  }
  if (built_in_aec_ && !playout_.running) {
    trace_.Error("Playout must be started before recording when using the built-in AEC");
    return -1;
  }
  status_->cpu_load = 0;
  status_->playout_time = 0;
  volume->PassLevelOn();
  if (volume->Start() && Start(recording_) == 0) return 0;
  StopRecording();
  return -1;
}

int32_t AudioDeviceWindowsCore::StopPlayout() {
  const bool recording_uses_it = built_in_aec_ && playout_.initialized && recording_.running;
  const int32_t result = Stop(playout_);
  if (recording_uses_it) {
    trace_.Warning("Recording should be stopped before playout when using the built-in AEC");
  }
  status_->playout_delay_ms = 0;
  return result;
}

int32_t AudioDeviceWindowsCore::StopRecording() {
  int32_t result = Stop(recording_);
  std::shared_ptr<MicrophoneVolumeThreads> volume;
  {
    std::lock_guard guard(*lock_);
    volume = std::move(microphone_volume_);
  }
  if (!volume) return result;
  if (!volume->Stop()) result = -1;
  if (built_in_aec_ && !ComSucceeded(trace_, dsp_->FreeStreamingResources())) result = -1;
  status_->recording_delay_ms = 0;
  return result;
}

int32_t AudioDeviceWindowsCore::EnableBuiltInAEC(bool enable) {
  std::lock_guard guard(*lock_);
  if (recording_.initialized) {
    trace_.Error("Attempt to set Windows AEC with recording already initialized");
    return -1;
  }
  if (!dsp_) {
    trace_.Error("Built-in AEC DMO was not initialized properly at create time");
    return -1;
  }
  built_in_aec_ = enable;
  return 0;
}

bool AudioDeviceWindowsCore::SetDspProperties() const {
  const int32_t playout_index = endpoints_.IndexOf(eRender, playout_.id);
  const int32_t recording_index = endpoints_.IndexOf(eCapture, recording_.id);
  return playout_index >= 0 && recording_index >= 0 &&
         SetVoiceDspProperties(trace_, *dsp_.get(), playout_index, recording_index);
}

int32_t AudioDeviceWindowsCore::SetStereo(Direction& direction, bool enable) {
  direction.channel_priority = enable ? std::array{2, 1} : std::array{1, 2};
  direction.channels = enable ? 2 : 1;
  return 0;
}

int32_t AudioDeviceWindowsCore::SetStereoPlayout(bool enable) {
  std::lock_guard guard(*lock_);
  return SetStereo(playout_, enable);
}

int32_t AudioDeviceWindowsCore::StereoPlayout(bool* enabled) const {
  *enabled = playout_.channels == 2;
  return 0;
}

int32_t AudioDeviceWindowsCore::SetStereoRecording(bool enable) {
  std::lock_guard guard(*lock_);
  return SetStereo(recording_, enable);
}

int32_t AudioDeviceWindowsCore::StereoRecording(bool* enabled) const {
  *enabled = recording_.channels == 2;
  return 0;
}

}  // namespace OrvanRTC
