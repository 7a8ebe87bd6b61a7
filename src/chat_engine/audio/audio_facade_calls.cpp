// The facade's life, calls and device tests, and what goes between engine and host.
#include <algorithm>
#include <utility>

#include "chat_engine/audio/audio_facade_impl.h"
#include "chat_engine/audio/packet_assembler.h"
#include "chat_engine/audio/statistics_block.h"
#include "chat_engine/engine_parts.h"
#include "engine_profile/engine_profile.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace(kModuleChatEngine);
constexpr char kDefaultCodec[] = "DRIM";
constexpr int32_t kMostVolumes = 10;

template <typename Interface>
void Drop(Interface*& pointer) {
  if (pointer) pointer->Release();
  pointer = nullptr;
}

}  // namespace

AudioFacadeControl* CreateAudioFacade(HostEventHandler* context) {
  return new (std::nothrow) AudioFacadeImpl(context);
}

bool AudioFacadeImpl::TakeInterfaces() {
  base_ = ChEBase::GetInterface(engine_);
  codec_ = ChECodec::GetInterface(engine_);
  processing_ = ChEAudioProcessing::GetInterface(engine_);
  volume_ = ChEVolumeControl::GetInterface(engine_);
  hardware_ = ChEHardware::GetInterface(engine_);
  network_ = ChENetwork::GetInterface(engine_);
  video_sync_ = ChEVideoSync::GetInterface(engine_);
  return base_ && codec_ && processing_ && volume_ && hardware_ && network_ && video_sync_;
}

void AudioFacadeImpl::DropEngine() {
  Drop(codec_);
  Drop(processing_);
  Drop(volume_);
  Drop(hardware_);
  Drop(network_);
  Drop(video_sync_);
  Drop(base_);
  AudioEngine::Delete(engine_);
}

int32_t AudioFacadeImpl::init() {
  std::lock_guard<std::recursive_mutex> guard(call_lock_);
  if (engine_) return 0;
  engine_ = AudioEngine::Create();
  if (!engine_) return -1;
  if (!TakeInterfaces()) {
    DropEngine();
    return -1;
  }
  selectApplicationMode();
  const std::string codec = ProfileString("codec", kDefaultCodec);
  if (setCodecByName(codec.c_str()) != 0) {
    kTrace.Error("no codec '%s' as in the profile, the call keeps the default", codec.c_str());
    setCodecByName(kDefaultCodec);
  }
  base_->registerJitterStatisticsCallBack(this);
  base_->RegisterAudioEngineObserver(this);
  ReadProcessingSwitches();
  return base_->Init(stereo_recording_) == 0 ? 0 : -1;
}

int32_t AudioFacadeImpl::terminate() {
  std::lock_guard<std::recursive_mutex> guard(call_lock_);
  if (!engine_) return 0;
  stopCall();
  EndTests();
  base_->Terminate();
  base_->DeRegisterAudioEngineObserver();
  base_->deRegisterJitterStatisticsCallBack();
  DropEngine();
  // Everything but the host's objects begins anew.
  LeaveAudience();
  interrupted_ = muted_ = red_on_ = agc_on_ = ns_on_ = bss_on_ = false;
  speaker_on_ = stereo_playout_ = stereo_recording_ = video_enabled_ = false;
  codec_index_ = frame_interleave_ = dtx_mode_ = agc_gain_db_ = 0;
  received_packets_ = sent_packets_ = 0;
  sequence_number_ = 0;
  frames_per_packet_ = route_ = 1;
  ec_mode_ = 5;
  return 0;
}

ChEVideoSync* AudioFacadeImpl::getVideoSync() {
  std::lock_guard<std::recursive_mutex> guard(call_lock_);
  return engine_ ? ChEVideoSync::GetInterface(engine_) : nullptr;
}

int32_t AudioFacadeImpl::setTransport(HostAudioTransport* transport) {
  transport_.Set(transport);
  return 0;
}

int32_t AudioFacadeImpl::setStatsObserver(HostStatsObserver* observer) {
  stats_observer_.Set(observer);
  return 0;
}

int32_t AudioFacadeImpl::setEventHandler(HostEventHandler* handler) {
  event_handler_.Set(handler);
  return 0;
}

int32_t AudioFacadeImpl::startCall() {
  std::lock_guard<std::recursive_mutex> guard(call_lock_);
  if (!engine_ || in_call_) {
    kTrace.Error("startCall: %s", in_call_ ? "in a call already" : "audio engine not ready");
    return -1;
  }
  EndTests();
  return StartEngine() ? 0 : -1;
}

int32_t AudioFacadeImpl::restart() {
  std::lock_guard<std::recursive_mutex> guard(call_lock_);
  if (!engine_) return -1;
  StopEngine();
  return StartEngine() ? 0 : -1;
}

int32_t AudioFacadeImpl::initInStereo() {
  std::lock_guard<std::recursive_mutex> guard(call_lock_);
  stereo_recording_ = true;
  if (!engine_) return init();
  StopEngine();
  return base_->Init(stereo_recording_);
}

