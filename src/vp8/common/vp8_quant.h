// From quantiser index to the steps that coefficients are multiplied with.
#ifndef VP8_COMMON_VP8_QUANT_H_
#define VP8_COMMON_VP8_QUANT_H_

namespace OrvanRTC {

struct vp8_common;
struct vp8_macroblockd;

// Index and delta are added and kept within 0..127.
int vp8_dc_quant(int qindex, int delta);
int vp8_dc2quant(int qindex, int delta);
int vp8_dc_uv_quant(int qindex, int delta);
int vp8_ac_yquant(int qindex);
int vp8_ac2quant(int qindex, int delta);
int vp8_ac_uv_quant(int qindex, int delta);

// The tables of all indices for the common state's deltas.
void vp8cx_init_de_quantizer(vp8_common* cm);
// The index of a macroblock, its segment considered.
int vp8_mb_qindex(const vp8_common* cm, const vp8_macroblockd* xd);
// The factors of a macroblock.
void vp8_mb_init_dequantizer(const vp8_common* cm, vp8_macroblockd* xd);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VP8_QUANT_H_
