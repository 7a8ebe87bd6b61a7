/*
 * Resamples 10 ms blocks of mono or interleaved stereo, running one PushSincResampler for each
 * channel. The free Resample() checks the request, sets up the PushResampler when rates or
 * channels differ from the last call, and changes the channel count around the filtering: down to
 * mono before it, up to stereo after it. Stereo is split into two arrays, filtered and woven
 * together again. The filters carry history from block to block, so a stream must keep its object
 * and its settings.
 */
#include "common_audio/resampler/push_resampler.h"

#include <algorithm>

#include "common_audio/audio_frame.h"
#include "common_audio/resampler/push_sinc_resampler.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace(kModuleAudioEngine, 0);
constexpr int kBlocksPerSecond = 100;
// 4900 Hz gives 49 samples in 10 ms, the shortest block longer than the 48 that PushSincResampler
// requires.
constexpr int kMinSourceRateHz = 4900;  // below, a block is too short for the kernel
constexpr int kMaxResampleBlock = 960;  // samples per channel

}  // namespace

PushResampler::PushResampler() = default;
// Defined here, where PushSincResampler is a complete type; the header only declares it, and
// unique_ptr could not delete it there.
PushResampler::~PushResampler() = default;

int PushResampler::InitializeIfNeeded(int source_rate_hz, int destination_rate_hz, int channels) {
  // Unchanged settings must return before the filters are rebuilt, or every block would start
  // again without history.
  if (source_rate_hz == source_rate_hz_ && destination_rate_hz == destination_rate_hz_ &&
      channels == channels_) {
    return 0;
  }
  // A destination rate below 100 Hz would give a block of no samples. All checks come before the
  // first member is written, so a refusal leaves the old set-up usable.
  if (source_rate_hz < kMinSourceRateHz || destination_rate_hz < kBlocksPerSecond ||
      (channels != 1 && channels != 2)) {
    return -1;
  }

  source_rate_hz_ = source_rate_hz;
  destination_rate_hz_ = destination_rate_hz;
  channels_ = channels;
  // Whole samples only: 22050 Hz gives blocks of 220, and the filter's ratio follows from the
  // block sizes, not from the rates.
  const int source_block = source_rate_hz / kBlocksPerSecond;
  const int destination_block = destination_rate_hz / kBlocksPerSecond;
  left_ = std::make_unique<PushSincResampler>(source_block, destination_block);
  // After a change from stereo to mono the right filter and the arrays stay allocated but are not
  // used.
  if (channels == 2) {
    right_ = std::make_unique<PushSincResampler>(source_block, destination_block);
    source_left_ = std::make_unique<int16_t[]>(static_cast<size_t>(source_block));
    source_right_ = std::make_unique<int16_t[]>(static_cast<size_t>(source_block));
    destination_left_ = std::make_unique<int16_t[]>(static_cast<size_t>(destination_block));
    destination_right_ = std::make_unique<int16_t[]>(static_cast<size_t>(destination_block));
  }
  return 0;
}

int PushResampler::Resample(const int16_t* source, int source_length, int16_t* destination,
                            int destination_capacity) {
  const int source_block = source_rate_hz_ / kBlocksPerSecond;
  const int destination_block = destination_rate_hz_ / kBlocksPerSecond;
  if (source_length != source_block * channels_ ||
      destination_capacity < destination_block * channels_) {
    return -1;
  }
  // Equal rates bypass the filters, so this path adds no delay.
  if (source_rate_hz_ == destination_rate_hz_) {
    std::copy_n(source, source_length, destination);
    return source_length;
  }
  if (channels_ == 1) {
    return left_->Resample(source, source_length, destination, destination_capacity);
  }

  int16_t* const source_channels[] = {source_left_.get(), source_right_.get()};
  const int16_t* const destination_channels[] = {destination_left_.get(), destination_right_.get()};
  Deinterleave(source, source_block, channels_, source_channels);
  left_->Resample(source_left_.get(), source_block, destination_left_.get(), destination_block);
  right_->Resample(source_right_.get(), source_block, destination_right_.get(), destination_block);
  // Interleave returns samples per channel, while this method counts those of all channels: 480
  // becomes 960 for stereo.
  return channels_ * Interleave(destination_channels, destination_block, channels_, destination);
}