// A muted user and one who only listens stay what they are.
void AudioFacadeImpl::StopEngine() {
  const bool muted = muted_, receive_only = receive_only_;
  stopCall();
  muted_ = muted;
  if (receive_only) setApplicationSpecificMode(2);
  EndTests();
  base_->Terminate();
}

bool AudioFacadeImpl::StartEngine() {
  if (base_->Init(stereo_recording_) != 0) return false;
  hardware_->SetAudioMode(ProfileInt("audioMode", 3));
  CodecInst codec;
  if (codec_->GetCodec(codec_index_, &codec) != 0 || codec_->SetSendCodec(codec) != 0) return false;
  codec_->SetREDStatus(red_on_);
  network_->RegisterChETransport(this);
  if (base_->StartReceive() != 0 || base_->StartPlayout() != 0) return false;
  // Before the first block: gain control that is not wanted would turn the microphone up or down.
  // Off first, as it would go on with the gain of the last call.
  processing_->SetAgcStatus(false, 1);
  processing_->SetAgcStatus(ProfileBool("agcOn", true), 1);
  if (Sends() && base_->StartSend() != 0) {
    base_->StopSend();  // without a call nobody shall try it again
    return false;
  }
  in_call_ = true;
  base_->SuppressCaptureLevelReport(muted_);
  ReadRoute();
  return true;
}

void AudioFacadeImpl::ReadRoute() {
  int32_t route = 0;
  if (base_->QueryLoudspeakerStatus(&route) == 0) {
    route_ = route;
    speaker_on_ = route == 3;
  }
  setAudioRouting(route_);
  kTrace.Info("%s",
              ProfileBool("hwAPM", false) ? "HardwareSolution: true" : "HardwareSolution: false");
}

int32_t AudioFacadeImpl::stopCall() {
  std::lock_guard<std::recursive_mutex> guard(call_lock_);
  if (!engine_ || !in_call_) return -1;
  processing_->StopCallRecording();
  processing_->StopNearEndRecording();
  processing_->StopFarEndRecording();
  base_->StopRenderFarendAudioFile();
  base_->StopRecapPlaying();
  processing_->StopDebugRecording();
  base_->StopSend();
  base_->StopReceive();
  base_->StopPlayout();
  network_->DeRegisterChETransport();
  hardware_->SetAudioMode(0);
  in_call_ = false;
  // What was chosen in a call ends with it; what is chosen now holds in the next one.
  muted_ = false;
  LeaveAudience();
  return 0;
}

// Speaker and microphone can be tested side by side, each in one way at a time.
bool AudioFacadeImpl::BeginTest(Test test) {
  if (!engine_ || in_call_) {
    kTrace.Error("no device test %s", in_call_ ? "during a call" : "before InitAudio");
    return false;
  }
  const bool for_playout = test == Test::kPlayout || test == Test::kIntroPlayout;
  if (for_playout) {
    EndPlayoutTest();
  } else {
    EndRecordingTest();
  }
  if (base_->InitTestADM(for_playout) != 0) return false;
  (for_playout ? playout_test_ : recording_test_) = test;
  return true;
}

void AudioFacadeImpl::EndPlayoutTest() {
  const Test test = std::exchange(playout_test_, Test::kNone);
  if (test != Test::kNone) base_->StopTestPlayout(test == Test::kIntroPlayout);
}

int32_t AudioFacadeImpl::EndRecordingTest() {
  const Test test = std::exchange(recording_test_, Test::kNone);
  const int32_t result = test == Test::kIntroRecording ? base_->StopTestRecording() : 0;
  if (test != Test::kNone) base_->StopTestSend();
  return result;
}

// The end of one test gives both devices back.
int32_t AudioFacadeImpl::EndTests() {
  if (playout_test_ == Test::kNone && recording_test_ == Test::kNone) return 0;
  EndPlayoutTest();
  const int32_t result = EndRecordingTest();
  base_->TerminateTest();
  return result;
}

int32_t AudioFacadeImpl::startPlaybackDeviceTest(const char* file) {
  std::lock_guard<std::recursive_mutex> guard(call_lock_);
  return BeginTest(Test::kPlayout) ? base_->StartTestPlayout(file, -1) : -1;
}

int32_t AudioFacadeImpl::stopPlaybackDeviceTest() {
  std::lock_guard<std::recursive_mutex> guard(call_lock_);
  if (!engine_ || in_call_) return -1;
  const int32_t result = EndTests();
  // The test has ended the engine with itself; settings and news of devices need it.
  base_->Init(stereo_recording_);
  return result;
}

int32_t AudioFacadeImpl::startRecordingDeviceTest(int32_t interval_ms) {
  std::lock_guard<std::recursive_mutex> guard(call_lock_);
  return BeginTest(Test::kRecording) ? base_->StartTestSend(interval_ms) : -1;
}

int32_t AudioFacadeImpl::stopRecordingDeviceTest() { return stopPlaybackDeviceTest(); }

