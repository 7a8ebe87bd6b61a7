/*
 * Checks settings and payloads before they reach the decoder core, and wraps the instance in the
 * cell that callers hold. Creation allocates the payload buffer only; the core comes with
 * initialisation, and decoding fails until then. A payload is copied into the bit buffer, read as
 * one frame of 5 or 10 bytes and handed to the core.
 */
#include "modules/audio_coding/codecs/hvxc/decoder_instance.h"

#include <algorithm>
#include <new>

#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "modules/audio_coding/codecs/hvxc/reports.h"

namespace OrvanRTC {
namespace {

// Sizes the allocated payload buffer and bounds the copy into it, so both must use this constant.
constexpr int32_t kMaxPayloadBytes = 60;

}  // namespace

int32_t DecHvxcInit(HvxcDecoderInstance* decoder, const HvxcDecoderConfig& config, uint8_t header) {
  // A 4000 header may be combined with a bit rate of 2000, which decodes only the first half of
  // each frame; a 2000 header does not allow 4000.
  const bool known_header = header == kHvxcHeader2000 || header == kHvxcHeader4000;
  const bool known_rate =
      config.bit_rate == 2000 || (config.bit_rate == 4000 && header == kHvxcHeader4000);
  if (!known_header || !known_rate || config.sample_rate != 8000 || config.delay_mode != 1) {
    return -1;
  }
  HvxcDecoderState* core = hvxc_decode_init(config.error_test_share);
  if (!core) return -1;
  // The old core goes only after the new one exists, so a failed allocation leaves the decoder
  // usable.
  delete decoder->core;
  decoder->core = core;
  decoder->rate_mode = header == kHvxcHeader4000 ? kHvxcRate4000 : kHvxcRate2000;
  decoder->bit_rate = config.bit_rate;
  return 0;
}

int32_t DecHvxcFrame(HvxcDecoderInstance* decoder, const uint8_t* payload, int32_t payload_bytes,
                     int16_t* output, int32_t* bits_consumed, int32_t* output_samples, float speed,
                     float pitch_factor) {
  if (!decoder->core || payload_bytes < 0 || payload_bytes > kMaxPayloadBytes) return -1;
  std::copy_n(payload, payload_bytes, BsBufferDataPtr(decoder->payload));
  BsBufferSetNumBit(decoder->payload, 8 * payload_bytes);

  // Written as a negation so that a NaN is replaced too. The lower bound keeps the output within 5
  // frames.
  if (!(speed >= kHvxcMinSpeed)) {
    HvxcReportWarning("DecHvxcFrame: speedFact below %f", static_cast<double>(kHvxcMinSpeed));
    speed = kHvxcMinSpeed;
  }

  BsStream stream = BsOpenBufferRead(decoder->payload);
  uint8_t frame[kHvxcMaxFrameBytes] = {};
  // The size follows the header, not the bit rate, so the position also passes the second half
  // when that half is not decoded.
  const int frame_bytes = decoder->rate_mode == kHvxcRate2000 ? 5 : 10;
  for (int i = 0; i < frame_bytes; ++i) {
    if (BsGetBitChar(&stream, &frame[i], 8) != kBsOk) {
      HvxcReportError(1, "DecHvxcFrame: error reading bit stream");
      return -1;
    }
  }
  // The first half of a 4000 bit/s frame is a 2000 bit/s frame.
  const int32_t rate_mode = decoder->bit_rate == 2000 ? kHvxcRate2000 : decoder->rate_mode;
  *output_samples = hvxc_decode_frame(decoder->core, frame, speed, pitch_factor, rate_mode, output);
  *bits_consumed = BsStreamPosition(&stream);
  // Whatever follows the first frame is not decoded later: the next call overwrites the buffer and
  // its length.
  BsClose(&stream, true);
  return 0;
}

void DecHvxcFree(HvxcDecoderInstance* decoder) {
  BsFreeBuffer(decoder->payload);
  delete decoder->core;
  // Cleared pointers make a second call harmless and let DecHvxcFrame refuse the instance.
  decoder->payload = nullptr;
  decoder->core = nullptr;
}

int32_t Hvxc_CreateDecoder(HvxcDecoderCell** cell) {
  *cell = nullptr;
  HvxcDecoderInstance* decoder = new (std::nothrow) HvxcDecoderInstance{};
  if (!decoder) return -1;
  decoder->payload = BsAllocBuffer(8 * kMaxPayloadBytes);
  if (decoder->payload) *cell = new (std::nothrow) HvxcDecoderCell{decoder};
  // Still null if either allocation failed, so one cleanup path serves both; DecHvxcFree accepts a
  // missing payload.
  if (*cell) return 0;
  DecHvxcFree(decoder);
  delete decoder;
  return -1;
}

int32_t Hvxc_DecoderInit(HvxcDecoderCell* cell, int32_t bit_rate) {
  if (!cell || !cell->instance) return -1;
  // Every rate other than 4000 selects 2000.
  const bool fast = bit_rate == 4000;
  const HvxcDecoderConfig config = {8000, fast ? 4000.0f : 2000.0f, 0, 1};
  return DecHvxcInit(cell->instance, config, fast ? kHvxcHeader4000 : kHvxcHeader2000);
}

int32_t Hvxc_Decode(HvxcDecoderCell* cell, const uint8_t* payload, int16_t payload_bytes,
                    int16_t* output, int16_t* speech_type) {
  if (!cell || !cell->instance) return -1;
  *speech_type = 0;
  int32_t bits = 0;
  int32_t samples = 0;
  const int32_t status =
      DecHvxcFrame(cell->instance, payload, payload_bytes, output, &bits, &samples, 1.0f, 1.0f);
  return status == 0 ? samples : -1;
}

// A null cell is accepted and also returns 0.
int32_t Hvxc_FreeDecoder(HvxcDecoderCell* cell) {
  if (cell && cell->instance) {
    DecHvxcFree(cell->instance);
    delete cell->instance;
  }
  delete cell;
  return 0;
}

}  // namespace OrvanRTC
