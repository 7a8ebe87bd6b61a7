// What the host is told about a user's reception.
#include "chat_engine/audio/audio_player.h"

#include <gtest/gtest.h>

#include <optional>

#include "modules/audio_coding/codecs/pcm16b/pcm16b.h"
#include "system_wrappers/tick_time.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

constexpr int kBlock = 160;
// The payload type by which the codec is found and under which the packets are pushed.
constexpr uint8_t kL16 = 108;
// Moves only when the test moves it, 10 ms for each block.
int64_t now_ms = 0;

// Keeps the latest report and counts the pulls, so that the test can tell at which pull the report
// came.
class ReportKeeper final : public JitterStatisticsCallback {
 public:
  int32_t OnReceptionReport(uint32_t uid, const ReceptionReport& received) override {
    EXPECT_EQ(uid, 7u);
    report = received;
    return 0;
  }
  int32_t OnPull(uint32_t, int64_t, int32_t) override { return ++pulls; }
  int32_t OnRecapAvailability(const uint8_t*, int32_t) override { return 0; }
  int32_t OnVolumes(const UserVolume*, int32_t, int32_t) override { return 0; }

  std::optional<ReceptionReport> report;
  int pulls = 0;
};

// Q14 has 16384 for the whole: 16384 / 163.84 = 100. Fractions are cut off, so 1638 gives 9.
int Percent(uint16_t q14) { return static_cast<int>(q14 / 163.84); }

// A second coding module lives through the same call and is asked the same.
TEST(AudioPlayer, ReportsTheFiguresOfItsJitterBuffer) {
  // The clock is shared by the whole process, which is why it is given back after the loop.
  TickTime::SetSource([] { return now_ms; });
  ReportKeeper keeper;
  HostObject<JitterStatisticsCallback> statistics;
  statistics.Set(&keeper);
  AudioPlayer player(7, &statistics);
  const std::unique_ptr<AudioCodingModule> twin(AudioCodingModule::Create(7));
  CodecInst codec;
  for (int i = 0; codec.pltype != kL16; ++i) AudioCodingModule::Codec(i, &codec);
  twin->RegisterReceiveCodec(codec);

  const std::vector<int16_t> speech = RecordedSpeech("en", 3);
  AudioFrame frame;
  int32_t largest = 0, sum = 0, count = 0;
  for (uint16_t block = 0; block < 200; ++block) {
    now_ms += 10;
    // Looked at before each pull. In the last round 199 pulls are over and there must still be no
    // report.
    ASSERT_FALSE(keeper.report) << "before the 200th pull";
    // Loses every seventh block from 3 on, and the run from 100 to 108. Blocks 101 and 108 belong
    // to both, so 29 + 9 - 2 = 36 of 200 are missing, and the longest gap is nine blocks.
    if (block % 7 != 3 && (block < 100 || block > 108)) {
      uint8_t payload[2 * kBlock];
      Pcm16b_Encode(&speech[kBlock * block], kBlock, payload);
      // Time and sequence number follow the block even across losses, so the gaps can be seen by
      // the receiver.
      const uint32_t timestamp = block * kBlock;
      ASSERT_GE(player.PushPacket(payload, sizeof(payload), kL16, timestamp, block, 0), 0);
      twin->IncomingPayload(payload, sizeof(payload), kL16, timestamp, block);
    }
    frame.sample_rate_hz_ = 48000;  // others may have better codecs; delays don't depend on it
    // Player and twin have to be pulled equally often and at the same point after the push, or
    // their buffers would drift apart.
    player.GetAudioFrame(&frame);
    twin->PlayoutData10Ms(16000, &frame);
    int32_t packets = 0, span = 0;
    twin->BufferedPackets(&packets);
    // An empty buffer isn't asked for its span and counts as 0.
    if (packets != 0) twin->BufferedSpan(&span);
    largest = std::max(largest, span);
    sum += span;
    // Pulls that found nothing buffered stay out of the average.
    count += span != 0;
  }
  TickTime::SetSource(nullptr);
  ASSERT_TRUE(keeper.report);
  EXPECT_EQ(keeper.pulls, 200);

  int32_t last = 0, first = 0;
  twin->ExtractedSequenceRange(&last, &first);
  AcmNetworkStatistics network;
  twin->NetworkStatistics(&network);
  // Without real losses and delays the comparisons below could pass as zeros against zeros.
  ASSERT_GT(network.lost_frames, 10);
  ASSERT_GT(network.packet_loss_rate, 0);
  ASSERT_GT(count, 20);
  const AudioReceiveStats& host = keeper.report->host;
  EXPECT_EQ(host.reserved, 130);
  EXPECT_EQ(host.lost_frames, network.lost_frames);
  // From samples to milliseconds: 480 * 10 / 160 = 30.
  EXPECT_EQ(host.largest_delay_ms, largest * 10 / kBlock);
  EXPECT_EQ(host.longest_loss_burst, network.longest_loss_burst);
  EXPECT_EQ(host.first_sequence_number, first);
  EXPECT_EQ(host.last_sequence_number, last);
  EXPECT_EQ(host.lost_redundant_frames, network.lost_redundant_frames);
  const int counts[] = {2000,
                        network.distinct_packets,
                        network.accepted_packets,
                        network.accepted_late_packets,
                        network.decode_calls,
                        network.productive_decode_calls};
  for (int i = 0; i < 6; ++i) EXPECT_EQ(host.frame_counts[i], counts[i]) << i;
  // The order of the divisions matters, as each cuts off. A sum of 5000 over 21 pulls gives 238
  // samples and then 14 ms.
  EXPECT_EQ(keeper.report->average_delay_ms, sum / count * 10 / kBlock);
  EXPECT_EQ(player.average_delay_ms(), keeper.report->average_delay_ms);
  EXPECT_EQ(keeper.report->loss_percent, Percent(network.packet_loss_rate));
  EXPECT_EQ(keeper.report->preemptive_percent, Percent(network.preemptive_rate));
  EXPECT_EQ(keeper.report->accelerate_percent, Percent(network.accelerate_rate));
  EXPECT_EQ(keeper.report->waiting_times_ms[0], network.mean_waiting_time_ms);
  EXPECT_EQ(keeper.report->waiting_times_ms[3], network.max_waiting_time_ms);
}

// Or he would turn down all others.
TEST(AudioPlayer, NobodyIsQuieterThanSilence) {
  HostObject<JitterStatisticsCallback> statistics;
  AudioPlayer player(7, &statistics);
  // Pushes the same silent packet with another noise score and reads the weight that follows. The
  // player is shared, so the calls build on each other.
  const auto weight = [&](uint8_t noise_score) {
    const uint8_t payload[2 * kBlock] = {};
    player.PushPacket(payload, sizeof(payload), kL16, 0, 0, noise_score);
    return player.NoiseWeight();
  };
  // 39 and 40 lie on the two sides of the limit: 39 weighs as little as 0 does, and 40 is the
  // first to weigh more.
  const float of_silence = weight(39);
  EXPECT_EQ(weight(0), of_silence);
  EXPECT_GT(weight(40), of_silence);
}

}  // namespace
}  // namespace OrvanRTC
