// The engine base's side of the device tests.
#include "chat_engine/audio/che_base_impl.h"
#include "chat_engine/audio/device_tests.h"

namespace OrvanRTC {

// Passes the starts and stops of device tests to tests_ under the API lock, so they cannot overlap
// each other or another call that holds it. The ids of the devices to test are kept in the playout
// and recording directions instead, under the device lock. TerminateTest ends the tests through
// the engine's own teardown.
int32_t ChEBaseImpl::InitTestADM(bool for_playout) {
  std::lock_guard<CriticalSectionWrapper> guard(api_lock());
  return tests_->InitTestADM(for_playout, this);
}

int32_t ChEBaseImpl::TerminateTest() {
  report().ApiCall("TerminateTest()");
  // Set before the teardown, so the mark is already in place for whichever Init comes next.
  was_tested_ = true;
  return TerminateInternal();
}

int32_t ChEBaseImpl::StartTestSend(int32_t interval_ms) {
  report().ApiCall("StartTestSend");
  std::lock_guard<CriticalSectionWrapper> guard(api_lock());
  return tests_->StartTestSend(interval_ms);
}

int32_t ChEBaseImpl::StopTestSend() {
  report().ApiCall("StopTestSend");
  std::lock_guard<CriticalSectionWrapper> guard(api_lock());
  return tests_->StopTestSend();
}

int32_t ChEBaseImpl::StartTestPlayout(const char* file, int32_t bit_rate) {
  std::lock_guard<CriticalSectionWrapper> guard(api_lock());
  return tests_->StartTestPlayout(file, bit_rate);
}

// Only one file plays, so its kind need not be told.
int32_t ChEBaseImpl::StopTestPlayout(bool) {
  std::lock_guard<CriticalSectionWrapper> guard(api_lock());
  // The level lives in the capture path and not in tests_, so it is cleared here.
  capture_.level().Clear();
  return tests_->StopTestPlayout();
}

// Every recording has the same rate and its length ends with the stop.
int32_t ChEBaseImpl::StartTestRecording(const char* file, int32_t, int32_t) {
  std::lock_guard<CriticalSectionWrapper> guard(api_lock());
  return tests_->StartTestRecording(file);
}

int32_t ChEBaseImpl::StopTestRecording() {
  std::lock_guard<CriticalSectionWrapper> guard(api_lock());
  return tests_->StopTestRecording();
}

int32_t ChEBaseImpl::SetTestPlayoutDevice(const char* id) {
  std::lock_guard<CriticalSectionWrapper> guard(device_lock());
  // Null is replaced because a string must not be built from a null pointer. The id is only
  // stored; no device changes now.
  playout().tested_device = id ? id : "";
  return 0;
}

int32_t ChEBaseImpl::SetTestRecordingDevice(const char* id) {
  std::lock_guard<CriticalSectionWrapper> guard(device_lock());
  recording().tested_device = id ? id : "";
  return 0;
}

}  // namespace OrvanRTC
