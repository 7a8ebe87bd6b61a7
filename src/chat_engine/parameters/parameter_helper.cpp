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
constexpr char kNoAudio[] = "audio engine not ready";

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

// Tells the trace why a key has no effect, and answers what the host hears.
int32_t Refuse(int32_t answer, const char* operation, const char* key, const char* reason) {
  kTrace.Error("%s('%s'): %s", operation, key ? key : "", reason);
  return answer;
}

int32_t RefuseKey(const char* operation, const char* key) {
  return Refuse(kNoSuchParameter, operation, key, "takes no such key");
}

int32_t RefuseValue(const char* operation, const char* key) {
  return Refuse(kNoSuchParameter, operation, key, "the key doesn't take this value");
}

template <typename Value>
int32_t Apply(const AudioKey<Value>& row, AudioFacadeControl* audio, Value value,
              const char* operation) {
  int32_t result = -1;
  if (!IsAccepted(row.accepts, value)) {
    result = kBadValue;
  } else if (audio || row.needs == Needs::kNothing) {
    result = row.apply(audio, value);
  }
  if (result == kBadValue) return RefuseValue(operation, row.name);
  if (result == -1 && !audio) return Refuse(-1, operation, row.name, kNoAudio);
  return result;
}

// The quotes behind the key differ from one operation's line to the next.
template <typename Value>
int32_t Apply(const VideoKey<Value>& row, VideoEngineControl* video, Value value,
              const char* operation, const char* quotes) {
  if (video) {
    const int32_t result = row.apply(video, value);
    return result == kBadValue ? RefuseValue(operation, row.name) : result;
  }
  kTrace.Error("%s('%s%s): video engine not ready", operation, row.name, quotes);
  return kNoVideoEngine;
}

}  // namespace

int32_t ChatEngineParameterHelper::setBoolParameter(const char* key, bool value) {
  constexpr char kOperation[] = "setBoolParameter";
  if (const auto* row = FindKey(AudioBoolKeys(), key)) {
    return Apply(*row, audio_, value, kOperation);
  }
  if (const auto* row = FindKey(VideoBoolKeys(), key)) {
    return Apply(*row, video_, value, kOperation, "'");
  }
  return RefuseKey(kOperation, key);
}

int32_t ChatEngineParameterHelper::setIntParameter(const char* key, int32_t value) {
  constexpr char kOperation[] = "setIntParameter";
  if (key && strcmp(key, "che.universal.specific.mode") == 0) {
    if (value < 0) return RefuseValue(kOperation, key);
    if (!audio_) return Refuse(kNoSuchParameter, kOperation, key, kNoAudio);
    SelectSpecificMode(value);
    return kNoSuchParameter;  // hosts know this answer
  }
  if (const auto* row = FindKey(AudioIntKeys(), key)) {
    return Apply(*row, audio_, value, kOperation);
  }
  if (const auto* row = FindKey(VideoIntKeys(), key)) {
    return Apply(*row, video_, value, kOperation, "''");
  }
  return RefuseKey(kOperation, key);
}

// The facade knows what a mode means; whoever comes into the audience or leaves it takes the
// pictures along.
void ChatEngineParameterHelper::SelectSpecificMode(int32_t type) {
  const bool was_in_audience = ProfileBool("receiveMode", false);
  audio_->setApplicationSpecificMode(type);
  const bool is_in_audience = ProfileBool("receiveMode", false);
  if (video_ && is_in_audience != was_in_audience) video_->setReceiveOnly(is_in_audience);
}

int32_t ChatEngineParameterHelper::setInt64Parameter(const char* key, int64_t) {
  return RefuseKey("setInt64Parameter", key);
}

int32_t ChatEngineParameterHelper::setStringParameter(const char* key, const char* value) {
  constexpr char kOperation[] = "setStringParameter";
  if (const auto* row = FindKey(AudioStringKeys(), key)) {
    return Apply(*row, audio_, value, kOperation);
  }
  if (const auto* row = FindKey(VideoStringKeys(), key)) {
    return Apply(*row, video_, value, kOperation, "''");
  }
  return RefuseKey(kOperation, key);
}

int32_t ChatEngineParameterHelper::setObjectParameter(const char* key, const char* json) {
  constexpr char kOperation[] = "setObjectParameter";
  if (key && strcmp(key, "che.profile") == 0) {
    if (json) {
      SetChatEngineProfile(json);
      TraceProfileFault();
      if (audio_) audio_->selectApplicationMode();  // the choice was in the old one
    }
    return kNoSuchParameter;  // hosts know this answer
  }
  JsonNode value(json);
  if (const auto* row = FindKey(AudioObjectKeys(), key)) {
    return Apply<JsonNode&>(*row, audio_, value, kOperation);
  }
  if (const auto* row = FindKey(VideoObjectKeys(), key)) {
    return Apply<JsonNode&>(*row, video_, value, kOperation, "'");
  }
  return RefuseKey(kOperation, key);
}

int32_t ChatEngineParameterHelper::getParameter(const char* key, const char* argument,
                                                ParameterResult** result) {
  constexpr char kOperation[] = "getParameter";
  const QueryKey* row = FindKey(QueryKeys(), key);
  if (!row) return RefuseKey(kOperation, key);
  if (!result) return kNoSuchParameter;
  JsonNode answer(row->answer(audio_, video_, argument), true);
  if (!answer.IsValid()) {
    return audio_ ? kNoSuchParameter : Refuse(kNoSuchParameter, kOperation, key, kNoAudio);
  }
  if (*result) (*result)->Release();
  *result = new ParameterResultImpl(answer.ToString(false));
  return 0;
}

}  // namespace OrvanRTC
