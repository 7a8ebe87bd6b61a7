// Hands received comfort-noise parameters to the decoder that they belong to.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_COMFORT_NOISE_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_COMFORT_NOISE_H_

#include <memory>

#include "modules/audio_coding/jitter_buffer/packet.h"

namespace OrvanRTC {

class DecoderDatabase;

// The database is borrowed and must outlive this object; the noise state itself is reached through
// its decoders.
class ComfortNoise {
 public:
  enum Result { kOK = 0, kUnknownPayloadType = 1, kInternalError = 2 };

  explicit ComfortNoise(DecoderDatabase* decoder_database) : decoder_database_(decoder_database) {}

  int UpdateParameters(std::unique_ptr<Packet> packet);
  // Clears the error code alone; the decoders keep their noise parameters.
  void Reset() { internal_error_code_ = 0; }
  // The code of the last failure; a later success does not clear it.
  int internal_error_code() const { return internal_error_code_; }

 private:
  DecoderDatabase* const decoder_database_;
  int internal_error_code_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_COMFORT_NOISE_H_
