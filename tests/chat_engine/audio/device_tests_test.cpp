// Tests of microphone and speaker, first with sound put into their hands, then on simulated devices
// and between calls.
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "chat_engine/audio/device_test_transport.h"
#include "chat_engine/engine_parts.h"
#include "engine_profile/engine_profile.h"
#include "platform/sim_audio.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

using Samples = std::vector<int16_t>;

// Root mean square, so signals of different length, rate or channel count can be compared. An
// empty vector is divided by 1 and gives 0, which then misses the lower limits in the tests
// instead of giving NaN.
double Level(const Samples& samples) {
  double energy = 0;
  for (int16_t sample : samples) energy += sample * sample;
  return std::sqrt(energy / static_cast<double>(std::max<size_t>(samples.size(), 1)));
}

// A scratch folder that lives as long as the object. The process id in its name keeps test
// programs that run side by side apart, and the destructor deletes the folder with whatever the
// tests left in it.
class Files {
 public:
  Files() { std::filesystem::create_directory(folder_); }
  ~Files() { std::filesystem::remove_all(folder_); }

  std::string Path(const std::string& name) const { return folder_ / name; }
  std::string Bytes(const std::string& name) const {
    std::ifstream file(Path(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // Writes mono speech at 16 kHz in blocks of 160 samples, that is 10 ms each. A rest shorter than
  // a block is dropped, as Write takes a pointer without a length.
  std::string Speech(const std::string& name, double seconds) const {
    const auto writer = CreateWavFileWriter();
    EXPECT_TRUE(writer->Open(Path(name).c_str(), 16000, 1));
    const Samples speech = RecordedSpeech("fr", seconds);
    for (size_t at = 0; at + 160 <= speech.size(); at += 160) writer->Write(&speech[at]);
    return Path(name);
  }

 private:
  const std::filesystem::path folder_ =
      std::filesystem::temp_directory_path() / ("device_tests_test_" + std::to_string(getpid()));
};

// Plays the part of the audio device: hands over blocks of 160 samples, 2 bytes each, one channel
// at 16000 Hz, so 10 ms per call and no waiting in between. A failed ASSERT leaves this helper but
// not the test that called it.
void Record(DeviceTestTransport* transport, const Samples& samples) {
  uint32_t mic_level = 0;
  for (size_t at = 0; at + 160 <= samples.size(); at += 160) {
    ASSERT_EQ(0,
              transport->OnRecordedData(&samples[at], 160, 2, 1, 16000, 0, 0, 0, false, mic_level));
  }
}

// Pulls blocks of 10 ms as a speaker would: 480 frames at 48000 Hz, each of 4 bytes for two
// channels, fill 960 values. 100 blocks are thus one second of sound. The transport has to deliver
// the full 480 frames even when it has nothing to play.
Samples Play(DeviceTestTransport* transport, int blocks) {
  Samples played(static_cast<size_t>(blocks) * 960);
  for (int i = 0; i < blocks; ++i) {
    uint32_t count = 0;
    EXPECT_EQ(0, transport->NeedMorePlayData(480, 4, 2, 48000, &played[i * 960], count));
    EXPECT_EQ(480u, count);
  }
  return played;
}

Samples Decode(const std::string& path) {
  const auto reader = CreateCodedFileReader();
  EXPECT_TRUE(reader->Open(path.c_str()));
  Samples samples;
  int16_t frame[640];
  int32_t count = 0;
  while (reader->ReadFrame(frame, &count)) samples.insert(samples.end(), frame, frame + count);
  return samples;
}

// Keeps the total of each report in order, so a test can count reports as well as look at the last
// level. The transport reports a single entry with uid -1, which belongs to no user of a call.
class VolumeListener final : public JitterStatisticsCallback {
 public:
  int32_t OnVolumes(const UserVolume* volumes, int32_t count, int32_t total) override {
    EXPECT_EQ(1, count);
    EXPECT_EQ(-1, volumes[0].uid);
    levels.push_back(total);
    return 0;
  }
  int32_t OnReceptionReport(uint32_t, const ReceptionReport&) override { return 0; }
  int32_t OnPull(uint32_t, int64_t, int32_t) override { return 0; }
  int32_t OnRecapAvailability(const uint8_t*, int32_t) override { return 0; }

  std::vector<int32_t> levels;
};

TEST(DeviceTestTransport, ReportsTheLevelAfterEachInterval) {
  VolumeListener listener;
  HostObject<JitterStatisticsCallback> host;
  host.Set(&listener);
  DeviceTestTransport transport(&host);
  transport.SetReportInterval(200);
  transport.ReportLevels(true);
  // 21 blocks are 210 ms, a little more than the interval of 200 ms. Each pass therefore completes
  // one interval: after ten passes 2100 ms have gone by, which hold ten whole intervals and no
  // eleventh.
  Samples loud(21 * 160);
  // A square wave of 40 samples a period, 400 Hz at 16 kHz, close to full scale. Its level is the
  // same in each interval, so the narrow limits below hold wherever an interval begins.
  for (size_t i = 0; i < loud.size(); ++i) loud[i] = i % 40 < 20 ? 30000 : -30000;
  for (int i = 1; i <= 10; ++i) {
    Record(&transport, loud);
    EXPECT_EQ(static_cast<size_t>(i), listener.levels.size());
  }
  EXPECT_GE(listener.levels.back(), 249);
  EXPECT_LE(listener.levels.back(), 252);
  transport.SetReportInterval(2000);  // another test, which ends before its first report
  Record(&transport, loud);
  // Setting the interval starts the count afresh. The 210 ms that follow give two reports of 100
  // ms, 10 + 2 = 12; had the 210 ms before been carried over, 420 ms would give four.
  transport.SetReportInterval(100);
  Record(&transport, loud);
  EXPECT_EQ(12u, listener.levels.size());
  transport.ReportLevels(false);
  Record(&transport, loud);
  EXPECT_EQ(12u, listener.levels.size());
}

TEST(DeviceTestTransport, RecordingsAreHeardAlike) {
  const Files files;
  HostObject<JitterStatisticsCallback> nobody;
  DeviceTestTransport transport(&nobody);
  // Two seconds more than a recording may hold, to see that it stops growing: 60000 bytes for ten
  // seconds are 6000 bytes a second.
  const Samples speech = RecordedSpeech("en", 12);
  Samples quiet = speech;
  for (int16_t& sample : quiet) sample /= 8;

  // The ending is given in capitals and the file is read back below in small letters, so on a file
  // system that tells them apart the transport has to write the ending in small letters.
  ASSERT_EQ(0, transport.StartRecording(files.Path("Loud.AAC").c_str()));
  Record(&transport, speech);
  transport.StopRecording();
  EXPECT_EQ(60000u, files.Bytes("Loud.aac").size()) << "the first ten seconds";

  ASSERT_EQ(0, transport.StartRecording(files.Path("quiet.aac").c_str()));
  Record(&transport, quiet);
  transport.StopRecording();
  const double loud_level = Level(Decode(files.Path("Loud.aac")));
  const double quiet_level = Level(Decode(files.Path("quiet.aac")));
  // The inputs differ by a factor of 8. A ratio below 6, together with a quiet recording at least
  // 1.5 times as loud as its input, shows that quiet speech is raised and not just that loud
  // speech is lowered.
  EXPECT_LT(loud_level / quiet_level, 6);
  EXPECT_GT(quiet_level, 1.5 * Level(quiet));

  // What was recorded before has no influence.
  DeviceTestTransport another(&nobody);
  ASSERT_EQ(0, another.StartRecording(files.Path("again.aac").c_str()));
  Record(&another, quiet);
  another.StopRecording();
  // One transport has recorded loud speech before, the other nothing. Equal bytes mean that
  // neither gain nor coder state passes from one recording to the next.
  EXPECT_EQ(files.Bytes("quiet.aac"), files.Bytes("again.aac"));

  ASSERT_EQ(0, transport.StartRecording(files.Path("silence.aac").c_str()));
  // Two seconds of zeros have to come back as exact zeros: raising quiet sound must not make noise
  // out of silence.
  Record(&transport, Samples(32000));
  transport.StopRecording();
  EXPECT_EQ(0, Level(Decode(files.Path("silence.aac"))));

  EXPECT_EQ(-1, transport.StartRecording(nullptr));
  EXPECT_EQ(-1, transport.StartRecording("/no/such/folder/a.aac"));
}

TEST(DeviceTestTransport, LoopsMediaFilesAndPlaysCodedOnesOnce) {
  const Files files;
  HostObject<JitterStatisticsCallback> nobody;
  DeviceTestTransport transport(&nobody);
  EXPECT_EQ(0, Level(Play(&transport, 5)));
  EXPECT_EQ(1, transport.PlayMediaFile(nullptr));
  EXPECT_EQ(1, transport.PlayMediaFile(files.Path("missing.wav").c_str()));
  ASSERT_EQ(0, transport.PlayMediaFile(files.Speech("a.wav", 1).c_str()));
  // The file lasts one second and so do 100 blocks, so the second Play below gets its sound from
  // another round of the file. Comparing levels works although the file is mono at 16 kHz and the
  // output stereo at 48 kHz.
  const double level = Level(Play(&transport, 100));
  EXPECT_NEAR(Level(RecordedSpeech("fr", 1)), level, 0.05 * level);
  EXPECT_NEAR(level, Level(Play(&transport, 100)), 0.01 * level);

  ASSERT_EQ(0, transport.StartRecording(files.Path("a.g").c_str()));
  Record(&transport, RecordedSpeech("fr", 1));
  transport.StopRecording();
  ASSERT_EQ(0, transport.PlayCodedFile(files.Path("a.g").c_str(), 48000));
  EXPECT_GT(Level(Play(&transport, 100)), 0.5 * level);
  // The second of sound was used up by the 100 blocks before. The limit is not zero, which leaves
  // room for a faint end of the coded sound.
  EXPECT_LT(Level(Play(&transport, 5)), 0.01 * level);
}

constexpr char kMicrophone[] = "microphone", kHeadsetMicrophone[] = "headset-microphone";
constexpr char kSpeaker[] = "speaker", kHeadsetSpeaker[] = "headset-speaker";

// Its packets come back as those of another user.
class Host final : public HostAudioTransport, public HostEventHandler, public HostStatsObserver {
 public:
  // Closes the circle within one process: what the microphone sends is received at once as user 2
  // and ends at the speaker. The pointer `audio` must be set before the first packet, and it does
  // not own the engine.
  int32_t SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t,
                          uint32_t timestamp, uint16_t sequence_number) override {
    ++packets;
    return audio->receivePacket(2, data, length, payload_type, timestamp, sequence_number);
  }
  // Each report overwrites the last one, so a test sets the value to 0 before the stretch it wants
  // to judge. own_volume changes just with reports whose first entry has uid 0, the user of this
  // engine; reports of a device test carry -1 there.
  int32_t OnVolumes(const UserVolume* volumes, int32_t, int32_t total) override {
    volume = total;
    if (volumes[0].uid == 0) own_volume = total;
    return 0;
  }

  AudioFacadeControl* audio = nullptr;
  // Atomic because the tests read and clear these while the engine may be calling back from
  // threads of its own.
  std::atomic<int> packets = 0;
  std::atomic<int> volume = 0;
  std::atomic<int> own_volume = 0;
};

class DeviceTestsTest : public testing::Test {
 protected:
  DeviceTestsTest() {
    for (const char* id : {kMicrophone, kHeadsetMicrophone}) SimAudio_Add(id, id, 1, 16000, 1);
    for (const char* id : {kSpeaker, kHeadsetSpeaker}) SimAudio_Add(id, id, 0, 16000, 1);
    // Both roles point to the same pair, so it makes no difference at first which role the engine
    // asks for. The tests that need a difference move one role later.
    for (int role : {SIM_ROLE_CONSOLE, SIM_ROLE_COMMUNICATIONS}) {
      SimAudio_SetDefault(1, role, kMicrophone);
      SimAudio_SetDefault(0, role, kSpeaker);
    }
    // Processing is switched off and the codec is plain samples, so that the level at the speaker
    // depends on what was said into the microphone and not on filters that adapt.
    SetChatEngineProfile(R"({"audioEngine":{"applicationMode":1,"codec":"L16","aecOn":false,
                             "nsOn":false,"agcOn":false}})");
    audio_.reset(CreateAudioFacade(&host_));
    host_.audio = audio_.get();
    EXPECT_EQ(0, audio_->init());
    audio_->setCodec(1);
    audio_->setTransport(&host_);
    audio_->setStatsObserver(&host_);
  }
  // The engine goes first, while the host it calls and the folder with its files are still there.
  // The order of the members would have the same effect; this keeps it so if somebody moves them.
  ~DeviceTestsTest() override { audio_.reset(); }

