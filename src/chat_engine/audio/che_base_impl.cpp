// Settings, registrations and the way of encoded frames to the transport.
#include "chat_engine/audio/che_base_impl.h"

#include <strings.h>

#include <cstring>

#include "chat_engine/audio/device_tests.h"
#include "chat_engine/audio/statistics_block.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// The host's numbers for streaming and fax are the coding module's, exchanged.
int32_t ExchangePlayoutMode(int32_t mode) {
  // Swapping 1 and 2 undoes itself and 0 and 3 stay put, so the same function serves the setter
  // and the getter: a host's 1 is stored as 2, and a stored 2 is read back as 1. A value outside 0
  // to 3 falls to 0 in either direction, so an unknown mode is not rejected here but treated as
  // mode 0.
  if (mode == 1) return 2;
  if (mode == 2) return 1;
  return mode == 3 ? 3 : 0;
}

}  // namespace

// DeviceTests is created in the body because it receives this and the jitter statistics: by then
// the base classes and all members have been initialized. capture_ is given the address of
// observer_, not a registered observer, so the host can register or remove one later without
// capture_ being rebuilt.
ChEBaseImpl::ChEBaseImpl() : capture_(this, &observer_), reader_(mixer(), near_end()) {
  tests_ = std::make_unique<DeviceTests>(this, &jitter_statistics());
}

// Termination runs in the destructor's body, before any member is destroyed, so capture_, reader_,
// writer_ and the callback holders still exist while it works.
ChEBaseImpl::~ChEBaseImpl() { TerminateInternal(); }

int32_t ChEBaseImpl::RegisterAudioEngineObserver(AudioEngineObserver* observer) {
  // The cast through uintptr_t to unsigned long long makes the argument match %llx whatever the
  // pointer size; a bare pointer would not fit that format.
  report().ApiCall("RegisterAudioEngineObserver(observer=0x%llx)",
                   static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(observer)));
  // When SetIfNone() returns false, a -1 goes to Check() with the registration error. Replacing an
  // observer therefore takes a deregistration first. The other three register methods follow the
  // same pattern.
  return report().Check(observer_.SetIfNone(observer) ? 0 : -1, kRegistrationState,
                        "RegisterAudioEngineObserver() observer already enabled");
}

int32_t ChEBaseImpl::DeRegisterAudioEngineObserver() {
  // Removing an observer that is not there is reported, yet the call still clears the slot and
  // returns 0, so a host may deregister twice without handling an error. The other deregister
  // methods do the same with a warning.
  if (!observer_.IsSet()) {
    report().Fail(kRegistrationState, "DeRegisterAudioEngineObserver() observer already disabled");
  }
  observer_.Set(nullptr);
  return 0;
}

int32_t ChEBaseImpl::registerJitterStatisticsCallBack(JitterStatisticsCallback* callback) {
  // The callback is held by the same jitter statistics object that the constructor hands to
  // DeviceTests, not by a member of its own.
  return report().Check(jitter_statistics().SetIfNone(callback) ? 0 : -1, kRegistrationState,
                        "registerJitterStatisticsCallBack() external transport already enabled");
}

int32_t ChEBaseImpl::deRegisterJitterStatisticsCallBack() {
  if (!jitter_statistics().IsSet()) {
    report().Warn(kRegistrationState,
                  "deRegisterJitterStatisticsCallBack() external transport already disabled");
  }
  jitter_statistics().Set(nullptr);
  return 0;
}

int32_t ChEBaseImpl::RegisterExternalTransport(Transport* transport) {
  // This transport serves SendPacket() and SendRTCPPacket(). Encoded frames leaving SendData() go
  // to the one set by RegisterChETransport(), so the two registrations are independent of each
  // other.
  return report().Check(external_transport_.SetIfNone(transport) ? 0 : -1, kRegistrationState,
                        "RegisterExternalTransport() external transport already enabled");
}

int32_t ChEBaseImpl::DeRegisterExternalTransport() {
  if (!external_transport_.IsSet()) {
    report().Warn(kRegistrationState,
                  "DeRegisterExternalTransport() external transport already disabled");
  }
  external_transport_.Set(nullptr);
  return 0;
}

int32_t ChEBaseImpl::RegisterChETransport(ChETransport* transport) {
  return report().Check(transport_.SetIfNone(transport) ? 0 : -1, kRegistrationState,
                        "RegisterChETransport() external transport already enabled");
}

int32_t ChEBaseImpl::DeRegisterChETransport() {
  if (!transport_.IsSet()) {
    report().Warn(kRegistrationState,
                  "DeRegisterChETransport() external transport already disabled");
  }
  transport_.Set(nullptr);
  return 0;
}

