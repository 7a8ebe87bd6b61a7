/*
 * Puts one of two sound devices behind the engine's interface and turns the flags that devices
 * raise into calls on an observer. The factory makes the platform's device for a layer; the
 * module's constructor adds the external one and attaches the same buffer to both, so a switch
 * leaves the transport registered. Process polls and clears the flags under the event lock, which
 * also guards the change of observer. Init and Terminate act on the current device and keep
 * initialized_ in step with it; UseExternalDevice ends that device before it turns to the other.
 */
#include "modules/audio_device/audio_device_module_impl.h"

#include <utility>

#include "modules/audio_device/audio_device_dummy.h"
#include "modules/audio_device/os_description.h"
#include "modules/audio_device/platform_audio_device.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kProcessIntervalMs = 1000;
constexpr uint32_t kWarningIntervalMs = 5000;

// The 32-bit value wraps after about 49.7 days, so times are compared by unsigned difference and
// not by which is larger.
uint32_t NowMs() { return static_cast<uint32_t>(TickTime::NowMs()); }

const char* LayerName(AudioLayer layer) {
  switch (layer) {
    case kPlatformDefaultAudio:
      return "kPlatformDefaultAudio";
    case kWindowsWaveAudio:
      return "kWindowsWaveAudio";
    case kWindowsCoreAudio:
      return "kWindowsCoreAudio";
    case kLinuxAlsaAudio:
      return "kLinuxAlsaAudio";
    case kDummyAudio:
      return "kDummyAudio";
  }
  return nullptr;
}

// The layer is a reference: a change made to it during the call reaches the factory, which hands
// it to the module only afterwards.
std::shared_ptr<AudioDeviceGeneric> CreateDevice(Tracer trace, AudioLayer& layer) {
  switch (layer) {
    case kPlatformDefaultAudio:
    case kWindowsWaveAudio:
    case kWindowsCoreAudio:
      return CreatePlatformAudioDevice(trace, layer);
    case kDummyAudio:
      return std::make_shared<AudioDeviceDummy>();
    // A layer can have a name and still no device: kLinuxAlsaAudio is traced by name, ends here,
    // and the factory returns null.
    default:
      return nullptr;
  }
}

}  // namespace

AudioDeviceModule* CreateAudioDeviceModule(int32_t id, AudioLayer layer) {
  const Tracer trace(kModuleAudioDevice, id);
  const char* const name = LayerName(layer);
  trace.Add(name ? kTraceInfo : kTraceWarning, "output: %s", name ? name : "INVALID");
  std::shared_ptr<AudioDeviceGeneric> device = CreateDevice(trace, layer);
  if (!device) {
    trace.Error("unable to create the platform specific audio device implementation");
    return nullptr;
  }
  return new AudioDeviceModuleImpl(id, layer, std::move(device));
}

// Members are initialised in the order the class declares them, not in the order of this list. The
// tracer must therefore be declared before the external device, platform_device_ before
// current_device_, and last_process_ms_ before the two warning times. With a start at 100000 these
// are 94999, a gap of 5001 that just exceeds the interval.
AudioDeviceModuleImpl::AudioDeviceModuleImpl(int32_t id, AudioLayer layer,
                                             std::shared_ptr<AudioDeviceGeneric> platform_device)
    : trace_(kModuleAudioDevice, id),
      platform_layer_(layer),
      platform_device_(std::move(platform_device)),
      external_device_(AudioDeviceExternal::Create(trace_)),
      current_device_(platform_device_.get()),
      last_process_ms_(NowMs()),
      // Long enough ago that the first warning is reported at once.
      last_playout_warning_ms_(last_process_ms_ - kWarningIntervalMs - 1),
      last_recording_warning_ms_(last_playout_warning_ms_) {
  trace_.Memory("OrvanRTC::AudioDeviceModuleImpl::AudioDeviceModuleImpl created");
  buffer_->SetId(id);
  external_device_->AttachAudioBuffer(buffer_);
  platform_device_->AttachAudioBuffer(buffer_);
}

AudioDeviceModuleImpl::~AudioDeviceModuleImpl() {
  trace_.Memory("OrvanRTC::AudioDeviceModuleImpl::~AudioDeviceModuleImpl destroyed");
  // Goes to both devices directly, as the module's own Terminate would reach only the current one
  // and do nothing when initialized_ is false.
  platform_device_->Terminate();
  external_device_->Terminate();
  // A thread that hangs keeps its device and the buffer, but reaches the engine no more.
  buffer_->RegisterAudioCallback(nullptr);
}

int32_t AudioDeviceModuleImpl::AddRef() { return ++references_; }

int32_t AudioDeviceModuleImpl::Release() {
  // The count is kept in a local because the member no longer exists after the delete.
  const int32_t references = --references_;
  if (references == 0) delete this;
  return references;
}

int32_t AudioDeviceModuleImpl::ChangeId(int32_t id) {
  trace_ = Tracer(kModuleAudioDevice, id);
  return 0;
}

int32_t AudioDeviceModuleImpl::TimeUntilNextProcess() {
  // The cast makes an overdue pass negative. With the last pass at 10000, the result is 600 at
  // 10400 and -250 at 11250, where the unsigned sum has wrapped.
  return static_cast<int32_t>(last_process_ms_ + kProcessIntervalMs - NowMs());
}