int32_t AudioFacadeImpl::startPlayoutIntro(const char* file, int32_t bit_rate) {
  std::lock_guard<std::recursive_mutex> guard(call_lock_);
  return BeginTest(Test::kIntroPlayout) ? base_->StartTestPlayout(file, bit_rate) : -1;
}

int32_t AudioFacadeImpl::stopPlayoutIntro() { return stopPlaybackDeviceTest(); }

int32_t AudioFacadeImpl::startRecordIntro(const char* file, int32_t rate, int32_t duration) {
  std::lock_guard<std::recursive_mutex> guard(call_lock_);
  if (!BeginTest(Test::kIntroRecording)) {
    kTrace.Error("AudioEngine startRecordIntro  failed, ret = %d", -1);
    return -1;
  }
  if (base_->StartTestRecording(file, rate, duration) != 0) return -1;
  return base_->StartTestSend(INT32_MAX);
}

int32_t AudioFacadeImpl::stopRecordIntro() { return stopPlaybackDeviceTest(); }

int32_t AudioFacadeImpl::receivePacket(uint32_t uid, const uint8_t* data, uint32_t length,
                                       uint8_t payload_type, uint32_t timestamp,
                                       uint16_t sequence_number) {
  SetStatistic(&ChatEngineStats::received_packets, received_packets_++);
  if (!network_) return -1;
  return network_->ReceivedRawPacket(uid, data, length, payload_type, timestamp, sequence_number);
}

int32_t AudioFacadeImpl::SendPacket(const uint8_t* data, uint32_t length, uint8_t payload_type,
                                    int32_t frame_kind, uint32_t timestamp) {
  if (video_sync_->rewind_requested.exchange(false)) base_->RewindCaptureTestFile();
  if (!transport_.IsSet()) return -1;
  SetStatistic(&ChatEngineStats::sent_packets, sent_packets_++);
  if (muted_) return 0;

  const bool marks_pauses = dtx_mode_ == 2;
  if (marks_pauses && frame_kind == kPauseKind) {
    data = nullptr;
    length = 0;
  }
  const bool is_silent = marks_pauses && (frame_kind == kPauseKind || frame_kind == kKeepAliveKind);
  // Silence and the second stream repeat the number of the packet before.
  if (!is_silent && !(payload_type & 0x80)) ++sequence_number_;
  const int32_t kind = !marks_pauses ? kSpeechKind : (is_silent ? kPauseKind : frame_kind);
  return transport_.Call(-1, [&](HostAudioTransport& transport) {
    return transport.SendAudioPacket(data, length, payload_type, kind, timestamp, sequence_number_);
  });
}

int32_t AudioFacadeImpl::OnReceptionReport(uint32_t uid, const ReceptionReport& report) {
  return stats_observer_.Call(
      -1, [&](HostStatsObserver& observer) { return observer.OnReceiveStats(uid, &report.host); });
}

int32_t AudioFacadeImpl::OnPull(uint32_t uid, int64_t time_ms, int32_t reserved) {
  return stats_observer_.Call(
      -1, [&](HostStatsObserver& observer) { return observer.OnPlayout(uid, time_ms, reserved); });
}

int32_t AudioFacadeImpl::OnRecapAvailability(const uint8_t* available, int32_t count) {
  return stats_observer_.Call(0, [&](HostStatsObserver& observer) {
    return observer.OnRecapAvailability(available, count);
  });
}

int32_t AudioFacadeImpl::OnVolumes(const UserVolume* volumes, int32_t count, int32_t total) {
  return stats_observer_.Call(0, [&](HostStatsObserver& observer) {
    return observer.OnVolumes(volumes, std::min(count, kMostVolumes), total);
  });
}

void AudioFacadeImpl::OnDeviceEvent(int32_t code) {
  event_handler_.Tell([=](HostEventHandler& handler) { handler.OnDeviceEvent(code); });
}

void AudioFacadeImpl::OnError(int32_t code) {
  event_handler_.Tell([=](HostEventHandler& handler) { handler.OnError(code); });
}

void AudioFacadeImpl::OnWarning(int32_t code) {
  event_handler_.Tell([=](HostEventHandler& handler) { handler.OnWarning(code); });
}

void AudioFacadeImpl::OnDeviceChange(const char* device_id, int32_t kind, int32_t state) {
  event_handler_.Tell(
      [=](HostEventHandler& handler) { handler.OnAudioDeviceChanged(device_id, kind, state); });
}

void AudioFacadeImpl::OnCallInterrupted(bool interrupted) {
  interrupted_ = interrupted;
  kTrace.Info("%s", interrupted ? "call is interrupted" : "call is uninterrupted");
}

void AudioFacadeImpl::OnEvent(int32_t category, int32_t code) {
  const uint32_t packed = static_cast<uint32_t>(category) << 24 | (code & 0xFFFFFF);
  event_handler_.Tell(
      [=](HostEventHandler& handler) { handler.OnEvent(static_cast<int32_t>(packed)); });
}

}  // namespace OrvanRTC
