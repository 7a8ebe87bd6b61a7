// Quantisation tables: multipliers, rounding, and their inverse.
#include "h264_encoder/macroblock/quant_tables.h"

#include <algorithm>
#include <cmath>

#include "h264_encoder/common/table_layout.h"
#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {
namespace {

constexpr int kFlatWeight = 16;
constexpr int kLargestMultiplier = 65535;

// Table 8-15, without the offset.
constexpr uint8_t kChromaQp[QP_MAX_SPEC + 1] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12,
                                                13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25,
                                                26, 27, 28, 29, 29, 30, 31, 32, 32, 33, 34, 34, 35,
                                                35, 36, 36, 37, 37, 37, 38, 38, 38, 39, 39, 39, 39};

// By QP modulo 6 and class of the coefficient.
constexpr uint8_t kDequant4[6][3] = {{10, 13, 16}, {11, 14, 18}, {13, 16, 20},
                                     {14, 18, 23}, {16, 20, 25}, {18, 23, 29}};
constexpr uint16_t kQuant4[6][3] = {{13107, 8066, 5243}, {11916, 7490, 4660}, {10082, 6554, 4194},
                                    {9362, 5825, 3647},  {8192, 5243, 3355},  {7282, 4559, 2893}};
constexpr uint8_t kDequant8[6][6] = {{20, 18, 32, 19, 25, 24}, {22, 19, 35, 21, 28, 26},
                                     {26, 23, 42, 24, 33, 31}, {28, 25, 45, 26, 35, 33},
                                     {32, 28, 51, 30, 40, 38}, {36, 32, 58, 34, 46, 43}};
constexpr uint16_t kQuant8[6][6] = {
    {13107, 11428, 20972, 12222, 16777, 15481}, {11916, 10826, 19174, 11058, 14980, 14290},
    {10082, 8943, 15978, 9675, 12710, 11985},   {9362, 8228, 14913, 8931, 11984, 11259},
    {8192, 7346, 13159, 7740, 10486, 9777},     {7282, 6428, 11570, 6830, 9118, 8640}};

constexpr int Class4(int k) { return (k & 1) + ((k >> 2) & 1); }
// Rows and columns both repeat after 4, so k = 18, in row 2 and column 2, reads entry 10 and has
// class 2.
constexpr int Class8(int k) {
  constexpr uint8_t kClasses[16] = {0, 3, 4, 3, 3, 1, 5, 1, 4, 5, 2, 5, 3, 1, 5, 1};
  return kClasses[(k >> 3) % 4 * 4 + k % 4];
}

int ShiftRounded(int value, int shift) {
  return shift <= 0 ? value << -shift : (value + (1 << (shift - 1))) >> shift;
}

// deadzone is in 64ths of a quantiser step, and the result is held to half a step: 32 with
// multiplier 13107 gives 39321 / 13107 = 3, cut to 32768 / 13107 = 2. The multiplier must not be
// 0.
uint16_t Bias(int deadzone, int multiplier) {
  return static_cast<uint16_t>(
      std::min((deadzone * 1024 + multiplier / 2) / multiplier, 32768 / multiplier));
}

constexpr int kQps = QP_MAX_SPEC + 1;

// For coefficients of one scaling list.
template <int size>
struct ListTables {
  uint16_t (*mf)[size];
  uint16_t (*nearest)[size];
  int32_t (*unquant)[size];
  // By QP modulo 6 only, unlike the others; whoever reads it has to apply the factor for QP / 6.
  int32_t (*dequant)[size];
};

struct Tables {
  ListTables<16> list4[4];
  ListTables<64> list8[4];
  uint16_t (*bias4[4])[16];
  uint16_t (*bias8[4])[64];
  uint16_t (*emergency)[H264_NR_CATEGORIES][64];
};

template <int size>
void Take(TableLayout* layout, ListTables<size>* list) {
  layout->Take(&list->mf, kQps);
  layout->Take(&list->nearest, kQps);
  layout->Take(&list->unquant, kQps);
  layout->Take(&list->dequant, 6);
}

