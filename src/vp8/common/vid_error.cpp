/*
 * Stores code and text in the record before throwing, so that whoever armed it finds both
 * complete; the throw itself carries nothing.
 */
#include "vp8/common/vid_error.h"

#include <cstdarg>
#include <cstdio>

namespace OrvanRTC {

void vid_internal_error(vid_internal_error_info* info, vid_codec_err_t code, const char* format,
                        ...) {
  info->error_code = code;
  info->has_detail = format != nullptr;
  if (format) {
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(info->detail, sizeof(info->detail), format, arguments);
    va_end(arguments);
  }
  if (info->armed) throw vid_raised_error();
}

}  // namespace OrvanRTC
