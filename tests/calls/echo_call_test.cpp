// Whole calls over loudspeaker and microphone in one room: A must not hear itself come back from B.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include "likeness.h"
#include "tools/recorded_speech.h"
#include "two_engine_call.h"

namespace OrvanRTC {
namespace {

constexpr double kEchoLossDb = 6;  // a gain of 0.5

// Stretches of the call, in seconds. A takes breath once, which tells what is quiet.
struct Stretch {
  double from, to;
};
const std::vector<Stretch> kATalks{{0.5, 4}, {4.4, 8.5}, {13.5, 18}};
const std::vector<Stretch> kBTalks{{9.5, 12.5}, {13.5, 18}};
constexpr Stretch kOnlyA{6, 8.5}, kOnlyB{10, 12.5}, kBoth{14, 17.5};
constexpr double kShortCall = 19;

// Places speech on a timeline with silence between the stretches. These must be in ascending
// order, as the resize would otherwise cut off what is already there, and must end within the 60 s
// that are fetched.
std::vector<int16_t> Say(const std::string& language, const std::vector<Stretch>& stretches) {
  const std::vector<int16_t> speech = RecordedSpeech(language, 60);
  std::vector<int16_t> said;
  for (const Stretch& stretch : stretches) {
    said.resize(static_cast<size_t>(stretch.from * kCallRate));
    const size_t count = static_cast<size_t>((stretch.to - stretch.from) * kCallRate);
    // Speech is taken from the same position as in the call: the stretch from 4.4 to 8.5 s gets
    // seconds 4.4 to 8.5 of the recording, so stretches do not repeat each other.
    const auto begin = speech.begin() + static_cast<ptrdiff_t>(said.size());
    said.insert(said.end(), begin, begin + static_cast<ptrdiff_t>(count));
  }
  return said;
}

// Other stages than echo control stay off: they change levels, too.
std::string Profile(const std::string& echo_control, const std::string& codec = "L16") {
  // The echo setting is pasted in as a whole JSON member, such as "aecOn": false, without a comma
  // of its own.
  return R"({"audioEngine": {"applicationMode": 1, "nsOn": false, "agcOn": false, "codec": ")" +
         codec + "\", " + echo_control + "}}";
}

// The level relative to a mean square of 1, not to full scale: a sine of full scale has about 87
// dB. The added 1 makes digital silence 0 dB instead of minus infinity, and -1 tells that the
// sound ends before the stretch begins.
double LevelDb(const std::vector<int16_t>& sound, Stretch stretch) {
  const size_t begin = static_cast<size_t>(stretch.from * kCallRate);
  const size_t end = std::min(sound.size(), static_cast<size_t>(stretch.to * kCallRate));
  double sum = 0;
  for (size_t i = begin; i < end; ++i) sum += static_cast<double>(sound[i]) * sound[i];
  return begin < end ? 10 * std::log10(sum / static_cast<double>(end - begin) + 1) : -1;
}

// Of half a second as a rule: the delay may change in between.
double Likeness(const std::vector<int16_t>& said, const std::vector<int16_t>& heard,
                Stretch stretch) {
  constexpr LikenessSearch search = {.longest_delay = kCallRate * 6 / 10};
  std::vector<double> pieces;
  // The result is the median of the pieces. The 3.5 s in which both talk give seven of them, and
  // the fourth in order counts, so three pieces spoilt by a change of delay do no harm. The
  // stretch must not be empty.
  for (double from = stretch.from; from < stretch.to; from += 0.5) {
    pieces.push_back(search.Find(said, heard, static_cast<size_t>(from * kCallRate),
                                 static_cast<size_t>(kCallRate / 2)));
  }
  std::nth_element(pieces.begin(), pieces.begin() + pieces.size() / 2, pieces.end());
  return pieces[pieces.size() / 2];
}

// The noise of A's room; B's microphone hears nothing but its speaker and B.
std::vector<int16_t> WithNoise(std::vector<int16_t> said) {
  // Fills up to the length of the call, so the noise does not stop with the last word.
  said.resize(static_cast<size_t>(kShortCall * kCallRate));
  // A fixed start gives the same noise in all calls, which keeps their levels comparable.
  uint32_t random = 1;
  for (int16_t& sample : said) {
    random = random * 1664525 + 1013904223;
    // The four topmost bits give 0 to 15, hence noise from -8 to 7. The clamp keeps loud samples
    // from wrapping round.
    sample = static_cast<int16_t>(
        std::clamp(sample + static_cast<int>(random >> 28) - 8, -32768, 32767));
  }
  return said;
}

using Rooms = std::vector<CallSide::Room>;

// Only B's side differs between calls: its echo setting and its room. A has no echo path, so an
// echo that A hears was let through by B.
std::unique_ptr<TwoEngineCall> Call(const std::string& echo_control, const Rooms& rooms,
                                    const std::string& codec_of_a = "L16") {
  const CallSide a{.profile = Profile(R"("aecOn": true)", codec_of_a),
                   .said = WithNoise(Say("it", kATalks)),
                   .rooms = {}};
  const CallSide b{.profile = Profile(echo_control), .said = Say("fr", kBTalks), .rooms = rooms};
  return std::make_unique<TwoEngineCall>(a, b, kShortCall);
}

TEST(EchoCallTest, TheOtherSideDoesNotComeBack) {
  // A room entry holds the second from which it applies, then the delay and the gain of the path.
  // In the third case the speaker moves at 4 s, when A takes breath, and the echo is measured from
  // 6 s on.
  const struct {
    const char* name;
    const char* echo_control;
    Rooms rooms;
    bool states_loss;  // of a path that stays as it is
    const char* codec_of_a = "L16";
  } kCases[] = {
      {"as the device says", R"("aecOn": true)", {{0, 60, 0.5f}}, true},
      {"later than the device says", R"("aecOn": true)", {{0, 200, 0.5f}}, true},
      {"speaker moved", R"("aecOn": true)", {{0, 60, 0.5f}, {4, 65, 0.3f}}, false},
      {"mobile control", R"("aecMode": 4)", {{0, 60, 0.5f}}, false},
      {"a mix at 48 kHz", R"("aecOn": true)", {{0, 60, 0.5f}}, true, "OPUSFB"},
  };
  // The same call without echo control is the yardstick for echo and speech in the others.
  const std::unique_ptr<TwoEngineCall> plain = Call(R"("aecOn": false)", {{0, 60, 0.5f}});
  std::vector<std::unique_ptr<TwoEngineCall>> calls;
  for (const auto& c : kCases) calls.push_back(Call(c.echo_control, c.rooms, c.codec_of_a));

  const std::vector<int16_t> b_said = Say("fr", kBTalks);
  const std::vector<int16_t>& plain_heard = plain->a().heard;
  ASSERT_FALSE(plain_heard.empty()) << "no call";
  const double plain_echo = LevelDb(plain_heard, kOnlyA);
  // The microphone's volume may be set differently from call to call.
  const auto speech_level = [](TwoEngineCall& call) {
    // Takes out the microphone's volume as it was at 10 s. The figures are indexed by whole
    // seconds, and at() throws if the call did not last that long.
    return LevelDb(call.a().heard, kOnlyB) - call.b().figures.at(kOnlyB.from).microphone_db;
  };
  const double plain_speech = speech_level(*plain);
  // Without this check a silent call would seem to have a perfect echo control.
  ASSERT_GT(plain_echo, 50) << "there must be an echo to begin with";

  for (size_t i = 0; i < calls.size(); ++i) {
    SCOPED_TRACE(kCases[i].name);
    const std::vector<int16_t>& heard = calls[i]->a().heard;
    const double echo = LevelDb(heard, kOnlyA), speech = speech_level(*calls[i]);
    const double likeness = Likeness(b_said, heard, kBoth);
    // A lower echo alone could come from muting B. The two checks after it ask that B alone keeps
    // its level and stays recognisable while both talk.
    EXPECT_LT(echo, plain_echo - 25);
    EXPECT_NEAR(speech, plain_speech, 3);
    EXPECT_GT(likeness, 0.25);  // 0.77 without echo control, 0.16 for other speech

    // The index 8.5 becomes 8, a second in which A alone is talking.
    const CallExperience::Figures& b = calls[i]->b().figures.at(kOnlyA.to);
    const int32_t loss = b.echo_return_loss_db;
    if (kCases[i].states_loss) {
      // The volumes of speaker and microphone change the loss of the path: with the speaker at -10
      // dB and the microphone at 0 dB, 6 dB become 16.
      EXPECT_NEAR(loss, kEchoLossDb - b.speaker_db - b.microphone_db, 3);
    }
    printf("%s: echo %.0f dB lower, speech %.1f dB, likeness %.2f, loss %d dB, offset %d ms\n",
           kCases[i].name, plain_echo - echo, speech - plain_speech, likeness, loss,
           b.echo_delay_offset_ms);
  }
}

// As when a device buffers anew. The canceller's own test has more such moves, without devices.
TEST(EchoCallTest, FindsTheEchoThatMovesInMidCall) {
  // Moves in both directions, as the delay may grow or shrink: by 40 and 80 ms up, by 50 and 140
  // ms down.
  const struct { int from_ms, to_ms; } kCases[] = {{60, 100}, {60, 140}, {60, 10}, {200, 60}};
  // A talks almost throughout and B says nothing, so what A hears of speech is echo, and there is
  // always some to adapt to.
  const CallSide a{
      .profile = Profile(R"("aecOn": true)"), .said = Say("it", {{0.5, 39}}), .rooms = {}};
  std::vector<std::unique_ptr<TwoEngineCall>> calls;
  for (const auto& c : kCases) {
    const CallSide b{.profile = Profile(R"("aecOn": true)"),
                     .said = {},
                     .rooms = {{0, c.from_ms, 0.5f}, {20, c.to_ms, 0.5f}}};
    calls.push_back(std::make_unique<TwoEngineCall>(a, b, 40));
  }
  for (size_t i = 0; i < calls.size(); ++i) {
    const std::vector<int16_t>& heard = calls[i]->a().heard;
    const auto& b = calls[i]->b().figures;
    // The last figure printed below is number 38, so at least 39 must be there.
    ASSERT_GE(b.size(), 39u) << "no call";
    // Ends up as the end of the last half second that was still loud. If those from 20 and 21 s
    // are loud, it is 21.5, printed as 1.5 s. It is for the reader; the verdict rests on the two
    // levels below.
    double gone = 20;
    for (double from = 20; from < 38.5; from += 0.5) {
      if (LevelDb(heard, {from, from + 0.5}) > 45) gone = from + 0.5;
    }
    printf("%d to %d ms: echo gone after %.1f s, offset %d to %d ms\n", kCases[i].from_ms,
           kCases[i].to_ms, gone - 20, b[18].echo_delay_offset_ms, b[38].echo_delay_offset_ms);
    // First the echo must be gone before the path moves at 20 s, then again from 1.5 s after the
    // move.
    EXPECT_LT(LevelDb(heard, {16, 20}), 40);
    EXPECT_LT(LevelDb(heard, {21.5, 38.5}), 40);
  }
}

}  // namespace
}  // namespace OrvanRTC
