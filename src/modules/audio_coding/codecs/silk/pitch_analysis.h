// The open-loop pitch estimator: decides whether a frame is voiced and finds one lag per subframe.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_PITCH_ANALYSIS_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_PITCH_ANALYSIS_H_

#include <cstdint>

namespace OrvanRTC {

// `signal` holds 40 ms of whitened speech at fs_kHz (8, 12, 16 or 24); its second half is the frame
// being coded. `first_threshold` applies to the 4 kHz search, `second_threshold` to the normalised
// correlation. `ltp_correlation` is the previous frame's on entry and this frame's on return.
// Returns 0 for a voiced frame, 1 for an unvoiced one (lags, indices and correlation are then 0).
int SilkEnc_PitchAnalysis(const float* signal, int32_t lags[4], int32_t* lag_index,
                          int32_t* contour_index, float* ltp_correlation, int previous_lag,
                          float first_threshold, float second_threshold, int fs_kHz,
                          int complexity);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_PITCH_ANALYSIS_H_
