/*
 * Runs whole simulated calls through the RtcAec functions and judges the sound that comes out and
 * the state that is reported. A Canceller joins one Aec to one EchoRoom: Run() takes 10 ms blocks
 * from the room, hands over the played and the recorded sound, and sums up the stretch as a Heard.
 * Tests change the public fields of the room and the Canceller between runs. What the canceller
 * has learnt carries over from run to run, so the order and length of the runs matter, including
 * those whose result is dropped.
 */
#include "modules/audio_processing/aec/echo_cancellation.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <numbers>
#include <utility>

#include "echo_room.h"
#include "modules/audio_processing/aec/echo_metrics.h"

namespace OrvanRTC {
namespace {

// Lets unique_ptr give the canceller back through RtcAec_Free instead of delete.
struct Free {
  void operator()(Aec* aec) const { RtcAec_Free(aec); }
};

// What a stretch of the call was like; the shares are of its blocks.
struct Heard {
  // Mean power per sample before and after, so an amplitude of 100 is 40 dB. The tests compare the
  // two: 35 dB less means about 1/3200 of the power is left.
  double in_db, out_db;
  double has_echo, far_only, output_activity;
  // True only if each block of the stretch came out sample for sample as it went in.
  bool is_untouched;
  // Both compare the output with the near voice alone, 112 samples later. lost_voice needs a
  // stretch of at least 432 samples, one piece of 320 and the delay; with less there are no pieces
  // to divide by and it is not a number.
  double share_of_voice, lost_voice;
};

class Canceller {
 public:
  // At 32000 Hz a block is two arrays of 160 samples. The room then runs at 16000 Hz and supplies
  // the first, while Run() fills the second with a constant.
  explicit Canceller(int rate, AecConfig config = {.metrics_mode = true, .delay_logging = true})
      : room(std::min(rate, 16000)), rate_(rate) {
    Aec* created = nullptr;
    EXPECT_EQ(RtcAec_Create(&created), 0);
    // Ownership passes on before Init, so the object is freed however the checks below turn out.
    aec.reset(created);
    EXPECT_EQ(RtcAec_Init(created, rate, 48000), 0);
    EXPECT_EQ(RtcAec_set_config(created, config), 0);
  }

  // Plays and records seconds * 100 blocks, cut to a whole number: 2.5 gives 250. The room and the
  // canceller go on from where the last run left them.
  Heard Run(double seconds) {
    Heard heard{0, 0, 0, 0, 0, true, 0, 0};
    std::vector<int16_t> voice, heard_sound;
    const int blocks = static_cast<int>(seconds * 100);
    double in = 0, out = 0;
    int samples = 0;
    for (int i = 0; i < blocks; ++i) {
      RoomBlock block = room.Next();
      samples = static_cast<int>(block.recorded.size());
      for (double sample : block.recorded) in += sample * sample;
      // Process() writes its output over its input, so the copy is what tells later whether
      // anything changed. The input power is summed before the call for the same reason.
      const std::vector<int16_t> recorded = block.recorded;
      // Filled afresh for each block, as Process() overwrites this one too. After the run it holds
      // the output of the last block.
      high.assign(samples, kHighSample);
      if (!records_first) Play(block);
      // Even blocks state too little and odd ones too much: 60 with a jitter of 15 gives 45, 75,
      // 45 and so on.
      EXPECT_EQ(RtcAec_Process(aec.get(), block.recorded.data(), high.data(), block.recorded.data(),
                               high.data(), samples,
                               stated_delay_ms + (i % 2 ? jitter_ms : -jitter_ms), 0),
                0);
      if (records_first) Play(block);
      for (double sample : block.recorded) out += sample * sample;
      // Collected over the whole run, since the output lags the voice by 112 samples and a block
      // may have only 80.
      voice.insert(voice.end(), block.voice.begin(), block.voice.end());
      heard_sound.insert(heard_sound.end(), block.recorded.begin(), block.recorded.end());
      heard.is_untouched = heard.is_untouched && recorded == block.recorded;
      int32_t status = 0;
      RtcAec_get_echo_status(aec.get(), &status);
      // Dividing each status by the number of blocks makes the sum a share: 190 of 200 blocks give
      // 0.95.
      heard.has_echo += static_cast<double>(status) / blocks;
      RtcAec_get_far_only_status(aec.get(), &status);
      heard.far_only += static_cast<double>(status) / blocks;
      RtcAec_get_output_activity(aec.get(), &status);
      heard.output_activity += static_cast<double>(status) / blocks;
    }
    heard.in_db = LevelDb(in, static_cast<size_t>(blocks) * samples);
    heard.out_db = LevelDb(out, static_cast<size_t>(blocks) * samples);
    heard.share_of_voice = ShareOfVoice(voice, heard_sound);
    heard.lost_voice = LostVoice(voice, heard_sound);
    return heard;
  }

