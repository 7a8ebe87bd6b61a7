// Makes and ends the modules of an audio engine, in that order and back.
#include "chat_engine/audio/shared_data.h"

#include <atomic>
#include <utility>

#include "chat_engine/file/audio_file.h"
#include "modules/audio_coding/codecs/hvxc/reports.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

std::atomic<int32_t> engines_made{0};

std::unique_ptr<AudioFileWriter> MakeWriter(RecordingFormat format) {
  return format == RecordingFormat::kWav ? CreateWavFileWriter() : CreateMediaFileWriter();
}

}  // namespace

ChESharedData::ChESharedData()
    : reporter_(++engines_made),
      api_lock_(CriticalSectionWrapper::Create()),
      device_lock_(CriticalSectionWrapper::Create()),
      near_end_(AudioProcessing::Create(reporter_.id(), MakeWriter)),
      far_end_(AudioProcessing::Create(reporter_.id())),
      process_thread_(ProcessThread::Create("AudioProcessThread")) {
  Trace::Acquire();
  // Left alone the codec writes a line to the host's own streams for each damaged frame of a peer.
  HvxcSetTextSink(
      [](HvxcStream, const char* text) { Tracer(kModuleAudioCoding).Warning("%s", text); });
  device_ = CreateAudioDeviceModule(reporter_.id(), kPlatformDefaultAudio);
  if (device_) device_->AddRef();
  coding_.reset(AudioCodingModule::Create(reporter_.id()));
  if (near_end_) mixer_ = OutputMixer::Create(reporter_.id(), near_end_.get(), &jitter_statistics_);
}

ChESharedData::~ChESharedData() {
  mixer_.reset();
  coding_.reset();
  if (device_) device_->Release();
  ProcessThread::Destroy(process_thread_);
  Trace::Release();
}

int32_t ChESharedData::SetAudioDeviceLayer(int32_t layer) {
  if (layer == audio_layer_) return 0;
  AudioDeviceModule* device =
      CreateAudioDeviceModule(reporter_.id(), static_cast<AudioLayer>(layer));
  if (!device) return -1;
  device->AddRef();
  if (device_) device_->Release();
  device_ = device;
  audio_layer_ = layer;
  return 0;
}

int32_t ChESharedData::UseExternalDevice(bool use) {
  const bool played = playout_.Runs(), recorded = recording_.Runs();
  int32_t result = device_->UseExternalDevice(use);
  for (const auto& [direction, ran] : {std::pair(&playout_, played), {&recording_, recorded}}) {
    if (direction->Runs()) continue;  // nothing has changed
    int32_t error = direction->Resume(false);
    if (ran && !direction->wanted) error = direction->Start();  // a test of the device
    if (ran && result == 0) result = error;
  }
  return result;
}

}  // namespace OrvanRTC