  // Talks into the microphone and returns the level at the speaker.
  double TalkAndListen(double seconds) {
    const Samples speech = RecordedSpeech("en", seconds);
    Samples heard;
    int16_t block[160];
    while (SimAudio_ReadSpeaker(speaker_, block, 160, 0) > 0) {  // of earlier times
    }
    for (size_t at = 0; at + 160 <= speech.size(); at += 160) {
      SimAudio_WriteMic(microphone_, &speech[at], 160);
      const int count = SimAudio_ReadSpeaker(speaker_, block, 160, 30);
      heard.insert(heard.end(), block, block + std::max(count, 0));
    }
    return Level(heard);
  }

  // The check that follows the device tests here: whatever they left behind must not harm a call.
  // 1.5 seconds are 150 blocks of 10 ms, of which more than 100 packets must come. While the call
  // runs, device tests are refused with -1, and the call has to be stopped properly even after
  // these refusals.
  void ExpectACallWithSound() {
    host_.packets = 0;
    ASSERT_EQ(0, audio_->startCall());
    EXPECT_GT(TalkAndListen(1.5), 200);
    EXPECT_GT(host_.packets, 100);
    EXPECT_EQ(-1, audio_->startPlaybackDeviceTest("a.wav"));
    EXPECT_EQ(-1, audio_->startRecordIntro("a.aac", 8000, 1000));
    EXPECT_EQ(0, audio_->stopCall());
  }

