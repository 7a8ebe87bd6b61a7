// Parts of the engine that this build does not have: the adaptation of large groups.
#include "chat_engine/engine_parts.h"

namespace OrvanRTC {

StreamingModule* CreateStreamingModule(ChatEngine*) { return nullptr; }

}  // namespace OrvanRTC
