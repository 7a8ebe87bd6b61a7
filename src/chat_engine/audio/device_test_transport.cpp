/*
 * Handles the device module's audio blocks during a device test. A captured block is either stored
 * as 32 kHz mono for a recording or measured for the level report, and a playout block is filled
 * from a coded file or else from a media file. Host threads set up files and buffers first and
 * then switch them on under lock_, which the device threads take for each block. Slow work, such
 * as opening files, compressing and writing, is kept outside that lock so that audio does not wait
 * for it.
 */
#include "chat_engine/audio/device_test_transport.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>
#include <utility>

#include "modules/audio_processing/compression/compression.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kCodedRate = 32000;
constexpr int32_t kCodedBlock = kCodedRate / 100;
// 320000 samples, which are 1000 blocks of 320.
constexpr size_t kLongestRecording = 10 * kCodedRate;

// How strongly a recording is to be compressed, so that loud and quiet speakers are heard alike;
// none for silence and for one that is right as it is.
std::optional<float> CompressionRatio(const std::vector<int16_t>& recording) {
  float envelope = 0;
  float sum = 0;
  int32_t count = 0;
  for (int16_t sample : recording) {
    const float magnitude = std::abs(static_cast<float>(sample));
    // The weight of the old value. The envelope closes 1% of the gap per sample when it rises but
    // only 0.01% when it falls, so it follows peaks and bridges short pauses. From 0, a sample of
    // 1000 lifts it to about 10.
    const float smoothing = magnitude > envelope ? 0.99f : 0.9999f;
    envelope = (1 - smoothing) * magnitude + smoothing * envelope;
    // Silence before the first sound stays out of the average, which it would otherwise pull down
    // and so raise the ratio.
    if (envelope > 0.05f) {
      sum += envelope;
      ++count;
    }
  }
  if (count == 0) return {};
  // A mean envelope of 6553 is 0.2 of full scale, times 1.5 is 0.3, and 0.6 / 0.3 gives a ratio of
  // about 2. Louder recordings get a smaller one.
  const float ratio = 0.6f / (sum / static_cast<float>(count) / 32767 * 1.5f);
  return ratio == 1 ? std::nullopt : std::optional(ratio);
}

}  // namespace

void DeviceTestTransport::SetReportInterval(int32_t interval_ms) {
  std::lock_guard<std::mutex> guard(lock_);
  // Blocks last 10 ms, so 200 ms become 20 blocks, and 205 ms do too. Below 10 ms the result is
  // not positive and every block is due.
  report_interval_ = interval_ms / 10;
}

void DeviceTestTransport::ReportLevels(bool report) {
  std::lock_guard<std::mutex> guard(lock_);
  reports_levels_ = report;
}

int32_t DeviceTestTransport::StartRecording(const char* file) {
  // Finishes a running recording with its own writer before that is replaced. It also clears
  // is_recording_, without which the device thread could use the buffer while it is set up below.
  StopRecording();
  if (!file) return -1;
  std::string name = file;
  // Puts the last three characters in lower case, so "MIC.AAC" is opened as "MIC.aac". Names
  // shorter than three characters skip the loop.
  for (size_t i = name.size() < 3 ? name.size() : name.size() - 3; i < name.size(); ++i) {
    if (name[i] >= 'A' && name[i] <= 'Z') name[i] = static_cast<char>(name[i] - 'A' + 'a');
  }
  writer_ = CreateCodedFileWriter();
  if (!writer_->Open(name.c_str(), kCodedRate, 1)) return -1;
  // Takes all the memory now. Record() stops at the same limit, so the device thread never makes
  // the vector grow, and clear() keeps the capacity.
  recording_.reserve(kLongestRecording);
  recording_.clear();
  recording_resampler_.emplace();
  std::lock_guard<std::mutex> guard(lock_);
  // Set last, because from here on the device thread uses the buffer and the resampler.
  is_recording_ = true;
  return 0;
}

bool DeviceTestTransport::StopRecording() {
  {
    std::lock_guard<std::mutex> guard(lock_);
    // Nothing to stop counts as success, so StartRecording() and the destructor can call this at
    // any time.
    if (!is_recording_) return true;
    is_recording_ = false;
  }
  std::optional<Compression> compression;
  if (const auto ratio = CompressionRatio(recording_)) compression.emplace(*ratio);
  for (size_t at = 0; at + kCodedBlock <= recording_.size(); at += kCodedBlock) {
    if (compression) compression->Process(&recording_[at], kCodedBlock);
    writer_->Write(&recording_[at]);
  }
  return writer_->Close();
}

int32_t DeviceTestTransport::PlayMediaFile(const char* file) {
  StopFile();
  // Set() is called for a null name too, which is how StopFile() clears the file, so null has to
  // be turned into 1 separately.
  return media_file_.Set(file) == 0 && file ? 0 : 1;
}

