// Transforms, levels and coded bytes of the H.264 encoder.
#include <algorithm>
#include <string>

#include "h264_encoder/kernels/dct.h"
#include "h264_encoder/kernels/nal_escape.h"
#include "h264_encoder/kernels/quant.h"
#include "h264_encoder/kernels/zigzag.h"
#include "tests/kernels/h264_blocks.h"

namespace OrvanRTC {
namespace {

// Some kernels take an array of blocks, which tells them apart.
template <int size, typename Coefficient>
auto* Blocks(Coefficient* dct) {
  // The address stays the same and only the type changes: element i of the result starts at dct +
  // size * i. No copy is made, so writes through either pointer reach the same coefficients.
  return reinterpret_cast<Coefficient(*)[size]>(dct);
}

// One set of lambdas serves kernels of several signatures. Each lambda is generic over the
// kernel's type and picks the call that compiles, so a new kernel needs just a line with its slot
// and sizes.
void ListTransforms(KernelSubject& subject) {
  using Table = h264_dct_function_t;
  // The two numbers size the output: a kernel must write no more than coefficients * blocks
  // values. The sub8x8_dct line, with 16 and 4, gives room for 64.
  const auto forward = [&](const char* name, auto slot, int coefficients, int blocks,
                           CpuFeatures better_forms = kCpuSse2) {
    subject.Add(name, h264_dct_init, slot, better_forms, [=](auto sub, KernelRun& run) {
      const uint8_t* const source = Source(run);
      const auto* const prediction = run.Random<uint8_t>(16 * FDEC_STRIDE, 0, 255, 32);
      auto* const dct = run.Room<int16_t>(coefficients * blocks, 32);
      // A flat int16_t* does not convert to a pointer to arrays, nor an array of 16 to one of 64,
      // so one branch fits each kernel. The last has no test of its own: a kernel with some other
      // signature fails to compile there.
      if constexpr (requires { sub(dct, source, prediction); }) {
        run.Call(sub, dct, source, prediction);
      } else if constexpr (requires { sub(Blocks<16>(dct), source, prediction); }) {
        run.Call(sub, Blocks<16>(dct), source, prediction);
      } else {
        run.Call(sub, Blocks<64>(dct), source, prediction);
      }
    });
  };
  forward("sub4x4_dct", &Table::sub4x4_dct, 16, 1);
  forward("sub8x8_dct", &Table::sub8x8_dct, 16, 4);
  forward("sub16x16_dct", &Table::sub16x16_dct, 16, 16);
  forward("sub8x8_dct_dc", &Table::sub8x8_dct_dc, 4, 1);
  forward("sub8x16_dct_dc", &Table::sub8x16_dct_dc, 8, 1, kCpuPlain);
  forward("sub8x8_dct8", &Table::sub8x8_dct8, 64, 1);
  forward("sub16x16_dct8", &Table::sub16x16_dct8, 64, 4);

  // Coefficients whose sums fit in 16 bits, as those of pictures do; 8x8 forms may overwrite them.
  const auto inverse = [&](const char* name, auto slot, int coefficients, int blocks, int largest) {
    // The bound depends on how far the transform can grow a value. A 4x4 pass grows it up to 3.5
    // times, so two passes take 2000 to 24500; an 8x8 pass grows it up to 7.375 times, so 500
    // becomes about 27200. Both stay below 32767.
    subject.Add(name, h264_dct_init, slot, kCpuSse2, [=](auto add, KernelRun& run) {
      auto* const prediction = run.Random<uint8_t>(16 * FDEC_STRIDE, 0, 255, 32);
      auto* const dct = run.Random<int16_t>(coefficients * blocks, -largest, largest, 32);
      if constexpr (requires { add(prediction, dct); }) {
        run.Call(add, prediction, dct);
      } else if constexpr (requires { add(prediction, Blocks<16>(dct)); }) {
        run.Call(add, prediction, Blocks<16>(dct));
      } else {
        run.Call(add, prediction, Blocks<64>(dct));
      }
      // Runs after the call, so the 8x8 coefficients end up as zeros whatever a form left in them,
      // and leftovers cannot make two forms look different. The 4x4 coefficients keep what the
      // kernel left.
      if (coefficients == 64) std::fill_n(dct, 64 * blocks, int16_t{0});
    });
  };
  inverse("add4x4_idct", &Table::add4x4_idct, 16, 1, 2000);
  inverse("add8x8_idct", &Table::add8x8_idct, 16, 4, 2000);
  inverse("add16x16_idct", &Table::add16x16_idct, 16, 16, 2000);
  inverse("add8x8_idct_dc", &Table::add8x8_idct_dc, 4, 1, 32767);
  inverse("add16x16_idct_dc", &Table::add16x16_idct_dc, 16, 1, 32767);
  inverse("add8x8_idct8", &Table::add8x8_idct8, 64, 1, 500);
  inverse("add16x16_idct8", &Table::add16x16_idct8, 64, 4, 500);

  // The block is both input and output. With 16 values of at most 2000, even a sum of all of them
  // is 32000, which fits in 16 bits.
  const auto in_place = [](auto transform, KernelRun& run) {
    run.Call(transform, run.Random<int16_t>(16, -2000, 2000, 32));
  };
  subject.Add("dct4x4dc", h264_dct_init, &Table::dct4x4dc, kCpuPlain, in_place);
  subject.Add("idct4x4dc", h264_dct_init, &Table::idct4x4dc, kCpuPlain, in_place);
  subject.Add("dct2x4dc", h264_dct_init, &Table::dct2x4dc, kCpuPlain,
              [](auto dct2x4dc, KernelRun& run) {
                run.Call(dct2x4dc, run.Room<int16_t>(8, 32),
                         Blocks<16>(run.Random<int16_t>(8 * 16, -2000, 2000, 32)));
              });
}

// With flat_matrices the table is set up for flat matrices and only the two dequantisers are
// listed, with name added to tell them from the general ones. Without it the whole table is
// listed.
void ListQuantisation(KernelSubject& subject, const std::string& name, bool flat_matrices) {
  using Table = h264_quant_function_t;
  // The two lambdas have different types, so the unary plus turns each into a plain function
  // pointer that the conditional can choose between. Neither may capture, which is why true and
  // false are written out.
  const auto init =
      flat_matrices
          ? +[](Table* table, CpuFeatures features) { h264_quant_init(table, features, true); }
          : +[](Table* table, CpuFeatures features) { h264_quant_init(table, features, false); };

  // Levels that stay within 16 bits at their QP.
  const auto dequantise = [=](int count, int unit) {
    // Captures by value, because count and unit are gone once dequantise has returned.
    return [=](auto dequant, KernelRun& run) {
      const int qp = run.Number(0, 51);
      // Inverts the scaling: level * factor << (qp / 6) >> unit has to stay within 32767 for the
      // largest factor, 944. With unit 4, QP 0 allows 555 and QP 51 allows 2. With unit 6, QP 0
      // would allow 2221 and is cut to 2063, and QP 51 allows 8.
      const int largest = std::min(2063, (32767 << unit) / (944 << (qp / 6)));
      auto* const dct = run.Random<int16_t>(count * kBlocks, -largest, largest, 32);
      auto* const factors = run.Random<int32_t>(6 * count, 10, 928, 16);
      // Flat factors become multiples of 16 from 16 to 944: 10 becomes 16, 300 becomes 304 and 928
      // becomes 944. That top value is the divisor in the bound above, so raising the range of
      // factors means changing the bound too. For other matrices the loop does not run.
      for (int i = 0; flat_matrices && i < 6 * count; ++i) factors[i] = 16 + (factors[i] & ~15);
      CallForBlocks(run, [=](int i) {
        // The test looks only at types and is not evaluated. The factors are six tables of count
        // values, passed as rows of 16 or of 64.
        if constexpr (requires { dequant(dct, Blocks<16>(factors), qp); }) {
          dequant(dct + count * i, Blocks<16>(factors), qp);
        } else {
          dequant(dct + count * i, Blocks<64>(factors), qp);
        }
      });
    };
  };
  subject.Add("dequant_4x4" + name, init, &Table::dequant_4x4, kSse2AndAvx2, dequantise(16, 4));
  subject.Add("dequant_8x8" + name, init, &Table::dequant_8x8, kSse2AndAvx2, dequantise(64, 6));
  if (flat_matrices) return;
  subject.Add("dequant_4x4_dc", init, &Table::dequant_4x4_dc, kCpuSse2, dequantise(16, 6));

  // A multiplier and a bias that obeys its bound, for each place.
  const auto quantise = [&](const char* slot_name, auto slot, int count,
                            CpuFeatures better_forms = kSse2AndAvx2) {
    // Handles three signatures: arrays of multipliers and biases, one number for each, or an array
    // of 4x4 blocks with arrays. The scalar kernels use only the first multiplier and its bias.
    subject.Add(slot_name, init, slot, better_forms, [=](auto quant, KernelRun& run) {
      // -32768 is left out, since its absolute value does not fit in 16 signed bits.
      auto* const dct = run.Random<int16_t>(count * kBlocks, -32767, 32767, 32);
      const auto* const mf = run.Random<uint16_t>(count, 1, 65535, 16);
      auto* const bias = run.Room<uint16_t>(count, 16);
      // Keeps bias * mf at or below 32768, half of the 65536 that makes one level. A multiplier of
      // 13107 gives 2, and one above 32768 gives 0. The multiplier starts at 1, so there is no
      // division by zero, and the largest bias, 32768, plus a coefficient of 32767 is 65535, which
      // still fits in 16 bits.
      for (int i = 0; i < count; ++i) bias[i] = static_cast<uint16_t>(32768 / mf[i]);
      auto* const any = run.Room<int>(kBlocks);
      CallForBlocks(run, [=](int i) {
        if constexpr (requires { quant(dct, mf, bias); }) {
          any[i] = quant(dct + count * i, mf, bias);
        } else if constexpr (requires { quant(dct, 1, 1); }) {
          any[i] = quant(dct + count * i, mf[0], bias[0]);
        } else {
          any[i] = quant(Blocks<16>(dct + count * i), mf, bias);
        }
      });
    });
  };
  quantise("quant_4x4", &Table::quant_4x4, 16);
  quantise("quant_8x8", &Table::quant_8x8, 64);
  quantise("quant_4x4x4", &Table::quant_4x4x4, 64);
  quantise("quant_4x4_dc", &Table::quant_4x4_dc, 16);
  quantise("quant_2x2_dc", &Table::quant_2x2_dc, 4, kCpuPlain);

  const auto chroma_dc = [](int count) {
    return [=](auto optimize, KernelRun& run) {
      // The product of two draws lies between 1 and 60, so the DC levels stay small. The casts are
      // needed because negation makes an int.
      const auto largest = static_cast<int16_t>(run.Number(1, 3) * run.Number(1, 20));
      auto* const dc = run.Random<int16_t>(count, static_cast<int16_t>(-largest), largest, 16);
      run.Call(optimize, dc, run.Number(10, 2048));
    };
  };
  subject.Add("optimize_chroma_2x2_dc", init, &Table::optimize_chroma_2x2_dc, kCpuPlain,
              chroma_dc(4));
  subject.Add("optimize_chroma_2x4_dc", init, &Table::optimize_chroma_2x4_dc, kCpuPlain,
              chroma_dc(8));
  subject.Add("idct_dequant_2x4_dconly", init, &Table::idct_dequant_2x4_dconly, kCpuPlain,
              [](auto dequant, KernelRun& run) {
                run.Call(dequant, run.Random<int16_t>(8, -500, 500, 16),
                         Blocks<16>(run.Random<int32_t>(6 * 16, 10, 944, 16)), run.Number(0, 51));
              });
  subject.Add("idct_dequant_2x4_dc", init, &Table::idct_dequant_2x4_dc, kCpuPlain,
              [](auto dequant, KernelRun& run) {
                run.Call(dequant, run.Random<int16_t>(8, -500, 500, 16),
                         Blocks<16>(run.Room<int16_t>(8 * 16, 32)),
                         Blocks<16>(run.Random<int32_t>(6 * 16, 10, 944, 16)), run.Number(0, 51));
              });

  subject.Add("denoise_dct", init, &Table::denoise_dct, kCpuSse2, [](auto denoise, KernelRun& run) {
    // Blocks lie 64 coefficients apart for both sizes, so at size 16 the rest of each goes unused.
    const int size = run.Number(0, 1) ? 64 : 16;
    auto* const dct = run.Random<int16_t>(64 * kBlocks, -32767, 32767, 32);
    // All sixteen calls share these sums. Starting at 2^31 at most leaves room to add 32767
    // sixteen times without wrapping 32 bits.
    auto* const sum = run.Random<uint32_t>(64, 0, 1u << 31, 16);
    const auto* const offset = run.Random<uint16_t>(64, 0, 65535, 16);
    CallForBlocks(run, [=](int i) { denoise(dct + 64 * i, sum, offset, size); });
  });
}

// Few levels, most of them small.
int16_t* Levels(KernelRun& run, int count) {
  auto* const dct = run.Random<int16_t>(count, -1, 1, 32);
  // Between 3 and 9. A place keeps its level only when its draw from 0 to sparse is 1, so a larger
  // number means more zeros. Whole blocks can come out empty.
  const int sparse = -run.Number(-9, -3);
  const auto* const kept = run.Random<uint8_t>(count, 0, static_cast<uint8_t>(sparse));
  for (int i = 0; i < count; ++i) dct[i] = kept[i] == 1 ? dct[i] : int16_t{0};
  // Now and then one place in the whole buffer, not one in each block, gets a level outside the
  // small range, even if it was zero before.
  if (run.Number(0, 3) == 0) dct[run.Number(0, count - 1)] = *run.Random<int16_t>(1);
  return dct;
}

void ListLevels(KernelSubject& subject) {
  using Table = h264_quant_function_t;
  const auto init =
      +[](Table* table, CpuFeatures features) { h264_quant_init(table, features, false); };
  // A pointer to member cannot name an element of an array, so these slots are functions that
  // fetch the element from the table.
  const auto category = [](auto member, int index) {
    return [=](const Table& table) { return (table.*member)[index]; };
  };
  const auto inspect = [&](const char* name, auto slot, int count, int first,
                           CpuFeatures better_forms = kCpuSse2) {
    subject.Add(name, init, slot, better_forms, [=](auto function, KernelRun& run) {
      // With first at 1 and count at 16, block i starts at 16 * i + 1 and its 15 coefficients end
      // at 16 * i + 15. The step stays 16, so the last block still ends inside the buffer.
      const int16_t* const dct = Levels(run, count * kBlocks) + first;
      auto* const results = run.Room<int>(kBlocks);
      CallForBlocks(run, [=](int i) { results[i] = function(dct + count * i); });
    });
  };
  inspect("decimate_score15", &Table::decimate_score15, 16, 0, kSse2AndAvx2);
  inspect("decimate_score16", &Table::decimate_score16, 16, 0, kSse2AndAvx2);
  inspect("decimate_score64", &Table::decimate_score64, 64, 0, kSse2AndAvx2);
  inspect("coeff_last4", &Table::coeff_last4, 4, 0, kCpuPlain);
  inspect("coeff_last8", &Table::coeff_last8, 8, 0, kCpuPlain);
  inspect("coeff_last15", category(&Table::coeff_last, 1), 16, 1);
  inspect("coeff_last16", category(&Table::coeff_last, 2), 16, 0);
  inspect("coeff_last64", category(&Table::coeff_last, 5), 64, 0);

  const auto list_levels = [&](const char* name, auto slot, int count, int first,
                               CpuFeatures better_forms = kCpuSse2) {
    subject.Add(name, init, slot, better_forms, [=](auto coeff_level_run, KernelRun& run) {
      int16_t* const dct = Levels(run, count * kBlocks) + first;
      auto* const lists = run.Room<h264_run_level_t>(kBlocks, 16);
      // Puts a nonzero level in the middle of each block, so that no list is empty. For 15
      // coefficients it is place 7 after the skipped one. This has to come before the calls.
      for (int i = 0; i < kBlocks; ++i) dct[count * i + (count - first) / 2] = 1;
      auto* const results = run.Room<int>(kBlocks);
      CallForBlocks(run, [=](int i) { results[i] = coeff_level_run(dct + count * i, lists + i); });
      for (int i = 0; i < kBlocks; ++i) {
        // Only the first results[i] levels mean anything. The others, up to 16, are cleared so
        // that what a form wrote past its count does not matter. The count must not exceed 16.
        std::fill(lists[i].level + results[i], lists[i].level + 16, int16_t{0});
      }
    });
  };
  list_levels("coeff_level_run4", &Table::coeff_level_run4, 4, 0, kCpuPlain);
  list_levels("coeff_level_run8", &Table::coeff_level_run8, 8, 0, kCpuPlain);
  list_levels("coeff_level_run15", category(&Table::coeff_level_run, 1), 16, 1);
  list_levels("coeff_level_run16", category(&Table::coeff_level_run, 2), 16, 0);
}

void ListScans(KernelSubject& subject) {
  using Table = h264_zigzag_function_t;
  subject.Add("scan_4x4", h264_zigzag_init, &Table::scan_4x4, kCpuSsse3,
              [](auto scan, KernelRun& run) {
                // A scan only moves values, so the full 16-bit range is allowed, -32768 included.
                const auto* const dct = run.Random<int16_t>(16 * kBlocks, -32768, 32767, 32);
                auto* const level = run.Room<int16_t>(16 * kBlocks, 32);
                CallForBlocks(run, [=](int i) { scan(level + 16 * i, dct + 16 * i); });
              });
  subject.Add("scan_8x8", h264_zigzag_init, &Table::scan_8x8, kCpuPlain,
              [](auto scan, KernelRun& run) {
                const auto* const dct = run.Random<int16_t>(64, -32768, 32767, 32);
                run.Call(scan, run.Room<int16_t>(64, 32), dct);
              });
  // Shared by three kernels, with room for 64 levels even where a kernel fills fewer. The
  // prediction is passed as writable memory.
  const auto scan_samples = [](auto sub_scan, KernelRun& run) {
    auto* const level = run.Room<int16_t>(64, 32);
    const uint8_t* const source = Source(run);
    auto* const prediction = run.Random<uint8_t>(8 * FDEC_STRIDE, 0, 255, 32);
    if constexpr (requires { sub_scan(level, source, prediction); }) {
      run.Call(sub_scan, level, source, prediction);
    } else {
      // Taken by a kernel with a fourth parameter, which gets room for one more coefficient.
      run.Call(sub_scan, level, source, prediction, run.Room<int16_t>(1));
    }
  };
  subject.Add("sub_scan_8x8", h264_zigzag_init, &Table::sub_scan_8x8, kCpuPlain, scan_samples);
  subject.Add("sub_scan_4x4", h264_zigzag_init, &Table::sub_scan_4x4, kCpuPlain, scan_samples);
  subject.Add("sub_scan_4x4ac", h264_zigzag_init, &Table::sub_scan_4x4ac, kCpuPlain, scan_samples);
  subject.Add("interleave_8x8_cavlc", h264_zigzag_init, &Table::interleave_8x8_cavlc, kCpuSse2,
              [](auto interleave, KernelRun& run) {
                const auto* const src = run.Random<int16_t>(64, -1, 1, 32);
                run.Call(interleave, run.Room<int16_t>(64, 32), src, run.Room<uint8_t>(10));
              });
}

void ListNalEscape(KernelSubject& subject) {
  // The init function fills a single function pointer, not a table. This struct wraps it so that
  // it has a member to name as the slot, like the other kernels.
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
        // A top value of 255 makes zeros rare, 0 makes every byte zero, and 1 to 5 give many runs
        // of zeros followed by the small bytes that need an escape.
        const auto* const src =
            run.Random<uint8_t>(length, 0, run.Number(0, 1) ? 255 : run.Number(0, 5));
        // Escaping adds at most one byte for every two, so 100 zeros need no more than 150 bytes.
        // The extra one keeps the buffer from being empty at length 0.
        auto* const dst = run.Room<uint8_t>(length * 3 / 2 + 1);
        auto* const end = run.Room<int64_t>(1);
        // Stores the length written instead of the returned pointer, so the result does not depend
        // on where dst lies.
        run.Call([=] { *end = nal_escape(dst, src, src + length) - dst; });
      });
}

void ListKernels(KernelSubject& subject) {
  ListTransforms(subject);
  ListQuantisation(subject, "", false);
  // Adds only "dequant_4x4 flat" and "dequant_8x8 flat" to what the general call has listed.
  ListQuantisation(subject, " flat", true);
  ListLevels(subject);
  ListScans(subject);
  ListNalEscape(subject);
}

}  // namespace
}  // namespace OrvanRTC
