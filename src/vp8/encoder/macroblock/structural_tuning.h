// Tuning for structural similarity: busy macroblocks may be coded coarser than calm ones.
#ifndef VP8_ENCODER_MACROBLOCK_STRUCTURAL_TUNING_H_
#define VP8_ENCODER_MACROBLOCK_STRUCTURAL_TUNING_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

constexpr int kVp8TuneForStructure = 1;  // value of the setting

// How busy each macroblock is; once a frame.
void vp8_build_activity_map(vp8_comp* cpi);
// Fits the macroblock's rate-distortion constants to it, and its zero bins.
void vp8_activity_masking(const vp8_comp* cpi, vp8_macroblock* x);
void vp8_adjust_activity_zbin(const vp8_comp* cpi, vp8_macroblock* x);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_MACROBLOCK_STRUCTURAL_TUNING_H_
