// A gap in the audio, from the last sample before it to the way back into decoded audio.
#include <gtest/gtest.h>

#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_coding/jitter_buffer/background_noise.h"
#include "modules/audio_coding/jitter_buffer/decoder_database.h"
#include "modules/audio_coding/jitter_buffer/expand.h"
#include "modules/audio_coding/jitter_buffer/merge.h"
#include "modules/audio_coding/jitter_buffer/normal.h"
#include "modules/audio_coding/jitter_buffer/random_vector.h"
#include "modules/audio_coding/jitter_buffer/sync_buffer.h"
#include "tests/modules/audio_coding/jitter_buffer/test_signals.h"

namespace OrvanRTC {
namespace {

// Plays decoded audio and gaps as the jitter buffer does, 10 ms at a time.
class Player {
 public:
  // The parts hold pointers and references to each other, so the members below must stay declared
  // in this order: noise, sync and random before expand, expand before merge and normal. The sync
  // buffer holds 1.44 seconds at any rate, 11520 samples at 8 kHz.
  explicit Player(int rate_hz, int num_channels = 1)
      : rate(rate_hz),
        channels(num_channels),
        noise(num_channels),
        sync(num_channels, 11520 * rate_hz / 8000),
        expand(&noise, &sync, &random, rate_hz, num_channels),
        merge(rate_hz, num_channels, &expand, &sync),
        normal(rate_hz, &decoders, noise, &expand),
        mute_factors(num_channels, 16384) {
    SplInit();
    // Without background noise a gap fades to exact zeros, and the level measured in it is that of
    // the concealment alone.
    noise.set_mode(BackgroundNoise::kOff);
    // The last overlap_length() samples are kept back unplayed from the start, as Expand and Merge
    // still blend into them. The output therefore lags the input by that much.
    sync.SetNextIndex(sync.Size() - expand.overlap_length());
  }

  // The length counts the samples of all channels together. last_mode is still that of the
  // previous block when Normal runs, which lets it blend after a gap; only then is it updated.
  void PlayDecoded(const int16_t* samples, int length) {
    AudioMultiVector block(channels);
    normal.Process(samples, length, last_mode, mute_factors.data(), &block);
    last_mode = kModeNormal;
    Play(block);
  }

  void PlayConcealment(int ms) {
    for (int done = 0; done < ms; done += 10) {
      // One call of Expand gives one pitch period, which may be shorter or longer than 10 ms. With
      // 113 samples at 16 kHz, two calls are needed for the first 160; what is left over serves
      // the next round.
      while (sync.UnplayedLength() - expand.overlap_length() < rate / 100) {
        AudioMultiVector block(channels);
        expand.Process(&block);
        sync.PushBack(block);
      }
      last_mode = kModeExpand;
      // The concealment is already in the sync buffer, so an empty block is pushed just to play
      // what is there.
      Play(AudioMultiVector(channels));
    }
  }

  int MergeDecoded(const int16_t* samples, int length) {
    AudioMultiVector block(channels);
    const int added = merge.Process(samples, length, mute_factors.data(), &block);
    EXPECT_EQ(added, block.Size());
    // Ends the gap. Without the reset the next gap would go on with the lags and the fading of
    // this one. It has to follow Merge, which still draws on Expand for its overlap.
    expand.Reset();
    last_mode = kModeMerge;
    Play(block);
    return added;
  }

  const int rate;
  const int channels;
  BackgroundNoise noise;
  SyncBuffer sync;
  RandomVector random;
  Expand expand;
  Merge merge;
  DecoderDatabase decoders;
  Normal normal;
  std::vector<int16_t> mute_factors;
  Modes last_mode = kModeNormal;
  std::vector<int16_t> output;  // interleaved

