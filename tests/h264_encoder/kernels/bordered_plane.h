// A plane of samples with the border and alignment that the encoder's frames have.
#ifndef TESTS_H264_ENCODER_KERNELS_BORDERED_PLANE_H_
#define TESTS_H264_ENCODER_KERNELS_BORDERED_PLANE_H_

#include <cstddef>
#include <cstdint>
#include <random>
#include <vector>

namespace OrvanRTC {

template <typename Sample = uint8_t>
class BorderedPlane {
 public:
  static constexpr int kBorder = 32;

  // Several planes may follow each other in one allocation.
  BorderedPlane(int width, int height, int planes = 1)
      : width_(width),
        height_(height),
        stride_((width + 2 * kBorder + 63) / 64 * 64),
        samples_(stride_ * (height + 2 * kBorder) * planes + 64) {
    const auto start = reinterpret_cast<uintptr_t>(samples_.data());
    first_ = samples_.data() + (64 - start % 64) % 64 / sizeof(Sample);
  }
  BorderedPlane(const BorderedPlane&) = delete;
  BorderedPlane& operator=(const BorderedPlane&) = delete;

  Sample* origin() { return first_ + kBorder * stride_ + kBorder; }
  ptrdiff_t stride() const { return stride_; }
  Sample& at(int x, int y) { return origin()[y * stride_ + x]; }

  template <typename Generator>
  void Fill(Generator next) {
    for (int y = -kBorder; y < height_ + kBorder; ++y) {
      for (int x = -kBorder; x < width_ + kBorder; ++x) at(x, y) = static_cast<Sample>(next());
    }
  }

 private:
  int width_;
  int height_;
  ptrdiff_t stride_;
  std::vector<Sample> samples_;
  Sample* first_;
};

// Black and white in turn or by chance are the samples that overflow first.
inline uint8_t RandomSample(std::mt19937& random, bool black_and_white) {
  return black_and_white ? (random() & 1 ? 255 : 0) : random() & 255;
}

}  // namespace OrvanRTC

#endif  // TESTS_H264_ENCODER_KERNELS_BORDERED_PLANE_H_
