// The H.264 encoder's kernels, as its search and coding call them.
#include <string>

#include "h264_encoder/kernels/mc.h"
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

void ListH264Prediction(KernelSubject& subject) {
  using Table = h264_mc_functions_t;
  constexpr int kReach = 3;  // samples that vectors lead away from the block
  for (const int width : {4, 8, 12, 16, 20}) {
    // Full samples, a half position and a mean of two planes; the weights have entries of their
    // own.
    const auto predict = [=](KernelRun& run, auto call) {
      const ptrdiff_t stride = run.Number(width + 2 * kReach, 80);
      const uint8_t* planes[4];
      for (const uint8_t*& plane : planes) {
        plane = run.Random<uint8_t>(stride * (16 + 2 * kReach)) + kReach * (stride + 1);
      }
      uint8_t* const dst = run.Room<uint8_t>(16 * FDEC_STRIDE, 32);
      call(dst, planes, stride, run.Number(-4 * kReach, 4 * kReach - 1),
           run.Number(-4 * kReach, 4 * kReach - 1));
    };
    const std::string name = " width " + std::to_string(width);
    if (width != 12 && width != 20) {
      subject.Add("mc_luma" + name, h264_mc_init, &Table::mc_luma, kCpuSse2,
                  [=](auto mc_luma, KernelRun& run) {
                    predict(run, [&](uint8_t* dst, auto planes, ptrdiff_t stride, int x, int y) {
                      run.Call(mc_luma, dst, FDEC_STRIDE, planes, stride, x, y, width, 16,
                               h264_weight_none);
                    });
                  });
    }
    subject.Add("get_ref" + name, h264_mc_init, &Table::get_ref, kCpuSse2,
                [=](auto get_ref, KernelRun& run) {
                  predict(run, [&](uint8_t* dst, auto planes, ptrdiff_t stride, int x, int y) {
                    const uint8_t* block = nullptr;
                    ptrdiff_t block_stride = 0;
                    run.Call([&] {
                      block_stride = FDEC_STRIDE;
                      block = get_ref(dst, &block_stride, planes, stride, x, y, width, 16,
                                      h264_weight_none);
                    });
                    auto* const read = run.Room<uint8_t>(16 * width);
                    for (int row = 0; row < 16; ++row) {
                      std::copy_n(block + row * block_stride, width, read + row * width);
                    }
                  });
                });
  }
  for (const int width : {2, 4, 8}) {
    subject.Add("mc_chroma width " + std::to_string(width), h264_mc_init, &Table::mc_chroma,
                kCpuSsse3, [=](auto mc_chroma, KernelRun& run) {
                  const ptrdiff_t stride = run.Number(2 * width + 2, 80);
                  const int height = 2 * run.Number(1, 8);
                  const auto* const src = run.Random<uint8_t>(stride * height + 2 * width + 2);
                  auto* const dst = run.Room<uint8_t>(16 * FDEC_STRIDE, 32);
                  run.Call(mc_chroma, dst, dst + 16, FDEC_STRIDE, src, stride, run.Number(0, 7),
                           run.Number(0, 7), width, height);
                });
  }
  for (const H264Size& size : kH264Sizes) {
    const auto average = [=](bool weighted) {
      return [=](auto avg, KernelRun& run) {
        const H264Block a(run, size.width, size.height);
        const H264Block b(run, size.width, size.height);
        run.Call(avg, run.Room<uint8_t>(16 * FDEC_STRIDE, 32), FDEC_STRIDE, a.samples, a.stride,
                 b.samples, b.stride, weighted ? run.Number(-63, 127) : 32);
      };
    };
    const auto slot = [=](const Table& table) { return table.avg[size.index]; };
    subject.Add(std::string("avg ") + size.name, h264_mc_init, slot, kCpuSsse3, average(false));
    subject.Add(std::string("avg weighted ") + size.name, h264_mc_init, slot, kCpuSsse3,
                average(true));
  }
}

