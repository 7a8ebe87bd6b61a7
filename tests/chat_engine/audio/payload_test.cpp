// The engine's audio payloads, written and read back.
#include <gtest/gtest.h>

#include <numeric>
#include <string>
#include <vector>

#include "chat_engine/audio/output_mixer.h"
#include "chat_engine/audio/payload_reader.h"
#include "chat_engine/audio/payload_writer.h"
#include "modules/audio_coding/audio_coding_module.h"
#include "modules/audio_processing/audio_processing.h"

namespace OrvanRTC {
namespace {

using Bytes = std::vector<uint8_t>;
// The energy already has its lowest bit set, the one that stands for howling in the payload, so
// the first byte is 0x55 as well.
constexpr PayloadHeader kHeader{.energy = 0x55, .is_howling = true, .noise_score = 9};

// Writes frames whose first byte is their number.
class Sender {
 public:
  PayloadWriter writer;

  // Hands one frame to the writer and passes on its answer: 1 for a finished payload, 0 for a
  // frame that waits in the queue, -1 for a refusal. The last_ fields change only with 1, and the
  // payload is copied so that it outlasts the next call.
  int32_t Send(int length, uint8_t type = 83, int32_t frame_type = kSpeechFrame) {
    Bytes data(static_cast<size_t>(length), static_cast<uint8_t>(++number_));
    const EncodedFrame frame{frame_type, type,    number_ * 320u, data.data(),
                             length,     nullptr, kHeader};
    PayloadWriter::Payload payload;
    const int32_t result = writer.Write(frame, &payload);
    if (result == 1) {
      last.assign(payload.data, payload.data + payload.length);
      last_type = payload.payload_type;
      last_kind = payload.kind;
      last_timestamp = payload.timestamp;
    }
    return result;
  }

  // The numbers of the frames in the last payload.
  std::string Frames() const {
    // Goes from length byte to length byte behind the three header bytes and reads the first byte
    // of each frame. This works only for payloads of several frames, as a single frame has no
    // length byte.
    std::string frames;
    for (size_t i = 3; i < last.size(); i += 1 + last[i])
      frames += std::to_string(last[i + 1]) + " ";
    return frames;
  }

  Bytes last;
  int last_type = 0, last_kind = -1;
  uint32_t last_timestamp = 0;

