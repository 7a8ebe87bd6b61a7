// Tells of every H.264 access unit whether all pictures that it refers to arrived whole. Only such
// a unit is worth showing: the others decode into remains of older pictures.
#ifndef MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_PARSER_264_H_
#define MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_PARSER_264_H_

#include <cstdint>
#include <span>

#include "modules/video_coding/codecs/avcodec/decoder/access_unit_syntax.h"
#include "modules/video_coding/codecs/avcodec/decoder/reference_model.h"

namespace OrvanRTC {

struct Parser264Context {
  AccessUnitSyntax syntax;
  H264ReferenceModel references;
};

// 1 decodable, or nobody can tell; 0 not decodable. frame_number is the one that came with the
// frame; later pictures may name it as their reference.
int parser264_parse_access_unit(Parser264Context* context, std::span<const uint8_t> data,
                                uint32_t frame_number);

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_PARSER_264_H_
