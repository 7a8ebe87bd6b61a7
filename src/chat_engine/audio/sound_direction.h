// One of the two directions of sound, playout or recording, as the engine drives it through the
// device module.
#ifndef CHAT_ENGINE_AUDIO_SOUND_DIRECTION_H_
#define CHAT_ENGINE_AUDIO_SOUND_DIRECTION_H_

#include <cstdint>
#include <functional>
#include <string>

#include "chat_engine/audio/reporter.h"
#include "modules/audio_device/audio_device_module.h"
#include "system_wrappers/critical_section_wrapper.h"

namespace OrvanRTC {

// All of it under the engine's device lock. Resume and KeepRunning leave that while the device
// starts, so that a host need not wait: that it stops the device or takes another one ends the
// start.
class SoundDirection {
 public:
  struct Kind;  // operations, error codes and texts of a direction
  static const Kind kPlayout;
  static const Kind kRecording;

  // The module may be replaced while nothing runs.
  SoundDirection(const Kind& kind, AudioDeviceModule* const& device, Reporter* report,
                 CriticalSectionWrapper* device_lock)
      : kind_(kind), device_(device), report_(*report), device_lock_(*device_lock) {}

  bool Runs() const;
  int32_t Start();  // initialises first
  int32_t Stop();

  std::string DeviceId() const;  // empty while none is selected
  int32_t Select(const std::string& id);
  int32_t Select(int32_t number);  // an index, or a WindowsDeviceType
  int32_t SelectDefault();         // the device of the role that was selected last
  int32_t SelectTested();          // tested_device, or the default one

  // Opens what was selected as far as it goes, and tells what does not: `selected` is the
  // selection's result, `choice` says what was wanted. Its volume that is missing counts as
  // `missing`.
  void Prepare(int32_t selected, const char* caller, const char* choice, TraceLevel missing);

  // Goes on after a change of devices: with the chosen one, or the default one until it is back.
  // 0, or the first error. chosen_is_there: that it can't be selected is an error, too.
  int32_t Resume(bool chosen_is_there);

  // After its device has ended by itself. Answers whether that is news: a device that stands still
  // ends again after each start.
  bool TakeFailure();
  // Starts again what is wanted and does not run, at most every 2 s. now_ms: when failures were
  // taken last, which is long ago if the other direction was slow to start.
  void KeepRunning(int64_t now_ms);

  // Moves to another device, also while sound runs. After a refusal the old one goes on.
  int32_t Change(const std::function<int32_t()>& select);

  // What the host has started and not stopped, also while no device plays along.
  bool wanted = false;
  int64_t next_try_ms = 0;    // of KeepRunning; 0 once the device runs, or the host has acted
  std::string chosen_device;  // by name or place; empty while the host takes the default one
  std::string tested_device;  // that the host chose for tests and calls after them

 private:
  // 0 also when the host has ended the start.
  int32_t StartUnlocked();
  int32_t Move(const std::function<int32_t()>& select, bool start);

  WindowsDeviceType role_ = kDefaultCommunicationDevice;

  const Kind& kind_;
  AudioDeviceModule* const& device_;
  Reporter& report_;
  CriticalSectionWrapper& device_lock_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_SOUND_DIRECTION_H_
