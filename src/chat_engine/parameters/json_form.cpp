// The older form of the parameters: one document {"audioEngine": ...} with many settings, applied
// in a fixed order.
#include <cjson/cJSON.h>

#include <cstring>
#include <string>

#include "chat_engine/parameters/key_tables.h"
#include "chat_engine/parameters/parameter_helper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace(kModuleChatEngine);

// Small readers for "only when present" settings.
int32_t NotNegative(const JsonNode& node, const char* name) { return node.GetInt(name, -1); }
bool IsTrue(const JsonNode& node, const char* name) { return node.GetBool(name, false); }

const char* Text(const JsonNode& node, const char* name) {
  const char* text = node.GetString(name, nullptr);
  return text && *text ? text : nullptr;
}

bool Differs(const JsonNode& node, const char* name, bool current) {
  return node.GetBool(name, current) != current;
}

void SelectDevice(const JsonNode& section, const char* name, AudioFacadeControl* audio,
                  int32_t (AudioFacade::*by_index)(int32_t),
                  int32_t (AudioFacade::*by_id)(const char*)) {
  if (int32_t index = NotNegative(section, name); index >= 0) {
    (audio->*by_index)(index);
  } else if (const char* id = Text(section, name)) {
    (audio->*by_id)(id);
  }
}

void SetProcessing(const JsonNode& section, AudioFacadeControl* audio) {
  if (int32_t type = NotNegative(section, "aecType"); type >= 0) audio->setEcMode(type);
  if (Differs(section, "agcOn", audio->isAgcOn())) audio->setAGC(!audio->isAgcOn());
  if (Differs(section, "nsOn", audio->isNsOn())) audio->setNS(!audio->isNsOn());
  if (IsTrue(section, "bweOn")) audio->setBweStatus(true);
  if (IsTrue(section, "bweOff")) audio->setBweStatus(false);
  if (IsTrue(section, "transientOn")) audio->setTransientSuppression(true);
  if (IsTrue(section, "transientOff")) audio->setTransientSuppression(false);
  if (Differs(section, "bssOn", audio->isBssOn())) audio->setBssStatus(!audio->isBssOn());
  if (IsTrue(section, "enableStereoMic")) audio->setStereoRecording(true);
  if (IsTrue(section, "disableStereoMic")) audio->setStereoRecording(false);
  if (IsTrue(section, "enableStereoPlayout")) audio->setStereoPlayout(true);
  if (IsTrue(section, "disableStereoPlayout")) audio->setStereoPlayout(false);
  if (int32_t value = NotNegative(section, "micSensitivity"); value >= 0) {
    audio->setMicSensitivity(value);
  }
}

void SetRoutingAndVolumes(const JsonNode& section, AudioFacadeControl* audio) {
  if (Differs(section, "speakerOn", audio->isSpeakerOn())) {
    const bool on = !audio->isSpeakerOn();
    audio->setLoudspeakerStatus(on);
    audio->setAudioRouting(on ? 3 : 1);
  }
  if (int32_t route = NotNegative(section, "audioOutputRouting"); route >= 0) {
    audio->setAudioRouting(route);
  }
  if (int32_t volume = NotNegative(section, "speakerVolume"); volume >= 0) {
    audio->setScaledSpeakerVolume(volume);
  }
  if (int32_t volume = NotNegative(section, "micVolume"); volume >= 0) {
    audio->setScaledMicVolume(volume);
  }
}