  // The microphone loses its sound; the speaker goes on.
  void LoseRecorded(int blocks) {
    // Next() moves the room's time on and the far end is still buffered, but what was recorded is
    // dropped and Process() is not called. Seven blocks put the speaker 70 ms ahead of the
    // microphone.
    for (int i = 0; i < blocks; ++i) Play(room.Next());
  }

  static constexpr int16_t kHighSample = 10000;
  std::unique_ptr<Aec, Free> aec;
  EchoRoom room;
  // Agrees with the room's own default of 60 ms, so a test that sets neither has a device that
  // states the truth.
  int stated_delay_ms = 60;
  int jitter_ms = 0;           // by which what is stated is too high and too low in turn
  bool records_first = false;  // in each period of 10 ms
  std::vector<int16_t> high;   // of the last block

 private:
  void Play(const RoomBlock& block) {
    const int samples = static_cast<int>(block.played.size());
    EXPECT_EQ(RtcAec_BufferFarend(aec.get(), block.played.data(), samples), 0);
  }

  int rate_;
};

class EchoCancellationTest : public testing::TestWithParam<int> {};

TEST_P(EchoCancellationTest, RemovesTheEchoAndTellsWhoTalks) {
  Canceller call(GetParam());
  AecMetrics metrics;
  int32_t median = 0, deviation = 0;
  float poor = 0;
  // Before the first block the calls already answer, but with figures that stand for nothing
  // measured: -100 dB, and -1 for the delay.
  RtcAec_GetMetrics(call.aec.get(), &metrics);
  EXPECT_EQ(metrics.erl.average, -100);
  EXPECT_EQ(RtcAec_GetDelayMetrics(call.aec.get(), &median, &deviation, &poor), 0);
  EXPECT_EQ(median, -1);
  EXPECT_EQ(poor, -1);

  // Speech with pauses: they tell the noise from the echo, and when somebody begins to talk.
  call.Run(1);
  for (int sentence = 0; sentence < 2; ++sentence) {
    call.room.far_talks = true;
    call.Run(2.5);
    call.room.far_talks = false;
    call.Run(0.5);
  }
  call.room.far_talks = true;
  const Heard far_only = call.Run(8);
  EXPECT_LT(far_only.out_db, far_only.in_db - 35);
  EXPECT_GT(far_only.has_echo, 0.95);
  EXPECT_GT(far_only.far_only, 0.8);
  EXPECT_LT(far_only.output_activity, 0.05);
  RtcAec_GetMetrics(call.aec.get(), &metrics);
  // A gain of 0.5 halves the amplitude, which is 6 dB. The wall adds 0.3 of that again, some 9 %
  // more power if the two are unlike, so a little under 6 is to be expected.
  EXPECT_NEAR(metrics.erl.average, 6, 2);
  EXPECT_GT(metrics.erle.average, 30);
  EXPECT_EQ(RtcAec_GetDelayMetrics(call.aec.get(), &median, &deviation, &poor), 0);
  EXPECT_GE(median, 0);
  EXPECT_LE(median, 24);
  EXPECT_EQ(poor, 0);

  call.room.far_talks = false;
  call.room.near_talks = true;
  // The second after the change is not judged; the state of the echo needs time to pass over.
  call.Run(1);
  const Heard near_only = call.Run(8);
  EXPECT_NEAR(near_only.out_db, near_only.in_db, 1);
  EXPECT_LT(near_only.has_echo, 0.05);
  EXPECT_LT(near_only.far_only, 0.05);
  EXPECT_GT(near_only.output_activity, 0.75);

  call.room.far_talks = true;
  const Heard both = call.Run(8);
  EXPECT_GT(both.out_db, near_only.out_db - 10);
  // A correlation with the voice: 1 if nothing else came out, lower the more echo is mixed in. The
  // level above could not tell the two apart.
  EXPECT_GT(both.share_of_voice, 0.5);  // not the echo
  EXPECT_GT(both.has_echo, 0.8);
  EXPECT_LT(both.far_only, 0.7);
  EXPECT_GT(both.output_activity, 0.4);
  // Fewer than one in ten of the loud pieces may come out with less than a tenth of their power.
  EXPECT_LT(both.lost_voice, 0.1);

  // A louder echo takes no more of it.
  call.room.gain = 1.5;
  call.Run(2);
  EXPECT_LT(call.Run(8).lost_voice, 0.35);
  call.room.gain = 0.5;

  call.room.near_talks = false;
  call.Run(2);
  // The echo must be gone as thoroughly as before both talked, so the double talk and the louder
  // echo may not have spoilt what was learnt.
  const Heard again = call.Run(4);
  EXPECT_LT(again.out_db, again.in_db - 35);
}

// The last rate is the one with a second array of samples for the upper band.
INSTANTIATE_TEST_SUITE_P(Rates, EchoCancellationTest, testing::Values(8000, 16000, 32000));

// Two devices have two clocks, so the filter is always a little late.
TEST(EchoClockTest, LetsAVoiceThroughWhileTheEchoDrifts) {
  Canceller call(16000);
  // The echo slips by 1.6 samples each second at 16000 Hz, which makes about 38 samples, or 2.4
  // ms, by the end of this test.
  call.room.clock_ppm = 100;
  call.room.far_talks = true;
  call.Run(8);
  const Heard far_only = call.Run(4);
  EXPECT_LT(far_only.out_db, far_only.in_db - 35);
  call.room.near_talks = true;
  EXPECT_LT(call.Run(12).lost_voice, 0.33);
}

// Such as a deep voice that dwells on a vowel.
TEST(EchoToneTest, ADeepToneDoesNotComeBack) {
  for (double hz = 110; hz <= 130; hz += 2) {
    SCOPED_TRACE(testing::Message() << hz << " Hz");
    Canceller call(16000);
    call.room.noise = 0;
    call.room.delay_ms = 70;
    call.room.far_talks = true;
    // Speech comes first, so that the filter has learnt the room before the tone takes over.
    call.Run(6);
    // far_sound goes before far_talks in the room, so the speech stops here. The room passes its
    // running position, which keeps the tone's phase unbroken from block to block.
    call.room.far_sound = [hz](size_t sample) {
      return 8000 * std::sin(2 * std::numbers::pi * hz * static_cast<double>(sample) / 16000);
    };
    // Judged in pieces of 0.2 s, or a short return of the tone would vanish in the mean of the
    // whole second.
    for (int piece = 0; piece < 5; ++piece) {
      const Heard heard = call.Run(0.2);
      EXPECT_LT(heard.out_db, heard.in_db - 35) << piece;
    }
  }
}

// A chord of four notes with vibrato.
std::function<double(size_t)> Chord(double lowest_hz) {
  constexpr size_t kPeriod = 4096;
  constexpr double kTurn = 2 * std::numbers::pi;
  // One period of a note with eight harmonics, falling as 1/harmonic. They add up to at most 1800
  // * 2.72, about 4900, and four notes to some 19600, so the room's cast to int16_t cannot
  // overflow.
  std::vector<double> tone(kPeriod);
  for (size_t i = 0; i < kPeriod; ++i) {
    for (int harmonic = 1; harmonic <= 8; ++harmonic) {
      tone[i] += 1800.0 / harmonic * std::sin(harmonic * (kTurn * i / kPeriod + harmonic));
    }
  }
  // Each note keeps its own place in the table and steps on by its momentary pitch: 155.6 Hz is
  // about 39.8 entries a sample. The places live in the function object, so it must be called once
  // for each sample, in order, and only for a room at 16000 Hz.
  return [=, positions = std::vector<double>(4)](size_t sample) mutable {
    constexpr double kNotes[] = {1, 1.26, 1.498, 2};
    // The pitch sways by 0.4 % either way, 5.5 times a second.
    const double vibrato = 1 + 0.004 * std::sin(kTurn * 5.5 * static_cast<double>(sample) / 16000);
    double sum = 0;
    for (int note = 0; note < 4; ++note) {
      positions[note] += lowest_hz * kNotes[note] * vibrato / 16000 * kPeriod;
      sum += tone[static_cast<size_t>(positions[note]) % kPeriod];
    }
    return sum;
  };
}

// It sounds alike at many delays, and none of them may be taken for that of the echo. Nor is it a
// noise to fill up with.
TEST(EchoToneTest, MusicDoesNotComeBack) {
  for (double lowest_hz : {155.6, 164.86, 174.67}) {
    SCOPED_TRACE(testing::Message() << lowest_hz << " Hz");
    Canceller call(16000, {.delay_mode = 1, .metrics_mode = true, .delay_logging = true});
    call.room.delay_ms = 70;
    call.room.far_sound = Chord(lowest_hz);
    call.Run(3);
    // After 3 s to settle, each of the next 21 seconds must pass by itself, so one wrong delay
    // taken up for a while is noticed.
    for (int second = 3; second < 24; ++second) {
      const Heard heard = call.Run(1);
      EXPECT_LT(heard.out_db, heard.in_db - 28) << second;
    }
  }
}

// The noise suppressor learns from what is filled up with, and would not know the fan.
TEST(EchoNoiseTest, SoonFillsUpWithTheNoiseOfAFanThatBegins) {
  Canceller call(16000);
  call.room.far_talks = true;
  call.Run(10);
  call.room.noise = 100;  // 40 dB
  call.Run(7);
  for (int half_second = 0; half_second < 20; ++half_second) {
    // The far end still talks, so with the echo removed the level should be that of the fan alone.
    // The check has two sides: 36 dB would be too thin a filling and 42 too loud.
    EXPECT_NEAR(call.Run(0.5).out_db, 39, 3) << half_second;
  }
}

// Nobody who talks for long may hear hiss in answer.
TEST(EchoNoiseTest, DoesNotFillUpWithWhatIsLeftOfALongEcho) {
  Canceller call(16000);
  call.room.clock_ppm = 60;
  call.room.gain = 1;
  call.room.far_talks = true;
  call.Run(5);
  // The room's own noise of 5 is 14 dB, so 11 dB are left for what remains of an echo at full gain
  // that slips by about one sample a second.
  for (int second = 5; second < 25; ++second) EXPECT_LT(call.Run(1).out_db, 25) << second;
}

// A plain mean of 9, 7 and 5 would be 7, so the expected 9 shows that the lower values are left
// out. The steady series has no value above the others and must still yield one.
TEST(EchoMetricsTest, KnowsAValueThatDoesNotRise) {
  EchoStats steady, falling;
  for (float value : {9.f, 7.f, 5.f}) {
    steady.Add(9);
    falling.Add(value);
  }
  EXPECT_EQ(steady.upper_mean, 9);
  EXPECT_EQ(falling.upper_mean, 9);
}

// An engine, say: each 37 ms are much like those before.
std::function<double(size_t)> RepeatingSound() {
  // 592 samples are 37 ms at 16000 Hz. Each place in the period keeps 0.9 of its last value and
  // gets up to 2048 of fresh noise, so it stays within 2048 / (1 - 0.9) = 20480 and fits int16_t.
  return [random = std::mt19937(1), period = std::vector<double>(592)](size_t sample) mutable {
    double& value = period[sample % period.size()];
    value = 0.9 * value + static_cast<double>(random() % 4096) - 2048;
    return value;
  };
}

TEST(EchoDelayTest, CorrectsWhatTheDeviceStates) {
  const struct {
    // As the cases have it, mode 0 leaves the stated delay alone, mode 1 corrects it within 15 to
    // 30 s and mode 2 within 4 s.
    int stated_ms, true_ms, delay_mode;
    double seconds;
    bool is_corrected;
    bool far_repeats = false;
  } kCases[] = {
      {40, 200, 1, 15, true}, {40, 200, 2, 4, true},  {40, 200, 0, 15, false},
      {60, 70, 1, 15, false}, {130, 60, 1, 30, true}, {60, 70, 2, 4, false, true},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message()
                 << c.stated_ms << " for " << c.true_ms << ", mode " << c.delay_mode);
    Canceller call(16000,
                   {.delay_mode = c.delay_mode, .metrics_mode = true, .delay_logging = true});
    call.stated_delay_ms = c.stated_ms;
    call.room.delay_ms = c.true_ms;
    call.room.far_talks = true;
    // Such a sound matches itself every 37 ms, so no delay may be adopted on its evidence.
    if (c.far_repeats) call.room.far_sound = RepeatingSound();
    call.Run(c.seconds);
    const Heard heard = call.Run(4);
    // Without a correction the echo is still in reach if it comes less than 20 ms later than
    // stated: 70 for 60 is, 200 for 40 is not.
    const bool is_reached = c.is_corrected || c.true_ms - c.stated_ms < 20;
    if (is_reached) {
      EXPECT_LT(heard.out_db, heard.in_db - 35);
    } else {
      // Out of reach, most of the echo has to come through; a large loss would mean that it was
      // removed by some other way than the case describes.
      EXPECT_GT(heard.out_db, heard.in_db - 15);
    }
    // Checked both ways: a shift where none is due fails as well.
    EXPECT_EQ(RtcAec_delay_shift_ms(call.aec.get()) != 0, c.is_corrected);
  }
}

TEST(EchoDelayTest, FindsTheEchoThatMovesInMidCall) {
  const struct {
    int from_ms, to_ms;
  } kCases[] = {{60, 80}, {80, 120}, {60, 140}, {60, 370}, {60, 10}, {220, 140}, {200, 60}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << c.from_ms << " to " << c.to_ms);
    Canceller call(16000, {.delay_mode = 1, .metrics_mode = true, .delay_logging = true});
    EXPECT_EQ(RtcAec_SetMagicId(call.aec.get(), 0, 1, 0, 0), 0);
    call.room.delay_ms = c.from_ms;
    call.room.far_talks = true;
    call.Run(12);
    // Somebody talking here does not hide the echo, and does not count as a lost one.
    call.room.near_talks = true;
    // Read before the next run, so it is the correction found while only the far end talked. After
    // 14 s more, 8 of them with both talking, it must be the same.
    const int32_t correction_ms = RtcAec_delay_shift_ms(call.aec.get());
    call.Run(8);
    call.room.near_talks = false;
    call.Run(1);
    const Heard before = call.Run(5);
    EXPECT_LT(before.out_db, before.in_db - 25);
    EXPECT_EQ(RtcAec_delay_shift_ms(call.aec.get()), correction_ms);

    // There and back again, so that the first move may not hinder finding the second.
    for (int delay_ms : {c.to_ms, c.from_ms}) {
      SCOPED_TRACE(testing::Message() << "now " << delay_ms);
      call.room.delay_ms = delay_ms;
      // Half a second is allowed for finding the echo; the 4 s after it are judged piece by piece.
      call.Run(0.5);
      for (int half_second = 0; half_second < 8; ++half_second) {
        const Heard heard = call.Run(0.5);
        EXPECT_LT(heard.out_db, heard.in_db - 20) << half_second;
      }
    }
  }
}