 private:
  uint32_t number_ = 0;
};

TEST(PayloadWriter, SendsSingleFramesBehindThreeBytes) {
  Sender sender;
  ASSERT_EQ(sender.Send(20), 1);
  EXPECT_EQ(sender.last.size(), 23u);
  // Loudness in the upper seven bits, howling in the lowest; noise; one frame.
  EXPECT_EQ(Bytes(sender.last.begin(), sender.last.begin() + 3), (Bytes{0x55, 9, 0x10}));
  // With the three bytes in front 2045 makes 2048, the largest payload.
  EXPECT_EQ(sender.Send(2045), 1);
  EXPECT_EQ(sender.Send(2046), -1);
  // Frames without data still make payloads: kind 0 for a pause, 2 for a sign of life.
  sender.Send(0, 83, kDtxPauseFrame);
  EXPECT_EQ(sender.last_kind, 0);
  sender.Send(0, 83, kDtxKeepAliveFrame);
  EXPECT_EQ(sender.last_kind, 2);
}

TEST(PayloadWriter, RepeatsFramesByInterleave) {
  Sender sender;
  // The interleave must be below the number of frames and not negative. There must be a frame, and
  // 16 do not fit into the four bits for their number. An interleave of 8 is refused even with 9
  // frames.
  for (auto [frames, interleave] : {std::pair{2, 2}, {16, 0}, {0, 0}, {9, 8}, {3, -1}}) {
    EXPECT_EQ(sender.writer.SetFrameNumberAndInterleave(frames, interleave), -1);
  }
  ASSERT_EQ(sender.writer.SetFrameNumberAndInterleave(3, 1), 0);
  std::string sent;
  for (int i = 0; i < 7; ++i) sent += sender.Send(10) == 1 ? sender.Frames() + "| " : "";
  // Interleave 1 keeps the last frame of each payload as the first of the next. The first payload
  // therefore needs three new frames and each later one only two.
  EXPECT_EQ(sent, "1 2 3 | 3 4 5 | 5 6 7 | ");
  EXPECT_EQ(sender.last[2], 0x31);
  // The payload has the time of its first frame, which is number 5.
  EXPECT_EQ(sender.last_timestamp, 5 * 320u);

  // The second stream has a queue of its own and keeps its bit.
  EXPECT_EQ(sender.Send(10, 83 | 0x80), 0);
  EXPECT_EQ(sender.Send(10, 83 | 0x80), 0);
  EXPECT_EQ(sender.Send(10, 83 | 0x80), 1);
  EXPECT_EQ(sender.last_type, 83 | 0x80);
  // Frame 7 still waits in the queue of the first stream and must not turn up here.
  EXPECT_EQ(sender.Frames(), "8 9 10 ");

  // A length byte holds 255; longer frames travel alone and leave nothing old behind.
  EXPECT_EQ(sender.Send(320), 1);
  EXPECT_EQ(sender.last[2], 0x10);
  EXPECT_EQ(sender.Send(10), 0);
}

TEST(PayloadWriter, NamesTypeAndKindOfSeveralFrames) {
  Sender sender;
  sender.writer.SetFrameNumberAndInterleave(2, 0);
  sender.Send(9, 13);  // comfort noise goes with the speech codec
  EXPECT_EQ(sender.Send(10, 120), 1);
  EXPECT_EQ(sender.last_type, 120);
  sender.Send(10, 120);
  // Had the waiting frame of type 120 stayed, this would be the second of two and the answer 1.
  EXPECT_EQ(sender.Send(10, 121), 0) << "another codec empties the queue";
  std::vector<int> kinds;
  const int32_t types[] = {kSpeechFrame,   kDtxPauseFrame, kDtxPauseFrame,     kDtxPauseFrame,
                           kDtxPauseFrame, kDtxPauseFrame, kDtxKeepAliveFrame, kDtxPauseFrame};
  for (int i = 0; i < 8; ++i) {
    if (sender.Send(10, 120, types[i]) == 1) kinds.push_back(sender.last_kind);
  }
  // The first frame empties the queue of type 121, so the pairs are speech and pause, twice two
  // pauses, and keep-alive with pause. One speech frame makes kind 1. The first pauses after it
  // are 2, the next 0, and a keep-alive makes 2 again.
  EXPECT_EQ(kinds, (std::vector<int>{1, 2, 0, 2}));
}

TEST(PayloadWriter, BuildsRedundancyPayloads) {
  Bytes data(3000);
  // Each byte is its offset modulo 256, so the redundant part at offset 100 shows as 100, 101, 102
  // and the primary one as 0, 1, 2.
  std::iota(data.begin(), data.end(), uint8_t{0});
  FragmentationHeader parts;
  parts.EnsureSize(2);
  parts.fragmentationPlType = {83, 86};
  parts.fragmentationOffset = {0, 100};
  parts.fragmentationTimeDiff = {0, 320};
  // The redundant block has a header of four bytes: its type with the top bit set, then 14 bits of
  // time difference and 10 of length. 320 and 3 give 320 * 1024 + 3 = 0x050003. A length of 1024
  // or a difference of 16384 no longer fits, and the primary part goes alone. Size 0 marks a
  // refusal.
  struct {
    uint32_t primary, redundant;
    uint16_t time;
    Bytes start;
    size_t size;
  } cases[] = {
      {4, 3, 320, {0x80 | 86, 0x05, 0x00, 0x03, 83, 100, 101, 102, 0, 1, 2, 3}, 2 + 5 + 7},
      {4, 1023, 320, {0x80 | 86, 0x05, 0x03, 0xFF, 83, 100}, 2 + 5 + 1027},
      {4, 1024, 320, {83, 0, 1, 2, 3}, 2 + 1 + 4},  // too long for its header
      {4, 3, 16384, {83, 0, 1, 2, 3}, 2 + 1 + 4},   // too old for it
      {2045, 3, 16384, {83, 0}, 2048},
      {2046, 3, 16384, {}, 0},
  };
  PayloadWriter writer;
  for (const auto& c : cases) {
    parts.fragmentationLength = {c.primary, c.redundant};
    parts.fragmentationTimeDiff[1] = c.time;
    const EncodedFrame frame{kSpeechFrame, 127, 0, data.data(), 3000, &parts, {}};
    PayloadWriter::Payload payload;
    ASSERT_EQ(writer.Write(frame, &payload), c.size ? 1 : -1);
    if (!c.size) continue;
    EXPECT_EQ(payload.length, static_cast<int32_t>(c.size));
    EXPECT_EQ(Bytes(payload.data + 2, payload.data + 2 + c.start.size()), c.start);
  }
  // Type 127 needs the list of parts, and without it nothing can be built.
  const EncodedFrame bare{kSpeechFrame, 127, 0, data.data(), 10, nullptr, {}};
  PayloadWriter::Payload payload;
  EXPECT_EQ(writer.Write(bare, &payload), -1);
}

// Notes what reaches the players.
class NotingMixer : public OutputMixer {
 public:
  std::string pushed;
  int32_t answer = 0;

