// Codes one frame into the packet being built, and the redundant copy that follows the next packet.
#include <algorithm>
#include <cstring>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/gain_quantizer.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/zelk/core_analysis.h"
#include "modules/audio_coding/codecs/zelk/core_encoder.h"
#include "modules/audio_coding/codecs/zelk/signal_routines.h"

namespace OrvanRTC {
namespace {

enum Terminator { kLastFrame = 0, kMoreFrames = 1, kPreviousPacketFollows = 2 };

constexpr int32_t kSilenceUpTo_Q8 = 25;
constexpr int kFramesBeforeDtx = 5;
constexpr int kLongestDtxFrames = 20;

// Fills in what the quantisers take from the settings and the coding indices.
void CompleteQuantiserParameters(const ZelkCoreEncoderState& state, ZelkFrameControl* control) {
  SilkNsqParameters& nsq = control->nsq;
  nsq.frame_length = state.frame_length;
  nsq.subframe_length = state.subframe_length;
  nsq.lpc_order = state.lpc_order;
  nsq.shaping_order = state.shaping_order;
  nsq.warping_Q16 = state.warping_Q16;
  nsq.delayed_decision_states = state.delayed_decision_states;
  nsq.signal_type = control->signal_type;
  nsq.offset_type = control->offset_type;
  nsq.nlsf_interpolation = control->nlsf_interpolation;
  std::copy_n(control->pitch_lags, 4, nsq.pitch_lags);
}

// Returns 1 for a frame that interrupts a long pause.
int16_t UpdateDtx(ZelkCoreEncoderState* state) {
  state->vad_flag = state->speech_activity_Q8 > kSilenceUpTo_Q8;
  state->no_speech_frames = state->vad_flag ? 0 : state->no_speech_frames + 1;
  const bool refresh = state->no_speech_frames > kFramesBeforeDtx + kLongestDtxFrames;
  if (refresh) state->no_speech_frames = kFramesBeforeDtx;
  state->in_dtx = state->no_speech_frames > kFramesBeforeDtx;
  return refresh;
}

// Quantises the frame once more, with larger steps.
void QuantizeLbrr(ZelkCoreEncoderState* state, const int16_t* prefiltered, ZelkFrameControl* copy) {
  const bool first = state->frames_in_packet == 0;
  if (first) {
    state->lbrr_nsq = state->nsq;
    state->lbrr_last_gain_index = state->noise_shaping.last_gain_index;
    copy->gain_indices[0] = std::clamp(copy->gain_indices[0] + state->lbrr_gain_increase, 0, 63);
  }
  GainsDequant(copy->nsq.gains_Q16, copy->gain_indices, &state->lbrr_last_gain_index, !first);
  if (state->delayed_decision_states > 1 || state->warping_Q16 > 0) {
    SilkEnc_NsqDelayedDecision(copy->nsq, &copy->seed, prefiltered, &state->lbrr_nsq,
                               state->lbrr_pulses);
  } else {
    SilkEnc_Nsq(copy->nsq, copy->seed, prefiltered, &state->lbrr_nsq, state->lbrr_pulses);
  }
}

// Adds the frame to the redundant copy of the packet. Returns the copy's bytes, 0 while it is
// incomplete.
int32_t ZelkEnc_EncodeLbrr(ZelkCoreEncoderState* state, const ZelkFrameControl& control,
                           const int16_t* prefiltered) {
  if (!state->lbrr_enabled) return 0;
  ZelkFrameControl copy = control;
  if (state->complexity > 0 && state->target_rate > state->lbrr_pulse_threshold) {
    QuantizeLbrr(state, prefiltered, &copy);
  } else {
    std::memset(state->lbrr_pulses, 0, sizeof(state->lbrr_pulses));
    copy.ltp_scale_index = 0;
  }

  SilkRangeCoder* const rc = &state->lbrr_range_coder;
  if (state->frames_in_packet == 0) SilkRc_EncInit(rc);
  const int32_t previous_type_offset = state->previous_type_offset;
  SilkEnc_EncodeParameters(state, copy, rc, state->lbrr_pulses);
  state->previous_type_offset = previous_type_offset;

  const bool last = (state->frames_in_packet + 1) * 20 >= state->packet_ms;
  SilkRc_Encode(rc, last ? kLastFrame : kMoreFrames, kSilkTerminationCdf);
  int32_t bytes = 0;
  SilkRc_Length(rc, &bytes);
  if (!last || rc->error != 0 || bytes > kSilkMaxPayload) return 0;
  SilkRc_EncFinish(rc);
  return bytes;
}

// Ends the packet and writes it with the copy of the packet before. Returns the bytes written.
int32_t CompletePacket(ZelkCoreEncoderState* state, uint8_t* output, int32_t budget, int* status) {
  SilkRangeCoder* const rc = &state->range_coder;
  const SilkLbrrSlot& previous = state->lbrr_ring[state->oldest_lbrr_slot ^ 1];
  SilkRc_Encode(rc, previous.usage == 1 ? kPreviousPacketFollows : kLastFrame, kSilkTerminationCdf);
  int32_t bytes = 0;
  SilkRc_Length(rc, &bytes);
  if (rc->error != 0 || bytes > kSilkMaxPayload) {
    *status = kSilkEncRangeCoderOverflow;
    return 0;
  }
  if (budget < bytes) {
    *status = kSilkEncBudgetTooSmall;
    return 0;
  }
  SilkRc_EncFinish(rc);
  std::copy_n(rc->buffer, bytes, output);
  if (previous.usage == 1 && budget >= bytes + previous.bytes) {
    std::copy_n(previous.payload, previous.bytes, output + bytes);
    bytes += previous.bytes;
  }
  return bytes;
}

void StoreLbrr(ZelkCoreEncoderState* state, int32_t bytes, int32_t usage) {
  SilkLbrrSlot& oldest = state->lbrr_ring[state->oldest_lbrr_slot];
  std::copy_n(state->lbrr_range_coder.buffer, bytes, oldest.payload);
  oldest.bytes = bytes;
  oldest.usage = usage;
  state->oldest_lbrr_slot ^= 1;
}

}  // namespace

void ZelkEnc_ExcitationLevels(const ZelkFrameControl& control, ZelkCoreEncoderState* state) {
  const int32_t offset_Q10 = kSilkOffsets_Q10[control.signal_type][control.offset_type];
  const int length = state->subframe_length;
  const int8_t* pulse = state->pulses;
  int32_t seed = control.seed;
  for (int32_t& level_Q15 : state->excitation_levels_Q15) {
    int64_t energy_Q20 = 0;
    for (int i = 0; i < length; ++i, ++pulse) {
      seed = RAND(seed);
      const int32_t value = *pulse * 1024 + offset_Q10;
      const int64_t excitation_Q10 = SAT16(seed < 0 ? -value : value);
      energy_Q20 += excitation_Q10 * excitation_Q10;
      seed += *pulse;
    }
    const int64_t mean_Q30 = (energy_Q20 >> 6) * Inverse32VarQ(length, 16) + 10737418;
    level_Q15 = static_cast<int32_t>(SquareRoot(static_cast<uint64_t>(mean_Q30)));
  }
}

int ZelkEnc_EncodeFrame(ZelkCoreEncoderState* state, uint8_t* output, int16_t* byte_count,
                        int16_t* dtx_refresh) {
  const int frame_length = state->frame_length;
  const int kept = frame_length + state->subframe_length;
  ZelkFrameControl control{};
  control.seed = state->frame_counter++ & 3;

  ZelkEnc_Vad(state, &control, state->input);
  int16_t filtered[kZelkMaxFrame];
  ZelkEnc_HighPassVariableCutoff(state, control, filtered, state->input);
  SilkEnc_LowPassTransition(&state->transition, state->analysis + kept, filtered, frame_length);

  const int16_t* const x = state->analysis + frame_length;
  int16_t whitened[kZelkMaxPitchBuffer];
  const int16_t* const residual = whitened + frame_length;
  ZelkEnc_FindPitchLags(state, &control, whitened, x);
  ZelkEnc_NoiseShapeAnalysis(state, &control, residual, x);
  ZelkEnc_FindPredCoefs(state, &control, residual);
  ZelkEnc_ProcessGains(state, &control);
  CompleteQuantiserParameters(*state, &control);
  control.lbrr_usage =
      state->lbrr_enabled && state->speech_activity_Q8 > 128 && state->loss_percent > 1;

  const bool delayed_decision = state->delayed_decision_states > 1 && state->warping_Q16 > 0;
  int16_t prefiltered[kZelkMaxFrame];
  if (delayed_decision) ZelkEnc_Prefilter(state, control, prefiltered, x);
  const int32_t lbrr_bytes = ZelkEnc_EncodeLbrr(state, control, prefiltered);
  if (delayed_decision) {
    SilkEnc_NsqDelayedDecision(control.nsq, &control.seed, prefiltered, &state->nsq, state->pulses);
  } else {
    ZelkEnc_NsqErrorFeedback(control, &state->nsq, x, state->pulses);
  }
  ZelkEnc_ExcitationLevels(control, state);
  *dtx_refresh = UpdateDtx(state);

  SilkRangeCoder* const rc = &state->range_coder;
  if (state->frames_in_packet == 0) {
    SilkRc_EncInit(rc);
    state->packet_bytes = 0;
  }
  SilkEnc_EncodeParameters(state, control, rc, state->pulses);
  std::copy_n(state->analysis + frame_length, kept, state->analysis);
  state->previous_signal_type = control.signal_type;
  state->previous_lag = control.pitch_lags[3];
  state->first_frame_after_reset = 0;
  ++state->frames_in_packet;

  int status = rc->error != 0 ? kSilkEncRangeCoderOverflow : kSilkEncOk;
  int32_t bytes = 0;
  if (status == kSilkEncOk && state->frames_in_packet * 20 < state->packet_ms) {
    SilkRc_Encode(rc, kMoreFrames, kSilkTerminationCdf);
    SilkRc_Length(rc, &bytes);
    *byte_count = 0;
  } else {
    if (status == kSilkEncOk) bytes = CompletePacket(state, output, *byte_count, &status);
    if (status == kSilkEncOk) StoreLbrr(state, lbrr_bytes, control.lbrr_usage);
    state->frames_in_packet = 0;
    *byte_count = static_cast<int16_t>(bytes);
  }
  state->channel_buffer_ms = std::clamp(
      state->channel_buffer_ms + 8000 * (bytes - state->packet_bytes) / state->target_rate - 20, 0,
      100);
  state->packet_bytes = bytes;
  if (state->speech_activity_Q8 > 179) {
    state->detector.active_speech_ms = AddSaturated(state->detector.active_speech_ms, 20);
  }
  return status;
}

}  // namespace OrvanRTC
