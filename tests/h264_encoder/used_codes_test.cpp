// Every context and every code that a picture can need is needed by one of these, and a decoder
// understands them all.
#include <gtest/gtest.h>

#include <algorithm>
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
#define h264_cabac_mb_skip WriteCabacSkip
#include "h264_encoder/stream/cabac_writer.cpp"
#undef h264_cabac_mb_skip
#undef h264_macroblock_write_cabac
#define h264_macroblock_write_cavlc WriteCavlc
#define Writer CavlcWriter
#include "h264_encoder/stream/cavlc_writer.cpp"
#undef Writer
#undef h264_macroblock_write_cavlc

namespace OrvanRTC {
namespace {

std::set<int> used_contexts;
std::set<const h264_vlc_t*> used_codes;
std::set<std::pair<int, bool>> used_patterns;  // of coded blocks, and whether inter

struct NoteContexts {
  void Decide(int ctx, int) { used_contexts.insert(ctx); }
  void Sign(int) {}
  void EndBin() {}
  void Golomb(int, int) {}
};

struct NoteCodes {
  void Put(int, uint32_t) {}
  void Ue(uint32_t) {}
  void Se(int32_t) {}
};
// Found in place of the one for all others.
void WriteCode(NoteCodes*, const h264_vlc_t& code) { used_codes.insert(&code); }

}  // namespace

void h264_cabac_mb_skip(h264_t* h, int b_skip) {
  used_contexts.insert(h->mb.cache.i_neighbour_skip +
                       (h->sh.i_type == SLICE_TYPE_B ? cabac::kMbSkipFlagB : cabac::kMbSkipFlagP));
  WriteCabacSkip(h, b_skip);
}

void h264_macroblock_write_cabac(h264_t* h, h264_cabac_t* cb) {
  NoteContexts notes;
  cabac::WritePrediction(h, &notes);
  cabac::WriteTexture(h, &notes);
  WriteCabac(h, cb);
}

void h264_macroblock_write_cavlc(h264_t* h) {
  NoteCodes notes;
  const h264_mb_t& mb = h->mb;
  if (mb.i_type != I_16x16)
    used_patterns.emplace(mb.i_cbp_chroma << 4 | mb.i_cbp_luma, !is_intra(mb.i_type));
  cavlc::WritePrediction(h, &notes);
  cavlc::WriteTexture(h, &notes);
  WriteCavlc(h);
}

namespace {

constexpr int kQp = 24;

// Adds up to `count` waves to a 4x4 block, of strengths that become levels: the lowest frequencies,
// the highest, or any. Some of those that were chosen first are small.
void AddWaves(std::mt19937* random, int count, uint8_t* block, int stride) {
  const double step = 0.625 * std::exp2(kQp / 6.0);
  const int ones = static_cast<int>((*random)() % 4);
  const uint32_t choice = (*random)() % 3;
  double samples[16] = {};
  for (int i = 0; i < count; ++i) {
    const int places[3] = {count - 1 - i, 15 - i, static_cast<int>((*random)() % 16)};
    const int place = h264_zigzag_scan4[places[choice]];
    const double level = i < ones ? 1.2 : 2.2 + (*random)() % 2;
    const double strength = ((*random)() % 2 ? step : -step) * level;
    for (int k = 0; k < 16; ++k) {
      const auto wave = [](int frequency, int at) {
        return std::cos((2 * at + 1) * frequency * std::numbers::pi / 8) *
               (frequency ? std::numbers::sqrt2 / 2 : 0.5);
      };
      samples[k] += strength * wave(place % 4, k % 4) * wave(place / 4, k / 4);
    }
  }
  for (int k = 0; k < 16; ++k) {
    uint8_t* const sample = block + k / 4 * stride + k % 4;
    *sample = static_cast<uint8_t>(std::clamp(*sample + samples[k], 0.0, 255.0));
  }
}

// Every other picture is grey. In the others each macroblock has waves in some of its quarters, and
// chroma that is grey, of another colour, or has waves, too.
DrawnPicture DrawWaves(int i) {
  std::mt19937 random(static_cast<uint32_t>(i));
  DrawnPicture picture(kRecordWidth, kRecordHeight);
  for (std::vector<uint8_t>& plane : picture.plane) std::fill(plane.begin(), plane.end(), 128);
  const uint32_t density = 1 + random() % 8;
  for (int mb = 0; i % 2 == 0 && mb < kRecordWidth / 16 * (kRecordHeight / 16); ++mb) {
    const int mb_x = mb % (kRecordWidth / 16);
    const int mb_y = mb / (kRecordWidth / 16);
    const uint32_t quarters = random() % 16;
    for (int block = 0; block < 16; ++block) {
      if (!(quarters >> block / 4 & 1) || random() % 8 >= density) continue;
      const int x = 16 * mb_x + 4 * h264_block_x[block];
      const int y = 16 * mb_y + 4 * h264_block_y[block];
      const int count =
          random() % 2 ? 13 + static_cast<int>(random() % 4) : 1 + static_cast<int>(random() % 12);
      AddWaves(&random, count, &picture.plane[0][y * kRecordWidth + x], kRecordWidth);
    }
    const uint32_t chroma = random() % 3;
    for (int block = 0; chroma && block < 8; ++block) {
      const int x = 8 * mb_x + 4 * (block & 1);
      const int y = 8 * mb_y + 4 * (block >> 1 & 1);
      uint8_t* const at = &picture.plane[1 + block / 4][y * picture.ChromaWidth() + x];
      const auto colour = static_cast<uint8_t>(random());
      for (int k = 0; k < 16; ++k) at[k / 4 * picture.ChromaWidth() + k % 4] = colour;
      if (chroma == 2)
        AddWaves(&random, 1 + static_cast<int>(random() % 15), at, picture.ChromaWidth());
    }
  }
  return picture;
}

struct Record {
  std::string clip;  // "waves" are those from above
  int pictures;
  std::function<void(h264_param_t*)> change;
};

void CodeAll(const std::vector<Record>& records, int cabac) {
  for (const Record& record : records) {
    SCOPED_TRACE(record.clip);
    RecordTrial trial;
    trial.param.b_cabac = cabac;
    trial.param.analyse.inter |= H264_ANALYSE_PSUB8x8;
    record.change(&trial.param);
    trial.pictures = record.pictures;
    DrawnPicture waves;
    if (record.clip != "waves") {
      trial.clip = record.clip;
    } else {
      trial.param.rc.i_qp_min = trial.param.rc.i_qp_max = kQp;
      trial.prepare = [&waves](int i, h264_picture_t* picture) {
        waves = DrawWaves(i);
        picture->img = PictureOf(&waves).img;
      };
    }
    EXPECT_EQ(Code(trial).size(), static_cast<size_t>(record.pictures));
  }
}

TEST(H264UsedCodes, AreAllContextsThatThereAre) {
  CodeAll({{"pan", 40,
            [](h264_param_t* p) {
              p->i_bframe = 2;
              p->i_frame_reference = 4;
            }},
           {"noise", 40,
            [](h264_param_t* p) {
              p->i_bframe = 2;
              p->rc.i_qp_min = 35;
            }},
           {"waves", 20, [](h264_param_t*) {}}},
          1);
  // Those between belong to fields.
  constexpr int kRanges[][2] = {{3, 69}, {73, 275}, {399, 435}};
  std::string missing;
  for (const auto& [first, last] : kRanges) {
    for (int i = first; i <= last; ++i) {
      if (!used_contexts.contains(i)) missing += " " + std::to_string(i);
    }
  }
  EXPECT_EQ(missing, "");
}

TEST(H264UsedCodes, AreAllRowsOfTheTables) {
  CodeAll({{"pan", 20, [](h264_param_t* p) { p->rc.i_qp_min = 34; }},
           {"noise", 20, [](h264_param_t* p) { p->rc.i_qp_max = 26; }},
           {"waves", 1000, [](h264_param_t* p) { p->analyse.b_transform_8x8 = 0; }},
           {"waves", 1000, [](h264_param_t* p) { p->i_keyint_max = 1; }}},
          0);
  std::string missing;
  const auto look = [&](const std::string& name, const auto& table) {
    for (size_t i = 0; i < std::size(table); ++i) {
      for (size_t k = 0; k < std::size(table[i]); ++k) {
        if (table[i][k].i_size && !used_codes.contains(&table[i][k]))
          missing += " " + name + "[" + std::to_string(i) + "][" + std::to_string(k) + "]";
      }
    }
  };
  for (int column = 0; column < 5; ++column)
    look("coeff_token[" + std::to_string(column) + "]", h264_coeff_token[column]);
  look("total_zeros_4x4", h264_total_zeros_4x4);
  look("total_zeros_dc420", h264_total_zeros_dc420);
  look("run_before", h264_run_before);
  for (int pattern = 0; pattern < 48; ++pattern) {
    for (const bool inter : {false, true}) {
      if (!used_patterns.contains({pattern, inter}))
        missing += " cbp[" + std::to_string(pattern) + "][" + std::to_string(inter) + "]";
    }
  }
  EXPECT_EQ(missing, "");
}

}  // namespace
}  // namespace OrvanRTC
