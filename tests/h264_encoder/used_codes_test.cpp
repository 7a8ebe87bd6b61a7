// Every context and every code that a picture can need is needed by one of these, and a decoder
// understands them all.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <functional>
#include <iterator>
#include <numbers>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "tests/h264_encoder/record_trial.h"

// The writers as they are, under other names: those that the encoder calls look on.
#define h264_macroblock_write_cabac WriteCabac
// The new names hold just for the included sources. They are undone before the functions below are
// defined, which take the usual names, note what is used and pass the call on.
#define h264_cabac_mb_skip WriteCabacSkip
#include "h264_encoder/macroblock/cabac_writer.cpp"
#undef h264_cabac_mb_skip
#undef h264_macroblock_write_cabac
#define h264_macroblock_write_cavlc WriteCavlc
// Both sources end up in this one translation unit, so the Writer of this one gets a name of its
// own.
#define Writer CavlcWriter
#include "h264_encoder/macroblock/cavlc_writer.cpp"
#undef Writer
#undef h264_macroblock_write_cavlc

namespace OrvanRTC {
namespace {

// These sets are never emptied, so they gather what all records of a test have used.
std::set<int> used_contexts;
// Codes are known by their address in the tables, so two entries with the same bits still count as
// two.
std::set<const h264_vlc_t*> used_codes;
std::set<std::array<int, 3>> used_patterns;  // of coded blocks: whether 4:4:4, which, whether inter

// Takes the place of the arithmetic coder in the writer's templates and keeps the context of each
// decision. The other calls come without a context, so there is nothing to note.
struct NoteContexts {
  void Decide(int ctx, int) { used_contexts.insert(ctx); }
  void Sign(int) {}
  void EndBin() {}
  void Golomb(int, int) {}
};

// Takes the place of the bit writer. Plain bits and Exp-Golomb codes come from no table, so only
// WriteCode notes anything.
struct NoteCodes {
  void Put(int, uint32_t) {}
  void Ue(uint32_t) {}
  void Se(int32_t) {}
};
// Found in place of the one for all others.
void WriteCode(NoteCodes*, const h264_vlc_t& code) { used_codes.insert(&code); }

}  // namespace

// The skip flag has a function of its own and does not pass through NoteContexts, so its context
// is worked out here in the same way: a base for the slice type plus i_neighbour_skip.
void h264_cabac_mb_skip(h264_t* h, int b_skip) {
  used_contexts.insert(h->mb.cache.i_neighbour_skip +
                       (h->sh.i_type == SLICE_TYPE_B ? cabac::kMbSkipFlagB : cabac::kMbSkipFlagP));
  WriteCabacSkip(h, b_skip);
}

// Each macroblock is written twice, first to the notes and then to the stream. The first pass must
// leave alone whatever the second one reads, or the stream would change by being watched.
void h264_macroblock_write_cabac(h264_t* h, h264_cabac_t* cb) {
  NoteContexts notes;
  cabac::WritePrediction(h, &notes);
  // I_PCM carries raw samples and no coefficients, so it has no texture to write.
  if (h->mb.i_type != I_PCM) cabac::WriteTexture(h, &notes);
  WriteCabac(h, cb);
}

void h264_macroblock_write_cavlc(h264_t* h) {
  NoteCodes notes;
  const h264_mb_t& mb = h->mb;
  // I_16x16 tells its pattern by its macroblock type and needs no code for it. For the others
  // chroma goes above the four luma bits: chroma 2 with all luma quarters is 2 * 16 + 15 = 47, the
  // last of 48 patterns.
  if (mb.i_type != I_16x16)
    used_patterns.insert({mb.i_chroma_format == CHROMA_444, mb.i_cbp_chroma << 4 | mb.i_cbp_luma,
                          !is_intra(mb.i_type)});
  cavlc::WritePrediction(h, &notes);
  if (mb.i_type != I_PCM) cavlc::WriteTexture(h, &notes);
  WriteCavlc(h);
}

namespace {

// The waves are scaled for this quantiser, and most records of waves are coded with it. Both uses
// have to agree for the levels to come out as intended.
constexpr int kQp = 24;

// Adds up to `count` waves to a 4x4 block, of strengths that become levels: the lowest frequencies,
// the highest, or any. Some of those that were chosen first are small.
void AddWaves(std::mt19937* random, int count, uint8_t* block, int stride) {
  // The quantiser step doubles every 6 QP from 0.625 at QP 0, so at QP 24 it is 0.625 * 16 = 10. A
  // strength of 1.2 steps then aims at level 1, and 2.2 or 3.2 steps at 2 or 3.
  const double step = 0.625 * std::exp2(kQp / 6.0);
  // From none to three small levels, as CAVLC counts up to three trailing ones in its coeff_token.
  const int ones = static_cast<int>((*random)() % 4);
  const uint32_t choice = (*random)() % 3;
  double samples[16] = {};
  for (int i = 0; i < count; ++i) {
    // The first two orders run from high to low frequency, which puts the small levels last in the
    // scan. With a count of 3 they take places 2, 1, 0 or 15, 14, 13. The random order may hit a
    // place twice, and then the waves add up or cancel.
    const int places[3] = {count - 1 - i, 15 - i, static_cast<int>((*random)() % 16)};
    const int place = h264_zigzag_scan4[places[choice]];
    const double level = i < ones ? 1.2 : 2.2 + (*random)() % 2;
    const double strength = ((*random)() % 2 ? step : -step) * level;
    for (int k = 0; k < 16; ++k) {
      // A basis function of the orthonormal cosine transform of length 4. Its squares sum to 1, so
      // the strength of a wave is also the size of its coefficient.
      const auto wave = [](int frequency, int at) {
        return std::cos((2 * at + 1) * frequency * std::numbers::pi / 8) *
               (frequency ? std::numbers::sqrt2 / 2 : 0.5);
      };
      samples[k] += strength * wave(place % 4, k % 4) * wave(place / 4, k / 4);
    }
  }
  for (int k = 0; k < 16; ++k) {
    // Waves are laid over what the block already holds. The sum is clamped, since a conversion
    // alone could not hold values outside 0 to 255.
    uint8_t* const sample = block + k / 4 * stride + k % 4;
    *sample = static_cast<uint8_t>(std::clamp(*sample + samples[k], 0.0, 255.0));
  }
}

// In some quarters of a macroblock.
void AddWavesToQuarters(std::mt19937* random, uint32_t density, uint8_t* mb, int stride) {
  // One bit for each 8x8 quarter, so that every luma pattern can occur. Blocks are numbered
  // quarter by quarter: with quarters = 5, blocks 4 to 7 and 12 to 15 stay as they are. Of the
  // others about density in 8 get waves.
  const uint32_t quarters = (*random)() % 16;
  for (int block = 0; block < 16; ++block) {
    if (!(quarters >> block / 4 & 1) || (*random)() % 8 >= density) continue;
    // Half of the blocks get 13 to 16 waves, as nearly full blocks would otherwise be rare and the
    // tables have rows for them.
    const uint32_t count = (*random)() % 2 ? 13 + (*random)() % 4 : 1 + (*random)() % 12;
    uint8_t* const at = mb + 4 * (h264_block_y[block] * stride + h264_block_x[block]);
    AddWaves(random, static_cast<int>(count), at, stride);
  }
}

// Chroma with fewer samples than luma is grey, or its blocks have colours that make a few levels,
// or waves, too.
void Colour(std::mt19937* random, int mb_x, int mb_y, DrawnPicture* picture) {
  const uint32_t kind = (*random)() % 3;
  const int stride = picture->ChromaWidth();
  // A macroblock has four chroma blocks in each plane for 4:2:0 and eight for 4:2:2.
  const uint32_t blocks = picture->v_shift ? 4 : 8;
  for (int plane = 1; kind && plane < 3; ++plane) {
    // One strength for each pattern of signs over the blocks, about two in three of them zero. The
    // others are 3 to 10 either way, so eight together stay within 128 - 80 and 128 + 80 and need
    // no clamping.
    int strength[8];
    for (int& level : strength)
      level = (*random)() % 3
                  ? 0
                  : (3 + static_cast<int>((*random)() % 8)) * ((*random)() % 2 ? 1 : -1);
    for (uint32_t block = 0; block < blocks; ++block) {
      // A Hadamard transform backwards: the parity of i & block gives the sign. In block 3,
      // strength 1 counts negative and strength 3 positive. As the encoder transforms the means of
      // the blocks in a like manner, few strengths become few DC levels.
      int colour = 128;
      for (uint32_t i = 0; i < blocks; ++i)
        colour += std::popcount(i & block) % 2 ? -strength[i] : strength[i];
      const auto x = static_cast<int>(8 * mb_x + 4 * (block % 2));
      // Chroma macroblocks are 2 * blocks rows high, 8 or 16. Block 5 of 4:2:2 begins 4 samples to
      // the right and 8 rows down.
      const auto y = static_cast<int>(2 * blocks * mb_y + 4 * (block / 2));
      uint8_t* const at = &picture->plane[plane][y * stride + x];
      for (int k = 0; k < 16; ++k) at[k / 4 * stride + k % 4] = static_cast<uint8_t>(colour);
      if (kind == 2) AddWaves(random, 1 + static_cast<int>((*random)() % 15), at, stride);
    }
  }
}

// Every other picture is grey.
DrawnPicture DrawWaves(int csp, int i) {
  // The number of the picture is the seed, so a picture is the same in every run and a failure can
  // be repeated.
  std::mt19937 random(static_cast<uint32_t>(i));
  const int format = h264_chroma_format_of(csp);
  DrawnPicture picture(kRecordWidth, kRecordHeight, format != CHROMA_444, format == CHROMA_420);
  for (std::vector<uint8_t>& plane : picture.plane) std::fill(plane.begin(), plane.end(), 128);
  const uint32_t density = 1 + random() % 8;
  for (int mb_y = 0; i % 2 == 0 && mb_y < kRecordHeight / 16; ++mb_y) {
    for (int mb_x = 0; mb_x < kRecordWidth / 16; ++mb_x) {
      // In 4:4:4 all three planes are coded like luma, so all get luma's waves and Colour is left
      // out.
      for (int plane = 0; plane < (format == CHROMA_444 ? 3 : 1); ++plane) {
        uint8_t* const mb = &picture.plane[plane][16 * (mb_y * kRecordWidth + mb_x)];
        AddWavesToQuarters(&random, density, mb, kRecordWidth);
      }
      if (format != CHROMA_444) Colour(&random, mb_x, mb_y, &picture);
    }
  }
  return picture;
}

struct Record {
  std::string clip;  // "waves" are those from above
  int pictures;
  int csp;
  int qp;  // 0: as the rate asks
  std::function<void(h264_param_t*)> change;
};

// Codes each record with one entropy coder and expects as many pictures as went in. What was used
// gathers in the sets above.
void CodeAll(const std::vector<Record>& records, int cabac) {
  for (const Record& record : records) {
    SCOPED_TRACE(record.clip + ", colour space " + std::to_string(record.csp));
    RecordTrial trial;
    trial.param.i_csp = record.csp;
    trial.param.b_cabac = cabac;
    trial.param.analyse.inter |= H264_ANALYSE_PSUB8x8;
    // With both limits at the same value, rate control has no choice left.
    if (record.qp) trial.param.rc.i_qp_min = trial.param.rc.i_qp_max = record.qp;
    // Comes after the settings above, so that a record can overrule them.
    record.change(&trial.param);
    trial.pictures = record.pictures;
    // Lives outside the lambda because img is made from its address and is still needed when
    // prepare has returned.
    DrawnPicture source;
    // Waves do not come from a clip, so "black" is just a name to build this object with. It is
    // not drawn from then.
    const DrawnClip clip(record.clip == "waves" ? "black" : record.clip, kRecordWidth,
                         kRecordHeight);
    trial.prepare = [&](int i, h264_picture_t* picture) {
      if (record.clip == "waves") {
        source = DrawWaves(record.csp, i);
      } else {
        source = clip.Draw(i);
        // In 4:4:4 chroma is as large as luma, and here the same.
        if (record.csp == H264_CSP_I444) {
          source.h_shift = source.v_shift = 0;
          source.plane[1] = source.plane[2] = source.plane[0];
        }
      }
      picture->img = PictureOf(&source).img;
      // The assignment before replaced the whole img, so the colour space has to be set after it.
      picture->img.i_csp = record.csp;
    };
    EXPECT_EQ(Code(trial).size(), static_cast<size_t>(record.pictures));
  }
}

void Nothing(h264_param_t*) {}
void SmallTransform(h264_param_t* param) { param->analyse.b_transform_8x8 = 0; }
void AllIntra(h264_param_t* param) { param->i_keyint_max = 1; }
void TwoLists(h264_param_t* param) {
  param->i_bframe = 2;
  param->i_frame_reference = 4;
}

TEST(H264UsedCodes, AreAllContextsThatThereAre) {
  // B pictures bring the contexts of the second list, and noise those of large differences. The
  // contexts from 460 on are mostly for the Cb and Cr coefficients of 4:4:4, which therefore is
  // coded with both transforms and with intra pictures alone.
  CodeAll({{"pan", 40, H264_CSP_I420, 0, TwoLists},
           {"noise", 40, H264_CSP_I420, 35, TwoLists},
           {"noise", 20, H264_CSP_I420, 0, Nothing},
           {"waves", 20, H264_CSP_I420, kQp, Nothing},
           {"waves", 40, H264_CSP_I444, kQp, Nothing},
           {"waves", 40, H264_CSP_I444, 10, AllIntra},
           {"waves", 40, H264_CSP_I444, kQp, SmallTransform}},
          1);
  // Those between belong to fields.
  constexpr int kRanges[][2] = {{3, 69},    {73, 275},  {399, 435}, {460, 674}, {690, 698},
                                {708, 732}, {748, 756}, {766, 775}, {952, 1023}};
  // All gaps are gathered in one text, so that a failure names every one of them at once.
  std::string missing;
  for (const auto& [first, last] : kRanges) {
    for (int i = first; i <= last; ++i) {
      if (!used_contexts.contains(i)) missing += " " + std::to_string(i);
    }
  }
  EXPECT_EQ(missing, "");
}

TEST(H264UsedCodes, AreAllRowsOfTheTables) {
  // Some rows need a rare mix of level count, zeros and neighbours, which only hundreds of random
  // pictures bring. Without the 8x8 transform, or with intra pictures alone, other mixes become
  // frequent.
  CodeAll({{"pan", 20, H264_CSP_I420, 34, Nothing},
           {"noise", 20, H264_CSP_I420, 20, Nothing},
           {"waves", 700, H264_CSP_I420, kQp, SmallTransform},
           {"waves", 700, H264_CSP_I420, kQp, AllIntra},
           {"waves", 400, H264_CSP_I422, kQp, Nothing},
           {"waves", 200, H264_CSP_I444, kQp, Nothing},
           {"waves", 600, H264_CSP_I444, kQp, AllIntra},
           {"pan", 20, H264_CSP_I444, 34, Nothing}},
          0);
  std::string missing;
  const auto look = [&](const std::string& name, const auto& table) {
    for (size_t i = 0; i < std::size(table); ++i) {
      for (size_t k = 0; k < std::size(table[i]); ++k) {
        // A size of 0 marks a combination that has no code, so nobody can use it.
        if (table[i][k].i_size && !used_codes.contains(&table[i][k]))
          missing += " " + name + "[" + std::to_string(i) + "][" + std::to_string(k) + "]";
      }
    }
  };
  for (int column = 0; column < 6; ++column)
    look("coeff_token[" + std::to_string(column) + "]", h264_coeff_token[column]);
  look("total_zeros_4x4", h264_total_zeros_4x4);
  look("total_zeros_dc420", h264_total_zeros_dc420);
  look("total_zeros_dc422", h264_total_zeros_dc422);
  look("run_before", h264_run_before);
  for (const int full : {0, 1}) {
    // One counter for two things: i / 2 is the pattern and i % 2 whether the macroblock is inter.
    // In 4:4:4 chroma has no part in the pattern, which leaves 16 instead of 3 * 16.
    for (int i = 0; i < 2 * (full ? 16 : 48); ++i) {
      if (!used_patterns.contains({full, i / 2, i % 2}))
        missing += " cbp" + std::to_string(full) + "[" + std::to_string(i / 2) + "][" +
                   std::to_string(i % 2) + "]";
    }
  }
  EXPECT_EQ(missing, "");
}

}  // namespace
}  // namespace OrvanRTC
