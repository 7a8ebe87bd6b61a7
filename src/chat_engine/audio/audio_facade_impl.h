// The host's call object: turns its requests into calls on the audio engine's interfaces, and
// brings packets, statistics and events back to the host.
#ifndef CHAT_ENGINE_AUDIO_AUDIO_FACADE_IMPL_H_
#define CHAT_ENGINE_AUDIO_AUDIO_FACADE_IMPL_H_

#include <atomic>
#include <cstdint>
#include <mutex>

#include "chat_engine/audio/audio_engine.h"
#include "chat_engine/audio/che_audio_processing.h"
#include "chat_engine/audio/che_base.h"
#include "chat_engine/audio/che_codec.h"
#include "chat_engine/audio/che_hardware.h"
#include "chat_engine/audio/che_network.h"
#include "chat_engine/audio/che_video_sync.h"
#include "chat_engine/audio/che_volume_control.h"
#include "chat_engine/audio_facade_control.h"
#include "common/host_object.h"

namespace OrvanRTC {

// The call lock encloses init, terminate, calls and device tests. Settings are atomics: they are
// stored at once and reach the engine now, or when the next call starts.
class AudioFacadeImpl final : public AudioFacadeControl,
                              private ChETransport,
                              private JitterStatisticsCallback,
                              private AudioEngineObserver {
 public:
  explicit AudioFacadeImpl(HostEventHandler* context) { event_handler_.Set(context); }
  ~AudioFacadeImpl() override { terminate(); }

  int32_t init() override;
  int32_t terminate() override;
  int32_t setTransport(HostAudioTransport* transport) override;
  int32_t clearTransport() override { return setTransport(nullptr); }
  int32_t receivePacket(uint32_t uid, const uint8_t* data, uint32_t length, uint8_t payload_type,
                        uint32_t timestamp, uint16_t sequence_number) override;
  int32_t setStatsObserver(HostStatsObserver* observer) override;
  int32_t clearStatsObserver() override { return setStatsObserver(nullptr); }
  int32_t setEventHandler(HostEventHandler* handler) override;
  int32_t clearEventHandler() override { return setEventHandler(nullptr); }
  int32_t startCall() override;
  int32_t stopCall() override;
  int32_t restart() override;
  int32_t initInStereo() override;
  bool isInCall() override { return in_call_; }
  bool isCallInterrupted() override { return interrupted_; }

  int32_t startPlaybackDeviceTest(const char* file) override;
  int32_t stopPlaybackDeviceTest() override;
  int32_t startRecordingDeviceTest(int32_t interval_ms) override;
  int32_t stopRecordingDeviceTest() override;
  int32_t startPlayoutIntro(const char* file, int32_t bit_rate) override;
  int32_t stopPlayoutIntro() override;
  int32_t startRecordIntro(const char* file, int32_t rate, int32_t duration) override;
  int32_t stopRecordIntro() override;

  int32_t getNumOfCodecs() override;
  int32_t getCodecDescription(int32_t index, char* text, int32_t size) override;
  int32_t setCodec(int32_t index) override;
  int32_t setCodecByName(const char* name) override;
  int32_t setFrameNumAndInterleave(int32_t frames, int32_t interleave) override;
  int32_t setREDStatus(bool enable) override;
  int32_t setDTXMode(int32_t mode) override;

  int32_t setEcMode(int32_t mode) override;
  int32_t setAudioRouting(int32_t route) override;
  int32_t setAGC(bool enable) override;
  int32_t setNS(bool enable) override;
  int32_t setBssStatus(bool enable) override;
  int32_t setBweStatus(bool enable) override;
  int32_t setTransientSuppression(bool enable) override;
  int32_t setListeningEnhancement(bool enable) override;
  int32_t setMicrophoneBoost(int32_t level) override;
  int32_t setMicSensitivity(int32_t value) override;
  int32_t setMuteStatus(bool mute) override;
  int32_t setMuteOutput(bool mute) override;
  int32_t setStereoRecording(bool enable) override;
  int32_t setStereoPlayout(bool enable) override;
  int32_t setVideoEnabled() override;
  ChEVideoSync* getVideoSync() override;

  int32_t startFileAsRecording(const char* file, int32_t loop_count) override;
  int32_t startFileAsPlayout(const char* file, int32_t cycles, bool inject, bool replace) override;
  int32_t stopFileAsPlayout() override;
  int32_t pauseFileAsPlayout(bool pause) override;
  int32_t setFileAsPlayoutReplace(int32_t replace) override;
  int32_t setFileAsPlayoutVolume(int32_t volume) override;
  int32_t startDebugRecording(const char* file) override;
  int32_t stopDebugRecording() override;
  int32_t startCallRecording(const char* file) override;
  int32_t stopCallRecording() override;
  int32_t startNearEndRecording(const char* file) override;
  int32_t startFarEndRecording(const char* file) override;
  int32_t stopNearEndRecording() override;
  int32_t stopFarEndRecording() override;

  int32_t getJitterBufferMaxMetric() override { return 15; }
  int32_t startRecapPlaying() override;
  int32_t setRecapInterval(int32_t interval_ms) override;
  int32_t setJitterBufferMaximumPlayoutDelay(int32_t delay_ms) override;
  int32_t setJitterBufferMinimumPlayoutDelay(int32_t delay_ms) override;
  int32_t setJitterBufferMaxPlayoutDelayWithUid(uint32_t uid, int32_t delay_ms) override;
  int32_t setJitterBufferMinPlayoutDelayWithUid(uint32_t uid, int32_t delay_ms) override;
  int32_t setExternalJitterInfo(uint32_t uid, int32_t jitter, bool video_received) override;
  int32_t getPlayoutTimestamp(uint32_t uid, uint32_t* timestamp) override;
  int32_t setVolumeReportEnable(int32_t interval_ms, int32_t smoothing) override;

  int32_t setAudioDeviceLayer(int32_t layer) override;
  int32_t getNumOfRecordingDevices(int32_t* count) override;
  int32_t getNumOfPlayoutDevices(int32_t* count) override;
  int32_t getRecordingDeviceName(int32_t index, char* name, char* id) override;
  int32_t getPlayoutDeviceName(int32_t index, char* name, char* id) override;
  int32_t getRecordingDeviceStatus(bool* available) override;
  int32_t getPlayoutDeviceStatus(bool* available) override;
  int32_t setRecordingDevice(const char* id) override;
  int32_t setRecordingDeviceByIndex(int32_t index) override;
  int32_t setPlayoutDevice(const char* id) override;
  int32_t setPlayoutDeviceByIndex(int32_t index) override;
  int32_t getCurrentRecordingDevice(char* id) override;
  int32_t getCurrentPlayoutDevice(char* id) override;
  int32_t setLoudspeakerStatus(bool enable) override;
  int32_t notifyRouting(int32_t route) override;
  int32_t setSpeakerVolume(int32_t volume) override;
  int32_t setMicrophoneVolume(int32_t volume) override;
  int32_t getSpeakerVolume(int32_t* volume) override;
  int32_t getMicrophoneVolume(int32_t* volume) override;
  int32_t setScaledSpeakerVolume(int32_t volume) override;
  int32_t setScaledMicVolume(int32_t volume) override;
  int32_t setExternalDevice(bool enable) override;
  int32_t doSetMode() override;

  int32_t selectApplicationMode() override;
  int32_t setApplicationSpecificMode(int32_t type) override;

  bool isMuted() const override { return muted_; }
  int32_t framesPerPacket() const override { return frames_per_packet_; }
  int32_t frameInterleave() const override { return frame_interleave_; }
  bool isRedOn() const override { return red_on_; }
  bool isAgcOn() const override { return agc_on_; }
  bool isNsOn() const override { return ns_on_; }
  bool isBssOn() const override { return bss_on_; }
  bool isSpeakerOn() const override { return speaker_on_; }

 private:
  enum class Test { kNone, kPlayout, kRecording, kIntroPlayout, kIntroRecording };

  // What the audio engine tells.
  int32_t SendPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t frame_kind,
                     uint32_t timestamp) override;
  int32_t OnReceptionReport(uint32_t uid, const ReceptionReport& report) override;
  int32_t OnPull(uint32_t uid, int64_t time_ms, int32_t reserved) override;
  int32_t OnRecapAvailability(const uint8_t* available, int32_t count) override;
  int32_t OnVolumes(const UserVolume* volumes, int32_t count, int32_t total) override;
  void OnDeviceEvent(int32_t code) override;
  void OnError(int32_t code) override;
  void OnWarning(int32_t code) override;
  void OnDeviceChange(const char* device_id, int32_t kind, int32_t state) override;
  void OnCallInterrupted(bool interrupted) override;
  void OnEvent(int32_t category, int32_t code) override;
  void OnRouteChange(int32_t route) override { setAudioRouting(route); }

