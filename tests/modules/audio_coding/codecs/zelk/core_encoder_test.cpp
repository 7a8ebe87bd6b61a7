// Whole runs of the core encoder, with the SILK decoder at the other end.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include "modules/audio_coding/codecs/silk/decoder.h"
#include "modules/audio_coding/codecs/zelk/core_analysis.h"
#include "modules/audio_coding/codecs/zelk/core_encoder.h"
#include "tests/modules/audio_coding/sound_measures.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// The first seconds of a minute of speech.
std::vector<int16_t> Speech(int rate, int seconds) {
  // Loaded once and shared by all tests of this file; `seconds` must not exceed the 60 that it
  // holds.
  static const std::vector<int16_t> minute = RecordedSpeech("fr", 60);
  const auto end = minute.begin() + seconds * kRecordedSpeechRateHz;
  return Resampled({minute.begin(), end}, kRecordedSpeechRateHz, rate);
}

// A core encoder and the decoder that hears it.
struct Line {
  // The settings that ZelkEnc_Init is handed are dropped, since `control` goes in with every
  // packet. The decoder gives its sound at the same API rate as the input.
  explicit Line(const ZelkEncoderControl& settings) : control(settings) {
    ZelkEncoderControl unused;
    ZelkEnc_Init(encoder.get(), &unused);
    SilkDec_Init(decoder.get());
    decoder_control.api_Hz = settings.api_Hz;
  }

  // Encodes one packet from control.packet_size samples, decodes its first frame at once and
  // returns the sound. Both ends keep their state, so packets have to be sent in the order of the
  // signal.
  std::vector<int16_t> Send(const int16_t* input) {
    // Goes in as the room in the payload and comes back as the bytes used.
    int32_t bytes = sizeof(payload);
    int16_t refresh = 0;
    EXPECT_EQ(kSilkEncOk, ZelkEnc_Encode(encoder.get(), control, input, control.packet_size,
                                         payload, &bytes, &refresh));
    // 20 ms at 48 kHz, the highest rate in these tests; cut below to what the decoder delivered.
    std::vector<int16_t> output(960);
    int16_t samples = 0;
    EXPECT_EQ(kSilkDecOk, SilkDec_Decode(decoder.get(), &decoder_control, false, payload, bytes,
                                         output.data(), &samples));
    output.resize(samples);
    payload_bytes = bytes;
    return output;
  }

  // Open to the tests, which change the rate or complexity between two packets.
  ZelkEncoderControl control;
  std::unique_ptr<ZelkCoreEncoderState> encoder = std::make_unique<ZelkCoreEncoderState>();
  std::unique_ptr<SilkDecoderState> decoder = std::make_unique<SilkDecoderState>();
  SilkDecoderControl decoder_control{};
  // Stays valid until the next Send, so a test can decode what lies behind the first frame.
  uint8_t payload[2000];
  int payload_bytes = 0;
};

// Every quantiser runs the decoder's prediction; one wrong bit anywhere parts the two for good.
TEST(ZelkCoreEncoderTest, DecoderRebuildsWhatTheQuantisersHeard) {
  const struct {
    int api_Hz, internal_kHz, bit_rate, complexity, warping, seconds;
  } kCases[] = {{16000, 16, 16400, 2, 1, 60}, {16000, 16, 16400, 0, 1, 60},
                {8000, 8, 8000, 2, 1, 60},    {8000, 8, 8000, 0, 1, 60},
                {8000, 8, 20000, 0, 0, 10},   {16000, 12, 12000, 1, 1, 10},
                {16000, 12, 12000, 0, 1, 10}, {48000, 24, 38400, 2, 1, 10}};
  for (const auto& row : kCases) {
    SCOPED_TRACE(std::to_string(row.internal_kHz) + " kHz, complexity " +
                 std::to_string(row.complexity) + ", warping " + std::to_string(row.warping));
    // The same 20 ms counted at both rates: 960 samples at the API and 480 inside for the row with
    // 24 kHz.
    const int frame = row.api_Hz / 50;
    const int internal_frame = 20 * row.internal_kHz;
    Line line({{row.api_Hz, 1000 * row.internal_kHz, frame, row.bit_rate, 0, row.complexity, 0, 0},
               row.warping});
    const std::vector<int16_t> speech = Speech(row.api_Hz, row.seconds);
    for (size_t at = 0; at + frame <= speech.size(); at += frame) {
      line.Send(&speech[at]);
      // The comparison below counts samples at the internal rate of the row, so it needs the
      // encoder to have kept to that rate.
      ASSERT_EQ(row.internal_kHz, line.decoder->fs_kHz);
      const int16_t* const heard = line.encoder->nsq.output;
      // Compared before the decoder resamples, at the internal rate, and for equality: prediction
      // feeds each output sample into later ones, so even a difference of one would spread.
      ASSERT_TRUE(std::equal(heard, heard + internal_frame, line.decoder->output))
          << "at sample " << at;
      // The high band counts on the same excitation at both ends.
      const int subframe = internal_frame / 4;
      for (int k = 0; k < 4; ++k) {
        double energy_Q20 = 0;
        for (int i = k * subframe; i < (k + 1) * subframe; ++i) {
          // Squares of Q10 values add up in Q20.
          energy_Q20 += std::pow(line.decoder->excitation_Q10[i], 2);
        }
        // The root brings Q20 back to Q10 and the factor 32 lifts it to Q15. The 0.01 under the
        // root sets a floor of 0.1, or 3277 in Q15, so that an empty subframe does not demand a
        // match within 2 percent of zero.
        const double level_Q15 = 32 * std::sqrt(energy_Q20 / subframe + 0.01 * (1 << 20));
        ASSERT_NEAR(level_Q15, line.encoder->excitation_levels_Q15[k], 0.02 * level_Q15);
      }
    }
  }
}

