// The functions that make the large parts of an engine.
#ifndef CHAT_ENGINE_ENGINE_PARTS_H_
#define CHAT_ENGINE_ENGINE_PARTS_H_

#include <chat_engine/chat_engine.h>

#include "chat_engine/audio_facade_control.h"
#include "chat_engine/video_engine_control.h"

namespace OrvanRTC {

// Each answers null when the part cannot be made.
AudioFacadeControl* CreateAudioFacade(HostEventHandler* context);
VideoEngineControl* CreateVideoEngine(HostEventHandler* context, ChEVideoSync* audio_sync);

// One observer for the process.
int32_t SetAudioFrameObserver(AudioFrameObserver* observer);
int32_t PushHostPcm(const int16_t* samples, int32_t count, int32_t sample_rate_hz, int32_t channels,
                    int32_t volume);

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_ENGINE_PARTS_H_
