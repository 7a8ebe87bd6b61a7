// Speech through encoder and decoder: pitch, formants and loudness are the speaker's own.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <vector>

#include "common_audio/audio_frame.h"
#include "modules/audio_coding/audio_coding_module.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "system_wrappers/clock.h"
#include "tests/modules/audio_coding/sound_measures.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

using Samples = std::vector<int16_t>;
// 8000 / 64, so that the period of the pulses in SungVowel() is a whole number of samples.
constexpr double kPitchHz = 125;

// A sung vowel: pulses through a resonance for each formant.
Samples SungVowel(const std::vector<double>& formants, int count) {
  std::vector<double> signal(count);
  for (int n = 0; n < count; n += 64) signal[n] = 1;
  for (double formant : formants) {
    // The bandwidth grows with the formant: 700 Hz gets 50 + 35 = 85 Hz and a radius of
    // exp(-0.0334) = 0.967. Below 1 the resonance dies away.
    const double radius = std::exp(-std::numbers::pi * (50 + formant / 20) / 8000);
    const double a1 = 2 * radius * std::cos(2 * std::numbers::pi * formant / 8000);
    // Works in place, so each formant filters what the one before it left. The recursion needs two
    // earlier outputs and therefore starts at 2.
    for (int n = 2; n < count; ++n)
      signal[n] += a1 * signal[n - 1] - radius * radius * signal[n - 2];
  }
  double energy = 0;
  for (double value : signal) energy += value * value;
  // Brings the vowel to an RMS of 2500, which leaves room for peaks of 13 times that before the
  // cast to int16_t overflows.
  const double scale = 2500 / std::sqrt(energy / count);
  Samples samples;
  for (double value : signal) samples.push_back(static_cast<int16_t>(value * scale));
  return samples;
}

Samples ThroughCodec(const Samples& input, int32_t bit_rate) {
  HvxcEncoderCell* encoder = nullptr;
  HvxcDecoderCell* decoder = nullptr;
  EXPECT_EQ(0, Hvxc_CreateEncoder(&encoder));
  EXPECT_EQ(0, Hvxc_CreateDecoder(&decoder));
  EXPECT_EQ(0, Hvxc_EncoderInit(encoder, bit_rate));
  EXPECT_EQ(0, Hvxc_DecoderInit(decoder, bit_rate));
  Samples result;
  // One encoder and one decoder run through the frames in order, as in a call. Samples after the
  // last whole frame are dropped, so the result can be shorter than the input.
  for (size_t at = 0; at + kHvxcFrameSamples <= input.size(); at += kHvxcFrameSamples) {
    uint8_t payload[kHvxcMaxFrameBytes];
    int16_t output[kHvxcFrameSamples];
    int16_t type = 0;
    const int32_t bytes = Hvxc_Encode(encoder, &input[at], kHvxcFrameSamples, 7680, payload);
    // 50 frames a second and 8 bits a byte: 2000 bit/s gives 5 bytes, 4000 gives 10.
    EXPECT_EQ(bit_rate / 400, bytes);
    EXPECT_EQ(kHvxcFrameSamples,
              Hvxc_Decode(decoder, payload, static_cast<int16_t>(bytes), output, &type));
    result.insert(result.end(), output, output + kHvxcFrameSamples);
  }
  Hvxc_FreeEncoder(encoder);
  Hvxc_FreeDecoder(decoder);
  return result;
}

// Over the last second.
double Amplitude(const Samples& samples, double frequency) {
  // Needs at least 8000 samples. In the three seconds that the vowels last, this keeps the codec's
  // start out of the measurement.
  const int16_t* const end = samples.data() + samples.size() - 8000;
  double real = 0;
  double imaginary = 0;
  for (int n = 0; n < 8000; ++n) {
    // Falls to zero at both ends, so a strong harmonic hardly leaks into the frequencies between.
    // The window sums to 8000, and a sine of amplitude a gives about 4000 * a.
    const double window = 1 - std::cos(2 * std::numbers::pi * n / 8000);
    real += window * end[n] * std::cos(2 * std::numbers::pi * frequency * n / 8000);
    imaginary += window * end[n] * std::sin(2 * std::numbers::pi * frequency * n / 8000);
  }
  return std::hypot(real, imaginary);
}

// From the strongest frequency near the fifth harmonic or, when a formant is far away, the third.
double MeasuredPitch(const Samples& samples) {
  double strongest = 0;
  double pitch = 0;
  for (int harmonic : {2, 3, 5}) {
    // 12 Hz either way keeps clear of the neighbouring harmonics: the fifth is sought from 565 to
    // 685 Hz, between 500 and 750.
    for (double hz = kPitchHz - 12; hz <= kPitchHz + 12; hz += 0.25) {
      const double amplitude = Amplitude(samples, harmonic * hz);
      if (amplitude > strongest) strongest = amplitude, pitch = hz;
    }
  }
  return pitch;
}

// The top of the curve over the harmonics around a frequency.
double MeasuredFormant(const Samples& samples, double near) {
  const auto level = [&](int harmonic) {
    // The 1 keeps the logarithm finite in silence.
    return std::log(Amplitude(samples, harmonic * kPitchHz) + 1);
  };
  const int last = static_cast<int>(near * 1.3 / kPitchHz);
  // Starts at 2 or higher, so that best - 1 below is a harmonic and not the constant part. Near
  // 700 Hz, harmonics 4 to 7 are tried, 500 to 875 Hz.
  int best = std::max(2, static_cast<int>(near * 0.75 / kPitchHz));
  for (int harmonic = best; harmonic <= last; ++harmonic) {
    if (level(harmonic) > level(best)) best = harmonic;
  }
  const double before = level(best - 1);
  const double after = level(best + 1);
  const double curvature = before + after - 2 * level(best);
  // The top of the parabola through the three levels. Levels 1, 3 and 2 have a curvature of -3 and
  // put it (1 - 2) / 2 / -3 = 1/6 of a harmonic above best, about 21 Hz. Without a downward bend
  // there is no top, and best stands.
  return (best + (curvature < 0 ? (before - after) / 2 / curvature : 0)) * kPitchHz;
}

