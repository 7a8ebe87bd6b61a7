// Takes keyboard clicks out of the capture: while keys are pressed, what stands out of the running
// spectrum is drawn back to it.
#ifndef MODULES_AUDIO_PROCESSING_TRANSIENT_TRANSIENT_SUPPRESSOR_H_
#define MODULES_AUDIO_PROCESSING_TRANSIENT_TRANSIENT_SUPPRESSOR_H_

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "modules/audio_processing/component_factories.h"
#include "modules/audio_processing/transient/transient_detector.h"

namespace OrvanRTC {

// Called under the context's lock.
class TransientSuppressor final : public TransientSuppression {
 public:
  // A context is needed for Process only.
  explicit TransientSuppressor(const ProcessingContext* context) : context_(context) {}

  int32_t Initialize(int32_t sample_rate_hz, int32_t detection_rate_hz,
                     int32_t num_channels) override;
  void set_enabled(bool enable) override { enabled_ = enable; }
  bool is_enabled() const override { return enabled_; }
  // Works on the speaker phone with its echo cancelled. What the far end alone makes audible here
  // is taken for the sign of a key.
  int32_t Process(AudioBuffer* audio, float voice_probability, bool echo_canceller_enabled,
                  bool far_end_only) override;

  // One block in place, its channels one after the other, each data_length samples. The detection
  // data is the first channel at the detection rate; without it the data itself serves. The output
  // is late by the overlap of the transforms. 0, or -1 with the data unchanged.
  int32_t Suppress(float* data, size_t data_length, int32_t num_channels,
                   const float* detection_data, size_t detection_length,
                   const float* reference_data, size_t reference_length, float voice_probability,
                   bool key_pressed);

 private:
  void UpdateKeyPress(bool key_pressed);
  void UpdateRestoration(float voice_probability);
  void ProcessSpectrum(const float* in, float* spectral_mean, float* out);
  void RestoreSoftly(const float* spectral_mean);
  void RestoreHard(const float* spectral_mean);

  const ProcessingContext* const context_;
  bool enabled_ = false;

  // The format, and what is made for it.
  size_t data_length_ = 0, detection_length_ = 0, analysis_length_ = 0, num_channels_ = 0;
  std::unique_ptr<TransientDetector> detector_;
  std::vector<float> window_, mean_factor_;
  std::vector<int> dft_ip_;
  std::vector<float> dft_w_;

  std::vector<float> in_buffer_, out_buffer_;  // of all channels
  std::vector<float> spectral_mean_;
  std::vector<float> spectrum_, magnitudes_;  // of the block at hand; real and imaginary parts

  float detector_smoothed_ = 0;
  int32_t keypress_counter_ = 0;
  int32_t chunks_since_keypress_ = 0;
  int32_t chunks_since_voice_change_ = 0;
  bool detection_enabled_ = false;    // a key was pressed of late
  bool suppression_enabled_ = false;  // several were
  bool use_hard_restoration_ = false;
  bool using_reference_ = false;
  uint32_t seed_ = 182;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_TRANSIENT_TRANSIENT_SUPPRESSOR_H_
