// Calls one after another, each unlike the one before, in which everybody must be heard; and what
// they leave behind in memory, threads and files.
// Six short calls by default, with six of the changes that may happen in one; LONG_HOURS_CALLS=200
// makes it that many calls of 18 s, an hour, with all of them.
#include <chat_engine/chat_engine.h>
#include <gtest/gtest.h>
#include <malloc.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <random>
#include <shared_mutex>
#include <string>
#include <thread>
#include <vector>

#include "examples/wav_file.h"
#include "platform/sim_audio.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

using Clock = std::chrono::steady_clock;

// The one echo mode, of the 3 to 5 that parties go through, for which the devices are given an
// echo.
constexpr int kDesktopEchoControl = 3;
constexpr double kQuietestDb = -45;  // at which speech still counts as heard
constexpr double kLeastSimilarity = 0.6;

double SecondsSince(Clock::time_point begin) {
  return std::chrono::duration<double>(Clock::now() - begin).count();
}

void Wait(double seconds) { std::this_thread::sleep_for(std::chrono::duration<double>(seconds)); }

// With the short pace a turn takes 0.8 + 0.6 = 1.4 s: the first ends before 2.5 s and the second
// after it, which leaves room for one change in a call. A turn of the hour takes 4.1 s, so the
// fourth ends the call at 16.4 s, or an earlier one if the changes take long.
struct Pace {
  double call;  // seconds after which the last turn ends the call
  double words;
  double listening;  // after the last word; more than the delay
};
constexpr Pace kShortPace = {2.5, 0.8, 0.6};
constexpr Pace kHourPace = {15, 2.9, 1.2};

struct Footprint {
  int64_t resident_kb, heap_kb;
  int threads, files;
};

// Free heap goes back to the system first, or it would count as resident. The second number in
// statm is in pages, taken as 4 kB each. The folder being listed is itself an open file, in each
// measurement alike, so it cancels out in the comparison.
Footprint Measure() {
  malloc_trim(0);
  int64_t size = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> size >> resident;
  const auto count = [](const char* folder) {
    return static_cast<int>(std::distance(std::filesystem::directory_iterator(folder), {}));
  };
  const struct mallinfo2 heap = mallinfo2();
  return {resident * 4, static_cast<int64_t>((heap.uordblks + heap.hblkhd) / 1024),
          count("/proc/self/task"), count("/proc/self/fd")};
}

struct Device {
  std::string id;
  int rate, channels;
};

// One user's microphone and speaker.
struct DevicePair {
  DevicePair(uint32_t uid, int microphone_rate, int speaker_rate, int channels)
      : microphone{Name("microphone", uid, channels), microphone_rate, channels},
        speaker{Name("speaker", uid, channels), speaker_rate, channels} {}
  // Names follow from kind, user and channels alone, as in stereo-speaker-3, so a Person who
  // builds the same pair reaches the devices that the Party added. Rates must agree in both places
  // too, since reading and writing are sized by them.
  static std::string Name(const char* kind, uint32_t uid, int channels) {
    return std::string(channels == 2 ? "stereo-" : "") + kind + "-" + std::to_string(uid);
  }

  void AddToMachine(bool echo) const {
    for (const Device* device : {&microphone, &speaker}) {
      SimAudio_Add(device->id.c_str(), device->id.c_str(), device == &microphone, device->rate,
                   device->channels);
    }
    if (echo) SimAudio_SetEcho(microphone.id.c_str(), speaker.id.c_str(), 60, 0.1f);
  }

  Device microphone, speaker;
};

class Party;

// An engine and its devices. What it sends reaches everybody else in the party.
class Person final : public HostAudioTransport, public HostEventHandler {
 public:
  Person(Party& party, uint32_t person_uid, const std::string& profile, int rate)
      : uid(person_uid),
        party_(party),
        own_(uid, rate, rate, 1),
        stereo_(uid, 44100, 48000, 2),
        engine(createChatEngine(profile.c_str(), nullptr)) {
    EXPECT_EQ(engine->InitAudio(this), 0);
    audio()->setTransport(this);
    SelectDevices();
  }
  ~Person() { destroyChatEngine(engine); }
  Person(const Person&) = delete;

  AudioFacade* audio() { return engine->GetAudioFacade(); }

