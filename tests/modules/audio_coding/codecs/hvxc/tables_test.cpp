// The data file: what every build of the codec has in common.
#include "modules/audio_coding/codecs/hvxc/tables.h"

#include <gtest/gtest.h>

#include <vector>

namespace OrvanRTC {
namespace {

TEST(HvxcTablesTest, HoldsTheFixedValues) {
  const HvxcTables& tables = kHvxcTables;
  const struct {
    const char* name;
    const float* values;
    // Its length decides how much is compared, so a row can be given by its first values alone,
    // such as the three of "LSP 2".
    std::vector<float> expected;
  } cases[] = {
      {"LSP 1",
       tables.lsp_stage1_table[0],
       {0.103f, 0.1499f, 0.19986f, 0.27588f, 0.33392f, 0.40515f, 0.57367f, 0.65024f, 0.77319f,
        0.87195f}},
      {"LSP 2", tables.lsp_stage2_table.lower[0], {-0.0009f, 0.0059f, 0.0216f}},
      {"LSP 2, predicted", tables.lsp_stage2_pred_table.lower[0], {0.0114f, 0.0075f, 0.014f}},
      {"LSP enhancement", tables.lsp_enhancement_table[0], {-0.00568f, 0.00746f, 0.02514f}},
      {"envelope gain", tables.envelope_gain_table, {14.25f, 24.5f, 51.5f, 38.0f, 156.25f}},
      {"highest envelope gains", tables.envelope_gain_table + 30, {2238.5f, 2464.0f}},
      {"envelope enhancement 1", tables.envelope_enhancement_table1[0], {0, 0}},
      {"envelope enhancement 2", tables.envelope_enhancement_table2[0], {0, 0, 0, 0}},
      {"envelope enhancement 3", tables.envelope_enhancement_table3[0], {0, 0, 0, 0}},
      {"envelope enhancement 4", tables.envelope_enhancement_table4[0], {0, 0, 0, 0}},
      {"noise", tables.vxc_shape_table[0], {0, 0, 0, 0.0497f, 0, -0.2944f}},
      {"noise gain",
       tables.vxc_gain_table,
       {16.25f, 41.0f, 81.25f, 191.0f, 376.25f, 517.25f, 607.0f, 814.25f, 1033.0f, 1171.75f,
        1432.25f, 1573.5f, 1784.25f, 2009.25f, 2850.5f, 4692.0f}},
      {"noise enhancement",
       tables.vxc_shape_table_enh[0],
       {0, 0, 0, 0, -0.112f, 0, -0.1096f, 0.2099f}},
      {"noise enhancement gain",
       tables.vxc_gain_table_enh,
       {14.5f, 175.5f, 761.5f, 410.0f, 8478.0f, 1285.5f, 3835.0f, 2151.5f}},
  };
  for (const auto& c : cases) {
    // Exact, without a tolerance: equal decimal literals become equal floats, so a difference
    // means that a table holds another value. The pointer must have at least as many values behind
    // it as are expected.
    EXPECT_EQ(c.expected, std::vector<float>(c.values, c.values + c.expected.size())) << c.name;
  }
}

// Taking the table as a reference to an array lets the compiler find both dimensions, so a table
// that grows is still checked to its last row.
template <int kRows, int kWidth>
void ExpectUnitEnergy(const float (&rows)[kRows][kWidth]) {
  for (const auto& row : rows) {
    double energy = 0;
    for (const float value : row) energy += value * value;
    // The message gives the number of the row, which is its distance from the first. A row of
    // zeros fails too.
    EXPECT_NEAR(1, energy, 1e-4) << &row - rows;
  }
}

// With equal energy in the rows, a gain that multiplies one gives the same level whichever row is
// chosen. A row that breaks this would be louder or fainter than its gain says.
TEST(HvxcTablesTest, NoiseHasUnitEnergy) {
  ExpectUnitEnergy(kHvxcTables.vxc_shape_table);
  ExpectUnitEnergy(kHvxcTables.vxc_shape_table_enh);
}

}  // namespace
}  // namespace OrvanRTC
