// What each operation of the engine's interfaces answers, and which error it leaves, before and
// after the engine is initialised.
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "chat_engine/engine_parts.h"
#include "engine_profile/engine_profile.h"
#include "platform/sim_audio.h"
#include "whole_engine.h"

namespace OrvanRTC {
namespace {

// What one call must return together with the code LastError() must give straight afterwards. The
// two are checked separately because neither implies the other: a row such as {0, 8088} answers
// success yet leaves a code, while kRefused fails and leaves none.
struct Outcome {
  int32_t result;
  int32_t error;  // 0: none is set
};
// Covers the usual failure, a result of -1 with a code. A call that answers something else while
// leaving a code can't use it, so those rows spell out both numbers, as in {0, 8090}.
constexpr Outcome Error(int32_t error) { return {-1, error}; }
// Any result with no error set. The result may be negative too: Answer(-5) expects a failure that
// is told by its return value alone.
constexpr Outcome Answer(int32_t result) { return {result, 0}; }
// kRefused and kNotInitialised both return -1 and differ only in the code left behind, so swapping
// one for the other in a row changes what is tested even though the returned number stays the
// same.
constexpr Outcome kDone = Answer(0), kRefused = Answer(-1), kNotInitialised = Error(8026);

// One row of a table: the text shown on failure, the call itself, and what is expected in the pass
// before Init and in the pass after it. The call is a plain function pointer, which lets the
// tables be constexpr but means a row can't capture anything; whatever it writes to has to live at
// namespace scope.
struct Operation {
  const char* name;
  int32_t (*call)(WholeEngine& engine);
  Outcome before, after;
};
// Fills the first two members of a row, the text by stringizing and the call as a lambda without
// captures. The prefix "engine." lands only on the first token, so in codec->GetCodec(20, &codec)
// the first codec is the engine's member and the second is the variable below. Commas are fine
// inside a call's parentheses, also within braces there, but a bare comma outside them would split
// the macro argument.
#define CALL(operation) #operation, [](WholeEngine & engine) -> int32_t { return engine.operation; }

// Where answers go that the rows don't look at.
int32_t number, number2, number3, number4;
// These variables keep their values from row to row and table to table. Rows that turn an answer
// into a number therefore test the call's result first, as in "== 0 ? size : -1": the condition is
// evaluated before the variable is read, and a failed call yields -1 rather than a value left by
// an earlier row.
uint32_t size;
int64_t time_ms;
float real, real2;
bool flag, flag2;
// Besides receiving names and versions, text serves as the payload in the transport test further
// down, where its contents don't matter and at most 12 bytes are announced.
char text[1024], text2[kDeviceTextSize];
AgcConfig config;
CodecInst codec;

// Makes a send codec setting in which only the name, the packet size and the channel count vary,
// so each refused row in kCodec differs from the accepted L16 one in a single respect. At 16000 Hz
// the usual 160 samples are 10 ms, and 256000 is 16000 samples of 16 bits each.
CodecInst Codec(const char* name, int32_t samples, int32_t channels = 1) {
  CodecInst setting{108, {}, 16000, samples, channels, 256000};
  // The name is an array inside the struct, so it can't be initialised from a pointer and is
  // copied in afterwards. strcpy checks no length: a name passed here has to fit plname with its
  // terminating zero.
  strcpy(setting.plname, name);
  return setting;
}

// Rows run from top to bottom on one engine, so a getter depends on the setter above it:
// SetOnHoldStatus(true, 2) is read back as 10 * 1 + 2 = 12. Starting playout or sending twice in a
// row must succeed both times. Some operations work without Init and have the same outcome in both
// columns. Where 0 and 9 are tried as first argument of the jitter buffer delays, 0 is accepted
// and 9 leaves 10027.
constexpr Operation kBase[] = {
    {CALL(base->DeRegisterAudioEngineObserver()), {0, 8088}, {0, 8088}},
    {CALL(base->deRegisterJitterStatisticsCallBack()), {0, 8088}, {0, 8088}},
    {CALL(base->StartReceive()), kNotInitialised, kDone},
    {CALL(base->StopReceive()), kNotInitialised, kDone},
    {CALL(base->StartPlayout()), kNotInitialised, kDone},
    {CALL(base->StartPlayout()), kNotInitialised, kDone},
    {CALL(base->StopPlayout()), kNotInitialised, kDone},
    {CALL(base->StartSend()), kNotInitialised, kDone},
    {CALL(base->StartSend()), kNotInitialised, kDone},
    {CALL(base->StopSend()), kNotInitialised, kDone},
    {CALL(base->QueryLoudspeakerStatus(&number)), kNotInitialised, kRefused},
    {CALL(base->SetDualChannelProcessing(false)), kNotInitialised, kDone},
    {CALL(base->GetVersion(nullptr)), Error(8005), Error(8005)},
    {CALL(base->GetVersion(text)), kDone, kDone},
    {CALL(base->SetOnHoldStatus(true, 2)), kNotInitialised, kDone},
    {CALL(base->GetOnHoldStatus(&flag, &number) == 0 ? 10 * flag + number : -1), kNotInitialised,
     Answer(12)},
    {CALL(base->StartRecapPlaying()), kDone, kDone},
    {CALL(base->StopRecapPlaying()), kDone, kDone},
    {CALL(base->SetBweEnable(true)), kDone, kDone},
    {CALL(base->SetRecapFunctionEnable(0)), kDone, kDone},
    {CALL(base->SetVolumeReportEnable(200, 3)), kDone, kDone},
    {CALL(base->SetVolumeReportEnable(100, 11)), Error(8005), Error(8005)},
    {CALL(base->SetCaptureTestFile("nowhere.wav")), Answer(1), Answer(1)},
    {CALL(base->SetCaptureTestFile(nullptr)), kDone, kDone},
    {CALL(base->RewindCaptureTestFile()), kDone, kDone},
    {CALL(base->StartRenderFarendAudioFile("nowhere.wav", 1, false, false)), Error(10035),
     Error(10035)},
    {CALL(base->StopRenderFarendAudioFile()), kDone, kDone},
    {CALL(base->PauseRenderFarendAudioFile(true)), kDone, kDone},
    {CALL(base->SetRenderFarendAudioFileMode(1)), kDone, kDone},
    {CALL(base->SetRenderFarendAudioFileVolume(50)), kDone, kDone},
    {CALL(base->EnableStereoPlayout(false)), kDone, kDone},
    {CALL(base->SetFrameNumberAndInterleave(3, 1)), kDone, kDone},
    {CALL(base->SetFrameNumberAndInterleave(3, 3)), kRefused, kRefused},
    {CALL(base->SetJitterBufferPlayoutMode(2)), kNotInitialised, kDone},
    {CALL(base->GetJitterBufferPlayoutMode(&number) == 0 ? number : -1), kNotInitialised,
     Answer(2)},
    {CALL(base->SetJitterBufferMaximumPlayoutDelay(0, 500)), kNotInitialised, kDone},
    {CALL(base->SetJitterBufferMaximumPlayoutDelay(9, 500)), kNotInitialised, Error(10027)},
    {CALL(base->SetJitterBufferMinimumPlayoutDelay(0, 50)), kNotInitialised, kDone},
    {CALL(base->SetJitterBufferMinimumPlayoutDelay(9, 50)), kNotInitialised, Error(10027)},
    {CALL(base->SetAudioRouting(3)), kNotInitialised, kDone},
    {CALL(base->SetExternalJitterInfo(9, 50, 0)), kNotInitialised, kRefused},
    {CALL(base->SuppressCaptureLevelReport(false)), kDone, kDone},
    {CALL(base->SetDtxMode(0)), kNotInitialised, kDone},
    {CALL(base->SetMuteOutput(false)), kDone, kDone},
    {CALL(base->GetPlayerPlayoutTimestamp(9, &size)), kDone, kDone},
};

// Choosing a device before Init answers 0 but leaves 8090; after Init the same call leaves
// nothing. A literal 0 selects the integer overload and nullptr the text one, so both forms are
// covered. Layer 7 is accepted before Init, yet the layer reads back as 2 in both passes, and
// after Init any change tried here leaves 8112. The BuiltInAEC queries answer 0 before Init
// instead of -1, so there only the code 8026 tells "not initialised" from "no".
constexpr Operation kHardware[] = {
    {CALL(hardware->GetNumOfRecordingDevices(&number) == 0 ? number : -1), Answer(1), Answer(1)},
    {CALL(hardware->GetNumOfPlayoutDevices(&number) == 0 ? number : -1), Answer(1), Answer(1)},
    {CALL(hardware->GetRecordingDeviceName(0, text, nullptr)), kDone, kDone},
    {CALL(hardware->GetRecordingDeviceName(-1, text, text2)), kDone, kDone},
    {CALL(hardware->GetRecordingDeviceName(65536, text, text2)), Error(9013), Error(9013)},
    {CALL(hardware->GetRecordingDeviceName(0, nullptr, text2)), Error(8005), Error(8005)},
    {CALL(hardware->GetPlayoutDeviceName(0, text, text2)), kDone, kDone},
    {CALL(hardware->GetPlayoutDeviceName(0, nullptr, text2)), Error(8005), Error(8005)},
    {CALL(hardware->GetRecordingDeviceStatus(&flag) == 0 ? flag : -1), kNotInitialised, Answer(1)},
    {CALL(hardware->GetPlayoutDeviceStatus(&flag) == 0 ? flag : -1), kNotInitialised, Answer(1)},
    {CALL(hardware->SetRecordingDevice("sim-microphone", 2, false)), {0, 8090}, kDone},
    {CALL(hardware->SetRecordingDevice(nullptr, 2, false)), Error(8005), Error(8005)},
    {CALL(hardware->SetRecordingDevice(0, 2, false)), {0, 8090}, kDone},
    {CALL(hardware->SetRecordingDevice(-2, 2, false)), {0, 8090}, kDone},
    {CALL(hardware->SetRecordingDevice(65536, 2, false)), Error(10028), Error(10028)},
    {CALL(hardware->SetPlayoutDevice("sim-speakers")), {0, 8090}, kDone},
    {CALL(hardware->SetPlayoutDevice(nullptr)), Error(8005), Error(8005)},
    {CALL(hardware->SetPlayoutDevice(-1)), {0, 8090}, kDone},
    {CALL(hardware->SetPlayoutDevice(65536)), Error(8090), Error(8090)},
    {CALL(hardware->GetCurrentRecordingDevice(text)), kDone, kDone},
    {CALL(hardware->GetCurrentRecordingDevice(nullptr)), Error(8005), Error(8005)},
    {CALL(hardware->GetCurrentPlayoutDevice(text)), kDone, kDone},
    {CALL(hardware->GetCurrentPlayoutDevice(nullptr)), Error(8005), Error(8005)},
    {CALL(hardware->SetAudioDeviceLayer(3)), kRefused, Error(8112)},  // there is none
    {CALL(hardware->SetAudioDeviceLayer(7)), kDone, Error(8112)},
    {CALL(hardware->GetAudioDeviceLayer(&number) == 0 ? number : -1), Answer(2), Answer(2)},
    {CALL(hardware->ReservedHardwareOperation(1)), kDone, kDone},
    {CALL(hardware->UseExternalDevice(false)), kDone, kDone},
    {CALL(hardware->SetSpeakerVolume(200)), kDone, kDone},
    {CALL(hardware->GetSpeakerVolume(&size) == 0 ? size : -1), Answer(200), Answer(200)},
    {CALL(hardware->SetMicrophoneVolume(200)), kDone, kDone},
    {CALL(hardware->GetMicrophoneVolume(&size) == 0 ? size : -1), Answer(200), Answer(200)},
    {CALL(hardware->GetCPULoad(&number)), kNotInitialised, kDone},
    {CALL(hardware->ResetAudioDevice()), kNotInitialised, Error(8003)},
    {CALL(hardware->AudioDeviceControl(1, 2, 3)), kNotInitialised, Error(8003)},
    {CALL(hardware->NotifyLoudspeakerStatus(true)), kNotInitialised, kDone},
    {CALL(hardware->SetLoudspeakerStatus(true)), kNotInitialised, Error(8003)},
    {CALL(hardware->GetLoudspeakerStatus(&flag)), Error(8003), Error(8003)},
    {CALL(hardware->SetRecordingSampleRate(16000)), kNotInitialised, kRefused},
    {CALL(hardware->RecordingSampleRate(&size) == 0 ? size : -1), kNotInitialised, kDone},
    {CALL(hardware->SetPlayoutSampleRate(16000)), kNotInitialised, kRefused},
    {CALL(hardware->PlayoutSampleRate(&size) == 0 ? size : -1), kNotInitialised, kDone},
    {CALL(hardware->BuiltInAECIsAvailable()), {0, 8026}, kDone},
    {CALL(hardware->EnableBuiltInAEC(false)), kNotInitialised, kDone},
    {CALL(hardware->BuiltInAECIsEnabled()), {0, 8026}, kDone},
    {CALL(hardware->SetAudioMode(3)), kNotInitialised, kDone},
    {CALL(hardware->GetAudioMode()), kNotInitialised, kDone},
};

// Every row here needs Init. The refused 256 stands between the accepted value and its getter on
// purpose: reading 128, and 100 for the microphone, shows that a refused setting leaves the
// earlier one in place. For scaling and pan, an accepted range still ends in a refusal without a
// code, while 11 and 1.5 leave 8005, so the two kinds of failure stay distinguishable.
constexpr Operation kVolume[] = {
    {CALL(volume->SetSpeakerVolume(128)), kNotInitialised, kDone},
    {CALL(volume->SetSpeakerVolume(256)), kNotInitialised, Error(8005)},
    {CALL(volume->GetSpeakerVolume(&size) == 0 ? size : -1), kNotInitialised, Answer(128)},
    {CALL(volume->SetSystemOutputMute(true)), kNotInitialised, kDone},
    {CALL(volume->GetSystemOutputMute(&flag) == 0 ? flag : -1), kNotInitialised, Answer(1)},
    {CALL(volume->SetMicVolume(100)), kNotInitialised, kDone},
    {CALL(volume->SetMicVolume(256)), kNotInitialised, Error(8005)},
    {CALL(volume->GetMicVolume(&size) == 0 ? size : -1), kNotInitialised, Answer(100)},
    {CALL(volume->SetInputMute(true)), kNotInitialised, kDone},
    {CALL(volume->GetInputMute(&flag) == 0 ? flag : -1), kNotInitialised, Answer(1)},
    {CALL(volume->SetSystemInputMute(false)), kNotInitialised, kDone},
    {CALL(volume->GetSystemInputMute(&flag) == 0 ? flag : -1), kNotInitialised, Answer(0)},
    {CALL(volume->GetSpeechInputLevel(&size)), kNotInitialised, kDone},
    {CALL(volume->GetSpeechOutputLevel(&size)), kNotInitialised, kDone},
    {CALL(volume->GetSpeechInputLevelFullRange(&size)), kNotInitialised, kDone},
    {CALL(volume->GetSpeechOutputLevelFullRange(&size)), kNotInitialised, kRefused},
    {CALL(volume->SetChannelOutputVolumeScaling(1)), kNotInitialised, kRefused},
    {CALL(volume->SetChannelOutputVolumeScaling(11)), kNotInitialised, Error(8005)},
    {CALL(volume->GetChannelOutputVolumeScaling(&real)), kNotInitialised, kRefused},
    {CALL(volume->SetOutputVolumePan(0.5f, 0.5f)), kNotInitialised, kRefused},
    {CALL(volume->SetOutputVolumePan(1.5f, 0.5f)), kNotInitialised, Error(8005)},
    {CALL(volume->GetOutputVolumePan(&real, &real2)), kNotInitialised, kRefused},
};

// Indices run from 0 to 20 for the 21 codecs, so 21 is the first one refused. GetSendCodec comes
// once before any codec is set, where it leaves 8110, and once after, where it gives the 160
// samples just set; moving the rows would break both. SetSendCodec before Init fails without a
// code, unlike its neighbours with 8026. The VAD answer packs three values: 100 * 1 + 10 * 2 + 1 =
// 121.
constexpr Operation kCodec[] = {
    {CALL(codec->NumOfCodecs()), Answer(21), Answer(21)},
    {CALL(codec->GetCodec(20, &codec) == 0 ? codec.plfreq : -1), Answer(8000), Answer(8000)},
    {CALL(codec->GetCodec(21, &codec)), Error(8004), Error(8004)},
    {CALL(codec->GetSendCodec(&codec)), kNotInitialised, Error(8110)},
    {CALL(codec->SetSendCodec(Codec("L16", 160))), kRefused, kDone},
    {CALL(codec->GetSendCodec(&codec) == 0 ? codec.pacsize : -1), kNotInitialised, Answer(160)},
    {CALL(codec->SetSendCodec(Codec("L16", 960))), kRefused, Error(8005)},
    {CALL(codec->SetSendCodec(Codec("red", 160))), kRefused, Error(8005)},
    {CALL(codec->SetSendCodec(Codec("L16", 160, 3))), kRefused, Error(8005)},
    {CALL(codec->SetSendCodec(Codec("none", 160))), kRefused, Error(8005)},
    {CALL(codec->GetRecCodec(&codec)), kNotInitialised, Error(8111)},
    {CALL(codec->SetVADStatus(true, 2, true)), kNotInitialised, kDone},
    {CALL(codec->GetVADStatus(&flag, &number, &flag2) == 0 ? 100 * flag + 10 * number + flag2 : -1),
     kNotInitialised, Answer(121)},
    {CALL(codec->SetDtxMode(2)), kNotInitialised, kDone},
    {CALL(codec->SetREDStatus(true)), kDone, kDone},
    {CALL(codec->GetREDStatus(&flag)), Answer(1), Answer(1)},
};

// Large enough for the longest RTP length tried, 1293. The raw packet row that announces 65539
// bytes goes far past this array, so it relies on the length being refused before the payload is
// read.
constexpr uint8_t kPacket[1300] = {};  // its payload has no frames
// Lengths are tried on both sides of each limit: 12 bytes, the fixed RTP header, pass and 11
// don't; 4 bytes, the RTCP common header, pass and 3 don't; a raw packet passes with 3 and fails
// with 2. The null rows use a length that is otherwise accepted, so that 8005 can only come from
// the pointer. For user 9 most sync calls are refused without a code, but GetDelayEstimate still
// succeeds.
constexpr Operation kNetwork[] = {
    {CALL(network->DeRegisterChETransport()), {0, 8088}, {0, 8088}},
    {CALL(network->DeRegisterExternalTransport()), {0, 8088}, {0, 8088}},
    {CALL(network->ReceivedRTPPacket(kPacket, 12)), kNotInitialised, kDone},
    {CALL(network->ReceivedRTPPacket(kPacket, 11)), kNotInitialised, Error(8032)},
    {CALL(network->ReceivedRTPPacket(kPacket, 1293)), kNotInitialised, Error(8032)},
    {CALL(network->ReceivedRTPPacket(nullptr, 12)), kNotInitialised, Error(8005)},
    {CALL(network->ReceivedRTCPPacket(kPacket, 4)), kNotInitialised, {0, 9033}},  // nothing played
    {CALL(network->ReceivedRTCPPacket(kPacket, 3)), kNotInitialised, Error(8032)},
    {CALL(network->ReceivedRTCPPacket(nullptr, 4)), kNotInitialised, Error(8005)},
    {CALL(network->ReceivedRawPacket(1, kPacket, 3, 83, 0, 0)), kNotInitialised, Answer(1)},
    {CALL(network->ReceivedRawPacket(1, kPacket, 2, 83, 0, 0)), kNotInitialised, Error(8032)},
    {CALL(network->ReceivedRawPacket(1, kPacket, 65539, 83, 0, 0)), kNotInitialised, Error(8032)},
    {CALL(network->ReceivedRawPacket(1, nullptr, 3, 83, 0, 0)), kNotInitialised, Error(8005)},
    {CALL(sync->GetPlayoutBufferSize(&number) == 0 ? number : -1), kNotInitialised, kDone},
    {CALL(sync->SetMinimumPlayoutDelay(0, 100)), kNotInitialised, kDone},
    {CALL(sync->SetMinimumPlayoutDelay(9, 100)), kNotInitialised, kRefused},  // an unknown user
    {CALL(sync->SetInitialPlayoutDelay(9, 100)), kNotInitialised, kRefused},
    {CALL(sync->GetDelayEstimate(9, &number, &number2)), kNotInitialised, kDone},
    {CALL(sync->GetLeastRequiredDelayMS(9)), kNotInitialised, kRefused},
    {CALL(sync->SetInitTimestamp(9, 0)), kNotInitialised, kRefused},
    {CALL(sync->SetInitSequenceNumber(9, 0)), kNotInitialised, kRefused},
    {CALL(sync->GetPlayoutTimestamp(9, &size)), kNotInitialised, kRefused},
    {CALL(sync->GetNTP(9, &number, &number2)), kNotInitialised, kRefused},
    {CALL(sync->GetLeastRequiredDelayMS(9, &number)), kNotInitialised, kRefused},
    {CALL(sync->GetLastPacketTime(9, &time_ms)), kNotInitialised, kRefused},
};

// Getters that yield a flag and a mode pack them as 10 * flag + mode, so noise suppression on with
// mode 5 gives 15. The echo canceller rows form a sequence: metrics can be read in mode 3, leave
// 8097 once mode 4 is chosen, and switching off with mode 0 reads back as 10 * 0 + 4 = 4. For the
// far-end gain, 91 is refused between setting 8 and reading 8, which shows that a refused
// configuration isn't stored.
constexpr Operation kProcessing[] = {
    {CALL(processing->SetNsStatus(true, 5, 0)), kNotInitialised, kDone},
    {CALL(processing->GetNsStatus(&flag, &number) == 0 ? 10 * flag + number : -1), kNotInitialised,
     Answer(15)},
    {CALL(processing->SetBssStatus(true)), kNotInitialised, kDone},
    {CALL(processing->SetBssTargetAngle(90)), kNotInitialised, kDone},
    {CALL(processing->SetBssTargetAngle(181)), kNotInitialised, Error(8097)},
    {CALL(processing->SetBssMicrophoneSpacing(10)), kNotInitialised, kDone},
    {CALL(processing->SetBssMicrophoneSpacing(3)), kNotInitialised, Error(8097)},
    {CALL(processing->SetBssDoaTrackingStatus(true)), kNotInitialised, kDone},
    {CALL(processing->SetBssStatus(false)), kNotInitialised, kDone},
    {CALL(processing->GetBssStatus(&flag) == 0 ? flag : -1), kNotInitialised, kDone},
    {CALL(processing->SetDownlinkCompressionStatus(true)), kNotInitialised, kDone},
    {CALL(processing->SetNearendTransSuppStatus(true)), kNotInitialised, kDone},
    {CALL(processing->GetNearendTransSuppStatus(&flag) == 0 ? flag : -1), kNotInitialised,
     Answer(1)},
    {CALL(processing->SetAgcStatus(true, 1)), kNotInitialised, kDone},
    {CALL(processing->GetAgcStatus(&flag, &number) == 0 ? 10 * flag + number : -1), kNotInitialised,
     Answer(11)},
    {CALL(processing->SetAgcStatus(true, 9)), kNotInitialised, Error(8097)},
    {CALL(processing->SetAgcConfig({3, 9, true})), kNotInitialised, kDone},
    {CALL(processing->SetAgcConfig({32, 9, true})), kNotInitialised, Error(8097)},
    {CALL(processing->GetAgcConfig(&config) == 0 ? config.compression_gain_db : -1),
     kNotInitialised, Answer(9)},
    {CALL(processing->SetMicrophoneBoostLevel(1)), kNotInitialised, kDone},
    {CALL(processing->SetAPMMagicIDRouting(0, 1)), kDone, kDone},
    {CALL(processing->SetEcStatus(true, 7)), kNotInitialised, Error(8005)},
    {CALL(processing->SetEcStatus(true, 3)), kNotInitialised, kDone},
    {CALL(processing->GetEcStatus(&flag, &number) == 0 ? 10 * flag + number : -1), kNotInitialised,
     Answer(13)},
    {CALL(processing->SetEcMetricsStatus(true)), kNotInitialised, kDone},
    {CALL(processing->GetEcMetricsStatus(&flag) == 0 ? flag : -1), kNotInitialised, Answer(1)},
    {CALL(processing->GetEchoMetrics(&number, &number2, &number3, &number4)), kNotInitialised,
     kDone},
    {CALL(processing->GetEcDelayMetrics(&number, &number2)), kNotInitialised, kDone},
    {CALL(processing->SetEcStatus(true, 4)), kNotInitialised, kDone},
    {CALL(processing->GetEcStatus(&flag, &number) == 0 ? 10 * flag + number : -1), kNotInitialised,
     Answer(14)},
    {CALL(processing->GetEchoMetrics(&number, &number2, &number3, &number4)), kNotInitialised,
     Error(8097)},  // the desktop canceller is off now
    {CALL(processing->GetEcDelayMetrics(&number, &number2)), kNotInitialised, Error(8097)},
    {CALL(processing->SetEcStatus(false, 0)), kNotInitialised, kDone},
    {CALL(processing->GetEcStatus(&flag, &number) == 0 ? 10 * flag + number : -1), kNotInitialised,
     Answer(4)},  // off, and the choice stays
    {CALL(processing->SetAECMMode(3, true, 0)), kNotInitialised, kDone},
    {CALL(processing->SetAECMMode(9, true, 0)), kNotInitialised, Error(8097)},
    {CALL(processing->EnableDriftCompensation(true)), kNotInitialised, Error(8097)},
    {CALL(processing->DriftCompensationEnabled()), {0, 8026}, kDone},
    {CALL(processing->SetDelayOffsetMs(48)), kDone, kDone},
    {CALL(processing->DelayOffsetMs()), Answer(48), Answer(48)},
    {CALL(processing->SetAecDeviceParameters(0, 0, 0)), kDone, kDone},
    {CALL(processing->SetExceptionDetectionParameters(0, 1)), kDone, kDone},
    {CALL(processing->EnableNlp(true)), kDone, kDone},
    {CALL(processing->EnableAutoDelayOffset(true)), kDone, kDone},
    {CALL(processing->AutoDelayOffsetEnabled()), Answer(1), Answer(1)},
    {CALL(processing->EnableHighPassFilter(true)), kDone, kDone},
    {CALL(processing->IsHighPassFilterEnabled()), Answer(1), Answer(1)},
    {CALL(processing->SetFarendNsStatus(true, 6)), kNotInitialised, kDone},
    {CALL(processing->GetRxNsStatus(&flag, &number) == 0 ? 10 * flag + number : -1),
     kNotInitialised, Answer(16)},
    {CALL(processing->SetFarendAgcStatus(true, 2)), kNotInitialised, kDone},
    {CALL(processing->GetFarendAgcStatus(&flag, &number) == 0 ? 10 * flag + number : -1),
     kNotInitialised, Answer(12)},
    {CALL(processing->SetFarendAgcStatus(true, 9)), kNotInitialised, Error(8097)},
    {CALL(processing->SetFarendAgcConfig({3, 8, true})), kNotInitialised, kDone},
    {CALL(processing->SetFarendAgcConfig({3, 91, true})), kNotInitialised, Error(8097)},
    {CALL(processing->GetFarendAgcConfig(&config) == 0 ? config.compression_gain_db : -1),
     kNotInitialised, Answer(8)},
    {CALL(processing->RegisterFarendVadObserver(nullptr)), kRefused, kRefused},
    {CALL(processing->DeRegisterFarendVadObserver()), kRefused, kRefused},
    {CALL(processing->EnableVoiceDetection(true)), kNotInitialised, kDone},
    {CALL(processing->StartDebugRecording(nullptr)), kNotInitialised, Answer(-5)},
    {CALL(processing->StopDebugRecording()), kNotInitialised, kDone},
    {CALL(processing->StartCallRecording("x.mp3")), kNotInitialised, kRefused},
    {CALL(processing->StopCallRecording()), kNotInitialised, kDone},
    {CALL(processing->StartNearEndRecording("x.mp3")), kNotInitialised, kRefused},
    {CALL(processing->StopNearEndRecording()), kNotInitialised, kDone},
    {CALL(processing->StartFarEndRecording("x.mp3")), kNotInitialised, kRefused},
    {CALL(processing->StopFarEndRecording()), kNotInitialised, kDone},
    {CALL(processing->EnableNearEndMusicDetection(true)), kDone, kDone},
    {CALL(processing->IsNearEndMusicDetection()), Answer(1), Answer(1)},
    {CALL(processing->EnableNearEndExceptionDetection(true)), kDone, kDone},
    {CALL(processing->IsNearEndExceptionDetection()), Answer(1), Answer(1)},
    {CALL(processing->SetHowlingControl(false)), kDone, kDone},
    {CALL(processing->SetTypingDetectionStatus(true)), kNotInitialised, kDone},
    {CALL(processing->GetTypingDetectionStatus(&flag) == 0 ? flag : -1), kNotInitialised,
     Answer(1)},
    {CALL(processing->TimeSinceLastTyping(&number)), kNotInitialised, kRefused},
    {CALL(processing->SetTypingDetectionParameters(1, 2, 3, 4, 5)), kNotInitialised, kRefused},
    {CALL(processing->EnableStereoChannelSwapping(true)), kDone, kDone},
    {CALL(processing->IsStereoChannelSwappingEnabled()), Answer(0), Answer(0)},
};

// Runs one table twice on the same engine, first uninitialised and then initialised. Whatever the
// first pass managed to set is still there in the second, so a new row can affect the rows below
// it and also the whole table on its second run. The row count is deduced from the array.
template <size_t kCount>
void Check(const Operation (&operations)[kCount]) {
  // Set before the engine is built and for each table, so that every table starts from the same
  // profile whichever tests ran earlier.
  SetChatEngineProfile("{}");
  WholeEngine engine;
  // The order can't be turned round: nothing here takes an engine back to its state before Init.
  for (const bool initialised : {false, true}) {
    if (initialised) {
      // ASSERT_EQ leaves Check at once, since without a successful Init the second column would
      // fail row after row and hide the cause. It needs the enclosing function to return void.
      ASSERT_EQ(engine.base->Init(), 0);
    }
    for (const Operation& operation : operations) {
      // All rows share the two expectations below, so a failure would otherwise not say which
      // operation or which pass it belongs to.
      SCOPED_TRACE(std::string(operation.name) + (initialised ? "" : " before Init"));
      const Outcome& expected = initialised ? operation.after : operation.before;
      // The code of an earlier row would otherwise still be there. After SetOutputVolumePan(1.5f,
      // 0.5f) leaves 8005, for example, the getter that follows is expected to leave none.
      engine.impl->report().ClearError();
      // An expectation rather than an assertion, so one wrong row doesn't keep the remaining ones
      // from being checked.
      EXPECT_EQ(operation.call(engine), expected.result);
      // Read in a statement of its own after the call, because the code is only meaningful once
      // the operation has run.
      EXPECT_EQ(engine.base->LastError(), expected.error);
    }
  }
}

// Each table gets a test and with it an engine of its own, so rows depend on each other within a
// table but not across tables.
TEST(EngineInterfaces, Base) { Check(kBase); }
TEST(EngineInterfaces, Hardware) { Check(kHardware); }
TEST(EngineInterfaces, Volume) { Check(kVolume); }
TEST(EngineInterfaces, Codec) { Check(kCodec); }
TEST(EngineInterfaces, NetworkAndVideoSync) { Check(kNetwork); }
TEST(EngineInterfaces, Processing) { Check(kProcessing); }

// Plays the host's side of sending: it checks the arguments the engine hands over and returns
// chosen results, so the test below can see how the engine passes them on to its caller.
class NotingTransport final : public Transport {
 public:
  int32_t SendPacket(int32_t channel, void*, int32_t length, int32_t frame_type,
                     int32_t frame_number, int32_t, int32_t, int32_t, int32_t) override {
    // The channel is the one the test passes in. The frame type and frame number aren't among the
    // test's arguments, so 3 and -1 are values the engine itself has to supply for a plain RTP
    // packet.
    EXPECT_TRUE(channel == 5 && frame_type == 3 && frame_number == -1);
    // A length of 1 stands for a failing transport. The failure is -7 and not -1 so that the test
    // can tell a result that was translated from one that was merely handed through.
    return length == 1 ? -7 : length;
  }
  // Fails for any positive length, again with a number other than -1 for the 8 bytes sent below.
  int32_t SendRTCPPacket(int32_t, const void*, int32_t length) override { return -length; }
};

// Follows a packet from the engine to the host's transport and its result back. Init isn't called,
// so registering and sending through an external transport must work without it.
TEST(EngineInterfaces, RtpGoesToTheExternalTransport) {
  WholeEngine engine;
  NotingTransport transport;
  EXPECT_EQ(engine.impl->SendPacket(5, text, 12), -1) << "there is none";
  EXPECT_EQ(engine.network->SetExternalTransport(&transport), 0);
  // A second registration is refused even for the same object, and 8088 is left. The send that
  // follows shows that the first registration stays in force.
  EXPECT_EQ(engine.network->SetExternalTransport(&transport), -1);
  EXPECT_EQ(engine.base->LastError(), 8088);
  // With a transport in place the count it reports, 12, comes back unchanged.
  EXPECT_EQ(engine.impl->SendPacket(5, text, 12), 12);
  // The transport answers -7 here and the caller must see -1; the RTCP send below does the same
  // with -8.
  EXPECT_EQ(engine.impl->SendPacket(5, text, 1), -1);
  EXPECT_EQ(engine.impl->SendRTCPPacket(5, text, 8), -1);
}

// Checks which blocks of samples PushHostPcm takes, with no engine created.
TEST(EngineInterfaces, PcmOfTheHost) {
  // Room for the largest push in the table, 48001 samples for each of two channels, so that a
  // refused row never points past the end of the buffer.
  const std::vector<int16_t> samples(2 * 48001);
  // The first two rows are accepted: 10 ms of mono at 16000 Hz and a full second of stereo at
  // 48000 Hz. The refused ones mostly change one thing about these: a null pointer, a count of 0
  // or -1, one sample above 48000, or 0 and 3 channels, just outside the accepted 1 and 2.
  const struct {
    const int16_t* samples;
    int32_t count, rate, channels, result;
  } kPushes[] = {{samples.data(), 160, 16000, 1, 0},    {samples.data(), 48000, 48000, 2, 0},
                 {samples.data(), 110, 11025, 1, -1},   {nullptr, 160, 16000, 1, -1},
                 {samples.data(), 0, 16000, 1, -1},     {samples.data(), -1, 16000, 1, -1},
                 {samples.data(), 48001, 48000, 2, -1}, {samples.data(), 160, 16000, 0, -1},
                 {samples.data(), 160, 16000, 3, -1}};
  // The last argument stays 10 throughout, so the results depend only on the columns of the table.
  for (const auto& push : kPushes) {
    EXPECT_EQ(PushHostPcm(push.samples, push.count, push.rate, push.channels, 10), push.result)
        << push.count << " at " << push.rate;
  }
}

}  // namespace
}  // namespace OrvanRTC