// Flat matrices share everything but the rounding.
size_t LayOut(Tables* tables, bool flat, int lists8, uint8_t* block) {
  // Called first without a block, for the size, then with it, for the pointers. Both calls need
  // the same flat and lists8, or tables would reach beyond the block.
  TableLayout layout(block);
  for (int list = 0; list < 4; ++list) {
    if (list == 0 || !flat) {
      Take(&layout, &tables->list4[list]);
    } else {
      // Copies the pointers, so FillList later writes the same tables again for each list. That
      // works only while the lists have equal weights. Rounding stays separate because the dead
      // zones differ.
      tables->list4[list] = tables->list4[0];
    }
    layout.Take(&tables->bias4[list], kQps);
  }
  for (int list = 0; list < lists8; ++list) {
    if (list == 0 || !flat) {
      Take(&layout, &tables->list8[list]);
    } else {
      tables->list8[list] = tables->list8[0];
    }
    layout.Take(&tables->bias8[list], kQps);
  }
  layout.Take(&tables->emergency, QP_MAX - QP_MAX_SPEC);
  return layout.Size();
}

// Returns the highest QP at which a multiplier is too large, or -1.
template <int size>
int FillList(const ListTables<size>& list, const uint8_t* weights, uint16_t (*bias)[size],
             int deadzone) {
  constexpr bool kBig = size == 64;
  int too_low = -1;
  for (int qp = 0; qp < kQps; ++qp) {
    for (int k = 0; k < size; ++k) {
      const int scale = kBig ? kQuant8[qp % 6][Class8(k)] : kQuant4[qp % 6][Class4(k)];
      const int base = (scale * kFlatWeight + weights[k] / 2) / weights[k];
      // 4x4 shifts by one less than 8x8, which doubles the value below QP 6: with flat weights
      // 26214 at QP 0, 13107 at QP 6 and 6554 at QP 12.
      int mf = ShiftRounded(base, qp / 6 - !kBig);
      // In a 4x4 list, a weight of 4 at k = 0 needs 65536 at QP 4 but 58256 at QP 5. QP rises in
      // the loop, so the last hit is the highest.
      if (mf > kLargestMultiplier) {
        too_low = qp;
        mf = kLargestMultiplier;
      }
      list.mf[qp][k] = static_cast<uint16_t>(mf);
      // Half a step, the offset that rounds to nearest.
      list.nearest[qp][k] = static_cast<uint16_t>(32768 / mf);
      // About 2^24 / mf, but taken from base, before mf was rounded or limited. At QP 51 the 8x8
      // dividend is 2^32, hence 64 bits.
      list.unquant[qp][k] =
          static_cast<int32_t>((int64_t{1} << (qp / 6 + (kBig ? 24 : 23))) / base);
      bias[qp][k] = Bias(deadzone, mf);
    }
  }
  for (int m = 0; m < 6; ++m) {
    for (int k = 0; k < size; ++k)
      list.dequant[m][k] = (kBig ? kDequant8[m][Class8(k)] : kDequant4[m][Class4(k)]) * weights[k];
  }
  return too_low;
}

// How much is taken off coefficients above the last QP: more and more, in the end everything.
void FillEmergency(const Tables& tables) {
  constexpr int kSteps = QP_MAX - QP_MAX_SPEC;
  for (int step = 0; step < kSteps; ++step) {
    for (int category = 0; category < H264_NR_CATEGORIES; ++category) {
      const bool big = category == NR_LUMA_8x8 || category == NR_CHROMA_8x8;
      const bool chroma = category == NR_CHROMA_4x4 || category == NR_CHROMA_8x8;
      for (int k = 0; k < (big ? 64 : 16); ++k) {
        // Chroma other than k = 0 is reduced from the first step on; the rest stays untouched
        // until step 12.
        const int first_step = !chroma || k == 0 ? 12 : 0;
        uint16_t* const offset = &tables.emergency[step][category][k];
        if (step == kSteps - 1) {
          *offset = INT16_MAX;
        } else if (step < first_step) {
          *offset = 0;
        } else {
          // CQM_4PY serves for all categories, so FillList must have filled it before.
          const int32_t start = big ? tables.list8[CQM_4PY].unquant[QP_MAX_SPEC][k]
                                    : tables.list4[CQM_4PY].unquant[QP_MAX_SPEC][k];
          const double position =
              (step - first_step + 1) / static_cast<double>(kSteps - first_step);
          // The factor starts from 0 at position 0 and grows exponentially, so early steps take
          // off little. The limit keeps the offset within INT16_MAX.
          const double value = (std::exp2(position * kSteps / 10) * 0.003 - 0.003) * start + 0.5;
          *offset = static_cast<uint16_t>(std::min(value, 32767.0));
        }
      }
    }
  }
}

}  // namespace

