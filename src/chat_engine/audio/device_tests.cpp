/*
 * Runs microphone and speaker tests by registering a DeviceTestTransport with the device module in
 * place of the engine. InitTestADM() has to come first, since it creates the transport that the
 * other operations need. Operations on the device module hold the shared device lock, while files
 * and recordings go straight to the transport, which has its own lock. playing_ remembers that a
 * test started playout, so that a second start only changes the file and a stop without a start
 * leaves the device alone.
 */
#include "chat_engine/audio/device_tests.h"

#include <cstdio>
#include <cstring>
#include <memory>

#include "chat_engine/audio/device_test_transport.h"
#include "modules/audio_device/audio_device_module.h"

namespace OrvanRTC {
namespace {

// Speech in another format, with which a phone may have recorded its introduction.
bool IsAmr(const char* path) {
  char head[5] = {};
  FILE* file = fopen(path, "rb");
  if (!file) return false;
  const size_t size = fread(head, 1, sizeof(head), file);
  fclose(file);
  // A file of fewer than five bytes does not match. One that cannot be opened does not either, so
  // its failure shows up when the reader opens it.
  return size == sizeof(head) && memcmp(head, "#!AMR", sizeof(head)) == 0;
}

}  // namespace

DeviceTests::DeviceTests(ChESharedData* shared, HostObject<JitterStatisticsCallback>* statistics)
    : shared_(*shared), jitter_statistics_(*statistics) {}

// Defined here because the header only declares DeviceTestTransport, and unique_ptr needs the
// complete type to delete it.
DeviceTests::~DeviceTests() = default;

int32_t DeviceTests::Check(int32_t result, const char* message) {
  if (result == 0) return 0;
  shared_.report().Error("%s", message);
  return -1;
}

int32_t DeviceTests::InitTestADM(bool for_playout, AudioTransport* engine) {
  std::lock_guard<CriticalSectionWrapper> device_guard(shared_.device_lock());
  AudioDeviceModule* device = shared_.device();
  // Made once and kept, so a repeated call goes on with the same settings and files.
  if (!transport_) transport_ = std::make_unique<DeviceTestTransport>(&jitter_statistics_);
  if (device->RegisterAudioCallback(transport_.get()) != 0) {
    shared_.report().Warn(
        kDeviceModuleFailed,
        "ChEBaseImpl::InitTestADM() failed to register audio callback for the ADM");
  }
  if (device->Init() != 0) {
    shared_.report().Fail(kDeviceModuleFailed,
                          "ChEBaseImpl::InitTestADM() failed to initialize the ADM");
    // The transport was registered above, so the engine has to be put back before leaving.
    device->RegisterAudioCallback(engine);
    return -1;
  }
  // With a stale true, StartTestPlayout() would return early and never start the device.
  playing_ = playing_ && device->Playing();  // the last test may have ended without a stop
  SoundDirection& direction = for_playout ? shared_.playout() : shared_.recording();
  direction.Prepare(direction.SelectTested(), "ChEBaseImpl::InitADM()", "testing", kTraceDebugInfo);
  shared_.report().SetInitialized(true);
  return 0;
}

int32_t DeviceTests::StartTestSend(int32_t interval_ms) {
  if (!transport_) return -1;
  std::lock_guard<CriticalSectionWrapper> device_guard(shared_.device_lock());
  AudioDeviceModule* device = shared_.device();
  // Comes before the check below, so a repeated call changes the interval of a test that is
  // already running.
  transport_->SetReportInterval(interval_ms);
  if (device->Recording()) return 0;
  if (Check(device->InitRecording(), "StartSend() failed to initialize recording") != 0 ||
      Check(device->StartRecording(), "StartSend() failed to start recording") != 0) {
    return -1;
  }
  transport_->ReportLevels(true);
  return 0;
}

int32_t DeviceTests::StopTestSend() {
  std::lock_guard<CriticalSectionWrapper> device_guard(shared_.device_lock());
  if (shared_.device()->StopRecording() != 0) {
    return shared_.report().Fail(kStopTestSendFailed, "StopTestSend() failed to stop recording");
  }
  if (transport_) transport_->ReportLevels(false);
  return 0;
}

int32_t DeviceTests::OpenFile(const char* file, int32_t bit_rate) {
  if (bit_rate == -1) return transport_->PlayMediaFile(file);
  if (!file) return kNoFile;
  // A refused file, like a missing name, returns before PlayCodedFile() stops anything, so what
  // played before goes on.
  return IsAmr(file) ? -1 : transport_->PlayCodedFile(file, bit_rate);
}

int32_t DeviceTests::StartTestPlayout(const char* file, int32_t bit_rate) {
  if (!transport_) return -1;
  if (const int32_t result = OpenFile(file, bit_rate); result != 0) return result;
  if (playing_) return 0;
  std::lock_guard<CriticalSectionWrapper> device_guard(shared_.device_lock());
  AudioDeviceModule* device = shared_.device();
  // A device that already plays is not started again, but the test takes it over: playing_ becomes
  // true and StopTestPlayout() will stop it.
  if (!device->Playing() &&
      (Check(device->InitPlayout(), "StartTestPlayout() failed to initialize playout") != 0 ||
       Check(device->StartPlayout(), "StartTestPlayout() failed to start playout") != 0)) {
    return -1;
  }
  playing_ = true;
  return 0;
}

int32_t DeviceTests::StopTestPlayout() {
  if (transport_) transport_->StopFile();
  if (!playing_) return 0;
  // Cleared before the device is asked, so after a failed stop a second call returns 0 without
  // trying again.
  playing_ = false;
  std::lock_guard<CriticalSectionWrapper> device_guard(shared_.device_lock());
  if (shared_.device()->StopPlayout() == 0) return 0;
  return shared_.report().Fail(kStopTestPlayoutFailed, "StopPlayout() failed to stop playout");
}

// The settings of the processing stay until the engine is initialised anew.
int32_t DeviceTests::StartTestRecording(const char* file) {
  // Only opens the file and starts collecting. Blocks arrive only while the device records, which
  // StartTestSend() sees to. If the file cannot be opened, the processing settings below stay
  // untouched.
  if (!transport_ || transport_->StartRecording(file) != 0) return -1;
  AudioProcessing* processing = shared_.near_end();
  processing->noise_suppression()->Enable(true);
  processing->gain_control()->Enable(true);
  processing->exception_detection()->Enable(false);
  processing->gain_control()->set_mode(GainControl::kAdaptiveAnalog);
  return 0;
}

int32_t DeviceTests::StopTestRecording() {
  if (!transport_) return -1;
  // Also 0 when no recording was running.
  return transport_->StopRecording() ? 0 : -1;
}

}  // namespace OrvanRTC
