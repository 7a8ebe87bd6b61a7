// 10 ms blocks of mono or stereo sound from one rate to another, with or without a change of the
// channel count. Keep one PushResampler a stream, since it holds the filters' history.
#ifndef COMMON_AUDIO_RESAMPLER_PUSH_RESAMPLER_H_
#define COMMON_AUDIO_RESAMPLER_PUSH_RESAMPLER_H_

#include <cstdint>
#include <memory>

namespace OrvanRTC {

class PushSincResampler;

class PushResampler {
 public:
  PushResampler();
  ~PushResampler();

  // Rates in Hz, one or two channels. A change loses the history. 0, or -1 for values that cannot
  // be served; the set-up then stays as it was.
  int InitializeIfNeeded(int source_rate_hz, int destination_rate_hz, int channels);

  // Lengths count the samples of all channels; source_length is exactly 10 ms. Returns the samples
  // written, or -1.
  int Resample(const int16_t* source, int source_length, int16_t* destination,
               int destination_capacity);

 private:
  std::unique_ptr<PushSincResampler> left_;
  std::unique_ptr<PushSincResampler> right_;  // this and the arrays: stereo only
  int32_t source_rate_hz_ = 0;
  int32_t destination_rate_hz_ = 0;
  int32_t channels_ = 0;
  std::unique_ptr<int16_t[]> source_left_;
  std::unique_ptr<int16_t[]> source_right_;
  std::unique_ptr<int16_t[]> destination_left_;
  std::unique_ptr<int16_t[]> destination_right_;
};

// Between one interleaved array and one array a channel; both return the samples per channel.
int Deinterleave(const int16_t* interleaved, int samples_per_channel, int channels,
                 int16_t* const* channel_arrays);
int Interleave(const int16_t* const* channel_arrays, int samples_per_channel, int channels,
               int16_t* interleaved);

// Converts 10 ms, at most 960 samples per channel, to another rate and channel count. Returns the
// samples per channel written (mono to stereo: the samples of both channels), or
// -2 bad source rate, -3 bad destination rate, -4 rates or channels that cannot be served, -5 a
// block of the wrong size or too little room. destination_capacity counts the samples of all
// channels.
int Resample(const int16_t* source, int samples_per_channel, int source_channels,
             int source_rate_hz, int16_t* destination, int destination_capacity,
             int destination_channels, int destination_rate_hz, PushResampler* resampler);

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_RESAMPLER_PUSH_RESAMPLER_H_
