// The engine's life and its devices: initialisation, starts and stops, and changes of devices while
// a call runs.
#include <strings.h>

#include <algorithm>
#include <string>
#include <vector>

#include "chat_engine/audio/che_base_impl.h"
#include "chat_engine/audio/device_tests.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "engine_profile/engine_profile.h"
#include "modules/audio_device/audio_device_module.h"
#include "system_wrappers/log_message.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// Brings the sound devices, the processing, the coding and the process thread up and down
// together, and keeps playout and recording on a usable device while a call runs. Host calls take
// the api lock first and the device lock second; the callbacks from the device module take only
// the device lock. What goes wrong with a device is gathered in a DeviceFailure under the locks
// and told to the observer by Report once they are released. Init has to succeed before the starts
// do anything. What the host wants of each direction is kept in its wanted flag, apart from what
// the device does at the moment.
constexpr int32_t kDeviceEventCategory = 16;
constexpr int32_t kActive = 1, kNotPresent = 4;  // states of a device

// One change of a sound endpoint, as the device module hands it out.
struct DeviceChange {
  // Goes to the observer unchanged. Report uses 0 for playout and 1 for recording in the same
  // argument.
  int32_t kind;
  int32_t state;
  // Compared with and passed on as a C string, so it has to end with a zero within its 128 bytes.
  char id[128];
};
// 4 + 4 + 128 = 136. The device module fills the struct through a plain pointer and is told this
// size, so a new field or another padding would break the exchange.
static_assert(sizeof(DeviceChange) == 136);

// What the device module can be asked to look at, and what it may answer, which is then the command
// that reads the rest.
enum DeviceQuestion : int32_t { kWhyRecordingWarns = 2, kWhatChanged = 4 };
// The numbers 2 and 4 occur in both enums with different meanings. A question travels as input of
// the ask command, while an answer is itself used as the command of the next SoundDeviceControl.
enum DeviceAnswer : int32_t {
  kNextPlayoutChange = 2,
  kNextRecordingChange = 3,
  kReadInterruption = 4,
  kReadError = 5,
};

// Gives -1 when the device module cannot answer. No DeviceAnswer has that value, so callers just
// compare with the answer they want and need no separate test for failure.
int32_t Ask(AudioDeviceModule* device, DeviceQuestion question) {
  constexpr int32_t kAsk = 1;
  int32_t answer = 0;
  // Goes in as the room available and is passed by address, so the module can change it.
  uint32_t length = sizeof(answer);
  return device->SoundDeviceControl(kAsk, &question, sizeof(question), &answer, &length) == 0
             ? answer
             : -1;
}

// arguments: name=value, ...
bool Succeeds(int32_t result, const char* call, const char* arguments) {
  // Turns a result of 0 into true, so that InitAPM can chain its steps with && and the log names
  // the one step that stopped it.
  if (result == 0) return true;
  ENGINE_LOG(kLogError) << call << " failed: " << arguments;
  return false;
}

}  // namespace

// Called after the api lock and the device lock are released, so the observer's code does not run
// while this thread holds them.
void ChEBaseImpl::Report(const DeviceFailure& failure) {
  // An untouched DeviceFailure ends here, so callers can report without looking at their result.
  // The device code is not tested because StartSend fills it only together with an error.
  if (failure.error == 0 && failure.missing[0].empty() && failure.missing[1].empty()) return;
  observer_.Tell([&failure](AudioEngineObserver& observer) {
    // The number is both the index in missing and the kind told to the observer. Missing devices
    // come before the error, so the host hears of the loss first.
    for (const int32_t kind : {0, 1}) {
      if (failure.missing[kind].empty()) continue;
      observer.OnDeviceChange(failure.missing[kind].c_str(), kind, kNotPresent);
    }
    if (failure.error != 0) observer.OnError(failure.error);
    if (failure.device_code != 0) observer.OnEvent(kDeviceEventCategory, failure.device_code);
  });
}

