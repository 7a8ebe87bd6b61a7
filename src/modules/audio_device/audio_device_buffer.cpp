#include "modules/audio_device/audio_device_buffer.h"

#include <algorithm>
#include <cstring>

#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kBlocksBetweenDelayLogs = 500;  // 5 s
constexpr int32_t kHighDelayMs = 300;

}  // namespace

AudioDeviceBuffer::AudioDeviceBuffer() : blocks_since_delay_log_(kBlocksBetweenDelayLogs) {
  trace_.Memory("OrvanRTC::AudioDeviceBuffer::AudioDeviceBuffer created");
}

AudioDeviceBuffer::~AudioDeviceBuffer() {
  trace_.Memory("OrvanRTC::AudioDeviceBuffer::~AudioDeviceBuffer destroyed");
}

void AudioDeviceBuffer::SetId(int32_t id) {
  trace_ = Tracer(kModuleAudioDevice, id);
  trace_.Memory("AudioDeviceBuffer::SetId(id=%d)", id);
}

int32_t AudioDeviceBuffer::RegisterAudioCallback(AudioTransport* transport) {
  std::lock_guard capture_guard(*capture_lock_);
  std::lock_guard render_guard(*render_lock_);
  transport_ = transport;
  return 0;
}

int32_t AudioDeviceBuffer::InitPlayout() {
  trace_.Memory("OrvanRTC::AudioDeviceBuffer::InitPlayout");
  return 0;
}

int32_t AudioDeviceBuffer::InitRecording() {
  trace_.Memory("OrvanRTC::AudioDeviceBuffer::InitRecording");
  return 0;
}

int32_t AudioDeviceBuffer::SetRate(const char* setting, uint32_t hz, Format& format) {
  trace_.Memory("AudioDeviceBuffer::%s(fsHz=%u)", setting, hz);
  std::lock_guard guard(*lock_);
  format.sample_rate_hz = hz;
  return 0;
}

int32_t AudioDeviceBuffer::SetChannels(const char* setting, uint8_t channels, Format& format) {
  trace_.Memory("AudioDeviceBuffer::%s(channels=%u)", setting, channels);
  std::lock_guard guard(*lock_);
  format.channels = channels;
  return 0;
}

int32_t AudioDeviceBuffer::SetRecordingSampleRate(uint32_t hz) {
  return SetRate("SetRecordingSampleRate", hz, recording_);
}

int32_t AudioDeviceBuffer::SetPlayoutSampleRate(uint32_t hz) {
  return SetRate("SetPlayoutSampleRate", hz, playout_);
}

int32_t AudioDeviceBuffer::SetLoopbackSampleRate(uint32_t hz) {
  return SetRate("SetLoopbackSampleRate", hz, loopback_);
}

uint32_t AudioDeviceBuffer::RecordingSampleRate() const {
  std::lock_guard guard(*lock_);
  return recording_.sample_rate_hz;
}

uint32_t AudioDeviceBuffer::PlayoutSampleRate() const {
  std::lock_guard guard(*lock_);
  return playout_.sample_rate_hz;
}

int32_t AudioDeviceBuffer::SetRecordingChannels(uint8_t channels) {
  return SetChannels("SetRecordingChannels", channels, recording_);
}

int32_t AudioDeviceBuffer::SetPlayoutChannels(uint8_t channels) {
  return SetChannels("SetPlayoutChannels", channels, playout_);
}

int32_t AudioDeviceBuffer::SetLoopbackChannels(uint8_t channels) {
  return SetChannels("SetLoopbackChannels", channels, loopback_);
}

int32_t AudioDeviceBuffer::SetRecordingChannel(ChannelType channel) {
  std::lock_guard guard(*lock_);
  if (recording_.channels == 1) return -1;
  recording_.selection = channel;
  return 0;
}

int32_t AudioDeviceBuffer::RecordingChannel(ChannelType* channel) const {
  std::lock_guard guard(*lock_);
  *channel = recording_.selection;
  return 0;
}

// A refused block leaves nothing behind that could be delivered.
bool AudioDeviceBuffer::Begin(Block& block, const Format& format, uint32_t samples_per_channel) {
  block.samples_per_channel = 0;
  const uint64_t bytes = uint64_t{samples_per_channel} * format.BytesPerSample();
  if (format.BytesPerSample() == 0 || bytes > kMaxDeviceBlockBytes) return false;
  block.format = format;
  block.samples_per_channel = samples_per_channel;
  return true;
}

int32_t AudioDeviceBuffer::SetRecordedBuffer(const void* samples, uint32_t samples_per_channel) {
  std::lock_guard guard(*lock_);
  Block& block = recorded_block_;
  if (!Begin(block, recording_, samples_per_channel)) return -1;
  if (block.format.TakesOneOfTwo()) {
    const auto* source = static_cast<const int16_t*>(samples);
    if (block.format.selection == kChannelRight) ++source;
    auto* target = reinterpret_cast<int16_t*>(block.data);
    for (uint32_t i = 0; i < samples_per_channel; ++i) target[i] = source[2 * i];
  } else {
    std::memcpy(block.data, samples, block.Bytes());
  }
  if (recorded_file_->Open()) {
    recorded_file_->Write(block.data, static_cast<int>(block.Bytes()));
  }
  return 0;
}