  const Device& microphone() const { return (at_stereo_ ? stereo_ : own_).microphone; }
  const Device& speaker() const { return (at_stereo_ ? stereo_ : own_).speaker; }
  void SelectDevices() {
    EXPECT_EQ(audio()->setRecordingDevice(microphone().id.c_str()), 0);
    EXPECT_EQ(audio()->setPlayoutDevice(speaker().id.c_str()), 0);
  }
  // The engine begins anew, with the default devices.
  void Restart() {
    EXPECT_EQ(engine->setBoolParameter("che.audio.restart", true), 0);
    SelectDevices();
  }
  void ChangeDevices() {
    at_stereo_ = !at_stereo_;
    SelectDevices();
  }

  int32_t SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t,
                          uint32_t timestamp, uint16_t sequence_number) override;

  const uint32_t uid;
  std::atomic<int> payload_type_sent{0};

 private:
  Party& party_;
  const DevicePair own_, stereo_;
  bool at_stereo_ = false;

 public:
  ChatEngine* const engine;
};

// The next sentence, from its first word on.
Sound NextWords(double seconds) {
  // Kept for the whole run and not freed. The position is kept too, so each turn goes on where the
  // last one ended; there is no lock, since just the test's own thread calls this.
  static const std::vector<int16_t>& speech = *new std::vector<int16_t>(RecordedSpeech("en", 120));
  static size_t position = 0;
  const size_t count = static_cast<size_t>(seconds * kRecordedSpeechRateHz);
  // Skips samples below 2000, so that the stretch does not begin in a pause, and goes back to 0
  // when the rest is too short. The length is tested first, which keeps the index inside the
  // recording. The stretch must be shorter than the recording, or the search would not end.
  while (position + count > speech.size() || std::abs(speech[position]) < 2000) {
    position = position + count > speech.size() ? 0 : position + 1;
  }
  const auto first = speech.begin() + static_cast<ptrdiff_t>(position);
  position += count;
  return {kRecordedSpeechRateHz, {first, first + static_cast<ptrdiff_t>(count)}};
}

// Interpolates between neighbours and repeats each value for every channel. From 16000 to 48000 Hz
// the step is 1/3: frame 4 lies at 1.33, so it is 2/3 of sample 1 and 1/3 of sample 2. The loop
// ends where there is no next sample to blend with.
std::vector<int16_t> ForDevice(const Sound& sound, const Device& device) {
  const double step = static_cast<double>(sound.rate) / device.rate;
  std::vector<int16_t> frames;
  for (double at = 0; at + 1 < static_cast<double>(sound.samples.size()); at += step) {
    const size_t i = static_cast<size_t>(at);
    const double part = at - static_cast<double>(i);
    const double sample = sound.samples[i] * (1 - part) + sound.samples[i + 1] * part;
    frames.insert(frames.end(), static_cast<size_t>(device.channels), static_cast<int16_t>(sample));
  }
  return frames;
}

// What the speaker played since the last reading, at most a second; one channel.
int Listen(const Device& speaker, std::vector<int16_t>* heard) {
  std::vector<int16_t> frames(static_cast<size_t>(speaker.rate * speaker.channels));
  const int count = SimAudio_ReadSpeaker(speaker.id.c_str(), frames.data(), speaker.rate, 0);
  for (int i = 0; i < count; ++i) {
    heard->push_back(frames[static_cast<size_t>(i * speaker.channels)]);
  }
  return count;
}

// Loudness of each 10 ms, so that gain and codec do not matter.
std::vector<double> Envelope(const Sound& sound) {
  // 441 samples at 44100 Hz, 80 at 8000 Hz: an envelope has 100 values a second at either, which
  // lets words and speakers of different rates be compared. A rest shorter than 10 ms is dropped.
  const size_t step = static_cast<size_t>(sound.rate / 100);
  std::vector<double> envelope;
  for (size_t i = 0; i + step <= sound.samples.size(); i += step) {
    double sum = 0;
    for (size_t k = i; k < i + step; ++k) sum += std::abs(sound.samples[k]);
    // A gain adds little more than a constant to the logarithm, which the correlation ignores. The
    // 30 keeps silence finite, at 1.48, and flattens faint noise: a mean of 3 gives 1.52, one of
    // 300 gives 2.52.
    envelope.push_back(std::log10(sum / static_cast<double>(step) + 30));
  }
  return envelope;
}