int32_t DeviceTestTransport::PlayCodedFile(const char* file, int32_t bit_rate) {
  StopFile();
  auto reader = CreateCodedFileReader();
  reader->SetBitRate(bit_rate);
  if (!reader->Open(file)) return -1;
  std::lock_guard<std::mutex> guard(lock_);
  // Samples left over from the previous file would otherwise be heard at the start of this one.
  decoded_.Clear();
  coded_file_ = std::move(reader);
  return 0;
}

void DeviceTestTransport::StopFile() {
  media_file_.Set(nullptr);
  std::lock_guard<std::mutex> guard(lock_);
  coded_file_.reset();
}

int32_t DeviceTestTransport::OnRecordedData(const void* samples, uint32_t samples_per_channel,
                                            uint8_t, uint8_t channels, uint32_t sample_rate_hz,
                                            uint32_t, int32_t, uint32_t, bool,
                                            uint32_t& new_mic_level) {
  new_mic_level = 0;
  const auto* block = static_cast<const int16_t*>(samples);
  const auto count = static_cast<int32_t>(samples_per_channel);
  int32_t level = 0;
  {
    std::lock_guard<std::mutex> guard(lock_);
    if (is_recording_) return Record(block, count, channels, static_cast<int32_t>(sample_rate_hz));
    if (!MeasureLevel(block, count, channels)) return 0;
    // Copied so that the listener is called without lock_. The mutex is not recursive, so a
    // listener that called back into a setter would otherwise block for ever.
    level = smoothed_level_;
  }
  listener_.Tell([level](JitterStatisticsCallback& listener) {
    const UserVolume local{-1, level};
    listener.OnVolumes(&local, 1, level);
  });
  return 0;
}

int32_t DeviceTestTransport::Record(const int16_t* samples, int32_t samples_per_channel,
                                    int32_t channels, int32_t sample_rate_hz) {
  int16_t block[kCodedBlock];
  if (Resample(samples, samples_per_channel, channels, sample_rate_hz, block, kCodedBlock, 1,
               kCodedRate, &*recording_resampler_) < 0) {
    return -1;
  }
  // After ten seconds further blocks are dropped, but the recording stays on until
  // StopRecording().
  if (recording_.size() + kCodedBlock <= kLongestRecording) {
    recording_.insert(recording_.end(), block, block + kCodedBlock);
  }
  return 0;
}

// True when a report is due.
bool DeviceTestTransport::MeasureLevel(const int16_t* samples, int32_t samples_per_channel,
                                       int32_t channels) {
  const int32_t count = std::min(samples_per_channel * channels, kMaxDataSizeSamples);
  std::copy_n(samples, count, frame_.data_);
  frame_.samples_per_channel_ = count / channels;
  frame_.num_channels_ = channels;
  level_.ComputeLevel(frame_);
  // A steady level L brings this close to 28 L. Level 5 gives 42, 71, 91 and so on, and integer
  // division makes it settle at 137 instead of 140.
  smoothed_level_ = (smoothed_level_ + 12 * level_.Level()) * 7 / 10;
  if (blocks_ < report_interval_) {
    ++blocks_;
    return false;
  }
  blocks_ = 0;
  return reports_levels_;
}

int32_t DeviceTestTransport::NeedMorePlayData(uint32_t samples_per_channel,
                                              uint8_t bytes_per_sample, uint8_t channels,
                                              uint32_t sample_rate_hz, void* samples,
                                              uint32_t& samples_out) {
  // Silence for whatever no file fills. bytes_per_sample has to cover all channels, since the
  // channel count is not a factor here.
  memset(samples, 0, size_t{samples_per_channel} * bytes_per_sample);
  samples_out = samples_per_channel;
  auto* out = static_cast<int16_t*>(samples);
  const auto rate = static_cast<int32_t>(sample_rate_hz);
  {
    std::lock_guard<std::mutex> guard(lock_);
    int16_t frame[2 * kCodedBlock];
    int32_t count = 0;
    // Decodes until one 10 ms block is there, and what a frame has beyond that waits in decoded_.
    // At the end of the file the reader is dropped, a rest shorter than a block is not played, and
    // the media file gets its turn in this same block.
    while (coded_file_ && decoded_.size() < kCodedBlock) {
      if (coded_file_->ReadFrame(frame, &count)) {
        decoded_.Append(frame, static_cast<size_t>(count));
      } else {
        coded_file_.reset();
      }
    }
    if (coded_file_) {
      decoded_.Take(frame, kCodedBlock);
      const int result = Resample(frame, kCodedBlock, 1, kCodedRate, out,
                                  static_cast<int>(samples_per_channel) * channels, channels, rate,
                                  &playout_resampler_);
      return result < 0 ? -1 : 0;
    }
  }
  return media_file_.Mix(channels, rate, out);
}

}  // namespace OrvanRTC
