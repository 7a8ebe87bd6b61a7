// Prediction, copies, planes and loop filter of the H.264 encoder.
#include <algorithm>
#include <string>

#include "h264_encoder/kernels/deblock.h"
#include "h264_encoder/kernels/mc.h"
#include "h264_encoder/kernels/predict.h"
#include "tests/kernels/h264_blocks.h"

namespace OrvanRTC {
namespace {

// Lists the kernels that predict from reference planes: luma by width, chroma by width, and the
// average of two predictions by block size.
void ListPrediction(KernelSubject& subject) {
  using Table = h264_mc_functions_t;
  constexpr int kReach = 3;  // samples that vectors lead away from the block
  for (const int width : {4, 8, 12, 16, 20}) {
    // Full samples, a half position and a mean of two planes; the weights have entries of their
    // own.
    const auto predict = [=](KernelRun& run, auto call) {
      // The planes have kReach samples on each side of the block: 16 + 6 rows, and at least width
      // + 6 columns. Vectors count quarter samples, so -12 to 11 moves the block by -3 to 2 whole
      // samples, and interpolation may need one more. Row 15 then reaches row 18, which is row 21
      // of the plane and its last.
      const ptrdiff_t stride = run.Number(width + 2 * kReach, 80);
      const uint8_t* planes[4];
      for (const uint8_t*& plane : planes) {
        // Skips three rows and three columns, so that the pointer stands at the block for a vector
        // of zero.
        plane = run.Random<uint8_t>(stride * (16 + 2 * kReach)) + kReach * (stride + 1);
      }
      uint8_t* const dst = run.Room<uint8_t>(16 * FDEC_STRIDE, 32);
      call(dst, planes, stride, run.Number(-4 * kReach, 4 * kReach - 1),
           run.Number(-4 * kReach, 4 * kReach - 1));
    };
    const std::string name = " width " + std::to_string(width);
    // Widths 12 and 20 are listed for get_ref but not for mc_luma.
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
                  // get_ref returns where the prediction lies, either in `dst` or directly in one
                  // of the planes, and sets the stride to match. Addresses differ between runs and
                  // can't be compared, so the samples are.
                  predict(run, [&](uint8_t* dst, auto planes, ptrdiff_t stride, int x, int y) {
                    const uint8_t* block = nullptr;
                    ptrdiff_t block_stride = 0;
                    run.Call([&] {
                      // get_ref may overwrite the stride through the pointer. Setting it inside
                      // the lambda gives each execution the same start, whatever the one before
                      // left behind.
                      block_stride = FDEC_STRIDE;
                      block = get_ref(dst, &block_stride, planes, stride, x, y, width, 16,
                                      h264_weight_none);
                    });
                    // Packs the 16 rows without gaps into a block of the run, so that the
                    // comparison sees the prediction itself, wherever it was.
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
                  // A row holds width + 1 pairs, as interpolation takes a neighbour to the right
                  // of each sample.
                  const ptrdiff_t stride = run.Number(2 * width + 2, 80);
                  const int height = 2 * run.Number(1, 8);
                  // One row more than `height`, for the neighbours below, cut off after the pairs
                  // it needs: at width 8 these are 18 bytes, or pairs 0 to 8.
                  const auto* const src = run.Random<uint8_t>(stride * height + 2 * width + 2);
                  auto* const dst = run.Room<uint8_t>(16 * FDEC_STRIDE, 32);
                  // The two planes go side by side into the same rows, 16 bytes apart. Vectors
                  // from 0 to 7 are just the fraction in eighths of a sample, so the source never
                  // moves by a whole one.
                  run.Call(mc_chroma, dst, dst + 16, FDEC_STRIDE, src, stride, run.Number(0, 7),
                           run.Number(0, 7), width, height);
                });
  }
  for (const Size& size : kSizes) {
    // Builds the body for either subject. Weights of H.264 add up to 64, so 32 is the plain mean,
    // while -64 to 128 also covers a negative share for one of the blocks. Both subjects use the
    // same table entry and differ just in this number.
    const auto average = [=](bool weighted) {
      return [=](auto avg, KernelRun& run) {
        const Block a(run, size.width, size.height);
        const Block b(run, size.width, size.height);
        run.Call(avg, run.Room<uint8_t>(16 * FDEC_STRIDE, 32), FDEC_STRIDE, a.samples, a.stride,
                 b.samples, b.stride, weighted ? run.Number(-64, 128) : 32);
      };
    };
    const auto slot = [=](const Table& table) { return table.avg[size.index]; };
    subject.Add(std::string("avg ") + size.name, h264_mc_init, slot, kCpuSsse3, average(false));
    subject.Add(std::string("avg weighted ") + size.name, h264_mc_init, slot, kCpuSsse3,
                average(true));
  }
}

void ListWeights(KernelSubject& subject) {
  using Table = h264_mc_functions_t;
  // `functions` points to a member that itself points to an array of kernels. `offset_only` fixes
  // the scale at one, and `sign` limits the offset to the values that kind handles.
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
      // The arrays are indexed by width / 4, rounded down: 2, 4, 8, 12, 16 and 20 select entries 0
      // to 5.
      subject.Add(
          std::string(kind.name) + " width " + std::to_string(width), h264_mc_init,
          [=](const Table& table) { return (table.*kind.functions)[width >> 2]; }, kCpuSse2,
          [=](auto weight, KernelRun& run) {
            auto* const record = run.Room<h264_weight_t>(1, 16);
            *record = {};
            record->denominator = run.Number(0, 7);
            // A scale of 1 << denominator multiplies by exactly one, which leaves the offset as
            // the sole effect.
            record->scale = kind.offset_only ? 1 << record->denominator : run.Number(-128, 127);
            // Zero belongs to offsetadd: its offsets run from 0 to 127, those of offsetsub from
            // -128 to -1.
            record->offset = kind.sign == 0  ? run.Number(-128, 127)
                             : kind.sign > 0 ? run.Number(0, 127)
                                             : run.Number(-128, -1);
            // The record is completed by the weight_cache of a table set up with kCpuPlain,
            // whatever features the tested entry was chosen for, so it doesn't vary with the
            // entry.
            Table table;
            h264_mc_init(&table, kCpuPlain);
            table.weight_cache(&table, record);
            // A scale of one is the case of the two offset kinds, so "weight" skips the call:
            // denominator 5 with scale 32, for example. Timed runs don't end up here, since they
            // take the upper ends, denominator 7 and scale 127, and 1 << 7 is 128.
            if (!kind.offset_only && record->scale == 1 << record->denominator) return;
            const Block block(run, width, 16);
            run.Call(weight, run.Room<uint8_t>(16 * FDEC_STRIDE, 32), FDEC_STRIDE, block.samples,
                     block.stride, record, 16);
          });
    }
  }
}

