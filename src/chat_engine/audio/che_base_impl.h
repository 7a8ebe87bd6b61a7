// The core of the audio engine: starts and stops devices, and stands between them, the coding
// module and the registered observers.
#ifndef CHAT_ENGINE_AUDIO_CHE_BASE_IMPL_H_
#define CHAT_ENGINE_AUDIO_CHE_BASE_IMPL_H_

#include <atomic>
#include <cstdint>
#include <memory>

#include "chat_engine/audio/capture_path.h"
#include "chat_engine/audio/che_base.h"
#include "chat_engine/audio/payload_reader.h"
#include "chat_engine/audio/payload_writer.h"
#include "chat_engine/audio/shared_data.h"
#include "common/host_object.h"

namespace OrvanRTC {

// Joins the host's calls, the device threads and the coding module in one object, which is itself
// the callback target for devices and encoder. Recorded samples enter through OnRecordedData and
// encoded frames come back through SendData, while received payloads go to reader_ and the speaker
// asks for its samples through NeedMorePlayData. Host calls and these callbacks run on different
// threads, so the small states at the end of the class are atomic. Device failures are collected
// in a DeviceFailure and handed to Report later, because the observer must not be called under a
// lock.
class DeviceTests;

// Host threads hold the API lock while they start and stop; no lock is held while an observer or a
// transport is called.
class ChEBaseImpl : public ChESharedData,
                    public ChEBase,
                    public AudioTransport,
                    public AudioDeviceObserver,
                    public AudioPacketizationCallback,
                    public ACMVADCallback {
 public:
  int32_t RegisterAudioEngineObserver(AudioEngineObserver* observer) override;
  int32_t DeRegisterAudioEngineObserver() override;
  int32_t Init(bool stereo_recording) override;
  int32_t Terminate() override;
  int32_t StartReceive() override;
  int32_t StopReceive() override;
  int32_t StartPlayout() override;
  int32_t StopPlayout() override;
  int32_t StartSend() override;
  int32_t StopSend() override;
  int32_t QueryLoudspeakerStatus(int32_t* route) override;
  int32_t SetDualChannelProcessing(bool enable) override;

  int32_t InitTestADM(bool for_playout) override;
  int32_t TerminateTest() override;
  int32_t StartTestSend(int32_t interval_ms) override;
  int32_t StopTestSend() override;
  int32_t StartTestPlayout(const char* file, int32_t bit_rate) override;
  int32_t StopTestPlayout(bool coded) override;
  int32_t StartTestRecording(const char* file, int32_t rate, int32_t duration_ms) override;
  int32_t StopTestRecording() override;
  int32_t SetTestPlayoutDevice(const char* id) override;
  int32_t SetTestRecordingDevice(const char* id) override;
  // Goes straight to the test file kept by the capture path and returns its result; no lock is
  // taken at this level.
  int32_t SetCaptureTestFile(const char* file) override { return capture_.test_file().Set(file); }
  int32_t RewindCaptureTestFile() override;

  int32_t GetVersion(char* text) override;
  // Reads the reporter that belongs to the shared data, the same one the codec interface holds a
  // reference to.
  int32_t LastError() override { return report().LastError(); }
  int32_t SetOnHoldStatus(bool enable, int32_t mode) override;
  int32_t GetOnHoldStatus(bool* enabled, int32_t* mode) override;
  int32_t StartRecapPlaying() override;
  int32_t StopRecapPlaying() override;
  int32_t SetBweEnable(bool enable) override;
  int32_t SetRecapFunctionEnable(int32_t interval_ms) override;
  int32_t SetVolumeReportEnable(int32_t interval_ms, int32_t smoothing) override;
  int32_t StartRenderFarendAudioFile(const char* file, int32_t loops, bool inject,
                                     bool replace) override;
  int32_t StopRenderFarendAudioFile() override;
  int32_t PauseRenderFarendAudioFile(bool pause) override;
  int32_t SetRenderFarendAudioFileMode(int32_t mode) override;
  int32_t SetRenderFarendAudioFileVolume(int32_t percent) override;
  int32_t EnableStereoPlayout(bool enable) override;
  int32_t SetFrameNumberAndInterleave(int32_t frames, int32_t interleave) override;
  int32_t SetJitterBufferPlayoutMode(int32_t mode) override;
  int32_t GetJitterBufferPlayoutMode(int32_t* mode) override;
  int32_t SetJitterBufferMaximumPlayoutDelay(uint32_t uid, int32_t delay_ms) override;
  int32_t SetJitterBufferMinimumPlayoutDelay(uint32_t uid, int32_t delay_ms) override;
  int32_t SetAudioRouting(int32_t routing) override;
  int32_t SetExternalJitterInfo(uint32_t uid, int32_t delay_ms, int32_t value) override;
  int32_t SuppressCaptureLevelReport(bool suppress) override;
  int32_t SetDtxMode(int32_t mode) override;
  int32_t SetMuteOutput(bool mute) override;
  int32_t GetPlayerPlayoutTimestamp(uint32_t uid, uint32_t* timestamp) override;
  int32_t registerJitterStatisticsCallBack(JitterStatisticsCallback* callback) override;
  int32_t deRegisterJitterStatisticsCallBack() override;

  // For the network interface.
  int32_t RegisterExternalTransport(Transport* transport);
  int32_t DeRegisterExternalTransport();
  int32_t RegisterChETransport(ChETransport* transport);
  int32_t DeRegisterChETransport();
  // Passes the payload on in the calling thread without taking a lock here, and the reader's
  // result is the caller's result.
  int32_t ReceivePayload(uint32_t uid, const uint8_t* payload, int32_t length, uint8_t payload_type,
                         uint32_t timestamp, uint16_t sequence_number) {
    return reader_.Read(uid, payload, length, payload_type, timestamp, sequence_number);
  }
  // The timestamp of what is heard now, from the sending module's books.
  void UpdatePlayoutTimestamp();
  // Packets for the external transport.
  int32_t SendPacket(int32_t channel, void* data, int32_t length);
  int32_t SendRTCPPacket(int32_t channel, const void* data, int32_t length);

  // AudioTransport, on the device threads.
  int32_t OnRecordedData(const void* samples, uint32_t samples_per_channel,
                         uint8_t bytes_per_sample, uint8_t channels, uint32_t sample_rate_hz,
                         uint32_t delay_ms, int32_t clock_drift, uint32_t current_mic_level,
                         bool key_pressed, uint32_t& new_mic_level) override;
  int32_t NeedMorePlayData(uint32_t samples_per_channel, uint8_t bytes_per_sample, uint8_t channels,
                           uint32_t sample_rate_hz, void* samples, uint32_t& samples_out) override;
  // Loopback samples are dropped. The 0 tells the device that they were accepted.
  int32_t OnLoopbackData(const void*, uint32_t, uint8_t, uint8_t, uint32_t) override { return 0; }

  // AudioDeviceObserver, on the process thread.
  void OnErrorIsReported(int32_t code) override;
  void OnWarningIsReported(int32_t code) override;
  void OnDeviceChange() override;
  void OnDataSourceChange(int32_t) override {}
  void OnReportsDone() override;

  // The coding module's callbacks, on the capture thread.
  int32_t SendData(int32_t frame_type, uint8_t payload_type, uint32_t timestamp,
                   const uint8_t* payload, uint16_t length,
                   const FragmentationHeader* fragmentation) override;
  // The encoding type is not used. The callback still answers 0, so the coding module sees no
  // failure.
  int32_t OnEncodingType(int16_t) override { return 0; }

 protected:
  // Constructor and destructor are protected, so the object is created and destroyed only through
  // a derived class, never by a plain delete from outside.
  ChEBaseImpl();
  ~ChEBaseImpl() override;

 private:
  // What the observer hears of a device's failure, once no lock is held.
  struct DeviceFailure {
    // Starts at 0, so a fresh record carries no error.
    int32_t error = 0;
    int32_t device_code = 0;  // goes out as an event of its own
    // Index 0 is the speaker and 1 the microphone. Both strings start empty, which names no
    // missing device.
    std::string missing[2];   // chosen speaker and microphone, whose place the default took
  };

  // Takes the caller's record, as the two Locked stops do, so that a failure met under a lock can
  // still be told after the lock is released.
  int32_t InitADM(DeviceFailure* failure);
  std::string PrepareDevice(SoundDirection* direction);
  std::string PrepareStart(SoundDirection* direction);
  void FollowProfile();
  void ChooseChannels();
  int32_t InitAPM();
  void InitFarEndProcessing();
  int32_t InitACM();
  void UndoInit();
  // TerminateTest ends here as well, after it has set was_tested_.
  int32_t TerminateInternal();
  int32_t StopPlayoutLocked(DeviceFailure* failure);
  int32_t StopSendLocked(DeviceFailure* failure);
  // Calls out to the observer, so it belongs after the locks have been released; the record must
  // be complete by then.
  void Report(const DeviceFailure& failure);
  void FollowDeviceChanges(SoundDirection* direction, int32_t next_change);

  HostObject<AudioEngineObserver> observer_;
  HostObject<Transport> external_transport_;
  HostObject<ChETransport> transport_;

  // Also owns the input level, which is cleared when a test playout stops, and the file behind
  // SetCaptureTestFile.
  CapturePath capture_;
  PayloadWriter writer_;
  PayloadReader reader_;
  // DeviceTests is only declared in this header, so the destructor has to be defined in a source
  // file that includes the full type; an inline one would not compile.
  std::unique_ptr<DeviceTests> tests_;
  // TerminateTest sets this without holding the API lock, so it has to be atomic.
  std::atomic<bool> was_tested_{false};  // the next Init follows a test of the devices

  // Each of these is atomic on its own, but not as a group: a thread that reads two of them can
  // see one old and one new value.
  std::atomic<bool> receiving_{false};
  std::atomic<bool> hold_send_{false};
  std::atomic<bool> hold_playout_{false};
  std::atomic<bool> mute_output_{false};
  std::atomic<uint32_t> playout_timestamp_{0};
  // Milliseconds in 16 bits, so the largest delay is 65535; 65600 would be stored as 64.
  std::atomic<uint16_t> playout_delay_ms_{0};
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_BASE_IMPL_H_