int32_t ChEBaseImpl::StartReceive() {
  if (!report().RequireInitialized("StartReceive()")) return -1;
  // Receiving is just a flag at this level: no device or mixer call is made here, and repeating
  // the call changes nothing.
  receiving_ = true;
  return 0;
}

int32_t ChEBaseImpl::StopReceive() {
  report().ApiCall("StopListen");
  if (!report().RequireInitialized("StopReceive()")) return -1;
  receiving_ = false;
  return 0;
}

int32_t ChEBaseImpl::QueryLoudspeakerStatus(int32_t* route) {
  // The lock is held over both the initialization check and the device query, so another holder of
  // api_lock() cannot come in between the two.
  std::lock_guard<CriticalSectionWrapper> guard(api_lock());
  if (!report().RequireInitialized("QueryLoudspeakerStatus()")) return -1;
  if (device()->QueryLoudspeakerStatus(route) != 0) {
    report().Error("QueryLoudspeakerStatus() failed to query playout");
    return -1;
  }
  // route is dereferenced only after the device reported success, and it must not be null by then.
  report().Info("QueryLoudspeakerStatus(route=%d)", *route);
  return 0;
}

int32_t ChEBaseImpl::SetDualChannelProcessing(bool enable) {
  if (!report().RequireInitialized("SetDualChannelProcessing()")) return -1;
  capture_.SetDualChannelProcessing(enable);
  report().Info("SetDualChannelProcessing(enabled=%d)", enable);
  return 0;
}

int32_t ChEBaseImpl::RewindCaptureTestFile() {
  capture_.test_file().Rewind();
  return 0;
}

int32_t ChEBaseImpl::GetVersion(char* text) {
  if (!text) {
    return report().Fail(kInvalidArgument, "GetVersion");
  }
  // __DATE__ and __TIME__ are filled in when this source file is compiled, so an incremental build
  // that leaves the file alone keeps the old stamp.
  const char version[] = "AudioEngine 4.1.0\nBuild: svn:1.0 " __DATE__ " " __TIME__
                         "\nExternal recording and playout build\n";
  static_assert(sizeof(version) < 180, "one trace line");
  // sizeof counts the terminating zero, so the copy is a complete C string. The method takes no
  // buffer size: the caller must supply room for the whole text, and the assertion above keeps
  // that under 180 bytes.
  memcpy(text, version, sizeof(version));
  report().Info("GetVersion() =>");
  report().Info(version);
  return 0;
}

int32_t ChEBaseImpl::SetOnHoldStatus(bool enable, int32_t mode) {
  if (!report().RequireInitialized("SetOnHoldStatus")) return -1;
  // Mode 0 addresses both directions, 1 playout alone and 2 sending alone. The direction not
  // addressed keeps its state, so holding with mode 2 and then with mode 1 leaves both on hold,
  // and releasing with mode 1 afterwards still leaves sending held. Any other mode changes nothing
  // and returns 0.
  if (mode == 0 || mode == 2) hold_send_ = enable;
  if (mode == 0 || mode == 1) hold_playout_ = enable;
  return 0;
}

int32_t ChEBaseImpl::GetOnHoldStatus(bool* enabled, int32_t* mode) {
  if (!report().RequireInitialized("GetOnHoldStatus")) return -1;
  const bool send = hold_send_, playout = hold_playout_;
  *enabled = send || playout;
  // The mode is rebuilt from the two flags with the setter's numbers: both held gives 0, sending
  // alone 2, playout alone 1. With nothing on hold *mode is left untouched, so the caller should
  // look at *enabled first.
  if (*enabled) *mode = send && playout ? 0 : (send ? 2 : 1);
  return 0;
}

int32_t ChEBaseImpl::StartRecapPlaying() {
  return report().Check(mixer()->StartRecapPlaying(), kCodingFailed,
                        "StartRecapPlaying() failed to set recap status");
}

int32_t ChEBaseImpl::StopRecapPlaying() {
  return report().Check(mixer()->StopRecapPlaying(), kCodingFailed,
                        "StopRecapPlaying() failed to set recap status");
}

int32_t ChEBaseImpl::SetBweEnable(bool enable) {
  return report().Check(mixer()->SetBweEnable(enable), kCodingFailed,
                        "SetBweEnable() failed to set BWE enable");
}

int32_t ChEBaseImpl::SetRecapFunctionEnable(int32_t interval_ms) {
  return report().Check(mixer()->SetRecapFunctionEnable(interval_ms), kCodingFailed,
                        "SetRecapFunctionEnable() failed to set recap enable");
}

