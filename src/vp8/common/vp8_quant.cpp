/*
 * Derives dequantisation factors in two stages. vp8cx_init_de_quantizer fills tables for all 128
 * indices from the frame's deltas, and vp8_mb_init_dequantizer copies the entry of one macroblock
 * into its factor arrays. The tables must therefore be rebuilt after a delta changes and before
 * macroblocks are set up.
 */
#include "vp8/common/vp8_quant.h"

#include <algorithm>

#include "vp8/common/vp8_common.h"
#include "vp8/common/vp8_tables.h"

namespace OrvanRTC {
namespace {

int Index(int qindex, int delta) { return std::clamp(qindex + delta, 0, 127); }

void SetFactors(int16_t factors[16], int dc, int ac) {
  factors[0] = static_cast<int16_t>(dc);
  std::fill_n(factors + 1, 15, static_cast<int16_t>(ac));
}

}  // namespace

int vp8_dc_quant(int qindex, int delta) { return kVp8DcSteps[Index(qindex, delta)]; }
int vp8_dc2quant(int qindex, int delta) { return 2 * kVp8DcSteps[Index(qindex, delta)]; }
int vp8_dc_uv_quant(int qindex, int delta) {
  return std::min<int>(kVp8DcSteps[Index(qindex, delta)], 132);
}
int vp8_ac_yquant(int qindex) { return kVp8AcSteps[Index(qindex, 0)]; }
int vp8_ac2quant(int qindex, int delta) {
  // Scaled by 1.55 in whole numbers, with a floor of 8: a step of 10 gives 15, one of 5 gives 7
  // and is raised to 8.
  return std::max(kVp8AcSteps[Index(qindex, delta)] * 155 / 100, 8);
}
int vp8_ac_uv_quant(int qindex, int delta) { return kVp8AcSteps[Index(qindex, delta)]; }

void vp8cx_init_de_quantizer(vp8_common* cm) {
  for (int q = 0; q < 128; ++q) {
    cm->y1_dequant[q][0] = static_cast<int16_t>(vp8_dc_quant(q, cm->y1_dc_delta_q));
    cm->y1_dequant[q][1] = static_cast<int16_t>(vp8_ac_yquant(q));
    cm->y2_dequant[q][0] = static_cast<int16_t>(vp8_dc2quant(q, cm->y2_dc_delta_q));
    cm->y2_dequant[q][1] = static_cast<int16_t>(vp8_ac2quant(q, cm->y2_ac_delta_q));
    cm->uv_dequant[q][0] = static_cast<int16_t>(vp8_dc_uv_quant(q, cm->uv_dc_delta_q));
    cm->uv_dequant[q][1] = static_cast<int16_t>(vp8_ac_uv_quant(q, cm->uv_ac_delta_q));
  }
}

int vp8_mb_qindex(const vp8_common* cm, const vp8_macroblockd* xd) {
  // Returned without clamping, so base_qindex must itself lie within 0..127.
  if (!xd->segmentation_enabled) return cm->base_qindex;
  const int value = xd->segment_quantiser[xd->mode_info_context->segment_id];
  // A segment's value either replaces the base index or is added to it: 10 on a base of 120 ends
  // at 127.
  return Index(value, xd->segment_data_absolute ? 0 : cm->base_qindex);
}

void vp8_mb_init_dequantizer(const vp8_common* cm, vp8_macroblockd* xd) {
  const int q = vp8_mb_qindex(cm, xd);
  SetFactors(xd->dequant_y1, cm->y1_dequant[q][0], cm->y1_dequant[q][1]);
  // For macroblocks with a second-order block: their DC values come from it already scaled, so
  // factor 1 leaves them alone.
  SetFactors(xd->dequant_y1_dc, 1, cm->y1_dequant[q][1]);
  SetFactors(xd->dequant_y2, cm->y2_dequant[q][0], cm->y2_dequant[q][1]);
  SetFactors(xd->dequant_uv, cm->uv_dequant[q][0], cm->uv_dequant[q][1]);
}

}  // namespace OrvanRTC