void h264_chroma_qp_init(h264_t* h) {
  for (int qp = 0; qp <= QP_MAX_SPEC; ++qp) {
    // Limited before the lookup: with offset 2, QP 51 asks for 53, reads entry 51 and gets 39.
    // h264_cqm_init reads this table, so it has to be filled first.
    h->chroma_qp_table[qp] =
        kChromaQp[std::clamp(qp + h->pps.i_chroma_qp_index_offset, 0, QP_MAX_SPEC)];
  }
}

int h264_cqm_init(h264_t* h) {
  Tables tables;
  const bool flat = h->pps.i_cqm_preset == H264_CQM_FLAT;
  // Chroma has 8x8 blocks only where it has as many samples as luma.
  const int lists8 = h->mb.i_chroma_format == CHROMA_444 ? 4 : 2;
  const size_t size = LayOut(&tables, flat, lists8, nullptr);
  auto* const block = static_cast<uint8_t*>(h264_malloc(size));
  if (!block) return -1;
  // Stored before the tables are filled, so h264_cqm_delete can free the block even when the QP
  // range turns out empty and -1 is returned.
  h->quant_tables = block;
  LayOut(&tables, flat, lists8, block);

  const int32_t* const luma = h->param.analyse.i_luma_deadzone;
  // The option counts the other way: 21 turns into 11, so a larger value rounds up less. List 0
  // takes luma[1], list 1 luma[0].
  const int deadzone[4] = {32 - luma[1], 32 - luma[0], 21, 11};
  h264_param_rc_t& rc = h->param.rc;
  // Fine steps may be out of reach where a matrix is finer still.
  const auto raise_qp = [&](int list, int too_low) {
    const bool chroma = list == CQM_4IC || list == CQM_4PC;
    // Chroma is compared after the mapping, since its tables go by chroma QP. A too_low of 4 lifts
    // a luma minimum of 0 to 5; -1 changes nothing. The minimum only rises, so the strictest list
    // decides.
    while (rc.i_qp_min < QP_MAX_SPEC &&
           (chroma ? h->chroma_qp_table[rc.i_qp_min] : rc.i_qp_min) <= too_low) {
      ++rc.i_qp_min;
    }
  };
  for (int list = 0; list < 4; ++list) {
    const int too_low =
        FillList(tables.list4[list], h->pps.scaling4[list], tables.bias4[list], deadzone[list]);
    raise_qp(list, too_low);
    h->quant4_mf[list] = tables.list4[list].mf;
    h->quant4_bias[list] = tables.bias4[list];
    h->quant4_bias0[list] = tables.list4[list].nearest;
    h->unquant4_mf[list] = tables.list4[list].unquant;
    h->dequant4_mf[list] = tables.list4[list].dequant;
  }
  for (int list = 0; list < lists8; ++list) {
    const int too_low =
        FillList(tables.list8[list], h->pps.scaling8[list], tables.bias8[list], deadzone[list]);
    raise_qp(list, too_low);
    h->quant8_mf[list] = tables.list8[list].mf;
    h->quant8_bias[list] = tables.bias8[list];
    h->quant8_bias0[list] = tables.list8[list].nearest;
    h->unquant8_mf[list] = tables.list8[list].unquant;
    h->dequant8_mf[list] = tables.list8[list].dequant;
  }
  FillEmergency(tables);
  h->nr_offset_emergency = tables.emergency;
  return rc.i_qp_min <= rc.i_qp_max ? 0 : -1;
}

// The table pointers that h264_cqm_init set, nr_offset_emergency too, point into this block, so
// none may be used until it has run again.
void h264_cqm_delete(h264_t* h) {
  aligned_free(h->quant_tables);
  h->quant_tables = nullptr;
}

}  // namespace OrvanRTC
