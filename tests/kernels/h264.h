// The H.264 encoder's kernels, as its search and coding call them.
#include <algorithm>
#include <string>

#include "h264_encoder/kernels/dct.h"
#include "h264_encoder/kernels/deblock.h"
#include "h264_encoder/kernels/mc.h"
#include "h264_encoder/kernels/nal_escape.h"
#include "h264_encoder/kernels/pixel.h"
#include "h264_encoder/kernels/predict.h"
#include "h264_encoder/kernels/quant.h"
#include "h264_encoder/kernels/zigzag.h"
#include "tests/kernels/kernel_subject.h"

namespace OrvanRTC {
namespace {

// For kernels that have two forms better than the plain one.
constexpr CpuFeatures kH264Sse2AndAvx2 = kCpuSse2 | kCpuAvx2;
constexpr CpuFeatures kH264Ssse3AndAvx2 = kCpuSsse3 | kCpuAvx2;

// A block size with its index in the encoder's tables of functions and its width and height in
// samples.
struct H264Size {
  const char* name;
  h264_block_size index;
  int width;
  int height;
};
// The order matters: the loop for hadamard_ac stops at the first index past PIXEL_8x8, so the four
// largest sizes have to come first.
constexpr H264Size kH264Sizes[] = {{"16x16", PIXEL_16x16, 16, 16}, {"16x8", PIXEL_16x8, 16, 8},
                                   {"8x16", PIXEL_8x16, 8, 16},    {"8x8", PIXEL_8x8, 8, 8},
                                   {"8x4", PIXEL_8x4, 8, 4},       {"4x8", PIXEL_4x8, 4, 8},
                                   {"4x4", PIXEL_4x4, 4, 4},       {"4x16", PIXEL_4x16, 4, 16}};

// A block in a plane, at any address.
struct H264Block {
  // An aligned block also gets a stride that is a multiple of 16, or only its first row would be
  // aligned. The buffer ends with the last sample of the last row: 8x4 at stride 100 takes 3 * 100
  // + 8 = 308 bytes, so a kernel gets no spare bytes to read behind the block.
  H264Block(KernelRun& run, int width, int height, size_t alignment = 1)
      : stride(alignment == 1 ? run.Number(width, 100) : 16 * run.Number(1, 7)),
        samples(run.Random<uint8_t>(stride * (height - 1) + width, 0, 255, alignment)) {}
  // Has to stay ahead of samples, as members are initialised in this order and the size of the
  // buffer depends on the stride.
  ptrdiff_t stride;
  const uint8_t* samples;
};

// The encoder keeps the macroblock that it codes in a small buffer with a fixed stride, and
// kernels that take no stride for the source rely on that. This one is as large and aligned to 32
// bytes.
const uint8_t* H264Source(KernelRun& run) {
  return run.Random<uint8_t>(16 * FENC_STRIDE, 0, 255, 32);
}

// Lists a metric of two blocks for every size that has a better form. The caller's slots picks an
// array of the table, and the size picks the entry in it. The lambdas capture by value, as they
// run after the loop has moved on.
template <typename Slots>
void ListH264Comparisons(KernelSubject& subject, const std::string& name, Slots slots,
                         size_t alignment, CpuFeatures (*better_forms)(const H264Size&)) {
  for (const H264Size& size : kH264Sizes) {
    const auto slot = [=](const h264_pixel_function_t& table) { return slots(table)[size.index]; };
    // A size for which the answer is kCpuPlain has nothing to compare with the plain form and is
    // left out.
    if (!better_forms(size)) continue;
    subject.Add(name + " " + size.name, h264_pixel_init, slot, better_forms(size),
                [=](auto metric, KernelRun& run) {
                  const H264Block a(run, size.width, size.height, alignment);
                  const H264Block b(run, size.width, size.height, alignment);
                  run.Call(metric, a.samples, a.stride, b.samples, b.stride);
                });
  }
}

// Lists the metrics that compare one source with three or four candidates in a single call, as the
// motion search does. Candidates have one stride in common, while the source has the fixed one of
// H264Source.
template <typename SlotsX3, typename SlotsX4>
void ListH264Candidates(KernelSubject& subject, const std::string& name, SlotsX3 slots_x3,
                        SlotsX4 slots_x4, CpuFeatures (*better_forms)(const H264Size&)) {
  for (const H264Size& size : kH264Sizes) {
    // The tables for several candidates are not used for this size.
    if (size.index == PIXEL_4x16) continue;
    // Each call makes another candidate, again without spare bytes behind its last row.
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
          // The results are aligned to 16 bytes and have room for four, even where three
          // candidates give only three, so a form may store a whole vector.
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

// Lists all metrics that are chosen by block size, then those with a height of their own. The
// small lambdas say which forms exist for a size, and the two functions above do the rest.
void ListH264Metrics(KernelSubject& subject) {
  using Table = h264_pixel_function_t;
  const auto sse2 = [](const H264Size&) { return kCpuSse2; };
  // Only blocks 16 samples wide have an AVX2 form.
  const auto satd = [](const H264Size& size) {
    return size.width == 16 ? kH264Ssse3AndAvx2 : kCpuSsse3;
  };
  // Only two sizes have better forms. For the others the answer is kCpuPlain, and
  // ListH264Comparisons passes over them.
  const auto sa8d = [](const H264Size& size) {
    if (size.index == PIXEL_16x16) return kH264Ssse3AndAvx2;
    return size.index == PIXEL_8x8 ? kCpuSsse3 : kCpuPlain;
  };
  ListH264Comparisons(
      subject, "sad", [](const Table& t) { return t.sad; }, 1, sse2);
  // The same metric for blocks at aligned addresses, so both blocks are made with an alignment of
  // 16.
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
    // Works as an end of the list because of the order of kH264Sizes.
    if (size.index > PIXEL_8x8) break;
    subject.Add(
        std::string("hadamard_ac ") + size.name, h264_pixel_init,
        [=](const Table& table) { return table.hadamard_ac[size.index]; }, kCpuSsse3,
        [=](auto hadamard_ac, KernelRun& run) {
          const H264Block block(run, size.width, size.height);
          run.Call(hadamard_ac, block.samples, block.stride);
        });
  }
  for (const H264Size& size : kH264Sizes) {
    // Besides whole luma macroblocks these are the shapes of chroma blocks, 8x8 for 4:2:0 and 8x16
    // for 4:2:2. The difference of variances below is listed for the two chroma shapes only.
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
    // Even heights from 2 to 32.
    const int height = 2 * run.Number(1, 16);
    const H264Block block(run, 16, height);
    run.Call(vsad, block.samples, block.stride, height);
  });
  subject.Add("asd8", h264_pixel_init, &Table::asd8, kCpuSse2, [](auto asd8, KernelRun& run) {
    // Heights of 4, 8, 12 or 16, so a form may take four rows at a time.
    const int height = 4 * run.Number(1, 4);
    const H264Block a(run, 8, height);
    const H264Block b(run, 8, height);
    run.Call(asd8, a.samples, a.stride, b.samples, b.stride, height);
  });
}

// The block itself may hold a prediction afterwards, or not.
void ListH264IntraCosts(KernelSubject& subject) {
  using Table = h264_pixel_function_t;
  // These kernels give the costs of three intra predictions at once. The width and height serve to
  // clear the block after the call.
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
                  // The block is predicted from the samples around it, which come before it in
                  // memory. The one above and to the left is FDEC_STRIDE + 1 bytes back, so a
                  // single row in front would be one byte short. Two rows and the 16 of the block
                  // make 18.
                  uint8_t* const block =
                      run.Random<uint8_t>(18 * FDEC_STRIDE, 0, 255, 32) + 2 * FDEC_STRIDE;
                  run.Call(costs, source, block, run.Room<int32_t>(3));
                  // Clearing the block makes forms that leave a prediction there equal to those
                  // that do not. The samples around it stay as they are, so a stray write among
                  // them is not hidden.
                  for (int y = 0; y < slot.height; ++y) {
                    std::fill_n(block + y * FDEC_STRIDE, slot.width, uint8_t{0});
                  }
                });
  }
  // The 8x8 predictions start from an array of filtered neighbours instead of the block, so there
  // is nothing to clear afterwards.
  const auto from_edge = [](auto costs, KernelRun& run) {
    const uint8_t* const source = H264Source(run);
    run.Call(costs, source, run.Random<uint8_t>(36, 0, 255, 32), run.Room<int32_t>(3));
  };
  subject.Add("intra_sad_x3_8x8", h264_pixel_init, &Table::intra_sad_x3_8x8, kCpuSse2, from_edge);
  subject.Add("intra_sa8d_x3_8x8", h264_pixel_init, &Table::intra_sa8d_x3_8x8, kCpuSsse3,
              from_edge);
}

