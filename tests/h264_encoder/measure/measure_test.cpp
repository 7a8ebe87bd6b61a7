// Counted bits are those that will be written, and levels are chosen by them.
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "h264_encoder/analysis/analyse.h"
#include "h264_encoder/control/encoder.h"
#include "h264_encoder/control/ratecontrol.h"
#include "h264_encoder/macroblock/cabac_syntax.h"
#include "h264_encoder/macroblock/cabac_writer.h"
#include "h264_encoder/macroblock/cavlc_syntax.h"
#include "h264_encoder/macroblock/cavlc_writer.h"
#include "h264_encoder/macroblock/counters.h"
#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/quant_tables.h"
#include "h264_encoder/macroblock/trellis.h"
#include "h264_encoder/measure/size.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

// An encoder that has just coded two pictures.
class Encoder {
 public:
  // Codes two pictures and leaves the encoder open, so that its tables, references and macroblock
  // state can be used directly. With neither B pictures nor lookahead, each call has to return its
  // picture at once.
  Encoder(bool cabac, int qp, const char* clip_name, int csp = H264_CSP_I420) {
    h264_param_t param;
    h264_param_default(&param);
    param.i_width = 128;
    param.i_height = 96;
    param.i_csp = csp;
    param.b_vfr_input = 0;
    param.b_cabac = cabac;
    param.i_frame_reference = 1;
    param.i_bframe = 0;
    param.analyse.i_subpel_refine = 10;
    param.analyse.i_trellis = 2;
    param.rc.i_rc_method = H264_RC_ABR;
    param.rc.i_bitrate = 600;
    // Equal limits pin the quantiser, so that rate control cannot move it away from the value the
    // test case names.
    param.rc.i_qp_min = param.rc.i_qp_max = qp;
    param.rc.i_lookahead = 0;
    param.rc.b_mb_tree = 0;
    h_ = h264_encoder_open(param);
    const DrawnColourClip clip(clip_name, param.i_width, param.i_height, csp);
    for (int i = 0; i < 2; ++i) {
      DrawnPicture picture = clip.Draw(10 + i);  // Noise begins there.
      h264_picture_t in = {};
      in.i_pts = i;
      in.img.i_csp = csp;
      // The planes are only borrowed from picture, which lives until the end of this round and so
      // outlasts the encode call.
      for (int k = 0; k < 3; ++k) {
        in.img.plane[k] = picture.plane[k].data();
        in.img.i_stride[k] = k ? picture.ChromaWidth() : picture.width;
      }
      h264_nal_t* nal;
      int nals;
      h264_picture_t out;
      EXPECT_GT(h264_encoder_encode(h_, &nal, &nals, &in, &out), 0);
    }
  }
  ~Encoder() { h264_encoder_close(h_); }
  h264_t* Get() { return h_; }

 private:
  h264_t* h_;
};

// Codes the last picture once more. Calls with counted and written size of each macroblock, in
// 1/256 bit.
template <typename Function>
void CodeAgain(h264_t* h, Function function) {
  // Both writers are pointed at a buffer of this function's own, whichever of them the picture
  // uses. Macroblocks then go through in raster order, and each is saved before the next is
  // loaded, because prediction and contexts depend on the neighbours to the left and above.
  std::vector<uint8_t> buffer(1 << 20);
  bs_init(&h->out.bs, buffer.data(), buffer.size());
  h264_cabac_context_init(&h->cabac, h->sh.i_type, h->sh.i_qp, h->sh.i_cabac_init_idc);
  h264_cabac_encode_init(&h->cabac, buffer.data() + 1, buffer.data() + buffer.size());
  h264_macroblock_thread_init(h);
  // The first macroblock codes its quantiser as a difference from the slice's, so the previous
  // value has to start there.
  h->mb.i_last_qp = h->sh.i_qp;
  for (int mb = 0; mb < h->mb.i_mb_count; ++mb) {
    h264_macroblock_cache_load(h, mb % h->mb.i_mb_width, mb / h->mb.i_mb_width);
    h264_macroblock_analyse(h, h264_ratecontrol_mb_qp(h));
    h264_macroblock_encode(h);
    if (!is_skip(h->mb.i_type)) {
      // The count has to come before the writing: writing adapts the CABAC contexts, and the count
      // must start from the same state as the writer.
      const int64_t counted = h264_macroblock_size(h);
      const auto position = [h] {
        return h->pps.b_cabac ? h264_cabac_pos(&h->cabac) : bs_pos(&h->out.bs);
      };
      const int start = position();
      if (h->pps.b_cabac) {
        h264_macroblock_write_cabac(h, &h->cabac);
      } else {
        h264_macroblock_write_cavlc(h);
      }
      // Positions are in whole bits, so they are scaled to the unit of the count: 10 bits written
      // become 2560.
      function(counted, int64_t{256} * (position() - start));
    }
    h264_macroblock_cache_save(h);
  }
  // The stream still points into buffer, which is freed on return.
  h->out.bs = {};
}

