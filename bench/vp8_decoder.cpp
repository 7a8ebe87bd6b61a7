// Decodes 300 pictures of 1280x720 with plain kernels and with the best ones. Shares are those of
// one core at 30 pictures a second.
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "tests/vp8/vp8_streams.h"
#include "tools/cpu_time.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

constexpr int kPictures = 300;

struct Shares {
  double decoding = 0, output = 0;  // percent
};

Shares Measure(const std::vector<Vp8Frame>& frames, uint32_t caps) {
  TestDecoder decoder;
  vp8_rtcd_setup(caps);
  Shares microseconds;
  for (int i = 0; i < kPictures; ++i) {
    const double start = CpuMicroseconds();
    if (decoder.Decode(frames[i % frames.size()]) != VID_CODEC_OK) std::abort();
    const double decoded = CpuMicroseconds();
    if (!decoder.Output()) std::abort();
    microseconds.decoding += decoded - start;
    microseconds.output += CpuMicroseconds() - decoded;
  }
  const double per_percent = kPictures * 1e6 / 30 / 100;
  return {microseconds.decoding / per_percent, microseconds.output / per_percent};
}

void Run() {
  // Noise is the worst case: all macroblocks are coded, with large coefficients and vectors.
  NoiseStream stream = NoiseStreams()[0];
  stream.format = {0, 1280, 720, 1, 400000, 60000};
  const std::vector<Vp8Frame> frames = stream.Bytes();
  const Shares plain = Measure(frames, 0);
  const Shares best = Measure(frames, vp8_detect_simd_caps());
  std::printf("noise_plain_percent: %.1f\nnoise_best_percent: %.1f\nnoise_ratio: %.2f\n",
              plain.decoding, best.decoding, plain.decoding / best.decoding);
  std::printf("output_plain_percent: %.2f\noutput_best_percent: %.2f\n", plain.output, best.output);
}

}  // namespace
}  // namespace OrvanRTC

int main() { OrvanRTC::Run(); }