  const char* microphone_ = kMicrophone;
  const char* speaker_ = kSpeaker;
  const Files files_;
  Host host_;
  std::unique_ptr<AudioFacadeControl> audio_;
};

TEST_F(DeviceTestsTest, CallsHaveSoundAfterEveryTest) {
  ASSERT_EQ(0, audio_->startPlaybackDeviceTest(files_.Speech("a.wav", 1).c_str()));
  // Nothing carries the microphone to the speaker in a device test, as no packets are exchanged,
  // so this sound is that of the file.
  EXPECT_GT(TalkAndListen(1), 500);
  EXPECT_EQ(0, audio_->stopPlaybackDeviceTest());
  ExpectACallWithSound();

  ASSERT_EQ(0, audio_->startRecordingDeviceTest(100));
  TalkAndListen(1);
  EXPECT_GT(host_.volume, 50);
  EXPECT_EQ(0, audio_->stopRecordingDeviceTest());
  bool available = false;
  EXPECT_EQ(0, audio_->getRecordingDeviceStatus(&available)) << "the engine is itself again";
  EXPECT_EQ(0, audio_->setDTXMode(0));
  ExpectACallWithSound();

  const std::string intro = files_.Path("intro.aac");
  const auto begin = std::chrono::steady_clock::now();
  ASSERT_EQ(0, audio_->startRecordIntro(intro.c_str(), 8000, 1000));
  TalkAndListen(1);
  EXPECT_EQ(0, audio_->stopRecordIntro());
  const std::chrono::duration<double> longest = std::chrono::steady_clock::now() - begin;
  const auto bytes = static_cast<double>(files_.Bytes("intro.aac").size());
  EXPECT_GT(bytes, 5000);
  // The time includes starting and stopping, so it is an upper bound for what can have been
  // recorded. With 1.2 seconds the limit is 6000 * 1.2 + 1000 = 8200 bytes; a recorder that wrote
  // blocks twice would exceed it.
  EXPECT_LT(bytes, 6000 * longest.count() + 1000);
  ExpectACallWithSound();

  ASSERT_EQ(0, audio_->startPlayoutIntro(intro.c_str(), 48000));
  EXPECT_GT(TalkAndListen(0.8), 500);
  // A call that begins during a test ends it.
  ExpectACallWithSound();
}

