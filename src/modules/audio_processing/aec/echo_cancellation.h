// One desktop echo canceller: the signal core with what surrounds it, the queue of played samples,
// the delay of the devices and the difference of their clocks.
//
// All functions answer 0, or -1 with the reason in RtcAec_get_error_code.
#ifndef MODULES_AUDIO_PROCESSING_AEC_ECHO_CANCELLATION_H_
#define MODULES_AUDIO_PROCESSING_AEC_ECHO_CANCELLATION_H_

#include <cstdint>

namespace OrvanRTC {

struct Aec;
struct AecCore;

enum AecError : int32_t {
  kAecUnspecifiedError = 12000,
  kAecUnsupportedFunctionError = 12001,
  kAecUninitializedError = 12002,
  kAecNullPointerError = 12003,
  kAecBadParameterError = 12004,
  kAecBadParameterWarning = 12050,  // the block was processed all the same
};

struct AecConfig {
  bool nlp_enabled = true;
  int delay_mode = 0;  // 1 corrects the delay that the devices state, 2 does so early
  int nlp_mode = 1;    // suppression: 0 weak, 1 medium, 2 strong
  bool skew_mode = false;
  bool metrics_mode = false;
  bool delay_logging = false;
};

struct AecLevel {
  int32_t instant, average, maximum, minimum;  // dB; -100 when not known
};

struct AecMetrics {
  AecLevel rerl;  // residual echo return loss: of the room and the canceller together
  AecLevel erl;   // echo return loss: of the room
  AecLevel erle;  // its enhancement by the canceller
  AecLevel a_nlp;
};

int32_t RtcAec_Create(Aec** handle);
int32_t RtcAec_Free(Aec* handle);
// rate_hz is 8000, 16000 or 32000, the sound card's rate 1..96000.
int32_t RtcAec_Init(Aec* handle, int32_t rate_hz, int32_t sound_card_rate_hz);
int32_t RtcAec_set_config(Aec* handle, const AecConfig& config);
int32_t RtcAec_SetMagicId(Aec* handle, int32_t magic_id, int32_t routing, int32_t hw_apm,
                          int32_t delay_offset_ms);

// Blocks have 80 or 160 samples.
int32_t RtcAec_BufferFarend(Aec* handle, const int16_t* farend, int32_t count);
// The high bands are needed at 32000 Hz only. out may be near. delay_ms is the time from
// RtcAec_BufferFarend to the loudspeaker plus the time from the microphone to this call; skew the
// drift of the clocks in this block, in samples of the sound card.
int32_t RtcAec_Process(Aec* handle, const int16_t* near, const int16_t* near_high, int16_t* out,
                       int16_t* out_high, int32_t count, int32_t delay_ms, int32_t skew);

// Of the last block, 0 or 1.
int32_t RtcAec_get_echo_status(Aec* handle, int32_t* status);
int32_t RtcAec_get_far_only_status(Aec* handle, int32_t* status);
int32_t RtcAec_get_output_activity(Aec* handle, int32_t* status);

int32_t RtcAec_GetMetrics(Aec* handle, AecMetrics* metrics);
int32_t RtcAec_GetDelayMetrics(Aec* handle, int32_t* median, int32_t* std, float* fraction_poor);
int32_t RtcAec_GetDelayEstimate(Aec* handle, int32_t* delay_ms, int32_t* quality);  // Q14
int32_t RtcAec_GetExtraSuppression(const Aec* handle);                              // dB
int32_t RtcAec_delay_shift_ms(const Aec* handle);  // correction of the stated delay
int32_t RtcAec_get_error_code(const Aec* handle);
AecCore* RtcAec_aec_core(Aec* handle);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_ECHO_CANCELLATION_H_