  bool TakeInterfaces();
  void DropEngine();
  void ReadProcessingSwitches();
  bool StartEngine();
  void StopEngine();
  bool Sends() const;
  void LeaveAudience();  // which a mode chosen for this call had led into
  void ReadRoute();
  void ApplyEchoControl(int32_t magic_id, int32_t route_kind);
  bool BeginTest(Test test);
  void EndPlayoutTest();
  // Both answer -1 when the recorded introduction is not whole.
  int32_t EndRecordingTest();
  int32_t EndTests();
  int32_t FindCodec(const char* name, CodecInst* codec);
  int32_t StartRecording(int32_t (ChEAudioProcessing::*start)(const char*), const char* file,
                         const char* operation);

  std::recursive_mutex call_lock_;
  AudioEngine* engine_ = nullptr;
  // All of them exist, or none.
  ChEBase* base_ = nullptr;
  ChECodec* codec_ = nullptr;
  ChEAudioProcessing* processing_ = nullptr;
  ChEVolumeControl* volume_ = nullptr;
  ChEHardware* hardware_ = nullptr;
  ChENetwork* network_ = nullptr;
  ChEVideoSync* video_sync_ = nullptr;

  HostObject<HostAudioTransport> transport_;
  HostObject<HostStatsObserver> stats_observer_;
  HostObject<HostEventHandler> event_handler_;

