// Bit buffers and the streams that read and write them, most significant bit first.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_BIT_STREAM_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_BIT_STREAM_H_

#include <cstdint>

namespace OrvanRTC {

struct BsBuffer {
  uint8_t* data;   // ceil(size / 8) bytes
  int32_t numBit;  // valid bits
  int32_t size;    // capacity in bits
};

// A cursor over one buffer, which it does not own.
struct BsStream {
  bool write;
  BsBuffer* buffer;
  int32_t currentBit;
};

// Results: 0 success; 1 short read or full buffer, after a warning; -1 error, after a report, with
// stream and buffer as they were.
enum BsStatus : int32_t { kBsOk = 0, kBsShort = 1, kBsError = -1 };

BsBuffer* BsAllocBuffer(int32_t size);  // null on failure
void BsFreeBuffer(BsBuffer* buffer);    // null allowed
int32_t BsBufferNumBit(const BsBuffer* buffer);
uint8_t* BsBufferDataPtr(BsBuffer* buffer);
void BsBufferSetNumBit(BsBuffer* buffer, int32_t count);  // after raw bytes were copied in

BsStream BsOpenBufferRead(BsBuffer* buffer);
BsStream BsOpenBufferWrite(BsBuffer* buffer);  // empties the buffer
// When reading, drop_consumed removes the bits read so far from the buffer.
int32_t BsClose(BsStream* stream, bool drop_consumed);
int32_t BsStreamPosition(const BsStream* stream);

int32_t BsGetBit(BsStream* stream, uint32_t* value, int32_t count);      // up to 32
int32_t BsGetBitChar(BsStream* stream, uint8_t* value, int32_t count);   // up to 8
int32_t BsGetBitInt(BsStream* stream, uint32_t* value, int32_t count);   // up to 16
int32_t BsGetBuffer(BsStream* stream, BsBuffer* target, int32_t count);  // to the target's start
int32_t BsPutBit(BsStream* stream, uint32_t value, int32_t count);       // up to 32
int32_t BsPutBuffer(BsStream* stream, const BsBuffer* source);           // appends all its bits
int32_t BsRemoveBufferOffset(BsBuffer* buffer, int32_t offset);          // drops the first bits

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_BIT_STREAM_H_