// Correlation of two stretches of the same length.
double Correlate(const double* a, const double* b, size_t count) {
  double sum_a = 0, sum_b = 0, aa = 0, bb = 0, ab = 0;
  for (size_t i = 0; i < count; ++i) {
    sum_a += a[i];
    sum_b += b[i];
    aa += a[i] * a[i];
    bb += b[i] * b[i];
    ab += a[i] * b[i];
  }
  const double n = static_cast<double>(count);
  const double energies = (aa - sum_a * sum_a / n) * (bb - sum_b * sum_b / n);
  // A flat stretch has no variance; it counts as unlike instead of dividing by zero.
  return energies > 1e-9 ? (ab - sum_a * sum_b / n) / std::sqrt(energies) : 0;
}

// How much the heard is like the words, 1 being the same. Each second is looked for by itself,
// since playout goes faster or slower while the delay changes.
double FindWords(const Sound& words, const Sound& heard, double listening) {
  const std::vector<double> said = Envelope(words), all = Envelope(heard);
  // A second, or all of the words if shorter: 0.8 s is one piece of 80 values, while 2.9 s gives
  // two of 100, the last 0.9 s being left out.
  const size_t piece = std::min<size_t>(said.size(), 100);
  double sum = 0;
  int pieces = 0;
  for (size_t begin = 0; begin + piece <= said.size(); begin += piece, ++pieces) {
    double best = 0;
    // Tries delays from none up to the listening time: with 0.6 s, 60 starts for each piece. If
    // too little was heard to hold a piece, best stays 0 and pulls the mean down.
    for (size_t i = begin; i + piece <= all.size() && i < begin + 100 * listening; ++i) {
      best = std::max(best, Correlate(&said[begin], &all[i], piece));
    }
    sum += best;
  }
  return sum / pieces;
}

// Mean power against full scale. The pause around the words counts as well: 0.8 s of words within
// 1.4 s heard comes out 2.4 dB lower. The added 1 and 1e-10 give -100 dB for silence or for
// nothing heard at all.
double Level(const Sound& sound) {
  double energy = 0;
  for (const int16_t sample : sound.samples) energy += std::pow(sample / 32768.0, 2);
  return 10 * std::log10(energy / (static_cast<double>(sound.samples.size()) + 1) + 1e-10);
}

// People who meet for two calls.
class Party {
 public:
  // What sets one party apart follows from its number and the loss. Number 4 gives mode {2,
  // false}, echo mode 3 + 4 % 3 = 4, 2 + 4 % 3 = 3 users and codec 4 to begin with.
  Party(int number, double loss_percent) : number_(number), loss_percent_(loss_percent) {
    static constexpr struct {
      int application;
      bool extended;
    } kModes[] = {{1, false}, {1, false}, {0, false}, {1, false},
                  {2, false}, {1, true},  {2, true},  {1, false}};
    const auto& mode = kModes[static_cast<size_t>(number) % std::size(kModes)];
    mode_ = std::to_string(mode.application) + (mode.extended ? "x" : "");
    const int echo_mode = 3 + number % 3;
    // Mobile control cuts words while an echo of them comes back, as from somebody who just joined.
    const bool echo = echo_mode == kDesktopEchoControl;
    profile_ = R"({"audioEngine": {"applicationMode": )" + std::to_string(mode.application) +
               R"(, "extendedMode": )" + (mode.extended ? "true" : "false") + R"(, "aecMode": )" +
               std::to_string(echo_mode) + "}}";
    // All devices are there before the engines: at a new one, engines turn to the default device.
    for (uint32_t uid = 1; uid <= kMostUsers; ++uid) {
      DevicePair(uid, Rate(uid), Rate(uid), 1).AddToMachine(echo);
      DevicePair(uid, 44100, 48000, 2).AddToMachine(false);
    }
    for (int i = 0; i < 2 + number % 3; ++i) Join();
  }
  ~Party() {
    while (!people_.empty()) Remove(*people_.back());
  }

  void HoldCall(int call, const Pace& pace);
  void Deliver(uint32_t from, const uint8_t* data, uint32_t length, uint8_t payload_type,
               uint32_t timestamp, uint16_t sequence_number);

  // The changes that a call goes through.
  void Join() {
    // Devices exist for eight users, and a number is not given again when its user leaves, so at
    // most eight join in a party's life.
    if (joined_ == kMostUsers) return;
    ++joined_;
    auto person = std::make_unique<Person>(*this, joined_, profile_, Rate(joined_));
    // Started before it is in the list, so the lock is not held meanwhile: others can be sent its
    // packets already, but theirs reach it only once it is listed. Outside a call, HoldCall starts
    // it.
    if (in_call_) Start(*person);
    std::lock_guard guard(lock_);
    people_.push_back(std::move(person));
  }
  void Leave(Person& person) {
    if (people_.size() > 2) Remove(person);
  }
  // Every engine notices that a device goes and comes, and turns to the default device, until its
  // host chooses again.
  void PullOutDevices(Person& person) {
    for (const int state : {SIM_UNPLUGGED, SIM_ACTIVE}) {
      SimAudio_SetState(person.microphone().id.c_str(), state);
      SimAudio_SetState(person.speaker().id.c_str(), state);
      Wait(1.2);
    }
    for (const auto& other : people_) other->SelectDevices();
    Wait(4);  // what came meanwhile is played faster, up to a second late at first
  }
  void ChangeCodec(Person& person) { SetCodec(person, ++codec_); }
  int count() { return ++count_; }  // so that switches go on and off