void ListH264Weights(KernelSubject& subject) {
  using Table = h264_mc_functions_t;
  const struct {
    const char* name;
    const h264_weight_fn_t* Table::*functions;
    bool offset_only;
    int sign;
  } kinds[] = {{"weight", &Table::weight, false, 0},
               {"offsetadd", &Table::offsetadd, true, 1},
               {"offsetsub", &Table::offsetsub, true, -1}};
  for (const auto& kind : kinds) {
    for (const int width : {2, 4, 8, 12, 16, 20}) {
      subject.Add(
          std::string(kind.name) + " width " + std::to_string(width), h264_mc_init,
          [=](const Table& table) { return (table.*kind.functions)[width >> 2]; }, kCpuSse2,
          [=](auto weight, KernelRun& run) {
            auto* const record = run.Room<h264_weight_t>(1, 16);
            *record = {};
            record->denominator = run.Number(0, 7);
            record->scale = kind.offset_only ? 1 << record->denominator : run.Number(-128, 127);
            record->offset = kind.sign == 0  ? run.Number(-128, 127)
                             : kind.sign > 0 ? run.Number(0, 127)
                                             : run.Number(-128, -1);
            Table table;
            h264_mc_init(&table, kCpuPlain);
            table.weight_cache(&table, record);
            if (!kind.offset_only && record->scale == 1 << record->denominator) return;
            const H264Block block(run, width, 16);
            run.Call(weight, run.Room<uint8_t>(16 * FDEC_STRIDE, 32), FDEC_STRIDE, block.samples,
                     block.stride, record, 16);
          });
    }
  }
}

void ListH264Planes(KernelSubject& subject) {
  using Table = h264_mc_functions_t;
  subject.Add("hpel_filter", h264_mc_init, &Table::hpel_filter, kH264Ssse3AndAvx2,
              [](auto hpel_filter, KernelRun& run) {
                const int width = 32 + 8 * run.Number(0, 40);
                const ptrdiff_t stride = width + run.Number(5, 40);
                constexpr int height = 5;
                const auto* const src = run.Random<uint8_t>(stride * (height + 5)) + 2 * stride + 2;
                uint8_t* dst[3];
                for (uint8_t*& plane : dst) plane = run.Room<uint8_t>(stride * height);
                alignas(32) int16_t scratch[352 + 64];
                run.Call(hpel_filter, dst[0], dst[1], dst[2], src, stride, width, height, +scratch);
              });
  subject.Add("frame_init_lowres_core", h264_mc_init, &Table::frame_init_lowres_core, kCpuSse2,
              [](auto frame_init_lowres_core, KernelRun& run) {
                const int width = 8 * run.Number(1, 12);
                constexpr int height = 4;
                const ptrdiff_t src_stride = 2 * width + run.Number(1, 40);
                const ptrdiff_t dst_stride = width + run.Number(0, 40);
                const auto* const src = run.Random<uint8_t>(src_stride * (2 * height + 1));
                uint8_t* dst[4];
                for (uint8_t*& plane : dst) plane = run.Room<uint8_t>(dst_stride * height);
                run.Call(frame_init_lowres_core, src, dst[0], dst[1], dst[2], dst[3], src_stride,
                         dst_stride, width, height);
              });
}

void ListH264Chroma(KernelSubject& subject) {
  using Table = h264_mc_functions_t;
  subject.Add("store_interleave_chroma", h264_mc_init, &Table::store_interleave_chroma, kCpuSse2,
              [](auto store, KernelRun& run) {
                const ptrdiff_t stride = 16 * run.Number(1, 5);
                const auto* const src = run.Random<uint8_t>(8 * FDEC_STRIDE, 0, 255, 32);
                run.Call(store, run.Room<uint8_t>(8 * stride, 16), stride, src, src + 16, 8);
              });
  const auto call = [](auto load, KernelRun& run) {
    const ptrdiff_t stride = 16 * run.Number(1, 5);
    const auto* const src = run.Random<uint8_t>(8 * stride, 0, 255, 16);
    run.Call(load, run.Room<uint8_t>(8 * FDEC_STRIDE, 32), src, stride, 8);
  };
  subject.Add("load_deinterleave_chroma_fenc", h264_mc_init, &Table::load_deinterleave_chroma_fenc,
              kCpuSse2, call);
  subject.Add("load_deinterleave_chroma_fdec", h264_mc_init, &Table::load_deinterleave_chroma_fdec,
              kCpuSse2, call);
}

void ListKernels(KernelSubject& subject) {
  ListH264Metrics(subject);
  ListH264IntraCosts(subject);
  ListH264Prediction(subject);
  ListH264Weights(subject);
  ListH264Planes(subject);
  ListH264Chroma(subject);
}

}  // namespace
}  // namespace OrvanRTC
