// Creation, references and the way to the seven interfaces.
#include "chat_engine/audio/audio_engine_impl.h"

#include <dlfcn.h>

#include <new>
#include <string>

#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

// A library beside ours may bring another engine, for tests of whole hosts.
AudioEngine* CreateFromTestLibrary() {
  Dl_info own;
  if (!dladdr(reinterpret_cast<void*>(&CreateFromTestLibrary), &own) || !own.dli_fname) {
    return nullptr;
  }
  std::string path = own.dli_fname;
  path = path.substr(0, path.rfind('/') + 1) + "ChatEngineTestingDynamic.so";
  void* library = path[0] == '/' ? dlopen(path.c_str(), RTLD_NOW) : nullptr;
  if (!library) return nullptr;
  using Function = AudioEngine*();
  auto* get_engine = reinterpret_cast<Function*>(dlsym(library, "GetAudioEngine"));
  return get_engine ? get_engine() : nullptr;
}

template <typename Interface>
Interface* TakeInterface(AudioEngine* engine) {
  if (!engine) return nullptr;
  auto* impl = static_cast<AudioEngineImpl*>(engine);
  impl->AddRef();
  return impl;
}

}  // namespace

AudioEngineImpl::AudioEngineImpl()
    : ChEAudioProcessingImpl(this),
      ChECodecImpl(this),
      ChEHardwareImpl(this),
      ChENetworkImpl(this),
      ChEVolumeControlImpl(this),
      ChEVideoSyncImpl(this) {}

AudioEngineImpl::~AudioEngineImpl() { ENGINE_CHECK(references_ == 0); }

int32_t AudioEngineImpl::Release() {
  const int32_t new_ref = --references_;
  ENGINE_CHECK(new_ref >= 0);
  if (new_ref > 0) return new_ref;
  Tracer(kModuleAudioEngine)
      .ApiCall("AudioEngineImpl self deleting (audioEngine=0x%llx)",
               static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(this)));
  delete this;
  return 0;
}

AudioEngine* AudioEngine::Create() {
  if (AudioEngine* engine = CreateFromTestLibrary()) return engine;
  auto* engine = new (std::nothrow) AudioEngineImpl;
  if (engine && !engine->IsComplete()) {
    engine->Release();
    return nullptr;
  }
  return engine;
}

bool AudioEngine::Delete(AudioEngine*& engine) {
  if (!engine) return false;
  const int32_t left = static_cast<AudioEngineImpl*>(engine)->Release();
  engine = nullptr;
  if (left > 0) {
    Tracer(kModuleAudioEngine)
        .Warning(
            "AudioEngine::Delete did not release the very last reference.  %d references "
            "remain.",
            left);
  }
  return true;
}

ChEBase* ChEBase::GetInterface(AudioEngine* engine) { return TakeInterface<ChEBase>(engine); }
ChECodec* ChECodec::GetInterface(AudioEngine* engine) { return TakeInterface<ChECodec>(engine); }
ChEAudioProcessing* ChEAudioProcessing::GetInterface(AudioEngine* engine) {
  return TakeInterface<ChEAudioProcessing>(engine);
}
ChEVolumeControl* ChEVolumeControl::GetInterface(AudioEngine* engine) {
  return TakeInterface<ChEVolumeControl>(engine);
}
ChEHardware* ChEHardware::GetInterface(AudioEngine* engine) {
  return TakeInterface<ChEHardware>(engine);
}
ChENetwork* ChENetwork::GetInterface(AudioEngine* engine) {
  return TakeInterface<ChENetwork>(engine);
}
ChEVideoSync* ChEVideoSync::GetInterface(AudioEngine* engine) {
  return TakeInterface<ChEVideoSync>(engine);
}

}  // namespace OrvanRTC