int32_t ChEBaseImpl::SetVolumeReportEnable(int32_t interval_ms, int32_t smoothing) {
  // Smoothing is checked against 0 to 10 only for a positive interval; with zero or less, any
  // smoothing value passes on to the mixer.
  if (interval_ms > 0 && (smoothing < 0 || smoothing > 10)) {
    return report().Fail(kInvalidArgument, "SetVolumeReportEnable() invalid argument");
  }
  // The mixer goes first, and a failure there returns before capture_ is touched, so the capture
  // side keeps its former setting.
  if (report().Check(mixer()->SetVolumeReportEnable(interval_ms, smoothing), kMixerFailed,
                     "SetVolumeReportEnable() failed to set volume report enable") != 0) {
    return -1;
  }
  // The capture side gets the interval divided by 10, rounded down: 200 ms becomes 20 and 15 ms
  // becomes 1. Below 10 ms the division would give 0, so -1 is passed instead, as it is for zero
  // and negative intervals.
  capture_.SetLevelReport(interval_ms > 9 ? interval_ms / 10 : -1);
  return 0;
}

int32_t ChEBaseImpl::StartRenderFarendAudioFile(const char* file, int32_t loops, bool inject,
                                                bool replace) {
  const int32_t length_ms = mixer()->StartRenderFarendAudioFile(file, loops, inject, replace);
  // Success hands back the mixer's length in milliseconds, not a plain 0, so callers must test for
  // a negative value. A length of 0 still counts as success.
  return length_ms >= 0
             ? length_ms
             : report().Fail(kMixerFailed,
                             "StartRenderFarendAudioFile() failed to start the message mixing");
}

int32_t ChEBaseImpl::StopRenderFarendAudioFile() {
  return report().Check(mixer()->StopRenderFarendAudioFile(), kMixerFailed,
                        "StopRenderFarendAudioFile() failed to stop the message mixing");
}

int32_t ChEBaseImpl::PauseRenderFarendAudioFile(bool pause) {
  return report().Check(mixer()->PauseRenderFarendAudioFile(pause), kMixerFailed,
                        "PauseRenderFarendAudioFile() failed to pause the message mixing");
}

int32_t ChEBaseImpl::SetRenderFarendAudioFileMode(int32_t mode) {
  return report().Check(mixer()->SetRenderFarendAudioFileMode(mode), kMixerFailed,
                        "SetRenderFarendAudioFileMode() failed to config the message mixing");
}

int32_t ChEBaseImpl::SetRenderFarendAudioFileVolume(int32_t percent) {
  return report().Check(mixer()->SetRenderFarendAudioFileVolume(percent), kMixerFailed,
                        "SetRenderFarendAudioFileVolume() failed to set the message mixing volume");
}

int32_t ChEBaseImpl::EnableStereoPlayout(bool enable) {
  return report().Check(mixer()->EnableStereoPlayout(enable), kMixerFailed,
                        "EnableStereoPlayout() failed to enable the stereo playout");
}

int32_t ChEBaseImpl::SetFrameNumberAndInterleave(int32_t frames, int32_t interleave) {
  // These settings go to the writer that SendData() uses, so they govern how later encoded frames
  // are packed into payloads.
  return writer_.SetFrameNumberAndInterleave(frames, interleave);
}

int32_t ChEBaseImpl::SetJitterBufferPlayoutMode(int32_t mode) {
  // The call is traced before the initialization check, so a rejected attempt still shows up in
  // the trace with its argument.
  report().ApiCall("SetJitterBufferPlayoutMode(mode=%i)", mode);
  if (!report().RequireInitialized("SetJitterBufferPlayoutMode")) return -1;
  return report().Check(coding()->SetPlayoutMode(ExchangePlayoutMode(mode)), kCodingFailed,
                        "SetJitterBufferPlayoutMode() failed to set playout mode");
}

int32_t ChEBaseImpl::GetJitterBufferPlayoutMode(int32_t* mode) {
  if (!report().RequireInitialized("GetJitterBufferPlayoutMode")) return -1;
  *mode = ExchangePlayoutMode(coding()->PlayoutMode());
  report().Info("GetJitterBufferPlayoutMode() => mode=%u", static_cast<unsigned>(*mode));
  return 0;
}

int32_t ChEBaseImpl::SetJitterBufferMaximumPlayoutDelay(uint32_t uid, int32_t delay_ms) {
  report().ApiCall("SetJitterBufferMaximumPlayoutDelay(delay=%i ms)", delay_ms);
  if (!report().RequireInitialized("SetJitterBufferMaximumPlayoutDelay")) return -1;
  return report().Check(mixer()->SetMaximumPlayoutDelay(uid, delay_ms), kCodingFailed,
                        "SetJitterBufferMaximumPlayoutDelay() failed to set playout maximum delay");
}

