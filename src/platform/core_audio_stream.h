// The audio client of a simulated endpoint.
#ifndef PLATFORM_CORE_AUDIO_STREAM_H_
#define PLATFORM_CORE_AUDIO_STREAM_H_

#include <memory>

#include "platform/sound_machine.h"

namespace OrvanRTC {

HRESULT CreateAudioClient(const std::shared_ptr<Endpoint>& endpoint, const GUID& interface_id,
                          void** object);

}  // namespace OrvanRTC

#endif  // PLATFORM_CORE_AUDIO_STREAM_H_
