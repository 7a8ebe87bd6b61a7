// Rows of the parameter tables. The first row whose name equals the key decides.
#ifndef CHAT_ENGINE_PARAMETERS_KEY_TABLES_H_
#define CHAT_ENGINE_PARAMETERS_KEY_TABLES_H_

#include <cstdint>
#include <cstring>
#include <span>

#include "chat_engine/audio_facade_control.h"
#include "chat_engine/video_engine_control.h"
#include "engine_profile/json_node.h"

struct cJSON;

namespace OrvanRTC {

// What a row answers for a value that it can't read. The trace says so, and the host hears
// kNoSuchParameter.
constexpr int32_t kBadValue = INT32_MIN;

enum class Accepts : uint8_t { kAny, kOnlyTrue, kNotNegative, kNotEmpty };
enum class Needs : uint8_t { kFacade, kNothing };

template <typename Value>
struct AudioKey {
  const char* name;
  Accepts accepts;
  int32_t (*apply)(AudioFacadeControl* audio, Value value);
  Needs needs = Needs::kFacade;
};

template <typename Value>
struct VideoKey {
  const char* name;
  int32_t (*apply)(VideoEngineControl* video, Value value);
};

// A query answers a JSON item of its own, or null when it has no answer.
struct QueryKey {
  const char* name;
  cJSON* (*answer)(AudioFacadeControl* audio, VideoEngineControl* video, const char* argument);
};

std::span<const AudioKey<bool>> AudioBoolKeys();
std::span<const AudioKey<int32_t>> AudioIntKeys();
std::span<const AudioKey<const char*>> AudioStringKeys();
std::span<const AudioKey<JsonNode&>> AudioObjectKeys();
std::span<const VideoKey<bool>> VideoBoolKeys();
std::span<const VideoKey<int32_t>> VideoIntKeys();
std::span<const VideoKey<const char*>> VideoStringKeys();
std::span<const VideoKey<JsonNode&>> VideoObjectKeys();
std::span<const QueryKey> QueryKeys();

// [[index, id, name], ...] of all devices whose name can be read; null when there is no list.
cJSON* ListPlayoutDevices(AudioFacadeControl* audio);
cJSON* ListRecordingDevices(AudioFacadeControl* audio);
// [index, id, name], or null.
cJSON* DescribePlayoutDevice(AudioFacadeControl* audio, int32_t index);
cJSON* DescribeRecordingDevice(AudioFacadeControl* audio, int32_t index);

template <typename Row>
const Row* FindKey(std::span<const Row> rows, const char* key) {
  for (const Row& row : rows) {
    if (key && strcmp(row.name, key) == 0) return &row;
  }
  return nullptr;
}

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_PARAMETERS_KEY_TABLES_H_
