// The audio and general keys.
#include "chat_engine/parameters/key_tables.h"
#include "chat_engine/parameters/parameter_helper.h"
#include "engine_profile/engine_profile.h"
#include "system_wrappers/tracer.h"

#include <mutex>
#include <string>

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace(kModuleChatEngine);

using Audio = AudioFacadeControl*;

std::mutex texts_lock;
std::string& ChannelName() {
  static std::string& text = *new std::string;
  return text;
}
std::string& RecordFolder() {
  static std::string& text = *new std::string;
  return text;
}

int32_t StoreText(std::string& text, const char* value) {
  std::lock_guard<std::mutex> guard(texts_lock);
  text = value ? value : "";
  return 0;
}

int32_t SelectAlternativeMode(Audio audio, bool) {
  SetProfile("extendedMode", true);
  if (audio) {
    audio->selectApplicationMode();
    audio->setCodecByName("DRIM");
  }
  kTrace.Warning("alternative mode is selected");
  return kNoSuchParameter;  // hosts know this answer
}

constexpr AudioKey<bool> kBoolKeys[] = {
    {"che.audio.recap.start_play", Accepts::kOnlyTrue,
     [](Audio audio, bool) { return audio->startRecapPlaying(); }},
    {"che.audio.stop_recording", Accepts::kOnlyTrue,
     [](Audio audio, bool) { return audio->stopCallRecording(); }},
    {"che.audio.stop_debug_recording", Accepts::kOnlyTrue,
     [](Audio audio, bool) { return audio->stopDebugRecording(); }},
    {"che.audio.stop_file_as_playout", Accepts::kOnlyTrue,
     [](Audio audio, bool) { return audio->stopFileAsPlayout(); }},
    {"che.audio.pause_file_as_playout", Accepts::kAny,
     [](Audio audio, bool value) { return audio->pauseFileAsPlayout(value); }},
    {"che.audio.set_file_as_playout_replace", Accepts::kAny,
     [](Audio audio, bool value) { return audio->setFileAsPlayoutReplace(value); }},
    {"che.audio.stop_record_intro", Accepts::kOnlyTrue,
     [](Audio audio, bool) { return audio->stopRecordIntro(); }},
    {"che.audio.stop_playout_intro", Accepts::kOnlyTrue,
     [](Audio audio, bool) { return audio->stopPlayoutIntro(); }},
    {"che.audio.test.stop_playback_device", Accepts::kOnlyTrue,
     [](Audio audio, bool) { return audio->stopPlaybackDeviceTest(); }},
    {"che.audio.test.stop_recording_device", Accepts::kOnlyTrue,
     [](Audio audio, bool) { return audio->stopRecordingDeviceTest(); }},
    {"che.audio.mute_me", Accepts::kAny,
     [](Audio audio, bool value) { return audio->setMuteStatus(value); }},
    {"che.audio.bss_status", Accepts::kAny,
     [](Audio audio, bool value) { return audio->setBssStatus(value); }},
    {"che.audio.stereo_recording", Accepts::kAny,
     [](Audio audio, bool value) { return audio->setStereoRecording(value); }},
    {"che.audio.bwe_status", Accepts::kAny,
     [](Audio audio, bool value) { return audio->setBweStatus(value); }},
    {"che.audio.transient_status", Accepts::kAny,
     [](Audio audio, bool value) { return audio->setTransientSuppression(value); }},
    {"che.audio.listening_enhancement", Accepts::kAny,
     [](Audio audio, bool value) { return audio->setListeningEnhancement(value); }},
    {"che.audio.mute_output", Accepts::kAny,
     [](Audio audio, bool value) { return audio->setMuteOutput(value); }},
    {"che.audio.postpone.setmode", Accepts::kAny,
     [](Audio, bool) {
       SetProfile("postponeAudioModeSetup", true);
       return 0;
     },
     Needs::kNothing},
    {"che.audio.do.setmode", Accepts::kAny, [](Audio audio, bool) { return audio->doSetMode(); }},
    {"che.audio.external_device", Accepts::kAny,
     [](Audio audio, bool value) { return audio->setExternalDevice(value); }},
    {"che.audio.restart", Accepts::kOnlyTrue, [](Audio audio, bool) { return audio->restart(); }},
    {"che.audio.alternative.mode", Accepts::kOnlyTrue, SelectAlternativeMode, Needs::kNothing},
};