 private:
  // Everything but the look-ahead.
  void Play(const AudioMultiVector& block) {
    sync.PushBack(block);
    // Leaves the look-ahead alone and rounds down to whole blocks of 10 ms. With 420 samples
    // beyond the look-ahead at 16 kHz, 320 are played and 100 wait for the next call.
    const int length =
        (sync.UnplayedLength() - expand.overlap_length()) / (rate / 100) * (rate / 100);
    std::vector<int16_t> played(length * channels);
    sync.ReadNextInterleaved(length, played.data());
    output.insert(output.end(), played.begin(), played.end());
  }
};

class EveryRate : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Concealment, EveryRate, testing::Values(8000, 16000, 32000, 48000));

TEST_P(EveryRate, HeldVowelKeepsItsPitchOverAGapAndBack) {
  const int rate = GetParam();
  for (const int pitch_hz : {95, 140, 230}) {
    for (const bool merged : {false, true}) {
      SCOPED_TRACE(testing::Message() << pitch_hz << " Hz, merged " << merged);
      // Rounded down to whole samples: 140 Hz at 16 kHz gives 114.
      const int period = rate / pitch_hz;
      const std::vector<int16_t> vowel = Vowel(rate, period, rate);
      const int gap_start = rate / 4;
      Player player(rate);
      player.PlayDecoded(vowel.data(), gap_start);
      // Marks where the concealment begins in the output. It is taken from the output and not from
      // gap_start, since the two need not agree.
      const size_t gap = player.output.size();
      player.PlayConcealment(60);
      // Within the gap the level holds for a while, and the talker sounds as before.
      EXPECT_GT(Rms(&player.output[gap], rate / 50), 0.7 * Rms(&vowel[gap_start], rate / 50));
      // The decoded audio resumes 60 ms later in the vowel, as if the packets in between were
      // lost, so its pulses are where the talker would have had them.
      const int after = gap_start + rate * 60 / 1000;
      if (merged) {
        player.MergeDecoded(&vowel[after], rate / 10);
      } else {
        player.PlayDecoded(&vowel[after], rate / 10);
      }
      // Starts three periods before the gap and runs to the end, so that both joints lie within
      // the measured stretch.
      const std::vector<int> distances =
          PulseDistances({player.output.begin() + gap - 3 * period, player.output.end()}, period);
      // Too few distances would let the loop below pass without having tested much.
      ASSERT_GE(distances.size(), 8u);
      int uneven = 0;
      for (const int distance : distances) {
        // Allows 5 percent and one sample: a period of 114 may be off by 6.
        if (std::abs(distance - period) > period / 20 + 1) ++uneven;
      }
      // Merging shifts the new audio until it fits; without it one joint may be uneven.
      EXPECT_LE(uneven, merged ? 0 : 1) << testing::PrintToString(distances);
    }
  }
}

TEST_P(EveryRate, HissDoesNotTurnIntoATone) {
  const int rate = GetParam();
  // The hiss is centred at 0.35 of the sampling rate, 5600 Hz at 16 kHz, so it has no pitch that
  // the concealment could rightly repeat.
  const std::vector<int16_t> hiss =
      ScaledToPeak(Resonate(WhiteNoise(rate / 2), rate * 0.35, rate * 0.1, rate), 8000);
  Player player(rate);
  player.PlayDecoded(hiss.data(), static_cast<int>(hiss.size()));
  const size_t gap = player.output.size();
  player.PlayConcealment(80);
  // Only the first 40 of the 80 ms are measured, before the fading weighs in too much.
  const int length = rate * 40 / 1000;
  const int16_t* const concealed = &player.output[gap];
  EXPECT_GT(Rms(concealed, length), 0.2 * Rms(hiss.data(), length));
  // From 2.5 ms on, where a repeated cycle would show.
  EXPECT_LT(Periodicity(concealed, length, rate / 400, rate / 66), 0.6);
}

TEST_P(EveryRate, LongGapsFadeAwaySoonerWithoutAPacketInSight) {
  const int rate = GetParam();
  const std::vector<int16_t> vowel = Vowel(rate, rate / 150, rate / 2);
  int silent_after_ms[2];
  for (const bool packet_near : {false, true}) {
    Player player(rate);
    player.PlayDecoded(vowel.data(), static_cast<int>(vowel.size()));
    int ms = 0;
    // The limit of 5000 ms ends the loop if the gain never reaches zero; the checks at the end
    // then fail.
    while (player.expand.MuteFactor(0) > 0 && ms < 5000) {
      player.PlayConcealment(10);
      // A distance of rate / 50 samples says that a packet waits 20 ms ahead, and -1 that none is
      // known. It is set anew after every 10 ms and takes effect from the second block on.
      player.expand.set_next_packet_distance(packet_near ? rate / 50 : -1);
      ms += 10;
    }
    silent_after_ms[packet_near] = ms;
    // The gain is zero for newly made audio, but older audio still waits in the sync buffer.
    // Another 30 ms plays it out before the last sample is checked.
    player.PlayConcealment(30);
    EXPECT_EQ(player.output.back(), 0);
  }
  EXPECT_GT(silent_after_ms[false], 50);
  EXPECT_LT(silent_after_ms[false], silent_after_ms[true]);
  EXPECT_LT(silent_after_ms[true], 1500);
}

TEST(Concealment, SilenceStaysSilent) {
  Player player(16000);
  player.PlayConcealment(100);
  EXPECT_EQ(SplMaxAbsW16(player.output.data(), static_cast<int>(player.output.size())), 0);
}

TEST(Concealment, TakesTheThreeLagsInTurn) {
  Player player(16000);
  const std::vector<int16_t> speech = Vowel(16000, 113, 8000);
  player.PlayDecoded(speech.data(), 8000);
  std::vector<int> lengths;
  for (int i = 0; i < 6; ++i) {
    AudioMultiVector period(1);
    // Expand is called directly and its output is not pushed, so that the length of each single
    // period can be seen.
    player.expand.Process(&period);
    lengths.push_back(period.Size());
  }
  // The lags are not taken in a circle but there and back: first, second, third, second, first,
  // second. A circle would make the fourth length equal to the first.
  EXPECT_EQ(lengths[3], lengths[1]);
  EXPECT_EQ(lengths[4], lengths[0]);
  EXPECT_EQ(lengths[5], lengths[1]);
  EXPECT_LE(*std::max_element(lengths.begin(), lengths.end()), player.expand.max_lag());
  for (const int length : lengths) EXPECT_NEAR(length, 113, 4);
}

TEST_P(EveryRate, MergeFollowsALoudEntranceFromTheLevelOfTheGap) {
  const int rate = GetParam();
  const std::vector<int16_t> quiet = Vowel(rate, rate / 120, rate / 2, 1500);
  const std::vector<int16_t> loud = Vowel(rate, rate / 120, rate / 2, 24000);
  Player player(rate);
  player.PlayDecoded(quiet.data(), rate / 2);
  player.PlayConcealment(40);
  const size_t joint = player.output.size();
  player.MergeDecoded(loud.data(), rate / 10);
  // The new audio is 16 times louder than the old. In its first 10 ms it must still be held down,
  // and 50 ms after the joint it must be nearly at full level.
  EXPECT_LT(Rms(&player.output[joint], rate / 100), 0.6 * Rms(loud.data(), rate / 100));
  EXPECT_GT(Rms(&player.output[joint + rate / 20], rate / 50), 0.8 * Rms(loud.data(), rate / 50));
  // 16384 stands for a gain of 1, so the next block starts without any muting.
  EXPECT_EQ(player.mute_factors[0], 16384);
}

// Whatever a peer sends, the joint has room, and the next 10 ms are there.
TEST_P(EveryRate, MergeTakesAnyLengthOfOldAndNewAudio) {
  const int rate = GetParam();
  const std::vector<int16_t> speech = Vowel(rate, rate / 120, 48000);
  for (const int channels : {1, 2}) {
    // Goes from an empty look-ahead to far more audio than a merge needs; the lengths below go
    // from no new audio at all to 5760 samples per channel.
    for (const int unplayed : {0, 1, rate / 200, rate / 50, 1500, 6000}) {
      for (const int length : {0, 1, 7, rate / 100, rate / 100 + 1, 5760}) {
        SCOPED_TRACE(testing::Message() << channels << ' ' << unplayed << ' ' << length);
        Player player(rate, channels);
        player.PlayDecoded(speech.data(), rate / 4 * channels);
        player.PlayConcealment(10);
        // Leaves exactly this many samples unplayed, whatever the concealment before has produced.
        player.sync.SetNextIndex(player.sync.Size() - unplayed);
        AudioMultiVector merged(channels);
        // Merge is called directly, because MergeDecoded would play the result at once and change
        // the length checked below.
        player.merge.Process(speech.data(), length * channels, player.mute_factors.data(), &merged);
        player.sync.PushBack(merged);
        EXPECT_GE(player.sync.UnplayedLength(), rate / 100 + player.expand.overlap_length());
      }
    }
  }
}

TEST(Normal, BlendsEveryChannelAfterConcealment) {
  Player player(48000, 2);
  std::vector<int16_t> stereo(2 * 24000);
  const std::vector<int16_t> voice = Vowel(48000, 400, 24000);
  for (int i = 0; i < 24000; ++i) {
    // The right channel is the left one inverted at half the level. Concealment and blending must
    // treat both alike, or this relation breaks at one of the joints.
    stereo[2 * i] = voice[i];
    stereo[2 * i + 1] = static_cast<int16_t>(-voice[i] / 2);
  }
  player.PlayDecoded(stereo.data(), 2 * 16000);
  player.PlayConcealment(40);
  // Resumes right where the audio stopped, although 40 ms were concealed. These are 1920 samples
  // or 4.8 periods, so the two signals do not meet in phase and the blend has real work to do.
  player.PlayDecoded(&stereo[2 * 16000], 2 * 7200);
  for (size_t i = 0; i < player.output.size(); i += 2) {
    ASSERT_NEAR(player.output[i + 1], -player.output[i] / 2, 400) << i;
  }
}

TEST(Normal, ComesInSoftlyAfterComfortNoise) {
  Player player(16000);
  player.decoders.RegisterPayload(98, kDecoderCNGwb);
  // Normal fades over from the comfort noise and so needs an active noise decoder to take it from.
  player.decoders.SetActiveCngDecoder(98);
  const std::vector<int16_t> loud(320, 16000);
  player.last_mode = kModeRfc3389Cng;
  AudioMultiVector output(1);
  player.normal.Process(loud.data(), 320, kModeRfc3389Cng, player.mute_factors.data(), &output);
  // The new audio rises over the first 16 samples, 1 ms at 16 kHz, and is untouched from there on.
  EXPECT_LT(output[0][0], 2000);
  for (int i = 1; i < 16; ++i) EXPECT_GT(output[0][i], output[0][i - 1]);
  for (int i = 16; i < 320; ++i) ASSERT_EQ(output[0][i], 16000);
}

}  // namespace
}  // namespace OrvanRTC