// The work is done in a lambda so that its lock ends before Report runs; the starts and stops
// below are built in the same way. The return value tells of success, while Report adds details of
// devices, also when Init succeeds with a chosen device missing.
int32_t ChEBaseImpl::Init(bool) {
  DeviceFailure failure;
  const int32_t result = [this, &failure] {
    std::lock_guard<CriticalSectionWrapper> guard(api_lock());
    report().ApiCall("Init()");
    SplInit();
    // A second Init answers 0 and leaves devices and settings alone, so it does not bring back the
    // defaults of InitAPM.
    if (report().Initialized()) return 0;
    // Comes first because InitADM registers the device module with this thread. If it fails there
    // is nothing to undo yet, hence the plain return.
    if (report().Check(process_thread()->Start(), kProcessThreadFailed,
                       "Init() failed to start module process thread") != 0) {
      return -1;
    }
    // The device comes before the processing because InitAPM already sets the gain of the device.
    // The first failure skips the rest and decides which last error is recorded.
    if (report().Check(InitADM(&failure), kDeviceModuleInitFailed,
                       "Init() failed to initialize Audio Device Module") != 0 ||
        report().Check(InitAPM(), kProcessingInitFailed,
                       "Init() failed to initialize Audio Processing Module") != 0 ||
        report().Check(InitACM(), kCodingInitFailed,
                       "Init() failed to initialize Audio Coding Module") != 0) {
      // Undoes all three stages, whichever one failed, so its steps must also cope with parts that
      // were not registered.
      UndoInit();
      return -1;
    }
    // Set only when all stages are through, since the starts rely on it. Clearing was_tested_
    // afterwards matters too: InitADM has just used it to pick the tried devices.
    report().SetInitialized(true);
    was_tested_ = false;
    return 0;
  }();
  Report(failure);
  return result;
}

// So that a later Init can begin anew.
void ChEBaseImpl::UndoInit() {
  // Taking the device off the process thread and stopping that thread come before the device lock,
  // because the thread may be waiting for that lock while this one waits for the thread. Results
  // are ignored, as parts may not have been registered.
  process_thread()->DeRegisterModule(device());
  process_thread()->Stop();
  device()->RegisterEventObserver(nullptr);
  std::lock_guard<CriticalSectionWrapper> guard(device_lock());
  coding()->RegisterTransportCallback(nullptr);
  coding()->RegisterVADCallback(nullptr);
  // The callback goes before Terminate, so the device is closed with no one left to deliver audio
  // to.
  device()->RegisterAudioCallback(nullptr);
  device()->Terminate();
}

// The process thread holds its own lock and that of the device's observer while it takes the device
// lock, so both are registered without that.
int32_t ChEBaseImpl::InitADM(DeviceFailure* failure) {
  // Only a warning: without the observer the engine still plays and records, but is not told of
  // errors and changes of devices.
  report().WarnIf(device()->RegisterEventObserver(this) != 0, kDeviceModuleFailed,
                  "InitADM() failed to register event observer for the ADM");
  {
    std::lock_guard<CriticalSectionWrapper> guard(device_lock());
    report().WarnIf(device()->RegisterAudioCallback(this) != 0, kDeviceModuleFailed,
                    "InitADM() failed to register audio callback for the ADM");
    // Has to come before the Init of the device and before PrepareDevice, as both work on
    // whichever device is picked here.
    device()->UseExternalDevice(ProfileUsesExternalAudioDevice());
    if (const int32_t result = device()->Init(); result != 0) {
      // The device's own code is for the observer, while the last error gets the engine's code.
      failure->error = result;
      return report().Fail(kDeviceModuleFailed, "InitADM() failed to initialize the ADM");
    }
    // A missing device is noted and not treated as a failure, because PrepareDevice has already
    // turned to the default one.
    failure->missing[0] = PrepareDevice(&playout());
    failure->missing[1] = PrepareDevice(&recording());
    ChooseChannels();
  }
  // Left to the end and outside the block, so the process thread gets a device that is ready and
  // this thread does not hold the lock that the other one may want.
  return report().Check(process_thread()->RegisterModule(device()), kDeviceModuleFailed,
                        "InitADM() failed to register the ADM");
}

// After a test the host expects to be heard with the devices that it has tried out, and after a
// restart with those that it had chosen. Answers the one that is missing.
std::string ChEBaseImpl::PrepareDevice(SoundDirection* direction) {
  const std::string chosen = was_tested_ ? direction->tested_device : direction->chosen_device;
  // An empty name means that nothing was chosen, and Select is then not called. A name that can no
  // longer be selected counts the same from here on.
  const bool selected = !chosen.empty() && direction->Select(chosen) == 0;
  // SelectDefault runs only when the chosen device is not in use, and its result is what Prepare
  // gets; otherwise Prepare gets 0.
  direction->Prepare(selected ? 0 : direction->SelectDefault(), "InitADM()", "default",
                     kTraceError);
  if (selected) return "";
  // With "A" chosen but gone, the default is in use, "A" stays as the wish and is answered, so the
  // host hears that it is not present. With nothing chosen the name is empty and nothing is told.
  direction->chosen_device = chosen;  // it may come back
  return chosen;
}

