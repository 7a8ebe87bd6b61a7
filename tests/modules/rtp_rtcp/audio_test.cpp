// A module set up for audio: frames, redundancy and telephone events.
#include <gtest/gtest.h>

#include <string>

#include "modules/rtp_rtcp/audio/dtmf_queue.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "system_wrappers/clock.h"
#include "tests/modules/rtp_rtcp/noting_transport.h"

namespace OrvanRTC {
namespace {

using Bytes = std::vector<uint8_t>;

// Sends 20 ms frames through an audio module into a transport that keeps the packets, and hears of
// telephone events as the module's feedback.
class AudioSending : public testing::Test, protected RtpAudioFeedback {
 protected:
  AudioSending() {
    RtpRtcpConfig configuration;
    configuration.audio = true;
    configuration.clock = &clock;
    configuration.outgoing_transport = &transport;
    configuration.audio_feedback = this;
    module = RtpRtcp::CreateRtpRtcp(std::move(configuration));
    EXPECT_EQ(Register("PCMU", 0, 8000), 0);
    EXPECT_EQ(Register("CN", 13, 8000), 0);
    // The same name as above, but refused for its frequency of 22050.
    EXPECT_EQ(Register("CN", 14, 22050), -1);
    EXPECT_EQ(Register("telephone-event", 101, 8000), 0);
  }

  int32_t Register(const char* name, int32_t type, int32_t frequency) {
    CodecInst codec;
    snprintf(codec.plname, sizeof(codec.plname), "%s", name);
    codec.pltype = type;
    codec.plfreq = frequency;
    codec.channels = 1;
    codec.rate = -1;
    return module->RegisterSendPayload(codec);
  }
  void OnTelephoneEvent(int32_t, uint8_t event, uint16_t, uint8_t) override { last_event = event; }

  int32_t Send(const Bytes& payload, int32_t frame_type = kAudioFrameSpeech, int8_t type = 0,
               const FragmentationHeader* fragments = nullptr) {
    // Cleared first, so that the list shows what this one call produced. The timestamp advances by
    // 160 samples before it is used, even if the frame is then refused; afterwards it is that of
    // the latest frame.
    transport.packets.clear();
    return module->SendOutgoingData(frame_type, type, timestamp += 160, 0, payload, fragments,
                                    nullptr, 0, 0);
  }
  // 12 is the fixed RTP header. With the audio level there are 8 more bytes, 4 for the head of the
  // extension and 4 for its padded element, so the tests then pass 20.
  Bytes Payload(size_t header = 12) const {
    const Bytes& data = transport.packets.at(0).data;
    return {data.begin() + static_cast<ptrdiff_t>(header), data.end()};
  }