// Warping is a choice only at complexity 0; at 1 and 2 it is on even when the setting says 0.
// 15728 is 0.24 in Q16.
TEST(ZelkCoreEncoderTest, SettingsChooseQuantiserAndShaping) {
  const struct {
    int complexity, warping;
    int warping_Q16;
    bool prefilter, two_filters;
  } kCases[] = {{0, 0, 0, false, false},
                {0, 1, 15728, false, false},
                {1, 0, 15728, true, true},
                {2, 0, 15728, true, true}};
  const std::vector<int16_t> speech = Speech(16000, 3);
  for (const auto& row : kCases) {
    SCOPED_TRACE("complexity " + std::to_string(row.complexity) + ", warping " +
                 std::to_string(row.warping));
    Line line({{16000, 16000, 320, 16000, 0, row.complexity, 0, 0}, row.warping});
    // Three seconds of speech leave traces in the state of whichever filter was in use.
    for (size_t at = 0; at + 320 <= speech.size(); at += 320) line.Send(&speech[at]);
    const ZelkCoreEncoderState& state = *line.encoder;
    EXPECT_EQ(row.warping_Q16, state.warping_Q16);
    // A filter that never ran still has zero here, so the two checks tell the prefilter from the
    // error feedback, and just one of them may have run.
    EXPECT_EQ(row.prefilter, state.prefilter.lf_ma_Q12 != 0);
    EXPECT_EQ(!row.prefilter, state.error_feedback.lf_ma_Q12 != 0);  // only error feedback uses it

    ZelkFrameControl control{};
    control.signal_type = kSilkUnvoiced;
    const int16_t residual[320] = {};
    // Runs the analysis once more on the encoder as the speech left it, with a silent residual,
    // only to see the filters that it chooses.
    ZelkEnc_NoiseShapeAnalysis(line.encoder.get(), &control, residual, state.analysis + 320);
    int largest_difference = 0;
    for (int i = 0; i < 16; ++i) {
      // Compares the filter for analysis with the one for the quantiser in the first subframe. At
      // complexity 0 they must agree to within 20 in Q13, about 0.0024.
      largest_difference =
          std::max(largest_difference,
                   std::abs(control.analysis_shaping_Q13[0][i] - control.nsq.shaping_Q13[0][i]));
    }
    EXPECT_EQ(row.two_filters, largest_difference > 20) << largest_difference;
  }
}

TEST(ZelkCoreEncoderTest, InternalRateFollowsTheTargetRate) {
  // Speech with a pause every few seconds: 20 s at 16 kbit/s, 80 s at 9, then 80 s at 20.
  const std::vector<int16_t> speech = Speech(16000, 60);
  Line line({{16000, 16000, 320, 16000, 0, 0, 0, 0}, 1});
  std::vector<int> rates;
  double before = 0;
  double largest_step = 0;
  for (int frame = 0; frame < 9000; ++frame) {
    // At 50 frames a second, 1000 frames are 20 s and 4000 are 80 s.
    line.control.bit_rate = frame < 1000 ? 16000 : frame < 5000 ? 9000 : 20000;
    // 3000 frames make up the minute, which then starts over.
    const std::vector<int16_t> output = line.Send(&speech[frame % 3000 * 320]);
    ASSERT_EQ(320u, output.size());
    // Notes a rate only when it differs from the last one, so the list shows the path and not the
    // time spent on each rate.
    if (rates.empty() || rates.back() != line.encoder->fs_kHz) {
      rates.push_back(line.encoder->fs_kHz);
      // The jump from the last sample of one frame to the first of the next, measured only where
      // the rate changes.
      largest_step = std::max(largest_step, std::abs(output[0] - before));
    }
    before = output.back();
  }
  // Both ways lead through 12 kHz; a direct change between 16 and 8 would show up as a missing
  // entry.
  EXPECT_EQ((std::vector<int>{16, 12, 8, 12, 16}), rates);
  EXPECT_LT(largest_step, 200);  // switches happen in pauses
}

