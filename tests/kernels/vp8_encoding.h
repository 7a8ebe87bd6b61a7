// What only the VP8 encoder needs: errors of candidates, and the way from samples to coefficients.
#include <string>

#include "tests/kernels/kernel_subject.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

using Table = vp8_kernel_table;

struct Size {
  int width, height;
};

// `columns` and `rows` more than the block may be read.
struct Block {
  // The last row ends with its readable samples, not with a whole stride. A 16x16 block with 8
  // columns and 1 row more, at stride 24, takes 24 * 16 + 24 = 408 bytes. The memory belongs to
  // the run, so a Block must not outlive it.
  Block(KernelRun& run, Size size, int columns = 0, int rows = 0)
      : stride(run.Number(size.width + columns, 100)),
        samples(run.Random<uint8_t>(stride * (size.height + rows - 1) + size.width + columns)) {}
  // Must stay before `samples`: members are initialised in the order of their declaration, and the
  // size of the memory needs the stride.
  int stride;
  uint8_t* samples;
};

void ListSads(KernelSubject& subject) {
  // Adds four kernels for one block size. The lambdas given to Add are stored and called after
  // this function has returned, so they copy what they capture, while this one may use references.
  const auto add = [&](const std::string& name, auto single, auto x3, auto x8, auto x4, Size size) {
    subject.Add("sad" + name, vp8_init_kernels, single, kCpuSse2, [=](auto sad, KernelRun& run) {
      const Block source(run, size), reference(run, size);
      // The largest value that the last argument can have; even a 16x16 block sums to no more than
      // 256 * 255 = 65280.
      run.Call(sad, source.samples, source.stride, reference.samples, reference.stride, UINT32_MAX);
    });
    subject.Add("sad" + name + "x3", vp8_init_kernels, x3, kCpuSse2, [=](auto sad, KernelRun& run) {
      // Three neighbouring positions, 0 to 2, read two columns beyond the block.
      const Block source(run, size), reference(run, size, 2);
      run.Call(sad, source.samples, source.stride, reference.samples, reference.stride,
               run.Room<uint32_t>(3));
    });
    subject.Add("sad" + name + "x8", vp8_init_kernels, x8, kCpuSse41,
                [=](auto sad, KernelRun& run) {
                  // Eight positions need only 7 more columns, but with 12 even the block of width
                  // 4 has 16 readable bytes in each row, a full SSE register. The results have 16
                  // bits, which the largest sum, 65280, still fits.
                  const Block source(run, size), reference(run, size, 12);
                  run.Call(sad, source.samples, source.stride, reference.samples, reference.stride,
                           run.Room<uint16_t>(8));
                });
    subject.Add("sad" + name + "x4d", vp8_init_kernels, x4, kCpuSse2,
                [=](auto sad, KernelRun& run) {
                  const Block source(run, size), reference(run, size, 40);
                  static const uint8_t* references[4];
                  // Four independent places in the same rows, which may coincide. An offset of 40
                  // is still within the 40 columns that the block has in addition.
                  for (const uint8_t*& r : references) r = reference.samples + run.Number(0, 40);
                  run.Call(sad, source.samples, source.stride, references, reference.stride,
                           run.Room<uint32_t>(4));
                });
  };
  add("16x16", &Table::sad16x16, &Table::sad16x16x3, &Table::sad16x16x8, &Table::sad16x16x4d,
      {16, 16});
  add("16x8", &Table::sad16x8, &Table::sad16x8x3, &Table::sad16x8x8, &Table::sad16x8x4d, {16, 8});
  add("8x16", &Table::sad8x16, &Table::sad8x16x3, &Table::sad8x16x8, &Table::sad8x16x4d, {8, 16});
  add("8x8", &Table::sad8x8, &Table::sad8x8x3, &Table::sad8x8x8, &Table::sad8x8x4d, {8, 8});
  add("4x4", &Table::sad4x4, &Table::sad4x4x3, &Table::sad4x4x8, &Table::sad4x4x4d, {4, 4});
}

