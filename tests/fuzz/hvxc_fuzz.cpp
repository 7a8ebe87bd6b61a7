// Random payloads for the decoders of TALV. Any bits of the right number are a frame.
#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <vector>

#include "fuzz_setting.h"
#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/codecs/hvxc/frame_format.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "modules/audio_coding/codecs/hvxc/reports.h"

namespace OrvanRTC {
namespace {

// The energy of a steady vowel, once the frames before it are forgotten.
double VowelEnergy(AudioDecoder* decoder, int frame_bytes) {
  HvxcFrameIndices vowel = {};
  vowel.vuv = 3;
  vowel.pitch = 44;
  vowel.envelope_gain = 2;
  uint8_t payload[kHvxcMaxFrameBytes];
  // A size of 5 bytes selects the lower rate and any other size the higher one, so the caller has
  // to pass the frame size of the decoder's own rate.
  pack_bits_fixed(vowel, frame_bytes == 5 ? kHvxcRate2000 : kHvxcRate4000, payload);
  double sum = 0;
  for (int f = 0; f < 100; ++f) {
    int16_t output[kHvxcFrameSamples];
    AudioDecoder::SpeechType type;
    EXPECT_EQ(kHvxcFrameSamples, decoder->Decode(payload, frame_bytes, output, &type));
    // The first 50 frames just let the decoder settle; the sum covers the last 50.
    for (int16_t sample : output) sum += f < 50 ? 0 : sample * sample;
  }
  return sum;
}

// Two decoders are made for each rate. One gets the random payloads, the other stays untouched
// until both decode the same vowel at the end, which shows whether the random payloads left
// lasting damage in the state.
TEST(HvxcFuzz, SurvivesAnyPayloadAndPlaysOn) {
  HvxcSetTextSink([](HvxcStream, const char*) {});
  const uint64_t rounds = FuzzSetting("FUZZ_PAYLOADS", 20000);
  for (int codec_type : {kDecoderTALV2k, kDecoderTALV4k}) {
    const int frame_bytes = codec_type == kDecoderTALV2k ? 5 : 10;
    const std::unique_ptr<AudioDecoder> decoder = CreateAudioDecoder(codec_type);
    const std::unique_ptr<AudioDecoder> untouched = CreateAudioDecoder(codec_type);
    ASSERT_EQ(0, decoder->Init());
    ASSERT_EQ(0, untouched->Init());
    // Seeded anew for each codec type, so both start from the same random sequence.
    std::mt19937 random(static_cast<uint32_t>(FuzzSetting("FUZZ_SEED", 1)));
    for (uint64_t round = 0; round < rounds; ++round) {
      // Three payloads in four have exactly the frame size; the rest have 0 to 99 bytes and so
      // cover both sides of each limit.
      std::vector<uint8_t> payload(random() % 4 == 0 ? random() % 100 : frame_bytes);
      for (uint8_t& byte : payload) byte = static_cast<uint8_t>(random());
      const int size = static_cast<int>(payload.size());
      std::vector<int16_t> output(kHvxcFrameSamples);
      AudioDecoder::SpeechType type;
      // One call yields one frame, even if the payload holds more bytes than that. For 5-byte
      // frames, 4 bytes give -1, 5 and 60 give kHvxcFrameSamples, and 61 give -1.
      const int expected = size < frame_bytes || size > 60 ? -1 : kHvxcFrameSamples;
      const int repeats = random() % 100 == 0 ? 50 : 1;  // a filter may need long to break
      for (int i = 0; i < repeats; ++i) {
        ASSERT_EQ(expected, decoder->Decode(payload.data(), size, output.data(), &type)) << round;
      }
    }
    if (frame_bytes == kHvxcMaxFrameBytes) {  // has been followed by silence for good
      const uint8_t payload[] = {0x83, 0x99, 0x40, 0x3c, 0x0f, 0xfb, 0, 0, 0, 0};
      for (int i = 0; i < 50; ++i) {
        int16_t output[kHvxcFrameSamples];
        AudioDecoder::SpeechType type;
        decoder->Decode(payload, frame_bytes, output, &type);
      }
    }
    const double energy = VowelEnergy(untouched.get(), frame_bytes);
    // Without this check two silent decoders would pass the next line, with a difference and a
    // tolerance of 0.
    EXPECT_GT(energy, 0);
    EXPECT_NEAR(energy, VowelEnergy(decoder.get(), frame_bytes), 0.05 * energy);
  }
  HvxcSetTextSink(nullptr);
}

}  // namespace
}  // namespace OrvanRTC
