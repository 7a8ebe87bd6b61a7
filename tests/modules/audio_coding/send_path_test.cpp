// What the sending side hands to the host, shown with encoders whose answers are given.
#include <gtest/gtest.h>

#include <chrono>
#include <deque>
#include <future>
#include <memory>
#include <sstream>
#include <string>

#include "common_audio/audio_frame.h"
#include "modules/audio_coding/audio_coding_module_impl.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

// What one encode call answers.
struct Answer {
  // What InternalEncode returns: below zero for a failed frame, zero for an empty one, otherwise
  // the length of the payload.
  int bytes;
  // Counted within bytes, not on top of them: {60, 10} goes out as 50 bytes of type 108 and 10 of
  // type 236, which is 108 with the top bit set. If both numbers are equal, as in {60, 60}, the
  // payload is sent whole under its own type.
  int redundant = 0;
  int dtx_state = 0;
};

// An encoder without any coding: it plays back a list of answers, so that a test decides what the
// module gets to send. The list belongs to the fixture and is emptied from the front, which also
// lets Run see whether an encode call took place.
class GivenEncoder : public ACMGenericCodec {
 public:
  GivenEncoder(int codec_id, std::deque<Answer>* answers)
      : ACMGenericCodec(codec_id), answers_(answers) {
    // The pauses in these tests come from the answers, through DtxState.
    has_internal_dtx_ = true;
  }
  // Both getters speak of the latest encode call, because last_ is replaced by the next one.
  int32_t DtxState() const override { return last_.dtx_state; }
  int32_t RedundantBytes() const override { return last_.redundant; }

 protected:
  // Needs an answer in the list, as front() on an empty deque is undefined. The answer is kept in
  // last_ before anything else, so the getters agree with the returned length.
  int32_t InternalEncode(uint8_t* bitstream, int32_t) override {
    last_ = answers_->front();
    answers_->pop_front();
    // One packet of input is used up whatever the answer is. That is why a frame after a failed
    // one carries the next timestamp: {-1}, {50} sends @160.
    Consume(PacketSamples());
    // The value is the length itself, which NotingTransport compares. A byte holds it only up to
    // 255; the longest answer here is 60.
    if (last_.bytes > 0) std::fill_n(bitstream, last_.bytes, static_cast<uint8_t>(last_.bytes));
    return last_.bytes;
  }
  int32_t InternalInitEncode(const ACMCodecParams&) override { return 0; }
  int32_t InternalCreateEncoder() override { return 0; }
  void DestructEncoderSafe() override {}
  int32_t EnableDTX() override { return 0; }
  int32_t DisableDTX() override { return 0; }

 private:
  std::deque<Answer>* const answers_;
  Answer last_ = {};
};

// Notes every call as "frame type/payload type @timestamp length" with its fragments as
// "{payload type -time difference length}".
class NotingTransport : public AudioPacketizationCallback {
 public:
  int32_t SendData(int32_t frame_type, uint8_t payload_type, uint32_t timestamp,
                   const uint8_t* payload, uint16_t length,
                   const FragmentationHeader* fragmentation) override {
    // Without the cast the stream would print the payload type as a character.
    notes << frame_type << '/' << static_cast<int>(payload_type) << " @" << timestamp << ' '
          << length;
    // Packets of a single payload may come without a header, hence the test for null in the
    // condition.
    for (int i = 0; fragmentation && i < fragmentation->fragmentationVectorSize; ++i) {
      const uint32_t size = fragmentation->fragmentationLength[i];
      notes << " {" << static_cast<int>(fragmentation->fragmentationPlType[i]) << " -"
            << fragmentation->fragmentationTimeDiff[i] << ' ' << size << '}';
      const uint32_t offset = fragmentation->fragmentationOffset[i];
      // A fragment has to end within the packet, otherwise the reads below would leave the
      // payload.
      EXPECT_LE(offset + size, length);
      // Payloads are filled with their own length.
      EXPECT_EQ(size, payload[offset]);
      // First and last byte together place the fragment: one of 50 bytes must begin and end with
      // 50, so an offset that slips into a neighbour of another length is noticed. The fragment
      // needs at least one byte for this.
      EXPECT_EQ(size, payload[offset + size - 1]);
    }
    notes << "; ";
    return result;
  }
  std::ostringstream notes;
  int32_t result = 0;
};

// A block of 10 ms. The division rounds down, so 44100 Hz gives 441 samples per channel and 22050
// Hz gives 220. The samples are left to the caller.
AudioFrame Frame(int rate_hz, int channels, uint32_t timestamp) {
  AudioFrame frame;
  frame.sample_rate_hz_ = rate_hz;
  frame.samples_per_channel_ = rate_hz / 100;
  frame.num_channels_ = channels;
  frame.timestamp_ = timestamp;
  return frame;
}

