// Core Audio recording, and the loopback of what an endpoint plays: both drain packets from a
// client and hand them to the device buffer in blocks of 10 ms.
#ifndef MODULES_AUDIO_DEVICE_WIN_CAPTURE_STREAM_H_
#define MODULES_AUDIO_DEVICE_WIN_CAPTURE_STREAM_H_

#include <optional>

#include "modules/audio_device/win/block_cutter.h"
#include "modules/audio_device/win/core_audio_stream.h"
#include "modules/audio_device/win/microphone_volume_threads.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class PacketStream : public CoreAudioStream {
 public:
  const CoreAudioFormat& format() const { return format_; }

 protected:
  PacketStream(Tracer trace, std::shared_ptr<AudioDeviceBuffer> buffer);

  bool Open(IMMDevice& endpoint, DWORD flags, const std::array<int, 2>& channel_priority);
  void Run() override;

  // "capture" or "loopback", and its short form.
  virtual const char* Side() const = 0;
  virtual const char* ShortSide() const = 0;
  // Before the client starts.
  virtual bool Arm() { return true; }
  // After each packet; counter: the time of its first sample, 100 ns.
  virtual void Measure(UINT64, const BlockCutter&) {}
  // One block, to the engine.
  virtual void Deliver(const uint8_t* block) = 0;
  virtual void AfterPacket() {}
  // The thread ended without a stop.
  virtual void ReportEnd() = 0;

  const std::shared_ptr<AudioDeviceBuffer> buffer_;  // may be null
  CoreAudioFormat format_;
  ComPointer<IAudioClient> client_;

 private:
  bool Prepare();
  void Loop();
  bool Drain();
  bool TakePacket(bool* empty);

  ComPointer<IAudioCaptureClient> service_;
  std::optional<BlockCutter> cutter_;  // owned by the thread
};

class CaptureStream final : public PacketStream {
 public:
  // Null, traced, when the endpoint cannot be opened.
  static std::shared_ptr<CaptureStream> Open(Tracer trace, IMMDevice& endpoint,
                                             const std::array<int, 2>& channel_priority,
                                             std::shared_ptr<AudioDeviceBuffer> buffer,
                                             std::shared_ptr<SoundStatus> status,
                                             std::shared_ptr<MicrophoneVolumeThreads> volume);

  const char* ThreadName() const override { return "rtc_core_audio_capture_thread"; }
  const char* Purpose() const override { return "recording"; }

 private:
  CaptureStream(Tracer trace, std::shared_ptr<AudioDeviceBuffer> buffer,
                std::shared_ptr<SoundStatus> status,
                std::shared_ptr<MicrophoneVolumeThreads> volume);

  const char* Side() const override { return "capture"; }
  const char* ShortSide() const override { return "rec"; }
  void Measure(UINT64 counter, const BlockCutter& cutter) override;
  void Deliver(const uint8_t* block) override;
  void AfterPacket() override { volume_->TakeNewLevel(); }
  void ReportEnd() override;

  const std::shared_ptr<SoundStatus> status_;
  const std::shared_ptr<MicrophoneVolumeThreads> volume_;
  int32_t delay_ms_ = 0;  // of the next block
};

class LoopbackStream final : public PacketStream {
 public:
  static std::shared_ptr<LoopbackStream> Open(Tracer trace, IMMDevice& endpoint,
                                              const std::array<int, 2>& channel_priority,
                                              std::shared_ptr<AudioDeviceBuffer> buffer);

  const char* ThreadName() const override { return "rtc_core_audio_loopback_thread"; }
  const char* Purpose() const override { return "looopback"; }

 private:
  using PacketStream::PacketStream;

  const char* Side() const override { return "loopback"; }
  const char* ShortSide() const override { return "loopback"; }
  bool Arm() override;
  void Deliver(const uint8_t* block) override;
  void ReportEnd() override;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_CAPTURE_STREAM_H_