int32_t AudioDeviceModuleImpl::Process() {
  // Also serves as the current time for ReportWarning, so one pass judges both warnings by the
  // same moment.
  last_process_ms_ = NowMs();
  // Held during the observer's calls as well, so RegisterEventObserver waits for a pass in
  // progress, and Process no longer uses the old observer once it returns.
  std::lock_guard guard(*event_lock_);
  // Each flag is cleared first: what happens during the report is raised again and comes next.
  if (device().PlayoutWarning()) {
    device().ClearPlayoutWarning();
    ReportWarning(kPlayoutWarning, "kPlayoutWarning", last_playout_warning_ms_);
  }
  if (device().PlayoutError()) {
    device().ClearPlayoutError();
    ReportError(kPlayoutError, "kPlayoutError");
  }
  if (device().RecordingWarning()) {
    device().ClearRecordingWarning();
    ReportWarning(kRecordingWarning, "kRecordingWarning", last_recording_warning_ms_);
  }
  if (device().RecordingError()) {
    device().ClearRecordingError();
    ReportError(kRecordingError, "kRecordingError");
  }
  if (device().DeviceChanged()) {
    device().ClearDeviceChanged();
    if (observer_) {
      trace_.Error("=> OnDeviceChange()");
      observer_->OnDeviceChange();
    }
  }
  int32_t source = 0;
  // The device is asked before the observer is tested, so the question is put on each pass even
  // when nobody listens.
  if (device().DataSourceChanged(&source) && observer_) {
    trace_.Error("=> OnDataSourceChange()");
    observer_->OnDataSourceChange(source);
  }
  // Comes at the end of each pass, also when there was nothing to report.
  if (observer_) observer_->OnReportsDone();
  return 0;
}

// The caller passes the time that belongs to its direction, so a playout warning does not hold
// back one from recording.
void AudioDeviceModuleImpl::ReportWarning(AudioDeviceWarningCode code, const char* name,
                                          uint32_t& last_report_ms) {
  if (!observer_) return;
  trace_.Warning("=> OnWarningIsReported(%s)", name);
  // Stands after the trace, so warnings that are held back still show there. With a last report at
  // 15000, a pass at 20000 is silent, as 5000 is not more than the interval, and one at 21000
  // reports. Without an observer the time stays as it was.
  if (last_process_ms_ - last_report_ms <= kWarningIntervalMs) return;
  last_report_ms = last_process_ms_;
  observer_->OnWarningIsReported(code);
}

void AudioDeviceModuleImpl::ReportError(AudioDeviceErrorCode code, const char* name) {
  if (!observer_) return;
  trace_.Error("=> OnErrorIsReported(%s)", name);
  observer_->OnErrorIsReported(code);
}

int32_t AudioDeviceModuleImpl::ActiveAudioLayer(AudioLayer* layer) const {
  if (device().ActiveAudioLayer(layer) == -1) return -1;
  // Affects only the trace: a dummy layer is traced as NOT_SUPPORTED, yet the caller still
  // receives it with result 0.
  const bool named =
      *layer == kWindowsWaveAudio || *layer == kWindowsCoreAudio || *layer == kLinuxAlsaAudio;
  trace_.Info("output: %s", named ? LayerName(*layer) : "NOT_SUPPORTED");
  return 0;
}

int32_t AudioDeviceModuleImpl::UseExternalDevice(bool use) {
  if (use == UsesExternalDevice()) return 0;
  // Saved first, because Terminate clears the flag, and the new device is to be initialised only
  // if the old one was.
  const bool was_initialized = initialized_;
  const int32_t ended = Terminate();
  initialized_ = false;  // the other device is not, however this one ended
  current_device_ = use ? external_device_.get() : platform_device_.get();
  const int32_t begun = was_initialized ? Init() : 0;
  // If ending gave -1 and beginning gave kDeviceInitFailed, the caller sees -1.
  return ended != 0 ? ended : begun;
}

int32_t AudioDeviceModuleImpl::LastError() const { return last_error_; }

int32_t AudioDeviceModuleImpl::RegisterEventObserver(AudioDeviceObserver* observer) {
  std::lock_guard guard(*event_lock_);
  observer_ = observer;
  return 0;
}

int32_t AudioDeviceModuleImpl::RegisterAudioCallback(AudioTransport* transport) {
  return buffer_->RegisterAudioCallback(transport);
}

int32_t AudioDeviceModuleImpl::Init() {
  // A device that did not end in time is none any more, though the module has not let go of it.
  if (initialized_ && device().Initialized()) return 0;
  if (platform_layer_ != kDummyAudio) {
    const std::string description = OsDescription();
    if (!description.empty()) {
      trace_.Info("  OS info: %s", description.c_str());
    }
  }
  const int32_t result = device().Init();
  initialized_ = result == 0;
  // Only -1 is translated; any other failure keeps its own code. In both cases initialized_ is
  // false by now, so the next Init tries again.
  return result == -1 ? kDeviceInitFailed : result;
}

int32_t AudioDeviceModuleImpl::Terminate() {
  if (!initialized_) return 0;
  const int32_t result = device().Terminate();
  // The flag stays set after a failure, so a repeated call reaches the device again instead of
  // returning early above.
  if (result < 0) return result;
  initialized_ = false;
  return 0;
}

bool AudioDeviceModuleImpl::Initialized() const {
  // load() gives a plain bool that prints as 0 or 1; an atomic object cannot be copied.
  trace_.Info("output: %d", initialized_.load());
  return initialized_;
}

}  // namespace OrvanRTC