void ListPlanes(KernelSubject& subject) {
  using Table = h264_mc_functions_t;
  subject.Add("hpel_filter", h264_mc_init, &Table::hpel_filter, kSsse3AndAvx2,
              [](auto hpel_filter, KernelRun& run) {
                // Widths from 32 to 352 in steps of eight. The upper end also sets the size of
                // `scratch`, so the two must change together.
                const int width = 32 + 8 * run.Number(0, 40);
                const ptrdiff_t stride = width + run.Number(5, 40);
                constexpr int height = 5;
                // The six-tap filter of H.264 reads two samples before and three after a position.
                // Hence five more rows than `height`, a start at row 2 and column 2, and a stride
                // of at least width + 5.
                const auto* const src = run.Random<uint8_t>(stride * (height + 5)) + 2 * stride + 2;
                uint8_t* dst[3];
                for (uint8_t*& plane : dst) plane = run.Room<uint8_t>(stride * height);
                // Scratch stays on the stack instead of in the run, so what a kernel leaves in it
                // is neither compared nor guarded. It starts without defined contents.
                alignas(32) int16_t scratch[352 + 64];
                // The plus turns the array into a pointer, so that this is what the call passes
                // on.
                run.Call(hpel_filter, dst[0], dst[1], dst[2], src, stride, width, height, +scratch);
              });
  subject.Add("frame_init_lowres_core", h264_mc_init, &Table::frame_init_lowres_core, kCpuSse2,
              [](auto frame_init_lowres_core, KernelRun& run) {
                const int width = 8 * run.Number(1, 12);
                constexpr int height = 4;
                // Each output sample comes from a 2x2 square, and the shifted planes start one
                // sample further right or down. So width 8 and height 4 need a 17th column and a
                // ninth row.
                const ptrdiff_t src_stride = 2 * width + run.Number(1, 40);
                const ptrdiff_t dst_stride = width + run.Number(0, 40);
                const auto* const src = run.Random<uint8_t>(src_stride * (2 * height + 1));
                uint8_t* dst[4];
                for (uint8_t*& plane : dst) plane = run.Room<uint8_t>(dst_stride * height);
                run.Call(frame_init_lowres_core, src, dst[0], dst[1], dst[2], dst[3], src_stride,
                         dst_stride, width, height);
              });
}

