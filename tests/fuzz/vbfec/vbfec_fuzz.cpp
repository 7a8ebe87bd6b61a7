// Damaged and invented packets and messages for the frame decoder and the back channel, in runs of
// some thousand. After each run a good stream has to come through again.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <random>
#include <vector>

#include "modules/vbfec/reports.h"
#include "tests/fuzz/fuzz_setting.h"
#include "tests/modules/vbfec/receiving_end.h"

namespace OrvanRTC {
namespace {

// Runs an encoder, a receiving end and the sender's back channel on one simulated clock, feeds
// them hostile input for 5000 steps, and then demands ten good frames in a row within a time
// limit. Messages that reach the outlet go to the sender intact and are also recorded, so that
// damaged copies can follow later. The clock moves just where the test advances it, so a run does
// not depend on the speed of the machine.
constexpr int kRunPayloads = 5000;
constexpr int kFrameMs = 66;
constexpr int64_t kMaxRecoveryMs = 6000;

class HostilePeer {
 public:
  explicit HostilePeer(uint32_t seed) : random_(seed) {}

  uint32_t Random(uint32_t below) { return static_cast<uint32_t>(random_() % below); }

  // The input must not be empty, since two branches draw an offset below its size.
  Bytes Damaged(Bytes bytes) {
    switch (Random(8)) {
      case 0:
        bytes.resize(Random(3001), static_cast<uint8_t>(random_()));
        break;
      case 1:
        for (size_t i = Random(static_cast<uint32_t>(bytes.size())); i < bytes.size(); ++i) {
          bytes[i] = static_cast<uint8_t>(random_());
        }
        break;
      case 2:
        bytes.resize(Random(3001));
        for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random_());
        break;
      default:  // a few other bytes, mostly in the header
        for (uint32_t n = 1 + Random(4); n > 0; --n) {
          const auto size = static_cast<uint32_t>(bytes.size());
          // Three changes in four fall into the first 24 bytes, or into the whole packet if it is
          // shorter.
          bytes[Random(Random(4) == 0 ? size : std::min(size, 24u))] =
              static_cast<uint8_t>(random_());
        }
    }
    return bytes;
  }

  // Valid, but of a frame that the sender never sent.
  Bytes Misleading(Bytes packet) {
    // Half of the numbers are random, and the shift by 0 to 31 makes small ones as likely as large
    // ones. The others lie 0 to 63 ahead of the low 16 bits of the packet's own number: bytes 1
    // and 44 give 300, so the result is 300 to 363.
    const uint32_t frame = Random(2) == 0 ? static_cast<uint32_t>(random_()) >> Random(32)
                                          : packet[15] + 256u * packet[14] + Random(64);
    for (int i = 0; i < 4; ++i) packet[12 + i] = static_cast<uint8_t>(frame >> (24 - 8 * i));
    if (Random(2) == 0) {
      const uint32_t n = 1 + Random(200);
      // Keeps g at or below n and their sum at or below 255, so all three values fit a byte. For n
      // = 200, g is at most 55, and the index stays below n + g.
      const uint32_t g = Random(std::min(n, 255 - n) + 1);
      packet[16] = static_cast<uint8_t>(n);
      packet[17] = static_cast<uint8_t>(g);
      packet[18] = static_cast<uint8_t>(Random(n + g));
    }
    return packet;
  }

