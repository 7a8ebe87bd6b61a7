/*
 * Produces output on demand by sliding a fractional read position over buffered input and
 * convolving 32 samples around it with precomputed kernels. Resample asks the callback for input
 * before the first output and again whenever a block is used up. The last 32 samples are then
 * moved to the front, so the convolution runs on without a gap. Position and buffer survive
 * between calls, so a call may stop in mid-block.
 */
#include "common_audio/resampler/sinc_resampler.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

constexpr size_t kAlignment = 16;  // bytes, for the convolution
constexpr int kHalfKernel = SincResampler::kKernelSize / 2;

float* AllocateFloats(int count) {
  void* memory = AlignedMalloc(sizeof(float) * static_cast<size_t>(count), kAlignment);
  ENGINE_CHECK(memory != nullptr);
  std::fill_n(static_cast<float*>(memory), count, 0.0f);
  return static_cast<float*>(memory);
}

}  // namespace

// The callback is kept as a bare pointer and not owned, so it must outlive the calls to Resample.
SincResampler::SincResampler(double io_ratio, int request_frames, SincResamplerCallback* callback)
    : io_ratio_(io_ratio),
      callback_(callback),
      request_frames_(request_frames),
      input_buffer_size_(request_frames + kKernelSize) {
  ENGINE_CHECK(request_frames_ > 0);
  InitSinc(&table_, CpuInfo::Features());
  constexpr int kKernelStorage = kKernelSize * (kKernelOffsets + 1);
  kernels_.reset(AllocateFloats(kKernelStorage));
  input_buffer_.reset(AllocateFloats(input_buffer_size_));
  Flush();
  ENGINE_CHECK(block_size_ > kKernelSize);
  InitializeKernels();
}

// One kernel for each sub-sample offset: a sinc that cuts off below the lower of the two rates,
// under a Blackman window.
void SincResampler::InitializeKernels() {
  const double cutoff = 0.9 * std::min(1.0, 1.0 / io_ratio_);
  // The extra kernel at the end gives index 31 a right-hand neighbour to blend with.
  for (int offset = 0; offset <= kKernelOffsets; ++offset) {
    const float sub_sample = static_cast<float>(offset) / kKernelOffsets;
    for (int i = 0; i < kKernelSize; ++i) {
      const float pre_sinc =
          static_cast<float>(std::numbers::pi) * (static_cast<float>(i - kHalfKernel) - sub_sample);
      const float x = (static_cast<float>(i) - sub_sample) / kKernelSize;
      const double window = 0.42 - 0.5 * std::cos(2 * std::numbers::pi * x) +
                            0.08 * std::cos(4 * std::numbers::pi * x);
      // The quotient tends to cutoff at 0, where it cannot be computed; this happens at i = 16 for
      // offset 0.
      const double sinc = pre_sinc == 0 ? cutoff : std::sin(cutoff * pre_sinc) / pre_sinc;
      kernels_[offset * kKernelSize + i] = static_cast<float>(window * sinc);
    }
  }
}

void SincResampler::SetUpRegions(float* next_load) {
  r0_ = next_load;
  r1_ = input_buffer_.get();
  r2_ = r1_ + kHalfKernel;
  r3_ = r0_ + request_frames_ - kKernelSize;
  r4_ = r3_ + kHalfKernel;
  block_size_ = static_cast<int>(r4_ - r2_);
  ENGINE_CHECK(r2_ - r1_ == r4_ - r3_);
  ENGINE_CHECK(r2_ < r3_);
}

void SincResampler::Flush() {
  virtual_source_index_ = 0;
  buffer_primed_ = false;
  std::fill_n(input_buffer_.get(), input_buffer_size_, 0.0f);
  // The first load goes behind 16 zeros, which centres the first output on the first loaded
  // sample. With 480 frames this block is 464 long, later ones 480.
  SetUpRegions(input_buffer_.get() + kHalfKernel);
}

int SincResampler::ChunkSize() const { return static_cast<int>(block_size_ / io_ratio_); }

void SincResampler::Resample(int frames, float* destination) {
  if (!buffer_primed_ && frames > 0) {
    callback_->Run(request_frames_, r0_);
    buffer_primed_ = true;
  }

  while (frames > 0) {
    // If the last call ended just as the block did, this is not positive and the next load follows
    // at once.
    const int in_block =
        static_cast<int>(std::ceil((block_size_ - virtual_source_index_) / io_ratio_));
    for (int i = 0; i < in_block; ++i) {
      // Rounding may carry the last output of a block just past its end.
      if (virtual_source_index_ >= block_size_) virtual_source_index_ = block_size_;
      const int source_index = static_cast<int>(virtual_source_index_);
      // A fraction of 0.27 gives 8.64: kernels 8 and 9, blended with weight 0.64 on the second.
      const double offset = (virtual_source_index_ - source_index) * kKernelOffsets;
      const int kernel_index = static_cast<int>(offset);
      const float* kernel = kernels_.get() + kernel_index * kKernelSize;
      *destination++ =
          table_.convolve(r1_ + source_index, kernel, kernel + kKernelSize, offset - kernel_index);
      virtual_source_index_ += io_ratio_;
      if (--frames == 0) return;
    }

    // This and the copy need the old block_size_ and r3_, so they come before SetUpRegions, which
    // changes both after the first load.
    virtual_source_index_ -= block_size_;
    std::copy_n(r3_, kKernelSize, r1_);
    if (r0_ == r2_) SetUpRegions(r1_ + kKernelSize);
    callback_->Run(request_frames_, r0_);
  }
}

}  // namespace OrvanRTC
