// The core encoder's pitch estimator: decides whether a frame is voiced and finds one lag per
// subframe.
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_PITCH_ANALYSIS_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_PITCH_ANALYSIS_H_

#include <cstdint>

namespace OrvanRTC {

struct ZelkPitch {
  int32_t lags[4];
  int32_t lag_index;
  int32_t contour_index;
};

struct ZelkPitchSearch {
  int fs_kHz;  // 8, 12, 16 or 24
  int complexity;
  int previous_lag;
  int32_t first_threshold_Q16;   // for the 4 kHz search, relative to the best lag
  int32_t second_threshold_Q15;  // for the normalised correlation
};

// `signal` holds 40 ms of whitened speech; its second half is the frame being coded.
// *ltp_correlation_Q15 is the previous frame's on entry and this frame's on return. Returns 0 for a
// voiced frame, 1 for an unvoiced one (all results are then 0).
int ZelkEnc_PitchAnalysis(const int16_t* signal, const ZelkPitchSearch& search, ZelkPitch* pitch,
                          int32_t* ltp_correlation_Q15);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_PITCH_ANALYSIS_H_
