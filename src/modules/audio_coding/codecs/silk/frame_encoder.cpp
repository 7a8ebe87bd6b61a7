// Codes one frame into the packet being built, and the redundant copy that follows the next packet.
#include <algorithm>
#include <cstring>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/encoder_analysis.h"
#include "modules/audio_coding/codecs/silk/fixed_point.h"
#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/gain_quantizer.h"
#include "modules/audio_coding/codecs/silk/silk_encoder.h"

namespace OrvanRTC {
namespace {

enum Terminator { kLastFrame = 0, kMoreFrames = 1, kPreviousPacketFollows = 2 };

constexpr float kSilenceBelow = 0.1f;
constexpr int kFramesBeforeDtx = 5;
constexpr int kLongestDtxFrames = 20;

// Above this bit rate the redundant copy has pulses.
int32_t LbrrRateFloor(int fs_kHz) {
  switch (fs_kHz) {
    case 8:
      return 13500;
    case 12:
      return 15500;
    case 16:
      return 17500;
    default:
      return 19500;
  }
}

// Puts the frame behind the look-ahead of the analysis buffer. The faint signal that is added keeps
// silence from decaying into denormal numbers.
void AppendToAnalysisBuffer(SilkEncoderState* state, const int16_t* frame) {
  constexpr float kFaint[8] = {1e-6f, 1e-6f, -1e-6f, -1e-6f, 1e-6f, 1e-6f, -1e-6f, -1e-6f};
  float* to = state->analysis + state->frame_length + state->subframe_length;
  SilkInt16ToFloat(to, frame, state->frame_length);
  for (int i = 0; i < 8; ++i) to[i * state->frame_length / 8] += kFaint[i];
}

void UpdateDtx(SilkEncoderState* state) {
  state->vad_flag = state->speech_activity >= kSilenceBelow;
  if (state->vad_flag) {
    state->no_speech_frames = 0;
    state->in_dtx = 0;
    return;
  }
  ++state->no_speech_frames;
  if (state->no_speech_frames > kFramesBeforeDtx) state->in_dtx = 1;
  if (state->no_speech_frames > kFramesBeforeDtx + kLongestDtxFrames) {
    state->no_speech_frames = kFramesBeforeDtx;
    state->in_dtx = 0;
  }
}

void SilkEnc_LbrrControl(const SilkEncoderState& state, SilkFrameControl* control) {
  control->lbrr_usage =
      state.lbrr_enabled && state.speech_activity > 0.5f && state.loss_percent > 1 ? 1 : 0;
}

// The same frame with larger steps. Returns the bytes written, 0 while the packet is incomplete.
int32_t SilkEnc_EncodeLbrr(SilkEncoderState* state, SilkFrameControl* control, uint8_t* payload,
                           const float* prefiltered) {
  SilkEnc_LbrrControl(*state, control);
  if (!state->lbrr_enabled) return 0;

  const SilkFrameControl saved = *control;
  const int32_t saved_type_offset = state->previous_type_offset;
  const bool first = state->frames_in_packet == 0;
  if (state->complexity > 0 && state->target_rate > LbrrRateFloor(state->fs_kHz)) {
    if (first) {
      state->lbrr_nsq = state->nsq;
      state->lbrr_last_gain_index = state->noise_shaping.last_gain_index;
      control->gain_indices[0] =
          std::clamp(control->gain_indices[0] + state->lbrr_gain_increase, 0, 63);
    }
    int32_t gains_Q16[4];
    GainsDequant(gains_Q16, control->gain_indices, &state->lbrr_last_gain_index, !first);
    for (int k = 0; k < 4; ++k) control->gains[k] = static_cast<float>(gains_Q16[k]) / 65536.0f;
    SilkEnc_NsqWrapper(state, control, prefiltered, state->lbrr_pulses, true);
  } else {
    std::memset(state->lbrr_pulses, 0, sizeof(state->lbrr_pulses));
    control->ltp_scale_index = 0;
  }

  SilkRangeCoder* rc = &state->lbrr_range_coder;
  if (first) SilkRc_EncInit(rc);
  SilkEnc_EncodeParameters(state, *control, rc, state->lbrr_pulses);
  int32_t bytes = 0;
  if (rc->error == 0 && (state->frames_in_packet + 1) * 20 >= state->packet_ms) {
    SilkRc_Encode(rc, kLastFrame, kSilkTerminationCdf);
    SilkRc_Length(rc, &bytes);
    if (rc->error == 0 && bytes <= kSilkMaxPayload) {
      SilkRc_EncFinish(rc);
      std::copy(rc->buffer, rc->buffer + bytes, payload);
    } else {
      bytes = 0;
    }
  } else {
    SilkRc_Encode(rc, kMoreFrames, kSilkTerminationCdf);
  }

  std::copy(saved.gain_indices, saved.gain_indices + 4, control->gain_indices);
  std::copy(saved.gains, saved.gains + 4, control->gains);
  control->ltp_scale_index = saved.ltp_scale_index;
  state->previous_type_offset = saved_type_offset;
  return bytes;
}

// Ends the packet and writes it with the copy of the packet before. Returns the bytes written.
int32_t CompletePacket(SilkEncoderState* state, uint8_t* output, int32_t budget,
                       int32_t* primary_bytes, const uint8_t* lbrr_payload, int32_t lbrr_bytes,
                       int32_t lbrr_usage, int* status) {
  SilkRangeCoder* rc = &state->range_coder;
  const SilkLbrrSlot& previous = state->lbrr_ring[state->oldest_lbrr_slot ^ 1];
  const int terminator = previous.usage == 1 ? kPreviousPacketFollows : kLastFrame;
  SilkRc_Encode(rc, terminator, kSilkTerminationCdf);
  int32_t bytes = 0;
  SilkRc_Length(rc, &bytes);
  state->frames_in_packet = 0;
  if (bytes > kSilkMaxPayload) rc->error = kSilkRcWriteBeyondBuffer;
  if (rc->error != 0) return 0;
  if (budget < bytes) {
    *status = kSilkEncBudgetTooSmall;
    return 0;
  }
  if (primary_bytes != nullptr) *primary_bytes = bytes;
  SilkRc_EncFinish(rc);
  std::copy(rc->buffer, rc->buffer + bytes, output);
  if (terminator == kPreviousPacketFollows && budget >= bytes + previous.bytes) {
    std::copy(previous.payload, previous.payload + previous.bytes, output + bytes);
    bytes += previous.bytes;
  }

  SilkLbrrSlot& oldest = state->lbrr_ring[state->oldest_lbrr_slot];
  std::copy(lbrr_payload, lbrr_payload + lbrr_bytes, oldest.payload);
  oldest.bytes = lbrr_bytes;
  oldest.usage = lbrr_usage;
  state->oldest_lbrr_slot ^= 1;
  return bytes;
}

}  // namespace

int SilkEnc_EncodeFrame(SilkEncoderState* state, uint8_t* output, int32_t* byte_count,
                        int32_t* primary_bytes) {
  if (primary_bytes != nullptr) *primary_bytes = 0;
  SilkFrameControl control{};
  control.seed = state->frame_counter++ & 3;

  SilkEnc_Vad(state, &control, state->input);
  int16_t filtered[kSilkMaxFrame];
  SilkEnc_HighPassVariableCutoff(state, &control, filtered, state->input);
  SilkEnc_LowPassTransition(&state->transition, filtered, filtered, state->frame_length);
  AppendToAnalysisBuffer(state, filtered);

  const float* x = state->analysis + state->frame_length;
  float whitened[kSilkMaxPitchBuffer];
  const float* residual = whitened + state->frame_length;
  float prefiltered[kSilkMaxFrame];
  SilkEnc_FindPitchLags(state, &control, whitened, x);
  SilkEnc_NoiseShapeAnalysis(state, &control, residual, x);
  SilkEnc_Prefilter(state, control, prefiltered, x);
  SilkEnc_FindPredCoefs(state, &control, residual);
  SilkEnc_ProcessGains(state, &control);

  uint8_t lbrr_payload[kSilkMaxPayload];
  const int32_t lbrr_bytes = SilkEnc_EncodeLbrr(state, &control, lbrr_payload, prefiltered);
  SilkEnc_NsqWrapper(state, &control, prefiltered, state->pulses, false);
  UpdateDtx(state);

  SilkRangeCoder* rc = &state->range_coder;
  if (state->frames_in_packet == 0) {
    SilkRc_EncInit(rc);
    state->packet_bytes = 0;
  }
  SilkEnc_EncodeParameters(state, control, rc, state->pulses);

  const int kept = state->frame_length + state->subframe_length;
  std::copy(state->analysis + state->frame_length, state->analysis + state->frame_length + kept,
            state->analysis);
  state->previous_signal_type = control.signal_type;
  state->previous_lag = control.pitch_lags[3];
  state->first_frame_after_reset = 0;
  state->frames_in_packet = rc->error == 0 ? state->frames_in_packet + 1 : 0;

  int status = kSilkEncOk;
  int32_t bytes = 0;
  if (state->frames_in_packet * 20 < state->packet_ms) {
    *byte_count = 0;
    SilkRc_Encode(rc, kMoreFrames, kSilkTerminationCdf);
    SilkRc_Length(rc, &bytes);
  } else {
    bytes = CompletePacket(state, output, *byte_count, primary_bytes, lbrr_payload, lbrr_bytes,
                           control.lbrr_usage, &status);
    *byte_count = bytes;
  }
  const float sent_ms = 8000.0f * static_cast<float>(bytes - state->packet_bytes) /
                        static_cast<float>(state->target_rate);
  state->channel_buffer_ms = std::clamp(state->channel_buffer_ms + sent_ms - 20.0f, 0.0f, 100.0f);
  state->packet_bytes = bytes;
  if (state->speech_activity > 0.7f) {
    state->detector.active_speech_ms = AddSaturated(state->detector.active_speech_ms, 20);
  }
  return rc->error != 0 ? kSilkEncRangeCoderOverflow : status;
}

}  // namespace OrvanRTC
