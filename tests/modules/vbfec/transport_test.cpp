// Frames go in at one end and come out at the other, over a network that loses, repeats, delays and
// reorders; reports come back.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <random>
#include <string>

#include "common/byte_order.h"
#include "tests/modules/vbfec/receiving_end.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kFirstUser = 101;

// One sender and some users who receive its video. The sender keeps a back-channel manager for
// each. Messages cross the network at once.
class Transport {
 public:
  // User i has the uid kFirstUser + i at both ends, which is how a message finds its way back to
  // reports[i]. The receiving ends keep a pointer to the clock and the outlet keeps one to this
  // object, so a Transport must stay where it was built.
  explicit Transport(int users) {
    for (int user = 0; user < users; ++user) {
      ends.push_back(ReceivingEnd::Create(kFirstUser + user, &clock));
      ends.back()->decoder->SetBandwidthScale(1);
      reports.push_back(std::make_shared<BcManager>(BcManager(&clock), kFirstUser + user));
    }
  }

  // Every packet arrives up to `max_delay_ms` late, and some twice, but for those in `lost`.
  void Send(const Bytes& frame, int level, int max_delay_ms,
            const std::vector<std::vector<int>>& lost = {}) {
    // RTP video timestamps count 90 ticks a millisecond: the first frame, at 1000 ms, gets 90000.
    const auto timestamp = static_cast<uint32_t>(90 * clock.NowMs());
    const int count = encoder.Encode(frame, timestamp, next_frame++, level);
    const std::vector<Bytes> packets = Packets(encoder, count);
    for (size_t user = 0; user < ends.size(); ++user) {
      for (int i = 0; i < count; ++i) {
        // A list of losses shorter than the list of users is allowed: the users beyond its end
        // lose nothing.
        if (user < lost.size() && std::count(lost[user].begin(), lost[user].end(), i)) continue;
        for (int copies = random() % 20 == 0 ? 2 : 1; copies > 0; --copies) {
          // Each copy draws its own delay, so a repeat can overtake the first one. The + 1 lets
          // the longest delay occur and keeps a delay of 0 from dividing by zero.
          const int64_t at_ms = clock.NowMs() + random() % (max_delay_ms + 1);
          on_the_way.emplace(at_ms, std::pair(user, packets[i]));
        }
      }
    }
  }

  // Goes through time in steps of a millisecond: what is due arrives, then the decoders work, even
  // if nothing came, so that their waiting can run out. The end itself is left to the next call:
  // from 1000, Run(10) handles 1000 to 1009, and a packet due at 1010 stays on the way.
  void Run(int64_t ms) {
    for (const int64_t end_ms = clock.NowMs() + ms; clock.NowMs() < end_ms; clock.AdvanceMs(1)) {
      while (!on_the_way.empty() && on_the_way.begin()->first <= clock.NowMs()) {
        // The packet leaves the map before it is decoded, and extracting the node lets its bytes
        // be moved instead of copied. Packets with the same time arrive in the order in which they
        // were sent.
        const auto [user, packet] = std::move(on_the_way.extract(on_the_way.begin()).mapped());
        ends[user]->decoder->Decode(packet, false);
      }
      for (const auto& end : ends) end->Work();
    }
  }

  // One digit for each frame that the user reported.
  std::string Reported(int user) {
    if (!reports[user]->IsGoodBadInfoReady()) return "";
    // Only if the list begins with frame 0 does digit i stand for frame i.
    EXPECT_EQ(0u, reports[user]->GetGoodBadStart());
    std::string frames;
    for (const uint8_t good : reports[user]->GetGoodBadInfo()) frames += good ? '1' : '0';
    return frames;
  }

