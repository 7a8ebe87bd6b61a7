// Recording through the system's voice-capture processor, which takes the speakers' echo out of the
// microphone.
#ifndef MODULES_AUDIO_DEVICE_WIN_VOICE_DSP_STREAM_H_
#define MODULES_AUDIO_DEVICE_WIN_VOICE_DSP_STREAM_H_

#include <memory>

#include "modules/audio_device/win/core_audio_stream.h"
#include "platform/com_object.h"
#include "platform/voice_capture_dsp.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// The block that the processor writes into.
class MediaBufferImpl final : public ComObject<IMediaBuffer> {
 public:
  explicit MediaBufferImpl(DWORD max_length)
      : data_(std::make_unique<BYTE[]>(max_length)), max_length_(max_length) {}

  HRESULT SetLength(DWORD length) override;
  HRESULT GetMaxLength(DWORD* max_length) override;
  HRESULT GetBufferAndLength(BYTE** buffer, DWORD* length) override;

 private:
  const std::unique_ptr<BYTE[]> data_;
  const DWORD max_length_;
  DWORD length_ = 0;
};

// Indexes among the active endpoints of each direction.
bool SetVoiceDspProperties(Tracer trace, IMediaObject& dsp, int32_t playout_index,
                           int32_t recording_index);

class VoiceDspStream final : public CoreAudioStream {
 public:
  // For a processor whose properties are set. Null, traced, when it refuses. After the stop its
  // streaming resources are to be freed.
  static std::shared_ptr<VoiceDspStream> Open(Tracer trace, const ComPointer<IMediaObject>& dsp,
                                              std::shared_ptr<AudioDeviceBuffer> buffer,
                                              std::shared_ptr<SoundStatus> status);

  static constexpr CoreAudioFormat kFormat = {16000, 1};
  const char* ThreadName() const override { return "rtc_core_audio_capture_thread"; }
  const char* Purpose() const override { return "recording"; }

 private:
  VoiceDspStream(Tracer trace, const ComPointer<IMediaObject>& dsp,
                 std::shared_ptr<AudioDeviceBuffer> buffer, std::shared_ptr<SoundStatus> status);

  void Run() override;
  void Loop();
  bool Drain();

  const ComPointer<IMediaObject> dsp_;
  const std::shared_ptr<AudioDeviceBuffer> buffer_;  // may be null
  const std::shared_ptr<SoundStatus> status_;
  const ComPointer<MediaBufferImpl> media_buffer_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_VOICE_DSP_STREAM_H_
