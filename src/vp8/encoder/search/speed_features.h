// What the encoder leaves out at each speed.
#ifndef VP8_ENCODER_SEARCH_SPEED_FEATURES_H_
#define VP8_ENCODER_SEARCH_SPEED_FEATURES_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

void vp8_set_speed_features(vp8_comp* cpi);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_SEARCH_SPEED_FEATURES_H_
