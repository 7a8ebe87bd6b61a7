// Makes quiet sound louder and leaves full scale as it is, looking one block ahead.
#ifndef MODULES_AUDIO_PROCESSING_COMPRESSION_COMPRESSION_H_
#define MODULES_AUDIO_PROCESSING_COMPRESSION_COMPRESSION_H_

#include <cstdint>

namespace OrvanRTC {

class Compression {
 public:
  static constexpr int32_t kMaxBlock = 320;

  explicit Compression(float ratio) { set_ratio(ratio); }
  void set_ratio(float ratio);  // not 1

  // In place, 10 ms; out comes the previous block, at first the block itself. More than kMaxBlock
  // samples stay as they are.
  void Process(int16_t* samples, int32_t count);

 private:
  static constexpr float kThreshold = 0.316227766f;  // -10 dB, the floor of the envelope

  void FollowEnvelope(const float* block, int32_t count);
  void LookAhead(int32_t count);

  float exponent_;
  float envelope_ = kThreshold;  // at the end of the last block
  int32_t quiet_samples_ = 100;  // up to 100, then the envelope holds
  float gain_ = 1;               // smoothed
  bool is_first_block_ = true;
  float stored_[kMaxBlock] = {};  // the last block
  float envelopes_[2][kMaxBlock] = {};
  float* previous_ = envelopes_[0];
  float* current_ = envelopes_[1];
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_COMPRESSION_COMPRESSION_H_
