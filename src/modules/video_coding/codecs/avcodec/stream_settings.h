// How the H.264 encoder is set up for a call: the main stream with the sizes among which it may
// move, and a small second stream beside it.
#ifndef MODULES_VIDEO_CODING_CODECS_AVCODEC_STREAM_SETTINGS_H_
#define MODULES_VIDEO_CODING_CODECS_AVCODEC_STREAM_SETTINGS_H_

#include <cstdint>

#include "h264_encoder/h264enc.h"

namespace OrvanRTC {

struct VideoCodec;

struct H264StreamSettings {
  h264enc_settings_t main = {};
  h264enc_settings_t second = {};
  float second_share = 0;  // of the rate for both
};

// Size and frame rate of the codec must not be 0. With `confirmed_references` the encoder predicts
// from what the receivers have confirmed, otherwise it sends regular key frames.
H264StreamSettings MakeH264StreamSettings(const VideoCodec& codec, bool confirmed_references);

// For kH264SetSpeedLevel, from the device model's number.
int32_t H264SpeedLevel(int32_t magic_id, int32_t width, int32_t height);

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_AVCODEC_STREAM_SETTINGS_H_
