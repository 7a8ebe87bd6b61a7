// Finds a key's row, checks the value and calls.
#include "chat_engine/parameters/parameter_helper.h"

#include <cjson/cJSON.h>

#include <string>

#include "chat_engine/parameters/key_tables.h"
#include "engine_profile/engine_profile.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace(kModuleChatEngine);

class ParameterResultImpl final : public ParameterResult {
 public:
  explicit ParameterResultImpl(std::string text) : text_(std::move(text)) {}
  bool IsEmpty() const override { return text_.empty(); }
  const char* CString() const override { return text_.c_str(); }
  const char* Text() const override { return text_.c_str(); }
  int32_t Length() const override { return static_cast<int32_t>(text_.size()); }
  void Release() override { delete this; }

 private:
  const std::string text_;
};

bool IsAccepted(Accepts accepts, bool value) { return accepts != Accepts::kOnlyTrue || value; }
bool IsAccepted(Accepts accepts, int32_t value) {
  return accepts != Accepts::kNotNegative || value >= 0;
}
bool IsAccepted(Accepts accepts, const char* value) {
  return accepts != Accepts::kNotEmpty || (value && *value);
}
bool IsAccepted(Accepts, JsonNode&) { return true; }

template <typename Value>
int32_t Apply(const AudioKey<Value>& row, AudioFacadeControl* audio, Value value) {
  if (!IsAccepted(row.accepts, value)) return kNoSuchParameter;
  if (row.needs == Needs::kFacade && !audio) return -1;
  return row.apply(audio, value);
}

// The quotes behind the key differ from one operation's line to the next.
template <typename Value>
int32_t Apply(const VideoKey<Value>& row, VideoEngineControl* video, Value value,
              const char* operation, const char* quotes) {
  if (video) return row.apply(video, value);
  kTrace.Error("%s('%s%s): video engine not ready", operation, row.name, quotes);
  return kNoVideoEngine;
}

}  // namespace

int32_t ChatEngineParameterHelper::setBoolParameter(const char* key, bool value) {
  if (!key) return kNoSuchParameter;
  if (const auto* row = FindKey(AudioBoolKeys(), key)) return Apply(*row, audio_, value);
  if (const auto* row = FindKey(VideoBoolKeys(), key)) {
    return Apply(*row, video_, value, "setBoolParameter", "'");
  }
  return kNoSuchParameter;
}

int32_t ChatEngineParameterHelper::setIntParameter(const char* key, int32_t value) {
  if (!key) return kNoSuchParameter;
  if (strcmp(key, "che.universal.specific.mode") == 0) {
    if (audio_ && value >= 0) SelectSpecificMode(value);
    return kNoSuchParameter;  // hosts know this answer
  }
  if (const auto* row = FindKey(AudioIntKeys(), key)) return Apply(*row, audio_, value);
  if (const auto* row = FindKey(VideoIntKeys(), key)) {
    return Apply(*row, video_, value, "setIntParameter", "''");
  }
  return kNoSuchParameter;
}

// The facade knows what a mode means; whoever comes into the audience or leaves it takes the
// pictures along.
void ChatEngineParameterHelper::SelectSpecificMode(int32_t type) {
  const bool was_in_audience = ProfileBool("receiveMode", false);
  audio_->setApplicationSpecificMode(type);
  const bool is_in_audience = ProfileBool("receiveMode", false);
  if (video_ && is_in_audience != was_in_audience) video_->setReceiveOnly(is_in_audience);
}

int32_t ChatEngineParameterHelper::setInt64Parameter(const char*, int64_t) {
  return kNoSuchParameter;
}

int32_t ChatEngineParameterHelper::setStringParameter(const char* key, const char* value) {
  if (!key) return kNoSuchParameter;
  if (const auto* row = FindKey(AudioStringKeys(), key)) return Apply(*row, audio_, value);
  if (const auto* row = FindKey(VideoStringKeys(), key)) {
    return Apply(*row, video_, value, "setStringParameter", "''");
  }
  return kNoSuchParameter;
}

int32_t ChatEngineParameterHelper::setObjectParameter(const char* key, const char* json) {
  if (!key) return kNoSuchParameter;
  if (strcmp(key, "che.profile") == 0) {
    if (json) {
      SetChatEngineProfile(json);
      TraceProfileFault();
    }
    return kNoSuchParameter;  // hosts know this answer
  }
  JsonNode value(json);
  if (const auto* row = FindKey(AudioObjectKeys(), key)) {
    return Apply<JsonNode&>(*row, audio_, value);
  }
  if (const auto* row = FindKey(VideoObjectKeys(), key)) {
    return Apply<JsonNode&>(*row, video_, value, "setObjectParameter", "'");
  }
  return kNoSuchParameter;
}

int32_t ChatEngineParameterHelper::getParameter(const char* key, const char* argument,
                                                ParameterResult** result) {
  if (!key || !result) return kNoSuchParameter;
  const QueryKey* row = FindKey(QueryKeys(), key);
  JsonNode answer(row ? row->answer(audio_, video_, argument) : nullptr, true);
  if (!answer.IsValid()) return kNoSuchParameter;
  if (*result) (*result)->Release();
  *result = new ParameterResultImpl(answer.ToString(false));
  return 0;
}

}  // namespace OrvanRTC