void ListChroma(KernelSubject& subject) {
  using Table = h264_mc_functions_t;
  subject.Add("store_interleave_chroma", h264_mc_init, &Table::store_interleave_chroma, kCpuSse2,
              [](auto store, KernelRun& run) {
                // Multiples of 16 keep every row of the destination as aligned as the first.
                const ptrdiff_t stride = 16 * run.Number(1, 5);
                const auto* const src = run.Random<uint8_t>(8 * FDEC_STRIDE, 0, 255, 32);
                run.Call(store, run.Room<uint8_t>(8 * stride, 16), stride, src, src + 16, 8);
              });
  // Both load kernels have the same parameters and share this body, the reverse of the store
  // above: one interleaved source with a stride of 16 to 80, and eight rows.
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

void ListCopies(KernelSubject& subject) {
  using Table = h264_mc_functions_t;
  for (const Size& size : kSizes) {
    // Only the three square sizes have a subject for `copy`.
    if (size.index != PIXEL_16x16 && size.index != PIXEL_8x8 && size.index != PIXEL_4x4) continue;
    subject.Add(
        std::string("copy ") + size.name, h264_mc_init,
        [=](const Table& table) { return table.copy[size.index]; }, kCpuPlain,
        [=](auto copy, KernelRun& run) {
          const Block block(run, size.width, size.height, 16);
          run.Call(copy, run.Room<uint8_t>(16 * FDEC_STRIDE, 32), FDEC_STRIDE, block.samples,
                   block.stride, size.height);
        });
  }
  // Planes of any width; of two in one, widths count pairs.
  const auto add = [&](const char* name, auto slot, int pair, CpuFeatures better_forms, auto call) {
    // `pair` is the number of bytes per position, which makes it 1 for a plain plane and 3 for
    // RGB. Widths from 1 to 320 include those that leave a remainder after whole vectors. The
    // stride may exceed the row by up to 40 bytes, and these are compared as well.
    subject.Add(name, h264_mc_init, slot, better_forms, [=](auto copy, KernelRun& run) {
      const int width = run.Number(1, 320);
      const int height = run.Number(1, 4);
      const Block plane(run, pair * width, height);
      const ptrdiff_t stride = pair * width + run.Number(0, 40);
      auto* const dst = run.Room<uint8_t>(stride * height, 16);
      call(run, copy, dst, stride, plane, width, height);
    });
  };
  const auto whole = [](KernelRun& run, auto copy, uint8_t* dst, ptrdiff_t stride,
                        const Block& plane, int width, int height) {
    run.Call(copy, dst, stride, plane.samples, plane.stride, width, height);
  };
  add("plane_copy", &Table::plane_copy, 1, kCpuPlain, whole);
  add("plane_copy_swap", &Table::plane_copy_swap, 2, kCpuSse2, whole);
  // A single block supplies both sources: with width 5, bytes 0 to 4 of a row are the first plane
  // and bytes 5 to 9 the second.
  add("plane_copy_interleave", &Table::plane_copy_interleave, 2, kCpuSse2,
      [](KernelRun& run, auto copy, uint8_t* dst, ptrdiff_t stride, const Block& plane, int width,
         int height) {
        run.Call(copy, dst, stride, plane.samples, plane.stride, plane.samples + width,
                 plane.stride, width, height);
      });
  // The two outputs adjoin in each row, at `dst` and `dst + width`, so an overshoot of the first
  // that is still there at the end shows up in the second.
  add("plane_copy_deinterleave", &Table::plane_copy_deinterleave, 2, kCpuSse2,
      [](KernelRun& run, auto copy, uint8_t* dst, ptrdiff_t stride, const Block& plane, int width,
         int height) {
        run.Call(copy, dst, stride, dst + width, stride, plane.samples, plane.stride, width,
                 height);
      });
  // Three outputs share each row. The 3 passed to the kernel is the size of a source pixel and has
  // to agree with the 3 given as `pair`.
  add("plane_copy_deinterleave_rgb", &Table::plane_copy_deinterleave_rgb, 3, kCpuPlain,
      [](KernelRun& run, auto copy, uint8_t* dst, ptrdiff_t stride, const Block& plane, int width,
         int height) {
        run.Call(copy, dst, stride, dst + width, stride, dst + 2 * width, stride, plane.samples,
                 plane.stride, 3, width, height);
      });
}

// Sums for the exhaustive search, and costs that travel along vectors.
void ListSearchPlanes(KernelSubject& subject) {
  using Table = h264_mc_functions_t;
  const auto rows = [](KernelRun& run, int count) { return run.Random<uint16_t>(64 * count); };
  // The kernel adds sums of a row of samples to the row of sums above, so the pointer goes to the
  // second of two rows. Both are filled with random values, because the first is input.
  const auto running_sums = [=](auto integral_init, KernelRun& run) {
    run.Call(integral_init, rows(run, 2) + 64, run.Random<uint8_t>(64), 64);
  };
  subject.Add("integral_init4h", h264_mc_init, &Table::integral_init4h, kCpuPlain, running_sums);
  subject.Add("integral_init8h", h264_mc_init, &Table::integral_init8h, kCpuPlain, running_sums);
  // Works in place on the first row and reads up to eight rows below it, which makes nine rows the
  // least that will do.
  subject.Add("integral_init4v", h264_mc_init, &Table::integral_init4v, kCpuPlain,
              [=](auto integral_init4v, KernelRun& run) {
                run.Call(integral_init4v, rows(run, 9), rows(run, 1), 64);
              });
  subject.Add(
      "integral_init8v", h264_mc_init, &Table::integral_init8v, kCpuPlain,
      [=](auto integral_init8v, KernelRun& run) { run.Call(integral_init8v, rows(run, 9), 64); });
  subject.Add("mbtree_propagate_cost", h264_mc_init, &Table::mbtree_propagate_cost, kCpuPlain,
              [](auto mbtree_propagate_cost, KernelRun& run) {
                const int length = run.Number(1, 80);
                const auto costs = [&] { return run.Random<uint16_t>(length); };
                // The factor is a single float between 0 and 2, passed by pointer. Lengths up to
                // 80 include remainders after whole vectors.
                run.Call(mbtree_propagate_cost, run.Room<int16_t>(length), costs(), costs(),
                         costs(), costs(), run.Random<float>(1, 0, 2), length);
              });
  subject.Add("mbtree_propagate_list", h264_mc_init, &Table::mbtree_propagate_list, kCpuPlain,
              [](auto mbtree_propagate_list, KernelRun& run) {
                const int length = run.Number(1, 80);
                // The plane has three rows of `length` blocks and a stride one larger, so a cost
                // added one column too far lands in the spare column and is compared there.
                auto* const size = run.Room<h264_mb_size_t>(1);
                *size = {.width = length, .height = 3, .stride = length + 1};
                run.Call(mbtree_propagate_list, size,
                         run.Random<uint16_t>(3 * (length + 1), 0, 32767),
                         reinterpret_cast<const int16_t(*)[2]>(run.Random<int16_t>(2 * length)),
                         run.Random<int16_t>(length, 0, 32767), run.Random<uint16_t>(length),
                         run.Number(0, 64), run.Number(0, 2), length, run.Number(0, 1));
              });
}

void ListEdges(KernelSubject& subject) {
  using Table = h264_deblock_function_t;
  // Edges of a row of macroblocks, between samples that are close enough to be filtered, or not.
  const auto add = [&](const char* name, auto slot, bool vertical, int8_t largest_limit) {
    subject.Add(name, h264_deblock_init, slot, kCpuSse2, [=](auto filter, KernelRun& run) {
      constexpr ptrdiff_t stride = 16 * kBlocks;
      // Gives 106 to 255. The range is negated because a timed run takes the upper end: -6 yields
      // 106, so its samples lie within 100 to 106, close enough to be filtered.
      const auto brightest = static_cast<uint8_t>(100 - run.Number(-155, -6));
      auto* const samples = run.Random<uint8_t>(16 * stride, 100, brightest, 16);
      const int alpha = run.Number(1, 255);
      const int beta = run.Number(1, 18);
      // One limit for each quarter of an edge, where -1 means that the quarter isn't filtered.
      const auto* const tc = run.Random<int8_t>(4, -1, largest_limit);
      // The edge lies in the middle of 16 samples, with eight on either side: at column 8 if it is
      // vertical, at row 8 if horizontal.
      uint8_t* const first = samples + 8 * (vertical ? 1 : stride);
      CallForBlocks(run, [=](int i) {
        // The signature decides: intra filters take no limits and get the short call. Their
        // `largest_limit` of 0 therefore has no effect on the filter.
        if constexpr (requires { filter(first, stride, alpha, beta); }) {
          filter(first + 16 * i, stride, alpha, beta);
        } else {
          filter(first + 16 * i, stride, alpha, beta, tc);
        }
      });
    });
  };
  // Luma and the horizontal chroma edges come from arrays indexed by direction, 0 for vertical
  // edges and 1 for horizontal ones. The vertical chroma edges below use members of their own
  // instead.
  const auto in_direction = [](auto member, int direction) {
    return [=](const Table& table) { return (table.*member)[direction]; };
  };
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
        const auto* const ref = run.Random<int8_t>(80, 0, run.Number(0, 1) ? 0 : 1);
        // A reach of 4 keeps vectors near the difference of four quarter samples at which H.264
        // starts to filter, while 32767 tests differences that overflow 16 bits. Timed runs draw 3
        // here and thus get the small reach.
        const auto reach = static_cast<int16_t>(run.Number(0, 3) == 0 ? 32767 : 4);
        const auto* const mv = run.Random<int16_t>(160, static_cast<int16_t>(-reach), reach);
        // The flat arrays are viewed as two lists: 2 * 40 references, 2 * 40 * 2 vector
        // components, and 2 * 8 * 4 strengths as output.
        run.Call(deblock_strength, coded, reinterpret_cast<const int8_t(*)[40]>(ref),
                 reinterpret_cast<const int16_t(*)[40][2]>(mv),
                 reinterpret_cast<uint8_t(*)[8][4]>(run.Room<uint8_t>(64)), 4, run.Number(0, 1));
      });
}