class SendPathTest : public testing::Test {
 protected:
  SendPathTest()
      : module_(1, &clock_, [this](const CodecInst& codec) {
          // Runs when the module creates an encoder, and the payload type at that moment decides
          // which list it reads. A second stream must therefore be registered as 96.
          return std::make_unique<GivenEncoder>(ACMCodecDB::CodecNumber(codec),
                                                codec.pltype == 96 ? &second_ : &first_);
        }) {
    module_.RegisterTransportCallback(&transport_);
  }

  // L16 at 16 kHz; payload type 96 gets the second list of answers.
  static CodecInst Codec(int payload_type, int packet_samples) {
    CodecInst codec;
    ACMCodecDB::Codec(1, &codec);
    codec.pltype = payload_type;
    // Counted in samples: at 16 kHz 160 are one block of 10 ms, and 480 are three.
    codec.pacsize = packet_samples;
    return codec;
  }

  // Feeds 10 ms blocks until all answers are used up; returns what Process answered when it
  // encoded.
  std::string Run(uint32_t timestamp) {
    // With two streams both lists have to run out in the same block. If one were empty earlier,
    // its encoder would ask for an answer that isn't there.
    std::ostringstream results;
    while (!first_.empty() || !second_.empty()) {
      EXPECT_EQ(0, module_.Add10MsData(Frame(16000, 1, timestamp)));
      // The result of Process can't tell whether it encoded, since an empty frame answers 0 as
      // well. A shorter list does.
      const size_t before = first_.size() + second_.size();
      const int32_t result = module_.Process();
      if (first_.size() + second_.size() != before) results << result << ' ';
      // One block at 16 kHz: 16000 / 100.
      timestamp += 160;
    }
    return results.str();
  }

  // The order of the members matters: module_ comes last, so the lists and the transport it points
  // to exist before it and are destroyed after it.
  SettableClock clock_;
  std::deque<Answer> first_;
  std::deque<Answer> second_;
  NotingTransport transport_;
  AudioCodingModuleImpl module_;
};

// Runs one encoder through the module and compares both the answers of Process and the calls that
// reach the host. With redundancy on, the first payload isn't sent alone: it travels behind the
// second, so Process answers 40 + 50 = 90 and then 30 + 40 = 70.
TEST_F(SendPathTest, OneStream) {
  struct Case {
    const char* name;
    bool red;
    int dtx_mode;
    // Decides whether pauses can be marked. Up to timestamp 16000, one second at 16 kHz, an empty
    // pause frame still has type 1; at 16160 it gets type 9. The case with marked pauses starts at
    // 20000 to be beyond that.
    uint32_t start;
    std::deque<Answer> answers;
    const char* results;
    // In the pauses the third marked frame in a row has type 8 instead of 9, and speech starts the
    // count again. The answer {8, 0, 2} is reported with length 0, so its 8 bytes don't reach the
    // host. A last {0} without a state has type 8 but keeps payload type 108.
    const char* calls;
  };
  const Case cases[] = {
      {"speech", false, 0, 0, {{50}, {60}}, "50 60 ", "1/108 @0 50; 1/108 @160 60; "},
      {"redundant bytes travel on their own",
       false,
       0,
       0,
       {{60, 10}, {60, 60}},
       "60 60 ",
       "1/108 @0 50; 1/236 @0 10; 1/108 @160 60; "},
      {"an empty frame is sent", false, 0, 0, {{50}, {0}}, "50 0 ", "1/108 @0 50; 0/108 @160 0; "},
      {"a failed frame is not", false, 0, 0, {{-1}, {50}}, "-1 50 ", "1/108 @160 50; "},
      {"redundancy repeats the payload before",
       true,
       0,
       0,
       {{50}, {40}, {30}},
       "50 90 70 ",
       "1/127 @160 90 {108 -0 40} {108 -160 50}; 1/127 @320 70 {108 -0 30} {108 -160 40}; "},
      {"marked pauses",
       false,
       2,
       20000,
       {{50}, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}, {8, 0, 2}, {50}, {0, 0, 1}, {0}},
       "50 0 0 0 0 50 0 0 ",
       "1/108 @20000 50; 9/98 @20160 0; 9/98 @20320 0; 8/98 @20480 0; 9/98 @20640 0; "
       "1/108 @20800 50; 9/98 @20960 0; 8/108 @21120 0; "},
      {"the first second is all speech",
       false,
       2,
       15840,
       {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}},
       "0 0 0 ",
       "1/98 @15840 0; 1/98 @16000 0; 9/98 @16160 0; "},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    transport_.notes.str("");
    // One module serves all cases, so the sender is initialized and its settings are made anew
    // before each of them.
    ASSERT_EQ(0, module_.InitializeSender());
    ASSERT_EQ(0, module_.RegisterSendCodec(Codec(108, 160)));
    ASSERT_EQ(0, module_.SetREDStatus(c.red));
    ASSERT_EQ(0, module_.SetVAD(c.dtx_mode == 2, false, 0));
    ASSERT_EQ(0, module_.SetDtxMode(c.dtx_mode));
    // A copy, because Run empties the list. second_ stays empty, so this list alone ends the run.
    first_ = c.answers;
    EXPECT_EQ(c.results, Run(c.start));
    EXPECT_EQ(c.calls, transport_.notes.str());
  }
}

