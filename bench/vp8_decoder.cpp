// Decodes 300 pictures of 1280x720 with plain kernels and with the best ones: noise, in which every
// macroblock has large coefficients and vectors of its own, and what the encoder makes of a moving
// scene at 1.5 Mbit/s. Shares are those of one core at 30 pictures a second.
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "tests/vp8/vp8_streams.h"
#include "tools/cpu_time.h"
#include "tools/drawn_clips/drawn_clips.h"
#include "tools/vp8_judge/session.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

constexpr int kPictures = 300;
constexpr int kWidth = 1280, kHeight = 720;

struct Shares {
  double decoding = 0, output = 0;  // percent
};

Shares Measure(const std::vector<Vp8Frame>& frames, uint32_t caps) {
  vp8_rtcd();
  vp8_rtcd_setup(caps);
  TestDecoder decoder;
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

void Report(const std::string& name, const std::vector<Vp8Frame>& frames) {
  const Shares plain = Measure(frames, 0);
  const Shares best = Measure(frames, vp8_detect_simd_caps());
  std::printf("%s_plain_percent: %.1f\n%s_best_percent: %.1f\n%s_ratio: %.2f\n", name.c_str(),
              plain.decoding, name.c_str(), best.decoding, name.c_str(),
              plain.decoding / best.decoding);
  std::printf("%s_output_plain_percent: %.2f\n%s_output_best_percent: %.2f\n", name.c_str(),
              plain.output, name.c_str(), best.output);
}

std::vector<Vp8Frame> Noise() {
  NoiseStream stream = NoiseStreams()[0];
  stream.format = {0, kWidth, kHeight, 1, 400000, 60000};
  return stream.Bytes();
}

std::vector<Vp8Frame> MovingScene() {
  Vp8Settings settings(kWidth, kHeight);
  settings.config.rc_target_kbps = 1500;
  Vp8Session session(settings);
  const DrawnClip clip("pan", kWidth, kHeight);
  std::vector<Vp8Frame> frames;
  for (int i = 0; i < kPictures; ++i) {
    Vp8Outcome outcome = session.Code(clip.Draw(i));
    if (!outcome.bytes.empty()) frames.push_back(std::move(outcome.bytes));
  }
  return frames;
}

}  // namespace
}  // namespace OrvanRTC

int main() {
  OrvanRTC::Report("noise", OrvanRTC::Noise());
  OrvanRTC::Report("scene", OrvanRTC::MovingScene());
}
