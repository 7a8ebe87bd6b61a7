// Every parameter key: what it accepts, what it calls, and its answer without its part.
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <span>
#include <string>

#include "chat_engine/engine_parts.h"
#include "chat_engine/parameters/key_tables.h"
#include "chat_engine/parameters/parameter_helper.h"
#include "engine_profile/engine_profile.h"
#include "noting_facade.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kAsNoted = INT32_MIN;

struct Row {
  const char* key;
  const char* value;    // as JSON: true, 7, "text" or {...}
  int32_t with_facade;  // the answer, and the calls it causes
  const char* calls;
  int32_t without;  // the answer before InitAudio
  // The answer of the real facade, where it is not that of the noting one. The rows run in their
  // order: the external device comes in, and the restart begins a call.
  int32_t real = kAsNoted;
};

constexpr int32_t kBad = kNoSuchParameter;
constexpr int32_t kNoVideo = kNoVideoEngine;

int32_t Set(ChatEngineParameterHelper helper, const std::string& key, const std::string& value) {
  if (value[0] == 't' || value[0] == 'f')
    return helper.setBoolParameter(key.c_str(), value[0] == 't');
  if (value[0] == '"') {
    return helper.setStringParameter(key.c_str(), value.substr(1, value.size() - 2).c_str());
  }
  if (value[0] == '{') return helper.setObjectParameter(key.c_str(), value.c_str());
  return helper.setIntParameter(key.c_str(), std::stoi(value));
}