// Two encoders share packets of type 127, with one fragment per payload. Process answers 0 here
// even when it sends, unlike the length it gives for one stream.
TEST_F(SendPathTest, TwoStreams) {
  struct Case {
    const char* name;
    // Samples per packet. Lists and lengths must fit together: 3 packets of 320 and 2 of 480 both
    // end at 960.
    int first_packet, second_packet;
    std::deque<Answer> first, second;
    const char* results;
    const char* calls;
  };
  // The packet takes the newest timestamp, and the others are given as differences to it. With
  // packets of 320 and 480, the second stream's payload for 0 is ready at 480 and waits for the
  // first stream's next one: @320 with a difference of 320. Its payload for 480 leaves with @640,
  // so 160. When the first stream's payload is empty, Process answers -1 and the 20 bytes of the
  // second stream don't turn up later either.
  const Case cases[] = {
      {"both at once",
       160,
       160,
       {{50}, {51}},
       {{20}, {21}},
       "0 0 ",
       "1/127 @0 70 {108 -0 50} {96 -0 20}; 1/127 @160 72 {108 -0 51} {96 -0 21}; "},
      {"the second waits for the first",
       320,
       480,
       {{50}, {51}, {52}},
       {{20}, {21}},
       "0 0 0 0 ",
       "1/127 @0 50 {108 -0 50}; 1/127 @320 71 {108 -0 51} {96 -320 20}; "
       "1/127 @640 73 {108 -0 52} {96 -160 21}; "},
      {"three together",
       640,
       320,
       {{50}},
       {{20}, {21}},
       "0 0 ",
       "1/127 @320 91 {96 -0 21} {108 -320 50} {96 -320 20}; "},
      {"an empty payload is dropped",
       160,
       160,
       {{0}, {51}},
       {{20}, {21}},
       "-1 0 ",
       "1/127 @160 72 {108 -0 51} {96 -0 21}; "},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    transport_.notes.str("");
    ASSERT_EQ(0, module_.InitializeSender());
    ASSERT_EQ(0, module_.RegisterSendCodec(Codec(108, c.first_packet)));
    ASSERT_EQ(0, module_.RegisterSecondarySendCodec(Codec(96, c.second_packet)));
    first_ = c.first;
    second_ = c.second;
    EXPECT_EQ(c.results, Run(0));
    EXPECT_EQ(c.calls, transport_.notes.str());
    // Otherwise the next case would begin with two streams registered.
    module_.UnregisterSecondarySendCodec();
  }
}

// The samples and timestamps that the encoders get.
class NotingObserver : public AcmPcmObserver {
 public:
  void OnPlayoutPcm(uint32_t, int32_t, const int16_t*, int32_t) override {}
  void OnSendPcm(uint32_t new_timestamp, int32_t, const int16_t* samples,
                 int32_t new_bytes) override {
    timestamp = new_timestamp;
    bytes = new_bytes;
    // Two bytes make a sample and the block is mono, so 320 bytes end at index 159. The value is
    // copied, as the pointer isn't kept beyond the call.
    last_sample = samples[bytes / 2 - 1];
  }
  uint32_t timestamp = 0;
  int32_t bytes = 0;
  int16_t last_sample = 0;
};

