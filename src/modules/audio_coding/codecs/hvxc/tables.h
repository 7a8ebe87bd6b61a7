// The codebooks of the codec. They form one record, so that the program that trains them can give
// the stages another set, and stand in one data file, tables.cpp.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_TABLES_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_TABLES_H_

namespace OrvanRTC {

// Second-stage LSP codewords: the lower five values, then the upper five.
struct HvxcLspSplitTable {
  float lower[64][5];
  float upper[16][5];
};

struct HvxcTables {
  // LSPs, 0..1 scale. The second stage is added to the first one directly, or to its prediction.
  float lsp_stage1_table[32][10];
  HvxcLspSplitTable lsp_stage2_table;
  HvxcLspSplitTable lsp_stage2_pred_table;
  float lsp_enhancement_table[256][10];

  // Spectral envelope of voiced frames: (row of shape 0 + row of shape 1) * gain.
  float envelope_gain_table[32];
  float envelope_shape_table[2][16][44];
  // What harmonics 1..2, 3..6, 7..10 and 11..14 still miss, at 4000 bit/s.
  float envelope_enhancement_table1[128][2];
  float envelope_enhancement_table2[1024][4];
  float envelope_enhancement_table3[512][4];
  float envelope_enhancement_table4[64][4];

  // Excitation of unvoiced frames: halves of 10 ms, and quarters of 5 ms at 4000 bit/s.
  float vxc_shape_table[64][80];
  float vxc_gain_table[16];
  float vxc_shape_table_enh[32][40];
  float vxc_gain_table_enh[8];
};

// The set that every build of the engine speaks.
extern const HvxcTables kHvxcTables;

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_TABLES_H_