  SettableClock clock{1000};
  std::mt19937 random{11};
  FecRtpEncoder encoder;
  uint32_t next_frame = 0;
  std::multimap<int64_t, std::pair<size_t, Bytes>> on_the_way;  // by time of arrival
  std::vector<std::shared_ptr<ReceivingEnd>> ends;
  std::vector<std::shared_ptr<BcManager>> reports;
  std::vector<std::pair<int64_t, Bytes>> messages;  // by time
  // Declared last, so it is destroyed first and no message can reach reports or messages after
  // they are gone. The manager on the sender's side gets the message within the call, without any
  // Run.
  MessageOutlet outlet{[this](int32_t destination, std::span<const uint8_t> bytes) {
    messages.emplace_back(clock.NowMs(), Bytes(bytes.begin(), bytes.end()));
    reports.at(destination - kFirstUser)->OnReceivedBackChannelData(bytes);
  }};
};

Bytes Frame(size_t size, uint32_t seed) {
  Bytes frame(size);
  // Takes the top byte because the low bits of such a generator repeat after a few steps.
  for (uint8_t& byte : frame) byte = static_cast<uint8_t>((seed = seed * 69069 + 1) >> 24);
  return frame;
}

// Distinct indexes, from a shuffle that is cut short. The count must not exceed packets, since
// resize would then add zeros and name packet 0 again.
std::vector<int> AnyOf(int packets, int count, std::mt19937& random) {
  std::vector<int> any(packets);
  std::iota(any.begin(), any.end(), 0);
  std::shuffle(any.begin(), any.end(), random);
  any.resize(count);
  return any;
}

// How many packets a frame has at a level.
FecPacketInfo Shape(size_t size, int level) {
  // An encoder of its own leaves the sequence numbers of the transport's encoder alone. The size
  // has to give at least one packet, as the first one is read without a check.
  FecRtpEncoder encoder;
  FecPacketInfo info;
  FEC_RTP_get_info(Packets(encoder, encoder.Encode(Bytes(size), 0, 0, level))[0], info);
  return info;
}

TEST(TransportTest, FramesOfAllSizesComeOutWholeThoughPacketsAreLost) {
  constexpr int kFrames = 110;
  Transport transport(2);
  std::vector<Bytes> sent;
  for (int i = 0; i < kFrames; ++i) {
    const int level = i % 11;
    const double share = std::uniform_real_distribution<>(0, 1)(transport.random);
    // The first eleven frames have the greatest size, one at each level from 0 to 10. The others
    // spread evenly over the orders of magnitude: a share of 0.5 gives 589 bytes.
    const auto size = i < 11 ? 347565 : static_cast<size_t>(std::pow(347565.0, share));
    sent.push_back(Frame(size, i));
    // The second user misses as many packets as the parity can give back.
    const FecPacketInfo shape = Shape(size, level);
    transport.Send(sent.back(), level, 25,
                   {{}, AnyOf(shape.n + shape.g, shape.g, transport.random)});
    // A packet can take 25 ms and a frame leaves every 10 ms, so packets may arrive after some of
    // the next two frames.
    transport.Run(10);  // so frames mix on the way
  }
  transport.Run(100);
  for (const auto& end : transport.ends) {
    ASSERT_EQ(sent.size(), end->frames.size());
    for (int i = 0; i < kFrames; ++i) {
      const Bytes& received = end->frames[i].bytes;
      // Frames come out with the zeros that filled up their equal packets, so they may be longer
      // than what was sent.
      ASSERT_GE(received.size(), sent[i].size());
      ASSERT_TRUE(std::equal(sent[i].begin(), sent[i].end(), received.begin())) << "frame " << i;
      ASSERT_EQ(received.end(), std::find_if(received.begin() + sent[i].size(), received.end(),
                                             [](uint8_t byte) { return byte != 0; }));
    }
  }
  EXPECT_EQ(std::string(kFrames, '1'), transport.Reported(0));
  EXPECT_EQ(std::string(kFrames, '1'), transport.Reported(1));
}

