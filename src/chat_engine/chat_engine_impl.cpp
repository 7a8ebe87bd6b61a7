// Life and death of an engine's parts; parameters go to their dispatcher.
#include "chat_engine/chat_engine_impl.h"

#include "chat_engine/audio/statistics_block.h"
#include "chat_engine/engine_parts.h"
#include "chat_engine/parameters/parameter_helper.h"
#include "engine_profile/engine_profile.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace(kModuleChatEngine);

}  // namespace

ChatEngineImpl::ChatEngineImpl() {
  streaming_.setLargeGroupCall(ProfileBool("largeGroupCallMode", false));
}

ChatEngineImpl::~ChatEngineImpl() { Terminate(); }

int32_t ChatEngineImpl::InitAudio(HostEventHandler* context) {
  context_ = context;
  if (!facade_) facade_.reset(CreateAudioFacade(context));
  const int32_t result = facade_ ? facade_->init() : -1;
  TraceProfileFault();  // an engine keeps the trace alive
  return result;
}

int32_t ChatEngineImpl::EnableVideo() {
  if (video_started_ || !facade_) {
    kTrace.Error("EnableVideo(): %s",
                 video_started_ ? "only once in an engine's life" : "audio engine not ready");
    return -1;
  }
  video_started_ = true;
  // Separating talkers needs two capture channels, which only a new start brings.
  if (ProfileBool("bssOn", false)) facade_->initInStereo();
  if (!video_) video_.reset(CreateVideoEngine(context_, facade_->getVideoSync()));
  if (!video_) return -2;
  facade_->setVideoEnabled();
  streaming_.applyLargeGroupMode(*video_);
  int32_t result = video_->init();
  streaming_.start(video_);
  return result;
}

int32_t ChatEngineImpl::Terminate() {
  streaming_.terminate();
  if (video_) video_->terminate();
  video_.reset();
  if (facade_) facade_->terminate();
  facade_.reset();
  return 0;
}

int32_t ChatEngineImpl::StartCall() {
  if (video_) video_->onCallStart();
  if (facade_) return facade_->startCall();
  kTrace.Error("StartCall(): audio engine not ready");
  return -1;
}

int32_t ChatEngineImpl::GetStatistics(ChatEngineStats* stats) {
  if (!stats) return -1;
  CopyStatistics(stats);
  return 0;
}

int32_t ChatEngineImpl::setParameters(const char* json) {
  return ChatEngineParameterHelper(facade_.get(), video_.get()).setParameters(json);
}

int32_t ChatEngineImpl::getParameters(const char* json, char* buffer, int32_t* length) {
  return ChatEngineParameterHelper(facade_.get(), video_.get()).getParameters(json, buffer, length);
}

int32_t ChatEngineImpl::setBoolParameter(const char* key, bool value) {
  return ChatEngineParameterHelper(facade_.get(), video_.get()).setBoolParameter(key, value);
}

int32_t ChatEngineImpl::setIntParameter(const char* key, int32_t value) {
  return ChatEngineParameterHelper(facade_.get(), video_.get()).setIntParameter(key, value);
}

int32_t ChatEngineImpl::setInt64Parameter(const char* key, int64_t value) {
  return ChatEngineParameterHelper(facade_.get(), video_.get()).setInt64Parameter(key, value);
}

int32_t ChatEngineImpl::setStringParameter(const char* key, const char* value) {
  return ChatEngineParameterHelper(facade_.get(), video_.get()).setStringParameter(key, value);
}

int32_t ChatEngineImpl::setObjectParameter(const char* key, const char* json) {
  return ChatEngineParameterHelper(facade_.get(), video_.get()).setObjectParameter(key, json);
}

int32_t ChatEngineImpl::getParameter(const char* key, const char* argument,
                                     ParameterResult** result) {
  return ChatEngineParameterHelper(facade_.get(), video_.get()).getParameter(key, argument, result);
}

}  // namespace OrvanRTC
