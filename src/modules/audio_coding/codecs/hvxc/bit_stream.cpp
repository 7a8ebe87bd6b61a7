/*
 * Packs values of up to 32 bits into a byte buffer and takes them out again. Each transfer is cut
 * into pieces that end at byte boundaries, so the two byte helpers do all the bit shifting while
 * the public calls check mode and range. A stream carries only a position; the length lives in the
 * buffer and follows the position on every write. Whole-buffer copies and the removal of leading
 * bits are built on the same single-value calls.
 */
#include "modules/audio_coding/codecs/hvxc/bit_stream.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "modules/audio_coding/codecs/hvxc/reports.h"

namespace OrvanRTC {
namespace {

// Reads count bits that lie inside one byte; returns the bits read.
int32_t BsReadByte(BsStream* stream, uint32_t* value, int32_t count) {
  const BsBuffer& buffer = *stream->buffer;
  // The limit is the number of valid bits, not the capacity. A piece that does not fit is refused
  // whole, and the position stays where it was.
  if (stream->currentBit + count > buffer.numBit) {
    HvxcReportWarning("BsReadByte: not enough bits left in stream");
    return 0;
  }
  // Distance of the piece from the low end of the byte: at position 10 with count 3, two bits are
  // already used, so the shift is 8 - 2 - 3 = 3.
  const int32_t right = 8 - stream->currentBit % 8 - count;
  *value = buffer.data[stream->currentBit / 8] >> right & ((1u << count) - 1);
  stream->currentBit += count;
  return count;
}

// Writes count bits that lie inside one byte; returns the bits written.
int32_t BsWriteByte(BsStream* stream, uint32_t value, int32_t count) {
  BsBuffer* buffer = stream->buffer;
  // numBit equals currentBit here, since opening for writing sets both to 0 and every write keeps
  // them together.
  if (buffer->numBit + count > buffer->size) {
    HvxcReportWarning("BsWriteByte: not enough bits left in buffer");
    return 0;
  }
  const int32_t used = stream->currentBit % 8;
  uint8_t* byte = &buffer->data[stream->currentBit / 8];
  // The first piece in a byte clears it, because the allocated data is not initialised and the
  // next line only sets bits. The unused low bits of the last byte are therefore 0.
  if (used == 0) *byte = 0;
  *byte = static_cast<uint8_t>(*byte | value << (8 - used - count));
  stream->currentBit += count;
  buffer->numBit = stream->currentBit;
  return count;
}

// Rounds up: 13 bits need 2 bytes, 0 bits need none.
int32_t Bytes(int32_t bits) { return (bits + 7) / 8; }

// BsGetBitChar and BsGetBitInt differ in their limit and name only.
int32_t GetLimited(BsStream* stream, uint32_t* value, int32_t count, int32_t limit,
                   const char* name) {
  if (count < 0 || count > limit) {
    HvxcReportError(1, "%s: number of bits out of range (%d)", name, count);
    return kBsError;
  }
  return BsGetBit(stream, value, count);
}

}  // namespace

BsBuffer* BsAllocBuffer(int32_t size) {
  BsBuffer* buffer = new (std::nothrow) BsBuffer;
  if (!buffer) {
    HvxcReportError(1, "BsAllocBuffer: memory allocation error (buffer)");
    return nullptr;
  }
  // The bytes stay uninitialised; numBit = 0 marks them as not valid yet.
  buffer->data = new (std::nothrow) uint8_t[Bytes(size)];
  if (!buffer->data) {
    delete buffer;
    HvxcReportError(1, "BsAllocBuffer: memory allocation error (data)");
    return nullptr;
  }
  buffer->numBit = 0;
  buffer->size = size;
  return buffer;
}

void BsFreeBuffer(BsBuffer* buffer) {
  if (buffer) delete[] buffer->data;
  delete buffer;
}

int32_t BsBufferNumBit(const BsBuffer* buffer) { return buffer->numBit; }
uint8_t* BsBufferDataPtr(BsBuffer* buffer) { return buffer->data; }
void BsBufferSetNumBit(BsBuffer* buffer, int32_t count) { buffer->numBit = count; }

BsStream BsOpenBufferRead(BsBuffer* buffer) { return {false, buffer, 0}; }

BsStream BsOpenBufferWrite(BsBuffer* buffer) {
  buffer->numBit = 0;
  return {true, buffer, 0};
}

// With 13 of 20 bits read, one whole byte is moved out, 12 bits remain, and BsRemoveBufferOffset
// drops the other 5, which leaves 7. The stream's position is not reset, so the buffer has to be
// opened again before reading on.
int32_t BsClose(BsStream* stream, bool drop_consumed) {
  if (stream->write || !drop_consumed) return kBsOk;
  BsBuffer* buffer = stream->buffer;
  const int32_t whole = stream->currentBit / 8;
  const int32_t rest = stream->currentBit % 8;
  // The two ranges overlap, which memcpy does not allow.
  std::memmove(buffer->data, buffer->data + whole, Bytes(buffer->size) - whole);
  buffer->numBit -= 8 * whole;
  // No bits are left beyond those already read.
  if (buffer->numBit <= rest) {
    buffer->numBit = 0;
  } else if (rest > 0) {
    return BsRemoveBufferOffset(buffer, rest);
  }
  return kBsOk;
}

int32_t BsStreamPosition(const BsStream* stream) { return stream->currentBit; }

int32_t BsGetBit(BsStream* stream, uint32_t* value, int32_t count) {
  if (stream->write) {
    HvxcReportError(1, "BsGetBit: stream not in read mode");
    return kBsError;
  }
  if (count < 0 || count > 32) {
    HvxcReportError(1, "BsGetBit: number of bits out of range (%d)", count);
    return kBsError;
  }
  *value = 0;
  // Pieces arrive highest first. Twelve bits from position 6 come as 2, 8 and 2 bits, shifted left
  // by 10, 2 and 0.
  for (int32_t left = count; left > 0;) {
    const int32_t piece = std::min(left, 8 - stream->currentBit % 8);
    uint32_t bits = 0;
    if (BsReadByte(stream, &bits, piece) != piece) {
      HvxcReportWarning("BsGetBit: error reading bit stream");
      // Pieces read before the failure stay consumed, and their bits stay in the high places of
      // the value.
      return kBsShort;
    }
    left -= piece;
    *value |= bits << left;
  }
  return kBsOk;
}

int32_t BsGetBitChar(BsStream* stream, uint8_t* value, int32_t count) {
  uint32_t bits = 0;
  const int32_t status = GetLimited(stream, &bits, count, 8, "BsGetBitChar");
  // After a short read the caller gets the partial bits; after an error its value is untouched.
  if (status != kBsError) *value = static_cast<uint8_t>(bits);
  return status;
}

int32_t BsGetBitInt(BsStream* stream, uint32_t* value, int32_t count) {
  return GetLimited(stream, value, count, 16, "BsGetBitInt");
}

int32_t BsGetBuffer(BsStream* stream, BsBuffer* target, int32_t count) {
  if (count == 0) return kBsOk;
  if (stream->write) {
    HvxcReportError(1, "BsGetBuffer: stream not in read mode");
    return kBsError;
  }
  if (stream->buffer == target) {
    HvxcReportError(1, "BsGetBuffer: can not get buffer from itself");
    return kBsError;
  }
  if (count < 0 || count > target->size) {
    HvxcReportError(1, "BsGetBuffer: number of bits out of range (%ld)", static_cast<long>(count));
    return kBsError;
  }
  // Index of the last byte, which gets 1 to 8 bits: 13 bits give whole = 1 and last = 5, 16 bits
  // give 1 and 8.
  const int32_t whole = Bytes(count) - 1;
  const int32_t last = count - 8 * whole;
  for (int32_t i = 0; i <= whole; ++i) {
    const int32_t bits = i < whole ? 8 : last;
    uint32_t value = 0;
    if (BsGetBit(stream, &value, bits) != kBsOk) {
      HvxcReportWarning("BsGetBuffer: error reading bit stream");
      // Only complete bytes count; bits read for the unfinished byte are consumed but not kept.
      target->numBit = 8 * i;
      return kBsShort;
    }
    // Moves a partial last byte to the high end, where BsReadByte and BsPutBuffer expect its bits.
    target->data[i] = static_cast<uint8_t>(value << (8 - bits));
  }
  target->numBit = count;
  return kBsOk;
}

int32_t BsPutBit(BsStream* stream, uint32_t value, int32_t count) {
  if (!stream->write) {
    HvxcReportError(1, "BsPutBit: stream not in write mode");
    return kBsError;
  }
  if (count < 0 || count > 32) {
    HvxcReportError(1, "BsPutBit: number of bits out of range (%d)", count);
    return kBsError;
  }
  // Shifting a 32-bit value by 32 is undefined, so the full width skips this test. With count 4,
  // 15 passes and 16 is refused.
  if (count < 32 && value >> count) {
    HvxcReportError(1, "BsPutBit: data requires more than %d bits (0x%lx)", count,
                    static_cast<unsigned long>(value));
    return kBsError;
  }
  for (int32_t left = count; left > 0;) {
    const int32_t piece = std::min(left, 8 - stream->currentBit % 8);
    // Reduced before the write, so that value >> left puts the highest unwritten bits at the
    // bottom. Writing 0xABC in 12 bits at position 4 stores 0xA, then 0xBC.
    left -= piece;
    if (BsWriteByte(stream, value >> left & ((1u << piece) - 1), piece) != piece) {
      HvxcReportWarning("BsPutBit: error writing bit stream");
      return kBsShort;
    }
  }
  return kBsOk;
}

int32_t BsPutBuffer(BsStream* stream, const BsBuffer* source) {
  if (source->numBit == 0) return kBsOk;
  if (!stream->write) {
    HvxcReportError(1, "BsPutBuffer: stream not in write mode");
    return kBsError;
  }
  if (stream->buffer == source) {
    HvxcReportError(1, "BsPutBuffer: can not put buffer into itself");
    return kBsError;
  }
  const int32_t whole = Bytes(source->numBit) - 1;
  const int32_t last = source->numBit - 8 * whole;
  for (int32_t i = 0; i <= whole; ++i) {
    const int32_t bits = i < whole ? 8 : last;
    // The shift leaves a value below 2^bits, so it passes the width check in BsPutBit.
    if (BsPutBit(stream, source->data[i] >> (8 - bits), bits) != kBsOk) {
      HvxcReportWarning("BsPutBuffer: error writing bit stream");
      return kBsShort;
    }
  }
  return kBsOk;
}

int32_t BsRemoveBufferOffset(BsBuffer* buffer, int32_t offset) {
  // The bits go through a scratch buffer, as BsGetBuffer refuses to copy a buffer into itself. The
  // original changes only after the whole copy has succeeded.
  BsBuffer* rest = BsAllocBuffer(buffer->size);
  if (!rest) return kBsError;
  BsStream stream = BsOpenBufferRead(buffer);
  stream.currentBit = offset;
  // Negative when offset exceeds the valid bits, which BsGetBuffer then rejects.
  const int32_t count = buffer->numBit - offset;
  const int32_t status = offset < 0 ? kBsError : BsGetBuffer(&stream, rest, count);
  if (status == kBsOk) {
    std::memcpy(buffer->data, rest->data, Bytes(count));
    buffer->numBit = count;
  } else {
    HvxcReportError(1, "BsRemoveBufferOffset: error reading bit stream");
  }
  BsFreeBuffer(rest);
  return status == kBsOk ? kBsOk : kBsError;
}

}  // namespace OrvanRTC