// Another loudspeaker, say. What was corrected for the first device is far too much for the second.
TEST(EchoDelayTest, FindsTheEchoOfADeviceThatStatesLess) {
  struct Device {
    int delay_ms, stated_delay_ms;
  };
  // The last case is the widest: 240 stated for 40 is 200 ms too much, 60 for 200 is 140 too
  // little, so the correction has to swing by 340 ms.
  const struct {
    int rate;
    Device first, second;
  } kCases[] = {{16000, {40, 80}, {40, 40}},
                {16000, {40, 110}, {40, 40}},
                {16000, {40, 140}, {40, 40}},
                {8000, {40, 240}, {200, 60}}};
  for (const auto& c : kCases) {
    Canceller call(c.rate, {.delay_mode = 1, .metrics_mode = true, .delay_logging = true});
    // Both delays change between two blocks, as they would when one device replaces another.
    const auto change = [&call](const Device& device) {
      call.room.delay_ms = device.delay_ms;
      call.stated_delay_ms = device.stated_delay_ms;
    };
    call.room.far_talks = true;
    change(c.first);
    call.Run(12);
    for (const Device& device : {c.second, c.first, c.second}) {
      SCOPED_TRACE(testing::Message() << c.first.stated_delay_ms << " ms stated for "
                                      << c.first.delay_ms << ", now " << device.stated_delay_ms);
      change(device);
      // 1.5 s are allowed for the search. With the 10.5 s judged below, each device stays for 12
      // s, as long as the first did.
      call.Run(1.5);
      for (int half_second = 0; half_second < 21; ++half_second) {
        const Heard heard = call.Run(0.5);
        EXPECT_LT(heard.out_db, heard.in_db - 20) << half_second;
      }
    }
  }
}