// Since the last start another device may have become the default one, and the chosen one may have
// gone or come. Answers the one that is missing.
std::string ChEBaseImpl::PrepareStart(SoundDirection* direction) {
  // The host brings its own device, so there is none to select or to miss.
  if (device()->UsesExternalDevice()) return "";
  // A chosen device that still has an id stays selected. In the other cases the selection is made
  // anew, so a host that chose nothing gets the current default at each start.
  const bool stays = !direction->chosen_device.empty() && !direction->DeviceId().empty();
  return stays ? "" : PrepareDevice(direction);
}

// Another profile may have come since the last start, which names the other device.
void ChEBaseImpl::FollowProfile() {
  const bool external = ProfileUsesExternalAudioDevice();
  // Switches only on a real difference, since this runs at each start and must not disturb a
  // device in use.
  if (external != device()->UsesExternalDevice()) UseExternalDevice(external);
}

void ChEBaseImpl::ChooseChannels() {
  constexpr char kName[] = "OrvanRTC::ChEBaseImpl::InitADM";
  // Mono is the answer if the query fails, because the value is set beforehand. The same is done
  // again for recording, so that the playout answer does not carry over.
  bool stereo = false;
  report().WarnIf(device()->StereoPlayoutIsAvailable(&stereo) != 0, kDeviceOperationFailed,
                  "InitADM() failed to query stereo playout mode");
  report().Info("%s:SetStereoPlayout, stereo playout=%d", kName, stereo);
  report().WarnIf(device()->SetStereoPlayout(stereo) != 0, kDeviceOperationFailed,
                  "InitADM() failed to set mono/stereo playout mode");
  stereo = false;
  device()->StereoRecordingIsAvailable(&stereo);
  report().Info("%s:SetStereoRecording, stereo recording=%d", kName, stereo);
  report().WarnIf(device()->SetStereoRecording(stereo) != 0, kDeviceOperationFailed,
                  "InitADM() failed to set mono/stereo recording mode");
}

int32_t ChEBaseImpl::InitAPM() {
  AudioProcessing* near = near_end();
  EchoCancellation* echo = near->echo_cancellation();
  GainControl* gain = near->gain_control();
  // The chain stops at the first step that fails, and the caller then undoes Init. The two
  // suppressors only get level 1 here, which the getters report as mode 4; switching them on is
  // left to SetNsStatus. The gain control, in contrast, is on from the start.
  const bool done =
      Succeeds(echo->set_device_sample_rate_hz(48000), "set_device_sample_rate_hz",
               "48000=48000") &&
      Succeeds(near->set_sample_rate_hz(16000), "set_sample_rate_hz", "16000=16000") &&
      Succeeds(near->set_num_channels(1, 1), "set_num_channels", "1=1, 1=1") &&
      Succeeds(near->set_num_reverse_channels(1), "set_num_reverse_channels", "1=1") &&
      Succeeds(near->high_pass_filter()->Enable(true), "high_pass_filter()->Enable",
               "kDefaultHpState=1") &&
      Succeeds(echo->enable_drift_compensation(false), "enable_drift_compensation", "false=0") &&
      Succeeds(near->upper_band_noise_suppression()->set_level(1), "noise_suppression()->set_level",
               "kDefaultNsMode=1") &&
      Succeeds(near->noise_suppression()->set_level(1), "noise_suppression()->set_level",
               "kDefaultNsMode=1") &&
      Succeeds(gain->set_analog_level_limits(0, 255), "agc->set_analog_level_limits",
               "kMinVolumeLevel=0, kMaxVolumeLevel=255") &&
      Succeeds(gain->set_mode(GainControl::kAdaptiveAnalog), "agc->set_mode",
               "kDefaultAgcMode=1") &&
      Succeeds(gain->Enable(true), "agc->Enable", "kDefaultAgcState=1") &&
      Succeeds(near->level_estimator()->Enable(true), "level_estimator->Enable",
               "kDefaultLeState=1") &&
      Succeeds(near->exception_detection()->Enable(true), "exception_detection->Enable",
               "kDefaultEdState=1");
  if (!done) return -1;
  // Wipes the last error once the required steps are through, so the warnings that follow are what
  // remains visible.
  report().ClearError();

  // Read back from the component, so the device follows what is really in force. SetAgcStatus
  // changes both later on.
  const bool agc_enabled = gain->mode() == GainControl::kAdaptiveAnalog && gain->is_enabled();
  if (!Succeeds(device()->SetAGC(agc_enabled), "audio_device()->SetAGC",
                agc_enabled ? "agc_enabled=1" : "agc_enabled=0")) {
    // The engine can run without the device's gain, so this does not make Init fail.
    report().Warn(kDeviceModuleFailed, "InitAPM");
  }
  InitFarEndProcessing();
  return 0;
}

