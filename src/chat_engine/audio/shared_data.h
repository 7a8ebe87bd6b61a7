// What all parts of one audio engine share: its modules, its locks and its last error.
#ifndef CHAT_ENGINE_AUDIO_SHARED_DATA_H_
#define CHAT_ENGINE_AUDIO_SHARED_DATA_H_

#include <cstdint>
#include <memory>

#include "chat_engine/audio/engine_callbacks.h"
#include "chat_engine/audio/output_mixer.h"
#include "chat_engine/audio/reporter.h"
#include "chat_engine/audio/sound_direction.h"
#include "common/host_object.h"
#include "modules/audio_coding/audio_coding_module.h"
#include "modules/audio_device/audio_device_module.h"
#include "modules/audio_processing/audio_processing.h"
#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/process_thread.h"

namespace OrvanRTC {

// The order of the locks, of which device threads take none: api_lock (host operations of the
// engine), then device_lock (every sequence of stop, select, initialise and start).
class ChESharedData {
 public:
  CriticalSectionWrapper& api_lock() { return *api_lock_; }
  CriticalSectionWrapper& device_lock() { return *device_lock_; }
  Reporter& report() { return reporter_; }
  HostObject<JitterStatisticsCallback>& jitter_statistics() { return jitter_statistics_; }

  AudioProcessing* near_end() { return near_end_.get(); }  // the captured signal
  AudioProcessing* far_end() { return far_end_.get(); }    // the received one
  AudioCodingModule* coding() { return coding_.get(); }    // sending
  AudioDeviceModule* device() { return device_; }
  SoundDirection& playout() { return playout_; }
  SoundDirection& recording() { return recording_; }
  OutputMixer* mixer() { return mixer_.get(); }
  ProcessThread* process_thread() { return process_thread_; }

  int32_t audio_layer() const { return audio_layer_; }
  // Replaces the device module; -1, and the old one stays, when there is none for the layer.
  int32_t SetAudioDeviceLayer(int32_t layer);
  // The host's own device instead of the machine's, or back; what runs goes on. Needs both locks.
  int32_t UseExternalDevice(bool use);

 protected:
  ChESharedData();
  virtual ~ChESharedData();
  // False when one of the modules could not be made.
  bool IsComplete() const { return near_end_ && far_end_ && coding_ && device_ && mixer_; }

 private:
  Reporter reporter_;
  const std::unique_ptr<CriticalSectionWrapper> api_lock_;
  const std::unique_ptr<CriticalSectionWrapper> device_lock_;
  HostObject<JitterStatisticsCallback> jitter_statistics_;
  std::unique_ptr<AudioProcessing> near_end_;
  std::unique_ptr<AudioProcessing> far_end_;
  ProcessThread* process_thread_ = nullptr;
  int32_t audio_layer_ = 0;
  AudioDeviceModule* device_ = nullptr;  // one reference
  SoundDirection playout_{SoundDirection::kPlayout, device_, &reporter_, device_lock_.get()};
  SoundDirection recording_{SoundDirection::kRecording, device_, &reporter_, device_lock_.get()};
  std::unique_ptr<AudioCodingModule> coding_;
  std::unique_ptr<OutputMixer> mixer_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_SHARED_DATA_H_
