// What decoder and encoder share: prediction, transforms, filter limits, frames and the output.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <random>
#include <vector>

#include "vp8/common/vid_codec.h"
#include "vp8/common/vp8_common.h"
#include "vp8/common/vp8_prediction.h"
#include "vp8/common/vp8_quant.h"
#include "vp8/common/vp8_scalers.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// The shared VP8 functions are called directly, without a bitstream, and their results compared
// with fixed numbers, a tolerance or a second kernel table. Each vp8_common made here starts
// zeroed and carries state from one call to the next, so the order of calls within a test matters.
// The two output tests set up the global kernels with vp8_rtcd before they process a picture,
// while the transform test fills a table of its own.
TEST(Vp8CommonTest, SubBlocksArePredictedFromOneEdge) {
  // From the bottom of the left column over the corner to the right.
  constexpr uint8_t kEdge[13] = {60, 35, 20, 10, 100, 120, 90, 200, 15, 70, 130, 250, 5};
  // One row per mode, in the order of the enum. The first is the rounded mean of four samples
  // above and four at the left, (425 + 125 + 4) / 8 = 69. The second adds left and above and takes
  // off the corner: 10 + 120 - 100 = 30, while 10 + 15 - 100 is clamped to 0.
  constexpr uint8_t kPredicted[VP8_INTRA_SUB_BLOCK_MODES][16] = {
      {69, 69, 69, 69, 69, 69, 69, 69, 69, 69, 69, 69, 69, 69, 69, 69},
      {30, 0, 110, 0, 40, 10, 120, 0, 55, 25, 135, 0, 80, 50, 160, 0},
      {108, 125, 126, 75, 108, 125, 126, 75, 108, 125, 126, 75, 108, 125, 126, 75},
      {35, 35, 35, 35, 21, 21, 21, 21, 38, 38, 38, 38, 54, 54, 54, 54},
      {125, 126, 75, 71, 126, 75, 71, 145, 75, 71, 145, 159, 71, 145, 159, 66},
      {83, 108, 125, 126, 35, 83, 108, 125, 21, 35, 83, 108, 38, 21, 35, 83},
      {110, 105, 145, 108, 83, 108, 125, 126, 35, 110, 105, 145, 21, 83, 108, 125},
      {105, 145, 108, 43, 125, 126, 75, 71, 145, 108, 43, 145, 126, 75, 71, 159},
      {55, 83, 108, 125, 15, 35, 55, 83, 28, 21, 15, 35, 48, 38, 28, 21},
      {15, 21, 28, 38, 28, 38, 48, 54, 48, 54, 60, 60, 60, 60, 60, 60},
  };
  // The edge runs upwards on this side but the predictor wants the left column from the top, so it
  // is turned round to 10, 20, 35, 60.
  const uint8_t left[4] = {kEdge[3], kEdge[2], kEdge[1], kEdge[0]};
  for (int mode = 0; mode < VP8_INTRA_SUB_BLOCK_MODES; ++mode) {
    uint8_t predicted[16];
    vp8_intra4x4_predict(kEdge + 5, left, 1, static_cast<vp8_sub_block_mode>(mode), predicted, 4,
                         kEdge[4]);
    EXPECT_TRUE(std::equal(predicted, predicted + 16, kPredicted[mode])) << "mode " << mode;
  }
}

// The encoder's transforms have roundings of their own; what matters is the way there and back.
TEST(Vp8CommonTest, ResidualsComeBack) {
  vp8_kernel_table kernels = {};
  vp8_init_kernels(&kernels, kCpuPlain);
  std::mt19937 random(1);
  for (int round = 0; round < 20000; ++round) {
    const int size = 1 + round % 255;
    int16_t residual[16], coefficients[16], dc[16], second_order[16], blocks[256];
    uint8_t predictor[16], result[16];
    for (int i = 0; i < 16; ++i) {
      residual[i] = static_cast<int16_t>(static_cast<int>(random() % (2 * size + 1)) - size);
      // Negative residuals start from 255 and the others from 0, so the sum stays within a byte
      // and clamping can't hide an error: -200 gives 55.
      predictor[i] = static_cast<uint8_t>(residual[i] < 0 ? 255 : 0);
      dc[i] = static_cast<int16_t>(8 * residual[i]);
    }
    kernels.short_fdct4x4(residual, coefficients, 8);
    kernels.short_idct4x4llm(coefficients, predictor, 4, result, 4);
    kernels.short_walsh4x4(dc, second_order, 8);
    kernels.short_inv_walsh4x4(second_order, blocks);
    for (int i = 0; i < 16; ++i) {
      ASSERT_LE(std::abs(result[i] - predictor[i] - residual[i]), 1) << "round " << round;
      // The inverse Walsh transform writes its values 16 apart, each to the first coefficient of
      // one of the 16 blocks.
      ASSERT_LE(std::abs(blocks[16 * i] - dc[i]), 1) << "round " << round;
    }
  }
  const int16_t zeros[16] = {};
  int16_t coefficients[16];
  kernels.short_fdct4x4(zeros, coefficients, 8);
  // Zeros don't stay all zero: the forward transform's rounding leaves a 1 at coefficient 1 and
  // nothing elsewhere.
  EXPECT_EQ(1, coefficients[1]);
  EXPECT_EQ(15, std::count(coefficients, coefficients + 16, 0));
}

