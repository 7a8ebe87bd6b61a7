// Which frames a decoder still holds, and so what a sender may build on.
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "vp8/common/vp8_common.h"

namespace OrvanRTC {
namespace {

// The ids a frame carries: its own, that of the frame it is predicted from, and that of the second
// reference, which decides how long old frames are held.
struct Named {
  int id, last, ref2;
};

// A pool through which frames pass as the decoder leads them.
class Pool {
 public:
  explicit Pool(bool frame_id_mode) {
    cm.frame_id_mode = frame_id_mode;
    EXPECT_EQ(0, vp8_alloc_frame_buffers(&cm, 16, 16));
    // Buffer 0 is given up, so that no frame counts as held before the first one passes through.
    cm.fb_idx_ref_cnt[0] = 0;
  }
  ~Pool() { vp8_dealloc_frame_buffers(&cm); }

  // The count has to be looked at as well as the id, since a released buffer keeps the id of its
  // old frame. Returns -1 when no held buffer has the id.
  int Find(int id) const {
    for (int i = 0; i < kVp8FrameBuffers; ++i) {
      if (cm.fb_idx_ref_cnt[i] > 0 && cm.yv12_fb[i].frame_id == id) return i;
    }
    return -1;
  }

  void KeyFrame(int id) {
    Take(id);
    cm.key_frame_id = cm.ref2_frame_id = id;
    // All other frames are given up, but after the new buffer was taken, so the key frame never
    // lands in one that was still held.
    for (int i = 0; i < kVp8FrameBuffers; ++i) {
      if (i != cm.new_fb_idx) cm.fb_idx_ref_cnt[i] = 0;
    }
    Swap();
  }

  // Returns the buffer that the frame took.
  int InterFrame(const Named& frame) {
    Take(frame.id);
    cm.last_ref_frame_id = frame.last;
    cm.ref2_frame_id = frame.ref2;
    // The decoder finds its reference by id in the same way; -1 means that the sender named a
    // frame that is no longer held.
    cm.lst_fb_idx = Find(frame.last);
    EXPECT_GE(cm.lst_fb_idx, 0) << frame.last << " is gone";
    Swap();
    return cm.new_fb_idx;
  }

  void Swap() {
    cm.refresh_last_frame = true;
    EXPECT_EQ(0, swap_frame_buffers(&cm));
  }

  vp8_common cm = {};

 private:
  // Separate because ASSERT_GE needs a function that returns void, which InterFrame does not. The
  // index is checked before it is used to write the id.
  void Take(int id) {
    cm.new_fb_idx = get_free_fb(&cm);
    ASSERT_GE(cm.new_fb_idx, 0);
    cm.frame_id = cm.yv12_fb[cm.new_fb_idx].frame_id = id;
  }
};

TEST(Vp8FrameBuffersTest, HoldsWhatTheSenderMayName) {
  const auto chain = [](int first, int last, int ref2) {  // each builds on the one before
    std::vector<Named> frames;
    for (int id = first; id <= last; ++id) frames.push_back({id, id - 1, ref2});
    return frames;
  };
  const auto then = [](std::vector<Named> frames, std::vector<Named> more) {
    frames.insert(frames.end(), more.begin(), more.end());
    return frames;
  };
  const struct {
    const char* name;
    std::vector<Named> frames;  // after key frame 100
    // Ids in neither list are not checked. In the first case 100 to 116 are 17 frames, and 101
    // goes. In the third, 164 = 100 + 64 stays beside the key frame, so ordinary frames reach back
    // to 177 instead of 175. A jump from 170 to 174 is 4 and gives up 164; one to 173 is 3 and
    // does not.
    std::vector<int> held, gone;
  } cases[] = {
      {"the oldest of 17 makes room", chain(101, 116, 100), {100, 102, 116}, {101}},
      {"the key frame outlives ordinary ones", chain(101, 150, 100), {100, 136, 150}, {135}},
      {"every 64th frame is kept too", chain(101, 190, 100), {100, 164, 177, 190}, {163, 176}},
      {"until the second reference passes it", chain(101, 190, 150), {164, 190}, {100}},
      {"or it was left out for a jump of more than 3 frames",
       then(chain(101, 170, 100), {{174, 170, 100}}),
       {100, 174},
       {164}},
      {"which 3 frames are not",
       then(chain(101, 170, 100), {{173, 170, 100}}),
       {100, 164, 173},
       {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Pool pool(true);
    pool.KeyFrame(100);
    for (const Named& frame : c.frames) pool.InterFrame(frame);
    for (const int id : c.held) EXPECT_GE(pool.Find(id), 0) << id;
    for (const int id : c.gone) EXPECT_LT(pool.Find(id), 0) << id;
    // A count below zero would mean that a buffer was given back twice.
    EXPECT_GE(*std::min_element(pool.cm.fb_idx_ref_cnt, pool.cm.fb_idx_ref_cnt + 17), 0);
  }
}

TEST(Vp8FrameBuffersTest, AFullPoolGivesNothing) {
  Pool pool(true);
  pool.KeyFrame(0);
  // Ids 64 apart make each frame one of those that are kept beyond the ordinary ones.
  for (int i = 1; i < kVp8FrameBuffers; ++i) pool.InterFrame({64 * i, 64 * (i - 1), 0});
  // Set by hand, so that the pool is full whichever frames the rules have kept.
  std::fill_n(pool.cm.fb_idx_ref_cnt, kVp8FrameBuffers, 1);
  EXPECT_EQ(-1, get_free_fb(&pool.cm));
}

// ALTREF takes its copy before GOLDEN, which may then copy what ALTREF has become.
TEST(Vp8FrameBuffersTest, StandardRolesChangeInOrder) {
  Pool pool(false);
  vp8_common& cm = pool.cm;
  const int last = cm.lst_fb_idx, golden = cm.gld_fb_idx;
  cm.new_fb_idx = get_free_fb(&cm);
  cm.copy_buffer_to_arf = 2;  // GOLDEN
  cm.copy_buffer_to_gf = 2;   // ALTREF
  pool.Swap();
  // Both roles end on the old GOLDEN buffer: ALTREF takes it first, and GOLDEN then copies ALTREF,
  // which is already that buffer. In the other order GOLDEN would get the old ALTREF.
  EXPECT_EQ(golden, cm.alt_fb_idx);
  EXPECT_EQ(golden, cm.gld_fb_idx);
  // One count for each role that points to the buffer. The old LAST buffer has none left, as the
  // new frame took its role.
  EXPECT_EQ(2, cm.fb_idx_ref_cnt[golden]);
  EXPECT_EQ(0, cm.fb_idx_ref_cnt[last]);
  EXPECT_EQ(cm.new_fb_idx, cm.lst_fb_idx);
  EXPECT_EQ(1, cm.fb_idx_ref_cnt[cm.new_fb_idx]);
}

}  // namespace
}  // namespace OrvanRTC
