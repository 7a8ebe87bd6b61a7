// The functions that libchat_engine.so exports.
#include <chat_engine/chat_engine.h>

#include <new>

#include "chat_engine/chat_engine_impl.h"
#include "chat_engine/engine_parts.h"
#include "chat_engine/trace_service.h"
#include "chat_engine/video/host/video_registrations.h"
#include "engine_profile/engine_profile.h"
#include "modules/video_render/video_render.h"

using namespace OrvanRTC;

ChatEngine* createChatEngine(const char* profile, void*) {
  SetChatEngineProfile(profile);
  return new (std::nothrow) ChatEngineImpl;
}

void destroyChatEngine(ChatEngine* engine) { delete engine; }

const char* findChatEngineProfile(const char* device) { return FindDeviceProfile(device); }

const char* getChatEngineVersion() { return "2.4.20"; }

const char* getChatEngineVersionEx(int32_t* build) {
  if (build) *build = 120;
  return getChatEngineVersion();
}

const char* getChatEngineSourceVersion() { return "Unknown"; }

TraceService* createTraceService() { return new (std::nothrow) TraceServiceImpl; }

int32_t registerAudioFrameObserver(AudioFrameObserver* observer) {
  return SetAudioFrameObserver(observer);
}

int32_t pcmCallback(const int16_t* samples, int32_t count, int32_t sample_rate_hz, int32_t channels,
                    int32_t volume) {
  return PushHostPcm(samples, count, sample_rate_hz, channels, volume);
}

int32_t registerVideoFrameObserver(VideoFrameObserver* observer) {
  VideoFrameObserverObject().Set(observer);
  return 0;
}

void registerVideoPreProcessor(VideoPreProcessorCallback callback, void* context) {
  SetVideoPreProcessor(callback, context);
}

int32_t registerVideoRenderFactory(VideoRenderFactory* factory) {
  SetVideoRenderFactory(factory);
  return 0;
}

void registerVideoSource(ExternalVideoSource* source) { SetExternalVideoSource(source); }

int32_t userManagerBindUserView(uint32_t uid, void* window, int32_t render_mode, int32_t reserved) {
  return BindUserView(uid, window, render_mode, reserved);
}

int32_t userManagerClearUserViews(int32_t) { return ClearUserViews(); }

int32_t userManagerPendingView(int32_t, void* window, uint32_t uid) {
  return PendingUserView(window, uid);
}
