// Random payloads of every codec, as a peer could send them, for the receiving audio coding module.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "common_audio/audio_frame.h"
#include "fuzz_setting.h"
#include "modules/audio_coding/audio_coding_module.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

// One receiving module with a random peer. Every choice comes from random_, so a seed repeats the
// whole run, and the order of the draws is part of what it repeats.
class Listener {
 public:
  explicit Listener(uint64_t seed) : random_(seed) {
    // codecs_ has 21 places and AnyType draws from all of them, so NumberOfCodecs has to return
    // exactly 21.
    for (int i = 0; i < AudioCodingModule::NumberOfCodecs(); ++i) {
      AudioCodingModule::Codec(i, &codecs_[i]);
      EXPECT_EQ(0, module_->RegisterReceiveCodec(codecs_[i]));
    }
    module_->EnableBandwidthExtension(OneIn(2));
    module_->EnableRecap(OneIn(2));
    module_->SetDtxMode(OneIn(3) ? 2 : 0);
    if (OneIn(2)) module_->EnableNack(500);
    if (OneIn(4)) module_->SetInitialPlayoutDelay(Below(1000));
  }

  void Receive() {
    if (OneIn(30)) payload_type_ = AnyType();
    if (OneIn(30)) timestamp_ = static_cast<uint32_t>(random_());
    if (OneIn(30)) sequence_number_ = static_cast<uint16_t>(random_());
    // The limit is drawn before the length, which makes short payloads frequent: a limit of 1
    // gives only lengths 0 and 1.
    const int longest = std::array{1, 12, 200, 1300, 9000}[Below(5)];
    const int length = Below(longest + 1);
    // Holds at least one byte, so that payload[0] exists below, while the module is still told a
    // length of 0.
    std::vector<uint8_t> payload(std::max(length, 1));
    std::generate(payload.begin(), payload.end(),
                  [this] { return static_cast<uint8_t>(random_()); });
    if (OneIn(3)) payload[0] = AnyType() | (OneIn(2) ? 0x80 : 0);  // a likely redundant payload
    // RTP payload types have 7 bits, so the added bit makes one that no packet could carry.
    const int type = payload_type_ | (OneIn(10) ? 0x80 : 0);
    module_->IncomingPayload(payload.data(), length, static_cast<uint8_t>(type), timestamp_,
                             sequence_number_);
    timestamp_ += std::array{160, 320, 640, 1}[Below(4)];
    // A step of 0 repeats a number; larger ones leave gaps of up to 38 packets.
    sequence_number_ += static_cast<uint16_t>(OneIn(10) ? Below(40) : 1);
  }

  // Plays 10 ms and returns the mean absolute level of the first channel, or 0 if the module
  // reports an error.
  double Play() {
    AudioFrame frame;
    const int rate_hz = OneIn(5) ? std::array{-1, 8000, 44100, 48000}[Below(4)] : 16000;
    clock_.AdvanceMs(10);
    if (module_->PlayoutData10Ms(rate_hz, &frame) < 0) return 0;  // a payload didn't decode
    double sum = 0;
    for (int i = 0; i < frame.samples_per_channel_; ++i) {
      sum += std::abs(frame.data_[i * frame.num_channels_]);
    }
    return sum / std::max(1, frame.samples_per_channel_);
  }

  // A second of a loud tone, sent by somebody whose time begins anew.
  bool HearsGoodAudio() {
    module_->SetInitialPlayoutDelay(0);
    module_->StopRecap();
    module_->InitializeReceiver();
    // The tone goes out as type 108, so codecs_[1] has to be the codec with that type.
    EXPECT_EQ(0, module_->RegisterReceiveCodec(codecs_[1]));
    int loud_blocks = 0;
    for (uint16_t block = 0; block < 100; ++block) {
      uint8_t payload[320];
      for (int i = 0; i < 160; ++i) {
        // With the high byte first these are 20 samples of 7936 and 20 of -8192, a mean level of
        // 8064 and thus about twice the 4000 asked for below.
        payload[2 * i] = i % 40 < 20 ? 0x1F : 0xE0;
        payload[2 * i + 1] = 0;
      }
      module_->IncomingPayload(payload, sizeof(payload), 108, 160 * block, block);
      loud_blocks += Play() > 4000;
    }
    // Up to 49 of the 100 blocks may be quiet, which leaves time for playout to start.
    return loud_blocks > 50;
  }

  int Below(int limit) { return static_cast<int>(random_() % limit); }
  bool OneIn(int n) { return Below(n) == 0; }

 private:
  uint8_t AnyType() { return static_cast<uint8_t>(codecs_[Below(21)].pltype); }

  std::mt19937_64 random_;
  SettableClock clock_;
  // Keeps a pointer to clock_, which therefore has to be declared first, to be built earlier and
  // destroyed later.
  std::unique_ptr<AudioCodingModule> module_{AudioCodingModule::Create(1, &clock_)};
  std::array<CodecInst, 21> codecs_;
  uint8_t payload_type_ = 108;
  uint32_t timestamp_ = 0;
  uint16_t sequence_number_ = 0;
};

TEST(AudioCodingFuzz, SurvivesEveryPayloadAndGoesOn) {
  const uint64_t payloads = FuzzSetting("FUZZ_PAYLOADS", 20000);
  const uint64_t seed = FuzzSetting("FUZZ_SEED", 1);
  constexpr int kRound = 500;
  // Even FUZZ_PAYLOADS=1 plays a full round of 500, so the settings in the trace repeat just the
  // round that failed.
  for (uint64_t round = 0; round * kRound < payloads; ++round) {
    SCOPED_TRACE("FUZZ_SEED=" + std::to_string(seed + round) + " FUZZ_PAYLOADS=1");
    Listener listener(seed + round);
    for (int i = 0; i < kRound; ++i) {
      listener.Receive();
      for (int blocks = listener.Below(4); blocks > 0; --blocks) listener.Play();
    }
    ASSERT_TRUE(listener.HearsGoodAudio());
  }
}

}  // namespace
}  // namespace OrvanRTC
