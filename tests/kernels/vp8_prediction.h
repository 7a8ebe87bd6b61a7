// Prediction of the VP8 codec, and the way from coefficients to the output.

#include "tests/kernels/kernel_subject.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

using Table = vp8_kernel_table;

// Holds a pointer into samples that the run hands out and frees nothing. The stride is drawn
// between the padded width and 100: with width 16 and margin 14 it is at least 44, there are 44
// rows, and the block begins 14 rows and 14 samples inside.
struct Plane {
  // The block stands `margin` samples and rows inside.
  Plane(KernelRun& run, int width, int height, int margin)
      : stride(run.Number(width + 2 * margin, 100)),
        samples(run.Random<uint8_t>(stride * (height + 2 * margin)) + margin * stride + margin) {}
  // Must stay declared before samples, whose initialiser multiplies by it: members are initialised
  // in the order of declaration.
  int stride;
  uint8_t* samples;
};

void ListInterpolation(KernelSubject& subject) {
  const auto predict = [&](const char* name, auto slot, int width, int height,
                           CpuFeatures better_forms) {
    subject.Add(name, vp8_init_kernels, slot, better_forms, [=](auto kernel, KernelRun& run) {
      // A six-tap filter reads two samples before and three after the one it makes, across and
      // down, so the source needs room around the block. The destination begins right at it.
      const Plane source(run, width, height, 14);
      const Plane dst(run, width, height, 0);
      // The offsets choose the position between samples across and down. They are drawn apart, so
      // zero in one direction can meet a filter in the other.
      run.Call(kernel, source.samples, source.stride, run.Number(0, 7), run.Number(0, 7),
               dst.samples, dst.stride);
    });
  };
  predict("sixtap_predict16x16", &Table::sixtap_predict16x16, 16, 16, kCpuSse2 | kCpuSsse3);
  predict("sixtap_predict8x8", &Table::sixtap_predict8x8, 8, 8, kCpuSse2 | kCpuSsse3);
  predict("sixtap_predict8x4", &Table::sixtap_predict8x4, 8, 4, kCpuSse2 | kCpuSsse3);
  predict("sixtap_predict4x4", &Table::sixtap_predict4x4, 4, 4, kCpuSse2 | kCpuSsse3);
  predict("bilinear_predict16x16", &Table::bilinear_predict16x16, 16, 16, kCpuSse2 | kCpuSsse3);
  predict("bilinear_predict8x8", &Table::bilinear_predict8x8, 8, 8, kCpuSse2 | kCpuSsse3);
  predict("bilinear_predict8x4", &Table::bilinear_predict8x4, 8, 4, kCpuSse2);
  predict("bilinear_predict4x4", &Table::bilinear_predict4x4, 4, 4, kCpuSse2);

  const auto copy = [&](const char* name, auto slot, int width, int height) {
    subject.Add(name, vp8_init_kernels, slot, kCpuSse2, [=](auto kernel, KernelRun& run) {
      // Copying reads nothing around the block, so there is no margin. The strides are separate
      // draws, which shows a kernel that mixes them up.
      const Plane source(run, width, height, 0);
      const Plane dst(run, width, height, 0);
      run.Call(kernel, source.samples, source.stride, dst.samples, dst.stride);
    });
  };
  copy("copy_mem16x16", &Table::copy_mem16x16, 16, 16);
  copy("copy_mem8x8", &Table::copy_mem8x8, 8, 8);
  copy("copy_mem8x4", &Table::copy_mem8x4, 8, 4);
}

// A macroblock whose record is not compared.
const vp8_macroblockd* IntraMacroblock(KernelRun& run) {
  // Static, so that the returned pointer outlives the call and the fields not set here are zero.
  // The next call overwrites both records.
  static vp8_mode_info info;
  static vp8_macroblockd xd;
  info.mode = info.uv_mode = static_cast<vp8_prediction_mode>(run.Number(DC_PRED, TM_PRED));
  xd.mode_info_context = &info;
  // DC prediction averages just the edges that are available and takes a constant without them, so
  // the four combinations lead through different parts of a kernel.
  xd.up_available = run.Number(0, 1);
  xd.left_available = run.Number(0, 1);
  return &xd;
}