TEST(Vp8CommonTest, FilterLimitsFollowLevelSharpnessAndSegments) {
  vp8_common cm = {};
  vp8_loop_filter_init(&cm);
  EXPECT_EQ(63, cm.lf_info.lim[63][15]);
  // With sharpness 0 the inner limit equals the level, so this is 2 * 63 + 63, and the macroblock
  // edge below gets 2 * (63 + 2) + 63 = 193.
  EXPECT_EQ(189, cm.lf_info.blim[63][15]);
  EXPECT_EQ(193, cm.lf_info.mblim[63][15]);
  cm.sharpness_level = 5;

  vp8_macroblockd xd = {};
  xd.segmentation_enabled = true;
  xd.segment_filter_level[1] = -20;
  xd.segment_filter_level[2] = 63;
  xd.mode_ref_lf_delta_enabled = true;
  xd.ref_lf_deltas[INTRA_FRAME] = 2;
  xd.ref_lf_deltas[ALTREF_FRAME] = -2;
  xd.mode_lf_deltas[0] = 4;
  xd.mode_lf_deltas[3] = 5;
  vp8_loop_filter_frame_init(&cm, &xd, 40);
  // The tables were built for sharpness 0, so the frame call has to notice the change. Level 40 is
  // shifted down to 10 and then capped at 9 - 5 = 4.
  EXPECT_EQ(4, cm.lf_info.lim[40][0]);
  const auto& levels = cm.lf_info.lvl;
  // Indexed by segment, reference and mode class. Segment 0 keeps 40; intra adds 2, and B_PRED 4
  // more, which makes 46. The altref entry below is 40 - 2 + 5 = 43.
  EXPECT_EQ(46, levels[0][INTRA_FRAME][0]);  // B_PRED
  EXPECT_EQ(42, levels[0][INTRA_FRAME][1]);
  EXPECT_EQ(43, levels[0][ALTREF_FRAME][3]);
  EXPECT_EQ(20, levels[1][LAST_FRAME][1]);
  // 40 + 63 is cut to 63, and the intra delta can't lift it any further.
  EXPECT_EQ(63, levels[2][INTRA_FRAME][1]);
  xd.segment_data_absolute = true;  // a negative level is none
  vp8_loop_filter_frame_init(&cm, &xd, 40);
  EXPECT_EQ(0, levels[1][LAST_FRAME][1]);

  vp8_mode_info info = {};
  info.segment_id = 1;
  xd.mode_info_context = &info;
  xd.segment_quantiser[1] = -20;
  cm.base_qindex = 10;
  // Both readings of -20 end at 0: as an absolute index it is negative, and as a delta it gives 10
  // - 20 = -10.
  EXPECT_EQ(0, vp8_mb_qindex(&cm, &xd));
  xd.segment_data_absolute = false;
  EXPECT_EQ(0, vp8_mb_qindex(&cm, &xd));
}

TEST(Vp8CommonTest, FactorsStayWithinTheirLimits) {
  // Index plus delta is clamped to 0..127 before the lookup, so 127 + 15 reads the last step, 284,
  // and 284 * 155 / 100 = 440. The next two meet the floor of 8 and the chroma ceiling of 132.
  EXPECT_EQ(440, vp8_ac2quant(127, 15));
  EXPECT_EQ(8, vp8_ac2quant(0, 0));
  EXPECT_EQ(132, vp8_dc_uv_quant(120, 7));
  EXPECT_EQ(4, vp8_dc_quant(3, -15));
}