// Lists motion compensation: luma from four planes of full and half samples, chroma by eighths of
// a sample, and the mean of two predictions.
void ListH264Prediction(KernelSubject& subject) {
  using Table = h264_mc_functions_t;
  constexpr int kReach = 3;  // samples that vectors lead away from the block
  for (const int width : {4, 8, 12, 16, 20}) {
    // Full samples, a half position and a mean of two planes; the weights have entries of their
    // own.
    const auto predict = [=](KernelRun& run, auto call) {
      // Room for the width and for three samples on either side.
      const ptrdiff_t stride = run.Number(width + 2 * kReach, 80);
      const uint8_t* planes[4];
      for (const uint8_t*& plane : planes) {
        // Starts three rows down and three samples in, so that negative vectors stay in the
        // buffer.
        plane = run.Random<uint8_t>(stride * (16 + 2 * kReach)) + kReach * (stride + 1);
      }
      uint8_t* const dst = run.Room<uint8_t>(16 * FDEC_STRIDE, 32);
      // Vectors count quarters of a sample, from -12 to 11. The last one is 2 whole samples and 3
      // quarters, and its mean with the next sample reaches 3, which is just what kReach allows.
      call(dst, planes, stride, run.Number(-4 * kReach, 4 * kReach - 1),
           run.Number(-4 * kReach, 4 * kReach - 1));
    };
    const std::string name = " width " + std::to_string(width);
    // The function for whole predictions is listed for the widths of blocks only. 12 and 20 are
    // widths that get_ref is called with.
    if (width != 12 && width != 20) {
      subject.Add("mc_luma" + name, h264_mc_init, &Table::mc_luma, kCpuSse2,
                  [=](auto mc_luma, KernelRun& run) {
                    predict(run, [&](uint8_t* dst, auto planes, ptrdiff_t stride, int x, int y) {
                      run.Call(mc_luma, dst, FDEC_STRIDE, planes, stride, x, y, width, 16,
                               h264_weight_none);
                    });
                  });
    }
    // This one may return a pointer into a plane and change the stride instead of copying to dst.
    // Its result has to be read through what it returns.
    subject.Add("get_ref" + name, h264_mc_init, &Table::get_ref, kCpuSse2,
                [=](auto get_ref, KernelRun& run) {
                  predict(run, [&](uint8_t* dst, auto planes, ptrdiff_t stride, int x, int y) {
                    const uint8_t* block = nullptr;
                    ptrdiff_t block_stride = 0;
                    run.Call([&] {
                      // Set within the call because get_ref writes to it. Were the call repeated,
                      // the second one would otherwise take the stride of a plane for that of dst.
                      block_stride = FDEC_STRIDE;
                      block = get_ref(dst, &block_stride, planes, stride, x, y, width, 16,
                                      h264_weight_none);
                    });
                    // Copied into a buffer of the run, so that the samples count and not the place
                    // where a form left them.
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
                  // Both colours lie in turn in one row, so a row takes 2 * width bytes and one
                  // more pair for the interpolation to the right.
                  const ptrdiff_t stride = run.Number(2 * width + 2, 80);
                  const int height = 2 * run.Number(1, 8);
                  // The part after the last full row serves the interpolation downwards: a row
                  // below the block, again with a pair more.
                  const auto* const src = run.Random<uint8_t>(stride * height + 2 * width + 2);
                  auto* const dst = run.Room<uint8_t>(16 * FDEC_STRIDE, 32);
                  // The two colours come out apart, the second one 16 bytes further on in the same
                  // rows. Vectors count eighths of a sample, hence 0 to 7.
                  run.Call(mc_chroma, dst, dst + 16, FDEC_STRIDE, src, stride, run.Number(0, 7),
                           run.Number(0, 7), width, height);
                });
  }
  for (const H264Size& size : kH264Sizes) {
    // The weights of two predictions sum to 64, so 32 is the plain mean. 127 is the largest
    // because it leaves -63 for the other. Both kinds use the same entry of the table but are
    // listed apart, since a form may treat the plain mean separately.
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

// Lists weighted prediction in its three kinds: scale and offset, an offset to be added, and one
// to be subtracted. Each run builds a weight record, lets the table complete it and then calls the
// kernel.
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
            // A scale of 1 << denominator is a factor of one, such as 32 for a denominator of 5.
            // The kernels for offsets rely on it, as they do not scale.
            record->scale = kind.offset_only ? 1 << record->denominator : run.Number(-128, 127);
            // The sign decides between the two kernels for offsets, so each gets only its own half
            // of the range.
            record->offset = kind.sign == 0  ? run.Number(-128, 127)
                             : kind.sign > 0 ? run.Number(0, 127)
                                             : run.Number(-128, -1);
            Table table;
            // The plain table serves only to complete the record. It is used whichever form is
            // tested, so that the record is the same for all of them.
            h264_mc_init(&table, kCpuPlain);
            table.weight_cache(&table, record);
            // A factor of one drawn by chance belongs to the kernels for offsets and not to this
            // one, so the run ends without a call.
            if (!kind.offset_only && record->scale == 1 << record->denominator) return;
            const H264Block block(run, width, 16);
            run.Call(weight, run.Room<uint8_t>(16 * FDEC_STRIDE, 32), FDEC_STRIDE, block.samples,
                     block.stride, record, 16);
          });
    }
  }
}