constexpr AudioKey<int32_t> kIntKeys[] = {
    {"che.audio.output.routing", Accepts::kNotNegative,
     [](Audio audio, int32_t value) { return audio->setAudioRouting(value); }},
    {"che.audio.notify.routing", Accepts::kNotNegative,
     [](Audio audio, int32_t value) { return audio->notifyRouting(value); }},
    {"che.audio.input.volume", Accepts::kNotNegative,
     [](Audio audio, int32_t value) { return audio->setMicrophoneVolume(value); }},
    {"che.audio.output.volume", Accepts::kNotNegative,
     [](Audio audio, int32_t value) { return audio->setSpeakerVolume(value); }},
    {"che.audio.microphone.sensitivity", Accepts::kNotNegative,
     [](Audio audio, int32_t value) { return audio->setMicSensitivity(value); }},
    {"che.audio.microphone.boost", Accepts::kNotNegative,
     [](Audio audio, int32_t value) { return audio->setMicrophoneBoost(value); }},
    {"che.audio.recap.interval", Accepts::kNotNegative,
     [](Audio audio, int32_t value) { return audio->setRecapInterval(value); }},
    {"che.audio.test.start_recording_device", Accepts::kNotNegative,
     [](Audio audio, int32_t value) { return audio->startRecordingDeviceTest(value); }},
    // -1 keeps the other of the two values.
    {"che.audio.frame.number", Accepts::kNotNegative,
     [](Audio audio, int32_t value) { return audio->setFrameNumAndInterleave(value, -1); }},
    {"che.audio.interleave.number", Accepts::kNotNegative,
     [](Audio audio, int32_t value) { return audio->setFrameNumAndInterleave(-1, value); }},
    {"che.audio.set_file_as_playout_volume", Accepts::kNotNegative,
     [](Audio audio, int32_t value) { return audio->setFileAsPlayoutVolume(value); }},
};

constexpr AudioKey<const char*> kStringKeys[] = {
    {"che.channel_name", Accepts::kAny,
     [](Audio, const char* text) { return StoreText(ChannelName(), text); }, Needs::kNothing},
    {"che.record_folder", Accepts::kAny,
     [](Audio, const char* text) { return StoreText(RecordFolder(), text); }, Needs::kNothing},
    {"che.audio.codec.name", Accepts::kNotEmpty,
     [](Audio audio, const char* name) { return audio->setCodecByName(name); }},
    {"che.audio.start_recording", Accepts::kNotEmpty,
     [](Audio audio, const char* file) { return audio->startCallRecording(file); }},
    {"che.audio.test.start_playback_device", Accepts::kNotEmpty,
     [](Audio audio, const char* file) { return audio->startPlaybackDeviceTest(file); }},
    {"che.audio.set_playback_device", Accepts::kNotEmpty,
     [](Audio audio, const char* id) { return audio->setPlayoutDevice(id); }},
    {"che.audio.set_recording_device", Accepts::kNotEmpty,
     [](Audio audio, const char* id) { return audio->setRecordingDevice(id); }},
    {"che.audio.start_debug_recording", Accepts::kNotEmpty,
     [](Audio audio, const char* file) { return audio->startDebugRecording(file); }},
    {"che.audio.start_record_intro", Accepts::kNotEmpty,
     [](Audio audio, const char* file) { return audio->startRecordIntro(file, 8000, 1000); }},
    {"che.audio.start_playout_intro", Accepts::kNotEmpty,
     [](Audio audio, const char* file) { return audio->startPlayoutIntro(file, 48000); }},
    {"che.audio.start_file_as_playout", Accepts::kNotEmpty,
     [](Audio audio, const char* file) {
       return audio->startFileAsPlayout(file, -1, true, false);
     }},
    {"che.audio.start_file_as_record", Accepts::kNotEmpty,
     [](Audio audio, const char* file) { return audio->startFileAsRecording(file, -1); }},
};

int32_t ReportVolumes(Audio audio, JsonNode& value) {
  int32_t interval = value.GetInt("interval", -1);
  int32_t smooth = value.GetInt("smooth", -1);
  if (interval < 0 || smooth < 0 || smooth > 10) return kBadValue;
  return audio ? audio->setVolumeReportEnable(interval, smooth) : -1;
}

int32_t PlayFile(Audio audio, JsonNode& value) {
  const char* path = value.GetString("filePath", "");
  if (!*path) return kBadValue;
  if (!audio) return -1;
  return audio->startFileAsPlayout(path, value.GetInt("cycle", 1),
                                   !value.GetBool("loopback", false),
                                   value.GetBool("replace", false));
}

// These look at the value before they look for the facade.
constexpr AudioKey<JsonNode&> kObjectKeys[] = {
    {"che.audio.volume_indication", Accepts::kAny, ReportVolumes, Needs::kNothing},
    {"che.audio.start_file_as_playout", Accepts::kAny, PlayFile, Needs::kNothing},
    {"che.audio.start_file_as_record", Accepts::kAny,
     [](Audio audio, JsonNode& value) {
       return audio->startFileAsRecording(value.GetString("file", ""), value.GetInt("loop", 1));
     }},
};

}  // namespace

std::span<const AudioKey<bool>> AudioBoolKeys() { return kBoolKeys; }
std::span<const AudioKey<int32_t>> AudioIntKeys() { return kIntKeys; }
std::span<const AudioKey<const char*>> AudioStringKeys() { return kStringKeys; }
std::span<const AudioKey<JsonNode&>> AudioObjectKeys() { return kObjectKeys; }

}  // namespace OrvanRTC
