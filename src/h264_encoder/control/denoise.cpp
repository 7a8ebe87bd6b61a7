#include "h264_encoder/control/denoise.h"

#include "common_video/denoise_steps.h"

namespace OrvanRTC {
namespace {

void FillTable(double strength, h264_denoise_table_t* table) {
  table->b_active = strength != 0;
  FillDenoiseSteps(strength, table->step);
}

int Widen(uint8_t sample) { return sample * 256 + 127; }

// `current`, moved towards `previous`.
int LowPass(int previous, int current, const h264_denoise_table_t& table) {
  return current + table.step[kDenoiseStepsCentre + ((previous - current) >> 4)];
}

}  // namespace

void h264_denoise_set_strength(h264_denoise_t* denoise, double luma_spatial, double luma_temporal,
                               double chroma_spatial, double chroma_temporal) {
  FillTable(luma_spatial, &denoise->luma_spatial);
  FillTable(luma_temporal, &denoise->luma_temporal);
  FillTable(chroma_spatial, &denoise->chroma_spatial);
  FillTable(chroma_temporal, &denoise->chroma_temporal);
}

const h264_denoise_t& h264_denoise_default() {
  static const struct Default : h264_denoise_t {
    Default() { h264_denoise_set_strength(this, 12.0, 6.0, 8.0, 6.0); }
  } denoise;
  return denoise;
}

// The temporal pass has no picture but this one: it blends each smoothed value with the sample as
// it came, which is still in the plane when its turn comes.
void h264_denoise_plane(const h264_denoise_table_t& spatial, const h264_denoise_table_t& temporal,
                        uint8_t* plane, ptrdiff_t stride, int step, int width, int height,
                        uint16_t* above) {
  for (int y = 0; y < height; ++y, plane += stride) {
    int left = Widen(plane[0]);
    for (int x = 0; x < width; ++x) {
      uint8_t* sample = plane + x * step;
      const int original = Widen(*sample);
      int value = original;
      if (spatial.b_active) {
        // The first row starts with a step from its first sample to itself, later rows don't.
        if (x > 0 || y == 0) left = LowPass(left, original, spatial);
        value = y == 0 ? left : LowPass(above[x], left, spatial);
        above[x] = static_cast<uint16_t>(value);
      }
      *sample = static_cast<uint8_t>(LowPass(original, value, temporal) >> 8);
    }
  }
}

}  // namespace OrvanRTC
