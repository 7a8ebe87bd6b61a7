// Parts of the engine that this build does not have: video.
#include "chat_engine/engine_parts.h"

namespace OrvanRTC {

VideoEngineControl* CreateVideoEngine(HostEventHandler*, ChEVideoSync*) { return nullptr; }
StreamingModule* CreateStreamingModule(ChatEngine*) { return nullptr; }
const char* VideoStatsReport() { return nullptr; }

}  // namespace OrvanRTC