 private:
  void Remove(Person& person) {
    // Outlives the block, so the engine is stopped and destroyed without the lock, which its
    // threads may be waiting for in Deliver. Once it is out of the list, no new packet is
    // delivered to it. The argument refers to the person destroyed here, so callers must not use
    // it afterwards.
    std::unique_ptr<Person> leaving;
    {
      std::lock_guard guard(lock_);
      const auto place = std::find_if(people_.begin(), people_.end(),
                                      [&](const auto& other) { return other.get() == &person; });
      leaving = std::move(*place);
      people_.erase(place);
    }
    // Others may still be sending to those who are present.
    leaving->engine->StopCall();
  }
  void SetCodec(Person& person, int codec);
  void Start(Person& person) {
    SetCodec(person, codec_);
    EXPECT_EQ(person.engine->StartCall(), 0) << "user " << person.uid;
  }
  void TakeTurn(Person& talker, const Pace& pace, const std::string& after);

  // Users next to each other get different rates: in party 0, user 1 has 48000 Hz and user 4 has
  // 32000 Hz. Devices are added and people are made by this, so it must give the same answer for a
  // user all along.
  int Rate(uint32_t uid) const {
    static constexpr int kRates[] = {16000, 48000, 44100, 8000, 32000};
    return kRates[(static_cast<uint32_t>(number_) + uid) % std::size(kRates)];
  }

  static constexpr uint32_t kMostUsers = 8;
  const int number_;
  const double loss_percent_;
  std::string mode_, profile_, codec_name_;
  std::shared_mutex lock_;  // guards the list against the engines' threads
  std::vector<std::unique_ptr<Person>> people_;
  uint32_t joined_ = 0;
  int codec_ = number_, count_ = 0;
  bool in_call_ = false;
  double quietest_ = 0, least_like_ = 1;
  int not_heard_ = 0;
};

int32_t Person::SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t,
                                uint32_t timestamp, uint16_t sequence_number) {
  if (length == 0) return 0;
  payload_type_sent = payload_type;
  party_.Deliver(uid, data, length, payload_type, timestamp, sequence_number);
  return 0;
}

void Party::Deliver(uint32_t from, const uint8_t* data, uint32_t length, uint8_t payload_type,
                    uint32_t timestamp, uint16_t sequence_number) {
  thread_local std::minstd_rand random;
  // Shared, so that several engines can deliver at the same time; Join and Remove wait to change
  // the list, and no listener is destroyed while it takes a packet.
  std::shared_lock guard(lock_);
  for (const auto& person : people_) {
    if (person->uid == from) continue;
    // Drawn for each listener, so one may miss what another gets. The number is at least 0, so a
    // loss of 0 drops nothing.
    if (std::uniform_real_distribution<>(0, 100)(random) < loss_percent_) continue;
    person->audio()->receivePacket(from, data, length, payload_type, timestamp, sequence_number);
  }
}

// The process number keeps runs side by side apart, and within a run a name gives the same path
// each time, by which the test deletes the files.
std::string TemporaryFile(const char* name) {
  return std::filesystem::temp_directory_path() /
         ("long-hours-" + std::to_string(getpid()) + "-" + name);
}

