#include "g7221c/g7221c.h"

#include <algorithm>
#include <new>

#include "g7221c/core_codec.h"
#include "g7221c/transform.h"

namespace OrvanRTC {

static_assert(kG7221CFrameSamples == kFrameSize && kG7221CMaxFrameBytes == 2 * kMaxWords);

struct G7221CEncoderInstance {
  int words_per_frame = 0;  // 0 until the first init
  int num_samples = 0;      // collected for the current frame
  int16_t input[kFrameSize] = {};
  int16_t history[kFrameSize] = {};  // the previous frame's input
};

struct G7221CDecoderInstance {
  int words_per_frame = 0;  // 0 until the first init
  G7221CNoise noise;
  G7221CSpectrum last_good;
  int16_t overlap[kFrameSize / 2] = {};
};

namespace {

// -1 for a rate that the codec does not have.
int WordsPerFrame(int32_t bit_rate) {
  return bit_rate == 24000 || bit_rate == 32000 || bit_rate == 48000 ? bit_rate / 800 : -1;
}

}  // namespace

int G7221C_CreateEncoder(G7221CEncoderInstance** encoder) {
  *encoder = new (std::nothrow) G7221CEncoderInstance;
  return *encoder != nullptr ? 0 : -1;
}

int G7221C_EncoderInit(G7221CEncoderInstance* encoder, int32_t bit_rate) {
  const int words = WordsPerFrame(bit_rate);
  if (words < 0) return -1;
  *encoder = {};
  encoder->words_per_frame = words;
  return 0;
}

int G7221C_Encode(G7221CEncoderInstance* encoder, const int16_t* samples, int count,
                  uint8_t* output) {
  if (encoder->words_per_frame == 0 || count < 0 || count > kFrameSize - encoder->num_samples) {
    return -1;
  }
  std::copy_n(samples, count, encoder->input + encoder->num_samples);
  encoder->num_samples += count;
  if (encoder->num_samples < kFrameSize) return 0;

  encoder->num_samples = 0;
  int16_t coefficients[kFrameSize];
  const int shift = G7221CMltAnalysis(encoder->input, encoder->history, coefficients);
  uint16_t words[kMaxWords];
  G7221CCoreEncode(16 * encoder->words_per_frame, coefficients, shift, words);
  for (int i = 0; i < encoder->words_per_frame; ++i) {
    output[2 * i] = static_cast<uint8_t>(words[i]);
    output[2 * i + 1] = static_cast<uint8_t>(words[i] >> 8);
  }
  return 2 * encoder->words_per_frame;
}

int G7221C_FreeEncoder(G7221CEncoderInstance* encoder) {
  delete encoder;
  return 0;
}

int G7221C_CreateDecoder(G7221CDecoderInstance** decoder) {
  *decoder = new (std::nothrow) G7221CDecoderInstance;
  return *decoder != nullptr ? 0 : -1;
}

int G7221C_DecoderInit(G7221CDecoderInstance* decoder, int32_t bit_rate) {
  const int words = WordsPerFrame(bit_rate);
  if (words < 0) return -1;
  *decoder = {};
  decoder->words_per_frame = words;
  return words;
}

int G7221C_Decode(G7221CDecoderInstance* decoder, const uint8_t* payload, int length,
                  int16_t* output) {
  const int count = decoder->words_per_frame;
  if (count == 0) return -1;
  uint16_t words[kMaxWords];
  int error = 0;
  if (length < 2 * count) {
    error = kFillingIsDamaged;
  } else {
    for (int i = 0; i < count; ++i) {
      words[i] = static_cast<uint16_t>(payload[2 * i] | payload[2 * i + 1] << 8);
    }
  }
  G7221CBitReader reader(words, 16 * count);
  G7221CSpectrum spectrum;
  G7221CCoreDecode(&reader, &decoder->noise, error, &decoder->last_good, &spectrum);
  G7221CMltSynthesis(spectrum.coefficients, spectrum.shift, decoder->overlap, output);
  for (int i = 0; i < kFrameSize; ++i) output[i] &= ~3;
  return kFrameSize;
}

int G7221C_FreeDecoder(G7221CDecoderInstance* decoder) {
  delete decoder;
  return 0;
}

}  // namespace OrvanRTC
