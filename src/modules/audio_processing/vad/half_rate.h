// Halves a sampling rate: two chains of all-pass sections add up in the lower half of the band and
// cancel in the upper one.
#ifndef MODULES_AUDIO_PROCESSING_VAD_HALF_RATE_H_
#define MODULES_AUDIO_PROCESSING_VAD_HALF_RATE_H_

namespace OrvanRTC {

class HalfRate {
 public:
  // Reads twice as many samples as it writes.
  void Process(const float* in, float* out, int out_length) {
    for (int n = 0; n < out_length; ++n) {
      const float earlier = odd_second_.Next(odd_first_.Next(in[2 * n]));
      const float later = even_second_.Next(even_first_.Next(in[2 * n + 1]));
      out[n] = 0.5f * (earlier + later);
    }
  }

 private:
  struct AllPass {
    const float coefficient;
    float state = 0;

    float Next(float in) {
      const float out = state + coefficient * in;
      state = in - coefficient * out;
      return out;
    }
  };

  AllPass even_first_{0.0347f}, even_second_{0.3826f};
  AllPass odd_first_{0.1544f}, odd_second_{0.744f};
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_VAD_HALF_RATE_H_