  Test playout_test_ = Test::kNone;  // both under the call lock
  Test recording_test_ = Test::kNone;
  std::atomic<bool> in_call_{false};
  std::atomic<bool> interrupted_{false};
  std::atomic<bool> muted_{false};
  std::atomic<bool> receive_only_{false};  // like muted_: for this call, or the next one
  bool took_receive_mode_ = false;         // it was not in the profile; under the call lock
  std::atomic<int32_t> codec_index_{0};
  std::atomic<bool> red_on_{false};
  std::atomic<int32_t> frames_per_packet_{1};
  std::atomic<int32_t> frame_interleave_{0};
  std::atomic<int32_t> dtx_mode_{0};
  std::atomic<int32_t> ec_mode_{5};
  std::atomic<int32_t> route_{1};
  std::atomic<bool> agc_on_{false};
  std::atomic<bool> ns_on_{false};
  std::atomic<bool> bss_on_{false};
  std::atomic<bool> speaker_on_{false};
  std::atomic<int32_t> agc_gain_db_{0};  // for traces
  std::atomic<bool> stereo_playout_{false};
  std::atomic<bool> stereo_recording_{false};
  std::atomic<bool> video_enabled_{false};
  std::atomic<int32_t> received_packets_{0};
  std::atomic<int32_t> sent_packets_{0};
  std::atomic<uint16_t> sequence_number_{0};
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_AUDIO_FACADE_IMPL_H_