// At the start the filter knows nothing yet, and may not be taken to have the echo.
TEST(EchoDelayTest, SoonFindsTheEchoOfADeviceThatStatesTooMuch) {
  for (int delay_ms : {50, 60, 70}) {
    Canceller call(16000, {.delay_mode = 1, .metrics_mode = true, .delay_logging = true});
    call.room.delay_ms = delay_ms;
    call.stated_delay_ms = delay_ms + 100;
    call.room.far_talks = true;
    call.Run(1);
    // Judged from 1.0 to 1.5 s after the start, so a correction of 100 ms must be in place within
    // the first second.
    const Heard heard = call.Run(0.5);
    EXPECT_LT(heard.out_db, heard.in_db - 22) << delay_ms;
  }
}

// The other side takes breath before there was enough to find the echo by.
TEST(EchoDelayTest, FindsTheEchoThatMovesBeforeAPause) {
  for (double seconds : {12.75, 13.5, 14.25, 14.5}) {
    SCOPED_TRACE(testing::Message() << "after " << seconds);
    Canceller call(16000, {.delay_mode = 1, .metrics_mode = true, .delay_logging = true});
    call.stated_delay_ms = 75;
    call.room.delay_ms = 80;
    call.room.far_talks = true;
    call.Run(seconds);
    // Only 0.1 s of speech at the new delay comes before the pause and 0.3 s after it, so the
    // search has 0.4 s of sound in all before the echo is judged. The different starts put the
    // move at different places in the speech.
    call.room.delay_ms = 60;
    call.Run(0.1);
    call.room.far_talks = false;
    call.Run(0.4);
    call.room.far_talks = true;
    call.Run(0.3);
    const Heard heard = call.Run(1);
    EXPECT_LT(heard.out_db, heard.in_db - 25);
  }
}

