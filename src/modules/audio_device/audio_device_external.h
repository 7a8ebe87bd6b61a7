// A device without hardware: a clock that moves a 10 ms block each way for hosts that capture and
// play audio themselves, through the engine's frame observer.
#ifndef MODULES_AUDIO_DEVICE_AUDIO_DEVICE_EXTERNAL_H_
#define MODULES_AUDIO_DEVICE_AUDIO_DEVICE_EXTERNAL_H_

#include <atomic>
#include <memory>

#include "modules/audio_device/audio_device_buffer.h"
#include "modules/audio_device/audio_device_generic.h"
#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/thread_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// The thread moves blocks; everything else runs on the caller's thread under the lock. To start a
// direction the caller sets its request and waits; the next tick marks it running and signals.
class AudioDeviceExternal final : public AudioDeviceGeneric,
                                  public std::enable_shared_from_this<AudioDeviceExternal> {
 public:
  // Always held by a shared pointer: the running thread holds another one.
  static std::shared_ptr<AudioDeviceExternal> Create(Tracer trace);
  // Runs only after the last shared pointer is gone, the caller's as well as the thread's, so a
  // thread that still runs keeps the device from being destroyed.
  ~AudioDeviceExternal() override;

  int32_t ActiveAudioLayer(AudioLayer* layer) const override;
  int32_t Init() override;
  int32_t Terminate() override;
  // Read without the lock, as initialized_ is atomic. The module's Init asks this again even when
  // it counts itself initialised, to notice a device that has dropped out.
  bool Initialized() const override { return initialized_; }

  int16_t PlayoutDevices() override { return static_cast<int16_t>(playout_.index); }
  int16_t RecordingDevices() override { return static_cast<int16_t>(recording_.index); }
  int32_t PlayoutDeviceName(uint16_t index, char* name, char* guid) override;
  int32_t RecordingDeviceName(uint16_t index, char* name, char* guid) override;
  int32_t PlayoutDeviceId(char* id) override;
  int32_t RecordingDeviceId(char* id) override;
  using AudioDeviceGeneric::SetPlayoutDevice;
  using AudioDeviceGeneric::SetRecordingDevice;
  // The text is not looked up: whatever id is passed, even null, index 0 is selected.
  int32_t SetPlayoutDevice(const char*) override { return Select(playout_, 0); }
  int32_t SetPlayoutDevice(uint16_t index) override { return Select(playout_, index); }
  int32_t SetRecordingDevice(const char*) override { return Select(recording_, 0); }
  int32_t SetRecordingDevice(uint16_t index) override { return Select(recording_, index); }

  // Nothing is probed, so the answer is true in every state, also before Init.
  int32_t PlayoutIsAvailable(bool* available) override { return Answer(available, true); }
  int32_t InitPlayout() override { return InitDirection(playout_); }
  bool PlayoutIsInitialized() const override { return playout_.initialized; }
  int32_t RecordingIsAvailable(bool* available) override { return Answer(available, true); }
  int32_t InitRecording() override { return InitDirection(recording_); }
  bool RecordingIsInitialized() const override { return recording_.initialized; }
  // Loopback does not exist here. The requests are dropped, and the three calls below answer 0 so
  // that a caller's start sequence does not break off.
  void SetLoopbackFollowsPlayout(bool) override {}
  int32_t InitLoopback() override { return 0; }
  int32_t StartLoopback() override { return 0; }
  int32_t StopLoopback() override { return 0; }
  int32_t StartPlayout() override;
  int32_t StopPlayout() override { return StopDirection(playout_); }
  // Reads running and not start_requested, so it stays false between a request and the tick that
  // takes it up.
  bool Playing() const override { return playout_.running; }
  int32_t StartRecording() override;
  int32_t StopRecording() override { return StopDirection(recording_); }
  bool Recording() const override { return recording_.running; }

  // Refused for both values, so even switching it off answers -1.
  int32_t SetAGC(bool) override { return -1; }
  bool AGC() const override { return false; }
  int32_t SpeakerIsAvailable(bool* available) override { return Answer(available, true); }
  // There is no mixer to open: speaker and microphone count as initialised from the beginning, and
  // no order of calls is needed.
  int32_t InitSpeaker() override { return 0; }
  bool SpeakerIsInitialized() const override { return true; }
  int32_t MicrophoneIsAvailable(bool* available) override { return Answer(available, true); }
  int32_t InitMicrophone() override { return 0; }
  bool MicrophoneIsInitialized() const override { return true; }
  int32_t SpeakerVolumeIsAvailable(bool* available) override { return Answer(available, false); }
  // Accepted and dropped: after SetSpeakerVolume(10) the volume still reads 255. The microphone's
  // counterpart answers -1 instead.
  int32_t SetSpeakerVolume(uint32_t) override { return 0; }
  int32_t SpeakerVolume(uint32_t* volume) const override { return Answer(volume, 255u); }
  int32_t MaxSpeakerVolume(uint32_t* volume) const override { return Answer(volume, 255u); }
  int32_t MinSpeakerVolume(uint32_t* volume) const override { return Answer(volume, 0u); }
  // With the limits above this describes a range of 0 to 255 in steps of 1, although the level
  // itself is fixed.
  int32_t SpeakerVolumeStepSize(uint16_t* step) const override { return Answer(step, 1); }
  int32_t MicrophoneVolumeIsAvailable(bool* available) override { return Answer(available, false); }
  int32_t SetMicrophoneVolume(uint32_t) override { return -1; }
  int32_t MicrophoneVolume(uint32_t* volume) const override { return Answer(volume, 255u); }
  int32_t MaxMicrophoneVolume(uint32_t* volume) const override { return Answer(volume, 255u); }
  int32_t MinMicrophoneVolume(uint32_t* volume) const override { return Answer(volume, 0u); }
  int32_t MicrophoneVolumeStepSize(uint16_t* step) const override { return Answer(step, 1); }
  int32_t SpeakerMuteIsAvailable(bool* available) override { return Answer(available, false); }
  int32_t SetSpeakerMute(bool) override { return -1; }
  int32_t SpeakerMute(bool* enabled) const override { return Answer(enabled, false); }
  int32_t MicrophoneMuteIsAvailable(bool* available) override { return Answer(available, false); }
  int32_t SetMicrophoneMute(bool) override { return -1; }
  int32_t MicrophoneMute(bool* enabled) const override { return Answer(enabled, false); }
  int32_t MicrophoneBoostIsAvailable(bool* available) override { return Answer(available, false); }
  int32_t SetMicrophoneBoost(bool) override { return -1; }
  int32_t MicrophoneBoost(bool* enabled) const override { return Answer(enabled, false); }

  int32_t StereoPlayoutIsAvailable(bool* available) override { return Answer(available, false); }
  // Refused with -1 for both values, so a request for mono fails like one for stereo.
  int32_t SetStereoPlayout(bool) override { return -1; }
  int32_t StereoPlayout(bool* enabled) const override { return Answer(enabled, false); }
  int32_t StereoRecordingIsAvailable(bool* available) override { return Answer(available, false); }
  int32_t SetStereoRecording(bool) override { return -1; }
  int32_t StereoRecording(bool* enabled) const override { return Answer(enabled, false); }
  // The size is accepted but not kept.
  int32_t SetPlayoutBuffer(BufferType, uint16_t) override { return 0; }
  int32_t PlayoutBuffer(BufferType*, uint16_t*) const override { return 0; }
  int32_t PlayoutDelay(uint16_t* delay_ms) const override { return Answer(delay_ms, 0); }
  int32_t RecordingDelay(uint16_t* delay_ms) const override { return Answer(delay_ms, 0); }
  int32_t CPULoad(uint16_t* load) const override { return Answer(load, 0); }

  // A clock has nothing to warn of.
  bool PlayoutWarning() const override { return false; }
  bool PlayoutError() const override { return false; }
  bool RecordingWarning() const override { return false; }
  bool RecordingError() const override { return false; }
  void ClearPlayoutWarning() override {}
  void ClearPlayoutError() override {}
  void ClearRecordingWarning() override {}
  void ClearRecordingError() override {}
  // The module calls this in its constructor with the buffer it also gives to the platform's
  // device, so the buffer is there before any Init that comes through the module.
  void AttachAudioBuffer(const std::shared_ptr<AudioDeviceBuffer>& buffer) override;

 private:
  // State of one direction. Playout and recording have one each, so the private methods below are
  // written once and take the direction as a parameter. The flags are atomic because the queries
  // above read them without the lock while the thread may change them.
  struct Direction {
    std::atomic<uint16_t> index = 0;  // of the selected device; one is always selected
    std::atomic<bool> initialized = false;
    // The caller's half of the start handshake; running is the thread's half.
    std::atomic<bool> start_requested = false;
    std::atomic<bool> running = false;
    // One event for each direction, so a confirmed playout start cannot wake a caller that waits
    // for recording. The pointer is const: the event lives as long as the direction.
    const std::unique_ptr<EventWrapper> started = EventWrapper::Create();

    void ConfirmStart();
  };

  // Private, so that objects come from Create alone. On an object that no shared pointer owns,
  // shared_from_this throws std::bad_weak_ptr.
  explicit AudioDeviceExternal(Tracer trace);

  // Stores a constant answer and reports success. The target is written without a test, so it must
  // not be null. This overload is chosen when both types agree, as in Answer(volume, 255u) with a
  // uint32_t target.
  template <typename Value>
  static int32_t Answer(Value* target, Value value) {
    *target = value;
    return 0;
  }
  // Takes plain int literals for narrower targets. In Answer(step, 1) the target is uint16_t but
  // the literal is int, so the overload above cannot deduce a single Value and drops out; this one
  // deduces it from the pointer alone and casts.
  template <typename Value>
  static int32_t Answer(Value* target, int value) {
    *target = static_cast<Value>(value);
    return 0;
  }

  // Both ways of selecting end here, the one by id with index 0.
  int32_t Select(Direction& direction, uint16_t index);
  int32_t InitDirection(Direction& direction);
  int32_t StartDirection(Direction& direction, const char* timeout_text, const char* failure_text);
  int32_t StopDirection(Direction& direction);
  int32_t StartTimer();
  // Static, so that its address is a plain function pointer; the device comes along as the untyped
  // argument.
  static bool Tick(void* device);
  void Tick();
  void MoveBlocks();

  const Tracer trace_;
  const std::unique_ptr<CriticalSectionWrapper> lock_ = CriticalSectionWrapper::Create();
  const std::unique_ptr<EventWrapper> timer_ = EventWrapper::Create();
  std::shared_ptr<AudioDeviceBuffer> buffer_;  // set before the thread runs
  // Members are destroyed in reverse order, so the directions below go before the thread object.
  // That works only because the running thread holds a shared pointer to the device: destruction
  // cannot begin while it still uses them.
  std::unique_ptr<ThreadWrapper> thread_;      // made once, runs while initialised
  std::atomic<bool> initialized_ = false;
  Direction playout_;
  Direction recording_;
  // Milliseconds in 64 bits, so differences need no care for wraparound, unlike the module's
  // 32-bit times.
  std::atomic<int64_t> last_block_ms_ = 0;

  // Owned by the thread. Played blocks are read by nobody; the recorded one stays silent.
  alignas(16) uint8_t playout_block_[kMaxDeviceBlockBytes] = {};
  // The initialiser fills the block with zeros, which is silence in signed PCM, so it can be
  // delivered again and again without being refilled.
  alignas(16) uint8_t recording_block_[kMaxDeviceBlockBytes] = {};
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_AUDIO_DEVICE_EXTERNAL_H_
