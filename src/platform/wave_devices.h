// The wave devices of the simulated machine, as its mixers see them.
#ifndef PLATFORM_WAVE_DEVICES_H_
#define PLATFORM_WAVE_DEVICES_H_

#include <memory>

#include "platform/sound_machine.h"

namespace OrvanRTC {

// Both need the machine's lock and answer null for what does not exist.
std::shared_ptr<Endpoint> WaveEndpoint(bool capture, DWORD_PTR index_or_mapper, DWORD flags = 0);
std::shared_ptr<Endpoint> EndpointOfOpenWave(bool capture, DWORD_PTR handle);

}  // namespace OrvanRTC

#endif  // PLATFORM_WAVE_DEVICES_H_
