// Shortens audio by one pitch period.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_ACCELERATE_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_ACCELERATE_H_

#include <cstdint>
#include <memory>

#include "modules/audio_coding/jitter_buffer/time_stretch.h"

namespace OrvanRTC {

// Adds the shortening variant of TimeStretch. It fills in two hooks of the base class, one for the
// correlation and peak of passive speech and one that settles whether a block may be stretched and
// writes the result. The only state it adds is the threshold, which stays in force for later
// calls.
class Accelerate : public TimeStretch {
 public:
  using TimeStretch::TimeStretch;

  // samples_removed is written unless the block is too short (kError).
  ReturnCodes Process(const int16_t* input, int input_length, AudioMultiVector* output,
                      int* samples_removed);
  // Q14; refuses values above 14746 (-1).
  int SetCorrelationThreshold(int16_t threshold);

 protected:
  void PassiveSpeechParameters(int signal_length, int16_t* correlation,
                               int* peak_index) const override;
  ReturnCodes StretchIfAllowed(const int16_t* input, int input_length, int peak_index,
                               int16_t correlation, bool active_speech,
                               AudioMultiVector* output) override;

 private:
  // In Q14, so 14746, the highest value the setter takes, stands for about 0.9.
  int16_t correlation_threshold_ = kCorrelationThreshold;
};

// Create is virtual, so a subclass can supply another Accelerate; the caller owns the result.
struct AccelerateFactory {
  virtual ~AccelerateFactory() = default;
  virtual std::unique_ptr<Accelerate> Create(int sample_rate_hz, int num_channels,
                                             const BackgroundNoise& background_noise) const;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_ACCELERATE_H_
