// Builds packets of coded frames, and the redundant copy that travels behind the next packet.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/encoder_base.h"
#include "modules/audio_coding/codecs/silk/fixed_point.h"
#include "modules/audio_coding/codecs/silk/gain_quantizer.h"

namespace OrvanRTC {
namespace {

// Coded after each frame to tell the decoder whether another frame, nothing, or the copy of the
// previous packet comes next.
enum Terminator { kLastFrame = 0, kMoreFrames = 1, kPreviousPacketFollows = 2 };

// Speech activity, Q8.
constexpr int32_t kSilenceUpTo = 25;
// In Q8, 128 is one half and 179 about 0.7.
constexpr int32_t kWorthACopyAbove = 128;
constexpr int32_t kClearSpeechAbove = 179;

// Frames are 20 ms, so DTX begins after 100 ms without speech and lasts at most 400 ms before a
// refresh.
constexpr int kFramesBeforeDtx = 5;
constexpr int kLongestDtxFrames = 20;

// Above this bit rate the redundant copy has pulses.
int32_t LbrrPulseThreshold(int fs_kHz) {
  return fs_kHz == 8 ? 13500 : fs_kHz == 12 ? 15500 : fs_kHz == 16 ? 17500 : 19500;
}

bool IsLastFrame(const SilkEncoderBase& state) {
  // frames_in_packet does not yet count the present frame: in a 60 ms packet the third one sees 2,
  // and 3 * 20 reaches 60.
  return (state.frames_in_packet + 1) * 20 >= state.packet_ms;
}

// Writes out the packet, and the copy of the one before it if there is room. Returns the bytes.
int32_t FinishPacket(SilkEncoderBase* state, int32_t bytes, int32_t budget, uint8_t* output) {
  SilkRc_EncFinish(&state->range_coder);
  std::copy_n(state->range_coder.buffer, bytes, output);
  const int32_t copy_bytes = state->previous_lbrr_bytes;
  // The copy goes in whole or not at all; the packet's own bytes were checked against the budget
  // by the caller.
  if (budget < bytes + copy_bytes) return bytes;
  std::copy_n(state->previous_lbrr, copy_bytes, output + bytes);
  return bytes + copy_bytes;
}

// Keeps the copy of a complete packet for the next one.
void KeepLbrr(SilkEncoderBase* state) {
  // Cleared first, so that each early return leaves no copy rather than one of an older packet.
  state->previous_lbrr_bytes = 0;
  if (!state->lbrr_enabled || state->speech_activity_Q8 <= kWorthACopyAbove) return;
  SilkRangeCoder* const rc = &state->lbrr_range_coder;
  int32_t bytes = 0;
  SilkRc_Length(rc, &bytes);
  if (rc->error != 0 || bytes > kSilkMaxPayload) return;
  SilkRc_EncFinish(rc);
  std::copy_n(rc->buffer, bytes, state->previous_lbrr);
  state->previous_lbrr_bytes = bytes;
}

}  // namespace

bool SilkEnc_UpdateDtx(SilkEncoderBase* state) {
  if (state->speech_activity_Q8 > kClearSpeechAbove) {
    state->detector.active_speech_ms = AddSaturated(state->detector.active_speech_ms, 20);
  }
  state->vad_flag = state->speech_activity_Q8 > kSilenceUpTo;
  state->no_speech_frames = state->vad_flag ? 0 : state->no_speech_frames + 1;
  // Counts 6 to 25 are in DTX. At 26 the count falls back to 5, which takes this one frame out of
  // DTX, and the next frame enters it again.
  const bool refresh = state->no_speech_frames > kFramesBeforeDtx + kLongestDtxFrames;
  if (refresh) state->no_speech_frames = kFramesBeforeDtx;
  state->in_dtx = state->no_speech_frames > kFramesBeforeDtx;
  return refresh;
}

void SilkEnc_DescribeFrame(const SilkEncoderBase& state, const SilkFrameIndices& indices,
                           SilkNsqParameters* parameters) {
  parameters->frame_length = state.frame_length;
  parameters->subframe_length = state.subframe_length;
  parameters->lpc_order = state.lpc_order;
  parameters->shaping_order = state.shaping_order;
  parameters->warping_Q16 = state.warping_Q16;
  parameters->delayed_decision_states = state.delayed_decision_states;
  parameters->signal_type = indices.signal_type;
  parameters->offset_type = indices.offset_type;
  parameters->nlsf_interpolation = indices.nlsf_interpolation;
  std::copy_n(indices.pitch_lags, 4, parameters->pitch_lags);
}

// True means the copy gets pulses of its own and the caller must quantize it with gains_Q16.
// Otherwise its pulses are all 0 and only parameters are sent.
bool SilkEnc_BeginLbrr(SilkEncoderBase* state, SilkFrameIndices* indices, int32_t gains_Q16[4]) {
  if (state->complexity == 0 || state->target_rate <= LbrrPulseThreshold(state->fs_kHz)) {
    std::fill_n(state->lbrr_pulses, state->frame_length, int8_t{0});
    indices->ltp_scale_index = 0;
    return false;
  }
  const bool first = state->frames_in_packet == 0;
  if (first) {
    // Takes the quantizer state as it is before the packet's first frame, so this must run before
    // that frame is quantized. Later frames go on from the copy's own state.
    state->lbrr_nsq = state->nsq;
    state->lbrr_last_gain_index = state->last_gain_index;
    // Only the first index of a packet is raised. Later frames are dequantized relative to the
    // last gain of the copy and so follow it.
    indices->gain_indices[0] =
        std::clamp(indices->gain_indices[0] + state->lbrr_gain_increase, 0, 63);
  }
  GainsDequant(gains_Q16, indices->gain_indices, &state->lbrr_last_gain_index, !first);
  return true;
}

// Has to run before SilkEnc_WriteFrame() for the same frame, which moves frames_in_packet on.
void SilkEnc_WriteLbrr(SilkEncoderBase* state, const SilkFrameIndices& indices) {
  SilkRangeCoder* const rc = &state->lbrr_range_coder;
  if (state->frames_in_packet == 0) SilkRc_EncInit(rc);
  const int32_t type_offset = state->previous_type_offset;  // the packet itself goes on from it
  SilkEnc_EncodeParameters(state, indices, rc, state->lbrr_pulses);
  state->previous_type_offset = type_offset;
  SilkRc_Encode(rc, IsLastFrame(*state) ? kLastFrame : kMoreFrames, kSilkTerminationCdf);
}

int SilkEnc_WriteFrame(SilkEncoderBase* state, const SilkFrameIndices& indices, uint8_t* output,
                       int32_t* byte_count, int32_t* primary_bytes) {
  SilkRangeCoder* const rc = &state->range_coder;
  if (state->frames_in_packet == 0) {
    SilkRc_EncInit(rc);
    state->packet_bytes = 0;
  }
  SilkEnc_EncodeParameters(state, indices, rc, state->pulses);
  const bool last = IsLastFrame(*state);
  int terminator = kMoreFrames;
  if (last) terminator = state->previous_lbrr_bytes > 0 ? kPreviousPacketFollows : kLastFrame;
  SilkRc_Encode(rc, terminator, kSilkTerminationCdf);
  int32_t bytes = 0;
  SilkRc_Length(rc, &bytes);

  // On entry byte_count is the room in `output`; on return it is 0 unless this frame completed a
  // packet.
  const int32_t budget = *byte_count;
  *byte_count = 0;
  int status = kSilkEncOk;
  if (rc->error != 0 || bytes > kSilkMaxPayload) {
    status = kSilkEncRangeCoderOverflow;
  } else if (last && bytes > budget) {
    status = kSilkEncBudgetTooSmall;
  } else if (last) {
    if (primary_bytes != nullptr) *primary_bytes = bytes;
    bytes = FinishPacket(state, bytes, budget, output);
    *byte_count = bytes;
    // Must follow FinishPacket(), which still needs the older copy that this overwrites.
    KeepLbrr(state);
  }
  if (status != kSilkEncOk) bytes = 0;
  // An error drops the whole packet, and the next frame begins a new one.
  state->frames_in_packet = last || status != kSilkEncOk ? 0 : state->frames_in_packet + 1;
  // The length counts the packet so far, so the difference is this frame's share. If a packet of
  // 70 bytes is dropped the result is -70, which takes them back from the caller's account.
  state->frame_bytes = bytes - state->packet_bytes;
  state->packet_bytes = bytes;

  state->previous_signal_type = indices.signal_type;
  state->previous_lag = indices.pitch_lags[3];
  state->first_frame_after_reset = 0;
  state->input_fill = 0;
  // Lets the next call choose a rate and apply new settings.
  state->settings_applied = 0;
  return status;
}

}  // namespace OrvanRTC
