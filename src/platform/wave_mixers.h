// The mixers of the simulated machine, as the control functions see them.
#ifndef PLATFORM_WAVE_MIXERS_H_
#define PLATFORM_WAVE_MIXERS_H_

#include "platform/sim_audio.h"

namespace OrvanRTC {

// No lines: one mixer for each endpoint again. Needs the machine's lock.
bool SetMixerLines(const SimMixerLine* lines, int count);

}  // namespace OrvanRTC

#endif  // PLATFORM_WAVE_MIXERS_H_
