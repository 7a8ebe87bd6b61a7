/*
 * Turns the pull interface of SincResampler into a push interface for 16-bit blocks. Resample()
 * parks the caller's block in members, and the SincResampler fetches it by calling back Run() on
 * the same object. The first call runs an extra pass fed with silence.
 */
#include "common_audio/resampler/push_sinc_resampler.h"

#include <algorithm>

#include "common/numbers.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {

PushSincResampler::PushSincResampler(int source_frames, int destination_frames)
    : resampler_(std::make_unique<SincResampler>(
          static_cast<double>(source_frames) / destination_frames, source_frames, this)),
      float_buffer_(std::make_unique<float[]>(static_cast<size_t>(destination_frames))),
      destination_frames_(destination_frames) {}

int PushSincResampler::Resample(const int16_t* source, int source_length, int16_t* destination,
                                int destination_capacity) {
  ENGINE_CHECK(source_length == resampler_->request_frames());
  ENGINE_CHECK(destination_capacity >= destination_frames_);
  source_ptr_ = source;
  source_available_ = source_length;

  // The kernel needs samples on both sides. One load of silence ahead makes each call need exactly
  // one block from then on.
  if (first_pass_) resampler_->Resample(resampler_->ChunkSize(), float_buffer_.get());

  resampler_->Resample(destination_frames_, float_buffer_.get());
  for (int i = 0; i < destination_frames_; ++i) {
    const double value = float_buffer_[i];
    // Half a step away from zero is added before the conversion, so 2.6 becomes 3.1 and -2.6
    // becomes -3.1.
    destination[i] = FloatToInt16(value + (value < 0 ? -0.5 : 0.5));
  }
  // A call of Run() outside Resample() now trips its check.
  source_ptr_ = nullptr;
  return destination_frames_;
}

void PushSincResampler::Run(int frames, float* destination) {
  ENGINE_CHECK(source_ptr_ != nullptr);
  // Holds once for each block: a second request in the same pass would find 0 samples left.
  ENGINE_CHECK(source_available_ == frames);
  if (first_pass_) {
    // The silent pass leaves source_available_ alone, so the real block is still whole for the
    // pass that follows.
    std::fill_n(destination, frames, 0.0f);
    first_pass_ = false;
    return;
  }
  for (int i = 0; i < frames; ++i) destination[i] = source_ptr_[i];
  source_available_ -= frames;
}

}  // namespace OrvanRTC
