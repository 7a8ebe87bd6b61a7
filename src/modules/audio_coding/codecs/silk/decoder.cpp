/*
 * Drives the decoding of a packet frame by frame and delivers each frame at the caller's rate.
 * SilkDec_Decode starts a packet or continues the one in progress, has DecodeFrame make 20 ms at
 * the internal rate, and then copies or resamples them. DecodeFrame either reads parameters and
 * synthesizes, or conceals, and sends both results through the same finishing steps. The state
 * carries the range coder, filter histories and packet counters between calls, so SilkDec_Init
 * must come first and the frames must be decoded in order.
 */
#include "modules/audio_coding/codecs/silk/decoder.h"

#include <algorithm>

#include "modules/audio_coding/codecs/silk/concealment.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"

namespace OrvanRTC {
namespace {

constexpr int kMinApiHz = 8000;
constexpr int kMaxApiHz = 48000;
constexpr int kMaxPacketsWithoutRedundancy = 10;
// The coefficients add up to zero, so a constant offset in the signal is removed.
constexpr int16_t kHighPassMa_Q13[3] = {8000, -16000, 8000};

struct HighPassRow {
  int fs_kHz;
  int16_t ar_Q13[2];
};
constexpr HighPassRow kHighPassAr[] = {
    {8, {-15885, 7710}}, {12, {-16043, 7859}}, {16, {-16127, 7940}}, {24, {-16220, 8030}}};

int DecodeFrame(SilkDecoderState* state, int16_t* out, const uint8_t* payload, int length,
                bool lost) {
  const int old_fs_kHz = state->fs_kHz;
  int status = kSilkDecOk;
  SilkFrameParams params = {};
  if (!lost) {
    SilkRangeCoder& rc = state->range_coder;
    // Later frames of a packet go on reading where the previous one stopped.
    if (state->frames_decoded == 0) SilkRc_DecInit(&rc, payload, length);
    int32_t pulses[kSilkMaxFrame];
    SilkDecodeParams(state, &params, pulses);
    if (rc.error != 0) {
      status = rc.error == kSilkRcPayloadTooLarge ? kSilkDecPayloadTooLarge : kSilkDecPayloadError;
      // The caller's own lost flag stays false after a payload error, so zero bytes left is what
      // makes SilkDec_Decode end the packet.
      state->bytes_left = 0;
      // The failed frame may already have switched the rate. Concealment has to run at the old
      // one.
      SilkDecoderSetRate(state, old_fs_kHz);
      lost = true;
    } else {
      ++state->frames_decoded;
      SilkDecodeCore(state, params, out, pulses);
      SilkConceal(state, &params, out, state->frame_length, false);
      // Cleared only now because SilkDecodeParams and SilkDecodeCore treat the first good frame
      // after a loss differently.
      state->loss_count = 0;
      state->last_good_signal_type = params.signal_type;
      state->first_frame_after_reset = 0;
    }
  }
  // Read this late because decoding, or the return to the old rate, may have changed it.
  const int frame_length = state->frame_length;
  if (lost) SilkConceal(state, &params, out, frame_length, true);

  // The history is taken before the steps below alter the signal, since the next frame's long-term
  // prediction is rebuilt from it.
  std::copy_n(out, frame_length, state->output);
  SilkConcealGlue(state, out, frame_length);
  SilkComfortNoise(state, params, out, frame_length);
  Silk_Biquad(out, kHighPassMa_Q13, state->high_pass_ar_Q13, state->high_pass, out, frame_length);
  state->previous_pitch_lag = params.pitch_lags[3];
  return status;
}

// Updates the redundancy offset only if the last frame's vad_flag is 1. Termination 2 or 3 sets it
// to 1 or 2; with termination 0 it lasts ten packets and is cleared by the eleventh. Termination 1
// leaves it alone.
void EndPacket(SilkDecoderState* state) {
  state->more_frames = 0;
  state->frames_in_packet = state->frames_decoded;
  if (state->vad_flag != 1) return;
  if (state->termination == 0) {
    if (++state->packets_without_redundancy > kMaxPacketsWithoutRedundancy) {
      state->redundancy_offset = 0;
    }
  } else if (state->termination == 2 || state->termination == 3) {
    state->redundancy_offset = state->termination - 1;
    state->packets_without_redundancy = 0;
  }
}

}  // namespace

int SilkDec_Init(SilkDecoderState* state) {
  *state = {};
  // The zeroed fs_kHz differs from 24, so this call does the full setup instead of returning
  // early.
  SilkDecoderSetRate(state, 24);
  state->first_frame_after_reset = 1;
  // SilkDecodeCore divides by this value, so it must not stay zero.
  state->previous_inverse_gain_Q16 = 65536;
  SilkComfortNoiseReset(state);
  SilkConcealReset(state);
  return 0;
}

void SilkDecoderSetRate(SilkDecoderState* state, int fs_kHz) {
  if (state->fs_kHz == fs_kHz) return;
  state->fs_kHz = fs_kHz;
  state->frame_length = 20 * fs_kHz;
  state->subframe_length = 5 * fs_kHz;
  state->lpc_order = fs_kHz == 8 ? 10 : 16;
  for (int type = 0; type < 2; ++type) {
    state->nlsf_codebooks[type] = GetSilkNlsfCodebook(kSilkTables, state->lpc_order, type);
  }
  // Samples and coefficients from the old rate do not fit the new one. Only the carried-over part
  // of lpc_Q14 needs clearing, as synthesis overwrites the rest.
  std::fill_n(state->lpc_Q14, kSilkMaxOrder, 0);
  std::fill_n(state->output, kSilkMaxFrame, int16_t{0});
  std::fill_n(state->previous_nlsf_Q15, kSilkMaxOrder, 0);
  state->previous_pitch_lag = 100;
  state->last_gain_index = 1;
  state->last_good_signal_type = kSilkVoiced;
  state->first_frame_after_reset = 1;
  for (const HighPassRow& row : kHighPassAr) {
    if (row.fs_kHz == fs_kHz) std::copy_n(row.ar_Q13, 2, state->high_pass_ar_Q13);
  }
}

int SilkDec_Decode(SilkDecoderState* state, SilkDecoderControl* control, bool lost,
                   const uint8_t* payload, int length, int16_t* output, int16_t* sample_count) {
  int status = kSilkDecOk;
  if (state->more_frames == 0) {
    state->frames_decoded = 0;
    // Checked on the first frame only, since later frames do not read the payload argument. An
    // oversized packet is concealed like a lost one but keeps its own status.
    if (!lost && (length < 0 || length > kSilkMaxPayload)) {
      lost = true;
      status = kSilkDecPayloadTooLarge;
    }
  }

  const int old_fs_kHz = state->fs_kHz;
  int16_t frame[kSilkMaxFrame];
  status += DecodeFrame(state, frame, payload, length, lost);
  if (!lost) {
    if (state->bytes_left > 0 && state->termination == 1 &&
        state->frames_decoded < kSilkMaxFramesPerPacket) {
      state->more_frames = 1;
    } else {
      EndPacket(state);
    }
  }

  const int api_Hz = control->api_Hz;
  if (api_Hz > kMaxApiHz || api_Hz < kMinApiHz) return kSilkDecIllegalApiRate;
  const int internal_Hz = state->fs_kHz * 1000;
  if (internal_Hz == api_Hz) {
    std::copy_n(frame, state->frame_length, output);
  } else {
    // A change of either rate needs a new resampler; otherwise its state must be kept for the
    // frames to join. previous_api_Hz is 0 after SilkDec_Init, so the first call that resamples
    // also sets it up.
    if (old_fs_kHz != state->fs_kHz || state->previous_api_Hz != api_Hz) {
      status += SilkResamplerInit(&state->resampler, internal_Hz, api_Hz);
    }
    status += SilkResample(&state->resampler, output, frame, state->frame_length);
  }
  *sample_count = static_cast<int16_t>(state->frame_length * api_Hz / internal_Hz);

  state->previous_api_Hz = api_Hz;
  // 20 ms at the caller's rate, such as 960 samples at 48000 Hz.
  control->frame_size = api_Hz / 50;
  control->frames_per_packet = state->frames_in_packet;
  control->more_frames = state->more_frames;
  control->redundancy_offset = state->redundancy_offset;
  return status;
}

}  // namespace OrvanRTC