void SetTestsAndRecordings(const JsonNode& section, AudioFacadeControl* audio) {
  if (const char* file = Text(section, "speakerTestFile")) audio->startPlaybackDeviceTest(file);
  if (IsTrue(section, "stopSpeakerTest")) audio->stopPlaybackDeviceTest();
  if (int32_t interval = NotNegative(section, "startMicrophoneTest"); interval >= 0) {
    audio->startRecordingDeviceTest(interval);
  }
  if (IsTrue(section, "stopMicrophoneTest")) audio->stopRecordingDeviceTest();
  if (const char* file = Text(section, "callRecordingFile")) audio->startCallRecording(file);
  if (IsTrue(section, "stopCallRecording")) audio->stopCallRecording();
  if (const char* file = Text(section, "nearendRecordingFile")) audio->startNearEndRecording(file);
  if (IsTrue(section, "stopNearendRecording")) audio->stopNearEndRecording();
  if (const char* file = Text(section, "farendRecordingFile")) audio->startFarEndRecording(file);
  if (IsTrue(section, "stopFarendRecording")) audio->stopFarEndRecording();
  if (IsTrue(section, "enableListenEnhancement")) audio->setListeningEnhancement(true);
  if (IsTrue(section, "disableListenEnhancement")) audio->setListeningEnhancement(false);
  if (IsTrue(section, "stopIntroRecord")) audio->stopRecordIntro();
  if (const char* file = Text(section, "playRecordingFile")) {
    audio->startPlayoutIntro(file, section.GetInt("recordBitrate", -1));
  }
  if (IsTrue(section, "stopPlayRecording")) audio->stopPlayoutIntro();
}

// One named value; null when it cannot be read.
cJSON* NamedValue(AudioFacadeControl* audio, const char* name) {
  if (strcmp(name, "jitterBufferMaxMetric") == 0) {
    return cJSON_CreateNumber(audio->getJitterBufferMaxMetric());
  }
  if (strcmp(name, "codecCount") == 0) return cJSON_CreateNumber(audio->getNumOfCodecs());
  if (strcmp(name, "muteStatus") == 0) return cJSON_CreateBool(audio->isMuted());
  if (strcmp(name, "playoutDevices") == 0) return ListPlayoutDevices(audio);
  if (strcmp(name, "recordingDevices") == 0) return ListRecordingDevices(audio);
  int32_t count = 0;
  if (strcmp(name, "playoutDeviceCount") == 0) {
    return audio->getNumOfPlayoutDevices(&count) == 0 ? cJSON_CreateNumber(count) : nullptr;
  }
  if (strcmp(name, "recordingDeviceCount") == 0) {
    return audio->getNumOfRecordingDevices(&count) == 0 ? cJSON_CreateNumber(count) : nullptr;
  }
  if (strcmp(name, "codecs") != 0 || audio->getNumOfCodecs() <= 0) return nullptr;
  cJSON* codecs = cJSON_CreateArray();
  for (int32_t i = 0; i < audio->getNumOfCodecs(); ++i) {
    char text[256] = {};
    audio->getCodecDescription(i, text, sizeof(text));
    cJSON_AddItemToArray(codecs, cJSON_CreateString(text));
  }
  return codecs;
}

}  // namespace

int32_t ChatEngineParameterHelper::setParameters(const char* json) {
  JsonNode document(json);
  JsonNode section = document.GetObject("audioEngine", false);
  if (!section.IsValid()) {
    kTrace.Info("setParameters(): Invalid parameters");
    return -1;
  }
  kTrace.ApiCall("setParameters(): being called");
  JsonNode video = section.GetObject("video", false);
  if (video.IsValid() && video_) SetVideoSection(video);
  if (!audio_) {
    kTrace.Error("setParameters(): audio engine not ready");
    return -1;
  }
  SetAudioSection(section);
  if (JsonNode codec = section.GetObject("codec", false); codec.IsValid()) {
    return audio_->setCodecByName(codec.GetString("name", ""));
  }
  if (JsonNode info = section.GetObject("jitterInfo", false); info.IsValid()) {
    const int32_t jitter = info.GetInt("jitter", -1);
    const int64_t uid = info.GetInt64("uid", -1);
    if (jitter >= 0 && uid >= 0) {
      audio_->setExternalJitterInfo(static_cast<uint32_t>(uid), jitter,
                                    info.GetBool("videoReceived", false));
    }
  }
  return 0;
}