// Nothing here can make Init fail; each refusal is only a warning. Noise suppression and gain
// control get their settings but stay off until SetFarendNsStatus and SetFarendAgcStatus switch
// them on.
void ChEBaseImpl::InitFarEndProcessing() {
  AudioProcessing* far = far_end();
  const auto warn = [this](int32_t result, const char* message) {
    report().WarnIf(result != 0, kProcessingFailed, message);
  };
  report().WarnIf(far->set_num_channels(1, 1) != 0, kDeviceOperationFailed,
                  "InitAPM()  failed to set channels for the primary audio stream");
  warn(far->high_pass_filter()->Enable(false),
       "InitAPM() failed to set the high-pass filter for far-end AP module");
  warn(far->upper_band_noise_suppression()->set_level(1),
       "InitAPM()  failed to set noise reduction level for far-end AP module");
  warn(far->upper_band_noise_suppression()->Enable(false),
       "InitAPM()  failed to set noise reduction state for far-end AP module");
  warn(far->gain_control()->set_mode(GainControl::kAdaptiveDigital),
       "InitAPM()  failed to set AGC mode for far-end AP module");
  warn(far->gain_control()->Enable(false),
       "InitAPM()  failed to set AGC state for far-end AP module");
  warn(far->level_estimator()->Enable(true),
       "InitAPM()  failed to set LE state for far-end AP module");
}

int32_t ChEBaseImpl::InitACM() {
  AudioCodingModule* acm = coding();
  // Only negative results count as failures here, so they are turned into 0 or -1 before Check
  // sees them.
  if (report().Check(acm->InitializeReceiver() < 0 || acm->InitializeSender() < 0 ? -1 : 0,
                     kCodingFailed, "Init() unable to initialize the ACM - 1") != 0 ||
      report().Check(
          acm->RegisterTransportCallback(this) < 0 || acm->RegisterVADCallback(this) < 0 ? -1 : 0,
          kCallbacksNotRegistered, "Init() ACM callbacks not registered") != 0) {
    return -1;
  }
  // Goes through the whole list but registers just the two helpers by name; speech codecs are
  // passed over without a word. Should several entries bear the name CN, each of them is
  // registered.
  for (int32_t i = 0; i < AudioCodingModule::NumberOfCodecs(); ++i) {
    CodecInst codec;
    if (AudioCodingModule::Codec(i, &codec) != 0) {
      report().Warning(
          "InitACMAndRtpRtcp() unable to register %s (%d/%d/%d/%d) to RTP/RTCP receiver",
          codec.plname, codec.pltype, codec.plfreq, codec.channels, codec.rate);
      continue;
    }
    // CN is needed in both directions, RED only for receiving. The name is compared without regard
    // to case, and a refusal is only a warning, so the engine still comes up.
    if (strcasecmp(codec.plname, "CN") == 0 &&
        (acm->RegisterSendCodec(codec) < 0 || acm->RegisterReceiveCodec(codec) < 0)) {
      report().Warning("InitACMAndRtpRtcp() failed to register CN (%d/%d) correctly - 1",
                       codec.pltype, codec.plfreq);
    }
    if (strcasecmp(codec.plname, "RED") == 0 && acm->RegisterReceiveCodec(codec) < 0) {
      report().Warning("InitACMAndRtpRtcp() failed to register RED (%d/%d) correctly", codec.pltype,
                       codec.plfreq);
    }
  }
  writer_.Reset();
  return 0;
}