void ListVariances(KernelSubject& subject) {
  // `more` is 1 for the half-pixel kernels, which average neighbours and so read one column or row
  // beyond the block. The horizontal and the vertical one get both, for simplicity of the list.
  const auto whole = [&](const char* name, auto slot, Size size, int more = 0) {
    subject.Add(name, vp8_init_kernels, slot, kCpuSse2, [=](auto variance, KernelRun& run) {
      const Block source(run, size, more, more), reference(run, size);
      run.Call(variance, source.samples, source.stride, reference.samples, reference.stride,
               run.Room<uint32_t>(1));
    });
  };
  whole("variance16x16", &Table::variance16x16, {16, 16});
  whole("variance16x8", &Table::variance16x8, {16, 8});
  whole("variance8x16", &Table::variance8x16, {8, 16});
  whole("variance8x8", &Table::variance8x8, {8, 8});
  whole("variance4x4", &Table::variance4x4, {4, 4});
  whole("variance_halfpixvar16x16_h", &Table::variance_halfpixvar16x16_h, {16, 16}, 1);
  whole("variance_halfpixvar16x16_v", &Table::variance_halfpixvar16x16_v, {16, 16}, 1);
  whole("variance_halfpixvar16x16_hv", &Table::variance_halfpixvar16x16_hv, {16, 16}, 1);
  whole("mse16x16", &Table::mse16x16, {16, 16});

  const auto between = [&](const char* name, auto slot, Size size, CpuFeatures better_forms) {
    subject.Add(name, vp8_init_kernels, slot, better_forms, [=](auto variance, KernelRun& run) {
      // Interpolating needs the next column and the next row; 8 columns rather than 1 leave room
      // for loads wider than the block. The offsets 0 and 7 come up more often than those between.
      const Block source(run, size, 8, 1), reference(run, size);
      run.Call(variance, source.samples, source.stride, run.Number(0, 7), run.Number(0, 7),
               reference.samples, reference.stride, run.Room<uint32_t>(1));
    });
  };
  // Says that SSSE3 brings yet another form than SSE2. CheckForms fails if a kernel marked so
  // keeps its SSE2 form, or if one marked kCpuSse2 alone changes with SSSE3.
  const CpuFeatures both = kCpuSse2 | kCpuSsse3;
  between("sub_pixel_variance16x16", &Table::sub_pixel_variance16x16, {16, 16}, both);
  between("sub_pixel_variance16x8", &Table::sub_pixel_variance16x8, {16, 8}, both);
  between("sub_pixel_variance8x16", &Table::sub_pixel_variance8x16, {8, 16}, kCpuSse2);
  between("sub_pixel_variance8x8", &Table::sub_pixel_variance8x8, {8, 8}, kCpuSse2);
  between("sub_pixel_variance4x4", &Table::sub_pixel_variance4x4, {4, 4}, kCpuSse2);
  between("sub_pixel_mse16x16", &Table::sub_pixel_mse16x16, {16, 16}, kCpuSse2);

  // Differences of two bytes lie within 255 of zero; 256 squares of them make at most 16646400,
  // far within 32 bits.
  subject.Add("get_mb_ss", vp8_init_kernels, &Table::get_mb_ss, kCpuSse2,
              [](auto sum, KernelRun& run) { run.Call(sum, run.Random<int16_t>(256, -255, 255)); });
  subject.Add("get4x4sse_cs", vp8_init_kernels, &Table::get4x4sse_cs, kCpuSse2,
              [](auto sse, KernelRun& run) {
                const Block source(run, {4, 4}), reference(run, {4, 4});
                run.Call(sse, source.samples, source.stride, reference.samples, reference.stride);
              });
}

void ListTransforms(KernelSubject& subject) {
  const auto add = [&](const char* name, auto slot, int columns, int largest) {
    subject.Add(name, vp8_init_kernels, slot, kCpuSse2, [=](auto transform, KernelRun& run) {
      const auto* const input = run.Random<int16_t>(4 * columns, static_cast<int16_t>(-largest),
                                                    static_cast<int16_t>(largest));
      // The last argument is the distance of rows in bytes, hence two for each int16_t: 8 for 4
      // columns, 16 for 8.
      run.Call(transform, input, run.Room<int16_t>(4 * columns), 2 * columns);
    });
  };
  add("short_fdct4x4", &Table::short_fdct4x4, 4, 255);
  add("short_fdct8x4", &Table::short_fdct8x4, 8, 255);
  // The input here is not differences but coefficients of the first transform, so it reaches 8 *
  // 255 = 2040, the bound that the coefficients below have too.
  add("short_walsh4x4", &Table::short_walsh4x4, 4, 2040);
}