  // Writes "1:83 2x5@1000 l7; " for user 1, type 83, two bytes that begin with 5, timestamp 1000
  // and the last argument 7. An empty payload is noted with 0, as it has no first byte to read.
  int32_t PushPacket(uint32_t uid, const uint8_t* payload, int32_t length, uint8_t type,
                     uint32_t timestamp, uint16_t, uint8_t loudness) override {
    pushed += std::to_string(uid) + ":" + std::to_string(type) + " " + std::to_string(length) +
              "x" + std::to_string(length ? payload[0] : 0) + "@" + std::to_string(timestamp) +
              " l" + std::to_string(loudness) + "; ";
    return answer;
  }
  void SetFrameLayout(uint32_t, int32_t samples, int32_t frames, int32_t interleave) override {
    pushed += "[" + std::to_string(samples) + " " + std::to_string(frames) + " " +
              std::to_string(interleave) + "] ";
  }
  int32_t MixPlayout(uint32_t, uint8_t, uint8_t, uint32_t, void*, uint32_t&) override { return 0; }
  int32_t SetAudioRouting(int32_t) override { return 0; }
  int32_t SetDtxMode(int32_t) override { return 0; }
  int32_t SetMaximumPlayoutDelay(uint32_t, int32_t) override { return 0; }
  int32_t SetMinimumPlayoutDelay(uint32_t, int32_t) override { return 0; }
  int32_t SetBweEnable(bool) override { return 0; }
  int32_t SetRecapFunctionEnable(int32_t) override { return 0; }
  int32_t StartRecapPlaying() override { return 0; }
  int32_t StopRecapPlaying() override { return 0; }
  int32_t SetExternalJitterInfo(uint32_t, int32_t, int32_t) override { return 0; }
  int32_t SetInitialPlayoutDelay(uint32_t, int32_t) override { return 0; }
  int32_t GetPlayoutTimestamp(uint32_t, uint32_t*) override { return 0; }
  int32_t GetAverageDelay(uint32_t, int32_t*) override { return 0; }
  int32_t GetLastPacketTime(uint32_t, int64_t*) override { return 0; }
  uint32_t CountComers() override { return 0; }
  int32_t EnableStereoPlayout(bool) override { return 0; }
  int32_t SetVolumeReportEnable(int32_t, int32_t) override { return 0; }
  int32_t StartRenderFarendAudioFile(const char*, int32_t, bool, bool) override { return 0; }
  int32_t StopRenderFarendAudioFile() override { return 0; }
  int32_t PauseRenderFarendAudioFile(bool) override { return 0; }
  int32_t SetRenderFarendAudioFileMode(int32_t) override { return 0; }
  int32_t SetRenderFarendAudioFileVolume(int32_t) override { return 0; }
};

TEST(PayloadReader, SplitsWhatArrives) {
  std::unique_ptr<AudioProcessing> processing(AudioProcessing::Create(0));
  NotingMixer mixer;
  PayloadReader reader(&mixer, processing.get());
  // All cases share one reader, so their order matters: noise from user 1 takes the 160 samples of
  // the payload before it, while user 2 has sent nothing yet and gets 640. Where a length byte
  // promises more than is left, the frames before it have already been pushed when -1 comes back.
  // Type 127 is passed on whole, from its third byte.
  struct {
    uint32_t uid;
    uint8_t type;
    Bytes payload;
    int32_t result;
    const char* pushed;
  } cases[] = {
      {1, 83, {0, 7, 0x10, 5, 6}, 0, "[320 1 0] 1:83 2x5@1000 l7; "},
      {1, 83, {0, 7, 0x21, 1, 5, 2, 6, 7}, 0, "[640 2 1] 1:83 1x5@1000 l7; 1:83 2x6@1320 l7; "},
      {1, 83, {0, 7, 0x20, 1, 5, 3, 6, 7}, -1, "[640 2 0] 1:83 1x5@1000 l7; "},
      {1, 83, {0, 7, 0x20, 1, 5}, -1, "[640 2 0] 1:83 1x5@1000 l7; "},
      {1, 83, {0, 7, 0x00}, 1, "[0 0 0] "},
      {1, 127, {0, 7, 0x80 | 86, 1, 2, 3}, 0, "[160 1 0] 1:127 4x214@1000 l7; "},
      {2, 98, {0, 7, 0x10, 5}, 0, "[640 1 0] 2:98 1x5@1000 l7; "},  // noise has no frame size
      {1, 98, {0, 7, 0x10, 5}, 0, "[160 1 0] 1:98 1x5@1000 l7; "},  // and keeps each user's
      {1, 83 | 0x80, {0, 7, 0x10, 5}, 0, "[320 1 0] 1:211 1x5@1000 l7; "},
  };
  for (const auto& c : cases) {
    mixer.pushed.clear();
    EXPECT_EQ(reader.Read(c.uid, c.payload.data(), static_cast<int32_t>(c.payload.size()), c.type,
                          1000, 1),
              c.result);
    EXPECT_EQ(mixer.pushed, c.pushed);
  }
}

}  // namespace
}  // namespace OrvanRTC
