// What the encoder's settings do to its packets.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "tests/modules/audio_coding/codecs/silk/encoder_fixture.h"

namespace OrvanRTC {
namespace {

// Each row sends 500 frames of 20 ms and decodes every packet that comes out. `copies` tells
// whether at least one packet of the run must carry a redundant copy behind its own frames.
TEST(SilkPacketTest, SettingsMakeFramesTerminatorsAndCopies) {
  const struct {
    int packet_ms, inband_fec, loss, bit_rate;
    bool copies;
  } kCases[] = {{20, 0, 0, 16000, false}, {40, 0, 0, 16000, false},  {60, 0, 10, 16000, false},
                {80, 0, 0, 16000, false}, {100, 0, 0, 16000, false}, {20, 1, 10, 20000, true},
                {40, 1, 10, 20000, true}, {20, 1, 10, 16000, true},  // a copy without pulses
                {20, 1, 1, 20000, false},                            // too little loss
                {20, 1, 10, 14000, false}};                          // too low a rate
  for (const auto& row : kCases) {
    SCOPED_TRACE(std::to_string(row.packet_ms) + " ms, FEC " + std::to_string(row.inband_fec) +
                 ", loss " + std::to_string(row.loss) + ", " + std::to_string(row.bit_rate));
    const int frames = row.packet_ms / 20;
    Encoder encoder;
    // The packet size counts samples at the API rate, 16 to the millisecond: 60 ms are 960
    // samples, or three calls of 320.
    encoder.control = {16000,    16000, 16 * row.packet_ms, row.bit_rate,
                       row.loss, 2,     row.inband_fec,     0};
    Decoder decoder;
    int copies = 0;
    for (int frame = 0; frame < 500; ++frame) {
      const std::vector<uint8_t> payload = encoder.Encode(&Minute()[320 * frame], 320);
      ASSERT_EQ(kSilkEncOk, encoder.status);
      // Only the call that fills a packet returns bytes. With 60 ms packets these are frames 2, 5,
      // 8 and so on, counted from 0.
      if ((frame + 1) % frames != 0) {
        ASSERT_TRUE(payload.empty());
        continue;
      }
      ASSERT_FALSE(payload.empty());
      // Each call decodes one frame, so the same payload goes in once per frame; more_frames must
      // stay set until the last of them.
      for (int f = 0; f < frames; ++f) {
        decoder.Decode(payload);
        ASSERT_EQ(kSilkDecOk, decoder.status);
        ASSERT_EQ(f + 1 < frames, decoder.control.more_frames != 0);
      }
      ASSERT_EQ(frames, decoder.control.frames_per_packet);
      // Termination 2 announces a copy behind the packet, 0 says that nothing follows. The encoder
      // must agree: its primary bytes fall short of the payload exactly when there is a copy.
      const bool copy = decoder.state->termination == 2;
      ASSERT_EQ(copy, encoder.primary_bytes < static_cast<int>(payload.size()));
      ASSERT_TRUE(copy || decoder.state->termination == 0);
      copies += copy;
    }
    EXPECT_EQ(row.copies, copies > 0);
  }
}

// The copy behind a packet replaces the packet before, in a decoder that missed it.
TEST(SilkPacketTest, RedundantCopyDecodesToTheFrameBefore) {
  Encoder encoder(16000, 20000);
  encoder.control.loss_percent = 10;
  encoder.control.inband_fec = 1;
  Decoder decoder;
  // Lags one packet behind `decoder`, so that it has missed the packet whose copy arrives now.
  Decoder without_last_packet;
  std::vector<int16_t> expected(320);  // what the copy of the packet before was quantised to
  int copies = 0;
  for (int frame = 0; frame < 500; ++frame) {
    const std::vector<uint8_t> payload = encoder.Encode(&Minute()[320 * frame], 320);
    if (encoder.primary_bytes < static_cast<int>(payload.size())) {
      ++copies;
      // The copy starts right behind the primary bytes and decodes as a payload of its own.
      without_last_packet.Decode({payload.begin() + encoder.primary_bytes, payload.end()});
      ASSERT_EQ(kSilkDecOk, without_last_packet.status);
      ASSERT_TRUE(std::equal(expected.begin(), expected.end(), without_last_packet.state->output));
    }
    *without_last_packet.state = *decoder.state;
    // Runs only after the state was handed over above. In round 10 the other decoder therefore
    // still holds the state after packet 8, and the copy behind packet 10 stands in for packet 9.
    decoder.Decode(payload);
    // The copy of this frame travels with the next packet, so its quantised signal is kept for the
    // comparison in the next round.
    std::copy_n(encoder.state->lbrr_nsq.output, 320, expected.begin());
  }
  // Without a minimum the test would also pass if no copy were ever sent.
  EXPECT_GT(copies, 100);
}

// Five silent frames still go out, then one packet follows every 20 empty payloads: 5 + 3 * 21 =
// 68 frames.
TEST(SilkPacketTest, LongSilenceIsSentOnceIn21Frames) {
  Encoder encoder;
  encoder.control.dtx = 1;
  const std::vector<int16_t> silence(320);
  std::string sent;
  for (int frame = 0; frame < 68; ++frame) {
    sent += encoder.Encode(silence.data(), 320).empty() ? '.' : 'x';
  }
  const std::string pause(20, '.');
  EXPECT_EQ("xxxxx" + pause + "x" + pause + "x" + pause + "x", sent);
}

// Blocks that straddle a frame: the frames are the same, and no sample behind a block is read.
TEST(SilkPacketTest, CutOfTheInputDoesNotMatter) {
  for (int api_Hz : {16000, 44100}) {
    SCOPED_TRACE(api_Hz);
    // 10 ms, half a frame: 160 samples at 16 kHz, 441 at 44.1 kHz.
    const int block = api_Hz / 100;
    Encoder whole(api_Hz);
    Encoder cut(api_Hz);
    // At most 12 kHz inside, so the input of both API rates has to be resampled, and the resampler
    // must carry its state across the cuts as well.
    whole.control.max_internal_Hz = cut.control.max_internal_Hz = 12000;
    whole.control.packet_size = cut.control.packet_size = 2 * block;
    std::vector<std::vector<uint8_t>> expected, packets;
    // Copies the blocks into a vector of exactly their size, so that a read past the end leaves
    // the allocation instead of finding the next samples of the minute.
    const auto encode = [block](Encoder* encoder, int first, int count) {
      const auto begin = Minute().begin() + first * block;
      const std::vector<int16_t> input(begin, begin + count * block);
      const std::vector<uint8_t> payload = encoder->Encode(input.data(), count * block);
      EXPECT_EQ(kSilkEncOk, encoder->status);
      return payload;
    };
    for (int first = 0; first < 200; first += 2) expected.push_back(encode(&whole, first, 2));
    // Half a frame gives no packet yet. From here on each call of 20 ms completes one frame with
    // its first half and leaves its second half waiting in the encoder.
    EXPECT_TRUE(encode(&cut, 0, 1).empty());
    for (int first = 1; first < 199; first += 2) packets.push_back(encode(&cut, first, 2));
    // The last 10 ms complete the 100th frame: 99 packets from the loop and this one match the 100
    // of the whole run.
    packets.push_back(encode(&cut, 199, 1));
    EXPECT_EQ(expected, packets);
  }
}

// Each refusal leaves an encoder that goes on with the next good call.
TEST(SilkPacketTest, RefusesBadSettingsAndGoesOn) {
  std::vector<int16_t> noise(1600);
  std::mt19937 random(1);
  for (int16_t& sample : noise) sample = static_cast<int16_t>(random());
  using Change = std::function<void(Encoder*)>;
  // `status` is what the refused call must return, `samples` the length it is given, and `change`
  // spoils the encoder's settings or budget just before it.
  const struct {
    int status, samples;
    Change change;
  } kCases[] = {{-1, 240, [](Encoder*) {}},  // no whole block
                {-1, 480, [](Encoder*) {}},  // more than a packet
                {-1, -160, [](Encoder*) {}},
                {-2, 320, [](Encoder* e) { e->control.api_Hz = 11025; }},
                {-2, 320, [](Encoder* e) { e->control.max_internal_Hz = 10000; }},
                {-3, 320, [](Encoder* e) { e->control.packet_size = 480; }},
                {-4, 320, [](Encoder* e) { e->budget = 10; }},
                {-5, 320, [](Encoder* e) { e->control.loss_percent = 101; }},
                {-6, 320, [](Encoder* e) { e->control.complexity = 3; }},
                {-7, 320, [](Encoder* e) { e->control.inband_fec = 2; }},
                {-8, 320, [](Encoder* e) { e->control.dtx = 2; }},
                {-9, 320, [](Encoder* e) {
                   // A packet size of 480 alone gives -3 above; together with a complexity of -1
                   // the answer must be -9.
                   e->control.packet_size = 480;
                   e->control.complexity = -1;
                 }}};
  for (const auto& row : kCases) {
    SCOPED_TRACE(std::to_string(row.status) + ", " + std::to_string(row.samples) + " samples");
    // Also as the very first call, when there are no earlier settings to fall back on.
    for (bool first_call : {true, false}) {
      Encoder encoder;
      // Saved before the change, so that the good settings can be put back below.
      const SilkEncoderControl good = encoder.control;
      if (!first_call) encoder.Encode(noise.data(), 320);
      row.change(&encoder);
      encoder.Encode(noise.data(), row.samples);
      EXPECT_EQ(row.status, encoder.status);
      // The settings are still the bad ones here. The absolute value turns -160 into a plain 10 ms
      // block, so half a frame may be waiting when the good calls begin.
      encoder.Encode(noise.data(), std::abs(row.samples));  // stubborn callers do no harm

      encoder.control = good;
      // The budget is not part of the control, so it has to be restored on its own after the row
      // that cuts it to 10 bytes.
      encoder.budget = 2048;
      Decoder decoder;
      for (int frame = 0; frame < 4; ++frame) {
        const std::vector<uint8_t> payload = encoder.Encode(noise.data(), 320);
        if (payload.empty()) continue;
        decoder.Decode(payload);
        ASSERT_EQ(kSilkDecOk, decoder.status);
      }
      EXPECT_EQ(kSilkEncOk, encoder.status);
      EXPECT_GT(encoder.bytes, 0);
    }
  }
}

// A packet of two frames overflows in its second one; the encoder must report that and then build
// a sound packet from the next two frames.
TEST(SilkPacketTest, PacketThatOutgrowsItsBufferIsRefused) {
  // Bytes still free in the buffer when the second frame begins, down to none at all.
  for (int left : {0, 1, 2, 3, 20}) {
    SCOPED_TRACE(left);
    Encoder encoder;
    encoder.control.packet_size = 640;
    encoder.Encode(&Minute()[0], 320);
    // As if the first frame had been very long.
    encoder.state->range_coder.buffer_index = kSilkMaxPayload - left;
    encoder.Encode(&Minute()[320], 320);
    EXPECT_EQ(kSilkEncRangeCoderOverflow, encoder.status);
    // First half of a new packet; the call below completes it, and a decoder that saw nothing
    // before must accept it.
    encoder.Encode(&Minute()[640], 320);
    Decoder decoder;
    decoder.Decode(encoder.Encode(&Minute()[960], 320));
    EXPECT_EQ(kSilkDecOk, decoder.status);
  }
}

}  // namespace
}  // namespace OrvanRTC
