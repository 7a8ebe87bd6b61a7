// Turns named parameters into calls on the audio facade, the video engine and the profile.
#ifndef CHAT_ENGINE_PARAMETERS_PARAMETER_HELPER_H_
#define CHAT_ENGINE_PARAMETERS_PARAMETER_HELPER_H_

#include <chat_engine/chat_engine.h>

#include <cstdint>

#include "chat_engine/audio_facade_control.h"
#include "chat_engine/video_engine_control.h"
#include "engine_profile/json_node.h"

namespace OrvanRTC {

constexpr int32_t kNoSuchParameter = -22;  // also for a value that the key refuses
constexpr int32_t kNoVideoEngine = -19;

// Made for one call. Either part may be missing: audio keys then answer -1, video keys -19, and
// queries -22.
class ChatEngineParameterHelper {
 public:
  ChatEngineParameterHelper(AudioFacadeControl* audio, VideoEngineControl* video)
      : audio_(audio), video_(video) {}

  int32_t setBoolParameter(const char* key, bool value);
  int32_t setIntParameter(const char* key, int32_t value);
  int32_t setInt64Parameter(const char* key, int64_t value);
  int32_t setStringParameter(const char* key, const char* value);
  int32_t setObjectParameter(const char* key, const char* json);
  int32_t getParameter(const char* key, const char* argument, ParameterResult** result);

  // The older form: one JSON document with many settings.
  int32_t setParameters(const char* json);
  int32_t getParameters(const char* json, char* buffer, int32_t* length);

 private:
  void SelectSpecificMode(int32_t type);
  void SetAudioSection(JsonNode& section);
  void SetVideoSection(JsonNode& section);
  int32_t GetVideoSection(JsonNode& section, int32_t* length);

  AudioFacadeControl* audio_;
  VideoEngineControl* video_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_PARAMETERS_PARAMETER_HELPER_H_