void ListQuantisers(KernelSubject& subject) {
  const auto add = [&](const char* name, auto slot) {
    subject.Add(name, vp8_init_kernels, slot, kCpuSse2, [=](auto quantise, KernelRun& run) {
      // Tables as they follow from a step, which is at least 4.
      const int step = run.Number(4, 157);
      // With low equal to high, Random can only give that value, so this makes 16 equal numbers in
      // memory of the run.
      const auto table = [&](int value) {
        return run.Random<int16_t>(16, static_cast<int16_t>(value), static_cast<int16_t>(value));
      };
      // Becomes the whole part of the logarithm: a step of 100 stops at 6, since 64 <= 100 < 128.
      int log2 = 0;
      while (2 << log2 <= step) ++log2;
      // Static, so members that are not set here are zero. Each pointer into the run must be set
      // anew every time, since the memory of an earlier run is gone.
      static vp8_block block;
      static vp8_blockd descriptor;
      block.coeff = run.Random<int16_t>(16, -2040, 2040);
      if (run.Number(0, 1)) {  // mostly within the zero bins
        for (int i = 0; i < 16; ++i) block.coeff[i] = static_cast<int16_t>(block.coeff[i] / 16);
      }
      // A reciprocal of 17 bits, less 65536 to fit int16_t; the kernel has to add that part again.
      // For step 100 it is 41944 - 65536 = -23592. Multiplying by 41944 / 65536 and then by
      // quant_shift / 65536 = 1 / 64 divides by 100: 537 gives 343, then 5.
      block.quant = table((1 << (16 + log2)) / step + 1 - 65536);
      block.quant_fast = table(65536 / step);
      // Why the step is at least 4: that gives 1 << 14, while a step of 2 or 3 would give 1 << 15,
      // too much for int16_t.
      block.quant_shift = table(1 << (16 - log2));
      // About two thirds of a step, and `round` is three eighths: for step 100 they are 66 and 37.
      block.zbin = table((84 * step + 64) >> 7);
      block.zrun_zbin_boost = run.Random<int16_t>(16, 0, 60);
      block.round = table((48 * step) >> 7);
      block.zbin_extra = static_cast<int16_t>(run.Number(0, 40));
      // Results go into memory of the run, because the static structures themselves are not
      // compared.
      descriptor.qcoeff = run.Room<int16_t>(16);
      descriptor.dqcoeff = run.Room<int16_t>(16);
      descriptor.dequant = table(step);
      descriptor.eob = run.Room<int8_t>(1);
      run.Call(quantise, &block, &descriptor);
    });
  };
  add("regular_quantize_b", &Table::regular_quantize_b);
  add("fast_quantize_b", &Table::fast_quantize_b);
}

// A macroblock with coefficients and what quantising left of them.
const vp8_macroblock_base* CodedMacroblock(KernelRun& run) {
  // One object for all calls: the next call overwrites what an earlier pointer shows. It lies
  // outside the run, so only what the kernel returns is compared.
  static vp8_macroblock_base mb;
  // 400 coefficients are 25 blocks of 16: 16 of luma, 8 of chroma and one of second order.
  std::copy_n(run.Random<int16_t>(400, -2040, 2040), 400, mb.coeff);
  std::copy_n(run.Random<int16_t>(400, -2040, 2040), 400, mb.xd.dqcoeff);
  return &mb;
}

void ListResiduals(KernelSubject& subject) {
  subject.Add("block_error", vp8_init_kernels, &Table::block_error, kCpuSse2,
              [](auto error, KernelRun& run) {
                run.Call(error, run.Random<int16_t>(16, -2040, 2040),
                         run.Random<int16_t>(16, -2040, 2040));
              });
  subject.Add(
      "mbblock_error", vp8_init_kernels, &Table::mbblock_error, kCpuSse2,
      [](auto error, KernelRun& run) { run.Call(error, CodedMacroblock(run), run.Number(0, 1)); });
  subject.Add("mbuverror", vp8_init_kernels, &Table::mbuverror, kCpuSse2,
              [](auto error, KernelRun& run) { run.Call(error, CodedMacroblock(run)); });
  subject.Add("subtract_b", vp8_init_kernels, &Table::subtract_b, kCpuSse2,
              [](auto subtract, KernelRun& run) {
                static vp8_block block;
                static vp8_blockd descriptor;
                // The block keeps the address of this pointer, not of the samples, so the pointer
                // is static like the block.
                static uint8_t* plane;
                const Block source(run, {8, 8});
                plane = source.samples;
                block.base_src = &plane;
                // At most 4, so that the 4x4 block ends within the 8 columns of the source.
                block.src = run.Number(0, 4);
                block.src_stride = source.stride;
                // Four rows with 16 numbers from one to the next, as the last argument says. Only
                // 4 in each row are results; a form that writes into the other 12 shows in the
                // comparison.
                block.src_diff = run.Room<int16_t>(4 * 16);
                descriptor.predictor = run.Random<uint8_t>(4 * 16);
                run.Call(subtract, &block, &descriptor, 16);
              });
  subject.Add("subtract_mby", vp8_init_kernels, &Table::subtract_mby, kCpuSse2,
              [](auto subtract, KernelRun& run) {
                const Block source(run, {16, 16}), predictor(run, {16, 16});
                run.Call(subtract, run.Room<int16_t>(256), source.samples, source.stride,
                         predictor.samples, predictor.stride);
              });
  subject.Add("subtract_mbuv", vp8_init_kernels, &Table::subtract_mbuv, kCpuSse2,
              [](auto subtract, KernelRun& run) {
                const Block u(run, {8, 8}), predictor(run, {8, 8});
                // Room for a whole macroblock: 256 differences of luma and 64 for each chroma
                // plane. The second plane has the stride of the first, so its memory is measured
                // by that.
                run.Call(subtract, run.Room<int16_t>(384), u.samples,
                         run.Random<uint8_t>(8 * u.stride), u.stride, predictor.samples,
                         run.Random<uint8_t>(8 * predictor.stride), predictor.stride);
              });
}

void ListKernels(KernelSubject& subject) {
  ListSads(subject);
  ListVariances(subject);
  ListTransforms(subject);
  ListQuantisers(subject);
  ListResiduals(subject);
}

}  // namespace
}  // namespace OrvanRTC