// Prediction has no table of its own, just separate init functions for separate arrays. This
// struct joins them, so that one init and one table serve here as for the other kernels.
struct Predictors {
  h264_predict_t predict_16x16[7];
  h264_predict_t predict_8x8c[7];
  h264_predict_t predict_4x4[12];
  h264_predict_8x8_t predict_8x8[12];
  h264_predict_8x8_filter_t predict_8x8_filter;
};

void ListPredictors(KernelSubject& subject) {
  using Table = Predictors;
  // The plus makes a function pointer with the same parameters as h264_mc_init. The init for 8x8
  // fills both its array and the filter.
  const auto init = +[](Table* table, CpuFeatures features) {
    h264_predict_16x16_init(table->predict_16x16, features);
    h264_predict_8x8c_init(table->predict_8x8c, features);
    h264_predict_4x4_init(table->predict_4x4, features);
    h264_predict_8x8_init(table->predict_8x8, &table->predict_8x8_filter, features);
  };
  // 16 rows behind two rows of neighbours; the samples to the left are at the end of the row
  // before.
  const auto block = [](KernelRun& run) {
    return run.Random<uint8_t>(18 * FDEC_STRIDE, 0, 255, 32) + 2 * FDEC_STRIDE;
  };
  // The modes from `first` to `last` have a better form.
  const auto add = [&](const std::string& name, auto member, int modes, int first, int last) {
    for (int mode = 0; mode < modes; ++mode) {
      subject.Add(
          name + " mode " + std::to_string(mode), init,
          [=](const Table& table) { return (table.*member)[mode]; },
          mode >= first && mode <= last ? kCpuSse2 : kCpuPlain,
          [=](auto predict, KernelRun& run) {
            // The condition is never evaluated, so its `block(run)` draws no numbers and adds no
            // block to the run. Predictors that don't accept a block alone take an edge as well.
            if constexpr (requires { predict(block(run)); }) {
              run.Call(predict, block(run));
            } else {
              auto* const edge = run.Random<uint8_t>(36, 0, 255, 32);
              // Repeats the samples at 7 and 31 one place further out, so a predictor that reads 6
              // or 32 finds the end sample again instead of an unrelated one.
              edge[6] = edge[7];
              edge[32] = edge[31];
              run.Call(predict, block(run), edge);
            }
          });
    }
  };
  // Modes outside the range are listed too, with kCpuPlain: here six of the seven.
  add("predict_16x16", &Table::predict_16x16, 7, I_PRED_16x16_P, I_PRED_16x16_P);
  add("predict_8x8c", &Table::predict_8x8c, 7, I_PRED_CHROMA_P, I_PRED_CHROMA_P);
  add("predict_4x4", &Table::predict_4x4, 12, I_PRED_4x4_DDL, I_PRED_4x4_HU);
  add("predict_8x8", &Table::predict_8x8, 12, I_PRED_4x4_DDL, I_PRED_4x4_HU);
  subject.Add("predict_8x8_filter", init, &Table::predict_8x8_filter, kCpuPlain,
              [=](auto filter, KernelRun& run) {
                // The first number is 0, 4, 8 or 12, that is each combination of bits 2 and 3; the
                // second runs through each combination of bits 0 to 2.
                run.Call(filter, block(run), run.Random<uint8_t>(36, 0, 255, 32),
                         4 * run.Number(0, 3), run.Number(0, 7));
              });
}

// The first six lists share h264_mc_init and its table; ListEdges uses the one for deblocking and
// ListPredictors the struct above.
void ListKernels(KernelSubject& subject) {
  ListPrediction(subject);
  ListWeights(subject);
  ListPlanes(subject);
  ListChroma(subject);
  ListCopies(subject);
  ListSearchPlanes(subject);
  ListEdges(subject);
  ListPredictors(subject);
}

}  // namespace
}  // namespace OrvanRTC
