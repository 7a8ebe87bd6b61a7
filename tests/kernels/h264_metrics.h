// Block metrics of the H.264 encoder.
#include <algorithm>
#include <string>

#include "h264_encoder/kernels/pixel.h"
#include "tests/kernels/h264_blocks.h"

namespace OrvanRTC {
namespace {

// Adds one subject per block size for metrics that compare two blocks. `slots` picks the array of
// entries out of the table, `slot` then the one of the size, and a size with an empty feature set
// gets no subject at all. The lambdas capture by value, `size` included, so they don't depend on
// the loop variable once the loop has moved on.
template <typename Slots>
void ListComparisons(KernelSubject& subject, const std::string& name, Slots slots, size_t alignment,
                     CpuFeatures (*better_forms)(const Size&)) {
  for (const Size& size : kSizes) {
    const auto slot = [=](const h264_pixel_function_t& table) { return slots(table)[size.index]; };
    if (!better_forms(size)) continue;
    subject.Add(name + " " + size.name, h264_pixel_init, slot, better_forms(size),
                [=](auto metric, KernelRun& run) {
                  const Block a(run, size.width, size.height, alignment);
                  const Block b(run, size.width, size.height, alignment);
                  run.Call(metric, a.samples, a.stride, b.samples, b.stride);
                });
  }
}

// Adds two subjects per size, in which one source block is measured against three or four
// candidates in a single call. The candidates share one stride, so that number is drawn once,
// before any of them is made.
template <typename SlotsX3, typename SlotsX4>
void ListCandidates(KernelSubject& subject, const std::string& name, SlotsX3 slots_x3,
                    SlotsX4 slots_x4, CpuFeatures (*better_forms)(const Size&)) {
  for (const Size& size : kSizes) {
    // Leaves 4x16 out of both the x3 and the x4 subjects, whatever `better_forms` says of it.
    if (size.index == PIXEL_4x16) continue;
    // The last row ends with its last sample instead of a full stride. For 16x8 at stride 20 this
    // gives 20 * 7 + 16 = 156 bytes, so a kernel that reads a whole last stride leaves the block.
    const auto candidate = [=](KernelRun& run, ptrdiff_t stride) {
      return run.Random<uint8_t>(stride * (size.height - 1) + size.width);
    };
    subject.Add(
        name + "_x3 " + size.name, h264_pixel_init,
        [=](const h264_pixel_function_t& table) { return slots_x3(table)[size.index]; },
        better_forms(size),
        [=](auto metric, KernelRun& run) {
          const uint8_t* const source = Source(run);
          const ptrdiff_t stride = run.Number(16, 100);
          // Room for four values, even with three candidates: 4 * 4 bytes at an alignment of 16
          // take one whole vector store without leaving the block.
          run.Call(metric, source, candidate(run, stride), candidate(run, stride),
                   candidate(run, stride), stride, run.Room<int32_t>(4, 16));
        });
    subject.Add(
        name + "_x4 " + size.name, h264_pixel_init,
        [=](const h264_pixel_function_t& table) { return slots_x4(table)[size.index]; },
        better_forms(size),
        [=](auto metric, KernelRun& run) {
          const uint8_t* const source = Source(run);
          const ptrdiff_t stride = run.Number(16, 100);
          run.Call(metric, source, candidate(run, stride), candidate(run, stride),
                   candidate(run, stride), candidate(run, stride), stride,
                   run.Room<int32_t>(4, 16));
        });
  }
}

// The choosers of features must stay without captures, because ListComparisons and ListCandidates
// take them as plain function pointers.
void ListMetrics(KernelSubject& subject) {
  using Table = h264_pixel_function_t;
  const auto sse2 = [](const Size&) { return kCpuSse2; };
  const auto satd = [](const Size&) { return kSsse3AndAvx2; };
  // Unlike `sse2` and `satd`, this one depends on the size: just 16x16 and 8x8 name features, the
  // first of them two levels.
  const auto sa8d = [](const Size& size) {
    if (size.index == PIXEL_16x16) return kSsse3AndAvx2;
    return size.index == PIXEL_8x8 ? kCpuSsse3 : kCpuPlain;
  };
  ListComparisons(
      subject, "sad", [](const Table& t) { return t.sad; }, 1, sse2);
  // Same comparison as "sad", but both blocks are asked for at multiples of 16, where "sad"
  // accepts any address.
  ListComparisons(
      subject, "sad_aligned", [](const Table& t) { return t.sad_aligned; }, 16, sse2);
  ListCandidates(
      subject, "sad", [](const Table& t) { return t.sad_x3; },
      [](const Table& t) { return t.sad_x4; }, sse2);
  ListComparisons(
      subject, "satd", [](const Table& t) { return t.satd; }, 1, satd);
  ListCandidates(
      subject, "satd", [](const Table& t) { return t.satd_x3; },
      [](const Table& t) { return t.satd_x4; }, satd);
  ListComparisons(
      subject, "sa8d", [](const Table& t) { return t.sa8d; }, 1, sa8d);
  ListComparisons(
      subject, "ssd", [](const Table& t) { return t.ssd; }, 1, sse2);

  for (const Size& size : kSizes) {
    // Ends the loop instead of skipping, so it relies on kSizes being ordered by index: a larger
    // block placed behind the first smaller one would silently get no subject.
    if (size.index > PIXEL_8x8) break;
    subject.Add(
        std::string("hadamard_ac ") + size.name, h264_pixel_init,
        [=](const Table& table) { return table.hadamard_ac[size.index]; }, kCpuSsse3,
        [=](auto hadamard_ac, KernelRun& run) {
          const Block block(run, size.width, size.height);
          run.Call(hadamard_ac, block.samples, block.stride);
        });
  }
  for (const Size& size : kSizes) {
    if (size.index != PIXEL_16x16 && size.index != PIXEL_8x16 && size.index != PIXEL_8x8) continue;
    subject.Add(
        std::string("var ") + size.name, h264_pixel_init,
        [=](const Table& table) { return table.var[size.index]; }, kCpuSse2,
        [=](auto var, KernelRun& run) {
          const Block block(run, size.width, size.height);
          run.Call(var, block.samples, block.stride);
        });
    // Of the three sizes that get this far, 8x16 and 8x8 go on to var_diff, and 16x16 stops here.
    if (size.width != 8) continue;
    subject.Add(
        std::string("var_diff ") + size.name, h264_pixel_init,
        [=](const Table& table) { return table.var_diff[size.index]; }, kCpuSse2,
        [=](auto var_diff, KernelRun& run) {
          const Block a(run, size.width, size.height);
          const Block b(run, size.width, size.height);
          // One result of var_diff comes back through memory, so it needs room of its own in the
          // run.
          run.Call(var_diff, a.samples, a.stride, b.samples, b.stride, run.Room<int32_t>(1));
        });
  }
  subject.Add("vsad", h264_pixel_init, &Table::vsad, kCpuSse2, [](auto vsad, KernelRun& run) {
    // Even heights from 2 to 32. A timed run takes the upper end of each range, so it measures 32
    // rows. No size selects the entry, which is why a pointer to the member serves as the slot.
    const int height = 2 * run.Number(1, 16);
    const Block block(run, 16, height);
    run.Call(vsad, block.samples, block.stride, height);
  });
  subject.Add("asd8", h264_pixel_init, &Table::asd8, kCpuSse2, [](auto asd8, KernelRun& run) {
    // Heights are multiples of four, from 4 to 16.
    const int height = 4 * run.Number(1, 4);
    const Block a(run, 8, height);
    const Block b(run, 8, height);
    run.Call(asd8, a.samples, a.stride, b.samples, b.stride, height);
  });
}

// The block itself may hold a prediction afterwards, or not.
void ListIntraCosts(KernelSubject& subject) {
  using Table = h264_pixel_function_t;
  // `width` and `height` don't reach the kernel: they tell how much of the block to clear after
  // the call.
  const struct {
    const char* name;
    h264_intra_x3_t Table::*costs;
    CpuFeatures better_forms;
    int width;
    int height;
  } slots[] = {
      {"intra_sad_x3_16x16", &Table::intra_sad_x3_16x16, kCpuSse2, 16, 16},
      {"intra_satd_x3_16x16", &Table::intra_satd_x3_16x16, kSsse3AndAvx2, 16, 16},
      {"intra_sad_x3_4x4", &Table::intra_sad_x3_4x4, kCpuSse2, 4, 4},
      {"intra_satd_x3_4x4", &Table::intra_satd_x3_4x4, kCpuSsse3, 4, 4},
      {"intra_sad_x3_8x8c", &Table::intra_sad_x3_8x8c, kCpuSse2, 8, 8},
      {"intra_satd_x3_8x8c", &Table::intra_satd_x3_8x8c, kCpuSsse3, 8, 8},
      {"intra_sad_x3_8x16c", &Table::intra_sad_x3_8x16c, kCpuPlain, 8, 16},
      {"intra_satd_x3_8x16c", &Table::intra_satd_x3_8x16c, kCpuPlain, 8, 16},
  };
  for (const auto& slot : slots) {
    subject.Add(slot.name, h264_pixel_init, slot.costs, slot.better_forms,
                [slot](auto costs, KernelRun& run) {
                  const uint8_t* const source = Source(run);
                  // The block starts in the third of 18 rows, which leaves 16 rows for it and two
                  // above. The samples above it, and those to its left, which lie at the end of
                  // the row before, are thus random data inside the same allocation.
                  uint8_t* const block =
                      run.Random<uint8_t>(18 * FDEC_STRIDE, 0, 255, 32) + 2 * FDEC_STRIDE;
                  run.Call(costs, source, block, run.Room<int32_t>(3));
                  // Clearing the predicted area makes runs equal there whether or not a kernel
                  // stored its prediction. Everything around it still counts: after a 4x4 kernel,
                  // sample 4 of the first row is compared, samples 0 to 3 are not.
                  for (int y = 0; y < slot.height; ++y) {
                    std::fill_n(block + y * FDEC_STRIDE, slot.width, uint8_t{0});
                  }
                });
  }
  // The 8x8 costs take 36 samples of a prepared edge instead of a block with neighbours, so
  // nothing has to be cleared afterwards.
  const auto from_edge = [](auto costs, KernelRun& run) {
    const uint8_t* const source = Source(run);
    run.Call(costs, source, run.Random<uint8_t>(36, 0, 255, 32), run.Room<int32_t>(3));
  };
  subject.Add("intra_sad_x3_8x8", h264_pixel_init, &Table::intra_sad_x3_8x8, kCpuSse2, from_edge);
  subject.Add("intra_sa8d_x3_8x8", h264_pixel_init, &Table::intra_sa8d_x3_8x8, kCpuSsse3,
              from_edge);
}

void ListSumsOfPlanes(KernelSubject& subject) {
  using Table = h264_pixel_function_t;
  subject.Add("ssd_nv12_core", h264_pixel_init, &Table::ssd_nv12_core, kCpuPlain,
              [](auto ssd_nv12_core, KernelRun& run) {
                // Widths count pairs of interleaved samples, from 8 to 64 in steps of eight, so
                // the blocks are twice as wide in bytes. The two sums lie next to each other as
                // 64-bit values.
                const int width = 8 * run.Number(1, 8);
                const int height = run.Number(1, 16);
                const Block a(run, 2 * width, height, 16);
                const Block b(run, 2 * width, height, 16);
                auto* const ssd = run.Room<uint64_t>(2);
                run.Call(ssd_nv12_core, a.samples, a.stride, b.samples, b.stride, width, height,
                         ssd, ssd + 1);
              });
  subject.Add("ssim_4x4x2_core", h264_pixel_init, &Table::ssim_4x4x2_core, kCpuPlain,
              [](auto ssim_4x4x2_core, KernelRun& run) {
                const Block a(run, 8, 4);
                const Block b(run, 8, 4);
                // 8x4 samples are two 4x4 blocks side by side, and the eight values are passed as
                // two rows of four.
                run.Call(ssim_4x4x2_core, a.samples, a.stride, b.samples, b.stride,
                         reinterpret_cast<int32_t(*)[4]>(run.Room<int32_t>(8)));
              });
  subject.Add("ssim_end4", h264_pixel_init, &Table::ssim_end4, kCpuPlain,
              [](auto ssim_end4, KernelRun& run) {
                // Five rows of four sums, one more than the greatest count of 4, as each result
                // draws on a row and the one after it. The limit 4080 is 16 * 255, the largest sum
                // of sixteen 8-bit samples.
                const auto sums = [&] {
                  return reinterpret_cast<const int32_t(*)[4]>(run.Random<int32_t>(20, 0, 4080));
                };
                run.Call(ssim_end4, sums(), sums(), run.Number(1, 4));
              });
  for (const Size& size : kSizes) {
    if (size.index != PIXEL_16x16 && size.index != PIXEL_16x8 && size.index != PIXEL_8x8) continue;
    subject.Add(
        std::string("ads ") + size.name, h264_pixel_init,
        [=](const Table& table) { return table.ads[size.index]; }, kCpuSse2,
        [](auto ads, KernelRun& run) {
          const int width = run.Number(1, 65);
          const int delta = run.Number(8, 40);
          const auto* const dc = run.Random<int32_t>(4, 0, 16320, 16);
          // Reaches 15 values past the last position plus `delta`, and the row of costs below has
          // 7 past `width`, so reads in groups of eight fit: with width 1 there are exactly 8
          // costs. The output has no such slack and must not be written past `width`. The limit
          // 16320 is 64 * 255.
          const auto* const sums = run.Random<uint16_t>(width + delta + 15, 0, 16320);
          // The last number is the threshold, which may also be negative, down to -100.
          run.Call(ads, dc, sums, delta, run.Random<uint16_t>(width + 7), run.Room<int16_t>(width),
                   width, run.Number(-100, 65535));
        });
  }
}

// h264_samples.h defines a function of the same name and signature in the same unnamed namespace,
// so a source file can include just one of the two headers.
void ListKernels(KernelSubject& subject) {
  ListMetrics(subject);
  ListIntraCosts(subject);
  ListSumsOfPlanes(subject);
}

}  // namespace
}  // namespace OrvanRTC