const Row kRows[] = {
    {"che.audio.recap.start_play", "true", 0, "startRecapPlaying;", -1},
    {"che.audio.recap.start_play", "false", kBad, "", kBad},
    {"che.audio.stop_recording", "true", 0, "stopCallRecording;", -1},
    {"che.audio.stop_debug_recording", "true", 0, "stopDebugRecording;", -1},
    {"che.audio.stop_file_as_playout", "true", 0, "stopFileAsPlayout;", -1},
    {"che.audio.pause_file_as_playout", "false", 0, "pauseFileAsPlayout false;", -1},
    {"che.audio.set_file_as_playout_replace", "true", 0, "setFileAsPlayoutReplace 1;", -1},
    {"che.audio.stop_record_intro", "true", 0, "stopRecordIntro;", -1},
    {"che.audio.stop_playout_intro", "true", 0, "stopPlayoutIntro;", -1},
    {"che.audio.test.stop_playback_device", "true", 0, "stopPlaybackDeviceTest;", -1},
    {"che.audio.test.stop_recording_device", "true", 0, "stopRecordingDeviceTest;", -1},
    {"che.audio.mute_me", "true", 0, "setMuteStatus true;", -1},
    {"che.audio.bss_status", "false", 0, "setBssStatus false;", -1, -1},
    {"che.audio.stereo_recording", "true", 0, "setStereoRecording true;", -1},
    {"che.audio.bwe_status", "true", 0, "setBweStatus true;", -1},
    {"che.audio.transient_status", "true", 0, "setTransientSuppression true;", -1},
    {"che.audio.listening_enhancement", "true", 0, "setListeningEnhancement true;", -1},
    {"che.audio.mute_output", "true", 0, "setMuteOutput true;", -1},
    {"che.audio.postpone.setmode", "false", 0, "", 0},
    {"che.audio.do.setmode", "false", 0, "doSetMode;", -1},
    {"che.audio.external_device", "true", 0, "setExternalDevice true;", -1},
    {"che.audio.restart", "true", 0, "restart;", -1},
    {"che.audio.restart", "false", kBad, "", kBad},
    {"che.audio.alternative.mode", "true", kBad, "selectApplicationMode;setCodecByName DRIM;",
     kBad},
    {"che.audio.alternative.mode", "false", kBad, "", kBad},

    {"che.audio.output.routing", "3", 0, "setAudioRouting 3;", -1},
    {"che.audio.output.routing", "-1", kBad, "", kBad},
    {"che.audio.notify.routing", "3", 0, "notifyRouting 3;", -1},
    {"che.audio.input.volume", "9", 0, "setMicrophoneVolume 9;", -1, -1},
    {"che.audio.output.volume", "9", 0, "setSpeakerVolume 9;", -1},
    {"che.audio.output.volume", "-1", kBad, "", kBad},
    {"che.audio.microphone.sensitivity", "5", 0, "setMicSensitivity 5;", -1},
    {"che.audio.microphone.boost", "2", 0, "setMicrophoneBoost 2;", -1},
    {"che.audio.recap.interval", "100", 0, "setRecapInterval 100;", -1},
    {"che.audio.test.start_recording_device", "200", 0, "startRecordingDeviceTest 200;", -1, -1},
    {"che.audio.frame.number", "3", 0, "setFrameNumAndInterleave 3 -1;", -1},
    {"che.audio.interleave.number", "2", 0, "setFrameNumAndInterleave -1 2;", -1},
    {"che.universal.specific.mode", "2", kBad, "setApplicationSpecificMode 2;", kBad},
    {"che.audio.set_file_as_playout_volume", "80", 0, "setFileAsPlayoutVolume 80;", -1},

    {"che.channel_name", "\"\"", 0, "", 0},
    {"che.record_folder", "\"x\"", 0, "", 0},
    {"che.audio.codec.name", "\"L16\"", 0, "setCodecByName L16;", -1},
    {"che.audio.codec.name", "\"\"", kBad, "", kBad},
    {"che.audio.start_recording", "\"a.wav\"", 0, "startCallRecording a.wav;", -1, -1},
    {"che.audio.test.start_playback_device", "\"a\"", 0, "startPlaybackDeviceTest a;", -1, -1},
    {"che.audio.set_playback_device", "\"id\"", 0, "setPlayoutDevice id;", -1},
    {"che.audio.set_recording_device", "\"id\"", 0, "setRecordingDevice id;", -1},
    {"che.audio.start_debug_recording", "\"d\"", 0, "startDebugRecording d;", -1},
    {"che.audio.start_record_intro", "\"i\"", 0, "startRecordIntro i 8000 1000;", -1, -1},
    {"che.audio.start_playout_intro", "\"i\"", 0, "startPlayoutIntro i 48000;", -1, -1},
    {"che.audio.start_file_as_playout", "\"f\"", 0, "startFileAsPlayout f -1 true false;", -1, -1},
    {"che.audio.start_file_as_record", "\"f\"", 0, "startFileAsRecording f -1;", -1, 1},

    {"che.audio.volume_indication", R"({"interval":200,"smooth":3})", 0,
     "setVolumeReportEnable 200 3;", -1},
    {"che.audio.volume_indication", R"({"interval":200,"smooth":11})", kBad, "", kBad},
    {"che.audio.start_file_as_playout", R"({"filePath":"f","loopback":true,"cycle":2})", 0,
     "startFileAsPlayout f 2 false false;", -1, -1},
    {"che.audio.start_file_as_playout", R"({"cycle":2})", kBad, "", kBad},
    {"che.audio.start_file_as_record", R"({"file":"f"})", 0, "startFileAsRecording f 1;", -1, 1},
    {"che.profile", R"({"audioEngine":{}})", kBad, "selectApplicationMode;", kBad},

    {"che.video.local.capture", "true", kNoVideo, "", kNoVideo},
    {"che.video.stop_screen_capture", "false", kNoVideo, "", kNoVideo},
    {"che.video.local.render", "true", kNoVideo, "", kNoVideo},
    {"che.video.peer.stop_all_renders", "true", kNoVideo, "", kNoVideo},
    {"che.video.local.send", "true", kNoVideo, "", kNoVideo},
    {"che.video.stopVideoFile", "true", kNoVideo, "", kNoVideo},
    {"che.video.enableLocalViewMirror", "true", kNoVideo, "", kNoVideo},
    {"che.video.enableAutoVideoResize", "true", kNoVideo, "", kNoVideo},
    {"che.video.local.camera_index", "1", kNoVideo, "", kNoVideo},
    {"che.video.start_screen_capture", "0", kNoVideo, "", kNoVideo},
    {"che.video.local.max_bitrate", "1", kNoVideo, "", kNoVideo},
    {"che.video.capture.rotate", "90", kNoVideo, "", kNoVideo},
    {"che.video.render.rotate", "90", kNoVideo, "", kNoVideo},
    {"che.video.peer.stop_render", "5", kNoVideo, "", kNoVideo},
    {"che.video.window_share.window_id", "5", kNoVideo, "", kNoVideo},
    {"che.video.LogcatVideoQoS", "1", kNoVideo, "", kNoVideo},
    {"che.video.set_send_fec_level", "1", kNoVideo, "", kNoVideo},
    {"che.video.fec.mode", "1", kNoVideo, "", kNoVideo},
    {"che.video.layout.type", "1", kNoVideo, "", kNoVideo},
    {"che.video.live.default_min_delay", "199", kNoVideo, "", kNoVideo},
    {"che.video.set_screen_capture_window", "1", kNoVideo, "", kNoVideo},
    {"che.video.start_video_file", "\"f\"", kNoVideo, "", kNoVideo},
    {"che.video.local.camera_id", "\"\"", kNoVideo, "", kNoVideo},
    {"che.video.switch_view_by_uid", "{}", kNoVideo, "", kNoVideo},
    {"che.video.local.resolution", "{}", kNoVideo, "", kNoVideo},
    {"che.video.local.bitrate", "{}", kNoVideo, "", kNoVideo},
    {"che.video.peer.receive", "{}", kNoVideo, "", kNoVideo},
    {"che.video.render_mode", "{}", kNoVideo, "", kNoVideo},
    {"che.video.view_orientation", "{}", kNoVideo, "", kNoVideo},
    {"che.video.fec.mode", "{}", kNoVideo, "", kNoVideo},
    {"che.video.avsync", "{}", kNoVideo, "", kNoVideo},
    {"che.video.setstream", "{}", kNoVideo, "", kNoVideo},

    {"che.audio.mute_me", "1", kBad, "", kBad},  // a key of another type
    {"che.nothing", "true", kBad, "", kBad},
};