void ChatEngineParameterHelper::SetAudioSection(JsonNode& section) {
  if (Differs(section, "muteStatus", audio_->isMuted())) audio_->setMuteStatus(!audio_->isMuted());
  if (int32_t index = NotNegative(section, "codecIndex"); index >= 0) audio_->setCodec(index);
  const int32_t frames = section.GetInt("codecFrameNum", audio_->framesPerPacket());
  const int32_t interleave = section.GetInt("codecInterleaveNum", audio_->frameInterleave());
  if (frames != audio_->framesPerPacket() || interleave != audio_->frameInterleave()) {
    audio_->setFrameNumAndInterleave(frames, interleave);
  }
  if (Differs(section, "codecREDStatus", audio_->isRedOn())) {
    audio_->setREDStatus(!audio_->isRedOn());
  }
  SetProcessing(section, audio_);
  SetRoutingAndVolumes(section, audio_);
  if (const char* file = Text(section, "recordingFile")) audio_->startDebugRecording(file);
  if (const char* file = Text(section, "logFile")) Trace::SetTraceFile(file, 0);
  if (IsTrue(section, "stopRecording")) audio_->stopDebugRecording();
  if (IsTrue(section, "startRecapPlay")) audio_->startRecapPlaying();
  if (int32_t interval = NotNegative(section, "enableRecapFunction"); interval >= 0) {
    audio_->setRecapInterval(interval);
  }
  const int32_t report = NotNegative(section, "enableVolumeReport");
  const int32_t smooth = NotNegative(section, "volumeSmoothFactor");
  if (report >= 0 && smooth >= 0 && smooth <= 10) audio_->setVolumeReportEnable(report, smooth);
  SetTestsAndRecordings(section, audio_);
  SelectDevice(section, "playoutDevice", audio_, &AudioFacade::setPlayoutDeviceByIndex,
               &AudioFacade::setPlayoutDevice);
  SelectDevice(section, "recordingDevice", audio_, &AudioFacade::setRecordingDeviceByIndex,
               &AudioFacade::setRecordingDevice);
}

void ChatEngineParameterHelper::SetVideoSection(JsonNode& section) {
  int32_t first, second;
  uint32_t uid;
  bool enable;
  if (section.TryGetInt("videoRotate", &first) && section.TryGetInt("devRotate", &second)) {
    kTrace.DebugInfo("ChatEngineParameterHelper::setVideoRotateCapturedFrames %d", first);
    video_->setVideoRotation(first, second);
  }
  if (section.TryGetInt("cameraIndex", &first)) {
    kTrace.Info("ChatEngineParameterHelper::setCameraIndex %d", first);
    video_->setCaptureDevice(first);
  }
  if (section.TryGetInt("width", &first) && section.TryGetInt("height", &second)) {
    kTrace.Info("ChatEngineParameterHelper::setResolution %d * %d", first, second);
    video_->setCodecResolution(first, second);
  }
  JsonNode rates = section.GetObject("setVideoBitrate", false);
  if (rates.TryGetInt("bitrate", &first) && rates.TryGetInt("frameRate", &second)) {
    kTrace.Info("ChatEngineParameterHelper::setVideoBitrate %d * %d", first, second);
    video_->setMaxVideoBitrate(first);
    video_->setCodecRates(first, second);
  }
  if (section.TryGetBool("enableRemoteVideoByUid", &enable) && section.TryGetUInt("uid", &uid)) {
    video_->EnableRemoteVideo(uid, enable);
  }
  if (section.Has("stopAllRemoteVideo")) video_->stopRemoteRender();
  if (section.Has("switchViewByUid")) {
    const uint32_t uid1 = static_cast<uint32_t>(section.GetInt64("first", 0));
    const uint32_t uid2 = static_cast<uint32_t>(section.GetInt64("second", 0));
    kTrace.Info("ChatEngineParameterHelper::switchViewByUid %u %u", uid1, uid2);
    if (uid1 != uid2) video_->SwitchViewByUid(uid1, uid2);
  }
  if (section.TryGetBool("enableLocal", &enable)) {
    if (enable) video_->EnableLocalVideoCapture(true);
    video_->enableLocalVideoRender(enable);
    if (!enable) video_->EnableLocalVideoCapture(false);
  }
  if (section.TryGetBool("enableLocalVideoCapture", &enable)) {
    video_->EnableLocalVideoCapture(enable);
  }
  if (section.TryGetBool("enableLocalVideoRender", &enable)) video_->enableLocalVideoRender(enable);
  if (section.TryGetBool("enableLocalVideoSend", &enable)) video_->enableLocalVideoSend(enable);
  if (const char* file = Text(section, "startVideoFile")) video_->startVideoFile(file);
  if (IsTrue(section, "stopVideoFile")) video_->stopVideoFile();
  if (int32_t seconds = NotNegative(section, "startLogcatVideoQoS"); seconds >= 0) {
    video_->setQoSLogPeriod(seconds);
  }
  if (IsTrue(section, "stopLogcatVideoQoS")) video_->setQoSLogPeriod(-1);
  if (section.TryGetUInt("stopRemoteVideoByUid", &uid)) video_->stopRemoteVideo(uid);
  JsonNode mode = section.GetObject("setRenderMode", false);
  if (mode.TryGetInt("renderMode", &first) && mode.TryGetUInt("uid", &uid)) {
    video_->setRenderMode(uid, first);
  }
  if (section.GetObject("setMaxVideoBitrate", false).TryGetInt("maxVideoBitrate", &first)) {
    video_->setMaxVideoBitrate(first);
  }
  if (section.GetObject("setSendFecLevel", false).TryGetInt("sendFecLevel", &first)) {
    video_->setSendFecLevel(first);
  }
  JsonNode size = section.GetObject("setVideoCodecResolution", false);
  if (size.TryGetInt("videoCodecWidth", &first) && size.TryGetInt("videoCodecHeight", &second)) {
    video_->setCodecResolution(first, second);
  }
  JsonNode view = section.GetObject("setViewOrientation", false);
  if (view.TryGetInt("viewOrientation", &first) && view.TryGetUInt("uid", &uid)) {
    video_->setViewOrientation(uid, first);
  }
  JsonNode camera = section.GetObject("setCameraParameter", false);
  if (JsonNode member = camera.FirstChild(); member.IsValid()) {
    video_->setCameraParameter(member.Name(), camera.GetString(member.Name(), ""));
  }
}