void ListIntraPrediction(KernelSubject& subject) {
  subject.Add("build_intra_predictors_mby_s", vp8_init_kernels,
              &Table::build_intra_predictors_mby_s, kCpuSse2, [](auto kernel, KernelRun& run) {
                // The margin of one holds the row above, the column to the left and the corner
                // between them, which TM prediction subtracts.
                const Plane y(run, 16, 16, 1);
                run.Call(kernel, IntraMacroblock(run), y.samples - y.stride, y.samples - 1,
                         y.stride, y.samples, y.stride);
              });
  subject.Add("build_intra_predictors_mbuv_s", vp8_init_kernels,
              &Table::build_intra_predictors_mbuv_s, kCpuSse2, [](auto kernel, KernelRun& run) {
                // The kernel takes one stride for both planes, so Plane, which draws its own,
                // doesn't fit. Nine rows are the edge above and eight of the block, whose last
                // sample, at 8 * 40 + 1 + 7 = 328, lies within the 360.
                constexpr int kStride = 40;
                uint8_t* const u = run.Random<uint8_t>(9 * kStride) + kStride + 1;
                uint8_t* const v = run.Random<uint8_t>(9 * kStride) + kStride + 1;
                run.Call(kernel, IntraMacroblock(run), u - kStride, v - kStride, u - 1, v - 1,
                         kStride, u, v, kStride);
              });
}

// Coefficients and how many of each block's there are, as the token reader leaves them.
struct Coefficients {
  Coefficients(KernelRun& run, int blocks)
      : values(run.Random<int16_t>(16 * blocks)), eobs(run.Random<int8_t>(blocks, 0, 2)) {
    // A count of 0 clears the block, 1 keeps its first value and 2 keeps all sixteen. With eobs[1]
    // == 1, values[16] stays and values[17] to values[31] become 0. A kernel may take a shorter
    // way for small counts, which is right only if the rest is zero.
    for (int i = 0; i < 16 * blocks; ++i) {
      if (eobs[i / 16] == 0 || (eobs[i / 16] == 1 && i % 16 != 0)) values[i] = 0;
    }
  }
  int16_t* values;
  int8_t* eobs;
};

void ListInverseTransforms(KernelSubject& subject) {
  subject.Add("short_idct4x4llm", vp8_init_kernels, &Table::short_idct4x4llm, kCpuSse2,
              [](auto kernel, KernelRun& run) {
                const Plane predictor(run, 4, 4, 0);
                const Plane dst(run, 4, 4, 0);
                run.Call(kernel, run.Random<int16_t>(16), predictor.samples, predictor.stride,
                         dst.samples, dst.stride);
              });
  subject.Add("dc_only_idct_add", vp8_init_kernels, &Table::dc_only_idct_add, kCpuSse2,
              [](auto kernel, KernelRun& run) {
                const Plane predictor(run, 4, 4, 0);
                const Plane dst(run, 4, 4, 0);
                run.Call(kernel, static_cast<int16_t>(run.Number(-32768, 32767)), predictor.samples,
                         predictor.stride, dst.samples, dst.stride);
              });
  subject.Add("short_inv_walsh4x4", vp8_init_kernels, &Table::short_inv_walsh4x4, kCpuSse2,
              [](auto kernel, KernelRun& run) {
                // The sixteen results go to the first coefficients of sixteen blocks, 16 values
                // apart, so the output is 256 long.
                run.Call(kernel, run.Random<int16_t>(16), run.Random<int16_t>(16 * 16));
              });
  subject.Add("dequantize_b", vp8_init_kernels, &Table::dequantize_b, kCpuSse2,
              [](auto kernel, KernelRun& run) {
                static vp8_blockd block;
                block.qcoeff = run.Random<int16_t>(16);
                block.dqcoeff = run.Room<int16_t>(16);
                run.Call(kernel, &block, run.Random<int16_t>(16));
              });
  subject.Add("dequant_idct_add", vp8_init_kernels, &Table::dequant_idct_add, kCpuSse2,
              [](auto kernel, KernelRun& run) {
                const Plane dst(run, 4, 4, 0);
                // There is no predictor argument: the residue is added to what dst holds, so its
                // random content is input too.
                run.Call(kernel, run.Random<int16_t>(16), run.Random<int16_t>(16), dst.samples,
                         dst.stride);
              });
  subject.Add("dequant_idct_add_y_block", vp8_init_kernels, &Table::dequant_idct_add_y_block,
              kCpuSse2, [](auto kernel, KernelRun& run) {
                const Plane dst(run, 16, 16, 0);
                const Coefficients coefficients(run, 16);
                run.Call(kernel, coefficients.values, run.Random<int16_t>(16), dst.samples,
                         dst.stride, coefficients.eobs);
              });
  subject.Add("dequant_idct_add_uv_block", vp8_init_kernels, &Table::dequant_idct_add_uv_block,
              kCpuSse2, [](auto kernel, KernelRun& run) {
                const Plane u(run, 8, 8, 0);
                // Uses the stride drawn for u, since the call has one for both planes.
                uint8_t* const v = run.Random<uint8_t>(8 * u.stride);
                const Coefficients coefficients(run, 8);
                run.Call(kernel, coefficients.values, run.Random<int16_t>(16), u.samples, v,
                         u.stride, coefficients.eobs);
              });
}