TEST(H264Measure, CountsWhatWillBeWritten) {
  const struct {
    const char* clip;
    int qp;
    int csp;
  } kCases[] = {{"pan", 10, H264_CSP_I420},   {"pan", 26, H264_CSP_I420},
                {"pan", 40, H264_CSP_I420},   {"noise", 10, H264_CSP_I420},
                {"noise", 26, H264_CSP_I420}, {"noise", 40, H264_CSP_I420},
                {"pan", 20, H264_CSP_I422},   {"noise", 34, H264_CSP_I422},
                {"pan", 20, H264_CSP_I444},   {"noise", 34, H264_CSP_I444}};
  for (const auto& [clip, qp, csp] : kCases) {
    SCOPED_TRACE(std::string(clip) + ", QP " + std::to_string(qp) + ", colour space " +
                 std::to_string(csp));
    int macroblocks = 0;
    // The temporary encoder lives until the end of this full expression, so the pointer from Get
    // stays valid throughout CodeAgain. CAVLC codes have whole lengths, which is why every single
    // macroblock must match exactly.
    CodeAgain(Encoder(false, qp, clip, csp).Get(), [&](int64_t counted, int64_t written) {
      EXPECT_EQ(counted, written);
      ++macroblocks;
    });
    // The picture has 8 x 6 = 48 macroblocks, and skipped ones are not reported. This makes sure
    // that enough were compared.
    EXPECT_GT(macroblocks, 10);

    // CABAC spends fractions of a bit and its position moves in whole ones, so single macroblocks
    // may differ. Only the totals are compared, to within one per cent.
    double all_counted = 0;
    double all_written = 0;
    CodeAgain(Encoder(true, qp, clip, csp).Get(), [&](int64_t counted, int64_t written) {
      all_counted += static_cast<double>(counted);
      all_written += static_cast<double>(written);
    });
    EXPECT_NEAR(all_counted / all_written, 1, 0.01);
  }
}

// Error and bits of a 4x4 block of these levels.
double Cost(h264_t* h, const int16_t (&dct)[16], const int16_t (&levels)[16], int qp) {
  double error = 0;
  alignas(32) int16_t scanned[16];
  bool any = false;
  for (int i = 0; i < 16; ++i) {
    // Levels are stored by position in the block but are coded in zigzag order, so i runs along
    // the scan and k names the position.
    const int k = h264_zigzag_scan4[i];
    scanned[i] = levels[k];
    any |= levels[k] != 0;
    // A level stands for level * unquant / 256 in the scale of dct. The squared difference is
    // weighted by position, because the basis functions of the integer transform differ in length.
    const double difference = dct[k] - levels[k] * h->unquant4_mf[CQM_4PY][qp][k] / 256.0;
    error += difference * difference * h264_dct4_weight(k);
  }
  int64_t size = 0;
  if (!h->pps.b_cabac) {
    CavlcCounter counter;
    if (any) {
      cavlc::WriteLevels(h, &counter, DCT_LUMA_4x4, cavlc::Column(h, 0), scanned);
    } else {
      // In CAVLC even an empty block costs its coeff_token, whereas for CABAC an empty block is
      // counted here as 0 bits.
      cavlc::WriteCode(&counter, h264_coeff_token[cavlc::Column(h, 0)][0][0]);
    }
    size = counter.size();
  } else if (any) {
    CabacCounter counter(h);
    cabac::WriteLevels(h, &counter, DCT_LUMA_4x4, scanned);
    size = counter.size();
  }
  return error + static_cast<double>(size) * h->mb.i_trellis_lambda2[0][0] / 16;
}