 private:
  std::mt19937_64 random_;
};

TEST(VbfecFuzz, GoodFramesComeThroughAfterHostilePackets) {
  FecSetTextSink([](const char*) {});
  const uint64_t payloads = FuzzSetting("FUZZ_PAYLOADS", 100000);
  HostilePeer peer(static_cast<uint32_t>(FuzzSetting("FUZZ_SEED", 1)));
  SettableClock clock(1000);
  std::vector<Bytes> messages;  // recorded
  BcManager sender(&clock);
  MessageOutlet outlet([&](int32_t, std::span<const uint8_t> bytes) {
    // The recording stops at 1000 messages to bound memory; delivery to the sender goes on.
    if (messages.size() < 1000) messages.emplace_back(bytes.begin(), bytes.end());
    sender.OnReceivedBackChannelData(bytes);
  });
  const auto end = ReceivingEnd::Create(7, &clock);
  end->decoder->SetBandwidthScale(1);

  FecRtpEncoder encoder;
  uint32_t frame_number = 0;
  std::vector<Bytes> packets;
  const auto next_frame = [&] {
    // Each byte of a frame is the low byte of its number, which is how the recovery part
    // recognises it. The size is 1 to 8000 bytes.
    const Bytes frame(1 + peer.Random(8000), static_cast<uint8_t>(frame_number));
    const int count = encoder.Encode(frame, 90 * static_cast<uint32_t>(clock.NowMs()),
                                     frame_number++, static_cast<int>(peer.Random(11)));
    packets = Packets(encoder, count);
    sender.UpdateInfoAfterEncodeAFrame(frame_number - 1, 30);
  };
  // The loop picks from packets at once, so there has to be a frame before it.
  next_frame();

  int64_t longest_ms = 0;
  for (uint64_t done = 0; done < payloads; done += kRunPayloads) {
    for (int i = 0; i < kRunPayloads; ++i) {
      if (peer.Random(50) == 0) next_frame();
      // Taken after next_frame, which replaces the vector and would leave an earlier reference
      // dangling.
      const Bytes& packet = packets[peer.Random(static_cast<uint32_t>(packets.size()))];
      switch (peer.Random(8)) {
        case 0:
          end->decoder->Decode(packet, false);
          break;
        case 1:
          if (!messages.empty()) {
            sender.OnReceivedBackChannelData(
                peer.Damaged(messages[peer.Random(static_cast<uint32_t>(messages.size()))]));
          }
          break;
        case 2:
        case 3:
          end->decoder->Decode(peer.Misleading(packet), peer.Random(2) == 0);
          break;
        default:
          end->decoder->Decode(peer.Damaged(packet), peer.Random(2) == 0);
      }
      // What the encode thread does with the reports.
      if (peer.Random(100) == 0 && sender.IsGoodBadInfoReady()) {
        ASSERT_LE(sender.GetGoodBadCount(), 1024u);
        // The last frame that the report covers: start 10 and count 5 give 14.
        const uint32_t last = sender.GetGoodBadStart() + sender.GetGoodBadCount() - 1;
        bool check_needed = false;
        int32_t average_ms = 0;
        sender.UpdateRoundTripDelay(std::span(&last, 1), check_needed, average_ms);
        int32_t level = 0, length = 0, loss = 0;
        sender.check_bandwidth(640 * 360, level, length, loss);
        ASSERT_LE(sender.GetBitrate(), 1000u);
        sender.TakeLastReportedFrame();
        // Cleared last, after everything has been read from the report.
        sender.ClearGoodBadInfoReady();
      }
      // One step in ten sets a failed result; it goes back to 0 before the recovery is measured.
      end->decode_result = peer.Random(10) == 0 ? -1 : 0;
      if (peer.Random(4) == 0) clock.AdvanceMs(peer.Random(20));
      if (peer.Random(1000) == 0) clock.AdvanceMs(peer.Random(6000));
      if (peer.Random(4) == 0) end->Work();
    }

    // The hostile run is over.
    end->decode_result = 0;
    const int64_t start_ms = clock.NowMs();
    int good_frames = 0;
    while (good_frames < 10) {
      // The limit is 6000 ms plus ten frames of 66 ms, 6660 ms of simulated time.
      ASSERT_LT(clock.NowMs(), start_ms + kMaxRecoveryMs + 10 * kFrameMs)
          << "after " << done + kRunPayloads << " payloads";
      next_frame();
      for (const Bytes& packet : packets) end->decoder->Decode(packet, false);
      // Drops frames left from before, so that just what comes out during the next 66 ms can
      // count.
      end->frames.clear();
      for (int ms = 0; ms < kFrameMs; ++ms) {
        end->Work();
        clock.AdvanceMs(1);
      }
      const uint8_t expected = static_cast<uint8_t>(frame_number - 1);
      const bool came = !end->frames.empty() && end->frames.back().bytes[0] == expected;
      // Taken at the first good frame of each row. If the row breaks, the next start gives a later
      // time, so the maximum covers false starts too.
      if (came && good_frames == 0) longest_ms = std::max(longest_ms, clock.NowMs() - start_ms);
      good_frames = came ? good_frames + 1 : 0;  // in a row
    }
  }
  std::printf("back after %d ms at most\n", static_cast<int>(longest_ms));
  FecSetTextSink(nullptr);
}

}  // namespace
}  // namespace OrvanRTC
