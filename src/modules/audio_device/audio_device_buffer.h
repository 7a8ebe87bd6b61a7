// Stands between a device's threads and the engine: carries 10 ms blocks, and what belongs to them,
// to and from the registered transport.
#ifndef MODULES_AUDIO_DEVICE_AUDIO_DEVICE_BUFFER_H_
#define MODULES_AUDIO_DEVICE_AUDIO_DEVICE_BUFFER_H_

#include <atomic>
#include <cstdint>
#include <memory>

#include "modules/audio_device/audio_device_defines.h"
#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/file_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Samples are interleaved 16-bit PCM. A device sets the formats before blocks flow, then calls for
// each recorded block: SetRecordedBuffer, SetVQEData, SetTypingStatus, DeliverRecordedData,
// NewMicLevel; for each playout block: RequestPlayoutData, GetPlayoutData; for each loopback block:
// SetLoopbackBuffer, DeliverLoopbackData. One thread at a time works on a direction.
class AudioDeviceBuffer {
 public:
  AudioDeviceBuffer();
  virtual ~AudioDeviceBuffer();
  AudioDeviceBuffer(const AudioDeviceBuffer&) = delete;
  AudioDeviceBuffer& operator=(const AudioDeviceBuffer&) = delete;

  void SetId(int32_t id);
  // Waits for a transport call in progress; null unregisters.
  int32_t RegisterAudioCallback(AudioTransport* transport);

  int32_t InitPlayout();
  int32_t InitRecording();

  int32_t SetRecordingSampleRate(uint32_t hz);
  int32_t SetPlayoutSampleRate(uint32_t hz);
  int32_t SetLoopbackSampleRate(uint32_t hz);
  uint32_t RecordingSampleRate() const;  // 0: not set
  uint32_t PlayoutSampleRate() const;

  int32_t SetRecordingChannels(uint8_t channels);
  int32_t SetPlayoutChannels(uint8_t channels);
  int32_t SetLoopbackChannels(uint8_t channels);
  // Which channel of a stereo recording is delivered; -1 while recording is mono.
  int32_t SetRecordingChannel(ChannelType channel);
  int32_t RecordingChannel(ChannelType* channel) const;

  // -1 when no format is set or the block is too long; nothing of it is delivered then.
  int32_t SetRecordedBuffer(const void* samples, uint32_t samples_per_channel);
  int32_t SetLoopbackBuffer(const void* samples, uint32_t samples_per_channel);

  void SetVQEData(int32_t playout_delay_ms, int32_t recording_delay_ms, int32_t clock_drift);
  void SetCurrentMicLevel(uint32_t level) { current_mic_level_ = level; }
  uint32_t NewMicLevel() const { return new_mic_level_; }  // 0: leave it
  void SetTypingStatus(bool typing) { typing_ = typing; }

  // 0 also when no transport is registered.
  int32_t DeliverRecordedData();
  int32_t DeliverLoopbackData();

  // Samples per channel that the transport gave; what it does not give is silence.
  virtual int32_t RequestPlayoutData(uint32_t samples_per_channel);
  // Copies the requested block and answers its samples per channel.
  virtual int32_t GetPlayoutData(void* samples);

  int32_t StartInputFileRecording(const char* name_utf8);
  int32_t StopInputFileRecording();
  int32_t StartOutputFileRecording(const char* name_utf8);
  int32_t StopOutputFileRecording();

  // Transport calls so far.
  int32_t RecordedBlockCount() const { return recorded_blocks_; }
  int32_t PlayoutRequestCount() const { return playout_requests_; }

 private:
  struct Format {
    uint32_t sample_rate_hz = 0;  // 0: not set
    uint8_t channels = 0;         // of the device; 0: not set
    ChannelType selection = kChannelBoth;

    bool TakesOneOfTwo() const { return channels == 2 && selection != kChannelBoth; }
    uint8_t DeliveredChannels() const { return TakesOneOfTwo() ? 1 : channels; }
    uint8_t BytesPerSample() const { return static_cast<uint8_t>(2 * DeliveredChannels()); }
  };
  // A block keeps the format that it came in; the direction's thread alone works on it.
  struct Block {
    Format format;
    uint32_t samples_per_channel = 0;  // 0: nothing to deliver
    alignas(16) uint8_t data[kMaxDeviceBlockBytes] = {};

    uint32_t Bytes() const { return samples_per_channel * format.BytesPerSample(); }
  };

  int32_t SetRate(const char* setting, uint32_t hz, Format& format);
  int32_t SetChannels(const char* setting, uint8_t channels, Format& format);
  static bool Begin(Block& block, const Format& format, uint32_t samples_per_channel);
  int32_t StartFile(const char* caller, const char* name_utf8, FileWrapper& file);
  int32_t StopFile(const char* caller, FileWrapper& file);

  Tracer trace_{kModuleAudioDevice};  // set before the threads run

  // Formats and files. Never held during a transport call.
  const std::unique_ptr<CriticalSectionWrapper> lock_ = CriticalSectionWrapper::Create();
  Format recording_;
  Format playout_;
  Format loopback_;
  const std::unique_ptr<FileWrapper> recorded_file_ = FileWrapper::Create();
  const std::unique_ptr<FileWrapper> played_file_ = FileWrapper::Create();

  // Held during the transport's calls, each by its direction, so that a host that blocks while it
  // sends still hears the others. Both, in this order, guard the pointer.
  const std::unique_ptr<CriticalSectionWrapper> capture_lock_ = CriticalSectionWrapper::Create();
  const std::unique_ptr<CriticalSectionWrapper> render_lock_ = CriticalSectionWrapper::Create();
  AudioTransport* transport_ = nullptr;

  Block recorded_block_;
  Block playout_block_;
  Block loopback_block_;

  std::atomic<uint32_t> current_mic_level_ = 0;
  std::atomic<uint32_t> new_mic_level_ = 0;
  std::atomic<bool> typing_ = false;
  std::atomic<int32_t> playout_delay_ms_ = 0;
  std::atomic<int32_t> recording_delay_ms_ = 0;
  std::atomic<int32_t> clock_drift_ = 0;
  int32_t blocks_since_delay_log_;  // recording thread
  std::atomic<int32_t> recorded_blocks_ = 0;
  std::atomic<int32_t> playout_requests_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_AUDIO_DEVICE_BUFFER_H_
