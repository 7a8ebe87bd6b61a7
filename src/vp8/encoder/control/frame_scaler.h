// Brings source pictures to the size that is coded, and compares pictures.
#ifndef VP8_ENCODER_CONTROL_FRAME_SCALER_H_
#define VP8_ENCODER_CONTROL_FRAME_SCALER_H_

#include "vp8/common/yv12_buffer.h"

namespace OrvanRTC {

// Modes are those of vp8_scale_to_ratio. `temp` has 16 rows of the destination's width; the source
// has borders, the destination gets none.
void vp8_scale_frame(const yv12_buffer_config* source, yv12_buffer_config* destination,
                     yv12_buffer_config* temp, int horizontal_mode, int vertical_mode);

// In dB, at most 100.
double vp8_mse_to_psnr(double samples, double peak, double squared_error);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_FRAME_SCALER_H_