TEST(TransportTest, AFrameThatLostTooMuchIsLeftOutAndReported) {
  constexpr int kFrameMs = 66;
  constexpr size_t kSize = 20000;
  constexpr size_t kLostFrame = 20;
  Transport transport(2);
  const FecPacketInfo shape = Shape(kSize, 3);
  for (size_t i = 0; i < 40; ++i) {
    // With g packets lost, n of the n + g remain, which is just enough. One more leaves n - 1, and
    // the frame can't be repaired.
    const int lost = i == kLostFrame ? shape.g + 1 : shape.g;
    transport.Send(Frame(kSize, i), 3, 0, {{}, AnyOf(shape.n + shape.g, lost, transport.random)});
    transport.Run(kFrameMs);
  }
  const auto& complete = transport.ends[0]->frames;
  const auto& lossy = transport.ends[1]->frames;
  ASSERT_EQ(40u, complete.size());
  ASSERT_EQ(39u, lossy.size());
  for (size_t i = 0; i < lossy.size(); ++i) {
    // From the lost frame on, the second user's list lags by one: its entry 20 is frame 21.
    const HandedOnFrame& same = complete[i < kLostFrame ? i : i + 1];
    ASSERT_EQ(same.bytes, lossy[i].bytes);
    // Only the frame after the gap is held up, by about 31 ms. That is less than the 66 ms between
    // frames, so the following one is on time again.
    EXPECT_NEAR(i == kLostFrame ? 31 : 0, lossy[i].at_ms - same.at_ms, 1) << i;
  }
  std::string expected(40, '1');
  EXPECT_EQ(expected, transport.Reported(0));
  expected[kLostFrame] = '0';
  EXPECT_EQ(expected, transport.Reported(1));
}

TEST(TransportTest, TheBackChannelCarriesRequestsAndFigures) {
  Transport transport(2);
  transport.ends[1]->decoder->send_intra_request();
  ASSERT_EQ(1u, transport.messages.size());
  EXPECT_EQ((Bytes{0xAA, 0xAA, 3, 0, 0}), transport.messages[0].second);
  // A request reaches only the manager kept for the user who sent it.
  EXPECT_EQ(0, transport.reports[0]->GetIntraRequest());
  EXPECT_EQ(2, transport.reports[1]->GetIntraRequest());

  constexpr int kFrameMs = 50;
  constexpr int kSeconds = 20;
  size_t bytes = 0;
  transport.messages.clear();
  for (int i = 0; i < kSeconds * 1000 / kFrameMs; ++i) {
    transport.Send(Frame(3050, i), 0, 0);  // 500 kbit/s with the packets' headers
    // Without delay each Run empties the way, so this counts every packet once, with its header
    // and any repeats. If packets stayed on the way, they would be counted again with the next
    // frame.
    for (const auto& [at_ms, packet] : transport.on_the_way) bytes += packet.second.size();
    transport.Run(kFrameMs);
  }
  // Halved because the sum holds the packets of both users, while each one measures only its own.
  const double kbps = 8.0 * static_cast<double>(bytes) / 2 / kSeconds / 1000;
  ASSERT_NEAR(500, kbps, 30);
  int statistics = 0;
  for (const auto& [at_ms, message] : transport.messages) {
    if (message[2] != 0x84) continue;
    ++statistics;
    EXPECT_EQ((Bytes{0xAA, 0xAA, 0x84, 0x12, 0}), Bytes(message.begin(), message.begin() + 5));
    ASSERT_EQ(23u, message.size());
    // The measured rate stands in kbit/s behind the first five bytes, high byte first.
    EXPECT_NEAR(kbps, BigEndianReader(std::span(message).subspan(5)).Read16(), 0.1 * kbps);
  }
  // About one message a second from each user: 40 in all, give or take 6.
  EXPECT_NEAR(2 * kSeconds, statistics, 0.15 * 2 * kSeconds);
  EXPECT_NEAR(kbps, transport.reports[0]->GetBandwidth(), 0.1 * kbps);
}

}  // namespace
}  // namespace OrvanRTC