// Lists the filters that work on rows of a whole picture: the three planes of half samples, and
// the four small planes for the lookahead.
void ListH264Planes(KernelSubject& subject) {
  using Table = h264_mc_functions_t;
  subject.Add("hpel_filter", h264_mc_init, &Table::hpel_filter, kH264Ssse3AndAvx2,
              [](auto hpel_filter, KernelRun& run) {
                // Widths from 32 to 352, the largest of which sets the size of scratch below.
                const int width = 32 + 8 * run.Number(0, 40);
                const ptrdiff_t stride = width + run.Number(5, 40);
                constexpr int height = 5;
                // The filter has six taps and needs two samples before a position and three after
                // it. That makes 2 + 5 + 3 rows, a start two rows down and two samples in, and a
                // stride at least 5 larger than the width.
                const auto* const src = run.Random<uint8_t>(stride * (height + 5)) + 2 * stride + 2;
                uint8_t* dst[3];
                for (uint8_t*& plane : dst) plane = run.Room<uint8_t>(stride * height);
                alignas(32) int16_t scratch[352 + 64];
                // The plus turns the array into a pointer to its first element.
                run.Call(hpel_filter, dst[0], dst[1], dst[2], src, stride, width, height, +scratch);
              });
  subject.Add("frame_init_lowres_core", h264_mc_init, &Table::frame_init_lowres_core, kCpuSse2,
              [](auto frame_init_lowres_core, KernelRun& run) {
                const int width = 8 * run.Number(1, 12);
                constexpr int height = 4;
                const ptrdiff_t src_stride = 2 * width + run.Number(1, 40);
                const ptrdiff_t dst_stride = width + run.Number(0, 40);
                // The result has half the width and height, and each of its samples also uses
                // neighbours to the right and below. So there is one row more than 2 * height and
                // at least one sample more than 2 * width.
                const auto* const src = run.Random<uint8_t>(src_stride * (2 * height + 1));
                uint8_t* dst[4];
                for (uint8_t*& plane : dst) plane = run.Room<uint8_t>(dst_stride * height);
                run.Call(frame_init_lowres_core, src, dst[0], dst[1], dst[2], dst[3], src_stride,
                         dst_stride, width, height);
              });
}

