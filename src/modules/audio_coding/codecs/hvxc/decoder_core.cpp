/*
 * Turns one coded frame into however many output frames the speed asks for. Each call decodes the
 * new parameters first, then steps a fractional output position across the span between the older
 * and newer set, synthesising one frame per step. The position carries over between calls.
 */
#include "modules/audio_coding/codecs/hvxc/decoder_core.h"

#include <new>

#include "modules/audio_coding/codecs/hvxc/reports.h"

namespace OrvanRTC {
namespace {

bool DrawBadFrame(HvxcDecoderState* state) {
  // Unsigned arithmetic wraps by definition. From the initial state 1 the first quotient is about
  // 0.757; a share of 0 never marks a frame as bad.
  state->error_test_state = state->error_test_state * 196314165u + 907633515u;
  const int32_t draw = static_cast<int32_t>(state->error_test_state) >> 16;
  return (draw + 32768) / 65535.0 < state->error_test_share / 100.0;
}

}  // namespace

HvxcDecoderState* hvxc_decode_init(int32_t error_test_share) {
  HvxcDecoderState* state = new (std::nothrow) HvxcDecoderState{};
  if (!state) {
    HvxcReportError(1, "hvxc_decode_init: memory allocation error");
    return nullptr;
  }
  state->error_test_share = error_test_share;
  state->error_test_state = 1;
  HvxcRandomSeed(&state->random, 0, 0);
  InitParameterDecoder(&state->parameters);
  return state;
}

int32_t hvxc_decode_frame(HvxcDecoderState* state, const uint8_t* frame, float speed,
                          float pitch_factor, int32_t rate_mode, int16_t* output) {
  const bool bad_frame = DrawBadFrame(state);
  HvxcParameterDecoder* decoded = &state->parameters;
  DecodeParameters(frame, rate_mode, 1 / pitch_factor, bad_frame, decoded);

  int32_t samples = 0;
  // At speed 0.5, a start at -0.5 gives frames at -0.5 and 0, then leaves 0.5, stored as -0.5. At
  // speed 2 every second call writes nothing.
  for (; state->output_position <= 0; state->output_position += speed) {
    const float position = static_cast<float>(state->output_position + 1);
    HvxcOutputParameters parameters;
    SelectParameters(decoded->older, decoded->newer, position, rate_mode, &state->random,
                     &parameters);
    SynthesiseFrame(parameters, rate_mode, &state->random, &state->output, output + samples);
    samples += kHvxcFrameSamples;
  }
  state->output_position -= 1;
  return samples;
}

}  // namespace OrvanRTC