TEST_F(SendPathTest, InputIsBroughtToTheCodecsForm) {
  ASSERT_EQ(0, module_.RegisterSendCodec(Codec(108, 160)));
  NotingObserver observer;
  module_.RegisterPcmObserver(&observer);
  struct Step {
    int rate_hz, channels;
    uint32_t timestamp;
    // Advances by the input's difference, converted at the rate of the frame before: 2920 to 3361
    // are 441 samples at 44100 Hz, thus 160 at 16 kHz, although the new frame has 48000 Hz. A step
    // back counts as negative: 3361 to 2881 gives -160. The last step adds 0x40000000 + 480, and
    // that times 16000 doesn't fit in 32 bits.
    uint32_t codec_timestamp;
  };
  // One stream, so each step continues the one before.
  const Step steps[] = {
      {48000, 2, 1000, 1000},
      {48000, 2, 1480, 1160},
      {48000, 2, 2440, 1480},  // 480 were left out
      {44100, 1, 2920, 1640},
      {48000, 1, 3361, 1800},
      {48000, 1, 2881, 1640},  // and back by 960
      {48000, 1, 0x40000D21, 1800 + 0x40000000 / 3},
  };
  for (const Step& step : steps) {
    SCOPED_TRACE(step.timestamp);
    AudioFrame frame = Frame(step.rate_hz, step.channels, step.timestamp);
    for (int i = 0; i < frame.samples_per_channel_ * frame.num_channels_; ++i) {
      // Samples are interleaved, so odd indices are the right channel. Left 1000 and right 3000
      // must become 2000 in mono.
      frame.data_[i] = step.channels == 2 && i % 2 ? 3000 : 1000;
    }
    ASSERT_EQ(0, module_.Add10MsData(frame));
    EXPECT_EQ(step.codec_timestamp, observer.timestamp);
    EXPECT_EQ(320, observer.bytes);
    // The tolerance leaves room for the resampler, whose output isn't exactly constant, above all
    // when the rate changes.
    EXPECT_NEAR(step.channels == 2 ? 2000 : 1000, observer.last_sample, 150);
  }
  // 22050 Hz don't divide into blocks of 10 ms; the rest must not count twice in stereo.
  CodecInst stereo;
  AudioCodingModule::Codec(4, &stereo);
  ASSERT_EQ(0, module_.RegisterSendCodec(stereo));
  EXPECT_EQ(0, module_.Add10MsData(Frame(22050, 2, 0)));
}

TEST_F(SendPathTest, RefusesBadFrames) {
  // Has to come before the codec is registered, as it checks just that state.
  EXPECT_EQ(-1, module_.Add10MsData(Frame(16000, 1, 0)));  // no codec yet
  ASSERT_EQ(0, module_.RegisterSendCodec(Codec(108, 160)));
  EXPECT_EQ(-1, module_.Add10MsData(Frame(16000, 3, 0)));
  EXPECT_EQ(-1, module_.Add10MsData(Frame(96000, 1, 0)));
  EXPECT_EQ(-1, module_.Add10MsData(Frame(0, 1, 0)));
  AudioFrame wrong_length = Frame(8000, 1, 0);
  // 8000 Hz calls for 80 samples in 10 ms; 160 would be right for 16 kHz.
  wrong_length.samples_per_channel_ = 160;
  EXPECT_EQ(-1, module_.Add10MsData(wrong_length));
  // The refusals before leave the module able to take a good frame.
  EXPECT_EQ(0, module_.Add10MsData(Frame(16000, 1, 0)));
}

// A host that is slow to send must not hold up anybody else.
class SlowTransport : public AudioPacketizationCallback {
 public:
  int32_t SendData(int32_t, uint8_t, uint32_t, const uint8_t*, uint16_t,
                   const FragmentationHeader*) override {
    // A promise can be fulfilled once, so a test may cause a single call of SendData. A second one
    // would throw.
    sending.set_value();
    // The limit turns a deadlock into a failed expectation instead of a test that hangs.
    others_done =
        others.get_future().wait_for(std::chrono::seconds(5)) == std::future_status::ready;
    return 0;
  }
  std::promise<void> sending;
  std::promise<void> others;
  bool others_done = false;
};

TEST_F(SendPathTest, SlowHostStopsNobodyElse) {
  SlowTransport slow;
  ASSERT_EQ(0, module_.RegisterTransportCallback(&slow));
  ASSERT_EQ(0, module_.RegisterSendCodec(Codec(108, 160)));
  // One answer for the one call of Process. The block added later isn't encoded.
  first_ = {{50}};
  ASSERT_EQ(0, module_.Add10MsData(Frame(16000, 1, 0)));
  // The launch policy is needed: a deferred call wouldn't start until get(), and the wait below
  // would last forever.
  auto process = std::async(std::launch::async, [this] { return module_.Process(); });
  // From here on the host is inside SendData, so the calls below really meet a send in progress.
  slow.sending.get_future().wait();

  // On a thread of their own, so that a call that blocks can't keep this thread from collecting
  // the result of Process.
  auto calls = std::async(std::launch::async, [&] {
    CodecInst codec;
    EXPECT_EQ(0, module_.Add10MsData(Frame(16000, 1, 160)));
    EXPECT_EQ(0, module_.SendCodec(&codec));
    EXPECT_EQ(0, module_.SetVAD(false, true, 1));
    EXPECT_EQ(0, module_.RegisterPcmObserver(nullptr));
    // Comes last: it is reached in time only if none of the calls before it waited for the host.
    slow.others.set_value();
  });
  EXPECT_EQ(50, process.get());
  // Written on the other thread; reading it is in order because process.get() has returned.
  EXPECT_TRUE(slow.others_done);
  calls.get();
}

}  // namespace
}  // namespace OrvanRTC
