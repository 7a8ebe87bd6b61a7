// What the lists of H.264 kernels share: block sizes, and blocks as the encoder has them.
#ifndef TESTS_KERNELS_H264_BLOCKS_H_
#define TESTS_KERNELS_H264_BLOCKS_H_

#include "h264_encoder/kernels/block.h"
#include "tests/kernels/kernel_subject.h"

namespace OrvanRTC {
namespace {

constexpr CpuFeatures kSse2AndAvx2 = kCpuSse2 | kCpuAvx2;
constexpr CpuFeatures kSsse3AndAvx2 = kCpuSsse3 | kCpuAvx2;

struct Size {
  const char* name;
  h264_block_size index;
  int width;
  int height;
};
constexpr Size kSizes[] = {{"16x16", PIXEL_16x16, 16, 16}, {"16x8", PIXEL_16x8, 16, 8},
                           {"8x16", PIXEL_8x16, 8, 16},    {"8x8", PIXEL_8x8, 8, 8},
                           {"8x4", PIXEL_8x4, 8, 4},       {"4x8", PIXEL_4x8, 4, 8},
                           {"4x4", PIXEL_4x4, 4, 4},       {"4x16", PIXEL_4x16, 4, 16}};

// A block in a plane, at any address.
struct Block {
  Block(KernelRun& run, int width, int height, size_t alignment = 1)
      : stride(alignment == 1 ? run.Number(width, width + 84) : 16 * run.Number(1, 7)),
        samples(run.Random<uint8_t>(stride * (height - 1) + width, 0, 255, alignment)) {}
  ptrdiff_t stride;
  const uint8_t* samples;
};

inline const uint8_t* Source(KernelRun& run) {
  return run.Random<uint8_t>(16 * FENC_STRIDE, 0, 255, 32);
}

// The encoder works on a macroblock's blocks one after the other. One block over and over would
// wait for its own results, which times nothing that happens.
constexpr int kBlocks = 16;

template <typename Work>
void CallForBlocks(KernelRun& run, const Work& work) {
  run.Call([&] {
    for (int i = 0; i < kBlocks; ++i) work(i);
  });
}

}  // namespace
}  // namespace OrvanRTC

#endif  // TESTS_KERNELS_H264_BLOCKS_H_
