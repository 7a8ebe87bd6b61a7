/*
 * Codes symbols into an interval held as base and range, and reads them back with the same
 * arithmetic. The encoder narrows the interval per symbol and emits the top bytes of base as it
 * shrinks; the decoder keeps the payload's offset inside that interval and searches the table for
 * the symbol that covers it. An Init call comes first, then the symbols in the same order and with
 * the same tables, then SilkRc_EncFinish or SilkRc_CheckEnd. Once an error is set, further symbols
 * are skipped, and decoding them yields 0.
 */
#include "modules/audio_coding/codecs/silk/range_coder.h"

#include <algorithm>
#include <cstring>

#include "modules/audio_coding/codecs/silk/fixed_point.h"
#include "modules/audio_coding/codecs/silk/training_report.h"

namespace OrvanRTC {
namespace {

// Adds one to the number formed by the bytes already written. A byte of 0xFF turns to 0 and passes
// the carry on: 12 FF FF becomes 13 00 00.
void PropagateCarry(SilkRangeCoder* rc) {
  for (int i = rc->buffer_index - 1; i >= 0; --i) {
    if (++rc->buffer[i] != 0) return;
  }
}

// Sets the bits of the last byte that carry nothing.
int UnusedBitsMask(int bits) { return 0xFF >> (bits & 7); }

}  // namespace

void SilkRc_EncInit(SilkRangeCoder* rc) {
  rc->buffer_length = kSilkMaxPayload;
  rc->buffer_index = 0;
  rc->base = 0;
  rc->range = 0xFFFF;
  rc->error = 0;
}

void SilkRc_Encode(SilkRangeCoder* rc, int symbol, const uint16_t* cdf) {
  if (rc->error != 0) return;
  SILK_TRAINING_REPORT(OnSymbol(cdf, symbol));
  // The products fit in 32 bits because range and the table values stay within 0xFFFF. The sum may
  // wrap, and that wrap is the carry.
  uint32_t base = rc->base + rc->range * cdf[symbol];
  const uint32_t width = rc->range * (cdf[symbol + 1] - cdf[symbol]);
  if (base < rc->base) PropagateCarry(rc);

  // Shifts out as many bytes as bring range back near 16 bits: a width of 0x00FFFFFF gives one
  // byte and a range of 0xFFFF.
  const int bytes = width >= 1u << 24 ? 0 : width >= 1u << 16 ? 1 : 2;
  int index = rc->buffer_index;
  for (int i = 0; i < bytes; ++i) {
    if (index >= rc->buffer_length) {
      rc->error = kSilkRcWriteBeyondBuffer;
      return;
    }
    rc->buffer[index++] = static_cast<uint8_t>(base >> 24);
    base <<= 8;
  }
  rc->buffer_index = index;
  rc->base = base;
  rc->range = width >> (16 - 8 * bytes);
}

void SilkRc_EncodeMulti(SilkRangeCoder* rc, const int32_t* symbols, const uint16_t* const* cdfs,
                        int count) {
  for (int i = 0; i < count; ++i) SilkRc_Encode(rc, symbols[i], cdfs[i]);
}

int SilkRc_Length(const SilkRangeCoder* rc, int32_t* bytes) {
  // A narrow range needs more bits to pin down a value: 0xFFFF takes 2, 0x100 takes 10.
  const int bits = 8 * rc->buffer_index + Clz32(rc->range - 1) - 14;
  *bytes = (bits + 7) >> 3;
  return bits;
}

void SilkRc_EncFinish(SilkRangeCoder* rc) {
  int32_t bytes;
  const int bits = SilkRc_Length(rc, &bytes);
  const int extra = bits - 8 * rc->buffer_index;  // still to be written, 2 to 10
  // The shortest value that lies inside the interval.
  uint32_t value = (rc->base >> 8) + (0x800000u >> (extra - 1));
  // With base 0 and range 0xFFFF, extra is 2 and value 0x400000; the byte 0x40 ends as 0x7F once
  // its six spare bits are set.
  value &= 0xFFFFFFFFu << (24 - extra);
  if ((value & 0x1000000u) != 0) PropagateCarry(rc);

  if (rc->buffer_index < rc->buffer_length) {
    rc->buffer[rc->buffer_index++] = static_cast<uint8_t>(value >> 16);
    if (extra > 8 && rc->buffer_index < rc->buffer_length) {
      rc->buffer[rc->buffer_index++] = static_cast<uint8_t>(value >> 8);
    }
  }
  if ((bits & 7) != 0 && bytes - 1 < rc->buffer_length) {
    rc->buffer[bytes - 1] |= static_cast<uint8_t>(UnusedBitsMask(bits));
  }
}

void SilkRc_DecInit(SilkRangeCoder* rc, const uint8_t* payload, int length) {
  if (length < 0 || length > kSilkMaxPayload) {
    rc->error = kSilkRcPayloadTooLarge;
    return;
  }
  std::copy_n(payload, length, rc->buffer);
  // Decoding reads at 4 + buffer_index while buffer_index is below length, so the last four reads
  // land on these zeros.
  std::memset(rc->buffer + length, 0, 4);
  rc->buffer_length = length;
  rc->buffer_index = 0;
  rc->base = 0;
  for (int i = 0; i < 4; ++i) rc->base = rc->base << 8 | (i < length ? rc->buffer[i] : 0);
  rc->range = 0xFFFF;
  rc->error = 0;
}

int SilkRc_Decode(SilkRangeCoder* rc, const uint16_t* cdf, int start) {
  if (rc->error != 0) return 0;
  const uint32_t range = rc->range;
  int symbol = start;
  // The downward search ends at the latest at cdf[0], which is 0. The upward one fails on reaching
  // 65535, where the offset lies above the table.
  if (range * cdf[symbol] > rc->base) {
    do {
      --symbol;
    } while (range * cdf[symbol] > rc->base);
  } else {
    while (range * cdf[symbol + 1] <= rc->base) {
      if (cdf[++symbol] == 65535) {
        rc->error = kSilkRcValueOutsideTable;
        return 0;
      }
    }
  }

  uint32_t base = rc->base - range * cdf[symbol];
  const uint32_t width = range * (cdf[symbol + 1] - cdf[symbol]);
  // Must match the normalisation in SilkRc_Encode, or the two sides drift apart.
  const int bytes = width >= 1u << 24 ? 0 : width >= 1u << 16 ? 1 : 2;
  const uint32_t new_range = width >> (16 - 8 * bytes);
  if (bytes > 0 && base >> (32 - 8 * bytes) != 0) {
    rc->error = kSilkRcNormalisationFailed;
    return 0;
  }
  if (new_range == 0) {
    rc->error = kSilkRcZeroInterval;
    return 0;
  }
  for (int i = 0; i < bytes; ++i) {
    base <<= 8;
    if (rc->buffer_index < rc->buffer_length) base |= rc->buffer[4 + rc->buffer_index++];
  }
  rc->base = base;
  rc->range = new_range;
  return symbol;
}

void SilkRc_DecodeMulti(SilkRangeCoder* rc, int32_t* symbols, const uint16_t* const* cdfs,
                        const int* starts, int count) {
  for (int i = 0; i < count; ++i) symbols[i] = SilkRc_Decode(rc, cdfs[i], starts[i]);
}

void SilkRc_CheckEnd(SilkRangeCoder* rc) {
  int32_t bytes;
  const int bits = SilkRc_Length(rc, &bytes);
  const int mask = UnusedBitsMask(bits);
  // Accepts just what SilkRc_EncFinish produces: the end lies within the payload and the spare
  // bits are ones.
  if (bytes - 1 >= rc->buffer_length ||
      ((bits & 7) != 0 && (rc->buffer[bytes - 1] & mask) != mask)) {
    rc->error = kSilkRcBadEnd;
  }
}

}  // namespace OrvanRTC
