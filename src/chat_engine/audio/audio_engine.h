// The audio engine as its users hold it: one counted object behind seven interfaces.
#ifndef CHAT_ENGINE_AUDIO_AUDIO_ENGINE_H_
#define CHAT_ENGINE_AUDIO_AUDIO_ENGINE_H_

#include <cstdint>

namespace OrvanRTC {

class AudioEngine {
 public:
  // One reference for the caller; null when a part of it cannot be made.
  static AudioEngine* Create();
  // Gives the caller's reference back and clears the pointer; false for null.
  static bool Delete(AudioEngine*& engine);

 protected:
  virtual ~AudioEngine() = default;
};

// Every interface of the engine is got by X::GetInterface(engine), which adds a reference, and
// given back by Release, which answers the references left. The last one deletes the engine. Many
// of their operations have no caller in this library.
class CountedInterface {
 public:
  virtual int32_t Release() = 0;

 protected:
  virtual ~CountedInterface() = default;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_AUDIO_ENGINE_H_