int32_t ChEBaseImpl::StartPlayout() {
  DeviceFailure failure;
  const int32_t result = [this, &failure] {
    // The api lock comes first and the device lock second in each method that holds both. Taking
    // them the other way round in one place could leave two threads waiting for each other.
    std::lock_guard<CriticalSectionWrapper> guard(api_lock());
    std::lock_guard<CriticalSectionWrapper> device_guard(device_lock());
    report().ApiCall("StartPlayout");
    if (!report().RequireInitialized("StartPlayout()")) return -1;
    // Stands before the test of wanted, so even a repeated start moves to the device that the
    // current profile names.
    FollowProfile();
    if (playout().wanted) return 0;
    // If the device plays already, only the wish is recorded and the device is not started again.
    if (!device()->Playing()) {
      failure.missing[0] = PrepareStart(&playout());
      // The assignment inside the test keeps the device's code for Report, while the host only
      // gets -1.
      if ((failure.error = device()->InitPlayout()) != 0) {
        report().Error("StartPlayout() failed to initialize playout");
        return -1;
      }
      if ((failure.error = device()->StartPlayout()) != 0) {
        report().Error("StartPlayout() failed to start playout");
        return -1;
      }
      report().Info("StartPlayout complete");
    }
    // Set after success only, so a failed start leaves no wish behind and the next call tries
    // again in full. StartSend does this the other way round.
    playout().wanted = true;
    return 0;
  }();
  Report(failure);
  return result;
}

int32_t ChEBaseImpl::StopPlayout() {
  DeviceFailure failure;
  const int32_t result = [this, &failure] {
    std::lock_guard<CriticalSectionWrapper> guard(api_lock());
    report().ApiCall("StopPlayout");
    if (!report().RequireInitialized("StopPlayout()")) return -1;
    return StopPlayoutLocked(&failure);
  }();
  Report(failure);
  return result;
}

// The caller holds the api lock; the device lock is taken here. TerminateInternal shares this with
// StopPlayout and reports the failure itself.
int32_t ChEBaseImpl::StopPlayoutLocked(DeviceFailure* failure) {
  std::lock_guard<CriticalSectionWrapper> device_guard(device_lock());
  if (!playout().wanted) return 0;
  // Cleared before the device is stopped, so the wish is gone even if the stop fails. A second
  // call then answers 0 without trying again.
  playout().wanted = false;
  playout().next_try_ms = 0;
  capture_.level().Clear();
  if ((failure->error = device()->StopPlayout()) != 0) {
    report().Error("StopPlayout() failed to stop playout");
    return -1;
  }
  report().Info("StopPlayout complete");
  return 0;
}

int32_t ChEBaseImpl::StartSend() {
  DeviceFailure failure;
  const int32_t result = [this, &failure] {
    std::lock_guard<CriticalSectionWrapper> guard(api_lock());
    std::lock_guard<CriticalSectionWrapper> device_guard(device_lock());
    report().ApiCall("StartSend");
    if (!report().RequireInitialized("StartSend()")) return -1;
    FollowProfile();
    if (device()->Recording()) {
      recording().wanted = true;  // the host's wish from now on, also after a change of devices
      return 0;
    }
    failure.missing[1] = PrepareStart(&recording());
    recording().wanted = true;  // also if it fails now: OnReportsDone tries it again
    // A positive code becomes the general start event with the number kept beside it, while a
    // negative one is passed on itself. So 12 gives kRecordingStartFailedEvent with device code
    // 12, and -3 gives error -3 with code 0.
    if (const int32_t error = device()->InitRecording(); error != 0) {
      failure.error = error < 1 ? error : kRecordingStartFailedEvent;
      failure.device_code = error < 1 ? 0 : error;
      report().Error("StartSend() failed to initialize recording");
      return -1;
    }
    if ((failure.error = device()->StartRecording()) != 0) {
      report().Error("StartSend() failed to start recording");
      return -1;
    }
    report().Info("StartRecording complete");
    return 0;
  }();
  Report(failure);
  return result;
}

int32_t ChEBaseImpl::StopSend() {
  DeviceFailure failure;
  const int32_t result = [this, &failure] {
    std::lock_guard<CriticalSectionWrapper> guard(api_lock());
    report().ApiCall("StopSend");
    if (!report().RequireInitialized("StopSend")) return -1;
    return StopSendLocked(&failure);
  }();
  Report(failure);
  return result;
}

