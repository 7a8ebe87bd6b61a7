// The query keys, and lists of devices for them and for the JSON form.
#include <cjson/cJSON.h>

#include <charconv>

#include "chat_engine/parameters/key_tables.h"
#include "common_video/video_stats.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

using Audio = AudioFacadeControl*;
using Video = VideoEngineControl*;

constexpr int kNameSize = 128;
using GetCount = int32_t (AudioFacade::*)(int32_t*);
using GetName = int32_t (AudioFacade::*)(int32_t, char*, char*);
using GetText = int32_t (AudioFacade::*)(char*);

cJSON* DeviceEntry(int32_t index, const char* id, const char* name) {
  cJSON* entry = cJSON_CreateArray();
  cJSON_AddItemToArray(entry, cJSON_CreateNumber(index));
  cJSON_AddItemToArray(entry, cJSON_CreateString(id));
  cJSON_AddItemToArray(entry, cJSON_CreateString(name));
  return entry;
}

cJSON* DescribeDevice(Audio audio, GetName get_name, int32_t index) {
  char name[kNameSize] = {}, id[kNameSize] = {};
  if (!audio || index < 0 || (audio->*get_name)(index, name, id) != 0) return nullptr;
  return DeviceEntry(index, id, name);
}

cJSON* ListDevices(Audio audio, GetCount get_count, GetName get_name) {
  int32_t count = 0;
  if (!audio || (audio->*get_count)(&count) != 0 || count <= 0) return nullptr;
  cJSON* list = cJSON_CreateArray();
  for (int32_t i = 0; i < count; ++i) {
    if (cJSON* entry = DescribeDevice(audio, get_name, i)) cJSON_AddItemToArray(list, entry);
  }
  return list;
}

cJSON* CountDevices(Audio audio, GetCount get_count) {
  int32_t count = 0;
  if (!audio || (audio->*get_count)(&count) != 0 || count < 0) return nullptr;
  return cJSON_CreateNumber(count);
}

cJSON* CurrentDevice(Audio audio, GetText get_device) {
  char id[kNameSize] = {};
  return audio && (audio->*get_device)(id) == 0 ? cJSON_CreateString(id) : nullptr;
}

cJSON* Volume(Audio audio, int32_t (AudioFacadeControl::*get_volume)(int32_t*)) {
  if (!audio) return nullptr;
  int32_t volume = 0;
  return cJSON_CreateNumber((audio->*get_volume)(&volume) == 0 ? volume : 0);
}

void TraceBadArgument(const char* argument, const char* wanted) {
  Tracer(kModuleChatEngine)
      .Error("getParameter(): the argument '%s' is no %s", argument ? argument : "", wanted);
}

// The first element of a JSON array; -1 when there is none.
int32_t IndexArgument(const char* argument) {
  JsonNode node(argument);
  const int32_t index = node.IsArray() ? node.GetIntAt(0, -1) : -1;
  if (index < 0) TraceBadArgument(argument, "[place]");
  return index;
}

cJSON* TextOrNull(const char* text) { return text ? cJSON_CreateString(text) : nullptr; }

cJSON* DescribeCamera(Video video, int32_t index) {
  char name[kNameSize] = {}, id[kNameSize] = {};
  if (!video || index < 0 ||
      video->getCaptureDeviceName(index, name, kNameSize, id, kNameSize) != 0) {
    return nullptr;
  }
  return DeviceEntry(index, id, name);
}

cJSON* ListCameras(Audio, Video video, const char*) {
  const int32_t count = video ? video->getCaptureDeviceCount() : 0;
  if (count <= 0) return nullptr;
  cJSON* list = cJSON_CreateArray();
  for (int32_t i = 0; i < count; ++i) {
    if (cJSON* entry = DescribeCamera(video, i)) cJSON_AddItemToArray(list, entry);
  }
  return list;
}

cJSON* UserStatus(Audio, Video video, const char* argument) {
  if (!video) return nullptr;
  uint32_t uid = 0;
  const char* end = argument ? argument + strlen(argument) : nullptr;
  const auto [stop, error] = std::from_chars(argument, end, uid);
  if (error == std::errc() && stop == end) return TextOrNull(video->getUserVideoStatus(uid));
  TraceBadArgument(argument, "user");
  return nullptr;
}

constexpr QueryKey kQueryKeys[] = {
    {"che.audio.enum_playback",
     [](Audio audio, Video, const char*) { return ListPlayoutDevices(audio); }},
    {"che.audio.enum_recording",
     [](Audio audio, Video, const char*) { return ListRecordingDevices(audio); }},
    {"che.audio.output.volume",
     [](Audio audio, Video, const char*) {
       return Volume(audio, &AudioFacadeControl::getSpeakerVolume);
     }},
    {"che.audio.input.volume",
     [](Audio audio, Video, const char*) {
       return Volume(audio, &AudioFacadeControl::getMicrophoneVolume);
     }},
    {"che.audio.get_playback_device_count",
     [](Audio audio, Video, const char*) {
       return CountDevices(audio, &AudioFacade::getNumOfPlayoutDevices);
     }},
    {"che.audio.get_recording_device_count",
     [](Audio audio, Video, const char*) {
       return CountDevices(audio, &AudioFacade::getNumOfRecordingDevices);
     }},
    {"che.audio.get_playback_device",
     [](Audio audio, Video, const char*) {
       return CurrentDevice(audio, &AudioFacade::getCurrentPlayoutDevice);
     }},
    {"che.audio.get_recording_device",
     [](Audio audio, Video, const char*) {
       return CurrentDevice(audio, &AudioFacade::getCurrentRecordingDevice);
     }},
    {"che.audio.get_playback_device_name",
     [](Audio audio, Video, const char* argument) {
       return DescribePlayoutDevice(audio, IndexArgument(argument));
     }},
    {"che.audio.get_recording_device_name",
     [](Audio audio, Video, const char* argument) {
       return DescribeRecordingDevice(audio, IndexArgument(argument));
     }},
    {"che.video.local.enum_camera", ListCameras},
    {"che.video.local.get_camera_count",
     [](Audio, Video video, const char*) {
       return video ? cJSON_CreateNumber(video->getCaptureDeviceCount()) : nullptr;
     }},
    {"che.video.local.get_camera_id",
     [](Audio, Video video, const char*) {
       return video ? TextOrNull(video->getCurrentCameraId()) : nullptr;
     }},
    {"che.video.local.get_camera_name",
     [](Audio, Video video, const char* argument) {
       return DescribeCamera(video, IndexArgument(argument));
     }},
    {"che.video.user.params", UserStatus},
    {"che.jtag.data", [](Audio, Video, const char*) { return TextOrNull(VideoStatsReport()); }},
};

}  // namespace

std::span<const QueryKey> QueryKeys() { return kQueryKeys; }

cJSON* ListPlayoutDevices(Audio audio) {
  return ListDevices(audio, &AudioFacade::getNumOfPlayoutDevices,
                     &AudioFacade::getPlayoutDeviceName);
}

cJSON* ListRecordingDevices(Audio audio) {
  return ListDevices(audio, &AudioFacade::getNumOfRecordingDevices,
                     &AudioFacade::getRecordingDeviceName);
}

cJSON* DescribePlayoutDevice(Audio audio, int32_t index) {
  return DescribeDevice(audio, &AudioFacade::getPlayoutDeviceName, index);
}

cJSON* DescribeRecordingDevice(Audio audio, int32_t index) {
  return DescribeDevice(audio, &AudioFacade::getRecordingDeviceName, index);
}

}  // namespace OrvanRTC
