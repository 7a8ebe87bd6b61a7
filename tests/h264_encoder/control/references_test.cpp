// Which picture comes to be predicted from, and what the decoder is told to keep, as the far end's
// reports come in.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <deque>
#include <iterator>
#include <memory>
#include <vector>

#include "h264_encoder/control/references.h"
#include "h264_encoder/kernels/cpu_flags.h"
#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {
namespace {

// Fixture with just as much encoder state as the reference code is tested on: a zeroed h264_t, a
// picture being coded and a picture being reconstructed. Tests fill the reference set with Keep,
// queue reports with Acknowledge, and let Code run both reference steps in the order a picture
// needs them.
class H264References : public testing::Test {
 protected:
  // memory_ is declared before h and so is initialised first; h is bound to what it holds.
  // Swapping the two members would bind h to nothing.
  H264References() : memory_(h264_malloc(sizeof(h264_t))), h(*static_cast<h264_t*>(memory_.get())) {
    // Zeroes matter beyond tidiness: Keep finds the end of the reference list by its first null
    // entry.
    std::memset(memory_.get(), 0, sizeof(h264_t));
    h.param.i_usage = kH264UsageCall;
    h.param.i_frame_reference = 16;
    h.param.ext.i_bcmltnum = 15;
    h.param.ext.i_syncinterval = 5;
    h.mb.i_max_ref[0] = 1;
    h.fenc = &fenc_;
    h.fdec = &fdec_;
  }

  // Oldest first; long-term ones before all others.
  h264_frame_t* Keep(int number, int long_term_idx = -1) {
    // A deque doesn't move its elements when it grows at the end, so the raw pointers in
    // h.frames.reference and those held by the tests stay good.
    h264_frame_t& frame = frames_.emplace_back();
    frame.i_frame = frame.i_frame_num = number;
    // Two counts for each picture, the same scale on which Code hands its own position to
    // h264_reference_build_list.
    frame.i_poc = 2 * number;
    frame.i_type = H264_TYPE_P;
    frame.b_long_term = long_term_idx >= 0;
    frame.i_long_term_idx = long_term_idx;
    int count = 0;
    while (h.frames.reference[count]) ++count;
    // Appended without sorting, so a test must call Keep in the order that the set is meant to
    // have.
    h.frames.reference[count] = &frame;
    return &frame;
  }

  void Acknowledge(int id, int status = 1) {
    // Only queued here; the report takes effect when the next Code runs h264_ack_process.
    h.param.ext.ack[h.param.ext.i_ack_count++] = {id, status};
  }

  // The picture that `number` is predicted from.
  const h264_frame_t* Code(int number, int type = H264_TYPE_P) {
    h.i_frame = h.i_frame_num = fenc_.i_frame = fdec_.i_frame = number;
    fenc_.i_type = type;
    // Starting from zero, the count tells after the call what this one picture asks of the
    // decoder.
    h.sh.i_mmco_command_count = 0;
    // Reports go first, so that a picture confirmed just now can already be chosen for the list
    // built next.
    h264_ack_process(&h);
    h264_reference_build_list(&h, 2 * number);
    return h.i_ref[0] ? h.fref[0][0] : nullptr;
  }

  std::unique_ptr<void, AlignedFree> memory_;
  h264_t& h;

