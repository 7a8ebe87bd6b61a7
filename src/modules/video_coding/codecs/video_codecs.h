// Makes the codecs behind the interfaces of video_codec_interface.h.
#ifndef MODULES_VIDEO_CODING_CODECS_VIDEO_CODECS_H_
#define MODULES_VIDEO_CODING_CODECS_VIDEO_CODECS_H_

#include <memory>

#include "modules/video_coding/video_codec_interface.h"

namespace OrvanRTC {

// For kVideoCodecVP8 and kVideoCodecH264; null for any other type.
std::unique_ptr<VideoEncoder> CreateVideoEncoder(VideoCodecType type);
std::unique_ptr<VideoDecoder> CreateVideoDecoder(VideoCodecType type);

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_VIDEO_CODECS_H_