// What a busy machine does to the devices.
TEST(EchoDelayTest, KeepsTheEchoAwayWhileTheDevicesStumble) {
  const struct {
    const char* name;
    // Upsets the call once. It may run blocks itself, but their sound is not judged.
    void (*stumble)(Canceller& call);
    double least_loss_db;  // in each half second afterwards
    std::vector<int> stated_delays_ms = {40, 48};
  } kCases[] = {
      {"the microphone comes first now and then",
       [](Canceller& call) { call.records_first = !call.records_first; }, 33},
      {"both are late for a moment",
       [](Canceller& call) {
         // Twelve blocks whose surplus shrinks by 8 ms each: a stated 40 becomes 136, 128 and so
         // on down to 48. Each surplus is taken off again, so the old value stands afterwards.
         for (int late_ms = 96; late_ms > 0; late_ms -= 8) {
           call.stated_delay_ms += late_ms;
           call.Run(0.01);
           call.stated_delay_ms -= late_ms;
         }
       },
       33},
      {"too much is stated, and nothing for a moment",
       [](Canceller& call) {
         // States 0 for five blocks, then puts the former value back.
         const int stated_delay_ms = std::exchange(call.stated_delay_ms, 0);
         call.Run(0.05);
         call.stated_delay_ms = stated_delay_ms;
       },
       33,
       {140}},
      {"70 ms are lost", [](Canceller& call) { call.LoseRecorded(7); }, 15},
  };
  for (const auto& c : kCases) {
    for (int stated_delay_ms : c.stated_delays_ms) {
      SCOPED_TRACE(testing::Message() << c.name << ", " << stated_delay_ms << " ms stated");
      Canceller call(16000, {.delay_mode = 1, .metrics_mode = true, .delay_logging = true});
      call.stated_delay_ms = stated_delay_ms;
      call.room.far_talks = true;
      call.Run(8);
      for (int i = 0; i < 3; ++i) {
        c.stumble(call);
        for (int half_second = 0; half_second < 4; ++half_second) {
          // No time is allowed to recover: the first half second right after the stumble counts
          // too.
          const Heard heard = call.Run(0.5);
          EXPECT_LT(heard.out_db, heard.in_db - c.least_loss_db) << i << ", " << half_second;
        }
      }
    }
  }
}

