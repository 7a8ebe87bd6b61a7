// What the SILK encoder and the core encoder of ZELK have in common: settings, input and packets.
// Each adds an analysis of its own, in floating point or in integers.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_ENCODER_BASE_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_ENCODER_BASE_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/frame_writer.h"
#include "modules/audio_coding/codecs/silk/noise_shaping_quantizer.h"
#include "modules/audio_coding/codecs/silk/range_coder.h"
#include "modules/audio_coding/codecs/silk/resampler.h"
#include "modules/audio_coding/codecs/silk/tables.h"
#include "modules/audio_coding/codecs/silk/transition_filter.h"
#include "modules/audio_coding/codecs/silk/voice_activity.h"

namespace OrvanRTC {

// The previous frame, the current one and the pitch look-ahead of 2 ms.
inline constexpr int kSilkMaxPitchBuffer = 42 * 24;

enum SilkEncoderStatus : int {
  kSilkEncOk = 0,
  kSilkEncBadSampleCount = -1,
  kSilkEncBadRate = -2,
  kSilkEncBadPacketSize = -3,
  kSilkEncBudgetTooSmall = -4,
  kSilkEncBadLoss = -5,
  kSilkEncBadComplexity = -6,
  kSilkEncBadInbandFec = -7,
  kSilkEncBadDtx = -8,
  kSilkEncRangeCoderOverflow = -9,
};

// The caller's settings, applied before each frame.
struct SilkEncoderControl {
  int32_t api_Hz;           // 8000, 12000, 16000, 24000, 32000, 44100 or 48000
  int32_t max_internal_Hz;  // 8000, 12000, 16000 or 24000
  int32_t packet_size;      // samples at api_Hz: 20, 40, 60, 80 or 100 ms
  int32_t bit_rate;         // limited to 5000 ... 100000 bit/s
  int32_t loss_percent;
  int32_t complexity;  // 0 to 2
  int32_t inband_fec;  // 0 or 1
  int32_t dtx;         // 0 or 1
};

struct SilkSuperWidebandDetector {
  int32_t filter[3][2];
  int32_t samples_above_threshold;
  int32_t active_speech_ms;
  int32_t super_wideband_detected;
  int32_t wideband_detected;
};

// The inherited part is the packet's context: tables, NLSF codebooks, fs_kHz, frame_length,
// frames_in_packet, previous_type_offset and vad_flag.
struct SilkEncoderBase : SilkPacketContext {
  // Input
  int16_t input[kSilkMaxFrame];  // at fs_kHz
  int32_t input_fill;
  SilkResamplerState resampler;
  SilkSuperWidebandDetector detector;
  SilkVadState vad;
  int32_t speech_activity_Q8;  // 0 to 255
  int32_t high_pass_filter[2];
  SilkTransitionState transition;

  // Settings in use
  int32_t api_Hz;
  int32_t previous_api_Hz;
  int32_t max_internal_kHz;
  int32_t packet_ms;
  int32_t target_rate;
  int32_t rate_difference;  // bits (times 1000) that the internal rate was short of, negative
  int32_t loss_percent;
  int32_t inband_fec;
  int32_t dtx;
  int32_t settings_applied;  // to the frame that is being filled
  int32_t subframe_length;
  int32_t lpc_order;
  int32_t complexity;
  int32_t pitch_threshold_Q16;
  int32_t whitening_order;
  int32_t shaping_order;
  int32_t shaping_lookahead;
  int32_t delayed_decision_states;
  int32_t interpolate_nlsf;
  int32_t low_complexity_ltp;
  int32_t nlsf_survivors;
  int32_t warping_Q16;

  // Packet
  SilkRangeCoder range_coder;
  int32_t packet_bytes;  // so far
  int32_t frame_bytes;   // by which the last frame lengthened it
  int32_t last_gain_index;
  SilkNsqState nsq;
  int8_t pulses[kSilkMaxFrame];

