// Lowers the capture of a speakerphone between the words of the talker.
#ifndef MODULES_AUDIO_PROCESSING_COMPRESSION_GAIN_COMPONENT_H_
#define MODULES_AUDIO_PROCESSING_COMPRESSION_GAIN_COMPONENT_H_

#include <cstdint>

namespace OrvanRTC {

class AudioBuffer;
struct ProcessingContext;

// Used under the context's lock.
class GainComponent {
 public:
  explicit GainComponent(const ProcessingContext* context) : context_(context) {}

  void set_enabled(bool enable) { is_enabled_ = enable; }
  // output_activity: the echo canceller hears something in what it lets through.
  void Process(AudioBuffer* audio, float voice_probability, bool echo_canceller_enabled,
               bool output_activity);

 private:
  const ProcessingContext* const context_;
  bool is_enabled_ = true;
  float gain_ = 0;
  float previous_probability_ = 0;
  bool previous_activity_ = false;
  int32_t held_blocks_ = 0;  // blocks for which the gain still stays up after an activity began
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_COMPRESSION_GAIN_COMPONENT_H_
