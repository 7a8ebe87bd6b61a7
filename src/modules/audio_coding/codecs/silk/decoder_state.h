// The state of a SILK decoder and the parameters of one frame.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_DECODER_STATE_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_DECODER_STATE_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/range_coder.h"
#include "modules/audio_coding/codecs/silk/resampler.h"
#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {

inline constexpr int kSilkMaxFramesPerPacket = 5;

struct SilkFrameParams {
  int32_t pitch_lags[4];
  int32_t gains_Q16[4];
  int32_t seed;
  int16_t lpc_Q12[2][kSilkMaxOrder];  // first and second half of the frame
  int16_t ltp_Q14[4][5];
  int32_t ltp_scale_Q14;
  int32_t periodicity_index;
  int32_t rate_level;
  int32_t offset_type;
  int32_t signal_type;
  int32_t nlsf_interpolation;  // 0 to 4; 4 is none
};

struct SilkConcealState {
  int32_t pitch_lag_Q8;
  int16_t ltp_Q14[5];
  int16_t previous_lpc_Q12[kSilkMaxOrder];  // widened by every concealed frame
  int32_t last_frame_lost;
  int32_t seed;
  int16_t random_scale_Q14;
  int32_t energy;  // of the last concealed frame, energy << energy_shift
  int energy_shift;
  int16_t previous_ltp_scale_Q14;
  int32_t previous_gains_Q16[4];
  int32_t fs_kHz;  // the rate that this state is for
};

struct SilkComfortNoiseState {
  int32_t excitation_Q10[kSilkMaxFrame];
  int32_t smoothed_nlsf_Q15[kSilkMaxOrder];
  int32_t synthesis[kSilkMaxOrder];  // newest last
  int32_t smoothed_gain_Q16;
  int32_t seed;
  int32_t fs_kHz;
};

struct SilkDecoderState {
  SilkRangeCoder range_coder;
  int32_t previous_inverse_gain_Q16;
  int32_t previous_pitch_lag;
  int32_t last_gain_index;
  int32_t type_offset;  // of the last frame
  int32_t high_pass[2];
  int16_t high_pass_ar_Q13[2];
  int32_t fs_kHz;
  int32_t previous_api_Hz;
  int32_t frame_length;
  int32_t subframe_length;
  int32_t lpc_order;
  int32_t previous_nlsf_Q15[kSilkMaxOrder];
  int32_t first_frame_after_reset;

  int32_t bytes_left;  // in the current packet
  int32_t frames_decoded;
  int32_t frames_in_packet;  // of the last complete packet
  int32_t more_frames;
  int32_t termination;

  SilkResamplerState resampler;
  SilkNlsfCodebook nlsf_codebooks[2];  // by signal type

  int32_t vad_flag;
  int32_t packets_without_redundancy;
  int32_t redundancy_offset;

  int32_t loss_count;  // consecutive concealed frames
  int32_t last_good_signal_type;
  SilkConcealState conceal;
  SilkComfortNoiseState comfort_noise;

  int32_t ltp_Q16[2 * kSilkMaxFrame];
  int32_t lpc_Q14[kSilkMaxSubframe + kSilkMaxOrder];  // the first 16 carry over
  int32_t excitation_Q10[kSilkMaxFrame];              // of the last good frame
  int16_t output[2 * kSilkMaxFrame];  // the previous frame, then the one being built
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_DECODER_STATE_H_
