// Zones: runs of pictures with a quantiser, a share of the bits or settings of their own.
#ifndef H264_ENCODER_CONTROL_ZONES_H_
#define H264_ENCODER_CONTROL_ZONES_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

struct h264_zones_t;

// From rc.psz_zones, or copies of rc.zones. -1 when one of them makes no sense.
int h264_zones_init(h264_t* h);
void h264_zones_delete(h264_t* h);

// Null without one.
const h264_zone_t* h264_zone_of(const h264_t* h, int i_frame);

// Before a picture: the settings of its zone, when that changes. -1 when they can't be coded with.
int h264_zone_enter(h264_t* h, int i_frame);

// The quantiser of a picture, given what it would be elsewhere.
double h264_zone_qscale(const h264_t* h, int i_frame, double qscale);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_ZONES_H_
