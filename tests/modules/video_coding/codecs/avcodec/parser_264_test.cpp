// What the parser says of slices written by hand: each sequence begins with a fresh parser.
#include "modules/video_coding/codecs/avcodec/decoder/parser_264.h"

#include <gtest/gtest.h>

#include <vector>

#include "tests/modules/video_coding/codecs/avcodec/handmade_units.h"

namespace OrvanRTC::handmade {
namespace {

// Feeds handmade parameter sets and slices to the parser and compares its verdict, 1 or 0, with
// the one that follows from the pictures that came before. A Picture pairs a slice with the
// verdict expected for it. The parser carries its knowledge of the references from call to call,
// so the order of the units is part of each case and a verdict depends on all earlier ones. The
// tests cover lost references, a change of picture size and damaged units, after which the parser
// must still know what it knew.
struct Picture {
  int decodable;
  SliceFields slice;
};

TEST(Parser264, TellsWhetherAllReferencesArrived) {
  const SpsFields order_from_slices = {.order_count_type = 0};
  // A move {0, n} goes back n + 1 frame numbers. In the case of the gap, pictures 0 and 2 arrive,
  // and 2 fails for want of 1. Picture 3 with {0, 2} goes back to 0 and is fine, 4 with {0, 1}
  // needs the failed 2, and 5 with {0, 1} needs 3, which was good. A move {2, n} names the
  // long-term picture of index n instead.
  const struct {
    const char* what;
    SpsFields sps;
    // The sender's message names references by these numbers, not by frame_num. A B picture
    // between 100 and 101 passes only with both in its message; an intra picture passes whatever
    // its message says.
    std::vector<Picture> pictures;  // the sender numbers them from 100 on
  } kCases[] = {
      {"nothing came before", {}, {{0, {.frame_num = 0}}, {1, {'I', 1}}, {1, {.frame_num = 2}}}},
      {"a lost reference costs all that is predicted from it",
       {},
       {{1, {'D', 0}}, {0, {.frame_num = 2}}, {0, {.frame_num = 3}}, {1, {'I', 4}}, {1, {'P', 5}}}},
      {"the sender goes back to a picture from before the gap",
       {},
       {{1, {'D', 0}},
        {0, {.frame_num = 2}},
        {1, {.frame_num = 3, .moves = {{0, 2}}}},
        {0, {.frame_num = 4, .moves = {{0, 1}}}},
        {1, {.frame_num = 5, .moves = {{0, 1}}}}}},
      {"lost pictures that nobody refers to",
       {},
       {{1, {'D', 0}}, {1, {.frame_num = 1, .reference = false}}, {1, {.frame_num = 1}}}},
      {"a gap is filled once",
       {.reference_frames = 2},
       {{1, {'D', 0}},
        {0, {.frame_num = 2, .reference = false}},
        {0, {.frame_num = 2, .reference = false}},
        {1, {.frame_num = 2, .reference = false, .moves = {{0, 1}}}}}},
      {"frame numbers wrap",
       {},
       {{1, {'I', 14}}, {1, {'P', 15}}, {1, {'P', 0}}, {1, {.frame_num = 1, .moves = {{0, 1}}}}}},
      {"the same reference again, and a disposable picture in its place",
       {},
       {{1, {'D', 0}}, {1, {'P', 1}}, {0, {'P', 1}}, {1, {'P', 1, false}}, {1, {'P', 2}}}},
      {"the oldest picture has to go",
       {.reference_frames = 2},
       {{1, {'D', 0}},
        {1, {'P', 1}},
        {1, {'P', 2}},
        {0, {.frame_num = 3, .reference = false, .moves = {{0, 2}}}},
        {1, {.frame_num = 3, .reference = false, .moves = {{0, 1}}}}}},
      {"long-term pictures stay and are named by their index",
       {.reference_frames = 2},
       {{1, {'D', 0}},
        {1, {.frame_num = 1, .memory = {{4, 2}, {6, 1}}}},
        {1, {'P', 2}},
        {0, {'P', 4}},
        {1, {.frame_num = 5, .moves = {{2, 1}}}},
        {0, {.frame_num = 6, .moves = {{2, 0}}}},
        {1, {.frame_num = 7, .moves = {{2, 1}}, .memory = {{2, 1}}}},
        {0, {.frame_num = 8, .moves = {{2, 1}}}}}},
      {"a new bound and a new picture end long-term ones",
       {},
       {{1, {'D', 0, true, {}, {{6, 0}}}},
        {1, {.frame_num = 1, .memory = {{4, 3}, {6, 2}}}},
        {1, {.frame_num = 2, .moves = {{2, 2}}, .memory = {{4, 2}}}},
        {0, {.frame_num = 3, .reference = false, .moves = {{2, 2}}}},
        {1, {.frame_num = 3, .moves = {{2, 0}}, .memory = {{1, 0}}}},
        {0, {.frame_num = 4, .reference = false, .moves = {{0, 1}}}}}},
      {"both numbers of the sender's message",
       order_from_slices,
       {{1, {.type = 'D', .order_count = 0}},                       // 100
        {1, {.frame_num = 1, .order_count = 8, .message = {100}}},  // 101
        {0, {.type = 'B', .frame_num = 2, .reference = false, .order_count = 4, .message = {101}}},
        {1,
         {.type = 'B',
          .frame_num = 2,
          .reference = false,
          .order_count = 4,
          .message = {100, 101}}},
        {0,
         {.type = 'B',
          .frame_num = 2,
          .reference = false,
          .order_count = 4,
          .message = {100, 100}}},
        {0, {.frame_num = 2, .order_count = 10, .message = {100}}},
        {1, {.type = 'I', .frame_num = 3, .order_count = 12, .message = {7}}}}},
      {"an order count that goes back tells of a lost IDR picture",
       order_from_slices,
       {{1, {.type = 'D', .order_count = 0}},
        {1, {.frame_num = 1, .reference = false, .order_count = 2}},
        {1, {.frame_num = 1, .reference = false, .order_count = 6}},
        {0, {.frame_num = 1, .reference = false, .order_count = 6}},
        {0, {.frame_num = 1, .reference = false, .order_count = 8}},
        {1, {.type = 'I', .frame_num = 1, .order_count = 10}},
        {1, {.frame_num = 2, .order_count = 12}},
        {1, {.type = 'I', .frame_num = 1, .order_count = 4}},
        {1, {.frame_num = 2, .order_count = 6}}}},
      {"two references cannot be judged and change nothing",
       {},
       {{1, {'D', 0}}, {1, {.frame_num = 5, .active = 2}}, {1, {'P', 1}}}},
      {"operations beyond the model",
       {},
       {{1, {'D', 0}}, {1, {.frame_num = 1, .memory = {{5, 0}}}}, {0, {'P', 1}}, {1, {'I', 2}}}},
  };
  for (const auto& c : kCases) {
    Parser264Context parser;
    // A unit with parameter sets alone has nothing to judge, which also gives 1.
    ASSERT_EQ(parser264_parse_access_unit(&parser, Sps(c.sps) + Pps(), 0), 1);
    uint32_t number = 100;
    for (const Picture& picture : c.pictures) {
      EXPECT_EQ(parser264_parse_access_unit(&parser, Slice(picture.slice), number),
                picture.decodable)
          << c.what << ", picture " << number;
      // Counts pictures that failed as well, since the sender numbers what it sends and not what
      // arrives.
      ++number;
    }
  }
}

TEST(Parser264, PicturesOfAnotherSizeBeginAnew) {
  Parser264Context parser;
  const auto parse = [&](const Unit& unit) {
    return parser264_parse_access_unit(&parser, unit, 0);
  };
  // An intra picture is enough to begin with; it need not be an IDR picture.
  EXPECT_EQ(parse(Sps() + Pps() + Slice({'I', 3})), 1);
  EXPECT_EQ(parse(Slice({'P', 4})), 1);
  // Picture 4 came just before and was good, so only the new width can make this one fail.
  EXPECT_EQ(parse(Sps({.width_in_macroblocks = 8}) + Pps() + Slice({'P', 5})), 0);
  EXPECT_EQ(parse(Slice({'I', 6})), 1);
  // Goes back four, to picture 3. With four reference frames it would still be held, had the size
  // not changed.
  EXPECT_EQ(parse(Slice({.frame_num = 7, .moves = {{0, 3}}})), 0);  // is of the old size
}

// None may hang or read beyond its end, and what is known of the references outlives all of them.
TEST(Parser264, DamagedUnitsLeaveTheReferencesAlone) {
  // Has both moves and memory operations. Its first 7 bytes are the start code, the header and two
  // bytes that end right behind the moves, so the cut slice lacks the memory operations.
  const Unit slice = Slice({.frame_num = 1, .moves = {{0, 0}}, .memory = {{1, 0}}});
  // Two slice groups, as the number is written less one, and then the type of their map.
  const auto groups = [](uint64_t type) { return Bits().Code(1).Code(type); };
  const struct {
    const char* what;
    Unit unit;
  } kCases[] = {
      {"message cut off behind its type", {0, 0, 1, 6, 99}},
      {"message cut off in its type", {0, 0, 1, 6, 255, 255, 255}},
      {"message without an end", {0, 0, 1, 6, 99, 4, 1, 1, 1, 1}},
      {"message larger than its unit", {0, 0, 1, 6, 99, 200, 1, 1, 0x80}},
      {"frame numbers of 40 bits", Sps({.log2_max_frame_num = 40})},
      {"17 reference frames", Sps({.reference_frames = 17})},
      {"9 slice groups", Pps(Bits().Code(8).Code(0))},
      {"2^32 map units", Pps(groups(6).Code(0xFFFFFFFF))},
      {"a code of 40 zeros", Pps(Bits().Fixed(1, 41))},
      {"slice cut off", Unit(slice.begin(), slice.begin() + 7)},
      {"40 operations", Slice({.frame_num = 1, .memory = std::vector<Operation>(40, {1, 9})})},
      {"parameter set that never came", Bits().Code(0).Code(0).Code(200).Fixed(1, 8).InUnit(0x61)},
      {"no start code", {1, 2, 3}},
      {"start code alone", {0, 0, 1}},
      {"empty", {}},
      {"zeros", Unit(9)},
      {"start code within a unit", slice + Unit{0, 0, 2}},
  };
  for (const auto& c : kCases) {
    Parser264Context parser;
    const auto parse = [&](const Unit& unit) {
      return parser264_parse_access_unit(&parser, unit, 0);
    };
    ASSERT_EQ(parse(Sps() + Pps() + Slice({'D', 0})), 1);
    // What cannot be judged counts as decodable, so 1 here does not mean that the unit was
    // understood.
    EXPECT_EQ(parse(c.unit), 1) << c.what;
    // The parameter sets are sent again because a damaged one may have taken their place. Picture
    // 1 needs picture 0 from before the damage.
    EXPECT_EQ(parse(Sps() + Pps() + Slice({'P', 1})), 1) << c.what;
    // Picture 2 is missing. A parser that had given up judging would answer 1 here, as it does for
    // damaged units.
    EXPECT_EQ(parse(Slice({'P', 3})), 0) << c.what;
  }

  // The rate is not needed, whatever it is.
  Parser264Context parser;
  // The rate is written less one, so this one is 2^32, just more than 32 bits hold.
  const Unit fastest_change = Pps(groups(3).Fixed(0, 1).Code(0xFFFFFFFF));
  EXPECT_EQ(parser264_parse_access_unit(&parser, Sps() + fastest_change + Slice({'D', 0}), 0), 1);
  // The 1 above could also come from a slice that was not judged; only the 0 for the missing
  // picture 1 shows that the parameter set was accepted.
  EXPECT_EQ(parser264_parse_access_unit(&parser, Slice({'P', 2}), 0), 0);
}

}  // namespace
}  // namespace OrvanRTC::handmade