double Energy(const int16_t* samples, size_t count) {
  double energy = 0;
  for (size_t i = 0; i < count; ++i) energy += static_cast<double>(samples[i]) * samples[i];
  return energy;
}

// Gains fall slowly; after a click their coarse steps must not be shaped into something louder.
TEST(ZelkCoreEncoderTest, NoFrameGainsEnergy) {
  const struct {
    const char* name;
    // Gives the sample at a position counted from the start of the run, so the signals go on
    // smoothly from frame to frame.
    int16_t (*sample)(int);
  } kSignals[] = {
      {"square wave", [](int i) -> int16_t { return i / 40 % 2 == 0 ? 32767 : -32768; }},
      {"clicks", [](int i) -> int16_t { return i % 3203 == 0 ? 32767 : 0; }},
      {"square wave with pauses", [](int i) -> int16_t {
         // 4800 samples of silence alternate with 4800 of a square wave that flips every 23, so
         // each attack follows a pause.
         return i / 4800 % 2 == 0 ? 0 : i / 23 % 2 == 0 ? 32767 : -32768;
       }}};
  for (const auto& signal : kSignals) {
    for (int rate : {8000, 16000}) {
      for (int complexity : {0, 2}) {
        SCOPED_TRACE(std::string(signal.name) + " at " + std::to_string(rate) + " Hz, complexity " +
                     std::to_string(complexity));
        const int frame = rate / 50;
        Line line({{rate, rate, frame, rate, 0, complexity, 0, 0}, 1});
        double before = 0;
        double around = 0;
        for (int f = 0; f < 400; ++f) {
          std::vector<int16_t> input(frame);
          for (int i = 0; i < frame; ++i) input[i] = signal.sample(f * frame + i);
          const std::vector<int16_t> output = line.Send(input.data());
          // The output is 5 ms late, and its level falls by 16 dB a frame, to a few steps.
          const double now = Energy(input.data(), frame);
          // The bound is the largest of this frame, the frame before, whose end is still in the
          // output, the last bound less 16 dB (a factor of 40), and a floor of 50 per sample, an
          // amplitude of about 7.
          around = std::max({now, before, around / 40, frame * 50.0});
          before = now;
          // Twice the energy leaves 3 dB for quantisation noise.
          ASSERT_LE(Energy(output.data(), frame), 2 * around) << "frame " << f;
        }
      }
    }
  }
}

TEST(ZelkCoreEncoderTest, ComplexityChangesWithoutAClick) {
  const std::vector<int16_t> speech = Speech(8000, 60);
  Line line({{8000, 8000, 160, 8000, 0, 2, 0, 0}, 1});
  double before = 0, around = 0, worst = 0;
  for (int f = 0; f < 2990; ++f) {
    // Changes every seven frames, through 0, 1 and 2 and back to 0, so the switches fall on pauses
    // and on loud speech alike.
    line.control.complexity = f / 7 % 3;
    const double now = Energy(&speech[f * 160], 160);
    // The bound follows the rule of the test above, with a higher floor: 400 per sample, an
    // amplitude of 20.
    around = std::max({now, before, around / 40, 160 * 400.0});
    before = now;
    worst = std::max(worst, Energy(line.Send(&speech[f * 160]).data(), 160) / around);
  }
  // No frame may carry more than four times the energy around it, or 6 dB; a click at a switch
  // would stand out in a quiet frame.
  EXPECT_LT(worst, 4);
}

// The more predictable a sound is, the blunter its shaping must be, or little of a tone is coded.
TEST(ZelkCoreEncoderTest, TonesKeepTheirLevel) {
  for (int complexity : {0, 2}) {
    for (int hz : {1020, 2500, 3400}) {
      Line line({{16000, 16000, 320, 16400, 0, complexity, 0, 0}, 1});
      double sent = 0, heard = 0;
      for (int f = 0; f < 200; ++f) {
        int16_t tone[320];
        for (int i = 0; i < 320; ++i) {
          // The phase counts from the start of the run, so the tone has no jump where frames meet.
          tone[i] = static_cast<int16_t>(3000 * std::sin(2 * M_PI * hz * (320 * f + i) / 16000));
        }
        sent += Energy(tone, 320);
        heard += Energy(line.Send(tone).data(), 320);
      }
      // Energies are summed over 4 s, so the delay of the output hardly counts, and the level may
      // be off by 2 dB either way.
      EXPECT_NEAR(0, 10 * std::log10(heard / sent), 2) << hz << " Hz, complexity " << complexity;
    }
  }
}