double Rms(const Samples& samples) {
  double energy = 0;
  for (int16_t sample : samples) energy += sample * sample;
  return std::sqrt(energy / static_cast<double>(samples.size()));
}

TEST(HvxcRoundTripTest, SungVowelsKeepPitchAndFormants) {
  const std::vector<double> vowels[] = {
      {700, 1150, 2500}, {450, 1900, 2600}, {400, 850, 2300}, {550, 1500, 2500}};
  for (int32_t bit_rate : {2000, 4000}) {
    for (const std::vector<double>& formants : vowels) {
      SCOPED_TRACE(testing::Message() << bit_rate << " bit/s, " << formants[0] << " Hz");
      const Samples vowel = SungVowel(formants, 24000);
      const Samples heard = ThroughCodec(vowel, bit_rate);
      EXPECT_NEAR(kPitchHz, MeasuredPitch(heard), 2);
      for (int i : {0, 1}) {
        // The input is measured in the same way, since a curve known only every 125 Hz does not
        // show a formant exactly where it was made.
        const double sung = MeasuredFormant(vowel, formants[i]);
        EXPECT_NEAR(sung, MeasuredFormant(heard, formants[i]), 0.15 * sung);
      }
      // 3 dB is a factor of 1.41 in RMS.
      EXPECT_NEAR(0, 20 * std::log10(Rms(heard) / Rms(vowel)), 3);
    }
  }
}

// Formants as sharp as theirs would make a roar of the weakest excitation that there is.
TEST(HvxcRoundTripTest, FaintSoundsStayFaint) {
  Samples hum;
  Samples last_bit(24000);
  for (int n = 0; n < 24000; ++n) {
    hum.push_back(static_cast<int16_t>(100 * std::sin(2 * std::numbers::pi * 440 * n / 8000)));
    if (n % 800 == 0) last_bit[n] = 1;
  }
  for (int32_t bit_rate : {2000, 4000}) {
    // The hum has an RMS of 100 / sqrt(2) = 71, so the limit is about 106.
    EXPECT_GT(1.5 * Rms(hum), Rms(ThroughCodec(hum, bit_rate))) << bit_rate;
    // A step of 1 every 800 samples has an RMS of only 0.035, so this limit is absolute and not a
    // ratio.
    EXPECT_GT(3, Rms(ThroughCodec(last_bit, bit_rate))) << bit_rate;
  }
}

// Takes the place of the network: what the sender hands over goes to the receiver within the same
// call, under rising sequence numbers, and its length is noted. The receiver is not owned and must
// be set before the first payload goes out.
class PayloadSizes : public AudioPacketizationCallback {
 public:
  int32_t SendData(int32_t, uint8_t payload_type, uint32_t timestamp, const uint8_t* payload,
                   uint16_t length, const FragmentationHeader*) override {
    sizes.push_back(length);
    return receiver->IncomingPayload(payload, length, payload_type, timestamp, sequence_number_++);
  }
  AudioCodingModule* receiver = nullptr;
  std::vector<int> sizes;

 private:
  uint16_t sequence_number_ = 0;
};

// As a call sends it: a payload every 20 ms, and the speech is heard.
TEST(HvxcRoundTripTest, CallsSendOneFrameEvery20Ms) {
  const Samples speech = Resampled(RecordedSpeech("fr", 8), 16000, 8000);
  for (int payload_type : {84, 87}) {
    // Both modules share this clock, which moves only by the 10 ms per block below.
    SettableClock clock(1000);
    const std::unique_ptr<AudioCodingModule> sender(AudioCodingModule::Create(1, &clock));
    const std::unique_ptr<AudioCodingModule> receiver(AudioCodingModule::Create(2, &clock));
    CodecInst codec;
    for (int id = 0; id < AudioCodingModule::NumberOfCodecs(); ++id) {
      AudioCodingModule::Codec(id, &codec);
      if (codec.pltype == payload_type) break;
    }
    PayloadSizes sizes;
    sizes.receiver = receiver.get();
    ASSERT_EQ(0, sender->RegisterSendCodec(codec));
    ASSERT_EQ(0, sender->RegisterTransportCallback(&sizes));
    ASSERT_EQ(0, receiver->RegisterReceiveCodec(codec));

    AudioFrame in;
    AudioFrame out;
    in.sample_rate_hz_ = 8000;
    in.samples_per_channel_ = 80;
    Samples heard;
    for (size_t block = 0; 80 * (block + 1) <= speech.size(); ++block) {
      in.timestamp_ = static_cast<uint32_t>(80 * block);
      std::copy_n(&speech[80 * block], 80, in.data_);
      ASSERT_EQ(0, sender->Add10MsData(in));
      ASSERT_LE(0, sender->Process());
      // Two blocks make a frame: no payload after the first block, one after the second, still one
      // after the third.
      ASSERT_EQ((block + 1) / 2, sizes.sizes.size());
      ASSERT_EQ(0, receiver->PlayoutData10Ms(8000, &out));
      heard.insert(heard.end(), out.data_, out.data_ + 80);
      clock.AdvanceMs(10);
    }
    EXPECT_EQ(std::vector<int>(sizes.sizes.size(), payload_type == 84 ? 5 : 10), sizes.sizes);
    EXPECT_NEAR(0, 20 * std::log10(Rms(heard) / Rms(speech)), 4);
  }
}

}  // namespace
}  // namespace OrvanRTC
