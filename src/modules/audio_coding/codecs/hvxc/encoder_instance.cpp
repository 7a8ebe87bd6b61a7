/*
 * Checks the encoder's settings and buffers, and wraps the instance in the cell that callers hold.
 * Creation makes no core; initialisation does, and encoding is refused before that. Each encoding
 * call then turns one frame of samples into indices and packs them into a fixed number of bytes
 * for the chosen rate.
 */
#include "modules/audio_coding/codecs/hvxc/encoder_instance.h"

#include <new>

#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "modules/audio_coding/codecs/hvxc/reports.h"

namespace OrvanRTC {
namespace {

// An rms near that of the weakest excitation the codebooks have. Formants so sharp that they leave
// less would come back far too loud: the hum that ends a quiet word, the last bit of a silence. The
// codebooks were trained without it.
constexpr float kLeastNoise = 10;

// A frame lasts 20 ms, so 2000 bit/s gives 40 bits or 5 bytes, and 4000 bit/s gives 80 bits or 10
// bytes.
int32_t FrameBytes(int32_t rate_mode) { return rate_mode == kHvxcRate2000 ? 5 : 10; }

}  // namespace

int32_t EncHvxcInit(HvxcEncoderInstance* encoder, const HvxcEncoderConfig& config,
                    uint8_t* header) {
  if (config.sample_rate != 8000 || (config.bit_rate != 2000 && config.bit_rate != 4000) ||
      config.layered || config.extension || config.variable_rate || config.delay_mode != 1) {
    return -1;
  }
  // A repeated initialisation reuses the core, and HvxcInit then resets all its history.
  if (!encoder->core) encoder->core = new (std::nothrow) HvxcEncoderCore;
  if (!encoder->core) {
    HvxcReportError(1, "\n Memory allocation error in HvxcInit\n");
    return -1;
  }
  HvxcInit(kHvxcTables, encoder->core);
  // Has to follow HvxcInit, which clears the whole core.
  encoder->core->lpc_lsp.noise = kLeastNoise;
  encoder->rate_mode = config.bit_rate == 4000 ? kHvxcRate4000 : kHvxcRate2000;
  *header = static_cast<uint8_t>(*header | encoder->rate_mode << 5);
  return 0;
}

// The core must exist and the output must have room for FrameBytes; Hvxc_Encode checks both.
int32_t EncHvxcRunFrame(HvxcEncoderInstance* encoder, const int16_t* samples, uint8_t* output) {
  HvxcFrameIndices indices;
  hvxc_encode_frame(samples, encoder->rate_mode == kHvxcRate4000, encoder->core, &indices);
  pack_bits_fixed(indices, encoder->rate_mode, output);
  return FrameBytes(encoder->rate_mode);
}

void EncHvxcRelease(HvxcEncoderInstance* encoder) {
  delete encoder->core;
  encoder->core = nullptr;
}

int32_t Hvxc_CreateEncoder(HvxcEncoderCell** cell) {
  *cell = nullptr;
  HvxcEncoderInstance* encoder = new (std::nothrow) HvxcEncoderInstance{};
  if (!encoder) return -1;
  *cell = new (std::nothrow) HvxcEncoderCell{encoder};
  if (*cell) return 0;
  // The instance has no core yet, so nothing else needs releasing.
  delete encoder;
  return -1;
}

int32_t Hvxc_EncoderInit(HvxcEncoderCell* cell, int32_t bit_rate) {
  if (!cell || !cell->instance) return -1;
  const bool fast = bit_rate == 4000;
  const HvxcEncoderConfig config = {8000, fast ? 4000 : 2000, 0, 0, 1, 0};
  // The header ends with this call; callers of this function get only the status.
  uint8_t header = fast ? 0x20 : 0x00;
  return EncHvxcInit(cell->instance, config, &header);
}

int32_t Hvxc_Encode(HvxcEncoderCell* cell, const int16_t* input, int32_t input_samples,
                    int32_t capacity, uint8_t* output) {
  if (!cell || !cell->instance || !cell->instance->core) return -1;
  // A longer input is accepted, but its length is not passed on: one call encodes one frame, so
  // the caller has to advance the input itself.
  if (input_samples < kHvxcFrameSamples || capacity < FrameBytes(cell->instance->rate_mode)) {
    return -1;
  }
  return EncHvxcRunFrame(cell->instance, input, output);
}

// Accepts a null cell, and an instance that was never initialised.
int32_t Hvxc_FreeEncoder(HvxcEncoderCell* cell) {
  if (cell && cell->instance) {
    EncHvxcRelease(cell->instance);
    delete cell->instance;
  }
  delete cell;
  return 0;
}

}  // namespace OrvanRTC
