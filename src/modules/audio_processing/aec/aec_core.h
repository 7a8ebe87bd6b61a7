// The signal core of the desktop echo canceller: frames of 80 samples in, the same without echo
// out. It works on one band of 8000 or 16000 Hz; a band above that is only attenuated.
//
// The far end, which is what was played, is queued in blocks; the core takes as many of them as it
// gets near-end samples. How far back it reads is the caller's business.
#ifndef MODULES_AUDIO_PROCESSING_AEC_AEC_CORE_H_
#define MODULES_AUDIO_PROCESSING_AEC_AEC_CORE_H_

#include <cstdint>

#include "modules/audio_processing/aec/echo_metrics.h"

namespace OrvanRTC {

struct AecCore;

constexpr int kAecFrame = 80;  // samples

int RtcAec_CreateAec(AecCore** core);  // -1 and null when memory is short
int RtcAec_FreeAec(AecCore* core);
// rate_hz is 8000, 16000 or 32000. All starts anew but the device model.
int RtcAec_InitAec(AecCore* core, int rate_hz);
// nlp_mode is 0..2, or -1 for the filter alone.
void RtcAec_SetConfigCore(AecCore* core, int nlp_mode, bool metrics, bool delay_logging);
int RtcAec_SetMagicIdCore(AecCore* core, int magic_id, int routing, int hw_apm);

// 64 new samples after the 64 of the call before.
void RtcAec_BufferFarendPartition(AecCore* core, const float far[128]);
// known_delay: samples that the far end is to be held back. return_loss_db: -100 when not known.
// The high band is there at 32000 Hz only.
void RtcAec_ProcessFrame(AecCore* core, const int16_t* near, const int16_t* near_high,
                         int known_delay, int16_t* out, int16_t* out_high, int return_loss_db);
// Skips blocks of the far end, or takes them back with a negative count; how many it moved.
int RtcAec_MoveFarReadPtr(AecCore* core, int blocks);

// To be told when sound was lost: the echo then lies elsewhere than the filter has learnt.
void RtcAec_DoubtFilter(AecCore* core);

// Far-end samples that wait to be used, without those that are held back.
int RtcAec_system_delay(const AecCore* core);
void RtcAec_SetSystemDelay(AecCore* core, int delay);

// Of the last block: the far end is heard; it talks and nobody does so here; something is left.
bool RtcAec_echo_state(const AecCore* core);
bool RtcAec_far_only_state(const AecCore* core);
bool RtcAec_output_activity(const AecCore* core);

int RtcAec_GetExtraSuppression(const AecCore* core);  // dB
const EchoMetrics& RtcAec_GetEchoStats(const AecCore* core);
// -1 while delay logging is off.
int RtcAec_GetDelayMetricsCore(AecCore* core, int* median, int* std, float* fraction_poor);
// The same for the figures given out, which must not decide when the log is evaluated.
int RtcAec_LookAtDelayMetrics(const AecCore* core, int* median, int* std, float* fraction_poor);
// How far the echo lies behind the far end as it is read now, and the certainty of it in Q14.
void RtcAec_GetDelayEstimate(const AecCore* core, int* delay_ms, int* quality);
// The filter has not held an echo yet, and the estimate has been the same for a while.
bool RtcAec_MissesEcho(const AecCore* core);
// The filter holds no echo yet, or holds it about there. Music sounds alike at many delays.
bool RtcAec_MayHaveEchoAt(const AecCore* core, int delay_ms);
// True when the echo was found out of the filter's reach, or too close to its edge: once, with the
// place as above. The caller then reads the far end from there.
bool RtcAec_TakeMovedEcho(AecCore* core, int* delay_ms);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_AEC_CORE_H_