TEST_F(DeviceTestsTest, CallsUseTheDevicesThatWereTested) {
  // Runs both tests and then a call on one pair of devices. The volume is cleared first, as
  // otherwise the value of the pair before would satisfy the check.
  const auto test_and_call = [this](const char* microphone, const char* speaker) {
    SCOPED_TRACE(microphone);
    microphone_ = microphone;
    speaker_ = speaker;
    host_.volume = 0;
    ASSERT_EQ(0, audio_->startRecordingDeviceTest(100));
    TalkAndListen(0.6);
    EXPECT_GT(host_.volume, 50);
    EXPECT_EQ(0, audio_->stopRecordingDeviceTest());
    ASSERT_EQ(0, audio_->startPlaybackDeviceTest(files_.Speech("a.wav", 1).c_str()));
    EXPECT_GT(TalkAndListen(0.6), 500);
    EXPECT_EQ(0, audio_->stopPlaybackDeviceTest());
    ExpectACallWithSound();
  };
  ASSERT_EQ(0, audio_->setRecordingDevice(kHeadsetMicrophone));
  ASSERT_EQ(0, audio_->setPlayoutDevice(kHeadsetSpeaker));
  test_and_call(kHeadsetMicrophone, kHeadsetSpeaker);

  // Walks the list until the id matches or the getter refuses the index. For an id that is not
  // there the result is the first refused index, so the choice made with it would go past the end.
  // get_name is a pointer to a member, which lets microphones and speakers share the loop.
  const auto index_of = [this](const char* id, auto get_name) {
    char name[kAudioDeviceNameSize], found[kAudioDeviceNameSize];
    int32_t index = 0;
    while ((audio_.get()->*get_name)(index, name, found) == 0 && strcmp(found, id) != 0) ++index;
    return index;
  };
  // Goes back from the headset to the first pair, this time by place in the list: a choice by
  // index has to replace an earlier one by id.
  audio_->setRecordingDeviceByIndex(index_of(kMicrophone, &AudioFacade::getRecordingDeviceName));
  audio_->setPlayoutDeviceByIndex(index_of(kSpeaker, &AudioFacade::getPlayoutDeviceName));
  test_and_call(kMicrophone, kSpeaker);
}