// Lists the kernels that put the two colours into one row and take them apart again. Planes hold
// them in turn, while the macroblock buffers hold them side by side.
void ListH264Chroma(KernelSubject& subject) {
  using Table = h264_mc_functions_t;
  subject.Add("store_interleave_chroma", h264_mc_init, &Table::store_interleave_chroma, kCpuSse2,
              [](auto store, KernelRun& run) {
                const ptrdiff_t stride = 16 * run.Number(1, 5);
                const auto* const src = run.Random<uint8_t>(8 * FDEC_STRIDE, 0, 255, 32);
                // The second colour is 16 bytes after the first in the same rows, so they share a
                // buffer and a stride.
                run.Call(store, run.Room<uint8_t>(8 * stride, 16), stride, src, src + 16, 8);
              });
  // Both loading kernels have the same signature, so one function serves for the two. They differ
  // in the table's entry.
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

// Some kernels take an array of blocks, which tells them apart.
template <int size, typename Coefficient>
auto* H264Blocks(Coefficient* dct) {
  // No copy is made: it is the same memory, seen as blocks of this size. A const in Coefficient is
  // kept.
  return reinterpret_cast<Coefficient(*)[size]>(dct);
}

// Lists the transforms of differences and those back into a prediction. The kernels have three
// kinds of signature, so the right call is chosen at compile time by what compiles.
void ListH264Transforms(KernelSubject& subject) {
  using Table = h264_dct_function_t;
  const auto forward = [&](const char* name, auto slot, int coefficients, int blocks) {
    subject.Add(name, h264_dct_init, slot, kCpuSse2, [=](auto sub, KernelRun& run) {
      const uint8_t* const source = H264Source(run);
      const auto* const prediction = run.Random<uint8_t>(16 * FDEC_STRIDE, 0, 255, 32);
      // Room for exactly the coefficients of this transform: 16 for 4x4, 4 * 64 for a macroblock
      // of 8x8 blocks, and 4 where only the DC is kept.
      auto* const dct = run.Room<int16_t>(coefficients * blocks, 32);
      // A plain pointer is tried first, then blocks of 16. What is left takes blocks of 64.
      if constexpr (requires { sub(dct, source, prediction); }) {
        run.Call(sub, dct, source, prediction);
      } else if constexpr (requires { sub(H264Blocks<16>(dct), source, prediction); }) {
        run.Call(sub, H264Blocks<16>(dct), source, prediction);
      } else {
        run.Call(sub, H264Blocks<64>(dct), source, prediction);
      }
    });
  };
  forward("sub4x4_dct", &Table::sub4x4_dct, 16, 1);
  forward("sub8x8_dct", &Table::sub8x8_dct, 16, 4);
  forward("sub16x16_dct", &Table::sub16x16_dct, 16, 16);
  forward("sub8x8_dct_dc", &Table::sub8x8_dct_dc, 4, 1);
  forward("sub8x8_dct8", &Table::sub8x8_dct8, 64, 1);
  forward("sub16x16_dct8", &Table::sub16x16_dct8, 64, 4);

  // Coefficients whose sums fit in 16 bits, as those of pictures do; 8x8 forms may overwrite them.
  const auto inverse = [&](const char* name, auto slot, int coefficients, int blocks, int largest) {
    subject.Add(name, h264_dct_init, slot, kCpuSse2, [=](auto add, KernelRun& run) {
      auto* const prediction = run.Random<uint8_t>(16 * FDEC_STRIDE, 0, 255, 32);
      // Not const, as a kernel may use the coefficients as its working space.
      auto* const dct = run.Random<int16_t>(coefficients * blocks, -largest, largest, 32);
      if constexpr (requires { add(prediction, dct); }) {
        run.Call(add, prediction, dct);
      } else if constexpr (requires { add(prediction, H264Blocks<16>(dct)); }) {
        run.Call(add, prediction, H264Blocks<16>(dct));
      } else {
        run.Call(add, prediction, H264Blocks<64>(dct));
      }
      // What is left in the coefficients may differ from form to form, so they are cleared to make
      // the buffers alike.
      if (coefficients == 64) std::fill_n(dct, 64 * blocks, int16_t{0});
    });
  };
  // One pass of the 4x4 transform adds up to 1 + 1 + 1 + 1/2 times the largest coefficient. Two
  // passes turn 2000 into at most 2000 * 3.5 * 3.5 = 24500, which 16 bits hold.
  inverse("add4x4_idct", &Table::add4x4_idct, 16, 1, 2000);
  inverse("add8x8_idct", &Table::add8x8_idct, 16, 4, 2000);
  inverse("add16x16_idct", &Table::add16x16_idct, 16, 16, 2000);
  // A DC alone is not added to other coefficients, so it may have the full range.
  inverse("add8x8_idct_dc", &Table::add8x8_idct_dc, 4, 1, 32767);
  inverse("add16x16_idct_dc", &Table::add16x16_idct_dc, 16, 1, 32767);
  // A pass of the 8x8 transform grows values up to 7.375 times, so the limit is lower: 500 becomes
  // about 27200 at most.
  inverse("add8x8_idct8", &Table::add8x8_idct8, 64, 1, 500);
  inverse("add16x16_idct8", &Table::add16x16_idct8, 64, 4, 500);
}

// The encoder works on a macroblock's blocks one after the other. One block over and over would
// wait for its own results, which times nothing that happens.
constexpr int kH264Blocks = 16;

// The loop over the blocks is inside the one call, so a run covers all of them. The work gets the
// number of its block and finds its data by that.
template <typename Work>
void H264CallForBlocks(KernelRun& run, const Work& work) {
  run.Call([&] {
    for (int i = 0; i < kH264Blocks; ++i) work(i);
  });
}

// Lists quantisation and its inverse. It is called twice, as other functions may be chosen when
// all matrices are flat. The second time only the two inverse kernels are listed, under a name of
// their own.
void ListH264Quantisation(KernelSubject& subject, const std::string& name, bool flat_matrices) {
  using Table = h264_quant_function_t;
  // The plus signs turn both lambdas into function pointers. Without them the two arms of the
  // condition would have different types.
  const auto init =
      flat_matrices
          ? +[](Table* table, CpuFeatures features) { h264_quant_init(table, features, true); }
          : +[](Table* table, CpuFeatures features) { h264_quant_init(table, features, false); };

  // Levels that stay within 16 bits at their QP.
  const auto dequantise = [=](int count, int unit) {
    return [=](auto dequant, KernelRun& run) {
      const int qp = run.Number(0, 51);
      // Factors go up to 944, as seen below, and double every 6 QP. For 4x4 at QP 0 that allows
      // (32767 * 16) / 944 = 555, and 555 * 944 / 16 = 32745 still fits. At QP 51 only 2 is left.
      // For 8x8 at QP 0 the quotient is 2221, and the limit of 2063 holds instead.
      const int largest = std::min(2063, (32767 << unit) / (944 << (qp / 6)));
      auto* const dct = run.Random<int16_t>(count * kH264Blocks, -largest, largest, 32);
      // Six sets of factors, one for each remainder of the QP by 6.
      auto* const factors = run.Random<int32_t>(6 * count, 10, 928, 16);
      // Flat matrices hold 16 everywhere, so their factors are multiples of 16, and forms may
      // count on that. Here 10 becomes 16, 37 becomes 48 and 928 becomes 944.
      for (int i = 0; flat_matrices && i < 6 * count; ++i) factors[i] = 16 + (factors[i] & ~15);
      H264CallForBlocks(run, [=](int i) {
        if constexpr (requires { dequant(dct, H264Blocks<16>(factors), qp); }) {
          dequant(dct + count * i, H264Blocks<16>(factors), qp);
        } else {
          dequant(dct + count * i, H264Blocks<64>(factors), qp);
        }
      });
    };
  };
  subject.Add("dequant_4x4" + name, init, &Table::dequant_4x4, kH264Sse2AndAvx2, dequantise(16, 4));
  subject.Add("dequant_8x8" + name, init, &Table::dequant_8x8, kH264Sse2AndAvx2, dequantise(64, 6));
  // The rest does not depend on flat matrices here and would only be listed twice.
  if (flat_matrices) return;
  subject.Add("dequant_4x4_dc", init, &Table::dequant_4x4_dc, kCpuSse2, dequantise(16, 6));

  // A multiplier and a bias that obeys its bound, for each place.
  const auto quantise = [&](const char* slot_name, auto slot, int count) {
    subject.Add(slot_name, init, slot, kH264Sse2AndAvx2, [=](auto quant, KernelRun& run) {
      // Leaves out -32768, whose absolute value does not fit in 16 bits.
      auto* const dct = run.Random<int16_t>(count * kH264Blocks, -32767, 32767, 32);
      const auto* const mf = run.Random<uint16_t>(count, 1, 65535, 16);
      auto* const bias = run.Room<uint16_t>(count, 16);
      // Keeps the product of bias and multiplier at 32768 or below. The ends fit as well: a
      // multiplier of 1 gives 32768, which 16 unsigned bits hold, and 65535 gives 0.
      for (int i = 0; i < count; ++i) bias[i] = static_cast<uint16_t>(32768 / mf[i]);
      // What a kernel returns is kept for each block, since it is a result like the levels.
      auto* const any = run.Room<int>(kH264Blocks);
      H264CallForBlocks(run, [=](int i) {
        // The three signatures are arrays for each place, a single multiplier and bias for the DC,
        // and four blocks at once.
        if constexpr (requires { quant(dct, mf, bias); }) {
          any[i] = quant(dct + count * i, mf, bias);
        } else if constexpr (requires { quant(dct, 1, 1); }) {
          any[i] = quant(dct + count * i, mf[0], bias[0]);
        } else {
          any[i] = quant(H264Blocks<16>(dct + count * i), mf, bias);
        }
      });
    });
  };
  quantise("quant_4x4", &Table::quant_4x4, 16);
  quantise("quant_8x8", &Table::quant_8x8, 64);
  quantise("quant_4x4x4", &Table::quant_4x4x4, 64);
  quantise("quant_4x4_dc", &Table::quant_4x4_dc, 16);

  subject.Add("denoise_dct", init, &Table::denoise_dct, kCpuSse2, [](auto denoise, KernelRun& run) {
    // Both transforms use one kernel, told apart by the size. Blocks are 64 places apart in either
    // case, so 4x4 leaves the rest of each place unused.
    const int size = run.Number(0, 1) ? 64 : 16;
    auto* const dct = run.Random<int16_t>(64 * kH264Blocks, -32767, 32767, 32);
    // The sums are shared by all blocks, so each block goes on from what the one before it left.
    auto* const sum = run.Random<uint32_t>(64, 0, 1u << 31, 16);
    const auto* const offset = run.Random<uint16_t>(64, 0, 65535, 16);
    H264CallForBlocks(run, [=](int i) { denoise(dct + 64 * i, sum, offset, size); });
  });
}

// Few levels, most of them small.
int16_t* H264Levels(KernelRun& run, int count) {
  auto* const dct = run.Random<int16_t>(count, -1, 1, 32);
  // From 3 to 9. A place is kept if its number in 0 to sparse is 1, so one in 4 to one in 10 is
  // kept, and about a third of those hold a zero anyway.
  const int sparse = -run.Number(-9, -3);
  const auto* const kept = run.Random<uint8_t>(count, 0, static_cast<uint8_t>(sparse));
  for (int i = 0; i < count; ++i) dct[i] = kept[i] == 1 ? dct[i] : int16_t{0};
  // In about one run of four some place gets a level of any size, for the kernels that treat
  // levels above 1 apart.
  if (run.Number(0, 3) == 0) dct[run.Number(0, count - 1)] = *run.Random<int16_t>(1);
  return dct;
}

// Lists the kernels that judge levels: scores for dropping a block, the place of the last level,
// and lists of levels and runs.
void ListH264Levels(KernelSubject& subject) {
  using Table = h264_quant_function_t;
  const auto init =
      +[](Table* table, CpuFeatures features) { h264_quant_init(table, features, false); };
  // Some entries are arrays by the category of a block. This takes the member and the index and
  // gives a function that finds the kernel in a table.
  const auto category = [](auto member, int index) {
    return [=](const Table& table) { return (table.*member)[index]; };
  };
  // Lists a kernel that reads a block and returns one number. Blocks are count places apart, and
  // first is where the kernel starts within one: the form for the last of 15 coefficients starts
  // at 1, behind the DC.
  const auto inspect = [&](const char* name, auto slot, int count, int first,
                           CpuFeatures better_forms = kCpuSse2) {
    subject.Add(name, init, slot, better_forms, [=](auto function, KernelRun& run) {
      const int16_t* const dct = H264Levels(run, count * kH264Blocks) + first;
      auto* const results = run.Room<int>(kH264Blocks);
      H264CallForBlocks(run, [=](int i) { results[i] = function(dct + count * i); });
    });
  };
  inspect("decimate_score15", &Table::decimate_score15, 16, 0, kH264Sse2AndAvx2);
  inspect("decimate_score16", &Table::decimate_score16, 16, 0, kH264Sse2AndAvx2);
  inspect("decimate_score64", &Table::decimate_score64, 64, 0, kH264Sse2AndAvx2);
  inspect("coeff_last15", category(&Table::coeff_last, 1), 16, 1);
  inspect("coeff_last16", category(&Table::coeff_last, 2), 16, 0);
  inspect("coeff_last64", category(&Table::coeff_last, 5), 64, 0);

  const auto list_levels = [&](const char* name, auto slot, int count, int first) {
    subject.Add(name, init, slot, kCpuSse2, [=](auto coeff_level_run, KernelRun& run) {
      int16_t* const dct = H264Levels(run, count * kH264Blocks) + first;
      // Each block has a list of its own, so that a later call does not overwrite what an earlier
      // one found.
      auto* const lists = run.Room<h264_run_level_t>(kH264Blocks, 16);
      // Every block gets at least one level, as these kernels are called only for blocks that have
      // some. It goes to the middle, place 7 of 15 or 8 of 16.
      for (int i = 0; i < kH264Blocks; ++i) dct[count * i + (count - first) / 2] = 1;
      auto* const results = run.Room<int>(kH264Blocks);
      H264CallForBlocks(run,
                        [=](int i) { results[i] = coeff_level_run(dct + count * i, lists + i); });
      for (int i = 0; i < kH264Blocks; ++i) {
        // Levels past the number found are left undefined, as a form may store whole vectors. They
        // are cleared before anything is compared: after 3 levels the other 13 become zero.
        std::fill(lists[i].level + results[i], lists[i].level + 16, int16_t{0});
      }
    });
  };
  list_levels("coeff_level_run15", category(&Table::coeff_level_run, 1), 16, 1);
  list_levels("coeff_level_run16", category(&Table::coeff_level_run, 2), 16, 0);
}

// Lists the kernels that bring coefficients into the order of coding. They move values without
// calculating, so scan_4x4 gets the full range of 16 bits.
void ListH264Scans(KernelSubject& subject) {
  using Table = h264_zigzag_function_t;
  subject.Add("scan_4x4", h264_zigzag_init, &Table::scan_4x4, kCpuSsse3,
              [](auto scan, KernelRun& run) {
                const auto* const dct = run.Random<int16_t>(16 * kH264Blocks, -32768, 32767, 32);
                auto* const level = run.Room<int16_t>(16 * kH264Blocks, 32);
                H264CallForBlocks(run, [=](int i) { scan(level + 16 * i, dct + 16 * i); });
              });
  subject.Add("interleave_8x8_cavlc", h264_zigzag_init, &Table::interleave_8x8_cavlc, kCpuSse2,
              [](auto interleave, KernelRun& run) {
                // Values from -1 to 1 hold many zeros, which matters for the counts that the
                // kernel writes next to the reordered levels.
                const auto* const src = run.Random<int16_t>(64, -1, 1, 32);
                run.Call(interleave, run.Room<int16_t>(64, 32), src, run.Room<uint8_t>(10));
              });
}

// Lists the deblocking filters for edges in both directions, and the kernel that decides how
// strongly each edge is filtered.
void ListH264Edges(KernelSubject& subject) {
  using Table = h264_deblock_function_t;
  // Edges of a row of macroblocks, between samples that are close enough to be filtered, or not.
  const auto add = [&](const char* name, auto slot, bool vertical, int8_t largest_limit) {
    subject.Add(name, h264_deblock_init, slot, kCpuSse2, [=](auto filter, KernelRun& run) {
      constexpr ptrdiff_t stride = 16 * kH264Blocks;
      // From 106 to 255, so samples differ by at most 6 in some runs and by up to 155 in others.
      // The filters act only where differences stay below alpha and beta, and this gives both
      // cases.
      const auto brightest = static_cast<uint8_t>(100 - run.Number(-155, -6));
      auto* const samples = run.Random<uint8_t>(16 * stride, 100, brightest, 16);
      const int alpha = run.Number(1, 255);
      const int beta = run.Number(1, 18);
      // One limit for every quarter of the edge. A negative one means that this part is not
      // filtered.
      const auto* const tc = run.Random<int8_t>(4, -1, largest_limit);
      // The edge is 8 samples into the row, or 8 rows down, so there are samples enough on both
      // sides. A vertical edge is crossed by going right, a horizontal one by going down.
      uint8_t* const first = samples + 8 * (vertical ? 1 : stride);
      H264CallForBlocks(run, [=](int i) {
        // Filters for intra edges take no limits. The condition finds that out, and tc goes
        // unused.
        if constexpr (requires { filter(first, stride, alpha, beta); }) {
          filter(first + 16 * i, stride, alpha, beta);
        } else {
          filter(first + 16 * i, stride, alpha, beta, tc);
        }
      });
    });
  };
  const auto in_direction = [](auto member, int direction) {
    return [=](const Table& table) { return (table.*member)[direction]; };
  };
  // Index 0 is for vertical edges and 1 for horizontal ones. The limits of the standard's table
  // end at 25, and chroma uses one more than the table says, hence 26 below.
  add("deblock_luma vertical", in_direction(&Table::deblock_luma, 0), true, 25);
  add("deblock_luma horizontal", in_direction(&Table::deblock_luma, 1), false, 25);
  add("deblock_luma_intra vertical", in_direction(&Table::deblock_luma_intra, 0), true, 0);
  add("deblock_luma_intra horizontal", in_direction(&Table::deblock_luma_intra, 1), false, 0);
  add("deblock_chroma vertical", &Table::deblock_h_chroma_420, true, 26);
  add("deblock_chroma horizontal", in_direction(&Table::deblock_chroma, 1), false, 26);
  add("deblock_chroma_intra vertical", &Table::deblock_h_chroma_420_intra, true, 0);
  add("deblock_chroma_intra horizontal", in_direction(&Table::deblock_chroma_intra, 1), false, 0);

  subject.Add(
      "deblock_strength", h264_deblock_init, &Table::deblock_strength, kCpuSse2,
      [](auto deblock_strength, KernelRun& run) {
        // Vectors and references that often agree, and some that are far apart.
        const auto* const coded = run.Random<uint8_t>(40, 0, run.Number(0, 1) ? 0 : 255);
        // In about half of the runs all references are the same, so that the vectors decide.
        const auto* const ref = run.Random<int8_t>(80, 0, run.Number(0, 1) ? 0 : 1);
        // A difference of 4 quarter samples is where an edge begins to count. Vectors from -4 to 4
        // fall on both sides of that, and those up to 32767 try differences that 16 bits cannot
        // hold.
        const auto reach = static_cast<int16_t>(run.Number(0, 3) == 0 ? 32767 : 4);
        const auto* const mv = run.Random<int16_t>(160, static_cast<int16_t>(-reach), reach);
        // The flat arrays are passed in the shapes that the kernel expects: 2 lists of 40
        // references, 2 lists of 40 vectors with two parts each, and 2 directions of 8 edges with
        // 4 strengths each.
        run.Call(deblock_strength, coded, reinterpret_cast<const int8_t(*)[40]>(ref),
                 reinterpret_cast<const int16_t(*)[40][2]>(mv),
                 reinterpret_cast<uint8_t(*)[8][4]>(run.Room<uint8_t>(64)), 4, run.Number(0, 1));
      });
}

// Lists the kernel that puts escape bytes into the payload of a NAL unit, so that no start code
// appears in it.
void ListH264NalEscape(KernelSubject& subject) {
  // There is one function and no table for it. This makes a table of one entry, as subjects expect
  // a table and a member of it.
  struct Table {
    h264_nal_escape_t nal_escape;
  };
  subject.Add(
      "nal_escape",
      +[](Table* table, CpuFeatures features) {
        h264_nal_escape_init(&table->nal_escape, features);
      },
      &Table::nal_escape, kCpuSse2,
      [](auto nal_escape, KernelRun& run) {
        // All lengths up to 100, and one as long as a packet; zeros in all densities.
        const int length = run.Number(0, 7) == 7 ? 1400 : run.Number(0, 100);
        const auto* const src =
            run.Random<uint8_t>(length, 0, run.Number(0, 1) ? 255 : run.Number(0, 5));
        // At worst an escape follows every second byte: 100 zeros grow to less than 100 * 3 / 2 +
        // 1 = 151 bytes. The one extra byte leaves room even for empty input.
        auto* const dst = run.Room<uint8_t>(length * 3 / 2 + 1);
        auto* const end = run.Room<int64_t>(1);
        // The end is kept as a distance from dst, since the pointer itself depends on where the
        // buffer lies.
        run.Call([=] { *end = nal_escape(dst, src, src + length) - dst; });
      });
}

// Puts together all groups above. Quantisation comes twice, with the name telling the flat
// matrices apart.
void ListKernels(KernelSubject& subject) {
  ListH264Metrics(subject);
  ListH264IntraCosts(subject);
  ListH264Prediction(subject);
  ListH264Weights(subject);
  ListH264Planes(subject);
  ListH264Chroma(subject);
  ListH264Transforms(subject);
  ListH264Quantisation(subject, "", false);
  ListH264Quantisation(subject, " flat", true);
  ListH264Levels(subject);
  ListH264Scans(subject);
  ListH264Edges(subject);
  ListH264NalEscape(subject);
}

}  // namespace
}  // namespace OrvanRTC