// What is stated decides where in the filter the echo lies.
TEST(EchoDelayTest, LetsAVoiceThroughWhateverTheDevicesState) {
  // The echo is at 60 ms, so it lies from 16 ms later to 32 ms earlier than stated.
  for (int stated_delay_ms = 44; stated_delay_ms <= 92; stated_delay_ms += 4) {
    Canceller call(16000, {.delay_mode = 1, .metrics_mode = true, .delay_logging = true});
    call.stated_delay_ms = stated_delay_ms;
    call.room.gain = 1;
    call.room.far_talks = true;
    call.Run(10);
    call.room.near_talks = true;
    EXPECT_LT(call.Run(12).lost_voice, 0.25) << stated_delay_ms;
  }
}

// The filter follows its echo, and learns little while somebody talks here, or it would lose a
// faint echo.
TEST(EchoDelayTest, LetsAVoiceThroughHoweverLoudTheEcho) {
  const struct {
    const char* name;
    int stated_delay_ms, new_delay_ms;
    double seconds_before, seconds;  // in which both talk
    double most_lost;
  } kCases[] = {{"the echo stays", 60, 60, 0, 12, 0.05}, {"it moves", 44, 48, 4, 4, 0.2}};
  for (const auto& c : kCases) {
    double lost = 0;
    for (double gain : {0.1, 0.2, 0.5, 1.0, 1.5}) {
      Canceller call(16000, {.delay_mode = 1, .metrics_mode = true, .delay_logging = true});
      call.stated_delay_ms = c.stated_delay_ms;
      call.room.gain = gain;
      call.room.far_talks = true;
      call.Run(10);
      call.room.near_talks = true;
      // With 0 seconds this run has no blocks, and its figures, which would mean nothing, are
      // dropped.
      call.Run(c.seconds_before);
      call.room.delay_ms = c.new_delay_ms;
      // Divided by the number of gains, so lost is their mean. The divisor has to follow if the
      // list of gains changes.
      lost += call.Run(c.seconds).lost_voice / 5;
    }
    EXPECT_LT(lost, c.most_lost) << c.name;
  }
}

