// Plays speech faster without changing its pitch, by overlapping blocks where they match best.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_RECAP_COMPRESSOR_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_RECAP_COMPRESSOR_H_

#include <cstdint>
#include <vector>

namespace OrvanRTC {

class RecapCompressor {
 public:
  // Starts afresh; up to max_input samples are given at a time. Samples are interleaved.
  void Reset(int sample_rate_hz, int num_channels, int max_input);
  // What is left of the input after this is the share that comes out: 0.8 plays at 1.25 times the
  // speed.
  void Configure(int block_size, float share);

  // Appends what it produces to output. True while another step is possible without new input.
  bool Process(const int16_t* input, int count, std::vector<int16_t>* output);

  int output_per_step() const { return output_per_step_; }

 private:
  int FindOverlap() const;

  int num_channels_ = 1;
  int block_size_ = 0;
  int window_ = 0;           // samples that are searched for the best match
  int input_advance_ = 0;    // samples taken from the input in one step
  int output_per_step_ = 0;  // samples that they become
  bool first_step_ = true;
  std::vector<int16_t> input_;
  std::vector<int16_t> work_;  // follows what was put out last
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_RECAP_COMPRESSOR_H_
