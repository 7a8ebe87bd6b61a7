// Opens and closes an encoder, takes over changed parameters, and codes one picture a call.
#ifndef H264_ENCODER_CONTROL_ENCODER_H_
#define H264_ENCODER_CONTROL_ENCODER_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Null when the parameters cannot be coded with or memory is short. Either way the record's texts
// and zones are no longer needed, and its param_free is called.
h264_t* h264_encoder_open(const h264_param_t& param);
void h264_encoder_close(h264_t* h);

// Fills the kernel tables by param.cpu; every choice codes the same bytes.
void h264_encoder_init_kernels(h264_t* h);

// Corrects what can be corrected. -1 when the record cannot be coded with; only the first run
// (b_open) derives what stays for the life of the encoder.
int h264_validate_parameters(h264_t* h, int b_open);

// After a change of h->param: checks it and rebuilds the parameter sets. -1 leaves them as they
// were.
int h264_encoder_reconfig(h264_t* h);

// The same with what may change between pictures from another record. 0; -1 has changed nothing.
int h264_encoder_reconfig(h264_t* h, const h264_param_t& record);

// Bytes of the access unit, whose NAL units lie back to back from the first one on; -1 on failure.
// B pictures are coded after the one that follows them: 0 when none is due yet. Without a picture
// those that still wait come out, until there is none.
int h264_encoder_encode(h264_t* h, h264_nal_t** pp_nal, int* pi_nal, const h264_picture_t* pic_in,
                        h264_picture_t* pic_out);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_ENCODER_H_
