// Packets built symbol by symbol, to bring the decoder into any state.
#ifndef TESTS_MODULES_AUDIO_CODING_CODECS_SILK_CRAFTED_PACKET_H_
#define TESTS_MODULES_AUDIO_CODING_CODECS_SILK_CRAFTED_PACKET_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/frame_writer.h"

namespace OrvanRTC {

// Describes one 20 ms frame by the symbols written for it, mostly table indices. The defaults make
// a voiced frame that ends its packet.
struct CraftedFrame {
  int signal_type = kSilkVoiced;
  int gain_index = 40;
  int lag_index = 40;
  int contour_index = 0;
  int periodicity = 2;
  int ltp_index = 20;
  int pulse = 1;  // of every fourth sample, with alternating sign
  int vad_flag = 1;
  // 1 announces a further frame; 2 and 3 announce redundancy at offsets 1 and 2.
  int termination = 0;
};

// Writes all frames through one range coder with the encoder's own frame writer. Nothing checks
// that the frames agree with each other, so a last frame with termination 1 gives a packet that
// promises more than it holds.
inline std::vector<uint8_t> CraftPacket(int fs_kHz, const std::vector<CraftedFrame>& frames) {
  SilkPacketContext context = {};
  context.tables = &kSilkTables;
  context.fs_kHz = fs_kHz;
  context.frame_length = 20 * fs_kHz;
  for (int type = 0; type < 2; ++type) {
    context.nlsf_codebooks[type] = GetSilkNlsfCodebook(kSilkTables, fs_kHz == 8 ? 10 : 16, type);
  }
  const auto rc = std::make_unique<SilkRangeCoder>();
  SilkRc_EncInit(rc.get());
  for (const CraftedFrame& frame : frames) {
    SilkFrameIndices indices = {};
    indices.signal_type = frame.signal_type;
    // Only the first subframe of a packet has an absolute gain index; the later ones are coded as
    // a difference.
    indices.gain_indices[0] = context.frames_in_packet == 0 ? frame.gain_index : 4;
    for (int k = 1; k < 4; ++k) indices.gain_indices[k] = 4;
    indices.nlsf_interpolation = 4;
    indices.lag_index = frame.lag_index;
    indices.contour_index = frame.contour_index;
    indices.periodicity_index = frame.periodicity;
    for (int32_t& index : indices.ltp_indices) index = frame.ltp_index;
    context.vad_flag = frame.vad_flag;
    std::vector<int8_t> pulses(context.frame_length);
    for (size_t i = 0; i < pulses.size(); i += 4) {
      pulses[i] = static_cast<int8_t>(i % 8 == 0 ? frame.pulse : -frame.pulse);
    }
    SilkEnc_EncodeParameters(&context, indices, rc.get(), pulses.data());
    SilkRc_Encode(rc.get(), frame.termination, kSilkTerminationCdf);
    // The frame writer and the gain choice above depend on this count, so it must advance after
    // each frame.
    ++context.frames_in_packet;
  }
  int32_t bytes = 0;
  // The length is asked before the coder is finished, and that many bytes are copied out, as the
  // coder itself is freed on return.
  SilkRc_Length(rc.get(), &bytes);
  SilkRc_EncFinish(rc.get());
  return {rc->buffer, rc->buffer + bytes};
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_AUDIO_CODING_CODECS_SILK_CRAFTED_PACKET_H_