int32_t AudioDeviceBuffer::SetLoopbackBuffer(const void* samples, uint32_t samples_per_channel) {
  std::lock_guard guard(*lock_);
  if (!Begin(loopback_block_, loopback_, samples_per_channel)) return -1;
  std::memcpy(loopback_block_.data, samples, loopback_block_.Bytes());
  return 0;
}

void AudioDeviceBuffer::SetVQEData(int32_t playout_delay_ms, int32_t recording_delay_ms,
                                   int32_t clock_drift) {
  if (blocks_since_delay_log_ < kBlocksBetweenDelayLogs) {
    ++blocks_since_delay_log_;
  } else if (playout_delay_ms + recording_delay_ms > kHighDelayMs) {
    blocks_since_delay_log_ = 0;
    ENGINE_LOG(kLogWarning) << "High audio device delay reported (render=" << playout_delay_ms
                            << " ms, capture=" << recording_delay_ms << " ms)";
  }
  playout_delay_ms_ = playout_delay_ms;
  recording_delay_ms_ = recording_delay_ms;
  clock_drift_ = clock_drift;
}

int32_t AudioDeviceBuffer::DeliverRecordedData() {
  std::lock_guard guard(*capture_lock_);
  const Block& block = recorded_block_;
  if (block.samples_per_channel == 0 || block.format.sample_rate_hz == 0) return -1;
  if (!transport_) {
    trace_.Warning("failed to deliver recorded data (AudioTransport does not exist)");
    return 0;
  }
  const int32_t delay_ms = std::max(playout_delay_ms_ + recording_delay_ms_, 0);
  uint32_t new_mic_level = 0;
  const int32_t result = transport_->OnRecordedData(
      block.data, block.samples_per_channel, block.format.BytesPerSample(),
      block.format.DeliveredChannels(), block.format.sample_rate_hz,
      static_cast<uint32_t>(delay_ms), clock_drift_, current_mic_level_, typing_, new_mic_level);
  ++recorded_blocks_;
  if (result != -1) new_mic_level_ = new_mic_level;
  return 0;
}

int32_t AudioDeviceBuffer::DeliverLoopbackData() {
  std::lock_guard guard(*capture_lock_);
  const Block& block = loopback_block_;
  if (block.samples_per_channel == 0 || block.format.sample_rate_hz == 0) return -1;
  if (!transport_) {
    trace_.Warning("failed to deliver loopback data (AudioTransport does not exist)");
    return 0;
  }
  transport_->OnLoopbackData(block.data, block.samples_per_channel, block.format.BytesPerSample(),
                             block.format.DeliveredChannels(), block.format.sample_rate_hz);
  return 0;
}

int32_t AudioDeviceBuffer::RequestPlayoutData(uint32_t samples_per_channel) {
  Block& block = playout_block_;
  {
    std::lock_guard guard(*lock_);
    if (!Begin(block, playout_, samples_per_channel)) return -1;
    if (block.format.sample_rate_hz == 0) {
      block.samples_per_channel = 0;
      return -1;
    }
  }
  // Where the transport gives nothing there is silence, not the previous block over and over.
  std::memset(block.data, 0, block.Bytes());
  std::lock_guard guard(*render_lock_);
  if (!transport_) {
    trace_.Warning("failed to feed data to playout (AudioTransport does not exist)");
    return 0;
  }
  uint32_t samples_out = 0;
  const int32_t result = transport_->NeedMorePlayData(
      samples_per_channel, block.format.BytesPerSample(), block.format.channels,
      block.format.sample_rate_hz, block.data, samples_out);
  ++playout_requests_;
  if (result != 0) {
    trace_.Error("NeedMorePlayData() failed");
  }
  return static_cast<int32_t>(samples_out);
}

int32_t AudioDeviceBuffer::GetPlayoutData(void* samples) {
  std::lock_guard guard(*lock_);
  const Block& block = playout_block_;
  std::memcpy(samples, block.data, block.Bytes());
  if (played_file_->Open()) played_file_->Write(block.data, static_cast<int>(block.Bytes()));
  return static_cast<int32_t>(block.samples_per_channel);
}

int32_t AudioDeviceBuffer::StartFile(const char* caller, const char* name_utf8, FileWrapper& file) {
  StopFile(caller, file);
  return file.OpenFile(name_utf8, false);
}

int32_t AudioDeviceBuffer::StopFile(const char* caller, FileWrapper& file) {
  trace_.Memory("OrvanRTC::AudioDeviceBuffer::%s", caller);
  file.Flush();
  return file.CloseFile();
}

int32_t AudioDeviceBuffer::StartInputFileRecording(const char* name_utf8) {
  return StartFile("StartInputFileRecording", name_utf8, *recorded_file_);
}

int32_t AudioDeviceBuffer::StopInputFileRecording() {
  return StopFile("StopInputFileRecording", *recorded_file_);
}

int32_t AudioDeviceBuffer::StartOutputFileRecording(const char* name_utf8) {
  return StartFile("StartOutputFileRecording", name_utf8, *played_file_);
}

int32_t AudioDeviceBuffer::StopOutputFileRecording() {
  return StopFile("StopOutputFileRecording", *played_file_);
}

}  // namespace OrvanRTC
