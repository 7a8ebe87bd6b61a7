// An audio facade that notes its calls, for the tests of the parameter keys.
#ifndef TESTS_CHAT_ENGINE_NOTING_FACADE_H_
#define TESTS_CHAT_ENGINE_NOTING_FACADE_H_

#include <cstdio>
#include <sstream>
#include <string>
#include <vector>

#include "chat_engine/audio_facade_control.h"

namespace OrvanRTC {

class NotingFacade : public AudioFacadeControl {
 public:
  std::vector<std::string> calls;
  int32_t devices = 2;  // -1: the count fails

  std::string TakeCalls() {
    std::string joined;
    for (const std::string& call : calls) joined += call + ";";
    calls.clear();
    return joined;
  }

  // Name, then the parameters' types.
#define NOTE0(name) \
  int32_t name() override { return Note(#name); }
#define NOTE1(name, a) \
  int32_t name(a x) override { return Note(#name, x); }
#define NOTE2(name, a, b) \
  int32_t name(a x, b y) override { return Note(#name, x, y); }
#define NOTE3(name, a, b, c) \
  int32_t name(a x, b y, c z) override { return Note(#name, x, y, z); }
#define NOTE4(name, a, b, c, d) \
  int32_t name(a x, b y, c z, d w) override { return Note(#name, x, y, z, w); }

  NOTE0(init)
  NOTE0(terminate)
  int32_t setTransport(HostAudioTransport*) override { return Note("setTransport"); }
  NOTE0(clearTransport)
  int32_t receivePacket(uint32_t, const uint8_t*, uint32_t, uint8_t, uint32_t, uint16_t) override {
    return Note("receivePacket");
  }
  int32_t setStatsObserver(HostStatsObserver*) override { return Note("setStatsObserver"); }
  NOTE0(clearStatsObserver)
  int32_t setEventHandler(HostEventHandler*) override { return Note("setEventHandler"); }
  NOTE0(clearEventHandler)
  NOTE0(startCall)
  NOTE0(stopCall)
  bool isInCall() override { return false; }
  bool isCallInterrupted() override { return false; }
  NOTE1(startPlaybackDeviceTest, const char*)
  NOTE0(stopPlaybackDeviceTest)
  NOTE1(startRecordingDeviceTest, int32_t)
  NOTE0(stopRecordingDeviceTest)
  NOTE2(startFileAsRecording, const char*, int32_t)
  int32_t getNumOfCodecs() override { return 1; }
  int32_t getCodecDescription(int32_t, char* text, int32_t size) override {
    snprintf(text, static_cast<size_t>(size), "%s Freq:%d Rate:%d", "L16", 16000, 256000);
    return 0;
  }
  NOTE1(setCodec, int32_t)
  NOTE2(setFrameNumAndInterleave, int32_t, int32_t)
  NOTE1(setREDStatus, bool)
  NOTE1(setDTXMode, int32_t)
  NOTE1(setEcMode, int32_t)
  NOTE1(setAudioRouting, int32_t)
  NOTE1(setAGC, bool)
  NOTE1(setNS, bool)
  int32_t getJitterBufferMaxMetric() override { return 15; }
  NOTE1(startDebugRecording, const char*)
  NOTE0(stopDebugRecording)
  NOTE0(startRecapPlaying)
  NOTE1(setRecapInterval, int32_t)
  NOTE1(setJitterBufferMaximumPlayoutDelay, int32_t)
  NOTE1(setJitterBufferMinimumPlayoutDelay, int32_t)
  NOTE2(setJitterBufferMaxPlayoutDelayWithUid, uint32_t, int32_t)
  NOTE2(setJitterBufferMinPlayoutDelayWithUid, uint32_t, int32_t)
  NOTE1(setLoudspeakerStatus, bool)
  int32_t getPlayoutTimestamp(uint32_t, uint32_t*) override { return 1; }
  NOTE2(setVolumeReportEnable, int32_t, int32_t)
  NOTE1(startCallRecording, const char*)
  NOTE0(stopCallRecording)
  NOTE2(startPlayoutIntro, const char*, int32_t)
  NOTE0(stopPlayoutIntro)
  NOTE1(setMuteStatus, bool)
  NOTE1(setAudioDeviceLayer, int32_t)
  int32_t getNumOfRecordingDevices(int32_t* count) override { return Count(count); }
  int32_t getNumOfPlayoutDevices(int32_t* count) override { return Count(count); }
  int32_t getRecordingDeviceName(int32_t index, char* name, char* id) override {
    return Name(index, name, id, "mic");
  }
  int32_t getPlayoutDeviceName(int32_t index, char* name, char* id) override {
    return Name(index, name, id, "speaker");
  }
  int32_t getRecordingDeviceStatus(bool*) override { return 0; }
  int32_t getPlayoutDeviceStatus(bool*) override { return 0; }
  NOTE1(setRecordingDevice, const char*)
  NOTE1(setRecordingDeviceByIndex, int32_t)
  NOTE1(setPlayoutDevice, const char*)
  NOTE1(setPlayoutDeviceByIndex, int32_t)
  int32_t getCurrentRecordingDevice(char* id) override { return Name(0, nullptr, id, "mic"); }
  int32_t getCurrentPlayoutDevice(char* id) override { return Name(0, nullptr, id, "speaker"); }

  NOTE1(setStereoRecording, bool)
  NOTE1(setStereoPlayout, bool)
  NOTE0(setVideoEnabled)
  ChEVideoSync* getVideoSync() override { return nullptr; }
  NOTE1(setBssStatus, bool)
  NOTE1(setBweStatus, bool)
  NOTE1(setTransientSuppression, bool)
  NOTE1(setListeningEnhancement, bool)
  NOTE1(setMicrophoneBoost, int32_t)
  NOTE1(setMicSensitivity, int32_t)
  NOTE1(setMuteOutput, bool)
  NOTE3(setExternalJitterInfo, uint32_t, int32_t, bool)
  NOTE1(setSpeakerVolume, int32_t)
  NOTE1(setMicrophoneVolume, int32_t)
  int32_t getSpeakerVolume(int32_t* volume) override { return *volume = 77, 0; }
  int32_t getMicrophoneVolume(int32_t*) override { return -1; }
  NOTE1(setScaledSpeakerVolume, int32_t)
  NOTE1(setScaledMicVolume, int32_t)
  NOTE1(notifyRouting, int32_t)
  NOTE4(startFileAsPlayout, const char*, int32_t, bool, bool)
  NOTE0(stopFileAsPlayout)
  NOTE1(pauseFileAsPlayout, bool)
  NOTE1(setFileAsPlayoutReplace, int32_t)
  NOTE1(setFileAsPlayoutVolume, int32_t)
  NOTE1(startNearEndRecording, const char*)
  NOTE1(startFarEndRecording, const char*)
  NOTE0(stopNearEndRecording)
  NOTE0(stopFarEndRecording)
  NOTE3(startRecordIntro, const char*, int32_t, int32_t)
  NOTE0(stopRecordIntro)
  NOTE1(setCodecByName, const char*)
  NOTE0(selectApplicationMode)
  NOTE1(setApplicationSpecificMode, int32_t)
  NOTE1(setExternalDevice, bool)
  NOTE0(doSetMode)
  NOTE0(restart)
  NOTE0(initInStereo)
  bool isMuted() const override { return false; }
  int32_t framesPerPacket() const override { return 1; }
  int32_t frameInterleave() const override { return 0; }
  bool isRedOn() const override { return false; }
  bool isAgcOn() const override { return false; }
  bool isNsOn() const override { return false; }
  bool isBssOn() const override { return false; }
  bool isSpeakerOn() const override { return false; }

#undef NOTE0
#undef NOTE1
#undef NOTE2
#undef NOTE3
#undef NOTE4

 private:
  template <typename... Values>
  int32_t Note(const char* name, Values... values) {
    std::ostringstream call;
    call << name << std::boolalpha;
    ((call << " " << values), ...);
    calls.push_back(call.str());
    return 0;
  }
  int32_t Count(int32_t* count) const {
    *count = devices;
    return devices < 0 ? -1 : 0;
  }
  int32_t Name(int32_t index, char* name, char* id, const char* kind) const {
    if (index >= devices) return -1;
    if (name) snprintf(name, kAudioDeviceNameSize, "%s %d", kind, index);
    snprintf(id, kAudioDeviceNameSize, "%s-%d", kind, index);
    return 0;
  }
};

}  // namespace OrvanRTC

#endif  // TESTS_CHAT_ENGINE_NOTING_FACADE_H_
