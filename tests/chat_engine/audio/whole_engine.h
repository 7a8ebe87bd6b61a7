// An audio engine with all its interfaces, on the simulated sound machine.
#ifndef TESTS_CHAT_ENGINE_AUDIO_WHOLE_ENGINE_H_
#define TESTS_CHAT_ENGINE_AUDIO_WHOLE_ENGINE_H_

#include "chat_engine/audio/audio_engine_impl.h"

namespace OrvanRTC {

// Lends a test all interfaces of one engine and takes everything down at the end of the scope.
class WholeEngine {
 public:
  ~WholeEngine() {
    // The engine stops first, then each interface gives back its reference, and only then is the
    // engine deleted. impl is a mere cast and has nothing to give back.
    base->Terminate();
    for (CountedInterface* interface : std::initializer_list<CountedInterface*>{
             base, codec, processing, volume, hardware, network, sync}) {
      interface->Release();
    }
    AudioEngine::Delete(engine_);
  }

 private:
  // Must stay the first member: those below are initialised from it in the order of declaration.
  AudioEngine* engine_ = AudioEngine::Create();

 public:
  AudioEngineImpl* const impl = static_cast<AudioEngineImpl*>(engine_);
  ChEBase* const base = ChEBase::GetInterface(engine_);
  ChECodec* const codec = ChECodec::GetInterface(engine_);
  ChEAudioProcessing* const processing = ChEAudioProcessing::GetInterface(engine_);
  ChEVolumeControl* const volume = ChEVolumeControl::GetInterface(engine_);
  ChEHardware* const hardware = ChEHardware::GetInterface(engine_);
  ChENetwork* const network = ChENetwork::GetInterface(engine_);
  ChEVideoSync* const sync = ChEVideoSync::GetInterface(engine_);
};

}  // namespace OrvanRTC

#endif  // TESTS_CHAT_ENGINE_AUDIO_WHOLE_ENGINE_H_