TEST(ParameterKeys, SetWhatTheyName) {
  for (const Row& row : kRows) {
    SCOPED_TRACE(std::string(row.key) + " = " + row.value);
    NotingFacade facade;
    EXPECT_EQ(Set({&facade, nullptr}, row.key, row.value), row.with_facade);
    EXPECT_EQ(facade.TakeCalls(), row.calls);
    EXPECT_EQ(Set({nullptr, nullptr}, row.key, row.value), row.without);
  }
  ChatEngineParameterHelper helper(nullptr, nullptr);
  EXPECT_EQ(helper.setInt64Parameter("che.audio.output.volume", 1), kBad);
  EXPECT_EQ(helper.setBoolParameter(nullptr, true), kBad);
  EXPECT_EQ(helper.setStringParameter("che.channel_name", nullptr), 0);
}

TEST(ParameterKeys, ReachTheRealFacade) {
  SetChatEngineProfile("{}");
  const auto folder = std::filesystem::temp_directory_path() / ("keys" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  std::filesystem::current_path(folder);  // recordings and dumps land here
  std::unique_ptr<AudioFacadeControl> facade(CreateAudioFacade(nullptr));
  ASSERT_EQ(facade->init(), 0);
  for (const Row& row : kRows) {
    EXPECT_EQ(Set({facade.get(), nullptr}, row.key, row.value),
              row.real == kAsNoted ? row.with_facade : row.real)
        << row.key << " = " << row.value;
  }
  facade->terminate();
  std::filesystem::current_path("/");
  std::filesystem::remove_all(folder);
}

TEST(ParameterKeys, AnswerQueries) {
  struct {
    const char *key, *argument, *answer;  // null: refused
  } rows[] = {
      {"che.audio.enum_playback", nullptr,
       R"([[0,"speaker-0","speaker 0"],[1,"speaker-1","speaker 1"]])"},
      {"che.audio.enum_recording", nullptr, R"([[0,"mic-0","mic 0"],[1,"mic-1","mic 1"]])"},
      {"che.audio.output.volume", nullptr, "77"},
      {"che.audio.input.volume", nullptr, "0"},
      {"che.audio.get_playback_device_count", nullptr, "2"},
      {"che.audio.get_recording_device_count", nullptr, "2"},
      {"che.audio.get_playback_device", nullptr, R"("speaker-0")"},
      {"che.audio.get_recording_device", nullptr, R"("mic-0")"},
      {"che.audio.get_playback_device_name", "[1]", R"([1,"speaker-1","speaker 1"])"},
      {"che.audio.get_playback_device_name", "1", nullptr},
      {"che.audio.get_recording_device_name", "[-1]", nullptr},
      {"che.audio.get_recording_device_name", "[2]", nullptr},
      {"che.video.local.enum_camera", nullptr, nullptr},
      {"che.video.local.get_camera_count", nullptr, nullptr},
      {"che.video.local.get_camera_id", nullptr, nullptr},
      {"che.video.local.get_camera_name", "[0]", nullptr},
      {"che.video.user.params", "4294967296", nullptr},
      {"che.nothing", nullptr, nullptr},
  };
  NotingFacade facade;
  ParameterResult* result = nullptr;
  for (const auto& row : rows) {
    SCOPED_TRACE(row.key);
    ParameterResult* before = result;
    int32_t code =
        ChatEngineParameterHelper(&facade, nullptr).getParameter(row.key, row.argument, &result);
    EXPECT_EQ(code, row.answer ? 0 : kBad);
    if (row.answer) {
      EXPECT_STREQ(result->CString(), row.answer);
      EXPECT_EQ(result->Length(), static_cast<int32_t>(strlen(row.answer)));
    } else {
      EXPECT_EQ(result, before);
    }
    ParameterResult* none = nullptr;
    EXPECT_EQ(
        ChatEngineParameterHelper(nullptr, nullptr).getParameter(row.key, row.argument, &none),
        kBad);
  }
  result->Release();
}

template <typename Row>
void ExpectListed(const std::string& table, std::span<const Row> rows) {
  for (const Row& row : rows) {
    EXPECT_NE(table.find('"' + std::string(row.name) + '"'), std::string::npos) << row.name;
  }
}

TEST(ParameterKeys, AllStandWhereHostsLookForThem) {
  std::ifstream file(PARAMETERS);
  const std::string table{std::istreambuf_iterator<char>(file), {}};
  ExpectListed(table, AudioBoolKeys());
  ExpectListed(table, AudioIntKeys());
  ExpectListed(table, AudioStringKeys());
  ExpectListed(table, AudioObjectKeys());
  ExpectListed(table, VideoBoolKeys());
  ExpectListed(table, VideoIntKeys());
  ExpectListed(table, VideoStringKeys());
  ExpectListed(table, VideoObjectKeys());
  ExpectListed(table, QueryKeys());
}

TEST(JsonForm, AppliesSettingsInTheirOrder) {
  NotingFacade facade;
  ChatEngineParameterHelper helper(&facade, nullptr);
  // The members stand in reverse here; the order of the calls does not follow the text.
  EXPECT_EQ(helper.setParameters(R"({"audioEngine":{
      "jitterInfo":{"jitter":3,"uid":4294967295,"videoReceived":true},
      "recordingDevice":"mic","playoutDevice":1,
      "stopPlayRecording":true,"playRecordingFile":"p","recordBitrate":24000,
      "stopIntroRecord":true,"disableListenEnhancement":true,"enableListenEnhancement":true,
      "stopFarendRecording":true,"farendRecordingFile":"f","stopNearendRecording":true,
      "nearendRecordingFile":"n","stopCallRecording":true,"callRecordingFile":"c",
      "stopMicrophoneTest":true,"startMicrophoneTest":9,"stopSpeakerTest":true,
      "speakerTestFile":"s","volumeSmoothFactor":3,"enableVolumeReport":200,
      "enableRecapFunction":5,"startRecapPlay":true,"stopRecording":true,"recordingFile":"r",
      "micVolume":2,"speakerVolume":1,"audioOutputRouting":4,"speakerOn":true,"micSensitivity":5,
      "disableStereoPlayout":true,"enableStereoPlayout":true,"disableStereoMic":true,
      "enableStereoMic":true,"bssOn":true,"transientOff":true,"transientOn":true,"bweOff":true,
      "bweOn":true,"nsOn":true,"agcOn":true,"aecType":3,"codecREDStatus":true,
      "codecInterleaveNum":1,"codecFrameNum":2,"codecIndex":7,"muteStatus":true}})"),
            0);
  EXPECT_EQ(facade.TakeCalls(),
            "setMuteStatus true;setCodec 7;setFrameNumAndInterleave 2 1;setREDStatus true;"
            "setEcMode 3;setAGC true;setNS true;setBweStatus true;setBweStatus false;"
            "setTransientSuppression true;setTransientSuppression false;setBssStatus true;"
            "setStereoRecording true;setStereoRecording false;setStereoPlayout true;"
            "setStereoPlayout false;setMicSensitivity 5;setLoudspeakerStatus true;"
            "setAudioRouting 3;setAudioRouting 4;setScaledSpeakerVolume 1;setScaledMicVolume 2;"
            "startDebugRecording r;stopDebugRecording;startRecapPlaying;setRecapInterval 5;"
            "setVolumeReportEnable 200 3;startPlaybackDeviceTest s;stopPlaybackDeviceTest;"
            "startRecordingDeviceTest 9;stopRecordingDeviceTest;startCallRecording c;"
            "stopCallRecording;startNearEndRecording n;stopNearEndRecording;"
            "startFarEndRecording f;stopFarEndRecording;setListeningEnhancement true;"
            "setListeningEnhancement false;stopRecordIntro;startPlayoutIntro p 24000;"
            "stopPlayoutIntro;setPlayoutDeviceByIndex 1;setRecordingDevice mic;"
            "setExternalJitterInfo 4294967295 3 true;");

  // Present values change nothing, and "codec" ends the call.
  EXPECT_EQ(helper.setParameters(R"({"audioEngine":{"muteStatus":false,"codecFrameNum":1,
      "codec":{"name":"L16"},"jitterInfo":{"jitter":3,"uid":1}}})"),
            0);
  EXPECT_EQ(facade.TakeCalls(), "setCodecByName L16;");
  EXPECT_EQ(helper.setParameters(nullptr), -1);
  EXPECT_EQ(helper.setParameters(R"({"audioEngine":[]})"), -1);
  EXPECT_EQ(ChatEngineParameterHelper(nullptr, nullptr).setParameters(R"({"audioEngine":{}})"), -1);
}

