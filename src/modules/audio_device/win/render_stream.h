// Core Audio playout: fills the endpoint's buffer with what the device buffer asks the engine for.
#ifndef MODULES_AUDIO_DEVICE_WIN_RENDER_STREAM_H_
#define MODULES_AUDIO_DEVICE_WIN_RENDER_STREAM_H_

#include "modules/audio_device/win/core_audio_stream.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class RenderStream final : public CoreAudioStream {
 public:
  // Null, traced, when the endpoint cannot be opened. The buffer may be null: such a stream does
  // not start.
  static std::shared_ptr<RenderStream> Open(Tracer trace, IMMDevice& endpoint,
                                            const std::array<int, 2>& channel_priority,
                                            std::shared_ptr<AudioDeviceBuffer> buffer,
                                            std::shared_ptr<SoundStatus> status);

  const CoreAudioFormat& format() const { return format_; }
  const char* ThreadName() const override { return "rtc_core_audio_render_thread"; }
  const char* Purpose() const override { return "playout"; }

 private:
  RenderStream(Tracer trace, std::shared_ptr<AudioDeviceBuffer> buffer,
               std::shared_ptr<SoundStatus> status);

  void Run() override;
  bool Prepare();
  bool Loop();
  bool Fill();
  bool PlayBlock();
  void MeasureDelay();

  const std::shared_ptr<AudioDeviceBuffer> buffer_;
  const std::shared_ptr<SoundStatus> status_;
  CoreAudioFormat format_;
  ComPointer<IAudioClient> client_;
  ComPointer<IAudioRenderClient> service_;

  // Owned by the thread.
  ComPointer<IAudioClock> clock_;  // may be missing
  UINT32 buffer_frames_ = 0;
  uint64_t written_ = 0;  // frames
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_RENDER_STREAM_H_