// Taken in this order, one after each turn but a call's last, then from the top again; a default
// run gets through about the first six. A change must leave the person able to talk and hear,
// since the next turn checks everybody.
constexpr struct {
  const char* name;
  void (*make)(Party& party, Person& person);
} kChanges[] = {
    {"codec", [](Party& party, Person& person) { party.ChangeCodec(person); }},
    {"devices", [](Party&, Person& person) { person.ChangeDevices(); }},
    {"join", [](Party& party, Person&) { party.Join(); }},
    {"restart", [](Party&, Person& person) { person.Restart(); }},
    {"leave", [](Party& party, Person& person) { party.Leave(person); }},
    {"processing",
     [](Party& party, Person& person) {
       const int count = party.count();
       person.audio()->setEcMode(3 + count % 2);
       person.audio()->setNS(count % 2 == 0);
       person.audio()->setAGC(count % 4 < 2);
     }},
    {"file",
     [](Party&, Person& person) {
       person.engine->setIntParameter("che.audio.set_file_as_playout_volume", 5);
       EXPECT_GE(person.engine->setStringParameter("che.audio.start_file_as_playout",
                                                   TemporaryFile("music.wav").c_str()),
                 0);
     }},
    {"mute",
     [](Party&, Person& person) {
       person.audio()->setMuteStatus(true);
       Wait(0.2);
       person.audio()->setMuteStatus(false);
     }},
    {"recording",
     [](Party&, Person& person) {
       person.audio()->startCallRecording(TemporaryFile("recording.wav").c_str());
     }},
    {"hang-up",
     [](Party&, Person& person) {
       // Codec and devices are not chosen again, so the next turn runs on what the engine has
       // kept.
       EXPECT_EQ(person.engine->StopCall(), 0);
       EXPECT_EQ(person.engine->StartCall(), 0);
     }},
    {"stereo",
     [](Party& party, Person& person) {
       person.engine->setBoolParameter("che.audio.stereo_recording", party.count() % 2);
       person.Restart();
     }},
    {"packets",
     [](Party& party, Person& person) {
       const int count = party.count();
       person.audio()->setFrameNumAndInterleave(1 + count % 3, count % 3);
       person.audio()->setDTXMode(count % 3);
     }},
    {"pulled-out", [](Party& party, Person& person) { party.PullOutDevices(person); }},
    {"route",
     [](Party& party, Person& person) { person.audio()->setAudioRouting(party.count() % 5); }},
};

// By index, since some names stand for several rates; comfort noise and redundancy are none.
void Party::SetCodec(Person& person, int codec) {
  AudioFacade* audio = person.audio();
  char text[100] = "";
  do {
    // Wraps past the last codec. The index is raised before the name is judged, hence the - 1
    // below: of 12 codecs, 11 becomes 12 here and 11 is set; were 11 comfort noise, the next round
    // would take 12 % 12 = 0. Some other codec must exist, or this would not end.
    codec = codec % audio->getNumOfCodecs();
    audio->getCodecDescription(codec++, text, sizeof(text));
  } while (std::string(text).starts_with("CN") || std::string(text).starts_with("red"));
  audio->setCodec(codec - 1);
  codec_name_ = std::string(text).substr(0, std::string(text).find(' '));
}

void Party::TakeTurn(Person& talker, const Pace& pace, const std::string& after) {
  const Sound words = NextWords(pace.words);
  const std::vector<int16_t> frames = ForDevice(words, talker.microphone());
  // In the order of people_, by which the loops below find a person's sound. Nobody joins or
  // leaves during a turn, as changes are made between turns by this same thread, which is also why
  // the list can be read here without the lock.
  std::vector<Sound> heard;
  for (const auto& person : people_) {
    std::vector<int16_t> before_the_turn;
    while (Listen(person->speaker(), &before_the_turn) > 0) {
    }
    heard.push_back({person->speaker().rate, {}});
  }
  const auto begin = Clock::now();
  for (size_t spoken = 0; SecondsSince(begin) < pace.words + pace.listening;) {
    // The microphone's queue stays 0.1 s ahead.
    const size_t due = static_cast<size_t>((SecondsSince(begin) + 0.1) * talker.microphone().rate) *
                       static_cast<size_t>(talker.microphone().channels);
    // Counts samples of all channels, while SimAudio_WriteMic takes frames, hence the division.
    // Half a second in, 0.6 * 44100 * 2 = 52920 samples are due at a stereo microphone of 44100
    // Hz, and those not yet written are added; after the last word this is 0.
    const size_t next = std::min(due, frames.size()) - spoken;
    SimAudio_WriteMic(talker.microphone().id.c_str(), frames.data() + spoken,
                      static_cast<int>(next) / talker.microphone().channels);
    spoken += next;
    size_t i = 0;
    for (const auto& person : people_) Listen(person->speaker(), &heard[i++].samples);
    Wait(0.02);
  }
  size_t i = 0;
  for (const auto& person : people_) {
    Sound& sound = heard[i++];
    if (person.get() == &talker) continue;
    const double level = Level(sound), similarity = FindWords(words, sound, pace.listening);
    quietest_ = std::min(quietest_, level);
    least_like_ = std::min(least_like_, similarity);
    // Loud noise could pass the first bound and a faint copy the second, so both are needed.
    if (level > kQuietestDb && similarity > kLeastSimilarity) continue;
    ++not_heard_;
    ADD_FAILURE() << "user " << person->uid << " (" << person->speaker().id << ") heard user "
                  << talker.uid << " (" << talker.microphone().id << ") at " << level
                  << " dBFS, similarity " << similarity << ", after: " << after << "; codec "
                  << codec_name_ << ", payload type " << talker.payload_type_sent << ", mode "
                  << mode_;
  }
}

