// Turns probabilities into the integers of a SilkTables, and writes one as source code.
#ifndef TOOLS_TRAIN_SILK_TABLES_TABLE_BUILDING_H_
#define TOOLS_TRAIN_SILK_TABLES_TABLE_BUILDING_H_

#include <cstdint>
#include <string>
#include <vector>

#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {

// Narrowest intervals: rows of codebooks, and every other symbol.
inline constexpr int kMinRowWidth = 64;
inline constexpr int kMinSymbolWidth = 16;

// cdf gets shares.size() + 1 entries from 0 to 65535. Every symbol is at least min_width wide; the
// widest pay for that.
void MakeCdf(uint16_t* cdf, const std::vector<double>& shares, int min_width);

// The price of a symbol in bits, with q fractional bits.
int16_t SymbolBits(const uint16_t* cdf, int symbol, int q);

// The first vector of the weak book and the widths of the first three are fixed.
void PinFirstLtpRows(SilkTables* tables);

// Recomputes all rates and code lengths from the widths.
void SetCosts(SilkTables* tables);

// The definition of kSilkTables as C++ source.
std::string SilkTablesSource(const SilkTables& tables, const std::string& origin);

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_SILK_TABLES_TABLE_BUILDING_H_
