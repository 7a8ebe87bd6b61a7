/*
 * Drives the buffer between an audio device and the engine from both ends: the tests act as the
 * device, and a transport stands in for the engine. Recorded samples are set first and then
 * delivered to the transport; playout is requested from the transport first and then fetched. A
 * format has to be announced before either direction works. Further tests cover loopback,
 * recording to files, the warning about high delays, and playout while the host is blocked in a
 * recording call.
 */
#include "modules/audio_device/audio_device_buffer.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <future>
#include <numeric>
#include <string>
#include <thread>
#include <vector>

#include "recording_transport.h"
#include "system_wrappers/trace.h"

namespace OrvanRTC {
namespace {

class AudioDeviceBufferTest : public ::testing::Test {
 protected:
  // Rising numbers make samples recognizable: read as stereo, left is 1, 3, 5 and right is 2, 4,
  // 6.
  AudioDeviceBufferTest() { std::iota(source_.begin(), source_.end(), int16_t{1}); }

  AudioDeviceBuffer buffer_;
  RecordingTransport transport_;
  std::vector<int16_t> source_ = std::vector<int16_t>(4000);  // 1, 2, 3 ...
};

TEST_F(AudioDeviceBufferTest, DeliversWhatFitsInTheAnnouncedFormat) {
  struct Case {
    uint32_t rate;
    uint8_t channels;
    ChannelType selection;
    uint32_t samples;
    int delivered_channels;  // 0: refused
    // The first two delivered samples, which tell the selection apart: both channels give 1, 2,
    // left gives 1, 3 and right gives 2, 4.
    int16_t first, second;
  };
  buffer_.RegisterAudioCallback(&transport_);
  EXPECT_EQ(buffer_.SetRecordedBuffer(source_.data(), 10), -1);  // no format yet
  // 960 samples per channel, 10 ms at 96 kHz, are the most that is accepted, so 961 is refused.
  // The largest 32-bit count must be refused too, before anything is copied.
  for (const Case& c :
       {Case{48000, 2, kChannelBoth, 480, 2, 1, 2}, Case{96000, 2, kChannelBoth, 960, 2, 1, 2},
        Case{96000, 2, kChannelBoth, 961, 0, 0, 0}, Case{48000, 2, kChannelLeft, 480, 1, 1, 3},
        Case{48000, 2, kChannelRight, 480, 1, 2, 4}, Case{48000, 1, kChannelBoth, 480, 1, 1, 2},
        Case{48000, 1, kChannelBoth, 0xFFFFFFFF, 0, 0, 0}}) {
    SCOPED_TRACE(::testing::Message() << c.samples << " samples, channel " << c.selection);
    buffer_.SetRecordingSampleRate(c.rate);
    // Two channels for the moment, since choosing left or right is refused in mono. The real
    // number follows after the choice.
    buffer_.SetRecordingChannels(2);
    ASSERT_EQ(buffer_.SetRecordingChannel(c.selection), 0);
    buffer_.SetRecordingChannels(c.channels);  // keeps the selection
    const int blocks = transport_.recorded_blocks;
    const bool fits = c.delivered_channels > 0;
    EXPECT_EQ(buffer_.SetRecordedBuffer(source_.data(), c.samples), fits ? 0 : -1);
    // Nothing of a refused block is delivered, nor the block before it once more.
    EXPECT_EQ(buffer_.DeliverRecordedData(), fits ? 0 : -1);
    // fits counts as 0 or 1: a refused block must not reach the transport.
    EXPECT_EQ(transport_.recorded_blocks, blocks + fits);
    if (!fits) continue;
    const MovedBlocks last = transport_.Last();
    EXPECT_EQ(last.recorded_channels, c.delivered_channels);
    // Covers the channels together: 2 bytes for one, 4 for two.
    EXPECT_EQ(last.recorded_bytes_per_sample, 2 * c.delivered_channels);
    ASSERT_EQ(last.recorded.size(), c.samples * c.delivered_channels);
    EXPECT_EQ(last.recorded[0], c.first);
    EXPECT_EQ(last.recorded[1], c.second);
  }
  EXPECT_EQ(buffer_.SetRecordingChannel(kChannelLeft), -1);  // mono
}

// The engine sends from within the recording call, and the host may block there.
TEST(AudioDeviceBuffer, PlaysWhileTheHostBlocksInSending) {
  class Host final : public AudioTransport {
   public:
    int32_t OnRecordedData(const void*, uint32_t, uint8_t, uint8_t, uint32_t, uint32_t, int32_t,
                           uint32_t, bool, uint32_t&) override {
      sending.set_value();
      // Waits for the playout call for at most 5 seconds, so a buffer that locks out playout makes
      // the test fail rather than hang.
      return played.get_future().wait_for(std::chrono::seconds(5)) == std::future_status::ready
                 ? 0
                 : -1;
    }
    int32_t NeedMorePlayData(uint32_t, uint8_t, uint8_t, uint32_t, void*, uint32_t&) override {
      played.set_value();
      return 0;
    }
    int32_t OnLoopbackData(const void*, uint32_t, uint8_t, uint8_t, uint32_t) override { return 0; }
    std::promise<void> sending, played;
  } host;
  AudioDeviceBuffer buffer;
  buffer.RegisterAudioCallback(&host);
  buffer.SetRecordingSampleRate(16000);
  buffer.SetRecordingChannels(1);
  buffer.SetPlayoutSampleRate(16000);
  buffer.SetPlayoutChannels(1);
  std::thread recording([&buffer] {
    const int16_t block[160] = {};
    buffer.SetRecordedBuffer(block, 160);
    buffer.DeliverRecordedData();
  });
  // Playout is requested only once the recording thread is known to be inside the host.
  host.sending.get_future().wait();
  const auto start = std::chrono::steady_clock::now();
  buffer.RequestPlayoutData(160);
  // Below the host's 5 seconds: a request that had to wait for the recording call to end would
  // take longer than 4.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));
  recording.join();
}

TEST_F(AudioDeviceBufferTest, CarriesDelaysAndMicrophoneLevel) {
  buffer_.SetRecordingSampleRate(16000);
  buffer_.SetRecordingChannels(1);
  buffer_.SetVQEData(30, 12, 0);
  buffer_.SetCurrentMicLevel(100);
  buffer_.SetRecordedBuffer(source_.data(), 160);
  // Without a transport the call succeeds, but the block isn't counted. It stays in the buffer and
  // is delivered after the registration below.
  EXPECT_EQ(buffer_.DeliverRecordedData(), 0);  // nobody there
  EXPECT_EQ(buffer_.RecordedBlockCount(), 0);
  buffer_.RegisterAudioCallback(&transport_);
  EXPECT_EQ(buffer_.DeliverRecordedData(), 0);
  EXPECT_EQ(buffer_.RecordedBlockCount(), 1);
  // The sum of both delays given to SetVQEData, 30 + 12.
  EXPECT_EQ(transport_.Last().recorded_delay_ms, 42u);
  EXPECT_EQ(buffer_.NewMicLevel(), 101u);
  transport_.result = -1;
  buffer_.SetCurrentMicLevel(50);
  buffer_.DeliverRecordedData();
  // A failed call gives no new level: the 101 from before stays, although the device has reported
  // 50.
  EXPECT_EQ(buffer_.NewMicLevel(), 101u);
}

TEST_F(AudioDeviceBufferTest, PlaysSilenceWhereTheEngineGivesNothing) {
  // Filled with 7, neither sound nor silence, so samples that aren't written show up.
  std::vector<int16_t> block(480 * 2, 7);
  EXPECT_EQ(buffer_.RequestPlayoutData(480), -1);  // no format
  buffer_.SetPlayoutSampleRate(48000);
  buffer_.SetPlayoutChannels(2);
  buffer_.RegisterAudioCallback(&transport_);
  const std::vector<int16_t> sound(block.size(), 1000);
  const std::vector<int16_t> silence(block.size(), 0);
  struct Case {
    AudioTransport* transport;
    int32_t result;
    int32_t samples;
    const std::vector<int16_t>& expected;
  };
  // The order matters: silence follows sound, so a failed request that replayed the block before
  // would be noticed. The transport then recovers, and at last there is none.
  for (const Case& c : {Case{&transport_, 0, 480, sound}, Case{&transport_, -1, 0, silence},
                        Case{&transport_, 0, 480, sound}, Case{nullptr, 0, 0, silence}}) {
    buffer_.RegisterAudioCallback(c.transport);
    transport_.result = c.result;
    EXPECT_EQ(buffer_.RequestPlayoutData(480), c.samples);
    // The device gets its full 480 samples even when the request answered 0.
    EXPECT_EQ(buffer_.GetPlayoutData(block.data()), 480);
    EXPECT_EQ(block, c.expected);
  }
  // The failed request counts, while those without a format or a transport don't.
  EXPECT_EQ(buffer_.PlayoutRequestCount(), 3);
  EXPECT_EQ(buffer_.RequestPlayoutData(961), -1);
  // A refused request leaves nothing to fetch, not even the block before.
  EXPECT_EQ(buffer_.GetPlayoutData(block.data()), 0);
}

TEST_F(AudioDeviceBufferTest, DeliversLoopbackBlocks) {
  buffer_.RegisterAudioCallback(&transport_);
  // Neither a format nor samples have been set yet.
  EXPECT_EQ(buffer_.DeliverLoopbackData(), -1);
  buffer_.SetLoopbackSampleRate(48000);
  buffer_.SetLoopbackChannels(2);
  EXPECT_EQ(buffer_.SetLoopbackBuffer(source_.data(), 480), 0);
  EXPECT_EQ(buffer_.DeliverLoopbackData(), 0);
  // Counted over both channels: 480 * 2.
  EXPECT_EQ(transport_.Last().loopback_samples, 960u);
}

TEST_F(AudioDeviceBufferTest, WritesBothDirectionsToFiles) {
  // The process number keeps runs at the same time from sharing files.
  const std::string name =
      std::filesystem::temp_directory_path() / ("device_buffer_" + std::to_string(getpid()));
  buffer_.SetRecordingSampleRate(16000);
  buffer_.SetRecordingChannels(1);
  buffer_.SetPlayoutSampleRate(48000);
  buffer_.SetPlayoutChannels(2);
  ASSERT_EQ(buffer_.StartInputFileRecording((name + ".in").c_str()), 0);
  ASSERT_EQ(buffer_.StartOutputFileRecording((name + ".out").c_str()), 0);
  for (int i = 0; i < 3; ++i) {
    buffer_.SetRecordedBuffer(source_.data(), 160);
    buffer_.RequestPlayoutData(480);
    // Overwrites source_, which does no harm because only the sizes of the files are compared.
    buffer_.GetPlayoutData(source_.data());
  }
  buffer_.StopInputFileRecording();
  buffer_.StopOutputFileRecording();
  // Comes after the stop and must not make the file longer.
  buffer_.SetRecordedBuffer(source_.data(), 160);
  // 160 mono samples are 320 bytes a block; 480 stereo ones are 1920 in the other file.
  EXPECT_EQ(std::filesystem::file_size(name + ".in"), 3 * 320u);
  EXPECT_EQ(std::filesystem::file_size(name + ".out"), 3 * 1920u);
  std::filesystem::remove(name + ".in");
  std::filesystem::remove(name + ".out");
}

TEST_F(AudioDeviceBufferTest, TellsOfHighDelayAtMostEveryFiveSeconds) {
  class Counter : public TraceCallback {
   public:
    void Print(uint32_t, const char* text, int) override {
      // Adds 1 for a line with this text and 0 for other traces.
      lines += std::string(text).find("High audio device delay") != std::string::npos;
    }
    int lines = 0;
  } counter;
  Trace::Acquire();
  Trace::SetTraceCallback(&counter);
  for (int i = 0; i < 100; ++i) buffer_.SetVQEData(150, 150, 0);  // not above 300
  // 200 + 150 is above 300. With one call per 10 ms, five seconds are 500 calls, so the lines come
  // at calls 1, 501 and 1001: three in 1003.
  for (int i = 0; i < 1003; ++i) buffer_.SetVQEData(200, 150, 0);
  // Lines still waiting have to reach the counter before it is taken out and read.
  Trace::Flush();
  Trace::SetTraceCallback(nullptr);
  Trace::Release();
  EXPECT_EQ(counter.lines, 3);
}

}  // namespace
}  // namespace OrvanRTC