int32_t ChatEngineParameterHelper::getParameters(const char* json, char* buffer, int32_t* length) {
  if (!json || !length) return -1;
  JsonNode document(json);
  JsonNode names = document.GetArray("audioEngine");
  if (!names.IsValid()) {
    *length = 0;
    kTrace.Info("getParameters(): Invalid parameters");
    return -1;
  }
  if (JsonNode video = names.FirstChild().GetObject("video", false); video.IsValid()) {
    return GetVideoSection(video, length);
  }
  cJSON* result = cJSON_CreateObject();
  const int count = audio_ ? INT32_MAX : 0;  // nothing is known without a facade
  int i = 0;
  for (JsonNode element = names.FirstChild(); element.IsValid() && i < count;
       element = element.Next(), ++i) {
    const char* name = names.GetStringAt(i, nullptr);
    cJSON* value = nullptr;
    if (name) {
      value = NamedValue(audio_, name);
    } else if (element.IsArray() && (name = element.GetStringAt(0, nullptr))) {
      const int32_t index = element.GetIntAt(1, -1);
      if (strcmp(name, "playoutDeviceName") == 0) value = DescribePlayoutDevice(audio_, index);
      if (strcmp(name, "recordingDeviceName") == 0) value = DescribeRecordingDevice(audio_, index);
    }
    if (value) cJSON_AddItemToObject(result, name, value);
  }
  JsonNode answer(cJSON_CreateObject(), true);
  answer.AddItem("audioEngine", result);
  const std::string text = answer.ToString(false);
  const int32_t needed = static_cast<int32_t>(text.size()) + 1;
  if (buffer && *length >= needed) memcpy(buffer, text.c_str(), static_cast<size_t>(needed));
  *length = needed;
  return text.empty() ? -1 : 0;
}

int32_t ChatEngineParameterHelper::GetVideoSection(JsonNode& section, int32_t* length) {
  if (!video_) return kNoVideoEngine;
  JsonNode camera = section.GetObject("getCameraParameter", false);
  if (camera.IsValid()) {
    std::string value;
    const char* name = camera.FirstChild().Name();
    video_->getCameraParameter(name ? name : "", &value);
    *length = 0;
  }
  return 0;
}

}  // namespace OrvanRTC