// Tests in between change nothing, and a refused choice is none.
TEST_F(DeviceTestsTest, CallsUseTheDeviceThatTheHostChoseLast) {
  // Asks for the devices during a call, since a choice shows there. The buffers start as zeros, so
  // a getter that writes nothing gives an empty id and the comparison fails.
  const auto expect = [this](const char* microphone, const char* speaker) {
    char ids[2][kAudioDeviceNameSize] = {};
    EXPECT_EQ(0, audio_->startCall());
    audio_->getCurrentRecordingDevice(ids[0]);
    audio_->getCurrentPlayoutDevice(ids[1]);
    EXPECT_EQ(0, audio_->stopCall());
    EXPECT_STREQ(microphone, ids[0]);
    EXPECT_STREQ(speaker, ids[1]);
  };
  const auto test = [this] {
    EXPECT_EQ(0, audio_->startRecordingDeviceTest(100));
    EXPECT_EQ(0, audio_->stopRecordingDeviceTest());
  };
  ASSERT_EQ(0, audio_->setRecordingDevice(kHeadsetMicrophone));
  ASSERT_EQ(0, audio_->setPlayoutDevice(kHeadsetSpeaker));
  EXPECT_EQ(-1, audio_->setRecordingDevice("nothing"));
  EXPECT_EQ(-1, audio_->setPlayoutDevice("nothing"));
  test();
  expect(kHeadsetMicrophone, kHeadsetSpeaker);

  // The device that has a role may change between calls.
  for (const auto& [index, role] :
       {std::pair(-1, SIM_ROLE_COMMUNICATIONS), {-2, SIM_ROLE_CONSOLE}}) {
    SCOPED_TRACE(index);
    EXPECT_EQ(0, audio_->setRecordingDeviceByIndex(index));
    EXPECT_EQ(0, audio_->setPlayoutDeviceByIndex(index));
    expect(kMicrophone, kSpeaker);
    test();
    // What was chosen is the role, not the device that held it: -1 stands for communications and
    // -2 for console. After the default has moved, the next call must follow it, and the second
    // call in a row must stay there.
    SimAudio_SetDefault(1, role, kHeadsetMicrophone);
    SimAudio_SetDefault(0, role, kHeadsetSpeaker);
    expect(kHeadsetMicrophone, kHeadsetSpeaker);
    expect(kHeadsetMicrophone, kHeadsetSpeaker);
    SimAudio_SetDefault(1, role, kMicrophone);
    SimAudio_SetDefault(0, role, kSpeaker);
    expect(kMicrophone, kSpeaker);
  }
}

