// One channel of 16-bit sound, block by block, over a SincResampler.
#ifndef COMMON_AUDIO_RESAMPLER_PUSH_SINC_RESAMPLER_H_
#define COMMON_AUDIO_RESAMPLER_PUSH_SINC_RESAMPLER_H_

#include <cstdint>
#include <memory>

#include "common_audio/resampler/sinc_resampler.h"

namespace OrvanRTC {

class PushSincResampler : public SincResamplerCallback {
 public:
  // Block sizes in samples; the source block must be longer than 48.
  PushSincResampler(int source_frames, int destination_frames);

  // Takes exactly one source block and returns the destination block size. The output lags by 16
  // source samples, plus what ChunkSize cuts off.
  int Resample(const int16_t* source, int source_length, int16_t* destination,
               int destination_capacity);

  void Run(int frames, float* destination) override;

 private:
  std::unique_ptr<SincResampler> resampler_;
  std::unique_ptr<float[]> float_buffer_;  // one destination block
  const int16_t* source_ptr_ = nullptr;    // set during Resample only
  const int destination_frames_;
  bool first_pass_ = true;
  int source_available_ = 0;
};

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_RESAMPLER_PUSH_SINC_RESAMPLER_H_
