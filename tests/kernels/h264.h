// The H.264 encoder's kernels, as its search and coding call them.
#include <string>

#include "h264_encoder/kernels/pixel.h"
#include "h264_encoder/kernels/predict.h"
#include "tests/kernels/kernel_subject.h"

namespace OrvanRTC {
namespace {

constexpr CpuFeatures kH264Ssse3AndAvx2 = kCpuSsse3 | kCpuAvx2;

struct H264Size {
  const char* name;
  h264_block_size index;
  int width;
  int height;
};
constexpr H264Size kH264Sizes[] = {{"16x16", PIXEL_16x16, 16, 16}, {"16x8", PIXEL_16x8, 16, 8},
                                   {"8x16", PIXEL_8x16, 8, 16},    {"8x8", PIXEL_8x8, 8, 8},
                                   {"8x4", PIXEL_8x4, 8, 4},       {"4x8", PIXEL_4x8, 4, 8},
                                   {"4x4", PIXEL_4x4, 4, 4},       {"4x16", PIXEL_4x16, 4, 16}};

// A block in a plane, at any address.
struct H264Block {
  H264Block(KernelRun& run, int width, int height, size_t alignment = 1)
      : stride(alignment == 1 ? run.Number(width, 100) : 16 * run.Number(1, 7)),
        samples(run.Random<uint8_t>(stride * (height - 1) + width, 0, 255, alignment)) {}
  ptrdiff_t stride;
  const uint8_t* samples;
};

const uint8_t* H264Source(KernelRun& run) {
  return run.Random<uint8_t>(16 * FENC_STRIDE, 0, 255, 32);
}

template <typename Slots>
void ListH264Comparisons(KernelSubject& subject, const std::string& name, Slots slots,
                         size_t alignment, CpuFeatures (*better_forms)(const H264Size&)) {
  for (const H264Size& size : kH264Sizes) {
    const auto slot = [=](const h264_pixel_function_t& table) { return slots(table)[size.index]; };
    if (!better_forms(size)) continue;
    subject.Add(name + " " + size.name, h264_pixel_init, slot, better_forms(size),
                [=](auto metric, KernelRun& run) {
                  const H264Block a(run, size.width, size.height, alignment);
                  const H264Block b(run, size.width, size.height, alignment);
                  run.Call(metric, a.samples, a.stride, b.samples, b.stride);
                });
  }
}

template <typename SlotsX3, typename SlotsX4>
void ListH264Candidates(KernelSubject& subject, const std::string& name, SlotsX3 slots_x3,
                        SlotsX4 slots_x4, CpuFeatures (*better_forms)(const H264Size&)) {
  for (const H264Size& size : kH264Sizes) {
    if (size.index == PIXEL_4x16) continue;
    const auto candidate = [=](KernelRun& run, ptrdiff_t stride) {
      return run.Random<uint8_t>(stride * (size.height - 1) + size.width);
    };
    subject.Add(
        name + "_x3 " + size.name, h264_pixel_init,
        [=](const h264_pixel_function_t& table) { return slots_x3(table)[size.index]; },
        better_forms(size),
        [=](auto metric, KernelRun& run) {
          const uint8_t* const source = H264Source(run);
          const ptrdiff_t stride = run.Number(16, 100);
          run.Call(metric, source, candidate(run, stride), candidate(run, stride),
                   candidate(run, stride), stride, run.Room<int32_t>(4, 16));
        });
    subject.Add(
        name + "_x4 " + size.name, h264_pixel_init,
        [=](const h264_pixel_function_t& table) { return slots_x4(table)[size.index]; },
        better_forms(size),
        [=](auto metric, KernelRun& run) {
          const uint8_t* const source = H264Source(run);
          const ptrdiff_t stride = run.Number(16, 100);
          run.Call(metric, source, candidate(run, stride), candidate(run, stride),
                   candidate(run, stride), candidate(run, stride), stride,
                   run.Room<int32_t>(4, 16));
        });
  }
}

void ListH264Metrics(KernelSubject& subject) {
  using Table = h264_pixel_function_t;
  const auto sse2 = [](const H264Size&) { return kCpuSse2; };
  const auto satd = [](const H264Size& size) {
    return size.width == 16 ? kH264Ssse3AndAvx2 : kCpuSsse3;
  };
  const auto sa8d = [](const H264Size& size) {
    if (size.index == PIXEL_16x16) return kH264Ssse3AndAvx2;
    return size.index == PIXEL_8x8 ? kCpuSsse3 : kCpuPlain;
  };
  ListH264Comparisons(
      subject, "sad", [](const Table& t) { return t.sad; }, 1, sse2);
  ListH264Comparisons(
      subject, "sad_aligned", [](const Table& t) { return t.sad_aligned; }, 16, sse2);
  ListH264Candidates(
      subject, "sad", [](const Table& t) { return t.sad_x3; },
      [](const Table& t) { return t.sad_x4; }, sse2);
  ListH264Comparisons(
      subject, "satd", [](const Table& t) { return t.satd; }, 1, satd);
  ListH264Candidates(
      subject, "satd", [](const Table& t) { return t.satd_x3; },
      [](const Table& t) { return t.satd_x4; }, satd);
  ListH264Comparisons(
      subject, "sa8d", [](const Table& t) { return t.sa8d; }, 1, sa8d);
  ListH264Comparisons(
      subject, "ssd", [](const Table& t) { return t.ssd; }, 1, sse2);

  for (const H264Size& size : kH264Sizes) {
    if (size.index != PIXEL_16x16 && size.index != PIXEL_8x16 && size.index != PIXEL_8x8) continue;
    subject.Add(
        std::string("var ") + size.name, h264_pixel_init,
        [=](const Table& table) { return table.var[size.index]; }, kCpuSse2,
        [=](auto var, KernelRun& run) {
          const H264Block block(run, size.width, size.height);
          run.Call(var, block.samples, block.stride);
        });
    if (size.width != 8) continue;
    subject.Add(
        std::string("var_diff ") + size.name, h264_pixel_init,
        [=](const Table& table) { return table.var_diff[size.index]; }, kCpuSse2,
        [=](auto var_diff, KernelRun& run) {
          const H264Block a(run, size.width, size.height);
          const H264Block b(run, size.width, size.height);
          run.Call(var_diff, a.samples, a.stride, b.samples, b.stride, run.Room<int32_t>(1));
        });
  }
  subject.Add("vsad", h264_pixel_init, &Table::vsad, kCpuSse2, [](auto vsad, KernelRun& run) {
    const int height = 2 * run.Number(1, 16);
    const H264Block block(run, 16, height);
    run.Call(vsad, block.samples, block.stride, height);
  });
  subject.Add("asd8", h264_pixel_init, &Table::asd8, kCpuSse2, [](auto asd8, KernelRun& run) {
    const int height = 4 * run.Number(1, 4);
    const H264Block a(run, 8, height);
    const H264Block b(run, 8, height);
    run.Call(asd8, a.samples, a.stride, b.samples, b.stride, height);
  });
}

// The block itself may hold a prediction afterwards, or not.
void ListH264IntraCosts(KernelSubject& subject) {
  using Table = h264_pixel_function_t;
  const struct {
    const char* name;
    h264_intra_x3_t Table::*costs;
    CpuFeatures better_forms;
    int width;
    int height;
  } slots[] = {
      {"intra_sad_x3_16x16", &Table::intra_sad_x3_16x16, kCpuSse2, 16, 16},
      {"intra_satd_x3_16x16", &Table::intra_satd_x3_16x16, kH264Ssse3AndAvx2, 16, 16},
      {"intra_sad_x3_4x4", &Table::intra_sad_x3_4x4, kCpuSse2, 4, 4},
      {"intra_satd_x3_4x4", &Table::intra_satd_x3_4x4, kCpuSsse3, 4, 4},
      {"intra_sad_x3_8x8c", &Table::intra_sad_x3_8x8c, kCpuSse2, 8, 8},
      {"intra_satd_x3_8x8c", &Table::intra_satd_x3_8x8c, kCpuSsse3, 8, 8},
  };
  for (const auto& slot : slots) {
    subject.Add(slot.name, h264_pixel_init, slot.costs, slot.better_forms,
                [slot](auto costs, KernelRun& run) {
                  const uint8_t* const source = H264Source(run);
                  uint8_t* const block =
                      run.Random<uint8_t>(18 * FDEC_STRIDE, 0, 255, 32) + 2 * FDEC_STRIDE;
                  run.Call(costs, source, block, run.Room<int32_t>(3));
                  for (int y = 0; y < slot.height; ++y) {
                    std::fill_n(block + y * FDEC_STRIDE, slot.width, uint8_t{0});
                  }
                });
  }
  const auto from_edge = [](auto costs, KernelRun& run) {
    const uint8_t* const source = H264Source(run);
    run.Call(costs, source, run.Random<uint8_t>(36, 0, 255, 32), run.Room<int32_t>(3));
  };
  subject.Add("intra_sad_x3_8x8", h264_pixel_init, &Table::intra_sad_x3_8x8, kCpuSse2, from_edge);
  subject.Add("intra_sa8d_x3_8x8", h264_pixel_init, &Table::intra_sa8d_x3_8x8, kCpuSsse3,
              from_edge);
}

void ListKernels(KernelSubject& subject) {
  ListH264Metrics(subject);
  ListH264IntraCosts(subject);
}

}  // namespace
}  // namespace OrvanRTC
