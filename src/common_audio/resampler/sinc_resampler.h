// Resampler for any ratio of rates: windowed sinc in floating point, fed through a callback.
#ifndef COMMON_AUDIO_RESAMPLER_SINC_RESAMPLER_H_
#define COMMON_AUDIO_RESAMPLER_SINC_RESAMPLER_H_

#include <memory>

#include "common_audio/resampler/sinc_convolution.h"
#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {

class SincResamplerCallback {
 public:
  virtual ~SincResamplerCallback() = default;
  // Fills destination with the next frames of input.
  virtual void Run(int frames, float* destination) = 0;
};

class SincResampler {
 public:
  static constexpr int kKernelSize = kSincTaps;
  static constexpr int kKernelOffsets = 32;  // sub-sample positions; both ends have a kernel

  // io_ratio is source rate / destination rate. The callback is always asked for request_frames at
  // a time, which must be more than 48.
  SincResampler(double io_ratio, int request_frames, SincResamplerCallback* callback);
  SincResampler(const SincResampler&) = delete;
  SincResampler& operator=(const SincResampler&) = delete;

  void Resample(int frames, float* destination);

  // Outputs that one request yields.
  int ChunkSize() const;
  int request_frames() const { return request_frames_; }

  // Forgets all input.
  void Flush();

 private:
  using AlignedFloats = std::unique_ptr<float[], AlignedFree>;

  void InitializeKernels();
  void SetUpRegions(float* next_load);

  const double io_ratio_;
  double virtual_source_index_ = 0;  // relative to r1_, below block_size_
  bool buffer_primed_ = false;
  SincResamplerCallback* const callback_;
  const int request_frames_;
  int block_size_ = 0;
  const int input_buffer_size_;

  AlignedFloats kernels_;
  AlignedFloats input_buffer_;
  SincTable table_;

  // Places in the input buffer: r0 takes the next load; r1 is its start and r2 half a kernel later;
  // from r3 on the last 32 samples move to r1 before the next load, and r4 is half a kernel later.
  float* r0_ = nullptr;
  float* r1_ = nullptr;
  float* r2_ = nullptr;
  float* r3_ = nullptr;
  float* r4_ = nullptr;
};

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_RESAMPLER_SINC_RESAMPLER_H_
