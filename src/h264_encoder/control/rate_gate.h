// Keeps the coded frame rate near a target that follows the picture quality: pictures that come too
// fast are dropped before coding, and after each coded one the target moves by its quantiser.
#ifndef H264_ENCODER_CONTROL_RATE_GATE_H_
#define H264_ENCODER_CONTROL_RATE_GATE_H_

#include <cstdint>

namespace OrvanRTC {

struct h264_param_t;

// True when the picture is to be dropped. Notes every picture, so it is asked once for each.
bool h264enc_rate_gate(h264_param_t* param, uint32_t now_ms);

// 1: the pictures let through are ahead of the target, drop; -1: behind, code; 0: undecided.
int h264enc_check_rate_window(const h264_param_t& param, uint32_t now_ms, uint32_t interval_ms,
                              uint32_t window_ms);

// After each coded picture: its type and its average macroblock quantiser.
void h264enc_adapt(h264_param_t* param, int frame_type, float qp);

// The whole pictures a second that parameter sets and rate control see.
int h264enc_whole_fps(float fps);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_RATE_GATE_H_
