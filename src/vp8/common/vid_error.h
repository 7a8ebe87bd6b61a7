// Error codes of the video codecs, and the way back from errors deep inside one.
#ifndef VP8_COMMON_VID_ERROR_H_
#define VP8_COMMON_VID_ERROR_H_

#include <cstdint>

namespace OrvanRTC {

enum vid_codec_err_t : int32_t {
  VID_CODEC_OK = 0,
  VID_CODEC_ERROR = 1,
  VID_CODEC_MEM_ERROR = 2,
  VID_CODEC_ABI_MISMATCH = 3,
  VID_CODEC_INCAPABLE = 4,
  VID_CODEC_UNSUP_BITSTREAM = 5,
  VID_CODEC_CORRUPT_FRAME = 7,
  VID_CODEC_INVALID_PARAM = 8,
  VID_CODEC_NO_INSTANCE = 10,     // frame-id mode: no key frame has started the decoder yet
  VID_CODEC_LOST_REFERENCE = 11,  // frame-id mode: the frame's LAST reference is no longer held
};

// One in each codec state.
struct vid_internal_error_info {
  vid_codec_err_t error_code = VID_CODEC_OK;
  bool has_detail = false;
  char detail[80] = {};
  bool armed = false;  // by vid_catch_errors: errors return to it
};

// What travels from vid_internal_error to vid_catch_errors, and nowhere else.
struct vid_raised_error {};

// Records the code and, with a format, the text (at most 79 characters). Returns to the caller only
// when nobody has armed the record.
__attribute__((format(printf, 3, 4))) void vid_internal_error(vid_internal_error_info* info,
                                                              vid_codec_err_t code,
                                                              const char* format, ...);

// Runs `work` with the record armed: true when it came to its end, false when it raised an error,
// whose code and text are then in the record.
template <typename Work>
bool vid_catch_errors(vid_internal_error_info* info, const Work& work) {
  const bool was_armed = info->armed;
  info->armed = true;
  bool whole = true;
  try {
    work();
  } catch (const vid_raised_error&) {
    whole = false;
  }
  info->armed = was_armed;
  return whole;
}

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VID_ERROR_H_