// Nor is a voice taken for an echo that has moved.
TEST(EchoDelayTest, LetsAVoiceThroughWhileTheDevicesStumble) {
  const struct {
    const char* name;
    double gain;
    int jitter_ms, lost_blocks;
  } kCases[] = {
      {"sound is lost where there is no echo", 0, 0, 7},
      {"the devices' usual jitter", 1.5, 15, 0},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    Canceller call(16000);
    call.room.gain = c.gain;
    call.room.far_talks = true;
    call.Run(6);
    // The jitter starts only after 6 s of steady statements, and has 6 s of its own before anybody
    // talks here.
    call.jitter_ms = c.jitter_ms;
    call.Run(6);
    call.room.near_talks = true;
    double lost = 0;
    for (int second = 0; second < 8; ++second) {
      // In the first case 70 ms go missing before each second. With a gain of 0 there is no echo
      // at all, so whatever is lost of the voice is lost for nothing.
      call.LoseRecorded(c.lost_blocks);
      lost += call.Run(1).lost_voice / 8;
    }
    EXPECT_LT(lost, 0.25);
  }
}

TEST(EchoDelayTest, FindsTheEchoThatMovesAgain) {
  for (int stated_delay_ms : {60, 160}) {  // 160 is 100 too much
    SCOPED_TRACE(testing::Message() << stated_delay_ms << " ms stated");
    Canceller call(16000, {.delay_mode = 1, .metrics_mode = true, .delay_logging = true});
    call.stated_delay_ms = stated_delay_ms;
    call.room.far_talks = true;
    call.Run(8);
    // Moves of 80, 80, 160, 120 and 40 ms, later and earlier in turn until the last two, with 3 s
    // at each place.
    for (int delay_ms : {140, 60, 220, 100, 60}) {
      call.room.delay_ms = delay_ms;
      call.Run(0.5);
      for (int half_second = 0; half_second < 5; ++half_second) {
        const Heard heard = call.Run(0.5);
        EXPECT_LT(heard.out_db, heard.in_db - 20) << delay_ms << ", " << half_second;
      }
    }
  }
}

TEST(EchoDelayTest, LetsAVoiceThroughWhileTheEchoMoves) {
  Canceller call(16000, {.delay_mode = 1, .metrics_mode = true, .delay_logging = true});
  call.room.far_talks = true;
  call.Run(8);
  call.room.near_talks = true;
  call.Run(4);
  double lost = 0;
  for (int delay_ms : {140, 60, 220, 60}) {
    call.room.delay_ms = delay_ms;
    // The time right after the move counts here, as that is when the voice is most likely to be
    // mistaken for echo.
    lost += call.Run(3).lost_voice / 4;
  }
  EXPECT_LT(lost, 0.25);
}

TEST(EchoDelayTest, GoesOnWhereTheCorrectionLeadsTooFar) {
  Canceller call(8000, {.delay_mode = 1, .metrics_mode = true, .delay_logging = true});
  call.stated_delay_ms = 0;
  call.room.delay_ms = 700;
  call.room.far_talks = true;
  EXPECT_TRUE(call.Run(0.05).is_untouched);  // measures first
  call.Run(1);
  // For 15 s, each piece of five blocks must come out changed somewhere. Sound that passed
  // straight through would mean that the canceller had gone back to waiting.
  for (int i = 0; i < 300; ++i) ASSERT_FALSE(call.Run(0.05).is_untouched) << i;
}

TEST(EchoDeviceTest, FollowsTheModelAndTheRoute) {
  // Model 8 appears with two routes and different results, so neither number decides alone.
  const struct {
    int magic_id, routing;
    int high_sample;     // for one of 10000 while only the near end talks
    int return_loss_db;  // as measured, of a room that has 6
  } kCases[] = {
      {0, 1, 10000 / 1, 6}, {2, 1, 5000, 6},   {9, 2, 1000, 6},  {17, 3, 10, 6},
      {3, 1, 1, 6},         {6, 0, 10000, 12}, {8, 3, 1000, 18}, {8, 2, 10000, 6},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << "model " << c.magic_id << ", route " << c.routing);
    Canceller call(32000);
    EXPECT_EQ(RtcAec_SetMagicId(call.aec.get(), c.magic_id, c.routing, 0, 0), 0);
    call.room.far_talks = true;
    call.Run(6);
    AecMetrics metrics;
    // Measured while the far end talks, before the near end takes over for the check of the upper
    // band.
    RtcAec_GetMetrics(call.aec.get(), &metrics);
    EXPECT_NEAR(metrics.erl.average, c.return_loss_db, 2);
    call.room.far_talks = false;
    call.room.near_talks = true;
    call.Run(2);
    // The margin is 5 %: 1000 may be off by 50, but 10 and 1 must be met exactly, as samples are
    // whole numbers.
    EXPECT_NEAR(call.high.back(), c.high_sample, 0.05 * c.high_sample);
  }
}

