// Shares the bits of a film out among its pictures, by what the first pass noted.
#ifndef H264_ENCODER_CONTROL_FILM_PLAN_H_
#define H264_ENCODER_CONTROL_FILM_PLAN_H_

#include <vector>

#include "h264_encoder/common/encoder.h"
#include "h264_encoder/control/statistics.h"

namespace OrvanRTC {

// How many bits the picture will take at another quantiser.
double qscale2bits(const ratecontrol_entry_t& entry, double qscale);

// Sets the planned quantisers. -1 when even the coarsest ones take more than there is.
int h264_plan_film(const h264_t* h, std::vector<ratecontrol_entry_t>* entries);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_FILM_PLAN_H_
