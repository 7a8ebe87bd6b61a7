// Parts of the engine that this build does not have.
#include "chat_engine/engine_parts.h"

namespace OrvanRTC {

AudioFacadeControl* CreateAudioFacade(HostEventHandler*) { return nullptr; }
VideoEngineControl* CreateVideoEngine(HostEventHandler*, ChEVideoSync*) { return nullptr; }
StreamingModule* CreateStreamingModule(ChatEngine*) { return nullptr; }
const char* VideoStatsReport() { return nullptr; }
int32_t SetAudioFrameObserver(AudioFrameObserver*) { return 0; }
int32_t PushHostPcm(const int16_t*, int32_t, int32_t, int32_t, int32_t) { return 0; }

}  // namespace OrvanRTC
