// Raw little-endian 16-bit files that show what the processing heard and made of it. They lie in
// the current directory, one set for the whole process, whoever opens them.
#ifndef MODULES_AUDIO_PROCESSING_DEBUG_DUMPS_H_
#define MODULES_AUDIO_PROCESSING_DEBUG_DUMPS_H_

#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

enum class DebugDump {
  kFarIn,              // "far_in.pcm"
  kNearIn,             // "near_in.pcm"
  kNearOut,            // "near_out.pcm"
  kMobileEchoControl,  // "para_part0.bin"
};

// Safe from any thread.
bool OpenDebugDump(DebugDump dump);   // closes an open one; an existing file starts anew
bool CloseDebugDump(DebugDump dump);  // false when the file is not whole
void WriteDebugDump(DebugDump dump, const int16_t* values, size_t count);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_DEBUG_DUMPS_H_
