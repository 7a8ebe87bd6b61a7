// The encoding half of zelk.h.
#include <speex/speex_bits.h>

#include <algorithm>
#include <cstdio>
#include <new>

#include "modules/audio_coding/codecs/zelk/core_encoder.h"
#include "modules/audio_coding/codecs/zelk/high_band.h"
#include "modules/audio_coding/codecs/zelk/zelk.h"

namespace OrvanRTC {

struct ZelkEncoderInstance {
  ZelkCoreEncoderState core;
  ZelkEncoderControl control;
  ZelkHighBandEncoder high_band;
};

namespace {

// What the tails cost at 50 frames of 20 ms a second; creation takes this off the total rate.
constexpr int32_t kHighBandBitRate = 8 * kZelkTailBytes * 50;
constexpr int kPacketMs = 20;
constexpr int32_t kMaxInternalHz = 24000;

}  // namespace

int Zelk_CreateEncoder(ZelkEncoderInstance** encoder, int32_t api_Hz, int32_t bit_rate,
                       int32_t low_cpu) {
  // low_cpu picks coding mode 1 instead of 3, and DTX starts switched off.
  return Zelk_CreateEncoder(encoder, {low_cpu != 0 ? 1 : 3, bit_rate, api_Hz, 0});
}

int Zelk_CreateEncoder(ZelkEncoderInstance** encoder, const ZelkEncoderConfig& config) {
  *encoder = nullptr;
  if (config.coding_mode < 0 || config.coding_mode > 3) {
    std::puts("Error in setting coding mode! It must be 0, 1, 2 or 3.");
    return -1;
  }
  if (config.api_Hz != 16000 && config.api_Hz != 32000) return -1;
  *encoder = new (std::nothrow) ZelkEncoderInstance{};
  if (*encoder == nullptr) return -1;

  const int32_t core_Hz = config.api_Hz / 2;
  ZelkEncoderControl& control = (*encoder)->control;
  // Receives the control block too, so the settings from the configuration are written after it.
  ZelkEnc_Init(&(*encoder)->core, &control);
  control.api_Hz = core_Hz;
  control.max_internal_Hz = core_Hz;
  // With api_Hz at 16000 the core runs at 8000 Hz and a packet is 160 samples.
  control.packet_size = core_Hz * kPacketMs / 1000;
  control.bit_rate = std::max(config.bit_rate - kHighBandBitRate, 0);
  // Modes 0 and 1 both give complexity 0, mode 2 gives 1 and mode 3 gives 2. Modes 0 and 1 then
  // differ only in the warping.
  control.complexity = std::max(config.coding_mode - 1, 0);
  control.warping = config.coding_mode != 0;
  control.dtx = config.dtx != 0;
  (*encoder)->high_band.frame_length = ZelkFrameLength(config.api_Hz);
  return 0;
}

int Zelk_Encode(ZelkEncoderInstance* encoder, const int16_t* input, int32_t sample_count,
                int32_t max_bytes, uint8_t* output, int16_t* dtx_refresh) {
  *dtx_refresh = 0;
  if (encoder == nullptr || sample_count < encoder->high_band.frame_length) return -1;
  int16_t low[kZelkMaxBandFrame];
  ZelkSplitBands(&encoder->high_band, input, low);

  char buffer[2000];
  SpeexBits bits;
  speex_bits_init_buffer(&bits, buffer, sizeof(buffer));
  // Goes in as the room for the core's bytes and comes back as the number used. 0 means a pause,
  // which gets no high-band tail either.
  int32_t core_bytes = kZelkMaxCoreBytes;
  const int status =
      ZelkEnc_Encode(&encoder->core, encoder->control, low, encoder->high_band.frame_length / 2,
                     reinterpret_cast<uint8_t*>(buffer), &core_bytes, dtx_refresh);
  if (status != kSilkEncOk) return -1;
  if (core_bytes == 0) return 0;

  // The core filled the buffer without the Speex writer, so the writer is moved behind those bytes
  // by hand: 40 bytes make nbBits 320 and charPtr 40. The tail then starts on a byte boundary,
  // where the decoder expects it.
  bits.nbBits = 8 * core_bytes;
  bits.charPtr = core_bytes;
  // Speex ORs new bits into the current byte, so leftovers there would corrupt the tail.
  buffer[core_bytes] = 0;
  // Uses the excitation levels that the core has just set for this frame, so it cannot run
  // earlier.
  ZelkHighBandEncode(encoder->high_band, encoder->core.excitation_levels_Q15, &bits);
  // Checked before writing, since speex_bits_write would cut the payload at max_bytes instead of
  // failing.
  if (speex_bits_nbytes(&bits) > std::min(max_bytes, 2 * sample_count)) return -1;
  return speex_bits_write(&bits, reinterpret_cast<char*>(output), max_bytes);
}

int Zelk_SetDtx(ZelkEncoderInstance* encoder, int32_t enable) {
  return Zelk_EncoderControl(encoder, kZelkSetDtx, enable);
}

int Zelk_EncoderControl(ZelkEncoderInstance* encoder, int32_t id, int32_t value) {
  if (encoder == nullptr) return -1;
  ZelkEncoderControl& control = encoder->control;
  const int32_t frame_length = encoder->high_band.frame_length;
  // For fixed settings: confirms the value in use and stores nothing.
  const auto accept_only = [value](int32_t expected) { return value == expected ? 0 : -1; };
  switch (id) {
    case kZelkSetCoreApiRate:
      control.api_Hz = value;
      return 0;
    case kZelkSetMaxInternalRate:
      // 0 is resolved at once from the current api_Hz; a later change of that rate does not update
      // the result.
      control.max_internal_Hz = value != 0 ? value : std::min(control.api_Hz, kMaxInternalHz);
      return 0;
    case kZelkSetPacketMs:
      // With longer packets the receiver would lose all frames but the first.
      return accept_only(kPacketMs);
    case kZelkSetLossPercent:
      control.loss_percent = value;
      return 0;
    case kZelkSetInbandFec:
      control.inband_fec = value;
      return 0;
    case kZelkSetDtx:
      control.dtx = value;
      return 0;
    case kZelkSetComplexity:
      control.complexity = value;
      return 0;
    case kZelkSetCoreBitRate:
      // This is the rate of the core alone: unlike at creation, nothing is taken off for the high
      // band.
      control.bit_rate = std::max(value, 0);
      return 0;
    case kZelkSetWarping:
      control.warping = value;
      return 0;
    case kZelkSetFirstFrame:
      return 0;  // no output depends on it
    case kZelkSetEnvelopeOrder:
      return accept_only(kZelkEnvelopeOrder);
    case kZelkSetFrameLength:
      return accept_only(frame_length);
    case kZelkSetBandLength:
      return accept_only(frame_length / 2);
    case kZelkSetSubframeLength:
      // A quarter of the band length: a frame of 320 samples has bands of 160 and subframes of 40.
      return accept_only(frame_length / 8);
    default:
      return -1;
  }
}

int Zelk_FreeEncoder(ZelkEncoderInstance* encoder) {
  delete encoder;
  return 0;
}

}  // namespace OrvanRTC
