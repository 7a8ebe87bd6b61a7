// How the VP8 encoder is set up for a call.
#ifndef MODULES_VIDEO_CODING_CODECS_VP8_ENCODER_CONFIG_H_
#define MODULES_VIDEO_CODING_CODECS_VP8_ENCODER_CONFIG_H_

#include <cstdint>

namespace OrvanRTC {

struct VideoCodec;
struct vid_codec_enc_cfg_t;

// Over the encoder's defaults; the temporal layers add their share.
void FillVP8Config(const VideoCodec& codec, int32_t cores, vid_codec_enc_cfg_t* config);

// For the encoder's speed control, from the codec's complexity.
int VP8Speed(int32_t complexity);

// Largest key frame, in percent of an average frame.
int VP8MaxIntraPercent(int32_t max_frame_rate);

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_VP8_ENCODER_CONFIG_H_