TEST(Vp8CommonTest, FramesHaveABorderOfEdgeSamples) {
  yv12_buffer_config frame;
  ASSERT_EQ(0, vp8_yv12_alloc_frame_buffer(&frame, 176, 144, 32));
  // Strides are rounded up to 32: 176 + 64 becomes 256, so luma takes 256 * 208 and each chroma
  // plane 128 * 104. The first sample lies 32 rows and 32 columns in, at 32 * 256 + 32 = 8224.
  EXPECT_EQ(79872u, frame.frame_size);
  EXPECT_EQ(8224, frame.y_buffer - frame.buffer_alloc);
  ASSERT_EQ(0, vp8_yv12_alloc_frame_buffer(&frame, 100, 50, 32));
  EXPECT_EQ(112, frame.y_width);
  for (int i = 0; i < 100; ++i) frame.y_buffer[49 * frame.y_stride + i] = 7;
  frame.y_buffer[49 * frame.y_stride + 99] = 9;
  vp8_yv12_extend_frame_borders(&frame);
  // The size was rounded up to 112x64, yet only row 49 up to column 99 was written. The far
  // corners, at row 63 + 32 and column 111 + 32, show that extension starts from the visible edge
  // and fills the padding too.
  EXPECT_EQ(7, frame.y_buffer[95 * frame.y_stride - 32]);
  EXPECT_EQ(9, frame.y_buffer[95 * frame.y_stride + 143]);
  EXPECT_EQ(-3, vp8_yv12_alloc_frame_buffer(&frame, 16, 16, 20));
  vp8_yv12_de_alloc_frame_buffer(&frame);
}

// Small changes shrink towards the picture before, large ones are motion.
TEST(Vp8CommonTest, TheOutputIsSmoothedOverTime) {
  vp8_rtcd();
  vp8_common cm = {};
  ASSERT_EQ(0, vp8_alloc_frame_buffers(&cm, 16, 16));
  cm.width = cm.height = 16;
  cm.frame_to_show = &cm.yv12_fb[0];
  yv12_buffer_config output;
  // Pairs of new sample and expected output, after a picture of 100. A change of 8 loses one step,
  // while one of 10 passes untouched.
  const uint8_t changes[][2] = {{100, 100}, {101, 101}, {102, 101}, {99, 100},  {98, 99},
                                {104, 103}, {96, 97},   {108, 107}, {110, 110}, {90, 90}};
  std::memset(cm.frame_to_show->y_buffer, 100, 10);
  // The first call has no earlier picture and must return its input; it also leaves the history
  // that the second call blends with.
  ASSERT_EQ(0, vp8_post_proc_frame(&cm, &output, {}));
  EXPECT_EQ(100, output.y_buffer[9]);
  for (int i = 0; i < 10; ++i) cm.frame_to_show->y_buffer[i] = changes[i][0];
  ASSERT_EQ(0, vp8_post_proc_frame(&cm, &output, {}));
  for (int i = 0; i < 10; ++i) EXPECT_EQ(changes[i][1], output.y_buffer[i]) << int{changes[i][0]};
  vp8_dealloc_frame_buffers(&cm);
}

// Every request gives a picture near the decoded one, from the first frame on.
TEST(Vp8CommonTest, PostProcessingKeepsThePicture) {
  vp8_rtcd();
  for (const uint32_t flag : {1, 2, 4, 7, 0x400, 0x403, 0x407}) {
    SCOPED_TRACE(flag);
    vp8_common cm = {};
    ASSERT_EQ(0, vp8_alloc_frame_buffers(&cm, 3200, 48));  // rows longer than the noise table
    cm.width = 3200;
    cm.height = 48;
    cm.frame_to_show = &cm.yv12_fb[0];
    std::mt19937 random(1);
    for (int frame = 0; frame < 4; ++frame) {
      cm.filter_level = 20 * frame;
      // The quantiser jumps up for one frame and back again, so whatever was derived from it must
      // be renewed both ways.
      cm.base_qindex = frame == 2 ? 100 : 20;
      cm.frame_count = frame;
      const yv12_buffer_config& source = *cm.frame_to_show;
      // This single run also writes the borders between rows. It stops 64 samples short, at the
      // end of the last visible row, and extending the borders afterwards puts edge samples there.
      for (int i = 0; i < 48 * source.y_stride - 64; ++i) {
        source.y_buffer[i] = static_cast<uint8_t>(100 + random() % 8);
      }
      std::memset(source.u_buffer, 128, 24 * source.uv_stride - 32);
      std::memset(source.v_buffer, 128, 24 * source.uv_stride - 32);
      vp8_yv12_extend_frame_borders(cm.frame_to_show);
      yv12_buffer_config output;
      ASSERT_EQ(0, vp8_post_proc_frame(&cm, &output, {flag, 4, 2}));
      for (int row = 0; row < 48; ++row) {
        for (int x = 0; x < 3200; ++x) {
          ASSERT_NEAR(104, output.y_buffer[row * output.y_stride + x], 24) << frame << " " << row;
        }
      }
    }
    vp8_dealloc_frame_buffers(&cm);
  }
}