// The microphone closes whoever opened it.
int32_t ChEBaseImpl::StopSendLocked(DeviceFailure* failure) {
  std::lock_guard<CriticalSectionWrapper> device_guard(device_lock());
  // Remembered before it is cleared, because the next test needs it. Only when the host did not
  // want recording and the device does not record is there nothing to stop.
  const bool was_sending = recording().wanted;
  recording().wanted = false;
  recording().next_try_ms = 0;
  if (!was_sending && !device()->Recording()) return 0;
  if ((failure->error = device()->StopRecording()) != 0) {
    report().Error("StopSend() failed to stop recording");
    return -1;
  }
  report().Info("StopRecording complete");
  return 0;
}

int32_t ChEBaseImpl::Terminate() { return TerminateInternal(); }

int32_t ChEBaseImpl::TerminateInternal() {
  // Kept apart because one DeviceFailure would let the result of the playout stop overwrite that
  // of the recording stop.
  DeviceFailure playout_failure, recording_failure;
  {
    std::lock_guard<CriticalSectionWrapper> guard(api_lock());
    // Makes a second Terminate harmless and covers a Terminate without Init.
    if (!report().Initialized()) return 0;
    // Both take the device lock and release it again, so it is free when the process thread has to
    // finish below.
    StopSendLocked(&recording_failure);
    StopPlayoutLocked(&playout_failure);
    report().WarnIf(
        coding()->RegisterTransportCallback(nullptr) != 0, kCodingFailed,
        "TerminateInternal() failed to de-register transport callback (Audio coding module)");
    report().WarnIf(coding()->RegisterVADCallback(nullptr) != 0, kCodingFailed,
                    "TerminateInternal() failed to de-register VAD callback (Audio coding module)");
    // The process thread may wait for the device lock, so it is not held yet.
    report().WarnIf(process_thread()->DeRegisterModule(device()) != 0, kProcessThreadFailed,
                    "TerminateInternal() failed to deregister ADM", kTraceError);
    report().WarnIf(process_thread()->Stop() != 0, kProcessThreadFailed,
                    "TerminateInternal() failed to stop module process thread", kTraceError);
    // Done before the device lock is taken, for the same reason as its registration in InitADM:
    // the observer's lock can be held by a thread that waits for the device lock.
    report().WarnIf(device()->RegisterEventObserver(nullptr) != 0, kDeviceModuleFailed,
                    "TerminateInternal() failed to de-register event observer for the ADM");

    std::lock_guard<CriticalSectionWrapper> device_guard(device_lock());
    // StopPlayoutLocked does nothing when playout was not wanted, so the device is told once more
    // in case it runs without a wish of the host.
    report().WarnIf(device()->StopPlayout() != 0, kDeviceOperationFailed,
                    "TerminateInternal() failed to stop playout");
    report().WarnIf(device()->StopRecording() != 0, kDeviceOperationFailed,
                    "TerminateInternal() failed to stop recording");
    report().WarnIf(device()->RegisterAudioCallback(nullptr) != 0, kDeviceModuleFailed,
                    "TerminateInternal() failed to de-register audio callback for the ADM");
    report().WarnIf(device()->Terminate() != 0, kDeviceModuleFailed,
                    "TerminateInternal() failed to terminate the ADM", kTraceError);
    // Reached whatever the steps above answered, as their failures are only warnings. The engine
    // then counts as down and a later Init runs in full.
    report().SetInitialized(false);
  }
  Report(recording_failure);
  Report(playout_failure);
  return 0;
}

void ChEBaseImpl::OnErrorIsReported(int32_t code) {
  const int32_t event = code == kRecordingError ? kRecordingErrorEvent
                                                : (code == kPlayoutError ? kPlayoutErrorEvent : 0);
  if (event != 0) {
    // The lock covers only the direction's own decision. If TakeFailure answers false the observer
    // is not told, and otherwise the lock is gone before Tell runs.
    std::lock_guard<CriticalSectionWrapper> guard(device_lock());
    if (!(code == kRecordingError ? recording() : playout()).TakeFailure()) return;
  }
  observer_.Tell([event](AudioEngineObserver& observer) { observer.OnDeviceEvent(event); });
}

