// The engine object behind createChatEngine.
#ifndef CHAT_ENGINE_CHAT_ENGINE_IMPL_H_
#define CHAT_ENGINE_CHAT_ENGINE_IMPL_H_

#include <chat_engine/chat_engine.h>

#include <memory>

#include "chat_engine/audio_facade_control.h"
#include "chat_engine/streaming_module.h"
#include "chat_engine/video_engine_control.h"

namespace OrvanRTC {

// No lock of its own: the host does not start or end parts beside other calls.
class ChatEngineImpl final : public ChatEngine {
 public:
  ChatEngineImpl();
  ~ChatEngineImpl() override;

  int32_t InitAudio(HostEventHandler* context) override;
  int32_t EnableVideo() override;
  int32_t Terminate() override;
  int32_t StartCall() override;
  int32_t StopCall() override { return facade_ ? facade_->stopCall() : -1; }
  bool IsInCall() override { return facade_ && facade_->isInCall(); }
  int32_t setParameters(const char* json) override;
  int32_t getParameters(const char* json, char* buffer, int32_t* length) override;
  AudioFacade* GetAudioFacade() override { return facade_.get(); }
  VideoEngine* GetVideoEngine() override { return video_.get(); }
  int32_t GetStatistics(ChatEngineStats* stats) override;
  int32_t setBoolParameter(const char* key, bool value) override;
  int32_t setIntParameter(const char* key, int32_t value) override;
  int32_t setInt64Parameter(const char* key, int64_t value) override;
  int32_t setStringParameter(const char* key, const char* value) override;
  int32_t setObjectParameter(const char* key, const char* json) override;
  int32_t getParameter(const char* key, const char* argument, ParameterResult** result) override;
  int32_t SetChannelProfileType(int32_t type) override {
    return video_ ? video_->setChannelProfileType(type) : -1;
  }

 private:
  bool video_started_ = false;  // set by the first EnableVideo, never cleared
  HostEventHandler* context_ = nullptr;
  StreamingModule streaming_;
  std::unique_ptr<AudioFacadeControl> facade_;
  std::shared_ptr<VideoEngineControl> video_;  // with the streaming module's thread
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_CHAT_ENGINE_IMPL_H_