TEST(H264Trellis, SpendsBitsWhereTheyGainMost) {
  constexpr int kQp = 30;
  for (const bool cabac : {true, false}) {
    Encoder encoder(cabac, kQp, "pan");
    h264_t* const h = encoder.Get();
    std::mt19937 random(1);
    // The mean is 1 / 0.02 = 50. Multiplied by 4 and divided by the frequency, that gives about
    // 200 at position 0 and 200 / 7, or about 29, at position 15, so that energy falls towards
    // high frequencies as in real pictures.
    std::exponential_distribution<double> size(0.02);
    int worse = 0;
    int better = 0;
    constexpr int kBlocks = 4000;
    for (int i = 0; i < kBlocks; ++i) {
      alignas(32) int16_t dct[16];
      for (int k = 0; k < 16; ++k) {
        const double frequency = 1 + (k & 3) + (k >> 2);
        const double value = 4 * size(random) / frequency;
        dct[k] = static_cast<int16_t>(random() & 1 ? value : -value);
      }
      alignas(32) int16_t plain[16];
      alignas(32) int16_t chosen[16];
      std::memcpy(plain, dct, sizeof(dct));
      std::memcpy(chosen, dct, sizeof(dct));
      h->quantf.quant_4x4(plain, h->quant4_mf[CQM_4PY][kQp], h->quant4_bias0[CQM_4PY][kQp]);
      // A false result means that no level is left, so the block is cleared for Cost to see it as
      // empty.
      if (!h264_quant_4x4_trellis(h, chosen, CQM_4PY, kQp, DCT_LUMA_4x4, 0))
        std::memset(chosen, 0, sizeof(chosen));
      const double plain_cost = Cost(h, dct, plain, kQp);
      const double chosen_cost = Cost(h, dct, chosen, kQp);
      // The margin of 0.01 per cent keeps rounding from counting as a difference. Of 4000 blocks
      // fewer than 40 may become worse and more than 1000 must become better.
      worse += chosen_cost > plain_cost * 1.0001;
      better += chosen_cost < plain_cost * 0.9999;
    }
    EXPECT_LT(worse, kBlocks / 100) << cabac;
    EXPECT_GT(better, kBlocks / 4) << cabac;

    // A lone level, far back, whose error is hardly larger without it.
    alignas(32) int16_t lone[16] = {};
    const int last = h264_zigzag_scan4[15];
    // The value is 0.6 of what level 1 stands for. Level 1 would leave an error of 0.4 and level 0
    // one of 0.6, a gain too small to pay for the bits of a level at the end of the scan.
    lone[last] = static_cast<int16_t>(h->unquant4_mf[CQM_4PY][kQp][last] * 0.6 / 256);
    alignas(32) int16_t detail[16];
    // Quantising works in place, so the second attempt needs its own copy, taken before the first.
    std::memcpy(detail, lone, sizeof(lone));
    std::memcpy(h->mb.pic.fenc_dct4[0], lone, sizeof(lone));
    EXPECT_FALSE(h264_quant_4x4_trellis(h, lone, CQM_4PY, kQp, DCT_LUMA_4x4, 0)) << cabac;
    // It is all the detail that the block has.
    h->mb.i_psy_trellis = 640;
    EXPECT_TRUE(h264_quant_4x4_trellis(h, detail, CQM_4PY, kQp, DCT_LUMA_4x4, 0)) << cabac;
    EXPECT_EQ(detail[last], 1) << cabac;
  }
}

}  // namespace
}  // namespace OrvanRTC
