// What the encoder's tests share: a minute of speech, an encoder and a decoder with their settings.
#ifndef TESTS_MODULES_AUDIO_CODING_CODECS_SILK_ENCODER_FIXTURE_H_
#define TESTS_MODULES_AUDIO_CODING_CODECS_SILK_ENCODER_FIXTURE_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/audio_coding/codecs/silk/decoder.h"
#include "modules/audio_coding/codecs/silk/silk_encoder.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {

// Loaded on first use and then shared by all tests of the program, hence the constant reference.
inline const std::vector<int16_t>& Minute() {
  static const std::vector<int16_t> speech = RecordedSpeech("fr", 60);
  return speech;
}

// Bundles an encoder state with its settings. Tests may change control and budget between calls,
// since both are passed anew each time.
struct Encoder {
  explicit Encoder(int api_Hz = 16000, int bit_rate = 16000) {
    SilkEnc_Init(state.get(), &control);
    // SilkEnc_Init fills control too, so the settings have to be assigned after it. They go by
    // position: 20 ms packets are api_Hz / 50 samples.
    control = {api_Hz, api_Hz, api_Hz / 50, bit_rate, 0, 2, 0, 0};
  }

  // Returns the payload, empty when no packet was completed.
  std::vector<uint8_t> Encode(const int16_t* input, int samples) {
    std::vector<uint8_t> payload(2048);
    // This goes in as the room available and comes out as the size used, so it must be set again
    // before each call.
    bytes = budget;
    status = SilkEnc_Encode(state.get(), control, input, samples, payload.data(), &bytes,
                            &primary_bytes);
    payload.resize(status == kSilkEncOk ? bytes : 0);
    return payload;
  }

  std::unique_ptr<SilkEncoderState> state = std::make_unique<SilkEncoderState>();
  SilkEncoderControl control;
  int32_t budget = 2048;
  int32_t bytes = 0;
  int32_t primary_bytes = 0;
  int status = 0;
};

struct Decoder {
  explicit Decoder(int api_Hz = 16000) {
    SilkDec_Init(state.get());
    control.api_Hz = api_Hz;
  }

  // One frame.
  std::vector<int16_t> Decode(const std::vector<uint8_t>& payload) {
    // Enough for 20 ms at 48 kHz.
    std::vector<int16_t> output(960);
    int16_t samples = 0;
    // The payload is always passed as received; a failure shows in status, which keeps the result
    // of the last call.
    status = SilkDec_Decode(state.get(), &control, false, payload.data(),
                            static_cast<int>(payload.size()), output.data(), &samples);
    output.resize(samples);
    return output;
  }

  std::unique_ptr<SilkDecoderState> state = std::make_unique<SilkDecoderState>();
  SilkDecoderControl control{};
  int status = 0;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_AUDIO_CODING_CODECS_SILK_ENCODER_FIXTURE_H_
