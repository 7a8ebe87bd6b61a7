// Writes the coded parameters of one 20 ms frame into a packet.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_FRAME_WRITER_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_FRAME_WRITER_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/range_coder.h"
#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {

// What the writer knows of the packet; each encoder's state starts with it.
struct SilkPacketContext {
  const SilkTables* tables;
  SilkNlsfCodebook nlsf_codebooks[2];  // of the current order, by signal type
  int32_t fs_kHz;                      // internal rate; 0 before the first control step
  int32_t frame_length;                // samples at fs_kHz
  int32_t frames_in_packet;            // coded so far
  int32_t previous_type_offset;
  int32_t vad_flag;  // of the current frame
};

// The coding indices of one frame; each encoder's frame control starts with them.
struct SilkFrameIndices {
  int32_t lag_index;
  int32_t contour_index;
  int32_t periodicity_index;
  int32_t ltp_indices[4];
  int32_t nlsf_indices[kSilkMaxNlsfStages];
  int32_t nlsf_interpolation;  // 0 to 4; 4 is none
  int32_t gain_indices[4];
  int32_t seed;
  int32_t ltp_scale_index;
  int32_t offset_type;
  int32_t signal_type;
  int32_t pitch_lags[4];
};

void SilkEnc_EncodeParameters(SilkPacketContext* context, const SilkFrameIndices& indices,
                              SilkRangeCoder* rc, const int8_t* pulses);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_FRAME_WRITER_H_
