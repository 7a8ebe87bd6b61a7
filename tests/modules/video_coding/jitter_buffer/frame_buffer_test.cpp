// How packets become frames again, what is left of damaged ones, and which frame goes on from
// which.
#include <gtest/gtest.h>

#include "modules/video_coding/main/jitter_buffer/decoding_state.h"
#include "tests/modules/video_coding/jitter_buffer/received_packets.h"

namespace OrvanRTC {
namespace {

// Puts packets into single frames and checks the answer to each, the bytes left for the decoder,
// and whether one frame can follow another. Insert feeds one packet to a frame buffer, and Frame
// builds a finished buffer from one packet for the tests of the decoding state. Such a state must
// first be given a key frame with SetState; after that it can be asked about further frames
// without being changed by the question.
constexpr FrameData kNoData = {0, 0};

// The payload is held in a local so that its bytes exist for the whole call. Mode and data matter
// just to the test of decoding errors; the others use the defaults, with which a frame with a gap
// stays incomplete.
VCMFrameBufferResult Insert(const ReceivedPacket& packet, VCMFrameBuffer* frame,
                            VCMDecodeErrorMode mode = kNoErrors, const FrameData& data = kNoData) {
  const std::vector<uint8_t> payload = packet.Payload();
  return frame->InsertPacket(VCMPacket(payload, packet.Header()), 0, mode, data);
}

// A unit spread over several packets is usable up to its first gap, and nothing can be used
// without its first packet. Where each packet is a unit of its own, a gap costs no more than the
// lost packets. Starting at 65533, the five numbers are 65533, 65534, 65535, 0 and 1, so position
// and number order differ there.
TEST(FrameBuffer, KeepsWholeUnitsInOrder) {
  constexpr RtpVideoCodecType kVP8 = kRtpVideoVP8, kH264 = kRtpVideoH264;
  const struct {
    const char* name;
    RtpVideoCodecType codec;
    bool single_units;         // of H.264: each packet is one
    uint16_t first;            // of five packets
    std::vector<int> arrival;  // as positions in the frame
    std::vector<int> left;
  } kCases[] = {
      {"all, shuffled", kVP8, false, 10, {2, 4, 0, 3, 1}, {0, 1, 2, 3, 4}},
      {"all, backwards over the wrap", kH264, false, 65533, {4, 3, 2, 1, 0}, {0, 1, 2, 3, 4}},
      {"a gap ends the unit", kVP8, false, 10, {0, 1, 3, 4}, {0, 1}},
      {"without its beginning", kVP8, false, 10, {4, 1, 2, 3}, {}},
      {"without its end", kVP8, false, 10, {0, 1, 2, 3}, {0, 1, 2, 3}},
      {"two gaps", kH264, false, 65534, {0, 2, 4}, {0}},
      {"units of one packet", kH264, true, 10, {4, 0, 2}, {0, 2, 4}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    const std::vector<ReceivedPacket> packets =
        FrameOfPackets({.timestamp = 7,
                        .number = test.first,
                        .codec = test.codec,
                        .single_nal_unit = test.single_units},
                       5);
    VCMFrameBuffer frame;
    VCMFrameBufferResult result = kNoError;
    for (const int position : test.arrival) {
      ReceivedPacket packet = packets[static_cast<size_t>(position)];
      // The five sizes run from 20000 to 24000, 110000 bytes together. Different sizes also reveal
      // a payload that was put in the wrong place.
      packet.bytes = static_cast<size_t>(20000 + 1000 * position);  // the buffer grows on the way
      result = Insert(packet, &frame);
    }
    const bool complete = test.arrival.size() == 5;
    EXPECT_EQ(result, complete ? kCompleteSession : kIncomplete);
    EXPECT_EQ(frame.IsComplete(), complete);
    // The copy is taken before the original is prepared and reset, so it passes the checks below
    // just if it has bytes of its own.
    VCMFrameBuffer copy = frame;
    frame.PrepareForDecode(true);
    frame.Reset();
    // The argument arrives inverted in the image: false here means missing_frame is true below,
    // even for a complete frame.
    copy.PrepareForDecode(false);
    std::vector<uint8_t> expected;
    for (const int position : test.left) {
      // Built from number and size again, since the entries in packets still have their default
      // size; just the local copies were enlarged.
      const std::vector<uint8_t> payload =
          NumberedPayload(packets[static_cast<size_t>(position)].number,
                          static_cast<size_t>(20000 + 1000 * position));
      expected.insert(expected.end(), payload.begin(), payload.end());
    }
    const EncodedImage& image = copy.frame().image;
    EXPECT_EQ(image.complete_frame, complete);
    EXPECT_TRUE(copy.frame().missing_frame);
    // With both ends given, std::equal compares the lengths too, so surplus or missing bytes at
    // the end are found.
    EXPECT_TRUE(std::equal(image.data.begin(), image.data.end(), expected.begin(), expected.end()))
        << image.data.size() << " bytes in place of " << expected.size();
  }
}

TEST(FrameBuffer, RefusesWhatDoesNotBelongToIt) {
  const ReceivedPacket inside = {.timestamp = 7, .number = 11};
  VCMFrameBuffer frame;
  // Packets 10 and 12 mark both ends of the frame, so just 11 is still open. That is what puts 9
  // and 13 out of bounds.
  EXPECT_EQ(Insert({.timestamp = 7, .number = 10, .first = true}, &frame), kIncomplete);
  EXPECT_EQ(Insert({.timestamp = 7, .number = 12, .last = true}, &frame), kIncomplete);
  EXPECT_EQ(Insert({.timestamp = 8, .number = 11}, &frame), kTimeStampError);
  EXPECT_EQ(Insert({.timestamp = 7, .number = 9}, &frame), kOutOfBoundsPacket);
  EXPECT_EQ(Insert({.timestamp = 7, .number = 13}, &frame), kOutOfBoundsPacket);
  EXPECT_EQ(Insert({.timestamp = 7, .number = 12}, &frame), kDuplicatePacket);
  ReceivedPacket huge = inside;
  huge.bytes = 3980000;
  EXPECT_EQ(Insert(huge, &frame), kSizeError);
  // The two accepted packets have 100 bytes each. A refused packet must add nothing and must not
  // mark number 11 as received, or the packet of normal size below would count as a duplicate.
  EXPECT_EQ(frame.Length(), 200u);
  EXPECT_EQ(Insert(inside, &frame), kCompleteSession);
}

TEST(FrameBuffer, StaysCompleteWhenAnEmptyPayloadComesTwice) {
  VCMFrameBuffer frame;
  Insert({.timestamp = 7, .number = 10, .first = true}, &frame);
  // An empty payload still fills its place in the sequence, so the frame is complete once 12 has
  // come.
  const ReceivedPacket empty = {.timestamp = 7, .number = 11, .bytes = 0};
  Insert(empty, &frame);
  EXPECT_EQ(Insert({.timestamp = 7, .number = 12, .last = true}, &frame), kCompleteSession);
  EXPECT_EQ(Insert(empty, &frame), kDuplicatePacket);
  EXPECT_TRUE(frame.IsComplete());
  // A payload with bytes takes the place of the empty one under the same number; it is no
  // duplicate.
  EXPECT_EQ(Insert({.timestamp = 7, .number = 11, .bytes = 5}, &frame), kCompleteSession);
  frame.PrepareForDecode(true);
  ASSERT_EQ(frame.Length(), 205u);
  // Packet 11 has to be slipped in between: 100 bytes of packet 10, then 5 of packet 11, then
  // packet 12 from offset 105.
  EXPECT_EQ(frame.frame().image.data[100], NumberedPayload(11, 1)[0]);
  EXPECT_EQ(frame.frame().image.data[105], NumberedPayload(12, 1)[0]);
}

TEST(FrameBuffer, LetsErrorsThroughByMode) {
  const struct {
    VCMDecodeErrorMode mode;
    int packets;
    FrameType type;
    int32_t rtt_ms;
    VCMFrameBufferResult result;
  } kCases[] = {
      {kNoErrors, 9, kVideoFrameDelta, 150, kIncomplete},
      {kWithErrors, 1, kVideoFrameKey, 0, kDecodableSession},
      {kSelectiveErrors, 2, kVideoFrameDelta, 150, kDecodableSession},
      {kSelectiveErrors, 9, kVideoFrameDelta, 150, kDecodableSession},
      {kSelectiveErrors, 9, kVideoFrameKey, 150, kIncomplete},
      {kSelectiveErrors, 9, kVideoFrameDelta, 99, kIncomplete},
  };
  for (const auto& test : kCases) {
    VCMFrameBuffer frame;
    VCMFrameBufferResult result = kNoError;
    // No packet is marked as the last, so the frame can never be complete, and the mode decides
    // between incomplete and decodable. Selective mode lets delta frames of 2 and 9 packets
    // through at 150 ms, but neither a key frame nor a delta frame at 99 ms.
    for (int i = test.packets; i-- > 0;) {  // decided when the first packet has come
      const auto number = static_cast<uint16_t>(10 + i);
      result = Insert({.timestamp = 7, .number = number, .first = i == 0, .type = test.type},
                      &frame, test.mode, {test.rtt_ms, 10.0f});
    }
    EXPECT_EQ(result, test.result) << test.mode << " with " << test.packets;
  }
}

VCMFrameBuffer Frame(const ReceivedPacket& first) {
  VCMFrameBuffer frame;
  for (const ReceivedPacket& packet : FrameOfPackets(first, 1)) Insert(packet, &frame);
  return frame;
}

// Picture ids have 7 or 15 bits, so 0 follows 127 as well as 32767, but not 200, which does not
// fit into 7 bits. On the base layer the base index decides, and 0 follows 255. A picture of layer
// 1 needs the same base index and the picture directly before it.
TEST(DecodingState, KnowsTheNextFrameByItsPictureIdsAndLayers) {
  const auto vp8 = [](int16_t picture, uint8_t layer = 255, int16_t base = -1, bool sync = false) {
    return VP8PacketInfo{
        .pictureId = picture, .tl0PicIdx = base, .temporalIdx = layer, .layerSync = sync};
  };
  const struct {
    VP8PacketInfo last, next;
    bool continuous;
  } kCases[] = {
      {vp8(3), vp8(4), true},
      {vp8(3), vp8(5), false},
      {vp8(127), vp8(0), true},
      {vp8(127), vp8(128), true},
      {vp8(32767), vp8(0), true},
      {vp8(200), vp8(0), false},
      {vp8(3, 0, 5), vp8(9, 0, 6), true},  // all layers between were of no use to it
      {vp8(3, 0, 5), vp8(9, 0, 7), false},
      {vp8(3, 0, 255), vp8(4, 0, 0), true},
      {vp8(3, 0, 5), vp8(4, 1, 5), true},
      {vp8(3, 0, 5), vp8(5, 1, 5), false},
  };
  for (const auto& test : kCases) {
    VCMDecodingState state;
    state.SetState(Frame({.timestamp = 3000,
                          .number = 1,
                          .type = kVideoFrameKey,
                          .codec = kRtpVideoVP8,
                          .vp8 = test.last}));
    // The sequence numbers jump from 1 to 50, so they cannot make the frames continuous; the VP8
    // fields have to do it.
    EXPECT_EQ(state.ContinuousFrame(Frame(
                  {.timestamp = 6000, .number = 50, .codec = kRtpVideoVP8, .vp8 = test.next})),
              test.continuous)
        << test.last.pictureId << " to " << test.next.pictureId;
  }
}

// Without picture ids, a gap is borne for 120000 ticks from the key frame on.
TEST(DecodingState, BearsGapsForAWhileAndSlowStreamsForEver) {
  // The key frame lies 4096 ticks before the wrap, so 120000 ticks later the timestamp is 115904.
  // A plain comparison would take that for earlier.
  constexpr uint32_t kKeyFrame = 0xFFFFF000;
  VCMDecodingState state;
  const VCMFrameBuffer delta = Frame({.timestamp = kKeyFrame + 120000, .number = 2});
  EXPECT_FALSE(state.ContinuousFrame(delta)) << "first comes a key frame";
  state.SetState(Frame({.timestamp = kKeyFrame, .number = 1, .type = kVideoFrameKey}));
  // Number 2 directly follows 1, so no gap is there to be borne and the distance in time does not
  // matter.
  EXPECT_TRUE(state.ContinuousFrame(Frame({.timestamp = kKeyFrame + 500000, .number = 2})));
  EXPECT_TRUE(state.ContinuousFrame(Frame({.timestamp = kKeyFrame + 120000, .number = 3})));
  EXPECT_FALSE(state.ContinuousFrame(Frame({.timestamp = kKeyFrame + 120001, .number = 3})));
  // Frame 3 is decoded although 2 is lost. Number 4 then follows directly, but the time counts
  // from the key frame: 120001 ticks are too many, though frame 3 is just 117001 away.
  state.SetState(Frame({.timestamp = kKeyFrame + 3000, .number = 3}));
  EXPECT_FALSE(state.ContinuousFrame(Frame({.timestamp = kKeyFrame + 120001, .number = 4})))
      << "the damage stays until the next key frame";

  // The late packet belongs to the frame decoded last but has the number after it. UpdateOldPacket
  // moves the state on from 3 to 4; without that, 5 would seem to have a gap before it.
  const VCMPacket late({}, ReceivedPacket{.timestamp = kKeyFrame + 3000, .number = 4}.Header());
  EXPECT_TRUE(state.IsOldPacket(late));
  state.UpdateOldPacket(late);
  EXPECT_TRUE(state.FollowsDirectly(Frame({.timestamp = kKeyFrame + 6000, .number = 5})));
}

}  // namespace
}  // namespace OrvanRTC
