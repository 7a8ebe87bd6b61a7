// The encoder's entry points.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "modules/audio_coding/codecs/hvxc/encoder_instance.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "tests/modules/audio_coding/sound_measures.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

using Bytes = std::vector<uint8_t>;

// Owns one encoder cell from creation to release, set to a single bit rate. The cell is also
// handed out, for calls that the wrapper does not offer.
class Encoder {
 public:
  explicit Encoder(int32_t bit_rate) {
    EXPECT_EQ(0, Hvxc_CreateEncoder(&cell_));
    EXPECT_EQ(0, Hvxc_EncoderInit(cell_, bit_rate));
  }
  ~Encoder() { Hvxc_FreeEncoder(cell_); }

  Bytes Encode(const int16_t* samples) {
    // The byte behind the returned length must still be 0xAA, so the encoder wrote no further
    // there. One byte more than the largest frame keeps that index in range.
    Bytes payload(kHvxcMaxFrameBytes + 1, 0xAA);
    const int32_t bytes = Hvxc_Encode(cell_, samples, 160, 7680, payload.data());
    EXPECT_EQ(0xAA, payload[bytes]);
    payload.resize(bytes);
    return payload;
  }
  HvxcEncoderCell* cell() { return cell_; }

 private:
  HvxcEncoderCell* cell_ = nullptr;
};

TEST(HvxcEncoderTest, InstancesDoNotMeet) {
  const std::vector<int16_t> speech = Resampled(RecordedSpeech("it", 6), 16000, 8000);
  // The payloads of the slow encoder while no other instance is in use, to be compared with its
  // second run.
  std::vector<Bytes> alone;
  Encoder slow(2000);
  for (size_t at = 0; at + 160 <= speech.size(); at += 160)
    alone.push_back(slow.Encode(&speech[at]));
  // A repeated initialisation starts afresh, also beside another instance.
  ASSERT_EQ(0, Hvxc_EncoderInit(slow.cell(), 2000));
  // The two encoders take turns on the same speech. If they shared any state, the fast one would
  // disturb the slow one's payloads, and a leftover of the first run would show in the same way.
  Encoder fast(4000);
  for (size_t frame = 0; frame < alone.size(); ++frame) {
    EXPECT_EQ(10u, fast.Encode(&speech[160 * frame]).size());
    ASSERT_EQ(alone[frame], slow.Encode(&speech[160 * frame])) << frame;
    ASSERT_EQ(5u, alone[frame].size());
  }
}

TEST(HvxcEncoderTest, RefusesWhatItCannotCode) {
  HvxcEncoderCell* fresh = nullptr;
  ASSERT_EQ(0, Hvxc_CreateEncoder(&fresh));
  const int16_t samples[160] = {};
  // Filled with 7 so that the count after the refused calls shows that none of them wrote a byte.
  uint8_t payload[10] = {7, 7, 7, 7, 7, 7, 7, 7, 7, 7};
  HvxcEncoderCell empty = {nullptr};
  Encoder encoder(4000);
  EXPECT_EQ(-1, Hvxc_Encode(nullptr, samples, 160, 10, payload));
  EXPECT_EQ(-1, Hvxc_Encode(&empty, samples, 160, 10, payload));
  // Created but never initialised, which must be refused as well.
  EXPECT_EQ(-1, Hvxc_Encode(fresh, samples, 160, 10, payload));
  EXPECT_EQ(-1, Hvxc_Encode(encoder.cell(), samples, 159, 10, payload));
  // One byte too little for the ten of a frame at 4000 bit/s.
  EXPECT_EQ(-1, Hvxc_Encode(encoder.cell(), samples, 160, 9, payload));
  EXPECT_EQ(10, std::count(payload, payload + 10, 7));
  EXPECT_EQ(-1, Hvxc_EncoderInit(nullptr, 2000));
  EXPECT_EQ(-1, Hvxc_EncoderInit(&empty, 2000));
  EXPECT_EQ(0, Hvxc_FreeEncoder(nullptr));

  const struct {
    HvxcEncoderConfig config;
    int32_t result;
    uint8_t header;
  } cases[] = {
      {{8000, 2000, 0, 0, 1, 0}, 0, 0x00},  {{8000, 4000, 0, 0, 1, 0}, 0, 0x20},
      {{8000, 3700, 0, 0, 1, 0}, -1, 0x00}, {{16000, 2000, 0, 0, 1, 0}, -1, 0x00},
      {{8000, 4000, 1, 1, 1, 0}, -1, 0x00}, {{8000, 2000, 0, 0, 0, 0}, -1, 0x00},
      {{8000, 2000, 0, 0, 1, 1}, -1, 0x00},
  };
  for (const auto& c : cases) {
    // The refused cases also expect 0 here, so a failed initialisation must not leave a header
    // behind.
    uint8_t header = 0;
    EXPECT_EQ(c.result, EncHvxcInit(fresh->instance, c.config, &header));
    EXPECT_EQ(c.header, header);
  }
  Hvxc_FreeEncoder(fresh);
}

// Extreme input leaves no value behind that would spoil or slow down what follows.
TEST(HvxcEncoderTest, RecoversFromExtremeInput) {
  const std::vector<int16_t> speech = Resampled(RecordedSpeech("fr", 5), 16000, 8000);
  Encoder encoder(4000);
  Encoder untouched(4000);
  const int16_t silence[160] = {};
  for (int frame = 0; frame < 200; ++frame) {
    int16_t samples[160];
    for (int i = 0; i < 160; ++i) {
      // The pattern changes every 20 frames: full-scale alternation, a slow square wave, an
      // irregular sequence, then a constant maximum.
      const int kind = frame / 20 % 4;
      const bool high = kind == 0   ? i % 2
                        : kind == 1 ? i % 61 < 30
                        : kind == 2 ? (i * i) % 7 < 3
                                    : true;
      samples[i] = high ? 32767 : -32768;
    }
    encoder.Encode(samples);
  }
  // The same silence goes to both encoders, so afterwards they differ only in what the extreme
  // input left behind.
  for (int frame = 0; frame < 400; ++frame) {
    encoder.Encode(silence);
    untouched.Encode(silence);
  }
  const HvxcEncoderCore& core = *encoder.cell()->instance->core;
  for (const auto& section : core.high_pass.memories) {
    // A memory that fades in silence must be exactly 0 before it gets tiny. Otherwise it would
    // sink into the denormal numbers, which many processors handle slowly.
    for (const double value : section) EXPECT_TRUE(value == 0 || std::abs(value) >= 1e-20);
  }
  int differences = 0;
  for (size_t at = 0; at + 160 <= speech.size(); at += 160) {
    // Adds 1 for each frame whose payload differs. A few may, as long as the encoders mostly
    // agree.
    differences += encoder.Encode(&speech[at]) != untouched.Encode(&speech[at]);
  }
  EXPECT_LT(differences, 25);
}

}  // namespace
}  // namespace OrvanRTC