 private:
  h264_frame_t fenc_ = {};
  h264_frame_t fdec_ = {};
  std::deque<h264_frame_t> frames_;
};

TEST_F(H264References, SyncPicturesGoBackToAConfirmedOne) {
  h264_frame_t* const confirmed = Keep(10, 0);
  h264_frame_t* const last = Keep(19);
  Acknowledge(10);
  // The number stays 20 throughout, so what counts towards i_syncinterval is the calls. With an
  // interval of 5, four pictures use the nearest one, the fifth goes back to picture 10, and the
  // sixth uses the nearest again.
  for (int i = 0; i < 4; ++i) EXPECT_EQ(Code(20), last);
  EXPECT_EQ(Code(20), confirmed);
  EXPECT_EQ(h.param.ext.i_ref_frame_id, 10);
  EXPECT_EQ(Code(20), last);
}

TEST_F(H264References, OneLongTermPictureStaysConfirmed) {
  h264_frame_t* const far = Keep(5, 0);
  h264_frame_t* const near = Keep(15, 1);
  h264_frame_t* const farther = Keep(3, 2);
  Acknowledge(5);
  Code(20);
  EXPECT_EQ(far->b_acknowledged, 1);
  Acknowledge(15);
  Code(20);
  EXPECT_EQ(far->b_acknowledged, 0);
  EXPECT_EQ(near->b_acknowledged, 1);
  // Picture 3 is older than 15, which is confirmed already, so this late report must change
  // nothing.
  Acknowledge(3);
  Code(20);
  EXPECT_EQ(farther->b_acknowledged, 0);
  EXPECT_EQ(near->b_acknowledged, 1);
  // Status 0 takes back the confirmation that 15 had.
  Acknowledge(15, 0);
  Code(20);
  EXPECT_EQ(near->b_acknowledged, 0);
}

TEST_F(H264References, LateReportsSpreadLongTermPictures) {
  Keep(0, 0);
  // The key period starts at 50, which makes a report on 49 one about the period before.
  h.param.ext.i_key_period_start = 50;
  Acknowledge(49);   // from before the key picture
  Acknowledge(100);  // not coded yet
  Acknowledge(-7);
  Code(100);
  // None of the three reports above may count as a measured delay.
  EXPECT_EQ(h.param.ext.i_delay_class, 0);
  // The delay is the current number less the reported one. Classes change between 8 and 9 and
  // between 24 and 25, and spacing is twice the class. The cases share one state, so their order
  // matters: the last has a delay of 8 again and its class falls back to 1, but the spacing stays
  // at 8.
  const struct {
    int delay;
    int delay_class;
    int spacing;
  } kCases[] = {{8, 1, 2}, {9, 2, 4}, {24, 2, 4}, {25, 4, 8}, {8, 1, 8}};
  for (const auto& c : kCases) {
    // A delay of 8 reports picture 92, which isn't in the reference set; the delay is measured all
    // the same.
    Acknowledge(100 - c.delay);
    Code(100);
    EXPECT_EQ(h.param.ext.i_delay_class, c.delay_class) << c.delay;
    EXPECT_EQ(h.param.ext.i_lt_spacing, c.spacing) << c.delay;
  }
}

TEST_F(H264References, AnIntraPictureClearsTheDecodersBuffer) {
  Code(40, H264_TYPE_I);
  // One command limits the long-term indices, sixteen unmark short-term pictures, as many as
  // i_frame_reference, and one marks the current picture: 1 + 16 + 1 = 18.
  ASSERT_EQ(h.sh.i_mmco_command_count, 18);
  EXPECT_EQ(h.sh.mmco[0].i_op, MMCO_MAX_LONG_TERM_IDX);
  EXPECT_EQ(h.sh.mmco[0].i_max_long_term_idx_plus1, 15);
  for (int i = 1; i <= 16; ++i) {
    EXPECT_EQ(h.sh.mmco[i].i_op, MMCO_UNMARK_SHORT_TERM);
    // The difference counts back from the current picture: for picture 40, a value of 0 means 39
    // and a value of 15 means 24.
    EXPECT_EQ(h.sh.mmco[i].i_difference_of_pic_nums_minus1, i - 1);
  }
  EXPECT_EQ(h.sh.mmco[17].i_op, MMCO_MARK_CURRENT_LONG_TERM);

  // With one long-term picture allowed and there, nothing is said.
  Keep(39, 0);
  h.param.ext.i_bcmltnum = 1;
  Code(41, H264_TYPE_I);
  EXPECT_EQ(h.sh.i_mmco_command_count, 0);
}

// The nearest picture comes several times, as it is and a little darker than its weight says.
TEST_F(H264References, OnePictureMayHaveSeveralWeights) {
  h.param.i_usage = 0;
  h.param.analyse.i_weighted_pred = H264_WEIGHTED_SMART;
  h.mb.i_max_ref[0] = 16;
  h264_mc_init(&h.mc, h264_cpu_features(0));
  const h264_frame_t* const before = Keep(1);
  const h264_frame_t* const last = Keep(2);
  // Lies outside the range of real offsets, -128 to 127, so it can't be mistaken for one.
  constexpr int kUnweighted = 1000;
  // With no weight found, the list is the last picture plain, the same with offset -1, then the
  // one before. With 5 it is 5, then 4, then plain, then the one before. Nothing is darker than
  // -128, so that case has no darker copy and no blind index.
  const struct {
    int offset;  // that was found
    std::vector<int> offsets;
    int blind;  // the one that takes over its vectors
  } kCases[] = {{kUnweighted, {kUnweighted, -1, kUnweighted}, 1},
                {5, {5, 4, kUnweighted, kUnweighted}, 1},
                {-128, {-128, kUnweighted, kUnweighted}, -1}};
  for (const auto& c : kCases) {
    // Weights left by the previous case would otherwise be read as results of this one.
    for (auto& weights : h.fenc->weight) {
      for (h264_weight_t& weight : weights) weight = {};
    }
    if (c.offset != kUnweighted) {
      h.fenc->weight[0][0].scale = 1;
      h.fenc->weight[0][0].offset = c.offset;
      h.mc.weight_cache(&h.mc, &h.fenc->weight[0][0]);
    }
    Code(3);
    std::vector<int> offsets;
    for (int i = 0; i < h.i_ref[0]; ++i) {
      const h264_weight_t& weight = h.fenc->weight[i][0];
      offsets.push_back(weight.weight_fn ? weight.offset : kUnweighted);
      // Every entry but the last is the nearest picture under some weight; the older picture comes
      // once, at the end.
      EXPECT_EQ(h.fref[0][i], i < h.i_ref[0] - 1 ? last : before) << c.offset;
    }
    EXPECT_EQ(offsets, c.offsets) << c.offset;
    EXPECT_EQ(h.mb.ref_blind_dupe, c.blind) << c.offset;
  }
}

// All that a slice header may ask of a decoder, with the pictures that stay: long-term ones by
// index.
TEST_F(H264References, EachOperationChangesTheSet) {
  // Each case starts from 1 and 5 as long-term pictures with indices 0 and 2, then 10, 11 and 12,
  // with 13 being coded. Unmarking 99 finds nothing and leaves all. Turning 12 into index 0 pushes
  // out 1, and marking 13 with index 2 pushes out 5.
  const struct {
    int op, frame_num, long_term_idx;
    std::vector<int> left;
  } kCases[] = {{MMCO_UNMARK_SHORT_TERM, 11, 0, {1, 5, 10, 12, 13}},
                {MMCO_UNMARK_SHORT_TERM, 99, 0, {1, 5, 10, 11, 12, 13}},
                {MMCO_UNMARK_LONG_TERM, 0, 2, {1, 10, 11, 12, 13}},
                {MMCO_SHORT_TO_LONG_TERM, 12, 0, {12, 5, 10, 11, 13}},
                {MMCO_MAX_LONG_TERM_IDX, 0, 0, {1, 10, 11, 12, 13}},
                {MMCO_UNMARK_ALL, 0, 0, {13}},
                {MMCO_MARK_CURRENT_LONG_TERM, 0, 2, {1, 13, 10, 11, 12}}};
  // Five pictures and the current one stay below 16, so a picture that goes missing went by the
  // command and not for lack of room.
  h.sps.i_num_ref_frames = 16;
  for (const auto& c : kCases) {
    std::fill(std::begin(h.frames.reference), std::end(h.frames.reference), nullptr);
    Keep(1, 0);
    Keep(5, 2);
    for (const int number : {10, 11, 12}) Keep(number);
    for (h264_frame_t** entry = h.frames.reference; *entry; ++entry)
      (*entry)->i_reference_count = 2;  // They stay out of the pool.
    h264_frame_t current = {};
    current.i_frame = current.i_frame_num = 13;
    current.b_kept_as_ref = 1;
    h.fdec = &current;
    h264_frame_t next = {};
    next.plane[0] = reinterpret_cast<uint8_t*>(&next);
    h.frames.unused[1][0] = &next;
    h264_mmco_t& mmco = h.sh.mmco[0];
    mmco = {};
    mmco.i_op = c.op;
    mmco.i_frame_num = c.frame_num;
    mmco.i_long_term_idx = c.long_term_idx;
    // One number serves two commands: index 0 gives a limit of 1, which keeps index 0 and drops
    // picture 5 with its index 2.
    mmco.i_max_long_term_idx_plus1 = c.long_term_idx + 1;
    h.sh.i_mmco_command_count = 1;
    ASSERT_EQ(h264_reference_update(&h), 0);
    std::vector<int> left;
    for (h264_frame_t** entry = h.frames.reference; *entry; ++entry)
      left.push_back((*entry)->i_frame);
    EXPECT_EQ(left, c.left) << c.op;
    // Unmarking everything also starts the frame numbers anew. i_frame stays 13, which is why the
    // remaining pictures are listed by it.
    EXPECT_EQ(current.i_frame_num, c.op == MMCO_UNMARK_ALL ? 0 : 13);
  }
}

TEST_F(H264References, LongTermPicturesStandFirstByIndex) {
  h264_frame_t* const lt0 = Keep(1, 0);
  h264_frame_t* const lt2 = Keep(2, 2);
  h264_frame_t* const s5 = Keep(5);
  h264_frame_t* const s6 = Keep(6);
  // A copy of lt0 with the same picture number, so that the index alone can decide where it is
  // put.
  h264_frame_t lt1 = *lt0;
  lt1.i_long_term_idx = 1;
  h264_frame_t** const set = h.frames.reference;
  h264_frame_push(set, &lt1);
  // Six entries are compared, so the null that ends the list is checked too.
  EXPECT_EQ(std::vector<h264_frame_t*>(set, set + 6),
            (std::vector<h264_frame_t*>{lt0, &lt1, lt2, s5, s6, nullptr}));
  // Shifting passes over the long-term pictures and takes the oldest short-term one; with none
  // left it gives null and leaves the long-term ones where they are.
  EXPECT_EQ(h264_frame_shift(set), s5);
  EXPECT_EQ(h264_frame_shift(set), s6);
  EXPECT_EQ(h264_frame_shift(set), nullptr);
  EXPECT_EQ(set[2], lt2);
}

}  // namespace
}  // namespace OrvanRTC