// A packet carries a coarse copy of the one before it, behind its own frame.
TEST(ZelkCoreEncoderTest, RedundantCopiesCanBePlayed) {
  const std::vector<int16_t> speech = Speech(16000, 20);
  // 10 percent loss with redundancy switched on, and 24 kbit/s to leave room for the copies.
  Line line({{16000, 16000, 320, 24000, 10, 2, 1, 0}, 1});
  // Only the decoder of this line is used. It hears nothing but copies, so it has no help from the
  // primary frames.
  Line copies(line.control);
  double likeness = 0, energy = 0, copy_energy = 0;
  int count = 0;
  std::vector<int16_t> previous(320);
  for (size_t at = 0; at + 320 <= speech.size(); at += 320) {
    const std::vector<int16_t> output = line.Send(&speech[at]);
    // Whatever the decoder left over begins right behind the frame it has just decoded.
    const int primary_bytes = line.payload_bytes - line.decoder->bytes_left;
    if (line.decoder->termination == 2) {
      ASSERT_GT(line.decoder->bytes_left, 0);
      int16_t copy[320];
      int16_t samples = 0;
      ASSERT_EQ(kSilkDecOk, SilkDec_Decode(copies.decoder.get(), &copies.decoder_control, false,
                                           line.payload + primary_bytes, line.decoder->bytes_left,
                                           copy, &samples));
      for (int i = 0; i < 320; ++i) {
        // The copy belongs to the frame before, so it is held against the previous output and not
        // the present one.
        likeness += static_cast<double>(copy[i]) * previous[i];
        energy += static_cast<double>(previous[i]) * previous[i];
        copy_energy += static_cast<double>(copy[i]) * copy[i];
      }
      ++count;
    }
    // Set only after the comparison, for the packet to come.
    previous = output;
  }
  // At least 300 of the 1000 packets must bring a copy, or the likeness below would rest on too
  // few.
  EXPECT_GT(count, 300);
  // A normalised correlation above 0.8. Multiplied out like this, it needs no division and fails
  // if the copies are silent.
  EXPECT_GT(likeness, 0.8 * std::sqrt(energy * copy_energy));
}

TEST(ZelkCoreEncoderTest, BadSettingsAreRefused) {
  const ZelkEncoderControl good = {{16000, 16000, 320, 16000, 0, 2, 0, 0}, 1};
  const struct {
    const char* name;
    // The one setting that a row spoils. The last two rows write the 0 that dtx has anyway, so
    // there only the number of samples is wrong: 240 is no whole number of 10 ms blocks, and 640
    // is more than the packet of 320.
    int32_t ZelkEncoderControl::*field;
    int32_t value;
    int samples, status;
  } kCases[] = {
      {"API rate", &ZelkEncoderControl::api_Hz, 11025, 320, kSilkEncBadRate},
      {"internal rate", &ZelkEncoderControl::max_internal_Hz, 10000, 320, kSilkEncBadRate},
      {"packet size", &ZelkEncoderControl::packet_size, 480, 320, kSilkEncBadPacketSize},
      {"loss", &ZelkEncoderControl::loss_percent, 101, 320, kSilkEncBadLoss},
      {"complexity", &ZelkEncoderControl::complexity, 3, 320, kSilkEncBadComplexity},
      {"redundancy", &ZelkEncoderControl::inband_fec, 2, 320, kSilkEncBadInbandFec},
      {"pauses", &ZelkEncoderControl::dtx, 2, 320, kSilkEncBadDtx},
      {"15 ms", &ZelkEncoderControl::dtx, 0, 240, kSilkEncBadSampleCount},
      {"40 ms", &ZelkEncoderControl::dtx, 0, 640, kSilkEncBadSampleCount}};
  const std::vector<int16_t> speech = Speech(16000, 1);
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.name);
    Line line(good);
    ZelkEncoderControl bad = good;
    // Changes a copy; line.control keeps the good settings for the call that follows the refusal.
    bad.*row.field = row.value;
    uint8_t payload[1250];
    int32_t bytes = sizeof(payload);
    int16_t refresh = 0;
    EXPECT_EQ(row.status, ZelkEnc_Encode(line.encoder.get(), bad, speech.data(), row.samples,
                                         payload, &bytes, &refresh));
    EXPECT_EQ(320u, line.Send(speech.data()).size());  // and the encoder goes on
  }
}

}  // namespace
}  // namespace OrvanRTC
