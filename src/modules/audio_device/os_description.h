// The operating system in words, for the trace.
#ifndef MODULES_AUDIO_DEVICE_OS_DESCRIPTION_H_
#define MODULES_AUDIO_DEVICE_OS_DESCRIPTION_H_

#include <string>

namespace OrvanRTC {

// UTF-8; empty when the system does not tell.
std::string OsDescription();

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_OS_DESCRIPTION_H_
