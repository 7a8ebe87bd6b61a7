// Telephone events from the payload to the tones.
#include <gtest/gtest.h>

#include "modules/audio_coding/jitter_buffer/audio_multi_vector.h"
#include "modules/audio_coding/jitter_buffer/dtmf_buffer.h"
#include "modules/audio_coding/jitter_buffer/dtmf_tone_generator.h"
#include "tests/modules/audio_coding/jitter_buffer/test_signals.h"

namespace OrvanRTC {
namespace {

DtmfEvent Event(uint32_t timestamp, int number, int duration, bool end_bit) {
  return {timestamp, number, 10, duration, end_bit};
}

TEST(DtmfBuffer, ParsesPayloads) {
  // 0xCA is 1100 1010: the end bit, a reserved bit and six bits of volume, 10. With the reserved
  // bit left in, the volume would be 74. The duration is 0x0140 = 320.
  const uint8_t payload[] = {11, 0xCA, 0x01, 0x40};
  DtmfEvent event;
  EXPECT_EQ(DtmfBuffer::ParseEvent(77, payload, 3, &event), DtmfBuffer::kPayloadTooShort);
  EXPECT_EQ(DtmfBuffer::ParseEvent(77, nullptr, 4, &event), DtmfBuffer::kInvalidPointer);
  ASSERT_EQ(DtmfBuffer::ParseEvent(77, payload, 4, &event), DtmfBuffer::kOK);
  EXPECT_EQ(event.event_no, 11);
  EXPECT_TRUE(event.end_bit);
  EXPECT_EQ(event.volume, 10);
  EXPECT_EQ(event.duration, 320);
  EXPECT_EQ(event.timestamp, 77u);

  DtmfBuffer buffer(8000);
  for (const DtmfEvent& bad : {DtmfEvent{0, 16, 10, 80, false}, DtmfEvent{0, 1, 37, 80, false},
                               DtmfEvent{0, 1, 10, 0, false}}) {
    EXPECT_EQ(buffer.InsertEvent(bad), DtmfBuffer::kInvalidEventParameters);
  }
  EXPECT_TRUE(buffer.Empty());
}

// The same key press around the wrap of the timestamp and elsewhere.
TEST(DtmfBuffer, PlaysAKeyFromItsStartToItsEnd) {
  // From 0, the check one sample earlier wraps to 0xFFFFFFFF; 0xFFFFFF00 wraps 256 samples into
  // the key, and 0x7FFFFF00 passes the sign change.
  for (const uint32_t start : {1000u, 0u, 0xFFFFFF00u, 0x7FFFFF00u}) {
    SCOPED_TRACE(start);
    DtmfBuffer buffer(8000);
    DtmfEvent event;
    buffer.InsertEvent(Event(start, 5, 80, false));
    EXPECT_FALSE(buffer.EventAt(start - 1, &event));
    ASSERT_TRUE(buffer.EventAt(start, &event));
    EXPECT_EQ(event.event_no, 5);
    // Only 80 samples are announced, but without an end the key is still held 560 samples later,
    // 70 ms at 8 kHz.
    EXPECT_TRUE(buffer.EventAt(start + 80 + 560, nullptr));  // the end may still come

    buffer.InsertEvent(Event(start, 5, 400, false));
    // Reports with the same start and number update the one stored event, from 80 to 400 to 800.
    // The end bit then fixes the duration.
    buffer.InsertEvent(Event(start, 5, 800, true));
    EXPECT_EQ(buffer.Length(), 1);
    buffer.InsertEvent(Event(start, 5, 1600, true));  // too late to grow
    ASSERT_TRUE(buffer.EventAt(start + 700, &event));
    EXPECT_EQ(event.duration, 800);
    // 720 + 80 reaches the end at 800, so handing out this block also removes the event.
    EXPECT_TRUE(buffer.EventAt(start + 720, nullptr));  // the last 10 ms
    EXPECT_TRUE(buffer.Empty());
  }
}

TEST(DtmfBuffer, TheNextKeyEndsOneWithoutAnEnd) {
  DtmfBuffer buffer(8000);
  const uint32_t start = 0xFFFFFF00u;
  // Inserted before the earlier key, so the buffer has to order them across the wrap: start + 512
  // is 0x100, the smaller number but the later time.
  buffer.InsertEvent(Event(start + 512, 2, 80, true));
  buffer.InsertEvent(Event(start, 1, 400, false));
  DtmfEvent event;
  // 500 is past the 400 that key 1 announced, yet without an end it goes on until key 2 begins at
  // 512.
  ASSERT_TRUE(buffer.EventAt(start + 500, &event));
  EXPECT_EQ(event.event_no, 1);
  ASSERT_TRUE(buffer.EventAt(start + 513, &event));
  EXPECT_EQ(event.event_no, 2);
  // An ended event that nothing follows is heard once more when it is over.
  buffer.InsertEvent(Event(5000, 3, 80, true));
  EXPECT_TRUE(buffer.EventAt(5200, &event));
  EXPECT_FALSE(buffer.EventAt(5280, &event));
}

// Correlates with a cosine and a sine of the frequency, so that the phase does not matter. A sine
// of amplitude A gives about A, and other tones average out if `count` covers many cycles; it must
// not be 0.
double ToneLevel(const int16_t* samples, int count, double hz, int rate) {
  double real = 0;
  double imaginary = 0;
  for (int i = 0; i < count; ++i) {
    real += samples[i] * std::cos(2 * std::numbers::pi * hz * i / rate);
    imaginary += samples[i] * std::sin(2 * std::numbers::pi * hz * i / rate);
  }
  return 2 * std::hypot(real, imaginary) / count;
}

TEST(DtmfToneGenerator, MakesBothTonesOfTheKeyAtEveryRate) {
  for (const int rate : {8000, 16000, 32000, 48000}) {
    DtmfToneGenerator generator;
    AudioMultiVector output(1);
    EXPECT_EQ(generator.Generate(80, &output), DtmfToneGenerator::kNotInitialized);
    ASSERT_EQ(generator.Init(rate, 6, 0), 0);
    std::vector<int16_t> tone;
    for (int block = 0; block < 20; ++block) {  // one tone without a seam
      // In 10 ms the 770 Hz tone makes 7.7 cycles, so a generator that began each block at phase
      // zero would jump at the seams and miss the levels below.
      ASSERT_EQ(generator.Generate(rate / 100, &output), rate / 100);
      tone.insert(tone.end(), output[0].data(), output[0].data() + rate / 100);
    }
    const int count = static_cast<int>(tone.size());
    // Key 6 is 1477 Hz with 770 Hz, the higher tone stronger by a factor of 1.41, or 3 dB. 1209 Hz
    // belongs to key 4 in the same row and must be absent.
    EXPECT_NEAR(ToneLevel(tone.data(), count, 1477, rate), 16141, 500) << rate;
    EXPECT_NEAR(ToneLevel(tone.data(), count, 770, rate), 11414, 500) << rate;
    EXPECT_LT(ToneLevel(tone.data(), count, 1209, rate), 500) << rate;
  }
  DtmfToneGenerator generator;
  EXPECT_EQ(generator.Init(8000, 16, 0), DtmfToneGenerator::kParameterError);
  EXPECT_EQ(generator.Init(8000, 1, 37), DtmfToneGenerator::kParameterError);
  EXPECT_FALSE(generator.initialized());
  generator.Init(8000, 1, 36);
  AudioMultiVector stereo(2);
  EXPECT_EQ(generator.Generate(80, &stereo), DtmfToneGenerator::kMultiChannelsNotSupported);
}

}  // namespace
}  // namespace OrvanRTC