TEST_F(DeviceTestsTest, SaysThatThereIsNoMicrophone) {
  // The third one is not added by the fixture but comes with the simulation. Left plugged in, it
  // would serve as a microphone and the two starts below would succeed.
  constexpr const char* kAll[] = {kMicrophone, kHeadsetMicrophone, "sim-microphone"};
  for (const char* id : kAll) SimAudio_SetState(id, SIM_UNPLUGGED);
  EXPECT_EQ(-1, audio_->startRecordingDeviceTest(100));
  EXPECT_EQ(-1, audio_->startRecordIntro(files_.Path("a.aac").c_str(), 8000, 1000));
  for (const char* id : kAll) SimAudio_SetState(id, SIM_ACTIVE);
  ExpectACallWithSound();
}

TEST_F(DeviceTestsTest, ReportsTheLevelAgainAfterAMutedCall) {
  audio_->setVolumeReportEnable(100, 3);
  ASSERT_EQ(0, audio_->startCall());
  audio_->setMuteStatus(true);
  EXPECT_EQ(0, audio_->stopCall());
  // Cleared after the muted call, so that just the next one counts. Nobody takes the mute back: a
  // new call has to begin with an open microphone.
  host_.own_volume = 0;
  ExpectACallWithSound();
  EXPECT_GT(host_.own_volume, 0);
}

TEST_F(DeviceTestsTest, TestsSpeakerAndMicrophoneTogether) {
  ASSERT_EQ(0, audio_->startRecordingDeviceTest(100));
  ASSERT_EQ(0, audio_->startPlaybackDeviceTest(files_.Speech("a.wav", 1).c_str()));
  // Cleared when both tests run, so the volume checked below was reported after the playback test
  // had started. Starting one must not end the other, and each is stopped by itself.
  host_.volume = 0;
  EXPECT_GT(TalkAndListen(1), 500);
  EXPECT_GT(host_.volume, 50);
  EXPECT_EQ(0, audio_->stopPlaybackDeviceTest());
  EXPECT_EQ(0, audio_->stopRecordingDeviceTest());
  ExpectACallWithSound();
}

TEST_F(DeviceTestsTest, SaysWhatItCannotPlay) {
  // The file exists and starts like an AMR file, so the refusal below is about its contents and
  // not about a missing file.
  std::ofstream(files_.Path("a.amr")) << "#!AMR\n and more";
  const struct {
    const char* file;
    int32_t bit_rate, result;
  } cases[] = {{nullptr, 32000, 10036}, {nullptr, -1, 1},     {"missing.aac", 48000, -1},
               {"missing.aac", -1, 1},  {"a.amr", 24000, -1}, {"a.amr", 64000, -1}};
  // The bit rate decides the path: with -1 failures come back as 1, as from PlayMediaFile, with a
  // positive rate as -1, or as 10036 if there is no path at all. The null path is passed on
  // separately because a std::string can't be made from it.
  for (const auto& c : cases) {
    const std::string path = c.file ? files_.Path(c.file) : "";
    EXPECT_EQ(c.result, audio_->startPlayoutIntro(c.file ? path.c_str() : nullptr, c.bit_rate));
  }
  ExpectACallWithSound();
}

}  // namespace
}  // namespace OrvanRTC