void ListLoopFilters(KernelSubject& subject) {
  // Gives sixteen copies of one drawn value, as equal bounds leave Random no choice. A vector
  // kernel can then load the limit as a whole register.
  const auto limit = [](KernelRun& run, int largest) {
    const uint8_t value = static_cast<uint8_t>(run.Number(0, largest));
    return run.Random<uint8_t>(16, value, value);
  };
  const auto normal = [&](const char* name, auto slot) {
    subject.Add(name, vp8_init_kernels, slot, kCpuSse2, [=](auto kernel, KernelRun& run) {
      // Filtering the block's left or upper border reads four samples beyond it, hence the margin.
      // The chroma planes get the same by hand: 16 rows are 8 and twice 4.
      const Plane y(run, 16, 16, 4);
      constexpr int kStride = 48;
      uint8_t* const u = run.Random<uint8_t>(16 * kStride) + 4 * kStride + 4;
      uint8_t* const v = run.Random<uint8_t>(16 * kStride) + 4 * kStride + 4;
      static vp8_loop_filter_info limits;
      limits = {limit(run, 193), limit(run, 189), limit(run, 63), limit(run, 3)};
      // One of the four values leaves chroma out; both pointers are null then, and the kernel has
      // to filter the luma alone.
      const bool with_chroma = run.Number(0, 3) > 0;
      run.Call(kernel, y.samples, with_chroma ? u : nullptr, with_chroma ? v : nullptr, y.stride,
               kStride, &limits);
    });
  };
  normal("loop_filter_mbv", &Table::loop_filter_mbv);
  normal("loop_filter_bv", &Table::loop_filter_bv);
  normal("loop_filter_mbh", &Table::loop_filter_mbh);
  normal("loop_filter_bh", &Table::loop_filter_bh);
  const auto simple = [&](const char* name, auto slot) {
    subject.Add(name, vp8_init_kernels, slot, kCpuSse2, [=](auto kernel, KernelRun& run) {
      const Plane y(run, 16, 16, 4);
      run.Call(kernel, y.samples, y.stride, limit(run, 193));
    });
  };
  simple("loop_filter_simple_mbv", &Table::loop_filter_simple_mbv);
  simple("loop_filter_simple_bv", &Table::loop_filter_simple_bv);
  simple("loop_filter_simple_mbh", &Table::loop_filter_simple_mbh);
  simple("loop_filter_simple_bh", &Table::loop_filter_simple_bh);
}

void ListKernels(KernelSubject& subject) {
  ListInterpolation(subject);
  ListIntraPrediction(subject);
  ListInverseTransforms(subject);
  ListLoopFilters(subject);
  subject.Add("temporal_smooth", vp8_init_kernels, &Table::temporal_smooth, kCpuSse2 | kCpuSsse3,
              [](auto kernel, KernelRun& run) {
                const int count = 8 * run.Number(1, 80);
                const uint8_t* const current = run.Random<uint8_t>(count);
                uint8_t* const previous = run.Random<uint8_t>(count);
                if (run.Number(0, 1)) {  // a picture that hardly moves
                  // Unrelated random pictures seldom come close to each other. The remainder less
                  // 12 lies between -12 and 11 and makes the random byte a small difference: with
                  // current 250 and previous 47 it is 11, and 261 is clamped to 255.
                  for (int i = 0; i < count; ++i) {
                    previous[i] = static_cast<uint8_t>(
                        std::clamp(current[i] + previous[i] % 24 - 12, 0, 255));
                  }
                }
                run.Call(kernel, current, previous, run.Room<uint8_t>(count), count);
              });
}

}  // namespace
}  // namespace OrvanRTC