  // The redundant copy (LBRR) of this packet, and that of the packet before, to be sent behind it
  int32_t lbrr_enabled;
  int32_t lbrr_gain_increase;
  SilkRangeCoder lbrr_range_coder;
  int32_t lbrr_last_gain_index;
  SilkNsqState lbrr_nsq;
  int8_t lbrr_pulses[kSilkMaxFrame];
  uint8_t previous_lbrr[kSilkMaxPayload];
  int32_t previous_lbrr_bytes;  // 0: none

  // From frame to frame
  int32_t frame_counter;
  int32_t previous_signal_type;
  int32_t previous_lag;
  int32_t first_frame_after_reset;
  int32_t no_speech_frames;
  int32_t in_dtx;
};

// Settings (encoder_control.cpp). An encoder's control step takes these in order, and clears its
// analysis where the internal rate changes.

int SilkEnc_PacketMs(const SilkEncoderControl& control);
// What a zeroed state lacks.
void SilkEnc_ResetBase(SilkEncoderBase* state);
void SilkEnc_QueryControl(const SilkEncoderBase& state, SilkEncoderControl* control);
// The internal rate in kHz that the next frame should have.
int SilkEnc_SelectInternalRate(SilkEncoderBase* state, const SilkEncoderControl& control);
// Whether the input resampler is not the one for this rate.
bool SilkEnc_ResamplerChanges(const SilkEncoderBase& state, int fs_kHz);
// Sets up the one that is, and brings the 45 ms in `analysis` from the old rate to the new one.
void SilkEnc_SetupResamplers(SilkEncoderBase* state, int fs_kHz, int16_t* analysis);
void SilkEnc_SetupSampleRate(SilkEncoderBase* state, int fs_kHz);
// The other settings. Errors add up. `warping` counts at complexity 0 only.
int SilkEnc_ApplySettings(SilkEncoderBase* state, const SilkEncoderControl& control, bool warping);

// The signal-to-noise ratio to aim at, in half decibels, lies between these two points.
struct SilkSnrPoint {
  int32_t bit_rate;
  int32_t half_dB;
};
void SilkEnc_TargetSnr(const SilkEncoderBase& state, SilkSnrPoint* below, SilkSnrPoint* above);

// Input (encoder_input.cpp).

// Refuses impossible rates and sample counts, before the settings are applied.
int SilkEnc_BeginCall(SilkEncoderBase* state, const SilkEncoderControl& control,
                      int32_t sample_count);
// Refuses more than one packet, afterwards.
int SilkEnc_BeginInput(SilkEncoderBase* state, const SilkEncoderControl& control,
                       const int16_t* input, int32_t sample_count);
// Moves samples into state->input; true when they complete a frame.
bool SilkEnc_FillFrame(SilkEncoderBase* state, const int16_t** input, int32_t* sample_count);

// Packets (encoder_packets.cpp).

// Counts speech and pauses; true for a frame that interrupts a long pause.
bool SilkEnc_UpdateDtx(SilkEncoderBase* state);
// Fills in what the quantisers take from the settings and the coding indices.
void SilkEnc_DescribeFrame(const SilkEncoderBase& state, const SilkFrameIndices& indices,
                           SilkNsqParameters* parameters);
// The redundant copy repeats the frame's indices. When this returns true, it also has pulses of its
// own, to be quantised with lbrr_nsq and these larger gains into lbrr_pulses.
bool SilkEnc_BeginLbrr(SilkEncoderBase* state, SilkFrameIndices* indices, int32_t gains_Q16[4]);
void SilkEnc_WriteLbrr(SilkEncoderBase* state, const SilkFrameIndices& indices);
// Adds the frame to its packet. *byte_count holds the output's size on entry and the packet's on
// return, 0 while it is incomplete. *primary_bytes, which may be absent, receives the size of a
// complete packet without the redundant copy behind it.
int SilkEnc_WriteFrame(SilkEncoderBase* state, const SilkFrameIndices& indices, uint8_t* output,
                       int32_t* byte_count, int32_t* primary_bytes);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_ENCODER_BASE_H_
