#include "modules/video_coding/codecs/avcodec/decoder/parser_264.h"

namespace OrvanRTC {

int parser264_parse_access_unit(Parser264Context* context, std::span<const uint8_t> data,
                                uint32_t frame_number) {
  ReceivedAccessUnit unit;
  if (!context->syntax.Parse(data, &unit)) {
    context->references.PassOver();
    return 1;
  }
  return context->references.Judge(unit, frame_number) ? 1 : 0;
}

}  // namespace OrvanRTC