void Party::HoldCall(int call, const Pace& pace) {
  const auto begin = Clock::now();
  quietest_ = 0;
  least_like_ = 1;
  not_heard_ = 0;
  for (const auto& person : people_) Start(*person);
  in_call_ = true;
  printf("%d codec %s mode %s users %zu", call, codec_name_.c_str(), mode_.c_str(), people_.size());
  // Kept from call to call, so the next call goes on in the table of changes instead of beginning
  // at its top.
  static size_t turn = 0;
  std::string after = "start";
  while (true) {
    TakeTurn(*people_[turn % people_.size()], pace, after);
    // Tested between the turn and the change, so that no change is left without a turn to check
    // it.
    if (SecondsSince(begin) > pace.call) break;
    // Now and then of the one who will speak, now and then of one who will hear it.
    const auto& change = kChanges[turn++ % std::size(kChanges)];
    // turn has been raised, so turn % people_.size() is the next talker if nobody joins or leaves.
    // The second part moves the choice by one after each pass through the table: among three
    // people, turn 3 gives person 0, the next talker, while turn 15 gives (15 + 1) % 3 = 1, though
    // person 0 talks next.
    const size_t who = (turn + turn / std::size(kChanges)) % people_.size();
    change.make(*this, *people_[who]);
    after = change.name;
    printf(" %s", change.name);
    fflush(stdout);
  }
  printf(" sent");
  for (const auto& person : people_) {
    printf(" %d@%d/%d", person->payload_type_sent.load(), person->microphone().rate,
           person->speaker().rate);
    EXPECT_EQ(person->engine->StopCall(), 0);
  }
  in_call_ = false;
  printf(" quietest %.0f dBFS similarity %.2f not-heard %d", quietest_, least_like_, not_heard_);
}

// Holds the calls, with a new party for every two, and compares what the process occupies after an
// early call with what it occupies after the last. The number of calls must be even, so that both
// measurements are taken with no party left, and at least 2, or there would be nothing to compare
// with.
TEST(LongHours, LeaveNothingBehind) {
  const char* const hour = getenv("LONG_HOURS_CALLS");
  const int calls = hour ? atoi(hour) : 6;
  const int settled = calls > 20 ? 10 : 2;  // from then on nothing may grow
  WriteWav(TemporaryFile("music.wav"), NextWords(5));

  std::unique_ptr<Party> party;
  Footprint before{}, after{};
  for (int call = 1; call <= calls; ++call) {
    // Calls 1, 3 and 5 make parties 0, 1 and 2. Call 1 and every fourth after it begin a party
    // without loss; the parties between lose 2 % of the packets.
    if (!party) party = std::make_unique<Party>(call / 2, call % 4 == 1 ? 0 : 2);
    party->HoldCall(call, hour ? kHourPace : kShortPace);
    if (call % 2 == 0) {
      party.reset();
      EXPECT_EQ(SimAudio_Reset(), 0) << "a stream or a listener was left open";
    }
    after = Measure();
    printf(" resident %ld kB heap %ld kB threads %d files %d\n", after.resident_kb, after.heap_kb,
           after.threads, after.files);
    fflush(stdout);
    if (call == settled) before = after;
  }
  // Threads and files must match exactly, while memory is given some slack below.
  EXPECT_EQ(after.threads, before.threads);
  EXPECT_EQ(after.files, before.files);
  // Sanitizers count nothing and keep what was freed. Kept stacks and arenas fill in the first
  // hour.
  if (after.heap_kb > 0) {
    EXPECT_LT(after.heap_kb, before.heap_kb + 500);
    EXPECT_LT(after.resident_kb, before.resident_kb + 20000);
  }
  // Removing a file that is not there is no error, as when a short run did not come to the
  // recording.
  for (const char* name : {"music.wav", "recording.wav"}) {
    std::filesystem::remove(TemporaryFile(name));
  }
}

}  // namespace
}  // namespace OrvanRTC