int32_t ChEBaseImpl::SetJitterBufferMinimumPlayoutDelay(uint32_t uid, int32_t delay_ms) {
  report().ApiCall("SetJitterBufferMinimumPlayoutDelay(delay=%i ms)", delay_ms);
  if (!report().RequireInitialized("SetJitterBufferMinimumPlayoutDelay")) return -1;
  return report().Check(mixer()->SetMinimumPlayoutDelay(uid, delay_ms), kCodingFailed,
                        "SetJitterBufferMinimumPlayoutDelay() failed to set playout minimum delay");
}

int32_t ChEBaseImpl::SetAudioRouting(int32_t routing) {
  if (!report().RequireInitialized("SetAudioRouting")) return -1;
  return report().Check(mixer()->SetAudioRouting(routing), kCodingFailed,
                        "SetAudioRouting() failed to set routing mode to jitter buffer");
}

int32_t ChEBaseImpl::SetExternalJitterInfo(uint32_t uid, int32_t delay_ms, int32_t value) {
  report().ApiCall("SetExternalJitterInfo(uid=%u delay=%i ms)", uid, delay_ms);
  if (!report().RequireInitialized("SetExternalJitterInfo")) return -1;
  // Any non-negative mixer result is flattened to 0. Unlike the neighbouring setters, a failure is
  // returned without an error being reported here.
  return mixer()->SetExternalJitterInfo(uid, delay_ms, value) < 0 ? -1 : 0;
}

int32_t ChEBaseImpl::SuppressCaptureLevelReport(bool suppress) {
  capture_.SuppressLevelReport(suppress);
  return 0;
}

int32_t ChEBaseImpl::SetDtxMode(int32_t mode) {
  report().ApiCall("SetDtxMode(mode=%i)", mode);
  if (!report().RequireInitialized("SetDtxMode")) return -1;
  return report().Check(mixer()->SetDtxMode(mode), kCodingFailed,
                        "SetDtxMode() failed to set dtx mode");
}

int32_t ChEBaseImpl::SetMuteOutput(bool mute) {
  report().ApiCall("SetMuteOutput(mute=%d)", mute);
  mute_output_ = mute;
  return 0;
}

int32_t ChEBaseImpl::GetPlayerPlayoutTimestamp(uint32_t uid, uint32_t* timestamp) {
  mixer()->GetPlayoutTimestamp(uid, timestamp);
  return 0;
}

void ChEBaseImpl::UpdatePlayoutTimestamp() {
  uint32_t timestamp = 0;
  // Both reads must succeed before anything is stored. An early return leaves playout_timestamp_
  // and playout_delay_ms_ at their previous values, so the pair still comes from one update.
  if (coding()->PlayoutTimestamp(&timestamp) != 0) {
    report().Warning("UpdatePlayoutTimestamp() failed to read playout timestamp from the ACM");
    report().Fail(kValueNotAvailable, "UpdatePlayoutTimestamp() failed to retrieve timestamp");
    return;
  }
  uint16_t delay_ms = 0;
  if (device()->PlayoutDelay(&delay_ms) != 0) {
    report().Warning("UpdatePlayoutTimestamp() failed to read playout delay from the ADM");
    report().Fail(kValueNotAvailable, "UpdatePlayoutTimestamp() failed to retrieve playout delay");
    return;
  }
  int32_t rate = coding()->PlayoutFrequency();
  CodecInst codec;
  // If no receive codec can be read, the playout frequency stands as the timestamp rate. For G722,
  // sound at 16000 Hz would give 16 ticks per millisecond where its timestamps advance by 8,
  // doubling the correction below.
  if (coding()->ReceiveCodec(&codec) == 0) {
    // Their timestamps run at another rate than their sound.
    if (strcasecmp(codec.plname, "G722") == 0) rate = 8000;
    if (strcasecmp(codec.plname, "opus") == 0) rate = 48000;
  }
  // The device still holds delay_ms of sound, so what is being heard lies that far behind the
  // decoder's timestamp. With opus, a timestamp of 16000 and a delay of 50 ms give 16000 - 48 * 50
  // = 13600. The unsigned subtraction wraps modulo 2^32, as RTP timestamps do, so a small
  // timestamp needs no special case.
  playout_timestamp_ = timestamp - static_cast<uint32_t>(rate / 1000) * delay_ms;
  playout_delay_ms_ = delay_ms;
}

