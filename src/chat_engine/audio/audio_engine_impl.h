// All parts of the audio engine in one counted object.
#ifndef CHAT_ENGINE_AUDIO_AUDIO_ENGINE_IMPL_H_
#define CHAT_ENGINE_AUDIO_AUDIO_ENGINE_IMPL_H_

#include <atomic>

#include "chat_engine/audio/audio_engine.h"
#include "chat_engine/audio/che_audio_processing_impl.h"
#include "chat_engine/audio/che_base_impl.h"
#include "chat_engine/audio/che_codec_impl.h"
#include "chat_engine/audio/che_hardware_impl.h"
#include "chat_engine/audio/che_network_impl.h"
#include "chat_engine/audio/che_video_sync_impl.h"
#include "chat_engine/audio/che_volume_control_impl.h"

namespace OrvanRTC {

class AudioEngineImpl final : public AudioEngine,
                              public ChEBaseImpl,
                              public ChEAudioProcessingImpl,
                              public ChECodecImpl,
                              public ChEHardwareImpl,
                              public ChENetworkImpl,
                              public ChEVolumeControlImpl,
                              public ChEVideoSyncImpl {
 public:
  AudioEngineImpl();

  void AddRef() { ++references_; }
  int32_t Release() override;
  bool IsComplete() const { return ChESharedData::IsComplete(); }

 private:
  ~AudioEngineImpl() override;

  std::atomic<int32_t> references_{1};  // the creator's
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_AUDIO_ENGINE_IMPL_H_