TEST(JsonForm, AnswersWhatItCanRead) {
  NotingFacade facade;
  ChatEngineParameterHelper helper(&facade, nullptr);
  const char* query = R"({"audioEngine":["codecCount","muteStatus","codecs","nothing",7,[1,2],
                         ["playoutDeviceName",1],["recordingDeviceName",9],"recordingDeviceCount"]})";
  const std::string answer =
      R"({"audioEngine":{"codecCount":1,"muteStatus":false,"codecs":["L16 Freq:16000 Rate:256000"],)"
      R"("playoutDeviceName":[1,"speaker-1","speaker 1"],"recordingDeviceCount":2}})";
  char buffer[400] = "untouched";
  int32_t length = 0;
  EXPECT_EQ(helper.getParameters(query, buffer, &length), 0);
  EXPECT_EQ(length, static_cast<int32_t>(answer.size()) + 1);
  EXPECT_STREQ(buffer, "untouched");
  EXPECT_EQ(helper.getParameters(query, buffer, &length), 0);
  EXPECT_EQ(buffer, answer);

  EXPECT_EQ(helper.getParameters(R"({"audioEngine":{}})", buffer, &length), -1);
  EXPECT_EQ(length, 0);
  length = 5;
  EXPECT_EQ(helper.getParameters(R"({"audioEngine":[{"video":{}}]})", buffer, &length),
            kNoVideoEngine);
}

}  // namespace
}  // namespace OrvanRTC