TEST(EchoSuppressionTest, RulesForLoudEchoNeedMetrics) {
  const struct {
    bool nlp_enabled, metrics_mode;
    bool has_extra;
  } kCases[] = {{true, true, true}, {true, false, false}, {false, true, false}};
  for (const auto& c : kCases) {
    Canceller call(16000, {.nlp_enabled = c.nlp_enabled, .metrics_mode = c.metrics_mode});
    call.room.far_talks = true;
    int32_t most = 0;
    for (int i = 0; i < 400; ++i) {
      call.Run(0.02);
      // The highest value over 8 s, asked for every 20 ms, since the extra suppression may come
      // and go.
      most = std::max(most, RtcAec_GetExtraSuppression(call.aec.get()));
    }
    EXPECT_EQ(most > 0, c.has_extra) << c.nlp_enabled << c.metrics_mode;
  }
}

// Runs with the undefined-behaviour sanitizer as well.
TEST(EchoExtremesTest, SurvivesSilenceAndFullScale) {
  Canceller call(32000);
  std::mt19937 random(3);
  std::vector<int16_t> far(160), near(160), high(160);
  // Gives the same samples to the far end, the near end and the upper band, and returns the summed
  // squares of the near output, so 0 means that each sample was 0.
  const auto run = [&](int blocks, auto next) {
    double sum = 0;
    for (int block = 0; block < blocks; ++block) {
      for (int i = 0; i < 160; ++i) far[i] = near[i] = high[i] = next(i);
      RtcAec_BufferFarend(call.aec.get(), far.data(), 160);
      RtcAec_Process(call.aec.get(), near.data(), high.data(), near.data(), high.data(), 160, 10,
                     0);
      for (double sample : near) sum += sample * sample;
    }
    return sum;
  };
  const auto silence = [](int) { return int16_t{0}; };
  // Alternates between the two ends of the range from sample to sample, the fastest change there
  // can be.
  const auto square = [](int i) { return i % 2 ? INT16_MAX : INT16_MIN; };
  const auto noise = [&](int) { return static_cast<int16_t>(random()); };
  run(100, silence);
  run(300, square);
  run(300, noise);
  run(300, silence);
  // The silent run before it, 3 s long, gives what remains time to die away; from then on the
  // output must be exactly zero.
  EXPECT_EQ(run(300, silence), 0);  // no noise either when the far end has been silent for long

  // Nothing of it has stayed behind.
  call.room.far_talks = true;
  call.Run(6);
  const Heard heard = call.Run(4);
  EXPECT_LT(heard.out_db, heard.in_db - 30);
}

TEST(EchoErrorTest, NamesTheReason) {
  Aec* created = nullptr;
  ASSERT_EQ(RtcAec_Create(&created), 0);
  const std::unique_ptr<Aec, Free> aec(created);
  int16_t block[160] = {};
  const auto process = [&](int16_t* near, int16_t* high, int count, int delay_ms) {
    return RtcAec_Process(created, near, high, near, high, count, delay_ms, 0);
  };
  EXPECT_EQ(process(block, nullptr, 160, 0), -1);
  EXPECT_EQ(RtcAec_get_error_code(created), kAecUninitializedError);
  EXPECT_EQ(RtcAec_Init(created, 48000, 48000), -1);
  EXPECT_EQ(RtcAec_Init(created, 16000, 96001), -1);
  EXPECT_EQ(RtcAec_get_error_code(created), kAecBadParameterError);
  // At this rate the upper band is required, which is why a null one counts as an error in the
  // first case below.
  ASSERT_EQ(RtcAec_Init(created, 32000, 48000), 0);

  const struct {
    int16_t *near, *high;
    int count, delay_ms, error;
  } kCases[] = {{block, nullptr, 160, 0, kAecNullPointerError},
                {nullptr, block, 160, 0, kAecNullPointerError},
                {block, block, 100, 0, kAecBadParameterError},
                {block, block, 160, -5, kAecBadParameterWarning},
                {block, block, 160, 700, kAecBadParameterWarning}};
  for (const auto& c : kCases) {
    // Warnings return -1 just as errors do, so only the error code tells them apart.
    EXPECT_EQ(process(c.near, c.high, c.count, c.delay_ms), -1);
    EXPECT_EQ(RtcAec_get_error_code(created), c.error);
  }
  EXPECT_EQ(RtcAec_set_config(created, {.nlp_mode = 3}), -1);
  EXPECT_EQ(RtcAec_BufferFarend(created, nullptr, 160), -1);
  // A block is 160 samples even at 32000 Hz; the upper band does not make it 320.
  EXPECT_EQ(RtcAec_BufferFarend(created, block, 320), -1);
  int32_t median, deviation;
  float poor;
  // The delay log has not been switched on, as the only configuration offered was refused.
  EXPECT_EQ(RtcAec_GetDelayMetrics(created, &median, &deviation, &poor), -1);
  EXPECT_EQ(RtcAec_get_error_code(created), kAecUnsupportedFunctionError);
}

}  // namespace
}  // namespace OrvanRTC
