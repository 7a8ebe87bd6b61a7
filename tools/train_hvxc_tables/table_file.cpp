/*
 * Writes the tables out as a C++ source file that defines kHvxcTables. The TableWriter constructor
 * writes the head, Write adds one named member at a time and Finish closes the braces and reports
 * success. Nested arrays are handled by WriteValue overloads that call each other until they reach
 * a row of floats. Errors are not checked on the way: the stream remembers them until Finish.
 */
#include "tools/train_hvxc_tables/table_file.h"

#include <cstdio>
#include <fstream>

namespace OrvanRTC {
namespace {

constexpr size_t kLineLength = 100;

class TableWriter {
 public:
  // If the file cannot be opened, the writes below do nothing and Finish returns false.
  explicit TableWriter(const std::string& path) : file_(path) {
    file_ << "// The trained codebooks. Written by tools/train_hvxc_tables; not edited by hand.\n"
             "#include \"modules/audio_coding/codecs/hvxc/tables.h\"\n\n"
             "namespace OrvanRTC {\n\n"
             "// clang-format off\n"
             "const HvxcTables kHvxcTables = {\n";
  }

  template <typename Table>
  void Write(const char* name, const Table& table) {
    file_ << "    ." << name << " =\n";
    WriteValue(table, 8);
    file_ << ",\n";
  }

  bool Finish() {
    file_ << "};\n// clang-format on\n\n}  // namespace OrvanRTC\n";
    // Flushing first brings out errors from text that was still buffered.
    return static_cast<bool>(file_.flush());
  }

 private:
  static std::string Literal(float value) {
    // Covers negative zero as well.
    if (value == 0) return "0";
    char text[32];
    snprintf(text, sizeof(text), "%.6g", static_cast<double>(value));
    const std::string digits = text;
    // Without a point or exponent an f suffix is not valid C++, so 41 becomes 41.0f, while 0.5
    // becomes 0.5f and 1e-05 becomes 1e-05f. Six significant digits are kept.
    return digits + (digits.find_first_of(".e") == std::string::npos ? ".0f" : "f");
  }

  // The values of a row, in as many lines as they need.
  template <int kCount>
  void WriteValue(const float (&row)[kCount], size_t indent) {
    std::string line(indent, ' ');
    line += '{';
    for (int i = 0; i < kCount; ++i) {
      const std::string value = Literal(row[i]) + (i + 1 < kCount ? "," : "}");
      // Lines stop at 99 characters, which leaves one for the comma that can follow a row's
      // closing brace.
      if (line.size() + 1 + value.size() >= kLineLength) {
        file_ << line << "\n";
        line = std::string(indent, ' ');
      }
      // After a break this space stands below the opening brace, so the values line up.
      if (i > 0) line += ' ';
      line += value;
    }
    file_ << line;
  }

  template <typename Row, int kRows>
  void WriteValue(const Row (&rows)[kRows], size_t indent) {
    file_ << std::string(indent, ' ') << "{\n";
    for (int row = 0; row < kRows; ++row) {
      // Picks the overload by the element type: this one again for a further dimension, the one
      // above for floats.
      WriteValue(rows[row], indent + 1);
      file_ << (row + 1 < kRows ? ",\n" : "}");
    }
  }

  // The halves are written without names, so lower must be declared before upper in the struct.
  void WriteValue(const HvxcLspSplitTable& table, size_t indent) {
    file_ << std::string(indent, ' ') << "{\n";
    WriteValue(table.lower, indent + 1);
    file_ << ",\n";
    WriteValue(table.upper, indent + 1);
    file_ << "}";
  }

  std::ofstream file_;
};

}  // namespace

bool WriteTables(const HvxcTables& tables, const std::string& path) {
  TableWriter writer(path);
  const auto write = [&](const char* name, const auto& table) { writer.Write(name, table); };
  // Designated initializers must follow the order of declaration, so these calls have to match the
  // member order of HvxcTables, and the strings its member names.
  write("lsp_stage1_table", tables.lsp_stage1_table);
  write("lsp_stage2_table", tables.lsp_stage2_table);
  write("lsp_stage2_pred_table", tables.lsp_stage2_pred_table);
  write("lsp_enhancement_table", tables.lsp_enhancement_table);
  write("envelope_gain_table", tables.envelope_gain_table);
  write("envelope_shape_table", tables.envelope_shape_table);
  write("envelope_enhancement_table1", tables.envelope_enhancement_table1);
  write("envelope_enhancement_table2", tables.envelope_enhancement_table2);
  write("envelope_enhancement_table3", tables.envelope_enhancement_table3);
  write("envelope_enhancement_table4", tables.envelope_enhancement_table4);
  write("vxc_shape_table", tables.vxc_shape_table);
  write("vxc_gain_table", tables.vxc_gain_table);
  write("vxc_shape_table_enh", tables.vxc_shape_table_enh);
  write("vxc_gain_table_enh", tables.vxc_gain_table_enh);
  return writer.Finish();
}

}  // namespace OrvanRTC