TEST(Vp8CommonTest, LinesAndBandsShrink) {
  const uint8_t edges[5] = {0, 255, 255, 255, 0};
  const uint8_t ramp[5] = {10, 20, 30, 40, 50};
  uint8_t out[4];
  vp8_horizontal_line_5_3_scale(edges, 5, out, 3);
  // The last value mixes 255 and 0 at about two to one: (255 * 171 + 128) / 256 = 170.
  EXPECT_TRUE(std::equal(out, out + 3, std::vector<uint8_t>{0, 255, 170}.begin()));
  vp8_horizontal_line_5_4_scale(ramp, 5, out, 4);
  EXPECT_TRUE(std::equal(out, out + 4, std::vector<uint8_t>{10, 23, 35, 48}.begin()));
  vp8_vertical_band_5_4_scale(ramp, 1, out, 1, 1);
  EXPECT_TRUE(std::equal(out, out + 4, std::vector<uint8_t>{10, 23, 35, 48}.begin()));
  const uint8_t rows[3] = {100, 200, 100};
  vp8_vertical_band_2_1_scale_i(rows + 1, 1, out, 1, 1);
  // The pointer is to the middle row, as the filter also reads the rows before and after: (3 * 100
  // + 10 * 200 + 3 * 100 + 8) / 16 = 163.
  EXPECT_EQ(163, out[0]);
}

TEST(Vp8CommonTest, ImagesDescribeTheirPlanes) {
  vid_image_t image;
  ASSERT_EQ(&image, vid_img_alloc(&image, VID_IMG_FMT_I420, 80, 61, 16));
  // Half-height chroma needs an even height, so 61 is stored as 62 while the displayed height
  // stays 61.
  EXPECT_EQ(62u, image.h);
  EXPECT_EQ(61u, image.d_h);
  EXPECT_EQ(40, image.stride[VID_PLANE_U]);
  EXPECT_EQ(image.planes[0] + 80 * 62 + 40 * 31, image.planes[VID_PLANE_V]);
  EXPECT_EQ(-1, vid_img_set_rect(&image, 2, 0, 80, 61));
  vid_img_free(&image);
  // An alignment must be a power of two, which 24 is not; the size below is too large to allocate.
  EXPECT_EQ(nullptr, vid_img_alloc(nullptr, VID_IMG_FMT_I420, 80, 61, 24));
  EXPECT_EQ(nullptr, vid_img_alloc(nullptr, VID_IMG_FMT_I444, 0x7fffffff, 0x7fffffff, 1));
}

// A child process, as the environment is read once.
TEST(Vp8KernelsDeathTest, TheEnvironmentLimitsTheKernels) {
  // In this style the child runs the test binary afresh instead of forking with kernels that were
  // already chosen.
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  const auto takes = [](const char* name, const char* value, uint32_t caps) {
    setenv(name, value, 1);
    vp8_rtcd();
    vp8_kernel_table expected = {};
    vp8_init_kernels(&expected, vp8_cpu_features(caps));
    std::exit(std::memcmp(&expected, &vp8_kernels, sizeof(expected)) == 0 ? 0 : 1);
  };
  const uint32_t present = vp8_detect_simd_caps();
  EXPECT_EXIT(takes("VP8_SIMD_CAPS", "0", 0), testing::ExitedWithCode(0), "");
  // The variable can only take features away, so on a processor without this one the plain table
  // is expected.
  EXPECT_EXIT(takes("VP8_SIMD_CAPS", "0x04", 0x04 & present), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(takes("VP8_SIMD_CAPS", "", present), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(takes("VP8_SIMD_CAPS_MASK", "0x1", 0), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace OrvanRTC