int32_t ChEBaseImpl::SendPacket(int32_t channel, void* data, int32_t length) {
  if (!external_transport_.IsSet()) {
    report().Error("SendPacket() failed to send RTP packet due to invalid transport object");
    return -1;
  }
  const int32_t sent = external_transport_.Call(-1, [&](Transport& transport) {
    return transport.SendPacket(channel, data, length, 3, -1, 0, 0, 0, 0);
  });
  // The transport's own non-negative result is passed through; every negative one is traced and
  // becomes -1.
  if (sent >= 0) return sent;
  report().DebugInfo("SendPacket() RTP transmission using external transport failed");
  return -1;
}

int32_t ChEBaseImpl::SendRTCPPacket(int32_t channel, const void* data, int32_t length) {
  const int32_t sent = external_transport_.Call(
      -1, [&](Transport& transport) { return transport.SendRTCPPacket(channel, data, length); });
  return sent < 0 ? -1 : sent;
}

int32_t ChEBaseImpl::OnRecordedData(const void* samples, uint32_t samples_per_channel, uint8_t,
                                    uint8_t channels, uint32_t sample_rate_hz, uint32_t delay_ms,
                                    int32_t clock_drift, uint32_t current_mic_level, bool,
                                    uint32_t& new_mic_level) {
  // Samples are read as 16-bit integers whatever the unnamed sample size argument says. The
  // microphone level to apply next travels back through the reference, while the return value is 0
  // regardless.
  new_mic_level =
      capture_.OnRecordedBlock(static_cast<const int16_t*>(samples), samples_per_channel, channels,
                               sample_rate_hz, delay_ms, clock_drift, current_mic_level);
  return 0;
}

int32_t ChEBaseImpl::NeedMorePlayData(uint32_t samples_per_channel, uint8_t bytes_per_sample,
                                      uint8_t channels, uint32_t sample_rate_hz, void* samples,
                                      uint32_t& samples_out) {
  // Cleared before mixing, so the device sees zero samples unless the mixer writes another count.
  samples_out = 0;
  const int64_t start_ms = TickTime::NowMs();
  const int32_t result = mixer()->MixPlayout(samples_per_channel, bytes_per_sample, channels,
                                             sample_rate_hz, samples, samples_out);
  AddToStatistic(&ChatEngineStats::playout_time_ms,
                 static_cast<int32_t>(TickTime::NowMs() - start_ms));
  // Muting comes after the mix, so the mixer still runs and consumes its input as usual, and
  // samples_out and the result stay those of the mix. Skipping the mix instead would let playout
  // fall behind while muted.
  if (mute_output_) memset(samples, 0, size_t{samples_per_channel} * bytes_per_sample);
  ++capture_.counters().playout_calls;
  return result;
}

int32_t ChEBaseImpl::SendData(int32_t frame_type, uint8_t payload_type, uint32_t timestamp,
                              const uint8_t* payload, uint16_t length,
                              const FragmentationHeader* fragmentation) {
  ++capture_.counters().framed;
  // Pause, keep-alive and empty frames are merely counted as silent; they go on to the writer like
  // any other frame.
  if (frame_type == kDtxPauseFrame || frame_type == kDtxKeepAliveFrame || length == 0) {
    ++capture_.counters().silent_frames;
  }
  // These readings are taken from the near-end processing at the moment of the call, so they
  // describe its latest state. Level and noise score are narrowed to one byte each, and any
  // positive howling state becomes true.
  const PayloadHeader header{
      .energy = static_cast<uint8_t>(near_end()->level_estimator()->block_level()),
      .is_howling = near_end()->exception_detection()->howling_state() > 0,
      .noise_score = static_cast<uint8_t>(near_end()->noise_suppression()->noise_score())};
  const EncodedFrame frame{frame_type, payload_type,  timestamp, payload,
                           length,     fragmentation, header};

  PayloadWriter::Payload packed;
  const int32_t written = writer_.Write(frame, &packed);
  // Zero means the writer has no payload to send for this call, which counts as success. A
  // positive result means packed is ready, and a negative one skips the transport and ends in the
  // failure path below.
  if (written == 0) return 0;
  const int32_t sent = written < 0 ? -1 : transport_.Call(0, [&packed](ChETransport& transport) {
    return transport.SendPacket(packed.data, static_cast<uint32_t>(packed.length),
                                packed.payload_type, packed.kind, packed.timestamp);
  });
  // The encoder's side learns only success or failure: a byte count from the transport becomes 0.
  // The 0 handed to Call() above would pass here as success, unlike the -1 used in SendPacket().
  if (sent >= 0) return 0;
  report().DebugInfo("SendPacket() RTP transmission using external transport failed");
  return -1;
}

}  // namespace OrvanRTC
