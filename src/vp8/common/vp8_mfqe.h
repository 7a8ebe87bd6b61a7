// Where the picture stands still and was coded worse than before, the output keeps the better one.
#ifndef VP8_COMMON_VP8_MFQE_H_
#define VP8_COMMON_VP8_MFQE_H_

namespace OrvanRTC {

struct vp8_common;

// Blends frame_to_show into the last output, post_proc_buffer.
void vp8_multiframe_quality_enhance(vp8_common* cm);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VP8_MFQE_H_