  // Clock and transport stand before the module, which keeps pointers to them, and so are
  // destroyed after it.
  SettableClock clock{1000000};
  NotingTransport transport;
  std::unique_ptr<RtpRtcp> module;
  uint32_t timestamp = 0;
  int last_event = -1;
};

TEST_F(AudioSending, TheMarkerTellsWhereSpeechBegins) {
  std::string markers;
  const auto send = [&](int32_t frame_type, int8_t type) {
    EXPECT_EQ(Send({1, 2}, frame_type, type), 0);
    markers += transport.packets.at(0).Marker() ? '1' : '0';
  };
  send(kAudioFrameSpeech, 0);
  send(kAudioFrameSpeech, 0);
  send(kAudioFrameCN, 13);
  send(kAudioFrameCN, 13);
  send(kAudioFrameSpeech, 0);
  // Comfort noise under the payload type of speech counts as a pause, too: the next speech frame
  // gets the marker again.
  send(kAudioFrameCN, 0);
  send(kAudioFrameSpeech, 0);
  send(kAudioFrameSpeech, 0);
  EXPECT_EQ(markers, "10001010");
  // An empty payload is accepted for this frame type and refused for speech.
  EXPECT_EQ(Send({}, kFrameEmpty), 0);
  EXPECT_EQ(Send({}, kAudioFrameSpeech), -1);
  EXPECT_EQ(Send(Bytes(1361)), -1) << "longer than a packet";
}

TEST_F(AudioSending, RedundancyAndLevelTravelWithTheFrame) {
  EXPECT_EQ(module->SetSendREDPayloadType(120), 0);
  // Id 15 is reserved in one-byte extension headers.
  EXPECT_EQ(module->SetRTPAudioLevelIndicationStatus(true, 15), -1);
  EXPECT_EQ(module->SetRTPAudioLevelIndicationStatus(true, 2), 0);
  module->SetAudioLevel(30);
  const auto fragments = [](std::vector<uint32_t> offsets, std::vector<uint32_t> lengths) {
    FragmentationHeader header;
    header.EnsureSize(static_cast<uint16_t>(offsets.size()));
    header.fragmentationOffset = offsets;
    header.fragmentationLength = lengths;
    return header;
  };
  // The first fragment is the current frame, the second the earlier one that is repeated. On the
  // wire the earlier one comes first.
  const auto good = fragments({0, 2}, {2, 3});
  ASSERT_EQ(Send({1, 2, 3, 4, 5}, kAudioFrameSpeech, 0, &good), 0);
  // 0x20 is id 2 with one byte of data, and that byte holds the voice flag and level 30. Two zeros
  // fill the word. The single 0 after them is the RED header of the last block, followed by the
  // frame.
  EXPECT_EQ(Payload(), (Bytes{0xBE, 0xDE, 0, 1, 0x20, 0x80 | 30, 0, 0, 0, 1, 2}))
      << "with the marker there is nothing earlier";
  ASSERT_EQ(Send({1, 2, 3, 4, 5}, kAudioFrameSpeech, 0, &good), 0);
  EXPECT_EQ(transport.packets[0].PayloadType(), 120);
  // 0x80 says that another block follows, of type 0. The next 24 bits hold a 14-bit offset of 160
  // and a 10-bit length of 3, or 0x028003. Then come the header of the current frame, the old
  // bytes and the new ones.
  EXPECT_EQ(Payload(20), (Bytes{0x80, 0x02, 0x80, 3, 0, 3, 4, 5, 1, 2})) << "160 samples, 3 bytes";
  // The payload of 1100 bytes has room for the 1024, so that case fails because 10 bits hold at
  // most 1023. In the third, offset plus length would wrap to 1 in 32 bits and seem to fit.
  const struct {
    const char* name;
    FragmentationHeader fragments;
  } refused[] = {{"three", fragments({0, 2, 3}, {1, 1, 1})},
                 {"outside the payload", fragments({0, 900}, {2, 500})},
                 {"offset beyond all", fragments({0xFFFFFFFF, 0}, {2, 1})},
                 {"redundant block too long", fragments({0, 2}, {2, 1024})}};
  for (const auto& one : refused) {
    EXPECT_EQ(Send(Bytes(1100), kAudioFrameSpeech, 0, &one.fragments), -1) << one.name;
  }
  // 0x4000 is one more than the 14-bit offset can hold, so the frame has to go out alone.
  timestamp += 0x4000;  // a long silence makes the redundant block useless
  ASSERT_EQ(Send({1, 2, 3, 4, 5}, kAudioFrameSpeech, 0, &good), 0);
  EXPECT_EQ(Payload(20), (Bytes{0, 1, 2}));
}

TEST_F(AudioSending, KeysAreSentAsEvents) {
  ASSERT_EQ(Send({1}), 0);
  for (int i = 0; i < 20; ++i) EXPECT_EQ(module->SendTelephoneEventOutband(5, 40, 10), 0);
  // The queue holds 20 events, and one more is refused.
  EXPECT_EQ(module->SendTelephoneEventOutband(5, 40, 10), -1);
  // 40 ms are 320 samples: nothing at the first frame, then half of it, then the end three times.
  ASSERT_EQ(Send({1}), 0);
  EXPECT_TRUE(transport.packets.empty() && last_event == 5);
  // Send has just advanced the timestamp, so this is the time of the frame at which the event
  // began. Its packets keep this timestamp, while the duration in them grows.
  const uint32_t start = timestamp;
  int8_t active = -1;
  EXPECT_TRUE(module->SendTelephoneEventActive(&active) && active == 5);
  ASSERT_EQ(Send({1}), 0);
  ASSERT_EQ(transport.packets.size(), 1u);
  EXPECT_EQ(Payload(), (Bytes{5, 10, 0, 160}));
  EXPECT_TRUE(transport.packets[0].Marker() && transport.packets[0].Timestamp() == start);
  ASSERT_EQ(Send({1}), 0);
  ASSERT_EQ(transport.packets.size(), 3u);
  // 0x80 marks the end, beside volume 10. The duration of 320 is 1 * 256 + 64.
  EXPECT_EQ(Payload(), (Bytes{5, 0x80 | 10, 1, 64}));
  EXPECT_FALSE(transport.packets[0].Marker());
  // The next one has to wait for 100 ms; audio goes on meanwhile.
  clock.AdvanceMs(100);
  // Exactly 100 ms are not enough; after 101 the next event is taken up, and again its first frame
  // sends nothing.
  ASSERT_EQ(Send({1}), 0);
  EXPECT_EQ(Payload(), Bytes{1});
  EXPECT_FALSE(module->SendTelephoneEventActive(&active));
  clock.AdvanceMs(1);
  ASSERT_EQ(Send({1}), 0);
  EXPECT_TRUE(transport.packets.empty());
}

TEST_F(AudioSending, ALongEventGoesOnUnderANewTimestamp) {
  EXPECT_EQ(module->SendTelephoneEventOutband(1, 10000, 0), 0);
  ASSERT_EQ(Send({1}), 0);
  const uint32_t start = timestamp;
  // Send adds the missing 160, so the event has now lasted 65536 samples, one more than its 16-bit
  // duration can say.
  timestamp += 65536 - 160;
  ASSERT_EQ(Send({1}), 0);
  ASSERT_EQ(transport.packets.size(), 2u);
  EXPECT_EQ(Payload(), (Bytes{1, 0, 0xFF, 0xFF}));
  EXPECT_EQ(transport.packets[0].Timestamp(), start);
  EXPECT_EQ(transport.packets[1].Timestamp(), timestamp);
  // Bytes 14 and 15 are the duration after the 12-byte header: 65535 went out under the old
  // timestamp, which leaves 1 for the new one.
  EXPECT_EQ(transport.packets[1].Number(14, 2), 1u);
}

}  // namespace
}  // namespace OrvanRTC