int Deinterleave(const int16_t* interleaved, int samples_per_channel, int channels,
                 int16_t* const* channel_arrays) {
  // With two channels, the samples 0, 2, 4 go to the first array and 1, 3, 5 to the second.
  for (int channel = 0; channel < channels; ++channel) {
    int16_t* samples = channel_arrays[channel];
    for (int i = 0; i < samples_per_channel; ++i) samples[i] = interleaved[i * channels + channel];
  }
  return samples_per_channel;
}

int Interleave(const int16_t* const* channel_arrays, int samples_per_channel, int channels,
               int16_t* interleaved) {
  for (int channel = 0; channel < channels; ++channel) {
    const int16_t* samples = channel_arrays[channel];
    for (int i = 0; i < samples_per_channel; ++i) interleaved[i * channels + channel] = samples[i];
  }
  return samples_per_channel;
}

int Resample(const int16_t* source, int samples_per_channel, int source_channels,
             int source_rate_hz, int16_t* destination, int destination_capacity,
             int destination_channels, int destination_rate_hz, PushResampler* resampler) {
  if (source_rate_hz < 1) {
    kTrace.Error("Resample() source sample rate %d < 0", source_rate_hz);
    return -2;
  }
  if (destination_rate_hz < 1) {
    kTrace.Error("Resample() destination sample rate %d < 0", destination_rate_hz);
    return -3;
  }
  // Samples of all channels in 10 ms: 48000 Hz in stereo needs 480 * 2 = 960. The product is
  // formed in 64 bits so that it cannot overflow before it is compared.
  const int64_t needed = int64_t{destination_rate_hz / kBlocksPerSecond} * destination_channels;
  if (samples_per_channel > kMaxResampleBlock || needed > destination_capacity ||
      needed > kMaxDataSizeSamples) {
    kTrace.Error("Resample() resampling failed");
    return -5;
  }

  const bool to_mono = source_channels == 2 && destination_channels == 1;
  const bool to_stereo = source_channels == 1 && destination_channels == 2;
  const bool convertible = to_mono || to_stereo || source_channels == destination_channels;
  // The channels that pass through the filter: one whenever the count changes, so that mixing down
  // or doubling needs a single filter.
  const int channels = to_mono || to_stereo ? 1 : source_channels;
  // An unsupported pair of counts skips the set-up and leaves the resampler as it was. Equal
  // counts above two get past the first test, but InitializeIfNeeded refuses them.
  if (!convertible ||
      resampler->InitializeIfNeeded(source_rate_hz, destination_rate_hz, channels) != 0) {
    kTrace.Error("Resample() unable to resample, src splr %d dst splr %d chans %d", source_rate_hz,
                 destination_rate_hz, channels);
    return -4;
  }

  // Holds the input when mixing down or the output when doubling; one call never does both.
  int16_t mono[kMaxDataSizeSamples];
  if (to_mono) {
    AudioFrameOps::StereoToMonoSamples(source, samples_per_channel, mono);
    source = mono;
  }
  // The capacity passed here is that of the mono array; the caller's own buffer was already
  // compared with the needed size above. A block that is not exactly 10 ms long yields -1 here.
  const int written = resampler->Resample(source, samples_per_channel * channels,
                                          to_stereo ? mono : destination, kMaxDataSizeSamples);
  if (written < 0) {
    kTrace.Error("Resample() resampling failed");
    return -5;
  }
  // For 48000 Hz output, mono to stereo returns 960, while stereo to stereo returns 480 below.
  if (to_stereo) return 2 * AudioFrameOps::MonoToStereoSamples(mono, written, destination);
  return written / channels;
}

}  // namespace OrvanRTC
