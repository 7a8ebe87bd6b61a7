/*
 * Turns the bins of a slice into bytes by narrowing an interval held in i_low and i_range. Each
 * encoding function keeps the part of the interval that its bin stands for, rescales the
 * registers, and counts the shifts in i_queue. Once that count reaches 0, h264_cabac_putbyte takes
 * the top byte out of i_low. Bins must come in coding order, since each starts from the registers
 * that the last one left.
 */
#include "h264_encoder/kernels/cabac.h"

#include <cstring>

namespace OrvanRTC {

// Row 0 belongs to pStateIdx 63 and row 63 to pStateIdx 0, where both bins are about equally
// likely.
const uint8_t cabac_lps_range_table[64][4] = {
    {2, 2, 2, 2},         {6, 7, 8, 9},         {6, 7, 9, 10},        {6, 8, 9, 11},
    {7, 8, 10, 11},       {7, 9, 10, 12},       {7, 9, 11, 12},       {8, 9, 11, 13},
    {8, 10, 12, 14},      {9, 11, 12, 14},      {9, 11, 13, 15},      {10, 12, 14, 16},
    {10, 12, 15, 17},     {11, 13, 15, 18},     {11, 14, 16, 19},     {12, 14, 17, 20},
    {12, 15, 18, 21},     {13, 16, 19, 22},     {14, 17, 20, 23},     {14, 18, 21, 24},
    {15, 19, 22, 25},     {16, 20, 23, 27},     {17, 21, 25, 28},     {18, 22, 26, 30},
    {19, 23, 27, 31},     {20, 24, 29, 33},     {21, 26, 30, 35},     {22, 27, 32, 37},
    {23, 28, 33, 39},     {24, 30, 35, 41},     {26, 31, 37, 43},     {27, 33, 39, 45},
    {29, 35, 41, 48},     {30, 37, 43, 50},     {32, 39, 46, 53},     {33, 41, 48, 56},
    {35, 43, 51, 59},     {37, 45, 54, 62},     {39, 48, 56, 65},     {41, 50, 59, 69},
    {43, 53, 63, 72},     {46, 56, 66, 76},     {48, 59, 69, 80},     {51, 62, 73, 85},
    {53, 65, 77, 89},     {56, 69, 81, 94},     {59, 72, 86, 99},     {62, 76, 90, 104},
    {66, 80, 95, 110},    {69, 85, 100, 116},   {73, 89, 105, 122},   {77, 94, 111, 128},
    {81, 99, 117, 135},   {85, 104, 123, 142},  {90, 110, 130, 150},  {95, 116, 137, 158},
    {100, 122, 144, 166}, {105, 128, 152, 175}, {111, 135, 160, 185}, {116, 142, 169, 195},
    {123, 150, 178, 205}, {128, 158, 187, 216}, {128, 167, 197, 227}, {128, 176, 208, 240},
};

// Bit 0 of a state is its more probable bin. That bin lowers the state by 2, down to 2 or 3; the
// other one raises it. In 126 and 127 the other bin swaps the roles instead: 126 with bin 1
// becomes 127. States 0 and 1 stay as they are.
const uint8_t cabac_state_transition_table[128][2] = {
    {0, 0},     {1, 1},     {2, 50},    {51, 3},    {2, 50},    {51, 3},    {4, 52},    {53, 5},
    {6, 52},    {53, 7},    {8, 52},    {53, 9},    {10, 54},   {55, 11},   {12, 54},   {55, 13},
    {14, 54},   {55, 15},   {16, 56},   {57, 17},   {18, 56},   {57, 19},   {20, 56},   {57, 21},
    {22, 58},   {59, 23},   {24, 58},   {59, 25},   {26, 60},   {61, 27},   {28, 60},   {61, 29},
    {30, 60},   {61, 31},   {32, 62},   {63, 33},   {34, 62},   {63, 35},   {36, 64},   {65, 37},
    {38, 66},   {67, 39},   {40, 66},   {67, 41},   {42, 66},   {67, 43},   {44, 68},   {69, 45},
    {46, 68},   {69, 47},   {48, 70},   {71, 49},   {50, 72},   {73, 51},   {52, 72},   {73, 53},
    {54, 74},   {75, 55},   {56, 74},   {75, 57},   {58, 76},   {77, 59},   {60, 78},   {79, 61},
    {62, 78},   {79, 63},   {64, 80},   {81, 65},   {66, 82},   {83, 67},   {68, 82},   {83, 69},
    {70, 84},   {85, 71},   {72, 84},   {85, 73},   {74, 88},   {89, 75},   {76, 88},   {89, 77},
    {78, 90},   {91, 79},   {80, 90},   {91, 81},   {82, 94},   {95, 83},   {84, 94},   {95, 85},
    {86, 96},   {97, 87},   {88, 96},   {97, 89},   {90, 100},  {101, 91},  {92, 100},  {101, 93},
    {94, 102},  {103, 95},  {96, 104},  {105, 97},  {98, 104},  {105, 99},  {100, 108}, {109, 101},
    {102, 108}, {109, 103}, {104, 110}, {111, 105}, {106, 112}, {113, 107}, {108, 114}, {115, 109},
    {110, 116}, {117, 111}, {112, 118}, {119, 113}, {114, 118}, {119, 115}, {116, 122}, {123, 117},
    {118, 122}, {123, 119}, {120, 124}, {125, 121}, {122, 126}, {127, 123}, {124, 127}, {126, 125},
};

// No bin shifts by more than 7, so i_queue is at most 6 here and one byte brings it below 0 again.
void h264_cabac_putbyte(h264_cabac_t* cb) {
  if (cb->i_queue < 0) return;
  const int32_t out = cb->i_low >> (cb->i_queue + 10);  // a byte and its carry
  cb->i_low &= (0x400 << cb->i_queue) - 1;
  cb->i_queue -= 8;
  // A later carry would run through a byte of 0xFF into the one before, so such bytes are only
  // counted until another value follows.
  if ((out & 0xff) == 0xff) {
    ++cb->i_bytes_outstanding;
    return;
  }
  // p[-1] is rewritten even when the carry is 0, so there must be a writable byte before the start
  // of the output.
  const int carry = out >> 8;
  // Before the first byte of a slice there is never a carry.
  cb->p[-1] = static_cast<uint8_t>(cb->p[-1] + carry);
  if (cb->i_bytes_outstanding > 0) {
    // The fill value is 0 with a carry and 0xFF without: 12 FF FF becomes 13 00 00 or stays.
    std::memset(cb->p, carry - 1, cb->i_bytes_outstanding);
    cb->p += cb->i_bytes_outstanding;
    cb->i_bytes_outstanding = 0;
  }
  *cb->p++ = static_cast<uint8_t>(out);
}

// Each bin waits for the range that the one before leaves, so what hangs on it takes few steps: all
// ranges of a state are loaded before it is known, and the shift is counted, not looked up.
void h264_cabac_encode_decision_fast(h264_cabac_t* cb, int ctx, int bin) {
  const int state = cb->state[ctx];
  uint32_t lps_ranges;
  std::memcpy(&lps_ranges, cabac_lps_range_table[state >> 1], 4);
  // Range bits 6 and 7 choose the byte: 400 >> 3 & 0x18 is 16, which is column 2. This relies on
  // little-endian loads.
  const int lps_range = lps_ranges >> (cb->i_range >> 3 & 0x18) & 0xff;
  const int mps_range = cb->i_range - lps_range;
  const int lps = -((bin ^ state) & 1);  // all ones for the less probable bin
  const int range = mps_range + ((lps_range - mps_range) & lps);
  // Numbers from 256 to 511 have 23 leading zeros, so this shift brings the range back there. From
  // state 126 and range 510, bin 1 gets 240 and shifts by 1 to 480.
  const int shift = __builtin_clz(range) - 23;
  cb->state[ctx] = cabac_state_transition_table[state][bin];
  cb->i_low = (cb->i_low + (mps_range & lps)) << shift;
  cb->i_range = range << shift;
  cb->i_queue += shift;
  if (cb->i_queue >= 0) h264_cabac_putbyte(cb);
}

// Doubling i_low in place of halving i_range gives both bins equal shares. The mask selects the
// whole range or nothing, so a plain 1 would add just its lowest bit.
void h264_cabac_encode_bypass_fast(h264_cabac_t* cb, int32_t mask) {
  cb->i_low = 2 * cb->i_low + (mask & cb->i_range);
  ++cb->i_queue;
  if (cb->i_queue >= 0) h264_cabac_putbyte(cb);
}

void h264_cabac_encode_terminal_fast(h264_cabac_t* cb) {
  cb->i_range -= 2;
  // The 0 bin keeps the lower part, so i_low needs no addition. At worst 254 is left, and a single
  // doubling is enough.
  if (cb->i_range >= 256) return;
  cb->i_low *= 2;
  cb->i_range *= 2;
  ++cb->i_queue;
  if (cb->i_queue >= 0) h264_cabac_putbyte(cb);
}

}  // namespace OrvanRTC