void ChEBaseImpl::OnWarningIsReported(int32_t code) {
  if (code == kRecordingWarning) {
    // The device may know more: an interruption by another call, or an error of its own.
    const int32_t answer = Ask(device(), kWhyRecordingWarns);
    int32_t value = 0;
    uint32_t length = sizeof(value);
    // The answer is used directly as the command that reads the value. Other answers, and the -1
    // of a failed question, fall through to the general warning below.
    if (answer == kReadInterruption || answer == kReadError) {
      // If the details cannot be read the observer hears nothing, not even the general warning.
      if (device()->SoundDeviceControl(answer, nullptr, 0, &value, &length) != 0) return;
      observer_.Tell([answer, value](AudioEngineObserver& observer) {
        if (answer == kReadInterruption) {
          observer.OnCallInterrupted(value != 0);
        } else {
          observer.OnError(value);
        }
      });
      // The exact news takes the place of the general warning, so the observer does not get both
      // for one cause.
      return;
    }
  }
  const int32_t event = code == kPlayoutWarning
                            ? kPlayoutWarningEvent
                            : (code == kRecordingWarning ? kRecordingWarningEvent : 0);
  observer_.Tell([event](AudioEngineObserver& observer) { observer.OnDeviceEvent(event); });
}

// Takes the waiting changes of one direction. Unless the host has chosen a device that is still
// there, the direction moves to the default communication device.
void ChEBaseImpl::FollowDeviceChanges(SoundDirection* direction, int32_t next_change) {
  std::vector<DeviceChange> changes;
  int32_t error = 0;
  {
    std::lock_guard<CriticalSectionWrapper> guard(device_lock());
    // The module names one direction at a time. Changes of the other one are left waiting, to be
    // taken by the call for that direction.
    if (Ask(device(), kWhatChanged) != next_change) return;
    DeviceChange change;
    uint32_t length = sizeof(change);
    // Reads one change at a time until the module has no more to give. The length is set again
    // after each, because the module may have written to it.
    while (device()->SoundDeviceControl(next_change, nullptr, 0, &change, &length) == 0) {
      changes.push_back(change);
      length = sizeof(change);
    }
    if (changes.empty()) return;
    const std::string chosen = direction->chosen_device;
    // True only if the chosen device is the one in use, runs just as the host wants, and none of
    // the changes is about it. With "A" chosen and running, the arrival of "B" is told to the host
    // but does not interrupt the sound.
    const bool concerns_others =
        !chosen.empty() && direction->DeviceId() == chosen &&
        direction->Runs() == direction->wanted &&
        std::none_of(changes.begin(), changes.end(),
                     [&chosen](const DeviceChange& one) { return one.id == chosen; });
    if (!concerns_others) {
      if (direction->wanted) direction->Stop();
      // Searches from the end, so the latest news of the chosen device counts. If it went to state
      // 4 and then to 1, Resume gets true; in the reverse order, or without any news of it, false.
      const auto news =
          std::find_if(changes.rbegin(), changes.rend(),
                       [&chosen](const DeviceChange& one) { return one.id == chosen; });
      error = direction->Resume(news != changes.rend() && news->state == kActive);
    }
  }
  // Outside the block, so the device lock is released. The observer gets the changes in the order
  // in which they came, and then the error of the move to another device, if there is one.
  observer_.Tell([&](AudioEngineObserver& observer) {
    for (const DeviceChange& change : changes) {
      observer.OnDeviceChange(change.id, change.kind, change.state);
    }
    if (error != 0) observer.OnError(error);
  });
}

// The host's own device never fails, and its start waits for the host.
void ChEBaseImpl::OnReportsDone() {
  std::lock_guard<CriticalSectionWrapper> guard(device_lock());
  if (device()->UsesExternalDevice()) return;
  // Read once, so both directions are judged by the same moment.
  const int64_t now_ms = TickTime::NowMs();
  playout().KeepRunning(now_ms);
  recording().KeepRunning(now_ms);
}

void ChEBaseImpl::OnDeviceChange() {
  // Each call asks the module anew, so playout changes that wait behind those of recording can
  // still be taken in the same pass.
  FollowDeviceChanges(&recording(), kNextRecordingChange);
  FollowDeviceChanges(&playout(), kNextPlayoutChange);
}

}  // namespace OrvanRTC
